/*
 * Checks the WGL functions by drawing small pictures and reading single pixels back through GDI or
 * from a screenshot. Window and Bitmap each set up a device context, a pixel format and an OpenGL
 * context, in this order, and take them down again. The formats are of two kinds, those of the
 * driver and those of the system, and a context only fits a device context of its own format. A
 * window shows its picture after SwapBuffers, while a bitmap shares its pixels with GDI directly.
 * The current context is state outside of these objects, so the tests choose it themselves.
 */
#include "platform/wgl.h"

#include <cstring>
#include <gtest/gtest.h>

#include "platform/egl.h"
#include "platform/gdi.h"
#include "platform/gl.h"
#include "platform/message_loop.h"
#include "platform/window.h"
#include "support/picture.h"
#include "support/virtual_display.h"

namespace {

const CZPixel kRed{255, 0, 0}, kGreen{0, 255, 0}, kBlue{0, 0, 255}, kBlack{0, 0, 0};

// Formats are numbered from 1, and DescribePixelFormat returns 0 behind the last, which ends the
// loop. The result 0 therefore means that no format fits. PFD_GENERIC_FORMAT marks the formats of
// the system, and the two negations turn both sides into plain truth values before they are
// compared.
int FindFormat(DWORD flags, bool system) {
    PIXELFORMATDESCRIPTOR d;
    for (int i = 1; DescribePixelFormat(nullptr, i, sizeof d, &d); i++) {
        if ((d.dwFlags & flags) == flags && !(d.dwFlags & PFD_GENERIC_FORMAT) == !system) return i;
    }
    return 0;
}

// A window of 40 x 30 pixels with an OpenGL context of the driver or of the system.
class Window {
public:
    explicit Window(bool system = false) {
        window = CreateWindowExA(0, "STATIC", "", WS_POPUP, 0, 0, 40, 30, nullptr, nullptr, nullptr, nullptr);
        dc = GetDC(window);
        // The format has to be set before the context is created, as wglCreateContext fails for a
        // device context without one.
        EXPECT_TRUE(SetPixelFormat(dc, FindFormat(PFD_DRAW_TO_WINDOW, system), nullptr));
        context = wglCreateContext(dc);
    }
    ~Window() {
        wglDeleteContext(context);
        ReleaseDC(window, dc);
        DestroyWindow(window);
    }
    // The size is read anew each time, so the picture is also right after the window was resized.
    CZPicture Look() const {
        RECT size;
        GetClientRect(window, &size);
        return CZPicture::FromDC(dc, size.right, size.bottom);
    }

    HWND window;
    HDC dc;
    HGLRC context;
};

// A bitmap of 40 x 30 pixels with an OpenGL context of the system.
class Bitmap {
public:
    explicit Bitmap(bool bottomUp) {
        dc = CreateCompatibleDC(nullptr);
        BITMAPINFO info = {};
        info.bmiHeader.biSize = sizeof info.bmiHeader;
        info.bmiHeader.biWidth = 40;
        // A positive height puts the bottom row first in memory and a negative one the top row.
        // The coordinates of GDI are the same for both.
        info.bmiHeader.biHeight = bottomUp ? 30 : -30;
        info.bmiHeader.biPlanes = 1;
        info.bmiHeader.biBitCount = 32;
        bitmap = CreateDIBSection(dc, &info, DIB_RGB_COLORS, &pixels);
        // The bitmap must be in place before the context first becomes current, because OpenGL
        // takes its initial viewport from the size of the surface at that moment.
        SelectObject(dc, bitmap);
        EXPECT_TRUE(SetPixelFormat(dc, FindFormat(PFD_DRAW_TO_BITMAP, true), nullptr));
        context = wglCreateContext(dc);
    }
    ~Bitmap() {
        wglDeleteContext(context);
        // The device context goes first, since GDI doesn't delete a bitmap that is still selected
        // into one.
        DeleteDC(dc);
        DeleteObject(bitmap);
    }

