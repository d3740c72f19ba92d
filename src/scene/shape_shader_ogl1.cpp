/*
 * Draws a mesh through the fixed pipeline in the style that SetMode chose. In one Render, Prepare
 * updates the toon helper if that style needs it; then Draw gathers the shape's state, stops if
 * there is no mesh, and branches into picking or a style. The drawing functions open an access to
 * the mesh, fetch its layouts, and send index lists through a Vertices object. Line width, point
 * size and polygon offset are put back after use, while culling and winding stay set for the next
 * shape.
 */
#include "scene/shape_shader_ogl1.h"

#include <algorithm>

#include "entity/camera_options.h"
#include "geometry/mesh_surface.h"
#include "material/material.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/shape.h"
#include "scene/shape_drawing.h"
#include "scene/toon_outline.h"

namespace {

// Holds the mesh's vertices in the port for this object's lifetime.
class Vertices {
public:
    // The layout's offsets go to the port here, so a caller that wants to leave out an array must
    // change the layout first, as DrawShaded does.
    Vertices(IZGraphPort3D* port, const CZVertexArrayLayout& layout) : m_port(port) {
        m_port->CreateVertexBuffer(layout.data, layout.size, &m_buffer);
        m_port->SetVertexArrays(m_buffer, layout.stride, layout.position, layout.normal, layout.texCoord,
                                layout.color);
    }
    Vertices(const Vertices&) = delete;
    // The arrays stay enabled: the next drawing sets its own.
    ~Vertices() { m_port->DeleteVertexBuffer(&m_buffer); }

