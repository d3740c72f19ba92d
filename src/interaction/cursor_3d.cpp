/*
 * Places a cursor object and its attached states under the mouse and turns them like the active
 * camera. The cursor holds the states with a depth factor for each, and a state it gives up is
 * deleted if no other owner remains. The updater holds source states that match the attached ones
 * by index, and Update takes each depth from such a pair. Link and Unlink register the updater
 * with everything it reads and drives, so the camera, cursor and sources change only between an
 * Unlink and the next Link. When loading, the cursor's factors must be read before its references.
 */
#include "interaction/cursor_3d.h"

#include <algorithm>
#include <list>

#include "core/status.h"
#include "entity/entity_refs.h"
#include "entity/mouse_state.h"
#include "scene/camera.h"
#include "scene/constraint.h"
#include "scene/full_ks.h"

// ---- The cursor

void CZ3DCursor::Reset() {
    while (!m_attached.empty()) ReleaseState(GetAttachedCount() - 1);
    CZNullObject::Reset();
}

// The state must not be null. Its index is the number of states attached before. ReleaseState
// takes away the owner entry that is added here, and a state with further owners outlives its
// place in the cursor.
void CZ3DCursor::AttachState(CZFullKS* state, float factor) {
    auto& attached = m_attached.emplace_back(std::make_unique<Attached>());
    attached->state.SetEntity(state);
    attached->factor = factor;
    state->AddOwner(this);
}

// The index is checked here because ReleaseState relies on a valid one. The notification follows
// the removal, so whoever receives it finds the element count already reduced.
void CZ3DCursor::DetachObject(int index) {
    if (!FindAttached(index)) return;
    ReleaseState(index);
    NotifyParamElementRemoved(kZParamCursorDepthFactor, index);
}

// Fetches the state before erasing its entry, because the entry holds the cursor's reference to
// it. If the state was deleted earlier, dropping the entry is all that is left to do.
void CZ3DCursor::ReleaseState(int index) {
    CZFullKS* state = GetAttachedState(index);
    m_attached.erase(m_attached.begin() + index);
    if (!state) return;
    state->RemoveOwner(state->FindOwner(this));
    // Another owner keeps the state alive. Without a framework there is nothing to delete it with,
    // so it is only disowned.
    if (state->GetOwnerCount() > 0 || !GetFramework()) return;

    // Constraints that follow the state are deleted with it, and so are mixers that only they have fed.
    std::list<CZEntityAddr> followers;
    // The constrained states must be noted before DeleteProperty, since the constraints that name
    // them are gone afterwards. They are kept as CZEntityAddr and not as plain pointers because
    // the deletions can take them too; GetEntity is then null and the last loop skips them.
    for (CZProcessor* reader : state->GetInputUsers())
        if (reader->IsConstraint())
            followers.emplace_back(static_cast<CZConstraint*>(reader)->GetConstrainedKS());
    GetFramework()->DeleteProperty(state);
    for (const CZEntityAddr& follower : followers)
        if (follower.GetEntity()) GetFramework()->DeleteUnusedPoseMixers(follower.GetEntity());
}

// The other methods that take an index rely on this check. For an index out of range,
// GetAttachedState gives null, GetFactor gives 1 and SetFactor does nothing.
CZ3DCursor::Attached* CZ3DCursor::FindAttached(int index) const {
    return index >= 0 && index < GetAttachedCount() ? m_attached[size_t(index)].get() : nullptr;
}

CZFullKS* CZ3DCursor::GetAttachedState(int index) const {
    const Attached* attached = FindAttached(index);
    return attached ? static_cast<CZFullKS*>(attached->state.GetEntity()) : nullptr;
}

float CZ3DCursor::GetFactor(int index) const {
    const Attached* attached = FindAttached(index);
    return attached ? attached->factor : 1;
}

void CZ3DCursor::SetFactor(int index, float factor) {
    if (Attached* attached = FindAttached(index)) attached->factor = factor;
}

// ---- Its parameters

