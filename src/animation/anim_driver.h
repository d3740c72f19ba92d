// The base of all processors that play a keyed map.
//
// In every update the driver reads a time from its time source, usually the scene's clock, and converts it to
// a local time on the map's own axis. It then applies the map's value at that time; the subclass determines
// the target, a parameter or an object's pose. The driver runs while it is active, and notifies handlers of
// universe events when the play is over.
//
//     forward:   local time = (source time - start time) * speed
//     backward:  local time = duration - (source time - start time) * speed
#pragma once

#include "animation/keyed_anim_map.h"
#include "entity/param_table.h"
#include "entity/processor.h"

constexpr int kZParamAnimInterp = 40100000;
constexpr int kZParamAnimTension = 40100001;  // belongs to the map
constexpr int kZParamAnimAdditive = 40100002;
constexpr int kZParamAnimLoop = 40100003;
constexpr int kZParamAnimSpeed = 40100004;
constexpr int kZParamAnimStartTime = 40100005;
constexpr int kZParamAnimForward = 40100006;
constexpr int kZParamAnimPaused = 40100007;
constexpr int kZParamAnimEndMode = 40100008;  // at both ends

class CZAnimDriver : public CZTabledParams<CZAnimDriver, CZKindOf<CZMixableProcessor, kZClassAnimDriver>> {
public:
    static const CZParamRow* FindParam(int id);
    void Reset() override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;
    CZIOEntity* GetHelper() const override { return m_map; }

    // Inputs: the time, the map and, for additive drivers, the target's parameter. Output: the target's
    // parameter.
    bool IsPoseContributor() const override { return !m_excluded; }
    int GetInputCount() const override { return m_additive ? 3 : 2; }
    int GetOutputCount() const override { return 1; }
    CZSlot GetInput(int slot) const override;
    CZSlot GetOutput(int slot) const override;
    bool DrivesParam(CZEntity* entity, int paramId) const override;
    bool DependsOnParam(CZEntity* entity, int paramId) const override;
    bool IsTimeDependent() const override { return true; }
    bool NeedsUpdate() override;
    void OnActivated() override;
    int Update() override;
    bool RecaptureOffsets(int flags, int paramId) override;

    CZKeyedAnimMap* GetAnimMap() const { return m_map; }
    // The target: an entity and its parameter, or a pose mixer and its channel.
    CZIOEntity* GetTarget() const { return m_target; }
    virtual int GetTargetParamId() const = 0;

    // Applies the value at a local time, without affecting the play. The end modes are EZAnimEndModes.
    virtual void ApplyAtTime(float localTime, int beforeMode, int afterMode) = 0;
    void ApplyAtStart() { ApplyAtTime(m_lastTime = GetStartTime(), m_beforeMode, m_afterMode); }
    void ApplyAtEnd() { ApplyAtTime(m_lastTime = GetEndTime(), m_beforeMode, m_afterMode); }

    // The range of the map, in local time.
    float GetStartTime() const { return m_map ? m_map->GetStartTime() : 0; }
    float GetEndTime() const { return m_map ? m_map->GetEndTime() : 0; }
    // The start and end of the play, in the time of the source.
    float GetPlayStartTime() const;
    float GetPlayEndTime() const;
    float GetPlayDuration() const { return GetPlayEndTime() - GetPlayStartTime(); }

    // With keepTime, Resume continues where the play was paused; otherwise it jumps to where it would be
    // without the pause.
    void Pause();
    void Resume(bool keepTime);
    bool IsPaused() const { return m_paused; }
    void SetPaused(bool on);  // resumes where it was paused
    // Whether it has left the map's range, and nothing more will happen.
    bool IsOver() const;
    bool IsForward() const { return m_forward; }
    void SetForward(bool on) { m_forward = on; }
    float GetSpeed() const { return m_speed; }
    void SetSpeed(float speed);
    void SetStartTime(float sourceTime) { m_startTime = sourceTime; }
    int GetInterpolation() const { return m_interp; }  // an EZAnimInterp
    void SetInterpolation(int interp) { m_interp = interp; }
    int GetBeforeMode() const { return m_beforeMode; }
    void SetBeforeMode(int mode) { m_beforeMode = mode; }
    int GetAfterMode() const { return m_afterMode; }
    void SetAfterMode(int mode) { m_afterMode = mode; }
    void SetEndModes(int mode) { m_beforeMode = m_afterMode = mode; }
    // Adds the value to that of the target instead of replacing it.
    bool IsAdditive() const { return m_additive; }
    void SetAdditive(bool on);
    // Excluded drivers don't take part when edits are recaptured.
    void SetExcluded(bool on) { m_excluded = on; }

protected:
    // Initialises the driver. The clock is used if the time source's parameter isn't a float.
    void Init(CZIOEntity* timeSource, int timeParamId, CZKeyedAnimMap* map, CZIOEntity* target);
    virtual void Connect();
    virtual void Disconnect();
    void LinkTarget();
    void UnlinkTarget();

    // Reads the remaining references. Sets the map and the target on success only.
    virtual int ReadLinks(CZIStream& stream) = 0;
    virtual bool AcceptsInterpolation(int interp) const { return interp >= 0 && interp <= kZInterpLast; }
    static bool IsWithoutCurve(int interp) {
        return interp == kZInterpStep || interp == kZInterpLinear || interp == kZInterpEased;
    }

    // Applies the last value again, without affecting the play.
    void ApplyAgain() { ApplyAtTime(m_lastTime, m_beforeMode, m_afterMode); }
    // The map's value at a local time; false when the end modes apply nothing.
    template <class TMap>
    bool Evaluate(float localTime, int beforeMode, int afterMode, typename TMap::Value* value) const;

    CZKeyedAnimMap* m_map = nullptr;
    CZIOEntity* m_target = nullptr;

private:
    float GetSourceTime() const;
    float GetLocalTime() const;  // not wrapped into the map's range
    float SourceToLocal(float sourceTime) const;
    float LocalToSource(float localTime) const;
    float WrapTime(float localTime) const;
    void CheckEndOfPlay(float localTime);

    CZIOEntity* m_timeSource = nullptr;
    int m_timeParamId = kZNoParam;
    bool m_additive = false;
    bool m_forward = true;
    bool m_paused = false;
    bool m_excluded = false;
    float m_speed = 1;
    float m_startTime = 0;  // the source's time at local time 0
    int m_interp = kZInterpLinear;
    int m_beforeMode = kZAnimIgnore;
    int m_afterMode = kZAnimIgnore;
    float m_pausedTime = 0;   // the local time at which it is paused
    float m_pauseOffset = 0;  // the delay from earlier pauses
    float m_lastTime = 0;     // the last applied local time
};

template <class TMap>
bool CZAnimDriver::Evaluate(float localTime, int beforeMode, int afterMode,
                            typename TMap::Value* value) const {
    if (!m_map || !m_target) return false;
    const TMap& map = static_cast<const TMap&>(*m_map);
    if (localTime < map.GetStartTime()) {
        if (beforeMode != kZAnimHold) return false;
        *value = map.GetFirstValue();
    } else if (localTime > map.GetEndTime()) {
        if (afterMode != kZAnimHold) return false;
        *value = map.GetLastValue();
    } else if constexpr (requires { map.GetValueAt(localTime); }) {
        *value = map.GetValueAt(localTime);
    } else {
        *value = map.GetValueAt(localTime, m_interp, beforeMode, afterMode);
    }
    return true;
}
