/*
 * Feeds outside values for position, orientation and scale into pose mixers. SetTarget stores a
 * mixer under an index and registers the driver with it, the setters then fill the parts to
 * change, and Update adds the parts that are present with the driver's weight. All of them share
 * the list of edits, whose length is also the number of outputs.
 */
#include "animation/ks_edit_driver.h"

#include "core/status.h"
#include "scene/pose_mixer.h"

void CZKSEditDriver::Reset() {
    // SetTarget registered the driver with these mixers, so it must be removed while the list
    // still tells which they are.
    for (const Edit& edit : m_edits)
        if (edit.mixer) edit.mixer->RemoveDriver(this);
    m_edits.clear();
    CZMixableProcessor::Reset();
}

int CZKSEditDriver::GetPriority() const {
    return kZMixerPriorityGroup;
}

// All targets use one channel, which covers everything set for any of them.
CZSlot CZKSEditDriver::GetOutput(int slot) const {
    if (slot < 0 || slot >= GetOutputCount()) return {};
    bool position = false, orientation = false, scale = false;
    for (const Edit& edit : m_edits) {
        position |= edit.position.has_value();
        orientation |= edit.orientation.has_value();
        scale |= edit.scale.has_value();
    }
    // The index adds 1 for position, 2 for orientation and 4 for scale, so position with scale
    // gives 5, kZMixPosScale. With nothing set, the index 0 gives kZMixAll, just as 7 does.
    static constexpr int kChannels[] = {kZMixAll,   kZMixPosition, kZMixOrientation, kZMixPosOri,
                                        kZMixScale, kZMixPosScale, kZMixOriScale,    kZMixAll};
    return {m_edits[size_t(slot)].mixer, kChannels[position + 2 * orientation + 4 * scale]};
}

int CZKSEditDriver::Update() {
    const float weight = GetWeight();
    for (const Edit& edit : m_edits) {
        if (!edit.mixer) continue;
        if (edit.position) edit.mixer->AddPosition(*edit.position, weight);
        if (edit.orientation) edit.mixer->AddOrientation(*edit.orientation, weight);
        if (edit.scale) edit.mixer->AddScale(*edit.scale, weight);
    }
    return kZDone;
}

void CZKSEditDriver::ClearEdits() {
    MarkLoaded();
    // Only the values go. The mixers stay, because the driver is still registered with them.
    for (Edit& edit : m_edits) edit = {edit.mixer, {}, {}, {}};
}

void CZKSEditDriver::SetTargetCount(int count) {
    if (count > GetOutputCount()) m_edits.resize(size_t(count));
}

// The pointer leads into the vector, so it is valid only until the list grows.
CZKSEditDriver::Edit* CZKSEditDriver::FindEdit(int index) {
    return index >= 0 && index < GetOutputCount() ? &m_edits[size_t(index)] : nullptr;
}

void CZKSEditDriver::SetTarget(int index, CZPoseMixer* mixer) {
    Edit* edit = FindEdit(index);
    if (!edit) return;
    edit->mixer = mixer;
    if (mixer) mixer->AddDriver(this);
}

int CZKSEditDriver::AddTarget(CZPoseMixer* mixer) {
    const int index = GetOutputCount();
    SetTargetCount(index + 1);
    SetTarget(index, mixer);
    return index;
}

void CZKSEditDriver::SetPosition(int index, const CZVector3& position) {
    if (Edit* edit = FindEdit(index)) edit->position = position;
}

void CZKSEditDriver::SetOrientation(int index, const CZOrientation& orientation) {
    if (Edit* edit = FindEdit(index)) edit->orientation = orientation;
}

void CZKSEditDriver::SetOrientationAngles(int index, const CZVector3& angles) {
    SetOrientation(index, CZOrientation::FromAngles(angles));
}

void CZKSEditDriver::SetScale(int index, const CZVector3& scale) {
    if (Edit* edit = FindEdit(index)) edit->scale = scale;
}
