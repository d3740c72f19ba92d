/*
 * Turns keyed values into weighted wishes for the position, orientation or scale channel of a pose
 * mixer. When the driver is relative, AddWish first converts the value from the reference's frame;
 * it then hands it to the absolute channel or to the one for offsets. With a reference,
 * OnAllUpdated remembers the reference's change count and the object's pose, and OnDeactivated
 * compares both to decide whether to apply the animation once more. The setters keep m_relative
 * off while there is no reference.
 */
#include "animation/ks_anim_drivers.h"

#include "entity/entity_refs.h"
#include "scene/full_ks.h"

void CZBaseKSAnimDriver::Reset() {
    CZAnimDriver::Reset();
    m_reference = nullptr;
}

// ---- Links

CZPoseMixer* CZBaseKSAnimDriver::GetMixer() const {
    return static_cast<CZPoseMixer*>(m_target);
}

void CZBaseKSAnimDriver::Init(CZIOEntity* timeSource, int timeParamId, CZPoseMixer* mixer,
                              CZFullKS* reference, CZKeyedAnimMap* map) {
    m_reference = reference;
    m_relative = reference != nullptr;
    CZAnimDriver::Init(timeSource, timeParamId, map, mixer);
}

void CZBaseKSAnimDriver::Connect() {
    CZAnimDriver::Connect();
    // Registered even while m_relative is off, so SetRelative can switch without touching the
    // links.
    if (m_reference) m_reference->AddInputUser(this);
}

void CZBaseKSAnimDriver::Disconnect() {
    CZAnimDriver::Disconnect();
    if (m_reference) m_reference->RemoveInputUser(this);
}

bool CZBaseKSAnimDriver::SetPoseMixer(CZPoseMixer* oldMixer, CZPoseMixer* newMixer) {
    // Unlink while m_target still names the mixer being left; oldMixer isn't consulted.
    UnlinkTarget();
    m_target = newMixer;
    LinkTarget();
    return true;
}

void CZBaseKSAnimDriver::OnActivated() {
    // A pose captured before this activation no longer counts: IsInPlace fails until OnAllUpdated
    // has captured a new one.
    m_seen.changeCount = -1;
    CZAnimDriver::OnActivated();
}

void CZBaseKSAnimDriver::OnAllUpdated() {
    const CZFullKS* state = GetMixer() ? GetMixer()->GetKS() : nullptr;
    if (!m_reference || !state) return;
    m_seenReference = m_reference->GetChangeCount();
    m_seen.Capture(*state);
}

// Whether nothing else has changed the driver's part of the pose since the last update.
bool CZBaseKSAnimDriver::IsInPlace(const CZFullKS& state) const {
    if (m_seen.changeCount < 0) return false;
    if (GetTargetParamId() == kZMixPosition) return state.GetPosition().Equals(m_seen.position);
    if (GetTargetParamId() == kZMixScale) return state.GetScale().Equals(m_seen.scale);
    return ZQuatEquals(state.GetQuaternion(), m_seen.quaternion);
}

void CZBaseKSAnimDriver::OnDeactivated() {
    const CZFullKS* state = GetMixer() ? GetMixer()->GetKS() : nullptr;
    // GetFrame() is set only with a reference, so the last test can use m_reference. A change that
    // something else made to this channel is kept, and if the reference hasn't changed there is
    // nothing to catch up with.
    if (!GetFrame() || !state || IsAdditive() || !IsInPlace(*state) ||
        m_reference->GetChangeCount() == m_seenReference)
        return;
    // This only leaves a wish in the mixer, which must update afterwards to bring it into the
    // pose.
    ApplyAgain();
    GetMixer()->Update();
}

void CZBaseKSAnimDriver::SetReferenceKS(CZFullKS* state) {
    if (state == m_reference) return;
    if (m_reference) m_reference->RemoveInputUser(this);
    // Switched off while the old reference is still in place, so the driver is never relative to
    // null. Unlike Init, a new reference doesn't switch it on.
    if (!state) SetRelative(false);
    m_reference = state;
    if (m_reference) m_reference->AddInputUser(this);
    if (GetFramework()) GetFramework()->OnProcessorPriorityChanged(this);
}

void CZBaseKSAnimDriver::SetRelative(bool on) {
    if (on == m_relative || (on && !m_reference)) return;
    m_relative = on;
    // The reference is an input only while the driver is relative, so its place in the processor
    // order may change.
    if (GetFramework()) GetFramework()->OnProcessorPriorityChanged(this);
}

CZSlot CZBaseKSAnimDriver::GetInput(int slot) const {
    if (slot < 2) return CZAnimDriver::GetInput(slot);
    // An additive driver has its mixer channel in slot 3 when it is also relative, but in slot 2
    // when it isn't.
    if (slot == 2 && m_relative) return {m_reference, kZWholeEntity};
    // Offsets are added to the wishes of others.
    if (slot <= 3) return {m_target, GetTargetParamId()};
    return {};
}

