// The settings of a dimensioned drawing: its size, fonts, colours and number format, and the measurements
// drawn over the picture.
//
// A measurement is a stack of dimension chains that run along a direction. Each chain is a row of segments,
// drawn as lines between ticks with their lengths beside them. The stacks on the four sides need margins,
// which GetLayout takes off the drawing's area.
#pragma once

#include <vector>

#include "core/color.h"
#include "core/engine_string.h"
#include "core/vectors.h"

class IZGraphPort3D;

// A row of segments. One without a length marks a point.
class CZDimensionChain {
public:
    struct Segment {
        float start = 0;  // drawing units along the direction of the measurement
        float length = 0;
    };

    // Pairs of numbers: start and length.
    void Parse(const char* text);

    std::vector<Segment> segments;
    bool hasPointMark = false;
};

enum EZDimensionSide : int {
    kZDimensionLeft = 0,
    kZDimensionTop = 1,
    kZDimensionRight = 2,
    kZDimensionBottom = 3,
};

// One stack of chains.
class CZMeasurementRecord {
public:
    // A header ("S 0 -500 1 0 0 1": side, place, direction, two flags) and a "string=" for each chain.
    void Parse(const char* text);

    float x = 0;  // drawing units in the view plane, from the origin of the world
    float y = 0;
    CZVector2 direction{0, 0};
    bool positiveSide = true;     // the chains lie to the left of the direction
    bool textOrientation = true;  // texts read along the direction, not against it
    int side = kZDimensionLeft;
    std::vector<CZDimensionChain> chains;

private:
    void ParseHeader(const char* text);
};

class CZMeasurementSettings {
public:
    // Spacing and height in points.
    void SetSpacing(float stringSpacing, float stringHeight, const CZColor& lineColor,
                    const CZColor& tickColor);
    // Null texts count as empty. The format scale is the number of drawing units to a displayed one.
    void SetText(const char* fontName, int fontHeight, const CZColor& fontColor, const char* fractionStyle,
                 float formatScale, const char* unitSuffix);
    void SetImageSize(int newWidth, int newHeight, float resolution);  // resolution in dots per inch
    // One stack for each "stack=" of the text.
    void SetMeasurements(const char* text);

    // The drawing's part of the image, in pixels. Each side of it has at least one.
    void GetLayout(int* imageWidth, int* imageHeight, CZVector2* areaOrigin, CZVector2* areaSize) const;
    // Needs both matrices at identity.
    void Draw(IZGraphPort3D* port) const;

    std::vector<CZMeasurementRecord> measurements;
    int width = 1000;
    int height = 750;
    float pixelsPerPoint = 100.0f / 72;
    CZString fontName = "Arial";
    int fontHeight = 6;
    CZColor fontColor{0, 0, 0, 1};
    float formatScale = 80;
    CZString fractionStyle = "M.0";
    CZString unitSuffix;
    float stringHeight = 12;
    float stringSpacing = 14;
    CZColor lineColor{0, 0, 0, 1};
    CZColor tickColor{0, 0, 0, 1};

    // The position of the drawing in the image, set when the drawing is framed.
    float scale = 1;         // pixels to a drawing unit
    CZVector2 origin{0, 0};  // of the world, in pixels from the middle of the image
};

// A number format is a letter, a point and a digit: "M.2" has two decimals, "I.3" fractions down to eighths.
// Anything else is replaced by the nearest valid format, and the result is false.
bool ZNormalizeFractionStyle(const char* text, CZString* style);
