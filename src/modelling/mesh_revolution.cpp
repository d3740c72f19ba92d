/*
 * Turns the outline of a curve about m_axis into rings of vertices, joins them with quads and can
 * cap both ends of the outline. BuildFromInputs puts point j of ring r at index r * points + j,
 * and the code for caps and quads counts on that layout. The axis can be set as a direction or as
 * a code for one of six directions; both ways end in SetAxis, which changes the orientation but
 * not the position.
 */
#include "modelling/mesh_revolution.h"

#include <algorithm>
#include <cmath>

#include "core/persist_context.h"
#include "core/scalar.h"
#include "core/status.h"
#include "modelling/subdiv_curve.h"
#include "modelling/sweep_builder.h"
#include "scene/full_ks.h"
#include "scene/object.h"

constexpr int kFreeAxis = 6;  // an axis along none of the six directions
// In radians. A sweep of 6.28 counts as a full turn, one of 6.27 as a partial one that keeps its
// own last ring.
constexpr float kFullTurn = kZTwoPi - 0.01f;

void CZMeshRevolution::CopyEntityDataFrom(CZEntity* source) {
    CZMeshSurface::CopyEntityDataFrom(source);
    CopyBuildParams(*static_cast<CZMeshRevolution*>(source));
}

void CZMeshRevolution::CopyFrom(CZEntity* source) {
    CZMeshSurface::CopyFrom(source);
    CopyBuildParams(*static_cast<CZMeshRevolution*>(source));
}

void CZMeshRevolution::CopyBuildParams(const CZMeshRevolution& source) {
    // Copies the position of the axis too, which SetAxis never changes.
    m_axis = source.m_axis;
    m_segments = source.m_segments;
    m_sweep = source.m_sweep;
    m_firstCap = source.m_firstCap;
    m_lastCap = source.m_lastCap;
    m_closeSweep = source.m_closeSweep;
}

// ---- Parameters

const CZParamRow* CZMeshRevolution::FindParam(int id) {
    using T = CZMeshRevolution;
    constexpr auto limitSegments = [](int count) { return std::clamp(count, 2, 100); };
    // The sign is kept, as a negative sweep turns the other way.
    constexpr auto limitSweep = [](float sweep) { return std::clamp(sweep, -kZTwoPi, kZTwoPi); };
    static constexpr CZParamRow kRows[] = {
        ZParam<[](const T& self) { return self.m_axis.orientation.GetYAxis(); }, &T::SetAxis>(
            kZParamRevolutionAxis)
            .SettableIf<&T::TakesBuildInputs>(),
        BuildParam<&T::m_segments, limitSegments>(kZParamRevolutionSegments),
        BuildParam<&T::m_sweep, limitSweep>(kZParamRevolutionSweep).Unit(kZParamUnitBuildAngle),
        BuildParam<&T::m_firstCap>(kZParamRevolutionFirstCap),
        BuildParam<&T::m_lastCap>(kZParamRevolutionLastCap),
        BuildParam<&T::m_closeSweep>(kZParamRevolutionCloseSweep),
        ZParam<&T::GetAxisCode, &T::SetAxisCode>(kZParamRevolutionAxisCode)
            .SettableIf<&T::TakesBuildInputs>()
            .NotAnimatable(),
    };
    return ZFindParam<kRows>(id);
}

int CZMeshRevolution::GetAxisCode() const {
    return ZFindBoxFace(m_axis.orientation.GetYAxis());
}

// Codes 0 to 5 pick a box face normal, and other values except 6 fall back to face 1. Code 6 keeps
// an axis that is already slanted, and tilts an aligned one to (1, 1, 1) so that it no longer
// matches a face.
void CZMeshRevolution::SetAxisCode(int code) {
    if (code != kFreeAxis)
        SetAxis(ZGetBoxFaceNormal(code >= 0 && code < kFreeAxis ? code : 1));
    else if (GetAxisCode() != kFreeAxis)
        SetAxis({1, 1, 1});
}

void CZMeshRevolution::SetAxis(const CZVector3& direction) {
    // A zero vector gives no direction to point at. An unchanged direction returns before the
    // build parameter is set.
    if (direction.IsZero() || direction.Equals(m_axis.orientation.GetYAxis())) return;
    CZOrientation orientation;
    // Index 1 is the y axis, about which the outline turns.
    orientation.PointAxisAt(1, direction);
    CZMeshSurface::SetBuildParam(&m_axis.orientation, orientation);
}

// ---- Stream

int CZMeshRevolution::WriteData(CZOStream& stream) {
    int status = CZMeshSurface::WriteData(stream);
    if (!ZFailed(status)) status = m_axis.Write(stream);
    if (ZFailed(status)) return status;
    stream.WriteLong(m_segments);
    stream.WriteFloat(m_sweep);
    stream.WriteBool(m_firstCap);
    stream.WriteBool(m_lastCap);
    return stream.WriteBool(m_closeSweep);
}

