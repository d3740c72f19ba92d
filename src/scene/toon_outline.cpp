/*
 * Prepares a mesh on the CPU for a cartoon look and draws it through the graph port. Update
 * compares the mesh, matrices, lights and ramp boundaries with those of the last call. New
 * geometry goes through buffer sizing, vertex transformation, face classification and edge
 * extraction, in that order, because each step reads what the one before it stored. A change of
 * lights or boundaries alone repeats just the ramp coordinates. Render then draws the stored
 * triangles first and the edges over them, so Update has to run before it. An empty triangle list
 * means there is nothing to draw.
 */
#include "scene/toon_outline.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "entity/camera_options.h"
#include "geometry/mesh_surface.h"
#include "material/material.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/light_source_info.h"
#include "scene/shape_drawing.h"

namespace {

// Special values for the next copy of a vertex.
constexpr uint16_t kUnused = 0xFFFF;  // the vertex is in no triangle yet
constexpr uint16_t kLast = 0xFFFE;
// Indices stay at or below 0xFFFC, so none can be mistaken for kLast or kUnused.
constexpr size_t kMaxVertices = 0xFFFD;

// Lights that add less to a vertex don't count.
constexpr float kMinLight = 0.001f;
// The least distance between a place on the ramp and the boundaries of its colours.
constexpr float kBoundaryGap = 0.001f;

// Accumulated frames shift the projection by parts of a pixel. That must neither trigger a rebuild nor clip
// what is just inside.
constexpr float kProjectionTolerance = 0.005f;
constexpr float kClipMargin = 1.02f;

// Sets one bit for each plane that the point lies beyond. If the bits of several points have one
// in common, all of them are beyond the same plane, so nothing between them can be visible. Points
// beyond different planes share no bit and are kept, since the shape between them may cross the
// view.
uint8_t GetClipBits(const CZMatrix4& projection, const CZVector3& position) {
    CZVector4 p;
    p.SetTransformedPoint(projection, position);
    float limit = p.w * kClipMargin;
    return uint8_t((p.z < -p.w) | (p.z > p.w) << 1 | (p.x > limit) << 2 | (p.x < -limit) << 3 |
                   (p.y > limit) << 4 | (p.y < -limit) << 5);
}

}  // namespace

// ---- Detecting changes

void CZToonShader::Update(const CZShapeDrawing& d) {
    // Update the material's colour ramp first: it determines the boundaries.
    if (d.options.lightCandidates > 0) d.material->UpdateRenderCache(d.options);

    // Both calls must run in every update, because each also stores the new state. Joining them
    // with || would skip the second and leave its old state in place.
    bool isGeometryStale = TakeInputs(d);
    bool isRampStale = TakeLights(d);
    if (isGeometryStale) {
        RebuildGeometry(d);
        if (!m_triangles.empty()) ExtractEdges(d);
    }
    // Rebuilt vertices start with s = 0, so new geometry needs new coordinates even under
    // unchanged lights.
    if ((isGeometryStale || isRampStale) && !m_triangles.empty()) ComputeRampCoordinates();
}

// Returns true if the geometry must be rebuilt. The crease angle keeps its default of -1 unless
// the mesh has smooth normals, so changing an angle that has no effect causes no rebuild.
bool CZToonShader::TakeInputs(const CZShapeDrawing& d) {
    CZGeometryAccess access(d.mesh, kZGeomReadTopology | kZGeomReadPositions);
    Inputs now;
    now.mesh = d.mesh;
    now.topologyCount = d.mesh->GetTopologyChangeCount();
    now.positionCount = d.mesh->GetPositionChangeCount();
    now.normalMode = d.mesh->GetNormalMode();
    if (d.mesh->HasNormals() && d.mesh->HasSmoothNormals()) now.creaseAngle = d.mesh->GetCreaseAngle();
    now.culls = d.culls;
    now.modelView.SetProduct(d.state->GetMatrix(), d.camera->GetViewMatrix());
    now.projection = d.port->GetProjectionMatrix();

    const Inputs& old = m_inputs;
    bool isSame = old.mesh == now.mesh && old.topologyCount == now.topologyCount &&
                  old.positionCount == now.positionCount && old.normalMode == now.normalMode &&
                  old.creaseAngle == now.creaseAngle && old.culls == now.culls &&
                  old.modelView.Equals(now.modelView) &&
                  old.projection.NearlyEquals(now.projection, kProjectionTolerance);
    // Stored only on a rebuild. The projection is therefore compared with the one the geometry was
    // built from, and many small shifts can't add up unnoticed.
    if (!isSame) m_inputs = now;
    return !isSame;
}

