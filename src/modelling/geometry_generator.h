// Rebuilds a revolution or an extrusion whenever one of its source shapes changes or moves.
#pragma once

#include "entity/entity_addr.h"
#include "scene/geometry_modifier.h"

class CZFullKS;
class CZShape;

class CZGeometryGenerator
    : public CZClassOf<CZGeomModifier, kZClassGeometryGenerator, kZTagGeometryGenerator> {
public:
    void Reset() override;
    bool HasName() const override { return false; }
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    int GetInputCount() const override { return 5; }
    CZSlot GetInput(int slot) const override;
    int GetPriority() const override { return 1000; }
    int GetSlotPriority(int slot) const override;
    int Update() override;
    CZGeometry* GetTargetGeometry() const override { return m_target; }

    // The second source may be null.
    void SetInputs(CZShape* target, CZShape* first, CZShape* second);

private:
    // A shape that the target is built from, and its state at the last build.
    struct Source {
        CZEntityAddr shape;
        CZGeometry* geometry = nullptr;
        CZFullKS* state = nullptr;
        int seenPositions = 0;
        int seenTopology = 0;
        int seenState = 0;
    };

    void Link(CZShape* target, CZShape* first, CZShape* second);

    CZEntityAddr m_targetShape;
    CZGeometry* m_target = nullptr;
    int m_seenBuildInputs = 0;
    Source m_sources[2];
};
