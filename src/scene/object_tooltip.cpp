// The tooltip of an object.

#include <algorithm>

#include "core/status.h"
#include "entity/camera_options.h"
#include "entity/mouse_state.h"
#include "entity/universe_mgr.h"
#include "image/text_image.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"
#include "scene/image_object.h"
#include "scene/object.h"

constexpr int kTooltipPreset = 1;
constexpr int kTooltipLayer = 1;
constexpr int kTooltipTextLayer = 2;
constexpr int kCursorGap = 5;  // pixels between the 3D cursor and its text

// Icons are pinned to a place on the screen.
static bool IsPinned(const CZObject& object) {
    return object.IsImageObject() && !object.CanMove();
}

const char* CZObject::GetTooltip() const {
    return m_tooltip.c_str();
}

void CZObject::SetTooltip(const char* text) {
    m_tooltip = text ? text : "";
    int status = kZFailed;
    if (m_tooltip.HasText()) {
        if (m_tooltipImage) {
            status = m_tooltipImage->SetText(m_tooltip.c_str());
        } else {
            m_tooltipImage = std::make_unique<CZTextImage>();
            status = m_tooltipImage->Reset(kTooltipPreset, m_tooltip.c_str());
        }
    }
    if (ZFailed(status)) m_tooltipImage.reset();
}

void CZObject::SetTooltipColors(const CZColor& text, const CZColor& background) {
    m_tooltipTextColor = text;
    m_tooltipTextColor.Clamp();
    m_tooltipBackgroundColor = background;
    m_tooltipBackgroundColor.Clamp();
}

// Where the text starts, in normalised device coordinates.
bool CZObject::GetTooltipAnchor(const CZCameraOptions& options, const IZGraphPort3D* port, float* x,
                                float* y) {
    if (Is3DCursor()) {
        const CZMouseState* mouse = GetFramework() ? GetFramework()->GetMouseState() : nullptr;
        if (!mouse) return false;
        const POINT position = mouse->GetPosition();
        *x = 2.0f * float(position.x + kCursorGap) / float(port->GetWidth()) - 1;
        *y = -(2.0f * float(position.y - kCursorGap) / float(port->GetHeight()) - 1);
        return true;
    }
    if (!options.camera || !m_ks) return false;
    if (IsPinned(*this)) {
        CZVector2 place;
        GetParamVct2(kZParamImageScreenPosition, 0, &place);
        *x = 2 * place.x - 1;
        *y = 2 * place.y - 1;
        return true;
    }
    CZVector3 point;
    options.camera->ToNormalizedViewCoords(m_ks->GetPosition(), &point);
    *x = point.x;
    *y = point.y;
    return true;
}

void CZObject::DrawTooltip(const CZCameraOptions& options, IZGraphPort3D* port) {
    if (!m_tooltipImage) return;
    const float width = float(m_tooltipImage->GetWidth()), height = float(m_tooltipImage->GetHeight());
    const float halfPortWidth = float(port->GetWidth()) / 2, halfPortHeight = float(port->GetHeight()) / 2;
    if (!(width > 0 && height > 0 && halfPortWidth > 0 && halfPortHeight > 0)) return;
    float x, y;
    if (!GetTooltipAnchor(options, port, &x, &y)) return;

    // The object drawn before may have left its light and textures on.
    const bool wasLit = port->IsLighting();
    port->SetLighting(false);
    port->UnbindAllTextures();

    // Half a letter of margin at the sides, a pixel above and below.
    const float margin = width / 2 / (float(m_tooltip.GetLength()) * halfPortWidth);
    const float line = 1 / halfPortHeight;
    // Nobody can turn the view to read the rest of a text that belongs to an icon at its edge.
    if (IsPinned(*this) && x - margin < 1 && y - line < 1) {
        x = std::min(x, std::max(1 - 2 * margin - width / halfPortWidth, margin - 1));
        y = std::min(y, 1 - 2 * line - height / halfPortHeight);
    }
    ZDrawScreenRect(port, x - margin, y - line, x + margin + width / halfPortWidth,
                    y + line + height / halfPortHeight, kTooltipLayer, true, true, m_tooltipTextColor,
                    m_tooltipBackgroundColor);
    port->SetColor(m_tooltipTextColor);
    ZDrawTextAt3DPoint(port, m_tooltipImage.get(), x, y, kTooltipTextLayer, false);
    port->SetLighting(wasLit);
}
