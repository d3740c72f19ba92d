/*
 * Keeps the limits of the pixels that a box covers on the screen. ComputeScreenRect projects the
 * box's vertices through the camera and widens the limits around them, and GetScreenRect turns the
 * limits into a rectangle. Rebuilding or freeing the box discards them, so they must then be
 * computed again.
 */
#include "scene/clip_box.h"

#include <algorithm>

#include "core/rect.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/object.h"

void CZClipBox::ClearCustomParams() {
    ResetClipping();
    CZMeshCube::ClearCustomParams();
}

void CZClipBox::FreeVertexData() {
    ResetClipping();
    CZMeshCube::FreeVertexData();
}

void CZClipBox::Draw(CZObject* owner, const CZCameraOptions& options, IZGraphPort3D* port) {
    port->SetColor4f(1, 0, 0, 1);
}

void CZClipBox::ResetClipping() {
    m_anyPoint = false;
    m_minX = m_maxX = m_minY = m_maxY = -1;
}

void CZClipBox::RegenerateUnlitAndReset() {
    RegenerateUnlit();
    ResetClipping();
}

void CZClipBox::CopyScreenRect(const CZClipBox& source) {
    m_anyPoint = source.m_anyPoint;
    m_minX = source.m_minX;
    m_maxX = source.m_maxX;
    m_minY = source.m_minY;
    m_maxY = source.m_maxY;
}

void CZClipBox::ComputeScreenRect(const CZRect& viewport, CZCamera* camera) {
    // Read access may rebuild the box, which resets the rectangle.
    CZGeometryAccess access(this, kZGeomReadPositions);
    ResetClipping();
    const CZFullKS* state = ZGetOwnerKS(*this);
    if (!state || !camera) return;

    // Start values for the running minimum; the reset has already put the maxima at -1.
    m_minX = viewport.width + 1;
    m_minY = viewport.height + 1;
    for (int i = 0; i < GetVertexCount(); i++) {
        CZVector3 position, pixel;
        state->TransformPoint(GetPosition(i), &position);
        if (!camera->WorldToScreenInViewport(position, viewport, &pixel)) continue;
        m_anyPoint = true;
        m_minX = std::min(m_minX, int(pixel.x));
        // Lower limits are cut off and upper ones rounded: 10.6 to 20.6 gives 10 to 21, a width of
        // 12.
        m_maxX = std::max(m_maxX, int(pixel.x + 0.5f));
        m_minY = std::min(m_minY, int(pixel.y));
        m_maxY = std::max(m_maxY, int(pixel.y + 0.5f));
    }
}

bool CZClipBox::GetScreenRect(CZRect* rect) const {
    rect->x = m_minX;
    rect->y = m_minY;
    rect->width = m_anyPoint ? m_maxX - m_minX + 1 : 0;
    rect->height = m_anyPoint ? m_maxY - m_minY + 1 : 0;
    return m_anyPoint;
}