const CZParamRow* CZ3DCursor::FindParam(int id) {
    using T = CZ3DCursor;
    // The getter and setter in the first row reach element 0 only. The other factors go through
    // GetParamFloatAt and SetParamFloatAt.
    static constexpr CZParamRow kRows[] = {
        ZParam<[](const T& self) { return self.GetFactor(0); },
               [](T& self, float factor) { self.SetFactor(0, factor); }>(kZParamCursorDepthFactor),
        ZParam<&T::GetMousePosition>(kZParamCursorPosition).NotSettable().NotAnimatable(),
    };
    return ZFindParam<kRows>(id);
}

// The size stays 0 without a framework or a mouse state, so the one check below covers these cases
// as well as an empty viewport, and keeps the division from having a zero divisor.
CZVector2 CZ3DCursor::GetMousePosition() const {
    const CZMouseState* mouse = GetFramework() ? GetFramework()->GetMouseState() : nullptr;
    int width = 0, height = 0;
    if (mouse) GetFramework()->GetViewportSize(&width, &height);
    if (width <= 0 || height <= 0) return {0, 0};
    // Mouse coordinates count down from the top, so y is turned over. In a viewport of 800 by 600,
    // the mouse at (200, 150) gives (0.25, 0.75).
    return {float(mouse->x) / float(width), float(height - mouse->y) / float(height)};
}

int CZ3DCursor::GetParamElementCount(int id) const {
    return id == kZParamCursorDepthFactor ? GetAttachedCount() : CZNullObject::GetParamElementCount(id);
}

float CZ3DCursor::GetParamFloatAt(int id, int element, int qualifier) {
    return id == kZParamCursorDepthFactor ? GetFactor(element)
                                          : CZNullObject::GetParamFloatAt(id, element, qualifier);
}

void CZ3DCursor::SetParamFloatAt(int id, int element, int qualifier, float value) {
    if (id == kZParamCursorDepthFactor)
        SetFactor(element, value);
    else
        CZNullObject::SetParamFloatAt(id, element, qualifier, value);
}

// A depth factor that doesn't exist is ignored and not handed to the base class. The selection is
// kept in the entry, so it goes away with the attached state.
void CZ3DCursor::SelectParam(int id, int element) {
    if (id != kZParamCursorDepthFactor)
        CZNullObject::SelectParam(id, element);
    else if (Attached* attached = FindAttached(element))
        attached->selected = true;
}

void CZ3DCursor::UnselectParam(int id, int element) {
    if (id != kZParamCursorDepthFactor)
        CZNullObject::UnselectParam(id, element);
    else if (Attached* attached = FindAttached(element))
        attached->selected = false;
}

bool CZ3DCursor::IsParamSelected(int id, int element) const {
    if (id != kZParamCursorDepthFactor) return CZNullObject::IsParamSelected(id, element);
    const Attached* attached = FindAttached(element);
    return attached && attached->selected;
}

bool CZ3DCursor::HasSelectedParams() const {
    return CZNullObject::HasSelectedParams() ||
           std::any_of(m_attached.begin(), m_attached.end(),
                       [](const auto& attached) { return attached->selected; });
}

// ---- Its record: the factors, then the states that they belong to

int CZ3DCursor::WriteData(CZOStream& stream) {
    // ReadData needs the count before the factors. The selection isn't written.
    int status = CZNullObject::WriteData(stream);
    if (!ZFailed(status)) status = stream.WriteInt(GetAttachedCount());
    for (const auto& attached : m_attached)
        if (!ZFailed(status)) status = stream.WriteFloat(attached->factor);
    return status;
}

// Makes entries that have a factor but no state yet. ReadRefs replaces them with complete ones, so
// it has to run after this.
int CZ3DCursor::ReadData(CZIStream& stream) {
    int count = 0;
    int status = CZNullObject::ReadData(stream);
    if (!ZFailed(status)) status = stream.ReadCount(sizeof(float), &count);
    for (int i = 0; i < count && !ZFailed(status); ++i) {
        m_attached.push_back(std::make_unique<Attached>());
        status = stream.ReadFloat(&m_attached.back()->factor);
    }
    // The cursor becomes visible whatever the record held, even if reading it failed.
    SetFlag(kZObjectVisible, true);
    return status;
}

