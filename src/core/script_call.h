// Checks which scripts a scene may run in the page, and which the page may have run for itself.
#pragma once

// True for one call of a function and nothing else: a name that starts with a capital letter or '_', and
// arguments that are quoted texts, numbers, plain or dotted names, JSON lists or objects, or several of these
// joined by '+'. Blanks and one ';' at the end are allowed. Anything else that could run code, such as a
// second call, is refused: the texts come from downloaded scenes.
bool ZIsScriptCall(const char* script);

// True for a call of such a function with anything between its brackets. Only for what the page has set
// itself.
bool ZIsPageCallback(const char* script);
