/*
 * Computes a target pose from a reference's pose and stored offsets, and hands it to a pose mixer
 * with the constraint's weight. Edits run the other way: the recapture methods read the
 * constrained object's present pose, which is reached through the mixer, and turn it back into
 * offsets. The bits of m_mode choose which parts are driven and whether the position offset
 * ignores the reference's rotation or scale, so they shape the inputs, the output channel and both
 * directions of the computation. Reference and mixer must be set before Link registers the
 * constraint with them. CZPoseCns adds the gizmo, the rules for its parameters and cloning.
 */
#include "scene/pose_cns.h"

#include "core/color.h"
#include "entity/entity_refs.h"
#include "render_gl/graph_port.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"
#include "scene/object.h"
#include "scene/pose_mixer.h"

// ---- The common part

void CZBasePoseCns::Reset() {
    // Unlink works through m_reference and m_mixer, so it has to run before they are cleared;
    // otherwise both would keep the constraint registered.
    Unlink();
    m_reference = nullptr;
    m_mixer = nullptr;
    CZConstraint::Reset();
}

CZVector3 CZBasePoseCns::GetPositionParam(int qualifier) const {
    return qualifier == kZWorldCoordinates ? ComputeTargetPosition() : m_positionOffset;
}

void CZBasePoseCns::SetPositionParam(int qualifier, const CZVector3& position) {
    if (qualifier == kZWorldCoordinates)
        RecapturePositionFrom(position);
    else
        m_positionOffset = position;
}

CZOrientation CZBasePoseCns::GetOrientationParam(int qualifier) const {
    return qualifier == kZWorldCoordinates ? ComputeTargetOrientation(m_orientationOffset)
                                           : m_orientationOffset;
}

// A world orientation is stored relative to the reference. If the reference is turned by 30
// degrees and the wanted orientation is 50 degrees about the same axis, the offset becomes 20, and
// ComputeTargetOrientation gets back to 50. Without a reference the value is stored as it is,
// which matches how the target is computed then.
void CZBasePoseCns::SetOrientationParam(int qualifier, const CZOrientation& orientation) {
    if (qualifier == kZWorldCoordinates && m_reference)
        m_orientationOffset.SetProduct(m_reference->GetRotation().GetInverse(), orientation);
    else
        m_orientationOffset.Set(orientation);
}

const CZParamRow* CZBasePoseCns::FindParam(int id) {
    using T = CZBasePoseCns;
    // Several setters do more than store. Switching a part on recaptures its offset, so an offset
    // meant to last must be set after the part is enabled. The two follow parameters are the
    // inverse of their mode bits: true means that the ignore bit is clear.
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::GetPositionParam, &T::SetPositionParam>(kZParamPoseCnsPositionOffset),
        ZParam<&T::GetOrientationParam, &T::SetOrientationParam>(kZParamPoseCnsOrientationOffset),
        ZParam<&T::m_scaleRatio, &T::SetScale>(kZParamPoseCnsScaleRatio),
        ZParam<&T::IsPositionEnabled, &T::SetPositionEnabled>(kZParamPoseCnsPosition),
        ZParam<&T::IsOrientationEnabled, &T::SetOrientationEnabled>(kZParamPoseCnsOrientation),
        ZParam<&T::IsScaleEnabled, &T::SetScaleEnabled>(kZParamPoseCnsScale),
        ZParam<[](const T& self) { return (self.m_mode & kIgnoreRotation) == 0; }, &T::SetFollowRotation>(
            kZParamPoseCnsFollowRotation),
        ZParam<[](const T& self) { return (self.m_mode & kIgnoreScale) == 0; }, &T::SetFollowScale>(
            kZParamPoseCnsFollowScale),
    };
    return ZFindParam<kRows>(id);
}

int CZBasePoseCns::WriteData(CZOStream& stream) {
    const int status = CZConstraint::WriteData(stream);
    if (ZFailed(status)) return status;
    m_positionOffset.Write(stream);
    m_orientationOffset.Write(stream);
    m_scaleRatio.Write(stream);
    // The highest mode bit is 0x20, so the mode fits into a byte. A new bit above 0x80 would be
    // lost here.
    stream.WriteUChar(uint8_t(m_mode));
    return stream.GetStatus();
}

