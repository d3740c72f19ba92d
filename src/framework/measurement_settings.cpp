/*
 * Turns measurement texts into records, keeps the settings of a dimensioned drawing, and works out
 * how much of the image the dimensions leave for the drawing. A text is taken apart in three
 * stages: SetMeasurements cuts it into stacks, each record cuts its stack into a header and
 * chains, and each chain reads pairs of numbers. GetLayout combines the records with the spacing,
 * font and image size, so all of these must be set before it is called.
 */
#include "framework/measurement_settings.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>

#include "core/string_array.h"
#include "framework/dimension_renderer.h"

namespace {

constexpr float kInchesPerPoint = 1.0f / 72;
constexpr float kSampleValue = 999.3333f;  // as wide as lengths usually get
constexpr int kMargin = 2;                 // pixels around the drawing

// The tokens of a text; none for null.
void SplitTokens(const char* text, CZStringPtrFArray* tokens) {
    tokens->Split(text, " ");
}

}  // namespace

// ---- Measurements as texts

void CZDimensionChain::Parse(const char* text) {
    CZStringPtrFArray tokens;
    SplitTokens(text, &tokens);
    // A last number without a partner is dropped: "0 500 500" gives one segment, with start 0 and
    // length 500.
    for (int i = 0; i + 1 < tokens.GetCount(); i += 2) {
        Segment segment{tokens[i]->ScanFloat(), tokens[i + 1]->ScanFloat()};
        if (segment.length == 0) hasPointMark = true;
        segments.push_back(segment);
    }
}

void CZMeasurementRecord::Parse(const char* text) {
    CZStringPtrFArray parts;
    parts.Split(text, "string=");
    // What comes before the first "string=" is the header; each later part becomes one chain, and
    // their order decides how far from the drawing a chain lies.
    if (parts.GetCount() > 0) ParseHeader(parts[0]->c_str());
    for (int i = 1; i < parts.GetCount(); ++i) chains.emplace_back().Parse(parts[i]->c_str());
}

// A header may stop early. Values that are absent or blank keep their defaults, and coordinates
// are read only when both numbers of a pair are there.
void CZMeasurementRecord::ParseHeader(const char* text) {
    CZStringPtrFArray tokens;
    SplitTokens(text, &tokens);
    int count = tokens.GetCount();
    auto read = [&tokens](int index, float* value) {
        if (tokens[index]->HasText()) *value = tokens[index]->ScanFloat();
    };
    auto readFlag = [&tokens](int index, bool* value) {
        if (tokens[index]->HasText()) *value = atol(tokens[index]->c_str()) > 0;
    };

    // The order of the letters must match EZDimensionSide, because the index becomes the side: "S"
    // is at 3, kZDimensionBottom.
    constexpr char kSides[] = "WNES";
    const char* letter = count > 0 ? strchr(kSides, toupper(uint8_t(tokens[0]->CharAt(0)))) : nullptr;
    // strchr also finds the closing zero of the string, so without the second test a zero
    // character would give side 4.
    if (letter && *letter) side = int(letter - kSides);
    if (count >= 3) {
        read(1, &x);
        read(2, &y);
    }
    if (count >= 5) {
        read(3, &direction.x);
        read(4, &direction.y);
        direction.Normalize();
    }
    if (count >= 6) readFlag(5, &positiveSide);
    if (count >= 7) readFlag(6, &textOrientation);
}

// Repairs letter and digit separately, keeping what is usable: "X.2" becomes "M.2", "I" becomes
// "I.0" and "I.25" becomes "I.2", all with the result false.
bool ZNormalizeFractionStyle(const char* text, CZString* style) {
    int length = ZStrLen(text);
    bool isValid = length == 3;
    char letter = length > 0 ? text[0] : 'M';
    char digit = length > 2 ? text[2] : '0';
    if (letter != 'M' && letter != 'I') {
        letter = 'M';
        isValid = false;
    }
    if (digit < '0' || digit > '9') {
        digit = '0';
        isValid = false;
    }
    style->Printf("%c.%c", letter, digit);
    return isValid;
}