    // Draws primitives from a list of indices. As points, it draws the ends of a list of lines.
    void Draw(const CZIndexBufferView& list, int primitiveType) {
        // DrawFlatOutlined passes its silhouette list even when it has not asked the mesh to fill
        // it, and relies on this test to skip it.
        if (list.primitiveCount <= 0) return;
        // The count is in primitives. Each line has two ends, so 12 lines become 24 points.
        unsigned count = unsigned(list.primitiveCount) * (primitiveType == kZPrimPoints ? 2 : 1);
        unsigned indices = 0;
        m_port->CreateIndexBuffer(list.data, list.byteSize, &indices);
        m_port->BindIndexBuffer(indices);
        m_port->DrawElements(primitiveType, count, list.elementType);
        m_port->UnbindIndexBuffer();
        m_port->DeleteIndexBuffer(&indices);
    }

private:
    IZGraphPort3D* m_port;
    unsigned m_buffer = 0;
};

// Sets no colour, lighting or textures, so the triangles take whatever the port holds at the time.
void DrawForPicking(const CZShapeDrawing& d) {
    CZGeometryAccess access(d.mesh, kZGeomReadTopology | kZGeomReadRenderVertices);
    CZVertexArrayLayout layout;
    CZIndexBufferView triangles;
    d.mesh->GetPositionLayout(&layout);
    d.mesh->GetTriangleIndexBuffer(&triangles);
    if (!layout.data || !triangles.data) return;
    ZBeginFaces(d);
    Vertices(d.port, layout).Draw(triangles, kZPrimTriangles);
}

void DrawWireframe(const CZShapeDrawing& d) {
    d.port->SetLighting(false);
    d.port->UnbindAllTextures();
    CZGeometryAccess access(d.mesh, kZGeomReadTopology | kZGeomReadEdgeLines);
    CZVertexArrayLayout layout;
    CZIndexBufferView lines;
    d.mesh->GetPositionLayout(&layout);
    d.mesh->GetWireframeLines(&lines);
    if (!layout.data || !lines.data) return;

    // The default view draws opaque white lines and sets no width, relying on the width of 1 that
    // the other drawings leave behind.
    if (d.camera->GetViewMode() == kZViewDefault) {
        d.port->SetColor({1, 1, 1, 1});
    } else {
        // Thin outlines are raised to 1 before the factor applies: a width of 0.5 gives 1 in a
        // normal pass and 1.3 in the edge pass.
        d.port->SetLineWidth(std::max(d.outlineWidth, 1.0f) * (d.options.edgeOnly ? 1.3f : 1.0f));
        d.port->SetColor(d.WithAlpha(d.material->GetActiveColor()));
    }
    Vertices(d.port, layout).Draw(lines, kZPrimLines);
    d.port->SetLineWidth(1);
}

void DrawShaded(const CZShapeDrawing& d) {
    IZGraphPort3D* port = d.port;
    int antialiasing = d.camera->GetAntialiasingMode();
    bool wantsEdges = antialiasing == kZCameraSmoothEdges ||
                      (antialiasing == kZCameraSmoothMarkedEdges && d.shape->HasFlag(kZObjectSmoothEdges));
    // Smoothed edges have a pass of their own. In the pass before it, wantsEdges alone matters,
    // and makes room for the lines by offsetting the faces.
    bool drawsEdges = d.options.edgeOnly && wantsEdges;

    // The mesh's data.
    CZGeometryAccess access(d.mesh, kZGeomReadTopology | kZGeomReadRenderVertices |
                                        (drawsEdges ? unsigned(kZGeomReadEdgeLines) : 0u));
    CZVertexArrayLayout layout;
    CZIndexBufferView triangles, creases, silhouettes;
    d.mesh->GetRenderLayout(true, d.alpha, &layout);
    d.mesh->GetTriangleIndexBuffer(&triangles);
    if (drawsEdges) {
        ZGetCreases(d, &creases);
        d.mesh->GetSilhouetteEdgeLines(ZGetMeshView(*d.camera, d.state), &silhouettes);
    }
    if (!layout.data) return;

    // The material, and the vertex data that it needs. Reflections need normals, too.
    d.material->SetupGLTextures(d.options, port);
    // Ask the port only after SetupGLTextures, so that the answers reflect the textures this
    // material has bound.
    bool isLit = port->IsLighting();
    bool isReflecting = port->IsTextureBound(kZTextureCubeMap) || port->IsTextureBound(kZTextureSphereMap);
    // An offset of -1 leaves the array out. This has to happen before the Vertices object below
    // hands the layout to the port.
    if (!isLit && !isReflecting) layout.normal = -1;
    if (!port->IsTextureBound(kZTextureColor)) layout.texCoord = -1;
    if (isLit) {
        // The next shape usually needs the same, so leave both set.
        port->SetColorMaterial(layout.color >= 0);
        port->SetTwoSidedLighting(!d.culls);
    }
    // Push the faces back in depth, or the edges drawn later in the same place would flicker
    // against them. An outline offset of 0.2 gives a slope factor of 2.
    if (wantsEdges && !d.options.edgeOnly) {
        port->SetPolygonOffsetEnabled(true);
        port->SetPolygonOffset(1 + 5 * d.material->GetOutlineOffset(), 1);
    }
    d.material->SetupGL(port, d.transparency);

    {
        Vertices vertices(port, layout);
        if (!d.options.edgeOnly) {
            ZBeginFaces(d);
            vertices.Draw(triangles, kZPrimTriangles);
        }
        if (drawsEdges) {
            port->SetLineWidth(kZMinLineWidth);
            vertices.Draw(silhouettes, kZPrimLines);
            vertices.Draw(creases, kZPrimLines);
        }
    }
    // Switch the offset off for the next shape, whose faces may have no edges to make room for.
    port->SetPolygonOffsetEnabled(false);
    port->SetLineWidth(1);
}

// Faces in one colour in the first pass, outlines in the second.
void DrawFlatOutlined(const CZShapeDrawing& d, bool hiddenLine) {
    IZGraphPort3D* port = d.port;
    // Sub-pass 0 draws the faces and 1 the lines; in others nothing is drawn. A shape with too
    // thin an outline skips the second one.
    bool drawsFaces = d.options.edgeSubPass == 0, drawsEdges = d.options.edgeSubPass == 1 && d.hasLines;
    CZGeometryAccess access(d.mesh, kZGeomReadTopology | kZGeomReadRenderVertices |
                                        (drawsEdges ? unsigned(kZGeomReadEdgeLines) : 0u));
    CZVertexArrayLayout layout;
    d.mesh->GetPositionLayout(&layout);
    if (!layout.data) return;
    port->UnbindAllTextures();
    Vertices vertices(port, layout);

    if (drawsFaces) {
        CZIndexBufferView triangles;
        d.mesh->GetTriangleIndexBuffer(&triangles);
        port->SetColor(hiddenLine ? d.WithAlpha({1, 1, 1})
                                  : d.material->GetEffectiveColor(false, d.transparency));
        // Only faces that will get outlines need to give way to them in depth.
        if (d.hasLines) {
            port->SetPolygonOffsetEnabled(true);
            port->SetPolygonOffset(1 + 5 * d.material->GetOutlineOffset(), 1);
        }
        ZBeginFaces(d);
        vertices.Draw(triangles, kZPrimTriangles);
        port->SetPolygonOffsetEnabled(false);
    }

    if (drawsEdges) {
        CZIndexBufferView creases, silhouettes;
        ZGetCreases(d, &creases);
        if (d.hasSilhouettes) d.mesh->GetSilhouetteEdgeLines(ZGetMeshView(*d.camera, d.state), &silhouettes);
        port->SetColor(hiddenLine ? CZColor(0, 0, 0) : d.WithAlpha(d.material->GetOutlineColor()));

        // Points fill the gaps between wide lines.
        auto draw = [&](const CZIndexBufferView& lines, float width) {
            // An outline of 3 draws silhouettes 3 wide with points of 2.1, and creases 1.5 wide
            // with points of 1.05. At the least outline of 0.1, creases would be 0.05 wide, so
            // they are raised to 0.1.
            port->SetLineWidth(std::max(width, kZMinLineWidth));
            vertices.Draw(lines, kZPrimLines);
            // This tests the full outline width, not the width at hand, so both kinds of lines get
            // points or neither does: at 1.5, the creases have them too, though only 0.75 wide.
            if (!d.material->DrawsJointPoints() || d.outlineWidth <= 1) return;
            port->SetPointSize(width * 0.7f);
            vertices.Draw(lines, kZPrimPoints);
        };
        draw(silhouettes, d.outlineWidth);
        draw(creases, d.outlineWidth * 0.5f);
        port->SetLineWidth(1);
        port->SetPointSize(1);
    }
}

}  // namespace

