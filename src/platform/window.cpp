// The tree of windows: making, placing and painting them, and their messages.
#include "platform/window.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <utility>

#include "platform/cursor.h"
#include "platform/device_context.h"
#include "platform/display.h"
#include "platform/gdi.h"
#include "platform/handle_table.h"
#include "platform/loop_work.h"
#include "platform/window_tree.h"

namespace {

struct Windows {
    // Keeps the windows alive. The lists of top-level windows and children hold plain pointers, so
    // a window must leave its list before it leaves the table.
    CZHandleTable<CZWindow, HWND> table;
    std::vector<CZWindow*> topLevels;
    // The transparent comparison lets a lookup take a plain C string without making a std::string.
    std::map<std::string, WNDPROC, std::less<>> classes{{"STATIC", DefWindowProc}};
};

// Never destroyed: windows may be closed during static destruction.
Windows& TheWindows() {
    static Windows& windows = *new Windows;
    return windows;
}

// The list that contains the window itself. Among children, later entries lie above earlier ones.
std::vector<CZWindow*>& SiblingsOf(const CZWindow& window) {
    return window.parent ? window.parent->children : TheWindows().topLevels;
}

CZWindow& TopLevelOf(CZWindow& window) {
    CZWindow* top = &window;
    while (top->parent) top = top->parent;
    return *top;
}

// A minimized or hidden parent hides everything below it. IsWindowVisible differs in that it
// ignores minimizing.
bool IsShown(const CZWindow& window) {
    return (window.style & WS_VISIBLE) && !(window.style & WS_MINIMIZE) &&
           (!window.parent || IsShown(*window.parent));
}

// An empty window has a bitmap with one pixel, which can't be accessed.
std::shared_ptr<CZBitmap> CreateWindowBitmap(int width, int height) {
    return CZBitmap::Create(std::max(width, 1), std::max(height, 1), 32, false);
}

// Each place is relative to the parent: a child at (10, 20) in a top-level window at (100, 50)
// starts at (110, 70) on the screen.
POINT GetScreenOrigin(const CZWindow& window) {
    POINT origin = {};
    for (const CZWindow* w = &window; w; w = w->parent) {
        origin.x += w->place.left;
        origin.y += w->place.top;
    }
    return origin;
}

void TellDisplay(const CZWindow& window) {
    IZDisplay* display = GetDisplay();
    // The display knows top-level windows only. Children reach the screen as parts of them, in
    // ShowTree.
    if (display && !window.parent) {
        display->WindowChanged(window.handle, window.place, window.title.c_str(), IsShown(window));
    }
}

// Marks the window and its children to be copied to the screen again.
void ShowAgain(CZWindow& window) {
    // Hidden children are marked as well. ShowTree leaves their marks alone, so they are copied
    // once they are visible.
    window.unshown = CZRegion(RECT{0, 0, window.GetWidth(), window.GetHeight()});
    for (CZWindow* child : window.children) ShowAgain(*child);
}

// Moves and resizes the window. A new bitmap gets as much of the old picture as fits.
bool Place(CZWindow& window, int x, int y, int width, int height) {
    width = std::max(width, 0);
    height = std::max(height, 0);
    // Up to the exchange of the bitmap, a failure leaves the window as it was.
    if (!IsDrawable({x, y, width, height})) return false;
    if (width != window.GetWidth() || height != window.GetHeight()) {
        auto bitmap = CreateWindowBitmap(width, height);
        if (!bitmap) return false;
        const CZSurfacePixels& from = window.surface->GetBitmap()->GetPixels();
        const CZSurfacePixels& to = bitmap->GetPixels();
        // The bitmaps may have different strides, so the copy goes row by row, at 4 bytes a pixel.
        // From 100 x 50 to 80 x 60, it copies 50 rows of 320 bytes.
        for (int row = 0; row < std::min(from.height, to.height); row++) {
            std::memcpy(to.topRow + to.stride * row, from.topRow + from.stride * row,
                        size_t(std::min(from.width, to.width)) * 4);
        }
        window.surface->SetBitmap(std::move(bitmap));
    }
    window.place = {x, y, x + width, y + height};
    return true;
}

void SendSize(const CZWindow& window) {
    SendMessage(window.handle, WM_SIZE, 0, MAKELPARAM(window.GetWidth(), window.GetHeight()));
}

// Takes the pointer by value, which keeps the window in memory after the table has let go of it.
void DestroyTree(std::shared_ptr<CZWindow> window) {
    // The window's procedure may call DestroyWindow again during WM_DESTROY; that inner call ends
    // here.
    if (std::exchange(window->isBeingDestroyed, true)) return;
    SendMessage(window->handle, WM_DESTROY, 0, 0);
    // Looks at the last child anew each time, because the procedures called in between may add or
    // remove children.
    while (!window->children.empty()) {
        auto child = FindWindow(window->children.back()->handle);
        // A child that is already being destroyed becomes a top-level window, until that call removes it.
        if (child->isBeingDestroyed) {
            // DestroyTree would return at once for this child without removing it, and the loop
            // would never end.
            window->children.pop_back();
            child->parent = nullptr;
            TheWindows().topLevels.push_back(child.get());
        } else {
            DestroyTree(std::move(child));
        }
    }

    // From here on, the window can't be found any more.
    std::erase(SiblingsOf(*window), window.get());
    TheWindows().table.Remove(window->handle);
    KillWindowTimers(window->handle);
    ForgetInputWindow(window->handle);
    // The surface is shared and may outlive the window, so it must forget the handle.
    window->surface->SetWindow(nullptr);
    IZDisplay* display = GetDisplay();
    if (display && !window->parent) display->WindowGone(window->handle);
}

}  // namespace

