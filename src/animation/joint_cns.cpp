/*
 * Holds a child to its parent through two anchors, each stored in the frame of its own object.
 * Update refreshes the joint's value, gets the wanted orientation and anchor point in the world,
 * and places the child so that its own anchor lands on that point. Joints with an axis derive the
 * orientation from the parent's anchor, turned by the value. Moving the parent's anchor recaptures
 * the child's, so the two keep describing the present pose.
 */
#include "animation/joint_cns.h"

#include <utility>

#include "animation/constraint_util.h"
#include "core/param_value.h"
#include "core/persist_context.h"
#include "core/status.h"
#include "entity/universe_mgr.h"
#include "scene/full_ks.h"
#include "scene/pose_mixer.h"

// ---- Conversion between an object's frame and the world

CZVector3 ZPointToWorld(const CZFullKS* state, CZVector3 point) {
    // In these four conversions a null state stands for the world itself, and the value comes back
    // unchanged.
    if (state) state->TransformPointInPlace(&point);
    return point;
}

CZVector3 ZPointToLocal(const CZFullKS* state, CZVector3 point) {
    if (state) state->InverseTransformPointInPlace(&point);
    return point;
}

CZOrientation ZTurnToWorld(const CZFullKS* state, const CZOrientation& orientation) {
    return state ? state->GetRotation() * orientation : orientation;
}

CZOrientation ZTurnToLocal(const CZFullKS* state, const CZOrientation& orientation) {
    // The inverse goes on the left to undo ZTurnToWorld, which puts the rotation there.
    return state ? state->GetRotation().GetInverse() * orientation : orientation;
}

// ---- Links

void CZJointCns::Setup(CZFullKS* child, CZFullKS* parent, CZPoseMixer* mixer, bool placeAnchors) {
    AttachTo(child, parent, mixer);
    if (!placeAnchors) return;
    // The setters convert through the linked objects, so they must follow AttachTo. A child at (4,
    // 0, 0) and a parent at the origin get their anchor at (2, 0, 0).
    SetAnchorPosition((child->GetPosition() + parent->GetPosition()) * 0.5f);
    SetAnchorOrientation({});
}

void CZJointCns::SwapParentChild(CZPoseMixer* newMixer) {
    // Each anchor is in its own object's frame, so it has to change roles together with that
    // object.
    std::swap(m_childAnchor.position, m_parentAnchor.position);
    Unlink();
    // The arguments are read after Unlink, which therefore has to leave both pointers in place.
    AttachTo(m_target, m_state, newMixer);
    TellSlotsChanged();
}

void CZJointCns::SetFree(bool on) {
    if (on == m_free) return;
    m_free = on;
    // The number of outputs has changed.
    TellSlotsChanged();
}

// ---- The record in a stream

int CZJointCns::WriteData(CZOStream& stream) {
    const int status = CZPairCns::WriteData(stream);
    return ZFailed(status) ? status : stream.WriteBool(m_ownedByChain);
}

int CZJointCns::ReadData(CZIStream& stream) {
    const int status = CZPairCns::ReadData(stream);
    return ZFailed(status) ? status : stream.ReadBool(&m_ownedByChain);
}

// ---- The processor

CZSlot CZJointCns::GetOutput(int slot) const {
    // Slot 0 drives the child's pose; any other slot stands for the joint's own value.
    if (slot == 0) return {m_mixer, kZMixPosOri};
    return {const_cast<CZJointCns*>(this), GetValueParam()};
}

int CZJointCns::GetPriority() const {
    return kZMixerPriorityJoint;
}

int CZJointCns::Update() {
    if (!IsAttached()) return kZNothingToDo;
    // The value has to be current before the orientation is asked for, since that can depend on
    // it.
    UpdateValue();
    const CZOrientation orientation = GetWantedOrientation();
    // The way from the child's origin to its anchor, in the child's frame but at world size. An
    // anchor at (1, 0, 0) with a scale of 2 gives (2, 0, 0); if the wanted anchor is at (5, 0, 0)
    // and there is no turn, the child goes to (3, 0, 0).
    const CZVector3 arm = ZMultiplyEach(m_childAnchor.position, m_state->GetScale());
    CZVector3 position = GetWantedAnchor() - orientation.Rotate(arm);
    // A difference within the noise counts as none, so that the child can come to rest.
    if (position.NearlyEquals(m_state->GetPosition(), m_noise)) position = m_state->GetPosition();
    m_mixer->AddPosition(position, GetWeight());
    m_mixer->AddOrientation(orientation, GetWeight());
    return kZDone;
}

bool CZJointCns::RecaptureOffsets(int flags, int paramId) {
    if (!IsAttached()) return false;
    // Values take precedence: with both flags set, the anchors stay as they are.
    if (flags & kZRecaptureValues) {
        UpdateValue();
        return true;
    }
    if (!(flags & kZRecaptureOffsets) || IsOwnedByChain()) return false;
    if (!m_mixer->MatchParamId(paramId, kZMixAll)) return false;
    // Turning the child also moves its anchor point, so the position is recaptured for any
    // matching change, but the orientation only when that was changed.
    RecaptureChildPosition();
    if (m_mixer->MatchParamId(paramId, kZMixOrientation)) RecaptureChildOrientation();
    return true;
}

int CZJointCns::GetEditParamFor(int flags, int paramId) const {
    return flags & kZRecaptureValues ? GetValueParam() : kZNoParam;
}

