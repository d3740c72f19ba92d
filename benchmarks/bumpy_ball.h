// The mesh of the ray benchmarks: a bumpy ball of 12 n^2 triangles with a radius of about 1000. It consists
// of the six sides of an inflated cube, which share no vertices.
#pragma once

#include <cmath>

#include "geometry/mesh_surface.h"

constexpr int kMillionTriangles = 289;  // n for 1,002,252

inline void BuildBumpyBall(CZMeshSurface* mesh, int n) {
    constexpr float kQuarter = 0.78539816f;
    CZGeometryAccess access(mesh, kZGeomWritePositions | kZGeomWriteTopology);
    mesh->InsertVertices(6 * (n + 1) * (n + 1), 0);
    mesh->BeginTopology(12 * n * n);
    int vertex = 0;
    for (int face = 0; face < 6; face++) {
        const int axis = face % 3, first = vertex;
        const float sign = face < 3 ? 1.0f : -1.0f;
        for (int i = 0; i <= n; i++) {
            for (int j = 0; j <= n; j++) {
                CZVector3 d;
                d[axis] = sign;
                d[(axis + 1) % 3] = sign * std::tan(kQuarter * (2.0f * float(i) / float(n) - 1));
                d[(axis + 2) % 3] = std::tan(kQuarter * (2.0f * float(j) / float(n) - 1));
                d *= 1 / d.Length();
                const float bumps = std::sin(9 * d.x) * std::sin(9 * d.y + 1) * std::sin(9 * d.z + 2);
                mesh->SetVertexPosition(vertex++, d * (1000 * (1 + 0.1f * bumps)));
            }
        }
        for (int i = 0; i < n; i++) {
            for (int j = 0; j < n; j++) {
                const int c = first + i * (n + 1) + j;
                const int corners[4] = {c, c + n + 1, c + n + 2, c + 1};
                mesh->AddQuad(corners, false, true);
            }
        }
    }
    mesh->EndTopology();
}
