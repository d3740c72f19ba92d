/*
 * Creates the device contexts, bitmaps and OpenGL contexts behind the ports, and takes a finished
 * frame to where it is wanted. Init closes what the port held, gets a device context, sets its
 * pixel format and only then creates the OpenGL context; a failure on the way ends in Close. A
 * frame runs from Clear through the drawing to EndFrame. There the window port swaps its buffers,
 * the windowless port prepares bitmap and mask for a later PresentToDC, and the memory port just
 * flushes. A tall memory picture is drawn once for each strip, with SelectNextStrip in between.
 */
#include "render_gl/graph_port_contexts.h"

#include <algorithm>
#include <vector>

#include "core/status.h"
#include "image/image_buffer.h"
#include "platform/gdi.h"
#include "platform/gl.h"
#include "platform/wgl.h"
#include "render_gl/offscreen_buffer.h"
#include "render_gl/pixel_format.h"

// ---- On a window

CZGraphPortWnded_OGL::~CZGraphPortWnded_OGL() {
    // The base destructor can no longer reach this override, so the window's device context has to
    // be released here.
    Close();
}

int CZGraphPortWnded_OGL::Init(HWND window, int width, int height, bool hardware, int accumPreference,
                               int minSamples, int maxSamples, IZGraphPort3D* hardwareShare,
                               IZGraphPort3D* softwareShare, CZGraphicsSettings& settings) {
    Close();
    m_window = window;
    m_hdc = GetDC(window);
    int status = kZFailed;
    if (m_hdc) {
        // If there is no accelerated format, try one without acceleration. If there is none of those either,
        // the window may already have a format, which it keeps.
        const CZPixelFormatRequest wanted{.window = true,
                                          .hardware = hardware,
                                          .accumPreference = accumPreference,
                                          .minSamples = minSamples,
                                          .maxSamples = maxSamples};
        const CZPixelFormatRequest plain{.window = true, .accumPreference = accumPreference};
        bool hasFormat = SetPixelFormat(wanted, settings) || !hardware || SetPixelFormat(plain, settings);
        // m_hardwareAccelerated decides, not the hardware argument, because the second request may
        // have ended in a format without acceleration.
        if (hasFormat) status = CreateContext(m_hardwareAccelerated ? hardwareShare : softwareShare);
    }
    // A window with no area, such as 0 by 0, isn't an error: its size is left to a later Resize.
    if (!ZFailed(status) && width > 0 && height > 0) status = Resize(width, height);
    if (!ZFailed(status)) status = InitCapabilities(settings, minSamples);
    if (ZFailed(status)) Close();
    return status;
}

void CZGraphPortWnded_OGL::Close() {
    // The base part is closed while m_hdc still exists, because the OpenGL context was made for
    // that device context.
    CZGraphPort_OGL::Close();
    if (m_hdc) ReleaseDC(m_window, m_hdc);
    m_hdc = nullptr;
    m_window = nullptr;
}

int CZGraphPortWnded_OGL::Resize(int width, int height) {
    // A size of 0 is accepted, and Clear then does nothing. No bitmap has to be remade as in the
    // windowless port, since the surface belongs to the window.
    if (width < 0 || height < 0) return kZBadArguments;
    if (!m_context) return kZFailed;
    if (width == m_width && height == m_height) return kZNothingToDo;
    SetSurfaceSize(width, height);
    return kZDone;
}

void CZGraphPortWnded_OGL::SetClearColor(float r, float g, float b) {
    ApplyClearColor(r, g, b, 1);
}

void CZGraphPortWnded_OGL::Clear(int offscreenKind, bool clearDepth) {
    if (m_width < 1 || m_height < 1) return;
    // The offscreen buffer is bound before the clear, so that the clear and the drawing after it
    // go there and not to the window. If the buffer can't be made, m_currentBuffer is null and
    // EndFrame skips the copy.
    if (offscreenKind != kZOffscreenNone) BeginOffscreenFrame(offscreenKind, m_width, m_height);
    ClearArea({0, 0, m_width, m_height}, clearDepth);
}

