/*
 * Gives the vertices of all shapes below a group one continuous numbering, without holding any
 * vertices of its own. Each child of the group is a part with a vertex count, and part numbers
 * must match child positions, because a lookup goes from vertex number to part to child, and on
 * down through nested groups. The running totals behind the lookup are built on demand and dropped
 * whenever a part changes. Bounds are computed afresh from the children on each request.
 */
#include "scene/composite_geometry.h"

#include <algorithm>
#include <numeric>

#include "geometry/mesh_surface.h"
#include "scene/box_helpers.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"
#include "scene/shape.h"

// ---- Parameters

const CZParamRow* CZCompositeGeom::FindParam(int id) {
    using T = CZCompositeGeom;
    // ZFindParam takes the table as a template argument, so it has to be constexpr with static
    // storage.
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::GetVertexCount>(kZParamCompositeVertexCount).NotSettable(),
        ZParam<&T::CountTriangles>(kZParamCompositeTriangleCount).NotSettable(),
        ZParam<[](const T&) { return 0; }>(kZParamCompositeZero).NotSettable(),
    };
    return ZFindParam<kRows>(id);
}

// ---- The parts

void CZCompositeGeom::AttachToObject(CZCompositeObject* object) {
    m_object = object;
    if (object)
        AddOwner(object);
    else
        RemoveOwner(0);
}

void CZCompositeGeom::AppendPart(int vertexCount) {
    InsertPart(vertexCount, GetPartCount());
}

// A negative count becomes 0, and a position out of range goes to the nearer end. Clearing the
// totals makes the next FindPart add them up again.
void CZCompositeGeom::InsertPart(int vertexCount, int at) {
    vertexCount = std::max(vertexCount, 0);
    m_parts.Insert(vertexCount, std::clamp(at, 0, GetPartCount()));
    m_vertexCount += vertexCount;
    m_ends.clear();
}

void CZCompositeGeom::RemovePart(int part) {
    if (part < 0 || part >= GetPartCount()) return;
    // Has to come before the removal, after which this index would mean the next part.
    m_vertexCount -= m_parts[part];
    m_parts.RemoveAt(part);
    m_ends.clear();
}

void CZCompositeGeom::ChangePart(int part, int difference) {
    if (part < 0 || part >= GetPartCount()) return;
    m_parts.SetAt(part, m_parts[part] + difference);
    m_vertexCount += difference;
    m_ends.clear();
}

void CZCompositeGeom::RebuildParts() {
    m_parts.RemoveAll();
    m_vertexCount = 0;
    m_ends.clear();
    for (int i = 0; m_object && i < m_object->GetChildCount(); i++) {
        CZObject* child = m_object->GetChildAt(i);
        // Nested groups are brought up to date first, because their totals are read on the next
        // line.
        if (child->IsCompositeObject()) static_cast<CZCompositeObject*>(child)->UpdateCompositeGeom();
        // Children without vertices still get a part, of size 0, so that part and child numbers
        // stay in step.
        AppendPart(VertexCountOf(child));
    }
}

int CZCompositeGeom::VertexCountOf(CZObject* child) {
    if (child->IsShape()) {
        const CZShape* shape = static_cast<const CZShape*>(child);
        // A geometry shared by several shapes counts only under its primary owner.
        if (!shape->GetGeometry() || !shape->IsPrimaryGeometryOwner()) return 0;
        // Opened before the count is read, since read access may rebuild the geometry.
        CZGeometryAccess access(shape->GetGeometry(), kZGeomReadTopology);
        return shape->GetGeometry()->GetVertexCount();
    }
    if (child->IsCompositeObject()) {
        const CZCompositeGeom* geometry = static_cast<const CZCompositeObject*>(child)->GetCompositeGeom();
        return geometry ? geometry->GetVertexCount() : 0;
    }
    return 0;
}

int CZCompositeGeom::CountTriangles() {
    int count = 0;
    for (int i = 0; m_object && i < m_object->GetChildCount(); i++) {
        CZObject* child = m_object->GetChildAt(i);
        if (child->IsCompositeObject()) {
            CZCompositeGeom* geometry = static_cast<CZCompositeObject*>(child)->GetCompositeGeom();
            if (geometry) count += geometry->CountTriangles();
        } else if (child->IsShape()) {
            // Unlike the vertex count, this doesn't ask for the primary owner, so a shared mesh
            // adds its triangles once for each shape.
            auto* mesh = ZCastTo<CZMeshSurface>(static_cast<CZShape*>(child)->GetGeometry());
            if (!mesh) continue;
            CZGeometryAccess access(mesh, kZGeomReadTopology);
            count += mesh->GetTriangleCount();
        }
    }
    return count;
}

// ---- Vertices by their number in the group

int CZCompositeGeom::FindPart(int vertex, int* localVertex) const {
    if (vertex < 0 || vertex >= GetVertexCount()) return -1;
    if (m_ends.empty()) {
        m_ends.resize(size_t(GetPartCount()));
        std::partial_sum(m_parts.begin(), m_parts.end(), m_ends.begin());
    }
    // Finds the first part whose end lies above the vertex, which also passes over empty parts.
    // Parts of 4, 0 and 6 have the ends 4, 4 and 10, so vertex 4 falls in part 2, and its local
    // number is 4 - (10 - 6) = 0.
    const int part = int(std::upper_bound(m_ends.begin(), m_ends.end(), vertex) - m_ends.begin());
    *localVertex = vertex - (m_ends[size_t(part)] - m_parts[part]);
    return part;
}

