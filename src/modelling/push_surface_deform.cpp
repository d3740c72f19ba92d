/*
 * Dents a mesh where the line of a tool under the mouse meets it. Each update advances the
 * strength by the elapsed time, lets the tool follow the mouse, derives the origin and direction
 * of the push from the triangles near the tool's line, and then displaces the vertices within
 * reach. Starting a push or a release only sets a rate and some flags, which take effect in later
 * updates. Distances are measured in world space, and the moved vertices are transformed back into
 * the mesh's own space.
 */
#include "modelling/push_surface_deform.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "core/persist_context.h"
#include "core/plane_and_lines.h"
#include "core/scalar.h"
#include "core/status.h"
#include "core/time_stamp.h"
#include "entity/entity_refs.h"
#include "entity/mouse_state.h"
#include "entity/universe_mgr.h"
#include "geometry/mesh_surface.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

// A tenth of the box's diagonal. The setters compare so that a NaN also ends up at this limit.
constexpr float kMinRadius = 0.1f;

// No time is later than DBL_MAX, so the first UpdateAmount only records the clock and doesn't
// count the time before it as elapsed.
CZPushSurfaceDeform::CZPushSurfaceDeform() : m_lastTime(DBL_MAX) {}

CZGeometry* CZPushSurfaceDeform::GetTargetGeometry() const {
    return m_mesh;
}

void CZPushSurfaceDeform::SetShape(CZShape* shape) {
    MarkLoaded();
    Link(shape);
}

void CZPushSurfaceDeform::Link(CZShape* shape) {
    // Only a mesh has a surface to push.
    CZGeometry* geometry = shape->GetGeometry();
    // Returns before anything is changed, so a shape that doesn't qualify leaves an existing link
    // as it was.
    if (!geometry || !geometry->IsKindOf(kZClassMeshSurface) || !shape->GetKS()) return;
    m_shape.SetEntity(shape);
    m_mesh = static_cast<CZMeshSurface*>(geometry);
    m_state = shape->GetKS();
    // Comes last because GetInput hands out the mesh and the pose set above.
    LinkSlots();
}

void CZPushSurfaceDeform::Reset() {
    // Done while GetInput still returns the linked mesh and pose; the pointers are cleared
    // afterwards.
    UnlinkSlots();
    m_shape.Detach();
    m_mesh = nullptr;
    m_state = nullptr;
    m_pushed = {};
    CZGeomModifier::Reset();
}

// ---- Parameters

const CZParamRow* CZPushSurfaceDeform::FindParam(int id) {
    using T = CZPushSurfaceDeform;
    // The rows go through the setters, so their lower limits also hold for values set by id.
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::m_influenceRadius, &T::SetInfluenceRadius>(kZParamPushInfluenceRadius),
        ZParam<&T::m_contactRadius, &T::SetContactRadius>(kZParamPushContactRadius),
        ZParam<&T::m_depth, &T::SetDepth>(kZParamPushDepth),
    };
    return ZFindParam<kRows>(id);
}

void CZPushSurfaceDeform::SetInfluenceRadius(float radius) {
    m_influenceRadius = radius > kMinRadius ? radius : kMinRadius;
}

void CZPushSurfaceDeform::SetContactRadius(float radius) {
    m_contactRadius = radius > kMinRadius ? radius : kMinRadius;
}

void CZPushSurfaceDeform::SetDepth(float depth) {
    m_depth = depth > 0 ? depth : 0;
}

// ---- Stream

int CZPushSurfaceDeform::WriteData(CZOStream& stream) {
    const int status = CZGeomModifier::WriteData(stream);
    if (ZFailed(status)) return status;
    // ReadData relies on this sequence. The rate isn't stored: a newly created deformer that reads
    // a half-pressed dent keeps it at that strength until StartPush or StartRelease gives it a
    // rate.
    for (float value : {m_contactRadius, m_influenceRadius, m_depth, m_amount}) stream.WriteFloat(value);
    m_toolPoint.Write(stream);
    return m_toolDirection.Write(stream);
}

int CZPushSurfaceDeform::ReadData(CZIStream& stream) {
    const int status = CZGeomModifier::ReadData(stream);
    if (ZFailed(status)) return status;
    for (float* value : {&m_contactRadius, &m_influenceRadius, &m_depth, &m_amount}) stream.ReadFloat(value);
    m_toolPoint.Read(stream);
    return m_toolDirection.Read(stream);
}

int CZPushSurfaceDeform::WriteRefs(CZOStream& stream) {
    return ZWriteRef(*this, stream, m_shape.GetEntity());
}

int CZPushSurfaceDeform::ReadRefs(CZIStream& stream) {
    CZShape* shape = nullptr;
    const int status = ZReadOptionalRef(*this, stream, kZClassShape, &shape);
    // The shape is optional. Without one, a new deformer stays unlinked and Update returns at
    // once.
    if (shape) Link(shape);
    return status;
}

