// Detects changes to the scene since a render copied it, and marks the results that they make stale.
//
// With smart updates, added and removed objects and changed materials only affect the tiles that show them. A
// moved camera, object or light affects the whole picture.
#include <algorithm>
#include <cmath>

#include "geometry/mesh_surface.h"
#include "material/material.h"
#include "raytracer/rt_controller.h"
#include "raytracer/scene_source.h"
#include "scene/camera.h"
#include "scene/clip_box.h"
#include "scene/full_ks.h"
#include "scene/shape.h"
#include "scene/world.h"

bool CZRTController::SyncWithScene(bool* imageDiscarded) {
    *imageDiscarded = false;
    if (!m_scene) return false;
    const CZTimeStamp start = CZTimeStamp::Now();
    bool changed = ReadSettingsFromWorld();
    changed |= CheckView(imageDiscarded);
    if (GetWorld()) {
        changed |= CheckObjectSet(imageDiscarded);
        changed |= CheckMovedObjects();
        changed |= CheckShadows();
        changed |= CheckLights();
        changed |= CheckMaterials(imageDiscarded);
    }
    m_stats.changeDetectionTime += start.GetAgeMs();
    return changed;
}

// ---- The view

bool CZRTController::CheckView(bool* imageDiscarded) {
    CZCamera* camera = GetCamera();
    if (!camera || !camera->GetKS()) return false;
    // The camera only counts a change of its lens when it updates the projection.
    const CZRect viewport(0, 0, m_width, m_height);
    if (!viewport.IsEmpty()) camera->GetViewProjection(viewport);
    const CZColor& background = camera->GetBackgroundColor();
    if (m_viewSeen.camera == camera->GetProjectionChangeCount() &&
        m_viewSeen.pose == camera->GetKS()->GetChangeCount() &&
        m_viewSeen.background.Equals({background.r, background.g, background.b}) &&
        (!m_image.GetPixels() || GetRenderBox() == m_tiles.GetBox()))
        return false;
    ApplyQualityMode();
    InvalidateRender();
    TakeView();
    *imageDiscarded = true;
    return true;
}

void CZRTController::TakeView() {
    m_stale.MarkHits();
    m_stale.lights = m_stale.brightness = true;
    CZCamera* camera = GetCamera();
    if (!camera || !camera->GetKS()) return;
    const CZRect viewport(0, 0, m_width, m_height);
    if (!viewport.IsEmpty()) m_viewProjection = camera->GetViewProjection(viewport);
    UpdateRenderBox();

    auto toLinear = [](float value) { return std::pow(std::max(value, 0.0f), 2.2f); };
    const CZColor drawn = camera->GetDrawnBackground();
    m_background = {toLinear(drawn.r), toLinear(drawn.g), toLinear(drawn.b)};
    const CZColor& background = camera->GetBackgroundColor();
    m_viewSeen = {camera->GetProjectionChangeCount(),
                  camera->GetKS()->GetChangeCount(),
                  {background.r, background.g, background.b}};
}

// The whole picture, or the part covered by the camera's clip box.
CZRTPixelBox CZRTController::GetRenderBox() const {
    CZRTPixelBox box{0, m_width - 1, 0, m_height - 1};
    CZCamera* camera = GetCamera();
    if (CZClipBox* clipBox = camera->GetClipBox()) {
        const CZRect viewport(0, 0, m_width, m_height);
        CZRect rect;
        clipBox->ComputeScreenRect(viewport, camera);
        clipBox->GetScreenRect(&rect);
        box.x0 = std::clamp(rect.x, 0, m_width - 1);
        box.x1 = std::clamp(rect.GetRight(), box.x0, m_width - 1);
        box.y0 = std::clamp(rect.y, 0, m_height - 1);
        box.y1 = std::clamp(rect.GetTop(), box.y0, m_height - 1);
    }
    return box;
}

void CZRTController::UpdateRenderBox() {
    if (!m_image.GetPixels()) return;
    const CZRTPixelBox box = GetRenderBox();
    if (box == m_tiles.GetBox() && m_film.GetWidth() == m_width && m_film.GetHeight() == m_height) return;
    m_film.Resize(m_width, m_height, box.x0 % kZRTTileSize, box.y0 % kZRTTileSize);
    m_tiles.Build(box);
}

