/*
 * Keeps a one-row RGB ramp in memory and mirrors it into one texture for hardware ports and one
 * for software ports. SetColors rewrites the texels and marks both textures stale; Bind, which has
 * the port, does the upload. Releasing a texture forgets just its id, so a later Bind builds it
 * again from the texels.
 */
#include "material/toon_ramp.h"

#include <algorithm>

#include "entity/universe_mgr.h"
#include "image/image_buffer.h"
#include "render_gl/graph_port.h"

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

void CZToonRamp::SetColors(const CZToonColors& colors) {
    const auto old = m_texels;
    // Fill cuts each range to the ramp, and later ranges win: with starts of 80 and 60, dark takes
    // 0 to 79, bright nothing, and highlight then overwrites 60 to 127.
    Fill(0, colors.brightStart, colors.dark);
    Fill(colors.brightStart, colors.highlightStart, colors.bright);
    Fill(colors.highlightStart, kSize, colors.highlight);
    m_shadowBoundary = float(colors.brightStart) / kSize;
    m_highlightBoundary = float(colors.highlightStart) / kSize;
    if (m_texels != old) m_hardware.stale = m_software.stale = true;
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
    if (texture.id == -1)
        texture.id = port->CreateTexture(kSize, 1, m_texels.data(), kZPixelRGB, 3, false, false);
    else if (texture.stale)
        port->UpdateTexture(texture.id, kSize, 1, m_texels.data(), kZPixelRGB);
    // A failed creation leaves the id at -1, so the next Bind tries again.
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
