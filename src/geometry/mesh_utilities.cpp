/*
 * Adds triangles with their texture coordinates, writes such coordinates into render vertices,
 * compares positions, and checks index lists before a mesh is built from them. Where flip is set,
 * the last two coordinates are exchanged so that they follow the corners. The checks read plain
 * arrays and stop at the first bad index; the one for face sets counts the faces first, as the
 * attributes are compared with that count.
 */
#include "geometry/mesh_utilities.h"

#include "core/status.h"
#include "geometry/mesh_surface.h"

bool ZAddTriangleFromList(CZMeshSurface* mesh, int i0, int i1, int i2, const int* vertices, bool flip,
                          const CZVector2* uvs, std::vector<bool>* added,
                          std::vector<CZVector2>* triangleUVs) {
    const int corners[3] = {vertices[i0], vertices[i1], vertices[i2]};
    const bool accepted = mesh->AddTriangle(corners, flip) == kZDone;
    // Both lists also grow for a rejected triangle, so if they started empty, entry n here goes
    // with entries 3n to 3n + 2 of triangleUVs.
    if (added) added->push_back(accepted);
    if (uvs && triangleUVs) {
        triangleUVs->push_back(uvs[i0]);
        triangleUVs->push_back(uvs[flip ? i2 : i1]);
        triangleUVs->push_back(uvs[flip ? i1 : i2]);
    }
    return accepted;
}

void ZWriteTriangleUVs(CZMeshSurface* mesh, int triangle, const CZVector2& uv0, const CZVector2& uv1,
                       const CZVector2& uv2, bool flip) {
    const unsigned* corners = mesh->GetRenderIndices() + size_t(triangle) * 3;
    *mesh->GetRenderUV(int(corners[0])) = uv0;
    *mesh->GetRenderUV(int(corners[1])) = flip ? uv2 : uv1;
    *mesh->GetRenderUV(int(corners[2])) = flip ? uv1 : uv2;
}

bool ZGeometriesHaveSamePositions(CZGeometry* a, CZGeometry* b) {
    CZGeometryAccess accessA(a, kZGeomReadPositions);
    CZGeometryAccess accessB(b, kZGeomReadPositions);
    if (a->GetVertexCount() != b->GetVertexCount()) return false;
    for (int i = 0; i < a->GetVertexCount(); i++)
        if (!a->GetPosition(i).Equals(b->GetPosition(i))) return false;
    return true;
}

// ---- Checks of foreign data

static bool FitsFaceSet(const CZFaceSetAttribute& attribute, const int* indices, int indexCount,
                        int faceCount) {
    // An attribute without values counts as absent and fits any face set.
    if (attribute.valueCount <= 0) return true;
    auto inRange = [&](int index) { return index >= 0 && index < attribute.valueCount; };
    if (!attribute.perVertex) {
        // One value per face, in order or selected by an index for each.
        if (!attribute.indices) return attribute.valueCount >= faceCount;
        if (attribute.indexCount < faceCount) return false;
        for (int i = 0; i < faceCount; i++)
            if (!inRange(attribute.indices[i])) return false;
        return true;
    }

    // One value per corner: both lists have the same faces.
    const int* picks = attribute.indices ? attribute.indices : indices;
    if (attribute.indices && attribute.indexCount < indexCount) return false;
    for (int i = 0; i < indexCount; i++) {
        // Faces must end at the same places in both lists. For indices 0 1 2 -1, picks 5 6 7 -1
        // pass with at least 8 values, while 5 6 -1 7 fail at the third entry.
        if ((picks[i] == -1) != (indices[i] == -1)) return false;
        if (picks[i] != -1 && !inRange(picks[i])) return false;
    }
    return true;
}

int ZValidateIndexedFaceSet(int vertexCount, const int* indices, int indexCount,
                            const CZFaceSetAttribute* colors, const CZFaceSetAttribute* uvs, int* faceCount) {
    *faceCount = 0;
    if (!indices) return kZBadStream;
    for (int i = 0; i < indexCount; i++) {
        if (indices[i] < -1 || indices[i] >= vertexCount) return kZBadStream;
        // The last face may lack its -1: 0 1 2 -1 3 4 5 has two faces, with or without a final -1.
        if (indices[i] == -1 || i == indexCount - 1) (*faceCount)++;
    }
    if (colors && !FitsFaceSet(*colors, indices, indexCount, *faceCount)) return kZBadStream;
    if (uvs && !FitsFaceSet(*uvs, indices, indexCount, *faceCount)) return kZBadStream;
    return kZDone;
}

int ZValidateIndexedTriangleSet(int vertexCount, const int* indices, int triangleCount,
                                const uint8_t* triangleFlags, bool allowPartly, bool allowSome) {
    if (!indices) return kZBadStream;
    // Counted in 64 bits, as three times a large triangleCount can exceed an int.
    for (int64_t i = 0; i < int64_t(triangleCount) * 3; i++)
        if (indices[i] < 0 || indices[i] >= vertexCount) return kZBadStream;
    if (!triangleFlags) return allowSome ? kZBadStream : kZDone;

    int marked = 0;
    for (int i = 0; i < triangleCount; i++) marked += triangleFlags[i] != 0;
    // Of 4 triangles, 1 marked needs both permissions and 4 marked need only allowSome. An empty
    // set fits in any case.
    const bool fits = (marked == 0 || allowSome) && (marked == triangleCount || allowPartly);
    return fits ? kZDone : kZBadStream;
}
