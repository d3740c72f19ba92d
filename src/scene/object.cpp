/*
 * Implements what scene objects share: membership in groups, the kinematic state, transparency,
 * macro object information and the parameter table that exposes them. An object registers itself
 * as an owner of its state and of its macro information, and must deregister when it lets go of
 * either. Transparency is held as an own value and an inherited one, with a depth that tells which
 * of them is in force. Copying object data leaves groups and state alone; DuplicateFrom sets the
 * state in a second step.
 */
#include "scene/object.h"

#include <algorithm>
#include <cmath>

#include "core/box.h"
#include "core/scalar.h"
#include "entity/data_map.h"
#include "entity/entity_refs.h"
#include "entity/growing_list.h"
#include "image/text_image.h"
#include "scene/camera.h"
#include "scene/composite_object.h"
#include "scene/free_space.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"

CZObject::CZObject() : m_tooltipTextColor(0, 0, 0, 1), m_tooltipBackgroundColor(1, 1, 0.8824f, 1) {}

CZObject::~CZObject() = default;

void CZObject::Reset() {
    // Leave the groups, last to first.
    while (m_parents.GetCount() > 0) {
        const int last = m_parents.GetCount() - 1;
        m_parents[last]->RemoveChildAt(m_parents[last]->IndexOfChild(this));
        // RemoveChildAt may already have taken the entry out through RemoveOwner. If not, drop it
        // here, or the loop would never end.
        if (m_parents.GetCount() > last) m_parents.RemoveAt(last);
    }

    // Release the state, which others may share, and drop the object's own properties.
    if (m_ks) m_ks->RemoveOwner(m_ks->FindOwner(this));
    m_ks = nullptr;
    SetMacroObject(false);
    SetTooltip(nullptr);
    CZIOEntity::Reset();
}

// ---- Groups

void CZObject::AddOwner(CZCompositeObject* owner, int* index) {
    m_parents.Add(owner, index);
}

void CZObject::InsertOwner(CZCompositeObject* owner, int index) {
    ZInsert(&m_parents, owner, index);
}

void CZObject::SetOwner(int index, CZCompositeObject* owner) {
    m_parents.SetAt(index, owner);
}

void CZObject::RemoveOwner(int index) {
    m_parents.RemoveAt(index);
}

int CZObject::FindParent(const CZCompositeObject* parent) const {
    return ZFindFromEnd(m_parents, parent);
}

// Climbs through every parent, not just the primary one, at any depth. An object is not its own
// ancestor, and the recursion ends only because groups don't contain themselves.
bool CZObject::HasAncestor(const CZObject* other) const {
    for (const CZCompositeObject* parent : m_parents)
        if (parent == other || parent->HasAncestor(other)) return true;
    return false;
}

// ---- Place

void CZObject::SetKS(CZFullKS* state) {
    // The object counts as loaded even when the state is null or the one it already has.
    MarkLoaded();
    if (!state || state == m_ks) return;
    // With a change count of 3 in the new state and 7 in the old one, the new state goes on from
    // max(3, 7) + 1 = 8. An observer that remembers 7 would take a plain 3 for an older pose.
    if (m_ks) {
        // Raise the counts above the old state's, so that observers notice a move.
        state->RestoreChangeCounts(std::max(state->GetChangeCount(), m_ks->GetChangeCount()) + 1,
                                   std::max(state->GetScaleChangeCount(), m_ks->GetScaleChangeCount()) + 1);
        m_ks->RemoveOwner(m_ks->FindOwner(this));
    }
    m_ks = state;
    m_ks->AddOwner(this);
}

void CZObject::GetLocalBBox(int mode, CZBox3D* box) {
    // The mode makes no difference here, and an object without bounds yields a default box.
    const CZBox3D* own = GetLocalBBoxRef();
    *box = own ? *own : CZBox3D();
}

float CZObject::GetDistanceToCamera(CZCamera* camera) {
    const CZFullKS* cameraState = camera ? camera->GetKS() : nullptr;
    // Without a camera or a state the result is 0, but the stored distance keeps its last value.
    if (!cameraState || !m_ks) return 0;
    m_cameraDistance = float(CZVector3::Distance(m_ks->GetPosition(), cameraState->GetPosition()));
    return m_cameraDistance;
}

// Sorts the farthest object first: 9 comes before 4, and an unmeasured -1 comes last. It compares
// stored distances, so they have to be measured before sorting.
int CZObjectPtrFArray::CompareElements(CZObject* const* a, CZObject* const* b) const {
    const float distanceA = (*a)->GetStoredCameraDistance(), distanceB = (*b)->GetStoredCameraDistance();
    return distanceA > distanceB ? -1 : distanceA < distanceB ? 1 : 0;
}