// The result keeps the window in memory while the caller works with it, even if a message destroys
// it meanwhile. It is null for a handle that is gone.
std::shared_ptr<CZWindow> FindWindow(HWND window) {
    return TheWindows().table.Find(window);
}

// The clip is in the window's own coordinates: in a window of 100 x 80, a clip from (20, 10) to
// (200, 40) leaves (20, 10) to (100, 40).
RECT CZWindow::GetVisiblePart() const {
    RECT all{0, 0, GetWidth(), GetHeight()};
    return clip ? IntersectRects(all, *clip) : all;
}

// ---- Making windows

void RegisterWindowClass(const char* name, WNDPROC procedure) {
    // A known name gets the new procedure, but existing windows keep the one they were created
    // with.
    TheWindows().classes[name] = procedure;
}

HWND CreateWindowExA(DWORD /*extendedStyle*/, const char* className, const char* title, DWORD style, int x,
                     int y, int width, int height, HWND parent, HANDLE /*menu*/, HINSTANCE /*instance*/,
                     void* parameter) {
    auto known = TheWindows().classes.find(className ? className : "");
    auto parentWindow = FindWindow(parent);
    if (known == TheWindows().classes.end() || (parent && !parentWindow)) return nullptr;

    auto window = std::make_shared<CZWindow>();
    window->procedure = known->second;
    window->parameter = parameter;
    window->title = title ? title : "";
    window->style = style;
    window->parent = parentWindow.get();
    // Starts without a size, so that Place sees a change and makes the real bitmap. The one-pixel
    // bitmap below stays if the size is zero.
    window->place = {x, y, x, y};
    window->surface = std::make_shared<CZDrawSurface>(CreateWindowBitmap(0, 0));
    // The window isn't registered yet, so there is nothing to undo on failure.
    if (!Place(*window, x, y, width, height)) return nullptr;

    // The handle must be in the table before WM_CREATE, because SendMessage looks it up there.
    HWND handle = window->handle = TheWindows().table.Add(window);
    SiblingsOf(*window).push_back(window.get());
    window->surface->SetWindow(handle);
    if (SendMessage(handle, WM_CREATE, 0, LPARAM(parameter)) == -1) {
        DestroyWindow(handle);
        return nullptr;
    }
    // The procedure may have destroyed the window during WM_CREATE without returning -1.
    if (!IsWindow(handle)) return nullptr;
    if (style & WS_VISIBLE) {
        InvalidateRect(handle, nullptr, 1);
        TellDisplay(*window);
        if (!parent) NoteTopLevelShown(handle);
        SendSize(*window);
    }
    // WM_SIZE ran the procedure again, so the window may be gone by now.
    return IsWindow(handle) ? handle : nullptr;
}

