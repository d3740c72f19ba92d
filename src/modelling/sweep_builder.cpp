/*
 * Sweeps the control points of one curve into a mesh, straight along their normal or along the
 * control points of a second curve. ZBuildSweepMesh counts rings and quads first and stops if
 * there are too many. It then flattens the outline into a Profile, takes the place of each ring
 * from GetStraightRing or PathRings, writes the scaled and twisted points, and joins them by
 * index. PathRings carries its frame from one ring to the next, so it must be asked once per ring,
 * in order.
 */
#include "modelling/sweep_builder.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "core/polygon_math.h"
#include "core/status.h"
#include "geometry/mesh_surface.h"
#include "geometry/polygon_2d.h"
#include "modelling/subdiv_curve.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

CZSubdivCurve* ZGetShownCurve(CZObject* object) {
    auto* shape = ZCastTo<CZShape>(object);
    return shape ? ZCastTo<CZSubdivCurve>(shape->GetGeometry()) : nullptr;
}

namespace {

// The place of one copy of the outline: its centre, and a frame whose first two axes span its plane.
struct Ring {
    CZVector3 origin;
    CZMatrix3 axes;
};

// The outline, moved to the origin and turned into the xy plane, with its original centre and normal.
struct Profile {
    std::vector<CZVector3> points;
    CZVector3 centre;
    CZVector3 normal;
    CZOrientation toPlane;

    Profile(const CZSubdivCurve& curve, const CZFullKS* state) {
        for (int j = 0; j < curve.GetOrderedVertexCount(); j++) points.push_back(curve.GetOrderedVertex(j));
        ZPolygonNormal(int(points.size()), points.data(), &normal);
        // The sign of the normal depends on which way the points run. With z made non-negative, an
        // outline in the xy plane is swept towards +z however it was drawn: (0, 0, -1) becomes (0,
        // 0, 1).
        if (normal.z < 0) normal = -normal;
        ZPointsCentroid(int(points.size()), points.data(), &centre);
        toPlane.SetRotationBetween(normal, {0, 0, 1});
        const CZVector3 scale = state ? state->GetScale() : CZVector3(1, 1, 1);
        for (CZVector3& p : points) {
            // The scale is applied before the turn, while the points still lie along the object's
            // own axes, and about the centre, which GetStraightRing places separately.
            p -= centre;
            p = toPlane.Rotate(ZMultiplyEach(p, scale));
        }
    }
};

// In a straight sweep, all rings are placed like the outline.
Ring GetStraightRing(const Profile& profile, const CZFullKS* state, CZVector3* direction) {
    CZOrientation orientation = profile.toPlane.GetInverse();
    Ring ring{profile.centre, {}};
    *direction = profile.normal;
    if (state) {
        state->TransformPointInPlace(&ring.origin);
        state->TransformVectorInPlace(direction);
        orientation.PreMultiplyBy(state->GetRotation());
    }
    ring.axes = orientation.GetMatrix();
    return ring;
}

// Rings along a path follow its frame without spinning.
class PathRings {
public:
    PathRings(CZSubdivCurve* path, const CZFullKS* state) : m_path(path), m_state(state) {}

    // The first call takes a whole frame from the curve. Later calls turn the previous frame from
    // its x axis to the new tangent, so that no turn about the path itself is added.
    Ring GetNext(CZVector3* direction) {
        Ring ring;
        const float length = m_path->GetOrderedVertexLength(m_next);
        if (m_next++ == 0) {
            m_path->EvaluateFrame(length, &ring.origin, &m_frame);
        } else {
            CZVector3 tangent;
            m_path->GetPointAndTangentAtLength(length, kZTangentAverage, &ring.origin, &tangent);
            m_frame.PreMultiplyBy(CZOrientation::Between(m_frame.GetXAxis(), tangent));
        }

        // The outline is perpendicular to the path.
        CZOrientation orientation =
            CZOrientation::FromAxes(m_frame.GetYAxis(), m_frame.GetZAxis(), m_frame.GetXAxis());
        *direction = m_frame.GetXAxis();
        // With a path, place and rotation come from the path's object. Of the profile's object,
        // the scale alone counts, and Profile has already put it into the points.
        if (m_state) {
            m_state->TransformPointInPlace(&ring.origin);
            m_state->TransformVectorInPlace(direction);
            orientation.PreMultiplyBy(m_state->GetRotation());
        }
        ring.axes = orientation.GetMatrix();
        return ring;
    }

private:
    CZSubdivCurve* m_path;
    const CZFullKS* m_state;
    int m_next = 0;
    // Kept in the path's own space, without the rotation of m_state, because the next tangent is
    // given in that space too.
    CZOrientation m_frame;
};

}  // namespace

