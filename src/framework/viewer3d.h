// Draws the current world of a universe through an OpenGL graph port, as one camera sees it.
//
// A viewer is initialised for a framework, attached to a window or to a windowless surface, and given a
// camera; from then on the frame loop draws it. It also hands out pictures, answers what lies under a
// rectangle of the view, shows the progressive ray-traced image and fades from one view mode to another.
// The sources follow these subjects: viewer3d, viewer3d_frame, viewer3d_passes, viewer3d_overlay,
// viewer3d_still, viewer3d_raytraced.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "core/color.h"
#include "core/flex_array.h"
#include "core/vectors.h"
#include "entity/camera_options.h"
#include "framework/viewer.h"
#include "platform/types.h"
#include "render_gl/graph_port.h"

class CZCamera;
class CZClipBox;
class CZConstraint;
class CZFramework;
class CZImageBuffer;
class CZLightSourceInfo;
class CZMaterial;
class CZObject;
class CZString;
class CZTextImage;
class CZUniverse;
class CZViewerSet;
class CZWorld;
struct CZRect;
class IZViewer3DOwner;
class CZCameraOptions;

// How a viewer is attached. An offscreen viewer holds the kind of its memory port.
enum EZAttachState : int {
    kZDetached = 0,
    kZAttachedMemory = 2,
    kZAttachedWindowed = 3,
    kZAttachedWindowless = 5,
};

// Draws something of its own at the end of the scene's contents.
class IZViewerHook {
public:
    virtual void Draw(CZCameraOptions* options, IZGraphPort3D* port) = 0;

protected:
    ~IZViewerHook() = default;
};

class CZViewer3D : public CZKindOf<CZViewer, kZClassViewer3D> {
public:
    CZViewer3D();
    ~CZViewer3D() override;

    void Release() override;
    bool IsReadyToDraw() const override;
    int GetMaxRenderTime() const override { return 30000; }
    int WriteSettings(CZOStream& stream) override;
    int ReadSettings(CZIStream& stream) override;
    bool IsUpToDate() override;
    void RenderFrame(bool hasTimeline, bool inTimeline, int invalidation) override;

    virtual bool IsOffscreen() const { return false; }
    // Renders and copies the picture, its top row first.
    virtual int RenderRegionToImage(bool hasTimeline, bool inTimeline, bool fresh, int quality,
                                    CZImageBuffer* image);
    virtual void DrawOverlay(CZCameraOptions* options);
    // The objects that the batched pass draws.
    virtual int GetObjectCount() const;
    virtual CZObject* GetObject(int index) const;

    // Set-up and attachment.
    int Init(bool createAxisLabels, CZFramework* framework);
    int AttachWindowed(IZViewer3DOwner* owner, HWND window, int width, int height, bool noPort,
                       bool hardwareAcceleration, int minSamples, int maxSamples);
    int CreateWindowedPort();
    int AttachWindowless(IZViewer3DOwner* owner, int left, int top, int width, int height,
                         bool transparentBackground);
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

    // The camera and what it keeps for the viewer.
    void SetCamera(CZCamera* camera);
    CZCamera* GetCamera() const { return m_camera; }
    void SetBackgroundColor(const CZColor& color);
    CZColor GetBackgroundColor() const;
    void SetDisplayFlags(unsigned mask);
    void ClearDisplayFlags(unsigned mask);
    void ToggleDisplayFlags(unsigned mask);
    void EnableClipBox();

    void SetActiveMark() { m_activeMark = true; }
    void ClearActiveMark() { m_activeMark = false; }
    bool IsActive() const { return m_activeMark; }
    void SetHook(IZViewerHook* hook) { m_hook = hook; }
    void SetLoadingFraction(float fraction) { m_loadingFraction = fraction; }

    // Pictures. Paint serves the window's paint message.
    void Paint(bool hasTimeline, bool inTimeline, const CZRect* updateRect);
    // Copies the picture of a windowless viewer; the target rectangle counts from the bottom.
    void PresentToDC(HDC dc, int targetHeight, const CZRect& targetRect);
    int RenderToImage(bool hasTimeline, bool inTimeline, bool fresh, int quality, const uint8_t** pixels,
                      int* width, int* height, int* pixelType);
    int DrawImageToDC(bool hasTimeline, bool inTimeline, HDC dc, int width, int height, int quality);
    void InvalidateAccumulation();
    bool IsRefining() const;

