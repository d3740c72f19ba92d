// An image as a set of numbered parameters.
#include "core/param_value.h"
#include "material/image.h"
#include "material/texture_buffer.h"

namespace {

constexpr int kFirstImageParam = kZParamImageFileName;
constexpr int kLastImageParam = kZParamImageRayTrace;

// Parameters without data behind them: they read as fixed values and ignore what is set.
constexpr int kParamFixedFlag = 10200004;  // not even to be set
constexpr int kParamFlags[] = {10200001, kParamFixedFlag, 10200006, 10200007, 10200008, 10200013};
constexpr int kParamNumber = 10200005;
constexpr int kParamOffset = 10200009;
constexpr int kParamAngle = 10200010;
constexpr int kParamScale = 10200011;

bool IsEmptyFlag(int id) {
    for (const int flag : kParamFlags)
        if (id == flag) return true;
    return false;
}

bool IsImageParam(int id) {
    return id >= kFirstImageParam && id <= kLastImageParam;
}

// What the picture itself gives.
bool IsDerived(int id) {
    return id == kZParamImageWidth || id == kZParamImageHeight || id == kZParamImagePixelType ||
           id == kZParamImageAverageColor || id == kZParamImageTransparencyRange;
}

bool IsOrigin(int id) {
    return id == kZParamImageFileName || id == kZParamImageSource;
}

}  // namespace

// A new file or address brings a new picture with it.
bool CZImage::MatchParamId(int a, int b) const {
    if (a == b || a == kZWholeEntity || b == kZWholeEntity) return true;
    if (IsOrigin(a)) return IsDerived(b);
    if (IsDerived(a)) return IsOrigin(b);
    return CZImageMap::MatchParamId(a, b);
}

int CZImage::GetParamType(int id) const {
    if (IsEmptyFlag(id)) return kZParamTypeBool;
    switch (id) {
        case kZParamImageFileName:
        case kZParamImageSource:
            return kZParamTypeString;
        case kZParamImageSeparate:
        case kZParamImageBySource:
        case kZParamImageRayTrace:
            return kZParamTypeBool;
        case kZParamImageWidth:
        case kZParamImageHeight:
        case kParamNumber:
        case kZParamImageStreamGroup:
        case kZParamImagePixelType:
            return kZParamTypeLong;
        case kParamOffset:
        case kParamScale:
        case kZParamImageTransparencyRange:
            return kZParamTypeVct2;
        case kParamAngle:
            return kZParamTypeFloat;
        case kZParamImageAverageColor:
            return kZParamTypeColor;
    }
    return CZImageMap::GetParamType(id);
}

bool CZImage::IsParamSettable(int id) const {
    if (id == kZParamImageFileName) return !m_bySource;
    if (id == kZParamImageSource) return m_bySource;
    return !IsDerived(id) && id != kParamFixedFlag && CZImageMap::IsParamSettable(id);
}

bool CZImage::IsParamAnimatable(int id) const {
    return !IsDerived(id) && id != kParamFixedFlag && id != kZParamImageSeparate &&
           id != kZParamImageStreamGroup && CZImageMap::IsParamAnimatable(id);
}

bool CZImage::GetParamBool(int id) {
    switch (id) {
        case kZParamImageSeparate:
            return SupportsStreamMode(kZUpdateStreamMode);
        case kZParamImageBySource:
            return m_bySource;
        case kZParamImageRayTrace:
            return m_rayTrace;
    }
    return IsImageParam(id) ? false : CZImageMap::GetParamBool(id);
}

void CZImage::SetParamBool(int id, bool value) {
    switch (id) {
        case kZParamImageSeparate:
            return SetStreamMode(kZUpdateStreamMode, value);
        case kZParamImageBySource:
            return SetNameFromSource(value);
        case kZParamImageRayTrace:
            return SetRayTraceFlag(value);
    }
    if (!IsImageParam(id)) CZImageMap::SetParamBool(id, value);
}

int CZImage::GetParamLong(int id, int qualifier) {
    switch (id) {
        case kZParamImageWidth:
            return GetWidth();
        case kZParamImageHeight:
            return GetHeight();
        case kZParamImageStreamGroup:
            return GetStreamGroup();
        case kZParamImagePixelType:
            return GetPixelType();
    }
    return IsImageParam(id) ? 0 : CZImageMap::GetParamLong(id, qualifier);
}

void CZImage::SetParamLong(int id, int qualifier, int value) {
    if (id == kZParamImageStreamGroup)
        SetOwnStreamGroup(value);
    else if (!IsImageParam(id))
        CZImageMap::SetParamLong(id, qualifier, value);
}

float CZImage::GetParamFloat(int id, int qualifier) {
    return IsImageParam(id) ? 0 : CZImageMap::GetParamFloat(id, qualifier);
}

void CZImage::SetParamFloat(int id, int qualifier, float value) {
    if (!IsImageParam(id)) CZImageMap::SetParamFloat(id, qualifier, value);
}

void CZImage::GetParamVct2(int id, int qualifier, CZVector2* value) {
    switch (id) {
        case kParamOffset:
            *value = {0, 0};
            return;
        case kParamScale:
            *value = {1, 1};
            return;
        case kZParamImageTransparencyRange:
            EnsureLoaded();
            *value = {1 - GetMaxAlpha(), 1 - GetMinAlpha()};
            return;
    }
    CZImageMap::GetParamVct2(id, qualifier, value);
}

void CZImage::SetParamVct2(int id, int qualifier, const CZVector2& value) {
    if (!IsImageParam(id)) CZImageMap::SetParamVct2(id, qualifier, value);
}

void CZImage::GetParamColor(int id, int qualifier, CZColor* value) {
    if (id == kZParamImageAverageColor)
        GetColor(true, value);
    else
        CZImageMap::GetParamColor(id, qualifier, value);
}

void CZImage::SetParamColor(int id, int qualifier, const CZColor& value) {
    if (!IsImageParam(id)) CZImageMap::SetParamColor(id, qualifier, value);
}

const char* CZImage::GetParamString(int id, int qualifier) {
    if (id == kZParamImageFileName) return GetFileName();
    if (id == kZParamImageSource) return GetSource();
    return CZImageMap::GetParamString(id, qualifier);
}

void CZImage::SetParamString(int id, int qualifier, const char* value) {
    if (id == kZParamImageFileName) {
        if (m_bySource) return;
        SetImageFile(value);
        // Shapes that show it are sorted by its transparency before it is drawn.
        if (m_stored) EnsureLoaded();
    } else if (id == kZParamImageSource) {
        if (m_bySource) SetSource(value);
    } else {
        CZImageMap::SetParamString(id, qualifier, value);
    }
}
