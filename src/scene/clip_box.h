// A box that limits what is rendered: viewers and the ray tracer restrict their work to its rectangle on the
// screen. It is never drawn as a surface.
#pragma once

#include "geometry/mesh_primitives.h"

class CZCamera;
struct CZRect;

class CZClipBox : public CZClassOf<CZMeshCube, kZClassClipBox, kZTagClipBox> {
public:
    bool IsCopyable() const override { return false; }
    bool HasName() const override { return false; }
    void ClearCustomParams() override;
    void Draw(CZObject* owner, const CZCameraOptions& options, IZGraphPort3D* port) override;
    void FreeVertexData() override;

    // Recomputes the rectangle of the box, as its first owner's pose places it.
    void ComputeScreenRect(const CZRect& viewport, CZCamera* camera);
    // False, with an empty rectangle, when no corner was in view.
    bool GetScreenRect(CZRect* rect) const;
    void CopyScreenRect(const CZClipBox& source);
    void ResetClipping();
    // Builds the box at once, with flat faces.
    void RegenerateUnlitAndReset();

private:
    bool m_anyPoint = false;
    int m_minX = -1;
    int m_maxX = -1;
    int m_minY = -1;
    int m_maxY = -1;
};
