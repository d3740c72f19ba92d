// Ray queries of a mesh: hits, their attributes, and the area that faces a direction.
#include <cmath>

#include "core/hit_differentials.h"
#include "core/local_frame.h"
#include "core/rt_ray.h"
#include "geometry/kd_tree.h"
#include "geometry/mesh_surface.h"
#include "geometry/mesh_uv_projection.h"
#include "geometry/polygon_2d.h"

// ---- The tree

void CZMeshSurface::PrepareKdTree(bool buildNow, const CZKdTreeParams* params,
                                  CZKdTreeBuildBuffers* buffers) {
    // A mesh that will be rebuilt may grow, so keep the parameters even if it is small.
    const bool large = params && unsigned(GetTriangleCount()) >= params->minPrimsPerTree;
    // The old parameters are dropped first, so null params leave the mesh without any, and
    // BuildMissingKdTree then builds nothing. An existing tree is kept even if the parameters
    // change.
    m_kdTreeParams.reset();
    if (large || (params && IsGenerated() && !m_frozen))
        m_kdTreeParams = std::make_unique<const CZKdTreeParams>(*params);
    // BuildKdTree dereferences m_kdTreeParams, which is certain to be set here because large
    // implies that the copy above was made.
    if (buildNow && !m_kdTree && large) BuildKdTree(buffers);
}

void CZMeshSurface::BuildKdTree(CZKdTreeBuildBuffers* buffers) {
    m_kdTree = std::make_unique<CZKdTree>();
    m_kdTree->SetMesh(this);
    m_kdTree->BuildOverTriangles(*m_kdTreeParams, buffers);
    // If the buffers are too small, there is no tree, and the triangles are tested one by one.
    if (m_kdTree->IsEmpty()) ReleaseKdTree();
}

// The parameters stay, so the next query without a traversal state can build the tree again.
// ReleaseKdTreeSettings drops them too and so prevents that.
void CZMeshSurface::ReleaseKdTree() {
    m_kdTree.reset();
}

void CZMeshSurface::ReleaseKdTreeSettings() {
    ReleaseKdTree();
    m_kdTreeParams.reset();
}

// ---- Hits

void CZMeshSurface::BuildMissingKdTree() {
    // Nothing is done if there is a tree, if no parameters were kept, or if the mesh is still
    // below the minimum size. The last test is needed because parameters are also kept for small
    // meshes that may grow.
    if (m_kdTree || !m_kdTreeParams || unsigned(GetTriangleCount()) < m_kdTreeParams->minPrimsPerTree) return;
    CZKdTreeBuildBuffers buffers;
    buffers.Reserve(GetTriangleCount(), int(m_kdTreeParams->maxDepth));
    BuildKdTree(&buffers);
}

// A query that brings its own traversal state doesn't build a tree; if there is none, it tests the
// triangles one by one. Without a state, a missing tree is built first and a local state is used.
bool CZMeshSurface::IntersectRay(CZRTRay* ray, CZRTPixelHit* hit, CZKdTreeTraversalState* state) {
    if (!state) BuildMissingKdTree();
    if (!m_kdTree) return IntersectTriangles(ray, false, hit);
    if (state) return m_kdTree->IntersectTriangles(ray, state, hit);
    CZKdTreeTraversalState local;
    return m_kdTree->IntersectTriangles(ray, &local, hit);
}

// Works like IntersectRay, but any hit is enough, so the search without a tree stops at the first
// one.
bool CZMeshSurface::IntersectShadowRay(CZRTRay* ray, CZKdTreeTraversalState* state, CZRTPixelHit* hit) {
    if (!state) BuildMissingKdTree();
    if (!m_kdTree) return IntersectTriangles(ray, true, hit);
    if (state) return m_kdTree->OccludedByTriangles(ray, state, hit);
    CZKdTreeTraversalState local;
    return m_kdTree->OccludedByTriangles(ray, &local, hit);
}

