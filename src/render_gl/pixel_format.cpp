/*
 * Chooses a pixel format by listing candidates, dropping the unusable ones and keeping the best by
 * a pairwise comparison. Find first looks in the cache; otherwise Choose takes the numbers from
 * Enumerate, reads each format's properties with Describe and ranks them with Compare. Enumerate
 * and Describe prefer the driver's WGL functions, which LearnEntryPoints obtains through a hidden
 * window and a context on it, and fall back to GDI without them. Using the WGL functions makes
 * that hidden context current on the calling thread, and it isn't switched back.
 */
#include "render_gl/pixel_format.h"

#include <algorithm>
#include <cstring>

#include "core/system_info.h"
#include "platform/gdi.h"
#include "platform/wgl.h"
#include "platform/window.h"

namespace {

// The number of a format's samples compared to the requested range.
enum class Range { kBelow, kInside, kAbove };

// For a request of 4 to 8 samples, 2 is below, 4 and 8 are inside and 16 is above. A format
// without multisampling is below even when the minimum is 0.
Range GetRange(const CZPixelFormatDesc& format, const CZPixelFormatRequest& request) {
    if (!format.multisample || format.samples < request.minSamples) return Range::kBelow;
    return format.samples > request.maxSamples ? Range::kAbove : Range::kInside;
}

// Ranks formats inside the range first, then those above it, then those below. For 4 to 8 samples,
// 8 beats 4, 4 beats 16, and 16 beats no multisampling, which in turn beats 2.
int CompareSamples(const CZPixelFormatDesc& a, const CZPixelFormatDesc& b,
                   const CZPixelFormatRequest& request) {
    Range rangeA = GetRange(a, request), rangeB = GetRange(b, request);
    if (a.multisample != b.multisample) {
        // One sample is better than unwanted multisampling, and than too few samples.
        Range range = a.multisample ? rangeA : rangeB;
        if (request.maxSamples <= 1 || range == Range::kBelow) return a.multisample ? -1 : 1;
    }
    // A single-sampled format that gets here against a multisampled one counts as below and loses,
    // since the other is inside or above.
    if (rangeA != rangeB) {
        auto rank = [](Range range) { return range == Range::kInside ? 2 : range == Range::kAbove ? 1 : 0; };
        return rank(rangeA) > rank(rangeB) ? 1 : -1;
    }
    if (a.samples == b.samples) return 0;
    // Above the range, fewer samples are closer to the request, so 16 beats 32 when the maximum is
    // 8. Inside or below it, more are better.
    bool moreIsBetter = rangeA != Range::kAbove;
    return (a.samples > b.samples) == moreIsBetter ? 1 : -1;
}

}  // namespace

// Each criterion decides only when the earlier ones are equal. A request without hardware prefers
// formats with no acceleration at all.
int CZPixelFormatChooser::Compare(const CZPixelFormatDesc& a, const CZPixelFormatDesc& b,
                                  const CZPixelFormatRequest& request) {
    // Acceleration and samples first.
    if ((a.acceleration == 0) != (b.acceleration == 0))
        return (a.acceleration != 0) == request.hardware ? 1 : -1;
    // Samples count only between accelerated formats for a hardware request; other comparisons go
    // straight on to the accumulation bits.
    if (request.hardware && a.acceleration != 0) {
        if (a.acceleration != b.acceleration) return a.acceleration > b.acceleration ? 1 : -1;
        if (int order = CompareSamples(a, b, request)) return order;
    }
    // Then the accumulation buffer, then the depth buffer.
    if (request.accumPreference != kZAccumAny && a.accumBits != b.accumBits) {
        // With 0 and 64 bits, a port that wants fewer gets 0 and one that wants more gets 64.
        return (a.accumBits > b.accumBits) == (request.accumPreference == kZAccumMoreBits) ? 1 : -1;
    }
    if (a.depthBits != b.depthBits) return a.depthBits > b.depthBits ? 1 : -1;
    return 0;
}

