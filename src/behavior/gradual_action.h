// An action that changes a value at once or, if it has a driver with two keys and a duration, gradually.
//
// The template adds this to the kind of action given as its base. Subclasses start the play themselves.
#pragma once

#include "animation/anim_driver.h"
#include "behavior/action_kinds.h"
#include "behavior/action_util.h"
#include "core/time_stamp.h"

template <class Base = CZLinkedAction>
class CZGradualAction : public Base {
public:
    void Reset() override {
        m_play.Stop();
        SetDriver(nullptr);
        Base::Reset();
    }

    // Stops a gradual change where it is, but undoes an immediate one.
    void Stop() override {
        if (m_play.IsRunning())
            m_play.Stop();
        else if (!TakesTime())
            this->RestoreInitialState();
    }
    float GetDuration() const override { return m_duration; }
    bool IsRunning() const override { return m_play.IsRunning(); }
    bool IsTimed() const override { return true; }
    bool NeedsProcessorPass() const override { return m_duration > 0; }
    bool DependsOn(const CZEntity* entity, int paramId) const override {
        if (entity && entity == GetDriver()) return paramId == kZWholeEntity;
        return Base::DependsOn(entity, paramId);
    }
    int GetInputCount() const override { return GetDriver() ? 1 : 0; }
    CZIOEntity* GetInput(int index) const override { return GetDriver(); }

    // Rounded to tenths of a second; 0 without a driver.
    void SetDuration(float seconds) { m_duration = GetDriver() ? ZRoundToTenth(seconds) : 0; }
    // kZInterpLinear or kZInterpEased.
    void SetInterpolation(int interp) {
        if (interp == kZInterpLinear || interp == kZInterpEased) m_interp = interp;
    }

protected:
    CZAnimDriver* GetDriver() const { return m_play.GetDriver(); }
    // Ignores drivers without a keyed map of two keys.
    void SetDriver(CZAnimDriver* driver) {
        if (GetDriver()) this->UnlinkSource(GetDriver());
        if (m_play.SetDriver(driver)) this->LinkSource(driver);
    }
    bool TakesTime() const { return m_duration > 0 && GetDriver(); }

    float m_duration = 0;
    int m_interp = kZInterpEased;
    CZGoalPlay m_play{this};
};
