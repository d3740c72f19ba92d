/*
 * Holds a character's outline as contours of nodes and turns it into polygons that can be filled.
 * A contour is built from a start node and the segments after it, or read from a stream; Finish
 * then labels it as outer or hole by comparing its direction with the font's flag. Flattening
 * copies an outline with its curves replaced by lines and keeps the labels, and bridging splices
 * holes into outer contours. Bridging looks only at the end points of segments and relies on the
 * labels, so it has to come after the other two steps.
 */
#include "geometry/glyph_outline.h"

#include <algorithm>
#include <cmath>

#include "core/persist_context.h"
#include "core/status.h"
#include "geometry/polygon_2d.h"

// ---- Building

void CZGlyphOutline::Clear() {
    m_contours.clear();
    m_advance = {};
    m_outerCounterClockwise = false;
}

// Contours close implicitly, from the last node back to this point. Without an explicit kind, a
// contour stays kZContourEmpty until Finish labels it.
void CZGlyphOutline::BeginContour(const CZVector2& point, int kind) {
    m_contours.push_back({kind, {{kZGlyphStart, {}, point}}});
}

// Like the curve methods below, this ignores a segment that comes before any BeginContour.
void CZGlyphOutline::LineTo(const CZVector2& point) {
    if (!m_contours.empty()) m_contours.back().nodes.push_back({kZGlyphLine, {}, point});
}

void CZGlyphOutline::QuadraticTo(const CZVector2& control, const CZVector2& point) {
    if (!m_contours.empty()) m_contours.back().nodes.push_back({kZGlyphQuadratic, {control}, point});
}

void CZGlyphOutline::CubicTo(const CZVector2& control1, const CZVector2& control2, const CZVector2& point) {
    if (!m_contours.empty()) m_contours.back().nodes.push_back({kZGlyphCubic, {control1, control2}, point});
}

// Sums the cross products of successive points, which gives twice the signed area: (0,0), (1,0),
// (1,1) yields 1, so it is counter-clockwise. Curve controls are left out, and an area of zero
// counts as counter-clockwise. The list must not be empty.
static bool IsCounterClockwise(const std::vector<CZGlyphNode>& nodes) {
    double area = 0;
    const CZVector2* previous = &nodes.back().point;
    for (const CZGlyphNode& node : nodes) {
        area += double(previous->x) * node.point.y - double(node.point.x) * previous->y;
        previous = &node.point;
    }
    return area >= 0;
}

void CZGlyphOutline::Finish() {
    // This goes first, because the direction test reads the last node of each contour.
    std::erase_if(m_contours, [](const CZGlyphContour& contour) { return contour.nodes.size() < 3; });
    for (CZGlyphContour& contour : m_contours) {
        // The direction flag must be set before this runs. A contour that runs the same way as the
        // font's outer ones is outer, and one that runs the other way is a hole.
        const bool isOuter = IsCounterClockwise(contour.nodes) == m_outerCounterClockwise;
        contour.kind = isOuter ? kZContourOuter : kZContourHole;
    }
}

// ---- Stream

constexpr unsigned kMaxNodeCode = 7;
// Shares the number range of the node types but lies above them, so that an end mark can't be
// taken for a node.
constexpr unsigned kContourEndCode = 6;

int CZGlyphOutline::Write(CZOStream& stream) const {
    stream.WriteLong(int(m_contours.size()));
    stream.WriteFloat(m_advance.x);
    stream.WriteFloat(m_advance.y);
    int status = stream.WriteBool(m_outerCounterClockwise);
    // The kind of a contour isn't written, since Read gets it back from the directions by calling
    // Finish.
    for (const CZGlyphContour& contour : m_contours) {
        for (const CZGlyphNode& node : contour.nodes) {
            stream.WriteBoundedValue(kMaxNodeCode, unsigned(node.type));
            const int controls = node.type == kZGlyphCubic ? 2 : node.type == kZGlyphQuadratic ? 1 : 0;
            for (int i = 0; i < controls; i++) node.controls[i].Write(stream);
            node.point.Write(stream);
        }
        status = stream.WriteBoundedValue(kMaxNodeCode, kContourEndCode);
    }
    return status;
}

