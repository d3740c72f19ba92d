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

// False, with a message on the error output, for what makes no sense.
bool ReadHostOptions(int count, char** arguments, CZHostOptions* options);
