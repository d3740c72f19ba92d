/*
 * Keeps the child list, the parent links held by the children, and the vertex counts in the
 * group's geometry in step. Part i of the geometry stands for child i, so an insertion or removal
 * changes both lists at the same index. A changed total then climbs from parent to parent, each
 * recording the difference for the child it came from. Settings travel the other way, from the
 * group down through nested groups to the leaves. Reading a stream builds the same links directly,
 * with checks against cycles, duplicates and excessive nesting.
 */
#include "scene/composite_object.h"

#include <algorithm>

#include "entity/entity_refs.h"
#include "scene/composite_geometry.h"
#include "scene/macro_object_info.h"
#include "scene/shape.h"

// The tag depends on the membership mode alone. A mode that is neither exclusive nor shared gives
// 0, and the end tag is then 0 too instead of 1.
int CZCompositeObject::GetChunkBeginTag() const {
    if (m_membershipMode == kZMembershipExclusive) return kZTagCompositeObject;
    return m_membershipMode == kZMembershipShared ? kZTagCompositeObjectShared : 0;
}

int CZCompositeObject::GetChunkEndTag() const {
    const int begin = GetChunkBeginTag();
    return begin ? begin + 1 : 0;
}

// The order matters: the parents need the vertex count while the geometry is still attached, and
// the children go only after m_geometry is null, so no part has to be removed for them.
void CZCompositeObject::Reset() {
    // Take the vertices out of the groups above, then detach the geometry that counts them.
    if (m_geometry) {
        for (int i = 0; i < GetParentCount(); i++)
            GetParentAt(i)->ChangeChildVertices(this, -m_geometry->GetVertexCount());
        m_geometry->AttachToObject(nullptr);
        m_geometry = nullptr;
    }

    // The children stay in the scene, without the transparency inherited from the group.
    while (GetChildCount() > 0) {
        // Taking the last child first leaves the indexes of the others unchanged. The child's own
        // parent list is searched for this group, since its position there has nothing to do with
        // its index here.
        CZObject* child = m_children[GetChildCount() - 1];
        m_children.RemoveAt(GetChildCount() - 1);
        child->RemoveOwner(child->FindParent(this));
        child->RestoreTransparency();
    }
    CZObject::Reset();
}

// ---- Children

int CZCompositeObject::AddChild(CZObject* child, int* index) {
    // A child that is already in the group moves to the end, so the last index is right in that
    // case too.
    const int status = InsertChild(child, GetChildCount());
    if (index) *index = ZFailed(status) ? -1 : GetChildCount() - 1;
    return status;
}

int CZCompositeObject::InsertChild(CZObject* child, int index) {
    // Only a group can close a cycle, so the search through the ancestors is left out for other
    // objects.
    if (!child || child == this || (child->IsCompositeObject() && HasAncestor(child))) return kZFailed;

    // Remove the child from its old position in this group. An exclusive group also takes it from the
    // exclusive group that held it.
    index = std::clamp(index, 0, GetChildCount());
    if (child->FindParent(this) >= 0) {
        const int present = IndexOfChild(child);
        RemoveChildAt(present);
        // Removing an earlier entry shifts the target down by one. With children A, B, C and A
        // inserted at 3, the removal leaves B, C and the index becomes 2, which gives B, C, A.
        if (present < index) index--;
    }
    CZCompositeObject* parent = child->GetParent();
    const bool exclusive = m_membershipMode == kZMembershipExclusive;
    // Shared groups neither take a child from its exclusive group nor lose it to one; only
    // exclusive against exclusive leads to a removal.
    if (exclusive && parent && parent->m_membershipMode == kZMembershipExclusive)
        parent->RemoveChildAt(parent->IndexOfChild(child));

    m_children.Insert(child, index);
    if (m_geometry) m_geometry->InsertPart(CZCompositeGeom::VertexCountOf(child), index);
    // Position 0 puts this group ahead of the child's other parents, while a shared group goes
    // behind them.
    if (exclusive)
        child->InsertOwner(this, 0);
    else
        child->AddOwner(this);
    // Comes after the geometry has its new part, because the parents compare this group's present
    // count with the one they recorded.
    TellParentsCountChanged();

    // A child that joins late gets the value that SetInheritedTransparency would have given it,
    // one level deeper than the group.
    if (GetInheritedTransparency() > 0)
        child->SetInheritedTransparency(GetInheritedTransparency(), GetInheritedDepth() + 1);
    return kZDone;
}

