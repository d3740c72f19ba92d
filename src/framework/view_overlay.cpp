/*
 * Turns a viewer's state into text, lines and boxes laid over its scene. Apart from the marks on a
 * moved processor, which are drawn in the scene's space, positions run from -1 to 1 across the
 * port, so a pixel is 2 / width or 2 / height and is worked out from the port's present size on
 * each call. Init creates the text images that the drawing methods fill and place, and Release
 * drops them; the axis labels exist only after Init(true).
 */
#include "framework/view_overlay.h"

#include <algorithm>

#include "core/number_text.h"
#include "core/product_version.h"
#include "core/status.h"
#include "entity/clock.h"
#include "framework/object_passes.h"
#include "framework/viewer.h"
#include "image/text_image.h"
#include "raytracer/rt_controller.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/composite_geometry.h"
#include "scene/constraint.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"
#include "scene/world.h"

namespace {

// Layers from back to front.
constexpr int kPanelLayer = 1, kTextLayer = 2, kLineLayer = 3;

// A tenth of the port's height above the bottom: (1 - 0.8) / 2 = 0.1, or 60 pixels of 600.
constexpr float kLoadingLineHeight = -0.8f;  // in normalised device coordinates

void AppendNumber(CZString* text, const char* label, uint64_t value) {
    CZString number;
    ZFormatGroupedUInt64(value, &number);
    text->Append(label);
    text->AppendString(number);
}

// In a timeline whose clock is stopped or missing, the rate is ignored and the colour tells only
// whether the viewer is active. Otherwise the limits of 15, 10 and 5 frames a second are
// inclusive: 12 gives the second colour, and 0, the value before the first measurement, gives red.
CZColor GetStatisticsColor(const CZCameraOptions& options, const CZViewStatistics& statistics) {
    auto color = [](int r, int g, int b) {
        return CZColor(float(r) / 255, float(g) / 255, float(b) / 255, 1);
    };
    const CZClock* clock = statistics.viewer->GetClock();
    const float rate = statistics.viewer->GetMeasuredFrameRate();
    bool showsRate = !options.inTimeline || (clock && clock->IsRunning());
    if (!showsRate) return statistics.isActive ? color(190, 231, 36) : color(227, 185, 35);
    if (rate >= 15) return color(80, 190, 80);
    if (rate >= 10) return color(187, 202, 0);
    return rate >= 5 ? color(244, 153, 0) : color(255, 85, 85);
}

// The scale of 1 keeps the box at its own size in the gizmo's frame. The matrix is pushed and
// popped so that the gizmo drawn afterwards isn't moved as well.
void DrawTargetBox(CZConstraint* constraint, IZGraphPort3D* port) {
    CZVector3 position;
    CZOrientation orientation;
    constraint->GetGizmoPosition(&position);
    constraint->GetGizmoOrientation(&orientation);
    CZMatrix4 place;
    place.SetTransform(position, orientation, {1, 1, 1});
    port->PushMatrix();
    port->MultMatrix(place);
    ZDrawSelectionBox(port, &constraint->GetGizmoBox(), true);
    port->PopMatrix();
}

}  // namespace

CZViewOverlay::CZViewOverlay() = default;

CZViewOverlay::~CZViewOverlay() = default;

void CZViewOverlay::Init(bool createAxisLabels) {
    constexpr const char* kLabels[] = {"x", "y", "z"};
    for (int i = 0; createAxisLabels && i < 3; ++i) {
        m_axisLabels[i] = std::make_unique<CZTextImage>();
        m_axisLabels[i]->Reset(0, kLabels[i]);
    }
    m_statisticsText = std::make_unique<CZTextImage>();
    m_statisticsText->Set("Arial", kZTextRegular, 12, "", kZPixelRGBA);
    m_loadingText = std::make_unique<CZTextImage>();
    m_loadingText->Reset(0, "");
}

void CZViewOverlay::Release() {
    for (auto& label : m_axisLabels) label.reset();
    m_statisticsText.reset();
    m_loadingText.reset();
}

// ---- Statistics