// The context is deselected and deleted before the device context and window that it was created
// on go away.
CZPixelFormatChooser::~CZPixelFormatChooser() {
    if (m_dummyContext) {
        wglMakeCurrent(nullptr, nullptr);
        wglDeleteContext(m_dummyContext);
    }
    if (m_hiddenWindow) {
        ReleaseDC(m_hiddenWindow, m_hiddenDC);
        DestroyWindow(m_hiddenWindow);
    }
}

// The request is a copy and is normalised before the search: a pbuffer overrules a window, and the
// maximum is never less than the minimum. A failed search isn't cached, so the next call tries
// again.
int CZPixelFormatChooser::Find(HDC hdc, CZPixelFormatRequest request) {
    if (request.pbuffer) request.window = false;
    request.minSamples = std::max(request.minSamples, 0);
    request.maxSamples = std::max(request.maxSamples, request.minSamples);

    // A format is the same for every device context, so a result can be reused for all.
    for (const CacheEntry& entry : m_cache) {
        const CZPixelFormatRequest& cached = entry.request;
        // The sample limits needn't equal the cached ones. A format with 8 samples found for 2 to
        // 8 also serves a request for 4 to 8.
        if (cached.window == request.window && cached.pbuffer == request.pbuffer &&
            cached.hardware == request.hardware && cached.accumPreference == request.accumPreference &&
            entry.samples >= request.minSamples && entry.samples <= request.maxSamples) {
            return entry.format;
        }
    }

    int format = Choose(hdc, request);
    if (format < 0) return -1;
    CZPixelFormatDesc description;
    Describe(hdc, format, &description);
    bool isInRange = description.samples >= request.minSamples && description.samples <= request.maxSamples;
    // If the format lies outside the range, the minimum is stored in place of its real number.
    // When 4 to 8 samples were requested and the best format has none, the entry holds 4, so the
    // same request finds it again instead of repeating the search.
    m_cache.push_back({request, isInRange ? description.samples : request.minSamples, format});
    return format;
}

int CZPixelFormatChooser::Choose(HDC hdc, const CZPixelFormatRequest& request) {
    // Without a context, each search tries again to create one.
    if (!m_dummyContext) LearnEntryPoints();

    int bitsPerPixel = GetDeviceCaps(hdc, BITSPIXEL);
    int best = -1;
    CZPixelFormatDesc bestDescription;
    for (int format : Enumerate(hdc, request)) {
        // Skip formats that can't be used at all.
        CZPixelFormatDesc d;
        if (!Describe(hdc, format, &d) || !d.openGL || !d.rgba || d.palette || d.stereo) continue;
        // Alpha counts towards the depth of the device: at 32 bits per pixel, 24 colour bits and 8
        // alpha bits are just enough.
        if (d.colorBits + d.alphaBits < bitsPerPixel || d.alphaBits < 8) continue;
        if (!(request.window ? d.window : request.pbuffer ? d.pbuffer : d.bitmap)) continue;

        // Only a strictly better format replaces the best one, so the first of several equals
        // wins.
        if (best < 0 || Compare(bestDescription, d, request) < 0) {
            best = format;
            bestDescription = d;
        }
    }
    return best;
}

// May return early at several points. The function pointers then stay null and the callers use
// GDI, while a window that was created is kept for the next attempt.
void CZPixelFormatChooser::LearnEntryPoints() {
    // Drivers only provide their functions with a context, so create one with its own window.
    if (!m_hiddenWindow) {
        m_hiddenWindow = ZCreateHiddenWindow();
        if (!m_hiddenWindow) return;
        m_hiddenDC = GetDC(m_hiddenWindow);
    }
    PIXELFORMATDESCRIPTOR wanted = {};
    wanted.nSize = sizeof wanted;
    wanted.nVersion = 1;
    wanted.dwFlags = PFD_DRAW_TO_WINDOW | PFD_SUPPORT_OPENGL | PFD_GENERIC_ACCELERATED;
    wanted.iPixelType = PFD_TYPE_RGBA;
    wanted.cColorBits = BYTE(GetDeviceCaps(m_hiddenDC, BITSPIXEL));
    wanted.cDepthBits = 24;
    int format = ChoosePixelFormat(m_hiddenDC, &wanted);
    // The format must be set before wglCreateContext. Windows lets a window's pixel format be set
    // only once, so this is done on the hidden window and not on a caller's.
    if (!format || !SetPixelFormat(m_hiddenDC, format, &wanted)) return;
    m_dummyContext = wglCreateContext(m_hiddenDC);
    if (!m_dummyContext || !MakeDummyCurrent()) return;

    auto getExtensions =
        reinterpret_cast<PFNWGLGETEXTENSIONSSTRINGARBPROC>(wglGetProcAddress("wglGetExtensionsStringARB"));
    const char* extensions = getExtensions ? getExtensions(m_hiddenDC) : nullptr;
    if (extensions && std::strstr(extensions, "WGL_ARB_pixel_format")) {
        m_choosePixelFormat = wglGetProcAddress("wglChoosePixelFormatARB");
        m_getPixelFormatAttribs = wglGetProcAddress("wglGetPixelFormatAttribivARB");
    }
}

