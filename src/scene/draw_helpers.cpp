/*
 * Draws marks, symbols, overlays and labels as immediate primitives of a graph port, and two
 * simple pictures through GDI. Symbol functions emit points in whatever model-view space is
 * current; larger symbols reuse smaller ones by pushing a matrix, moving or turning it, drawing,
 * and popping it. Overlay functions turn a layer number into a depth. The line and rectangle
 * overlays also swap in identity matrices with ZBeginScreen and ZEndScreen, while the image
 * functions leave the matrices alone. Each primitive is ended before the next one begins, so
 * helpers that begin their own must not be called inside an open one.
 */
#include "scene/draw_helpers.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "core/box.h"
#include "core/color.h"
#include "core/orientation.h"
#include "core/rect.h"
#include "core/scalar.h"
#include "image/text_image.h"
#include "platform/gdi.h"
#include "render_gl/graph_port.h"

namespace {

// A multiple of four, so ZDrawCircle can split it into quarters of 12 without rounding. ZDrawArc
// uses it as the density of a full turn.
constexpr int kCircleSegments = 48;
// Sine and cosine of 45 degrees alike, so radius * kSine45 gives both coordinates of a point on
// the diagonal.
constexpr float kSine45 = 0.70710678f;

void AddLine(IZGraphPort3D* port, const CZVector3& a, const CZVector3& b) {
    port->Vertex(a);
    port->Vertex(b);
}

}  // namespace

// ---- Symbols

void ZDrawLine(IZGraphPort3D* port, const CZVector3& a, const CZVector3& b) {
    port->BeginLines();
    AddLine(port, a, b);
    port->End();
}

void ZDrawCross3D(IZGraphPort3D* port) {
    port->BeginLines();
    for (int axis = 0; axis < 3; axis++) {
        CZVector3 half;
        // Only this component is set; the line lies on its axis because a new vector starts at
        // zero.
        half[axis] = 0.5f;
        AddLine(port, -half, half);
    }
    port->End();
}

void ZDrawWireCube(IZGraphPort3D* port, float edge) {
    // Along each axis, the four edges that lie around it.
    float h = edge / 2;
    port->BeginLines();
    for (int axis = 0; axis < 3; axis++) {
        // The two bits of corner pick the signs on the other two axes. For axis 0, corner 1 gives
        // the edge along X at y = h, z = -h. That makes 3 * 4 = 12 edges, each drawn once.
        for (int corner = 0; corner < 4; corner++) {
            CZVector3 a, b;
            a[axis] = -h;
            b[axis] = h;
            a[(axis + 1) % 3] = b[(axis + 1) % 3] = corner & 1 ? h : -h;
            a[(axis + 2) % 3] = b[(axis + 2) % 3] = corner & 2 ? h : -h;
            AddLine(port, a, b);
        }
    }
    port->End();
}

void ZDrawSolidCube(IZGraphPort3D* port) {
    // Two fans around opposite corners, each with the three faces that meet there.
    constexpr float h = 0.5f;
    // In each fan the first point is the shared corner and the other seven run round it, the last
    // repeating the second to close the ring. This gives six triangles, two per face. Seen from
    // outside, all of them run counter-clockwise, so keep the order of the points when editing, or
    // face culling will drop faces.
    constexpr CZVector3 kFans[2][8] = {
        {{h, h, h}, {h, -h, h}, {h, -h, -h}, {h, h, -h}, {-h, h, -h}, {-h, h, h}, {-h, -h, h}, {h, -h, h}},
        {{-h, -h, -h},
         {-h, -h, h},
         {-h, h, h},
         {-h, h, -h},
         {h, h, -h},
         {h, -h, -h},
         {h, -h, h},
         {-h, -h, h}},
    };
    for (const auto& fan : kFans) {
        port->BeginTriangleFan();
        for (const CZVector3& point : fan) port->Vertex(point);
        port->End();
    }
}