int CZGlyphOutline::Read(CZIStream& stream) {
    Clear();
    int count = 0;
    int status = stream.ReadCount(1, &count);
    stream.ReadFloat(&m_advance.x);
    stream.ReadFloat(&m_advance.y);
    if (!ZFailed(status)) status = stream.ReadBool(&m_outerCounterClockwise);

    for (int i = 0; i < count && !ZFailed(status); i++) {
        bool isOpen = false;
        while (true) {
            unsigned code = 0;
            status = stream.ReadBoundedValue(kMaxNodeCode, &code);
            // The end mark leaves the loop here, as does any other code that isn't a start, line
            // or curve; only a failed status also stops the outer loop.
            if (ZFailed(status) || code < kZGlyphStart || code > kZGlyphCubic) break;

            CZGlyphNode node{int(code), {}, {}};
            const int controls = code == kZGlyphCubic ? 2 : code == kZGlyphQuadratic ? 1 : 0;
            for (int j = 0; j < controls; j++) node.controls[j].Read(stream);
            status = node.point.Read(stream);
            if (ZFailed(status)) break;
            // The first node always opens a contour, whatever its type, so that the push below has
            // a contour to add to. A second start node within the same run opens another one.
            if (node.type == kZGlyphStart || !isOpen) BeginContour(node.point);
            if (node.type != kZGlyphStart && isOpen) m_contours.back().nodes.push_back(node);
            isOpen = true;
        }
    }
    if (ZFailed(status)) {
        Clear();
        return status;
    }
    // The flag and all nodes are in place by now, as Finish needs them.
    Finish();
    return kZDone;
}

// ---- Flattening

namespace {

// No glyph needs more; coordinates that aren't numbers would be split for ever.
constexpr int kDeepestSplit = 8;

CZVector2 GetMiddle(const CZVector2& a, const CZVector2& b) {
    return {(a.x + b.x) / 2, (a.y + b.y) / 2};
}

class Flattener {
public:
    Flattener(CZGlyphOutline* outline, float tolerance) : m_outline(outline), m_tolerance(tolerance) {}

    // Halves the curve at its middle until each part is flat, then adds a line to the end of the
    // part; the start is already in the outline. With a tolerance of 1, the curve (0,0), (2,4),
    // (4,0) is 4 away from its chord and is split at (2,2). Both halves measure about 0.67, so the
    // result is lines to (2,2) and (4,0).
    void AddCurve(const CZVector2& a, const CZVector2& c, const CZVector2& b, int depth = 0) {
        if (depth == kDeepestSplit || IsFlat(a, c, b)) {
            m_outline->LineTo(b);
            return;
        }
        const CZVector2 first = GetMiddle(a, c), second = GetMiddle(c, b), middle = GetMiddle(first, second);
        AddCurve(a, first, middle, depth + 1);
        AddCurve(middle, second, b, depth + 1);
    }

    void AddCurve(const CZVector2& a, const CZVector2& c1, const CZVector2& c2, const CZVector2& b,
                  int depth = 0) {
        // Both controls must be near the chord, as an S-shaped curve can leave it on either side.
        if (depth == kDeepestSplit || (IsFlat(a, c1, b) && IsFlat(a, c2, b))) {
            m_outline->LineTo(b);
            return;
        }
        const CZVector2 first = GetMiddle(a, c1), second = GetMiddle(c1, c2), third = GetMiddle(c2, b);
        const CZVector2 before = GetMiddle(first, second), after = GetMiddle(second, third);
        const CZVector2 middle = GetMiddle(before, after);
        AddCurve(a, first, before, middle, depth + 1);
        AddCurve(middle, after, third, b, depth + 1);
    }

private:
    // Whether the control point is near the chord, whose length is estimated.
    bool IsFlat(const CZVector2& a, const CZVector2& c, const CZVector2& b) const {
        const float dx = std::abs(b.x - a.x), dy = std::abs(b.y - a.y);
        // Avoids a square root. The estimate is never too short: for 3 and 4 it gives 5.5 instead
        // of 5, so distances come out slightly small.
        const float length = dx + dy - std::min(dx, dy) / 2;
        // A curve that returns to its start has no chord to divide by, so the distance to that
        // point counts instead.
        if (length == 0) return CZVector2(c.x - b.x, c.y - b.y).Length() <= m_tolerance;
        return std::abs((c.y - a.y) * (b.x - a.x) - (c.x - a.x) * (b.y - a.y)) / length <= m_tolerance;
    }

