// A movie as a set of numbered parameters.
#include "material/movie.h"

const CZParamRow* CZMovie::FindParam(int id) {
    using T = CZMovie;
    // In URL mode the file name follows from the address, so it is readable but can't be set.
    constexpr auto isByFile = [](const T& self) { return !self.m_urlMode; };
    // The setter checks the mode itself, so a write that doesn't ask the row's condition first
    // still can't replace the derived name.
    constexpr auto setFile = [](T& self, const char* name) {
        if (!self.m_urlMode) self.SetImageFile(name);
    };
    constexpr auto setURL = [](T& self, const char* address) {
        if (self.m_urlMode) self.SetURL(address);
    };
    // Static, so that a pointer to a row stays valid after the return. Sizes and duration come
    // from the open buffer and are 0 without one, which is why they are read-only.
    static constexpr CZParamRow kRows[] = {
        ZParam<[](const T& self) { return self.GetFileName(); }, setFile>(kZParamMovieFileName)
            .SettableIf<isByFile>(),
        ZParam<&T::GetWidth>(kZParamMovieWidth).ReadOnly(),
        ZParam<&T::GetHeight>(kZParamMovieHeight).ReadOnly(),
        ZParam<[](const T& self) { return self.m_buffer ? self.m_buffer->GetDuration() : 0.0f; }>(
            kZParamMovieDuration)
            .ReadOnly(),
        ZParam<[](const T& self) { return self.SupportsStreamMode(kZUpdateStreamMode); },
               [](T& self, bool on) { self.SetStreamMode(kZUpdateStreamMode, on); }>(kZParamMovieSeparate)
            .NotAnimatable(),
        ZParam<&T::GetStreamGroup, &T::SetOwnStreamGroup>(kZParamMovieStreamGroup).NotAnimatable(),
        ZParam<&T::IsURLMode, &T::SetURLModeAndReload>(kZParamMovieURLMode),
        ZParam<&T::GetURL, setURL>(kZParamMovieURL).SettableIf<&T::IsURLMode>(),
    };
    return ZFindParam<kRows>(id);
}
