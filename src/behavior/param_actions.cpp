/*
 * Writes values into the parameters of other entities, and a colour into a material, when an
 * action starts or stops. CZParamAction keeps the address of one element of a parameter and the
 * value it had before; the toggling and the setting action build on both. Their starts save the
 * old value first and then write at once, or hand the start value and the goal to m_play, so that
 * RestoreInitialState can undo the change later. When the parameter is removed, the target is
 * cleared and the action turns invalid. The read methods must follow the field order of the write
 * methods, with version checks for older streams.
 */
#include "behavior/param_actions.h"

#include "core/persist_context.h"
#include "entity/entity_refs.h"
#include "material/material.h"

// ---- A parameter as target

void CZParamAction::SetTargetParam(CZIOEntity* entity, int paramId, int element) {
    // SetTarget is given only the entity, so Set has to follow and fill in the parameter and the
    // element. A null entity with kZNoParam clears the target, which is how Reset and
    // OnParamRemoved use this method.
    SetTarget(&m_target, entity);
    m_target.Set(entity, paramId, element);
}

void CZParamAction::Reset() {
    SetTargetParam(nullptr, kZNoParam, 0);
    // The saved value belongs to the old target and must not be restored into another one.
    m_before.Clear();
    CZLinkedAction::Reset();
}

bool CZParamAction::DependsOn(const CZEntity* entity, int paramId) const {
    // Without the first test, a null entity would equal an empty target, and MatchParamId would be
    // called on null.
    return entity && entity == m_target.GetEntity() && entity->MatchParamId(paramId, m_target.GetParamId());
}

void CZParamAction::OnParamRemoved(const CZEntityAddr& reference, bool wholeParam) {
    // When the whole parameter goes, the element does not matter. Otherwise only the exact element
    // counts: a target on element 2 survives the removal of element 1.
    const bool isTarget = wholeParam ? reference.HasSameParam(m_target) : reference.Equals(m_target);
    if (isTarget) SetTargetParam(nullptr, kZNoParam, 0);
}

int CZParamAction::ReadTarget(CZIStream& stream) {
    const int status = m_target.Read(stream, GetFramework());
    CZEntity* entity = m_target.GetEntity();
    if (!entity) return status;
    // Reading fills in the address but does not link the action to the entity; that happens here.
    // An entity of another kind than CZIOEntity can't serve as an output, so the address lets go
    // of it. The status stays that of the read in both cases.
    if (auto* ioEntity = ZCastTo<CZIOEntity>(entity))
        LinkTarget(ioEntity);
    else
        m_target.Detach();
    return status;
}

void CZParamAction::SaveTarget() {
    // Has to run before the write of a start, or RestoreInitialState would bring back the new
    // value instead of the old one.
    m_before.Save(m_target.GetEntity(), m_target.GetParamId(), m_target.GetElement());
}

void CZParamAction::ApplyToTarget(const CZParamValue& value) {
    // The write may have side effects on the value, so use a copy.
    const CZParamValue copy = value;
    // The copy lives on the stack, so it outlasts the action if the write leads to its deletion.
    // For the same reason callers must not touch a member after this call; Start and Stop make it
    // their last step.
    ZApplyParam(m_target.GetEntity(), m_target.GetParamId(), m_target.GetElement(), copy);
}

void CZParamAction::AddToTarget(const CZParamValue& offset) {
    const CZParamValue copy = offset;
    // The offset can be a member of this action too, so it is copied as in ApplyToTarget.
    ZApplyParamOffset(m_target.GetEntity(), m_target.GetParamId(), m_target.GetElement(), copy);
}

void CZParamAction::RestoreInitialState() {
    m_before.Restore(m_target.GetEntity(), m_target.GetParamId(), m_target.GetElement());
}

// ---- Toggling between two values

void CZToggleParamAction::SetTargetAndStop(CZIOEntity* entity, int paramId, int element) {
    // Call SetValues first, because Stop writes m_stopValue into the new target at once. This
    // write saves nothing, so m_before stays as it was.
    BeginSetUp();
    SetTargetParam(entity, paramId, element);
    Stop();
}

void CZToggleParamAction::SetValues(const CZParamValue& start, const CZParamValue& stop) {
    m_startValue = start;
    m_stopValue = stop;
}

void CZToggleParamAction::Start(float late) {
    if (!m_target.GetEntity()) return;
    // Saved anew on each start, so m_before holds the value from just before the latest one. Stop
    // does not use it: it writes m_stopValue, and only RestoreInitialState goes back to the saved
    // value.
    SaveTarget();
    ApplyToTarget(m_startValue);
}