    CZGlyphOutline* m_outline;
    float m_tolerance;
};

}  // namespace

void ZFlattenGlyphOutline(const CZGlyphOutline& outline, float tolerance, CZGlyphOutline* flattened) {
    flattened->Clear();
    flattened->SetAdvance(outline.GetAdvance());
    flattened->SetOuterCounterClockwise(outline.IsOuterCounterClockwise());

    Flattener flattener(flattened, tolerance > 1e-6f ? tolerance : 1);
    for (const CZGlyphContour& contour : outline.GetContours()) {
        if (contour.nodes.empty()) continue;
        flattened->BeginContour(contour.nodes[0].point, contour.kind);
        for (size_t i = 1; i < contour.nodes.size(); i++) {
            // The end of the previous segment is the same in both outlines, because a flattened
            // curve ends exactly at its own end point.
            const CZVector2& from = contour.nodes[i - 1].point;
            const CZGlyphNode& node = contour.nodes[i];
            if (node.type == kZGlyphQuadratic)
                flattener.AddCurve(from, node.controls[0], node.point);
            else if (node.type == kZGlyphCubic)
                flattener.AddCurve(from, node.controls[0], node.controls[1], node.point);
            else
                flattened->LineTo(node.point);
        }
    }

    // Curves often end exactly where the contour starts; drop such edges without length.
    for (CZGlyphContour& contour : flattened->GetContours()) {
        // An edge without length would also give LeadsInside no direction to work with. The first
        // step only compares neighbours in the list, so the closing pair needs the loop after it.
        std::vector<CZGlyphNode>& nodes = contour.nodes;
        auto isSame = [](const CZGlyphNode& a, const CZGlyphNode& b) { return a.point.Equals(b.point); };
        nodes.erase(std::unique(nodes.begin(), nodes.end(), isSame), nodes.end());
        while (nodes.size() > 1 && isSame(nodes.front(), nodes.back())) nodes.pop_back();
    }
    // Removing doubled points can leave a contour with too few nodes to enclose anything.
    std::erase_if(flattened->GetContours(),
                  [](const CZGlyphContour& contour) { return contour.nodes.size() < 3; });
}

// ---- Joining holes

static bool Contains(const CZGlyphContour& contour, const CZVector2& point) {
    std::vector<CZVector3> polygon;
    for (const CZGlyphNode& node : contour.nodes) polygon.emplace_back(node.point.x, node.point.y, 0.0f);
    return ZClassifyPointInPolygon({point.x, point.y, 0}, polygon.data(), int(polygon.size())) !=
           kZPointOutside;
}

// Finds the innermost outer contour around a point, such as the letter within the ring of a registered sign.
// If there is none, returns the last one.
static CZGlyphContour* FindOuterContour(std::vector<CZGlyphContour>& contours, const CZVector2& point) {
    // A contour replaces the best one so far if it also contains the point and its own first node
    // lies within that best one. This works in whichever order nested contours are listed.
    CZGlyphContour *innermost = nullptr, *last = nullptr;
    for (CZGlyphContour& contour : contours) {
        if (contour.kind != kZContourOuter) continue;
        last = &contour;
        if (Contains(contour, point) && (!innermost || Contains(*innermost, contour.nodes[0].point)))
            innermost = &contour;
    }
    return innermost ? innermost : last;
}