// An index out of range does nothing, which also covers the -1 that IndexOfChild gives for an
// object that isn't here. The child is fetched before the list closes over its place, and its
// transparency is restored once it no longer lists this group as a parent.
void CZCompositeObject::RemoveChildAt(int index) {
    if (index < 0 || index >= GetChildCount()) return;
    CZObject* child = m_children[index];
    m_children.RemoveAt(index);
    if (m_geometry) m_geometry->RemovePart(index);
    child->RemoveOwner(child->FindParent(this));
    TellParentsCountChanged();
    child->RestoreTransparency();
}

int CZCompositeObject::IndexOfChild(const CZObject* child) const {
    return m_children.Find(const_cast<CZObject*>(child));
}

bool CZCompositeObject::ContainsDescendant(const CZObject* object) const {
    return object && object->HasAncestor(this);
}

// Nested groups count as well as their contents: two children, one of them a group of three
// shapes, give 2 + 3 = 5. An object reached through two subgroups counts twice.
int CZCompositeObject::CountDescendants() const {
    int count = GetChildCount();
    for (const CZObject* child : m_children)
        if (child->IsCompositeObject())
            count += static_cast<const CZCompositeObject*>(child)->CountDescendants();
    return count;
}

// ---- The geometry over all children

void CZCompositeObject::SetKSAndGeom(CZFullKS* state, CZCompositeGeom* geometry) {
    SetKS(state);
    // Setting the same geometry again leaves its attachment and its counts alone. Otherwise the
    // old one is detached before the new one is attached, so that it doesn't keep pointing to this
    // group.
    if (geometry == m_geometry) return;
    if (m_geometry) m_geometry->AttachToObject(nullptr);
    m_geometry = geometry;
    if (m_geometry) m_geometry->AttachToObject(this);
}

void CZCompositeObject::UpdateCompositeGeom() {
    if (m_geometry) m_geometry->RebuildParts();
}

void CZCompositeObject::TellParentsCountChanged() {
    for (int i = 0; i < GetParentCount(); i++) GetParentAt(i)->UpdateChildCount(this);
}

void CZCompositeObject::UpdateChildCount(CZCompositeObject* child) {
    const int index = m_geometry ? IndexOfChild(child) : -1;
    if (index < 0) return;
    // The part still holds the old count. If it says 24 and the child now has 36, the difference
    // of 12 goes into this geometry and on to the groups above; a difference of 0 ends the climb.
    const int difference = CZCompositeGeom::VertexCountOf(child) - m_geometry->GetPartVertexCount(index);
    if (difference != 0) ChangeChildVertices(child, difference);
}

// The same difference holds at each level, since a group's total changes by as much as its part
// does. The climb stops at a group without a geometry, which has no counts to adjust.
void CZCompositeObject::ChangeChildVertices(const CZObject* child, int difference) {
    const int index = m_geometry ? IndexOfChild(child) : -1;
    if (index < 0) return;
    m_geometry->ChangePart(index, difference);
    for (int i = 0; i < GetParentCount(); i++) GetParentAt(i)->ChangeChildVertices(this, difference);
}

void CZCompositeObject::GetLocalBBox(int mode, CZBox3D* box) {
    if (m_geometry)
        m_geometry->ComputeChildrenBox(mode, box);
    else
        box->Clear();
}

const CZBox3D* CZCompositeObject::GetLocalBBoxRef() {
    // One empty box serves all groups without a geometry, so callers get a valid pointer here,
    // whereas GetBoundingSphere returns null in that case.
    static const CZBox3D empty;
    return m_geometry ? &m_geometry->GetBoundingBox() : &empty;
}

const CZBoundingSphere* CZCompositeObject::GetBoundingSphere() {
    return m_geometry ? &m_geometry->GetBoundingSphere() : nullptr;
}

// ---- Settings that apply to everything in the group

