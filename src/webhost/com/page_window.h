// The page around the control: its address, its scripts, and the way from it to other pages.
//
// All of it is reached through the control's client site, which may be null; a container need not have any
// of it either.
#pragma once

struct IOleClientSite;
class CZString;

// Makes an address of the page or its scene a full one: against the page's own address or, when the page
// has none, against the scene's, the container's, or the current directory.
int ZResolvePageURL(IOleClientSite* site, const char* address, const char* sceneAddress, CZString* resolved);

enum EZScriptResult { kZScriptDone, kZScriptFailed, kZNoScriptWindow };
EZScriptResult ZRunPageScript(IOleClientSite* site, const char* script);

// Leads the page to another address, or the user's browser when the page can't.
void ZNavigatePage(IOleClientSite* site, const char* address, bool newWindow);
