// Normals and hard edges of meshes, and the modes that decide about them.
#include <algorithm>
#include <cmath>

#include "core/scalar.h"
#include "geometry/mesh_circulators.h"
#include "geometry/mesh_surface.h"

// ---- Modes

void CZMeshSurface::SetNormalMode(int mode) {
    // The test comes before the access object is made, so setting the current mode again opens no
    // write access. The other setters here do the same.
    if (mode == m_normalMode) return;
    CZGeometryAccess access(this, kZGeomWriteNormalMode | kZGeomWriteRenderModes);
    m_normalMode = mode;
    // Faceted shading leaves m_useCreaseAngle as it was, so a later SetSmoothShading(true) can go
    // back to kZNormalsCrease instead of kZNormalsSmooth. A mode other than these three changes
    // neither flag.
    if (mode == kZNormalsFaceted) m_smoothShading = false;
    if (mode == kZNormalsSmooth || mode == kZNormalsCrease) {
        m_smoothShading = true;
        m_useCreaseAngle = mode == kZNormalsCrease;
    }
}

void CZMeshSurface::SetSmoothShading(bool on) {
    if (on == m_smoothShading) return;
    SetNormalMode(!on ? kZNormalsFaceted : m_useCreaseAngle ? kZNormalsCrease : kZNormalsSmooth);
}

void CZMeshSurface::SetUseCreaseAngle(bool on) {
    if (on == m_useCreaseAngle) return;
    // Without smooth shading the flag is only remembered, and the normal mode stays as it is.
    // SetSmoothShading(true) reads it later to choose between the two smooth modes.
    if (m_smoothShading)
        SetNormalMode(on ? kZNormalsCrease : kZNormalsSmooth);
    else
        m_useCreaseAngle = on;
}

void CZMeshSurface::SetCreaseAngle(float radians) {
    // The negated comparison also catches NaN, which would pass a plain test for radians <= 0. So
    // -1 and NaN both become 0, and 4 becomes kZPi.
    radians = !(radians > 0) ? 0 : std::min(radians, kZPi);
    if (radians == m_creaseAngle) return;
    CZGeometryAccess access(this, kZGeomWriteCreaseAngle);
    m_creaseAngle = radians;
}

void CZMeshSurface::GetCreaseState(bool* noneHard, bool* allHard, bool* someHard) {
    *noneHard = *allHard = *someHard = false;
    if (m_normalMode == kZNormalsFaceted) {
        *allHard = true;
    } else if (m_normalMode == kZNormalsSmooth) {
        *noneHard = true;
    } else if (m_normalMode == kZNormalsCrease) {
        // At the two ends of the range the answer follows from the angle alone. Only angles
        // between them need the counted edges: with 12 edges, 0 hard ones set noneHard, 12 set
        // allHard and 5 set someHard.
        if (m_creaseAngle >= kZPi) {
            *noneHard = true;
        } else if (m_creaseAngle <= 0) {
            *allHard = true;
        } else {
            CZGeometryAccess access(this, kZGeomReadTopology | kZGeomReadHardEdges);
            *noneHard = m_hardEdgeCount == 0;
            *allHard = !*noneHard && m_hardEdgeCount == m_edgeCount;
            *someHard = !*noneHard && !*allHard;
        }
    }
}

// ---- Face normals

void CZMeshSurface::ComputeFaceNormal(int triangle, CZVector3* normal) const {
    // Stored normals are used only outside a build and while they are up to date. Otherwise the
    // normal is worked out from the positions and not stored, since this method is const.
    if (!m_build && !(m_pending & kFaceNormalsPending)) {
        *normal = m_faceNormals[triangle];
        return;
    }
    int v[3];
    GetTriangleVertices(triangle, v);
    const CZVector3& origin = m_positions[v[0]];
    normal->SetCross(m_positions[v[1]] - origin, m_positions[v[2]] - origin);
    normal->Normalize();
}

void CZMeshSurface::BuildFaceNormals() {
    m_faceNormals.resize(size_t(GetTriangleCount()));
    for (int t = 0; t < GetTriangleCount(); t++) {
        int v[3];
        GetTriangleVertices(t, v);
        // Taking the second corner as origin gives the same direction as the first corner does in
        // ComputeFaceNormal, because the corners are still passed in cyclic order. Swapping the
        // two operands of the cross product would turn all stored normals around.
        const CZVector3& middle = m_positions[v[1]];
        m_faceNormals[t].SetCross(m_positions[v[2]] - middle, m_positions[v[0]] - middle);
        m_faceNormals[t].Normalize();
    }
    m_pending &= ~kFaceNormalsPending;
}

// ---- Hard edges