bool CZCompositeObject::IsSelected() const {
    // A group also counts as selected when something inside it is, at whatever depth, because a
    // child group answers in the same way.
    return CZObject::IsSelected() || std::any_of(m_children.begin(), m_children.end(),
                                                 [](CZObject* child) { return child->IsSelected(); });
}

void CZCompositeObject::SetHierarchyMark(bool on) {
    CZObject::SetHierarchyMark(on);
    for (CZObject* child : m_children) child->SetHierarchyMark(on);
}

void CZCompositeObject::SetInheritedTransparency(float value, int depth) {
    CZObject::SetInheritedTransparency(value, depth);
    // The depth tells how far below the setting group an object lies: a call with depth 0 gives
    // the children 1 and their children 2.
    for (CZObject* child : m_children) child->SetInheritedTransparency(value, depth + 1);
}

void CZCompositeObject::ClearInheritedTransparency() {
    CZObject::ClearInheritedTransparency();
    for (CZObject* child : m_children) child->RestoreTransparency();
}

// SetFlag changes one object only, so nested groups need the recursive call to reach their
// contents.
template <EZObjectFlag flag>
void CZCompositeObject::SetFlagBelow(bool on) {
    SetFlag(flag, on);
    for (CZObject* child : m_children) {
        if (child->IsCompositeObject())
            static_cast<CZCompositeObject*>(child)->SetFlagBelow<flag>(on);
        else
            child->SetFlag(flag, on);
    }
}

void CZCompositeObject::SetRenderFlagBelow(bool on) {
    SetRenderFlag(on);
    for (CZObject* child : m_children) {
        if (child->IsCompositeObject())
            static_cast<CZCompositeObject*>(child)->SetRenderFlagBelow(on);
        else
            child->SetRenderFlag(on);
    }
}

void CZCompositeObject::SetUpdateStreamable(bool on) {
    SetStreamMode(kZUpdateStreamMode, on);
    for (CZObject* child : m_children) {
        // Children that are neither groups nor shapes keep their stream settings, here and in
        // SetStreamGroup.
        if (child->IsCompositeObject())
            static_cast<CZCompositeObject*>(child)->SetUpdateStreamable(on);
        else if (child->IsShape())
            static_cast<CZShape*>(child)->SetStreamFlagRecursive(on);
    }
}

void CZCompositeObject::SetStreamGroup(int group) {
    SetOwnStreamGroup(group);
    for (CZObject* child : m_children) {
        if (child->IsCompositeObject())
            static_cast<CZCompositeObject*>(child)->SetStreamGroup(group);
        else if (child->IsShape())
            static_cast<CZShape*>(child)->SetStreamGroupRecursive(group);
    }
}

// ---- Parameters

const CZParamRow* CZCompositeObject::FindParam(int id) {
    using T = CZCompositeObject;
    // Switching on also hands this group's stream group down, replacing whatever numbers the
    // objects below had. Switching off leaves them.
    constexpr auto setUpdateStreamable = [](T& self, bool on) {
        self.SetUpdateStreamable(on);
        if (on) self.SetStreamGroup(self.GetStreamGroup());
    };
    // The getters report the group's own value, so a child changed on its own afterwards doesn't
    // show here. The setters overwrite such differences.
    static constexpr CZParamRow kRows[] = {
        ZParam<[](const T& self) { return self.HasFlag(kZObjectVisible); },
               &T::SetFlagBelow<kZObjectVisible>>(kZParamObjectVisible),
        ZParam<[](const T& self) { return self.HasFlag(kZObjectPickable); },
               &T::SetFlagBelow<kZObjectPickable>>(kZParamObjectPickable),
        ZParam<[](const T& self) { return self.HasFlag(kZObjectRayTraced); },
               &T::SetFlagBelow<kZObjectRayTraced>>(kZParamObjectRayTraced),
        ZParam<[](const T& self) { return self.HasFlag(kZObjectRenderFlag); }, &T::SetRenderFlagBelow>(
            kZParamObjectRenderFlag),
        ZParam<[](const T& self) { return (self.GetStreamModes() >> kZUpdateStreamMode & 1) != 0; },
               setUpdateStreamable>(kZParamCompositeUpdateStreamable)
            .NotAnimatable(),
        ZParam<[](const T& self) { return self.GetStreamGroup(); }, &T::SetStreamGroup>(
            kZParamCompositeStreamGroup)
            .NotAnimatable(),
        ZParam<&T::CountDescendants>(kZParamCompositeDescendantCount).ReadOnly(),
        ZParam<&T::GetChildCount>(kZParamCompositeChildCount).ReadOnly(),
    };
    return ZFindParam<kRows>(id);
}

