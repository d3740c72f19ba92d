/*
 * Fills a real framework with a world, a camera, simple contents and viewers, and turns a viewer's
 * frame into a picture. The Make functions for states, materials, images and meshes create single
 * entities and register them; AddShape, AddLight and AddCamera combine an object with a state and
 * hang it in the world. Viewers are owned by the scene in m_views, together with the window they
 * draw to, if there is one.
 */
#include "support/viewer_scene.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <string>

#include "core/status.h"
#include "framework/framework.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "geometry/mesh_fixture.h"
#include "image/image_buffer.h"
#include "material/image.h"
#include "material/material.h"
#include "platform/window.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/lights.h"
#include "scene/shape.h"
#include "scene/universe.h"
#include "scene/world.h"

ViewerScene::ViewerScene(float height, bool passive) : framework(passive), m_height(height) {
    MakeWorld();
}

// Runs while the framework member still exists, which RemoveViewer needs. Each call erases the
// last entry, so the loop ends.
ViewerScene::~ViewerScene() {
    while (!m_views.empty()) RemoveViewer(m_views.back().viewer.get());
}

void ViewerScene::MakeWorld() {
    world = static_cast<CZWorld*>(framework->CreateObject(kZClassWorld));
    world->SetKS(static_cast<CZFullKS*>(framework->CreateProperty(kZClassFullKS)));
    world->MarkLoaded();
    // The world comes first, since the following calls add to the current world.
    framework->GetUniverse()->AddWorld(world);
    framework->AddPropertyToCurrentWorld(world->GetKS());
    auto material = static_cast<CZMaterial*>(framework->CreateProperty(kZClassMaterial));
    material->SetDefaultFlag(true);
    framework->AddPropertyToCurrentWorld(material);
    camera = AddCamera({0, 0, 100});
}

// ---- The contents of a scene

CZFullKS* ViewerScene::MakeState(const CZVector3& position) {
    auto state = static_cast<CZFullKS*>(framework->CreateProperty(kZClassFullKS));
    state->SetPosition(position);
    state->MarkLoaded();
    framework->AddPropertyToCurrentWorld(state);
    return state;
}

CZMaterial* ViewerScene::MakeMaterial(const CZColor& color) {
    auto material = static_cast<CZMaterial*>(framework->CreateProperty(kZClassMaterial));
    material->SetDefaultFlag(false);
    material->SetActiveColor(color);
    material->SetOutlineWidth(0);
    material->MarkLoaded();
    framework->AddPropertyToCurrentWorld(material);
    return material;
}

CZImage* ViewerScene::MakeImage(const char* name, const std::vector<CZColor>& fields) {
    constexpr int kSize = 16;
    CZBufferPtr pixels = ZAllocBuffer(kSize * kSize * 4);
    float minAlpha = 1;
    for (int i = 0; i < kSize * kSize; i++) {
        // The right half adds 1 to the index and the upper half adds 2. Pixel 131 is in row 8,
        // column 3, so it takes fields[2], the upper left. Four entries are needed.
        const CZColor& color = fields[(i / kSize >= kSize / 2) * 2 + (i % kSize >= kSize / 2)];
        // Components must lie between 0 and 1. The product is cut, not rounded: 0.5 becomes 127.
        for (int c = 0; c < 4; c++) pixels[i * 4 + c] = uint8_t(color[c] * 255);
        minAlpha = std::min(minAlpha, color.a);
    }
    const std::string address = std::string("http://localhost/") + name;
    CZTextureBuffer* buffer = framework->CreateTextureBuffer(address.c_str(), std::move(pixels), kSize, kSize,
                                                             kZPixelRGBA, minAlpha, 1);

    // The image finds the buffer by its address, as if another image had downloaded it.
    auto image = static_cast<CZImage*>(framework->CreateDataMap(kZClassImage));
    framework->AddDataMapToWorld(image, 0);
    image->SetBySource(true);
    image->SetSourcePath(address.c_str());
    image->EnsureLoaded();
    image->MarkLoaded();
    // Released only after EnsureLoaded, so that the buffer still exists when the image looks for
    // it.
    framework->ReleaseTextureBuffer(buffer);
    return image;
}

CZMeshSurface* ViewerScene::MakeQuadMesh(float width, float height) {
    auto mesh = static_cast<CZMeshSurface*>(framework->CreateDataMap(kZClassMeshSurface));
    framework->AddDataMapToWorld(mesh, 0);
    float x = width / 2, y = height / 2;
    // The corners run counterclockwise as seen from +z, which makes that side the front. A width
    // of 10 puts them at x = -5 and x = 5.
    BuildMesh(mesh, {{-x, -y, 0}, {x, -y, 0}, {x, y, 0}, {-x, y, 0}}, {{{0, 1, 2, 3}}});
    mesh->MarkLoaded();
    return mesh;
}

