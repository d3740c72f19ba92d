// The commands that play the page's scripts, one on each line.
//
//     prop BackgroundColor #102030
//     get ZVersionInfo
//     save view.png
#pragma once

#include <iosfwd>

#include "host/page.h"
#include "platform/line_input.h"

// Writes one line for each command, with its result and its answer. Stops when the user closes the page.
// Returns whether all commands succeeded.
bool RunCommands(std::istream& commands, CZPage& page, double longestWait, const HostLog& log);

// The same for commands that are typed or written by another program: the page keeps running while it waits
// for the next line.
bool RunTypedCommands(CZLineInput& commands, CZPage& page, double longestWait, const HostLog& log);

// "loaded", "failed" or "timeout".
const char* GetStateName(EZPageState state);
