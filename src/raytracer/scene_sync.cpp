// What has changed in the scene since a render took it over, and what has to be done again for it.
//
// With smart updates, objects that come or go and materials that change concern only the tiles that show
// them; the rest of the picture stays as it is. A moved camera, object or light concerns the whole picture.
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
    bool changed = ReadSettingsFromWorld();
    changed |= CheckView(imageDiscarded);
    if (!GetWorld()) return changed;
    changed |= CheckObjectSet(imageDiscarded);
    changed |= CheckMovedObjects();
    changed |= CheckShadows();
    changed |= CheckLights();
    changed |= CheckMaterials(imageDiscarded);
    return changed;
}

// ---- The view

bool CZRTController::CheckView(bool* imageDiscarded) {
    const CZCamera* camera = GetCamera();
    if (!camera || !camera->GetKS()) return false;
    const CZColor& background = camera->GetBackgroundColor();
    if (m_viewSeen.camera == camera->GetProjectionChangeCount() &&
        m_viewSeen.pose == camera->GetKS()->GetChangeCount() &&
        m_viewSeen.background.Equals({background.r, background.g, background.b}))
        return false;
    ApplyQualityMode();
    InvalidateRender(true);
    TakeViewSnapshot();
    MarkViewWork();
    m_redo.toneMapData = true;
    *imageDiscarded = true;
    return true;
}

void CZRTController::MarkViewWork() {
    m_redo.lights = m_redo.mainSamples = m_redo.aaSelection = m_redo.aaSamples = true;
    m_redo.shading = m_redo.directLight = false;
    m_mainChanges = m_aaChanges = {};
}

void CZRTController::TakeViewSnapshot() {
    CZCamera* camera = GetCamera();
    if (!camera || !camera->GetKS()) return;
    const CZRect viewport(0, 0, m_width, m_height);
    if (!viewport.IsEmpty()) m_viewProjection = camera->GetViewProjection(viewport);
    UpdateRenderBox();

    const CZColor& background = camera->GetBackgroundColor();
    auto toLinear = [](float value) { return std::pow(std::max(value, 0.0f), 2.2f); };
    m_background = {toLinear(background.r), toLinear(background.g), toLinear(background.b)};
    m_viewSeen = {camera->GetProjectionChangeCount(),
                  camera->GetKS()->GetChangeCount(),
                  {background.r, background.g, background.b}};
}

// The whole picture, or what the camera's clip box covers of it.
void CZRTController::UpdateRenderBox() {
    if (m_width <= 0 || m_height <= 0) return;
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
    if (box == m_tiles.GetBox() && m_film.GetWidth() == m_width && m_film.GetHeight() == m_height) return;
    m_film.Resize(m_width, m_height, box.x0 % kZRTTileSize, box.y0 % kZRTTileSize);
    m_tiles.Build(box);
}

void CZRTController::SetImageSize(int width, int height) {
    if (!GetCamera() || (width == m_width && height == m_height)) return;
    InvalidateRender(true);
    m_width = width;
    m_height = height;
    m_image.Clear();
    if (width <= 0 || height <= 0 || int64_t(width) * height > kZMostPixels) return;
    const size_t size = size_t(width) * height * 3;
    uint8_t* pixels = nullptr;
    ZAllocBuffer(&pixels, size);
    std::fill_n(pixels, size, uint8_t(0));
    m_image.SetPixels(pixels, width, height, kZPixelRGB);

    TakeViewSnapshot();
    MarkViewWork();
    m_redo.lightCache = m_redo.toneMapData = true;
}

void CZRTController::SetCamera(CZCamera* camera) {
    if (camera == GetCamera()) return;
    InvalidateRender(true);
    m_camera.SetEntity(camera);
    if (!camera) return;
    camera->SetRayTracingProgress(0);
    TakeViewSnapshot();
    MarkViewWork();
    m_redo.toneMapData = true;
}

// ---- Objects that come and go

