/*
 * Draws through GDI calls into small memory bitmaps and compares the resulting pixels with values
 * worked out by hand. Most tests put a bitmap and its context into a Canvas, draw into it and read
 * it back with Row, GetPixel or GetDIBits, or straight from the bitmap's memory. The fixture
 * counts GDI objects and contexts before and after each test, so a leaked handle fails the test
 * that leaked it. The last test attaches a hook to a context and checks in which order drawing,
 * reading and selecting call it.
 */
#include "platform/gdi.h"

#include <cstring>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <vector>

#include "platform/gdi_object.h"
#include "platform/surface_hook.h"

using testing::Each;
using testing::ElementsAre;

namespace {

constexpr COLORREF kWhite = RGB(255, 255, 255);
constexpr COLORREF kRed = RGB(255, 0, 0);
constexpr COLORREF kGreen = RGB(0, 255, 0);
constexpr COLORREF kBlue = RGB(0, 0, 255);

// A positive height means that the bottom row comes first in memory, a negative one that the top
// row does. The fields left at zero describe uncompressed pixels.
BITMAPINFO Header(int width, int height, int bits) {
    BITMAPINFO info = {};
    info.bmiHeader.biSize = sizeof(BITMAPINFOHEADER);
    info.bmiHeader.biWidth = width;
    info.bmiHeader.biHeight = height;
    info.bmiHeader.biPlanes = 1;
    info.bmiHeader.biBitCount = WORD(bits);
    return info;
}

// A memory context with its own bitmap.
class Canvas {
public:
    Canvas(int width, int height, int bits = 32) : m_width(width), m_height(height) {
        dc = CreateCompatibleDC(nullptr);
        BITMAPINFO info = Header(width, height, bits);
        bitmap = CreateDIBSection(dc, &info, DIB_RGB_COLORS, &memory);
        // SelectObject returns the bitmap that the new context came with. It is kept because the
        // destructor must put it back before it can delete its own bitmap.
        m_previous = SelectObject(dc, bitmap);
    }
    ~Canvas() {
        SelectObject(dc, m_previous);
        DeleteObject(bitmap);
        DeleteDC(dc);
    }

    // Row 0 is the top of the picture, although it is the last row in memory here, as the
    // constructor is given positive heights.
    std::vector<COLORREF> Row(int y) const {
        std::vector<COLORREF> row;
        for (int x = 0; x < m_width; x++) row.push_back(GetPixel(dc, x, y));
        return row;
    }
    void Fill(RECT rect, COLORREF color) {
        HBRUSH brush = CreateSolidBrush(color);
        FillRect(dc, &rect, brush);
        DeleteObject(brush);
    }
    // The right and bottom edges of a rectangle are not filled, so the width and height themselves
    // serve as its far corner.
    void Fill(COLORREF color) { Fill({0, 0, m_width, m_height}, color); }