// ---- Marks

void CZObject::SetHierarchyMark(bool on) {
    SetMark(kZMarkHierarchy, on);
}

void CZObject::SetRenderFlag(bool on) {
    SetFlag(kZObjectRenderFlag, on);
}

bool CZObject::IsSelected() const {
    // The selection is recorded in the macro information, so an ordinary object is never selected
    // by this test.
    return m_macroInfo && m_macroInfo->HasFlag(kZMOSelected);
}

// ---- Transparency

void CZObject::SetInheritedTransparency(float value, int depth) {
    m_inheritedTransparency = value;
    m_inheritedDepth = depth;
}

void CZObject::ClearInheritedTransparency() {
    m_inheritedTransparency = 0;
    m_inheritedDepth = 0;
}

// Decides anew which transparency is in force, for use after the groups or their values have
// changed.
void CZObject::RestoreTransparency() {
    // A transparency inherited from a group takes precedence over the object's own.
    for (const CZCompositeObject* parent : m_parents) {
        // The first parent with a transparency wins, even if a later one has more. A group using
        // its own value has depth 0, so its child gets depth 1, and a grandchild 2.
        if (parent->GetInheritedTransparency() > 0) {
            SetInheritedTransparency(parent->GetInheritedTransparency(), parent->GetInheritedDepth() + 1);
            return;
        }
    }
    if (m_ownTransparency > 0)
        SetInheritedTransparency(m_ownTransparency, 0);
    else
        ClearInheritedTransparency();
}

void ZSetObjectTransparency(CZObject* object, float value) {
    // Limiting comes before the comparison, so setting 1.5 on an object that is already at 1
    // changes nothing.
    value = ZLimit(value, 0, 1);
    if (value == object->m_ownTransparency) return;
    object->m_ownTransparency = value;
    // A depth other than 0 means that a group's transparency is in force. The new value is then
    // only stored, and RestoreTransparency applies it once no group overrides it.
    if (object->m_inheritedDepth != 0) return;
    if (value > 0)
        object->SetInheritedTransparency(value, 0);
    else
        object->ClearInheritedTransparency();
}

// ---- Macro objects

void CZObject::SetMacroObject(bool on) {
    // The flag is the test for both directions, so repeated calls neither create a second
    // information property nor unregister twice.
    if (IsMacroObject() == on) return;
    IZUniverseMgr* framework = GetFramework();
    if (on) {
        auto* info = framework
                         ? static_cast<CZMacroObjectInfo*>(framework->CreateProperty(kZClassMacroObjectInfo))
                         : nullptr;
        // Without a framework or a new property the object stays an ordinary one. Callers
        // therefore have to check m_macroInfo after switching it on.
        if (!info) return;
        info->MarkLoaded();
        info->AddOwner(this);
        m_macroInfo = info;
        info->SetSnapOwner(this);
        // An object that already lies in a world brings its information into that world before it
        // is registered.
        if (GetWorldIndex() != kZNoWorld) framework->AddPropertyToWorld(info, GetWorldIndex());
        SetFlag(kZObjectMacro, true);
        framework->RegisterMacroObject(this);
        return;
    }

    // Unregister first: the world reads the object's number from the information.
    if (framework) framework->UnregisterMacroObject(this);
    CZMacroObjectInfo* info = m_macroInfo;
    // The object forgets the information before giving up ownership, so it holds no pointer to a
    // property that may be deleted below.
    m_macroInfo = nullptr;
    SetFlag(kZObjectMacro, false);
    if (!info) return;
    info->RemoveOwner(info->FindOwner(this));
    // The property is deleted only when no other owner is left.
    if (framework && info->GetOwnerCount() == 0) framework->DeleteProperty(info);
}

void CZObject::ClearCustomParams() {
    SetMacroObject(false);
    CZIOEntity::ClearCustomParams();
}

// ---- Copies

void CZObject::CopyObjectData(CZObject* source) {
    m_modeValue = source->m_modeValue;
    // kZObjectMacro is not in this list, because SetMacroObject has to set it together with the
    // information.
    for (EZObjectFlag flag : {kZObjectVisible, kZObjectPickable, kZObjectSmoothEdges, kZObjectRayTraced})
        SetFlag(flag, source->HasFlag(flag));
    // Goes through the virtual setter, so that derived classes can react to the change.
    SetRenderFlag(source->HasFlag(kZObjectRenderFlag));
    // A source without macro information leaves that of the target in place; a caller that wants
    // an exact copy clears it first.
    if (!source->m_macroInfo) return;
    SetMacroObject(true);
    if (m_macroInfo) m_macroInfo->CopyFrom(source->m_macroInfo);
}

