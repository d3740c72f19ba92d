/*
 * Builds a one-row texture with three flat colours, dark, bright and highlight, from a material
 * and the frame's lights. CZToonColors computes the colours and where each begins, and Refresh
 * writes them as texels while the ramp is marked dirty. Bind then uploads the texels if needed and
 * sets up the port. Hardware and software ports have separate textures with separate stale flags,
 * so each catches up when it is next bound.
 */
#include "scene/toon_ramp.h"

#include <algorithm>
#include <cmath>

#include "entity/camera_options.h"
#include "entity/universe_mgr.h"
#include "image/image_buffer.h"
#include "material/material.h"
#include "render_gl/graph_port.h"
#include "scene/light_source_info.h"

namespace {

// A damaged material may have an angle or a shininess that is no number.
int Truncate(double value) {
    // Comparisons with NaN are false, so NaN gives 0, as do infinities and values too large to
    // convert.
    return std::abs(value) < INT16_MAX ? int(value) : 0;
}

}  // namespace

CZToonColors::CZToonColors(const CZMaterial& material, const CZCameraOptions& options)
    : dark(material.GetEmissive()), bright(dark), highlight(dark) {
    // Each sum contains the one before it: diffuse light is missing from the dark colour, and
    // specular light reaches only the highlight.
    const auto add = [](CZColor light, const CZColor& surface, std::initializer_list<CZColor*> sums) {
        light.Multiply(surface);
        for (CZColor* sum : sums) sum->Add(light);
    };
    for (int i = 0; i < options.lightCount; ++i) {
        CZColor ambient, diffuse, specular;
        options.lights[i].GetAmbient(&ambient, true);
        options.lights[i].GetDiffuse(&diffuse, true);
        options.lights[i].GetSpecular(&specular, true);
        add(ambient, material.GetAmbient(), {&dark, &bright, &highlight});
        add(diffuse, material.GetDiffuse(), {&bright, &highlight});
        add(specular, material.GetSpecular(), {&highlight});
    }

    // The angle moves the shadow's edge, the shininess that of the highlight.
    brightStart = kSteps / 2 - Truncate(std::cos(material.GetToonAngle()) * 0.5f * kSteps);
    // At a shininess of 1 only the last step is highlight. At 0 the highlight grows by a twentieth
    // of the steps.
    highlightStart = kSteps - 1 - Truncate((1 - double(material.GetShininess())) * kSteps * 0.05);
}

CZToonRamp::~CZToonRamp() {
    ReleaseHardwareTexture();
    ReleaseSoftwareTexture();
}

void CZToonRamp::ReleaseHardwareTexture() {
    if (m_hardware.id != -1) m_framework->ReleaseTextureLater(m_hardware.id);
    m_hardware.id = -1;
}

void CZToonRamp::ReleaseSoftwareTexture() {
    if (m_software.id != -1) m_framework->ReleaseOffscreenTextureLater(m_software.id);
    m_software.id = -1;
}

void CZToonRamp::Refresh(const CZMaterial& material, const CZCameraOptions& options) {
    if (!m_dirty) return;
    const CZToonColors colors(material, options);
    // The ranges exclude their end, so neighbours meet without a gap. Where they overlap, the
    // later fill wins.
    Fill(0, colors.brightStart, colors.dark);
    Fill(colors.brightStart, colors.highlightStart, colors.bright);
    Fill(colors.highlightStart, kSize, colors.highlight);
    m_shadowBoundary = float(colors.brightStart) / kSize;
    m_highlightBoundary = float(colors.highlightStart) / kSize;
    m_hardware.stale = true;
    m_software.stale = true;
    m_dirty = false;
}

void CZToonRamp::Fill(int begin, int end, const CZColor& color) {
    const CZColorBytes bytes = color.ToBytes();
    for (int i = std::max(begin, 0); i < std::min(end, kSize); ++i) {
        m_texels[i * 3] = bytes.r;
        m_texels[i * 3 + 1] = bytes.g;
        m_texels[i * 3 + 2] = bytes.b;
    }
}

bool CZToonRamp::Bind(IZGraphPort3D* port) {
    Texture& texture = port->IsHardwareAccelerated() ? m_hardware : m_software;
    // A new texture is created with the current texels and needs no update. If creation fails, the
    // id stays -1 and the next call tries again.
    if (texture.id == -1)
        texture.id = port->CreateTexture(kSize, 1, m_texels, kZPixelRGB, 3, false, false);
    else if (texture.stale)
        port->UpdateTexture(texture.id, kSize, 1, m_texels, kZPixelRGB);
    if (texture.id == -1) return false;
    texture.stale = false;

    if (port->BindTexture(kZTextureColor, texture.id) < 0) return false;
    port->SetTextureEnvMode(kZEnvReplace);
    port->SetTextureWrap(false, false);
    port->MatrixModeTexture();
    port->LoadIdentity();
    port->MatrixModeModelView();
    port->SetTextureFilterNearest(false);
    return true;
}
