/*
 * Draws a shape's mesh with shader programs, from vertex and index buffers that are kept between
 * drawings. Prepare has to run before Draw, because it drops the buffers of a previous mesh, and
 * Draw itself compares change counts, not meshes. Draw refreshes the vertices and chooses a way of
 * drawing by picking, colour writing and view mode. That way refreshes the other buffers it needs,
 * selects a program, sets its uniforms and ends in DrawIndexed or DrawEdgeVertices. Line width,
 * point size and polygon offset are state of the port, so the code that changes them puts them
 * back.
 */
#include "scene/shape_shader_ogl2.h"

#include <algorithm>

#include "core/matrix3.h"
#include "core/matrix4.h"
#include "entity/camera_options.h"
#include "entity/universe_mgr.h"
#include "geometry/mesh_surface.h"
#include "image/image_buffer.h"
#include "material/image_map.h"
#include "material/material.h"
#include "material/toon_ramp.h"
#include "render_gl/glsl_library.h"
#include "render_gl/shader_program.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/light_source_info.h"
#include "scene/shape.h"
#include "scene/shape_drawing.h"

namespace {

// Draw takes this access once for the whole drawing, so the Update functions can read vertices,
// triangles and edge lines without asking for access themselves.
constexpr unsigned kMeshAccess = kZGeomReadTopology | kZGeomReadEdgeLines | kZGeomReadRenderVertices;

// Chooses the program by the textures and vertex colours of the surface.
int ChooseProgram(bool textured, int textureMode, bool cube, bool sphere, bool vertexColors) {
    // Without a picture the texture mode has no say. A cube map wins over a sphere map, and either
    // one wins over vertex colours.
    if (!textured) {
        if (cube) return kZProgramLitCube;
        if (sphere) return kZProgramLitSphere;
        return vertexColors ? kZProgramLitVertexColor : kZProgramLit;
    }
    // Vertex colours count only where the picture multiplies: with a cube map they select
    // kZProgramModulateVertexColorCube, while with a sphere map they make no difference. A picture
    // that replaces or blends ignores them.
    switch (textureMode) {
        case kZPictureMultiplies:
            if (cube) return vertexColors ? kZProgramModulateVertexColorCube : kZProgramModulateCube;
            if (sphere) return kZProgramModulateSphere;
            return vertexColors ? kZProgramModulateVertexColor : kZProgramModulate;
        case kZPictureReplaces:
            return cube ? kZProgramReplaceCube : sphere ? kZProgramReplaceSphere : kZProgramReplace;
        case kZPictureBlends:
            return cube ? kZProgramDecalCube : sphere ? kZProgramDecalSphere : kZProgramDecal;
        default:
            // An unknown mode asks for no program; DrawShaded gives up when the selection returns
            // null.
            return kZProgramNone;
    }
}

}  // namespace

// ---- Buffers

void CZShaderOGL2::ReleaseResources(IZUniverseMgr* framework) {
    ReleaseBuffers(framework);
}

// There is no port here to delete with, so the ids go to the framework for a later release.
// Resetting the whole record also drops the old change count and layout, and the null mesh makes
// the next Prepare start afresh.
void CZShaderOGL2::ReleaseBuffers(IZUniverseMgr* framework) {
    for (VertexBuffer* buffer : {&m_vertices, &m_edgeVertices}) {
        if (buffer->id) framework->ReleaseVertexBufferLater(&buffer->id);
        *buffer = {};
    }
    for (IndexBuffer* buffer : {&m_triangles, &m_creases, &m_wireframe, &m_silhouettes}) {
        if (buffer->id) framework->ReleaseIndexBufferLater(&buffer->id);
        *buffer = {};
    }
    m_mesh = nullptr;
}

