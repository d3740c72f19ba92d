#include "support/picture.h"

#include <cstdlib>
#include <cstring>
#include <png.h>

#include "platform/gdi.h"
#include "render_gl/graph_port.h"

namespace {

bool IsWithin(const CZPixel& a, const CZPixel& b, int tolerance) {
    return std::abs(a.r - b.r) <= tolerance && std::abs(a.g - b.g) <= tolerance &&
           std::abs(a.b - b.b) <= tolerance;
}

}  // namespace

void PrintTo(const CZPixel& pixel, std::ostream* out) {
    *out << "(" << pixel.r << ", " << pixel.g << ", " << pixel.b << ", " << pixel.a << ")";
}

CZPicture::CZPicture(int width, int height)
    : m_width(width), m_height(height), m_rgba(size_t(width) * height * 4) {
    for (size_t i = 3; i < m_rgba.size(); i += 4) m_rgba[i] = 255;
}

CZPicture CZPicture::FromPort(IZGraphPort3D* port) {
    int width = port->GetWidth(), height = port->GetHeight();
    std::vector<uint8_t> pixels(size_t(width) * height * 4);
    port->ReadPixels(0, 0, width, height, 3, kZComponentUByte, pixels.data(), pixels.size());
    return FromPixels(pixels.data(), width, height, true);
}

CZPicture CZPicture::FromDC(HDC context, int width, int height) {
    CZPicture picture(width, height);
    for (int y = 0; y < height; y++) {
        for (int x = 0; x < width; x++) {
            COLORREF color = GetPixel(context, x, y);
            if (color == CLR_INVALID) color = 0;
            picture.Set(x, y, {GetRValue(color), GetGValue(color), GetBValue(color)});
        }
    }
    return picture;
}

CZPicture CZPicture::FromPixels(const uint8_t* rgba, int width, int height, bool bottomUp) {
    CZPicture picture(width, height);
    size_t stride = size_t(width) * 4;
    for (int y = 0; y < height; y++) {
        int row = bottomUp ? height - 1 - y : y;
        std::memcpy(&picture.m_rgba[stride * y], rgba + stride * row, stride);
    }
    return picture;
}

CZPicture CZPicture::FromPng(const std::string& path) {
    png_image image = {};
    image.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_file(&image, path.c_str())) return {};
    image.format = PNG_FORMAT_RGBA;
    CZPicture picture(int(image.width), int(image.height));
    bool read = png_image_finish_read(&image, nullptr, picture.m_rgba.data(), 0, nullptr);
    png_image_free(&image);
    return read ? picture : CZPicture();
}

bool CZPicture::SavePng(const std::string& path) const {
    png_image image = {};
    image.version = PNG_IMAGE_VERSION;
    image.width = png_uint_32(m_width);
    image.height = png_uint_32(m_height);
    image.format = PNG_FORMAT_RGBA;
    return png_image_write_to_file(&image, path.c_str(), 0, m_rgba.data(), 0, nullptr);
}

CZPixel CZPicture::At(int x, int y) const {
    if (x < 0 || y < 0 || x >= m_width || y >= m_height) return {0, 0, 0, 0};
    const uint8_t* p = &m_rgba[(size_t(y) * m_width + x) * 4];
    return {p[0], p[1], p[2], p[3]};
}

void CZPicture::Set(int x, int y, const CZPixel& pixel) {
    if (x < 0 || y < 0 || x >= m_width || y >= m_height) return;
    uint8_t* p = &m_rgba[(size_t(y) * m_width + x) * 4];
    p[0] = uint8_t(pixel.r);
    p[1] = uint8_t(pixel.g);
    p[2] = uint8_t(pixel.b);
    p[3] = uint8_t(pixel.a);
}

int CZPicture::Count(const CZPixel& color, int tolerance) const {
    int count = 0;
    for (int y = 0; y < m_height; y++) {
        for (int x = 0; x < m_width; x++) count += IsWithin(At(x, y), color, tolerance);
    }
    return count;
}

double CZPicture::Difference(const CZPicture& other, int tolerance) const {
    if (m_width != other.m_width || m_height != other.m_height) return 1;
    if (m_rgba.empty()) return 0;
    size_t different = 0;
    for (int y = 0; y < m_height; y++) {
        for (int x = 0; x < m_width; x++) different += !IsWithin(At(x, y), other.At(x, y), tolerance);
    }
    return double(different) / (double(m_width) * m_height);
}

testing::AssertionResult IsNear(const CZPixel& actual, const CZPixel& expected, int tolerance) {
    if (IsWithin(actual, expected, tolerance)) return testing::AssertionSuccess();
    return testing::AssertionFailure()
           << testing::PrintToString(actual) << " instead of " << testing::PrintToString(expected);
}
