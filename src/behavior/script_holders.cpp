/*
 * Three users of a script map's expression. The relation is a processor that writes the value to a
 * parameter, or a weighted share of it to a pose mixer, on each Update. The sensor tests the value
 * as a truth and fires events when it changes, and the action applies it once when started.
 * Relation and action describe their destination by a CZScriptTarget and replace it through
 * SetTarget alone, which keeps the links to the target entity in step. Each reads its references
 * into locals first and takes them over once reading has succeeded.
 */
#include "behavior/script_holders.h"

#include "behavior/action_util.h"
#include "behavior/script_values.h"
#include "entity/action_trigger.h"
#include "entity/clock.h"
#include "entity/entity_refs.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"

namespace {

// Part of the stream format: the unit has to be read with the same bound that it was written with.
constexpr unsigned kUnitBound = 10;

// Indexes of the sensor's events, in the order in which CZCustomSensor::SetUp adds them.
enum EZCustomEvent : int { kTrueEvent = 0, kFalseEvent = 1, kChangedEvent = 2 };

// The unit isn't included, because the relation and the action write it themselves after the
// target.
int WriteParamTarget(const CZEntity& holder, CZOStream& stream, const CZScriptTarget& target) {
    const int status = ZWriteRef(holder, stream, target.entity);
    if (ZFailed(status)) return status;
    stream.WriteLong(target.paramId);
    return stream.WriteLong(target.element);
}

// Has to read the fields in the order in which WriteParamTarget writes them.
int ReadParamTarget(const CZEntity& holder, CZIStream& stream, CZScriptTarget* target) {
    const int status = ZReadRef(holder, stream, kZClassIOEntity, &target->entity);
    if (ZFailed(status)) return status;
    stream.ReadLong(&target->paramId);
    return stream.ReadLong(&target->element);
}

}  // namespace

// ---- Relation

void CZCustomRelation::SetUp(CZScriptMap* map, CZIOEntity* entity, int paramId, int element,
                             EZUnitKind unit) {
    MarkLoaded();
    SetTarget({entity, paramId, element, unit});
    SetScriptMap(map);
    // Comes last, because it searches the inputs of the map that was just set.
    OnExpressionChanged();
}

void CZCustomRelation::SetUp(CZScriptMap* map, CZPoseMixer* mixer, int channel, EZUnitKind unit) {
    // A mixer is an ordinary target whose parameter id is the channel; the element is unused and
    // stays 0.
    SetUp(map, mixer, channel, 0, unit);
}

void CZCustomRelation::Reset() {
    SetScriptMap(nullptr);
    SetTarget({});
    CZMixableProcessor::Reset();
}

void CZCustomRelation::SetTarget(const CZScriptTarget& target) {
    // The old entity has to be released before m_target is overwritten, as nothing else here
    // remembers it. This way the relation is listed as a driver of its present target only. An
    // empty target just detaches it.
    if (m_target.entity) m_target.entity->RemoveDriver(this);
    m_target = target;
    if (m_target.entity) m_target.entity->AddDriver(this);
}

bool CZCustomRelation::SetPoseMixer(CZPoseMixer* oldMixer, CZPoseMixer* newMixer) {
    // The null test matters: a relation without a target would otherwise match a null oldMixer.
    if (!oldMixer || m_target.entity != oldMixer) return false;
    // Channel, element and unit carry over to the new mixer.
    CZScriptTarget target = m_target;
    target.entity = newMixer;
    SetTarget(target);
    return true;
}

CZPoseMixer* CZCustomRelation::GetMixer() const {
    // Null for a plain entity. The result decides between the two kinds of target throughout this
    // class.
    return ZCastTo<CZPoseMixer>(m_target.entity);
}

bool CZCustomRelation::IsParamSettable(int id) const {
    return GetFramework()->AllowsScriptEditing() && CZMixableProcessor::IsParamSettable(id);
}

int CZCustomRelation::GetInputCount() const {
    const CZScriptMap* map = GetScriptMap();
    return map ? map->GetInputCount() : 0;
}

CZSlot CZCustomRelation::GetInput(int slot) const {
    // Needs a script map. Slots below GetInputCount meet this, since the count is 0 without one.
    return GetScriptMap()->GetInput(slot);
}

CZSlot CZCustomRelation::GetOutput(int slot) const {
    return {m_target.entity, m_target.paramId};
}

