// The three kinds of ports: their surfaces and lifetimes, and how windowless pictures get onto a page.
#include <gtest/gtest.h>
#include <numeric>

#include "core/status.h"
#include "image/image_buffer.h"
#include "platform/gdi.h"
#include "platform/gdi_object.h"
#include "platform/system_info.h"
#include "platform/wgl.h"
#include "platform/window.h"
#include "support/picture.h"
#include "support/test_port.h"

namespace {

const CZPixel kRed{255, 0, 0}, kGreen{0, 255, 0};

// A page of 60 x 50 pixels in one colour.
class Page {
public:
    // A new memory DC only holds a bitmap of one pixel, so a bitmap of 60 x 50 is selected into
    // it. The one it replaces is kept for the destructor. CreateBitmap gets no pixels to start
    // with, hence the call of Clear.
    Page() {
        dc = CreateCompatibleDC(nullptr);
        m_bitmap = CreateBitmap(60, 50, 1, 32, nullptr);
        m_previous = SelectObject(dc, m_bitmap);
        Clear();
    }
    ~Page() {
        // The order matters: a bitmap should not be deleted while a DC still has it selected, so
        // the first bitmap goes back before ours is deleted.
        SelectObject(dc, m_previous);
        DeleteObject(m_bitmap);
        DeleteDC(dc);
    }
    void Clear() {
        RECT all{0, 0, 60, 50};
        HBRUSH brush = CreateSolidBrush(RGB(0, 255, 0));
        // FillRect leaves out the right and bottom edges of its rectangle, so {0, 0, 60, 50} fills
        // exactly the 3000 pixels that the tests count.
        FillRect(dc, &all, brush);
        DeleteObject(brush);
    }
    CZPicture Look() { return CZPicture::FromDC(dc, 60, 50); }