int CZBasePoseCns::ReadData(CZIStream& stream) {
    const int status = CZConstraint::ReadData(stream);
    if (ZFailed(status)) return status;
    uint8_t mode = 0;
    m_positionOffset.Read(stream);
    m_orientationOffset.Read(stream);
    m_scaleRatio.Read(stream);
    stream.ReadUChar(&mode);
    // The mode is assigned directly because the setters would recapture and overwrite the offsets
    // that have just been read.
    m_mode = mode;
    return stream.GetStatus();
}

int CZBasePoseCns::WriteRefs(CZOStream& stream) {
    int status = CZConstraint::WriteRefs(stream);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, m_reference);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, m_mixer);
    return status;
}

// Both references are read into locals first, so a failure at either one leaves the members and
// their registrations as they were.
int CZBasePoseCns::ReadRefs(CZIStream& stream) {
    int status = CZConstraint::ReadRefs(stream);
    CZFullKS* reference = nullptr;
    CZPoseMixer* mixer = nullptr;
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassFullKS, &reference);
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClassPoseMixer, &mixer);
    if (ZFailed(status)) return status;
    m_reference = reference;
    m_mixer = mixer;
    Link();
    return status;
}

// With position, orientation and scale all off, Update has nothing to compute, so no inputs are
// reported. The ignore bits alone don't count.
int CZBasePoseCns::GetInputCount() const {
    return m_mode & (kPosition | kOrientation | kScale) ? 2 : 0;
}

CZSlot CZBasePoseCns::GetInput(int slot) const {
    if (slot == 0) return {const_cast<CZBasePoseCns*>(this), kZWholeEntity};

    // The parts of the reference's pose that matter to the enabled parts. The position follows all of them,
    // except those it is set to ignore.
    const bool position = IsPositionEnabled();
    // A followed rotation or scale moves the target position even when that part itself is off, so
    // it counts as an input too.
    const bool orientation = IsOrientationEnabled() || (position && !(m_mode & kIgnoreRotation));
    const bool scale = IsScaleEnabled() || (position && !(m_mode & kIgnoreScale));
    // Indexed by position as 1, orientation as 2 and scale as 4. With only the position enabled
    // and the rotation ignored, the index is 1 + 0 + 4 = 5, the position and scale.
    static constexpr int kParams[] = {
        kZWholeEntity,  kZParamKSPosition,      kZParamKSOrientation,      kZParamKSPositionOrientation,
        kZParamKSScale, kZParamKSPositionScale, kZParamKSOrientationScale, kZWholeEntity};
    return {m_reference, kParams[position + 2 * orientation + 4 * scale]};
}

CZSlot CZBasePoseCns::GetOutput(int slot) const {
    // The entries follow the values of the mode bits: position and scale give 1 + 4 = 5,
    // kZMixPosScale. The mask is needed because the ignore bits would lead past the eight entries.
    static constexpr int kChannels[] = {-1,         kZMixPosition, kZMixOrientation, kZMixPosOri,
                                        kZMixScale, kZMixPosScale, kZMixOriScale,    kZMixAll};
    return {m_mixer, kChannels[m_mode & (kPosition | kOrientation | kScale)]};
}

// Only adds weighted targets to the mixer and never writes to the constrained state itself. The
// scale target is the ratio times the reference's scale, axis by axis: a ratio of 2 and a scale of
// 3 give 6.
int CZBasePoseCns::Update() {
    if (!(m_mode & (kPosition | kOrientation | kScale)) || !m_reference || !m_mixer) return kZNothingToDo;
    const float weight = GetWeight();
    if (IsPositionEnabled()) m_mixer->AddPosition(ComputeTargetPosition(), weight);
    if (IsOrientationEnabled())
        m_mixer->AddOrientation(ComputeTargetOrientation(m_orientationOffset), weight);
    if (IsScaleEnabled()) m_mixer->AddScale(ZMultiplyEach(m_scaleRatio, m_reference->GetScale()), weight);
    return kZDone;
}

// Recaptures the parts that are enabled and that the mixer matches to the edited parameter. The
// result tells whether there was such a part. A part that is off keeps its old offset until it is
// switched on.
bool CZBasePoseCns::RecaptureOffsets(int flags, int paramId) {
    if (!m_mixer) return false;
    const bool position = IsPositionEnabled() && m_mixer->MatchParamId(paramId, kZMixPosition);
    const bool orientation = IsOrientationEnabled() && m_mixer->MatchParamId(paramId, kZMixOrientation);
    const bool scale = IsScaleEnabled() && m_mixer->MatchParamId(paramId, kZMixScale);
    if (position) RecapturePosition();
    if (orientation) RecaptureOrientation();
    if (scale) RecaptureScale();
    return position || orientation || scale;
}