void CZMeshSurface::MarkCreaseEdges() {
    m_hardEdgeCount = m_hardVertexCount = m_hardVertexCorners = 0;
    // Only the hard bit may be cleared, because the same word also holds the index of the vertex's
    // first render vertex and other flags.
    for (unsigned& word : m_vertexWords) word &= ~kZVertexHard;
    m_pending &= ~kEdgeClassesPending;

    const bool byAngle = m_smoothShading && m_useCreaseAngle && m_creaseAngle > 0 && m_creaseAngle < kZPi;
    // If neither case holds, smoothing goes across all edges, as with a crease angle of kZPi. The
    // flags of an earlier run must then still be removed.
    const bool all = !m_smoothShading || (m_useCreaseAngle && m_creaseAngle <= 0);
    if (!byAngle && !all) {
        for (CZHalfEdge& edge : m_halfEdges) edge.word &= ~CZHalfEdge::kHard;
        return;
    }

    // Count the vertices on hard edges, and the triangles around them. Drawing buffers are sized by these
    // counts.
    auto markVertex = [this](int v) {
        if (m_vertexWords[v] & kZVertexHard) return;
        m_vertexWords[v] |= kZVertexHard;
        m_hardVertexCount++;
        m_hardVertexCorners += CountVertexFan(v);
    };

    // Cosines fall as angles grow, so an edge is hard when the dot product of the normals is at
    // most this limit. With a crease angle of 60 degrees the limit is 0.5: faces at 90 degrees
    // give 0 and a hard edge, faces at 30 degrees give 0.87 and a soft one.
    const float limit = std::cos(m_creaseAngle);
    for (int h = 0; h < GetHalfEdgeCount(); h++) {
        CZHalfEdge& edge = m_halfEdges[h];
        // An open edge has no second face to compare with and is never hard, not even when all
        // edges are to be hard.
        if (edge.twin < 0) {
            edge.word &= ~CZHalfEdge::kHard;
            continue;
        }
        if (edge.twin < h) continue;  // done with its twin

        CZHalfEdge& twin = m_halfEdges[edge.twin];
        // Edges inside a face, which come from its triangulation, stay soft whatever the angle.
        bool hard = !edge.Has(CZHalfEdge::kInternal);
        if (hard && byAngle) {
            const CZVector3 &normal = GetOutlineNormal(h / 3), &other = GetOutlineNormal(edge.twin / 3);
            float dot = other.Dot(normal);
            // Across a seam the two triangles have opposite orientation, so a flat surface would
            // give -1 here. Turning the sign makes it count as flat.
            if (twin.Has(CZHalfEdge::kSeam)) dot = -dot;
            // Faces without area, as along the axis of a turned thing, have no edges between them.
            hard = limit >= dot && !(normal.IsZero() && other.IsZero());
        }
        if (hard) {
            edge.word |= CZHalfEdge::kHard;
            twin.word |= CZHalfEdge::kHard;
            m_hardEdgeCount++;
            markVertex(edge.GetVertex());
            markVertex(m_halfEdges[ZPrevHalfEdge(h)].GetVertex());
        } else {
            edge.word &= ~CZHalfEdge::kHard;
            twin.word &= ~CZHalfEdge::kHard;
        }
    }
}

// ---- Vertex normals

// A fast atan2 for a y that isn't negative, with an error below 0.000002. Deformed meshes need it for every
// triangle in every frame.
static inline float GetAngle(float y, float x) {
    const float width = std::abs(x);
    // The ratio stays between 0 and 1, where the series is accurate, and the cases below map the
    // result back. For y = 1 and x = -1 the ratio is 1, the series gives about 0.7854, and the
    // result is kZPi minus that, about 2.3562. Both arguments must not be zero, which callers
    // ensure by leaving out triangles with a zero cross product.
    const float t = std::min(y, width) / std::max(y, width), s = t * t;
    float series = 0;
    for (float factor : {-0.01172120f, 0.05265332f, -0.11643287f, 0.19354346f, -0.33262347f, 0.99997726f})
        series = series * s + factor;
    const float angle = y > width ? kZPi / 2 - series * t : series * t;
    return x < 0 ? kZPi - angle : angle;
}

// Each triangle is weighted by its angle at the vertex, so the result doesn't depend on how a face is
// triangulated.
void CZMeshSurface::AddCornerNormal(int vertex, int triangle, bool negate, CZVector3* sum) const {
    int v[3];
    GetTriangleVertices(triangle, v);
    const int i = v[0] == vertex ? 0 : v[1] == vertex ? 1 : 2;
    const CZVector3& corner = m_positions[v[i]];
    const CZVector3 e1 = m_positions[v[(i + 1) % 3]] - corner;
    const CZVector3 e2 = m_positions[v[(i + 2) % 3]] - corner;
    CZVector3 normal;
    normal.SetCross(e1, e2);
    const float length = normal.Length();
    if (length == 0) return;
    // The length of the cross product and the dot product are the sine and cosine of the corner's
    // angle, both scaled by the two edge lengths, so their ratio gives the angle. Dividing by the
    // length makes the normal a unit vector. A square corner split into two triangles of 45
    // degrees thus adds as much as an unsplit one of 90.
    const float weight = GetAngle(length, e1.Dot(e2)) / length;
    *sum += normal * (negate ? -weight : weight);
}