bool CZRTController::CheckObjectSet(bool* imageDiscarded) {
    if (!m_copy.HasOtherObjects()) return false;
    InvalidateRender(false);

    // Keep the rest of the picture when it shows all that was there.
    m_mainChanges.objects = m_mainSamplesComplete && (!m_redo.mainSamples || m_mainChanges.objects);
    m_aaChanges.objects = m_renderComplete && (!m_redo.aaSamples || m_aaChanges.objects);
    if (!m_mainChanges.objects) {
        m_mainChanges.materials = false;
        *imageDiscarded = true;
    }
    if (!m_aaChanges.objects) m_aaChanges.materials = false;
    m_imageValid = false;

    if (m_settings.smartUpdate && (m_mainChanges.objects || m_aaChanges.objects)) {
        UpdateShapeList();
    } else {
        m_copy.RebuildShapes();
        m_posesUnrecorded = m_materialsUnrecorded = true;
        m_redo.lightCache = m_redo.toneMapData = true;
    }
    m_copy.RebuildMeshes();
    m_redo.scene = false;
    m_redo.sceneTree = m_redo.meshTrees = m_redo.lights = true;
    m_redo.mainSamples = m_redo.aaSelection = m_redo.aaSamples = true;
    if (GetWorld()->GetRenderSettings().m_objectLighting) m_redo.directLight = true;
    return true;
}

void CZRTController::UpdateShapeList() {
    std::vector<int> map;
    int firstAdded = 0;
    m_copy.UpdateShapes(&map, &firstAdded);
    if (std::count(map.begin(), map.end(), -1) > 0) RemapPixelHits(map);
    for (int i = firstAdded; i < int(m_copy.GetShapes().size()); i++)
        MarkTilesOfShape(*m_copy.GetShapes()[i]);
}

// Gives the hits of the last render the shapes' new places. A tile that saw a shape that is gone starts anew.
void CZRTController::RemapPixelHits(const std::vector<int>& map) {
    auto remap = [&](CZRTPixelHit* hit) {
        bool kept = true;
        for (int* shape : {&hit->shape, &hit->reflectionShape, &hit->transmissionShape}) {
            if (*shape < 0) continue;
            *shape = *shape < int(map.size()) ? map[*shape] : -1;
            kept &= *shape >= 0;
        }
        return kept;
    };
    for (int t = 0; t < m_tiles.GetCount(); t++) {
        const CZRTTileRef tile = m_tiles.GetTile(t);
        bool kept = true;
        for (int i = 0; i < tile.GetPixelCount(); i++) kept &= remap(&tile.hits[i]);
        for (CZRTPixelHit& hit : tile.aa->samples) kept &= remap(&hit);
        if (kept) continue;
        std::fill_n(tile.hits, kZRTTilePixels, CZRTPixelHit());
        *tile.aa = {};
        *tile.flags |= kZTileTraceMain | kZTileTraceAA;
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
        // What reaches behind the camera can be anywhere.
        if (!ZProjectToScreen(corner, viewport, m_viewProjection, &onScreen))
            return m_tiles.MarkPixels(0, 0, m_width, m_height, kZTileTraceMain | kZTileTraceAA);
    }
    if (ZProjectBoxToScreenRect(box, shape.GetObject()->GetKS(), viewport, m_viewProjection, &min, &max))
        m_tiles.MarkPixels(int(min.x), int(min.y), int(max.x), int(max.y), kZTileTraceMain | kZTileTraceAA);
}

// ---- Objects that move

bool CZRTController::CollectMovedObjects(CZObjectPtrFArray* objects) const {
    objects->RemoveAll();
    if (m_redo.scene || m_posesUnrecorded) return false;
    for (const auto& shape : m_copy.GetShapes()) {
        CZShape* object = shape->GetObject();
        if (object && object->GetKS() && object->GetKS()->GetChangeCount() != shape->poseCount)
            objects->Add(object);
    }
    return objects->GetCount() > 0;
}