// The pyramid is centred on the origin: its apex is at y = size / 2 and its square base at y =
// -size / 2.
void ZDrawArrowHead(IZGraphPort3D* port, float size) {
    float h = size * 0.5f;
    const CZVector3 apex(0, h, 0);
    // The loop passes the apex twice and so traces the front and the back triangle in one go, six
    // edges in all. The two base edges that join front to back follow as separate lines.
    port->BeginLineLoop();
    for (const CZVector3& point : {apex, CZVector3(-h, -h, h), CZVector3(h, -h, h), apex,
                                   CZVector3(-h, -h, -h), CZVector3(h, -h, -h)}) {
        port->Vertex(point);
    }
    port->End();
    port->BeginLines();
    AddLine(port, {-h, -h, h}, {-h, -h, -h});
    AddLine(port, {h, -h, h}, {h, -h, -h});
    port->End();
}

void ZDrawArrowHead(IZGraphPort3D* port, const CZVector3& position, const CZVector3& direction, float width,
                    float length) {
    CZVector3 axis;
    float angle = 0;
    // The shortest turn from +Y, where the unit arrow head points, to the wanted direction.
    ZQuatToAxisAngle(CZOrientation::Between({0, 1, 0}, direction).GetQuat(), &axis, &angle);

    port->PushMatrix();
    port->TranslateV(position);
    // The angle is in radians and the port wants degrees. Scaling comes last in the code, so it
    // acts on the arrow's own axes: length along its direction, width across. The position is the
    // middle of the arrow head, not its tip.
    port->RotateV(angle * 180 / kZPi, axis);
    port->Scale(width, length, width);
    ZDrawArrowHead(port, 1);
    port->PopMatrix();
}

void ZDrawCircle(IZGraphPort3D* port, float radius, int segments) {
    // Compute a quarter of the circle and mirror it.
    int quarter = std::max(segments / 4, 1);
    float step = kZPi / 2 / float(quarter);
    CZVector3 from(radius, 0, 0);
    port->BeginLines();
    // Each step computes one point in the first quadrant and draws the line to it four times, with
    // the signs of x and y flipped.
    for (int i = 1; i <= quarter; i++) {
        CZVector3 to(radius * std::cos(float(i) * step), radius * std::sin(float(i) * step), 0);
        AddLine(port, from, to);
        AddLine(port, {-from.x, from.y, 0}, {-to.x, to.y, 0});
        AddLine(port, {-from.x, -from.y, 0}, {-to.x, -to.y, 0});
        AddLine(port, {from.x, -from.y, 0}, {to.x, -to.y, 0});
        from = to;
    }
    port->End();
}

void ZDrawArc(IZGraphPort3D* port, float radius, float startAngle, float endAngle, int segments) {
    // Choose the count from the swept angle: a quarter turn gets 48 / 4 = 12 lines. The lower
    // bound of 1 prevents a division by zero for an empty sweep, and the upper bound keeps the
    // conversion to int in range.
    if (segments <= 0) {
        float wanted = std::abs(endAngle - startAngle) * kCircleSegments / kZTwoPi;
        segments = int(std::clamp(wanted, 1.0f, 1e6f));
    }
    float step = (endAngle - startAngle) / float(segments);
    // Each angle is computed from its index instead of by repeated addition, so rounding errors
    // don't pile up. A negative step simply runs the arc the other way.
    auto getPoint = [&](int i) {
        float angle = startAngle + float(i) * step;
        return CZVector3(radius * std::cos(angle), radius * std::sin(angle), 0);
    };
    port->BeginLines();
    for (int i = 1; i <= segments; i++) AddLine(port, getPoint(i - 1), getPoint(i));
    port->End();
}

void ZDrawHelixTurn(IZGraphPort3D* port, float radius, int segments) {
    port->BeginLineStrip();
    // The test of segments inside the condition leaves the strip empty for zero or negative
    // counts, and so part is never divided by zero. Otherwise there are segments + 1 points, and
    // the last lies directly above the first, so turns stacked one unit apart join.
    for (int i = 0; segments > 0 && i <= segments; i++) {
        float part = float(i) / float(segments);
        port->Vertex3f(radius * std::cos(kZTwoPi * part), radius * std::sin(kZTwoPi * part), part);
    }
    port->End();
}

