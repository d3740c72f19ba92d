// A small scene in a real framework, for tests of the pictures that viewers draw.
//
//     ViewerScene scene;
//     scene.AddQuad({0, 0, 0}, 10, 10, {1, 0, 0});
//     CZViewer3D* viewer = scene.AddWindowlessViewer(64, 48);
//     EXPECT_TRUE(IsNear(scene.Draw(viewer).At(32, 24), {255, 0, 0}));
//
// The camera is on the positive z axis and looks towards the origin, without perspective. In a view as high
// as the scene, one unit is one pixel.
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

    // Creates a new world with a camera, as after a reload. The old world must have been deleted.
    void MakeWorld();

    CZFullKS* MakeState(const CZVector3& position);
    CZMaterial* MakeMaterial(const CZColor& color);
    // A picture of 2 x 2 fields in the given colours, beginning at the lower left.
    CZImage* MakeImage(const char* name, const std::vector<CZColor>& fields);
    CZMeshSurface* MakeQuadMesh(float width, float height);  // centred, facing the positive z axis
    CZShape* AddShape(CZGeometry* geometry, CZMaterial* material, const CZVector3& position);
    CZShape* AddQuad(const CZVector3& position, float width, float height, const CZColor& color);
    // Adds a white light along the negative z axis, without ambient light.
    CZDirectionalLight* AddLight();
    CZCamera* AddCamera(const CZVector3& position);

    // Add a viewer, which the scene removes at its end. The first one becomes the active viewer.
    CZViewer3D* AddWindowlessViewer(int width, int height);
    CZViewer3D* AddWindowedViewer(int width, int height, bool hardware = false, int samples = 0);
    void RemoveViewer(CZViewer3D* viewer);

    // Draws the view and returns its picture. quality is that of RenderToImage.
    static CZPicture Draw(CZViewer3D* viewer, int quality = 0);

private:
    void AddViewer(CZViewer3D* viewer);

    struct View {
        std::unique_ptr<CZViewer3D> viewer;
        HWND window;
    };
    float m_height;
    std::vector<View> m_views;
};