void CZShaderOGL2::Prepare(CZShape* shape, const CZCameraOptions& options, IZGraphPort3D* port) {
    CZShapeDrawing d(shape, options, port);
    if (!d.mesh) return;
    // Change counts mean something only within one mesh. If the old mesh and the new one both
    // stood at 5, the Update functions would take the old buffers for current ones.
    if (m_mesh != d.mesh) {
        // The buffers belong to another mesh.
        for (VertexBuffer* buffer : {&m_vertices, &m_edgeVertices}) {
            // Unlike ReleaseBuffers, this has a port at hand and deletes at once.
            port->DeleteVertexBuffer(&buffer->id);
            *buffer = {};
        }
        for (IndexBuffer* buffer : {&m_triangles, &m_creases, &m_wireframe, &m_silhouettes}) {
            port->DeleteIndexBuffer(&buffer->id);
            *buffer = {};
        }
        m_mesh = d.mesh;
    }
}

// Makes the vertex buffer match the mesh's render vertices. A buffer made at count 7 is deleted
// when the mesh reports 8 or has no data left, and a new one is made if there is data. This
// depends on the deletion leaving the id at zero.
bool CZShaderOGL2::UpdateVertices(const CZShapeDrawing& d) {
    CZVertexArrayLayout layout;
    d.mesh->GetRenderLayout(true, d.alpha, &layout);
    int changeCount = d.mesh->GetRenderChangeCount();
    if (m_vertices.id && (!layout.data || changeCount != m_vertices.changeCount)) {
        d.port->DeleteVertexBuffer(&m_vertices.id);
    }
    if (!m_vertices.id && layout.data) d.port->CreateVertexBuffer(layout.data, layout.size, &m_vertices.id);
    m_vertices.changeCount = changeCount;
    // The layout is stored even when the buffer is kept, because DrawIndexed passes it on and
    // DrawShaded reads from it whether there are vertex colours.
    m_vertices.layout = layout;
    return m_vertices.id != 0;
}

// Serves all four index buffers by the same rule as UpdateVertices. An empty view deletes the
// buffer and gives false, which the callers take as nothing to draw.
bool CZShaderOGL2::UpdateIndices(IZGraphPort3D* port, const CZIndexBufferView& view, IndexBuffer* buffer) {
    if (buffer->id && (!view.data || view.changeCounter != buffer->changeCount))
        port->DeleteIndexBuffer(&buffer->id);
    if (!buffer->id && view.data) port->CreateIndexBuffer(view.data, view.byteSize, &buffer->id);
    // These are stored even if no buffer could be made. The id is then still zero, so the next
    // call tries again whatever the count says.
    buffer->changeCount = view.changeCounter;
    buffer->primitiveCount = view.primitiveCount;
    buffer->elementType = view.elementType;
    return buffer->id != 0;
}

bool CZShaderOGL2::UpdateTriangles(const CZShapeDrawing& d) {
    CZIndexBufferView view;
    d.mesh->GetTriangleIndexBuffer(&view);
    return UpdateIndices(d.port, view, &m_triangles);
}

// The edge vertices for programs that find silhouettes themselves.
bool CZShaderOGL2::UpdateEdgeVertices(const CZShapeDrawing& d) {
    // The count is compared before the mesh is asked for its edge vertices, so an unchanged mesh
    // skips that request. A mesh without such edges keeps the id at zero and is asked again at the
    // next drawing.
    int changeCount = d.mesh->GetRenderChangeCount();
    if (m_edgeVertices.id && changeCount == m_edgeVertices.changeCount) return true;
    d.port->DeleteVertexBuffer(&m_edgeVertices.id);
    d.mesh->GetSilhouetteEdgeVertices(&m_edgeVertices.layout, &m_edgeCount);
    const CZVertexArrayLayout& layout = m_edgeVertices.layout;
    if (layout.data) d.port->CreateVertexBuffer(layout.data, layout.size, &m_edgeVertices.id);
    m_edgeVertices.changeCount = changeCount;
    return m_edgeVertices.id != 0;
}