bool CZToonShader::Light::operator==(const Light& other) const {
    return isDirectional == other.isDirectional && isSpot == other.isSpot &&
           position.Equals(other.position) && direction.Equals(other.direction) &&
           std::equal(attenuation, attenuation + 3, other.attenuation) && intensity == other.intensity &&
           coneCosine == other.coneCosine && exponent == other.exponent;
}

// Returns true if a light or a ramp boundary differs from the last call. Lights are compared in
// order, so swapping two of them counts as a change.
bool CZToonShader::TakeLights(const CZShapeDrawing& d) {
    std::vector<Light> lights;
    lights.reserve(size_t(std::max(d.options.lightCount, 0)));
    for (int i = 0; i < d.options.lightCount; i++) {
        const CZLightSourceInfo& info = d.options.lights[i];
        CZPortLight record;
        // Directional lights keep the record's default attenuation, which GetLightOnVertex doesn't
        // read for them.
        if (info.light && !info.directional) info.GetRenderRecord(&record);
        lights.push_back({info.directional,
                          info.spot,
                          info.cameraPosition,
                          info.cameraDirection,
                          {record.attenuation[0], record.attenuation[1], record.attenuation[2]},
                          info.intensity,
                          info.coneCosine,
                          info.exponent});
    }
    float boundaries[2];
    d.material->GetRenderCacheParams(&boundaries[0], &boundaries[1]);

    bool isSame = lights == m_lights && boundaries[0] == m_boundaries[0] && boundaries[1] == m_boundaries[1];
    m_lights = std::move(lights);
    std::copy_n(boundaries, 2, m_boundaries);
    return !isSame;
}

// ---- Geometry

void CZToonShader::RebuildGeometry(const CZShapeDrawing& d) {
    // The access object in this method lives until it returns, so it covers all three steps below.
    // Each normal mode adds the data that GetCornerNormal reads in that mode.
    unsigned access = kZGeomReadTopology | kZGeomReadPositions | kZGeomReadFaceNormals;
    if (m_inputs.normalMode == kZNormalsSmooth) access |= kZGeomReadVertexNormals;
    if (m_inputs.normalMode == kZNormalsCrease) {
        access |= kZGeomReadNormals | kZGeomReadHardEdges | kZGeomReadRenderVertices;
    }
    CZGeometryAccess reading(d.mesh, access);
    if (!PrepareBuffers(d)) return;
    TransformVertices(d);
    ClassifyFaces(d);
}

bool CZToonShader::PrepareBuffers(const CZShapeDrawing& d) {
    // The number of vertices needed when every face is drawn, from both sides.
    const CZMeshSurface& mesh = *d.mesh;
    size_t vertices = size_t(mesh.GetVertexCount()), corners = size_t(mesh.GetTriangleCount()) * 3;
    // At worst each triangle corner has a vertex of its own. A closed cube with 8 vertices and 12
    // triangles gives 36.
    size_t worst = std::max(vertices, size_t(mesh.GetIsolatedVertexCount()) + corners);
    m_capacity = worst;
    if (m_inputs.normalMode != kZNormalsFaceted) {
        size_t needed = vertices;
        if (m_inputs.normalMode == kZNormalsCrease) {
            // The first corner at a hard vertex uses the vertex itself, so only the remaining
            // corners need copies.
            needed += size_t(mesh.GetHardVertexCorners() - mesh.GetHardVertexCount());
        }
        // Without culling a vertex may serve both a front and a back face, hence the doubling. The
        // smooth cube needs 8 vertices with culling and min(16, 36) = 16 without.
        m_capacity = m_inputs.culls ? needed : std::min(2 * needed, worst);
    }

    m_triangles.clear();
    m_silhouettes.clear();
    m_creases.clear();
    // Vertex indices are stored in 16 bits. A larger mesh leaves the triangle list empty, and so
    // isn't drawn at all.
    if (m_capacity > kMaxVertices) {
        m_vertices = {};
        m_sides = {};
        return false;
    }
    m_vertices.reserve(m_capacity);
    m_sides.reserve(m_capacity);
    m_vertices.assign(vertices, {});
    m_sides.assign(vertices, {{}, kUnused, false, 0});
    m_isBackFace.assign(corners / 3, false);
    return true;
}

void CZToonShader::TransformVertices(const CZShapeDrawing& d) {
    for (int i = 0; i < d.mesh->GetVertexCount(); i++) {
        CZVector3& position = m_vertices[i].position;
        position.SetTransformedPoint(m_inputs.modelView, d.mesh->GetPosition(i));
        m_sides[i].clipBits = GetClipBits(m_inputs.projection, position);
    }
}