void CZViewOverlay::DrawStatistics(const CZCameraOptions& options, IZGraphPort3D* port,
                                   const CZViewStatistics& statistics) {
    if (!m_statisticsText) return;
    const CZViewer& viewer = *statistics.viewer;
    CZString text, piece;
    // A frame period of 0.05 s shows as 20.0 fps; one near zero shows 0 instead of dividing by it.
    text.Printf("[Time: %.1f s] [Rate: %.1f / %.1f fps]",
                viewer.GetClock() ? viewer.GetClock()->GetTime() : 0.0f,
                viewer.GetMeasuredFrameRate() > 0 ? viewer.GetMeasuredFrameRate() : 0,
                viewer.GetFramePeriod() > 1e-5f ? 1 / viewer.GetFramePeriod() : 0);

    // The graphics pipeline.
    if (port->IsHardwareAccelerated() && port->SupportsMultisample()) {
        piece.Printf(" [HW:%d]", port->GetSampleCount());
    } else {
        piece = port->IsHardwareAccelerated() ? " [HW]" : " [SW]";
    }
    text.AppendString(piece);
    text.Append(port->UsesShaderPipeline() ? " [OGL2]" : " [OGL1]");
    if (const CZRTController* controller = statistics.controller) {
        piece.Printf("[RT: %u ms]", controller->GetRenderTime());
        text.AppendString(piece);
        controller->AppendToneMapStatus(&text);
        // Thousands of bytes, rounded down: 2,500,900 bytes count as 2500.
        AppendNumber(&text, " [KdT: ", controller->GetKdTreeBytes() / 1000);
        text.Append(" KB]");
    }

    // The contents of the scene.
    const CZWorld* world = statistics.world;
    // Each label from here on closes the bracket of the field before it, so a field can't be moved
    // or dropped without mending its neighbours.
    AppendNumber(&text, " [Itm: ", uint64_t(statistics.itemCount));
    AppendNumber(&text, "] [Obj: ", world ? uint64_t(world->GetObjects().GetCount()) : 0);
    AppendNumber(&text, "] [Prc: ", world ? uint64_t(world->GetProcessors().GetCount()) : 0);
    AppendNumber(&text, "] [Tri: ", uint64_t(CountTriangles(statistics)));
    piece.Printf("] [Bld: v%s, %s]", kZProductVersion, kZBuildDate);
    text.AppendString(piece);
    // Leaves before the port's colour and transparency are touched.
    if (ZFailed(m_statisticsText->SetText(text.c_str()))) return;

    float pixelWidth = 2.0f / float(port->GetWidth()), pixelHeight = 2.0f / float(port->GetHeight());
    constexpr CZColor kPanelColor(0.2f, 0.2f, 0.2f, 0.7f);
    port->SetTransparency(true);
    // The panel is 4 pixels larger than the text, which starts 2 pixels in, so a margin of 2
    // remains on each side. A text 396 pixels wide in a port of 800 gives a right edge at -1 + 400
    // * 2 / 800 = 0.
    ZDrawScreenRect(port, -1, -1, -1 + float(m_statisticsText->GetWidth() + 4) * pixelWidth,
                    -1 + float(m_statisticsText->GetHeight() + 4) * pixelHeight, kPanelLayer, true, true,
                    kPanelColor, kPanelColor);
    port->SetColor(GetStatisticsColor(options, statistics));
    ZDrawTextAt3DPoint(port, m_statisticsText.get(), -1 + 2 * pixelWidth, -1 + 2 * pixelHeight, kTextLayer,
                       false);
    port->SetColor4f(0, 0, 0, 1);
    port->SetTransparency(false);
}

// Counts again after each part that is loaded into the scene.
int CZViewOverlay::CountTriangles(const CZViewStatistics& statistics) {
    // The item count is the key of the stored total. It starts at -1, which no scene has, so the
    // first call counts even when there are no items.
    if (m_countedItems != statistics.itemCount) {
        m_countedItems = statistics.itemCount;
        CZWorld* world = statistics.world;
        m_triangleCount =
            world && world->GetCompositeGeom() ? world->GetCompositeGeom()->CountTriangles() : 0;
    }
    return m_triangleCount;
}

// ---- Axes and loading

