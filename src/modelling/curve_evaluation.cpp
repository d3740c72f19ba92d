// Points, tangents and distances along a curve, all on the refined polyline.
#include <algorithm>
#include <cmath>

#include "core/orientation.h"
#include "geometry/curve_subdivision.h"
#include "modelling/subdiv_curve.h"

// Pieces no longer than this have no usable direction, and dividing by their length is avoided.
// EvaluateFrame also compares squared lengths with it.
constexpr float kNoLength = 1e-5f;
constexpr float kNoSquaredLength = 0.001f;  // in searches for the nearest point

// Fractions of a piece at which its start or end is meant.
constexpr float kAtStart = 0.0001f;
constexpr float kAtEnd = 0.9999f;

// A curve with very many control points is refined less.
constexpr size_t kMaxRefinedPoints = size_t(1) << 22;

// Evaluating builds a generated curve first, and then its polyline.
constexpr unsigned kEvaluate = kZGeomReadPositions | kZCurveReadPolyline;

// Puts a new point between each two neighbours, weighting the inner two by 9/16 each and the outer
// two by -1/16 each. Old points keep their places at even indices, so n points become 2n - 1. For
// x values 0, 1, 2 of an open line, the first new point is at 0.5625 - 0.125 = 0.4375. A closed
// line must repeat its first point at the end, which is why its outer neighbours are found at
// count - 2 and 1.
std::vector<CZVector3> ZSubdividePolyline(const std::vector<CZVector3>& points, bool closed) {
    const int count = int(points.size());
    if (count < 2) return points;
    std::vector<CZVector3> refined(size_t(count) * 2 - 1);
    for (int i = 0; i < count; i++) refined[2 * i] = points[i];
    for (int i = 0; i < count - 1; i++) {
        const CZVector3& before = i > 0 ? points[i - 1] : closed ? points[count - 2] : points[0];
        const CZVector3& after = i + 2 < count ? points[i + 2] : closed ? points[1] : points[count - 1];
        refined[2 * i + 1] = (points[i] + points[i + 1]) * 0.5625f - (before + after) * 0.0625f;
    }
    return refined;
}

void CZSubdivCurve::UpdatePolyline() {
    m_polylineStale = false;
    m_points = GetControlPoints(false);
    if (m_closed && !m_points.empty()) m_points.push_back(m_points[0]);
    m_refinedLevel = 0;
    // Refining may stop before m_level, so conversions between control points and pieces must use
    // m_refinedLevel.
    while (m_refinedLevel < m_level && m_points.size() * 2 <= kMaxRefinedPoints) {
        m_points = ZSubdividePolyline(m_points, m_closed);
        m_refinedLevel++;
    }

    m_lengths.clear();
    // Starts with a 0 and so has one entry more than m_lengths: entry i is the distance to the
    // start of piece i, and the last is the total, which exists even for an empty curve.
    m_lengthsTo.assign(1, 0);
    for (size_t i = 0; i + 1 < m_points.size(); i++) {
        m_lengths.push_back((m_points[i + 1] - m_points[i]).Length());
        m_lengthsTo.push_back(m_lengthsTo.back() + m_lengths.back());
    }
    m_totalLength = m_lengthsTo.back();
}

// ---- Places on the polyline

static float WrapLength(float length) {
    // Keeps the fraction within one turn: 1.25 becomes 0.25, -0.25 becomes 0.75, and 1 becomes 0,
    // the start.
    const float fraction = length - std::trunc(length);
    return fraction < 0 ? fraction + 1 : fraction;
}

float CZSubdivCurve::WrapParam(float param) const {
    const float count = float(m_order.size());
    float wrapped = std::fmod(param, count);
    if (wrapped < 0) wrapped += count;
    // A tiny negative remainder plus the count can round up to the count itself, which becomes 0
    // here. So does the NaN that fmod gives for a curve without points.
    return wrapped < count ? wrapped : 0;
}

CZSubdivCurve::Spot CZSubdivCurve::LocateLength(float length) const {
    // The first piece that reaches so far.
    const auto end = std::lower_bound(m_lengthsTo.begin() + 1, m_lengthsTo.end(), length);
    // With distances 0, 2, 5, a length of 3 lies in piece 1, which begins at 2. A length of
    // exactly 2 still belongs to piece 0, and a negative one does too. A length of 6 yields piece
    // 2, one past the last, which GetPointAt and GetTangentAt take as beyond the end.
    const int piece = int(end - m_lengthsTo.begin()) - 1;
    return {piece, m_lengthsTo[piece], length};
}

