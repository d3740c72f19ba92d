/*
 * Gathers weighted wishes for position, orientation and scale, and writes their blend into one
 * state. Each of the three has an absolute and an offset accumulator with a weight total of its
 * own, where a total of 0 means that nothing was asked. Feeders call the Add methods in their own
 * update; Update then writes the absolute values, puts the offsets on top and empties the
 * accumulators for the next round. Link must have entered the mixer in the state's lists, which is
 * how look-ups find it.
 */
#include "scene/pose_mixer.h"

#include <algorithm>

#include "core/param_value.h"
#include "entity/entity_refs.h"
#include "scene/constraint.h"
#include "scene/full_ks.h"

namespace {

enum ChannelBit : unsigned {
    kPosition = 1,
    kOrientation = 2,
    kScale = 4,
    // Shifting 1, 2 and 4 by three bits gives 8, 16 and 32, so one mask can hold both kinds
    // without overlap.
    kOffsetShift = 3,  // from an absolute channel to its offset channel
    kAbsolute = kPosition | kOrientation | kScale,
};

// The channels that an id stands for; 0 for other ids.
unsigned ChannelsOf(int id) {
    switch (id) {
        case kZParamRigidForce:
        case kZMixPosition:
            return kPosition;
        case kZMixPositionOffset:
            return kPosition << kOffsetShift;
        case kZMixOrientation:
            return kOrientation;
        case kZMixOrientationOffset:
            return kOrientation << kOffsetShift;
        case kZMixScale:
            return kScale;
        case kZMixScaleFactor:
            return kScale << kOffsetShift;
        case kZMixPosOri:
            return kPosition | kOrientation;
        case kZMixPosScale:
            return kPosition | kScale;
        case kZMixOriScale:
            return kOrientation | kScale;
        case kZMixPosOriOffset:
            return (kPosition | kOrientation) << kOffsetShift;
        case kZMixPosScaleOffset:
            return (kPosition | kScale) << kOffsetShift;
        case kZMixOriScaleOffset:
            return (kOrientation | kScale) << kOffsetShift;
        case kZMixAll:
            return kAbsolute;
        case kZMixAllOffset:
            return kAbsolute << kOffsetShift;
        default:
            return 0;
    }
}

// The running weighted mean of absolute wishes.
void AddToMean(const CZVector3& wish, float weight, CZVector3* value, float* total) {
    if (!(weight > 0)) return;
    // The first wish is taken whole, whatever its weight; later ones pull the mean by their share
    // of the total. 10 with weight 1, then 20 with weight 3, gives 10 + 10 * 3/4 = 17.5.
    if (*total == 0) {
        *value = wish;
        *total = weight;
        return;
    }
    *total += weight;
    *value += (wish - *value) * (weight / *total);
}

// The weighted sum of offsets; from the second one on, divided by the total weight.
void AddToOffset(const CZVector3& wish, float weight, CZVector3* value, float* total) {
    if (!(weight > 0)) return;
    // Unlike in the mean, the weight of a lone wish counts: an offset of 4 with weight 0.5 gives
    // 2. A second one of 6 with weight 1.5 makes it (2 + 9) / 2 = 5.5.
    if (*total == 0) {
        *value = wish * weight;
        *total = weight;
        return;
    }
    *total += weight;
    *value = (*value + wish * weight) * (1.0f / *total);
}

}  // namespace

void CZPoseMixer::Reset() {
    // Must come first: the base class clears m_state, after which Unlink would do nothing and the
    // state would keep a pointer to this mixer.
    Unlink();
    CZPoseOwner::Reset();
}

bool CZPoseMixer::MatchParamId(int a, int b) const {
    const unsigned channelsA = ChannelsOf(a);
    const unsigned channelsB = ChannelsOf(b);
    // Ids match when they share a channel: kZMixPosOri matches kZMixPosition, but not
    // kZMixPositionOffset. If either id names no channel, the base class decides.
    if (channelsA != 0 && channelsB != 0) return (channelsA & channelsB) != 0;
    return CZProcessor::MatchParamId(a, b);
}

int CZPoseMixer::GetParamType(int id) const {
    switch (id) {
        case kZMixPosition:
        case kZMixPositionOffset:
        case kZMixScale:
        case kZMixScaleFactor:
            return kZParamTypeVct3;
        case kZMixOrientation:
        case kZMixOrientationOffset:
            return kZParamTypeOri;
        default:
            return CZProcessor::GetParamType(id);
    }
}

