// A group of objects.
//
// It keeps its children in order and one geometry that presents the meshes below it as a single range of
// vertices. Flags, transparency and marks set on it apply to everything in it. It draws nothing itself:
// viewers draw the leaves from the world's table.
#pragma once

#include "core/long_list.h"
#include "scene/object.h"

class CZCompositeGeom;

constexpr int kZParamCompositeUpdateStreamable = 30002004;
constexpr int kZParamCompositeStreamGroup = 30002005;
constexpr int kZParamCompositeDescendantCount = 30002007;
constexpr int kZParamCompositeChildCount = 30002008;

// How an object belongs to a composite.
enum EZMembershipMode : int {
    kZMembershipExclusive = 1,  // this composite becomes its primary parent and takes it from the old one
    kZMembershipShared = 2,     // the object keeps its other parents
};

class CZCompositeObject
    : public CZTabledParams<CZCompositeObject, CZKindOf<CZObject, kZClassCompositeObject>> {
public:
    CZCompositeObject() = default;
    explicit CZCompositeObject(int membershipMode) : m_membershipMode(membershipMode) {}
    void Reset() override;
    int GetChunkBeginTag() const override;
    int GetChunkEndTag() const override;
    static const CZParamRow* FindParam(int id);
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    bool IsCompositeObject() const override { return true; }
    void GetLocalBBox(int mode, CZBox3D* box) override;
    const CZBox3D* GetLocalBBoxRef() override;
    const CZBoundingSphere* GetBoundingSphere() override;
    bool IsSelected() const override;
    void SetHierarchyMark(bool on) override;
    void SetInheritedTransparency(float value, int depth) override;
    void ClearInheritedTransparency() override;

    // Both apply to everything below: whether it takes part in update streams, and its stream group, by which
    // writers select it.
    virtual void SetUpdateStreamable(bool on);
    virtual void SetStreamGroup(int group);

    int GetChildCount() const { return m_children.GetCount(); }
    CZObject* GetChildAt(int index) const { return m_children[index]; }
    const CZObjectPtrFArray& GetChildren() const { return m_children.GetArray(); }
    // Both return kZFailed for the composite itself and for a group that contains it.
    int AddChild(CZObject* child, int* index = nullptr);
    int InsertChild(CZObject* child, int index);
    void RemoveChildAt(int index);
    int IndexOfChild(const CZObject* child) const;
    bool ContainsDescendant(const CZObject* object) const;
    int CountDescendants() const;

    int GetMembershipMode() const { return m_membershipMode; }
    void SetMembershipMode(int mode) { m_membershipMode = mode; }
    // Exclusive and shared groups have different stream tags.
    void SetChunkTag(int tag) {
        if (tag == kZTagCompositeObjectShared) m_membershipMode = kZMembershipShared;
    }

    CZCompositeGeom* GetCompositeGeom() const { return m_geometry; }
    void SetKSAndGeom(CZFullKS* state, CZCompositeGeom* geometry);
    void UpdateCompositeGeom();

    // A child's vertex count has changed: updates the geometries up to the root.
    void ChangeChildVertices(const CZObject* child, int difference);

private:
    void UpdateChildCount(CZCompositeObject* child);
    void TellParentsCountChanged();
    template <EZObjectFlag flag>
    void SetFlagBelow(bool on);
    void SetRenderFlagBelow(bool on);
    bool CountReadObjects(int objects, int levels);

    CZLongList<CZObjectPtrFArray> m_children;
    int m_membershipMode = kZMembershipExclusive;
    CZCompositeGeom* m_geometry = nullptr;
    // The contents of the group as read from streams: objects along every path, and levels of groups.
    int m_readObjects = 0;
    int m_readLevels = 0;
};