    HDC dc;
    HBITMAP bitmap;
    // Points to the memory of the bitmap, which DeleteObject frees along with it.
    void* pixels = nullptr;
    HGLRC context;
};

// The right and bottom edges are exclusive, so 0, 0, 40, 30 covers a whole picture of 40 x 30.
void Fill(HDC dc, int left, int top, int right, int bottom, COLORREF color) {
    RECT rect{left, top, right, bottom};
    HBRUSH brush = CreateSolidBrush(color);
    FillRect(dc, &rect, brush);
    DeleteObject(brush);
}

// Covers the lower left half with a triangle.
void DrawTriangle() {
    // The corners are given for unchanged matrices, where both axes run from -1 to 1 and y points
    // up. In a picture of 40 x 30, the pixel (3, 25) has its center near (-0.83, -0.7) and is
    // covered, while (35, 3) lies near (0.78, 0.77) and isn't. The color is whatever was set last.
    glBegin(GL_TRIANGLES);
    glVertex2f(-1, -1);
    glVertex2f(1, -1);
    glVertex2f(-1, 1);
    glEnd();
}

TEST(Wgl, FormatsStandInOneList) {
    PIXELFORMATDESCRIPTOR d;
    // The return value is the number of formats, whichever one is described.
    int count = DescribePixelFormat(nullptr, 1, sizeof d, &d);
    ASSERT_GE(count, 3);
    EXPECT_EQ(DescribePixelFormat(nullptr, count + 1, sizeof d, &d), 0);
    EXPECT_EQ(DescribePixelFormat(nullptr, 0, sizeof d, &d), 0);
    EXPECT_EQ(d.cColorBits, 32);
    EXPECT_EQ(d.cAlphaBits, 8);
    EXPECT_GE(d.cDepthBits, 24);

    int driver = FindFormat(PFD_DRAW_TO_WINDOW | PFD_DOUBLEBUFFER, false);
    int systemBitmap = FindFormat(PFD_DRAW_TO_BITMAP | PFD_SUPPORT_GDI, true);
    ASSERT_TRUE(driver && systemBitmap && FindFormat(PFD_DRAW_TO_WINDOW | PFD_DOUBLEBUFFER, true));
    // The driver's formats can't draw to bitmaps, so only the system's formats serve for those.
    EXPECT_EQ(FindFormat(PFD_DRAW_TO_BITMAP, false), 0);

    Window window;
    EXPECT_EQ(ChoosePixelFormat(window.dc, &d), driver);
    // The constructor of Window has already set a format. The same number is accepted a second
    // time, but a different one isn't, as the next line shows.
    EXPECT_TRUE(SetPixelFormat(window.dc, driver, &d)) << "the same again";
    EXPECT_FALSE(SetPixelFormat(window.dc, FindFormat(PFD_DRAW_TO_WINDOW, true), &d)) << "another";
    HDC memory = CreateCompatibleDC(nullptr);
    EXPECT_FALSE(SetPixelFormat(memory, driver, &d)) << "a window's format for a bitmap";
    EXPECT_EQ(wglCreateContext(memory), nullptr) << "without a format";
    DeleteDC(memory);
}

TEST(Wgl, AWindowShowsWhatWasSwapped) {
    Window window;
    ASSERT_TRUE(wglMakeCurrent(window.dc, window.context));
    EXPECT_EQ(wglGetCurrentContext(), window.context);
    glClearColor(0, 0, 1, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glColor3f(1, 0, 0);
    DrawTriangle();
    // OpenGL has drawn to the back buffer only, so GDI still sees the black that the window
    // started with.
    EXPECT_TRUE(IsNear(window.Look().At(3, 25), kBlack)) << "not shown yet";
    EXPECT_TRUE(SwapBuffers(window.dc));
    CZPicture picture = window.Look();
    EXPECT_TRUE(IsNear(picture.At(3, 25), kRed));
    EXPECT_TRUE(IsNear(picture.At(35, 3), kBlue));

    // The program around the viewer may have changed the current context without the platform's functions.
    eglMakeCurrent(GetEglDisplay(), EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    // The answer has to come from EGL itself. A remembered context would be wrong here, and
    // wglMakeCurrent could take the call below for needless and skip it.
    EXPECT_EQ(wglGetCurrentContext(), nullptr);
    ASSERT_TRUE(wglMakeCurrent(window.dc, window.context));
    EXPECT_EQ(wglGetCurrentContext(), window.context);

    // After a resize, the surface of a window has the new size at once.
    MoveWindow(window.window, 0, 0, 64, 50, false);
    // The viewport doesn't follow the size of the window, so without this line the triangle would
    // still be scaled for 40 x 30. The colors are those set before the resize.
    glViewport(0, 0, 64, 50);
    glClear(GL_COLOR_BUFFER_BIT);
    DrawTriangle();
    SwapBuffers(window.dc);
    picture = window.Look();
    EXPECT_TRUE(IsNear(picture.At(2, 47), kRed));
    EXPECT_TRUE(IsNear(picture.At(62, 2), kBlue));
    // The clear reaches the whole surface. If that still had its old size, black would remain at
    // the edges.
    EXPECT_EQ(picture.Count(kBlack), 0);
}

TEST(Wgl, ASwappedPictureIsSeenOnTheScreen) {
    VirtualDisplay screen(200, 100);
    ASSERT_TRUE(screen.IsRunning()) << "Xvfb is missing";
    // Connects only after the virtual screen is running. The inner block below destroys the window
    // before the connection is closed.
    ASSERT_TRUE(ConnectDisplay());
    {
        Window window;
        ShowWindow(window.window, SW_SHOW);
        ASSERT_TRUE(wglMakeCurrent(window.dc, window.context));
        // Draws a frame and waits until the screen shows red at the first point and blue at the second.
        auto shows = [&](int x, int y, int otherX, int otherY) {
            glClearColor(0, 0, 1, 1);
            glClear(GL_COLOR_BUFFER_BIT);
            glColor3f(1, 0, 0);
            DrawTriangle();
            SwapBuffers(window.dc);
            // The screen is updated by another process, so one look right after the swap could
            // come too early. The difference of the two times is unsigned and stays right when the
            // clock wraps around.
            for (DWORD start = timeGetTime(); timeGetTime() - start < 10000; PumpMessages(1)) {
                std::vector<uint32_t> pixels = screen.TakeScreenshot();
                // The screenshot holds rows of 200 pixels, each as red, green and blue from the
                // high byte to the low one.
                if (pixels[size_t(y * 200 + x)] == 0xFF0000 &&
                    pixels[size_t(otherY * 200 + otherX)] == 0x0000FF) {
                    return true;
                }
            }
            return false;
        };
        EXPECT_TRUE(shows(2, 27, 37, 2));
        MoveWindow(window.window, 50, 10, 100, 80, false);
        glViewport(0, 0, 100, 80);
        // The window now starts at (50, 10), so these points are (2, 77) and (97, 2) inside it.
        EXPECT_TRUE(shows(52, 87, 147, 12));
    }
    DisconnectDisplay();
}

TEST(Wgl, AWindowTakesGlslPrograms) {
    Window window;
    ASSERT_TRUE(wglMakeCurrent(window.dc, window.context));
    // The functions are looked up while the context is current, since without one the result is
    // null.
    auto createShader = reinterpret_cast<PFNGLCREATESHADERPROC>(wglGetProcAddress("glCreateShader"));
    auto shaderSource = reinterpret_cast<PFNGLSHADERSOURCEPROC>(wglGetProcAddress("glShaderSource"));
    auto compileShader = reinterpret_cast<PFNGLCOMPILESHADERPROC>(wglGetProcAddress("glCompileShader"));
    auto createProgram = reinterpret_cast<PFNGLCREATEPROGRAMPROC>(wglGetProcAddress("glCreateProgram"));
    auto attachShader = reinterpret_cast<PFNGLATTACHSHADERPROC>(wglGetProcAddress("glAttachShader"));
    auto linkProgram = reinterpret_cast<PFNGLLINKPROGRAMPROC>(wglGetProcAddress("glLinkProgram"));
    auto useProgram = reinterpret_cast<PFNGLUSEPROGRAMPROC>(wglGetProcAddress("glUseProgram"));
    // There is no vertex shader, so the fixed vertex stage still places the triangle. Green must
    // come from this text, as the current color is still the initial white.
    const char* text = "void main() { gl_FragColor = vec4(0.0, 1.0, 0.0, 1.0); }";
    GLuint shader = createShader(GL_FRAGMENT_SHADER), program = createProgram();
    shaderSource(shader, 1, &text, nullptr);
    compileShader(shader);
    attachShader(program, shader);
    linkProgram(program);
    useProgram(program);
    DrawTriangle();
    SwapBuffers(window.dc);
    EXPECT_TRUE(IsNear(window.Look().At(3, 25), kGreen));
}

TEST(Wgl, ABitmapHoldsWhatOpenGLAndGdiDraw) {
    // Both orders of the rows must give the same picture. A mistake in turning it over would swap
    // top and bottom in one of the rounds.
    for (bool bottomUp : {true, false}) {
        SCOPED_TRACE(bottomUp);
        Bitmap bitmap(bottomUp);
        Fill(bitmap.dc, 0, 0, 40, 30, RGB(0, 0, 255));
        ASSERT_TRUE(wglMakeCurrent(bitmap.dc, bitmap.context));

        // OpenGL draws over the pixels that GDI has drawn, and GDI reads the result.
        glColor3f(1, 0, 0);
        DrawTriangle();
        // GDI reads the pixel without a swap or a glFinish by the caller, so the platform itself
        // has to bring OpenGL's result into the bitmap first.
        EXPECT_EQ(GetPixel(bitmap.dc, 3, 25), RGB(255, 0, 0));
        EXPECT_EQ(GetPixel(bitmap.dc, 35, 3), RGB(0, 0, 255));

        // GDI's new pixels stay around the next triangle, even those drawn while the context wasn't current.
        // Copying them neither uses nor changes the state of the context.
        Fill(bitmap.dc, 0, 0, 10, 10, RGB(0, 255, 0));
        wglMakeCurrent(nullptr, nullptr);
        Fill(bitmap.dc, 30, 0, 40, 10, RGB(255, 255, 255));
        wglMakeCurrent(bitmap.dc, bitmap.context);
        // The scale tells whether copying GDI's pixels goes through the matrices. It halves the
        // next triangle, which then lies between 10 and 30 across. So (12, 20) turns cyan, while
        // (1, 28) keeps the red of the first triangle. If the copy were scaled too, the corners
        // would lose their colors.
        glScalef(0.5f, 0.5f, 1);
        EXPECT_EQ(GetPixel(bitmap.dc, 1, 1), RGB(0, 255, 0));
        glColor3f(0, 1, 1);
        DrawTriangle();
        EXPECT_EQ(GetPixel(bitmap.dc, 12, 20), RGB(0, 255, 255));
        EXPECT_EQ(GetPixel(bitmap.dc, 1, 28), RGB(255, 0, 0));
        EXPECT_EQ(GetPixel(bitmap.dc, 1, 1), RGB(0, 255, 0));
        EXPECT_EQ(GetPixel(bitmap.dc, 38, 1), RGB(255, 255, 255));
    }
}

TEST(Wgl, ABitmapCanBeExchanged) {
    Bitmap first(true);
    ASSERT_TRUE(wglMakeCurrent(first.dc, first.context));
    glClearColor(1, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);

    // The old bitmap keeps its pixels. OpenGL then draws on the new one, which has its own pixels and size.
    HBITMAP larger = CreateCompatibleBitmap(first.dc, 80, 60);
    // From here on the device context has another bitmap while the OpenGL context stays current,
    // so the change must be noticed without a new wglMakeCurrent.
    EXPECT_EQ(SelectObject(first.dc, larger), HGDIOBJ(first.bitmap));
    Fill(first.dc, 0, 0, 80, 60, RGB(0, 0, 255));
    // The viewport still has the size of the first bitmap and must be set by hand.
    glViewport(0, 0, 80, 60);
    glColor3f(0, 1, 0);
    DrawTriangle();
    EXPECT_EQ(GetPixel(first.dc, 5, 55), RGB(0, 255, 0));
    EXPECT_EQ(GetPixel(first.dc, 75, 5), RGB(0, 0, 255));
    // Puts the first bitmap back before the larger one is deleted, because a selected bitmap can't
    // be deleted.
    SelectObject(first.dc, first.bitmap);
    // Still red, so neither the blue nor the green drawn in between has reached the first bitmap.
    EXPECT_EQ(GetPixel(first.dc, 20, 15), RGB(255, 0, 0));
    DeleteObject(larger);
}

TEST(Wgl, ASystemContextKnowsOnlyTheOldest) {
    Window driver, system(true);
    EXPECT_EQ(wglGetProcAddress("glActiveTexture"), nullptr) << "without a current context";
    ASSERT_TRUE(wglMakeCurrent(system.dc, system.context));
    // A system context reports OpenGL 1.1 without extensions, so a program that asks for newer
    // functions gets null and has to do without them.
    EXPECT_STREQ(reinterpret_cast<const char*>(glGetString(GL_VERSION)), "1.1.0");
    EXPECT_STREQ(reinterpret_cast<const char*>(glGetString(GL_EXTENSIONS)), "");
    EXPECT_EQ(wglGetProcAddress("glActiveTexture"), nullptr);
    // The refusal comes from the two formats, as the same device context accepts its own context
    // on the next line.
    EXPECT_FALSE(wglMakeCurrent(driver.dc, system.context)) << "of another format";
    ASSERT_TRUE(wglMakeCurrent(driver.dc, driver.context));
    EXPECT_NE(wglGetProcAddress("glActiveTexture"), nullptr);
    EXPECT_STRNE(reinterpret_cast<const char*>(glGetString(GL_VERSION)), "1.1.0");
}

TEST(Wgl, ContextsShareTexturesWhenAsked) {
    Window first, second, third;
    // Sharing has to be set up before the second context is used.
    EXPECT_TRUE(wglShareLists(first.context, second.context));
    wglMakeCurrent(first.dc, first.context);
    GLuint texture = 0;
    glGenTextures(1, &texture);
    // A name from glGenTextures only becomes a texture when it is first bound. Without this line
    // glIsTexture would be false in the second context too.
    glBindTexture(GL_TEXTURE_2D, texture);
    wglMakeCurrent(second.dc, second.context);
    EXPECT_TRUE(glIsTexture(texture));
    wglMakeCurrent(third.dc, third.context);
    EXPECT_FALSE(glIsTexture(texture));
    // The third context has been current by now, so it can no longer join.
    EXPECT_FALSE(wglShareLists(first.context, third.context)) << "too late";
}

TEST(Wgl, NothingStaysBehind) {
    // Only differences count, so whatever exists before the test doesn't disturb it.
    int contexts = CountGlContexts(), surfaces = CountGlSurfaces();
    for (int i = 0; i < 3; i++) {
        Window window;
        Bitmap bitmap(true);
        wglMakeCurrent(window.dc, window.context);
        // Replaces the window's context as the current one. The bitmap is declared last and so
        // destroyed first, while its context is still current.
        wglMakeCurrent(bitmap.dc, bitmap.context);
    }
    EXPECT_EQ(CountGlContexts(), contexts);
    EXPECT_EQ(CountGlSurfaces(), surfaces);
    // Deleting the current context also ends its being current.
    EXPECT_EQ(wglGetCurrentContext(), nullptr);

    // The surface of a window is deleted with it, even if it is current.
    auto window = std::make_unique<Window>();
    wglMakeCurrent(window->dc, window->context);
    ReleaseDC(window->window, window->dc);
    DestroyWindow(window->window);
    // The context itself still exists here. It just has no surface left to draw on.
    EXPECT_EQ(wglGetCurrentContext(), nullptr);
    // The destructor now deletes the context, and passes the handles of the destroyed window on
    // once more.
    window.reset();
    EXPECT_EQ(CountGlSurfaces(), surfaces);
}

}  // namespace
