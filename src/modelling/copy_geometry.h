// Restores a geometry's rest shape before its deformers run, so that each update starts from the undeformed
// shape.
#pragma once

#include "scene/geometry_modifier.h"

class CZShape;

class CZCopyGeometry : public CZClassOf<CZGeomModifier, kZClassCopyGeometry, kZTagCopyGeometry> {
public:
    void Reset() override;
    bool HasName() const override { return false; }
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    // True when one of the geometry's deformers must run. All of them then run again.
    bool NeedsUpdate() override;
    int GetInputCount() const override { return 1; }
    CZSlot GetInput(int slot) const override;
    int GetPriority() const override { return 1100; }
    int GetSlotPriority(int slot) const override;
    int Update() override;
    CZGeometry* GetTargetGeometry() const override { return m_target; }

    // Takes the shape's geometry as target.
    void SetShape(CZShape* shape);

private:
    void SetTarget(CZGeometry* target);

    CZGeometry* m_target = nullptr;
};