BOOL DestroyWindow(HWND window) {
    auto found = FindWindow(window);
    if (!found) return 0;
    // Done first, while the way up to the top-level window still exists: what lay beneath the
    // window has to be copied to the screen again.
    ShowAgain(TopLevelOf(*found));
    DestroyTree(std::move(found));
    return 1;
}

BOOL IsWindow(HWND window) {
    return FindWindow(window) != nullptr;
}

void* GetWindowParameter(HWND window) {
    auto found = FindWindow(window);
    return found ? found->parameter : nullptr;
}

// ---- Place and size

BOOL ShowWindow(HWND window, int command) {
    auto found = FindWindow(window);
    if (!found) return 0;
    // The result is about the window's own style only, so a visible child of a hidden parent gives
    // true.
    const bool wasVisible = found->style & WS_VISIBLE;
    const bool wasShown = IsShown(*found);
    switch (command) {
        case SW_HIDE:
            found->style &= ~WS_VISIBLE;
            break;
        case SW_MINIMIZE:
            found->style |= WS_VISIBLE | WS_MINIMIZE;
            break;
        default:
            found->style = (found->style | WS_VISIBLE) & ~WS_MINIMIZE;
            break;
    }
    // Showing a child inside a hidden parent changes just its style. The mark set when the parent
    // appears then includes the child.
    if (IsShown(*found) != wasShown) {
        ShowAgain(TopLevelOf(*found));
        TellDisplay(*found);
        if (!wasShown) {
            if (!found->parent) NoteTopLevelShown(window);
            InvalidateRect(window, nullptr, 1);
            SendSize(*found);
        }
    }
    return wasVisible;
}

BOOL IsWindowVisible(HWND window) {
    auto found = FindWindow(window);
    // Stops at the first hidden window or at the top level, and the style found there decides. An
    // unknown handle gives null, and so false.
    const CZWindow* above = found.get();
    while (above && (above->style & WS_VISIBLE) && above->parent) above = above->parent;
    return above && (above->style & WS_VISIBLE);
}

BOOL MoveWindow(HWND window, int x, int y, int width, int height, BOOL repaint) {
    auto found = FindWindow(window);
    if (!found) return 0;
    const RECT before = found->place;
    // Saved here because Place overwrites them.
    const int oldWidth = found->GetWidth(), oldHeight = found->GetHeight();
    if (!Place(*found, x, y, width, height)) return 0;

    const bool moved = before.left != x || before.top != y;
    const bool sized = oldWidth != found->GetWidth() || oldHeight != found->GetHeight();
    if (!moved && !sized) return 1;
    ShowAgain(TopLevelOf(*found));
    TellDisplay(*found);
    if (sized && repaint) InvalidateRect(window, nullptr, 1);
    // The messages come last, so that the procedure finds the new place if it asks. If WM_MOVE
    // destroys the window, the pointer keeps it in memory and SendSize reaches nobody.
    if (moved) SendMessage(window, WM_MOVE, 0, MAKELPARAM(x, y));
    if (sized) SendSize(*found);
    return 1;
}

BOOL ClipWindow(HWND window, const RECT* clip) {
    auto found = FindWindow(window);
    if (!found) return 0;
    // Limits only what ShowTree copies to the screen. The size and the bitmap stay the same, and
    // null removes the limit.
    found->clip = clip ? std::optional(*clip) : std::nullopt;
    ShowAgain(TopLevelOf(*found));
    return 1;
}

BOOL GetClientRect(HWND window, RECT* rect) {
    auto found = FindWindow(window);
    if (!found || !rect) return 0;
    *rect = {0, 0, found->GetWidth(), found->GetHeight()};
    return 1;
}

BOOL GetWindowRect(HWND window, RECT* rect) {
    POINT origin = {};
    // Windows have no frame here, so this is the client area moved to its place on the screen.
    if (!GetClientRect(window, rect) || !ClientToScreen(window, &origin)) return 0;
    *rect = OffsetRectBy(*rect, origin.x, origin.y);
    return 1;
}

BOOL ScreenToClient(HWND window, POINT* point) {
    auto found = FindWindow(window);
    if (!found || !point) return 0;
    const POINT origin = GetScreenOrigin(*found);
    *point = {point->x - origin.x, point->y - origin.y};
    return 1;
}

