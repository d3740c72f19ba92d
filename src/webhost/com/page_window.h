// Access to the page around the control: its address, its scripts, and navigation.
//
// Everything goes through the control's client site, which may be null or support none of this.
#pragma once

struct IOleClientSite;
class CZString;

// Makes an address from the page or its scene absolute. It is relative to the page's own address or, if there
// is none, to the scene's, the container's, or the current directory.
int ZResolvePageURL(IOleClientSite* site, const char* address, const char* sceneAddress, CZString* resolved);

enum EZScriptResult { kZScriptDone, kZScriptFailed, kZNoScriptWindow };
EZScriptResult ZRunPageScript(IOleClientSite* site, const char* script);

// Opens another address in the page or, if the page can't, in the user's browser.
void ZNavigatePage(IOleClientSite* site, const char* address, bool newWindow);