    // One OpenGL frame.
    // The stamp of the picture spares working it out; 0 when it isn't known.
    void DrawScene(CZCameraOptions* options, bool swap, uint64_t stamp = 0);
    void DrawContents(CZCameraOptions* options);
    void CollectLights(CZCameraOptions* options);
    void SendLights();

    // What lies under a rectangle around (x, y), in pixels counted from the top.
    void Pick(bool hasTimeline, bool inTimeline, int mode, int x, int y, int width, int height);
    CZObject* GetPickedObject() const;
    CZEntityPtrFArray* GetPickList();

    // The progressive ray-traced image. RTSync answers kZDone for a finished picture, kZMoreWork, and kZBusy
    // while the user moves something. A budget (milliseconds) of 0 is the world's.
    int RTSync(bool checkInput);
    int RTStep(CZCameraOptions* options, bool drawOverlay, unsigned budget);
    void PaintRayTraced(CZCameraOptions* options, bool present);
    // Draws ahead of a switch to ray tracing what is shown until there is a traced picture.
    void PrepareRayTracingMode();

    // Object passes; the picker uses the visibility test too.
    bool IsObjectVisible(const CZCameraOptions* options, CZObject* object, bool selected, bool internalView);
    CZMaterial* GetObjectMaterial(CZObject* object) const;

protected:
    CZWorld* GetCurrentWorld() const;
    // Fills the camera's options for a frame or a pick.
    CZCameraOptions* PrepareOptions(bool hasTimeline, bool inTimeline, int passIndex);
    bool IsInternalView(const CZCameraOptions* options) const;
    bool IsRayTracing() const;  // the camera lies in a world and is in ray-tracing mode

    CZFramework* m_framework = nullptr;
    CZUniverse* m_universe = nullptr;
    CZViewerSet* m_viewerSet = nullptr;
    CZCamera* m_camera = nullptr;
    IZViewer3DOwner* m_owner = nullptr;
    int m_attachState = kZDetached;
    IZGraphPort3D* m_port = nullptr;  // owned through the viewer set

private:
    // Frame steps.
    void ApplyCamera();
    void SetupFrame(CZCameraOptions* options);
    void BeginLights(CZCameraOptions* options, bool lit);
    void EndLights(bool lit);
    void EndScene();
    void ClearFrame(bool clearDepth);
    void DrawInteractiveFeedback(CZCameraOptions* options);
    void DrawTargetBox(CZConstraint* constraint);
    void UpdateClipRect();
    void ResetEmptyClipRect();
    void ClipToBox(CZClipBox* clipBox);
    void NotifyOwner(const CZCameraOptions* options, int invalidation);
    void SizeToPort(CZPixelRecord* record, int pixelType);
    void ReadBack(CZPixelRecord* record, int pixelType);
    int RenderStill(CZCameraOptions* options, bool fresh, int quality);

    // The overlay. A view that is limited to its clip box can still show texts beside it.
    bool DrawsBesideClipBox(const CZCameraOptions* options) const;
    void DrawStatistics(const CZCameraOptions* options);
    void BuildStatisticsText(CZString* text);
    CZColor GetStatisticsColor(const CZCameraOptions* options) const;
    void DrawAxisTripod();
    void DrawLoadingLine();

    // Object passes.
    enum EZListMode : int { kWhole = 0, kTooltipsOnly = 1, kSurfacesOnly = 2, kEdgesOnly = 3 };
    CZMaterial* ChooseMaterial(CZObject* object, bool selected, bool internalView) const;
    int ClassifyObject(CZObject* object, const CZMaterial* material) const;  // an EZObjectClass
    bool UsesLighting(CZObject* object, const CZMaterial* material, int worldViewMode) const;
    bool WantsSmoothEdges(const CZObject* object) const;
    bool UsesEdgeSmoothing(CZObject* object, EZListMode mode) const;
    bool TestVisibility(const CZCameraOptions* options, CZObject* object, bool selected);
    void BeginObject(CZObject* object);
    void EndObject(CZObject* object);
    void DrawObject(const CZCameraOptions& options, CZObject* object, CZMaterial* material,
                    float transparency);
    bool HasLinePass(const CZCameraOptions& options, CZObject* object, const CZMaterial* material) const;
    void DrawHiddenTooltip(const CZCameraOptions& options, CZObject* object);
    void DrawObjectsImmediate(CZCameraOptions* options, bool* hasTransparent);
    void DrawEdges(CZCameraOptions* options);
    bool IsInEdgePass(CZObject* object, const CZMaterial* material) const;
    void DrawTransparent(CZCameraOptions* options);
    void DrawObjectList(const CZCameraOptions& options, const CZObjectPtrFArray& list);
    void SortObjects(CZCameraOptions* options, const CZObjectPtrFArray* source);
    void DrawSortedObjects(CZCameraOptions* options);
    void DrawListSolid(const CZCameraOptions& options, const CZObjectPtrFArray& list, EZListMode mode);
    void DrawListSurfacesAndEdges(const CZCameraOptions& options, const CZObjectPtrFArray& list,
                                  EZListMode mode);