BOOL ClientToScreen(HWND window, POINT* point) {
    auto found = FindWindow(window);
    if (!found || !point) return 0;
    const POINT origin = GetScreenOrigin(*found);
    *point = {point->x + origin.x, point->y + origin.y};
    return 1;
}

HWND GetParent(HWND window) {
    auto found = FindWindow(window);
    return found && found->parent ? found->parent->handle : nullptr;
}

HWND GetTopLevelWindow(HWND window) {
    auto found = FindWindow(window);
    return found ? TopLevelOf(*found).handle : nullptr;
}

// Finds the parent at any depth. A window isn't its own child, as the search starts above it.
BOOL IsChild(HWND parent, HWND window) {
    if (!parent) return 0;
    HWND above = GetParent(window);
    while (above && above != parent) above = GetParent(above);
    return above != nullptr;
}

// ---- Messages

LRESULT SendMessage(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    // Keep the window in memory until its procedure returns, in case it destroys the window.
    auto found = FindWindow(window);
    if (!found) return 0;
    NoteInputMessage(*found, message, wParam, lParam);
    return found->procedure(window, message, wParam, lParam);
}

BOOL PostMessage(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (!IsWindow(window)) return 0;
    // Runs later from the loop. If the window is gone by then, SendMessage does nothing. Whatever
    // the parameters point to must last until then.
    PostToLoop([=] { SendMessage(window, message, wParam, lParam); });
    return 1;
}

LRESULT DefWindowProc(HWND window, UINT message, WPARAM /*wParam*/, LPARAM /*lParam*/) {
    switch (message) {
        case WM_PAINT:
            // Without this, the area would stay invalid and PaintInvalidWindows would send
            // WM_PAINT again each time.
            ValidateRect(window, nullptr);
            return 0;
        case WM_CLOSE:
            DestroyWindow(window);
            return 0;
        case WM_SETCURSOR:
            SetCursor(LoadImage(nullptr, IDC_ARROW, IMAGE_CURSOR, 0, 0, LR_SHARED));
            return 0;
        default:
            return 0;
    }
}

// ---- Painting

BOOL InvalidateRect(HWND window, const RECT* rect, BOOL erase) {
    auto found = FindWindow(window);
    if (!found) return 0;
    const RECT all{0, 0, found->GetWidth(), found->GetHeight()};
    found->invalid.Add(rect ? IntersectRects(*rect, all) : all);
    found->invalid.LimitPieces();
    // Once requested, erasing stays due, even if later calls pass 0, until BeginPaint takes it
    // over or nothing invalid is left.
    found->erase |= erase != 0;
    return 1;
}

BOOL ValidateRect(HWND window, const RECT* rect) {
    auto found = FindWindow(window);
    if (!found) return 0;
    if (rect) {
        found->invalid.Subtract(*rect);
    } else {
        found->invalid.Clear();
    }
    if (found->invalid.IsEmpty()) found->erase = false;
    return 1;
}

HDC BeginPaint(HWND window, PAINTSTRUCT* paint) {
    auto found = FindWindow(window);
    if (!found || !paint) return nullptr;
    // The window may have shrunk since the area was marked.
    found->invalid.Intersect({0, 0, found->GetWidth(), found->GetHeight()});
    // Emptied before the procedure is called, so that anything it invalidates while painting is
    // kept for the next round.
    CZRegion invalid = std::exchange(found->invalid, {});
    const bool erase = std::exchange(found->erase, false);
    paint->rcPaint = invalid.GetBounds();
    paint->hdc = CreatePaintContext(window, std::move(invalid));
    // Tells the caller whether the background is still to be erased: only if that was due and
    // WM_ERASEBKGND returned 0, as DefWindowProc does.
    paint->fErase = erase && !SendMessage(window, WM_ERASEBKGND, WPARAM(paint->hdc), 0);
    return paint->hdc;
}

BOOL EndPaint(HWND window, const PAINTSTRUCT* paint) {
    return paint && ReleaseDC(window, paint->hdc);
}