// Draws any of the index buffers over the shared vertex buffer, so their indices must refer to the
// vertices that UpdateVertices uploaded. A null program or an empty buffer draws nothing, which
// lets callers pass on the result of SelectProgram unchecked.
void CZShaderOGL2::DrawIndexed(const CZShapeDrawing& d, IZShaderProgram* program, const IndexBuffer& buffer,
                               int primitiveType) {
    if (!program || !buffer.id) return;
    // Points take both ends of each line.
    unsigned count = unsigned(buffer.primitiveCount) * (primitiveType == kZPrimPoints ? 2 : 1);
    // The arrays are set up for the attributes that this program takes, so the program must have
    // been selected first.
    d.port->SetEdgeVertexArrays(m_vertices.id, m_vertices.layout, program->GetAttributeSet());
    d.port->BindIndexBuffer(buffer.id);
    d.port->DrawElements(primitiveType, count, buffer.elementType);
    d.port->EndVertexArrays();
}

// Faces pass through ZBeginFaces; lines and points go straight to DrawIndexed without it.
void CZShaderOGL2::DrawTriangles(const CZShapeDrawing& d, IZShaderProgram* program) {
    ZBeginFaces(d);
    DrawIndexed(d, program, m_triangles, kZPrimTriangles);
}

// Outlines lie on the edges of the faces, so push the faces back a little.
void CZShaderOGL2::DrawBehindOutlines(const CZShapeDrawing& d, IZShaderProgram* program) {
    // Without lines there is nothing to make room for, and a drawing that writes no colour keeps
    // the true depth of the faces.
    if (d.hasLines && d.port->IsColorWrite()) {
        d.port->SetPolygonOffsetEnabled(true);
        // The added 1 keeps a push even for a material whose own outline offset is zero.
        d.port->SetPolygonOffset(d.material->GetOutlineOffset() + 1, 1);
    }
    DrawTriangles(d, program);
    // Switched off in any case, so that the offset doesn't reach whatever is drawn next.
    d.port->SetPolygonOffsetEnabled(false);
}

// ---- Ways of drawing

void CZShaderOGL2::Draw(CZShape* shape, const CZCameraOptions& options, IZGraphPort3D* port) {
    // Edges are drawn together with the faces.
    if (options.edgeOnly) return;
    CZShapeDrawing d(shape, options, port);
    if (!d.mesh) return;
    CZGeometryAccess access(d.mesh, kMeshAccess);
    // All ways of drawing below rely on current vertices, so this comes before the choice.
    if (!UpdateVertices(d)) return;

    // The order of these tests matters: picking comes before the test for colour writing, and that
    // comes before the view mode.
    if (d.isPicking) {
        if (!d.canBePicked) return;
        m_mode == kZViewWireframe ? DrawWireframe(d) : DrawForPicking(d);
    } else if (!port->IsColorWrite()) {
        // With colour writing off, the faces are filled in any view mode, even wireframe, and no
        // outlines follow.
        DrawFlat(d, false);
    } else if (m_mode == kZViewWireframe) {
        DrawWireframe(d);
    } else if (m_mode == kZViewShaded) {
        DrawShaded(d);
    } else if (options.edgeSubPass == 0) {
        // Flat, hidden-line and toon views draw their edges right after the faces, so they work in
        // the first edge pass alone; a later one would draw the same edges again. The shaded view
        // above doesn't depend on the pass.
        bool hiddenLine = m_mode == kZViewHiddenLine;
        if (m_mode == kZViewToon) {
            DrawToon(d);
        } else if (hiddenLine || m_mode == kZViewFlat) {
            DrawFlat(d, hiddenLine);
        } else {
            return;
        }
        // The outlines come last, when the faces have already been drawn with their offset.
        DrawOutlines(d, hiddenLine);
    }
}

void CZShaderOGL2::DrawForPicking(const CZShapeDrawing& d) {
    // Picking needs the bare triangles: no polygon offset and no outlines.
    if (UpdateTriangles(d)) DrawTriangles(d, d.port->SelectProgram(kZProgramFlat));
}

void CZShaderOGL2::DrawFlat(const CZShapeDrawing& d, bool white) {
    // The triangles are refreshed first, so a mesh without any selects no program and returns
    // below.
    IZShaderProgram* program = UpdateTriangles(d) ? d.port->SelectProgram(kZProgramFlat) : nullptr;
    if (!program) return;
    program->SetColor(kZUniformFlatColor,
                      white ? d.WithAlpha({1, 1, 1}) : d.material->GetEffectiveColor(false, d.transparency));
    DrawBehindOutlines(d, program);
}