int CZCustomRelation::GetPriority() const {
    return kZMixerPriorityPhysics;
}

int CZCustomRelation::GetSlotPriority(int slot) const {
    // An expression can read what it writes, such as a position that adds to itself. Such an input
    // gets a fixed priority just below the relation's own instead of the one that the base class
    // would give.
    const CZSlot input = GetInput(slot);
    return IsOwnInput(input.entity, input.paramId) ? GetPriority() - 1
                                                   : CZMixableProcessor::GetSlotPriority(slot);
}

// Whether the relation itself writes a parameter, directly or through its mixer.
bool CZCustomRelation::IsOwnInput(const CZIOEntity* entity, int paramId) const {
    const CZPoseMixer* mixer = GetMixer();
    if (!mixer) return m_target.Matches(entity, paramId);
    // A mixer passes its result on to its KS, so an expression reads the written value there and
    // not from the mixer. The null test keeps an empty input from matching a mixer without a KS.
    if (!entity || entity != mixer->GetKS()) return false;
    // The position is the default, for both the position channel and its offset; the tests below
    // replace it for the other channels.
    int written = kZParamKSPosition;
    if (m_target.paramId == kZMixOrientation || m_target.paramId == kZMixOrientationOffset)
        written = kZParamKSOrientation;
    if (m_target.paramId == kZMixScale || m_target.paramId == kZMixScaleFactor) written = kZParamKSScale;
    return entity->MatchParamId(paramId, written);
}

bool CZCustomRelation::DrivesParam(CZEntity* entity, int paramId) const {
    // Compares with the target itself, so for a mixer this means the mixer and its channel, unlike
    // in IsOwnInput.
    return m_target.Matches(entity, paramId);
}

void CZCustomRelation::OnLinkedParamRemoved(const CZEntityAddr& reference, bool wholeParam) {
    DropExpressionOf(reference, wholeParam);
}

void CZCustomRelation::LinkRead(CZIOEntity* entity) {
    entity->AddInputUser(this);
}

void CZCustomRelation::UnlinkRead(CZIOEntity* entity) {
    entity->RemoveInputUser(this);
}

// The relation's position in the processor graph depends on its inputs. An inactive one is placed when it is
// activated.
void CZCustomRelation::OnExpressionChanged() {
    const bool readsTime = ReadsTime();
    const bool changes = readsTime != m_timeDependent;
    // Stored before the test for activity, so that the flag is also right for a relation that is
    // activated later.
    m_timeDependent = readsTime;
    if (!IsActive()) return;
    GetFramework()->OnProcessorPriorityChanged(this);
    // Reported only when the dependence on time has changed, whereas any new expression can alter
    // the priority.
    if (changes) GetFramework()->OnProcessorActiveChanged(this, readsTime);
}

bool CZCustomRelation::ReadsTime() const {
    for (int i = 0; i < GetInputCount(); i++) {
        const CZSlot input = GetInput(i);
        // The id alone is enough here, as the clock function's slot may lack an entity. An input
        // that is a whole entity needs the test for its class.
        if (input.paramId == kZParamClockTime) return true;
        if (input.paramId == kZWholeEntity && input.entity && input.entity->IsKindOf(kZClassClock))
            return true;
    }
    return false;
}

void CZCustomRelation::OnActivated() {
    // Drops what the map cached before the activation, so that the first Update doesn't build on
    // old values.
    if (CZScriptMap* map = GetScriptMap()) map->ResetCaches();
}

int CZCustomRelation::Update() {
    CZParamValue value;
    // Without a value the target keeps what it has.
    if (!ComputeParam(m_target.entity, m_target.paramId, m_target.unit, &value)) return kZNothingToDo;
    CZPoseMixer* mixer = GetMixer();
    if (!mixer) {
        // A direct write replaces the parameter at the given element and ignores the weight, which
        // only mixers use.
        m_target.entity->SetParamAt(m_target.paramId, m_target.element, value);
        return kZDone;
    }
    // The mixer collects weighted shares, so several relations can act on one channel. The type
    // read from the value has to be the one that the channel takes.
    switch (m_target.paramId) {
        case kZMixPosition:
            mixer->AddPosition(value.GetVector3(), GetWeight());
            return kZDone;
        case kZMixPositionOffset:
            mixer->AddPositionOffset(value.GetVector3(), GetWeight());
            return kZDone;
        case kZMixOrientation:
            mixer->AddOrientation(value.GetOrientation(), GetWeight());
            return kZDone;
        case kZMixOrientationOffset:
            mixer->AddOrientationOffset(value.GetOrientation(), GetWeight());
            return kZDone;
        case kZMixScale:
            mixer->AddScale(value.GetVector3(), GetWeight());
            return kZDone;
        case kZMixScaleFactor:
            mixer->AddScaleFactor(value.GetVector3(), GetWeight());
            return kZDone;
        // The id is no channel known here, so the value is dropped.
        default:
            return kZNothingToDo;
    }
}

