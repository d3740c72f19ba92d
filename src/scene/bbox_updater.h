// Re-runs the readers of a composite object's box when anything inside it moves or deforms.
//
// It computes no box. It registers as an input user of everything below the composite, which makes the
// composite's box parameters count as changed whenever one of those changes.
#pragma once

#include "entity/processor.h"

class CZCompositeObject;

class CZBBoxUpdater : public CZClassOf<CZProcessor, kZClassBBoxUpdater, kZTagBBoxUpdater> {
public:
    void Reset() override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    int GetInputCount() const override;
    int GetOutputCount() const override { return 3; }
    CZSlot GetInput(int slot) const override;
    CZSlot GetOutput(int slot) const override;
    int GetPriority() const override { return 11000; }
    bool DependsOnParam(CZEntity* entity, int paramId) const override;
    void UnlinkInput(CZEntity* entity, int paramId) override;
    int Update() override;

    void SetComposite(CZCompositeObject* composite);

private:
    void Link(CZCompositeObject* composite);  // null detaches
    void ListDescendants(CZCompositeObject* composite);
    // Whether the lists still match the hierarchy, starting at the given positions.
    bool MatchesDescendants(CZCompositeObject* composite, int* state, int* geometry) const;

    CZCompositeObject* m_composite = nullptr;
    CZKSPtrFArray m_states;
    CZGeometryPtrFArray m_geometries;
};