void CZRTController::SetImageSize(int width, int height) {
    if (!GetCamera() || (width == m_width && height == m_height)) return;
    InvalidateRender();
    m_width = width;
    m_height = height;
    m_image.Clear();
    m_stale.MarkHits();
    if (width <= 0 || height <= 0 || int64_t(width) * height > kZMostPixels) return;
    const size_t size = size_t(width) * height * 3;
    CZBufferPtr black = ZAllocBuffer(size);
    std::fill_n(black.get(), size, uint8_t(0));
    m_image.SetPixels(std::move(black), width, height, kZPixelRGB);

    TakeView();
    m_stale.lightCache = true;
}

void CZRTController::SetCamera(CZCamera* camera) {
    if (camera == GetCamera()) return;
    InvalidateRender();
    m_camera.SetEntity(camera);
    if (!camera) return;
    camera->SetRayTracingProgress(0);
    TakeView();
}

// ---- Added and removed objects

bool CZRTController::CheckObjectSet(bool* imageDiscarded) {
    if (!m_copy.HasOtherObjects()) return false;
    InvalidateRender();

    // Keep the rest of the picture, with its indirect light.
    if (m_settings.smartUpdate && m_stale.HasPicture()) {
        UpdateShapeList();
        if (GetWorld()->GetRenderSettings().m_objectLighting) m_stale.MarkShadows();
    } else {
        m_copy.RebuildShapes();
        m_stale.MarkHits();
        m_stale.lightCache = true;
        *imageDiscarded = true;
    }
    m_copy.RebuildMeshes();
    m_stale.shapes = false;
    m_stale.sceneTree = m_stale.meshTrees = m_stale.lights = true;
    return true;
}

void CZRTController::UpdateShapeList() {
    std::vector<int> map;
    int firstAdded = 0;
    m_copy.UpdateShapes(&map, &firstAdded);
    RemapPixelHits(map, firstAdded < int(m_copy.GetShapes().size()));
    for (int i = firstAdded; i < int(m_copy.GetShapes().size()); i++)
        MarkTilesOfShape(*m_copy.GetShapes()[i]);
}

// Updates the shape indices in the hits of the last render. Tiles that show a removed shape start again. New
// shapes may hide others in reflections or behind glass, so the shapes stored for these are dropped.
void CZRTController::RemapPixelHits(const std::vector<int>& map, bool hasNewShapes) {
    auto remap = [&](CZRTPixelHit* hit) {
        bool kept = true;
        for (int* shape : {&hit->shape, &hit->reflectionShape, &hit->transmissionShape}) {
            if (*shape < 0) continue;
            *shape = *shape < int(map.size()) ? map[*shape] : -1;
            kept &= *shape >= 0;
        }
        if (hasNewShapes) hit->reflectionShape = hit->transmissionShape = -1;
        return kept;
    };
    for (int t = 0; t < m_tiles.GetCount(); t++) {
        const CZRTTileRef tile = m_tiles.GetTile(t);
        bool kept = true;
        for (int i = 0; i < tile.GetPixelCount(); i++) kept &= remap(&tile.hits[i]);
        for (CZRTPixelHit& hit : tile.aa->samples) kept &= remap(&hit);
        if (!kept) m_stale.MarkTile(t);
    }
}

void CZRTController::MarkTilesOfShape(const CZRTShape& shape) {
    CZBox3D box;
    shape.GetObject()->GetLocalBBox(kZBoxAll, &box);
    CZVector3 min, max;
    const CZRect viewport(0, 0, m_width, m_height);
    CZVector3 corners[8], onScreen;
    box.GetCorners(corners);
    for (CZVector3& corner : corners) {
        shape.GetObject()->GetKS()->TransformPointInPlace(&corner);
        // A shape that reaches behind the camera may be anywhere on the screen.
        if (!ZProjectToScreen(corner, viewport, m_viewProjection, &onScreen))
            return m_stale.MarkPixels(0, 0, m_width, m_height);
    }
    // Samples lie up to half a pixel from the corner of their pixel.
    if (ZProjectBoxToScreenRect(box, shape.GetObject()->GetKS(), viewport, m_viewProjection, &min, &max))
        m_stale.MarkPixels(int(min.x) - 1, int(min.y) - 1, int(max.x) + 1, int(max.y) + 1);
}