void CZMeshSurface::ComputeVertexNormal(int vertex) {
    CZVector3 sum;
    bool negate = false;
    CZMeshFanCirculator fan;
    fan.Begin(*this, vertex, IsSmoothVertex(vertex));
    // A vertex without triangles gets a fixed unit normal, as in BuildVertexNormals.
    if (fan.IsDone()) sum = {0, 0, 1};
    for (; !fan.IsDone(); fan.Step()) {
        // Beyond an orientation seam, triangles face the other way.
        if (fan.IsFlipped()) negate = !negate;
        AddCornerNormal(vertex, fan.GetTriangle(), negate, &sum);
    }
    sum.Normalize();
    m_vertexNormals[vertex] = sum;
}

void CZMeshSurface::BuildVertexNormals() {
    m_pending &= ~kVertexNormalsPending;
    if (!m_consistent) {
        m_vertexNormals.resize(m_positions.size());
        for (int v = 0; v < GetVertexCount(); v++) ComputeVertexNormal(v);
        return;
    }

    // If all triangles have the same orientation, there is no need to walk around the vertices: each triangle
    // adds its part to its corners.
    m_vertexNormals.assign(m_positions.size(), CZVector3());
    for (int t = 0; t < GetTriangleCount(); t++) {
        int v[3];
        GetTriangleVertices(t, v);
        const CZVector3 edges[3] = {m_positions[v[1]] - m_positions[v[0]],
                                    m_positions[v[2]] - m_positions[v[1]],
                                    m_positions[v[0]] - m_positions[v[2]]};
        CZVector3 normal;
        normal.SetCross(edges[0], edges[1]);
        const float length = normal.Length();
        if (length == 0) continue;
        // All corners of a triangle have the same cross product length, twice its area, so one
        // length serves for each angle. The minus sign turns one edge around, so that both lead
        // away from the corner. The third angle is what remains of kZPi: with 90 and 45 degrees it
        // is 45.
        const float first = GetAngle(length, -edges[0].Dot(edges[2]));
        const float second = GetAngle(length, -edges[1].Dot(edges[0]));
        normal *= 1 / length;
        m_vertexNormals[v[0]] += normal * first;
        m_vertexNormals[v[1]] += normal * second;
        m_vertexNormals[v[2]] += normal * (kZPi - first - second);
    }
    for (int v = 0; v < GetVertexCount(); v++) {
        if (m_vertexHalfEdges[v] < 0) m_vertexNormals[v] = {0, 0, 1};
        m_vertexNormals[v].Normalize();
    }
}

void CZMeshSurface::BuildCreaseNormals() {
    auto setNormal = [this](unsigned renderVertex, const CZVector3& normal) {
        *reinterpret_cast<CZVector3*>(GetRenderVertex(int(renderVertex)) + kZVertexNormalOffset) = normal;
    };

    if (m_creaseAngle == 0 || m_hardEdgeCount == m_edgeCount) {
        for (size_t i = 0; i < m_renderIndices.size(); i++)
            setNormal(m_renderIndices[i], m_faceNormals[i / 3]);
    } else {
        CZMeshFanCirculator circulator(kZCrossSoftNotReversed);
        std::vector<int> triangles, fans;
        std::vector<CZVector3> normals;  // one a fan
        for (int v = 0; v < GetVertexCount(); v++) {
            // No hard edge meets this vertex, so its render vertices, which follow each other, all
            // take the one vertex normal.
            if (!IsHardVertex(v) && IsSmoothVertex(v)) {
                int r = GetFirstRenderVertex(v);
                do setNormal(unsigned(r++), m_vertexNormals[v]);
                while (r < GetRenderVertexCount() && IsContinuation(r));
                continue;
            }

            // Between two hard edges the triangles share a normal.
            const int fanCount = circulator.CollectFans(*this, v, &triangles, &fans);
            normals.assign(size_t(fanCount), CZVector3());
            for (size_t i = 0; i < triangles.size(); i++)
                AddCornerNormal(v, triangles[i], false, &normals[fans[i]]);
            for (CZVector3& normal : normals) normal.Normalize();
            // Each corner writes to its own render vertex. Corners that share a render vertex
            // write to the same place, so the layout must already have separate render vertices
            // for separate fans.
            for (size_t i = 0; i < triangles.size(); i++)
                setNormal(m_renderIndices[3 * triangles[i] + FindCorner(triangles[i], v)], normals[fans[i]]);
        }
    }
    m_renderState &= ~kNormalsStale;
    m_pending &= ~kCreaseNormalsPending;
    m_renderCount++;
}
