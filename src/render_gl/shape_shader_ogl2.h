// Draws a shape's mesh with GLSL programs, from buffers that stay on the graphics card.
//
// A buffer is made anew when the mesh's change counters say so, and handed to the framework for release
// when the shape lets go of its shader.
#pragma once

#include "core/color.h"
#include "render_gl/graph_port.h"
#include "render_gl/shape_shader.h"

class CZMaterial;
class CZMeshSurface;
struct CZIndexBufferView;

class CZShaderOGL2 : public CZShader {
public:
    bool IsKindOf(int classId) const override;
    int GetTypeId() const override;

    void ReleaseResources(IZUniverseMgr* framework) override;
    void ReleaseBuffers(IZUniverseMgr* framework) override;
    void Prepare(CZShape* shape, const CZCameraOptions& options, IZGraphPort3D* port) override;
    void Draw(CZShape* shape, const CZCameraOptions& options, IZGraphPort3D* port) override;

private:
    // Vertices, or the indices of lines or triangles, on the graphics card.
    struct VertexBuffer {
        unsigned id = 0;
        int changeCount = -1;
        CZVertexArrayLayout layout;
    };
    struct IndexBuffer {
        unsigned id = 0;
        int changeCount = -1;
        int primitiveCount = 0;
        int elementType = 0;
    };
    struct Frame;  // what the steps of one drawing have in common

    void DrawForPicking(const Frame& frame);
    void DrawFlat(const Frame& frame, bool white);
    void DrawWireframe(const Frame& frame);
    void DrawShaded(const Frame& frame);
    void DrawToon(const Frame& frame);
    void DrawOutlines(const Frame& frame, bool black);
    void DrawProcessorSilhouettes(const Frame& frame, const CZColor& color);
    void DrawGpuSilhouettes(const Frame& frame, const CZColor& color);
    void ComputeToonColors(const Frame& frame);

    bool UpdateVertices(const Frame& frame);
    bool UpdateIndices(const Frame& frame, IndexBuffer* buffer, const CZIndexBufferView& view);
    void DrawIndexed(const Frame& frame, const IndexBuffer& buffer, int primitiveType);
    void DeleteBuffers(IZGraphPort3D* port);

    VertexBuffer m_vertices;
    VertexBuffer m_edgeVertices;
    int m_edgeCount = 0;
    IndexBuffer m_triangles;
    IndexBuffer m_creases;
    IndexBuffer m_wireframe;
    IndexBuffer m_silhouettes;

    const CZMeshSurface* m_mesh = nullptr;  // what the buffers were made from; only compared
    int m_meshMode = 0;
    bool m_visibleCreasesOnly = false;
    bool m_outlineCacheValid = false;

    CZColor m_toonDark;
    CZColor m_toonBright;
    CZColor m_toonHighlight;
    float m_toonRanges[2] = {};
};
