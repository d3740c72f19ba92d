// The commands that play the page's scripts, one on each line.
//
//     prop BackgroundColor #102030
//     get ZVersionInfo
//     save view.png
#pragma once

#include <iosfwd>

#include "host/page.h"
#include "platform/line_input.h"

// Writes one line for each command: its result, and the text that it answers. Ends when the user closes the
// page, and answers whether all that were run could be done.
bool RunCommands(std::istream& commands, CZPage& page, double longestWait, const HostLog& log);

// The same for what somebody types, or another program writes: the page lives on until the next line comes.
bool RunTypedCommands(CZLineInput& commands, CZPage& page, double longestWait, const HostLog& log);

// "loaded", "failed" or "timeout".
const char* GetStateName(EZPageState state);
