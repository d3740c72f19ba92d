// The drawing options of a camera, and the context for drawing its view.
//
// Each camera has one such record, and stores its first two fields. Before each frame, a viewer completes it
// and passes it to every object's Draw.
#pragma once

#include <cstdint>

class CZCamera;
class CZIStream;
class CZLightSourceInfo;
class CZMaterial;
class CZOStream;

// The ways to draw a view. Pages use other numbers for these modes: parameter 30200009.
enum EZCameraViewMode : int {
    kZViewByMaterial = 0,
    kZViewWireframe = 1,
    kZViewShaded = 2,
    kZViewToon = 3,
    kZViewDefault = 4,
    kZViewFlat = 5,
    kZViewRayTraced = 6,
    kZViewNothing = 7,  // nothing besides a traced picture: a setting of worlds, not of cameras
    kZViewHiddenLine = 8,
};

// The display flags.
enum EZDisplayFlag : unsigned {
    kZDisplayLights = 1u << 0,        // lights are drawn as objects
    kZDisplayCameras = 1u << 1,       // cameras are drawn as objects
    kZDisplayClipBox = 1u << 5,       // the clip box's own shape is shown
    kZDisplaySelectedOnly = 1u << 6,  // only selected objects are drawn
    kZDisplayGuides = 1u << 8,        // the force fields of particles are shown
    kZDisplayTargetBox = 1u << 16,    // the box around a manipulated object
    kZDisplayAxes = 1u << 24,         // the axis tripod of internal views
    kZDisplayStatistics = 1u << 26,
    kZDisplayLoading = 1u << 27,
};

class CZCameraOptions {
public:
    int mode = 1;  // 0 to 4: the view mode in the oldest streams, now only stored
    unsigned displayFlags = 0;
    bool hasTimeline = false;             // of a framework that wasn't created by a page's control
    bool inTimeline = false;              // timeline mode is on, so every view is an internal one
    bool noOverlay = false;               // draw only the ray tracer's shapes, and no overlay
    int worldViewMode = kZViewNothing;    // of the world; used while the camera is ray tracing
    CZCamera* camera = nullptr;           // the one that draws
    int lightCandidates = 0;              // the number of lights examined for this frame
    CZLightSourceInfo* lights = nullptr;  // of the viewer, the first lightCount in use
    int lightCount = 0;
    CZMaterial* defaultMaterial = nullptr;  // for shapes that have none
    int passIndex = 0;                      // 0 the main pass, 1 picking
    bool edgeOnly = false;                  // this pass draws smooth edges over the finished picture
    int edgeSubPass = 0;                    // of flat surfaces with outlines: 0 the faces, 1 the outlines

    bool HasDisplayFlag(EZDisplayFlag flag) const { return (displayFlags & flag) != 0; }

    // legacyFlag is a setting of the camera, which only old streams contain.
    int Read(CZIStream& stream, bool* legacyFlag);
    int Write(CZOStream& stream) const;
};