    // Still image and transitions between view modes.
    void CheckStillImage();      // whether it still shows the scene as it is
    uint64_t GetPictureStamp();  // of a picture drawn now
    bool HasStillImage(int quality) const;
    bool WantsStillImage() const;
    void AccumulateStill(CZCameraOptions* options, int quality, bool singlePass, bool swap);
    void PaintStillMultisample(CZCameraOptions* options);
    bool PaintTransition(CZCameraOptions* options);  // false when none is to be seen
    void StartTransition(CZCameraOptions* options, double now);
    void ContinueTransition(CZCameraOptions* options, double now);
    void DrawPictureOnly(int width, int height, const uint8_t* pixels, int pixelType);
    void DrawImageOnly(const CZPixelRecord& image);

    // OpenGL parts around a ray-traced image.
    struct RTOverlay;
    void StepRayTracing(CZCameraOptions* options);
    void SortRTOverlay(const CZCameraOptions* options, bool withTraced, bool withOthers, RTOverlay* parts);
    bool DrawRTOverlayFrame(CZCameraOptions* options, bool prepare, bool includeFlagged);
    void DrawRTOverlayObjects(CZCameraOptions* options, const RTOverlay& parts, bool lit, bool capture);
    void DrawOverRTImage(CZCameraOptions* options, bool interacting, bool captureWhenIdle);
    void DrawDepthOnly(CZCameraOptions* options);
    void CaptureOverlayImage();
    void DrawRTProgressBar();

    HWND m_window = nullptr;
    int m_width = 0;
    int m_height = 0;
    bool m_noPort = false;
    bool m_hardwareAcceleration = false;
    int m_minSamples = 0;
    int m_maxSamples = 0;
    CZPixelRecord m_overlayImage;
    int m_overlayCaptureState = 0;  // what manipulators had moved then
    bool m_overlayImageStale = true;
    bool m_activeMark = false;
    float m_loadingFraction = 0.0f;
    std::vector<CZLightSourceInfo> m_lights;  // kZMaxViewerLights records
    int m_lightCount = 0;
    int m_lastDrawnViewMode = kZViewNothing;
    uint64_t m_frameStamp = 0;    // of the frame that is shown; 0 when it must be drawn anew
    uint64_t m_nextStamp = 0;     // of the frame that is drawn next, where it is known
    bool m_isStillFrame = false;  // it was drawn as a still image
    int m_accumulationPasses = 0;
    bool m_stillImageStale = true;
    int m_transitionSourceMode = kZViewNothing;
    double m_transitionStart = -1.0;  // seconds; negative while there is none
    CZPixelRecord m_stillImage;
    uint64_t m_stillImageStamp = 0;  // of the scene that it shows
    uint64_t m_livePictures = 0;
    CZPixelRecord m_transitionImage;
    CZObjectPtrFArray m_transparentList;
    CZObjectPtrFArray m_invisibleList;
    CZObjectPtrFArray m_opaqueMeshList;
    CZObjectPtrFArray m_otherList;
    CZObjectPtrFArray m_backTextList;
    CZObjectPtrFArray m_frontTextList;
    int m_cachedItemCount = -1;
    int m_cachedTriangleCount = -1;
    IZViewerHook* m_hook = nullptr;
    std::unique_ptr<CZTextImage> m_axisLabels[3];
    std::unique_ptr<CZTextImage> m_statisticsText;
    std::unique_ptr<CZTextImage> m_loadingText;
};

// The lights that one frame can use.
constexpr int kZMaxViewerLights = 64;

// Shows or hides the shape of the camera's clip box.
void ZShowClipBox(CZCamera* camera, bool on);
// Accumulated passes that an anti-aliasing quality needs.
int ZStillPassCount(int quality);
// Whether a view mode lights its objects; the world's mode counts while the camera ray traces.
bool ZViewModeUsesLights(const CZCameraOptions* options, int viewMode, int worldViewMode);