int CZMeshRevolution::ReadData(CZIStream& stream) {
    const int status = CZMeshSurface::ReadData(stream);
    if (ZFailed(status)) return status;
    // The order must stay that of WriteData: axis, segments, sweep, then the three flags.
    m_axis.Read(stream);
    stream.ReadLong(&m_segments);
    stream.ReadFloat(&m_sweep);
    stream.ReadBool(&m_firstCap);
    stream.ReadBool(&m_lastCap);
    return stream.ReadBool(&m_closeSweep);
}

// ---- Building

void CZMeshRevolution::BuildFromInputs(CZObject* profileObject, CZObject* unused) {
    CZGeometryAccess access(this, kZGeomWritePositions | kZGeomWriteTopology);
    // The old mesh is dropped before the profile is looked up, so a shape without a curve leaves
    // the mesh empty.
    FreeVertexData();
    CZSubdivCurve* profile = ZGetShownCurve(profileObject);
    if (!profile) return;
    CZGeometryAccess profileAccess(profile, kZGeomReadPositions | kZGeomReadTopology);

    // A full turn joins the last ring to the first; a partial one can be closed by an extra column.
    const int64_t segments = std::clamp(m_segments, 2, kZMaxSweepFaces);
    const bool full = std::abs(m_sweep) >= kFullTurn;
    const int64_t points = profile->GetOrderedVertexCount();
    // With 8 segments, a full turn has 8 rings and 8 columns of quads. A half turn has 9 rings and
    // 8 columns, or 9 columns if m_closeSweep adds the one from ring 8 back to ring 0.
    const int64_t rings = full ? segments : segments + 1;
    const int64_t columns = segments + (m_closeSweep && !full ? 1 : 0);
    const bool closedProfile = profile->IsClosed();
    // A closed outline has no ends to cap, and an open sweep has no closed rim. A full turn of 2
    // segments has only 2 rim points, too few for a polygon.
    const bool mayHaveCaps = !closedProfile && (full || m_closeSweep) && columns >= 3;
    // An upper bound, at two triangles per quad. 5 points and 8 columns give 80; an open outline
    // uses 64 for its quads, and the other 16 cover two caps of 6 triangles each. The product
    // stays in 64 bits until the limit has been checked, and is narrowed only afterwards.
    const int64_t faces = 2 * points * columns;
    if (points < 2 || faces > kZMaxSweepFaces || !ReserveGenerated(faces)) return;
    if (InsertVertices(int(rings * points), 0) != kZDone) return;

    // Turn the outline about the axis.
    const CZFullKS* state = profileObject->GetKS();
    // Rounding errors grow with the distance from the world origin, so the positions of axis and
    // shape count towards the tolerance. With both at the origin, a point 10 units away gets 5e-5.
    const float origins = m_axis.position.Length() + (state ? state->GetPosition().Length() : 0);
    const float step = m_sweep / float(segments);
    for (int j = 0; j < points; j++) {
        CZVector3 p = profile->GetOrderedVertex(j);
        if (state) state->TransformPointInPlace(&p);
        // The direction of a slightly tilted axis is less exact than the points.
        const float tolerance = 5e-6f * (p.Length() + origins);
        p = m_axis.WorldToLocal(p);
        // Put points that belong onto the axis exactly there. Otherwise the tiny faces at the tip point
        // anywhere, and the tip is lit as they are.
        if (std::hypot(p.x, p.z) <= tolerance) p.x = p.z = 0;
        for (int r = 0; r < rings; r++) {
            // Each angle is computed from the ring number, so rounding doesn't add up. In a
            // partial sweep the last ring lies at m_sweep; in a full turn it stops one step short,
            // as ring 0 follows.
            const float t = float(r) * step, c = std::cos(t), s = std::sin(t);
            SetVertexPosition(r * int(points) + j,
                              m_axis.LocalToWorld({p.x * c - p.z * s, p.y, p.x * s + p.z * c}));
        }
    }

    const int n = int(points);
    BeginTopology(int(faces));
    for (bool last : {false, true}) {
        if (!mayHaveCaps || !(last ? m_lastCap : m_firstCap)) continue;
        std::vector<int> ring(static_cast<size_t>(columns));
        // Takes the first or last outline point of each ring. Where caps are allowed, there are as
        // many columns as rings.
        for (int k = 0; k < columns; k++) ring[k] = k * n + (last ? n - 1 : 0);
        // The two caps face opposite ways, so they get opposite winding.
        AddConvexPolygon(ring.data(), int(columns), last ? m_reversed : !m_reversed);
    }
    auto addQuad = [&](int column, int from, int to) {
        // The remainder wraps only where the sweep closes: with 8 rings, column 7 leads back to
        // ring 0, while with 9 rings it leads to ring 8.
        const int here = column * n, next = int((column + 1) % rings) * n;
        const int corners[4] = {here + to, here + from, next + from, next + to};
        AddQuad(corners, m_reversed, true);
    };
    for (int i = 0; i < n - 1; i++)
        for (int column = 0; column < columns; column++) addQuad(column, i, i + 1);
    // A closed outline needs one more row, from its last point back to its first.
    if (closedProfile)
        for (int column = 0; column < columns; column++) addQuad(column, n - 1, 0);
    EndTopology();
}