// The mixer to leave is taken from m_mixer, not from oldMixer. A null newMixer is allowed: the
// constraint then has no constrained state, and Update does nothing.
bool CZBasePoseCns::SetPoseMixer(CZPoseMixer* oldMixer, CZPoseMixer* newMixer) {
    if (m_mixer) m_mixer->RemoveDriver(this);
    m_mixer = newMixer;
    if (m_mixer) m_mixer->AddDriver(this);
    return true;
}

CZFullKS* CZBasePoseCns::GetConstrainedKS() const {
    return m_mixer ? m_mixer->GetKS() : nullptr;
}

// An enabled position leaves no freedom to move: the object is held at the target, which is
// returned in value.
int CZBasePoseCns::GetTranslationFreedom(CZParamValue* value) {
    if (!IsPositionEnabled()) return CZConstraint::GetTranslationFreedom(value);
    value->SetVector3(ComputeTargetPosition());
    return kZFreedomFixed;
}

// Overwrites both pointers without unlinking, so a constraint that is already linked needs Unlink
// first.
void CZBasePoseCns::Attach(CZFullKS* reference, CZPoseMixer* mixer, bool recapture) {
    MarkLoaded();
    m_reference = reference;
    m_mixer = mixer;
    Link();
    // The mode must be set before the recapture, which skips parts that are off. The assignment
    // also clears the ignore bits, so the position follows rotation and scale again.
    m_mode = kPosition | kOrientation | kScale;
    if (recapture) RecaptureOffsets(kZRecaptureOffsets, kZWholeEntity);
}

void CZBasePoseCns::Link() {
    if (m_reference) m_reference->AddInputUser(this);
    if (m_mixer) m_mixer->AddDriver(this);
}

void CZBasePoseCns::Unlink() {
    if (m_reference) m_reference->RemoveInputUser(this);
    if (m_mixer) m_mixer->RemoveDriver(this);
}

// ---- Offsets

void CZBasePoseCns::RecapturePosition() {
    if (GetConstrainedKS()) RecapturePositionFrom(GetConstrainedKS()->GetPosition());
}

// ToOffset reads the reference without a test, so the check has to stay here. Without a reference
// the offset is left unchanged.
void CZBasePoseCns::RecapturePositionFrom(const CZVector3& position) {
    if (m_reference) m_positionOffset = ToOffset(position);
}

// The inverse of ComputeTargetPosition; the cases of both must stay in step, or a recapture would
// make the object jump. With the rotation ignored, a reference at x = 10 with scale 2 and a
// position at x = 16 give (16 - 10) / 2 = 3, and the way back gives 3 * 2 + 10 = 16.
CZVector3 CZBasePoseCns::ToOffset(const CZVector3& position) const {
    const CZVector3 moved = position - m_reference->GetPosition();
    CZVector3 offset;
    switch (m_mode & (kIgnoreRotation | kIgnoreScale)) {
        case 0:
            m_reference->InverseTransformPoint(position, &offset);
            return offset;
        case kIgnoreRotation:
            return ZDivideEach(moved, m_reference->GetScale());
        case kIgnoreScale:
            return m_reference->GetRotation().InverseRotate(moved);
        default:
            return moved;
    }
}

CZVector3 CZBasePoseCns::ComputeTargetPosition() const {
    // Without a reference the offset itself serves as the position in the world.
    if (!m_reference) return m_positionOffset;
    const CZVector3& origin = m_reference->GetPosition();
    CZVector3 target;
    switch (m_mode & (kIgnoreRotation | kIgnoreScale)) {
        case 0:
            m_reference->TransformPoint(m_positionOffset, &target);
            return target;
        case kIgnoreRotation:
            return ZMultiplyEach(m_positionOffset, m_reference->GetScale()) + origin;
        case kIgnoreScale:
            return m_reference->GetRotation().Rotate(m_positionOffset) + origin;
        default:
            return m_positionOffset + origin;
    }
}

