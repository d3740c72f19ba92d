// One frame of a 3D viewer: who asks for it, its fixed order of steps, its lights, and pictures of it.
#include <algorithm>
#include <cmath>
#include <utility>

#include "core/light_color.h"
#include "core/rect.h"
#include "core/status.h"
#include "entity/entity_address.h"
#include "entity/page_host.h"
#include "framework/framework.h"
#include "framework/framework_mgr.h"
#include "framework/processor_graph.h"
#include "framework/update_scheduler.h"
#include "framework/viewer3d.h"
#include "framework/viewer_set.h"
#include "image/image_buffer.h"
#include "material/material.h"
#include "platform/gdi.h"
#include "scene/camera.h"
#include "scene/clip_box.h"
#include "scene/constraint.h"
#include "scene/draw_helpers.h"
#include "scene/full_ks.h"
#include "scene/light_source_info.h"
#include "scene/lights.h"
#include "scene/shape.h"
#include "scene/universe.h"
#include "scene/world.h"

namespace {

constexpr float kMinLightIntensity = 0.0001f;
constexpr unsigned kEmitterAccess = kZGeomReadPositions | kZGeomReadFaceNormals | kZGeomReadTopology;
constexpr unsigned kExportBudget = 3600000;  // milliseconds
constexpr unsigned kShortestStep = 50;       // that a world can ask for

// The light that comes in from a bright day, red to blue.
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

int ZStillPassCount(int quality) {
    return quality == 1 ? 3 : quality == 3 ? 8 : 4;
}

bool ZViewModeUsesLights(const CZCameraOptions* options, int viewMode, int worldViewMode) {
    if (options->passIndex != 0) return false;
    int mode = viewMode == kZViewRayTraced ? worldViewMode : viewMode;
    return mode == kZViewByMaterial || mode == kZViewShaded || mode == kZViewToon;
}

// ---- Who asks for a frame

bool CZViewer3D::IsUpToDate() {
    if (m_frameStamp == 0 || m_camera->GetViewMode() != m_lastDrawnViewMode ||
        WantsStillImage() != m_isStillFrame)
        return false;
    const uint64_t stamp = GetPictureStamp();
    if (stamp != m_frameStamp) {
        m_nextStamp = stamp;
        return false;
    }
    return !IsRayTracing() || RTSync(!IsOffscreen()) == kZDone;
}

void CZViewer3D::RenderFrame(bool hasTimeline, bool inTimeline, int invalidation) {
    const uint64_t stamp = std::exchange(m_nextStamp, 0);
    if (!IsReadyToDraw()) return;
    CZCameraOptions* options = PrepareOptions(hasTimeline, inTimeline, 0);
    if (m_attachState == kZAttachedWindowless) {
        if (ZFailed(m_port->MakeCurrent())) return;
        if (IsRayTracing()) {
            UpdateClipRect();
            StepRayTracing(options);
            PaintRayTraced(options, true);
        } else {
            DrawScene(options, true, stamp);
        }
        NotifyOwner(options, invalidation);
    } else if (m_attachState == kZAttachedWindowed) {
        // The window draws when it is told to paint. Say what, and let the ray tracer go on.
        UpdateClipRect();
        if (IsRayTracing()) StepRayTracing(options);
        NotifyOwner(options, invalidation);
    }
}

void CZViewer3D::StepRayTracing(CZCameraOptions* options) {
    // Other scenes on the page stand still during a step.
    const unsigned budget = CZFrameworkMgr::Get()->GetFrameworkCount() > 1 ? kShortestStep : 0;
    if (RTSync(!IsOffscreen()) == kZMoreWork) RTStep(options, !IsOffscreen(), budget);
}

// The port's clip rectangle is what has to be painted again.
void CZViewer3D::UpdateClipRect() {
    CZClipBox* clipBox = m_camera->IsClipOn() ? m_camera->GetClipBox() : nullptr;
    if (clipBox && !ZFailed(m_port->MakeCurrent())) {
        m_camera->ApplyProjection(m_port, true);
        m_port->LoadIdentity();
        m_camera->ApplyViewRotation(m_port);
        ClipToBox(clipBox);
        m_camera->RestoreProjection(m_port);
        return;
    }

    CheckStillImage();
    bool isFinished = m_camera->GetWorldIndex() <= kZMaxWorldId && !IsRayTracing() &&
                      m_camera->GetViewMode() == m_lastDrawnViewMode &&
                      m_camera->GetViewMode() == m_transitionSourceMode &&
                      m_camera->GetAntialiasingMode() == kZCameraSmoothStill &&
                      HasStillImage(m_camera->GetAccumulationLevel());
    if (isFinished) {
        m_port->SetClipRect({});
    } else {
        m_port->ResetClipRect();
    }
}

// The last frame had nothing to repaint, but now the window asks for a new picture.
void CZViewer3D::ResetEmptyClipRect() {
    if (!m_camera->IsClipOn() || !m_camera->GetClipBox()) m_port->ResetClipRect();
}

void CZViewer3D::ClipToBox(CZClipBox* clipBox) {
    CZRect viewport, rect;
    m_port->GetPortRect(&viewport);
    clipBox->ComputeScreenRect(viewport, m_camera);
    clipBox->GetScreenRect(&rect);
    m_port->ResetClipRect();
    m_port->SetClipRect(rect);
}

void CZViewer3D::NotifyOwner(const CZCameraOptions* options, int invalidation) {
    if (!m_owner) return;
    CZRect rect;
    if (DrawsBesideClipBox(options)) {
        rect.Set(0, 0, m_port->GetWidth(), m_port->GetHeight());
    } else {
        m_port->GetClipRect(&rect);
    }
    m_owner->InvalidateRect(&rect, invalidation != 0);
}

void CZViewer3D::Paint(bool hasTimeline, bool inTimeline, const CZRect* updateRect) {
    if (!IsReadyToDraw()) return;
    CZCameraOptions* options = PrepareOptions(hasTimeline, inTimeline, 0);
    if (!m_port || ZFailed(m_port->MakeCurrent())) return;
    m_isStillFrame = WantsStillImage();
    if (IsRayTracing()) {
        ResetEmptyClipRect();
        PaintRayTraced(options, true);
        return;
    }

    if (m_isStillFrame) {
        int quality = m_camera->GetAccumulationLevel();
        CheckStillImage();
        if (!m_port->SupportsMultisample() || !HasStillImage(quality)) ResetEmptyClipRect();
        m_port->SupportsMultisample() ? PaintStillMultisample(options)
                                      : AccumulateStill(options, quality, true, true);
        return;
    }
    ResetEmptyClipRect();
    if (!PaintTransition(options)) {
        m_transitionSourceMode = m_camera->GetViewMode();
        m_transitionStart = -1;
        DrawScene(options, true);
    }
}

bool CZViewer3D::IsRefining() const {
    if (!m_camera) return false;
    if (m_transitionStart >= 0) return true;
    if (m_camera->GetWorldIndex() > kZMaxWorldId) return false;
    if (IsRayTracing()) return true;
    int quality = m_camera->GetAccumulationLevel();
    return m_camera->GetAntialiasingMode() == kZCameraSmoothStill && quality != 0 &&
           (m_stillImage.pixels.empty() || m_accumulationPasses < ZStillPassCount(quality));
}

void CZViewer3D::PresentToDC(HDC dc, int targetHeight, const CZRect& targetRect) {
    if (IsReadyToDraw() && m_port) m_port->PresentToDC(dc, targetHeight, targetRect);
}

// ---- The steps of a frame

void CZViewer3D::DrawScene(CZCameraOptions* options, bool swap, uint64_t stamp) {
    bool lit = ZViewModeUsesLights(options, m_camera->GetViewMode(), options->worldViewMode);
    swap = swap && options->passIndex == 0;
    if (!swap)
        stamp = 0;
    else if (stamp == 0)
        stamp = GetPictureStamp();
    SetupFrame(options);
    BeginLights(options, lit);
    ClearFrame(true);
    DrawContents(options);
    EndLights(lit);
    if (!options->noOverlay) DrawOverlay(options);
    m_port->EndFrame(swap);
    EndScene();
    m_frameStamp = stamp;
    if (swap) m_lastDrawnViewMode = m_camera->GetViewMode();
}

void CZViewer3D::ApplyCamera() {
    m_viewerSet->SetRenderingViewer(this);
    m_camera->ApplyProjection(m_port, true);
    m_port->LoadIdentity();
    m_camera->ApplyViewRotation(m_port);
}

void CZViewer3D::SetupFrame(CZCameraOptions* options) {
    m_frameStamp = 0;
    ApplyCamera();
    if (m_attachState == kZAttachedWindowless) {
        CZClipBox* clipBox = m_camera->IsClipOn() ? m_camera->GetClipBox() : nullptr;
        clipBox ? ClipToBox(clipBox) : m_port->ResetClipRect();
    }
    const CZColor& background = m_camera->GetBackgroundColor();
    m_viewerSet->UpdateContrastMaterial(background);
    m_port->SetClearColor(background.r, background.g, background.b);
}

void CZViewer3D::EndScene() {
    m_camera->RestoreProjection(m_port);
    m_viewerSet->SetRenderingViewer(nullptr);
}

void CZViewer3D::BeginLights(CZCameraOptions* options, bool lit) {
    m_port->PushMatrix();
    if (lit) {
        CollectLights(options);
        SendLights();
    }
    m_port->SetSmoothShading(true);
    ZShowClipBox(m_camera, options->HasDisplayFlag(kZDisplayClipBox));
}

void CZViewer3D::EndLights(bool lit) {
    m_port->PopMatrix();
    if (lit) {
        m_port->SetLighting(false);
        m_port->DisableLights();
        m_port->SetLightCount(0);
    }
    ZShowClipBox(m_camera, true);
}

void ZShowClipBox(CZCamera* camera, bool on) {
    CZClipBox* clipBox = camera->GetClipBox();
    CZEntity* owner = clipBox ? clipBox->GetFirstOwner() : nullptr;
    if (auto* shape = ZCastTo<CZShape>(owner)) shape->SetFlag(kZObjectVisible, on);
}

void CZViewer3D::ClearFrame(bool clearDepth) {
    bool isSmooth = m_port->GetAntialiasMode() == kZAntialiasOffscreen;
    m_port->Clear(isSmooth ? kZOffscreenMultisample : kZOffscreenNone, clearDepth);
}

void CZViewer3D::DrawContents(CZCameraOptions* options) {
    // While one scene takes the place of another, there are two worlds or none.
    if (!IsReady() || !m_camera || m_universe->GetWorldCount() != 1 || !GetCurrentWorld()) return;

    int viewMode = m_camera->GetViewMode();
    if (viewMode == kZViewFlat || viewMode == kZViewHiddenLine) {
        SortObjects(options, nullptr);
        DrawSortedObjects(options);
    } else {
        bool hasTransparent = false;
        DrawObjectsImmediate(options, &hasTransparent);
        if (viewMode != kZViewDefault) DrawEdges(options);
        DrawListSolid(*options, m_backTextList, kWhole);
        if (viewMode != kZViewDefault && hasTransparent) DrawTransparent(options);
        DrawListSolid(*options, m_frontTextList, kWhole);
    }

    if (!options->noOverlay) DrawInteractiveFeedback(options);
    if (m_hook && m_activeMark && options->inTimeline) m_hook->Draw(options, m_port);
}

void CZViewer3D::DrawInteractiveFeedback(CZCameraOptions* options) {
    CZProcessor* processor = m_framework->GetUpdateScheduler()->GetGraph()->GetPendingProcessor();
    if (!processor) return;

    // Lines are smooth, by the surface's samples or by blending.
    bool wasBlending = m_port->IsTransparency(), wroteDepth = m_port->IsDepthWrite();
    bool blendsLines = !m_port->SupportsMultisample();
    m_port->SetTransparency(true);
    if (blendsLines) {
        m_port->DisableDepthWrite();
        m_port->EnableLineSmooth(false);
        m_port->EnablePointSmooth(false);
    }

    if (processor->IsInteractive()) {
        bool showsBox = IsInternalView(options) && options->HasDisplayFlag(kZDisplayTargetBox);
        if (showsBox && processor->IsConstraint() && processor->HasSelectedParams())
            DrawTargetBox(static_cast<CZConstraint*>(processor));
        processor->DrawGizmo(*options, m_port);
    }

    if (blendsLines) {
        m_port->DisableLineSmooth();
        m_port->DisablePointSmooth();
        if (wroteDepth) m_port->EnableDepthWrite();
    }
    m_port->SetTransparency(wasBlending);
}

void CZViewer3D::DrawTargetBox(CZConstraint* constraint) {
    CZVector3 position;
    CZOrientation orientation;
    constraint->GetGizmoPosition(&position);
    constraint->GetGizmoOrientation(&orientation);
    CZMatrix4 place;
    place.SetTransform(position, orientation, {1, 1, 1});
    m_port->PushMatrix();
    m_port->MultMatrix(place);
    ZDrawSelectionBox(m_port, &constraint->GetGizmoBox(), true);
    m_port->PopMatrix();
}

// ---- Lights

void CZViewer3D::CollectLights(CZCameraOptions* options) {
    m_lightCount = 0;
    auto isFull = [this] { return m_lightCount == kZMaxViewerLights; };

    for (CZObject* object : m_viewerSet->GetLights()) {
        if (isFull()) break;
        auto light = static_cast<CZLight*>(object);
        if (light->IsOn() && light->GetIntensity() >= kMinLightIntensity)
            m_lights[m_lightCount++].SetFromLight(light, m_camera);
    }

    // Shapes that shine, then those that let the sky in.
    auto collect = [&](const std::vector<CZShape*>& shapes, auto fill) {
        for (CZShape* shape : shapes) {
            if (isFull()) break;
            CZGeometry* geometry = shape->GetGeometry();
            const CZMaterial* material = shape->GetMaterial();
            if (!geometry || !geometry->IsKindOf(kZClassMeshSurface)) continue;
            if (!material || !material->IsEmitterOn() || !material->GetEmitterState()) continue;
            CZGeometryAccess access(geometry, kEmitterAccess);
            shape->UpdateEmission();
            fill(&m_lights[m_lightCount++], shape);
        }
    };
    collect(m_viewerSet->GetEmitterShapes(), [this](CZLightSourceInfo* light, CZShape* shape) {
        light->SetFromEmissiveShape(shape, m_camera);
    });
    if (CZWorld* world = GetCurrentWorld(); world && !m_viewerSet->GetPortalShapes().empty()) {
        CZColor color = GetSkyColor(world->GetEnvironmentSettings());
        float distance = std::max(world->GetSceneRadius(), 1.0f);
        float weight = 1 / (distance * distance);
        collect(m_viewerSet->GetPortalShapes(), [&](CZLightSourceInfo* light, CZShape* shape) {
            light->SetFromEmitterSample(shape, m_camera, weight, color);
        });
    }

    options->lightCandidates = int(m_viewerSet->GetLights().size() + m_viewerSet->GetEmitterShapes().size() +
                                   m_viewerSet->GetPortalShapes().size());
    options->lights = m_lights.data();
    options->lightCount = m_lightCount;
}

void CZViewer3D::SendLights() {
    int count = std::min(m_lightCount, m_port->GetLightLimit());
    m_port->SetLightCount(count);
    for (int i = 0; i < count; ++i) {
        CZPortLight light;
        m_lights[i].GetRenderRecord(&light);
        m_port->SetLight(i, light);
    }
    m_port->EnableLights();
}

// ---- Pictures of it

void CZViewer3D::ReadBack(CZPixelRecord* record, int pixelType) {
    SizeToPort(record, pixelType);
    if (record->pixels.empty()) return;
    m_port->ReadPixels(0, 0, record->width, record->height, pixelType, kZComponentUByte,
                       record->pixels.data(), record->pixels.size());
}

void CZViewer3D::SizeToPort(CZPixelRecord* record, int pixelType) {
    CZRect surface;
    m_port->GetPortRect(&surface);
    record->width = std::max(surface.width, 0);
    record->height = std::max(surface.height, 0);
    record->pixelType = pixelType;
    record->pixels.resize(size_t(record->width) * size_t(record->height) *
                          size_t(ZPixelTypeChannelCount(pixelType)));
}

int CZViewer3D::RenderToImage(bool hasTimeline, bool inTimeline, bool fresh, int quality,
                              const uint8_t** pixels, int* width, int* height, int* pixelType) {
    *pixels = nullptr;
    *width = *height = *pixelType = 0;
    int status = m_port && m_camera ? RenderStill(PrepareOptions(hasTimeline, inTimeline, 0), fresh, quality)
                                    : kZFailed;
    if (ZFailed(status)) return status;
    *pixels = m_stillImage.pixels.data();
    *width = m_stillImage.width;
    *height = m_stillImage.height;
    *pixelType = m_stillImage.pixelType;
    return status;
}

// Has the still image show the view as it is now.
int CZViewer3D::RenderStill(CZCameraOptions* options, bool fresh, int quality) {
    bool isTraced = IsRayTracing();
    bool accumulates = !isTraced && quality != 0 && !m_port->SupportsMultisample();
    CheckStillImage();
    if (accumulates && !fresh && HasStillImage(quality)) return kZDone;

    if (isTraced) {
        int status = RTSync(false);
        if (status == kZMoreWork) status = RTStep(options, !IsOffscreen(), kExportBudget);
        if (ZFailed(status)) return status;
        if (status != kZDone) return kZFailed;
    }

    int status = m_port->MakeCurrent();
    if (!ZFailed(status)) {
        m_port->ResetClipRect();
        InvalidateAccumulation();
        if (accumulates) {
            AccumulateStill(options, quality, false, false);
            if (m_stillImage.pixels.empty() || m_stillImageStale) status = kZFailed;
        } else {
            isTraced ? PaintRayTraced(options, false) : DrawScene(options, false);
            ReadBack(&m_stillImage, kZPixelRGB);
        }
    }
    m_port->ReleaseCurrent();
    return ZFailed(status) ? status : int(kZDone);
}

int CZViewer3D::RenderRegionToImage(bool hasTimeline, bool inTimeline, bool fresh, int quality,
                                    CZImageBuffer* image) {
    const uint8_t* pixels;
    int width, height, pixelType;
    int status = RenderToImage(hasTimeline, inTimeline, fresh, quality, &pixels, &width, &height, &pixelType);
    if (!ZFailed(status)) image->Allocate(pixels, width, height, pixelType, true, false);
    return status;
}

int CZViewer3D::DrawImageToDC(bool hasTimeline, bool inTimeline, HDC dc, int width, int height, int quality) {
    const uint8_t* pixels;
    int sourceWidth, sourceHeight, pixelType;
    int status = RenderToImage(hasTimeline, inTimeline, false, quality, &pixels, &sourceWidth, &sourceHeight,
                               &pixelType);
    if (ZFailed(status)) return kZFailed;

    // GDI wants blue first, and rows of whole words.
    size_t rowSize = (size_t(sourceWidth) * 3 + 3) / 4 * 4;
    std::vector<uint8_t> rows(rowSize * size_t(sourceHeight));
    for (int y = 0; y < sourceHeight; ++y) {
        uint8_t* target = rows.data() + size_t(y) * rowSize;
        for (int x = 0; x < sourceWidth; ++x, pixels += 3, target += 3) {
            target[0] = pixels[2];
            target[1] = pixels[1];
            target[2] = pixels[0];
        }
    }
    BITMAPINFO info = {};
    info.bmiHeader.biSize = sizeof info.bmiHeader;
    info.bmiHeader.biWidth = sourceWidth;
    info.bmiHeader.biHeight = sourceHeight;
    info.bmiHeader.biPlanes = 1;
    info.bmiHeader.biBitCount = 24;
    info.bmiHeader.biCompression = BI_RGB;
    int copied = StretchDIBits(dc, 0, 0, width, height, 0, 0, sourceWidth, sourceHeight, rows.data(), &info,
                               DIB_RGB_COLORS, SRCCOPY);
    return copied > 0 ? status : int(kZFailed);
}
