// The outline of one character: contours of lines and curves, as a font draws them.
//
// For solid letters, the curves are flattened into polygons and every hole is joined to the contour around
// it, so that the result can be filled.
#pragma once

#include <vector>

#include "core/vectors.h"

class CZIStream;
class CZOStream;

enum EZGlyphNode : int {
    kZGlyphStart = 1,
    kZGlyphLine = 2,
    kZGlyphQuadratic = 3,
    kZGlyphCubic = 4,
    kZGlyphBridge = 5,  // a point doubled where a hole is joined
};

struct CZGlyphNode {
    int type = kZGlyphStart;
    CZVector2 controls[2];
    CZVector2 point;
};

enum EZGlyphContour : int {
    kZContourEmpty = 0,
    kZContourOuter = 1,
    kZContourHole = 2,
};

struct CZGlyphContour {
    int kind = kZContourEmpty;
    std::vector<CZGlyphNode> nodes;
};

class CZGlyphOutline {
public:
    void Clear();

    // Building: add the contours one after the other, then call Finish, which drops those with fewer than
    // three points and tells outer contours from holes.
    void BeginContour(const CZVector2& point, int kind = kZContourEmpty);
    void LineTo(const CZVector2& point);
    void QuadraticTo(const CZVector2& control, const CZVector2& point);
    void CubicTo(const CZVector2& control1, const CZVector2& control2, const CZVector2& point);
    void Finish();

    const CZVector2& GetAdvance() const { return m_advance; }
    void SetAdvance(const CZVector2& advance) { m_advance = advance; }
    // Whether the outer contours of the font run counter-clockwise.
    bool IsOuterCounterClockwise() const { return m_outerCounterClockwise; }
    void SetOuterCounterClockwise(bool on) { m_outerCounterClockwise = on; }

    const std::vector<CZGlyphContour>& GetContours() const { return m_contours; }
    std::vector<CZGlyphContour>& GetContours() { return m_contours; }

    int Read(CZIStream& stream);
    int Write(CZOStream& stream) const;

private:
    std::vector<CZGlyphContour> m_contours;
    CZVector2 m_advance;
    bool m_outerCounterClockwise = false;
};

// Replaces curves by lines that stay within the tolerance; one of 1e-6 or less counts as 1.
void ZFlattenGlyphOutline(const CZGlyphOutline& outline, float tolerance, CZGlyphOutline* flattened);
// Joins every hole of a flattened outline to an outer contour.
void ZBridgeGlyphHoles(CZGlyphOutline* outline);
