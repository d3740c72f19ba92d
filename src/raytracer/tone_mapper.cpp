/*
 * Turns scene light into displayable colours with one of three operators, or with plain exposure
 * when none applies. ResetStatistics sizes a grid, AddSample fills it, and Compute smooths the
 * samples, builds a histogram of their logarithms and derives the curve from it. MapPixel and
 * GetSceneColor then depend on that curve, apart from one use of the brightest sample.
 * ReadSettings has to come before Clear or Compute, which copy the settings into the curve. A lock
 * freezes the curve, and Store and Load carry it to and from the world's record.
 */
#include "raytracer/tone_mapper.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "core/engine_string.h"
#include "core/light_color.h"
#include "core/scalar.h"
#include "raytracer/rt_settings.h"
#include "scene/world.h"

namespace {

// The values must stay contiguous: Compute checks them as a range, and GetStatusText uses them as
// an index.
enum EZToneOperator : uint32_t {
    kPhotographic = 1,         // "R-02"
    kPhotographicByRange = 2,  // "R-03"
    kPhotoreceptor = 3,        // "R-05"
};

constexpr int kBins = 100;
// A lower limit for values that are passed to a logarithm, used as a divisor, or squared as the
// white point.
constexpr float kDarkest = 0.001f;
constexpr float kDarkestSample = 0.040743675f;
constexpr float kDisplayScale = 1 / kZRTWhiteLight;

float GetLog(float luminance) {
    return std::log(std::max(luminance, kDarkestSample));
}

}  // namespace

// ---- Settings

void CZRTToneMapper::ReadSettings(CZWorld* world, bool legacyMode) {
    m_settings = CZRTToneMapSettings();
    m_brightShare = 0.05f;
    if (!world) {
        m_changeCount = -1;
        if (!legacyMode) m_isLocked = m_seenLock = false;
    } else {
        const CZRTToneMapSettings& record = world->GetToneMapSettings();
        // The lock is compared with the one last seen in the record, not with the current one. A
        // lock set by SetLocked thus lasts until the record itself changes.
        const bool changed = m_changeCount != int(record.m_changeCount) || m_seenLock != record.m_locked;
        m_changeCount = int(record.m_changeCount);

        CZRTToneMapSettings* s = &m_settings;
        s->m_operator = record.m_operator;
        s->m_exposure = ZKeepWithin(record.m_exposure, -8, 8, 0);
        s->m_contrast = ZKeepWithin(record.m_contrast, 0, 1, 0);
        s->m_lightAdaptation = ZKeepWithin(record.m_lightAdaptation, 0, 1, 0);
        s->m_chromaticAdaptation = ZKeepWithin(record.m_chromaticAdaptation, 0, 1, 0);
        s->m_lowThreshold = ZKeepWithin(record.m_lowThreshold, 0, 1, 0);
        s->m_highThreshold = ZKeepWithin(record.m_highThreshold, 0, 1, 0);
        s->m_toeStrength = ZKeepWithin(record.m_toeStrength, 0, 1, 0.7f);
        s->m_toeEnd = ZKeepWithin(record.m_toeEnd, 0, 1, 0.6f);
        m_brightShare = ZKeepWithin(world->GetRenderSettings().m_brightShare, 0, 1, 0.05f);
        if (changed && !legacyMode) {
            // The lock must be set before Load, which refuses to work without it, and the toe
            // settings must have been read, since Load copies them.
            m_isLocked = m_seenLock = record.m_locked;
            Load(record);
        }
    }
    if (legacyMode) {
        // With strength 0 the terms of ApplyToe cancel out and each value is returned as it came,
        // apart from rounding.
        m_settings.m_toeStrength = 0;
        m_settings.m_toeEnd = 1;
    }
}

void CZRTToneMapper::Store(CZRTToneMapSettings* record) const {
    if (m_isLocked) return;
    record->m_storedOperator = m_curve.toneOperator;
    record->m_storedExposureFactor = m_curve.exposureFactor;
    for (int i = 0; i < 3; i++) record->m_storedAdaptationColor[i] = m_curve.adaptationColor[i];
    record->m_storedWhiteSquared = m_curve.whiteSquared;
    record->m_storedScale = m_curve.scale;
    record->m_storedChromaticAdaptation = m_curve.chromaticAdaptation;
    record->m_storedLightAdaptation = m_curve.lightAdaptation;
    record->m_storedIntensityFactor = m_curve.intensityFactor;
    record->m_storedContrast = m_curve.contrast;
}

