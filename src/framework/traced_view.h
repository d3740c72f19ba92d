// What a view in ray-tracing mode shows in one frame.
//
// The ray tracer renders in steps between the frames. Until it has a picture to show, OpenGL draws stand-ins
// of the same objects. Over the traced picture it draws what the ray tracer leaves to it, and what the user
// is moving.
#pragma once

#include <cstdint>
#include <functional>

class CZCameraOptions;
class CZFramework;
class CZObjectPasses;
class CZProcessor;
class CZRTController;
class CZWorld;
class IZGraphPort3D;
struct CZStandInPicture;

class CZTracedView {
public:
    // Draws a frame of the view with these contents.
    using FrameDrawer = std::function<void(const std::function<void(CZObjectPasses*)>& drawContents)>;

    CZTracedView(CZFramework* framework, CZRTController* tracer, IZGraphPort3D* port,
                 CZCameraOptions* options, CZStandInPicture* standIn, FrameDrawer drawFrame);

    // Whether the ray tracer has finished its picture of the scene as it is now.
    bool IsFinished();
    // Goes on with the picture for a moment, unless the user is moving something.
    void Step();
    // Traces it to its end. A viewer that is in sight starts on what it has shown so far.
    int Finish(bool inSight);

    // Draws the best picture there is. isFirst tells that the last frame had another view mode. Answers
    // kZDone when the picture is finished, and kZFailed when there is nothing to show.
    int Draw(bool isFirst);
    // Also presents it, with the progress over it.
    int Paint(bool isFirst);
    // Draws what OpenGL shows of the same scene, and keeps it; false when the world wants nothing to be seen.
    bool DrawStandIn();

private:
    int Sync();
    int Render(unsigned budget, bool inSight);
    void DrawOver(int width, int height, const uint8_t* pixels, bool keeps);
    void KeepStandIn();

    CZWorld* m_world;
    CZRTController* m_tracer;
    IZGraphPort3D* m_port;
    CZCameraOptions* m_options;
    CZStandInPicture* m_standIn;
    FrameDrawer m_drawFrame;
    CZProcessor* m_pending;  // by which the user moves something, or null
    bool m_cameraMoved = false;
    bool m_isMoving;  // the user moves the camera or an object
    int m_manipulatorState;
};
