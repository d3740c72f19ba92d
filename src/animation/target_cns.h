// What constraints have in common that hold one object by a target: the poses of both, the mixer to which
// the wish goes, and how they are linked.
//
// What a constraint reads and writes it names in its slots; the links follow from them. It can't live
// without the two poses and the mixer. Whatever else it reads may go, and the framework then asks it to
// drop the link.
#pragma once

#include <vector>

#include "core/matrix4.h"
#include "entity/entity_addr.h"
#include "scene/constraint.h"

class CZGeometry;

class CZTargetCns : public CZConstraint {
public:
    void Reset() override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;
    int GetOutputCount() const override { return 1; }
    bool DependsOnParam(CZEntity* entity, int paramId) const override;
    void UnlinkInput(CZEntity* entity, int paramId) override;
    bool SetPoseMixer(CZPoseMixer* oldMixer, CZPoseMixer* newMixer) override;
    CZFullKS* GetConstrainedKS() const override { return m_state; }
    CZFullKS* GetReferenceKS() const override { return m_target; }

protected:
    // What the constraint is attached to, as streams name it: a state, unless it says otherwise. Null once it
    // has gone while others still use its pose.
    CZEntity* GetTarget() const { return m_targetEntity.GetEntity(); }
    virtual int GetTargetClass() const;
    // Finds in it what the constraint goes by; m_target above all.
    virtual void TakeTarget(CZEntity* target);
    void AttachTo(CZFullKS* state, CZEntity* target, CZPoseMixer* mixer);

    // The geometry of a shape; null for other objects.
    static CZGeometry* GetGeometryOf(const CZObject* object);
    // Whether a geometry is there with its vertices, which streams may bring later. Until then it holds
    // nothing anywhere.
    static bool HasContent(CZGeometry* geometry);
    // Whether everything that an object is measured by has come. A group grows while its meshes arrive; after
    // the downloads it is measured by those that it has.
    static bool IsWhole(const CZObject* object);
    // Whether both have been whole. What is merged into them later doesn't hold the constraint up.
    bool CanMeasure(const CZObject* object, const CZObject* target);
    // A group that is being dragged is measured by its children, which are still where it was placed last.
    // Its box is right once this has carried it.
    static CZMatrix4 GetDrag(const CZFullKS& state, const CZMatrix4& inversePlacement);

    void Link();
    void Unlink();
    void ListenTo(CZIOEntity* entity);
    // What the slots answer has changed.
    void Relink();
    void TellSlotsChanged();

    // A new processor of the same class and the mixer for another state; null when there is none.
    template <class T>
    T* MakeClone(CZFullKS* state, CZPoseMixer** mixer) const {
        return static_cast<T*>(MakeProcessorFor(state, mixer));
    }
    CZFullKS* m_state = nullptr;
    CZFullKS* m_target = nullptr;
    CZPoseMixer* m_mixer = nullptr;

private:
    CZProcessor* MakeProcessorFor(CZFullKS* state, CZPoseMixer** mixer) const;

    CZEntityAddr m_targetEntity;
    bool m_canMeasure = false;
    std::vector<CZIOEntity*> m_linked;  // all that lists the constraint among its readers
};