// ---- Settings

void CZMeasurementSettings::SetSpacing(float newSpacing, float newHeight, const CZColor& newLineColor,
                                       const CZColor& newTickColor) {
    stringSpacing = newSpacing;
    stringHeight = newHeight;
    lineColor = newLineColor;
    tickColor = newTickColor;
}

void CZMeasurementSettings::SetText(const char* newFontName, int newFontHeight, const CZColor& newFontColor,
                                    const char* newFractionStyle, float newFormatScale,
                                    const char* newUnitSuffix) {
    fontName = newFontName ? newFontName : "";
    fontHeight = newFontHeight;
    fontColor = newFontColor;
    // The lower limit keeps the scale from being zero or negative.
    formatScale = std::max(1.0f, newFormatScale);
    ZNormalizeFractionStyle(newFractionStyle, &fractionStyle);
    unitSuffix = newUnitSuffix ? newUnitSuffix : "";
}

void CZMeasurementSettings::SetImageSize(int newWidth, int newHeight, float resolution) {
    width = newWidth;
    height = newHeight;
    pixelsPerPoint = resolution * kInchesPerPoint;
}

void CZMeasurementSettings::SetMeasurements(const char* text) {
    measurements.clear();
    CZStringPtrFArray stacks;
    stacks.Split(text, "stack=");
    for (CZString* stack : stacks) {
        if (stack->HasText()) measurements.emplace_back().Parse(stack->c_str());
    }
}

// ---- The print

void CZMeasurementSettings::GetLayout(int* imageWidth, int* imageHeight, CZVector2* areaOrigin,
                                      CZVector2* areaSize) const {
    CZDimensionRenderer renderer(*this);
    // The sample is scaled up to drawing units, since a displayed unit stands for formatScale of
    // them. The margins thus depend on a typical text, not on the actual lengths.
    renderer.FormatValue(formatScale * kSampleValue, kZPixelRGBA);
    float textWidth = float(renderer.GetText().GetWidth());
    float textHeight = float(renderer.GetText().GetHeight());

    *imageWidth = width;
    *imageHeight = height;
    *areaOrigin = {kMargin, kMargin};
    *areaSize = {float(width - 2 * kMargin), float(height - 2 * kMargin)};
    for (const CZMeasurementRecord& record : measurements) {
        bool isAcross = record.side == kZDimensionTop || record.side == kZDimensionBottom;

        // The last chain with a point mark determines how far the texts reach.
        float need = 0;
        for (size_t i = 0; i < record.chains.size(); ++i) {
            if (!record.chains[i].hasPointMark) continue;
            // The middle of chain i, in pixels. With 14 points of spacing at 100 dots per inch a
            // chain takes 19.4 pixels, so the middle of the second one is at 29.2.
            float center = stringSpacing * pixelsPerPoint * (float(i) + 0.5f);
            need = isAcross ? textHeight + 4 + center
                            : textWidth + center + (record.side == kZDimensionRight ? 4 : 6);
        }
        // The stack always gets at least its full depth, even if no chain has a point mark.
        need = std::max(need, float(record.chains.size()) * stringSpacing * pixelsPerPoint);

        // The origin is the lower left corner of the area, so only stacks on the left and at the
        // bottom move it. A left stack that needs 60 pixels of a 1000 pixel image puts x at 60 and
        // cuts the width from 996 to 936.
        if (record.side == kZDimensionLeft) areaOrigin->x = need;
        if (record.side == kZDimensionBottom) areaOrigin->y = need;
        (isAcross ? areaSize->y : areaSize->x) -= need;
    }
    // Framing divides by these sizes and by the scale made from them, so neither may reach zero.
    areaSize->x = std::max(areaSize->x, 1.0f);
    areaSize->y = std::max(areaSize->y, 1.0f);
}

void CZMeasurementSettings::Draw(IZGraphPort3D* port) const {
    CZDimensionRenderer renderer(*this);
    for (const CZMeasurementRecord& record : measurements) renderer.DrawMeasurement(port, record);
}
