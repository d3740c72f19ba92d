// Pictures that a viewer keeps between frames: the still image, what stands in for a traced one, and the old
// one while the view mode changes.
#pragma once

#include <cstdint>
#include <functional>

#include "entity/camera_options.h"
#include "render_gl/graph_port.h"

// Copies what the port has drawn, and fills its surface with a picture.
void ZReadPicture(IZGraphPort3D* port, int pixelType, CZPixelRecord* picture);
void ZShowPicture(IZGraphPort3D* port, int width, int height, const uint8_t* pixels, int pixelType);
void ZShowPicture(IZGraphPort3D* port, const CZPixelRecord& picture);

// Passes that an anti-aliasing quality needs.
int ZStillPassCount(int quality);
// Draws the scene once for each pass, moved by a part of a pixel, and averages the pictures. The port's
// surface is clear; onlyFirst leaves it at one pass.
void ZAccumulatePasses(IZGraphPort3D* port, CZCamera* camera, int quality, bool onlyFirst,
                       const std::function<void()>& drawScene);

// A smooth picture of a scene that stands still.
struct CZStillImage {
    CZPixelRecord picture;
    uint64_t stamp = 0;  // of the scene that it shows
    int passCount = 0;   // 0 while it must be drawn anew

    bool IsSmooth(int quality) const { return passCount >= ZStillPassCount(quality); }
};

// What OpenGL shows until there is a traced picture; empty when it is stale.
struct CZStandInPicture : CZPixelRecord {
    int manipulatorState = 0;  // what manipulators had moved then
};

// The fade from the picture in one view mode to that in the next.
class CZViewModeFade {
public:
    // From now on the view shows this mode; no fade runs.
    void Settle(int viewMode);
    int GetSettledMode() const { return m_settledMode; }
    bool IsRunning() const { return m_start >= 0; }
    void ForgetPicture() { m_oldPicture.pixels.clear(); }  // ends the fade at its next paint
    // Starts a fade where the camera has changed its mode, or goes on with it; false when none is to be seen.
    bool Paint(IZGraphPort3D* port, CZCamera* camera, const std::function<void()>& drawScene);

private:
    int m_settledMode = kZViewNothing;
    double m_start = -1.0;  // seconds; negative while there is none
    CZPixelRecord m_oldPicture;
};
