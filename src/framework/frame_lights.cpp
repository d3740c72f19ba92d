#include "framework/frame_lights.h"

#include <algorithm>
#include <cmath>

#include "core/box.h"
#include "core/light_color.h"
#include "framework/object_passes.h"
#include "framework/viewer_set.h"
#include "geometry/geometry.h"
#include "material/material.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/light_source_info.h"
#include "scene/lights.h"
#include "scene/shape.h"
#include "scene/world.h"

namespace {

constexpr float kMinLightIntensity = 0.0001f;
// Enough to light the wall from a lamp that hangs a little off it, but not the other side of the wall.
constexpr float kSetback = 1.2f;
constexpr unsigned kEmitterAccess = kZGeomReadPositions | kZGeomReadFaceNormals | kZGeomReadTopology;

// The colour of the daylight that comes in through an opening.
CZColor GetSkyColor(const CZRTEnvironmentSettings& settings) {
    float skyShare = settings.m_skyIntensity * 0.001f;
    float sunShare = settings.m_sunIntensity * 0.001f * std::cos(settings.m_sunElevation * kZPi / 180);
    CZColor color(0, 0, 0, 1);
    float* channels[] = {&color.r, &color.g, &color.b};
    for (int i = 0; i < 3; ++i) {
        float sky = (settings.m_skyColor[i] + settings.m_horizonColor[i]) * skyShare / 2;
        float sun = settings.m_sunColor[i] * sunShare + sky;
        float ground = std::pow(ZGetAlbedo(settings.m_groundColor[i]), 2.2f);
        *channels[i] = (ground * sun + sky) * 0.5f;
    }
    return color;
}

}  // namespace

bool ZViewModeUsesLights(const CZCameraOptions& options) {
    if (options.passIndex != 0) return false;
    const int mode = ZGetDrawnViewMode(options);
    return mode == kZViewByMaterial || mode == kZViewShaded || mode == kZViewToon;
}

CZFrameLights::CZFrameLights() : m_lights(kZMaxViewerLights) {}

CZFrameLights::~CZFrameLights() = default;

void CZFrameLights::CollectLights(const CZViewerSet& viewerSet, CZCameraOptions* options) {
    m_count = 0;
    auto isFull = [this] { return m_count == kZMaxViewerLights; };

    for (CZObject* object : viewerSet.GetLights()) {
        if (isFull()) break;
        auto light = static_cast<CZLight*>(object);
        if (light->IsOn() && light->GetIntensity() >= kMinLightIntensity)
            m_lights[m_count++].SetFromLight(light, options->camera);
    }

    // Collect emissive shapes first, then openings to the sky.
    auto collect = [&](const std::vector<CZShape*>& shapes, auto fill) {
        for (CZShape* shape : shapes) {
            if (isFull()) break;
            CZGeometry* geometry = shape->GetGeometry();
            const CZMaterial* material = shape->GetMaterial();
            if (!geometry || !geometry->IsKindOf(kZClassMeshSurface)) continue;
            if (!material || !material->IsEmitterOn() || !material->GetEmitterState()) continue;
            CZGeometryAccess access(geometry, kEmitterAccess);
            shape->UpdateEmission();
            fill(&m_lights[m_count++], shape);
        }
    };
    collect(viewerSet.GetEmitterShapes(), [options](CZLightSourceInfo* light, CZShape* shape) {
        light->SetFromEmissiveShape(shape, options->camera);
        // Lampshades, and globes with a hole for the socket, shine to all sides.
        if (!shape->FacesOneSide()) {
            light->positional = true;
            light->spot = false;
        }
        // Bowls and metal pendants shine from right behind themselves, to light what they are mounted on,
        // too. All others shine from their middle: their origin can be at their foot or, if they are
        // imported, far from them.
        CZBox3D middle;
        middle.SetScaledAboutCenter(*shape->GetLocalBBoxRef(), -0.2f);
        if (light->spot && !shape->IsPlanarEmitter()) {
            light->worldPosition = shape->GetEmitterCenter() -
                                   light->worldDirection * (kSetback * shape->GetDepthBehindCenter());
        } else if (!middle.Contains({})) {
            light->worldPosition = shape->GetEmitterCenter();
        }
        light->PlaceFor(options->camera);
    });
    if (CZWorld* world = viewerSet.GetCurrentWorld(); world && !viewerSet.GetPortalShapes().empty()) {
        CZColor color = GetSkyColor(world->GetEnvironmentSettings());
        float distance = std::max(world->GetSceneRadius(), 1.0f);
        float weight = 1 / (distance * distance);
        collect(viewerSet.GetPortalShapes(), [&](CZLightSourceInfo* light, CZShape* shape) {
            light->SetFromEmitterSample(shape, options->camera, weight, color);
        });
    }

    options->lightCandidates = int(viewerSet.GetLights().size() + viewerSet.GetEmitterShapes().size() +
                                   viewerSet.GetPortalShapes().size());
    options->lights = m_lights.data();
    options->lightCount = m_count;
}

void CZFrameLights::SendLights(IZGraphPort3D* port) const {
    int count = std::min(m_count, port->GetLightLimit());
    port->SetLightCount(count);
    for (int i = 0; i < count; ++i) {
        CZPortLight light;
        m_lights[i].GetRenderRecord(&light);
        port->SetLight(i, light);
    }
    port->EnableLights();
}
