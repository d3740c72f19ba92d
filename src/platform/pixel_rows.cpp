/*
 * Reads rows of 1, 8, 24 or 32-bit pixels into a common 32-bit form, maps the axes of stretched
 * copies, and writes 32-bit rows to a target. ReadRow picks single source pixels and AverageRow
 * blends the covered ones; both fill a row that WriteRow can store. Neither reading nor writing
 * checks coordinates against the picture's size, so ranges must be clipped first, for which
 * ClipToSource serves.
 */
#include "platform/pixel_rows.h"

#include <algorithm>
#include <cmath>
#include <cstring>

// The fourth byte is zero for 24-bit pixels, is kept as stored for 32-bit ones, and comes from the
// colour table for the others.
uint32_t CZPixelSource::GetPixel(int x, int y) const {
    const BYTE* row = pixels.topRow + pixels.stride * y;
    switch (pixels.bitsPerPixel) {
        case 1:
            // The leftmost pixel is the highest bit of its byte: x = 10 is bit 5 of byte 1.
            return colors[row[x / 8] >> (7 - x % 8) & 1];
        case 8:
            return colors[row[x]];
        case 24:
            return row[x * 3] | uint32_t(row[x * 3 + 1]) << 8 | uint32_t(row[x * 3 + 2]) << 16;
        default: {
            uint32_t pixel;
            std::memcpy(&pixel, row + x * ptrdiff_t(4), 4);
            return pixel;
        }
    }
}

// At 32 bits the list must not be empty, because its first and last columns are read.
void CZPixelSource::ReadRow(int y, const std::vector<int>& columns, uint32_t* out) const {
    // A separate loop for the most common depth, without a decision for each pixel.
    if (pixels.bitsPerPixel == 32) {
        const BYTE* row = pixels.topRow + pixels.stride * y;
        // Columns 5, 6, 7 are consecutive, as 7 - 5 equals 3 - 1. Comparing the ends is enough for
        // columns from one stretch, whose steps are either all at most 1 or all at least 1.
        const bool isScaled = columns.back() - columns.front() != int(columns.size()) - 1;
        if (!isScaled) {
            std::memcpy(out, row + columns.front() * ptrdiff_t(4), columns.size() * 4);
            return;
        }
        for (int x : columns) std::memcpy(out++, row + x * ptrdiff_t(4), 4);
        return;
    }
    for (int x : columns) *out++ = GetPixel(x, y);
}

namespace {

uint32_t Combine(uint32_t below, uint32_t pixel, EZPixelOperation operation) {
    switch (operation) {
        case kZPixelAnd:
            return below & pixel;
        case kZPixelOr:
            return below | pixel;
        default:
            return pixel;
    }
}

}  // namespace

void WriteRow(const CZSurfacePixels& target, int x, int y, const uint32_t* row, int count,
              EZPixelOperation operation, uint32_t keyColor) {
    BYTE* out = target.topRow + target.stride * y;
    switch (target.bitsPerPixel) {
        case 1:
            for (int i = 0; i < count; i++) {
                BYTE& byte = out[(x + i) / 8];
                int shift = 7 - (x + i) % 8;
                // The fourth byte is masked out, so it never prevents a match with the key colour.
                auto isKey = [&](int at) { return uint32_t(((row[at] ^ keyColor) & kZColorBits) == 0); };
                // With x = 5 and count = 20, three single bits reach the byte border, two whole
                // bytes follow, and one single bit remains.
                if (operation == kZPixelCopy && shift == 7 && i + 8 <= count) {
                    // A whole byte at once.
                    uint32_t bits = 0;
                    for (int k = 0; k < 8; k++) bits = bits << 1 | isKey(i + k);
                    byte = BYTE(bits);
                    // The loop's own increment adds the eighth pixel.
                    i += 7;
                    continue;
                }
                uint32_t bit = isKey(i);
                bit = Combine(byte >> shift & 1, bit, operation);
                // Clears only this pixel's bit before setting it, so that the neighbours in the
                // byte survive.
                byte = BYTE((byte & ~(1 << shift)) | bit << shift);
            }
            break;
        case 24:
            out += x * ptrdiff_t(3);
            for (int i = 0; i < count; i++, out += 3) {
                uint32_t pixel = Combine(out[0] | out[1] << 8 | out[2] << 16, row[i], operation);
                out[0] = BYTE(pixel);
                out[1] = BYTE(pixel >> 8);
                out[2] = BYTE(pixel >> 16);
            }
            break;
        default:
            out += x * ptrdiff_t(4);
            if (operation == kZPixelCopy) {
                std::memcpy(out, row, size_t(count) * 4);
                break;
            }
            for (int i = 0; i < count; i++, out += 4) {
                uint32_t pixel;
                std::memcpy(&pixel, out, 4);
                pixel = Combine(pixel, row[i], operation);
                std::memcpy(out, &pixel, 4);
            }
    }
}

