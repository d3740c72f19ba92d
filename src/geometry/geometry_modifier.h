// The base of processors that write the vertices of one geometry.
#pragma once

#include "scene/processor.h"

class CZGeometry;

class CZGeomModifier : public CZProcessor {
public:
    bool IsKindOf(int classId) const override;

    // What it writes; null while it has no target.
    virtual CZGeometry* GetTargetGeometry() const = 0;
};
