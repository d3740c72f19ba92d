// A small scene in a real framework, for tests that look at what viewers draw.
//
//     ViewerScene scene;
//     scene.AddQuad({0, 0, 0}, 10, 10, {1, 0, 0});
//     CZViewer3D* viewer = scene.AddWindowlessViewer(64, 48);
//     EXPECT_TRUE(IsNear(scene.Draw(viewer).At(32, 24), {255, 0, 0}));
//
// The camera stands on the positive z axis and looks back along it, without perspective. One unit of the
// scene is one pixel of a view as high as the scene's height.
#pragma once

#include <memory>
#include <vector>

#include "core/color.h"
#include "core/vectors.h"
#include "platform/types.h"
#include "support/picture.h"
#include "support/test_framework.h"

class CZCamera;
class CZDirectionalLight;
class CZGeometry;
class CZImage;
class CZMaterial;
class CZMeshSurface;
class CZShape;
class CZViewer3D;
class CZWorld;

class ViewerScene {
public:
    explicit ViewerScene(float height = 48, bool passive = false);
    ~ViewerScene();
    ViewerScene(const ViewerScene&) = delete;

    TestFramework framework;
    CZWorld* world = nullptr;
    CZCamera* camera = nullptr;

    // A new world with its camera, as after a reload; the old one must be gone.
    void MakeWorld();

    CZFullKS* MakeState(const CZVector3& position);
    CZMaterial* MakeMaterial(const CZColor& color);
    // A picture of 2 x 2 fields in these colours, the lower left one first.
    CZImage* MakeImage(const char* name, const std::vector<CZColor>& fields);
    CZMeshSurface* MakeQuadMesh(float width, float height);  // about the origin, to the positive z axis
    CZShape* AddShape(CZGeometry* geometry, CZMaterial* material, const CZVector3& position);
    CZShape* AddQuad(const CZVector3& position, float width, float height, const CZColor& color);
    // Shines along the negative z axis, white and without ambient light.
    CZDirectionalLight* AddLight();
    CZCamera* AddCamera(const CZVector3& position);

    // Viewers that the scene removes at its end. The first one becomes the active viewer.
    CZViewer3D* AddWindowlessViewer(int width, int height);
    CZViewer3D* AddWindowedViewer(int width, int height, bool hardware = false, int samples = 0);
    void RemoveViewer(CZViewer3D* viewer);

    // What the viewer shows, drawn anew. quality as for RenderToImage; editors see more than pages.
    static CZPicture Draw(CZViewer3D* viewer, int quality = 0, bool inEditor = false);

private:
    void AddViewer(CZViewer3D* viewer);

    struct View {
        std::unique_ptr<CZViewer3D> viewer;
        HWND window;
    };
    float m_height;
    std::vector<View> m_views;
};
