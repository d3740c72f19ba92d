// The choice of pixel formats for device contexts, and the graphics options that all ports share.
#pragma once

#include <memory>
#include <vector>

#include "platform/types.h"

// The properties of a pixel format.
struct CZPixelFormatDesc {
    bool openGL = false;
    bool window = false;  // draws to a window and is double buffered
    bool bitmap = false;  // draws to a bitmap and shares it with GDI
    bool pbuffer = false;
    bool rgba = false;
    bool palette = false;
    bool stereo = false;
    int acceleration = 0;  // 2 full, 1 partial, 0 none
    int colorBits = 0;
    int alphaBits = 0;
    int accumBits = 0;
    int depthBits = 0;
    int stencilBits = 0;
    bool multisample = false;
    int samples = 0;
};

// Whether a port prefers an accumulation buffer with few bits, one with many, or doesn't care.
enum EZAccumPreference : int {
    kZAccumFewerBits = 0,
    kZAccumMoreBits = 1,
    kZAccumAny = 2,
};

// A port's request for a pixel format. Acceleration and samples are preferences, not requirements.
struct CZPixelFormatRequest {
    bool window = false;  // otherwise a bitmap or a pbuffer
    bool pbuffer = false;
    bool hardware = false;
    int accumPreference = kZAccumAny;
    int minSamples = 0;
    int maxSamples = 0;
};

// Finds the best format for a request and remembers it for all device contexts.
//
// The driver's own entry points are learned once, through a hidden window and a context on it.
class CZPixelFormatChooser {
public:
    CZPixelFormatChooser() = default;
    CZPixelFormatChooser(const CZPixelFormatChooser&) = delete;
    ~CZPixelFormatChooser();

    // The index of a format, or -1. May leave its own context current.
    int Find(HDC hdc, CZPixelFormatRequest request);

    // Positive when a fits the request better than b, negative when b does, 0 when they are equal.
    static int Compare(const CZPixelFormatDesc& a, const CZPixelFormatDesc& b,
                       const CZPixelFormatRequest& request);

private:
    struct CacheEntry {
        CZPixelFormatRequest request;
        int samples;
        int format;
    };

    int Choose(HDC hdc, const CZPixelFormatRequest& request);
    void LearnEntryPoints();
    std::vector<int> Enumerate(HDC hdc, const CZPixelFormatRequest& request);
    bool Describe(HDC hdc, int format, CZPixelFormatDesc* description);
    bool MakeDummyCurrent();

    std::vector<CacheEntry> m_cache;
    HWND m_hiddenWindow = nullptr;
    HDC m_hiddenDC = nullptr;
    HGLRC m_dummyContext = nullptr;
    void* m_choosePixelFormat = nullptr;
    void* m_getPixelFormatAttribs = nullptr;
};

enum EZPipelineSetting : int {
    kZPipelineFixed = 0,
    kZPipelineShaders = 1,
    kZPipelineAutomatic = 2,  // until the first port with that kind of format has chosen
};

// The graphics options of the process. The framework manager owns the instance that ports use.
class CZGraphicsSettings {
public:
    CZPixelFormatChooser& GetChooser() { return m_chooser; }

    // Separate settings for hardware and software formats.
    int GetPipelineSetting(bool hardware) const { return hardware ? m_hardwarePipeline : m_softwarePipeline; }
    void SetPipelineSetting(bool useShaders, bool hardware) {
        (hardware ? m_hardwarePipeline : m_softwarePipeline) =
            useShaders ? kZPipelineShaders : kZPipelineFixed;
    }

    // Whether GLSL programs may be used at all; only affects ports initialised afterwards.
    bool GetAllowGLSL() const { return m_allowGLSL; }
    void SetAllowGLSL(bool allow) { m_allowGLSL = allow; }

private:
    CZPixelFormatChooser m_chooser;
    int m_hardwarePipeline = kZPipelineAutomatic;
    int m_softwarePipeline = kZPipelineAutomatic;
    bool m_allowGLSL = true;
};
