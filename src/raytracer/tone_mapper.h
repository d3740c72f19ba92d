// Maps the light computed by the ray tracer to displayable colours.
//
// It measures the brightness of the picture from a coarse grid of samples, derives its parameters, and then
// maps every pixel. While locked, it keeps the parameters, whatever happens in the scene.
#pragma once

#include <cstdint>
#include <vector>

#include "core/vectors.h"
#include "scene/world_settings.h"

class CZString;
class CZWorld;

class CZRTToneMapper {
public:
    // Reads the world's settings; uses defaults without a world. Legacy pictures have no toe. If the record
    // has changed, it can lock or unlock the mapper.
    void ReadSettings(CZWorld* world, bool legacyMode);
    int GetChangeCount() const { return m_changeCount; }  // of the record when last read; -1 for none

    bool IsLocked() const { return m_isLocked; }
    void SetLocked(bool on) { m_isLocked = on; }

    // All of these do nothing while the mapper is locked. Workers may add samples in parallel, each to its
    // own cells.
    void Clear();
    void ResetStatistics(int gridWidth, int gridHeight);
    void AddSample(const CZVector3& color, int cell);
    void Compute(float key, float white);  // 0 for automatic values; a negative key for no curve
    // Saves the parameters in the world's record, without counting that as a change.
    void Store(CZRTToneMapSettings* record) const;
    // Restores the parameters if the mapper is locked; otherwise returns false.
    bool Load(const CZRTToneMapSettings& record);

    CZVector3 MapPixel(const CZVector3& color) const;
    // The scene light that is displayed as the given colour.
    CZVector3 GetSceneColor(const CZVector3& displayed) const;

    // For the statistics line; includes the time unless it is 0.
    void GetStatusText(CZString* text, unsigned timeMs) const;

private:
    // Statistics of the samples' luminance, without black ones.
    struct Statistics {
        int count = 0;
        float min = 0;
        float max = 0;
        float average = 0;  // of the logarithms; some operators replace it by a luminance
        float logMin = 0;
        float logStep = 0;  // width of a histogram bin
        std::vector<float> logs;
        std::vector<int> histogram;
        std::vector<float> shares;  // the fraction of samples up to each bin
        CZVector3 meanColor;
        float meanLuminance = 0;
    };

    // The parameters for mapping a pixel, which a locked mapper keeps.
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
    float GetSmoothed(int x, int y, const std::vector<float>& logs) const;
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
    bool m_seenLock = false;  // as in the record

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
