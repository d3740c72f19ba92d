// Builds the mesh of an extrusion: copies of a plane outline, ring by ring, joined by quads.
#pragma once

class CZFullKS;
class CZMeshSurface;
class CZObject;
class CZSubdivCurve;

// The largest number of triangles. Only damaged streams ask for more; such meshes aren't built.
constexpr int kZMaxSweepFaces = 4000000;

// The curve that a shape shows; null for none.
CZSubdivCurve* ZGetShownCurve(CZObject* object);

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

// Fills an emptied mesh. The profile and the path are shapes with a CZSubdivCurve; without a profile, nothing
// is built. The owner state is that of the first shape that shows the mesh, and may be null.
void ZBuildSweepMesh(CZMeshSurface* mesh, CZFullKS* ownerState, CZObject* profile, CZObject* path,
                     const CZSweepOptions& options);