// The base circle lies at z = 0 and the apex on the Z axis at height. Four lines run to the base
// on the X and Y axes, and four more on the diagonals unless fourLinesOnly is set.
void ZDrawCone(IZGraphPort3D* port, float radius, float height, bool fourLinesOnly) {
    ZDrawCircle(port, radius, kCircleSegments);
    const CZVector3 apex(0, 0, height);
    float d = radius * kSine45;
    port->BeginLines();
    for (const CZVector3& point : {CZVector3(radius, 0, 0), CZVector3(0, radius, 0), CZVector3(-radius, 0, 0),
                                   CZVector3(0, -radius, 0)}) {
        AddLine(port, apex, point);
    }
    if (!fourLinesOnly) {
        for (const CZVector3& point :
             {CZVector3(d, d, 0), CZVector3(-d, d, 0), CZVector3(-d, -d, 0), CZVector3(d, -d, 0)}) {
            AddLine(port, apex, point);
        }
    }
    port->End();
}

void ZDrawWireSphere(IZGraphPort3D* port, float radius) {
    // Four circles through the poles.
    ZDrawCircle(port, radius, kCircleSegments);
    port->PushMatrix();
    for (int i = 0; i < 3; i++) {
        // The turns add up to 45, 90 and 135 degrees about Y. A fourth would fall on the first
        // circle again.
        port->Rotate(45, 0, 1, 0);
        ZDrawCircle(port, radius, kCircleSegments);
    }
    port->PopMatrix();

    // The equator, and a circle on each side of it.
    float d = radius * kSine45;
    port->PushMatrix();
    // After this turn the circles lie across the pole axis, and the local Z axis runs along it.
    port->Rotate(90, 1, 0, 0);
    ZDrawCircle(port, radius, kCircleSegments);
    // A circle at 45 degrees of latitude has both its distance from the centre and its radius
    // equal to d. The second move is -2 * d because it starts from the first circle, not from the
    // centre.
    port->Translate(0, 0, d);
    ZDrawCircle(port, d, kCircleSegments);
    port->Translate(0, 0, -2 * d);
    ZDrawCircle(port, d, kCircleSegments);
    port->PopMatrix();
}

void ZDrawAxisTripod(IZGraphPort3D* port, float length, float grey, bool arrows) {
    auto setAxisColor = [&](int axis) {
        CZColor color(grey, grey, grey, 1);
        color[axis] = 1;
        port->SetColor4f(color.r, color.g, color.b, color.a);
    };
    port->BeginLines();
    for (int axis = 0; axis < 3; axis++) {
        setAxisColor(axis);
        CZVector3 end;
        end[axis] = length;
        AddLine(port, {0, 0, 0}, end);
    }
    port->End();
    if (!arrows) return;

    for (int axis = 0; axis < 3; axis++) {
        CZVector3 middle;
        // The head is 0.2 * length long and centred at 1.1 * length, so it spans 1.0 to 1.2 times
        // the length and sits on the end of the line.
        middle[axis] = 1.1f * length;
        port->PushMatrix();
        port->TranslateV(middle);
        // Turn +Y, where the head points, to +X or +Z. The Y axis needs no turn.
        if (axis == 0) port->Rotate(-90, 0, 0, 1);
        if (axis == 2) port->Rotate(90, 1, 0, 0);
        port->Scale(0.1f * length, 0.2f * length, 0.1f * length);
        setAxisColor(axis);
        ZDrawArrowHead(port, 1);
        port->PopMatrix();
    }
}