CZShaderOGL1::CZShaderOGL1() = default;

CZShaderOGL1::~CZShaderOGL1() = default;

void CZShaderOGL1::ReleaseResources(IZUniverseMgr* framework) {
    // The next Prepare in toon mode makes a new helper, so the shader can still be used after
    // this.
    m_toon.reset();
}

void CZShaderOGL1::SetMode(int mode) {
    // Leaving the toon style frees its helper; setting the same style again keeps it.
    if (mode != kZViewToon) m_toon.reset();
    m_mode = mode;
}

// Has work to do only in toon mode, but there it must run before Draw, which draws no toon picture
// without the helper made here.
void CZShaderOGL1::Prepare(CZShape* shape, const CZCameraOptions& options, IZGraphPort3D* port) {
    // For picking, the mesh itself is drawn.
    if (m_mode != kZViewToon || options.passIndex != 0) return;
    CZShapeDrawing d(shape, options, port);
    if (!d.mesh) return;
    if (!m_toon) m_toon = std::make_unique<CZToonShader>();
    m_toon->Update(d);
}

void CZShaderOGL1::Draw(CZShape* shape, const CZCameraOptions& options, IZGraphPort3D* port) {
    CZShapeDrawing d(shape, options, port);
    if (!d.mesh) return;
    if (d.isPicking) {
        if (!d.canBePicked) return;
        // A wireframe is picked by its lines alone, so a click between them misses it. Other
        // modes, toon included, are picked by their triangles.
        m_mode == kZViewWireframe ? DrawWireframe(d) : DrawForPicking(d);
        return;
    }
    switch (m_mode) {
        case kZViewWireframe:
            DrawWireframe(d);
            break;
        case kZViewShaded:
            DrawShaded(d);
            break;
        case kZViewToon:
            // The helper is missing if Prepare has not run since the mode was set, or found
            // nothing to draw.
            if (m_toon) m_toon->Render(d);
            break;
        case kZViewFlat:
            DrawFlatOutlined(d, false);
            break;
        case kZViewHiddenLine:
            DrawFlatOutlined(d, true);
            break;
        default:
            break;
    }
}