void CZShaderOGL2::DrawWireframe(const CZShapeDrawing& d) {
    CZIndexBufferView lines;
    d.mesh->GetWireframeLines(&lines);
    IZShaderProgram* program =
        UpdateIndices(d.port, lines, &m_wireframe) ? d.port->SelectProgram(kZProgramFlat) : nullptr;
    if (!program) return;
    // The camera's own view mode is asked here, not m_mode: in the default view the lines are
    // opaque white and keep the port's current width.
    if (d.camera->GetViewMode() == kZViewDefault) {
        program->SetColor(kZUniformFlatColor, {1, 1, 1, 1});
    } else {
        d.port->SetLineWidth(std::max(d.outlineWidth, 1.0f));
        program->SetColor(kZUniformFlatColor, d.WithAlpha(d.material->GetActiveColor()));
    }
    DrawIndexed(d, program, m_wireframe, kZPrimLines);
    d.port->SetLineWidth(1);
}

void CZShaderOGL2::DrawShaded(const CZShapeDrawing& d) {
    if (!UpdateTriangles(d)) return;
    IZGraphPort3D* port = d.port;
    const CZMaterial& material = *d.material;

    // Choose the program by the textures that the material has bound.
    d.material->SetupGLTextures(d.options, port);
    // The port can answer these questions only after SetupGLTextures has bound the material's
    // textures.
    bool textured = port->IsTextureBound(kZTextureColor);
    bool cube = port->IsTextureBound(kZTextureCubeMap);
    bool sphere = !cube && port->IsTextureBound(kZTextureSphereMap);
    int textureMode = material.GetPlacement().GetTextureMode();
    // A negative colour entry in the layout means that the vertices carry no colours.
    IZShaderProgram* program =
        port->SelectProgram(ChooseProgram(textured, textureMode, cube, sphere, m_vertices.layout.color >= 0));
    if (!program) return;

    // Textures.
    if (textured) {
        // A sampler uniform takes the number of the texture unit, not the id of the texture.
        program->SetInt(kZUniformColorTexture, port->GetTextureUnit(kZTextureColor));
        program->SetMatrix4(kZUniformTextureMatrix, port->GetTextureMatrix(kZTextureColor));
    }
    if (cube) {
        // On a double-layer material the weight of the top layer scales the reflection: weight 0.5
        // and gloss 0.8 give 0.4, while a single layer with the same gloss gives 0.8. The clamp
        // below keeps the product within 0 to 1.
        float weight = material.IsDoubleLayer() ? material.GetTopWeight() : 1;
        program->SetInt(kZUniformEnvironmentCubeMap, port->GetTextureUnit(kZTextureCubeMap));
        program->SetFloat(kZUniformReflectionStrength,
                          std::clamp(weight * material.GetGlossFactor(), 0.0f, 1.0f));
    } else if (sphere) {
        program->SetInt(kZUniformSphereMap, port->GetTextureUnit(kZTextureSphereMap));
    }

    // Colours. A picture that replaces the colour is lit as if it were white, and its alpha, if it has one,
    // replaces that of the shape. Programs that take their colour from the vertices don't declare the
    // material's.
    bool replaces = textured && textureMode == kZPictureReplaces;
    // The image map is read only if a picture is bound and replaces the colour; otherwise the test
    // stops before the pointer is used.
    bool replacesAlpha = replaces && ZPixelTypeHasAlpha(material.GetImageMap()->GetPixelType());
    const CZColor white = replacesAlpha ? CZColor(1, 1, 1, 1) : d.WithAlpha({1, 1, 1});
    program->SetColor(kZUniformAmbient, replaces ? white : d.WithAlpha(material.GetAmbient()));
    program->SetColor(kZUniformDiffuse, replaces ? white : d.WithAlpha(material.GetDiffuse()));
    program->SetColor(kZUniformEmissive, d.WithAlpha(material.GetEmissive()));
    // Scales to the exponent range of the fixed pipeline, 0 to 128: a shininess of 0.25 gives 32,
    // and anything above 1 stays at 128.
    float shininess = std::min(material.GetShininess() * 128, 128.0f);
    // Any base raised to the power zero is 1, which would spread the highlight over the whole
    // shape. A shininess of zero therefore gets black specular light and the exponent 1.
    program->SetColor(kZUniformSpecular,
                      shininess > 0 ? d.WithAlpha(material.GetSpecular()) : CZColor(0, 0, 0, 1));
    program->SetFloat(kZUniformShininess, shininess > 0 ? shininess : 1);

    // The lights are in eye space, where the viewer is at +Z.
    program->SetHalfVectors(port, {0, 0, 1});
    // Under an uneven scale, normals stay perpendicular to their faces only by way of the inverse,
    // not by the model-view matrix itself.
    program->SetMatrix3(kZUniformNormalMatrix, port->GetModelViewMatrix().GetInverse3x3());
    DrawTriangles(d, program);
}