// ---- The record in a stream

int CZCompositeObject::WriteRefs(CZOStream& stream) {
    int status = CZObject::WriteRefs(stream);
    if (!ZFailed(status)) status = ZWriteRef(*this, stream, m_geometry);
    if (ZFailed(status)) return status;

    // Some children aren't written, so the count is filled in at the end.
    const int64_t countPosition = stream.Tell();
    status = stream.WriteLong(GetChildCount());
    int written = 0;
    for (int i = 0; i < GetChildCount() && !ZFailed(status); i++) {
        if (m_children[i]->GetStreamAddress() == kZNoStreamAddress) continue;
        status = ZWriteRef(*this, stream, m_children[i]);
        written++;
    }
    // With five children of which two have no stream address, the 5 written first is replaced by
    // 3. ReadRefs relies on this number to know how many references follow.
    if (!ZFailed(status) && written < GetChildCount()) status = stream.WriteLongAt(countPosition, written);
    return status;
}

// Walks over a scene follow every path through its groups. Returns false when a stream nests groups so
// deeply, or shares them so often, that a walk would overflow the stack or never end.
bool CZCompositeObject::CountReadObjects(int objects, int levels) {
    constexpr int kMaxObjects = 1 << 20;
    constexpr int kMaxLevels = 256;
    // The totals rise through the parents already linked, so a group that fills up after it was
    // added still counts above. A group with three shapes adds 3 + 1 = 4 objects to its parent,
    // and one level more than its own.
    m_readObjects += objects;
    m_readLevels = std::max(m_readLevels, levels);
    if (m_readObjects > kMaxObjects || m_readLevels > kMaxLevels) return false;
    for (int i = 0; i < GetParentCount(); i++)
        if (!GetParentAt(i)->CountReadObjects(objects, m_readLevels + 1)) return false;
    return true;
}

int CZCompositeObject::ReadRefs(CZIStream& stream) {
    CZCompositeGeom* geometry = nullptr;
    int count = 0;
    int status = CZObject::ReadRefs(stream);
    if (!ZFailed(status)) status = ZReadOptionalRef(*this, stream, kZClassCompositeGeom, &geometry);
    if (geometry && geometry->GetObject()) geometry = nullptr;  // it belongs to another group
    // The geometry is attached before the children are read, so that each child accepted below can
    // add its part.
    if (!ZFailed(status)) SetKSAndGeom(GetKS(), geometry);
    if (!ZFailed(status)) status = stream.ReadCount(sizeof(int), &count);
    if (ZFailed(status)) return status;

    // Skip references that resolve to no object, duplicates, and groups that would form a cycle. Also skip
    // worlds, which can't be inside a group: in a merge, the reference would lead to the running one.
    m_children.Reserve(count);
    for (int i = 0; i < count; i++) {
        CZObject* child = nullptr;
        status = ZReadOptionalRef(*this, stream, kZClassObject, &child);
        if (ZFailed(status)) return status;
        if (!child || child == this || child->IsWorld() || child->FindParent(this) >= 0) continue;
        const auto* group = child->IsCompositeObject() ? static_cast<CZCompositeObject*>(child) : nullptr;
        if (group && HasAncestor(child)) continue;
        // A group brings along what it has read so far. The check comes before the child is
        // linked, so one that exceeds the limits is not added.
        if (!CountReadObjects(group ? group->m_readObjects + 1 : 1, group ? group->m_readLevels + 1 : 1))
            return stream.Fail();
        m_children.Append(child);
        if (m_membershipMode == kZMembershipExclusive)
            child->InsertOwner(this, 0);
        else
            child->AddOwner(this);
        // The part starts with 0 vertices and only keeps the part numbers equal to the child
        // numbers. The real count comes with a later update, as a difference from 0 or by
        // rebuilding the parts.
        if (m_geometry) m_geometry->AppendPart(0);
    }
    return status;
}
