/*
 * Keeps the tables that turn handles of device contexts and drawing objects into the objects
 * behind them, and decides which bitmap a context draws on. Contexts of one window share that
 * window's surface, while a memory context has its own, whose bitmap SelectObject replaces. The
 * surface reports access to its pixels to its hook, and changes to the window tree if it belongs
 * to a window. New contexts start with a fixed set of shared objects, which lie outside the object
 * table.
 */
#include "platform/device_context.h"

#include "platform/gdi.h"
#include "platform/handle_table.h"
#include "platform/window_tree.h"

namespace {

// Never destroyed: objects may be closed during static destruction.
CZHandleTable<CZGdiObject, HGDIOBJ>& Objects() {
    static auto& table = *new CZHandleTable<CZGdiObject, HGDIOBJ>;
    return table;
}

CZHandleTable<CZDeviceContext, HDC>& Contexts() {
    static auto& table = *new CZHandleTable<CZDeviceContext, HDC>;
    return table;
}

// ---- Initial contents of a context. These objects are shared by all contexts, and never deleted.

using StockObjects = std::array<CZDeviceContext::Selected, kZGdiObjectKinds>;

const StockObjects& GetStockObjects() {
    static const StockObjects& stock = *[] {
        auto* objects = new StockObjects;
        (*objects)[kZGdiBitmap].object = CZBitmap::Create(1, 1, 32, false);
        (*objects)[kZGdiPen].object = std::make_shared<CZPen>(0, RGB(0, 0, 0));
        (*objects)[kZGdiBrush].object = std::make_shared<CZBrush>(RGB(255, 255, 255));
        (*objects)[kZGdiFont].object = std::make_shared<CZGdiObject>(kZGdiFont);
        // These handles aren't entered in Objects(), so CountGdiObjects leaves them out and
        // FindGdiObject has to look here first.
        for (auto& entry : *objects) entry.handle = HGDIOBJ(NextHandleNumber());
        return objects;
    }();
    return stock;
}

const CZDeviceContext::Selected* FindStockObject(HGDIOBJ handle) {
    for (const auto& entry : GetStockObjects()) {
        if (entry.handle == handle) return &entry;
    }
    return nullptr;
}

HDC AddContext(std::shared_ptr<CZDrawSurface> surface, bool isMemory, std::optional<CZRegion> clip) {
    auto context = std::make_shared<CZDeviceContext>();
    // Copies the entries but shares the objects, so selecting into one context leaves the others
    // as they were.
    context->selected = GetStockObjects();
    context->surface = std::move(surface);
    context->isMemory = isMemory;
    context->clip = std::move(clip);
    return Contexts().Add(std::move(context));
}

}  // namespace

// ---- Surfaces

CZDrawSurface::CZDrawSurface(std::shared_ptr<CZBitmap> bitmap) {
    SetBitmap(std::move(bitmap));
}

CZDrawSurface::~CZDrawSurface() {
    // The hook goes while the bitmap is still in place. The bitmap may live on through other
    // shared pointers, so it must not keep a pointer to this surface.
    m_hook.reset();
    m_bitmap->SetSurface(nullptr);
}

void CZDrawSurface::SetBitmap(std::shared_ptr<CZBitmap> bitmap) {
    if (m_bitmap) {
        // The old bitmap may still be used after it is deselected, so the hook gets a last chance
        // to bring its pixels up to date.
        BeforeAccess();
        m_bitmap->SetSurface(nullptr);
    }
    m_bitmap = std::move(bitmap);
    // All new contexts share the one-pixel bitmap, so it has no surface of its own.
    if (m_bitmap != GetStockObjects()[kZGdiBitmap].object) m_bitmap->SetSurface(this);
    // Comes after the swap, so that GetBitmap already returns the new bitmap.
    if (m_hook) m_hook->BitmapChanged();
}

void CZDrawSurface::BeforeAccess() {
    if (m_hook) m_hook->BeforeAccess();
}

void CZDrawSurface::AfterWrite(const RECT& part) {
    if (m_hook) m_hook->AfterWrite();
    if (m_window) WindowPixelsChanged(m_window, part);
}

CZSurfaceHook* GetSurfaceHook(HDC context) {
    auto found = FindDeviceContext(context);
    return found ? found->surface->GetHook() : nullptr;
}

// The hook belongs to the surface: set through one context of a window, it serves all of them and
// outlasts ReleaseDC. For an unknown context it is destroyed on return.
bool SetSurfaceHook(HDC context, std::unique_ptr<CZSurfaceHook> hook) {
    auto found = FindDeviceContext(context);
    if (!found) return false;
    found->surface->SetHook(std::move(hook));
    return true;
}

bool GetSurfacePixels(HDC context, CZSurfacePixels* pixels) {
    auto found = FindDeviceContext(context);
    if (!found) return false;
    *pixels = found->surface->GetBitmap()->GetPixels();
    return true;
}

void SurfacePixelsChanged(HDC context) {
    auto found = FindDeviceContext(context);
    if (!found || !found->surface->GetWindow()) return;
    const CZBitmap& bitmap = *found->surface->GetBitmap();
    WindowPixelsChanged(found->surface->GetWindow(), {0, 0, bitmap.GetWidth(), bitmap.GetHeight()});
}

// ---- Device contexts

std::shared_ptr<CZDeviceContext> FindDeviceContext(HDC context) {
    return Contexts().Find(context);
}