CZGeometry* CZCompositeGeom::FindGeometry(int vertex, int* localVertex) const {
    const CZCompositeGeom* group = this;
    while (group && group->m_object) {
        const int part = group->FindPart(vertex, localVertex);
        // The parts may be older than the list of children, so the number is checked against that
        // list too.
        if (part < 0 || part >= group->m_object->GetChildCount()) return nullptr;
        CZObject* child = group->m_object->GetChildAt(part);
        if (child->IsShape()) return static_cast<CZShape*>(child)->GetGeometry();
        if (!child->IsCompositeObject()) return nullptr;
        group = static_cast<CZCompositeObject*>(child)->GetCompositeGeom();
        // The number within this part is the vertex number in the nested group, where the search
        // goes on.
        vertex = *localVertex;
    }
    return nullptr;
}

CZVector3* CZCompositeGeom::GetVertexPositionAddress(int vertex) const {
    int local = 0;
    CZGeometry* geometry = FindGeometry(vertex, &local);
    // The part's count may be out of date as well, so the local number is checked against the
    // geometry itself.
    return geometry && local < geometry->GetVertexCount() ? geometry->GetPositions() + local : nullptr;
}

void CZCompositeGeom::GetVertexPosition(int vertex, CZVector3* position) const {
    const CZVector3* address = GetVertexPositionAddress(vertex);
    *position = address ? *address : CZVector3();
}

void CZCompositeGeom::SetVertexPosition(int vertex, const CZVector3& position) {
    int local = 0;
    CZGeometry* geometry = FindGeometry(vertex, &local);
    if (geometry) geometry->SetVertexPosition(local, position);
}

void CZCompositeGeom::GetVertexColor(int vertex, CZColor* color) const {
    int local = 0;
    const CZGeometry* geometry = FindGeometry(vertex, &local);
    if (geometry)
        geometry->GetVertexColor(local, color);
    else
        *color = CZColor(0, 0, 0, 1);
}

void CZCompositeGeom::SetVertexColor(int vertex, const CZColor& color) {
    int local = 0;
    CZGeometry* geometry = FindGeometry(vertex, &local);
    if (geometry) geometry->SetVertexColor(local, color);
}

bool CZCompositeGeom::VertexNearlyEquals(int vertex, const CZVector3& point, float tolerance) const {
    const CZVector3* address = GetVertexPositionAddress(vertex);
    return address && address->NearlyEquals(point, tolerance);
}

// ---- Bounds

namespace {

// Groups always count, other objects only while visible.
bool IsShown(const CZObject& child) {
    return child.IsCompositeObject() || (child.IsUnitObject() && child.IsVisible());
}

}  // namespace

const CZBox3D& CZCompositeGeom::GetBoundingBox() {
    ComputeChildrenBox(kZBoxAll, &m_box);
    return m_box;
}

void CZCompositeGeom::ComputeChildrenBox(int mode, CZBox3D* box) const {
    box->Clear();
    // Children are placed in the world, but the group's box is in its own frame.
    const CZFullKS* frame = m_object ? m_object->GetKS() : nullptr;
    for (int i = 0; m_object && i < m_object->GetChildCount(); i++) {
        CZObject* child = m_object->GetChildAt(i);
        if (!IsShown(*child) || !child->GetKS()) continue;
        if (child->IsMacroObject()) {
            // kZBoxAll takes in all macro objects and kZBoxWithoutMacroObjects none. Other modes
            // keep only obstacles, and kZBoxBare also drops those that can snap to this group.
            if (mode == kZBoxWithoutMacroObjects) continue;
            if (mode != kZBoxAll && !ZIsObstacle(child)) continue;
            if (mode == kZBoxBare && ZCanSnapTo(*child, *m_object)) continue;
        }
        CZBox3D childBox;
        child->GetLocalBBox(mode, &childBox);
        ZExtendBoxByTransformedBox(&childBox, *child->GetKS(), box, frame);
    }
}

const CZBoundingSphere& CZCompositeGeom::GetBoundingSphere() {
    std::vector<const CZBoundingSphere*> spheres;
    double centre[3] = {};
    for (int i = 0; m_object && i < m_object->GetChildCount(); i++) {
        CZObject* child = m_object->GetChildAt(i);
        const CZBoundingSphere* sphere = IsShown(*child) ? child->GetBoundingSphere() : nullptr;
        // Empty spheres are left out because they would pull the mean towards them. The negated
        // test also drops a radius that isn't a number.
        if (!sphere || !(sphere->radius > 0)) continue;
        spheres.push_back(sphere);
        for (int axis = 0; axis < 3; axis++) centre[axis] += sphere->centre[axis];
    }
    if (spheres.empty()) {
        m_sphere.Set(m_object && m_object->GetKS() ? m_object->GetKS()->GetPosition() : CZVector3(), 0);
        return m_sphere;
    }

    // Centre the sphere on the mean of the centres, and make it reach around the farthest one.
    const double n = double(spheres.size());
    const CZVector3 middle(float(centre[0] / n), float(centre[1] / n), float(centre[2] / n));
    // Two spheres of radius 1 centred at x = 0 and x = 10 give a middle of 5 and a radius of 6.
    // The result encloses every sphere but needn't be the smallest that does.
    double radius = 0;
    for (const CZBoundingSphere* sphere : spheres)
        radius = std::max(radius, CZVector3::Distance(middle, sphere->centre) + sphere->radius);
    m_sphere.Set(middle, float(radius));
    return m_sphere;
}
