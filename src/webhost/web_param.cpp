#include "webhost/web_param.h"

#include "animation/ks_edit_driver.h"
#include "core/param_value.h"
#include "core/persist_context.h"
#include "core/status.h"
#include "entity/action.h"
#include "entity/entity.h"
#include "framework/framework.h"
#include "framework/update_scheduler.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"
#include "webhost/replaced_values.h"

int CZWebParam::Bind(CZEntity* entity, int paramId, int element, int unitKind) {
    const int type = entity->GetParamType(paramId);
    if (type == kZParamTypeNone) return kZFailed;
    m_valueType = type;
    m_target.Set(entity, paramId, element);
    m_unitKind = unitKind;
    return kZDone;
}

void CZWebParam::Unbind() {
    m_name.Clear();
    m_target.Detach();
}

// ---- Values

int CZWebParam::GetValue(CZParamValue* value) const {
    CZEntity* entity = GetEntity();
    if (!entity) return kZFailed;
    value->SetType(kZParamTypeNone);
    entity->GetParamAt(GetParamId(), GetElement(), value);
    if (value->GetType() == kZParamTypeNone) return kZUnknownCommand;
    if (m_unitKind != kZUnitNone) ZParamValueToUserUnits(value, m_unitKind);
    return kZDone;
}

// Tells the processors that drive the object about its new pose; otherwise they would restore the old one.
static void DriveTo(CZFullKS* state, int paramId, const CZParamValue& value, CZFramework* framework) {
    const int type = value.GetType();
    const bool isVector = type == kZParamTypeVct3;
    if (!(paramId == kZParamKSPosition && isVector) && !(paramId == kZParamKSScale && isVector) &&
        !(paramId == kZParamKSOrientation && type == kZParamTypeOri))
        return;

    auto* driver = static_cast<CZKSEditDriver*>(framework->CreateProcessor(kZClassKSEditDriver));
    driver->ClearEdits();
    const int target = driver->AddTarget(framework->GetPoseMixer(state, kZMixerPriorityGroup, true));
    if (paramId == kZParamKSPosition) driver->SetPosition(target, value.GetVector3());
    if (paramId == kZParamKSOrientation) driver->SetOrientation(target, value.GetOrientation());
    if (paramId == kZParamKSScale) driver->SetScale(target, value.GetVector3());
    framework->AddProcessor(driver, true);
    framework->FinishUpdate();
}

// Whether setting a parameter of the entity depends on the places of objects: poses are kept relative to a
// group, constraints capture the present relation, and actions can start from the present pose.
static bool GoesByPlaces(const CZEntity* entity) {
    return entity && (entity->IsProcessor() || entity->IsAction() || entity->IsKindOf(kZClassFullKS));
}

int CZWebParam::SetValue(const char* text, CZFramework* framework, CZReplacedValues* replaced) {
    if (GoesByPlaces(GetEntity())) framework->FinishUpdate();
    CZEntity* entity = GetEntity();
    if (!entity) return kZFailed;
    const int paramId = GetParamId();
    // Actions are started and stopped by a parameter that scenes can't set.
    if (paramId != kZParamActionRun && !entity->IsParamSettable(paramId)) return kZWriteFailed;
    CZParamValue present(m_valueType), value(m_valueType);
    GetValue(&present);
    if (!replaced->Read({entity, paramId, GetElement()}, present, text, &value)) return kZBadStream;
    if (m_unitKind != kZUnitNone) ZParamValueFromUserUnits(&value, m_unitKind);

    // Setting the value can call a page function, which may delete the entity.
    const CZEntityAddr target(entity);
    entity->SetParamAt(paramId, GetElement(), value);
    // Update everything that depends on the value, even while the clock is stopped. An action may have
    // changed anything.
    const auto* changed = ZCastTo<CZIOEntity>(target.GetEntity());
    if (changed && !changed->IsAction())
        framework->GetUpdateScheduler()->RequestUpdate(*changed);
    else
        framework->RequestUpdate();
    if (auto* state = ZCastTo<CZFullKS>(target.GetEntity())) DriveTo(state, paramId, value, framework);
    return kZDone;
}

// ---- Streams

int CZWebParam::ReadRecord(CZIStream& stream, IZUniverseMgr* framework) {
    const char* name = nullptr;
    stream.ReadString(&name);
    m_name = name;
    stream.ReadBoundedValue(kZUnitUnconverted, &m_unitKind);
    const int status = m_target.Read(stream, framework);
    if (const CZEntity* entity = GetEntity()) m_valueType = entity->GetParamType(GetParamId());
    return status;
}

int CZWebParam::WriteRecord(CZOStream& stream, IZUniverseMgr* framework) const {
    stream.WriteString(m_name.c_str());
    stream.WriteBoundedValue(kZUnitUnconverted, unsigned(m_unitKind));
    return m_target.Write(stream, framework);
}