// False when the ray starts from the triangle or may not hit the side that is turned to it.
bool CZMeshSurface::CanHit(const CZRTRay& ray, int triangle) const {
    if (triangle == ray.originPrimitive) return false;
    if (!m_singleSided || ray.sideMode == kZSideBoth) return true;
    // The ray must be in the mesh's own frame here, as the face normals are. With normal (0, 0, 1)
    // and direction (0, 0, -1), d is -1: the ray meets the front, so kZSideBack rejects it. A ray
    // parallel to the triangle, with d = 0, is rejected for either side.
    const float d = m_faceNormals[triangle].Dot(ray.direction);
    return ray.sideMode == kZSideBack ? d > 0 : d < 0;
}

// The hit may be null if the caller needs no details. Its primitive is set after a successful
// test, so a miss leaves the primitive of an earlier hit in place.
bool CZMeshSurface::TestTriangle(CZRTRay* ray, int triangle, CZRTPixelHit* hit) const {
    if (!CanHit(*ray, triangle)) return false;
    int v[3];
    GetTriangleVertices(triangle, v);
    if (!ZIntersectRayTriangle(ray, m_positions[v[0]], m_positions[v[1]], m_positions[v[2]], hit))
        return false;
    if (hit) hit->SetPrimitive(triangle);
    return true;
}

// Tests again the triangle that the hit already names. The hit must not be null, and its index is
// checked because it may not belong to this mesh's current triangles.
bool CZMeshSurface::IntersectRayTriangle(CZRTRay* ray, CZRTPixelHit* hit) const {
    const int triangle = hit->primitive;
    return triangle >= 0 && triangle < GetTriangleCount() && TestTriangle(ray, triangle, hit);
}

// Without a tree every triangle is tested.
bool CZMeshSurface::IntersectTriangles(CZRTRay* ray, bool anyHit, CZRTPixelHit* hit) const {
    // The loop compares no distances itself. It leaves this to ZIntersectRayTriangle, which gets
    // the same ray and hit for each triangle.
    bool found = false;
    for (int t = 0; t < GetTriangleCount(); t++) {
        if (!TestTriangle(ray, t, hit)) continue;
        found = true;
        if (anyHit) break;
    }
    return found;
}

// ---- The attributes of a hit

namespace {

// The weights add up to 1. With u = 0.25 and v = 0.5, the result is 0.25 a + 0.25 b + 0.5 c.
template <class T>
T Interpolate(const CZRTPixelHit& hit, const T& a, const T& b, const T& c) {
    return a * (1 - hit.u - hit.v) + b * hit.u + c * hit.v;
}

// Sets two directions that are perpendicular to the normal and to each other.
void SetTangents(CZHitAttributes* attributes) {
    const CZVector3& n = attributes->normal;
    // The branch leaves out the smaller of x and y, so for a unit normal the length to divide by
    // can't be zero. For (0, 1, 0) the tangent is (0, 0, -1).
    if (std::abs(n.x) > std::abs(n.y))
        attributes->tangent = CZVector3(-n.z, 0, n.x) * (1 / std::sqrt(n.x * n.x + n.z * n.z));
    else
        attributes->tangent = CZVector3(0, n.z, -n.y) * (1 / std::sqrt(n.y * n.y + n.z * n.z));
    attributes->bitangent.SetCross(n, attributes->tangent);
}

}  // namespace

