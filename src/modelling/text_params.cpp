// The parameters of texts.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "core/param_value.h"
#include "image/text_image.h"
#include "modelling/text_geometry.h"

constexpr float kNearestDepth = -0.99f;
constexpr float kFarthestDepth = 0.99f;
constexpr int kScreenPositionUnit = 1;

// The quality of curves is kept as the distance, in units of the font, that an edge may be off.
constexpr float kSmallestDistance = 0.5f;
constexpr float kDistanceRange = 200;

int CZTextGeom::GetParamType(int id) const {
    switch (id) {
        case kZParamTextFont:
        case kZParamTextText:
            return kZParamTypeString;
        case kZParamTextStyle:
        case kZParamTextImageSize:
        case kZParamTextLayer:
        case kZParamTextAlignment:
            return kZParamTypeLong;
        case kZParamText2DMode:
        case kZParamTextExtruded:
        case kZParamTextAttached:
        case kZParamTextStoreOutlines:
            return kZParamTypeBool;
        case kZParamTextCurveQuality:
        case kZParamTextOverlayDepth:
        case kZParamTextDepth:
            return kZParamTypeFloat;
        case kZParamTextScreenPosition:
            return kZParamTypeVct2;
        case kZParamTextColor:
            return kZParamTypeColor;
        default:
            return CZMeshSurface::GetParamType(id);
    }
}

static bool IsTextParam(int id) {
    return id >= kZParamTextFont && id <= kZParamTextAlignment;
}

bool CZTextGeom::IsParamSettable(int id) const {
    switch (id) {
        case kZParamTextFont:
        case kZParamText2DMode:
            return false;
        case kZParamTextStyle:
        case kZParamTextExtruded:
        case kZParamTextCurveQuality:
        case kZParamTextDepth:
        case kZParamTextStoreOutlines:
            return TakesBuildInputs();
        default:
            return IsTextParam(id) || CZMeshSurface::IsParamSettable(id);
    }
}

bool CZTextGeom::IsParamAnimatable(int id) const {
    if (!IsTextParam(id)) return CZMeshSurface::IsParamAnimatable(id);
    return id > kZParamTextImageSize && id != kZParamText2DMode && id != kZParamTextStoreOutlines;
}

int CZTextGeom::GetParamUnit(int id) const {
    return id == kZParamTextScreenPosition ? kScreenPositionUnit : CZMeshSurface::GetParamUnit(id);
}

// They were those of another text, also if they are still to come.
void CZTextGeom::DropOutlines() {
    m_outlines.clear();
    m_outlinesOutdated = IsStandIn();
}

void CZTextGeom::SetStyle(int style) {
    if (style == m_style) return;
    SetBuildParam(&m_style, style);
    DropOutlines();
    if (m_is2D) CreateImage();
}

void CZTextGeom::SetImageSize(int size) {
    if (size == m_imageSize) return;
    SetBuildParam(&m_imageSize, size);
    if (m_is2D) CreateImage();
}

void CZTextGeom::SetText(const char* text) {
    const CZString newText(text);
    const bool isNew = strcmp(m_text.c_str(), newText.c_str()) != 0;
    if (m_is2D) {
        if (!isNew) return;
        m_text = newText;
        CreateImage();
    } else if (isNew || m_frozen) {
        if (m_frozen) SetFrozen(false);
        SetBuildParam(&m_text, newText);
        if (isNew) DropOutlines();
    }
}

void CZTextGeom::SetLayer(int layer) {
    m_layer = std::clamp<int>(layer, kZTextLayerFront, kZTextLayerBack);
    m_overlayDepth = m_layer == kZTextLayerFront ? kNearestDepth : kFarthestDepth;
    MarkBoundingBoxStale();
}

// ---- Getting and setting by type

bool CZTextGeom::GetParamBool(int id) {
    if (id == kZParamText2DMode) return m_is2D;
    if (id == kZParamTextExtruded) return m_extruded;
    if (id == kZParamTextAttached) return m_attached;
    if (id == kZParamTextStoreOutlines) return m_storeOutlines;
    return CZMeshSurface::GetParamBool(id);
}

