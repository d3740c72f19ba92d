// Keeps an object at a fixed distance from another one, in its present direction.
//
// If both are in the same place, the last direction is used.
#pragma once

#include "animation/pair_cns.h"
#include "core/vectors.h"
#include "entity/param_table.h"
#include "scene/full_ks.h"

constexpr int kZParamDistCnsDistance = 40202000;

class CZDistCns : public CZTabledClass<CZDistCns, CZPairCns, kZClassDistCns, kZTagDistCns> {
public:
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    void DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) override;
    CZSlot GetOutput(int slot) const override;
    int Update() override;
    bool RecaptureOffsets(int flags, int paramId) override;

    // With capture, uses the present distance; otherwise 1.
    void Attach(CZFullKS* state, CZFullKS* reference, CZPoseMixer* mixer, bool capture);
    float GetDistance() const { return m_distance; }
    void SetDistance(float distance) { m_distance = distance > 0 ? distance : 0; }

protected:
    int GetTargetParam() const override { return kZParamKSPosition; }
    int GetStateParam() const override { return kZParamKSPosition; }

private:
    float m_distance = 0;
    CZVector3 m_lastDirection{1, 0, 0};  // of any length
};