// A deleted state is passed on as null and not left out, so that the count stays right and each
// position still matches its factor in WriteData.
int CZ3DCursor::WriteRefs(CZOStream& stream) {
    int status = CZNullObject::WriteRefs(stream);
    if (!ZFailed(status)) status = stream.WriteInt(GetAttachedCount());
    for (int i = 0; i < GetAttachedCount() && !ZFailed(status); ++i)
        status = ZWriteRef(*this, stream, GetAttachedState(i));
    return status;
}

int CZ3DCursor::ReadRefs(CZIStream& stream) {
    int count = 0;
    int status = CZNullObject::ReadRefs(stream);
    if (!ZFailed(status)) status = stream.ReadCount(kZEntityRefSize, &count);

    // Drop factors without a state; a state without a factor gets 1, the depth of its source.
    std::vector<std::unique_ptr<Attached>> factors;
    // AttachState appends to m_attached, so the entries from ReadData are moved out first.
    // Otherwise the stateless entries would stay in front of the new ones.
    factors.swap(m_attached);
    for (int i = 0; i < count && !ZFailed(status); ++i) {
        CZFullKS* state = nullptr;
        status = ZReadRef(*this, stream, kZClassFullKS, &state);
        // The factor is looked up by the position in the record, not by the number of states
        // attached so far. With factors 0.5, 1 and 0.2 and a missing second state, the third state
        // still gets 0.2, though its new index is 1.
        if (state) AttachState(state, size_t(i) < factors.size() ? factors[size_t(i)]->factor : 1);
    }
    return status;
}

// ---- The updater

void CZ3DCursorUpdater::Reset() {
    // Unlink finds the linked entities through the members cleared below, so it must come first.
    Unlink();
    m_cursor = nullptr;
    m_camera.Detach();
    m_cameraState.Detach();
    m_sources.clear();
    CZProcessor::Reset();
}

// Unlink still needs the old cursor, camera and sources, and Link the new ones, so the assignments
// stand between the two.
void CZ3DCursorUpdater::Attach(CZ3DCursor* cursor, CZCamera* camera, const std::vector<CZFullKS*>& sources) {
    MarkLoaded();
    Unlink();
    m_cursor = cursor;
    m_camera.SetEntity(camera);
    m_sources.clear();
    for (CZFullKS* source : sources) m_sources.push_back(std::make_unique<CZEntityAddr>(source));
    Link();
}

CZCamera* CZ3DCursorUpdater::GetFollowedCamera() const {
    return static_cast<CZCamera*>(m_camera.GetEntity());
}

CZFullKS* CZ3DCursorUpdater::GetCameraState() const {
    return static_cast<CZFullKS*>(m_cameraState.GetEntity());
}

// The index must be below the number of sources; it isn't checked. The result is null if the
// source was deleted.
CZFullKS* CZ3DCursorUpdater::GetSource(int index) const {
    return static_cast<CZFullKS*>(m_sources[size_t(index)]->GetEntity());
}

// The two lists can differ in length. With three attached states and two sources this is 2, and
// the third state is neither driven nor moved.
int CZ3DCursorUpdater::GetFollowerCount() const {
    return m_cursor ? std::min(int(m_sources.size()), m_cursor->GetAttachedCount()) : 0;
}

