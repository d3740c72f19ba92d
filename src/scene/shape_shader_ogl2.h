// Draws a shape's mesh with GLSL programs, from buffers that stay on the graphics card.
//
// A buffer is rebuilt when the mesh's change counters have moved, and handed to the framework for release
// when the shape drops its shader.
#pragma once

#include "render_gl/graph_port.h"
#include "scene/shape_shader.h"

struct CZColor;
class CZMeshSurface;
class IZShaderProgram;
struct CZIndexBufferView;
struct CZShapeDrawing;

class CZShaderOGL2 : public CZKindOf<CZShader, kZClassShaderOGL2> {
public:
    void ReleaseResources(IZUniverseMgr* framework) override;
    void ReleaseBuffers(IZUniverseMgr* framework) override;
    void Prepare(CZShape* shape, const CZCameraOptions& options, IZGraphPort3D* port) override;
    void Draw(CZShape* shape, const CZCameraOptions& options, IZGraphPort3D* port) override;

private:
    struct VertexBuffer {
        unsigned id = 0;
        int changeCount = 0;
        CZVertexArrayLayout layout;
    };
    // The indices of lines or triangles.
    struct IndexBuffer {
        unsigned id = 0;
        int changeCount = 0;
        int primitiveCount = 0;
        int elementType = 0;
    };

    void DrawForPicking(const CZShapeDrawing& d);
    void DrawFlat(const CZShapeDrawing& d, bool white);
    void DrawWireframe(const CZShapeDrawing& d);
    void DrawShaded(const CZShapeDrawing& d);
    void DrawToon(const CZShapeDrawing& d);
    void DrawOutlines(const CZShapeDrawing& d, bool black);
    void DrawProcessorSilhouettes(const CZShapeDrawing& d, const CZColor& color);
    void DrawGpuSilhouettes(const CZShapeDrawing& d, const CZColor& color);

    // Bring a buffer up to date; false when it is empty.
    bool UpdateVertices(const CZShapeDrawing& d);
    bool UpdateTriangles(const CZShapeDrawing& d);
    bool UpdateEdgeVertices(const CZShapeDrawing& d);
    static bool UpdateIndices(IZGraphPort3D* port, const CZIndexBufferView& view, IndexBuffer* buffer);

    void DrawTriangles(const CZShapeDrawing& d, IZShaderProgram* program);
    void DrawBehindOutlines(const CZShapeDrawing& d, IZShaderProgram* program);
    void DrawIndexed(const CZShapeDrawing& d, IZShaderProgram* program, const IndexBuffer& buffer,
                     int primitiveType);
    void DrawLines(const CZShapeDrawing& d, const CZColor& color, const IndexBuffer& lines, float width);
    void DrawEdgeVertices(const CZShapeDrawing& d, const CZColor& color, int programId, int primitiveType);

    VertexBuffer m_vertices;
    VertexBuffer m_edgeVertices;
    int m_edgeCount = 0;
    IndexBuffer m_triangles;
    IndexBuffer m_creases;
    IndexBuffer m_wireframe;
    IndexBuffer m_silhouettes;
    const CZMeshSurface* m_mesh = nullptr;  // the source of the buffers; only compared
    bool m_visibleCreasesOnly = false;
};