void CZToggleParamAction::Stop() {
    if (m_target.GetEntity()) ApplyToTarget(m_stopValue);
}

CZParamValue* CZToggleParamAction::FindValue(int id) {
    // Null means that the id is not one of the two values, and the callers then pass the request
    // on to the base class.
    return id == kZParamToggleStartValue  ? &m_startValue
           : id == kZParamToggleStopValue ? &m_stopValue
                                          : nullptr;
}

int CZToggleParamAction::GetParamType(int id) const {
    // FindValue only picks an address and changes nothing, so casting the const away alters no
    // state.
    const CZParamValue* value = const_cast<CZToggleParamAction*>(this)->FindValue(id);
    return value ? value->GetType() : CZStoppableAction::GetParamType(id);
}

int CZToggleParamAction::GetParamValue(int id, CZParamValue* value) {
    const CZParamValue* stored = FindValue(id);
    if (!stored) return CZStoppableAction::GetParamValue(id, value);
    *value = *stored;
    return 0;
}

int CZToggleParamAction::SetParamValue(int id, const CZParamValue& value) {
    CZParamValue* stored = FindValue(id);
    if (!stored) return CZStoppableAction::SetParamValue(id, value);
    *stored = value;
    // The new value is only stored. The target gets it at the next start or stop, even if the
    // action is running now.
    return 0;
}

int CZToggleParamAction::WriteData(CZOStream& stream) {
    int status = CZStoppableAction::WriteData(stream);
    // After a failure the remaining writes are skipped, and the first bad status is the one
    // returned.
    if (!ZFailed(status)) status = m_startValue.Write(stream);
    if (!ZFailed(status)) status = m_stopValue.Write(stream);
    if (!ZFailed(status)) status = stream.WriteFloat(m_unused);
    return ZFailed(status) ? status : m_before.Write(stream);
}

int CZToggleParamAction::ReadData(CZIStream& stream) {
    int status = CZStoppableAction::ReadData(stream);
    if (!ZFailed(status)) status = m_startValue.Read(stream);
    if (!ZFailed(status)) status = m_stopValue.Read(stream);
    bool dropped = false;
    // Streams up to 1.0.836 hold one more flag here. It has to be read, though its value is
    // dropped, or the float after it would start at the wrong place.
    if (!ZFailed(status) && stream.IsVersionAtMost(1, 0, 836)) status = stream.ReadBool(&dropped);
    if (!ZFailed(status)) status = stream.ReadFloat(&m_unused);
    return ZFailed(status) ? status : m_before.Read(stream);
}

// ---- Setting a value, at once or gradually

const CZParamRow* CZSetParamValAction::FindParam(int id) {
    // The value itself has no row, since its type is whatever was last stored in it; the three
    // methods for parameter access below handle it. Duration and interpolation go through setters,
    // while the relative flag is written directly.
    static constexpr CZParamRow kRows[] = {
        ZParam<&CZSetParamValAction::m_relative>(kZParamSetValRelative),
        ZParam<&CZSetParamValAction::m_duration, &CZSetParamValAction::SetDuration>(kZParamSetValDuration),
        ZParam<&CZSetParamValAction::m_interp, &CZSetParamValAction::SetInterpolation>(kZParamSetValInterp),
    };
    return ZFindParam<kRows>(id);
}

void CZSetParamValAction::SetUp(CZIOEntity* entity, int paramId, int element, CZAnimDriver* driver) {
    BeginSetUp();
    SetTargetParam(entity, paramId, element);
    SetDriver(driver);
}

void CZSetParamValAction::Start(float late) {
    if (!m_target.GetEntity()) return;
    // An earlier play that still runs would go on writing and replace the value that is set at
    // once below.
    if (!TakesTime()) m_play.Stop();  // the play of an earlier start
    SaveTarget();
    if (TakesTime()) {
        // With a saved value of 10 and m_value 5, a relative start plays from 10 to 15, and an
        // absolute one from 10 to 5.
        CZParamValue goal = m_value;
        if (m_relative) goal.Add(m_before.GetValue());
        m_play.Start(m_before.GetValue(), goal, m_duration, m_interp, late);
    } else if (m_relative) {
        AddToTarget(m_value);
    } else {
        ApplyToTarget(m_value);
    }
}