void CZToonShader::ClassifyFaces(const CZShapeDrawing& d) {
    // Normals are multiplied by the transposed inverse, which keeps them perpendicular to their
    // faces even if the model-view matrix scales unevenly.
    m_inverse = m_inputs.modelView.GetInverse3x3();
    bool isFlat = m_inputs.normalMode == kZNormalsFaceted ||
                  (m_inputs.normalMode == kZNormalsCrease && m_inputs.creaseAngle <= 0);
    for (int triangle = 0; triangle < d.mesh->GetTriangleCount(); triangle++) {
        int corners[3];
        d.mesh->GetTriangleVertices(triangle, corners);
        if (m_sides[corners[0]].clipBits & m_sides[corners[1]].clipBits & m_sides[corners[2]].clipBits)
            continue;

        // Does it face the camera?
        CZVector3 normal = d.mesh->GetOutlineNormal(triangle);
        normal.MultiplyByTransposedMatrix3(m_inverse);
        // In camera space the eye is at the origin, so a perspective view tests the ray to a
        // corner against the normal. A corner at (0, 0, -5) with normal (0, 0, 1) gives -5, a
        // front face. Any corner will do, as all lie in the face's plane. In an orthographic view
        // the rays are parallel and the sign of z is enough.
        bool isBack =
            d.camera->IsOrthographic() ? normal.z < 0 : m_vertices[corners[0]].position.Dot(normal) > 0;
        // Recorded before culling, because ExtractEdges needs the side of faces that aren't drawn
        // too.
        m_isBackFace[triangle] = isBack;
        if (isBack && m_inputs.culls) continue;
        normal.Normalize();
        if (isBack) normal = -normal;

        for (int k = 0; k < 3; k++) {
            bool isNew = false;
            int toonVertex = GetToonVertex(d, corners[k], isBack, &isNew);
            if (isNew) {
                Side& side = m_sides[toonVertex];
                // The side must be filled in before the next corner is handled: later calls of
                // GetToonVertex and GetCornerNormal read the normal and isBack of the first entry.
                side.normal =
                    isFlat ? normal : GetCornerNormal(d, 3 * triangle + k, corners[k], toonVertex, isBack);
                side.isBack = isBack;
            }
            m_triangles.push_back(uint16_t(toonVertex));
        }
    }
}

// The vertex itself, or a copy if a face needs a normal of its own.
int CZToonShader::GetToonVertex(const CZShapeDrawing& d, int vertex, bool isBack, bool* isNew) {
    Side& first = m_sides[vertex];
    // The first face to reach a vertex takes the mesh's own entry, and no copy is made.
    if (first.next == kUnused) {
        first.next = kLast;
        *isNew = true;
        return vertex;
    }
    bool splits = m_inputs.normalMode == kZNormalsFaceted ||
                  (m_inputs.normalMode == kZNormalsCrease && d.mesh->IsHardVertex(vertex));
    if (!splits) {
        // Here a vertex has at most one copy, the one for the opposite side, so the first link of
        // the chain is the right one.
        if (first.isBack == isBack) return vertex;
        if (first.next != kLast) return first.next;
    }
    // With the buffer full, the corner shares the existing vertex and its normal.
    if (m_vertices.size() >= m_capacity) return vertex;

    auto copy = uint16_t(m_vertices.size());
    m_vertices.push_back(m_vertices[vertex]);
    // The copy goes in directly behind the mesh's vertex. If vertex 3 gets copies 8 and then 12,
    // the chain runs 3, 12, 8, kLast.
    m_sides.push_back({{}, first.next, isBack, first.clipBits});
    m_sides[vertex].next = copy;
    *isNew = true;
    return copy;
}

CZVector3 CZToonShader::GetCornerNormal(const CZShapeDrawing& d, int corner, int vertex, int toonVertex,
                                        bool isBack) {
    // The back of a smooth vertex has the reversed normal of its front.
    bool isSmooth = m_inputs.normalMode == kZNormalsSmooth;
    // A copy is made only after the mesh's own entry was filled, so that normal is already
    // transformed and normalized.
    if (toonVertex != vertex && (isSmooth || !d.mesh->IsHardVertex(vertex))) {
        const Side& front = m_sides[vertex];
        return front.isBack == isBack ? front.normal : -front.normal;
    }
    CZVector3 normal = isSmooth ? d.mesh->GetVertexNormals()[vertex]
                                : d.mesh->GetRenderNormal(int(d.mesh->GetRenderIndices()[corner]));
    normal.MultiplyByTransposedMatrix3(m_inverse);
    normal.Normalize();
    return isBack ? -normal : normal;
}

