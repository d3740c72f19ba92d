// Curves that generate their own control points: a circle or arc, and a rectangle, in the plane z = 0.
#pragma once

#include "core/scalar.h"
#include "modelling/subdiv_curve.h"

constexpr int kZParamCircleSegments = 10303100;
constexpr int kZParamCircleRadius = 10303101;
constexpr int kZParamCircleSweep = 10303102;
constexpr int kZParamRectangleWidth = 10303200;
constexpr int kZParamRectangleHeight = 10303201;

// A circle, or an arc when the sweep falls short of a full turn. The three values are the input of
// Rebuild, which replaces all control points, so edits to single points don't survive it.
class CZCircleCurve
    : public CZTabledClass<CZCircleCurve, CZSubdivCurve, kZClassCircleCurve, kZTagCircleCurve> {
public:
    CZCircleCurve() { ForceRegeneration(); }  // by the first read access

    void CopyEntityDataFrom(CZEntity* source) override;
    void CopyFrom(CZEntity* source) override;
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    bool IsGenerated() const override { return true; }
    void Rebuild() override;

private:
    void CopyBuildParams(const CZCircleCurve& source);

    // Straight pieces over the whole sweep, not per full turn.
    int m_segments = 8;
    float m_radius = 1;
    // In radians; a negative sweep runs clockwise as seen from positive z.
    float m_sweep = kZTwoPi;
};

// A closed curve of four corners, centred on the origin and regenerated from its width and height.
class CZRectangleCurve
    : public CZTabledClass<CZRectangleCurve, CZSubdivCurve, kZClassRectangleCurve, kZTagRectangleCurve> {
public:
    CZRectangleCurve() { ForceRegeneration(); }

    void CopyEntityDataFrom(CZEntity* source) override;
    void CopyFrom(CZEntity* source) override;
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    bool IsGenerated() const override { return true; }
    void Rebuild() override;

private:
    // Full extents; Rebuild halves them.
    float m_width = 4;
    float m_height = 2;
};
