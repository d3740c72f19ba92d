// The ways in which the mouse can move and turn an object. Scenes store these numbers.
#pragma once

enum EZTranslationMode : int {
    kZTranslateFree = 1,
    kZTranslateX = 3,  // along the target's own axes
    kZTranslateY = 4,
    kZTranslateZ = 5,
    kZTranslateHorizontal = 9,  // on the screen
    kZTranslateVertical = 10,
    kZTranslateFrontBack = 11,  // over the floor
    kZTranslateGivenAxis = 13,
    kZTranslateBackFront = 14,  // under the ceiling
};

enum EZTrackballMode : int {
    kZTrackballFree = 1,
    kZTrackballNearestRing = 2,  // the start orientation's axis whose ring is nearest to the mouse
    kZTrackballLocalX = 3,
    kZTrackballLocalY = 4,
    kZTrackballLocalZ = 5,
    kZTrackballWorldX = 6,
    kZTrackballWorldY = 7,
    kZTrackballWorldZ = 8,
    kZTrackballViewX = 9,
    kZTrackballViewY = 10,
    kZTrackballViewZ = 11,
    kZTrackballLocalXOrWorldY = 12,  // the first direction chooses, as in all modes with two axes
    kZTrackballViewXOrViewY = 13,
    kZTrackballNone = 14,
    kZTrackballGivenAxis = 15,
    kZTrackballLocalXOrWorldZ = 16,
};
