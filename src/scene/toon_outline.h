// Toon drawings in the fixed pipeline: faces in few flat colours, outlines drawn with a wide pen.
//
// The work is done on the CPU. The mesh is transformed into camera space, triangles are sorted into front and
// back, every vertex gets a place on the material's colour ramp from the frame's lights, and the edges to be
// drawn as lines are collected. The results are kept until one of their inputs changes.
#pragma once

#include <cstdint>
#include <vector>

#include "core/matrix3.h"
#include "core/matrix4.h"
#include "core/vectors.h"

struct CZShapeDrawing;

class CZToonShader {
public:
    CZToonShader() = default;
    CZToonShader(const CZToonShader&) = delete;

    // Recomputes whatever has changed since the last call.
    void Update(const CZShapeDrawing& d);
    void Render(const CZShapeDrawing& d);

    int GetTriangleCount() const { return int(m_triangles.size() / 3); }
    int GetSilhouetteCount() const { return int(m_silhouettes.size() / 2); }
    int GetCreaseCount() const { return int(m_creases.size() / 2); }

private:
    // A vertex as the port draws it: in camera space, with its place on the colour ramp.
    struct Vertex {
        CZVector3 position;
        float s = 0;
        float t = 1;
    };
    // The first entries are the mesh's vertices. A vertex that needs several normals has a chain of copies.
    struct Side {
        CZVector3 normal;
        uint16_t next;     // the next copy, or a special value
        bool isBack;       // made for a face turned away
        uint8_t clipBits;  // the planes of the view volume that exclude the vertex
    };
    // The inputs that the geometry was built from.
    struct Inputs {
        const void* mesh = nullptr;
        int topologyCount = -1;
        int positionCount = -1;
        int normalMode = -1;
        float creaseAngle = -1;
        bool culls = false;
        CZMatrix4 modelView;
        CZMatrix4 projection;
    };
    struct Light {
        bool isDirectional;
        bool isSpot;
        CZVector3 position;
        CZVector3 direction;
        float attenuation[3];
        float intensity;
        float coneCosine;
        float exponent;
        bool operator==(const Light& other) const;
    };

    bool TakeInputs(const CZShapeDrawing& d);
    bool TakeLights(const CZShapeDrawing& d);
    void RebuildGeometry(const CZShapeDrawing& d);
    bool PrepareBuffers(const CZShapeDrawing& d);
    void TransformVertices(const CZShapeDrawing& d);
    void ClassifyFaces(const CZShapeDrawing& d);
    int GetToonVertex(const CZShapeDrawing& d, int vertex, bool isBack, bool* isNew);
    CZVector3 GetCornerNormal(const CZShapeDrawing& d, int corner, int vertex, int toonVertex, bool isBack);
    void ExtractEdges(const CZShapeDrawing& d);
    void ComputeRampCoordinates();
    float GetLightOnVertex(const Light& light, const CZVector3& position, CZVector3* towards) const;
    void DrawFaces(const CZShapeDrawing& d);
    void DrawEdges(const CZShapeDrawing& d, const std::vector<uint16_t>& edges, float lineWidth,
                   float pointSize);

    Inputs m_inputs;
    CZMatrix3 m_inverse;  // of the model-view matrix: transforms normals
    std::vector<Light> m_lights;
    float m_boundaries[2] = {-1, -1};  // between the ramp's colours

    std::vector<Vertex> m_vertices;
    std::vector<Side> m_sides;  // one for each vertex
    size_t m_capacity = 0;
    std::vector<uint16_t> m_triangles;
    std::vector<uint16_t> m_silhouettes;
    std::vector<uint16_t> m_creases;
    std::vector<bool> m_isBackFace;
};
