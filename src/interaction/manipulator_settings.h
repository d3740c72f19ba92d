// The settings for dragging objects with the mouse.
#pragma once

#include "core/color.h"
#include "core/vectors.h"
#include "scene/drag_modes.h"

enum EZScaleMode : int {
    kZScaleFree = 1,
    kZScaleX = 3,
    kZScaleY = 4,
    kZScaleZ = 5,
    kZScaleUniform = 12,
};

// The point about which the targets turn.
enum EZPivotMode : int {
    kZPivotOwnOrigin = 1,  // each about its own
    kZPivotBoxCentre = 2,  // of all targets
    kZPivotLocalPoint = 3,
    kZPivotWorldPoint = 4,
    kZPivotAutomatic = 5,  // the point in a single target's frame, else the centre of the box
};

// The initial settings of a drag, unless its action sets others. The axes, and the point of kZPivotLocalPoint
// and kZPivotAutomatic, are in the target's own frame.
struct CZManipulatorSettings {
    int m_translationMode = kZTranslateFree;
    CZVector3 m_translationAxis;
    int m_rotationMode = kZTrackballViewZ;  // an EZTrackballMode
    CZVector3 m_rotationAxis;
    int m_scaleMode = kZScaleFree;
    int m_pivotMode = kZPivotAutomatic;
    CZVector3 m_pivotPoint;
    CZColor m_feedbackColor{1, 1, 1, 1};
    CZColor m_guideFillColor{1, 1, 1, 1};
    CZColor m_guideOutlineColor{1, 1, 1, 1};
    float m_dragTransparency = 0;
    float m_guideTransparency = 0.5f;
    float m_guidePeriod = 1;         // of the guides' animation, in seconds; 0 for none
    bool m_trackballOption = false;  // stored, but without effect
    bool m_keepVolume = false;       // when one target is scaled along one axis
    bool m_collisionOn = false;
    bool m_alignOn = false;
    bool m_showGuides = true;
};