// Replaces the thread's current context. The WGL functions are called only after this succeeds.
bool CZPixelFormatChooser::MakeDummyCurrent() {
    return m_dummyContext && wglMakeCurrent(m_hiddenDC, m_dummyContext);
}

std::vector<int> CZPixelFormatChooser::Enumerate(HDC hdc, const CZPixelFormatRequest& request) {
    auto choose = reinterpret_cast<PFNWGLCHOOSEPIXELFORMATARBPROC>(m_choosePixelFormat);
    auto getAttribs = reinterpret_cast<PFNWGLGETPIXELFORMATATTRIBIVARBPROC>(m_getPixelFormatAttribs);

    int count = 0;
    if (request.pbuffer) {
        int attribute = WGL_NUMBER_PIXEL_FORMATS_ARB;
        // GDI has no flag for pbuffers, so without the WGL functions there are no candidates for
        // them.
        if (!choose || !getAttribs || !MakeDummyCurrent() ||
            !getAttribs(m_hiddenDC, 1, 0, 1, &attribute, &count)) {
            return {};
        }
    } else {
        // With a null descriptor, the call just returns the highest format number.
        count = DescribePixelFormat(hdc, 1, sizeof(PIXELFORMATDESCRIPTOR), nullptr);
    }
    if (count <= 0) return {};

    // Ask the driver for suitable formats.
    std::vector<int> formats(count);
    if (choose && MakeDummyCurrent()) {
        bool bitmap = !request.window && !request.pbuffer;
        int surface = request.window    ? WGL_DRAW_TO_WINDOW_ARB
                      : request.pbuffer ? WGL_DRAW_TO_PBUFFER_ARB
                                        : WGL_DRAW_TO_BITMAP_ARB;
        // Pairs of attribute and value, ended by a zero. The bit sizes are minimums, the other
        // values must match exactly. Acceleration and samples are left out because they are
        // preferences, which Compare weighs later.
        const int attributes[][2] = {
            {WGL_SUPPORT_OPENGL_ARB, 1},
            {surface, 1},
            {WGL_DOUBLE_BUFFER_ARB, request.window},
            {WGL_SUPPORT_GDI_ARB, bitmap},
            {WGL_PIXEL_TYPE_ARB, WGL_TYPE_RGBA_ARB},
            {WGL_COLOR_BITS_ARB, GetDeviceCaps(hdc, BITSPIXEL)},
            {WGL_ALPHA_BITS_ARB, 8},
            {WGL_DEPTH_BITS_ARB, 24},
            {WGL_STEREO_ARB, 0},
            {WGL_NEED_PALETTE_ARB, 0},
            {WGL_NEED_SYSTEM_PALETTE_ARB, 0},
            {0, 0},
        };
        UINT found = 0;
        if (choose(m_hiddenDC, attributes[0], nullptr, UINT(count), formats.data(), &found) && found > 0) {
            formats.resize(found);
            return formats;
        }
    }

    // Otherwise, check all formats.
    for (int i = 0; i < count; i++) formats[i] = i + 1;
    return formats;
}