void CZTextGeom::SetParamBool(int id, bool value) {
    if (id == kZParamText2DMode) {
        m_is2D = value;
    } else if (id == kZParamTextExtruded) {
        SetBuildParam(&m_extruded, value);
    } else if (id == kZParamTextAttached) {
        m_attached = value;
        MarkBoundingBoxStale();
    } else if (id == kZParamTextStoreOutlines) {
        m_storeOutlines = value;
    } else {
        CZMeshSurface::SetParamBool(id, value);
    }
}

int CZTextGeom::GetParamLong(int id, int qualifier) {
    if (id == kZParamTextStyle) return m_style;
    if (id == kZParamTextImageSize) return m_imageSize;
    if (id == kZParamTextLayer) return m_layer;
    if (id == kZParamTextAlignment) return m_alignment;
    return CZMeshSurface::GetParamLong(id, qualifier);
}

void CZTextGeom::SetParamLong(int id, int qualifier, int value) {
    if (id == kZParamTextStyle) {
        SetStyle(value);
    } else if (id == kZParamTextImageSize) {
        SetImageSize(value);
    } else if (id == kZParamTextLayer) {
        SetLayer(value);
    } else if (id == kZParamTextAlignment) {
        m_alignment = std::clamp(value, 0, 2);
        MarkBoundingBoxStale();
    } else {
        CZMeshSurface::SetParamLong(id, qualifier, value);
    }
}

float CZTextGeom::GetParamFloat(int id, int qualifier) {
    if (id == kZParamTextCurveQuality) {
        if (m_flatteningDistance <= kSmallestDistance) return 1;
        return std::max(0.0f, 1 - std::sqrt((m_flatteningDistance - kSmallestDistance) / kDistanceRange));
    }
    if (id == kZParamTextOverlayDepth) return m_overlayDepth;
    if (id == kZParamTextDepth) return m_depth;
    return CZMeshSurface::GetParamFloat(id, qualifier);
}

void CZTextGeom::SetParamFloat(int id, int qualifier, float value) {
    if (id == kZParamTextCurveQuality) {
        const float distance = (1 - value) * (1 - value) * kDistanceRange + kSmallestDistance;
        SetBuildParam(&m_flatteningDistance, std::max(kSmallestDistance, distance));
    } else if (id == kZParamTextOverlayDepth) {
        if (!(value >= kNearestDepth && value <= kFarthestDepth)) return;
        m_overlayDepth = value;
        MarkBoundingBoxStale();
    } else if (id == kZParamTextDepth) {
        SetBuildParam(&m_depth, value);
    } else {
        CZMeshSurface::SetParamFloat(id, qualifier, value);
    }
}

void CZTextGeom::GetParamVct2(int id, int qualifier, CZVector2* value) {
    if (id == kZParamTextScreenPosition)
        *value = m_screenPosition;
    else
        CZMeshSurface::GetParamVct2(id, qualifier, value);
}

void CZTextGeom::SetParamVct2(int id, int qualifier, const CZVector2& value) {
    if (id == kZParamTextScreenPosition) {
        m_screenPosition = value;
        MarkBoundingBoxStale();
    } else {
        CZMeshSurface::SetParamVct2(id, qualifier, value);
    }
}

void CZTextGeom::GetParamColor(int id, int qualifier, CZColor* value) {
    if (id == kZParamTextColor)
        *value = m_color;
    else
        CZMeshSurface::GetParamColor(id, qualifier, value);
}

void CZTextGeom::SetParamColor(int id, int qualifier, const CZColor& value) {
    if (id == kZParamTextColor)
        m_color = value;
    else
        CZMeshSurface::SetParamColor(id, qualifier, value);
}

const char* CZTextGeom::GetParamString(int id, int qualifier) {
    if (id == kZParamTextFont) return m_font.c_str();
    if (id == kZParamTextText) return m_text.c_str();
    return CZMeshSurface::GetParamString(id, qualifier);
}

void CZTextGeom::SetParamString(int id, int qualifier, const char* value) {
    if (id == kZParamTextFont) {
        if (strcmp(m_font.c_str(), value ? value : "") == 0) return;
        m_font = value;
        DropOutlines();
    } else if (id == kZParamTextText) {
        SetText(value);
    } else {
        CZMeshSurface::SetParamString(id, qualifier, value);
    }
}