int CZGraphPortWnded_OGL::EndFrame(bool present) {
    // Copy the smoothed picture to the surface; other offscreen frames are only read back.
    if (m_currentBuffer) {
        if (m_currentBuffer == m_multisampleBuffer.get()) {
            glFinish();
            // Several samples a pixel have to be combined into one. A multisample buffer that
            // ended up with a single sample takes the ordinary copy.
            if (m_sampleCount > 1) {
                m_currentBuffer->ResolveMultisample(0);
            } else {
                m_currentBuffer->Resolve(0);
            }
            glFlush();
        }
        // Unbind only after the copy above, which still needs the buffer, and before the swap,
        // which concerns the window.
        EndOffscreenFrame();
    }

    if (IsPicking()) {
        // A pick is read back and not shown, so wait for the drawing but leave the window's
        // picture alone.
        glFinish();
        return 0;
    }
    if (present) {
        SwapBuffers();
    } else {
        // The picture stays in the back buffer until somebody calls SwapBuffers.
        glFlush();
    }
    return kZDone;
}

void CZGraphPortWnded_OGL::SwapBuffers() {
    // The leading :: selects the Windows function; the bare name would mean this method.
    if (m_context && !IsPicking()) ::SwapBuffers(m_hdc);
}

// ---- In a bitmap that is copied onto a page

CZGraphPortWndless_OGL::~CZGraphPortWndless_OGL() {
    Close();
}

int CZGraphPortWndless_OGL::Init(int width, int height, IZGraphPort3D* softwareShare,
                                 CZGraphicsSettings& settings, bool transparentBackground) {
    Close();
    m_transparentBackground = transparentBackground;
    int status = kZFailed;
    // The bitmap must be selected into m_hdc before the pixel format is set, because a memory
    // device context has the surface of its selected bitmap. The mask exists only for a
    // transparent background, so elsewhere a null m_maskDC means that there is none.
    if (CreateSurface(width, height) && (!transparentBackground || CreateMask(width, height)) &&
        SetPixelFormat({}, settings)) {
        status = CreateContext(softwareShare);
    }
    if (!ZFailed(status)) {
        SetSurfaceSize(width, height);
        status = InitCapabilities(settings, 0);
    }
    if (ZFailed(status)) Close();
    return status;
}

bool CZGraphPortWndless_OGL::CreateSurface(int width, int height) {
    m_hdc = CreateCompatibleDC(nullptr);
    if (!m_hdc) return false;

    // A bitmap as deep as the screen; below 16 bits a pixel it has a table of colours.
    int bitsPerPixel = GetDeviceCaps(m_hdc, BITSPIXEL);
    // At 8 bits a pixel this gives 256 entries of two bytes each; at 16, 24 or 32 bits it gives
    // none.
    size_t colors = bitsPerPixel <= 15 ? size_t(1) << bitsPerPixel : 0;
    std::vector<uint8_t> storage(sizeof(BITMAPINFO) + colors * sizeof(uint16_t));
    auto info = reinterpret_cast<BITMAPINFO*>(storage.data());
    BITMAPINFOHEADER& header = info->bmiHeader;
    header.biSize = sizeof header;
    header.biWidth = width;
    // A positive height stores the bottom row first, the same order of rows as in OpenGL.
    header.biHeight = height;
    header.biPlanes = WORD(GetDeviceCaps(m_hdc, PLANES));
    header.biBitCount = WORD(bitsPerPixel);
    header.biCompression = BI_RGB;
    auto table = reinterpret_cast<uint16_t*>(info->bmiColors);
    // With DIB_PAL_COLORS the table holds 16-bit indices into the device context's palette, not
    // colours, so entry i just names palette entry i.
    for (size_t i = 0; i < colors; i++) table[i] = uint16_t(i);

    void* pixels = nullptr;
    m_bitmap = CreateDIBSection(m_hdc, info, DIB_PAL_COLORS, &pixels);
    // After a failure the handles made so far stay in the members, and Init frees them through
    // Close.
    return m_bitmap && SelectObject(m_hdc, m_bitmap);
}