int CZSubdivCurve::GetFirstPiece(int place) const {
    // Each refinement doubles the pieces, so at level 2 control point 3 starts piece 12. The shift
    // is done in 64 bits, and the cap makes places past the end mean the end of the curve.
    return int(std::min(int64_t(place) << m_refinedLevel, int64_t(m_lengths.size())));
}

CZSubdivCurve::Spot CZSubdivCurve::LocateParam(float param) const {
    const int count = GetOrderedVertexCount();
    if (count < 2 || m_lengths.empty()) return {};
    if (m_closed || (param >= 0 && param < float(count - 1))) {
        // Between two control points, the parameter runs evenly by length: 1.5 is halfway along
        // the curve from point 1 to point 2. A closed curve needs a parameter that is already
        // wrapped.
        const int place = int(param);
        const float start = GetLengthTo(place);
        Spot spot;
        spot.length = (param - float(place)) * (GetLengthTo(place + 1) - start) + start;
        const auto first = m_lengthsTo.begin(), last = first + ptrdiff_t(m_lengths.size());
        // Starts at the control point's own first piece to shorten the search. The last entry is
        // left out of the range, so rounding in the length can't lead past the last piece.
        const auto end =
            std::lower_bound(std::min(first + GetFirstPiece(place) + 1, last), last, spot.length);
        spot.piece = int(end - first) - 1;
        spot.before = m_lengthsTo[spot.piece];
        return spot;
    }

    // Beyond the ends of an open curve, extrapolate.
    const float length = param / float(count - 1) * m_totalLength;
    return param >= 0 ? Spot{int(m_lengths.size()), m_totalLength, length} : Spot{0, 0, length};
}

CZVector3 CZSubdivCurve::GetPointAt(const Spot& spot) const {
    if (m_points.empty()) return {};
    const int last = int(m_points.size()) - 1;
    // A spot past the end has no piece of its own, so it borrows the direction of the last one and
    // continues from the last point. A negative length likewise runs backwards from the first
    // point.
    const int piece = std::min(spot.piece, last - 1);
    if (piece < 0 || m_lengths[piece] <= kNoLength) return m_points[spot.piece < last ? spot.piece : last];
    const CZVector3 along =
        (m_points[piece + 1] - m_points[piece]) * ((spot.length - spot.before) / m_lengths[piece]);
    return m_points[spot.piece] + along;
}

CZVector3 CZSubdivCurve::GetTangentAt(const Spot& spot, int side) const {
    const CZVector3 undefined(1, 0, 0);
    const int last = int(m_points.size()) - 1;
    const int piece = std::min(spot.piece, last - 1);
    if (piece < 0 || m_lengths[piece] <= kNoLength) return undefined;
    auto direction = [this](int i) { return m_points[i + 1] - m_points[i]; };
    CZVector3 tangent = direction(piece);

    // Where two pieces of the polyline meet, side selects the tangent.
    const float f = (spot.length - spot.before) / m_lengths[piece];
    // A length right on a joint is found at the end of the earlier piece, whose direction is the
    // incoming one; just after the joint, the piece's own direction is the outgoing one. The last
    // and first pieces of a closed curve meet as well. Spots beyond the end have no joint.
    if (spot.piece == piece && f > kAtEnd && (piece < last - 1 || m_closed)) {
        const CZVector3 next = direction(piece < last - 1 ? piece + 1 : 0);
        if (side == kZTangentOutgoing) tangent = next;
        // The directions aren't normalized yet, so the longer piece weighs more.
        if (side == kZTangentAverage) tangent = (tangent + next) * 0.5f;
    } else if (spot.piece == piece && f < kAtStart && (piece > 0 || m_closed)) {
        const CZVector3 previous = direction(piece > 0 ? piece - 1 : last - 1);
        if (side == kZTangentIncoming) tangent = previous;
        if (side == kZTangentAverage) tangent = (tangent + previous) * 0.5f;
    }
    tangent.Normalize();
    return tangent;
}