void CZViewOverlay::DrawAxisTripod(const CZCamera& camera, IZGraphPort3D* port) const {
    constexpr float kRadius = 25;  // pixels
    constexpr float kEndOn = 0.1f;
    // In a port 500 pixels wide, scaleX is 0.1 and centerX is -0.85, which is 37.5 pixels from the
    // left edge. Separate scales for x and y keep the axes undistorted when the port isn't square.
    float scaleX = 2 * kRadius / float(port->GetWidth()), scaleY = 2 * kRadius / float(port->GetHeight());
    float centerX = 1.5f * scaleX - 1, centerY = 1.5f * scaleY - 1;
    for (int axis = 0; axis < 3; ++axis) {
        CZVector3 direction(0, 0, 0);
        direction[axis] = 1;
        // Brings the world axis into the camera's coordinates, where x and y are its direction on
        // the screen. Normalizing limits its length to 25 pixels, whatever the scale of the
        // camera's system.
        camera.GetKS()->InverseTransformVectorInPlace(&direction);
        direction.Normalize();
        // An axis that points almost along the view would be at most about 3.5 pixels long, with
        // its label on top of the centre, so it is left out.
        if (std::abs(direction.x) <= kEndOn && std::abs(direction.y) <= kEndOn) continue;

        float x = direction.x * scaleX, y = direction.y * scaleY;
        CZColor color(axis == 0 ? 1.0f : 0.0f, axis == 1 ? 1.0f : 0.0f, axis == 2 ? 1.0f : 0.0f, 1);
        ZDrawScreenLine(port, centerX, centerY, centerX + x, centerY + y, kLineLayer, color);
        ZDrawTextAt3DPoint(port, m_axisLabels[axis].get(), centerX + x * 1.25f, centerY + y * 1.25f,
                           kTextLayer, true);
    }
}

void CZViewOverlay::DrawLoadingLine(const CZCamera& camera, IZGraphPort3D* port, float fraction) {
    // The size is a divisor below, so an empty port must leave here.
    if (!m_loadingText || port->GetWidth() <= 0 || port->GetHeight() <= 0) return;
    CZString text;
    text.Printf("Loading ... %4.1f %%", fraction * 100);
    if (ZFailed(m_loadingText->SetText(text.c_str()))) return;

    CZColor color(0.6f, 0.6f, 0.6f, 1);
    color.ContrastShift(camera.GetBackgroundColor());
    port->SetColor(color);
    // Centres the text: its full width is 2 * w / W in these coordinates, so it starts at minus
    // half of that. 200 pixels in 800 start at -0.25.
    float x = -float(m_loadingText->GetWidth()) / float(port->GetWidth());
    ZDrawTextAt3DPoint(port, m_loadingText.get(), x, kLoadingLineHeight, kTextLayer, false);
}

void ZDrawRTProgressBar(IZGraphPort3D* port, float progress) {
    // 300 by 12 pixels, 24 above the bottom.
    constexpr CZColor kBorder(1, 1, 1, 1), kGround(0, 0, 0, 0.2f), kFill(1, 1, 1, 0.5f);
    float width = float(port->GetWidth()), height = float(port->GetHeight());
    // Ports narrower than 375 pixels get a bar over 80% of their width instead of the full 300
    // pixels.
    float half = std::min(300 / width, 0.8f), unit = 12 / height;
    // Below a height of 60 pixels there is no bar.
    if (unit > 0.2f) return;
    float bottom = 4 * unit - 1, top = 6 * unit - 1;
    port->SetTransparency(true);
    // Without this, the depths left by the scene could hide the bar.
    port->DisableDepthTest();
    ZDrawScreenRect(port, -half, bottom, half, top, kLineLayer, true, true, kBorder, kGround);
    if (progress > 0) {
        // The fill starts 2 pixels inside the border and ends at its share of the whole width, so
        // 0.5 ends at x = 0. progress isn't clamped, and above 1 the fill would leave the frame.
        ZDrawScreenRect(port, -half + 4 / width, bottom + 4 / height, -half + progress * 2 * half,
                        top - 4 / height, kLineLayer, false, true, kBorder, kFill);
    }
    port->EnableDepthTest();
    port->SetTransparency(false);
}

// ---- Marks of what the user is moving

void ZDrawInteractiveFeedback(const CZCameraOptions& options, IZGraphPort3D* port, CZProcessor* processor) {
    if (!processor || !processor->IsInteractive()) return;

    // Smooth the lines by multisampling or by blending.
    CZPortStates states(port);
    const bool blendsLines = !port->SupportsMultisample();
    port->SetTransparency(true);
    // Blended edges must not write depth, or their half-transparent pixels would hide what is
    // drawn behind them later.
    if (blendsLines) {
        port->DisableDepthWrite();
        port->EnableLineSmooth(false);
        port->EnablePointSmooth(false);
    }
    const bool showsBox = ZIsInternalView(options) && options.HasDisplayFlag(kZDisplayTargetBox);
    // IsConstraint must be tested first, as the cast to CZConstraint is unchecked.
    if (showsBox && processor->IsConstraint() && processor->HasSelectedParams())
        DrawTargetBox(static_cast<CZConstraint*>(processor), port);
    processor->DrawGizmo(options, port);
    if (blendsLines) {
        port->DisableLineSmooth();
        port->DisablePointSmooth();
    }
}
