// The vertices of one immediate primitive, collected so that they are drawn in one call.
#pragma once

#include <cstdint>
#include <vector>

struct CZColor;
struct CZVector3;
struct CZVertexArrayLayout;

class CZVertexCache {
public:
    struct Vertex {
        float x, y, z;
        uint8_t color[4];
        float u, v;
    };
    static_assert(sizeof(Vertex) == 24);

    // Drops what is there and starts a primitive of an EZPrimitiveType.
    void Begin(int primitiveType);
    void AddVertexColorUV(const CZVector3& position, const CZColor& color, float u, float v);
    void AddVertexColor(const CZVector3& position, const CZColor& color);
    void AddVertexXYZColor(float x, float y, float z, const CZColor& color);
    void Empty() { m_vertices.clear(); }

    int GetPrimitiveType() const { return m_primitiveType; }
    // The number of complete primitives; extra vertices after the last one are ignored.
    uint32_t GetPrimitiveCount() const;
    void GetLayout(CZVertexArrayLayout* layout) const;
    std::vector<Vertex>& GetVertices() { return m_vertices; }

private:
    std::vector<Vertex> m_vertices;
    int m_primitiveType = 6;  // points
};
