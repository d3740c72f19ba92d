// Turns the light that the ray tracer computes into what a screen can show.
//
// It learns from a coarse grid of samples how bright the picture is, works out its parameters from them, and
// then maps every pixel. Locked, it keeps its parameters whatever the scene does.
#pragma once

#include <cstdint>
#include <vector>

#include "core/vectors.h"
#include "scene/world_settings.h"

class CZString;
class CZWorld;

class CZRTToneMapper {
public:
    // What the world asks for; the defaults without one. Legacy pictures have no toe. A changed record can
    // lock or unlock the mapper, any other read leaves that as it is.
    void ReadSettings(CZWorld* world, bool legacyMode);
    int GetChangeCount() const { return m_changeCount; }  // of the record as last read; -1 for none

    bool IsLocked() const { return m_isLocked; }
    void SetLocked(bool on) { m_isLocked = on; }

    // None of these does anything while the mapper is locked. Workers may add samples side by side, each to
    // cells of its own.
    void Clear();
    void ResetStatistics(int gridWidth, int gridHeight);
    void AddSample(const CZVector3& color, int cell);
    void Compute(float key, float white);  // 0 for automatic values, a negative key for no curve
    // The parameters as the world keeps them, without a change of its counter.
    void Store(CZRTToneMapSettings* record) const;
    // Takes them back while locked; else answers false.
    bool Load(const CZRTToneMapSettings& record);

    CZVector3 MapPixel(const CZVector3& color) const;
    // The scene's light that the curve shows as the given colour.
    CZVector3 GetSceneColor(const CZVector3& displayed) const;

    // For the statistics line; with the time when it isn't 0.
    void GetStatusText(CZString* text, unsigned timeMs) const;

private:
    // What the picture's samples say, as logarithms of their luminance.
    struct Statistics {
        int count = 0;
        float min = 0;
        float max = 0;
        float average = 0;  // of the operator in use
        float logMin = 0;
        float logStep = 0;  // of a bin of the histogram
        std::vector<float> logs;
        std::vector<int> histogram;
        std::vector<float> shares;  // of the samples up to each bin
        CZVector3 meanColor;
        float meanLuminance = 0;
    };

    // What maps a pixel. A locked mapper keeps it.
    struct Curve {
        uint32_t toneOperator = 0;
        float exposureFactor = 1;
        CZVector3 adaptationColor;
        float whiteSquared = 0;  // 0 for no curve
        float scale = 0;
        float chromaticAdaptation = 0;
        float lightAdaptation = 0;
        float intensityFactor = 0;
        float contrast = 0;
        float toeStrength = 0;
        float toeEnd = 1;
    };

    void FilterSamples();
    void BuildHistogram();
    void FindRange(float* low, float* high) const;
    void ComputePhotographic(float key, float white);
    void ComputePhotographicByRange();
    void ComputePhotoreceptor();
    float EstimateWhite() const;
    bool HasCurve() const;
    float ApplyToe(float shown) const;
    float RevertToe(float shown) const;

    int m_changeCount = -1;
    bool m_isLocked = false;
    bool m_seenLock = false;  // in the record

    CZRTToneMapSettings m_settings;
    float m_brightShare = 0.05f;

    int m_gridWidth = 0;
    int m_gridHeight = 0;
    std::vector<CZVector3> m_samples;
    Statistics m_statistics;
    Curve m_curve;
    float m_key = 0;
    float m_white = 0;
};