void CZSetParamValAction::OnParamRemoved(const CZEntityAddr& reference, bool wholeParam) {
    // The base class clears the target only if the removed parameter was this one. Comparing
    // before and after shows whether it did, and only then do the play and the driver have to go.
    const bool hadTarget = m_target.GetEntity();
    CZTabledParams::OnParamRemoved(reference, wholeParam);
    if (hadTarget && !m_target.GetEntity()) {
        m_play.Stop();
        SetDriver(nullptr);
    }
}

int CZSetParamValAction::GetParamType(int id) const {
    return id == kZParamSetValValue ? m_value.GetType() : CZTabledParams::GetParamType(id);
}

int CZSetParamValAction::GetParamValue(int id, CZParamValue* value) {
    if (id != kZParamSetValValue) return CZTabledParams::GetParamValue(id, value);
    *value = m_value;
    return 0;
}

int CZSetParamValAction::SetParamValue(int id, const CZParamValue& value) {
    if (id != kZParamSetValValue) return CZTabledParams::SetParamValue(id, value);
    // A play that is under way keeps the goal worked out at its start; the new value counts from
    // the next start.
    m_value = value;
    return 0;
}

int CZSetParamValAction::WriteData(CZOStream& stream) {
    int status = CZTabledParams::WriteData(stream);
    if (!ZFailed(status)) status = stream.WriteBool(m_relative);
    if (!ZFailed(status)) status = m_value.Write(stream);
    if (!ZFailed(status)) status = stream.WriteFloat(m_duration);
    // ReadData must pass the same bound, kZInterpLast, to read this value back.
    if (!ZFailed(status)) status = stream.WriteBoundedValue(kZInterpLast, unsigned(m_interp));
    return ZFailed(status) ? status : m_before.Write(stream);
}

int CZSetParamValAction::ReadData(CZIStream& stream) {
    int status = CZTabledParams::ReadData(stream);
    if (!ZFailed(status)) status = stream.ReadBool(&m_relative);
    if (!ZFailed(status)) status = m_value.Read(stream);
    // Fields that an older stream lacks keep the value they have. A stream between 1.0.809 and
    // 3.0.27 brings a duration but no interpolation.
    if (!ZFailed(status) && stream.IsVersionAtLeast(1, 0, 809)) status = stream.ReadFloat(&m_duration);
    if (!ZFailed(status) && stream.IsVersionAtLeast(3, 0, 27))
        status = stream.ReadBoundedValue(kZInterpLast, &m_interp);
    return ZFailed(status) ? status : m_before.Read(stream);
}

int CZSetParamValAction::WriteRefs(CZOStream& stream) {
    int status = WriteTarget(stream);
    // The driver is optional, so a flag goes ahead of the reference and tells ReadRefs whether one
    // follows.
    if (!ZFailed(status)) status = stream.WriteBool(GetDriver() != nullptr);
    return ZFailed(status) || !GetDriver() ? status : ZWriteRef(*this, stream, GetDriver());
}

int CZSetParamValAction::ReadRefs(CZIStream& stream) {
    int status = ReadTarget(stream);
    // In streams before 1.0.809 the record ends with the target, so there is no flag to read.
    if (ZFailed(status) || stream.IsVersionBefore(1, 0, 809)) return status;
    bool hasDriver = false;
    status = stream.ReadBool(&hasDriver);
    if (ZFailed(status) || !hasDriver) return status;
    CZAnimDriver* driver = nullptr;
    status = ZReadRef(*this, stream, kZClassAnimDriver, &driver);
    if (ZFailed(status)) return status;
    // For these streams the end modes that the driver has are replaced by ignore, whatever they
    // were.
    if (stream.IsVersionAtMost(1, 0, 836)) driver->SetEndModes(kZAnimIgnore);
    SetDriver(driver);
    return status;
}

// ---- Changing the colour of a material

CZMaterial* CZColorShiftAction::GetMaterial() const {
    return ZGetLinked<CZMaterial>(m_material);
}

void CZColorShiftAction::SetMaterial(CZMaterial* material) {
    BeginSetUp();
    SetTarget(&m_material, material);
}

void CZColorShiftAction::Reset() {
    SetTarget(&m_material, nullptr);
    CZStoppableAction::Reset();
}

void CZColorShiftAction::Start(float late) {
    if (!GetMaterial()) return;
    // Must be read before the colour is changed, because Stop writes it back.
    m_before = GetMaterial()->GetActiveColor();
    GetMaterial()->SetActiveColor(m_shift);
}

void CZColorShiftAction::Stop() {
    // Relies on an earlier Start: until then m_before has only its initial value, which is no
    // colour of this material.
    if (GetMaterial()) GetMaterial()->SetActiveColor(m_before);
}
