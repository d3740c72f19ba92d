// A shape as a source of light.

#include <algorithm>
#include <cmath>

#include "core/hit_differentials.h"
#include "core/rt_ray.h"
#include "core/scalar.h"
#include "geometry/mesh_surface.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

// The least facing shares of lamps of three kinds. An open tube has 0, half a globe 0.5, and a flat shape 1.
constexpr float kPendantShare = 0.1f;
constexpr float kBowlShare = 0.45f;
constexpr float kPanelShare = 0.95f;

void CZShape::MarkEmissionStale() {
    m_emissionSeen = {};
    m_planar = false;
}

void CZShape::UpdateEmission() {
    CZMeshSurface* mesh = ZCastTo<CZMeshSurface>(m_geometry);
    CZFullKS* state = GetKS();
    if (!mesh || !state) return;
    CZGeometryAccess access(mesh, kZGeomReadPositions | kZGeomReadFaceNormals | kZGeomReadTopology);

    // Both decisions depend on the geometry's counter, so take them before it is stored.
    const CZCountsSeen now{mesh->GetPositionChangeCount(), state->GetChangeCount(),
                           state->GetScaleChangeCount()};
    const bool reshaped = now.geometry != m_emissionSeen.geometry;
    const bool resized = reshaped || now.scale != m_emissionSeen.scale;
    const bool moved = reshaped || now.pose != m_emissionSeen.pose;
    m_emissionSeen = now;

    if (resized) m_totalArea = mesh->ComputeAreaTable(state, &m_areaTable);
    if (!moved) return;
    m_planar = mesh->IsPlanar(&m_emitterNormal);
    state->TransformNormalInPlace(&m_emitterNormal);
    m_emitterNormal.Normalize();
    m_solidAngle = m_planar ? kZPi : mesh->GetOpenEdgeCount() > 0 ? 2 * kZPi : 4 * kZPi;
    mesh->GetCentroid(&m_emitterCenter);
    state->TransformPointInPlace(&m_emitterCenter);
    if (resized) UpdateFacing(*mesh);
}

void CZShape::UpdateFacing(const CZMeshSurface& mesh) {
    CZVector3 mean;
    float straightest = 0, outwards = 0;
    for (size_t t = 0; t < m_areaTable.size(); t++) {
        CZVector3 normal = mesh.GetFaceNormal(int(t));
        GetKS()->TransformNormalInPlace(&normal);
        normal.Normalize();
        straightest = std::max(straightest, normal.Dot(m_emitterNormal));
        normal *= m_areaTable[t] - (t > 0 ? m_areaTable[t - 1] : 0);
        mean += normal;
        CZVector3 point;
        mesh.GetTriangleCentroid(int(t), &point);
        GetKS()->TransformPointInPlace(&point);
        outwards += normal.Dot(point - m_emitterCenter);
    }
    m_facingShare = mean.Length();

    // What only glows inside, such as a metal pendant, shines through its opening.
    const bool onlyGlowsInside = outwards < 0 && mesh.IsSingleSided();
    // Other open shapes glow on both sides, like lampshades, but panels don't.
    m_glowsOnBothSides = !onlyGlowsInside && m_facingShare < kPanelShare && mesh.GetOpenEdgeCount() > 0;
    // Flared lampshades can have the share of a bowl, but are slanted everywhere, while some part of a bowl
    // faces straight to its side.
    const bool isBowlOrPanel = m_planar || (m_facingShare > kBowlShare && straightest > 0.9f);
    m_facesOneSide = onlyGlowsInside ? m_planar || m_facingShare > kPendantShare
                                     : isBowlOrPanel && (mesh.IsSingleSided() || !m_glowsOnBothSides);

    m_depthBehindCenter = 0;
    for (int t = 0; t < mesh.GetTriangleCount(); t++) {
        int corners[3];
        mesh.GetTriangleVertices(t, corners);
        for (const int corner : corners) {
            CZVector3 point = mesh.GetPosition(corner);
            GetKS()->TransformPointInPlace(&point);
            const float depth = (m_emitterCenter - point).Dot(m_emitterNormal);
            m_depthBehindCenter = std::max(m_depthBehindCenter, depth);
        }
    }
}

int CZShape::SampleEmitterPoint(float u1, float u2, float u3, CZHitAttributes* sample) {
    CZMeshSurface* mesh = ZCastTo<CZMeshSurface>(m_geometry);
    const int count = int(m_areaTable.size());
    if (!mesh || count == 0) return -1;

    // Find the triangle whose share of the area holds the first number. A mesh's triangles are of similar
    // size, so the search starts at the proportional index; rounding can leave the last share a little below
    // 1.
    int triangle = std::clamp(int(float(count) * u1), 0, count - 1);
    while (triangle > 0 && m_areaTable[triangle - 1] >= u1) triangle--;
    while (triangle < count - 1 && m_areaTable[triangle] < u1) triangle++;

    CZRTPixelHit hit;
    hit.primitive = triangle;
    hit.u = 1 - std::sqrt(u2);
    hit.v = std::sqrt(u2) * u3;
    if (m_planar)
        mesh->GetPickAttributes(hit, nullptr, false, false, GetKS(), sample);
    else
        mesh->GetHitAttributes(hit, nullptr, false, false, GetKS(), sample);
    return triangle;
}

float CZShape::GetProjectedArea(const CZVector3& direction) {
    const CZMeshSurface* mesh = ZCastTo<CZMeshSurface>(m_geometry);
    return mesh && GetKS() ? mesh->ComputeProjectedArea(GetKS(), direction) : 0;
}
