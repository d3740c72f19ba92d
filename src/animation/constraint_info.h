// A hinge as a page describes it: one line of tagged text, such as
//
//     _NAME(door)_FROM(12)_TO(15)_POS(1|0|2.5)_ORI(0;90;0)_RAN(110)_FREE(t)
//
// Tags stand in any order, and what is missing keeps its default.
#pragma once

#include "core/engine_string.h"
#include "core/vectors.h"

struct CZConstraintInfo {
    CZString name;
    int range = 0;  // degrees
    CZString to;    // the object that moves
    CZString from;  // the one that holds it
    bool free = false;
    CZVector3 position;
    CZVector3 orientation;  // degrees
    bool active = true;
    bool hasPosition = false;
    bool hasOrientation = false;

    // kZBadStream, with nothing changed, for a text that doesn't begin with "_".
    int Parse(const char* text);
};