// Fills the same description from WGL or, if that is unavailable or the query fails, from GDI.
// Returns false only when GDI fails, too.
bool CZPixelFormatChooser::Describe(HDC hdc, int format, CZPixelFormatDesc* d) {
    auto getAttribs = reinterpret_cast<PFNWGLGETPIXELFORMATATTRIBIVARBPROC>(m_getPixelFormatAttribs);
    if (getAttribs && MakeDummyCurrent()) {
        // The results are read by position, so v[13] and v[14] are the sample buffers and samples.
        // A new attribute belongs at the end, or the indices below must change.
        constexpr int kAttributes[] = {
            WGL_SUPPORT_OPENGL_ARB, WGL_DRAW_TO_WINDOW_ARB,      WGL_DRAW_TO_BITMAP_ARB,
            WGL_DOUBLE_BUFFER_ARB,  WGL_SUPPORT_GDI_ARB,         WGL_PIXEL_TYPE_ARB,
            WGL_STEREO_ARB,         WGL_ACCELERATION_ARB,        WGL_COLOR_BITS_ARB,
            WGL_ALPHA_BITS_ARB,     WGL_ACCUM_BITS_ARB,          WGL_DEPTH_BITS_ARB,
            WGL_STENCIL_BITS_ARB,   WGL_SAMPLE_BUFFERS_ARB,      WGL_SAMPLES_ARB,
            WGL_NEED_PALETTE_ARB,   WGL_NEED_SYSTEM_PALETTE_ARB, WGL_DRAW_TO_PBUFFER_ARB,
        };
        int v[std::size(kAttributes)] = {};
        if (getAttribs(m_hiddenDC, format, 0, UINT(std::size(kAttributes)), kAttributes, v)) {
            // A format with a single sample counts as not multisampled, and its number is stored
            // as 0.
            bool isMultisample = v[13] >= 1 && v[14] >= 2;
            *d = {.openGL = v[0] != 0,
                  .window = v[1] && v[3],
                  .bitmap = v[2] && v[4],
                  .pbuffer = v[17] != 0,
                  .rgba = v[5] == WGL_TYPE_RGBA_ARB,
                  .palette = v[15] || v[16],
                  .stereo = v[6] != 0,
                  .acceleration = v[7] == WGL_FULL_ACCELERATION_ARB      ? 2
                                  : v[7] == WGL_GENERIC_ACCELERATION_ARB ? 1
                                                                         : 0,
                  .colorBits = v[8],
                  .alphaBits = v[9],
                  .accumBits = v[10],
                  .depthBits = v[11],
                  .stencilBits = v[12],
                  .multisample = isMultisample,
                  .samples = isMultisample ? v[14] : 0};
            return true;
        }
    }

    // This descriptor knows neither samples nor pbuffers, so those members keep their defaults and
    // the format counts as single-sampled.
    PIXELFORMATDESCRIPTOR descriptor;
    if (!DescribePixelFormat(hdc, format, sizeof descriptor, &descriptor)) return false;
    DWORD flags = descriptor.dwFlags;
    *d = {.openGL = (flags & PFD_SUPPORT_OPENGL) != 0,
          .window = (flags & PFD_DRAW_TO_WINDOW) && (flags & PFD_DOUBLEBUFFER),
          .bitmap = (flags & PFD_DRAW_TO_BITMAP) && (flags & PFD_SUPPORT_GDI),
          .rgba = descriptor.iPixelType == PFD_TYPE_RGBA,
          .palette = (flags & (PFD_NEED_PALETTE | PFD_NEED_SYSTEM_PALETTE)) != 0,
          .stereo = (flags & PFD_STEREO) != 0,
          .acceleration = flags & PFD_GENERIC_FORMAT        ? 0
                          : flags & PFD_GENERIC_ACCELERATED ? 1
                                                            : 2,
          .colorBits = descriptor.cColorBits,
          .alphaBits = descriptor.cAlphaBits,
          .accumBits = descriptor.cAccumBits,
          .depthBits = descriptor.cDepthBits,
          .stencilBits = descriptor.cStencilBits};
    return true;
}