// ---- Moved objects

bool CZRTController::CollectMovedObjects(CZObjectPtrFArray* objects) const {
    objects->RemoveAll();
    if (m_stale.shapes) return false;
    for (const auto& shape : m_copy.GetShapes()) {
        CZShape* object = shape->GetObject();
        if (object && object->GetKS() && object->GetKS()->GetChangeCount() != shape->poseCount)
            objects->Add(object);
    }
    return objects->GetCount() > 0;
}

bool CZRTController::CheckMovedObjects() {
    if (m_stale.shapes) return false;
    CZObjectPtrFArray moved;
    CollectMovedObjects(&moved);
    const bool reshaped = m_copy.HasChangedMeshes();
    if (moved.GetCount() == 0 && !reshaped) return false;
    ApplyQualityMode();
    InvalidateRender();
    m_stale.MarkHits();
    m_stale.lightCache = m_stale.sceneTree = true;
    if (reshaped) m_stale.meshTrees = true;
    return true;
}

// ---- Shadows and lights

bool CZRTController::CheckShadows() {
    if (m_stale.shapes || !m_copy.UpdateShadowCasters()) return false;
    InvalidateRender();
    m_stale.MarkShadows();
    m_stale.sceneTree = true;
    return true;
}

bool CZRTController::CheckLights() {
    CZRTEnvironmentSettings& sky = GetWorld()->GetEnvironmentSettings();
    const bool skyChanged =
        sky.m_enabled != m_sunSky.IsOn() || (sky.m_enabled && sky.m_changeCount != m_sunSky.GetChangeCount());
    if (skyChanged) m_sunSky.ReadFromWorld(GetWorld());

    // If the lights are stale anyway, the next render reads their present state.
    const bool areTaken = m_stale.lights && m_stale.lightCache;
    if (!skyChanged && (areTaken || !m_copy.HaveLightsChanged(m_sunSky))) return false;
    ApplyQualityMode();
    InvalidateRender();
    m_stale.lights = m_stale.lightCache = true;
    return true;
}

// ---- Materials

bool CZRTController::CheckMaterials(bool* imageDiscarded) {
    if (m_stale.shapes) return false;
    m_copy.RefreshMaterials();
    const std::vector<bool> changed = m_copy.FindChangedLooks();
    if (std::find(changed.begin(), changed.end(), true) == changed.end()) return false;
    InvalidateRender();
    MarkTilesOfShapes(changed);
    *imageDiscarded |= !m_stale.HasPicture();
    return true;
}

// Marks the tiles that show one of the shapes, even in a reflection or through a transparent surface. A hit
// stores only the first shape that is reflected and the first one behind the surface. If these may show
// others in turn, their tiles are marked, too.
void CZRTController::MarkTilesOfShapes(const std::vector<bool>& shapes) {
    std::vector<bool> behind = shapes;
    for (size_t i = 0; i < behind.size(); i++)
        if (m_copy.GetShapes()[i]->ShowsOthers()) behind[i] = true;
    auto shows = [&](const CZRTPixelHit& hit) {
        return (hit.shape >= 0 && shapes[hit.shape]) ||
               (hit.reflectionShape >= 0 && behind[hit.reflectionShape]) ||
               (hit.transmissionShape >= 0 && behind[hit.transmissionShape]);
    };
    for (int t = 0; t < m_tiles.GetCount(); t++) {
        const CZRTTileRef tile = m_tiles.GetTile(t);
        if (std::any_of(tile.hits, tile.hits + tile.GetPixelCount(), shows) ||
            std::any_of(tile.aa->samples.begin(), tile.aa->samples.end(), shows))
            m_stale.MarkColors(t);
    }
}