// ---- Edges

void CZToonShader::ExtractEdges(const CZShapeDrawing& d) {
    CZGeometryAccess access(d.mesh, kZGeomReadTopology | kZGeomReadHardEdges);
    for (int h = 0; h < d.mesh->GetHalfEdgeCount(); h++) {
        // Visit each edge once.
        const CZHalfEdge& edge = d.mesh->GetHalfEdge(h);
        bool isOpen = edge.twin < 0;
        // The half-edge with the lower index stands for the pair. An open edge has no twin and is
        // always its own representative.
        if ((!isOpen && edge.twin < h) || !d.mesh->CanBeOutline(h)) continue;
        int end = edge.GetVertex(), start = d.mesh->GetHalfEdge(ZPrevHalfEdge(h)).GetVertex();
        // This also covers faces that ClassifyFaces skipped as out of view, whose back flag was
        // never set: both ends of their edges lie beyond the same plane.
        if (m_sides[start].clipBits & m_sides[end].clipBits) continue;

        bool isBack = m_isBackFace[h / 3], isOtherBack = !isOpen && m_isBackFace[edge.twin / 3];
        // With culling, an edge that touches no front face would float where no surface is drawn.
        if (m_inputs.culls && isBack && (isOpen || isOtherBack)) continue;
        // An edge is a silhouette if it is open or lies between a front and a back face. Otherwise
        // it is drawn only if it is hard.
        std::vector<uint16_t>* edges = isOpen || isBack != isOtherBack ? &m_silhouettes
                                       : edge.Has(CZHalfEdge::kHard)   ? &m_creases
                                                                       : nullptr;
        // The mesh's own indices are enough, since copies lie in the same place and lines need no
        // normal.
        if (edges && !d.mesh->IsPoint(h)) edges->insert(edges->end(), {uint16_t(end), uint16_t(start)});
    }
}

// ---- Light

void CZToonShader::ComputeRampCoordinates() {
    for (size_t vertex = 0; vertex < m_sides.size(); vertex++) {
        if (m_sides[vertex].next != kUnused) m_vertices[vertex].s = 0;
    }
    for (const Light& light : m_lights) {
        for (size_t vertex = 0; vertex < m_sides.size(); vertex++) {
            if (m_sides[vertex].next == kUnused) continue;
            CZVector3 towards;
            float strength = GetLightOnVertex(light, m_vertices[vertex].position, &towards);
            if (strength < kMinLight) continue;
            // The cosine is mapped from -1..1 to 0..1: a surface facing the light gets 1, one seen
            // edge-on 0.5, one turned away 0.
            float add = (m_sides[vertex].normal.Dot(towards) + 1) * 0.5f * light.intensity * strength;
            // Each light covers a share of what is still missing to 1. Two lights that each add
            // 0.5 give 0.5 and then 0.75, so light builds up without jumping past the end of the
            // ramp.
            m_vertices[vertex].s += (1 - m_vertices[vertex].s) * add;
        }
    }

    // Keep clear of the boundaries, so that rounding doesn't decide between two colours.
    for (Vertex& vertex : m_vertices) {
        for (float boundary : m_boundaries) {
            if (std::abs(vertex.s - boundary) < kBoundaryGap) {
                // With a boundary at 0.5, a vertex at 0.5004 moves to 0.499. The clamp below
                // catches a boundary near 0, where this step would go negative.
                vertex.s = boundary - kBoundaryGap;
                break;
            }
        }
        vertex.s = std::clamp(vertex.s, 0.0f, 1.0f);
    }
}

// How strongly a light reaches a point, and the direction to it.
float CZToonShader::GetLightOnVertex(const Light& light, const CZVector3& position,
                                     CZVector3* towards) const {
    if (light.isDirectional) {
        *towards = -light.direction;
        return 1;
    }
    CZVector3 way = light.position - position;
    float distance = way.Length();
    *towards = ZDivideVector(way, distance);
    const float* k = light.attenuation;
    // With factors 1, 0 and 0.25, a distance of 2 gives 1 / (1 + 0 + 1) = 0.5.
    float strength = 1 / (k[0] + k[1] * distance + k[2] * distance * distance);
    if (!light.isSpot) return strength;
    float cosine = -light.direction.Dot(*towards);
    if (cosine < light.coneCosine) return 0;
    // Avoids a division by zero in the falloff below.
    if (light.coneCosine >= 1) return strength;
    // Falls from full strength on the axis to the edge of the cone. A cone cosine of 0.5, a cosine
    // of 0.75 and an exponent of 2 give 0.5 squared, or 0.25.
    return strength * std::pow((cosine - light.coneCosine) / (1 - light.coneCosine), light.exponent);
}