bool CZRTToneMapper::Load(const CZRTToneMapSettings& record) {
    if (!m_isLocked) return false;
    // Streams may contain anything; an invalid curve falls back to plain exposure.
    auto take = [](float value) { return ZKeepWithin(value, 0, 1e15f, 0); };
    // Any number is accepted here. MapPixel treats an unknown operator as plain exposure, and
    // GetStatusText checks the range before using it as an index.
    m_curve.toneOperator = record.m_storedOperator;
    m_curve.exposureFactor = ZKeepWithin(record.m_storedExposureFactor, 0, 256, 1);
    for (int i = 0; i < 3; i++) m_curve.adaptationColor[i] = take(record.m_storedAdaptationColor[i]);
    m_curve.whiteSquared = take(record.m_storedWhiteSquared);
    m_curve.scale = take(record.m_storedScale);
    m_curve.chromaticAdaptation = ZKeepWithin(record.m_storedChromaticAdaptation, 0, 1, 0);
    m_curve.lightAdaptation = ZKeepWithin(record.m_storedLightAdaptation, 0, 1, 0);
    m_curve.intensityFactor = take(record.m_storedIntensityFactor);
    m_curve.contrast = take(record.m_storedContrast);
    // The record has no stored toe, so even a locked curve follows the current settings when it is
    // loaded.
    m_curve.toeStrength = m_settings.m_toeStrength;
    m_curve.toeEnd = m_settings.m_toeEnd;
    return true;
}

// ---- Samples

void CZRTToneMapper::Clear() {
    if (m_isLocked) return;
    // The samples themselves are kept, because Compute calls this before it evaluates them.
    m_statistics = Statistics();
    m_key = m_white = 0;
    m_curve = Curve();
    m_curve.toneOperator = m_settings.m_operator;
    // The exposure counts in powers of two: 3 gives a factor of 8. The limits of -8 and 8 give
    // 1/256 and 256, the latter being the upper limit in Load.
    m_curve.exposureFactor = std::exp2(m_settings.m_exposure);
    m_curve.toeStrength = m_settings.m_toeStrength;
    m_curve.toeEnd = m_settings.m_toeEnd;
}

void CZRTToneMapper::ResetStatistics(int gridWidth, int gridHeight) {
    if (m_isLocked) return;
    m_gridWidth = std::max(gridWidth, 0);
    m_gridHeight = std::max(gridHeight, 0);
    m_samples.assign(size_t(m_gridWidth) * m_gridHeight, {});
}

void CZRTToneMapper::AddSample(const CZVector3& color, int cell) {
    if (m_isLocked || cell < 0 || cell >= int(m_samples.size())) return;
    // A single non-finite cell would spoil all sums.
    m_samples[cell] = std::isfinite(ZGetLuminance(color)) ? color : CZVector3();
}

// The mean of a cell's logarithm and that of its neighbours, which reduces the weight of single bright
// points.
float CZRTToneMapper::GetSmoothed(int x, int y, const std::vector<float>& logs) const {
    // Mirror the grid at its edges.
    auto mirror = [](int place, int size) {
        // In a row of 5 cells, place -1 becomes 1 and place 5 becomes 3. In a row of a single cell
        // the result would be outside again, hence the clamp.
        if (place < 0) place = 1;
        if (place >= size) place = size - 2;
        return std::clamp(place, 0, size - 1);
    };
    float around = 0;
    int neighbours = 0;
    for (int dy = -1; dy <= 1; dy++) {
        for (int dx = -1; dx <= 1; dx++) {
            const int other = mirror(y + dy, m_gridHeight) * m_gridWidth + mirror(x + dx, m_gridWidth);
            // Black is recognised by the sample, since its logarithm was raised to a lower limit
            // and would look like a dark but valid neighbour.
            if ((dx == 0 && dy == 0) || ZGetLuminance(m_samples[other]) == 0) continue;
            around += logs[other];
            neighbours++;
        }
    }
    const float own = logs[y * m_gridWidth + x];
    return neighbours > 0 ? 0.5f * own + 0.5f * around / float(neighbours) : own;
}