CZSlot CZBaseKSAnimDriver::GetOutput(int slot) const {
    // Each absolute channel is followed by the one for its offsets.
    static_assert(kZMixPositionOffset == kZMixPosition + 1 && kZMixScaleFactor == kZMixScale + 1 &&
                  kZMixOrientationOffset == kZMixOrientation + 1);
    // IsAdditive() counts as 0 or 1: an additive position driver writes to kZMixPosition + 1,
    // which is kZMixPositionOffset.
    return {m_target, GetTargetParamId() + IsAdditive()};
}

bool CZBaseKSAnimDriver::DependsOnParam(CZEntity* entity, int paramId) const {
    return CZAnimDriver::DependsOnParam(entity, paramId) ||
           (entity == m_reference && paramId == kZWholeEntity);
}

// ---- Parameters

const CZParamRow* CZBaseKSAnimDriver::FindParam(int id) {
    static constexpr CZParamRow kRows[] = {
        ZParam<&CZBaseKSAnimDriver::m_relative, &CZBaseKSAnimDriver::SetRelative>(kZParamAnimRelative)};
    return ZFindParam<kRows>(id);
}

bool CZBaseKSAnimDriver::IsParamSettable(int id) const {
    return id == kZParamAnimRelative ? m_reference != nullptr : CZAnimDriver::IsParamSettable(id);
}

// ---- Streams

int CZBaseKSAnimDriver::WriteData(CZOStream& stream) {
    const int status = CZAnimDriver::WriteData(stream);
    return ZFailed(status) ? status : stream.WriteBool(m_relative);
}

int CZBaseKSAnimDriver::ReadData(CZIStream& stream) {
    const int status = CZAnimDriver::ReadData(stream);
    // Read straight into the field, since SetRelative(true) does nothing while m_reference is
    // null.
    return ZFailed(status) ? status : stream.ReadBool(&m_relative);
}

int CZBaseKSAnimDriver::WriteRefs(CZOStream& stream) {
    int status = CZAnimDriver::WriteRefs(stream);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, m_target);
    // The flag tells ReadLinks whether a reference follows. Mixer, flag, reference and map must
    // keep the same order there.
    if (!ZFailed(status)) status = stream.WriteBool(m_reference != nullptr);
    if (!ZFailed(status) && m_reference) status = ZWriteRef(*this, stream, m_reference);
    return ZFailed(status) ? status : ZWriteRef(*this, stream, m_map);
}

int CZBaseKSAnimDriver::ReadLinks(CZIStream& stream) {
    CZPoseMixer* mixer = nullptr;
    CZFullKS* reference = nullptr;
    CZKeyedAnimMap* map = nullptr;
    bool hasReference = false;
    int status = ZReadRef(*this, stream, kZClassPoseMixer, &mixer);
    if (!ZFailed(status)) status = stream.ReadBool(&hasReference);
    if (!ZFailed(status) && hasReference) status = ZReadRef(*this, stream, kZClassFullKS, &reference);
    if (!ZFailed(status)) status = ZReadRef(*this, stream, GetMapClassId(), &map);
    if (ZFailed(status)) return status;
    // Nothing is assigned until all reads have succeeded, so a failure keeps the old links.
    m_target = mixer;
    m_reference = reference;
    m_map = map;
    return status;
}

// ---- The channels

void CZKSPosAnimDriver::AddWish(CZVector3* position) {
    if (GetFrame()) GetFrame()->TransformPointInPlace(position);
    if (IsAdditive())
        GetMixer()->AddPositionOffset(*position, GetWeight());
    else
        GetMixer()->AddPosition(*position, GetWeight());
}

int CZKSOriAnimDriver::ReadData(CZIStream& stream) {
    const int status = CZBaseKSAnimDriver::ReadData(stream);
    // This channel accepts only interpolation without a curve, so a Bezier setting from the stream
    // becomes linear.
    if (GetInterpolation() == kZInterpBezier) SetInterpolation(kZInterpLinear);
    return status;
}

void CZKSOriAnimDriver::AddWish(CZOrientation* orientation) {
    if (GetFrame()) orientation->PreMultiplyBy(GetFrame()->GetRotation());
    if (IsAdditive())
        GetMixer()->AddOrientationOffset(*orientation, GetWeight());
    else
        GetMixer()->AddOrientation(*orientation, GetWeight());
}

void CZKSSclAnimDriver::AddWish(CZVector3* scale) {
    // A keyed scale of (2, 1, 1) under a reference scaled by (3, 1, 1) becomes (6, 1, 1). Below,
    // only the absolute scale is limited; a factor is passed on as it is.
    if (GetFrame()) *scale = ZMultiplyEach(*scale, GetFrame()->GetScale());
    if (IsAdditive())
        GetMixer()->AddScaleFactor(*scale, GetWeight());
    else
        GetMixer()->AddScale(ZLimitKSScale(*scale), GetWeight());
}
