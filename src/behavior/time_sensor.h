// Fires an event when the running clock passes one of its times.
//
// Each time has its own event, "AtTime", with the same index.
#pragma once

#include "entity/sensor.h"

class CZTimeSensor : public CZClassOf<CZUniverseSensor, kZClassTimeSensor, kZTagTimeSensor> {
public:
    void Reset() override;
    bool HasName() const override { return false; }
    int GetParamType(int id) const override;
    float GetParamFloatAt(int id, int element, int qualifier) override;
    void SetParamFloatAt(int id, int element, int qualifier, float value) override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    int GetTargetCount() const override { return 0; }
    CZIOEntity* GetTarget(int index) const override { return nullptr; }
    // An event is removed with its last trigger, unless it is the only event.
    void RemoveTrigger(CZAction* action, int event) override;
    void ClearTriggers(int event) override;
    void Test() override;

    // Times in seconds of the clock, in ascending order.
    int GetTimeCount() const { return m_times.GetCount(); }
    float GetTime(int index) const { return m_times[index]; }
    // The index of the last time that isn't later than t; -1 when there is none.
    int FindInterval(float t) const;
    // Returns the index of the new event or, with reuseEqual, that of an existing one at the same time.
    int InsertTime(float t, bool reuseEqual);
    void SetTimeAt(int index, float t);
    void RemoveTimeAt(int index);
    void RemoveAll();
    // Adds a time with a trigger for the action; null when the action refuses it.
    CZActionTrigger* AddTriggerAtTime(CZAction* action, float t);

private:
    void DropUnusedTime(int event);

    CZPtrArray<float> m_times;
    float m_lastTest = -10000;
};
