// Re-runs the readers of the selection's box when a selected object moves or changes.
//
// It computes no box: the selection does, on request.
#pragma once

#include <vector>

#include "entity/processor.h"

class CZFullKS;
class CZGeometry;
class CZObject;
class CZSelectionInfo;

class CZSelectionBBoxUpdater
    : public CZClassOf<CZProcessor, kZClassSelectionBBoxUpdater, kZTagSelectionBBoxUpdater> {
public:
    void Reset() override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    int GetInputCount() const override;
    // Must equal the number of entries in kOutputs, which GetOutput indexes without a check. Zero
    // without a selection keeps callers that respect the count from getting a slot on a null
    // entity.
    int GetOutputCount() const override { return m_selection ? 3 : 0; }
    CZSlot GetInput(int slot) const override;
    CZSlot GetOutput(int slot) const override;
    int GetPriority() const override { return 11000; }
    bool DependsOnParam(CZEntity* entity, int paramId) const override;
    void UnlinkInput(CZEntity* entity, int paramId) override;
    int Update() override;

    void SetSelectionInfo(CZSelectionInfo* selection);

private:
    // Neither pointer is null in a stored pair, since ForEachSelected passes on complete ones.
    struct CZSelectedShape {
        CZFullKS* state;
        CZGeometry* geometry;
    };

    template <class TComposite, class TShape>
    void ForEachSelected(const TComposite& onComposite, const TShape& onShape) const;
    bool ReadsInput(const CZEntity* entity) const;
    void Detach();
    void UnlinkInputs();
    void RebuildInputs();
    bool MatchesSelection() const;

    CZSelectionInfo* m_selection = nullptr;
    // The inputs as of the last rebuild, not the live selection. Every entry has this processor as
    // an input user, so change the lists through RebuildInputs, UnlinkInputs or UnlinkInput.
    std::vector<CZObject*> m_composites;
    std::vector<CZSelectedShape> m_shapes;
};
