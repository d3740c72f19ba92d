// The three ports that the viewers draw through; they differ in what they draw on.
//
// Each Init returns a non-negative status if the port can be used, and leaves its context current. Share
// ports are the first hardware and the first software port in use, or null: the new port shares textures with
// the one of its kind.
#pragma once

#include <climits>

#include "render_gl/graph_port_ogl.h"

// Draws into a window, double buffered.
class CZGraphPortWnded_OGL : public CZGraphPort_OGL {
public:
    ~CZGraphPortWnded_OGL() override;

    int Init(HWND window, int width, int height, bool hardware, int accumPreference, int minSamples,
             int maxSamples, IZGraphPort3D* hardwareShare, IZGraphPort3D* softwareShare,
             CZGraphicsSettings& settings);

    HWND GetWindow() const override { return m_window; }
    int GetKind() const override { return kZPortWindowed; }
    void Clear(int offscreenKind, bool clearDepth) override;
    int EndFrame(bool present) override;
    void SwapBuffers() override;
    void SetClearColor(float r, float g, float b) override;
    int Resize(int width, int height) override;
    void Close() override;

private:
    HWND m_window = nullptr;
};

// Draws into a bitmap that is copied onto a page. With a transparent background the page shows through
// wherever the frame has kept its clear colour.
class CZGraphPortWndless_OGL : public CZGraphPort_OGL {
public:
    ~CZGraphPortWndless_OGL() override;

    int Init(int width, int height, IZGraphPort3D* softwareShare, CZGraphicsSettings& settings,
             bool transparentBackground);

    void PresentToDC(HDC hdc, int targetHeight, const CZRect& targetRect) override;
    int GetKind() const override { return kZPortWindowless; }
    void Clear(int offscreenKind, bool clearDepth) override;
    int EndFrame(bool present) override;
    void SwapBuffers() override;
    int Resize(int width, int height) override;
    bool IsPointOpaque(int x, int y) const override;
    void Close() override;

private:
    static constexpr CZColor kNoColor{-1, -1, -1, -1};

    bool CreateSurface(int width, int height);
    bool CreateMask(int width, int height);

    HBITMAP m_bitmap = nullptr;
    HDC m_maskDC = nullptr;
    HBITMAP m_maskBitmap = nullptr;        // one bit a pixel: 1 where the page shows through
    uint8_t m_colorKey[3] = {};            // the clear colour, read back from the frame
    CZColor m_keyedClearColor = kNoColor;  // the clear colour for which it was read
    bool m_frameReady = false;
    bool m_transparentBackground = true;
};

// Draws out of sight, into a bitmap: for picking, prints and exported pictures.
class CZGraphPortMem_OGL : public CZGraphPort_OGL {
public:
    ~CZGraphPortMem_OGL() override;

    // The bitmap has at most mostRows rows. A taller picture is drawn in strips.
    int Init(int width, int height, IZGraphPort3D* softwareShare, CZGraphicsSettings& settings,
             int mostRows = INT_MAX);

    int GetKind() const override { return kZPortMemory; }
    void GetStrip(CZRect* rect) const override;
    bool SelectNextStrip() override;
    void Clear(int offscreenKind, bool clearDepth) override;
    int EndFrame(bool present) override;
    void SwapBuffers() override {}
    // Fails for any size but the current one: to change it, initialise the port again.
    int Resize(int width, int height) override;
    void Close() override;

private:
    HGDIOBJ m_previousBitmap = nullptr;
    int m_stripHeight = 0;
};