bool CZGraphPortWndless_OGL::CreateMask(int width, int height) {
    m_maskDC = CreateCompatibleDC(nullptr);
    // The mask must have one bit a pixel: SwapBuffers relies on the way GDI converts between
    // colour and monochrome bitmaps.
    m_maskBitmap = CreateBitmap(width, height, 1, 1, nullptr);
    return m_maskDC && m_maskBitmap && SelectObject(m_maskDC, m_maskBitmap);
}

void CZGraphPortWndless_OGL::Close() {
    CZGraphPort_OGL::Close();
    // Delete each device context before its bitmap, since GDI doesn't delete a bitmap that is
    // still selected.
    if (m_hdc) DeleteDC(m_hdc);
    if (m_bitmap) DeleteObject(m_bitmap);
    if (m_maskDC) DeleteDC(m_maskDC);
    if (m_maskBitmap) DeleteObject(m_maskBitmap);
    m_hdc = m_maskDC = nullptr;
    m_bitmap = m_maskBitmap = nullptr;
    m_frameReady = false;
    // Forgetting the colour makes the next Clear read the key again from the new surface.
    m_keyedClearColor = kNoColor;
}

int CZGraphPortWndless_OGL::Resize(int width, int height) {
    if (width == m_width && height == m_height) return kZNothingToDo;
    // The new bitmaps hold no picture, so PresentToDC has to wait for the next SwapBuffers.
    m_frameReady = false;

    // Create both new bitmaps before deleting the old ones.
    HBITMAP bitmap = CreateCompatibleBitmap(m_hdc, width, height);
    // m_maskDC still holds the old mask here, so a bitmap compatible with it has one bit a pixel
    // too.
    HBITMAP maskBitmap = m_maskDC ? CreateCompatibleBitmap(m_maskDC, width, height) : nullptr;
    if (!bitmap || (m_maskDC && !maskBitmap)) {
        if (bitmap) DeleteObject(bitmap);
        if (maskBitmap) DeleteObject(maskBitmap);
        return kZFailed;
    }
    // Selecting the new bitmap releases the old one, which can then be deleted.
    SelectObject(m_hdc, bitmap);
    DeleteObject(m_bitmap);
    m_bitmap = bitmap;
    if (m_maskDC) {
        SelectObject(m_maskDC, maskBitmap);
        DeleteObject(m_maskBitmap);
        m_maskBitmap = maskBitmap;
    }
    SetSurfaceSize(width, height);
    return kZDone;
}

void CZGraphPortWndless_OGL::Clear(int offscreenKind, bool clearDepth) {
    bool isDithered = IsDither() && !IsPicking();
    // Dithering could spread the clear colour over pixels of different values, and a single key
    // would no longer match them all.
    if (isDithered) glDisable(GL_DITHER);
    ClearArea(m_effectiveClip, clearDepth);
    if (isDithered) glEnable(GL_DITHER);

    // The page shows through wherever the frame still has the clear colour. Read the colour back, since
    // OpenGL rounds it. Reading waits for the frame, so do it only once for each colour. While colours aren't
    // written, Clear doesn't change the background.
    const bool isNew = IsColorWrite() && !m_keyedClearColor.Equals(m_clearColor);
    if (!IsPicking() && !m_effectiveClip.IsEmpty() && isNew) {
        m_keyedClearColor = m_clearColor;
        // Right after the clear, one corner pixel of the area stands for the whole background.
        // With five bits for red, a red of 0.5 is stored as 15 or 16 out of 31 and comes back as
        // 123 or 132, not 128.
        ReadPixels(m_effectiveClip.x, m_effectiveClip.y, 1, 1, kZPixelRGB, kZComponentUByte, m_colorKey,
                   sizeof m_colorKey);
    }
}

int CZGraphPortWndless_OGL::EndFrame(bool present) {
    // GDI works on the same bitmap next, so OpenGL must have finished with it.
    glFinish();
    if (!IsPicking() && present) SwapBuffers();
    return kZDone;
}

