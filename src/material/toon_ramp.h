// The three colours in which toon drawings show a material.
//
// GLSL programs use them directly. The fixed pipeline looks up the colour of each point in a ramp: a texture
// of one row, from the darkest to the brightest light.
#pragma once

#include <array>
#include <cstdint>

#include "core/color.h"

class IZGraphPort3D;
class IZUniverseMgr;

// The colours of a material under the lights of a frame: in shadow, in the light, and in highlights.
struct CZToonColors {
    CZColor dark;
    CZColor bright;
    CZColor highlight;
    // The brightness steps at which the second and third colours begin, which may be out of range.
    int brightStart = 0;
    int highlightStart = 0;

    static constexpr int kSteps = 128;
};

class CZToonRamp {
public:
    // The framework releases the textures.
    explicit CZToonRamp(IZUniverseMgr* framework) : m_framework(framework) {}
    ~CZToonRamp();
    CZToonRamp(const CZToonRamp&) = delete;
    CZToonRamp& operator=(const CZToonRamp&) = delete;

    // If a colour has changed, the next Bind updates the texture.
    void SetColors(const CZToonColors& colors);

    bool Bind(IZGraphPort3D* port);
    void ReleaseHardwareTexture();
    void ReleaseSoftwareTexture();

    // Where the second and the third colour begin, from 0 to 1; -1 without colours.
    float GetShadowBoundary() const { return m_shadowBoundary; }
    float GetHighlightBoundary() const { return m_highlightBoundary; }

private:
    static constexpr int kSize = CZToonColors::kSteps;

    struct Texture {
        int id = -1;
        bool stale = true;
    };

    void Fill(int begin, int end, const CZColor& color);

    IZUniverseMgr* m_framework;
    std::array<uint8_t, kSize* 3> m_texels = {};
    Texture m_hardware;
    Texture m_software;
    float m_shadowBoundary = -1;
    float m_highlightBoundary = -1;
};
