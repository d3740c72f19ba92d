// Small meshes for tests.
#pragma once

#include <vector>

#include "geometry/mesh_surface.h"

// A face of a test mesh. The corners are vertex numbers of the mesh and are passed on unchanged.
struct TestFace {
    std::vector<int> corners;  // three or four
    bool flip = false;
};

// Builds a mesh and returns the result of EndTopology.
inline int BuildMesh(CZMeshSurface* mesh, const std::vector<CZVector3>& positions,
                     const std::vector<TestFace>& faces, std::vector<CZVertexSplit>* splits = nullptr,
                     std::vector<bool>* flipped = nullptr) {
    CZGeometryAccess access(mesh, kZGeomWritePositions | kZGeomWriteTopology);
    // New vertices go behind those the mesh already has. Faces aren't shifted by this number, so
    // on a mesh with 8 vertices the first new corner is 8.
    const int first = mesh->GetVertexCount();
    mesh->InsertVertices(int(positions.size()), first);
    for (size_t i = 0; i < positions.size(); i++) mesh->SetVertexPosition(first + int(i), positions[i]);
    // Makes room for the worst case, in which every face is a quad and becomes two triangles.
    mesh->BeginTopology(int(faces.size()) * 2);
    for (const TestFace& face : faces) {
        if (face.corners.size() == 3)
            mesh->AddTriangle(face.corners.data(), face.flip);
        else
            mesh->AddQuad(face.corners.data(), face.flip, true);
    }
    std::vector<int> vertexMap, triangleMap;
    std::vector<CZVertexSplit> localSplits;
    // The two maps are dropped. Without a list from the caller, the splits go to a local one,
    // while flipped is passed on even when it is null.
    return mesh->EndTopology(&vertexMap, &triangleMap, splits ? splits : &localSplits, flipped, true);
}

// The volume is positive for a closed mesh whose faces point outwards.
inline double GetSignedVolume(CZMeshSurface* mesh) {
    CZGeometryAccess access(mesh, kZGeomReadPositions | kZGeomReadTopology);
    double volume = 0;
    for (int t = 0; t < mesh->GetTriangleCount(); t++) {
        int v[3];
        mesh->GetTriangleVertices(t, v);
        CZVector3 cross;
        cross.SetCross(mesh->GetPosition(v[1]), mesh->GetPosition(v[2]));
        // Adds the signed tetrahedron between the triangle and the origin. For the corners
        // (1,0,0), (0,1,0) and (0,0,1) that is 1/6. In a closed mesh, the parts outside cancel
        // out.
        volume += mesh->GetPosition(v[0]).Dot(cross) / 6.0;
    }
    return volume;
}

// Corners 0 to 3 are the top, and each has its lower partner four numbers later.
inline const std::vector<CZVector3> kCubeCorners = {{0, 0, 1}, {1, 0, 1}, {1, 1, 1}, {0, 1, 1},
                                                    {0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
inline const std::vector<TestFace> kCubeFaces = {{{0, 1, 2, 3}}, {{3, 2, 6, 7}}, {{7, 6, 5, 4}},
                                                 {{4, 5, 1, 0}}, {{1, 5, 6, 2}}, {{4, 0, 3, 7}}};