void CZBasePoseCns::RecaptureOrientation() {
    if (!m_reference || !GetConstrainedKS()) return;
    // The inverse stands on the left because ComputeTargetOrientation multiplies by the
    // reference's rotation from the left; the two then cancel. Swapping the factors would give a
    // different offset as soon as the axes differ.
    m_orientationOffset.SetProduct(m_reference->GetRotation().GetInverse(),
                                   GetConstrainedKS()->GetOrientation());
}

CZOrientation CZBasePoseCns::ComputeTargetOrientation(const CZOrientation& offset) const {
    CZOrientation target;
    if (m_reference)
        target.SetProduct(m_reference->GetRotation(), offset);
    else
        target.Set(offset);
    return target;
}

void CZBasePoseCns::RecaptureScale() {
    if (!m_reference || !GetConstrainedKS()) return;
    // A ratio, not a difference, since Update multiplies it by the reference's scale: an object of
    // scale 6 and a reference of scale 3 give 2.
    m_scaleRatio = ZDivideEach(GetConstrainedKS()->GetScale(), m_reference->GetScale());
}

// Unlike RecaptureOffsets, this doesn't ask whether a part is enabled, so offsets of parts that
// are off are refreshed too. The range tests count every id from the whole vector to its Z
// component as that part; combined ids are listed under each part they contain.
void CZBasePoseCns::RecaptureForParam(int stateParamId) {
    const bool all = stateParamId == kZWholeEntity;
    if (all || (stateParamId >= kZParamKSPosition && stateParamId <= kZParamKSPositionZ) ||
        stateParamId == kZParamKSPositionOrientation || stateParamId == kZParamKSPositionScale)
        RecapturePosition();
    if (all || stateParamId == kZParamKSOrientation || stateParamId == kZParamKSPositionOrientation ||
        stateParamId == kZParamKSOrientationScale)
        RecaptureOrientation();
    if (all || (stateParamId >= kZParamKSScale && stateParamId <= kZParamKSScaleZ) ||
        stateParamId == kZParamKSPositionScale || stateParamId == kZParamKSOrientationScale)
        RecaptureScale();
}

// A part that is switched on starts from the object's present pose.
void CZBasePoseCns::SetEnabled(Mode bit, bool on) {
    // Setting a part to the state it already has must do nothing, as a recapture would replace an
    // offset that was set on purpose. After this test the bit is known to differ, so toggling it
    // is enough.
    if (((m_mode & bit) != 0) == on) return;
    m_mode ^= bit;
    if (on && bit == kPosition) RecapturePosition();
    if (on && bit == kOrientation) RecaptureOrientation();
    if (on && bit == kScale) RecaptureScale();
    // GetInput and GetOutput depend on the mode, so the framework is told when a part is switched
    // either way.
    if (GetFramework()) GetFramework()->OnProcessorPriorityChanged(this);
}

void CZBasePoseCns::SetPositionEnabled(bool on) {
    SetEnabled(kPosition, on);
}

void CZBasePoseCns::SetOrientationEnabled(bool on) {
    SetEnabled(kOrientation, on);
}

void CZBasePoseCns::SetScaleEnabled(bool on) {
    SetEnabled(kScale, on);
}

// The bit has the opposite sense of the argument: on means that it is clear.
void CZBasePoseCns::SetFollow(Mode ignoreBit, bool on) {
    if (((m_mode & ignoreBit) == 0) == on) return;
    m_mode ^= ignoreBit;
    // Only the position uses the ignore bits. While it is off there is nothing to convert, and
    // switching it on later recaptures with the new bits anyway.
    if (!IsPositionEnabled()) return;
    // The old offset was expressed under the other rule. Capturing it again after the toggle keeps
    // the object where it is.
    RecapturePosition();
    if (GetFramework()) GetFramework()->OnProcessorPriorityChanged(this);
}

void CZBasePoseCns::SetFollowRotation(bool on) {
    SetFollow(kIgnoreRotation, on);
}

void CZBasePoseCns::SetFollowScale(bool on) {
    SetFollow(kIgnoreScale, on);
}

void CZBasePoseCns::SetScale(const CZVector3& ratio) {
    m_scaleRatio = ZLimitKSScale(ratio);
}

// ---- The ordinary constraint

