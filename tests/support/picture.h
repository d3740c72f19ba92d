// Pictures for comparisons in tests: the pixels of a port, a bitmap or a file.
//
// When a comparison fails, call SavePng and look at the file.
#pragma once

#include <cstdint>
#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "platform/types.h"

class IZGraphPort3D;

struct CZPixel {
    int r = 0;
    int g = 0;
    int b = 0;
    int a = 255;
};

void PrintTo(const CZPixel& pixel, std::ostream* out);

class CZPicture {
public:
    CZPicture() = default;
    CZPicture(int width, int height);  // black

    // The contents of a port, which must be current.
    static CZPicture FromPort(IZGraphPort3D* port);
    // The upper left part of a device context's surface.
    static CZPicture FromDC(HDC context, int width, int height);
    // Four bytes per pixel; the first row is the top or the bottom one.
    static CZPicture FromPixels(const uint8_t* rgba, int width, int height, bool bottomUp);
    // Empty if the file can't be read.
    static CZPicture FromPng(const std::string& path);

    int GetWidth() const { return m_width; }
    int GetHeight() const { return m_height; }
    // Positions count from the upper left corner. Pixels outside are black.
    CZPixel At(int x, int y) const;
    void Set(int x, int y, const CZPixel& pixel);

    // The number of pixels whose colour is within the tolerance.
    int Count(const CZPixel& color, int tolerance = 2) const;
    // The share of pixels (0 to 1) in which two pictures of one size differ by more than the tolerance.
    double Difference(const CZPicture& other, int tolerance = 2) const;

    bool SavePng(const std::string& path) const;

private:
    int m_width = 0;
    int m_height = 0;
    std::vector<uint8_t> m_rgba;  // top row first
};

// Whether all channels except alpha are within the tolerance:
//
//     EXPECT_TRUE(IsNear(picture.At(1, 1), {255, 0, 0}));
testing::AssertionResult IsNear(const CZPixel& actual, const CZPixel& expected, int tolerance = 2);