void ZDrawBoxCornersScaled(IZGraphPort3D* port, const CZBox3D& box, float fraction, float scale) {
    // Measuring from the opposite side scales the box about its centre. With edges from 0 to 10
    // and scale 1.02, k is 1.01, which gives ends at 10 - 10.1 = -0.1 and 0 + 10.1 = 10.1.
    float k = (scale + 1) * 0.5f;
    CZVector3 size = box.max - box.min;
    const CZVector3 ends[2] = {box.max - size * k, box.min + size * k};
    CZVector3 bracket = (ends[1] - ends[0]) * fraction;

    // From each corner, one line along each axis to the inside.
    constexpr int kCorners[4][2] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    port->BeginLines();
    for (int z = 0; z < 2; z++) {
        for (const int* xy : kCorners) {
            const int side[3] = {xy[0], xy[1], z};
            CZVector3 corner(ends[side[0]].x, ends[side[1]].y, ends[side[2]].z);
            for (int axis = 0; axis < 3; axis++) {
                CZVector3 end = corner;
                // Brackets on the upper side run down and those on the lower side run up, so they
                // stay within the scaled box.
                end[axis] += side[axis] ? -bracket[axis] : bracket[axis];
                AddLine(port, corner, end);
            }
        }
    }
    port->End();
}

void ZDrawSelectionBox(IZGraphPort3D* port, const CZBox3D* box, bool highlighted) {
    if (!box || box->IsEmpty()) return;
    float lineWidth = port->GetLineWidth();
    port->SetLineWidth(2);
    port->SetColor4f(1, highlighted ? 1 : 0.5f, 0, 1);
    // The scale of 1.02 holds the brackets one percent of each edge outside the box, clear of its
    // faces.
    ZDrawBoxCornersScaled(port, *box, 0.2f, 1.02f);
    port->SetLineWidth(lineWidth);
}

// ---- Overlays

float ZOverlayDepth(int layer) {
    // Smaller depths are nearer to the viewer: layer 0 lies just before the far plane, layers 1 to
    // 3 ever closer to the near plane. Any other number lands on the near plane itself.
    switch (layer) {
        case 0:
            return 0.9995f;
        case 1:
            return -0.998f;
        case 2:
            return -0.999f;
        case 3:
            return -0.9995f;
        default:
            return -1;
    }
}

void ZDrawImageRecord(IZGraphPort3D* port, const CZTextImage* image, float x, float y, float z,
                      bool anchorAtBaseline) {
    if (!image || !image->GetPixels()) return;
    port->DrawImage(anchorAtBaseline ? image->GetBaselineX() : 0,
                    anchorAtBaseline ? image->GetBaselineY() : 0, image->GetWidth(), image->GetHeight(),
                    image->GetPixels(), image->GetPixelType(), {x, y, z});
}

void ZDrawTextAt3DPoint(IZGraphPort3D* port, const CZTextImage* image, float x, float y, int layer,
                        bool anchorAtBaseline) {
    ZDrawImageRecord(port, image, x, y, ZOverlayDepth(layer), anchorAtBaseline);
}

// Must be paired with ZEndScreen, which pops both stacks. Model-view mode is left current, and
// ZEndScreen relies on that, because its first pop acts on the current stack.
void ZBeginScreen(IZGraphPort3D* port) {
    port->MatrixModeProjection();
    port->PushMatrix();
    port->LoadIdentity();
    port->MatrixModeModelView();
    port->PushMatrix();
    port->LoadIdentity();
}

void ZEndScreen(IZGraphPort3D* port) {
    port->PopMatrix();
    port->MatrixModeProjection();
    port->PopMatrix();
    port->MatrixModeModelView();
}

void ZDrawScreenLine(IZGraphPort3D* port, float x0, float y0, float x1, float y1, int layer,
                     const CZColor& color) {
    float depth = ZOverlayDepth(layer);
    ZBeginScreen(port);
    port->SetColor(color);
    port->BeginLines();
    port->Vertex3f(x0, y0, depth);
    port->Vertex3f(x1, y1, depth);
    port->End();
    ZEndScreen(port);
}

