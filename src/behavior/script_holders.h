// The users of expressions: a relation writes the value in every update, a sensor watches whether it is true,
// and an action writes it once.
//
// If an entity that the expression reads is deleted, they stay in the scene, but do nothing any more.
// Relations and actions are deleted together with the parameter that they write.
#pragma once

#include "behavior/script_map.h"
#include "entity/action.h"
#include "entity/processor.h"
#include "entity/sensor.h"

class CZPoseMixer;

// The target of an expression's value: a parameter, or a channel of a pose mixer.
struct CZScriptTarget {
    CZIOEntity* entity = nullptr;
    int paramId = kZNoParam;
    int element = 0;
    int unit = kZUnitNone;  // an EZUnitKind: the unit of the expression's value

    bool Matches(const CZEntity* other, int otherParam) const {
        return entity && entity == other && entity->MatchParamId(otherParam, paramId);
    }
};

class CZCustomRelation : public CZClassOf<CZMixableProcessor, kZClassCustomRelation, kZTagCustomRelation>,
                         public CZScriptHolder {
public:
    CZCustomRelation() : CZScriptHolder(this) {}
    void Reset() override;
    bool IsParamSettable(int id) const override;
    CZIOEntity* GetHelper() const override { return GetScriptMap(); }
    bool IsPersistent() const override { return GetScriptMap(); }
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    bool CanProcess() override { return HasValidScript() && m_target.entity; }
    int GetInputCount() const override;
    int GetOutputCount() const override { return m_target.entity ? 1 : 0; }
    CZSlot GetInput(int slot) const override;
    CZSlot GetOutput(int slot) const override;
    int GetPriority() const override;
    // A relation that reads its own output runs after the writers with a lower priority, not after itself.
    int GetSlotPriority(int slot) const override;
    bool DrivesParam(CZEntity* entity, int paramId) const override;
    bool DependsOnParam(CZEntity* entity, int paramId) const override { return false; }
    void UnlinkOutput(CZEntity* entity, int paramId) override { DropExpressionOf(entity, paramId); }
    void UnlinkInput(CZEntity* entity, int paramId) override { DropExpressionOf(entity, paramId); }
    void OnLinkedParamRemoved(const CZEntityAddr& reference, bool wholeParam) override;
    bool SetPoseMixer(CZPoseMixer* oldMixer, CZPoseMixer* newMixer) override;
    // True if the expression reads the clock. One that reads the date only runs when the rest of the scene
    // does.
    bool IsTimeDependent() const override { return m_timeDependent; }
    void OnActivated() override;
    int Update() override;

    void SetUp(CZScriptMap* map, CZIOEntity* entity, int paramId, int element, EZUnitKind unit);
    void SetUp(CZScriptMap* map, CZPoseMixer* mixer, int channel, EZUnitKind unit);

private:
    void LinkRead(CZIOEntity* entity) override;
    void UnlinkRead(CZIOEntity* entity) override;
    void OnExpressionChanged() override;
    void SetTarget(const CZScriptTarget& target);
    CZPoseMixer* GetMixer() const;
    bool ReadsTime() const;
    bool IsOwnInput(const CZIOEntity* entity, int paramId) const;

    CZScriptTarget m_target;
    bool m_timeDependent = false;
};

class CZCustomSensor : public CZClassOf<CZUniverseSensor, kZClassCustomSensor, kZTagCustomSensor>,
                       public CZScriptHolder {
public:
    CZCustomSensor() : CZScriptHolder(this) {}
    void Reset() override;
    bool IsParamSettable(int id) const override;
    CZIOEntity* GetHelper() const override { return GetScriptMap(); }
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    int GetTargetCount() const override;
    CZIOEntity* GetTarget(int index) const override;
    bool IsValid() const override { return HasValidScript(); }
    void OnParamRemoved(const CZEntityAddr& reference, bool wholeParam) override;
    bool DependsOn(const CZEntity* entity, int paramId) const override { return false; }
    void UnlinkEntity(CZEntity* entity, int paramId) override { DropExpressionOf(entity, paramId); }
    void Test() override;

    void SetUp(CZScriptMap* map);

private:
    void LinkRead(CZIOEntity* entity) override { LinkTo(entity); }
    void UnlinkRead(CZIOEntity* entity) override { UnlinkFrom(entity); }
    void OnExpressionChanged() override { m_isFirstTest = true; }

    bool m_lastTruth = false;
    bool m_isFirstTest = true;
};

class CZCustomAction : public CZClassOf<CZAction, kZClassCustomAction, kZTagCustomAction>,
                       public CZScriptHolder {
public:
    CZCustomAction() : CZScriptHolder(this) {}
    void Reset() override;
    bool IsParamSettable(int id) const override;
    CZIOEntity* GetHelper() const override { return GetScriptMap(); }
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    void Start(float late) override;
    bool IsValid() const override { return HasValidScript() && m_target.entity; }
    void OnParamRemoved(const CZEntityAddr& reference, bool wholeParam) override;
    bool DependsOn(const CZEntity* entity, int paramId) const override {
        return m_target.Matches(entity, paramId);
    }
    void UnlinkEntity(CZEntity* entity, int paramId) override { DropExpressionOf(entity, paramId); }
    int GetOutputCount() const override { return 1; }
    CZIOEntity* GetOutput(int index) const override { return m_target.entity; }
    bool AcceptsCondition(int condition) const override;
    bool AcceptsStopMode(int stopMode) const override;
    int DefaultStopMode() const override;

    void SetUp(CZScriptMap* map, CZIOEntity* entity, int paramId, int element, EZUnitKind unit);

private:
    void LinkRead(CZIOEntity* entity) override { LinkSource(entity); }
    void UnlinkRead(CZIOEntity* entity) override { UnlinkSource(entity); }
    void SetTarget(const CZScriptTarget& target);

    CZScriptTarget m_target;
};