bool CZPoseCns::IsParamSettable(int id) const {
    // The first object of the constrained state decides: an offset can be set only if that object
    // may make the matching change. With no state or no object, the three offsets are settable.
    const CZFullKS* state = GetConstrainedKS();
    const CZObject* object = state ? state->GetFirstObject() : nullptr;
    switch (id) {
        case kZParamPoseCnsPositionOffset:
            return !object || object->CanMove();
        case kZParamPoseCnsOrientationOffset:
            return !object || object->CanRotate();
        case kZParamPoseCnsScaleRatio:
            return !object || object->CanScale();
        default:
            return CZBasePoseCns::IsParamSettable(id);
    }
}

int CZPoseCns::GetParamUnit(int id) const {
    if (id == kZParamPoseCnsPositionOffset) return kZParamUnitLength;
    return id == kZParamPoseCnsOrientationOffset ? kZParamUnitAngle : kZParamUnitNone;
}

// The orientation turns about the place given by the position offset, in the same coordinates as
// the qualifier asks for. For other parameters the pivot is left untouched.
void CZPoseCns::GetParamPivot(int id, int qualifier, CZVector3* pivot) {
    if (id == kZParamPoseCnsOrientationOffset) GetParamVct3(kZParamPoseCnsPositionOffset, qualifier, pivot);
}

void CZPoseCns::SetParamPivot(int id, int qualifier, const CZVector3& pivot) {
    if (id == kZParamPoseCnsOrientationOffset) SetParamVct3(kZParamPoseCnsPositionOffset, qualifier, pivot);
}

void CZPoseCns::GetGizmoPosition(CZVector3* position) {
    *position = ZGetGizmoFrameBetween(GetConstrainedKS(), m_reference).position;
}

void CZPoseCns::GetGizmoOrientation(CZOrientation* orientation) {
    *orientation = ZGetGizmoFrameBetween(GetConstrainedKS(), m_reference).orientation;
}

void CZPoseCns::Recapture() {
    RecaptureOffsets(kZRecaptureOffsets, kZWholeEntity);
}

void CZPoseCns::BeginManipulation(bool* remove) {
    *remove = true;
}

// A thin box along the line between the two objects. It stays marked stale, as the objects may move at any
// time.
void CZPoseCns::ComputeGizmoBox() {
    m_gizmoBox = ZGetGizmoBoxBetween(GetConstrainedKS(), m_reference);
}

void CZPoseCns::DrawGizmo(const CZCameraOptions& options, IZGraphPort3D* port) {
    if (!m_reference || !GetConstrainedKS()) return;
    const float size = ZGetGizmoSizeBetween(GetConstrainedKS(), m_reference);
    const CZVector3& position = GetConstrainedKS()->GetPosition();
    const bool positionSelected = IsPositionEnabled() && IsParamSelected(kZParamPoseCnsPositionOffset);

    // The line from the reference.
    SetGizmoColor(port, positionSelected);
    ZDrawLine(port, m_reference->GetPosition(), position);

    // The frame in which the object is held.
    CZMatrix4 frame;
    // Drawn at the object's present position but with the target orientation, so the tripod shows
    // how the object should be held even where the mixer yields something else. The unit scale
    // keeps the gizmo's size free of the object's scale.
    frame.SetTransform(position, ComputeTargetOrientation(m_orientationOffset), {1, 1, 1});
    port->PushMatrix();
    port->MultMatrix(frame);
    if (positionSelected) ZDrawWireCube(port, 0.2f * size);
    if (IsOrientationEnabled())
        ZDrawAxisTripod(port, 0.8f * size, 0, IsParamSelected(kZParamPoseCnsOrientationOffset));
    port->PopMatrix();
}

CZConstraint* CZPoseCns::CloneFor(CZFullKS* state) {
    CZPoseMixer* mixer = GetFramework()->GetPoseMixer(state, kZMixerPriorityNormal, true);
    auto* clone = static_cast<CZPoseCns*>(GetFramework()->CreateProcessor(kZClassPoseCns));
    if (!clone) return nullptr;
    // Attach switches all three parts on and captures the offsets from the new object's own pose,
    // so the clone holds it where it is now instead of taking over this constraint's offsets.
    clone->Attach(m_reference, mixer, true);
    // These calls can only switch parts off, since all are on after Attach. For a part that stays
    // on they return early and keep the captured offset.
    clone->SetPositionEnabled(IsPositionEnabled());
    clone->SetOrientationEnabled(IsOrientationEnabled());
    clone->SetScaleEnabled(IsScaleEnabled());
    GetFramework()->AddProcessor(clone, true);
    return clone;
}