void ZDrawScreenRect(IZGraphPort3D* port, float x0, float y0, float x1, float y1, int layer, bool drawFrame,
                     bool drawFill, const CZColor& frameColor, const CZColor& fillColor) {
    // The corners go round the rectangle, an order that suits both the fan and the line loop.
    auto addCorners = [&](float depth) {
        port->Vertex3f(x0, y0, depth);
        port->Vertex3f(x1, y0, depth);
        port->Vertex3f(x1, y1, depth);
        port->Vertex3f(x0, y1, depth);
    };
    float depth = ZOverlayDepth(layer);
    ZBeginScreen(port);
    if (drawFill) {
        port->SetColor(fillColor);
        port->BeginTriangleFan();
        addCorners(depth);
        port->End();
    }
    if (drawFrame) {
        // Draw the frame just in front of the fill, but not beyond the near plane.
        float frameDepth = depth - 0.0001f;
        // At depth -1 the first try gives -1.0001, which would be clipped; halfway to the near
        // plane is then -1 again, the depth of the fill. Layers 0 to 3 keep the full offset.
        if (!(frameDepth > -1)) frameDepth = (depth - 1) * 0.5f;
        port->SetColor(frameColor);
        port->BeginLineLoop();
        addCorners(frameDepth);
        port->End();
    }
    ZEndScreen(port);
}

// ---- In a device context

namespace {

// A pen and a brush of the given colours, selected into the context for this object's lifetime.
class Tools {
public:
    Tools(HDC hdc, const CZColor* lineColor, const CZColor* fillColor)
        : m_hdc(hdc),
          m_pen(CreatePen(PS_SOLID, 0, lineColor ? lineColor->ToColorRef() : GetSysColor(COLOR_WINDOWTEXT))),
          m_brush(CreateSolidBrush(fillColor ? fillColor->ToColorRef() : GetSysColor(COLOR_WINDOW))) {
        if (m_pen) m_previousPen = SelectObject(hdc, m_pen);
        if (m_brush) m_previousBrush = SelectObject(hdc, m_brush);
    }
    // A copy would delete the same pen and brush a second time.
    Tools(const Tools&) = delete;
    ~Tools() {
        // Put the old objects back first, since GDI must not delete a pen or brush that is still
        // selected into a context.
        if (m_previousPen) SelectObject(m_hdc, m_previousPen);
        if (m_previousBrush) SelectObject(m_hdc, m_previousBrush);
        if (m_pen) DeleteObject(m_pen);
        if (m_brush) DeleteObject(m_brush);
    }

    // False when creating or selecting either tool failed; the destructor still releases whatever
    // was obtained.
    bool AreReady() const { return m_previousPen && m_previousBrush; }
    HBRUSH GetBrush() const { return m_brush; }

private:
    HDC m_hdc;
    HPEN m_pen;
    HBRUSH m_brush;
    HGDIOBJ m_previousPen = nullptr;
    HGDIOBJ m_previousBrush = nullptr;
};

}  // namespace

void ZDrawPlaceholder(HDC hdc, const CZRect& rect, const CZColor* lineColor, const CZColor* fillColor) {
    if (!hdc || rect.IsEmpty()) return;
    Tools tools(hdc, lineColor, fillColor);
    if (!tools.AreReady()) return;
    RECT r = rect.ToCorners();
    // FillRect takes its brush as an argument, while the two diagonals below use the selected pen.
    FillRect(hdc, &r, tools.GetBrush());
    MoveToEx(hdc, r.left, r.top, nullptr);
    LineTo(hdc, r.right, r.bottom);
    MoveToEx(hdc, r.left, r.bottom, nullptr);
    LineTo(hdc, r.right, r.top);
}

void ZDrawFramedRect(HDC hdc, const CZRect& rect, const CZColor* lineColor, const CZColor* fillColor) {
    if (!hdc || rect.IsEmpty()) return;
    Tools tools(hdc, lineColor, fillColor);
    if (!tools.AreReady()) return;
    RECT r = rect.ToCorners();
    // Rectangle draws the border with the selected pen and fills the inside with the selected
    // brush in one call.
    Rectangle(hdc, r.left, r.top, r.right, r.bottom);
}
