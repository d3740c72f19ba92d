// The command line of the program.
#pragma once

#include <string>

#include "host/page.h"

struct CZHostOptions {
    std::string pictureFile;
    std::string commandFile;
    bool onScreen = false;
    double longestWait = 30;
    CZPageSettings page;
};

extern const char kZHostUsage[];

// Returns false for invalid arguments, with a message on the error output.
bool ReadHostOptions(int count, char** arguments, CZHostOptions* options);