// Collects the statistics of the smoothed samples. Black cells are ignored.
void CZRTToneMapper::FilterSamples() {
    Statistics* s = &m_statistics;
    *s = Statistics();
    // If all cells are black, this value remains; Compute then clears the statistics again.
    s->min = FLT_MAX;
    std::vector<float> logs(m_samples.size());
    for (size_t i = 0; i < logs.size(); i++) logs[i] = GetLog(ZGetLuminance(m_samples[i]));

    double sum = 0, luminance = 0;
    for (int y = 0; y < m_gridHeight; y++) {
        for (int x = 0; x < m_gridWidth; x++) {
            const int cell = y * m_gridWidth + x;
            if (ZGetLuminance(m_samples[cell]) == 0) continue;
            const float value = GetSmoothed(x, y, logs);
            s->logs.push_back(value);
            s->min = std::min(s->min, std::exp(value));
            s->max = std::max(s->max, std::exp(value));
            // The mean colour uses the sample as it is; the other statistics use the smoothed
            // value.
            s->meanColor += m_samples[cell];
            luminance += std::exp(value);
            sum += value;
        }
    }
    s->count = int(s->logs.size());
    if (s->count == 0) return;
    // This is a mean of logarithms, so single bright samples weigh less than in meanLuminance.
    // Luminances of 1 and 100 give exp(2.3) = 10 here, but 50.5 there.
    s->average = float(sum / s->count);
    s->meanLuminance = float(luminance / s->count);
    s->meanColor *= 1 / float(s->count);
}

void CZRTToneMapper::BuildHistogram() {
    Statistics* s = &m_statistics;
    // Sorting lets one pass fill all bins, but the logarithms lose their relation to the cells of
    // the grid.
    std::sort(s->logs.begin(), s->logs.end());
    s->logMin = GetLog(s->min);
    // For a picture of uniform brightness the step is 0. FindRange then returns two equal ends,
    // which its callers must check before they divide by the difference.
    s->logStep = (GetLog(s->max) - s->logMin) / kBins;
    s->histogram.assign(kBins, 0);
    s->shares.assign(kBins, 1);
    int counted = 0;
    for (int bin = 0; bin < kBins; bin++) {
        const int before = counted;
        const float end = s->logMin + float(bin + 1) * s->logStep;
        // The last bin takes the remaining samples.
        while (counted < s->count && (bin == kBins - 1 || s->logs[counted] < end)) counted++;
        s->histogram[bin] = counted - before;
        s->shares[bin] = float(counted) / float(s->count);
    }
}

// The range of logarithms in the picture, without sparsely filled bins at both ends.
void CZRTToneMapper::FindRange(float* low, float* high) const {
    const Statistics& s = m_statistics;
    // Counts a bin together with its direct neighbours, so that a single gap in the histogram does
    // not end the range.
    auto getAround = [&](int bin) {
        int count = s.histogram[bin];
        if (bin > 0) count += s.histogram[bin - 1];
        if (bin < kBins - 1) count += s.histogram[bin + 1];
        return float(count);
    };
    // The number that three bins would hold if the samples were spread evenly. With 5000 samples
    // this is 150, and a threshold of 0.1 skips end bins with fewer than 15 samples around them. A
    // threshold of 0 skips none.
    const float full = 3 * float(s.count) / kBins;
    int first = 0, last = kBins - 1;
    while (first < kBins - 1 && getAround(first) < m_settings.m_lowThreshold * full) first++;
    while (last > 0 && getAround(last) < m_settings.m_highThreshold * full) last--;
    *low = s.logMin + (float(first) + 0.5f) * s.logStep;
    *high = s.logMin + (float(last) + 0.5f) * s.logStep;
}

// ---- Operators

void CZRTToneMapper::Compute(float key, float white) {
    if (m_isLocked) return;
    Clear();
    if (m_curve.toneOperator < kPhotographic || m_curve.toneOperator > kPhotoreceptor) return;
    FilterSamples();
    // FilterSamples has already changed the statistics, so they are reset once more. The scale and
    // the contrast remain 0, which makes MapPixel use plain exposure.
    if (m_statistics.count == 0) return Clear();
    BuildHistogram();
    m_curve.lightAdaptation = m_settings.m_lightAdaptation;
    m_curve.chromaticAdaptation = m_settings.m_chromaticAdaptation;
    if (m_curve.toneOperator == kPhotographic)
        ComputePhotographic(key, white);
    else if (m_curve.toneOperator == kPhotographicByRange)
        ComputePhotographicByRange();
    else
        ComputePhotoreceptor();
}

