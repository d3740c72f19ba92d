// The engine's overhead for each drawn object: many lit and textured quads, drawn by a viewer and, for
// comparison, directly with the same OpenGL calls.
#include <benchmark/benchmark.h>

#include "framework/viewer3d.h"
#include "geometry/mesh_surface.h"
#include "material/image.h"
#include "material/material.h"
#include "platform/gl.h"
#include "scene/lights.h"
#include "scene/shape.h"
#include "support/viewer_scene.h"

namespace {

// A frame has 40 * 25 = 1000 quads, so its time in microseconds is also the time for each quad in
// nanoseconds.
constexpr int kColumns = 40, kRows = 25;
constexpr int kPixels = 256;

// Centres the grid on the origin. The number of columns is even, hence the extra half step of 3: x
// runs from -117 to 117 and y from -120 to 120. Quads of 5 by 8 leave gaps of 1 and 2 and fit
// within 128 units of the centre.
CZVector3 GetPlace(int i) {
    return {float(i % kColumns - kColumns / 2) * 6 + 3, float(i / kColumns - kRows / 2) * 10, 0};
}

void DrawByViewer(benchmark::State& state) {
    ViewerScene scene(kPixels);
    scene.AddLight();
    CZImage* image = scene.MakeImage("fields", {{1, 0, 0, 1}, {0, 1, 0, 1}, {0, 0, 1, 1}, {1, 1, 1, 1}});
    CZMaterial* material = scene.MakeMaterial({1, 1, 1, 1});
    material->SetImageMap(image);
    material->GetPlacement().SetUVProjection(kZUVBoxByExtents);
    CZMeshSurface* mesh = scene.MakeQuadMesh(5, 8);
    // All 1000 shapes share one mesh and one material, just as DrawDirectly uses one vertex array
    // and one texture.
    for (int i = 0; i < kColumns * kRows; i++) scene.AddShape(mesh, material, GetPlace(i));
    CZViewer3D* viewer = scene.AddWindowlessViewer(kPixels, kPixels);
    for (auto _ : state) viewer->RenderFrame(0);
}
BENCHMARK(DrawByViewer)->Unit(benchmark::kMicrosecond);

void DrawDirectly(benchmark::State& state) {
    ViewerScene scene(kPixels);
    CZViewer3D* viewer = scene.AddWindowlessViewer(kPixels, kPixels);
    IZGraphPort3D* port = viewer->GetPort();
    // The viewer serves here only for its OpenGL context, which has to be current before the first
    // gl call below.
    port->MakeCurrent();

    const uint8_t pixels[] = {255, 0, 0, 255, 0, 255, 0, 255, 0, 0, 255, 255, 255, 255, 255, 255};
    GLuint texture;
    glGenTextures(1, &texture);
    glBindTexture(GL_TEXTURE_2D, texture);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
    // The default filter for reduction needs mipmaps. As only level 0 is supplied, the texture
    // would be incomplete without this line and the quads would be drawn untextured.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);

    // Position, normal and texture coordinate.
    const float vertices[4][8] = {{-2.5f, -4, 0, 0, 0, 1, 0, 0},
                                  {2.5f, -4, 0, 0, 0, 1, 1, 0},
                                  {2.5f, 4, 0, 0, 0, 1, 1, 1},
                                  {-2.5f, 4, 0, 0, 0, 1, 0, 1}};
    const GLubyte indices[] = {0, 1, 2, 0, 2, 3};
    const float white[] = {1, 1, 1, 1}, towardsLight[] = {0, 0, 1, 0};
    for (auto _ : state) {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        glMatrixMode(GL_PROJECTION);
        glLoadIdentity();
        glOrtho(-kPixels / 2, kPixels / 2, -kPixels / 2, kPixels / 2, 1, 1000);
        glMatrixMode(GL_MODELVIEW);
        glLoadIdentity();
        glTranslatef(0, 0, -100);
        glEnable(GL_TEXTURE_2D);
        glEnable(GL_LIGHTING);
        glEnable(GL_LIGHT0);
        // OpenGL transforms a light's position by the modelview matrix in force at this call, so
        // it is set before the translations of the quads. The last component, 0, makes it a
        // direction, which the shift by -100 doesn't change.
        glLightfv(GL_LIGHT0, GL_POSITION, towardsLight);
        for (int i = 0; i < kColumns * kRows; i++) {
            CZVector3 place = GetPlace(i);
            // Saving and restoring the matrix keeps the translations from adding up from quad to
            // quad.
            glPushMatrix();
            glTranslatef(place.x, place.y, place.z);
            glMaterialfv(GL_FRONT_AND_BACK, GL_DIFFUSE, white);
            glBindTexture(GL_TEXTURE_2D, texture);
            glEnableClientState(GL_VERTEX_ARRAY);
            glEnableClientState(GL_NORMAL_ARRAY);
            glEnableClientState(GL_TEXTURE_COORD_ARRAY);
            // The arrays are interleaved: a vertex takes 8 floats, or 32 bytes, with the normal at
            // float 3 and the texture coordinate at float 6. These are addresses in client memory,
            // which holds only while no buffer is bound to GL_ARRAY_BUFFER.
            glVertexPointer(3, GL_FLOAT, sizeof vertices[0], vertices[0]);
            glNormalPointer(GL_FLOAT, sizeof vertices[0], vertices[0] + 3);
            glTexCoordPointer(2, GL_FLOAT, sizeof vertices[0], vertices[0] + 6);
            glDrawElements(GL_TRIANGLES, 6, GL_UNSIGNED_BYTE, indices);
            glDisableClientState(GL_VERTEX_ARRAY);
            glDisableClientState(GL_NORMAL_ARRAY);
            glDisableClientState(GL_TEXTURE_COORD_ARRAY);
            glPopMatrix();
        }
        // Waits until the drawing is complete; without it, a pass could end with commands merely
        // queued.
        glFinish();
    }
    glDeleteTextures(1, &texture);
}
BENCHMARK(DrawDirectly)->Unit(benchmark::kMicrosecond);

}  // namespace
