// A small ray-traced scene: a ViewerScene with its own controller and suitable settings.
//
//     RTScene scene(64, 48);
//     scene.AddShining({0, 0, 0}, 10, 10, {1, 0, 0});
//     EXPECT_TRUE(IsNear(scene.Render().At(32, 24), {255, 0, 0}, 20));
#pragma once

#include "core/status.h"
#include "framework/framework.h"
#include "framework/viewer_set.h"
#include "geometry/mesh_fixture.h"
#include "image/image_buffer.h"
#include "material/material.h"
#include "raytracer/rt_controller.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/lights.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/viewer_scene.h"

class RTScene : public ViewerScene {
public:
    RTScene(int newWidth, int newHeight) : ViewerScene(float(newHeight)), width(newWidth), height(newHeight) {
        // These distances suit the small scene. In it, a directional light needs an intensity of 40.
        world->SetParamFloat(kZParamWorldSceneRadius, 0, 100);
        world->GetRenderSettings().m_renderDistance = 100;
        world->GetSamplingSettings().m_occlusionDistance = 20;
        world->GetSamplingSettings().m_defaultLightSize = 1;
        world->GetLightTracingSettings().m_enabled = false;
        world->GetToneMapSettings().m_operator = 0;
    }
    ~RTScene() { controller.Unbind(); }

    const int width;
    const int height;
    CZRTController controller;

    // Binds the controller, which then reads the world's settings.
    void Bind() {
        if (m_isBound) return;
        m_isBound = true;
        controller.Bind(framework->GetViewerSet());
        controller.SetViewProperties(width, height, camera);
    }

    // Adds a quad that emits its colour.
    CZShape* AddShining(const CZVector3& position, float quadWidth, float quadHeight, const CZColor& color) {
        CZShape* quad = AddQuad(position, quadWidth, quadHeight, color);
        quad->GetMaterial()->SetLuminosity(1);
        return quad;
    }
    CZShape* AddBox(const CZVector3& corner, const CZVector3& size, const CZColor& color) {
        auto mesh = static_cast<CZMeshSurface*>(framework->CreateDataMap(kZClassMeshSurface));
        framework->AddDataMapToWorld(mesh, 0);
        std::vector<CZVector3> corners = kCubeCorners;
        for (CZVector3& point : corners) point = ZMultiplyEach(point, size);
        BuildMesh(mesh, corners, kCubeFaces);
        mesh->SetNormalMode(kZNormalsFaceted);
        mesh->MarkLoaded();
        return AddShape(mesh, MakeMaterial(color), corner);
    }
    CZDirectionalLight* AddSun(float intensity = 40) {
        CZDirectionalLight* light = AddLight();
        light->SetIntensity(intensity);
        return light;
    }
    // The larger x, the more the light comes from the side.
    static void TurnSun(CZDirectionalLight* sun, float x) {
        CZOrientation orientation;
        orientation.PointAxisAt(2, {x, 0.3f, 1});
        sun->GetKS()->SetOrientation(orientation);
    }

    // Places the camera at one point and aims it at another, with perspective.
    void LookFrom(const CZVector3& eye, const CZVector3& at) {
        CZVector3 right, up, back;
        back.SetNormalized(eye - at);
        right.SetCross(std::abs(back.z) < 0.99f ? CZVector3(0, 0, 1) : CZVector3(0, 1, 0), back);
        right.Normalize();
        up.SetCross(back, right);
        camera->SetOrthographic(false);
        camera->SetFieldOfView(0.8f);
        camera->GetKS()->SetPosition(eye);
        camera->GetKS()->SetOrientation(CZOrientation::FromAxes(right, up, back));
    }

    // Detects the changes of the scene and starts a render, over a background picture if one is given.
    int Start(unsigned budget = 0xFFFFFFFF, const uint8_t* background = nullptr) {
        Bind();
        controller.SyncWithScene(&imageDiscarded);
        controller.RequestRestart();
        return controller.StartRender(budget, background);
    }
    CZPicture Render(const uint8_t* background = nullptr) {
        int status = Start(0xFFFFFFFF, background);
        for (int i = 0; i < 1000 && status == kZMoreWork; i++) status = controller.ContinueRender(0xFFFFFFFF);
        EXPECT_EQ(status, kZDone);
        return GetPicture();
    }
    // Renders the present scene with a new controller.
    CZPicture RenderAnew() {
        CZRTController fresh;
        fresh.Bind(framework->GetViewerSet());
        fresh.SetViewProperties(width, height, camera);
        bool isDiscarded;
        fresh.SyncWithScene(&isDiscarded);
        fresh.RequestRestart();
        EXPECT_EQ(fresh.StartRender(0xFFFFFFFF, nullptr), kZDone);
        return ToPicture(*fresh.GetImage(), true);
    }
    CZPicture GetPicture() const { return ToPicture(*controller.GetImage(), true); }

    static CZPicture ToPicture(const CZImageBuffer& image, bool bottomUp) {
        CZPicture picture(image.GetWidth(), image.GetHeight());
        const uint8_t* pixel = image.GetPixels();
        for (int i = 0; i < image.GetWidth() * image.GetHeight(); i++, pixel += 3) {
            const int row = i / image.GetWidth();
            picture.Set(i % image.GetWidth(), bottomUp ? image.GetHeight() - 1 - row : row,
                        {pixel[0], pixel[1], pixel[2]});
        }
        return picture;
    }

    bool imageDiscarded = false;

private:
    bool m_isBound = false;
};
