// Presents all geometries of a composite object as one: its children's vertices are numbered consecutively,
// and a number leads back to its shape and vertex.
//
// It holds no vertices itself. A child contributes the vertices of its geometry only where it is the
// geometry's primary owner, so that shared geometries count once.
#pragma once

#include <vector>

#include "core/box.h"
#include "core/color.h"
#include "core/plane_and_lines.h"
#include "entity/data_map.h"
#include "entity/param_table.h"

class CZCompositeObject;
class CZGeometry;
class CZObject;

constexpr int kZParamCompositeVertexCount = 10301000;
constexpr int kZParamCompositeTriangleCount = 10301001;
constexpr int kZParamCompositeZero = 10301002;  // always 0

class CZCompositeGeom
    : public CZTabledClass<CZCompositeGeom, CZDataMap, kZClassCompositeGeom, kZTagCompositeGeom> {
public:
    bool HasName() const override { return false; }
    static const CZParamRow* FindParam(int id);

    // Attaches to a composite object; null detaches.
    void AttachToObject(CZCompositeObject* object);
    CZCompositeObject* GetObject() const { return m_object; }

    // The children's vertex counts. The composite object calls these when its children or their vertices
    // change.
    void AppendPart(int vertexCount);
    void InsertPart(int vertexCount, int at);
    void RemovePart(int part);
    void ChangePart(int part, int difference);
    void RebuildParts();
    static int VertexCountOf(CZObject* child);

    int GetVertexCount() const { return m_vertexCount; }
    int GetPartCount() const { return m_parts.GetCount(); }
    int GetPartVertexCount(int part) const { return m_parts[part]; }
    int CountTriangles();
    // The child in which a vertex lies and its number there; -1 for none.
    int FindPart(int vertex, int* localVertex) const;
    // The same down to the geometry that holds it; null for none.
    CZGeometry* FindGeometry(int vertex, int* localVertex) const;

    // By the number in the group. When it is out of range, getters return the zero point and opaque black,
    // and setters write nothing.
    void GetVertexPosition(int vertex, CZVector3* position) const;
    CZVector3* GetVertexPositionAddress(int vertex) const;  // null out of range
    void SetVertexPosition(int vertex, const CZVector3& position);
    void GetVertexColor(int vertex, CZColor* color) const;
    void SetVertexColor(int vertex, const CZColor& color);
    bool VertexNearlyEquals(int vertex, const CZVector3& point, float tolerance) const;

    // The bounds of the visible children, in the composite's frame.
    const CZBox3D& GetBoundingBox();
    // The bounds of the children that count in the mode, an EZBoxMode.
    void ComputeChildrenBox(int mode, CZBox3D* box) const;
    const CZBoundingSphere& GetBoundingSphere();

private:
    CZBox3D m_box;
    CZBoundingSphere m_sphere;
    CZLongList<CZIntFArray> m_parts;  // vertices of each child
    int m_vertexCount = 0;
    // The running total of vertices after each child; built on the first look-up.
    mutable std::vector<int> m_ends;
    CZCompositeObject* m_object = nullptr;
};