void CZObject::CopyObjectFrom(CZObject* source) {
    CopyBaseDataFrom(source);
    CopyObjectData(source);
}

void CZObject::DuplicateFrom(CZObject* source, CZFullKS* state) {
    CopyObjectFrom(source);
    // A null state leaves the object with the one it has.
    SetKS(state);
}

// ---- Parameters

namespace {

// The size along the object's own axes, without its rotation. Mirroring scales count by their
// amount: a box 1 wide with scale -2 is 2 wide. Without a state or box the size is zero.
CZVector3 GetSize(CZObject& object) {
    const CZFullKS* state = object.GetKS();
    const CZBox3D* box = state ? object.GetLocalBBoxRef() : nullptr;
    if (!box) return {0, 0, 0};
    const CZVector3 size = box->GetSize(), scale = state->GetScale();
    return {std::abs(size.x * scale.x), std::abs(size.y * scale.y), std::abs(size.z * scale.z)};
}

// The box centre in the world, or with fromPosition its offset from the object's position, still
// along the world's axes.
template <bool fromPosition>
CZVector3 GetCenter(CZObject& object) {
    const CZFullKS* state = object.GetKS();
    const CZBox3D* box = state ? object.GetLocalBBoxRef() : nullptr;
    if (!box) return {0, 0, 0};
    CZVector3 center;
    state->TransformPoint(box->GetCenter(), &center);
    return fromPosition ? center - state->GetPosition() : center;
}

template <bool upper>
CZVector3 GetFreeSpace(CZObject& object) {
    CZVector3 minFree, maxFree;
    // Both limits are computed on each call, though a parameter shows just one of them.
    ZGetObjectFreeSpace(&object, &minFree, &maxFree);
    return upper ? maxFree : minFree;
}

// Builds the row for a flag that is written directly. The render flag has a row of its own in the
// table because its setter is virtual.
template <EZObjectFlag flag>
constexpr CZParamRow Flag(int id) {
    constexpr auto get = [](const CZObject& object) { return object.HasFlag(flag); };
    constexpr auto set = [](CZObject& object, bool on) { object.SetFlag(flag, on); };
    return ZParam<get, set>(id);
}

// Only in timeline mode can macro objects be turned back into ordinary ones.
void LetBeMacroObject(CZObject& object, bool on) {
    IZUniverseMgr* framework = object.GetFramework();
    // This limit holds for the parameter only; SetMacroObject itself can be switched off in any
    // mode.
    if (on || (framework && framework->IsTimelineMode())) object.SetMacroObject(on);
}

}  // namespace

const CZParamRow* CZObject::FindParam(int id) {
    using T = CZObject;
    // The transparency row reads the object's own value but writes through ZSetObjectTransparency,
    // which limits the value and updates the inherited one. A direct write to the field would skip
    // both.
    static constexpr CZParamRow kRows[] = {
        Flag<kZObjectVisible>(kZParamObjectVisible),
        Flag<kZObjectSmoothEdges>(kZParamObjectSmoothEdges),
        ZParam<[](const T& self) { return self.HasMark(kZMarkDrawn); }>(kZParamObjectDrawn).ReadOnly(),
        Flag<kZObjectPickable>(kZParamObjectPickable),
        ZParam<GetSize>(kZParamObjectSize).ReadOnly().Unit(kZParamUnitScale),
        Flag<kZObjectRayTraced>(kZParamObjectRayTraced),
        ZParam<[](const T& self) { return self.HasFlag(kZObjectRenderFlag); }, &T::SetRenderFlag>(
            kZParamObjectRenderFlag),
        ZParam<GetCenter<true>>(kZParamObjectCenterOffset).ReadOnly().Unit(kZParamUnitLength),
        ZParam<GetCenter<false>>(kZParamObjectWorldCenter).ReadOnly().Unit(kZParamUnitLength),
        ZParam<GetFreeSpace<true>>(kZParamObjectFreeSpaceMax).ReadOnly(),
        ZParam<GetFreeSpace<false>>(kZParamObjectFreeSpaceMin).ReadOnly(),
        ZParam<&T::IsMacroObject, LetBeMacroObject>(kZParamObjectIsMacroObject).NotAnimatable(),
        ZParam<&T::m_ownTransparency, [](T& self, float value) { ZSetObjectTransparency(&self, value); }>(
            kZParamObjectTransparency),
        ZParam<&T::GetEffectiveTransparency>(kZParamObjectEffectiveTransparency).ReadOnly(),
    };
    return ZFindParam<kRows>(id);
}

// The result is also null when the owner is an object that has no state yet.
CZFullKS* ZGetOwnerKS(const CZDataMap& data) {
    const CZObject* owner = ZAsObject(data.GetFirstOwner());
    return owner ? owner->GetKS() : nullptr;
}