// Scales the middle of the target pixel, with everything doubled to stay in whole numbers.
// Shrinking 4 pixels to 2 picks source offsets 1 and 3. The target length must not be 0.
int CZStretchAxis::GetNearest(int position) const {
    int64_t offset = int64_t(position) - target;
    return int(source + (2 * offset + 1) * sourceLength / (2 * int64_t(targetLength)));
}

// Trimming the two ends suffices as long as source positions don't fall while target positions
// rise. If none fits, first and end meet.
void CZStretchAxis::ClipToSource(int limit, int* first, int* end) const {
    while (*first < *end && GetNearest(*first) < 0) ++*first;
    while (*first < *end && GetNearest(*end - 1) >= limit) --*end;
}

// Shrinking 5 pixels to 2, position 0 covers 0 to 2.5: pixels 0 and 1 fully and pixel 2 with
// weight 0.5.
CZPixelCoverage::CZPixelCoverage(const CZStretchAxis& axis, int position, int limit) {
    if (axis.sourceLength <= axis.targetLength) {
        first = last = axis.GetNearest(position);
        firstWeight = lastWeight = 1;
        return;
    }
    double scale = double(axis.sourceLength) / axis.targetLength;
    double from = axis.source + (double(position) - axis.target) * scale;
    double to = from + scale;
    first = int(std::floor(from));
    last = int(to);
    firstWeight = float(first + 1 - from);
    lastWeight = float(to - last);
    // Stay inside the picture, and ignore pixels that are barely touched.
    if (last >= limit || lastWeight < 1e-4f) {
        // In that example, position 1 ends at exactly 5.0, so last moves from 5 back to 4. If this
        // makes it equal to first, GetWeight still returns firstWeight.
        last = std::min(last, limit) - 1;
        lastWeight = 1;
    }
    if (first < 0) {
        first = 0;
        firstWeight = 1;
    }
}

// A pixel's weight is its row weight times its column weight. Dividing by the total keeps the
// brightness right when the coverage was cut at an edge.
void AverageRow(const CZPixelSource& source, const CZPixelCoverage& rows,
                const std::vector<CZPixelCoverage>& columns, uint32_t* out) {
    for (const CZPixelCoverage& covered : columns) {
        float sums[4] = {};
        float total = 0;
        for (int row = rows.first; row <= rows.last; row++) {
            for (int column = covered.first; column <= covered.last; column++) {
                float weight = rows.GetWeight(row) * covered.GetWeight(column);
                uint32_t pixel = source.GetPixel(column, row);
                for (int c = 0; c < 4; c++) sums[c] += weight * float(pixel >> (8 * c) & 0xFF);
                total += weight;
            }
        }
        uint32_t pixel = 0;
        // Adding 0.5 rounds to the nearest value, so 127.6 becomes 128.
        for (int c = 0; c < 4; c++) pixel |= uint32_t(sums[c] / total + 0.5f) << (8 * c);
        *out++ = pixel;
    }
}