// ---- Slots

CZSlot CZPushSurfaceDeform::GetInput(int slot) const {
    // The order is the deformer itself, the mesh and the mesh's pose, and the length must agree
    // with GetInputCount. The last two are null until a shape is linked.
    CZIOEntity* const inputs[] = {const_cast<CZPushSurfaceDeform*>(this), m_mesh, m_state};
    if (slot < 0 || slot >= GetInputCount()) return {};
    return {inputs[slot], kZWholeEntity};
}

// ---- The course of a push

void CZPushSurfaceDeform::StartPush() {
    m_rate = m_pushSpeed;
    m_poseFrozen = false;
    m_atRest = false;
}

// Freezes the pose, so that the dent fades where it was made instead of travelling with the mouse.
// At the default speed of 0.5, a full dent takes two seconds to disappear.
bool CZPushSurfaceDeform::StartRelease() {
    m_rate = -m_releaseSpeed;
    const bool nothingToRelease = !(m_amount > 0);
    if (nothingToRelease)
        m_atRest = true;
    else
        m_poseFrozen = true;
    return nothingToRelease;
}

void CZPushSurfaceDeform::UpdateAmount() {
    const double now = ZGetTimeSeconds();
    if (now > m_lastTime) {
        // The rate is negative during a release: from 0.3 at -0.5 per second, 0.2 seconds lead to
        // 0.2, while 0.8 seconds would give -0.1 and end the release at 0.
        const float amount = m_amount + float(now - m_lastTime) * m_rate;
        if (amount > 0) {
            m_amount = std::min(amount, 1.0f);
        } else {
            // The event is sent just on the step from above zero to zero, not by later updates
            // that find the amount at zero already.
            if (m_amount > 0) {
                m_poseFrozen = false;
                m_atRest = true;
                GetFramework()->AddUniverseEventInfo(this);
            }
            m_amount = 0;
        }
    }
    // Also stored when no time has passed; this is what replaces the initial DBL_MAX.
    m_lastTime = now;
}

void CZPushSurfaceDeform::UpdateToolPose() {
    CZCamera* camera = GetFramework()->GetActiveCamera();
    IZGraphPort3D* port = GetFramework()->GetActiveGraphPort();
    const CZMouseState* mouse = GetFramework()->GetMouseState();
    CZVector3 point;
    // If the pose is frozen, something is missing or the point can't be found, the previous pose
    // stays in use. The mouse coordinates are taken as signed 16-bit numbers, so 65535 means -1,
    // just outside the edge.
    if (m_poseFrozen || !camera || !camera->GetKS() || !port || !mouse ||
        !camera->ScreenToWorld(float(int16_t(mouse->x)), float(int16_t(mouse->y)), port, &point))
        return;
    m_toolPoint = point;
    // Under an orthographic camera all lines of sight are parallel to its z axis. Otherwise the
    // line runs from the camera's position through the point.
    m_toolDirection = camera->IsOrthographic() ? -camera->GetKS()->GetRotation().GetZAxis()
                                               : point - camera->GetKS()->GetPosition();
    m_toolDirection.Normalize();
}

// ---- Pushing

// Finds the direction of the push into the surface, and its origin in front of the surface. False when the
// tool misses.
bool CZPushSurfaceDeform::FindContact(float contactRadius, CZVector3* origin, CZVector3* direction) const {
    CZVector3 sum, nearest;
    float nearestDistance = FLT_MAX;
    bool found = false;
    for (int t = 0; t < m_mesh->GetTriangleCount(); t++) {
        CZVector3 normal = m_mesh->GetFaceNormal(t);
        m_state->TransformNormalInPlace(&normal);
        // Counts only triangles that face the tool, so the far side of the mesh can't turn the
        // mean normal around.
        if (!(normal.Dot(m_toolDirection) < 0)) continue;
        CZVector3 centroid;
        m_mesh->GetTriangleCentroid(t, &centroid);
        m_state->TransformPointInPlace(&centroid);
        const CZVector3 offset = centroid - m_toolPoint;
        // The distance from the tool's line, not from its point: the part of the offset along the
        // unit direction is removed. With direction (0, 0, -1), an offset of (3, 4, 10) leaves (3,
        // 4, 0), a distance of 5.
        const float distance = (offset - m_toolDirection * offset.Dot(m_toolDirection)).Length();
        if (distance < contactRadius) {
            found = true;
            sum += normal;
        }
        if (distance < nearestDistance) {
            nearestDistance = distance;
            nearest = centroid;
        }
    }
    if (!found) return false;

    // Push along the mean normal, from the same distance to the surface as the tool.
    sum.Normalize();
    *direction = sum.Dot(m_toolDirection) > 0 ? sum : -sum;
    // The plane passes through the centroid nearest to the tool's line, perpendicular to the push,
    // and stands in for the surface when the line is intersected.
    CZPlane plane;
    plane.SetFromPointNormal(nearest, *direction);
    CZVector3 hit;
    // A line parallel to the plane has no such point and counts as a miss.
    if (!plane.IntersectLine(m_toolPoint, m_toolDirection, &hit)) return false;
    *origin = hit - *direction * (hit - m_toolPoint).Length();
    return true;
}

