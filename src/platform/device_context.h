// The object behind a device context handle. For the platform itself.
#pragma once

#include <array>
#include <initializer_list>
#include <optional>

#include "platform/bitmap.h"
#include "platform/gdi_object.h"
#include "platform/region.h"
#include "platform/surface_hook.h"

// The drawing surface of contexts: the bitmap of a window, shared by its contexts, or that of a memory
// context.
class CZDrawSurface {
public:
    explicit CZDrawSurface(std::shared_ptr<CZBitmap> bitmap);
    ~CZDrawSurface();
    CZDrawSurface(const CZDrawSurface&) = delete;
    CZDrawSurface& operator=(const CZDrawSurface&) = delete;

    const std::shared_ptr<CZBitmap>& GetBitmap() const { return m_bitmap; }
    void SetBitmap(std::shared_ptr<CZBitmap> bitmap);

    // Null for a memory context, and after the window was destroyed.
    HWND GetWindow() const { return m_window; }
    void SetWindow(HWND window) { m_window = window; }

    CZSurfaceHook* GetHook() const { return m_hook.get(); }
    void SetHook(std::unique_ptr<CZSurfaceHook> hook) { m_hook = std::move(hook); }

    // Drawing calls run these before they access the pixels, and after they have written to a part.
    void BeforeAccess();
    void AfterWrite(const RECT& part);

private:
    std::shared_ptr<CZBitmap> m_bitmap;
    HWND m_window = nullptr;
    std::unique_ptr<CZSurfaceHook> m_hook;
};

struct CZDeviceContext {
    struct Selected {
        HGDIOBJ handle;
        std::shared_ptr<CZGdiObject> object;
    };

    std::shared_ptr<CZDrawSurface> surface;
    bool isMemory = false;
    // The area to paint, in a context from BeginPaint.
    std::optional<CZRegion> clip;

    // Indexed by EZGdiObjectKind.
    std::array<Selected, kZGdiObjectKinds> selected;
    COLORREF backgroundColor = RGB(255, 255, 255);
    COLORREF textColor = RGB(0, 0, 0);
    int stretchMode = 1;
    POINT brushOrigin = {};
    POINT position = {};

    // The area of the bitmap in which drawing has an effect.
    CZRegion GetDrawingArea() const;
};

// Whether positions and lengths are small enough to calculate with: 27 bits, far
// beyond any bitmap.
inline bool IsDrawable(std::initializer_list<int> numbers) {
    constexpr int kLimit = 1 << 27;
    for (int number : numbers) {
        if (number < -kLimit || number > kLimit) return false;
    }
    return true;
}

std::shared_ptr<CZDeviceContext> FindDeviceContext(HDC context);
// Creates a context for painting the window, limited to the clip region.
HDC CreatePaintContext(HWND window, CZRegion clip);

class CZPen : public CZGdiObject {
public:
    CZPen(int width, COLORREF color) : CZGdiObject(kZGdiPen), m_width(width), m_color(color) {}
    int GetWidth() const { return m_width; }
    COLORREF GetColor() const { return m_color; }

private:
    int m_width;
    COLORREF m_color;
};

class CZBrush : public CZGdiObject {
public:
    explicit CZBrush(COLORREF color) : CZGdiObject(kZGdiBrush), m_color(color) {}
    COLORREF GetColor() const { return m_color; }

private:
    COLORREF m_color;
};
