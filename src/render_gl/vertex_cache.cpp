/*
 * Collects vertices in one packed array and describes it for a single draw call. Begin empties the
 * array and sets the primitive type, the Add methods append, and GetPrimitiveCount and GetLayout
 * then tell the drawing code what to draw.
 */
#include "render_gl/vertex_cache.h"

#include <cmath>
#include <cstddef>

#include "render_gl/graph_port.h"

namespace {

// The low byte of the rounded value: a channel outside [0, 1] wraps.
uint8_t ToByte(float channel) {
    // 1 gives 255, and 0.5 gives 127.5, which is rounded to 128.
    return uint8_t(std::llrint(double(channel) * 255));
}

}  // namespace

void CZVertexCache::Begin(int primitiveType) {
    m_vertices.clear();
    m_primitiveType = primitiveType;
}

void CZVertexCache::AddVertexColorUV(const CZVector3& position, const CZColor& color, float u, float v) {
    m_vertices.push_back({position.x,
                          position.y,
                          position.z,
                          {ToByte(color.r), ToByte(color.g), ToByte(color.b), ToByte(color.a)},
                          u,
                          v});
}

void CZVertexCache::AddVertexColor(const CZVector3& position, const CZColor& color) {
    AddVertexColorUV(position, color, 0, 0);
}

void CZVertexCache::AddVertexXYZColor(float x, float y, float z, const CZColor& color) {
    AddVertexColorUV({x, y, z}, color, 0, 0);
}

uint32_t CZVertexCache::GetPrimitiveCount() const {
    auto n = uint32_t(m_vertices.size());
    switch (m_primitiveType) {
        case kZPrimTriangles:
            return n / 3;
        case kZPrimTriangleStrip:
        case kZPrimTriangleFan:
            // The first triangle takes three vertices and each further one adds a triangle, so 5
            // vertices make 3. The test matters because n is unsigned: 1 - 2 would wrap to a huge
            // count.
            return n > 2 ? n - 2 : 0;
        case kZPrimLines:
            return n / 2;
        case kZPrimLineStrip:
            return n > 1 ? n - 1 : 0;
        case kZPrimLineLoop:
        case kZPrimPoints:
            return n;
        default:
            return 0;
    }
}

void CZVertexCache::GetLayout(CZVertexArrayLayout* layout) const {
    if (m_vertices.empty()) {
        *layout = {};
        return;
    }
    // The layout points into the vector, so it is only valid until vertices are added or removed.
    layout->data = m_vertices.data();
    layout->size = m_vertices.size() * sizeof(Vertex);
    layout->stride = sizeof(Vertex);
    layout->position = offsetof(Vertex, x);
    layout->color = offsetof(Vertex, color);
    layout->texCoord = offsetof(Vertex, u);
    layout->normal = -1;
}
