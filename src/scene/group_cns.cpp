#include "scene/group_cns.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "core/status.h"
#include "entity/universe_mgr.h"
#include "scene/full_ks.h"
#include "scene/object.h"
#include "scene/pose_lookup.h"
#include "scene/pose_mixer.h"

bool CZGroupCns::IsParamSettable(int id) const {
    if (id >= kZParamPoseCnsPositionOffset && id <= kZParamPoseCnsFollowScale) return false;
    return CZBasePoseCns::IsParamSettable(id);
}

void CZGroupCns::EnableFreeParts() {
    const CZFullKS* state = GetConstrainedKS();
    const CZObject* object = state->GetFirstObject();
    const bool isEndBone = object && object->IsEndBone();
    bool position = false, orientation = false, scale = false;
    for (const CZProcessor* driver : state->GetDrivers()) {
        if (position && orientation && scale) break;
        // Mixers that keep an object within bounds only correct its place, so they don't count.
        const int priority = driver->GetPriority();
        if (!driver->IsActive() || !driver->IsPoseOwner() || priority == kZMixerPriorityGroup ||
            priority == kZMixerPriorityBounds)
            continue;
        bool drivesPosition = false, drivesOrientation = false, drivesScale = false;
        static_cast<const CZPoseOwner*>(driver)->GetDrivenChannels(isEndBone, &drivesPosition,
                                                                   &drivesOrientation, &drivesScale);
        position |= drivesPosition;
        orientation |= drivesOrientation;
        scale |= drivesScale;
    }
    SetPositionEnabled(!position);
    SetOrientationEnabled(!orientation);
    SetScaleEnabled(!scale);
}

// The parts of a pose that can be written separately; a set of them has one bit for each.
constexpr int kPoseParts[] = {kZParamKSPositionX, kZParamKSPositionY, kZParamKSPositionZ,  kZParamKSScaleX,
                              kZParamKSScaleY,    kZParamKSScaleZ,    kZParamKSOrientation};
constexpr int kFirstScalePart = 3;
constexpr int kOrientationPart = 6;

static bool HasPart(unsigned parts, int part) {
    return (parts >> part & 1) != 0;
}

// The parts that other processors overwrite. Those which read a part before they write it, such as additive
// animations, don't count: they start from the place that the group gives.
unsigned CZGroupCns::FindWrittenParts() const {
    const CZFullKS* state = GetConstrainedKS();
    unsigned parts = 0;
    for (CZProcessor* driver : state->GetDrivers()) {
        if (driver == m_mixer || driver->IsPoseOwner() || !driver->IsActive() || !driver->NeedsUpdate())
            continue;
        for (int part = 0; part < int(std::size(kPoseParts)); part++)
            if (driver->FindOutputIndex(state, kPoseParts[part]) >= 0 &&
                driver->FindInputIndex(state, kPoseParts[part]) < 0)
                parts |= 1u << part;
    }
    return parts;
}

bool CZGroupCns::Places(int stateParamId) const {
    const CZFullKS* state = GetConstrainedKS();
    for (int part = 0; part < int(std::size(kPoseParts)); part++) {
        if (!state->MatchParamId(stateParamId, kPoseParts[part])) continue;
        const bool enabled = part == kOrientationPart  ? IsOrientationEnabled()
                             : part >= kFirstScalePart ? IsScaleEnabled()
                                                       : IsPositionEnabled();
        if (!enabled || HasPart(m_writtenParts, part)) return false;
    }
    return true;
}

// Recaptures the offsets: freed parts continue from their present values, the others from the group's.
void CZGroupCns::KeepFreedParts(unsigned freed) {
    const CZFullKS& state = *GetConstrainedKS();
    CZVector3 position = ComputeTargetPosition();
    CZVector3 ratio = ZDivideEach(state.GetScale(), m_reference->GetScale());
    for (int axis = 0; axis < 3; axis++) {
        if (HasPart(freed, axis)) position[axis] = state.GetPosition()[axis];
        if (!HasPart(freed, kFirstScalePart + axis)) ratio[axis] = m_scaleRatio[axis];
    }
    RecapturePositionFrom(position);
    SetScale(ratio);
    if (HasPart(freed, kOrientationPart)) RecaptureOrientation();
}

