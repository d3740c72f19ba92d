// Sensors that test the state of the scene once per tick, and fire when it crosses a boundary: poses, the
// frame rate, the clock, parameters and downloads.
//
// SetUp tells a new sensor what to watch, and creates its events. Where two events report a boundary, the
// first is for entering. A sensor is deleted with the entity that it watches.
#pragma once

#include "core/orientation.h"
#include "core/param_value.h"
#include "core/vectors.h"
#include "entity/param_table.h"
#include "entity/sensor.h"

class CZFullKS;

constexpr int kZParamProximityDistance = 60001000;
constexpr int kZParamPositionTarget = 60002000;
constexpr int kZParamPositionTolerance = 60002001;
constexpr int kZParamOrientationTarget = 60003000;
constexpr int kZParamOrientationTolerance = 60003001;
constexpr int kZParamFrameRateTarget = 60005000;
constexpr int kZParamPulseStart = 60006000;
constexpr int kZParamPulseEnd = 60006001;
constexpr int kZParamPulsePeriod = 60006002;
constexpr int kZParamPulseSingle = 60006003;
constexpr int kZParamChangeTolerance = 60007000;
constexpr int kZParamRangeMinimum = 60008000;  // values of any type
constexpr int kZParamRangeMaximum = 60008001;

// ---- Poses

// Fires when the distance between two objects falls below a limit. It is measured between their positions in
// their own groups.
class CZProximitySensor : public CZTabledClass<CZProximitySensor, CZUniverseSensor, kZClassProximitySensor,
                                               kZTagProximitySensor> {
public:
    static const CZParamRow* FindParam(int id);
    void Reset() override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;
    int GetTargetCount() const override { return m_first && m_second ? 2 : 0; }
    CZIOEntity* GetTarget(int index) const override;
    void Test() override;

    void SetUp(CZFullKS* first, CZFullKS* second, float distance);

private:
    void Watch(CZFullKS* first, CZFullKS* second);
    bool IsInside() const;

    CZFullKS* m_first = nullptr;
    CZFullKS* m_second = nullptr;
    float m_distance = 0;
    bool m_isInside = false;
};

// Fires when an object reaches a pose, or leaves it.
class CZPoseSensor : public CZUniverseSensor {
public:
    void Reset() override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;
    int GetTargetCount() const override { return m_state ? 1 : 0; }
    CZIOEntity* GetTarget(int index) const override;
    void Test() override;

protected:
    void Watch(CZFullKS* state);
    virtual bool IsInside(const CZFullKS& state) const = 0;

    CZFullKS* m_state = nullptr;
    bool m_isInside = false;
};

class CZPositionSensor
    : public CZTabledClass<CZPositionSensor, CZPoseSensor, kZClassPositionSensor, kZTagPositionSensor> {
public:
    static const CZParamRow* FindParam(int id);
    void Reset() override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    // The position to reach is initially the present one.
    void SetUp(CZFullKS* state);

private:
    bool IsInside(const CZFullKS& state) const override;

    CZVector3 m_position{0, 0, 0};
    float m_tolerance = 0.01f;
};

class CZOrientationSensor : public CZTabledClass<CZOrientationSensor, CZPoseSensor, kZClassOrientationSensor,
                                                 kZTagOrientationSensor> {
public:
    static const CZParamRow* FindParam(int id);
    void Reset() override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    void SetUp(CZFullKS* state);

private:
    bool IsInside(const CZFullKS& state) const override;

    CZOrientation m_orientation;
    float m_tolerance = 0.017453292f;  // a degree
};

// ---- Downloads, the frame rate and the clock

// Fires when an entity has been loaded completely.
class CZDownloadSensor : public CZClassOf<CZUniverseSensor, kZClassDownloadSensor, kZTagDownloadSensor> {
public:
    void Reset() override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;
    int GetTargetCount() const override { return m_entity ? 1 : 0; }
    CZIOEntity* GetTarget(int index) const override { return index == 0 ? m_entity : nullptr; }
    void Test() override;

    void SetUp(CZIOEntity* entity);

private:
    void Watch(CZIOEntity* entity);

    CZIOEntity* m_entity = nullptr;
    bool m_wasLoaded = false;
};

// Fires when the frame rate rises one frame per second above the target, or falls one below it.
class CZFrameRateSensor : public CZTabledClass<CZFrameRateSensor, CZUniverseSensor, kZClassFrameRateSensor,
                                               kZTagFrameRateSensor> {
public:
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int GetTargetCount() const override { return 0; }
    CZIOEntity* GetTarget(int index) const override { return nullptr; }
    void Test() override;

    void SetUp();

private:
    float m_target = 20;
    bool m_isAbove = false;
    bool m_isFirstTest = true;
};

// Fires when the clock enters an interval, passes the periods in it, and leaves it. Each event comes with
// "OnPulse".
class CZTimePulseSensor : public CZTabledClass<CZTimePulseSensor, CZUniverseSensor, kZClassTimePulseSensor,
                                               kZTagTimePulseSensor> {
public:
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int GetTargetCount() const override { return 0; }
    CZIOEntity* GetTarget(int index) const override { return nullptr; }
    void Test() override;

    void SetUp();

    // The interval is kept at a whole number of periods. Times that would leave none are ignored.
    void SetStart(float start);
    void SetEnd(float end);
    void SetPeriod(float period);

private:
    float GetWholePeriods(float length) const;

    float m_start = 0;
    float m_end = 100;
    float m_period = 10;
    bool m_isSingle = true;  // fires one pulse for all periods since the last test
    bool m_isInside = false;
    double m_count = 0;  // periods passed in this interval
};

// ---- Parameters

class CZParamSensor : public CZUniverseSensor {
public:
    void Reset() override;
    bool IsPersistent() const override { return m_watched.GetEntity(); }
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;
    int GetTargetCount() const override { return m_watched.GetEntity() ? 1 : 0; }
    CZIOEntity* GetTarget(int index) const override;
    bool IsValid() const override { return m_watched.GetEntity(); }
    void OnParamRemoved(const CZEntityAddr& reference, bool wholeParam) override;
    bool DependsOn(const CZEntity* entity, int paramId) const override;

protected:
    void Watch(CZIOEntity* entity, int paramId, int element);
    // Returns false when the parameter no longer exists.
    bool ReadParam(CZParamValue* value) const;

    bool m_isFirstTest = true;  // the first test only stores the value

private:
    CZEntityAddr m_watched;
};

class CZParamChangeSensor : public CZTabledClass<CZParamChangeSensor, CZParamSensor, kZClassParamChangeSensor,
                                                 kZTagParamChangeSensor> {
public:
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    void Test() override;

    void SetUp(CZIOEntity* entity, int paramId, int element);

private:
    float m_tolerance = 0;
    CZParamValue m_last;
};

// Fires when a parameter enters or leaves a range. Both limits must have the type of the parameter, or no
// value is in the range.
class CZParamRangeSensor : public CZClassOf<CZParamSensor, kZClassParamRangeSensor, kZTagParamRangeSensor> {
public:
    int GetParamType(int id) const override;
    int GetParamValue(int id, CZParamValue* value) override;
    int SetParamValue(int id, const CZParamValue& value) override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    void Test() override;

    // Both limits are initially the present value.
    void SetUp(CZIOEntity* entity, int paramId, int element);

private:
    CZParamValue m_minimum;
    CZParamValue m_maximum;
    bool m_isInside = true;
};
