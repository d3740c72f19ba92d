/*
 * Copies pictures from the port into memory and back, averages shifted passes into a smooth still
 * image, and blends one view mode into the next. The fade rests on the two copying functions: its
 * first paint stores a picture of the old mode, and later paints lay the new scene over it. The
 * still image is averaged in the port instead and needs no copy in memory. Both leave the drawing
 * of the scene to a callback.
 */
#include "framework/kept_pictures.h"

#include <algorithm>

#include "core/rect.h"
#include "core/time_stamp.h"
#include "image/image_buffer.h"
#include "scene/camera.h"

namespace {

struct Jitter {
    float x, y;
};

// The sample position of each pass within a pixel.
const Jitter* GetJitter(int passCount) {
    static constexpr Jitter k3[] = {
        {0.5033923f, 0.8317967f}, {0.7806016f, 0.2504381f}, {0.2261829f, 0.41315535f}};
    static constexpr Jitter k4[] = {{0.375f, 0.25f}, {0.125f, 0.75f}, {0.875f, 0.25f}, {0.625f, 0.75f}};
    static constexpr Jitter k8[] = {{0.5625f, 0.4375f}, {0.0625f, 0.9375f}, {0.3125f, 0.6875f},
                                    {0.6875f, 0.8125f}, {0.8125f, 0.1875f}, {0.9375f, 0.5625f},
                                    {0.4375f, 0.0625f}, {0.1875f, 0.3125f}};
    // A count without a table of its own gets the four-pass one, so a larger new count in
    // ZStillPassCount needs a table here too.
    return passCount == 3 ? k3 : passCount == 8 ? k8 : k4;
}

}  // namespace

void ZReadPicture(IZGraphPort3D* port, int pixelType, CZPixelRecord* picture) {
    CZRect surface, strip;
    port->GetPortRect(&surface);
    port->GetStrip(&strip);
    picture->width = std::max(surface.width, 0);
    picture->height = std::max(surface.height, 0);
    picture->pixelType = pixelType;
    const size_t rowSize = size_t(picture->width) * size_t(ZPixelTypeChannelCount(pixelType));
    picture->pixels.resize(rowSize * size_t(picture->height));
    if (picture->pixels.empty()) return;
    // The record has room for the whole surface, but only the strip is read. Its first row goes to
    // row strip.y of the record: with rows of 300 bytes and strip.y at 20, to byte 6000.
    port->ReadPixels(0, strip.y, strip.width, strip.height, pixelType, kZComponentUByte,
                     picture->pixels.data() + rowSize * size_t(strip.y), rowSize * size_t(strip.height));
}

// Ends with scissor, depth test, depth writes and smooth shading switched on, whatever they were
// before.
void ZShowPicture(IZGraphPort3D* port, int width, int height, const uint8_t* pixels, int pixelType) {
    port->DisableScissor();
    port->SetSmoothShading(false);
    port->DisableDepthWrite();
    port->DisableDepthTest();
    port->DrawBackgroundImage(width, height, pixels, pixelType, -1);
    port->EnableDepthTest();
    port->EnableDepthWrite();
    port->SetSmoothShading(true);
    port->EnableScissor();
    port->UnbindAllTextures();
}

void ZShowPicture(IZGraphPort3D* port, const CZPixelRecord& picture) {
    ZShowPicture(port, picture.width, picture.height, picture.pixels.data(), picture.pixelType);
}

// ---- The still image

int ZStillPassCount(int quality) {
    return quality == 1 ? 3 : quality == 3 ? 8 : 4;
}

void ZAccumulatePasses(IZGraphPort3D* port, CZCamera* camera, int quality, bool onlyFirst,
                       const std::function<void()>& drawScene) {
    const int passCount = ZStillPassCount(quality), drawnCount = onlyFirst ? 1 : passCount;
    const Jitter* jitter = GetJitter(passCount);
    const int antialiasing = camera->GetAntialiasingMode();
    camera->SetAntialiasingMode(kZCameraSmoothMarkedEdges);
    camera->EnablePixelOffset(true);
    for (int i = 0; i < drawnCount; ++i) {
        camera->RestoreProjection(port);
        // The table counts from the pixel's edge, the offset from its centre: 0.375 becomes
        // -0.125.
        camera->SetPixelOffset(jitter[i].x - 0.5f, jitter[i].y - 0.5f);
        camera->ApplyProjection(port, true);
        // The first pass relies on the surface that the caller has cleared; later ones must wipe
        // the pass before.
        if (i > 0) port->Clear(kZOffscreenNone, true);
        drawScene();
        port->EndFrame(false);
        i == 0 ? port->AccumLoad(1.0f / float(passCount)) : port->Accumulate(1.0f / float(passCount));
    }
    // Each pass was added with a weight of 1/passCount. After one of four passes the sum has a
    // quarter of the brightness, and the factor 4/1 restores it; after all four the factor is 1.
    port->AccumReturn(float(passCount) / float(drawnCount));
    camera->SetPixelOffset(0, 0);
    camera->EnablePixelOffset(false);
    camera->SetAntialiasingMode(antialiasing);
}

// ---- Fading from one view mode to the next

void CZViewModeFade::Settle(int viewMode) {
    m_settledMode = viewMode;
    m_start = -1;
}

// On false nothing has been drawn or swapped, so the caller must paint the frame itself. A fade
// that has run out isn't settled here: m_start stays set until Settle is called.
bool CZViewModeFade::Paint(IZGraphPort3D* port, CZCamera* camera, const std::function<void()>& drawScene) {
    const int newMode = camera->GetViewMode();
    const float duration = camera->GetFadeTime();
    if (newMode == m_settledMode || m_settledMode == kZViewRayTraced || duration <= 0 ||
        port->GetWidth() < 1 || port->GetHeight() < 1)
        return false;

    const double now = ZGetTimeSeconds();
    if (!IsRunning()) {
        // Draw the old mode once more, and keep the picture.
        m_start = now;
        camera->SetViewMode(m_settledMode);
        drawScene();
        ZReadPicture(port, kZPixelRGB, &m_oldPicture);
        camera->SetViewMode(newMode);
    } else {
        if (m_oldPicture.pixels.empty() || now < m_start || now - m_start >= duration) return false;
        // Blend the new picture over it, more and more opaque.
        CZPixelRecord newPicture;
        drawScene();
        // Must be read before the old picture is drawn, because both use the same surface.
        ZReadPicture(port, kZPixelRGBA, &newPicture);
        // Grows with the elapsed time: 0.5 s into a fade of 2 s gives 63 of 255. The check above
        // keeps the value within a byte.
        const auto alpha = uint8_t((now - m_start) * 255 / duration);
        for (size_t i = 3; i < newPicture.pixels.size(); i += 4) newPicture.pixels[i] = alpha;
        ZShowPicture(port, m_oldPicture);
        ZShowPicture(port, newPicture);
    }
    port->SwapBuffers();
    return true;
}
