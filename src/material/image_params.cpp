// An image as a set of numbered parameters.
#include "material/image.h"
#include "material/texture_buffer.h"

namespace {

// Parameters without an effect: they have fixed values, and ignore written ones.
constexpr int kParamFixedFlag = 10200004;  // not settable either
// These ids are named, while other fixed rows in the table use bare numbers; a written value goes
// nowhere, so reading one back gives the constant again.
constexpr int kParamNumber = 10200005;
constexpr int kParamOffset = 10200009;
constexpr int kParamAngle = 10200010;
constexpr int kParamScale = 10200011;

// The getter ignores the image it is given, so a row made here reads as false whatever the picture
// holds.
constexpr CZParamRow EmptyFlag(int id) {
    return ZParam<[](const CZImage&) { return false; }>(id);
}

// Values that are determined by the picture itself.
bool IsDerived(int id) {
    return id == kZParamImageWidth || id == kZParamImageHeight || id == kZParamImagePixelType ||
           id == kZParamImageAverageColor || id == kZParamImageTransparencyRange;
}

bool IsOrigin(int id) {
    return id == kZParamImageFileName || id == kZParamImageSource;
}

// Passing true has the picture loaded before its average is taken. A query can therefore start a
// load, and the image can't be const.
CZColor GetAverageColor(CZImage& image) {
    CZColor color;
    image.GetColor(true, &color);
    return color;
}

// Transparency is the complement of alpha, so the bounds swap places: the largest alpha gives the
// low end. Alphas from 0.25 to 1 become the range (0, 0.75).
CZVector2 GetTransparencyRange(CZImage& image) {
    image.EnsureLoaded();
    return {1 - image.GetMaxAlpha(), 1 - image.GetMinAlpha()};
}

}  // namespace

// A new file or address also changes the values that the picture determines.
bool CZImage::MatchParamId(int a, int b) const {
    // The relation works both ways. File name and width match, but width and height don't, and
    // neither do file name and source. Once a belongs to either group, the base class is not
    // asked.
    if (a == b || a == kZWholeEntity || b == kZWholeEntity) return true;
    if (IsOrigin(a)) return IsDerived(b);
    if (IsDerived(a)) return IsOrigin(b);
    return CZImageMap::MatchParamId(a, b);
}

const CZParamRow* CZImage::FindParam(int id) {
    using T = CZImage;
    // m_bySource decides whether the file name or the source is in force. Each setter repeats that
    // test itself, so a write in the wrong mode changes nothing.
    constexpr auto isByFile = [](const T& self) { return !self.m_bySource; };
    constexpr auto setFile = [](T& self, const char* name) {
        if (self.m_bySource) return;
        self.SetImageFile(name);
        // Use stored pixels at once: shapes are sorted by the transparency of their pictures before they are
        // drawn.
        if (self.m_stored) self.EnsureLoaded();
    };
    constexpr auto setSource = [](T& self, const char* address) {
        if (self.m_bySource) self.SetSource(address);
    };
    // The table is a template argument of ZFindParam, so it must be a compile-time constant with
    // static storage; the lambdas in it can't capture anything.
    static constexpr CZParamRow kRows[] = {
        ZParam<[](const T& self) { return self.GetFileName(); }, setFile>(kZParamImageFileName)
            .SettableIf<isByFile>(),
        EmptyFlag(10200001),
        ZParam<&T::GetWidth>(kZParamImageWidth).ReadOnly(),
        ZParam<&T::GetHeight>(kZParamImageHeight).ReadOnly(),
        EmptyFlag(kParamFixedFlag).ReadOnly(),
        ZParam<[](const T&) { return 0; }>(kParamNumber),
        EmptyFlag(10200006),
        EmptyFlag(10200007),
        EmptyFlag(10200008),
        ZParam<[](const T&) { return CZVector2(0, 0); }>(kParamOffset),
        ZParam<[](const T&) { return 0.0f; }>(kParamAngle),
        ZParam<[](const T&) { return CZVector2(1, 1); }>(kParamScale),
        ZParam<[](const T& self) { return self.SupportsStreamMode(kZUpdateStreamMode); },
               [](T& self, bool on) { self.SetStreamMode(kZUpdateStreamMode, on); }>(kZParamImageSeparate)
            .NotAnimatable(),
        EmptyFlag(10200013),
        ZParam<&T::GetStreamGroup, &T::SetOwnStreamGroup>(kZParamImageStreamGroup).NotAnimatable(),
        ZParam<&T::GetPixelType>(kZParamImagePixelType).ReadOnly(),
        ZParam<&T::IsBySource, &T::SetNameFromSource>(kZParamImageBySource),
        ZParam<&T::GetSource, setSource>(kZParamImageSource).SettableIf<&T::IsBySource>(),
        ZParam<GetAverageColor>(kZParamImageAverageColor).ReadOnly(),
        ZParam<GetTransparencyRange>(kZParamImageTransparencyRange).ReadOnly(),
        ZParam<&T::GetRayTraceFlag, &T::SetRayTraceFlag>(kZParamImageRayTrace),
    };
    return ZFindParam<kRows>(id);
}
