// The parameters of texts.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "image/text_image.h"
#include "modelling/text_geometry.h"

constexpr float kNearestDepth = -0.99f;
constexpr float kFarthestDepth = 0.99f;

// The quality of curves is stored as the largest distance between a curve and its edges, in units of the
// font.
constexpr float kSmallestDistance = 0.5f;
// A quality of 0 gives this much above the smallest distance, 200.5 in all.
constexpr float kDistanceRange = 200;

// The outlines belong to the old text, even if they are still loading.
void CZTextGeom::DropOutlines() {
    m_outlines.clear();
    m_outlinesOutdated = IsStandIn();
}

void CZTextGeom::SetFont(const char* name) {
    if (strcmp(m_font.c_str(), name ? name : "") == 0) return;
    m_font = name;
    DropOutlines();
}

void CZTextGeom::SetStyle(int style) {
    // An unchanged style keeps the loaded outlines and the picture.
    if (style == m_style) return;
    SetBuildParam(&m_style, style);
    DropOutlines();
    if (m_is2D) CreateImage();
}

// The outlines are kept, since here they depend on font, style and text but not on this size. Only
// the picture is made anew.
void CZTextGeom::SetImageSize(int size) {
    if (size == m_imageSize) return;
    SetBuildParam(&m_imageSize, size);
    if (m_is2D) CreateImage();
}

void CZTextGeom::SetText(const char* text) {
    const CZString newText(text);
    // Compare before m_text is assigned; afterwards the two would be equal.
    const bool isNew = strcmp(m_text.c_str(), newText.c_str()) != 0;
    if (m_is2D) {
        if (!isNew) return;
        m_text = newText;
        CreateImage();
    } else if (isNew || m_frozen) {
        // On frozen solid letters, even the same text has an effect: it thaws them and passes
        // through SetBuildParam again, but keeps the outlines.
        if (m_frozen) SetFrozen(false);
        SetBuildParam(&m_text, newText);
        if (isNew) DropOutlines();
    }
}

void CZTextGeom::SetLayer(int layer) {
    m_layer = std::clamp<int>(layer, kZTextLayerFront, kZTextLayerBack);
    // This replaces a depth that was set through the table, so a depth of one's own must be set
    // after the layer. A layer of 5 is clamped to 1 and gives 0.99.
    m_overlayDepth = m_layer == kZTextLayerFront ? kNearestDepth : kFarthestDepth;
    MarkBoundingBoxStale();
}

// ---- The table

// 1 is the best.
float CZTextGeom::GetCurveQuality() const {
    // Without this return, a distance below 0.5 would lead to the square root of a negative
    // number.
    if (m_flatteningDistance <= kSmallestDistance) return 1;
    // The inverse of SetCurveQuality: the default distance of 13 gives 12.5 / 200 = 0.0625, whose
    // root is 0.25, so the quality is 0.75. Distances above 200.5 would come out negative and
    // count as 0.
    return std::max(0.0f, 1 - std::sqrt((m_flatteningDistance - kSmallestDistance) / kDistanceRange));
}

void CZTextGeom::SetCurveQuality(float quality) {
    const float distance = (1 - quality) * (1 - quality) * kDistanceRange + kSmallestDistance;
    // The square already keeps the distance at 0.5 or more. The maximum matters for NaN, where
    // std::max returns its first argument.
    SetBuildParam(&m_flatteningDistance, std::max(kSmallestDistance, distance));
}

const CZParamRow* CZTextGeom::FindParam(int id) {
    using T = CZTextGeom;
    // Settings that affect where the text is seen, but not its letters.
    constexpr auto setAttached = [](T& self, bool on) {
        self.m_attached = on;
        self.MarkBoundingBoxStale();
    };
    constexpr auto setOverlayDepth = [](T& self, float depth) {
        // Written as a negation so that NaN is refused too. A bad depth leaves the old one in
        // place, whereas SetLayer clamps.
        if (!(depth >= kNearestDepth && depth <= kFarthestDepth)) return;
        self.m_overlayDepth = depth;
        self.MarkBoundingBoxStale();
    };
    constexpr auto setScreenPosition = [](T& self, const CZVector2& position) {
        self.m_screenPosition = position;
        self.MarkBoundingBoxStale();
    };
    constexpr auto setAlignment = [](T& self, int alignment) {
        self.m_alignment = std::clamp(alignment, 0, 2);
        self.MarkBoundingBoxStale();
    };
    // The rows are static because they are passed to ZFindParam as a template argument.
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::m_font, &T::SetFont>(kZParamTextFont).ReadOnly(),
        ZParam<&T::m_style, &T::SetStyle>(kZParamTextStyle)
            .SettableIf<&T::TakesBuildInputs>()
            .NotAnimatable(),
        ZParam<&T::m_imageSize, &T::SetImageSize>(kZParamTextImageSize).NotAnimatable(),
        ZParam<&T::m_text, &T::SetText>(kZParamTextText),
        ZParam<&T::m_is2D>(kZParamText2DMode).ReadOnly(),
        ZParam<&T::m_extruded, [](T& self, bool on) { self.SetBuildParam(&self.m_extruded, on); }>(
            kZParamTextExtruded)
            .SettableIf<&T::TakesBuildInputs>(),
        ZParam<&T::GetCurveQuality, &T::SetCurveQuality>(kZParamTextCurveQuality)
            .SettableIf<&T::TakesBuildInputs>(),
        ZParam<&T::m_attached, setAttached>(kZParamTextAttached),
        ZParam<&T::m_overlayDepth, setOverlayDepth>(kZParamTextOverlayDepth),
        ZParam<&T::m_screenPosition, setScreenPosition>(kZParamTextScreenPosition).Unit(kZParamUnitLength),
        ZParam<&T::m_depth, [](T& self, float depth) { self.SetBuildParam(&self.m_depth, depth); }>(
            kZParamTextDepth)
            .SettableIf<&T::TakesBuildInputs>(),
        ZParam<&T::m_storeOutlines>(kZParamTextStoreOutlines)
            .SettableIf<&T::TakesBuildInputs>()
            .NotAnimatable(),
        ZParam<&T::m_layer, &T::SetLayer>(kZParamTextLayer),
        ZParam<&T::m_color>(kZParamTextColor),
        ZParam<&T::m_alignment, setAlignment>(kZParamTextAlignment),
    };
    return ZFindParam<kRows>(id);
}