// Computes the position, texture coordinates and derivatives in world coordinates. The normal in attributes
// must already be set, in the mesh's own frame.
void CZMeshSurface::GetHitSurface(const CZRTPixelHit& hit, bool uvs, bool derivatives,
                                  const CZLocalFrame* state, const CZUVProjection* projection,
                                  CZHitAttributes* attributes) const {
    int v[3];
    GetTriangleVertices(hit.primitive, v);
    const CZVector3& c0 = m_positions[v[0]];
    const CZVector3& c1 = m_positions[v[1]];
    const CZVector3& c2 = m_positions[v[2]];
    state->TransformPoint(Interpolate(hit, c0, c1, c2), &attributes->position);
    // Without either request, the texture coordinates and derivatives in attributes are left as
    // they were.
    if (!uvs && !derivatives) return;

    CZVector2 uv[3];
    for (int k = 0; k < 3; k++) {
        if (projection)
            uv[k] = projection->GetUV(m_positions[v[k]], m_faceNormals[hit.primitive]);
        else if (ZVertexFormatHasUV(m_renderFormat))
            uv[k] = *GetRenderUV(int(m_renderIndices[size_t(hit.primitive) * 3 + k]));
    }
    const CZVector2 atHit = Interpolate(hit, uv[0], uv[1], uv[2]);
    attributes->u = atHit.x;
    attributes->v = atHit.y;
    attributes->dPdu = attributes->dPdv = CZVector3();
    if (!derivatives) return;

    // Compute how the position changes with the texture coordinates. If these don't span an area, use the
    // directions along an edge and across it.
    const CZVector3 e1 = c1 - c0, e2 = c2 - c0;
    const CZVector2 d1 = uv[1] - uv[0], d2 = uv[2] - uv[0];
    // The rows are the changes of u and v along the two edges, and the inverse gives the change of
    // position for each of u and v. With d1 = (2, 0) and d2 = (0, 4), the inverse is 0.5, 0, 0,
    // 0.25, so dPdu is e1 / 2 and dPdv is e2 / 4.
    CZMatrix2 m{d1.x, d1.y, d2.x, d2.y};
    bool spanArea = ZInvertMatrix2OfAnySize(&m);
    if (!spanArea && attributes->widensUVs) {
        // Widen the line or point, by too little to blur the picture.
        constexpr float kWidth = 1e-3f, kPoint = 1e-9f;
        // If the coordinates lie on a line, this makes the determinant kWidth times the sum of
        // both squared lengths. With d1 = (1, 0) and d2 = (2, 0) that is 0.005. If all three are
        // equal, just kPoint remains on the diagonal and keeps the matrix invertible.
        m = {d1.x + kWidth * d2.y + kPoint, d1.y - kWidth * d2.x, d2.x - kWidth * d1.y,
             d2.y + kWidth * d1.x + kPoint};
        spanArea = ZInvertMatrix2OfAnySize(&m);
    }
    if (spanArea) {
        attributes->dPdu = e1 * m.a + e2 * m.b;
        attributes->dPdv = e1 * m.c + e2 * m.d;
    } else {
        // This is why the normal must still be in the mesh's own frame: it is crossed with an edge
        // that hasn't been transformed yet.
        CZVector3 n = attributes->normal;
        n.Normalize();
        attributes->dPdu = e1;
        attributes->dPdv.SetCross(n, e1);
    }
    state->TransformVectorInPlace(&attributes->dPdu);
    state->TransformVectorInPlace(&attributes->dPdv);
}

void CZMeshSurface::GetHitAttributes(const CZRTPixelHit& hit, const CZRTRay* ray, bool uvs, bool derivatives,
                                     const CZLocalFrame* state, CZHitAttributes* attributes,
                                     const CZUVProjection* projection) const {
    const unsigned* r = &m_renderIndices[size_t(hit.primitive) * 3];
    const CZVector3& n0 = GetRenderNormal(int(r[0]));
    if (m_normalMode == kZNormalsFaceted) {
        // In a faceted mesh all corners of a triangle have the same normal, so one corner is
        // enough and nothing is interpolated.
        attributes->normal = attributes->geometricNormal = n0;
    } else {
        attributes->geometricNormal = m_faceNormals[hit.primitive];
        attributes->normal = Interpolate(hit, n0, GetRenderNormal(int(r[1])), GetRenderNormal(int(r[2])));
        // Opposite vertex normals can cancel out to zero, which couldn't be normalized below.
        if (attributes->normal.IsZero()) attributes->normal = attributes->geometricNormal;
    }
    // This must come before the normals are transformed, since GetHitSurface expects the normal in
    // the mesh's frame.
    GetHitSurface(hit, uvs, derivatives, state, projection, attributes);

    // Both sides of a two-sided mesh are its outside, so turn its normals towards the ray's origin.
    for (CZVector3* normal : {&attributes->normal, &attributes->geometricNormal}) {
        state->TransformNormalInPlace(normal);
        normal->Normalize();
        // The normals are in world coordinates by now, so the ray's direction must be too. Each
        // normal is tested separately, and without a ray neither is turned.
        if (!m_singleSided && ray && normal->Dot(ray->direction) > 0) *normal = -*normal;
    }
    SetTangents(attributes);
}