int CZPoseMixer::WriteRefs(CZOStream& stream) {
    const int status = ZWriteRef(*this, stream, m_state);
    if (ZFailed(status)) return status;
    return stream.WriteInt(m_priority);
}

int CZPoseMixer::ReadRefs(CZIStream& stream) {
    CZFullKS* state = nullptr;
    int status = ZReadRef(*this, stream, kZClassFullKS, &state);
    if (ZFailed(status)) return status;
    m_state = state;
    status = stream.ReadInt(&m_priority);
    // Only now that both state and priority are read, in the order WriteRefs wrote them, does the
    // mixer join the state's lists.
    if (!ZFailed(status)) Link();
    return status;
}

// The first input is the mixer itself, which its feeders write. A mixer above the group priority also reads
// the state, so that mixers of lower priority run before it.
CZSlot CZPoseMixer::GetInput(int slot) const {
    return {slot == 0 ? const_cast<CZPoseMixer*>(this) : static_cast<CZIOEntity*>(m_state), kZWholeEntity};
}

CZSlot CZPoseMixer::GetOutput(int slot) const {
    return {m_state, kZWholeEntity};
}

int CZPoseMixer::GetSlotPriority(int slot) const {
    // One below its own priority, so that the mixer, itself a writer of this state, doesn't wait
    // for itself.
    return slot == 0 ? kZAfterAllWriters : m_priority - 1;
}

int CZPoseMixer::Update() {
    if (!m_state) return kZDone;

    // Apply each channel that has a wish, offsets on top of absolute values, and empty it.
    if (m_positionWeight > 0) {
        m_state->SetPosition(m_position);
        m_position = {0, 0, 0};
        m_positionWeight = 0;
    }
    if (m_positionOffsetWeight > 0) {
        // Read back from the state, so the offset lands on the absolute value just written or,
        // without one, on the position already there.
        m_state->SetPosition(m_state->GetPosition() + m_positionOffset);
        m_positionOffset = {0, 0, 0};
        m_positionOffsetWeight = 0;
    }
    if (m_orientationWeight > 0) {
        m_state->SetOrientation(m_orientation);
        m_orientation.SetIdentity();
        m_orientationWeight = 0;
    }
    if (m_orientationOffsetWeight > 0) {
        if (!m_orientationOffset.IsIdentity())
            m_state->SetOrientation(m_orientationOffset * m_state->GetRotation());
        m_orientationOffset.SetIdentity();
        m_orientationOffsetWeight = 0;
    }
    if (m_scaleWeight > 0) {
        m_state->SetScale(m_scale);
        m_scale = {1, 1, 1};
        m_scaleWeight = 0;
    }
    if (m_scaleFactorWeight > 0) {
        m_state->ScaleBy(m_scaleFactor);
        m_scaleFactor = {1, 1, 1};
        m_scaleFactorWeight = 0;
    }

    // Settling compares the finished pose with the last reported one, so it waits for OnAllUpdated
    // while writers that are no pose owners may still change it.
    if (!HasLateWriters()) SettleSnapshot();
    return kZDone;
}

bool CZPoseMixer::HasLateWriters() const {
    const CZProcessorPtrFArray& writers = m_state->GetDrivers();
    return std::any_of(writers.begin(), writers.end(), [](const CZProcessor* writer) {
        return !writer->IsPoseOwner() && writer->IsActive();
    });
}

void CZPoseMixer::OnAllUpdated() {
    // A snapshot is only created when there is a state, so testing for it first lets
    // HasLateWriters use m_state.
    if (HasSnapshot() && HasLateWriters()) SettleSnapshot();
}

void CZPoseMixer::AddPosition(const CZVector3& position, float weight) {
    AddToMean(position, weight, &m_position, &m_positionWeight);
}

void CZPoseMixer::AddPositionOffset(const CZVector3& offset, float weight) {
    AddToOffset(offset, weight, &m_positionOffset, &m_positionOffsetWeight);
}

void CZPoseMixer::AddOrientation(const CZOrientation& orientation, float weight) {
    if (!(weight > 0)) return;
    if (m_orientationWeight == 0) {
        m_orientation.Set(orientation);
        m_orientationWeight = weight;
        return;
    }
    // The total grows first, so that the slerp gets this wish's share: weights 1 and then 3 turn
    // three quarters of the way to the new orientation.
    m_orientationWeight += weight;
    const CZQuat blend =
        ZQuatSlerp(m_orientation.GetQuat(), orientation.GetQuat(), weight / m_orientationWeight, true);
    ZSetOrientationFromQuat(&m_orientation, blend);
}