void CZGraphPortWndless_OGL::SwapBuffers() {
    if (IsPicking()) return;
    if (m_transparentBackground) {
        // In the mask, 1 is background.
        RECT area = m_effectiveClip.ToWindowRect(m_height);
        int width = m_effectiveClip.width, height = m_effectiveClip.height;
        COLORREF key = RGB(m_colorKey[0], m_colorKey[1], m_colorKey[2]);
        SetBkColor(m_hdc, key);
        // When GDI copies colour to monochrome, pixels equal to the source's background colour
        // become 1 and the others 0. Something drawn in exactly the key colour therefore counts as
        // background too.
        BitBlt(m_maskDC, area.left, area.top, width, height, m_hdc, area.left, area.top, SRCCOPY);

        // Make the background black in the picture, since PresentToDC adds the picture to the page.
        if (key != RGB(0, 0, 0)) {
            SetBkColor(m_hdc, RGB(0, 0, 0));
            COLORREF textColor = SetTextColor(m_hdc, RGB(255, 255, 255));
            // From monochrome to colour, GDI turns 1 into the target's background colour and 0
            // into its text colour. ANDing with white keeps the drawn pixels, and ANDing with
            // black clears the rest. A black key needs none of this.
            BitBlt(m_hdc, area.left, area.top, width, height, m_maskDC, area.left, area.top, SRCAND);
            SetTextColor(m_hdc, textColor);
            SetBkColor(m_hdc, key);
        }
    }
    m_frameReady = true;
}

void CZGraphPortWndless_OGL::PresentToDC(HDC hdc, int targetHeight, const CZRect& targetRect) {
    if (!m_frameReady || targetRect.IsEmpty() || m_effectiveClip.IsEmpty()) return;
    RECT source = m_effectiveClip.ToWindowRect(m_height);
    RECT target = targetRect.ToWindowRect(targetHeight);
    int sourceWidth = m_effectiveClip.width, sourceHeight = m_effectiveClip.height;

    // The rectangle on the page for the part that was drawn.
    bool isScaled = targetRect.width != m_width || targetRect.height != m_height;
    double scaleX = isScaled ? double(targetRect.width) / m_width : 1;
    double scaleY = isScaled ? double(targetRect.height) / m_height : 1;
    // If the surface is 200 wide and the target 100, scaleX is 0.5: a clip that starts at 40 and
    // is 80 wide lands 20 from the target's left edge, 40 wide.
    int x = int(source.left * scaleX) + target.left, y = int(source.top * scaleY) + target.top;
    int width = int(sourceWidth * scaleX), height = int(sourceHeight * scaleY);
    auto copy = [&](HDC from, DWORD operation) {
        if (isScaled) {
            StretchBlt(hdc, x, y, width, height, from, source.left, source.top, sourceWidth, sourceHeight,
                       operation);
        } else {
            BitBlt(hdc, x, y, width, height, from, source.left, source.top, operation);
        }
    };

    // Blacken the page where something was drawn, then add the picture.
    COLORREF background = SetBkColor(hdc, RGB(255, 255, 255));
    COLORREF textColor = SetTextColor(hdc, RGB(0, 0, 0));
    if (m_transparentBackground) {
        // For a page value of 0x80, background gives 0x80 & 0xFF = 0x80, and adding black keeps
        // it. Where 0x30 was drawn, 0x80 & 0 = 0, and adding the picture gives 0x30. The order
        // matters, since the AND would also wipe out a picture already added.
        copy(m_maskDC, SRCAND);
        copy(m_hdc, SRCPAINT);
    } else {
        copy(m_hdc, SRCCOPY);
    }
    // The device context belongs to the caller, so it gets its own colours back.
    SetBkColor(hdc, background);
    SetTextColor(hdc, textColor);
}

bool CZGraphPortWndless_OGL::IsPointOpaque(int x, int y) const {
    // The point counts rows from the top, so the clip is flipped to match. Outside the clip
    // nothing counts as opaque; inside, a mask bit of 0, read as black, means drawn.
    if (!m_effectiveClip.ToFlipped(m_height).Contains(x, y)) return false;
    return !m_transparentBackground || GetPixel(m_maskDC, x, y) == RGB(0, 0, 0);
}