int CZPushSurfaceDeform::Update() {
    if (!m_mesh) return kZDone;
    UpdateAmount();
    // Checked before the pose is updated and the mesh is accessed, so an idle deformer costs
    // almost nothing.
    if (m_amount <= 0) return kZDone;

    // All sizes are relative to the diagonal of the mesh's box.
    CZGeometryAccess reading(
        m_mesh, kZGeomReadPositions | kZGeomReadTopology | kZGeomReadFaceNormals | kZGeomReadVertexNormals);
    CZVector3 boxMin = m_mesh->GetBoundingBox().min, boxMax = m_mesh->GetBoundingBox().max;
    m_state->TransformPointInPlace(&boxMin);
    m_state->TransformPointInPlace(&boxMax);
    const float diagonal = (boxMax - boxMin).Length();
    // With a depth of 0.2, half strength and a diagonal of 10, the deepest displacement is 1.
    const float depth = m_depth * m_amount * diagonal;
    UpdateToolPose();
    CZVector3 origin, direction;
    if (!FindContact(m_contactRadius * diagonal, &origin, &direction)) return kZDone;
    // The farther of the two box corners along the push, plus the depth. No vertex is pushed
    // beyond this distance from the origin.
    const float limit = std::max((boxMin - origin).Dot(direction), (boxMax - origin).Dot(direction)) + depth;

    // Find the vertices that are near the push and face it.
    m_pushed.clear();
    const float influence = m_influenceRadius * diagonal;
    float largest = 0;
    for (int i = 0; i < m_mesh->GetVertexCount(); i++) {
        CZVector3 position;
        m_state->TransformPoint(m_mesh->GetPosition(i), &position);
        const CZVector3 offset = position - origin;
        const float axial = offset.Dot(direction);
        const float radial = (offset - direction * axial).Length();
        if (!(radial < influence)) continue;
        // Taken before the next two tests, so the falloff reaches out to the farthest vertex
        // within the influence even if that vertex isn't moved.
        largest = std::max(largest, radial);
        // Skips vertices level with the origin of the push or behind it.
        if (!(axial > 0)) continue;
        CZVector3 normal = m_mesh->GetVertexNormals()[i];
        m_state->TransformNormalInPlace(&normal);
        if (normal.Dot(direction) < 0) m_pushed.push_back({i, axial, radial});
    }
    // The indices and distances needed below are held in m_pushed, so reading can end before the
    // access for writing opens. When no vertex was caught, the mesh isn't opened for writing.
    reading.Close();
    if (m_pushed.empty()) return kZDone;

    // Push them in, most in the middle, and a little apart.
    CZGeometryAccess writing(m_mesh, kZGeomReadPositions | kZGeomWritePositions);
    for (const PushedVertex& vertex : m_pushed) {
        CZVector3 position;
        m_state->TransformPoint(m_mesh->GetPosition(vertex.index), &position);
        // What remains of the offset is perpendicular to the push and has the length
        // vertex.radial.
        const CZVector3 outward = position - origin - direction * vertex.axial;
        const float ratio = largest > 0 ? vertex.radial / largest : 0;
        // The cosine gives the full depth at ratio 0, half of it at 0.5 and nothing at 1, so the
        // dent meets its surroundings smoothly. The second term keeps a vertex from passing the
        // limit and is never negative.
        const float push =
            std::min((std::cos(kZPi * ratio) + 1) * 0.5f * depth, std::max(0.0f, limit - vertex.axial));
        position += direction * push;
        // A vertex on the axis has no outward direction, and its radial distance of 0 would be
        // divided by.
        if (vertex.radial > 0) {
            // The sine term is 0.5 near the axis, 1 at a third of the largest distance and 0 at
            // its end. With a largest distance of 2 and full strength, a vertex at one third moves
            // outward by 0.3.
            const float stretch = (std::sin(1.5f * kZPi * ratio) + 1) * 0.5f * (0.15f * largest * m_amount);
            position += outward * (stretch / vertex.radial);
        }
        m_state->InverseTransformPointInPlace(&position);
        m_mesh->GetPositions()[vertex.index] = position;
    }
    return kZDone;
}