bool CZRTController::CheckMovedObjects() {
    if (m_redo.scene || m_posesUnrecorded) return false;
    CZObjectPtrFArray moved;
    CollectMovedObjects(&moved);
    const bool reshaped = m_copy.HasOtherMeshes();
    if (moved.GetCount() == 0 && !reshaped) return false;
    ApplyQualityMode();
    InvalidateRender(true);
    m_redo.lightCache = m_redo.toneMapData = m_redo.sceneTree = true;
    m_redo.mainSamples = m_redo.aaSelection = m_redo.aaSamples = true;
    if (reshaped) m_redo.meshTrees = true;
    m_redo.shading = m_redo.directLight = false;
    m_mainChanges = m_aaChanges = {};
    return true;
}

// ---- Shadows and lights

bool CZRTController::CheckShadows() {
    if (m_redo.scene || !m_copy.TakeOtherShadows()) return false;
    InvalidateRender(false);
    m_redo.sceneTree = m_redo.directLight = m_redo.shading = true;
    m_redo.aaSelection = m_redo.aaSamples = true;  // shadows have other edges
    return true;
}

bool CZRTController::CheckLights() {
    CZRTEnvironmentSettings& sky = GetWorld()->GetEnvironmentSettings();
    const bool skyChanged =
        sky.m_enabled != m_sunSky.IsOn() || (sky.m_enabled && sky.m_changeCount != m_sunSky.GetChangeCount());
    if (skyChanged) m_sunSky.ReadFromWorld(GetWorld());

    // Where all that depends on the lights is to be done again, a difference would change nothing.
    const bool isMarked =
        m_redo.lights && m_redo.lightCache && m_redo.toneMapData && m_redo.shading && m_redo.directLight;
    bool moved = false, changed = false;
    if (!isMarked) {
        moved = m_copy.HasOtherLights(m_sunSky);
        for (const auto& light : m_copy.GetLights()) {
            if (moved) break;
            moved |= light->HasMoved();
            changed |= light->HasChanged();
        }
    }
    if (!skyChanged && !moved && !changed) return false;
    ApplyQualityMode();
    InvalidateRender(false);
    m_redo.lights = m_redo.lightCache = m_redo.toneMapData = m_redo.shading = true;
    if (moved) m_redo.directLight = m_redo.aaSelection = m_redo.aaSamples = true;  // shadows have other edges
    m_imageValid = false;
    return true;
}

// ---- Materials

bool CZRTController::CheckMaterials(bool* imageDiscarded) {
    if (m_redo.scene) return false;
    m_copy.RefreshMaterials();
    if (m_materialsUnrecorded) return false;
    std::vector<bool> changed(m_copy.GetShapes().size());
    for (size_t i = 0; i < changed.size(); i++) changed[i] = m_copy.HasOtherLook(*m_copy.GetShapes()[i]);
    if (std::find(changed.begin(), changed.end(), true) == changed.end()) return false;

    InvalidateRender(false);
    m_mainChanges.materials = m_mainSamplesComplete && (!m_redo.mainSamples || m_mainChanges.objects);
    m_aaChanges.materials = m_renderComplete && (!m_redo.aaSamples || m_aaChanges.objects);
    if (!m_mainChanges.materials) {
        // No tile is marked, so samples that are kept are shaded again everywhere.
        *imageDiscarded = true;
        m_redo.shading = true;
    }
    m_imageValid = false;
    if (!m_settings.smartUpdate)
        m_redo.lightCache = m_redo.toneMapData = true;
    else if (m_mainChanges.materials || m_aaChanges.materials)
        MarkTilesOfShapes(changed);
    return true;
}

void CZRTController::MarkTilesOfShapes(const std::vector<bool>& shapes) {
    auto sees = [&](const CZRTPixelHit& hit) {
        for (int shape : {hit.shape, hit.reflectionShape, hit.transmissionShape})
            if (shape >= 0 && shape < int(shapes.size()) && shapes[shape]) return true;
        return false;
    };
    for (int t = 0; t < m_tiles.GetCount(); t++) {
        const CZRTTileRef tile = m_tiles.GetTile(t);
        if (std::any_of(tile.hits, tile.hits + tile.GetPixelCount(), sees) ||
            std::any_of(tile.aa->samples.begin(), tile.aa->samples.end(), sees))
            *tile.flags |= kZTileShade;
    }
}