// ---- In a bitmap of its own

CZGraphPortMem_OGL::~CZGraphPortMem_OGL() {
    Close();
}

int CZGraphPortMem_OGL::Init(int width, int height, IZGraphPort3D* softwareShare,
                             CZGraphicsSettings& settings, int mostRows) {
    Close();
    m_stripHeight = std::min(height, mostRows);
    m_hdc = CreateCompatibleDC(nullptr);
    HBITMAP bitmap = m_hdc ? CreateBitmap(width, m_stripHeight, UINT(GetDeviceCaps(m_hdc, PLANES)),
                                          UINT(GetDeviceCaps(m_hdc, BITSPIXEL)), nullptr)
                           : nullptr;
    if (bitmap) {
        // m_previousBitmap also records that a bitmap of ours is selected, which Close goes by. If
        // selecting fails, no member knows the bitmap, so it is deleted at once.
        m_previousBitmap = SelectObject(m_hdc, bitmap);
        if (!m_previousBitmap) DeleteObject(bitmap);
    }
    int status = kZFailed;
    if (m_previousBitmap && SetPixelFormat({}, settings) && !m_hardwareAccelerated) {
        status = CreateContext(softwareShare);
    }
    if (!ZFailed(status)) {
        // The port takes the size of the whole picture, though the bitmap has only m_stripHeight
        // rows.
        SetSurfaceSize(width, height);
        status = InitCapabilities(settings, 0);
    }
    // OpenGL silently draws nothing beyond its largest viewport.
    int largest[2] = {};
    if (!ZFailed(status)) glGetIntegerv(GL_MAX_VIEWPORT_DIMS, largest);
    if (ZFailed(status) || width > largest[0] || height > largest[1]) {
        Close();
        return kZFailed;
    }
    m_capabilities |= 1u << kZPortIsMemoryPort;
    return kZDone;
}

void CZGraphPortMem_OGL::Close() {
    CZGraphPort_OGL::Close();
    // Selecting the previous bitmap hands back ours, which is then free to be deleted.
    if (m_previousBitmap) DeleteObject(SelectObject(m_hdc, m_previousBitmap));
    if (m_hdc) DeleteDC(m_hdc);
    m_previousBitmap = nullptr;
    m_hdc = nullptr;
}

void CZGraphPortMem_OGL::GetStrip(CZRect* rect) const {
    *rect = {0, m_stripBottom, m_width, std::min(m_stripHeight, m_height - m_stripBottom)};
}

bool CZGraphPortMem_OGL::SelectNextStrip() {
    // With 2500 rows in strips of 1000, the strips start at 0, 1000 and 2000. At 2000 only 500
    // rows are left, so the result is false and the port is back at the first strip. Draw first,
    // then call this, and repeat while it returns true.
    const bool isLast = m_height - m_stripBottom <= m_stripHeight;
    m_stripBottom = isLast ? 0 : m_stripBottom + m_stripHeight;
    // Move the picture down, so that the strip lies on the surface.
    glViewport(0, -m_stripBottom, m_width, m_height);
    return !isLast;
}

int CZGraphPortMem_OGL::Resize(int width, int height) {
    return width == m_width && height == m_height ? kZNothingToDo : kZFailed;
}

void CZGraphPortMem_OGL::Clear(int offscreenKind, bool clearDepth) {
    // Other offscreen kinds are ignored here, and the drawing goes to whatever is bound already.
    if (offscreenKind == kZOffscreenPlain) BeginOffscreenFrame(offscreenKind, m_width, m_height);
    ClearArea({0, 0, m_width, m_height}, clearDepth);
}

int CZGraphPortMem_OGL::EndFrame(bool present) {
    // A plain offscreen buffer stays current after the frame, so that ReadPixels still finds the
    // picture in it.
    glFlush();
    return kZDone;
}
