/*
 * Computes texture coordinates in one of three ways: around a cylinder, flat onto a plane, or per
 * triangle along its dominant axis. Each function carries the vertex positions into the frame with
 * InverseTransformPoint, derives u and v there and multiplies by the frame's scale. The mesh's UV
 * mode is set before the coordinates are written, because the plane shares them per vertex, the
 * box stores them per corner, and the cylinder splits them just at its seam.
 */
#include "scene/texture_projection.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "core/scalar.h"
#include "geometry/mesh_surface.h"
#include "geometry/mesh_utilities.h"
#include "scene/full_ks.h"

namespace {

// The coordinates of a triangle's corners.
struct TriangleUVs {
    int triangle;
    CZVector2 corners[3];
};

}  // namespace

void ZProjectCylinder(CZMeshSurface* mesh, const CZTextureFrame& frame) {
    std::vector<CZVector2> uvs;
    std::vector<TriangleUVs> seams;
    {
        CZGeometryAccess access(mesh, kZGeomReadPositions | kZGeomReadTopology);
        uvs.resize(size_t(mesh->GetVertexCount()));
        for (size_t i = 0; i < uvs.size(); ++i) {
            CZVector3 local;
            frame.state->InverseTransformPoint(mesh->GetPosition(int(i)), &local);
            // The angle runs from -pi to pi, so u runs from 0 to 1 and the seam lies at negative
            // z. A point at x = 0, z = 1 gets u = 0.5. Heights from -0.5 to 0.5 become v from 0 to
            // 1.
            uvs[i] = {std::abs(std::atan2(local.x, local.z) + kZPi) / (2 * kZPi), local.y + 0.5f};
        }

        // A triangle crosses the seam if its corners lie more than half a turn apart.
        for (int triangle = 0; triangle < mesh->GetTriangleCount(); ++triangle) {
            int vertices[3];
            mesh->GetTriangleVertices(triangle, vertices);
            TriangleUVs seam = {triangle, {}};
            for (int k = 0; k < 3; ++k) seam.corners[k] = uvs[size_t(vertices[k])];
            const float largest = std::max({seam.corners[0].x, seam.corners[1].x, seam.corners[2].x});
            bool crosses = false;
            for (CZVector2& corner : seam.corners) {
                // With u values 0.98, 0.95 and 0.05, the last is below 0.98 - 0.5 and becomes
                // 1.05, next to its neighbours. The test needs unscaled values, so the scale is
                // applied to a corner after it.
                if (corner.x < largest - 0.5f) {
                    corner.x += 1;
                    crosses = true;
                }
                corner = {corner.x * frame.scale.x, corner.y * frame.scale.y};
            }
            if (crosses) seams.push_back(seam);
        }
    }

    // Split only the vertices at the seam.
    mesh->SetUVMode(seams.empty() ? kZUVPerVertex : kZUVSeams);
    if (!seams.empty()) {
        CZGeometryAccess access(mesh, kZGeomWriteUVMode);
        mesh->ClearUVSeams();
        for (const TriangleUVs& seam : seams) mesh->SetTriangleUVSeam(seam.triangle, true);
    }

    CZGeometryAccess access(mesh, kZGeomWriteUVs);
    for (size_t i = 0; i < uvs.size(); ++i)
        mesh->SetVertexUV(int(i), {uvs[i].x * frame.scale.x, uvs[i].y * frame.scale.y});
    for (const TriangleUVs& seam : seams)
        ZWriteTriangleUVs(mesh, seam.triangle, seam.corners[0], seam.corners[1], seam.corners[2], false);
    mesh->SetOwnUVs(false);
}

void ZProjectPlane(CZMeshSurface* mesh, const CZTextureFrame& frame) {
    mesh->SetUVMode(kZUVPerVertex);
    CZGeometryAccess access(mesh, kZGeomWriteUVs | kZGeomReadPositions);
    for (int i = 0; i < mesh->GetVertexCount(); ++i) {
        CZVector3 local;
        frame.state->InverseTransformPoint(mesh->GetPosition(i), &local);
        // A frame scaled to a tenth of the mesh's width puts the edges at local x = -5 and 5, so
        // at scale 1, u runs from -1 to 0: one full picture.
        mesh->SetVertexUV(i, {0.1f * frame.scale.x * local.x - 0.5f, 0.1f * frame.scale.y * local.y - 0.5f});
    }
    mesh->SetOwnUVs(false);
}

void ZProjectBox(CZMeshSurface* mesh, const CZTextureFrame& frame) {
    mesh->SetUVMode(kZUVPerCorner);
    CZGeometryAccess access(
        mesh, kZGeomWriteUVs | kZGeomReadPositions | kZGeomReadFaceNormals | kZGeomReadTopology);
    mesh->SetOwnUVs(false);
    CZVector3 origin;
    // Measuring from this corner of the mesh's box makes the picture start there, wherever the
    // frame's centre is.
    frame.state->InverseTransformPoint(mesh->GetBoundingBox().min, &origin);

    for (int triangle = 0; triangle < mesh->GetTriangleCount(); ++triangle) {
        CZVector3 normal;
        normal.SetInverseTransformedDirection(frame.state->GetMatrix(), mesh->GetFaceNormal(triangle));
        const float x = std::abs(normal.x), y = std::abs(normal.y), z = std::abs(normal.z);

        int vertices[3];
        mesh->GetTriangleVertices(triangle, vertices);
        CZVector2 uvs[3];
        for (int k = 0; k < 3; ++k) {
            CZVector3 p;
            frame.state->InverseTransformPoint(mesh->GetPosition(vertices[k]), &p);
            p = p - origin;
            // Drops the axis that the normal follows most. On a tie x wins over both others, and z
            // wins over y.
            const CZVector2 uv = x >= y && x >= z ? CZVector2(p.z, p.y)
                                 : y > z          ? CZVector2(p.x, p.z)
                                                  : CZVector2(p.x, p.y);
            uvs[k] = {uv.x * frame.scale.x, uv.y * frame.scale.y};
        }
        ZWriteTriangleUVs(mesh, triangle, uvs[0], uvs[1], uvs[2], false);
    }
}