int CZJointCns::GetTranslationFreedom(CZParamValue* value) {
    value->SetVector3(ZPointToWorld(m_state, m_childAnchor.position));
    return kZFreedomFixed;
}

// ---- Anchors

CZVector3 CZJointCns::GetAnchorPosition() const {
    return ZPointToWorld(m_target, m_parentAnchor.position);
}

CZOrientation CZJointCns::GetAnchorOrientation() const {
    return ZTurnToWorld(m_target, m_parentAnchor.orientation);
}

void CZJointCns::SetAnchorPosition(const CZVector3& position) {
    // The parent's anchor is set first, because the child's is then computed from the wanted
    // anchor.
    m_parentAnchor.position = ZPointToLocal(m_target, position);
    RecaptureChildPosition();
}

void CZJointCns::SetAnchorOrientation(const CZOrientation& orientation) {
    m_parentAnchor.orientation = ZTurnToLocal(m_target, orientation);
    OnAnchorTurned();
}

// Takes a world direction, brings it into the parent's frame if there is one, and points the X
// axis of the parent's anchor along it. A zero axis is ignored.
void CZJointCns::SetAxis(const CZVector3& axis) {
    if (axis.IsZero()) return;
    m_parentAnchor.orientation.PointAxisAt(0, m_target ? m_target->GetRotation().InverseRotate(axis) : axis);
    OnAnchorTurned();
}

void CZJointCns::RecaptureChildPosition() {
    m_childAnchor.position = ZPointToLocal(m_state, GetWantedAnchor());
}

// ---- Joints with an axis

int CZAxisJointCns::WriteData(CZOStream& stream) {
    const int status = CZJointCns::WriteData(stream);
    if (ZFailed(status)) return status;
    m_parentAnchor.Write(stream);
    m_childAnchor.Write(stream);
    stream.WriteFloat(m_value);
    stream.WriteBool(m_free);
    stream.WriteBool(m_limited);
    stream.WriteFloat(m_min);
    stream.WriteFloat(m_max);
    return stream.GetStatus();
}

int CZAxisJointCns::ReadData(CZIStream& stream) {
    const int status = CZJointCns::ReadData(stream);
    if (ZFailed(status)) return status;
    m_parentAnchor.Read(stream);
    m_childAnchor.Read(stream);
    stream.ReadFloat(&m_value);
    float unused = 0;
    // Records up to 1.0.813 have one more number here. It must be consumed, or the flags would be
    // read from its bytes.
    if (stream.IsVersionAtMost(1, 0, 813)) stream.ReadFloat(&unused);
    stream.ReadBool(&m_free);
    stream.ReadBool(&m_limited);
    stream.ReadFloat(&m_min);
    stream.ReadFloat(&m_max);
    return stream.GetStatus();
}

CZConstraint* CZAxisJointCns::CloneFor(CZFullKS* state) {
    CZPoseMixer* mixer = nullptr;
    auto* clone = MakeClone<CZAxisJointCns>(state, &mixer);
    if (!clone) return nullptr;
    // Places no anchors, since they are copied next. The clone hangs from the same parent as this
    // joint.
    clone->Setup(state, m_target, mixer, false);
    clone->m_parentAnchor = m_parentAnchor;
    clone->m_childAnchor = m_childAnchor;
    clone->m_free = m_free;
    clone->m_valueSet = m_valueSet;
    clone->m_value = m_value;
    clone->m_limited = m_limited;
    clone->m_min = m_min;
    clone->m_max = m_max;
    clone->m_atLimit = m_atLimit;
    // Comes last, so that the framework gets the clone with all its settings in place.
    GetFramework()->AddProcessor(clone, true);
    return clone;
}

void CZAxisJointCns::SwapParentChild(CZPoseMixer* newMixer) {
    // Done before the base class links the objects anew and announces the change, so both see
    // complete anchors.
    std::swap(m_childAnchor.orientation, m_parentAnchor.orientation);
    CZJointCns::SwapParentChild(newMixer);
}

float CZAxisJointCns::GetNumber(EZJointParam param) const {
    return param == EZJointParam::kValue ? m_value : CZJointCns::GetNumber(param);
}

int CZAxisJointCns::GetAxisCode() const {
    return ZFindBoxFace(m_parentAnchor.orientation.GetXAxis());
}

// The code is read in the parent's frame, but written in the world's: scenes rely on it.
void CZAxisJointCns::SetAxisCode(int code) {
    CZVector3 axis = m_parentAnchor.orientation.GetXAxis();
    if (ZSetAxisPreset(code, &axis)) SetAxis(axis);
}

// The orientation of the parent's anchor, turned by the joint's value.
CZOrientation CZAxisJointCns::GetTurnedAnchor() const {
    CZOrientation turned = GetAnchorOrientation();
    turned.MultiplyBy(GetTurn());
    return turned;
}

// Solves for the child's rotation that brings its anchor onto the turned one: wanted * child
// anchor = turned anchor. If the turned anchor is at 90 degrees about X and the child's at 30, the
// child is turned by 60.
CZOrientation CZAxisJointCns::GetWantedOrientation() const {
    CZOrientation wanted = GetTurnedAnchor();
    wanted.MultiplyByInverse(m_childAnchor.orientation);
    return wanted;
}

// The reverse of GetWantedOrientation: it picks the child's anchor so that the wanted orientation
// equals the present one, and the child does not turn at the next update while the value stays the
// same.
void CZAxisJointCns::RecaptureChildOrientation() {
    m_childAnchor.orientation = ZTurnToLocal(m_state, GetTurnedAnchor());
}