int CountDeviceContexts() {
    return Contexts().GetCount();
}

HDC GetDC(HWND window) {
    if (!window) {
        // Without a window, the context draws on a surface of its own over the shared one-pixel
        // bitmap. As isMemory is false, ReleaseDC closes it, and SelectObject refuses bitmaps.
        auto bitmap = GetStockObjects()[kZGdiBitmap].object;
        return AddContext(std::make_shared<CZDrawSurface>(std::static_pointer_cast<CZBitmap>(bitmap)), false,
                          std::nullopt);
    }
    auto found = FindWindow(window);
    return found ? AddContext(found->surface, false, std::nullopt) : nullptr;
}

HDC CreatePaintContext(HWND window, CZRegion clip) {
    auto found = FindWindow(window);
    return found ? AddContext(found->surface, false, std::move(clip)) : nullptr;
}

BOOL ReleaseDC(HWND /*window*/, HDC context) {
    auto found = FindDeviceContext(context);
    return found && !found->isMemory && Contexts().Remove(context);
}

HDC CreateCompatibleDC(HDC context) {
    if (context && !FindDeviceContext(context)) return nullptr;
    auto bitmap = GetStockObjects()[kZGdiBitmap].object;
    return AddContext(std::make_shared<CZDrawSurface>(std::static_pointer_cast<CZBitmap>(bitmap)), true,
                      std::nullopt);
}

BOOL DeleteDC(HDC context) {
    auto found = FindDeviceContext(context);
    if (!found || !found->isMemory) return 0;
    // The bitmap may outlive the context, so update its pixels first.
    found->surface->BeforeAccess();
    // Ends the hook now, and not when the last shared pointer to the surface goes.
    found->surface->SetHook(nullptr);
    Contexts().Remove(context);
    return 1;
}

HWND WindowFromDC(HDC context) {
    auto found = FindDeviceContext(context);
    return found ? found->surface->GetWindow() : nullptr;
}

int GetDeviceCaps(HDC context, int index) {
    if (!FindDeviceContext(context)) return 0;
    switch (index) {
        case BITSPIXEL:
            return 32;
        case PLANES:
            return 1;
        default:
            return 0;
    }
}

// Intersects the bitmap, the clip region and the visible part of the window. With a bitmap of 100
// x 80 and a clip of {50, 0, 150, 40}, {50, 0, 100, 40} is left before the window is considered.
CZRegion CZDeviceContext::GetDrawingArea() const {
    const CZBitmap& bitmap = *surface->GetBitmap();
    CZRegion area(RECT{0, 0, bitmap.GetWidth(), bitmap.GetHeight()});
    if (clip) {
        area = *clip;
        area.Intersect({0, 0, bitmap.GetWidth(), bitmap.GetHeight()});
    }
    if (auto window = FindWindow(surface->GetWindow())) area.Intersect(window->GetVisiblePart());
    return area;
}

// The bounds can cover more than the area itself: {0, 0, 10, 10} and {20, 0, 30, 10} give {0, 0,
// 30, 10} and COMPLEXREGION. The rectangle is also written when the area is empty.
int GetClipBox(HDC context, RECT* rect) {
    auto found = FindDeviceContext(context);
    if (!found || !rect) return RGN_ERROR;
    CZRegion area = found->GetDrawingArea();
    *rect = area.GetBounds();
    if (area.IsEmpty()) return NULLREGION;
    return area.GetRects().size() == 1 ? SIMPLEREGION : COMPLEXREGION;
}

// ---- Objects

HGDIOBJ AddGdiObject(std::shared_ptr<CZGdiObject> object) {
    return object ? Objects().Add(std::move(object)) : nullptr;
}

std::shared_ptr<CZGdiObject> FindGdiObject(HGDIOBJ handle) {
    if (const auto* stock = FindStockObject(handle)) return stock->object;
    return Objects().Find(handle);
}

std::shared_ptr<CZGdiObject> GetSelectedObject(HDC context, EZGdiObjectKind kind) {
    auto found = FindDeviceContext(context);
    return found ? found->selected[kind].object : nullptr;
}

int CountGdiObjects() {
    return Objects().GetCount();
}

HGDIOBJ SelectObject(HDC context, HGDIOBJ object) {
    auto target = FindDeviceContext(context);
    auto chosen = FindGdiObject(object);
    if (!target || !chosen) return nullptr;

    // A selected bitmap becomes the context's drawing surface.
    if (chosen->GetKind() == kZGdiBitmap) {
        if (!target->isMemory) return nullptr;
        auto bitmap = std::static_pointer_cast<CZBitmap>(chosen);
        // A bitmap points back to a single surface, so it can be selected into one memory context
        // at a time. The shared one-pixel bitmap has no surface and passes for any number of them.
        if (bitmap->GetSurface() && bitmap->GetSurface() != target->surface.get()) return nullptr;
        if (bitmap != target->surface->GetBitmap()) target->surface->SetBitmap(std::move(bitmap));
    }
    CZDeviceContext::Selected& place = target->selected[chosen->GetKind()];
    HGDIOBJ previous = place.handle;
    // The entry owns a reference, so an object deleted while selected loses its handle but stays
    // usable here until another of its kind replaces it.
    place = {object, std::move(chosen)};
    return previous;
}

BOOL DeleteObject(HGDIOBJ object) {
    // Deleting a shared initial object succeeds without doing anything.
    return FindStockObject(object) || Objects().Remove(object);
}
