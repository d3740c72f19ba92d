// Actions that write a value: a parameter of any entity, or the colour of a material.
#pragma once

#include "behavior/gradual_action.h"
#include "core/color.h"
#include "entity/param_table.h"

class CZMaterial;

constexpr int kZParamToggleStartValue = 50003000;
constexpr int kZParamToggleStopValue = 50003001;

constexpr int kZParamSetValValue = 50004000;
constexpr int kZParamSetValRelative = 50004001;
constexpr int kZParamSetValDuration = 50004002;
constexpr int kZParamSetValInterp = 50004003;

// An action on one element of a parameter. Without the parameter, the action is invalid.
class CZParamAction : public CZLinkedAction {
public:
    void Reset() override;
    bool IsPersistent() const override { return m_target.GetEntity() != nullptr; }
    bool IsValid() const override { return m_target.GetEntity() != nullptr; }
    bool DependsOn(const CZEntity* entity, int paramId) const override;
    void OnParamRemoved(const CZEntityAddr& reference, bool wholeParam) override;
    int GetOutputCount() const override { return m_target.GetEntity() ? 1 : 0; }
    CZIOEntity* GetOutput(int index) const override { return ZGetLinked<CZIOEntity>(m_target); }
    bool IsTimed() const override { return true; }
    void RestoreInitialState() override;

protected:
    void SetTargetParam(CZIOEntity* entity, int paramId, int element);
    int ReadTarget(CZIStream& stream);
    int WriteTarget(CZOStream& stream) const { return m_target.Write(stream, GetFramework()); }
    void SaveTarget();
    // These can call the page, so the action may be deleted afterwards.
    void ApplyToTarget(const CZParamValue& value);
    void AddToTarget(const CZParamValue& offset);

    CZEntityAddr m_target;
    CZSavedParam m_before;
};

// Sets a parameter to one value on start, and to another on stop.
class CZToggleParamAction
    : public CZStoppableAction<kZClassToggleParamAction, kZTagToggleParamAction, CZParamAction> {
public:
    int GetParamType(int id) const override;
    int GetParamValue(int id, CZParamValue* value) override;
    int SetParamValue(int id, const CZParamValue& value) override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override { return WriteTarget(stream); }
    int ReadRefs(CZIStream& stream) override { return ReadTarget(stream); }

    void Start(float late) override;
    void Stop() override;
    int DefaultMode() const override { return kZTriggerToggleRun; }

    void SetValues(const CZParamValue& start, const CZParamValue& stop);
    // Sets the parameter to the stop value at once.
    void SetTargetAndStop(CZIOEntity* entity, int paramId, int element);

private:
    CZParamValue* FindValue(int id);

    CZParamValue m_startValue;
    CZParamValue m_stopValue;
    float m_unused = 0;  // only stored
};

// Sets a parameter or adds to it: at once, or gradually if it has a driver.
class CZSetParamValAction
    : public CZTabledParams<CZSetParamValAction,
                            CZStoppableAction<kZClassSetParamValAction, kZTagSetParamValAction,
                                              CZGradualAction<CZParamAction>>> {
public:
    static const CZParamRow* FindParam(int id);
    int GetParamType(int id) const override;
    int GetParamValue(int id, CZParamValue* value) override;
    int SetParamValue(int id, const CZParamValue& value) override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    void Start(float late) override;
    void OnParamRemoved(const CZEntityAddr& reference, bool wholeParam) override;

    // The driver may be null; one without a keyed map of two keys is ignored.
    void SetUp(CZIOEntity* entity, int paramId, int element, CZAnimDriver* driver);

private:
    CZParamValue m_value;
    bool m_relative = false;
};

// Changes the colour of a material while it runs. Never stored in streams.
class CZColorShiftAction : public CZStoppableAction<kZClassColorShiftAction, kZTagUnwritten> {
public:
    void Reset() override;
    void Start(float late) override;
    void Stop() override;
    int GetOutputCount() const override { return m_material.GetEntity() ? 1 : 0; }
    CZIOEntity* GetOutput(int index) const override { return ZGetLinked<CZIOEntity>(m_material); }
    bool IsTimed() const override { return true; }

    void SetMaterial(CZMaterial* material);

private:
    CZMaterial* GetMaterial() const override;

    CZEntityAddr m_material;
    CZColor m_shift{0.2f, 0.2f, 0.2f, 1};
    CZColor m_before{0.2f, 0.2f, 0.2f, 1};
};