CZShape* ViewerScene::AddShape(CZGeometry* geometry, CZMaterial* material, const CZVector3& position) {
    auto shape = static_cast<CZShape*>(framework->CreateObject(kZClassShape));
    shape->SetKSAndGeometry(MakeState(position), geometry);
    if (material) shape->SetMaterial(material);
    shape->MarkLoaded();
    framework->AddObjectToCurrentWorld(shape);
    world->AddChild(shape);
    return shape;
}

CZShape* ViewerScene::AddQuad(const CZVector3& position, float width, float height, const CZColor& color) {
    return AddShape(MakeQuadMesh(width, height), MakeMaterial(color), position);
}

CZDirectionalLight* ViewerScene::AddLight() {
    auto light = static_cast<CZDirectionalLight*>(framework->CreateObject(kZClassDirectionalLight));
    // No orientation is set, so the light keeps its default direction.
    light->SetKS(MakeState({0, 0, 50}));
    light->SetAmbientFactor(0);
    light->MarkLoaded();
    framework->AddObjectToCurrentWorld(light);
    world->AddChild(light);
    return light;
}

CZCamera* ViewerScene::AddCamera(const CZVector3& position) {
    auto added = static_cast<CZCamera*>(framework->CreateObject(kZClassCamera));
    added->SetKinematicState(MakeState(position), false);
    added->SetOrthographic(true);
    added->SetFarDistance(1000);
    // The number of scene units that fill the height of the view: 48 units in a view 96 pixels
    // high make 2 pixels per unit.
    added->SetViewHeight(m_height);
    added->SetViewMode(kZViewByMaterial);
    // Without smoothing, colours aren't blended at edges, so tests can compare single pixels.
    added->SetAntialiasingMode(kZCameraSmoothNothing);
    added->MarkLoaded();
    framework->AddObjectToCurrentWorld(added);
    world->AddChild(added);
    return added;
}

// ---- Viewers

void ViewerScene::AddViewer(CZViewer3D* viewer) {
    framework->AddViewer(viewer);
    framework->GetViewerSet()->ShowFirstCamera(viewer);
    if (!framework->GetViewerSet()->GetActiveViewer()) framework->GetViewerSet()->SetActiveViewer(viewer);
}

CZViewer3D* ViewerScene::AddWindowlessViewer(int width, int height) {
    m_views.push_back({std::make_unique<CZViewer3D>(), nullptr});
    // The pointer refers to the viewer on the heap, so it stays valid when m_views grows.
    CZViewer3D* viewer = m_views.back().viewer.get();
    viewer->Init(true, framework);
    // EXPECT_EQ records a failure but goes on, so the viewer is added in either case.
    EXPECT_EQ(viewer->AttachWindowless(nullptr, width, height, true), kZDone);
    AddViewer(viewer);
    return viewer;
}

CZViewer3D* ViewerScene::AddWindowedViewer(int width, int height, bool hardware, int samples) {
    HWND window =
        CreateWindowExA(0, "STATIC", "", WS_POPUP, 0, 0, width, height, nullptr, nullptr, nullptr, nullptr);
    m_views.push_back({std::make_unique<CZViewer3D>(), window});
    CZViewer3D* viewer = m_views.back().viewer.get();
    viewer->Init(true, framework);
    EXPECT_EQ(viewer->AttachWindowed(nullptr, window, width, height, hardware, samples, samples), kZDone);
    AddViewer(viewer);
    return viewer;
}

void ViewerScene::RemoveViewer(CZViewer3D* viewer) {
    // The viewer must be one of this scene, as its entry holds the window to destroy.
    auto view = std::find_if(m_views.begin(), m_views.end(),
                             [viewer](const View& other) { return other.viewer.get() == viewer; });
    framework->RemoveViewer(viewer);
    // The viewer lets go of its window before that is destroyed. Erasing the entry then deletes
    // the viewer, so the caller's pointer is invalid afterwards.
    viewer->Detach();
    viewer->Release();
    if (view->window) DestroyWindow(view->window);
    m_views.erase(view);
}

CZPicture ViewerScene::Draw(CZViewer3D* viewer, int quality) {
    const uint8_t* pixels;
    int width, height, type;
    EXPECT_EQ(viewer->RenderToImage(true, quality, &pixels, &width, &height, &type), kZDone);
    CZPicture picture(width, height);
    // The first row of pixels goes to the bottom of the picture: at 64 x 48, index 0 lands at (0,
    // 47) and index 64 at (0, 46). Three bytes are read per pixel, with no padding between rows.
    for (int i = 0; i < width * height; i++, pixels += 3)
        picture.Set(i % width, height - 1 - i / width, {pixels[0], pixels[1], pixels[2]});
    return picture;
}
