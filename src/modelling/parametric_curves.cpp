/*
 * Builds the control points of circles, arcs and rectangles from a few stored numbers. Setting a
 * parameter stores a limited value under an access for build inputs; Rebuild later throws the old
 * points away and appends new ones computed from the stored values. Copying and streaming let the
 * base class go first and then handle the curve's own values, so the order of the reads has to
 * match the order of the writes.
 */
#include "modelling/parametric_curves.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "core/persist_context.h"
#include "core/scalar.h"
#include "core/status.h"

constexpr int kMinSegments = 3;
constexpr int kMaxSegments = 10000;
// A sweep within 0.01 of a full turn counts as a whole circle: 6.28 exceeds the limit of about
// 6.273 and closes the curve, while 6.2 stays an arc.
constexpr float kFullTurn = kZTwoPi - 0.01f;

// Rows for values that the curve is built from; ignored while it is frozen.
template <auto param, auto limit = std::identity()>
static constexpr CZParamRow BuildParam(int id) {
    constexpr auto set = [](auto& curve, auto value) {
        if (curve.IsFrozen()) return;
        // kZGeomWriteBuildInputs is among the writes after which CZSubdivCurve::EndAccess marks
        // its cached polyline stale, so the assignment has to happen while this access is open.
        CZGeometryAccess access(&curve, kZGeomWriteBuildInputs);
        curve.*param = limit(value);
    };
    constexpr auto isLive = [](const CZSubdivCurve& curve) { return !curve.IsFrozen(); };
    return ZParam<param, set>(id).template SettableIf<isLive>();
}

// ---- Circle

void CZCircleCurve::CopyEntityDataFrom(CZEntity* source) {
    CZSubdivCurve::CopyEntityDataFrom(source);
    CopyBuildParams(*static_cast<CZCircleCurve*>(source));
}

void CZCircleCurve::CopyFrom(CZEntity* source) {
    CZSubdivCurve::CopyFrom(source);
    CopyBuildParams(*static_cast<CZCircleCurve*>(source));
}

// Shared by both ways of copying, after the base class has copied its part. Their casts are
// unchecked, so the source must be a circle curve.
void CZCircleCurve::CopyBuildParams(const CZCircleCurve& source) {
    m_segments = source.m_segments;
    m_radius = source.m_radius;
    m_sweep = source.m_sweep;
}

const CZParamRow* CZCircleCurve::FindParam(int id) {
    using T = CZCircleCurve;
    // A count of 1 becomes 3, the fewest segments that enclose an area; 20000 becomes 10000.
    constexpr auto limitSegments = [](int count) { return std::clamp(count, kMinSegments, kMaxSegments); };
    constexpr auto limitSweep = [](float sweep) { return std::clamp(sweep, -kZTwoPi, kZTwoPi); };
    static constexpr CZParamRow kRows[] = {
        BuildParam<&T::m_segments, limitSegments>(kZParamCircleSegments),
        BuildParam<&T::m_radius>(kZParamCircleRadius),
        BuildParam<&T::m_sweep, limitSweep>(kZParamCircleSweep),
    };
    return ZFindParam<kRows>(id);
}

int CZCircleCurve::WriteData(CZOStream& stream) {
    const int status = CZSubdivCurve::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteLong(m_segments);
    stream.WriteFloat(m_radius);
    return stream.WriteFloat(m_sweep);
}

int CZCircleCurve::ReadData(CZIStream& stream) {
    int status = CZSubdivCurve::ReadData(stream);
    // Once a read fails, the later ones are skipped and their members keep their values. Values
    // from a stream don't pass through the limits of FindParam, which is why Rebuild limits the
    // segment count again.
    if (!ZFailed(status)) status = stream.ReadLong(&m_segments);
    if (!ZFailed(status)) status = stream.ReadFloat(&m_radius);
    return ZFailed(status) ? status : stream.ReadFloat(&m_sweep);
}

void CZCircleCurve::Rebuild() {
    CZGeometryAccess access(this, kZGeomWritePositions | kZGeomWriteTopology);
    // AppendControlPoint adds at the end of the order, so the old points have to go first.
    FreeVertexData();

    // An arc has a point at both ends.
    const int segments = std::clamp(m_segments, kMinSegments, kMaxSegments);
    // With 8 segments, a half turn gets 9 points from 0 to 180 degrees, 22.5 apart. A full turn
    // gets 8 points, 45 apart, since a ninth would fall on the first.
    const int count = std::abs(m_sweep) < kFullTurn ? segments + 1 : segments;
    // Reversal negates the step, so the points still begin at angle 0 but run the other way round.
    const float step = (m_reversed ? -m_sweep : m_sweep) / float(segments);
    for (int i = 0; i < count; i++) {
        const float angle = float(i) * step;
        AppendControlPoint({m_radius * std::cos(angle), m_radius * std::sin(angle), 0});
    }
    if (std::abs(m_sweep) > kFullTurn) SetClosed(true);
}

// ---- Rectangle

void CZRectangleCurve::CopyEntityDataFrom(CZEntity* source) {
    CZSubdivCurve::CopyEntityDataFrom(source);
    m_width = static_cast<CZRectangleCurve*>(source)->m_width;
    m_height = static_cast<CZRectangleCurve*>(source)->m_height;
}

void CZRectangleCurve::CopyFrom(CZEntity* source) {
    CZSubdivCurve::CopyFrom(source);
    m_width = static_cast<CZRectangleCurve*>(source)->m_width;
    m_height = static_cast<CZRectangleCurve*>(source)->m_height;
}

const CZParamRow* CZRectangleCurve::FindParam(int id) {
    using T = CZRectangleCurve;
    static constexpr CZParamRow kRows[] = {
        BuildParam<&T::m_width>(kZParamRectangleWidth),
        BuildParam<&T::m_height>(kZParamRectangleHeight),
    };
    return ZFindParam<kRows>(id);
}

int CZRectangleCurve::WriteData(CZOStream& stream) {
    const int status = CZSubdivCurve::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteFloat(m_width);
    return stream.WriteFloat(m_height);
}

int CZRectangleCurve::ReadData(CZIStream& stream) {
    int status = CZSubdivCurve::ReadData(stream);
    if (!ZFailed(status)) status = stream.ReadFloat(&m_width);
    return ZFailed(status) ? status : stream.ReadFloat(&m_height);
}

void CZRectangleCurve::Rebuild() {
    CZGeometryAccess access(this, kZGeomWritePositions | kZGeomWriteTopology);
    FreeVertexData();
    // The rectangle is centred on the origin: a width of 4 and a height of 2 give corners at x =
    // ±2 and y = ±1.
    const float x = m_width / 2, y = m_height / 2;
    const CZVector3 corners[4] = {{x, y, 0}, {-x, y, 0}, {-x, -y, 0}, {x, -y, 0}};
    // The corners run counterclockwise as seen from positive z. When reversed, the same four are
    // taken from the last to the first.
    for (int i = 0; i < 4; i++) AppendControlPoint(corners[m_reversed ? 3 - i : i]);
    // The fourth side comes from closing the curve, so the first corner isn't repeated.
    SetClosed(true);
}
