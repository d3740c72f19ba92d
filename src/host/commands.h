// The commands that play the page's scripts, one on each line.
//
//     prop BackgroundColor #102030
//     get ZVersionInfo
//     save view.png
#pragma once

#include "host/page.h"

#include <iosfwd>

// Writes one line for each command: its result, and the text that it answers.
void RunCommands(std::istream& commands, CZPage& page, double longestWait, const HostLog& log);

// "loaded", "failed" or "timeout".
const char* GetStateName(EZPageState state);
