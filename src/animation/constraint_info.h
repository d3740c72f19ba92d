// Parses a page's description of a hinge, which is one line of tagged text, such as
//
//     _NAME(door)_FROM(12)_TO(15)_POS(1|0|2.5)_ORI(0;90;0)_RAN(110)_FREE(t)
//
// Tags can be in any order; missing ones keep their defaults.
#pragma once

#include "core/engine_string.h"
#include "core/vectors.h"

struct CZConstraintInfo {
    CZString name;
    int range = 0;  // degrees
    CZString to;    // the moving object
    CZString from;  // the fixed object
    bool free = false;
    CZVector3 position;
    CZVector3 orientation;  // degrees
    bool active = true;
    bool hasPosition = false;
    bool hasOrientation = false;

    // Returns kZBadStream, without any change, for a text that doesn't begin with "_".
    int Parse(const char* text);
};