    HDC dc;
    HBITMAP bitmap;
    void* memory = nullptr;

private:
    int m_width;
    int m_height;
    HGDIOBJ m_previous;
};

// Each test must free its objects and device contexts.
class GdiTest : public testing::Test {
protected:
    // This runs after the test body has returned, so each local Canvas has already freed its
    // handles.
    void TearDown() override {
        EXPECT_EQ(CountGdiObjects(), m_objects);
        EXPECT_EQ(CountDeviceContexts(), m_contexts);
    }
    // These initialisers run when the fixture is constructed, before the test body creates
    // anything.
    int m_objects = CountGdiObjects();
    int m_contexts = CountDeviceContexts();
};

TEST_F(GdiTest, TheSignOfTheHeightOrdersTheRows) {
    for (int height : {2, -2}) {
        HDC dc = CreateCompatibleDC(nullptr);
        BITMAPINFO info = Header(1, height, 32);
        void* memory;
        HBITMAP bitmap = CreateDIBSection(dc, &info, DIB_RGB_COLORS, &memory);
        HGDIOBJ previous = SelectObject(dc, bitmap);
        // Pixels in memory have red in the high byte and blue in the low one, while a COLORREF has
        // them the other way round. The first value is therefore red and the second blue. With a
        // height of 2 red is the bottom row, with -2 it is the top one.
        uint32_t pixels[] = {0x00FF0000, 0x000000FF};
        std::memcpy(memory, pixels, sizeof pixels);
        EXPECT_EQ(GetPixel(dc, 0, 0), height > 0 ? kBlue : kRed);
        EXPECT_EQ(GetPixel(dc, 0, 1), height > 0 ? kRed : kBlue);
        EXPECT_EQ(GetPixel(dc, 0, 2), CLR_INVALID);
        EXPECT_EQ(SelectObject(dc, previous), bitmap);
        DeleteObject(bitmap);
        DeleteDC(dc);
    }
}

TEST_F(GdiTest, BitmapsHaveTheDepthOfTheirContext) {
    HDC screen = GetDC(nullptr);
    EXPECT_EQ(GetDeviceCaps(screen, PLANES), 1);
    EXPECT_EQ(GetDeviceCaps(screen, BITSPIXEL), 32);
    HDC dc = CreateCompatibleDC(screen);
    // With a bit count of zero and no buffer, GetDIBits copies no pixels but fills in the header
    // from the bitmap. The caller can then read the depth, and the return value is the height of
    // 7.
    auto depth = [&](HBITMAP bitmap) {
        BITMAPINFO info = Header(0, 0, 0);
        EXPECT_EQ(GetDIBits(dc, bitmap, 0, 0, nullptr, &info, DIB_RGB_COLORS), 7);
        EXPECT_EQ(info.bmiHeader.biWidth, 5);
        return info.bmiHeader.biBitCount;
    };
    HBITMAP color = CreateCompatibleBitmap(dc, 5, 7);
    EXPECT_EQ(depth(color), 32);
    HBITMAP mask = CreateBitmap(5, 7, 1, 1, nullptr);
    HGDIOBJ previous = SelectObject(dc, mask);
    // The same call gave 32 bits above. It gives 1 bit now because the context has a mask of that
    // depth selected.
    HBITMAP otherMask = CreateCompatibleBitmap(dc, 5, 7);
    EXPECT_EQ(depth(otherMask), 1);

    // A bitmap can only be selected into one context at a time.
    HDC second = CreateCompatibleDC(nullptr);
    EXPECT_EQ(SelectObject(second, mask), nullptr);
    SelectObject(dc, previous);
    EXPECT_NE(SelectObject(second, mask), nullptr);
    // The mask is still selected here. Deleting the context lets go of it, so that DeleteObject
    // succeeds below.
    DeleteDC(second);

    for (HBITMAP bitmap : {color, mask, otherMask}) EXPECT_TRUE(DeleteObject(bitmap));
    EXPECT_FALSE(DeleteObject(color));
    EXPECT_EQ(SelectObject(dc, color), nullptr);
    DeleteDC(dc);
    ReleaseDC(nullptr, screen);
}

TEST_F(GdiTest, AbsurdSizesFail) {
    // The last pair has 2^32 pixels, a product that becomes 0 in 32 bits, so a size computed that
    // way would look harmless.
    for (auto [width, height] : {std::pair{0, 5}, {5, -1}, {0x7FFFFFFF, 0x7FFFFFFF}, {65536, 65536}}) {
        EXPECT_EQ(CreateBitmap(width, height, 1, 32, nullptr), nullptr) << width;
    }
    // The pointer starts with a value other than null, so the check below proves that the failing
    // call cleared it.
    void* memory = &memory;
    // At 4 bytes per pixel a row needs 0x100000004 bytes, of which 32 bits would keep only 4.
    BITMAPINFO info = Header(0x40000001, 4, 32);
    EXPECT_EQ(CreateDIBSection(nullptr, &info, DIB_RGB_COLORS, &memory), nullptr);
    EXPECT_EQ(memory, nullptr);
    // INT32_MIN has no positive counterpart in an int, so the number of rows can't be had by
    // changing its sign.
    info = Header(4, INT32_MIN, 32);
    EXPECT_EQ(CreateDIBSection(nullptr, &info, DIB_RGB_COLORS, &memory), nullptr);
}

// A page shows through where a picture has its key colour.
TEST_F(GdiTest, AMaskMakesTheKeyColourTransparent) {
    Canvas picture(4, 1), mask(4, 1, 1), page(8, 2);
    picture.Fill(kBlue);
    picture.Fill({1, 0, 2, 1}, kRed);

    SetBkColor(picture.dc, kBlue);
    // Copying colours to a bitmap of 1 bit turns pixels of the source's background colour white
    // and all others black. Blue is the background here, so only the red pixel in column 1 becomes
    // black.
    BitBlt(mask.dc, 0, 0, 4, 1, picture.dc, 0, 0, SRCCOPY);
    EXPECT_THAT(mask.Row(0), ElementsAre(kWhite, 0, kWhite, kWhite));

    // Make the key colour black in the picture.
    EXPECT_EQ(SetBkColor(picture.dc, 0), kBlue);
    // Copying from 1 bit to colours works the other way: black bits take the text colour of the
    // target and white bits its background colour. With these two settings the mask arrives
    // inverted, so SRCAND keeps column 1 and blackens the rest.
    EXPECT_EQ(SetTextColor(picture.dc, kWhite), 0u);
    BitBlt(picture.dc, 0, 0, 4, 1, mask.dc, 0, 0, SRCAND);
    EXPECT_THAT(picture.Row(0), ElementsAre(0, kRed, 0, 0));

    // Draw at twice the size: the mask blackens the pixels of the page that the picture will cover, and the
    // picture is added to them.
    page.Fill(kGreen);
    // The page still has its default colours, black text on white, so the mask arrives unchanged.
    // Source column 1 covers columns 2 and 3, which become black, and SRCPAINT can then put red
    // there without mixing in green.
    StretchBlt(page.dc, 0, 0, 8, 2, mask.dc, 0, 0, 4, 1, SRCAND);
    StretchBlt(page.dc, 0, 0, 8, 2, picture.dc, 0, 0, 4, 1, SRCPAINT);
    EXPECT_THAT(page.Row(1), ElementsAre(kGreen, kGreen, kRed, kRed, kGreen, kGreen, kGreen, kGreen));
}

TEST_F(GdiTest, CopiesStayInsideBothBitmapsAndMayOverlap) {
    Canvas canvas(5, 1), other(2, 1);
    for (int i = 0; i < 5; i++) canvas.Fill({i, 0, i + 1, 1}, COLORREF(i + 1));
    // Source and target overlap by three pixels. Copying from left to right in place would read
    // pixels already overwritten and spread the 1 over the whole row.
    EXPECT_TRUE(BitBlt(canvas.dc, 1, 0, 4, 1, canvas.dc, 0, 0, SRCCOPY));
    EXPECT_THAT(canvas.Row(0), ElementsAre(1, 1, 2, 3, 4));

    other.Fill(9);
    // Target column 0 takes source column 1, and row 0 takes row 0. No other pair of pixels lies
    // inside both bitmaps, so one pixel changes.
    EXPECT_TRUE(BitBlt(canvas.dc, -1, -1, 10, 10, other.dc, 0, -1, SRCCOPY));
    EXPECT_THAT(canvas.Row(0), ElementsAre(9, 1, 2, 3, 4));
    // Column 3 would come from source column -1 and keeps its value, while column 4 comes from
    // source column 0.
    EXPECT_TRUE(BitBlt(canvas.dc, 3, 0, 2, 1, other.dc, -1, 0, SRCCOPY));
    EXPECT_THAT(canvas.Row(0), ElementsAre(9, 1, 2, 3, 9));
    EXPECT_FALSE(BitBlt(canvas.dc, 0, 0, 1, 1, nullptr, 0, 0, SRCCOPY));
    EXPECT_FALSE(StretchBlt(canvas.dc, INT32_MIN, 0, INT32_MAX, 1, other.dc, 0, 0, INT32_MAX, 1, SRCCOPY));
}

TEST_F(GdiTest, StretchesPixelsOfEveryDepth) {
    // The bottom row comes first in memory. The picture shows blue and green above red and white.
    std::vector<BYTE> rows24 = {0, 0, 255, 255, 255, 255, 0, 0, 255, 0, 0, 0, 255, 0, 0, 0};
    std::vector<BYTE> rows32 = {0, 0, 255, 1, 255, 255, 255, 2, 255, 0, 0, 3, 0, 255, 0, 4};
    // Each row is padded to a multiple of 4 bytes, so two pixels of 1 byte are followed by two
    // unused bytes. The values are indices into the palette below.
    std::vector<BYTE> rows8 = {7, 255, 0, 0, 8, 9, 0, 0};
    // BITMAPINFO has room for one colour only, so this struct places all 256 directly behind the
    // header, where a picture of 8 bits has them.
    struct Palette {
        BITMAPINFOHEADER header;
        RGBQUAD colors[256];
    } palette = {Header(2, 2, 8).bmiHeader, {}};
    // An RGBQUAD starts with blue, then green, then red.
    palette.colors[7] = {0, 0, 255, 0};
    palette.colors[255] = {255, 255, 255, 0};
    palette.colors[8] = {255, 0, 0, 0};
    palette.colors[9] = {0, 255, 0, 0};

    BITMAPINFO info24 = Header(2, 2, 24), info32 = Header(2, 2, 32);
    struct {
        const BITMAPINFO* info;
        const std::vector<BYTE>& rows;
    } cases[] = {{&info24, rows24}, {&info32, rows32}, {reinterpret_cast<BITMAPINFO*>(&palette), rows8}};
    for (const auto& c : cases) {
        for (int depth : {24, 32}) {
            SCOPED_TRACE(testing::Message() << c.info->bmiHeader.biBitCount << " to " << depth);
            Canvas canvas(4, 4, depth);
            // The result counts the rows of the source, not the four rows drawn.
            EXPECT_EQ(StretchDIBits(canvas.dc, 0, 0, 4, 4, 0, 0, 2, 2, c.rows.data(), c.info, DIB_RGB_COLORS,
                                    SRCCOPY),
                      2);
            EXPECT_THAT(canvas.Row(1), ElementsAre(kBlue, kBlue, kGreen, kGreen));
            EXPECT_THAT(canvas.Row(2), ElementsAre(kRed, kRed, kWhite, kWhite));

            // Draw one pixel of the row that comes first in memory.
            StretchDIBits(canvas.dc, 0, 0, 4, 4, 0, 0, 1, 1, c.rows.data(), c.info, DIB_RGB_COLORS, SRCCOPY);
            // The source position counts from the bottom left of such a picture, so 0, 0 is the
            // red pixel.
            EXPECT_THAT(canvas.Row(0), Each(kRed));
        }
    }
    EXPECT_EQ(StretchDIBits(nullptr, 0, 0, 1, 1, 0, 0, 1, 1, rows32.data(), &info32, 0, SRCCOPY), 0);
}

TEST_F(GdiTest, HalftoneAveragesAndTheDefaultTakesTheNearest) {
    // All four bytes of a pixel have the value of its column: 0, 30, 60, 90, 120 or 150.
    std::vector<BYTE> pixels(6 * 2 * 4);
    for (size_t i = 0; i < pixels.size(); i++) pixels[i] = BYTE(i / 4 % 6 * 30);
    BITMAPINFO info = Header(6, 2, 32);
    // Mode 0 leaves the default in place. For a width of 3, the nearest pixels are columns 1, 3
    // and 5 (30, 90, 150), while averaging pairs gives 15, 75 and 135. For a width of 4, each
    // result covers 1.5 columns, so the first is (0 + 30 / 2) / 1.5 = 10.
    struct {
        int mode, width;
        std::vector<uint32_t> expected;
    } cases[] = {{0, 2, {0x1E1E1E1E, 0x78787878}},
                 {HALFTONE, 2, {0x1E1E1E1E, 0x78787878}},
                 {0, 3, {0x1E1E1E1E, 0x5A5A5A5A, 0x96969696}},
                 {HALFTONE, 3, {0x0F0F0F0F, 0x4B4B4B4B, 0x87878787}},
                 {HALFTONE, 4, {0x0A0A0A0A, 0x32323232, 0x64646464, 0x8C8C8C8C}}};
    for (const auto& c : cases) {
        Canvas canvas(c.width, 1);
        if (c.mode) SetStretchBltMode(canvas.dc, c.mode);
        StretchDIBits(canvas.dc, 0, 0, c.width, 1, 0, 0, 6, 2, pixels.data(), &info, DIB_RGB_COLORS, SRCCOPY);
        std::vector<uint32_t> result(size_t(c.width));
        // The memory is read directly because a COLORREF doesn't hold the fourth byte, which must
        // be scaled like the colours.
        std::memcpy(result.data(), canvas.memory, result.size() * 4);
        EXPECT_EQ(result, c.expected) << c.mode << " " << c.width;
    }
}

TEST_F(GdiTest, BitsComeOutAsAskedFor) {
    Canvas canvas(3, 2);
    canvas.Fill({0, 0, 3, 1}, RGB(10, 10, 10));
    canvas.Fill({0, 1, 3, 2}, kRed);
    struct {
        int bits;
        DWORD size;
        std::vector<BYTE> firstPixel;
    } cases[] = {{8, 8, {77}}, {24, 24, {0, 0, 255}}, {32, 24, {0, 0, 255, 0}}};
    for (const auto& c : cases) {
        BITMAPINFO info = Header(99, 99, c.bits);
        // This call replaces the wrong size of 99 x 99 with the real one but keeps the requested
        // depth. The buffer size follows from both: 3 pixels of 24 bits take 9 bytes, padded to
        // 12, and two rows take 24.
        EXPECT_EQ(GetDIBits(canvas.dc, canvas.bitmap, 0, 0, nullptr, &info, DIB_RGB_COLORS), 2);
        ASSERT_EQ(info.bmiHeader.biSizeImage, c.size);
        std::vector<BYTE> bits(c.size);
        // Nine rows are requested, but the bitmap and the buffer hold two, so just two may be
        // written.
        EXPECT_EQ(GetDIBits(canvas.dc, canvas.bitmap, 0, 9, bits.data(), &info, DIB_RGB_COLORS), 2);
        EXPECT_EQ(std::vector(bits.begin(), bits.begin() + long(c.firstPixel.size())), c.firstPixel);
        // The second half of the buffer is the top row, whose grey is 10 at each depth.
        EXPECT_EQ(bits[c.size / 2], 10);

        // If the header has another size than the bitmap, the size of the buffer is unknown.
        info.bmiHeader.biWidth = 4;
        EXPECT_EQ(GetDIBits(canvas.dc, canvas.bitmap, 0, 2, bits.data(), &info, DIB_RGB_COLORS), 0);
    }
}

TEST_F(GdiTest, ShapesLeaveOutTheirFarEdges) {
    Canvas canvas(6, 6);
    HPEN pen = CreatePen(PS_SOLID, 0, kRed);
    HBRUSH brush = CreateSolidBrush(GetSysColor(COLOR_WINDOW));
    HGDIOBJ oldPen = SelectObject(canvas.dc, pen);
    HGDIOBJ oldBrush = SelectObject(canvas.dc, brush);
    EXPECT_TRUE(Rectangle(canvas.dc, 0, 0, 5, 5));
    EXPECT_THAT(canvas.Row(0), ElementsAre(kRed, kRed, kRed, kRed, kRed, 0));
    EXPECT_THAT(canvas.Row(2), ElementsAre(kRed, kWhite, kWhite, kWhite, kRed, 0));
    EXPECT_THAT(canvas.Row(5), Each(0));

    canvas.Fill(0);
    MoveToEx(canvas.dc, 0, 0, nullptr);
    EXPECT_TRUE(LineTo(canvas.dc, 5, 5));
    for (int i = 0; i < 6; i++) EXPECT_EQ(GetPixel(canvas.dc, i, i), i < 5 ? kRed : 0u) << i;
    // The first line left out its end at 5, 5 but moved the position there. This line starts with
    // that pixel and leaves out 0, 5.
    EXPECT_TRUE(LineTo(canvas.dc, 0, 5));
    EXPECT_THAT(canvas.Row(5), ElementsAre(0, kRed, kRed, kRed, kRed, kRed));

    // Lines that start far outside of the bitmap are drawn correctly inside of it.
    for (int from : {-100000000, 100000000}) {
        canvas.Fill(0);
        MoveToEx(canvas.dc, from, 2, nullptr);
        EXPECT_TRUE(LineTo(canvas.dc, 3, 2));
        EXPECT_EQ(GetPixel(canvas.dc, from < 0 ? 0 : 5, 2), kRed);
        // The end of the line stays unpainted from either side.
        EXPECT_EQ(GetPixel(canvas.dc, 3, 2), 0u);
    }
    EXPECT_FALSE(LineTo(canvas.dc, INT32_MAX, 2));

    EXPECT_EQ(SelectObject(canvas.dc, oldPen), pen);
    EXPECT_EQ(SelectObject(canvas.dc, oldBrush), brush);
    DeleteObject(pen);
    DeleteObject(brush);
}

// Keeps the current pixel outside of the bitmap, as an OpenGL surface does.
class MirrorHook : public CZSurfaceHook {
public:
    MirrorHook(HDC dc, std::string* calls) : m_dc(dc), m_calls(calls) {}
    void BeforeAccess() override {
        *m_calls += 'b';
        // The pixels are looked up on every call, since the context may have another bitmap
        // selected by then.
        CZSurfacePixels pixels;
        ASSERT_TRUE(GetSurfacePixels(m_dc, &pixels));
        std::memcpy(pixels.topRow, &mirror, 4);
    }
    void AfterWrite() override {
        *m_calls += 'w';
        CZSurfacePixels pixels;
        ASSERT_TRUE(GetSurfacePixels(m_dc, &pixels));
        std::memcpy(&mirror, pixels.topRow, 4);
    }
    void BitmapChanged() override { *m_calls += 'c'; }
    // The bitmap is created without this red, so reading it proves that the hook ran first.
    uint32_t mirror = 0x00FF0000;

private:
    HDC m_dc;
    std::string* m_calls;
};

TEST_F(GdiTest, AHookSeesEveryAccess) {
    std::string calls;
    // Clearing the record makes each check cover only the calls since the previous one.
    auto expect = [&](const char* expected) {
        EXPECT_EQ(calls, expected);
        calls.clear();
    };
    HDC dc = CreateCompatibleDC(nullptr);
    HBITMAP bitmap = CreateBitmap(1, 1, 1, 32, nullptr);
    HBITMAP larger = CreateBitmap(2, 2, 1, 32, nullptr);
    HGDIOBJ previous = SelectObject(dc, bitmap);
    auto owned = std::make_unique<MirrorHook>(dc, &calls);
    // The context takes over the hook, and this pointer only serves to reach its mirror while the
    // hook is attached.
    MirrorHook* hook = owned.get();
    EXPECT_TRUE(SetSurfaceHook(dc, std::move(owned)));
    EXPECT_EQ(GetSurfaceHook(dc), hook);

    EXPECT_EQ(GetPixel(dc, 0, 0), kRed);
    expect("b");
    RECT all{0, 0, 1, 1};
    HBRUSH brush = CreateSolidBrush(kGreen);
    FillRect(dc, &all, brush);
    // Pixels are fetched before the fill too, as drawing may leave some of them as they were.
    expect("bw");
    EXPECT_EQ(hook->mirror, 0x0000FF00u);

    // Reading the bitmap without its context also fetches the pixels of the surface.
    hook->mirror = 0x000000FF;
    uint32_t pixel = 0;
    BITMAPINFO info = Header(1, 1, 32);
    GetDIBits(dc, bitmap, 0, 1, &pixel, &info, DIB_RGB_COLORS);
    EXPECT_EQ(pixel, 0x000000FFu);
    expect("b");

    // A bitmap gets the last pixels of the surface when it is deselected.
    hook->mirror = 0x00123456;
    SelectObject(dc, larger);
    // The fetch must come before the change of bitmap, or the last pixel would end up in the
    // larger one.
    expect("bc");
    GetDIBits(dc, bitmap, 0, 1, &pixel, &info, DIB_RGB_COLORS);
    EXPECT_EQ(pixel, 0x00123456u);
    expect("");

    SelectObject(dc, previous);
    DeleteDC(dc);
    for (HGDIOBJ object : {HGDIOBJ(bitmap), HGDIOBJ(larger), HGDIOBJ(brush)}) DeleteObject(object);
}

}  // namespace
