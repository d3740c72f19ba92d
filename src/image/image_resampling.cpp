/*
 * Resamples pictures with a cubic B-spline that is separable into rows and columns. The weights
 * and source indices are computed once per result column and once per result row. Each result
 * pixel is then the sum of 4 x 4 source pixels, weighted by the product of both weights.
 */
#include "image/image_resampling.h"

#include <algorithm>
#include <vector>

#include "core/status.h"
#include "image/image_buffer.h"

namespace {

// The four source pixels that contribute to one result pixel, along one axis.
struct Taps {
    // The weights of one axis add up to 1, so brightness is kept. On an exact source pixel they
    // are 1/6, 4/6, 1/6 and 0, which smooths the picture even without a change of size.
    double weights[4];
    size_t indices[4];
};

// Cutting the cube off at 0 lets SplineWeight join its pieces without a case for each interval.
double PositiveCube(double u) {
    return u > 0 ? u * u * u : 0;
}

// The weight at distance t from a source pixel: 4/6 at 0, (27 - 32 + 6) / 6 = 1/6 at 1, and 0 from
// 2 on. It is the same for t and -t.
double SplineWeight(double t) {
    return (PositiveCube(t + 2) - 4 * PositiveCube(t + 1) + 6 * PositiveCube(t) - 4 * PositiveCube(t - 1)) /
           6;
}

// The first pixels of source and result coincide. Beyond the edges, the edge pixels are repeated.
std::vector<Taps> MakeTaps(int sourceSize, int size) {
    // A size of 0 or less gives an empty list, and the loop doesn't run.
    std::vector<Taps> taps(size_t(std::max(size, 0)));
    const double step = 1.0 / size;
    for (int i = 0; i < size; ++i) {
        // From 4 to 8 pixels, i = 3 gives position 1.5: source pixels 0 to 3 with the weights
        // 1/48, 23/48, 23/48 and 1/48.
        const double position = double(i) * sourceSize * step;
        const double fraction = position - int(position);
        for (int j = -1; j <= 2; ++j) {
            const double source = j + position;
            taps[size_t(i)].weights[j + 1] = SplineWeight(j - fraction);
            taps[size_t(i)].indices[j + 1] = size_t(source < 0             ? 0
                                                    : source >= sourceSize ? sourceSize - 1
                                                                           : int(source));
        }
    }
    return taps;
}

template <size_t kChannels>
void Resample(const uint8_t* pixels, size_t width, const std::vector<Taps>& rows,
              const std::vector<Taps>& columns, uint8_t* out) {
    for (const Taps& row : rows) {
        for (const Taps& column : columns) {
            // No weight is negative and they add up to 1, so apart from tiny rounding errors a sum
            // stays within 0 to 255 and fits a byte.
            double sums[kChannels] = {};
            for (int m = 0; m < 4; ++m) {
                const uint8_t* line = pixels + row.indices[m] * width * kChannels;
                for (int k = 0; k < 4; ++k) {
                    const double weight = row.weights[m] * column.weights[k];
                    const uint8_t* pixel = line + column.indices[k] * kChannels;
                    for (size_t channel = 0; channel < kChannels; ++channel)
                        sums[channel] += weight * pixel[channel];
                }
            }

            // Colours are rounded, alpha is truncated.
            for (size_t channel = 0; channel < kChannels; ++channel)
                *out++ = uint8_t(channel < 3 ? sums[channel] + 0.5 : sums[channel]);
        }
    }
}

}  // namespace

int ZResampleBSpline(int type, int width, int height, const uint8_t* pixels, int newWidth, int newHeight,
                     CZBufferPtr* newPixels) {
    // The choice below treats whatever isn't RGB as four channels, so other types must be refused
    // here.
    if (type != kZPixelRGB && type != kZPixelRGBA) return kZFailed;
    const std::vector<Taps> columns = MakeTaps(width, newWidth);
    const std::vector<Taps> rows = MakeTaps(height, newHeight);
    const size_t channels = size_t(ZPixelTypeChannelCount(type));
    *newPixels = ZAllocBuffer(rows.size() * columns.size() * channels);
    if (type == kZPixelRGB)
        Resample<3>(pixels, size_t(width), rows, columns, newPixels->get());
    else
        Resample<4>(pixels, size_t(width), rows, columns, newPixels->get());
    return kZDone;
}
