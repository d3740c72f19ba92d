// Pictures that a viewer keeps between frames: the still image, the stand-in for a traced picture, and the
// old picture during a change of the view mode.
#pragma once

#include <cstdint>
#include <functional>

#include "entity/camera_options.h"
#include "render_gl/graph_port.h"

// Copy the port's picture into a record, and draw one onto the port's surface.
void ZReadPicture(IZGraphPort3D* port, int pixelType, CZPixelRecord* picture);
void ZShowPicture(IZGraphPort3D* port, int width, int height, const uint8_t* pixels, int pixelType);
void ZShowPicture(IZGraphPort3D* port, const CZPixelRecord& picture);

// The number of passes for an anti-aliasing quality.
int ZStillPassCount(int quality);
// Draws the scene once for each pass, shifted by part of a pixel, and averages the pictures. The port's
// surface must be clear. With onlyFirst, stops after the first pass.
void ZAccumulatePasses(IZGraphPort3D* port, CZCamera* camera, int quality, bool onlyFirst,
                       const std::function<void()>& drawScene);

// A smooth picture of a scene that stands still.
struct CZStillImage {
    CZPixelRecord picture;
    uint64_t stamp = 0;  // of the scene in the picture
    int passCount = 0;   // 0 when it must be redrawn

    bool IsSmooth(int quality) const { return passCount >= ZStillPassCount(quality); }
};

// Shown by OpenGL until there is a traced picture; empty when stale.
struct CZStandInPicture : CZPixelRecord {
    int manipulatorState = 0;  // what manipulators had moved at the time
};

// The fade from the picture in one view mode to that in the next.
class CZViewModeFade {
public:
    // Ends any fade; from now on the view shows this mode.
    void Settle(int viewMode);
    int GetSettledMode() const { return m_settledMode; }
    bool IsRunning() const { return m_start >= 0; }
    void ForgetPicture() { m_oldPicture.pixels.clear(); }  // ends the fade at its next paint
    // Starts a fade when the camera's mode has changed, or continues it; false when there is nothing to fade.
    bool Paint(IZGraphPort3D* port, CZCamera* camera, const std::function<void()>& drawScene);

private:
    int m_settledMode = kZViewNothing;
    double m_start = -1.0;  // in seconds; negative when no fade is running
    CZPixelRecord m_oldPicture;
};