void CZRTToneMapper::ComputePhotographic(float key, float white) {
    Statistics* s = &m_statistics;
    const float average = std::max(std::exp(s->average), kDarkest) * kDisplayScale;
    s->average = average;
    // Use the logarithm for bright pictures only: for dark ones, it would make the scale negative.
    const float w = 1 / (average + 1);
    // The key grows more slowly than the average, so bright pictures are dimmed more. An average
    // of 0.1 gives a key of 0.091, a ratio of 0.91; an average of 10 gives about 3.0, a ratio of
    // 0.3.
    m_key = (1 - w) * std::max(std::log(average), 0.0f) + w * average;
    m_curve.scale = m_curve.exposureFactor * m_key / average * kDisplayScale;

    // For dark pictures, the white point approaches three times the brightest value.
    const float brightest = s->max * kDisplayScale;
    // The weight falls quickly with brightness: it is 1 for black, but only 1/8 when the brightest
    // value is 1.
    const float b = 1 / ((brightest + 1) * (brightest + 1) * (brightest + 1));
    // The lower limit also keeps the square above 0, which would mean that there is no curve.
    m_white = std::max((1 - b) * EstimateWhite() + 3 * brightest * b, kDarkest);
    m_curve.whiteSquared = m_white * m_white;

    if (key < 0) m_curve.whiteSquared = 0;
    if (key > 0) {
        m_curve.scale = key / average;
        if (white > 0) m_curve.whiteSquared = white * white;
    }
}

// The luminance that only the brightest samples exceed.
float CZRTToneMapper::EstimateWhite() const {
    const Statistics& s = m_statistics;
    const float low = std::log(std::max(s.min * kDisplayScale, kDarkest));
    const float span = std::log(std::max(s.max * kDisplayScale, kDarkest)) - low;
    // A share of 0.05 looks for the luminance below which 97.5% of the samples lie. If the shares
    // up to two successive bins are 0.97 and 0.98, the place is halfway through the second.
    const float wanted = 1 - m_brightShare / 2;
    int bin = 0;
    while (bin < kBins - 1 && s.shares[bin] < wanted) bin++;
    float place = 0;
    if (bin > 0 && s.shares[bin] > s.shares[bin - 1])
        place = (wanted - s.shares[bin - 1]) / (s.shares[bin] - s.shares[bin - 1]);
    return std::exp(low + (float(bin) + place) * span / kBins);
}

void CZRTToneMapper::ComputePhotographicByRange() {
    constexpr float kLog2 = 0.6931472f;
    float low, high;
    FindRange(&low, &high);
    // The histogram holds natural logarithms; from here on the range is in powers of two.
    low /= kLog2;
    high /= kLog2;
    const float average = std::max(std::exp(m_statistics.average), kDarkest);
    m_statistics.average = average;
    const float middle = std::log2(average), range = high - low;

    // A picture of a single luminance is neutral. With thresholds, the average may lie far outside of the
    // range.
    constexpr float kFarthest = 8;
    const float balance =
        range > 0 ? std::clamp((2 * middle - low - high) / range, -kFarthest, kFarthest) : 0;
    // The balance is 0 for an average in the middle of the range and 1 or -1 at its ends, so the
    // key goes from 0.045 through 0.18 to 0.72.
    m_key = 0.18f * std::exp2(2 * balance);
    const float adaptation =
        (5 * m_settings.m_lightAdaptation + 1) / (std::exp(-0.5f * (middle - 2.5f)) + 1) + 0.7f;
    // The divisor is at least 0.7, because the settings keep the light adaptation from being
    // negative.
    m_curve.scale = m_key * m_curve.exposureFactor / adaptation;
    // A range of 5 powers of two gives a white point of 1.5, and each further one doubles it.
    m_white = 1.5f * std::exp2(range - 5);
    m_curve.whiteSquared = m_white * m_white;
}

void CZRTToneMapper::ComputePhotoreceptor() {
    const Statistics& s = m_statistics;
    float low, high;
    FindRange(&low, &high);
    // The key is 1 when the average is at the dark end and 0 at the bright end. The average is
    // still a logarithm here, as are both ends.
    m_key = high > low ? std::clamp((high - s.average) / (high - low), 0.0f, 1.0f) : 0.5f;
    m_curve.intensityFactor = std::exp(-m_settings.m_exposure);
    // A contrast of 0 in the settings means automatic: keys from 0 to 1 give 0.3 to 1, and a key
    // of 0.5 gives about 0.57.
    m_curve.contrast =
        m_settings.m_contrast != 0 ? m_settings.m_contrast : 0.3f + 0.7f * std::pow(m_key, 1.4f);
    const float share = m_settings.m_chromaticAdaptation;
    const float gray = (1 - share) * s.meanLuminance;
    // With a share of 0 all channels adapt to the same gray; with 1 they adapt to the mean colour.
    m_curve.adaptationColor = s.meanColor * share + CZVector3(gray, gray, gray);
}

// ---- Pixels