// ---- By length

void CZSubdivCurve::GetPointAndTangentAtLength(float length, int side, CZVector3* point, CZVector3* tangent) {
    CZGeometryAccess access(this, kEvaluate);
    // The length is a share of the total, so 0.25 on a curve of length 8 means 2. The access has
    // to come first, because it brings m_totalLength up to date.
    const Spot spot = LocateLength((m_closed ? WrapLength(length) : length) * m_totalLength);
    if (point) *point = GetPointAt(spot);
    if (tangent) *tangent = GetTangentAt(spot, side);
}

void CZSubdivCurve::GetPointAtLength(float length, CZVector3* point) {
    GetPointAndTangentAtLength(length, kZTangentOutgoing, point, nullptr);
}

void CZSubdivCurve::GetTangentAtLength(float length, int side, CZVector3* tangent) {
    GetPointAndTangentAtLength(length, side, nullptr, tangent);
}

float CZSubdivCurve::GetOrderedVertexLength(int place) {
    CZGeometryAccess access(this, kEvaluate);
    // Also a share of the total, which GetPointAtLength accepts directly.
    return HasLength() ? GetLengthTo(place) / m_totalLength : 0;
}

// ---- By control points

void CZSubdivCurve::GetPointAndTangentAtParam(float param, int side, CZVector3* point, CZVector3* tangent) {
    CZGeometryAccess access(this, kEvaluate);
    const Spot spot = LocateParam(m_closed ? WrapParam(param) : param);
    if (point) *point = GetPointAt(spot);
    if (tangent) *tangent = GetTangentAt(spot, side);
}

void CZSubdivCurve::GetPointAtParam(float param, CZVector3* point) {
    GetPointAndTangentAtParam(param, kZTangentOutgoing, point, nullptr);
}

void CZSubdivCurve::GetTangentAtParam(float param, int side, CZVector3* tangent) {
    GetPointAndTangentAtParam(param, side, nullptr, tangent);
}

// ---- The nearest point

// The place nearest to a point on the line through a and b: 0 at a, 1 at b. Also 0 if a and b are nearly
// equal.
static float FindOnSegment(const CZVector3& point, const CZVector3& a, const CZVector3& b) {
    // The result isn't clamped: FindNearestSegment needs to know whether the point lies before a
    // or beyond b.
    const CZVector3 along = b - a;
    const float squared = along.LengthSquared();
    return squared >= kNoSquaredLength ? (point - a).Dot(along) / squared : 0;
}

CZSubdivCurve::Nearest CZSubdivCurve::FindNearestPiece(const CZVector3& point) const {
    Nearest nearest;
    double best = 0;
    for (int i = 0; i + 1 < int(m_points.size()); i++) {
        const float w = std::clamp(FindOnSegment(point, m_points[i], m_points[i + 1]), 0.0f, 1.0f);
        const CZVector3 offset = (m_points[i + 1] - m_points[i]) * w;
        const double distance = CZVector3::DistanceSquared(point, m_points[i] + offset);
        // The first piece is always taken, so best needs no starting value. On a tie, the earlier
        // piece stays.
        if (i > 0 && !(distance < best)) continue;
        best = distance;
        nearest = {i, offset.Length()};
    }
    return nearest;
}

void CZSubdivCurve::FindNearestLength(const CZVector3& point, float* length) {
    *length = 0;
    CZGeometryAccess access(this, kEvaluate);
    if (!HasLength()) return;
    const Nearest nearest = FindNearestPiece(point);
    *length = (m_lengthsTo[nearest.piece] + nearest.distance) / m_totalLength;
}

void CZSubdivCurve::FindNearestParam(const CZVector3& point, float* param) {
    *param = 0;
    CZGeometryAccess access(this, kEvaluate);
    if (!HasLength()) return;
    const Nearest nearest = FindNearestPiece(point);
    // Undoes the shift in GetFirstPiece: at level 2, pieces 12 to 15 belong to control point 3.
    // The distance within that stretch then becomes the fraction, which stays 0 if the stretch has
    // no length.
    const int place = nearest.piece >> m_refinedLevel;
    const float start = GetLengthTo(place), length = GetLengthTo(place + 1) - start;
    *param = float(place);
    if (length > 0) *param += (m_lengthsTo[nearest.piece] - start + nearest.distance) / length;
}

