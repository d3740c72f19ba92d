// Drivers that animate an object's pose.
//
// They don't write the pose themselves: in every update, each adds a weighted wish to one channel of a pose
// mixer, which blends it with those of constraints and others. A relative driver animates in the frame of
// another pose, so that a path can follow a moving parent.
#pragma once

#include "animation/anim_driver.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"

constexpr int kZParamAnimRelative = 40101000;

class CZBaseKSAnimDriver
    : public CZTabledParams<CZBaseKSAnimDriver, CZKindOf<CZAnimDriver, kZClassBaseKSAnimDriver>> {
public:
    static const CZParamRow* FindParam(int id);
    void Reset() override;
    bool IsParamSettable(int id) const override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;

    int GetInputCount() const override { return 2 + m_relative + IsAdditive(); }
    CZSlot GetInput(int slot) const override;
    CZSlot GetOutput(int slot) const override;
    bool DependsOnParam(CZEntity* entity, int paramId) const override;
    bool SetPoseMixer(CZPoseMixer* oldMixer, CZPoseMixer* newMixer) override;
    void OnActivated() override;
    void OnAllUpdated() override;
    // Places the object once more if only the reference has moved since the last update: the group, which
    // takes over the object, would otherwise leave it behind.
    void OnDeactivated() override;

    // The pose in whose frame a relative driver works. Without one, no driver is relative.
    void SetReferenceKS(CZFullKS* state) override;
    CZFullKS* GetReferenceKS() const { return m_reference; }
    bool IsRelative() const { return m_relative; }
    void SetRelative(bool on);

protected:
    void Init(CZIOEntity* timeSource, int timeParamId, CZPoseMixer* mixer, CZFullKS* reference,
              CZKeyedAnimMap* map);
    void Connect() override;
    void Disconnect() override;
    int ReadLinks(CZIStream& stream) override;
    virtual int GetMapClassId() const = 0;

    CZPoseMixer* GetMixer() const;
    const CZFullKS* GetFrame() const { return m_relative ? m_reference : nullptr; }

private:
    bool IsInPlace(const CZFullKS& state) const;

    CZFullKS* m_reference = nullptr;
    bool m_relative = false;
    // The reference's change count and the object's pose after the last update; the pose has the count -1
    // before the first.
    int m_seenReference = 0;
    CZKSSnapshot m_seen;
};

// A driver for one channel of the pose, which plays one type of map.
template <class TMap, EZMixChannel kChannel>
class CZKSChannelAnimDriver : public CZBaseKSAnimDriver {
public:
    int GetTargetParamId() const override { return kChannel; }
    void ApplyAtTime(float localTime, int beforeMode, int afterMode) override {
        typename TMap::Value value{};
        if (Evaluate<TMap>(localTime, beforeMode, afterMode, &value)) AddWish(&value);
    }

    // The clock is the default time source. With a reference, the driver is relative to it.
    void Init(CZIOEntity* timeSource, int timeParamId, CZPoseMixer* mixer, CZFullKS* reference, TMap* map) {
        CZBaseKSAnimDriver::Init(timeSource, timeParamId, mixer, reference, map);
    }

protected:
    int GetMapClassId() const override { return TMap::kClass; }
    // Converts the value from the reference's frame and adds it to the mixer.
    virtual void AddWish(typename TMap::Value* value) = 0;
};

class CZKSPosAnimDriver : public CZClassOf<CZKSChannelAnimDriver<CZKeyedAnimMap_Vct3, kZMixPosition>,
                                           kZClassKSPosAnimDriver, kZTagKSPosAnimDriver> {
protected:
    void AddWish(CZVector3* position) override;
};

class CZKSOriAnimDriver : public CZClassOf<CZKSChannelAnimDriver<CZKeyedAnimMap_Ori, kZMixOrientation>,
                                           kZClassKSOriAnimDriver, kZTagKSOriAnimDriver> {
public:
    int GetPriority() const override { return kZMixerPriorityTurn; }
    int ReadData(CZIStream& stream) override;

protected:
    bool AcceptsInterpolation(int interp) const override { return IsWithoutCurve(interp); }
    void AddWish(CZOrientation* orientation) override;
};

class CZKSSclAnimDriver : public CZClassOf<CZKSChannelAnimDriver<CZKeyedAnimMap_Vct3, kZMixScale>,
                                           kZClassKSSclAnimDriver, kZTagKSSclAnimDriver> {
protected:
    void AddWish(CZVector3* scale) override;
};
