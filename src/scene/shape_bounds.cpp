// The bounds of a shape.

#include "geometry/geometry.h"
#include "scene/box_helpers.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

namespace {

struct CZGrowingSphere {
    CZVector3 centre;
    double radius;
};

// A sphere around the centre of the points' box, as wide as the widest pair of extreme points.
CZGrowingSphere GetFirstSphere(const std::vector<CZVector3>& points) {
    const CZVector3* low[3] = {&points[0], &points[0], &points[0]};
    const CZVector3* high[3] = {&points[0], &points[0], &points[0]};
    for (const CZVector3& p : points) {
        for (int axis = 0; axis < 3; axis++) {
            if (p[axis] < (*low[axis])[axis])
                low[axis] = &p;
            else if (p[axis] > (*high[axis])[axis])
                high[axis] = &p;
        }
    }
    double width[3];
    for (int axis = 0; axis < 3; axis++) width[axis] = CZVector3::DistanceSquared(*low[axis], *high[axis]);
    const int widest = width[0] > width[1] && width[0] > width[2]   ? 0
                       : width[1] > width[0] && width[1] > width[2] ? 1
                                                                    : 2;
    return {{(low[0]->x + high[0]->x) / 2, (low[1]->y + high[1]->y) / 2, (low[2]->z + high[2]->z) / 2},
            std::sqrt(width[widest] / 4)};
}

// Moves and grows the sphere just enough to hold the point too.
void Include(CZGrowingSphere* sphere, const CZVector3& p) {
    const double distance = CZVector3::Distance(sphere->centre, p);
    if (distance <= sphere->radius) return;
    const double radius = (distance + sphere->radius) / 2;
    for (int i = 0; i < 3; i++)
        sphere->centre[i] = float((radius * sphere->centre[i] + (distance - radius) * p[i]) / distance);
    sphere->radius = radius;
}

}  // namespace

const CZBox3D* CZShape::GetLocalBBoxRef() {
    static const CZBox3D empty;
    return m_geometry ? &m_geometry->GetBoundingBox() : &empty;
}

void CZShape::MarkSpheresStale() {
    m_exactSeen = {};
    m_boxSeen = {};
}

bool CZShape::IsExactSphereStale() const {
    return m_exactSeen.geometry != m_geometry->GetPositionChangeCount() ||
           m_exactSeen.scale != GetKS()->GetScaleChangeCount();
}

// Rebuilds the sphere from the vertices. Under a uniform scale it is computed in the shape's own frame, so
// that later turns and moves only transform its centre.
void CZShape::RebuildExactSphere() {
    const CZFullKS& state = *GetKS();
    const CZVector3& scale = state.GetScale();
    const bool uniform = scale.x == scale.y && scale.y == scale.z;
    std::vector<CZVector3> points(m_geometry->GetPositions(),
                                  m_geometry->GetPositions() + m_geometry->GetVertexCount());
    if (!uniform)
        for (CZVector3& p : points) state.TransformPointInPlace(&p);
    if (points.empty()) {
        m_exactSphere.Set(state.GetPosition(), 0);
        m_exactLocalCenter = {0, 0, 0};
        return;
    }

    // Take points from both halves in turn: neighbouring ones would drag the sphere along in small steps.
    CZGrowingSphere sphere = GetFirstSphere(points);
    const size_t half = (points.size() + 1) / 2;
    for (size_t i = 0; i < half; i++) {
        Include(&sphere, points[i]);
        if (i + half < points.size()) Include(&sphere, points[i + half]);
    }

    if (uniform) {
        m_exactLocalCenter = sphere.centre;
        state.TransformPointInPlace(&sphere.centre);
        sphere.radius *= std::abs(scale.x);
    } else {
        state.InverseTransformPoint(sphere.centre, &m_exactLocalCenter);
    }
    m_exactSphere.Set(sphere.centre, float(sphere.radius));
}

// Brings the exact sphere up to date. If the shape has only moved, its sphere moves with it.
void CZShape::UpdateExactSphere() {
    const CZFullKS& state = *GetKS();
    if (IsExactSphereStale())
        RebuildExactSphere();
    else if (m_exactSeen.pose != state.GetChangeCount())
        state.TransformPoint(m_exactLocalCenter, &m_exactSphere.centre);
    m_exactSeen = {m_geometry->GetPositionChangeCount(), state.GetChangeCount(), state.GetScaleChangeCount()};
}

const CZBoundingSphere* CZShape::GetBoundingSphere() {
    if (!GetKS()) return nullptr;
    if (!m_geometry) {
        m_exactSphere.Set(GetKS()->GetPosition(), 0);
        return &m_exactSphere;
    }
    CZGeometryAccess access(m_geometry, kZGeomReadPositions);
    UpdateExactSphere();
    return &m_exactSphere;
}

const CZBoundingSphere* CZShape::GetQuickBoundingSphere() {
    if (!GetKS() || !m_geometry) return GetBoundingSphere();
    CZGeometryAccess access(m_geometry, kZGeomReadPositions);
    if (!IsExactSphereStale()) {
        UpdateExactSphere();
        return &m_exactSphere;
    }

    // Use the sphere around the box: it takes eight points instead of all.
    const CZCountsSeen now{m_geometry->GetPositionChangeCount(), GetKS()->GetChangeCount()};
    if (m_boxSeen.geometry != now.geometry || m_boxSeen.pose != now.pose) {
        ZBoundingSphereOfBox(GetLocalBBoxRef(), GetKS(), &m_boxSphere);
        m_boxSeen = now;
    }
    return &m_boxSphere;
}