// ---- Toon drawings

void CZShaderOGL2::DrawToon(const CZShapeDrawing& d) {
    IZShaderProgram* program = UpdateTriangles(d) ? d.port->SelectProgram(kZProgramToon) : nullptr;
    if (!program) return;
    if (d.port->GetLightCount() > 0) {
        const CZToonColors colors = ZGetToonColors(*d.material, d.options);
        // The starts are step numbers, and this turns them into fractions. If there were 8 steps,
        // a brightStart of 2 would give 0.25, plus the 0.01 that keeps the first limit above zero.
        constexpr float kStep = 1.0f / CZToonColors::kSteps;
        program->SetColor(kZUniformToonDarkColor, d.WithAlpha(colors.dark));
        program->SetColor(kZUniformToonBrightColor, d.WithAlpha(colors.bright));
        program->SetColor(kZUniformToonHighLightColor, d.WithAlpha(colors.highlight));
        program->SetVec2(kZUniformToonColorRanges, float(colors.brightStart) * kStep + 0.01f,
                         float(colors.highlightStart) * kStep);
        program->SetMatrix3(kZUniformNormalMatrix, d.port->GetModelViewMatrix().GetInverse3x3());
    } else {
        // Without lights just one uniform is set: the bright colour, which takes the ambient
        // colour of the material.
        program->SetColor(kZUniformToonBrightColor, d.WithAlpha(d.material->GetAmbient()));
    }
    DrawBehindOutlines(d, program);
}

// ---- Outlines

void CZShaderOGL2::DrawOutlines(const CZShapeDrawing& d, bool black) {
    if (!d.hasLines) return;
    CZColor color = black ? CZColor(0, 0, 0) : d.WithAlpha(d.material->GetOutlineColor());

    // On a transparent shape, edges at the back must not show through: find its outlines on the CPU.
    // Otherwise the graphics card is faster.
    if (d.material->GetEffectiveColor(false, d.transparency).a < 1) {
        DrawProcessorSilhouettes(d, color);
    } else {
        DrawGpuSilhouettes(d, color);
    }
    // Both ways can leave wide lines and large points behind, so the port is reset here once for
    // the two of them.
    d.port->SetLineWidth(1);
    d.port->SetPointSize(1);
}

// Lines, with points that fill the gaps between wide ones.
void CZShaderOGL2::DrawLines(const CZShapeDrawing& d, const CZColor& color, const IndexBuffer& lines,
                             float width) {
    // Draws the same index buffer with either primitive; for points, the ends of the lines are
    // taken one by one.
    auto draw = [&](int programId, int primitiveType) {
        IZShaderProgram* program = d.port->SelectProgram(programId);
        if (program) program->SetColor(kZUniformFlatColor, color);
        DrawIndexed(d, program, lines, primitiveType);
    };
    d.port->SetLineWidth(std::max(width, kZMinLineWidth));
    draw(kZProgramFlat, kZPrimLines);
    // The test uses the full outline width, although creases arrive with half of it. At an outline
    // width of 3, creases are 1.5 wide and still get points of size 1.05.
    if (!d.material->DrawsJointPoints() || d.outlineWidth <= 1) return;
    d.port->SetPointSize(width * 0.7f);
    draw(kZProgramFlatPoints, kZPrimPoints);
}