void CZSubdivCurve::FindNearestSegment(const CZVector3& point, int* vertex, int* place, bool* before) {
    *vertex = *place = 0;
    *before = false;
    // Works on the straight lines between control points, so the refined polyline isn't needed.
    CZGeometryAccess access(this, kZGeomReadPositions);
    const std::vector<CZVector3> points = GetControlPoints(false);
    double best = 0, total = 0;
    int segment = 0;
    float along = 0;
    for (int i = 0; i + 1 < int(points.size()); i++) {
        total += CZVector3::Distance(points[i], points[i + 1]);
        const float w = FindOnSegment(point, points[i], points[i + 1]);
        const CZVector3 on = points[i] + (points[i + 1] - points[i]) * std::clamp(w, 0.0f, 1.0f);
        const double distance = CZVector3::DistanceSquared(point, on);
        if (i > 0 && !(distance < best)) continue;
        best = distance;
        segment = i;
        // Kept unclamped for the decision below, although the distance was measured to the clamped
        // place.
        along = w;
    }
    // Picks the nearer end of the segment and tells whether the point lies before it. At 0.7 that
    // is the second end, and before is true; at 1.2 it is the second end, with the point beyond
    // it. At 0.3 the point lies after the first end, at -0.2 before it.
    if (total < 0.001) return;
    *place = along > 0.5f ? segment + 1 : segment;
    *vertex = m_order[*place];
    *before = along > 0.5f ? along <= 1 : along < 0;
}

// ---- Distances

float CZSubdivCurve::MoveParamByLength(float param, float distance, bool forward) {
    CZGeometryAccess access(this, kEvaluate);
    // The direction comes from forward alone, so distances that are negative, zero or not finite
    // leave the parameter as it is.
    if (GetOrderedVertexCount() < 2 || !(distance > 0) || !std::isfinite(distance) || !HasLength())
        return param;

    // Move there by length. A closed curve wraps around, an open one ends.
    double length = LocateParam(m_closed ? WrapParam(param) : param).length;
    length += forward ? double(distance) : -double(distance);
    if (m_closed) {
        length = std::fmod(length, double(m_totalLength));
        if (length < 0) length += m_totalLength;
    }
    const int segments = m_closed ? GetOrderedVertexCount() : GetOrderedVertexCount() - 1;
    if (length >= m_totalLength) return m_closed ? 0 : float(segments);
    if (length <= 0) return 0;

    // Convert the length back to control points.
    int low = 0, high = segments;
    // At each step, low starts at or before the length and high after it. In the end they are
    // neighbours, so the stretch between them has a positive length and the division below is
    // sound.
    while (high - low > 1) {
        const int middle = (low + high) / 2;
        (GetLengthTo(middle) <= length ? low : high) = middle;
    }
    const double start = GetLengthTo(low);
    const float moved = float(low + (length - start) / (double(GetLengthTo(low + 1)) - start));
    // Rounding to float can reach the full count, which on a closed curve is the start again.
    return m_closed && moved >= float(segments) ? 0 : moved;
}

float CZSubdivCurve::GetLengthBetween(float param1, float param2, bool forward) {
    CZGeometryAccess access(this, kEvaluate);
    if (GetOrderedVertexCount() < 2 || !HasLength()) return 0;
    auto lengthAt = [this](float param) {
        // The end of a closed curve is one full turn after its start.
        const bool wraps = m_closed && !(param >= 0 && param <= float(m_order.size()));
        // Parameters beyond the ends of an open curve count as the ends.
        return std::clamp(LocateParam(wraps ? WrapParam(param) : param).length, 0.0f, m_totalLength);
    };
    const float way = lengthAt(param2) - lengthAt(param1);
    // If the second place lies against the wanted direction, the way leads around the rest of the
    // curve. With a total of 10, going forward from 8 to 1 gives -7 and so 10 - 7 = 3; going
    // backward gives 7. An open curve ignores the direction.
    if (m_closed && way != 0 && (way < 0) == forward) return m_totalLength - std::abs(way);
    return std::abs(way);
}