// Uses the flat normal of the triangle for both normals, even on a smooth mesh, and reads no
// texture projection. The order is that of GetHitAttributes: surface first, then the normal, then
// the tangents that depend on it.
void CZMeshSurface::GetPickAttributes(const CZRTPixelHit& hit, const CZRTRay* ray, bool uvs, bool derivatives,
                                      const CZLocalFrame* state, CZHitAttributes* attributes) const {
    const unsigned corner = m_renderIndices[size_t(hit.primitive) * 3];
    attributes->normal =
        m_normalMode == kZNormalsFaceted ? GetRenderNormal(int(corner)) : m_faceNormals[hit.primitive];
    GetHitSurface(hit, uvs, derivatives, state, nullptr, attributes);
    state->TransformNormalInPlace(&attributes->normal);
    attributes->normal.Normalize();
    if (!m_singleSided && ray && attributes->normal.Dot(ray->direction) > 0)
        attributes->normal = -attributes->normal;
    attributes->geometricNormal = attributes->normal;
    SetTangents(attributes);
}

// ---- Areas

float CZMeshSurface::GetWorldArea(const CZLocalFrame* state, int triangle) const {
    int v[3];
    GetTriangleVertices(triangle, v);
    CZVector3 a = m_positions[v[1]] - m_positions[v[0]];
    CZVector3 b = m_positions[v[2]] - m_positions[v[0]];
    // The edges are transformed before the cross product so that scaling counts. Edges (2, 0, 0)
    // and (0, 3, 0) give an area of 3, and at twice the scale 12.
    state->TransformVectorInPlace(&a);
    state->TransformVectorInPlace(&b);
    a.Cross(b);
    return a.Length() * 0.5f;
}

// The direction should have unit length, as its dot product with the normal serves as the cosine.
// A triangle of area 4 with a cosine of 0.5 adds 2. Triangles that face away add nothing, and
// overlapping ones each count in full.
float CZMeshSurface::ComputeProjectedArea(const CZLocalFrame* state, const CZVector3& direction) const {
    double area = 0;
    for (int t = 0; t < GetTriangleCount(); t++) {
        CZVector3 normal = m_faceNormals[t];
        state->TransformNormalInPlace(&normal);
        normal.Normalize();
        const float facing = normal.Dot(direction);
        if (facing > 0) area += double(facing) * GetWorldArea(state, t);
    }
    return float(area);
}

// Fills the table with running sums as shares of the total, for choosing a triangle in proportion
// to its area. Areas 1, 3 and 4 give 0.125, 0.5 and 1. If the total is zero, the entries stay
// zero. The result is the total area itself.
float CZMeshSurface::ComputeAreaTable(const CZLocalFrame* state, std::vector<float>* table) const {
    table->resize(size_t(GetTriangleCount()));
    double total = 0;
    for (int t = 0; t < GetTriangleCount(); t++) {
        total += GetWorldArea(state, t);
        (*table)[t] = float(total);
    }
    if (total > 0)
        for (float& share : *table) share = float(share / total);
    return float(total);
}