// ---- Drawing

void CZToonShader::Render(const CZShapeDrawing& d) {
    if (m_triangles.empty()) return;
    IZGraphPort3D* port = d.port;
    port->UnbindAllTextures();
    port->SetSmoothShading(false);
    port->MatrixModeModelView();
    port->PushMatrix();
    // The vertices are already in camera space, so the model-view matrix must not be applied
    // again.
    port->LoadIdentity();

    bool isLit = d.options.lightCandidates > 0;
    unsigned buffer = 0;
    port->CreateVertexBuffer(m_vertices.data(), m_vertices.size() * sizeof(Vertex), &buffer);
    // The offsets follow the layout of Vertex: position first, then s and t. Reordering its fields
    // breaks this call.
    port->SetVertexArrays(buffer, sizeof(Vertex), 0, -1, isLit ? int(sizeof(CZVector3)) : -1, -1);
    if (!d.options.edgeOnly || !d.hasLines) DrawFaces(d);
    if (d.hasLines) {
        port->SetColor(d.WithAlpha(d.material->GetOutlineColor()));
        DrawEdges(d, m_silhouettes, d.outlineWidth, d.outlineWidth * 0.7f);
        // Creases get half the silhouette's width, but at least 0.1.
        DrawEdges(d, m_creases, std::max(d.outlineWidth * 0.5f, 0.1f), d.outlineWidth * 0.35f);
        port->SetLineWidth(1);
        port->SetPointSize(1);
    }
    port->DisableVertexArrays();
    port->DeleteVertexBuffer(&buffer);

    port->SetSmoothShading(true);
    port->MatrixModeModelView();
    port->PopMatrix();
}

void CZToonShader::DrawFaces(const CZShapeDrawing& d) {
    IZGraphPort3D* port = d.port;
    bool isLit = d.options.lightCandidates > 0;
    // Without outlines, the edge pass draws the edges of the faces.
    if (d.options.edgeOnly) {
        port->SetPolygonMode(kZPolygonLines);
    } else if (d.hasLines) {
        port->SetPolygonOffsetEnabled(true);
        // Pushes the faces back in depth, so that lines lying exactly on them stay visible.
        port->SetPolygonOffset(1 + 5 * d.material->GetOutlineOffset(), 1);
    }
    bool hasRamp = false;
    if (isLit) {
        port->SetColor4f(1, 1, 1, d.alpha);
        hasRamp = d.material->BindRenderCache(port);
    } else {
        port->SetColor(d.WithAlpha(d.material->GetActiveColor()));
    }

    port->SetCulling(false);  // back faces are already left out
    unsigned indices = 0;
    port->CreateIndexBuffer(m_triangles.data(), m_triangles.size() * sizeof(uint16_t), &indices);
    port->BindIndexBuffer(indices);
    port->DrawElements(kZPrimTriangles, unsigned(m_triangles.size() / 3), kZComponentUShort);
    port->UnbindIndexBuffer();
    port->DeleteIndexBuffer(&indices);

    if (hasRamp) d.material->UnbindRenderCache(port);
    port->SetPolygonMode(kZPolygonFilled);
    port->SetPolygonOffsetEnabled(false);
}

// Draws edges as lines, and as points that fill the gaps between wide ones.
void CZToonShader::DrawEdges(const CZShapeDrawing& d, const std::vector<uint16_t>& edges, float lineWidth,
                             float pointSize) {
    if (edges.empty()) return;
    d.port->SetLineWidth(lineWidth);
    d.port->SetPointSize(pointSize);
    unsigned indices = 0;
    d.port->CreateIndexBuffer(edges.data(), edges.size() * sizeof(uint16_t), &indices);
    d.port->BindIndexBuffer(indices);
    // The count is in primitives, not indices: six indices make three lines, and six points in the
    // next call.
    d.port->DrawElements(kZPrimLines, unsigned(edges.size() / 2), kZComponentUShort);
    d.port->DrawElements(kZPrimPoints, unsigned(edges.size()), kZComponentUShort);
    d.port->UnbindIndexBuffer();
    d.port->DeleteIndexBuffer(&indices);
}
