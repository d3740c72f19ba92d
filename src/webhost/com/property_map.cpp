#include "webhost/com/property_map.h"

#include <iterator>

#include "webhost/com/dispatch_table.h"
#include "webhost/com/module.h"

// In the order in which a page's settings are applied. An address or a colour that was never set is stored as
// an empty text, which the setters refuse.
static constexpr CZControlProperty kProperties[] = {
    {u"_cx", VT_UI4, kZExtentWidthProperty},
    {u"_cy", VT_UI4, kZExtentHeightProperty},
    {u"TargetFrameRate", VT_R4, kZMemberTargetFrameRate},
    {u"RealFrameRate", VT_R4, kZMemberRealFrameRate},
    {u"Windowless", VT_I4, kZMemberWindowless},
    {u"UniverseURL", VT_BSTR, kZMemberUniverseURL, true},
    {u"Src", VT_BSTR, kZMemberSrc, true},
    {u"BackgroundColor", VT_BSTR, kZMemberBackgroundColor, true},
    {u"HardwareAccel", VT_I4, kZMemberHardwareAccel},
    {u"MinHWAASamples", VT_I4, kZMemberMinHWAASamples},
    {u"MaxHWAASamples", VT_I4, kZMemberMaxHWAASamples},
    {u"Version", VT_BSTR, kZMemberVersion},
    {u"ParallelDownload", VT_I4, kZMemberParallelDownload},
    {u"CoreLoad", VT_I4, kZMemberCoreLoad},
    {u"AllowGLSL", VT_I4, kZMemberAllowGLSL},
};

const CZControlDescription kZControlDescription = {
    kZControlClassType.id, kZControlMiscStatus, &kZControlClassType,        &kZControlInterfaceType,
    &kZControlEventsType,  kProperties,         int(std::size(kProperties))};
