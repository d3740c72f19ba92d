/*
 * Builds the constant descriptions by which a scriptable control is known through names, numbers
 * and types. Each entry of the member table ties a number and a name to one method of
 * IZWebBrowserAX, and the type descriptions wrap the member and event tables together with their
 * identifiers. The class description points to both interfaces. When a member is added, its
 * interface method, its number and its table entry must agree.
 */
#include "webhost/com/dispatch_table.h"

#include <iterator>

#include "platform/com/dispatch_member.h"

// The members of one property.
#define Z_GET(name) \
    PropertyGet<&IZWebBrowserAX::get_##name>(kZMember##name, #name, "property " #name, {"pVal"})
// Pastes the name into the setter, the number and the texts: Z_PUT(Src) takes put_Src, kZMemberSrc
// and "property Src".
#define Z_PUT(name) PropertyPut<&IZWebBrowserAX::put_##name>(kZMember##name, #name, "property " #name)

// Follows the order of the methods in IZWebBrowserAX. A property that can be read and set has two
// entries with one number, such as 6 for Windowless; RealFrameRate and Version have a getter only.
static constexpr CZDispatchMember kMembers[] = {
    Method<&IZWebBrowserAX::ExecCmdBatch>(kZMemberExecCmdBatch, "ExecCmdBatch", "method ExecCmdBatch",
                                          {"i_Batch", "o_pResults"}),
    Method<&IZWebBrowserAX::GetWebParam>(kZMemberGetWebParam, "GetWebParam", "method GetWebParam",
                                         {"i_ParamName", "o_pParamValue"}),
    Method<&IZWebBrowserAX::SetWebParam>(kZMemberSetWebParam, "SetWebParam", "method SetWebParam",
                                         {"i_ParamName", "i_ParamValue"}),
    Z_GET(TargetFrameRate),
    Z_PUT(TargetFrameRate),
    Z_GET(RealFrameRate),
    Z_GET(Windowless),
    Z_PUT(Windowless),
    Z_GET(UniverseURL),
    Z_PUT(UniverseURL),
    Z_GET(Src),
    Z_PUT(Src),
    Z_GET(BackgroundColor),
    Z_PUT(BackgroundColor),
    Z_GET(HardwareAccel),
    Z_PUT(HardwareAccel),
    Z_GET(MinHWAASamples),
    Z_PUT(MinHWAASamples),
    Z_GET(MaxHWAASamples),
    Z_PUT(MaxHWAASamples),
    Z_GET(Version),
    Z_GET(ParallelDownload),
    Z_PUT(ParallelDownload),
    Z_GET(CoreLoad),
    Z_PUT(CoreLoad),
    Z_GET(AllowGLSL),
    Z_PUT(AllowGLSL),
};

// Written out field by field because no method of IZWebBrowserAX stands behind the event. The
// count 1 must match the list of types and the list of names.
static constexpr CZDispatchMember kEvents[] = {
    {kZEventCallJavaScript,
     DISPATCH_METHOD,
     "OnCallJavaScript",
     "method OnCallJavaScript",
     1,
     {VT_BSTR},
     VT_EMPTY,
     {"FunctionName"},
     nullptr},
};

static constexpr char kHelpText[] = "Orlyn 3D Viewer";

const CZTypeDescription kZControlInterfaceType = {
    IZWebBrowserAX::iid, TKIND_DISPATCH, "IZWebBrowserAX", kHelpText, kMembers, int(std::size(kMembers))};

const CZTypeDescription kZControlEventsType = {
    {0xf93f4b82, 0x0141, 0x426d, {0xb3, 0x46, 0x75, 0x53, 0x4b, 0xaf, 0xc2, 0x2d}},
    TKIND_DISPATCH,
    "_IZWebBrowserAXEvents",
    kHelpText,
    kEvents,
    int(std::size(kEvents))};

// The class has no members of its own, hence the null table and the count 0. GetClassObject
// compares requests with this id, and registration writes it.
const CZTypeDescription kZControlClassType = {
    {0x816396e1, 0xd930, 0x406b, {0x87, 0x30, 0x97, 0x2b, 0xf3, 0xc7, 0x0e, 0xc0}},
    TKIND_COCLASS,
    "ZWebBrowserAX",
    kHelpText,
    nullptr,
    0,
    {&kZControlInterfaceType, &kZControlEventsType}};

const CZTypeLibrary kZControlTypeLibrary = {
    {0x2098f4e1, 0xbc65, 0x4726, {0x8a, 0xa4, 0x7d, 0x30, 0xf0, 0xaa, 0x0f, 0xd5}},
    6,
    1,
    "ZWEBBROWSERLib",
    "Orlyn 3D Viewer Type Library"};