namespace {

// Lists parents before their children.
void CollectInvalid(const std::vector<CZWindow*>& windows, std::vector<HWND>* found) {
    for (const CZWindow* window : windows) {
        // Leaves out the children too, as they can't be shown without their parent.
        if (!IsShown(*window)) continue;
        if (!window->invalid.IsEmpty()) found->push_back(window->handle);
        CollectInvalid(window->children, found);
    }
}

// Shows the changed parts of a window and its children on the screen, except where other windows cover them.
// The hidden area and the origin are in the top-level window's coordinates.
void ShowTree(IZDisplay& display, CZWindow& window, HWND topLevel, const RECT& frame, POINT origin,
              const CZRegion& covered) {
    if (!(window.style & WS_VISIBLE)) return;
    // Each level cuts the area further: a child 50 wide at x = 80 in a window 100 wide shows 20
    // columns.
    const RECT shown = IntersectRects(frame, OffsetRectBy(window.GetVisiblePart(), origin.x, origin.y));

    // The topmost window comes first, and covers those below it.
    CZRegion above = covered;
    for (size_t i = window.children.size(); i-- > 0;) {
        CZWindow& child = *window.children[i];
        const POINT childOrigin{origin.x + child.place.left, origin.y + child.place.top};
        ShowTree(display, child, topLevel, shown, childOrigin, above);
        if (child.style & WS_VISIBLE) {
            above.Add(
                IntersectRects(shown, OffsetRectBy(child.GetVisiblePart(), childOrigin.x, childOrigin.y)));
        }
    }

    if (window.unshown.IsEmpty()) return;
    CZRegion changed;
    for (const RECT& part : window.unshown.GetRects()) changed.Add(OffsetRectBy(part, origin.x, origin.y));
    // Covered parts are dropped as well. They needn't be remembered, because moving, hiding,
    // clipping or destroying a window marks the whole tree again.
    window.unshown.Clear();
    changed.Intersect(shown);
    for (const RECT& part : above.GetRects()) changed.Subtract(part);
    for (const RECT& part : changed.GetRects()) {
        // The source rectangle is in the window's own bitmap, the target in the top-level window.
        display.PutPixels(topLevel, window.surface->GetBitmap()->GetPixels(),
                          OffsetRectBy(part, -origin.x, -origin.y), part.left, part.top);
    }
}

}  // namespace

bool PaintInvalidWindows() {
    // Holds handles instead of pointers, since one window's WM_PAINT may destroy another that is
    // still waiting.
    std::vector<HWND> waiting;
    CollectInvalid(TheWindows().topLevels, &waiting);
    for (HWND handle : waiting) {
        auto window = FindWindow(handle);
        // An earlier procedure may already have validated this window.
        if (window && !window->invalid.IsEmpty()) SendMessage(handle, WM_PAINT, 0, 0);
    }
    return !waiting.empty();
}

void WindowPixelsChanged(HWND window, const RECT& part) {
    auto found = FindWindow(window);
    // Without a display nothing is noted; ShowAllWindows marks everything whole.
    if (found && GetDisplay()) {
        found->unshown.Add(IntersectRects(part, {0, 0, found->GetWidth(), found->GetHeight()}));
        found->unshown.LimitPieces();
    }
}

void ShowChangedPixels() {
    IZDisplay* display = GetDisplay();
    if (!display) return;
    for (CZWindow* window : TheWindows().topLevels) {
        if (!IsShown(*window)) continue;
        // A top-level window is the origin of its own coordinates, and nothing covers it here.
        ShowTree(*display, *window, window->handle, {0, 0, window->GetWidth(), window->GetHeight()}, {}, {});
    }
    display->ShowCursor(GetCursor());
    display->Flush();
}

void ShowAllWindows() {
    for (CZWindow* window : TheWindows().topLevels) {
        TellDisplay(*window);
        ShowAgain(*window);
    }
}

void ReportPlace(HWND topLevel, const RECT& place) {
    // Lets the procedure hear of the change through WM_MOVE and WM_SIZE. A report of the place
    // already known ends in MoveWindow without telling the display again, so the two don't answer
    // each other endlessly.
    MoveWindow(topLevel, place.left, place.top, place.right - place.left, place.bottom - place.top, 1);
}

void ReportExposure(HWND topLevel) {
    auto found = FindWindow(topLevel);
    // The bitmap still has the picture, so copying it again is enough and no WM_PAINT is needed.
    if (found) ShowAgain(*found);
}
