// The base of processors that write the vertices of one geometry.
#pragma once

#include "entity/processor.h"

class CZGeometry;

class CZGeomModifier : public CZKindOf<CZProcessor, kZClassGeomModifier> {
public:
    // The geometry that it writes; null while it has none.
    virtual CZGeometry* GetTargetGeometry() const = 0;

    // The only output: the whole target.
    int GetOutputCount() const override { return 1; }
    CZSlot GetOutput(int slot) const override;
};
