// Draws the current world of a universe through an OpenGL graph port, as one camera sees it.
//
// A viewer is initialised for a framework, attached to a window or to a windowless surface, and given a
// camera; from then on the frame loop draws it. It also renders pictures and finds the objects in a rectangle
// of the view.
//
// It decides when a frame is due, and in which order its steps run. The source files of a frame:
//
//     viewer3d_frame         the order of the steps, and which picture is shown when
//     frame_lights           the lights of the frame
//     object_passes          the choice of the objects and the order in which they are drawn
//     traced_view            the ray tracer's steps and its picture
//     traced_surroundings    the objects that OpenGL draws with it
//     view_overlay           texts and marks over the scene
//     kept_pictures          pictures that are shown again instead of drawing the scene
#pragma once

#include <cstdint>
#include <functional>

#include "core/color.h"
#include "core/flex_array.h"
#include "entity/camera_options.h"
#include "entity/entity_addr.h"
#include "framework/frame_lights.h"
#include "framework/kept_pictures.h"
#include "framework/object_passes.h"
#include "framework/view_overlay.h"
#include "framework/viewer.h"
#include "platform/types.h"
#include "render_gl/graph_port.h"

class CZCamera;
class CZClipBox;
class CZFramework;
class CZImageBuffer;
class CZObject;
class CZProcessor;
class CZSelectionSensor;
class CZTracedView;
class CZUniverse;
class CZViewerSet;
class CZWorld;
struct CZRect;
class IZViewer3DOwner;

// How a viewer is attached. An offscreen viewer holds the kind of its memory port.
enum EZAttachState : int {
    kZDetached = 0,
    kZAttachedMemory = 2,
    kZAttachedWindowed = 3,
    kZAttachedWindowless = 5,
};

// Draws extra contents at the end of the scene.
class IZViewerHook {
public:
    virtual void Draw(CZCameraOptions* options, IZGraphPort3D* port) = 0;

protected:
    ~IZViewerHook() = default;
};

class CZViewer3D : public CZKindOf<CZViewer, kZClassViewer3D> {
public:
    void Release() override;
    bool IsReadyToDraw() const override;
    int GetMaxRenderTime() const override { return 30000; }
    int WriteSettings(CZOStream& stream) override;
    int ReadSettings(CZIStream& stream) override;
    bool IsUpToDate() override;
    void RenderFrame(int invalidation) override;

    virtual bool IsOffscreen() const { return false; }
    // Renders and copies the picture, its top row first.
    virtual int RenderRegionToImage(int quality, CZImageBuffer* image);
    virtual void DrawOverlay(CZCameraOptions* options);
    // The objects that the batched pass draws.
    virtual int GetObjectCount() const;
    virtual CZObject* GetObject(int index) const;

    // Set-up and attachment.
    int Init(bool createAxisLabels, CZFramework* framework);
    int AttachWindowed(IZViewer3DOwner* owner, HWND window, int width, int height, bool hardwareAcceleration,
                       int minSamples, int maxSamples);
    int AttachWindowless(IZViewer3DOwner* owner, int width, int height, bool transparentBackground);
    void Detach();  // from either
    int Resize(int width, int height);
    void ResetImageCaches();

    IZViewer3DOwner* GetOwner() const { return m_owner; }
    IZGraphPort3D* GetPort() const { return m_port; }
    int GetAttachState() const { return m_attachState; }
    HWND GetWindow() const;
    void GetPortSize(int* width, int* height) const;
    void SetMouseCapture(bool capture);
    bool IsPointOpaque(const POINT& point) const;

    // The camera, and the settings that it holds for the viewer.
    void SetCamera(CZCamera* camera);
    CZCamera* GetCamera() const;  // null if unset or deleted
    void SetBackgroundColor(const CZColor& color);
    CZColor GetBackgroundColor() const;
    void SetDisplayFlags(unsigned mask);
    void ClearDisplayFlags(unsigned mask);
    void ToggleDisplayFlags(unsigned mask);
    void EnableClipBox();