// A state can have several roles here, but lists the updater only once. So all links are made and removed
// together.
void CZ3DCursorUpdater::Link() {
    // The camera's state is stored so that Unlink removes the updater from the same state that it
    // was added to, even if the camera has another one by then.
    m_cameraState.SetEntity(GetFollowedCamera() ? GetFollowedCamera()->GetKS() : nullptr);
    for (CZIOEntity* input : {static_cast<CZIOEntity*>(GetFollowedCamera()),
                              static_cast<CZIOEntity*>(GetCameraState()), static_cast<CZIOEntity*>(m_cursor)})
        if (input) input->AddInputUser(this);
    for (const auto& source : m_sources)
        if (source->GetEntity()) static_cast<CZFullKS*>(source->GetEntity())->AddInputUser(this);

    if (m_cursor && m_cursor->GetKS()) m_cursor->GetKS()->AddDriver(this);
    for (int i = 0; i < GetFollowerCount(); ++i)
        if (m_cursor->GetAttachedState(i)) m_cursor->GetAttachedState(i)->AddDriver(this);
}

// Goes through all attached states and not just the followers, so that none stays linked when
// there are fewer sources than before.
void CZ3DCursorUpdater::Unlink() {
    for (CZIOEntity* input : {static_cast<CZIOEntity*>(GetFollowedCamera()),
                              static_cast<CZIOEntity*>(GetCameraState()), static_cast<CZIOEntity*>(m_cursor)})
        if (input) input->RemoveInputUser(this);
    for (const auto& source : m_sources)
        if (source->GetEntity()) static_cast<CZFullKS*>(source->GetEntity())->RemoveInputUser(this);

    if (!m_cursor) return;
    if (m_cursor->GetKS()) m_cursor->GetKS()->RemoveDriver(this);
    for (int i = 0; i < m_cursor->GetAttachedCount(); ++i)
        if (m_cursor->GetAttachedState(i)) m_cursor->GetAttachedState(i)->RemoveDriver(this);
}

void CZ3DCursorUpdater::TellSlotsChanged() {
    if (GetFramework()) GetFramework()->OnProcessorPriorityChanged(this);
}

// A null camera is allowed. The updater then reports no inputs or outputs and Update does nothing,
// but the cursor and sources stay linked for the next camera.
void CZ3DCursorUpdater::FollowCamera(CZCamera* camera) {
    Unlink();
    m_camera.SetEntity(camera);
    Link();
    TellSlotsChanged();
}

// The camera and the sources are excepted because UnlinkInput can deal with their loss: it goes on
// without a camera, or drops the states that belong to the source.
bool CZ3DCursorUpdater::DependsOnParam(CZEntity* entity, int paramId) const {
    const bool isSource = std::any_of(m_sources.begin(), m_sources.end(),
                                      [=](const auto& source) { return source->GetEntity() == entity; });
    return paramId == kZWholeEntity && entity != m_camera.GetEntity() && !isSource;
}

void CZ3DCursorUpdater::UnlinkInput(CZEntity* entity, int paramId) {
    if (paramId != kZWholeEntity) return;
    if (entity == m_camera.GetEntity()) return FollowCamera(nullptr);

    // Delete the states that follow this source. Unlink first: the updater drives them, and would be deleted
    // with them.
    Unlink();
    // Several attached states can share a source, so the loop doesn't stop at the first match. It
    // runs backwards because each removal shifts the later indices in both lists: with sources A,
    // B, A, the loss of A removes 2, then 0.
    for (int i = int(m_sources.size()) - 1; i >= 0; --i) {
        if (GetSource(i) != entity) continue;
        m_sources.erase(m_sources.begin() + i);
        m_cursor->DetachObject(i);
    }
    Link();
    TellSlotsChanged();
}

// Slot 0 is the camera, slot 1 its state, and the sources follow, so three sources make five
// inputs and slot 4 is the last source.
int CZ3DCursorUpdater::GetInputCount() const {
    return m_camera.GetEntity() ? int(m_sources.size()) + 2 : 0;
}

CZSlot CZ3DCursorUpdater::GetInput(int slot) const {
    if (slot < 0 || slot >= GetInputCount()) return {};
    if (slot == 0) return {GetFollowedCamera(), kZWholeEntity};
    if (slot == 1) return {GetCameraState(), kZParamKSPositionOrientation};
    return {GetSource(slot - 2), kZParamKSPosition};
}

