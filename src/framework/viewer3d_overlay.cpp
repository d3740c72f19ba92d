// What a 3D viewer draws over the scene: the statistics line, the axes of internal views, the loading line
// and the rubber band of a selection.
#include "behavior/selection_sensor.h"
#include "core/number_text.h"
#include "core/product_version.h"
#include "core/status.h"
#include "entity/clock.h"
#include "entity/page_host.h"
#include "framework/framework.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "image/text_image.h"
#include "raytracer/rt_controller.h"
#include "scene/camera.h"
#include "scene/composite_geometry.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"
#include "scene/world.h"

namespace {

// Layers from back to front.
constexpr int kPanelLayer = 1, kTextLayer = 2, kLineLayer = 3;

// The range from -1 to 1 spans the port's height, so -0.8 lies a tenth of the height above the
// bottom edge.
constexpr float kLoadingLineHeight = -0.8f;  // in normalised device coordinates

void AppendNumber(CZString* text, const char* label, uint64_t value) {
    CZString number;
    ZFormatGroupedUInt64(value, &number);
    text->Append(label);
    text->AppendString(number);
}

}  // namespace

bool CZViewer3D::DrawsBesideClipBox(const CZCameraOptions* options) const {
    // Texts can show beside the box only in a window, and only if there is a timeline or the
    // statistics are on.
    return m_camera->GetClipBox() && m_attachState == kZAttachedWindowed &&
           (options->hasTimeline || options->HasDisplayFlag(kZDisplayStatistics));
}

void CZViewer3D::DrawOverlay(CZCameraOptions* options) {
    bool isFull = DrawsBesideClipBox(options);
    bool testedDepth = m_port->IsDepthTest();
    // With the scissor on, the overlay would be cut to the clip box. The old state is restored at
    // the end.
    if (isFull) m_port->DisableScissor();
    if (testedDepth) m_port->DisableDepthTest();

    if (options->HasDisplayFlag(kZDisplayStatistics)) DrawStatistics(options);
    if (options->HasDisplayFlag(kZDisplayAxes) && IsInternalView(options)) DrawAxisTripod();
    if (options->HasDisplayFlag(kZDisplayLoading)) DrawLoadingLine();
    auto sensor = static_cast<CZSelectionSensor*>(m_framework->GetSelectionSensor());
    if (sensor && !options->inTimeline && sensor->ShowsRubberBand()) sensor->DrawRubberBand(*options, m_port);

    if (testedDepth) m_port->EnableDepthTest();
    if (isFull) m_port->EnableScissor();
}

// ---- Statistics

void CZViewer3D::DrawStatistics(const CZCameraOptions* options) {
    if (!m_statisticsText) return;
    CZString text;
    BuildStatisticsText(&text);
    // The text must be set before its width and height are read, as the panel is sized from them.
    if (ZFailed(m_statisticsText->SetText(text.c_str()))) return;

    // The port is 2 units wide, so at 800 pixels one pixel is 0.0025 units.
    float pixelWidth = 2.0f / float(m_port->GetWidth()), pixelHeight = 2.0f / float(m_port->GetHeight());
    constexpr CZColor kPanelColor(0.2f, 0.2f, 0.2f, 0.7f);
    m_port->SetTransparency(true);
    // The 4 extra pixels make a margin of 2 on each side, matching the text's offset below. At 800
    // pixels, a text 96 wide gives a panel from -1 to -0.75.
    ZDrawScreenRect(m_port, -1, -1, -1 + float(m_statisticsText->GetWidth() + 4) * pixelWidth,
                    -1 + float(m_statisticsText->GetHeight() + 4) * pixelHeight, kPanelLayer, true, true,
                    kPanelColor, kPanelColor);
    m_port->SetColor(GetStatisticsColor(options));
    ZDrawTextAt3DPoint(m_port, m_statisticsText.get(), -1 + 2 * pixelWidth, -1 + 2 * pixelHeight, kTextLayer,
                       false);
    m_port->SetColor4f(0, 0, 0, 1);
    m_port->SetTransparency(false);
}