    void SetActiveMark() { m_activeMark = true; }
    void ClearActiveMark() { m_activeMark = false; }
    void SetHook(IZViewerHook* hook) { m_hook = hook; }
    void SetLoadingFraction(float fraction) { m_loadingFraction = fraction; }

    // Pictures. Paint handles the window's paint message.
    void Paint();
    // Copies the picture of a windowless viewer. The target rectangle is measured from the bottom.
    void PresentToDC(HDC dc, int targetHeight, const CZRect& targetRect);
    // With fresh, draws the picture even if there is an up-to-date still image.
    int RenderToImage(bool fresh, int quality, const uint8_t** pixels, int* width, int* height,
                      int* pixelType);
    int DrawImageToDC(HDC dc, int width, int height, int quality);
    void InvalidateAccumulation();
    bool IsRefining() const;

    // Finds the objects in a rectangle around (x, y), in pixels measured from the top.
    void Pick(int mode, int x, int y, int width, int height);
    CZObject* GetPickedObject() const;
    CZEntityPtrFArray* GetPickList();

    // Call before switching to ray tracing: draws the picture that is shown until there is a traced one.
    void PrepareRayTracingMode();

protected:
    CZWorld* GetCurrentWorld() const;
    // Fills the camera's options for a frame or a pick.
    CZCameraOptions* PrepareOptions(int passIndex);
    bool IsRayTracing() const;  // the camera lies in a world and is in ray-tracing mode

    CZFramework* m_framework = nullptr;
    CZUniverse* m_universe = nullptr;
    CZViewerSet* m_viewerSet = nullptr;
    CZEntityAddr m_camera;
    IZViewer3DOwner* m_owner = nullptr;
    int m_attachState = kZDetached;
    IZGraphPort3D* m_port = nullptr;  // owned through the viewer set

private:
    // When a frame is due. Equal stamps mean equal pictures.
    uint64_t GetPictureStamp();
    bool HasStillImage(int quality);
    bool WantsStillImage() const;

    // The area to repaint.
    void UpdateClipRect();
    void ResetEmptyClipRect();
    void ClipToBox(CZClipBox* clipBox);
    void NotifyOwner(const CZCameraOptions* options, int invalidation);
    // Whether texts may show beside the clip box that limits the view.
    bool DrawsBesideClipBox(const CZCameraOptions& options) const;

    // A frame and its steps.
    void DrawFrame(CZCameraOptions* options, bool withOverlay, bool swap,
                   const std::function<void(CZObjectPasses*)>& drawContents);
    void ApplyCamera();
    void DrawContents(CZCameraOptions* options, CZObjectPasses* passes);
    CZProcessor* GetPendingProcessor() const;  // with which the user moves something, or null
    const CZSelectionSensor* GetRubberBand(const CZCameraOptions& options) const;  // null when none is shown

    // Draw the final picture onto the surface. Passing its stamp saves computing it; 0 when unknown.
    void DrawScene(CZCameraOptions* options, bool swap, uint64_t stamp = 0);
    void AccumulateStill(CZCameraOptions* options, int quality, bool toWindow);
    void PaintStillMultisample(CZCameraOptions* options);
    void KeepStillImage(uint64_t stamp, int quality);
    int RenderStill(CZCameraOptions* options, bool fresh, int quality);
    CZTracedView MakeTracedView();  // for one frame
    void PaintTraced();

    bool m_activeMark = false;
    float m_loadingFraction = 0.0f;
    IZViewerHook* m_hook = nullptr;

    CZFrameLights m_lights;
    CZObjectLists m_objectLists;
    CZViewOverlay m_overlay;
    CZStillImage m_stillImage;
    CZViewModeFade m_fade;
    CZStandInPicture m_standIn;

    // State of the last drawn frame.
    uint64_t m_frameStamp = 0;  // 0 when it must be redrawn
    uint64_t m_nextStamp = 0;   // of the next frame, if known
    uint64_t m_livePictures = 0;
    int m_lastDrawnViewMode = kZViewNothing;
    bool m_isStillFrame = false;  // it is a still image
};
