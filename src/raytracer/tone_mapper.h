// Turns the light that the ray tracer computes into what a screen can show.
//
// It learns from a coarse grid of samples how bright the picture is, works out its parameters from them, and
// then maps every pixel. Locked, it keeps its parameters whatever the scene does.
#pragma once

#include <vector>

#include "core/vectors.h"

class CZString;
class CZWorld;
struct CZRTToneMapSettings;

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
    int m_changeCount = -1;
    bool m_isLocked = false;
};