// Whether the way from a node of an outer contour to a point begins inside the contour.
static bool LeadsInside(const std::vector<CZGlyphNode>& contour, size_t node, const CZVector2& point,
                        bool counterClockwise) {
    const CZVector2& from = contour[node].point;
    // The inside of a counter-clockwise contour lies to the left of its edges, so it fills the
    // sector from the next node round to the previous one. At (0,0) of a square with next (1,0)
    // and previous (0,1), a way towards (1,1) leads inside. For clockwise contours the two sides
    // swap.
    const CZVector2 toNext = contour[(node + 1) % contour.size()].point - from;
    const CZVector2 toPrevious = contour[(node + contour.size() - 1) % contour.size()].point - from;
    const CZVector2 way = point - from;
    return (counterClockwise ? way.ClassifyInSector(toNext, toPrevious)
                             : way.ClassifyInSector(toPrevious, toNext)) == 0;
}

// Joins a hole to its outer contour at the nearest points, to make one contour of both. The connecting line
// is used twice: to the hole and back.
static void JoinHole(const std::vector<CZGlyphNode>& hole, bool counterClockwise, CZGlyphContour* contour) {
    // Some fonts mix up the directions, so that the hole is around the contour.
    const bool isInside = Contains(*contour, hole[0].point);
    std::vector<CZGlyphNode>* outer = &contour->nodes;
    // An index equal to the size means that no pair has been found yet, so the first suitable pair
    // is taken at any distance.
    size_t fromHole = 0, fromOuter = outer->size();
    float nearest = 0;
    for (size_t h = 0; h < hole.size(); h++) {
        for (size_t o = 0; o < outer->size(); o++) {
            const CZVector2 &a = hole[h].point, &b = (*outer)[o].point;
            const float distance = CZVector2(a.x - b.x, a.y - b.y).LengthSquared();
            if (fromOuter < outer->size() && !(distance < nearest)) continue;
            // Where another hole is joined, this is true for only one of the two nodes.
            if (LeadsInside(*outer, o, a, counterClockwise) != isInside) continue;
            nearest = distance;
            fromHole = h;
            fromOuter = o;
        }
    }
    if (fromOuter == outer->size()) return;

    // The way runs once round the hole and repeats both joined nodes. With hole nodes h0 to h3
    // joined from h1 to o2, the contour becomes o0 o1 o2 h1 h2 h3 h0 h1 o2 and then the rest.
    std::vector<CZGlyphNode> way;
    way.push_back({kZGlyphBridge, {}, hole[fromHole].point});
    way.insert(way.end(), hole.begin() + ptrdiff_t(fromHole) + 1, hole.end());
    way.insert(way.end(), hole.begin(), hole.begin() + ptrdiff_t(fromHole) + 1);
    way.push_back({kZGlyphBridge, {}, (*outer)[fromOuter].point});
    outer->insert(outer->begin() + ptrdiff_t(fromOuter) + 1, way.begin(), way.end());
}

void ZBridgeGlyphHoles(CZGlyphOutline* outline) {
    std::vector<CZGlyphContour>& contours = outline->GetContours();
    // Joined holes become part of their outer contour before the next hole is handled, so later
    // holes may connect to the nodes of earlier ones.
    for (CZGlyphContour& hole : contours) {
        if (hole.kind != kZContourHole) continue;
        CZGlyphContour* outer = FindOuterContour(contours, hole.nodes[0].point);
        if (!outer) continue;
        JoinHole(hole.nodes, outline->IsOuterCounterClockwise(), outer);
        // Only emptied here and erased after the loop, because erasing now would move the contours
        // that the loop is walking through.
        hole = {};
    }
    std::erase_if(contours, [](const CZGlyphContour& contour) { return contour.kind == kZContourEmpty; });
}
