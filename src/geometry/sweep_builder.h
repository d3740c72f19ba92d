// Builds the mesh of an extrusion: copies of a plane outline, ring by ring, joined by quads.
#pragma once

#include <vector>

class CZFullKS;
class CZMeshSurface;
class CZObject;

struct CZSweepOptions {
    int steps = 1;
    float length = 1;
    float scaleStart = 1;
    float scaleEnd = 1;
    float twistStart = 0;
    float twistEnd = 0;
    bool capStart = false;
    bool capEnd = false;
    bool followPath = false;
    bool profileClosed = true;
};

// Fills an emptied mesh. The profile and the path are shapes that show a CZSubdivCurve; without a profile
// nothing is built. The owner state, which may be null, is that of the first shape that shows the mesh.
void ZBuildSweepMesh(CZMeshSurface* mesh, CZFullKS* ownerState, CZObject* profile, CZObject* path,
                     const CZSweepOptions& options);