void CZShaderOGL2::DrawProcessorSilhouettes(const CZShapeDrawing& d, const CZColor& color) {
    // Both crease lists share one change counter, so delete the buffer when it holds the other list.
    CZIndexBufferView creases, silhouettes;
    if (d.culls != m_visibleCreasesOnly) d.port->DeleteIndexBuffer(&m_creases.id);
    m_visibleCreasesOnly = d.culls;
    ZGetCreases(d, &creases);
    // Silhouettes depend on the view, so they are asked for with the current camera and pose. For
    // a shape without them the view stays empty, and UpdateIndices then deletes the old buffer and
    // skips the lines.
    if (d.hasSilhouettes) d.mesh->GetSilhouetteEdgeLines(ZGetMeshView(*d.camera, d.state), &silhouettes);
    if (UpdateIndices(d.port, silhouettes, &m_silhouettes))
        DrawLines(d, color, m_silhouettes, d.outlineWidth);
    if (UpdateIndices(d.port, creases, &m_creases)) DrawLines(d, color, m_creases, d.outlineWidth * 0.5f);
}

void CZShaderOGL2::DrawGpuSilhouettes(const CZShapeDrawing& d, const CZColor& color) {
    CZIndexBufferView creases;
    // This way needs the full crease list. If the buffer holds the list of visible creases, its
    // change count would still match, so it has to go first.
    if (m_visibleCreasesOnly) d.port->DeleteIndexBuffer(&m_creases.id);
    m_visibleCreasesOnly = false;
    d.mesh->GetCreaseEdgeLines(&creases);
    if (UpdateIndices(d.port, creases, &m_creases)) DrawLines(d, color, m_creases, d.outlineWidth * 0.5f);
    // The edge vertices are built only here, so a shape whose outlines come from the CPU doesn't
    // make this buffer.
    if (!d.hasSilhouettes || !UpdateEdgeVertices(d)) return;

    bool orthographic = d.camera->IsOrthographic();
    // DrawLines may have left the half width of the creases, so the full width is set again.
    d.port->SetLineWidth(std::max(d.outlineWidth, kZMinLineWidth));
    DrawEdgeVertices(d, color, orthographic ? kZProgramEdgesOrtho : kZProgramEdges, kZPrimLines);
    if (!d.material->DrawsJointPoints() || d.outlineWidth <= 1) return;
    d.port->SetPointSize(d.outlineWidth * 0.7f);
    DrawEdgeVertices(d, color, orthographic ? kZProgramEdgePointsOrtho : kZProgramEdgePoints, kZPrimPoints);
}

void CZShaderOGL2::DrawEdgeVertices(const CZShapeDrawing& d, const CZColor& color, int programId,
                                    int primitiveType) {
    IZShaderProgram* program = d.port->SelectProgram(programId);
    if (!program) return;

    // The programs compare the faces with the camera in the shape's own frame.
    const CZFullKS& pose = *d.camera->GetKS();
    CZVector3 camera;
    // An orthographic camera looks along one direction everywhere, so its Z axis is sent in place
    // of a position. DrawGpuSilhouettes picks the program by the same test, and the two must
    // agree.
    if (d.camera->IsOrthographic()) {
        d.state->InverseTransformVector(pose.GetRotation().GetZAxis(), &camera);
    } else {
        d.state->InverseTransformPoint(pose.GetPosition(), &camera);
    }
    program->SetVec3(kZUniformCameraPos, camera);
    program->SetColor(kZUniformFlatColor, color);
    d.port->SetEdgeVertexArrays(m_edgeVertices.id, m_edgeVertices.layout, program->GetAttributeSet());
    // The edge vertices are drawn in order, without indices. The count is one of primitives: 10
    // edges are 10 lines or 20 points.
    d.port->DrawArrays(primitiveType, unsigned(m_edgeCount) * (primitiveType == kZPrimPoints ? 2 : 1));
    d.port->EndVertexArrays();
}