    HDC dc;

private:
    HBITMAP m_bitmap;
    HGDIOBJ m_previous;
};

// Covers the left half of the surface in red.
void DrawHalf(IZGraphPort3D& port) {
    // With the matrices untouched, x runs from -1 to 1 across the surface. The fan ends at x = 0,
    // so a surface of 40 x 30 gets 20 * 30 = 600 red pixels. The red also stays behind as the
    // current colour.
    port.SetColor4f(1, 0, 0, 1);
    port.BeginTriangleFan();
    port.Vertex3f(-1, -1, 0);
    port.Vertex3f(0, -1, 0);
    port.Vertex3f(0, 1, 0);
    port.Vertex3f(-1, 1, 0);
    port.End();
}

// Draws one whole frame, from Clear to EndFrame. The right half keeps the background's grey, which
// is the part where a transparent windowless port lets the page through.
void DrawFrame(IZGraphPort3D& port, float grey) {
    port.SetClearColor(grey, grey, grey);
    port.Clear(kZOffscreenNone, true);
    DrawHalf(port);
    port.EndFrame(true);
}

TEST(WindowlessPort, ThePageShowsThroughTheBackground) {
    CZGraphicsSettings settings;
    CZGraphPortWndless_OGL port;
    Page page;
    // The last argument makes the background transparent; AnOpaqueBackgroundCoversThePage passes
    // false for the opposite.
    ASSERT_FALSE(ZFailed(port.Init(40, 30, nullptr, settings, true)));
    port.PresentToDC(page.dc, 50, {10, 5, 40, 30});
    EXPECT_EQ(page.Look().Count(kGreen), 60 * 50) << "nothing was drawn yet";

    // The background's colour must not matter, not even black: only what was drawn may cover the
    // page.
    for (float grey : {0.5f, 0.0f, 0.2f}) {
        SCOPED_TRACE(grey);
        page.Clear();
        DrawFrame(port, grey);
        // The lower left corner of the picture is 10 pixels from the left of the page, and 5 from the bottom.
        port.PresentToDC(page.dc, 50, {10, 5, 40, 30});
        CZPicture picture = page.Look();
        EXPECT_EQ(picture.Count(kRed), 20 * 30);
        EXPECT_EQ(picture.Count(kGreen), 60 * 50 - 20 * 30);
        // At counts rows from the top, while the rectangle for PresentToDC counts from the bottom.
        // The lowest row of the picture is therefore 50 - 1 - 5 = 44, and row 45 already belongs
        // to the page.
        EXPECT_TRUE(IsNear(picture.At(10, 44), kRed));
        EXPECT_TRUE(IsNear(picture.At(10, 45), kGreen));
        EXPECT_TRUE(port.IsPointOpaque(3, 3));
        // x = 33 lies in the right half, where only the background is. A point outside the
        // surface, such as x = -1, counts as not opaque as well.
        EXPECT_FALSE(port.IsPointOpaque(33, 3));
        EXPECT_FALSE(port.IsPointOpaque(-1, 3));
    }

    // After a resize, the port shows nothing until the next frame.
    EXPECT_EQ(port.Resize(40, 30), kZNothingToDo);
    EXPECT_EQ(port.Resize(20, 10), kZDone);
    page.Clear();
    port.PresentToDC(page.dc, 50, {0, 0, 20, 10});
    EXPECT_EQ(page.Look().Count(kGreen), 60 * 50);
    DrawFrame(port, 0.5f);
    // The surface of 20 x 10 is stretched to 40 x 20, so its red half grows from 10 x 10 to 20 x
    // 20 pixels.
    port.PresentToDC(page.dc, 50, {0, 0, 40, 20});
    EXPECT_EQ(page.Look().Count(kRed), 20 * 20) << "twice its size";
    // Points are given in the port's own pixels, not in those of the stretched picture. There the
    // red ends at x = 10, so 15 is outside it, although x = 15 on the page is red.
    EXPECT_FALSE(port.IsPointOpaque(15, 5));
    EXPECT_TRUE(port.IsPointOpaque(5, 5));
}

TEST(WindowlessPort, APartialFrameIsPresentedAlone) {
    CZGraphicsSettings settings;
    CZGraphPortWndless_OGL port;
    Page page;
    ASSERT_FALSE(ZFailed(port.Init(40, 30, nullptr, settings, true)));
    DrawFrame(port, 0.5f);
    // The clip rectangle counts from the bottom and spans x = 10 to 29 and the lowest ten rows.
    // The second frame's red reaches to x = 19 only, which leaves 10 x 10 red pixels.
    port.SetClipRect({10, 0, 20, 10});
    DrawFrame(port, 0.5f);
    port.PresentToDC(page.dc, 50, {0, 0, 40, 30});
    CZPicture picture = page.Look();
    EXPECT_EQ(picture.Count(kRed), 10 * 10);
    EXPECT_EQ(picture.Count(kGreen), 60 * 50 - 100);
    EXPECT_TRUE(IsNear(picture.At(10, 49), kRed));
    // The first frame was red here, but the second one replaces it as a whole, so its old pixels
    // must neither be shown nor be found. IsPointOpaque counts y from the top: row 25 of 30 is
    // inside the clip rectangle, whose rows are 20 to 29 in that count.
    EXPECT_FALSE(port.IsPointOpaque(5, 25));
    EXPECT_TRUE(port.IsPointOpaque(12, 25));
}

TEST(WindowlessPort, AnOpaqueBackgroundCoversThePage) {
    CZGraphicsSettings settings;
    CZGraphPortWndless_OGL port;
    Page page;
    ASSERT_FALSE(ZFailed(port.Init(40, 30, nullptr, settings, false)));
    DrawFrame(port, 0.5f);
    port.PresentToDC(page.dc, 50, {0, 0, 40, 30});
    // A grey of 0.5 gives 127.5 of 255, which is rounded to 128. The right half now hides the
    // page.
    EXPECT_EQ(page.Look().Count({128, 128, 128}), 20 * 30);
    EXPECT_TRUE(port.IsPointOpaque(33, 3));
}

TEST(MemoryPort, DrawsOutOfSight) {
    CZGraphicsSettings settings;
    CZGraphPortMem_OGL port;
    ASSERT_EQ(port.Init(40, 30, nullptr, settings), kZDone);
    EXPECT_EQ(port.GetKind(), kZPortMemory);
    EXPECT_TRUE(port.HasCapability(kZPortIsMemoryPort));
    EXPECT_FALSE(port.IsHardwareAccelerated());
    DrawFrame(port, 0);
    EXPECT_EQ(CZPicture::FromPort(&port).Count(kRed), 600);
    EXPECT_EQ(port.Resize(40, 30), kZNothingToDo);
    // A memory port can't change its size by Resize; asking for the size it has is harmless.
    // Another Init gives it a new size, as the next lines do without closing it first.
    EXPECT_EQ(port.Resize(41, 30), kZFailed);
    ASSERT_EQ(port.Init(20, 20, nullptr, settings), kZDone);
    DrawFrame(port, 0);
    // Half of 20 x 20 pixels. A count of 600 or a picture of 40 x 30 would mean that the old
    // surface was still in use.
    EXPECT_EQ(CZPicture::FromPort(&port).Count(kRed), 200);
    EXPECT_EQ(port.Init(-1, 5, nullptr, settings), kZFailed);
}

// If the memory only suffices for a strip, the picture is drawn strip by strip, and must look the same.
TEST(MemoryPort, DrawsInStrips) {
    // One pixel wide and 20 high. Its bytes run from 60 to 119 without repeating, so a row that is
    // shifted, doubled or lost at the seam of two strips changes the result.
    std::vector<uint8_t> column(20 * 3);
    std::iota(column.begin(), column.end(), uint8_t(60));
    // Draws the same picture with at most the given number of rows in memory, and returns it
    // whole. With 30 rows it fits at once; with 12 it takes at least three strips.
    const auto draw = [&](int mostRows) {
        CZGraphicsSettings settings;
        CZGraphPortMem_OGL port;
        EXPECT_EQ(port.Init(40, 30, nullptr, settings, mostRows), kZDone);
        std::vector<uint8_t> pixels(40 * 30 * 3);
        // Set once, in the coordinates of the whole picture. Its 20 rows, from 5 to 24, can't fit
        // into one strip of 12, so the port has to carry it over from strip to strip.
        port.SetClipRect({3, 5, 30, 20});
        // Each strip needs the complete drawing again, including the accumulation, since the port
        // only keeps the rows of the current strip. SelectNextStrip returns false after the last
        // one.
        do {
            DrawFrame(port, 0);
            port.DrawPixels(1, 20, column.data(), kZPixelRGB, {0, -0.5f, 0});
            port.AccumLoad(1);
            port.AccumReturn(0.5f);
            CZRect strip;
            port.GetStrip(&strip);
            // The rows are also numbered within the whole picture. A strip that began at row 12
            // would be stored from byte 12 * 40 * 3 = 1440.
            port.ReadPixels(0, strip.y, 40, strip.height, kZPixelRGB, kZComponentUByte,
                            &pixels[size_t(strip.y) * 40 * 3], size_t(strip.height) * 40 * 3);
        } while (port.SelectNextStrip());
        return pixels;
    };
    EXPECT_EQ(draw(12), draw(30));
}

TEST(Ports, LeaveNothingBehind) {
    HWND window =
        CreateWindowExA(0, "STATIC", "", WS_POPUP, 0, 0, 40, 30, nullptr, nullptr, nullptr, nullptr);
    CZGraphicsSettings settings;
    settings.SetAllowGLSL(false);
    int contexts = 0, surfaces = 0, objects = 0, deviceContexts = 0;
    CZGraphPortWnded_OGL windowed;
    CZGraphPortWndless_OGL windowless;
    CZGraphPortMem_OGL memory;
    // The first round creates what is kept for good, so the counts are taken after it. Each later
    // round must give back all it takes, and 24 of them make even a small loss show.
    for (int i = 0; i < 25; i++) {
        ASSERT_FALSE(ZFailed(windowed.Init(window, 40, 30, true, 0, 0, 0, nullptr, nullptr, settings)));
        DrawFrame(windowed, 0);
        ASSERT_FALSE(ZFailed(windowless.Init(40, 30, nullptr, settings, true)));
        DrawFrame(windowless, 0);
        // The memory port is initialised with the windowless one, yet closed after it. It must be
        // able to outlive the port it was given.
        ASSERT_FALSE(ZFailed(memory.Init(40, 30, &windowless, settings)));
        DrawFrame(memory, 0);
        windowed.Close();
        windowless.Close();
        memory.Close();
        EXPECT_EQ(windowed.MakeCurrent(), kZFailed);
        if (i == 0) {
            // The format chooser keeps its own window and context, and the test's window its surface.
            contexts = CountGlContexts();
            surfaces = CountGlSurfaces();
            objects = CountGdiObjects();
            deviceContexts = CountDeviceContexts();
        }
    }
    EXPECT_EQ(CountGlContexts(), contexts);
    EXPECT_EQ(CountGlSurfaces(), surfaces);
    EXPECT_EQ(CountGdiObjects(), objects);
    EXPECT_EQ(CountDeviceContexts(), deviceContexts);
    // The window goes last, since the counts above include its surface both times.
    DestroyWindow(window);
}

TEST(WindowedPort, FollowsItsWindow) {
    CZTestPort port(kFixedPipeline, 40, 30);
    EXPECT_EQ(port->GetWindow(), port.window);
    EXPECT_EQ(port->Resize(-1, 5), kZBadArguments);
    EXPECT_EQ(port->Resize(40, 30), kZNothingToDo);
    for (int size : {50, 20, 64}) {
        // The window is resized first and the port is told afterwards. The sizes grow, shrink and
        // grow again, so a surface that only ever got larger would be noticed.
        MoveWindow(port.window, 0, 0, size, size, false);
        EXPECT_EQ(port->Resize(size, size), kZDone);
        DrawFrame(*port.port, 0);
        HDC dc = GetDC(port.window);
        // Reads the window itself and not the port, so the frame must really have been presented
        // by EndFrame. For 50 x 50 pixels, the red half has 1250.
        EXPECT_EQ(CZPicture::FromDC(dc, size, size).Count(kRed), size * size / 2);
        ReleaseDC(port.window, dc);
    }
    // An empty size is accepted, unlike a negative one, and drawing must still work without a
    // surface to show it on.
    EXPECT_EQ(port->Resize(0, 0), kZDone);
    DrawFrame(*port.port, 0);
}

// ---- Initialising

TEST(PortPipeline, IsChosenOnceForEachKindOfFormat) {
    // The status is what Init must return, and the setting is what it must leave in the settings
    // for the kind of format that was asked for.
    struct Case {
        const char* adapter;
        bool allowGLSL;
        bool hardware;
        int status;
        int setting;
    };
    const char *nvidia = "PCI\\VEN_10DE&DEV_1", *intel = "PCI\\VEN_8086&DEV_1";
    for (const Case& c :
         {Case{nvidia, true, true, 1, kZPipelineShaders}, Case{nvidia, false, true, kZDone, kZPipelineFixed},
          Case{nvidia, true, false, 0, kZPipelineFixed},
          // If a machine never uses shader programs, the setting stays automatic.
          Case{intel, true, true, 0, kZPipelineAutomatic}, Case{"", true, true, 0, kZPipelineAutomatic}}) {
        // Replaces the adapter that the port sees. This must happen before Init, which chooses the
        // pipeline; the call with a null pointer at the end restores the real one for other tests.
        SetDisplayAdapter(c.adapter);
        HWND window =
            CreateWindowExA(0, "STATIC", "", WS_POPUP, 0, 0, 9, 9, nullptr, nullptr, nullptr, nullptr);
        CZGraphicsSettings settings;
        settings.SetAllowGLSL(c.allowGLSL);
        CZGraphPortWnded_OGL port;
        EXPECT_EQ(port.Init(window, 9, 9, c.hardware, 0, 0, 0, nullptr, nullptr, settings), c.status);
        EXPECT_EQ(port.UsesShaderPipeline(), c.setting == kZPipelineShaders);
        EXPECT_EQ(settings.GetPipelineSetting(c.hardware), c.setting);
        // The choice made for accelerated formats says nothing about the others, and the other way
        // round.
        EXPECT_EQ(settings.GetPipelineSetting(!c.hardware), kZPipelineAutomatic);
        port.Close();
        DestroyWindow(window);
    }
    SetDisplayAdapter(nullptr);
}

TEST(PortPipeline, ExtensionsAreFoundByTheirWholeName) {
    CZTestPort port(kFixedPipeline, 9, 9);
    EXPECT_GE(port->GetGLVersion(), 3.1f);
    EXPECT_TRUE(port->HasExtension("GL_ARB_framebuffer_object"));
    // This is the beginning of the name found above, so a plain search for the text in the list of
    // extensions would wrongly succeed.
    EXPECT_FALSE(port->HasExtension("GL_ARB_framebuffer"));
    EXPECT_FALSE(port->HasExtension(""));
    EXPECT_FALSE(port->HasExtension(nullptr));
    CZTestPort system(kSystemRenderer, 9, 9);
    EXPECT_EQ(system->GetGLVersion(), 1.1f);
    EXPECT_FALSE(system->HasExtension("GL_ARB_framebuffer_object"));
}

}  // namespace
