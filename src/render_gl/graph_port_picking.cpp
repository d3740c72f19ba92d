// Picking by colour: every path of names has a colour of its own, and the pixels of a rectangle are counted
// by colour.
#include <algorithm>

#include "core/status.h"
#include "image/image_buffer.h"
#include "render_gl/gl_entry_points.h"
#include "render_gl/graph_port_ogl.h"

namespace {

constexpr int kOnlyKind3Mode = 2;
constexpr uint32_t kIgnoredValue = 0xFFFFFFFF;

// The colour gives the same number when it is read back as bytes.
CZColor NumberToColor(uint32_t n) {
    auto channel = [n](int shift) { return float(n >> shift & 0xFF) / 255; };
    return {channel(0), channel(8), channel(16), channel(24)};
}

}  // namespace

// Sets the current colour also during a pick, in which SetColor does nothing.
void CZGraphPort_OGL::SetPickColor(const CZColor& color) {
    m_color = color;
    if (!m_usesShaders) glColor4f(color.r, color.g, color.b, color.a);
}

int CZGraphPort_OGL::BeginPick(const CZPickRequest& request) {
    CZRect wanted(int(request.x - request.width / 2), int(request.y - request.height / 2),
                  std::max(int(request.width), 0), std::max(int(request.height), 0));
    CZRect surface(0, 0, m_width, m_height), visible;
    if (!wanted.IsEmpty() && !surface.IsEmpty()) visible.Intersect(wanted, surface);
    if (visible.IsEmpty()) return kZFailed;

    m_pickRect = visible;
    m_pickNames.clear();
    m_pickPaths.clear();
    UnbindAllTextures();
    m_pickMode = request.mode;

    // Until EndPick, turn off all OpenGL states that would change pick colours or hide them. The cached
    // states don't change.
    ApplyPickStates(false);
    glClearColor(0, 0, 0, 0);
    SetPickColor({0, 0, 0, 0});
    return kZDone;
}

void CZGraphPort_OGL::ApplyPickStates(bool on) {
    auto apply = [on](bool cached, GLenum glSwitch) {
        if (cached) on ? glEnable(glSwitch) : glDisable(glSwitch);
    };
    apply(m_state.scissor, GL_SCISSOR_TEST);
    apply(m_state.dither, GL_DITHER);
    apply(m_state.transparency, GL_BLEND);
    if (!m_usesShaders) {
        apply(m_state.pointSmooth, GL_POINT_SMOOTH);
        apply(m_state.lineSmooth, GL_LINE_SMOOTH);
    }
    ApplyColorMask();
}

void CZGraphPort_OGL::PushPickName() {
    m_pickNames.push_back({});
    SetPickColor({0, 0, 0, 0});
}

void CZGraphPort_OGL::SetPickName(int kind, CZObject* object) {
    if (m_pickNames.empty()) return;
    m_pickNames.back() = {kind, object};
    if (m_pickMode == kOnlyKind3Mode && kind != 3) {
        SetPickColor({0, 0, 0, 0});
        return;
    }
    m_pickPaths.push_back(m_pickNames);
    SetPickColor(NumberToColor(uint32_t(m_pickPaths.size())));
}

void CZGraphPort_OGL::PopPickName() {
    if (m_pickNames.empty()) return;
    m_pickNames.pop_back();
    SetPickColor({0, 0, 0, 0});
}

void CZGraphPort_OGL::EndPick(std::vector<CZPickHit>* hits) {
    hits->clear();
    if (!IsPicking()) return;

    // Count the pixels of each path. Colour 0 is the background.
    std::vector<uint32_t> values(size_t(m_pickRect.width) * m_pickRect.height);
    ReadPixels(m_pickRect.x, m_pickRect.y, m_pickRect.width, m_pickRect.height, kZPixelRGBA, kZComponentUByte,
               values.data(), values.size() * sizeof(uint32_t));
    std::vector<uint32_t> counts(m_pickPaths.size());
    for (uint32_t value : values) {
        if (value != 0 && value != kIgnoredValue && value - 1 < counts.size()) counts[value - 1]++;
    }
    for (size_t i = 0; i < counts.size(); i++) {
        if (counts[i]) hits->push_back({std::move(m_pickPaths[i]), counts[i]});
    }

    m_pickMode = 0;
    m_pickNames.clear();
    m_pickPaths.clear();
    ApplyPickStates(true);
    glClearColor(m_clearColor.r, m_clearColor.g, m_clearColor.b, m_clearColor.a);
    SetPickColor({1, 1, 1, 1});
}