void CZGroupCns::TakeFreeParts() {
    if (!m_reference || !GetConstrainedKS()) return;
    EnableFreeParts();
    const unsigned written = FindWrittenParts();
    const unsigned freed = std::exchange(m_writtenParts, written) & ~written;
    if (freed) KeepFreedParts(freed);
}

int CZGroupCns::Update() {
    if (!m_reference || !GetConstrainedKS()) return kZNothingToDo;
    // Keep the parts found before: a processor that wrote one for the last time may already have stopped.
    const unsigned written = m_writtenParts |= FindWrittenParts();
    if (!written) return CZBasePoseCns::Update();

    // Add offsets, not absolute values, and leave out the parts that others write.
    const CZFullKS& state = *GetConstrainedKS();
    CZVector3 move = ComputeTargetPosition() - state.GetPosition();
    CZVector3 factor = ZDivideEach(ZMultiplyEach(m_scaleRatio, m_reference->GetScale()), state.GetScale());
    for (int axis = 0; axis < 3; axis++) {
        if (HasPart(written, axis)) move[axis] = 0;
        if (HasPart(written, kFirstScalePart + axis)) factor[axis] = 1;
    }
    if (IsPositionEnabled()) m_mixer->AddPositionOffset(move, 1);
    if (IsScaleEnabled()) m_mixer->AddScaleFactor(factor, 1);
    if (IsOrientationEnabled() && !HasPart(written, kOrientationPart))
        m_mixer->AddOrientation(ComputeTargetOrientation(m_orientationOffset), 1);
    return kZDone;
}

void CZGroupCns::OnAllUpdated() {
    TakeFreeParts();

    // Remember the place at which bounds hold the object, as seen from its group. Coordinates that others
    // write stay as they are.
    m_seenOffset = m_heldOffset = m_positionOffset;
    const CZFullKS* state = GetConstrainedKS();
    if (!m_reference || !state || !IsPositionEnabled()) return;
    CZVector3 place = ComputeTargetPosition();
    for (int axis = 0; axis < 3; axis++)
        if (HasPart(m_writtenParts, axis)) place[axis] = state->GetPosition()[axis];
    if (place.Equals(state->GetPosition())) return;
    CZVector3 allowed = ZGetAllowedPlace(state, place);
    if (allowed.Equals(place)) return;
    // From the middle of an obstacle, two sides are equally near. The object stays on its own.
    const float way = (allowed - place).Length();
    if (std::abs((state->GetPosition() - place).Length() - way) < 1e-5f * way) allowed = state->GetPosition();
    m_heldOffset = ToOffset(allowed);
}

void CZGroupCns::RecapturePosition() {
    const CZFullKS* state = GetConstrainedKS();
    if (!state) return;
    const auto& feeders = m_mixer->GetDrivers();
    const bool isDragged = std::any_of(feeders.begin(), feeders.end(), [](const CZProcessor* feeder) {
        return feeder->IsInteractive() && !feeder->IsIdle();
    });
    RecapturePositionFrom(isDragged ? ZGetAllowedPlace(state, state->GetPosition()) : state->GetPosition());
    m_heldOffset = m_positionOffset;
}

void CZGroupCns::Settle() {
    // Its bounds still hold the object, unless it has been placed anew since the last update.
    const CZVector3 offset = m_positionOffset;
    if (offset.Equals(m_seenOffset)) m_positionOffset = m_heldOffset;
    if (IsActive() && Update() == kZDone) m_mixer->Update();
    m_positionOffset = offset;
}

int CZGroupCns::GetPriority() const {
    return kZMixerPriorityGroup;
}

CZConstraint* CZGroupCns::CloneFor(CZFullKS* state) {
    CZPoseMixer* mixer = GetFramework()->GetPoseMixer(state, kZMixerPriorityGroup, true);
    auto* clone = static_cast<CZGroupCns*>(GetFramework()->CreateProcessor(kZClassGroupCns));
    if (!clone) return nullptr;
    clone->Attach(m_reference, mixer, true);
    clone->m_mode = m_mode;
    GetFramework()->AddProcessor(clone, true);
    return clone;
}

void CZGroupCns::SetReference(CZFullKS* reference) {
    if (reference == m_reference) return;
    if (m_reference) m_reference->RemoveInputUser(this);
    m_reference = reference;
    if (m_reference) m_reference->AddInputUser(this);
    RecaptureOffsets(kZRecaptureOffsets, kZWholeEntity);
    if (GetFramework()) GetFramework()->OnProcessorPriorityChanged(this);
}
