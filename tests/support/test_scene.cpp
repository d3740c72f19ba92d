/*
 * Builds a scene of shapes and lights on a framework stub and draws it in one call. AddShape and
 * AddLight give their entities a kinematic state and remember them in lists, which Draw walks
 * through. Draw sets up the camera, then the lights, draws opaque shapes before transparent ones,
 * restores the port's state and reads the picture back. The camera's display settings carry the
 * options to the shapes.
 */
#include "support/test_scene.h"

#include "geometry/mesh_surface.h"
#include "material/material.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/light_source_info.h"
#include "scene/lights.h"
#include "scene/shape.h"
#include "scene/shape_shader.h"

namespace {

constexpr float kOpaque = 0.01f;  // shapes with a lower transparency count as opaque

}  // namespace

CZTestScene::CZTestScene() {
    framework.AddWorld();
    camera = framework.Make<CZCamera>();
    camera->SetKinematicState(framework.Make<CZFullKS>(), false);
    camera->SetOrthographic(false);
    camera->SetFieldOfView(0.6f);
    framework.activeCamera = framework.renderingCamera = camera;
    defaultMaterial = framework.Make<CZMaterial>();
    LookFrom({0, 0, 10});
}

CZShape* CZTestScene::AddShape(CZMeshSurface* mesh, const CZVector3& position) {
    CZShape* shape = framework.Make<CZShape>();
    shape->SetKSAndGeometry(framework.Make<CZFullKS>(), mesh);
    shape->SetMaterial(framework.Make<CZMaterial>());
    shape->GetKS()->SetPosition(position);
    m_shapes.push_back(shape);
    return shape;
}

void CZTestScene::AddLight(CZLight* light, const CZVector3& position, const CZVector3& towards) {
    CZOrientation orientation;
    // The axis points from the target back to the light: from (0, 0, 10) towards the origin it is
    // +z, so the light falls along -z.
    orientation.PointAxisAt(2, position - towards);  // lights shine along the negative z axis
    light->SetKS(framework.Make<CZFullKS>());
    light->GetKS()->SetPosition(position);
    light->GetKS()->SetOrientation(orientation);
    m_lights.push_back(light);
}

void CZTestScene::LookFrom(const CZVector3& position) {
    CZOrientation orientation;
    // The vector from the origin to the camera is the position itself, so the camera's z axis
    // points away from the origin. A position at the origin would give no direction.
    orientation.PointAxisAt(2, position);
    camera->GetKS()->SetPosition(position);
    camera->GetKS()->SetOrientation(orientation);
}

void CZTestScene::ReleaseShaders() {
    for (CZShape* shape : m_shapes) shape->ReleaseShader();
}

CZPicture CZTestScene::Draw(CZTestPort& port, int viewMode) {
    port->MakeCurrent();
    camera->SetViewMode(viewMode);
    CZCameraOptions& options = *camera->GetDisplaySettings();
    options.camera = camera;
    options.defaultMaterial = defaultMaterial;
    options.worldViewMode = kZViewShaded;

    // Set up the camera and the lights.
    camera->ApplyProjection(port.Get(), true);
    port->LoadIdentity();
    camera->ApplyViewRotation(port.Get());
    port->PushMatrix();
    std::vector<CZLightSourceInfo> lights;
    for (CZLight* light : m_lights) {
        if (!onlyLight || onlyLight == light) lights.emplace_back().SetFromLight(light, camera);
    }
    port->SetLightCount(int(lights.size()));
    for (size_t i = 0; i < lights.size(); i++) {
        CZPortLight record;
        lights[i].GetRenderRecord(&record);
        port->SetLight(int(i), record);
    }
    port->EnableLights();
    options.lights = lights.data();
    options.lightCount = options.lightCandidates = int(lights.size());
    port->SetClearColor(background.r, background.g, background.b);
    port->Clear(port->GetAntialiasMode() == kZAntialiasOffscreen ? kZOffscreenMultisample : kZOffscreenNone,
                true);

    // Draws either the opaque or the transparent shapes.
    auto draw = [&](bool opaque, int edgeSubPass) {
        options.edgeSubPass = edgeSubPass;
        for (CZShape* shape : m_shapes) {
            float transparency = shape->GetEffectiveTransparency();
            // A transparency of 0.005 passes when opaque is true, and 0.5 when it is false, so a
            // shape is drawn in just one of the two groups.
            if ((transparency < kOpaque) != opaque) continue;
            int style =
                ZResolveDrawStyle(viewMode, options.worldViewMode, shape->GetMaterial()->GetLightingModel());
            bool isLit = style == kZViewShaded || (style == kZViewToon && port->UsesShaderPipeline());
            // Lighting is set anew for every shape, since the style depends on its material. Toon
            // shapes are lit only where shaders are used.
            port->SetLighting(isLit && !lights.empty());
            shape->GetKS()->PushTransform(port.Get());
            shape->GetMaterial()->SetupGL(port.Get(), transparency);
            shape->Draw(options, port.Get());
            shape->GetKS()->PopTransform(port.Get());
        }
        port->SetLighting(false);
    };
    // Opaque shapes fill the depth buffer first. Depth writes are then off, so what follows can be
    // hidden by opaque shapes, but transparent shapes don't hide one another. Within a pass,
    // shapes keep the order in which they were added.
    draw(true, 0);
    port->DisableDepthWrite();
    draw(true, 1);
    port->SetTransparency(true);
    draw(false, 0);
    draw(false, 1);
    port->SetTransparency(false);
    port->EnableDepthWrite();

    // Undoes the setup above for the next frame. PopMatrix balances the PushMatrix after the view
    // rotation.
    port->UnbindAllTextures();
    port->PopMatrix();
    port->DisableLights();
    port->SetLightCount(0);
    port->EndFrame(false);
    camera->RestoreProjection(port.Get());
    return CZPicture::FromPort(port.Get());
}
