// Drivers that animate an object's pose.
//
// They don't write the pose: in every update each adds a weighted wish to one channel of a pose mixer, which
// blends it with what constraints and others want. A relative driver takes the animated value in the frame
// of another pose, so that a path follows a moving parent.
#pragma once

#include "animation/anim_driver.h"

class CZFullKS;
class CZPoseMixer;

constexpr int kZParamAnimRelative = 40101000;

class CZBaseKSAnimDriver : public CZAnimDriver {
public:
    bool IsKindOf(int classId) const override;
    void Reset() override;
    int GetParamType(int id) const override;
    bool IsParamSettable(int id) const override;
    bool GetParamBool(int id) override;
    void SetParamBool(int id, bool value) override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;

    int GetInputCount() const override { return 2 + m_relative + IsAdditive(); }
    void GetInput(int slot, CZIOEntity** entity, int* paramId) const override;
    void GetOutput(int slot, CZIOEntity** entity, int* paramId) const override;
    bool DependsOnParam(CZEntity* entity, int paramId) const override;
    bool SetPoseMixer(CZPoseMixer* oldMixer, CZPoseMixer* newMixer) override;

    // The pose in whose frame a relative driver moves its object. Without one no driver is relative.
    void SetReferenceKS(CZFullKS* state) override;
    CZFullKS* GetReferenceKS() const { return m_reference; }
    bool IsRelative() const { return m_relative; }
    void SetRelative(bool on);

protected:
    // With a reference the driver is relative to it.
    void PlayPose(CZIOEntity* timeSource, int timeParamId, CZPoseMixer* mixer, CZFullKS* reference,
                  CZKeyedAnimMap* map);
    void Connect() override;
    void Disconnect() override;
    int ReadLinks(CZIStream& stream) override;
    virtual int GetMapClassId() const = 0;

    CZPoseMixer* GetMixer() const;
    const CZFullKS* GetFrame() const { return m_relative ? m_reference : nullptr; }

private:
    CZFullKS* m_reference = nullptr;
    bool m_relative = false;
};

// The position, as a point.
class CZKSPosAnimDriver : public CZBaseKSAnimDriver {
public:
    bool IsKindOf(int classId) const override;
    int GetTypeId() const override { return kZClassKSPosAnimDriver; }
    int GetChunkBeginTag() const override { return kZTagKSPosAnimDriver; }
    int GetChunkEndTag() const override { return kZTagKSPosAnimDriverEnd; }
    int GetTargetParamId() const override;
    void ApplyAtTime(float localTime, int beforeMode, int afterMode) override;

    void Init(CZIOEntity* timeSource, int timeParamId, CZPoseMixer* mixer, CZFullKS* reference,
              CZKeyedAnimMap_Vct3* map) {
        PlayPose(timeSource, timeParamId, mixer, reference, map);
    }

protected:
    int GetMapClassId() const override { return kZClassKeyedAnimMap_Vct3; }
};

class CZKSOriAnimDriver : public CZBaseKSAnimDriver {
public:
    bool IsKindOf(int classId) const override;
    int GetTypeId() const override { return kZClassKSOriAnimDriver; }
    int GetChunkBeginTag() const override { return kZTagKSOriAnimDriver; }
    int GetChunkEndTag() const override { return kZTagKSOriAnimDriverEnd; }
    int GetPriority() const override;
    int ReadData(CZIStream& stream) override;
    int GetTargetParamId() const override;
    void ApplyAtTime(float localTime, int beforeMode, int afterMode) override;

    void Init(CZIOEntity* timeSource, int timeParamId, CZPoseMixer* mixer, CZFullKS* reference,
              CZKeyedAnimMap_Ori* map) {
        PlayPose(timeSource, timeParamId, mixer, reference, map);
    }

protected:
    int GetMapClassId() const override { return kZClassKeyedAnimMap_Ori; }
    bool AcceptsInterpolation(int interp) const override { return IsWithoutCurve(interp); }
};

class CZKSSclAnimDriver : public CZBaseKSAnimDriver {
public:
    bool IsKindOf(int classId) const override;
    int GetTypeId() const override { return kZClassKSSclAnimDriver; }
    int GetChunkBeginTag() const override { return kZTagKSSclAnimDriver; }
    int GetChunkEndTag() const override { return kZTagKSSclAnimDriverEnd; }
    int GetTargetParamId() const override;
    void ApplyAtTime(float localTime, int beforeMode, int afterMode) override;

    void Init(CZIOEntity* timeSource, int timeParamId, CZPoseMixer* mixer, CZFullKS* reference,
              CZKeyedAnimMap_Vct3* map) {
        PlayPose(timeSource, timeParamId, mixer, reference, map);
    }

protected:
    int GetMapClassId() const override { return kZClassKeyedAnimMap_Vct3; }
};