void CZPoseMixer::AddOrientationQuat(const CZQuat& quat, float weight) {
    AddOrientation(CZOrientation::FromQuat(quat), weight);
}

void CZPoseMixer::AddOrientationEuler(float x, float y, float z, float weight) {
    AddOrientation(CZOrientation::FromAngles({x, y, z}), weight);
}

void CZPoseMixer::AddOrientationAxisAngle(const CZVector3& axis, float angle, float weight) {
    AddOrientationQuat(ZQuatFromAxisAngleVector(axis, angle), weight);
}

void CZPoseMixer::AddOrientationOffset(const CZOrientation& rotation, float weight) {
    if (!(weight > 0)) return;
    CZOrientation wish;
    wish.Set(rotation);
    // A weight below 1 shrinks the angle, 90 degrees at 0.5 to 45; a larger one doesn't stretch
    // it.
    if (weight < 1) wish.SetPower(rotation, weight);
    if (m_orientationOffsetWeight == 0) {
        m_orientationOffset.Set(wish);
        m_orientationOffsetWeight = weight;
        return;
    }
    m_orientationOffsetWeight += weight;
    // The rotations are chained, then reduced by the total weight: 90 and 30 degrees about one
    // axis, each with weight 1, give 120 / 2 = 60.
    m_orientationOffset.SetPower(wish * m_orientationOffset, 1.0f / m_orientationOffsetWeight);
}

void CZPoseMixer::AddOrientationOffsetQuat(const CZQuat& quat, float weight) {
    AddOrientationOffset(CZOrientation::FromQuat(quat), weight);
}

void CZPoseMixer::AddScale(const CZVector3& scale, float weight) {
    AddToMean(scale, weight, &m_scale, &m_scaleWeight);
}

void CZPoseMixer::AddScaleFactor(const CZVector3& factor, float weight) {
    // Factors are averaged, not multiplied: 2 and 4, each with weight 1, give 3.
    AddToOffset(factor, weight, &m_scaleFactor, &m_scaleFactorWeight);
}

void CZPoseMixer::Attach(CZFullKS* state, int priority) {
    MarkLoaded();
    m_state = state;
    m_priority = priority;
    Link();
}

void CZPoseMixer::Link() {
    if (!m_state) return;
    m_state->AddInputUser(this);
    m_state->AddDriver(this);
}

void CZPoseMixer::Unlink() {
    // m_state stays set, so Link can enter the mixer again.
    if (!m_state) return;
    m_state->RemoveInputUser(this);
    m_state->RemoveDriver(this);
}

void CZPoseMixer::GetDrivenChannels(bool skipChainJoints, bool* position, bool* orientation,
                                    bool* scale) const {
    // Absolute wishes that wait for the next update count, too.
    unsigned driven = 0;
    if (m_positionWeight > 0) driven |= kPosition;
    if (m_orientationWeight > 0) driven |= kOrientation;
    if (m_scaleWeight > 0) driven |= kScale;
    const CZProcessorPtrFArray& feeders = GetDrivers();
    for (int i = 0; i < feeders.GetCount() && driven != kAbsolute; ++i) {
        CZProcessor* feeder = feeders.GetAt(i);
        if (!feeder->IsActive() || !feeder->NeedsUpdate()) continue;
        if (skipChainJoints && feeder->IsConstraint() &&
            static_cast<const CZConstraint*>(feeder)->IsOwnedByChain())
            continue;
        for (int j = 0; j < feeder->GetOutputCount(); ++j) {
            const CZSlot output = feeder->GetOutput(j);
            if (output.entity != this) continue;
            const unsigned channels =
                output.paramId == kZWholeEntity ? kAbsolute : ChannelsOf(output.paramId);
            // Folds offset bits onto their absolute ones, since an offset drives the channel as
            // well: kZMixPosOriOffset is 24, and 24 >> 3 = 3 stands for position and orientation.
            // Ids that name no channel add nothing.
            driven |= (channels | channels >> kOffsetShift) & kAbsolute;
        }
    }
    *position = (driven & kPosition) != 0;
    *orientation = (driven & kOrientation) != 0;
    *scale = (driven & kScale) != 0;
}