void CZSubdivCurve::GetPlaneNormal(CZVector3* normal) {
    CZGeometryAccess access(this, kZGeomReadPositions);
    // The normal is kept until it is marked stale again.
    if (m_normalStale) {
        m_normalStale = false;
        double x = 0, y = 0, z = 0;
        const int count = GetOrderedVertexCount();
        for (int i = 0; i < (m_closed ? count : count - 1); i++) {
            const CZVector3 p = GetOrderedVertex(i), q = GetOrderedVertex((i + 1) % count);
            // Each edge adds its share of the areas projected along the three axes. A
            // counterclockwise unit square in the xy plane adds up to z = 2, twice its area, so
            // its normal is +z. If everything cancels out, +z is the fallback.
            x += (double(p.z) + q.z) * (double(p.y) - q.y);
            y += (double(p.x) + q.x) * (double(p.z) - q.z);
            z += (double(p.x) - q.x) * (double(p.y) + q.y);
        }
        const double length = std::sqrt(x * x + y * y + z * z);
        m_planeNormal = length > 0 ? CZVector3(float(x / length), float(y / length), float(z / length))
                                   : CZVector3(0, 0, 1);
    }
    *normal = m_planeNormal;
}

// ---- Frames for sweeps

void CZSubdivCurve::EvaluateFrame(float length, CZVector3* position, CZOrientation* orientation) {
    // These stay as the result for a curve without points. A piece that is too short also keeps
    // the identity, but has its position set.
    orientation->SetIdentity();
    *position = CZVector3();
    CZGeometryAccess access(this, kEvaluate);
    if (m_points.empty()) return;
    const int last = int(m_points.size()) - 1;
    auto direction = [this](int i) { return m_points[i + 1] - m_points[i]; };

    // The directions of the curve and of a neighbouring piece span the plane in which it turns.
    CZVector3 tangent, beside;
    if (last < 2) {
        *position = m_points[0];
        if (last == 0) return;
        tangent = direction(0);
        if (tangent.LengthSquared() < kNoLength) return;
    } else {
        const Spot spot = LocateLength((m_closed ? WrapLength(length) : length) * m_totalLength);
        const int k = std::min(spot.piece, last - 1);
        *position = m_points[spot.piece];
        if (m_lengths[k] <= kNoLength) return;
        const float f = (spot.length - spot.before) / m_lengths[k];
        tangent = direction(k);
        // Past the end, the last piece is extended, and the one before it supplies the second
        // direction.
        if (spot.piece == last) {
            *position += tangent * f;
            beside = direction(last - 2);
        } else if (f > kAtEnd) {
            *position = m_points[k + 1];
            // At a joint, the tangent is the mean of both pieces, so the frame halves the corner.
            // The end of an open curve has no next piece; the previous one then just defines the
            // plane, and the tangent stays.
            const bool meets = k < last - 1 || m_closed;
            beside = direction(k < last - 1 ? k + 1 : m_closed ? 0 : last - 2);
            if (meets) tangent = (tangent + beside) * 0.5f;
        } else if (f < kAtStart) {
            // The same at the start of a piece; the start of an open curve takes its second piece
            // for the plane.
            const bool meets = k > 0 || m_closed;
            beside = direction(k > 0 ? k - 1 : m_closed ? last - 1 : 1);
            if (meets) tangent = (tangent + beside) * 0.5f;
        } else {
            *position += tangent * f;
            beside = direction(k > 0 ? k - 1 : 1);
        }
    }

    // On a straight line, any normal will do.
    CZVector3 normal;
    normal.SetCross(tangent, beside);
    // Nearly parallel directions span no plane. Turning the tangent's x and y by a quarter gives a
    // perpendicular vector; a tangent along z would make that zero, so y is used instead: (0, 0,
    // 2) gives (0, 2, 0).
    if (normal.LengthSquared() < kNoLength)
        normal = tangent.x != 0 || tangent.y != 0 ? CZVector3(-tangent.y, tangent.x, 0)
                                                  : CZVector3(0, tangent.z, 0);
    tangent.Normalize();
    normal.Normalize();
    CZVector3 third;
    // The order of the factors makes the axes right-handed, with the tangent as x and the normal
    // as y.
    third.SetCross(tangent, normal);
    third.Normalize();
    orientation->SetAxes(tangent, normal, third);
}