int CZ3DCursorUpdater::GetSlotPriority(int slot) const {
    return slot < 2 ? CZProcessor::GetSlotPriority(slot) : GetPriority() - 1;
}

// Slot 0 is the cursor's own state, so attached state i has slot i + 1. These are the states to
// which Link adds the updater as a driver.
int CZ3DCursorUpdater::GetOutputCount() const {
    return m_camera.GetEntity() && m_cursor ? GetFollowerCount() + 1 : 0;
}

CZSlot CZ3DCursorUpdater::GetOutput(int slot) const {
    if (slot < 0 || slot >= GetOutputCount()) return {};
    return {slot == 0 ? m_cursor->GetKS() : m_cursor->GetAttachedState(slot - 1),
            kZParamKSPositionOrientation};
}

int CZ3DCursorUpdater::Update() {
    CZCamera* camera = GetFollowedCamera();
    if (!camera || !m_cursor || camera != GetFramework()->GetActiveCamera()) return kZNothingToDo;
    IZGraphPort3D* port = GetFramework()->GetActiveGraphPort();
    const CZMouseState* mouse = GetFramework()->GetMouseState();
    CZVector3 underMouse;
    if (!port || !mouse || !camera->ScreenToWorld(float(mouse->x), float(mouse->y), port, &underMouse))
        return kZNothingToDo;

    // Setting an unchanged pose doesn't count as a change.
    const CZOrientation& orientation = camera->GetKS()->GetOrientation();
    const auto place = [&orientation](CZFullKS* state, const CZVector3& position) {
        state->SetPosition(position);
        state->SetOrientation(orientation);
    };
    if (m_cursor->GetKS()) place(m_cursor->GetKS(), underMouse);
    for (int i = 0; i < GetFollowerCount(); ++i) {
        CZFullKS* state = m_cursor->GetAttachedState(i);
        const CZFullKS* source = GetSource(i);
        if (!state || !source) continue;
        const float factor = m_cursor->GetFactor(i);
        CZVector3 depth = source->GetPosition(), position;
        // Moves the source's point towards the one under the mouse by the factor. If they are 8
        // units apart, a factor of 0.5 leaves 4, and 0 puts the state at the mouse point's depth.
        // At 1 the source's position is used exactly, without rounding.
        if (factor != 1) depth = underMouse + (depth - underMouse) * factor;
        // If the projection fails, the state keeps its last pose.
        if (camera->ProjectOntoViewPlane(underMouse, depth, &position)) place(state, position);
    }
    return kZDone;
}

int CZ3DCursorUpdater::WriteRefs(CZOStream& stream) {
    int status = CZProcessor::WriteRefs(stream);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, m_cursor);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, m_camera.GetEntity());
    if (!ZFailed(status)) status = stream.WriteInt(int(m_sources.size()));
    for (const auto& source : m_sources)
        if (!ZFailed(status)) status = ZWriteRef(*this, stream, source->GetEntity());
    return status;
}

// Everything is read into local variables and handed to Attach only on success, so a failed read
// leaves the present links alone. The camera may be missing, as it is after FollowCamera(nullptr).
int CZ3DCursorUpdater::ReadRefs(CZIStream& stream) {
    CZ3DCursor* cursor = nullptr;
    CZCamera* camera = nullptr;
    std::vector<CZFullKS*> sources;
    int count = 0;
    int status = CZProcessor::ReadRefs(stream);
    if (!ZFailed(status)) status = ZReadRef(*this, stream, kZClass3DCursor, &cursor);
    if (!ZFailed(status)) status = ZReadOptionalRef(*this, stream, kZClassCamera, &camera);
    if (!ZFailed(status)) status = stream.ReadCount(kZEntityRefSize, &count);
    for (int i = 0; i < count && !ZFailed(status); ++i) {
        CZFullKS* source = nullptr;
        status = ZReadRef(*this, stream, kZClassFullKS, &source);
        if (source) sources.push_back(source);
    }
    if (!ZFailed(status)) Attach(cursor, camera, sources);
    return status;
}
