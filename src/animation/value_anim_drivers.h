// Drivers that write one parameter of an entity. There is one class for each type of keyed map.
//
// An additive driver adds to the parameter's present value, again in every update.
#pragma once

#include "animation/anim_driver.h"

class CZGeometry;

template <class TMap>
class CZValueAnimDriver : public CZAnimDriver {
public:
    CZValueAnimDriver();
    void Reset() override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;

    int GetTargetParamId() const override { return m_targetParamId; }
    void ApplyAtTime(float localTime, int beforeMode, int afterMode) override;

    // The clock is the default time source.
    void Init(CZIOEntity* timeSource, int timeParamId, TMap* map, CZIOEntity* target, int targetParamId) {
        m_targetParamId = targetParamId;
        CZAnimDriver::Init(timeSource, timeParamId, map, target);
    }

protected:
    int ReadLinks(CZIStream& stream) override;
    bool AcceptsInterpolation(int interp) const override;

private:
    static constexpr int kDefaultQualifier = 2;

    int m_targetParamId = kZNoParam;
    int m_qualifier = kDefaultQualifier;  // passed on with vectors, colours and orientations
};

using CZFloatAnimDriver =
    CZClassOf<CZValueAnimDriver<CZKeyedAnimMap_Float>, kZClassFloatAnimDriver, kZTagFloatAnimDriver>;
using CZLongAnimDriver =
    CZClassOf<CZValueAnimDriver<CZKeyedAnimMap_Long>, kZClassLongAnimDriver, kZTagLongAnimDriver>;
using CZBoolAnimDriver =
    CZClassOf<CZValueAnimDriver<CZKeyedAnimMap_Bool>, kZClassBoolAnimDriver, kZTagBoolAnimDriver>;
using CZVct2AnimDriver =
    CZClassOf<CZValueAnimDriver<CZKeyedAnimMap_Vct2>, kZClassVct2AnimDriver, kZTagVct2AnimDriver>;
using CZVct3AnimDriver =
    CZClassOf<CZValueAnimDriver<CZKeyedAnimMap_Vct3>, kZClassVct3AnimDriver, kZTagVct3AnimDriver>;
using CZOriAnimDriver =
    CZClassOf<CZValueAnimDriver<CZKeyedAnimMap_Ori>, kZClassOriAnimDriver, kZTagOriAnimDriver>;
using CZColorAnimDriver =
    CZClassOf<CZValueAnimDriver<CZKeyedAnimMap_Color>, kZClassColorAnimDriver, kZTagColorAnimDriver>;

// Moves the vertices of a geometry.
class CZGeomAnimDriver : public CZClassOf<CZAnimDriver, kZClassGeomAnimDriver, kZTagGeomAnimDriver> {
public:
    int WriteRefs(CZOStream& stream) override;

    int GetInputCount() const override { return 3; }
    // Runs after the geometry is built, but before it is deformed.
    int GetSlotPriority(int slot) const override {
        return slot == 2 ? GetPriority() - 1 : CZAnimDriver::GetSlotPriority(slot);
    }
    int GetTargetParamId() const override;
    void ApplyAtTime(float localTime, int beforeMode, int afterMode) override;

    void Init(CZIOEntity* timeSource, int timeParamId, CZKeyedAnimMap_Geom* map, CZGeometry* target);

protected:
    int ReadLinks(CZIStream& stream) override;
    bool AcceptsInterpolation(int interp) const override { return IsWithoutCurve(interp); }
};
