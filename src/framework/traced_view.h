// Draws one frame of a view in ray-tracing mode.
//
// The ray tracer renders in steps between the frames. Until it has a picture to show, OpenGL draws stand-ins
// of the same objects. Over the traced picture it draws the objects that the ray tracer leaves out, and those
// that the user is moving.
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

    // Whether the traced picture is finished and still up to date.
    bool IsFinished();
    // Renders for a moment, unless the user is moving something.
    void Step();
    // Renders the picture to the end. A visible viewer starts from the picture that it has shown so far.
    int Finish(bool inSight);

    // Draws the best available picture. isFirst means that the last frame had another view mode. Returns
    // kZDone when the picture is finished, and kZFailed when there is nothing to show.
    int Draw(bool isFirst);
    // Draws, adds the progress bar, and presents the frame.
    int Paint(bool isFirst);
    // Draws the scene with OpenGL and keeps the picture; false when the world's mode shows nothing.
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
    CZProcessor* m_pending;  // with which the user moves something, or null
    bool m_cameraMoved = false;
    bool m_isMoving;  // the user is moving the camera or an object
    int m_manipulatorState;
};