int CZCustomRelation::WriteRefs(CZOStream& stream) {
    int status = CZMixableProcessor::WriteRefs(stream);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, GetScriptMap());
    if (ZFailed(status)) return status;
    const CZPoseMixer* mixer = GetMixer();
    // At most one flag is set, and none for a relation without a target. The flags tell ReadRefs
    // which block follows.
    stream.WriteBools2(mixer, m_target.entity && !mixer);
    if (mixer) {
        status = ZWriteRef(*this, stream, mixer);
        if (!ZFailed(status)) status = stream.WriteLong(m_target.paramId);
    } else if (m_target.entity) {
        status = WriteParamTarget(*this, stream, m_target);
    }
    return ZFailed(status) ? status : stream.WriteBoundedValue(kUnitBound, unsigned(m_target.unit));
}

int CZCustomRelation::ReadRefs(CZIStream& stream) {
    int status = CZMixableProcessor::ReadRefs(stream);
    CZScriptMap* map = nullptr;
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassScriptMap, &map);
    if (ZFailed(status)) return status;

    // A stream that sets both means the mixer.
    bool hasMixer = false, hasEntity = false;
    // Streams up to this version hold a single flag, and an entity target follows whenever there
    // is no mixer.
    if (stream.IsVersionAtMost(1, 5, 113)) {
        status = stream.ReadBool(&hasMixer);
        hasEntity = !hasMixer;
    } else {
        status = stream.ReadBools2(&hasMixer, &hasEntity);
    }
    // Two separate targets, because a stream with both flags holds both blocks. Each has to be
    // read to reach the data behind it, even though the entity is then discarded.
    CZScriptTarget mixerTarget, target;
    if (hasMixer && !ZFailed(status)) {
        status = ZReadRef(*this, stream, kZClassPoseMixer, &mixerTarget.entity);
        stream.ReadLong(&mixerTarget.paramId);
    }
    if (hasEntity && !ZFailed(status)) status = ReadParamTarget(*this, stream, &target);
    if (ZFailed(status)) return status;
    if (hasMixer) target = mixerTarget;
    // Read after the choice of the target, so that the unit applies to either kind. Streams before
    // this version have none and leave the default.
    if (stream.IsVersionAtLeast(1, 0, 813)) stream.ReadBoundedValue(kUnitBound, &target.unit);

    SetTarget(target);
    SetScriptMap(map);
    OnExpressionChanged();
    return stream.GetStatus();
}

// ---- Sensor

void CZCustomSensor::SetUp(CZScriptMap* map) {
    BeginSetUp();
    // The order of the names defines the event indexes that Test uses.
    for (const char* name : {"OnTrueScriptValue", "OnFalseScriptValue", "OnChangedScriptValue"})
        AddEvent(name);
    SetScriptMap(map);
}

void CZCustomSensor::Reset() {
    SetScriptMap(nullptr);
    CZUniverseSensor::Reset();
}

bool CZCustomSensor::IsParamSettable(int id) const {
    return GetFramework()->AllowsScriptEditing() && id != kZWholeEntity;
}

int CZCustomSensor::GetTargetCount() const {
    const CZScriptMap* map = GetScriptMap();
    return map ? map->GetInputCount() : 0;
}

CZIOEntity* CZCustomSensor::GetTarget(int index) const {
    // The range test also covers a sensor without a map, whose count is 0.
    return index >= 0 && index < GetTargetCount() ? GetScriptMap()->GetInput(index).entity : nullptr;
}

void CZCustomSensor::OnParamRemoved(const CZEntityAddr& reference, bool wholeParam) {
    DropExpressionOf(reference, wholeParam);
}

