// Pictures as tests look at them: pixels of a port, a bitmap or a file, compared with what must be there.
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

    // What the port has drawn; the port must be current.
    static CZPicture FromPort(IZGraphPort3D* port);
    // A rectangle of what a device context draws on.
    static CZPicture FromDC(HDC context, int width, int height);
    // Four bytes a pixel, bottom row first or top row first.
    static CZPicture FromPixels(const uint8_t* rgba, int width, int height, bool bottomUp);
    // Empty when there is no such PNG file.
    static CZPicture FromPng(const std::string& path);

    int GetWidth() const { return m_width; }
    int GetHeight() const { return m_height; }
    // Positions count from the top left corner; black outside.
    CZPixel At(int x, int y) const;
    void Set(int x, int y, const CZPixel& pixel);

    // How many pixels are within the tolerance of a colour.
    int Count(const CZPixel& color, int tolerance = 2) const;
    // The share of pixels (0 to 1) in which two pictures of one size differ by more than the tolerance.
    double Difference(const CZPicture& other, int tolerance = 2) const;

    bool SavePng(const std::string& path) const;

private:
    int m_width = 0;
    int m_height = 0;
    std::vector<uint8_t> m_rgba;  // top row first
};

// Whether every channel but alpha is within the tolerance: EXPECT_TRUE(IsNear(picture.At(1, 1), {255, 0,
// 0})).
testing::AssertionResult IsNear(const CZPixel& actual, const CZPixel& expected, int tolerance = 2);
