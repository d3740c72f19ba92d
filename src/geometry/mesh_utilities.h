// Functions shared by the builders of meshes, the stream reader and the merge of loaded scenes.
#pragma once

#include <cstdint>
#include <vector>

#include "core/vectors.h"

class CZGeometry;
class CZMeshSurface;

// Adds a triangle from three entries of a vertex list; the optional lists are those of
// CZMeshSurface::AddQuad. Returns whether the triangle was accepted.
bool ZAddTriangleFromList(CZMeshSurface* mesh, int i0, int i1, int i2, const int* vertices, bool flip,
                          const CZVector2* uvs, std::vector<bool>* added,
                          std::vector<CZVector2>* triangleUVs);

// Writes texture coordinates into the render vertices of a triangle's corners; flip exchanges the last two.
void ZWriteTriangleUVs(CZMeshSurface* mesh, int triangle, const CZVector2& uv0, const CZVector2& uv1,
                       const CZVector2& uv2, bool flip);

// Whether two geometries have equal positions, vertex by vertex.
bool ZGeometriesHaveSamePositions(CZGeometry* a, CZGeometry* b);

// An attribute of an indexed face set: its values are selected by its own index list, or by the vertex
// indices if it has none.
struct CZFaceSetAttribute {
    int valueCount = 0;
    const int* indices = nullptr;
    int indexCount = 0;
    bool perVertex = true;  // otherwise one value per face
};

// Check untrusted data before a mesh is built from it: kZDone, or kZBadStream for indices out of range and
// lists that don't match. In the first function, -1 ends a face.
int ZValidateIndexedFaceSet(int vertexCount, const int* indices, int indexCount,
                            const CZFaceSetAttribute* colors, const CZFaceSetAttribute* uvs, int* faceCount);
// The flags mark triangles: marked ones are valid with allowSome, unmarked ones with allowPartly. Without
// allowSome, the flags are optional.
int ZValidateIndexedTriangleSet(int vertexCount, const int* indices, int triangleCount,
                                const uint8_t* triangleFlags, bool allowPartly, bool allowSome);