bool CZRTToneMapper::HasCurve() const {
    return (m_curve.toneOperator == kPhotographic || m_curve.toneOperator == kPhotographicByRange) &&
           m_curve.scale != 0;
}

// Compresses dark tones.
float CZRTToneMapper::ApplyToe(float shown) const {
    const float end = m_curve.toeEnd;
    if (shown >= end) return shown;
    const float t = shown / end, t2 = t * t, t3 = t2 * t;
    // Value and slope meet the straight line at the end of the toe, so no edge is visible there.
    // With an end of 0.6 and a strength of 0.7, 0.3 becomes 0.2475.
    return end * ((1 - m_curve.toeStrength) * (t3 - 2 * t2 + t) + 2 * t2 - t3);
}

float CZRTToneMapper::RevertToe(float shown) const {
    float low = 0, high = m_curve.toeEnd;
    if (shown >= high) return shown;
    // Bisection works because the toe never falls for strengths from 0 to 1. After 40 halvings the
    // interval is at the limit of float precision.
    for (int i = 0; i < 40; i++) {
        const float middle = (low + high) / 2;
        (ApplyToe(middle) < shown ? low : high) = middle;
    }
    return high;
}

CZVector3 CZRTToneMapper::MapPixel(const CZVector3& color) const {
    if (HasCurve()) {
        if (m_curve.whiteSquared == 0) return color;
        const float luminance = ZGetLuminance(color);
        if (luminance == 0) return color;
        const float scaled = m_curve.scale * luminance;
        // A scaled luminance equal to the white point gives exactly 1: for a white point of 4, 4 *
        // (1 + 4 / 16) / 5 = 1. Brighter light exceeds 1 and is not clipped here.
        float shown = scaled * (1 + scaled / m_curve.whiteSquared) / (1 + scaled);
        return color * (ApplyToe(shown) / luminance);
    }
    if (m_curve.toneOperator == kPhotoreceptor && m_curve.contrast != 0) {
        const float luminance = ZGetLuminance(color);
        const float c = m_curve.chromaticAdaptation, a = m_curve.lightAdaptation;
        CZVector3 shown;
        for (int i = 0; i < 3; i++) {
            const float local = c * color[i] + (1 - c) * luminance;
            const float adapted = a * local + (1 - a) * m_curve.adaptationColor[i];
            // A channel equal to the power term gives 0.5, and brighter ones approach 1. A higher
            // exposure lowers the intensity factor and so brightens the picture.
            const float sum = color[i] + std::pow(m_curve.intensityFactor * adapted, m_curve.contrast);
            shown[i] = sum > 0 ? color[i] / sum : 0;
        }
        return shown;
    }
    return color * (m_curve.exposureFactor * kDisplayScale);
}

CZVector3 CZRTToneMapper::GetSceneColor(const CZVector3& displayed) const {
    if (HasCurve()) {
        if (m_curve.whiteSquared == 0) return displayed;
        const float shown = ZGetLuminance(displayed);
        if (shown <= 0) return displayed;
        const float luminance = RevertToe(shown), less = 1 - luminance;
        // Solves the quadratic equation of MapPixel's curve for the scaled luminance. For a
        // squared white point of 16 and a luminance of 1, the root is 0.5 and the result 2 / 0.5 =
        // 4.
        const float root = std::sqrt(less * less + 4 * luminance / m_curve.whiteSquared);
        return displayed * (2 / (less + root) / m_curve.scale * luminance / shown);
    }
    // This operator is not inverted; the brightest smoothed sample serves as an estimate of the
    // light shown as 1.
    if (m_curve.toneOperator == kPhotoreceptor && m_statistics.max > 0) return displayed * m_statistics.max;
    return displayed * (kZRTWhiteLight / std::max(m_curve.exposureFactor, FLT_MIN));
}

void CZRTToneMapper::GetStatusText(CZString* text, unsigned timeMs) const {
    constexpr const char* kNames[] = {"Off", "R-02", "R-03", "R-05"};
    const char* name = kNames[m_curve.toneOperator <= kPhotoreceptor ? m_curve.toneOperator : 0];
    const Statistics& s = m_statistics;
    CZString time;
    if (timeMs != 0) time.Printf(", t=%lu ms", timeMs);
    text->Printf("ToneMp: [%s, Hi=%.0f, m=%.2f, M=%.2f, Avg=%.2f, Key=%.2f, Lwht=%.2f, Nb=%lu%s]; ", name,
                 m_brightShare, s.min, s.max, s.average, m_key, m_white, s.count, time.c_str());
}