void ZBuildSweepMesh(CZMeshSurface* mesh, CZFullKS* ownerState, CZObject* profileObject, CZObject* pathObject,
                     const CZSweepOptions& options) {
    CZSubdivCurve* profileCurve = ZGetShownCurve(profileObject);
    if (!profileCurve) return;
    CZGeometryAccess profileAccess(profileCurve, kZGeomReadPositions | kZGeomReadTopology);
    // The counts are 64 bits wide so that the limit below is tested on true values: 1000 points
    // with 4000000 steps make 4000000000 quads, too many for an int.
    const int64_t n = profileCurve->GetOrderedVertexCount();
    if (n < 1) return;

    // Compute the number of rings, and of the quads between them.
    const bool follow = options.followPath && pathObject;
    CZSubdivCurve* path = follow ? ZGetShownCurve(pathObject) : nullptr;
    if (follow && !path) return;
    int64_t steps = std::clamp(options.steps, 1, kZMaxSweepFaces);
    if (path) {
        CZGeometryAccess pathAccess(path, kZGeomReadPositions);
        // Along a path, options.steps is ignored: there is one ring for each control point.
        steps = path->GetOrderedVertexCount() - 1;
        if (steps < 1) return;
    }
    const bool closedPath = path && path->IsClosed();
    const int64_t edges = options.profileClosed ? n : n - 1;
    // A closed path needs one more band of quads, from the last ring back to the first: 5 control
    // points give 4 steps, but 5 bands.
    const int64_t quads = edges * (closedPath ? steps + 1 : steps);
    const bool mayHaveCaps = options.profileClosed && !closedPath && n >= 3;
    if (2 * quads > kZMaxSweepFaces || !mesh->ReserveGenerated(2 * quads)) return;

    CZGeometryAccess access(mesh, kZGeomReadPositions | kZGeomWritePositions | kZGeomWriteTopology);
    const int first = mesh->GetVertexCount();
    const int rings = int(steps) + 1;
    if (mesh->InsertVertices(int(rings * n), first) != kZDone) return;
    // The vertices of one outline point lie together, ring after ring. With 3 rings, point 2 in
    // ring 1 is first + 7.
    auto vertex = [&](int j, int r) { return first + j * rings + r; };

    // Copy the outline, ring by ring.
    const CZFullKS* state = profileObject->GetKS();
    const Profile profile(*profileCurve, state);
    CZVector3 startDirection, endDirection;
    Ring ring = GetStraightRing(profile, state ? state : ownerState, &startDirection);
    endDirection = startDirection;
    PathRings pathRings(path, path ? pathObject->GetKS() : nullptr);
    const float perStep = 1 / float(steps);
    for (int r = 0; r < rings; r++) {
        // Each ring after the first overwrites endDirection, which thus ends up as the direction
        // at the last ring, as the end cap needs it.
        if (path) ring = pathRings.GetNext(r == 0 ? &startDirection : &endDirection);
        const float scale = options.scaleStart + float(r) * (options.scaleEnd - options.scaleStart) * perStep;
        const float twist = options.twistStart + float(r) * (options.twistEnd - options.twistStart) * perStep;
        const float c = std::cos(twist), s = std::sin(twist);
        // The lift is added after scaling, so the scale doesn't change the length of the sweep.
        // Along a path, the ring origins advance instead.
        const float lift = path ? 0 : float(r) / float(steps) * options.length;
        for (int j = 0; j < n; j++) {
            const CZVector3& p = profile.points[j];
            CZVector3 turned((c * p.x - s * p.y) * scale, (s * p.x + c * p.y) * scale, p.z * scale + lift);
            turned.MultiplyByMatrix3(ring.axes);
            mesh->SetVertexPosition(vertex(j, r), ring.origin + turned);
        }
    }

    // Close the ends and join the rings.
    mesh->BeginTopology(int(2 * quads));
    // The caps face away from each other, hence the opposite flags for reversal.
    for (bool end : {false, true}) {
        if (!mayHaveCaps || !(end ? options.capEnd : options.capStart)) continue;
        std::vector<int> corners(static_cast<size_t>(n));
        for (int j = 0; j < n; j++) corners[j] = vertex(j, end ? rings - 1 : 0);
        mesh->AddPolygon(corners.data(), int(n), end ? endDirection : startDirection,
                         end ? mesh->IsReversed() : !mesh->IsReversed());
    }
    auto addSides = [&](int r, int next) {
        // The remainder matters for a closed outline, where the last point joins point 0. An open
        // one has n - 1 edges, so j + 1 stays below n.
        for (int j = 0; j < edges; j++) {
            const int beside = (j + 1) % int(n);
            const int corners[4] = {vertex(j, next), vertex(j, r), vertex(beside, r), vertex(beside, next)};
            mesh->AddQuad(corners, mesh->IsReversed(), true);
        }
    };
    for (int r = 0; r < rings - 1; r++) addSides(r, r + 1);
    if (closedPath) addSides(rings - 1, 0);
    mesh->EndTopology();
}