void CZViewer3D::BuildStatisticsText(CZString* text) {
    float rate = m_measuredFrameRate > 0 ? m_measuredFrameRate : 0;
    // A period of 0.04 s gives a target of 25 fps. Periods close to zero give 0 instead of a
    // division by zero.
    float target = m_framePeriod > 1e-5f ? 1 / m_framePeriod : 0;
    CZString piece;
    text->Printf("[Time: %.1f s] [Rate: %.1f / %.1f fps]", m_clock ? m_clock->GetTime() : 0.0f, rate, target);

    // How the picture is made.
    if (m_port->IsHardwareAccelerated() && m_port->SupportsMultisample()) {
        piece.Printf(" [HW:%d]", m_port->GetSampleCount());
    } else {
        piece = m_port->IsHardwareAccelerated() ? " [HW]" : " [SW]";
    }
    text->AppendString(piece);
    text->Append(m_port->UsesShaderPipeline() ? " [OGL2]" : " [OGL1]");
    const CZRTController* controller = m_viewerSet->GetRTController(this);
    // A controller alone is not enough: its figures are shown only while the camera is in
    // ray-tracing mode.
    if (controller && m_camera->GetViewMode() == kZViewRayTraced) {
        piece.Printf("[RT: %u ms]", controller->GetRenderTime());
        text->AppendString(piece);
        controller->AppendToneMapStatus(text);
        AppendNumber(text, " [KdT: ", controller->GetKdTreeBytes() / 1000);
        text->Append(" KB]");
    }

    // What the scene holds. Triangles are counted again when a part has been loaded into it.
    CZWorld* world = GetCurrentWorld();
    int itemCount = m_framework->GetWebIntegration()->GetGroupCount();
    // Negative values mean that nothing has been counted yet. Otherwise the triangles are counted
    // again only when the number of groups changes, not for every frame.
    if (m_cachedItemCount < 0 || m_cachedTriangleCount < 0 || m_cachedItemCount != itemCount) {
        m_cachedItemCount = itemCount;
        m_cachedTriangleCount =
            world && world->GetCompositeGeom() ? world->GetCompositeGeom()->CountTriangles() : 0;
    }
    // Each label closes the bracket of the number before it, so these calls must keep their order.
    AppendNumber(text, " [Itm: ", uint64_t(m_cachedItemCount));
    AppendNumber(text, "] [Obj: ", world ? uint64_t(world->GetObjects().GetCount()) : 0);
    AppendNumber(text, "] [Prc: ", world ? uint64_t(world->GetProcessors().GetCount()) : 0);
    AppendNumber(text, "] [Tri: ", uint64_t(m_cachedTriangleCount));
    piece.Printf("] [Bld: v%s, %s]", kZProductVersion, kZBuildDate);
    text->AppendString(piece);
}

CZColor CZViewer3D::GetStatisticsColor(const CZCameraOptions* options) const {
    auto color = [](int r, int g, int b) {
        return CZColor(float(r) / 255, float(g) / 255, float(b) / 255, 1);
    };
    // In a timeline with a stopped clock the frame rate says nothing, so the colour shows the
    // active mark instead.
    bool showsRate = !options->inTimeline || (m_clock && m_clock->IsRunning());
    if (!showsRate) return m_activeMark ? color(190, 231, 36) : color(227, 185, 35);
    // The limits are tested from the top down: 15 fps is green, 12 yellow-green, 5 orange and 4.9
    // red.
    if (m_measuredFrameRate >= 15) return color(80, 190, 80);
    if (m_measuredFrameRate >= 10) return color(187, 202, 0);
    return m_measuredFrameRate >= 5 ? color(244, 153, 0) : color(255, 85, 85);
}

// ---- Axes and loading

void CZViewer3D::DrawAxisTripod() {
    constexpr float kRadius = 25;  // pixels
    constexpr float kEndOn = 0.1f;
    // Converts the radius to device units for each direction, so the axes keep their size in
    // pixels in any port. At a width of 800 this is 0.0625.
    float scaleX = 2 * kRadius / float(m_port->GetWidth()), scaleY = 2 * kRadius / float(m_port->GetHeight());
    // The centre lies 1.5 radii, or 37.5 pixels, from the left and bottom edges. The labels reach
    // 1.25 radii, so their anchors stay inside.
    float centerX = 1.5f * scaleX - 1, centerY = 1.5f * scaleY - 1;
    for (int axis = 0; axis < 3; ++axis) {
        CZVector3 direction(0, 0, 0);
        direction[axis] = 1;
        // Turns the world axis into the camera's system, where x and y give its direction on the
        // screen. Normalising removes any scale.
        m_camera->GetKS()->InverseTransformVectorInPlace(&direction);
        direction.Normalize();
        // An axis that points almost along the view would be at most 2.5 pixels long in x and y,
        // so it is left out with its label.
        if (std::abs(direction.x) <= kEndOn && std::abs(direction.y) <= kEndOn) continue;

        float x = direction.x * scaleX, y = direction.y * scaleY;
        CZColor color(axis == 0 ? 1.0f : 0.0f, axis == 1 ? 1.0f : 0.0f, axis == 2 ? 1.0f : 0.0f, 1);
        ZDrawScreenLine(m_port, centerX, centerY, centerX + x, centerY + y, kLineLayer, color);
        ZDrawTextAt3DPoint(m_port, m_axisLabels[axis].get(), centerX + x * 1.25f, centerY + y * 1.25f,
                           kTextLayer, true);
    }
}

void CZViewer3D::DrawLoadingLine() {
    // The port's width is a divisor below, so an empty port must be ruled out first.
    if (!m_loadingText || m_port->GetWidth() <= 0 || m_port->GetHeight() <= 0) return;
    CZString text;
    text.Printf("Loading ... %4.1f %%", m_loadingFraction * 100);
    if (ZFailed(m_loadingText->SetText(text.c_str()))) return;

    CZColor color(0.6f, 0.6f, 0.6f, 1);
    // Shifts the grey against the background colour, so that the text stays readable on it.
    color.ContrastShift(m_camera->GetBackgroundColor());
    m_port->SetColor(color);
    // Centres the text: at 200 of 800 pixels it is 0.5 units wide, so it starts at -0.25.
    float x = -float(m_loadingText->GetWidth()) / float(m_port->GetWidth());
    ZDrawTextAt3DPoint(m_port, m_loadingText.get(), x, kLoadingLineHeight, kTextLayer, false);
}