void CZCustomSensor::Test() {
    CZParamValue value;
    const CZScriptMap* map = GetScriptMap();
    // A test without a usable value leaves the stored truth alone, so true, no value, true fires
    // just once.
    if (!map || !map->Evaluate(&value) || !ZScriptCanConvert(value.GetType(), kZParamTypeBool)) return;

    const bool isTrue = ZScriptIsTrue(value);
    const bool isFirst = m_isFirstTest;
    // The first test always fires, later ones only on a change. For true, true, false this gives
    // the true event, nothing, and then the false and the changed event.
    if (!isFirst && isTrue == m_lastTruth) return;
    // Both members are updated before any event fires, as the sensor may be gone afterwards. For
    // the same reason isFirst is a local copy.
    m_lastTruth = isTrue;
    m_isFirstTest = false;

    // The sensor's actions can call the page, which can delete this sensor.
    const CZEntityAddr self(this);
    FireEvent(isTrue ? kTrueEvent : kFalseEvent, true, 0);
    if (!isFirst && self.GetEntity()) FireEvent(kChangedEvent, true, 0);
}

int CZCustomSensor::WriteRefs(CZOStream& stream) {
    const int status = CZUniverseSensor::WriteRefs(stream);
    return ZFailed(status) ? status : ZWriteRef(*this, stream, GetScriptMap());
}

int CZCustomSensor::ReadRefs(CZIStream& stream) {
    int status = CZUniverseSensor::ReadRefs(stream);
    CZScriptMap* map = nullptr;
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassScriptMap, &map);
    if (!ZFailed(status)) SetScriptMap(map);
    return status;
}

// ---- Action

void CZCustomAction::SetUp(CZScriptMap* map, CZIOEntity* entity, int paramId, int element, EZUnitKind unit) {
    BeginSetUp();
    SetTarget({entity, paramId, element, unit});
    SetScriptMap(map);
}

void CZCustomAction::Reset() {
    SetScriptMap(nullptr);
    SetTarget({});
    CZAction::Reset();
}

void CZCustomAction::SetTarget(const CZScriptTarget& target) {
    // The same order as in the relation: the old entity is unlinked while m_target still names it.
    if (m_target.entity) UnlinkTarget(m_target.entity);
    m_target = target;
    if (m_target.entity) LinkTarget(m_target.entity);
}

bool CZCustomAction::IsParamSettable(int id) const {
    return GetFramework()->AllowsScriptEditing() && id != kZWholeEntity;
}

void CZCustomAction::OnParamRemoved(const CZEntityAddr& reference, bool wholeParam) {
    DropExpressionOf(reference, wholeParam);
}

void CZCustomAction::Start(float late) {
    CZParamValue value;
    // Sets the value once. The lateness plays no part, because nothing runs on from here, and
    // without a value the target stays as it is.
    if (ComputeParam(m_target.entity, m_target.paramId, m_target.unit, &value))
        ZApplyParam(m_target.entity, m_target.paramId, m_target.element, value);
}

bool CZCustomAction::AcceptsCondition(int condition) const {
    return condition != kZConditionRisingEdge;
}

bool CZCustomAction::AcceptsStopMode(int stopMode) const {
    // The action is over as soon as it has started, so there is nothing to stop.
    return stopMode == kZStopNotStoppable;
}

int CZCustomAction::DefaultStopMode() const {
    return kZStopNotStoppable;
}

int CZCustomAction::WriteRefs(CZOStream& stream) {
    int status = CZAction::WriteRefs(stream);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, GetScriptMap());
    // No flags precede the target as they do for the relation, since an action has no separate
    // form for mixers.
    if (!ZFailed(status)) status = WriteParamTarget(*this, stream, m_target);
    return ZFailed(status) ? status : stream.WriteBoundedValue(kUnitBound, unsigned(m_target.unit));
}

int CZCustomAction::ReadRefs(CZIStream& stream) {
    int status = CZAction::ReadRefs(stream);
    CZScriptMap* map = nullptr;
    CZScriptTarget target;
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassScriptMap, &map);
    if (!ZFailed(status)) status = ReadParamTarget(*this, stream, &target);
    if (!ZFailed(status)) status = stream.ReadBoundedValue(kUnitBound, &target.unit);
    // On failure the present target and map stay in use.
    if (ZFailed(status)) return status;
    SetTarget(target);
    SetScriptMap(map);
    return status;
}
