// The base of processors that write the vertices of one geometry.
#pragma once

#include "entity/processor.h"

class CZGeometry;

class CZGeomModifier : public CZKindOf<CZProcessor, kZClassGeomModifier> {
public:
    // What it writes; null while it has no target.
    virtual CZGeometry* GetTargetGeometry() const = 0;

    // The target, as a whole.
    int GetOutputCount() const override { return 1; }
    CZSlot GetOutput(int slot) const override;
};
