// Renders one view progressively by ray tracing.
//
// Its owner gives it a size and a camera, has it compare the scene with what it last took from it
// (SyncWithScene), and drives it in steps of limited time: RequestRestart and StartRender, then
// ContinueRender until the picture is finished. Viewers show the picture as it grows.
//
// The tracing itself isn't part of the engine yet: no render can be started, and there is never a picture.
// Views in ray-tracing mode show what OpenGL draws.
#pragma once

#include <cstddef>
#include <cstdint>

class CZCamera;
class CZImageBuffer;
class CZObjectPtrFArray;
class CZString;
class CZWorld;
class IZRTSceneSource;

// The state of a render: none, or the pass that is being run.
enum EZRTPassState : int {
    kZRTStateRestartPending = -3,
    kZRTStateFinished = -2,
    kZRTStateStopped = -1,
    kZRTStatePrepare = 0,
    kZRTStateLayers = 1,
    kZRTStateKdTrees = 2,
    kZRTStateLights = 3,
    kZRTStateLightTracing = 4,
    kZRTStateToneMapData = 5,
    kZRTStateMainSamples = 6,
    kZRTStateSelectAA = 7,
    kZRTStateAASamples = 8,
    kZRTStateMultiPass = 9,
    kZRTStateFinish = 10,
};

// The output layers, as bits of a request.
enum EZRTLayer : int {
    kZRTLayerBase = 1,
    kZRTLayerAlpha = 2,
    kZRTLayerShadow = 4,
    kZRTLayerReflection = 8,
    kZRTLayerReflectAlpha = 16,
    kZRTLayerReflectance = 32,
};

class CZRTController {
public:
    CZRTController() = default;
    CZRTController(const CZRTController&) = delete;
    CZRTController& operator=(const CZRTController&) = delete;

    // Bind it before everything else, unbind it before it is deleted.
    void Bind(IZRTSceneSource* scene);
    void Unbind();

    void SetViewProperties(int width, int height, CZCamera* camera);
    void SetImageSize(int width, int height);
    void SetCamera(CZCamera* camera);
    CZCamera* GetCamera() const { return m_camera; }

    // Whether the scene has changed. imageDiscarded tells that nothing of the previous picture can be kept.
    bool SyncWithScene(bool* imageDiscarded);
    // The objects that have moved since the scene was taken over; false when there are none.
    bool CollectMovedObjects(CZObjectPtrFArray* objects) const;

    // Rendering. Budgets in milliseconds; the answers are kZDone for a finished picture, kZMoreWork, kZBusy
    // while a render runs and kZFailed when none can be run. A background has three bytes a pixel.
    int StartRender(unsigned budget, const uint8_t* background);
    int ContinueRender(unsigned budget);
    void RequestRestart();
    void InvalidateRender(bool clearCompletion);
    void StopRender();
    void ForceEarlyComplete();
    int ComputeAndLockToneMapper(unsigned budget);
    int ContinueComputeAndLockToneMapper(unsigned budget);

    int GetState() const { return m_state; }
    float GetProgress() const { return 0; }
    // Three bytes a pixel, bottom row first; null while there is none. It is valid once it shows the whole
    // view.
    const CZImageBuffer* GetImage() const { return nullptr; }
    bool IsImageValid() const { return false; }

    // The layers of the next render.
    void SetLayerRequest(int layers) { m_layerRequest = layers; }
    int GetLayerRequest() const { return m_layerRequest; }
    void SetPremultBaseAlpha(bool on) { m_premultBaseAlpha = on; }
    void RefreshLayerExclusion() {}
    int GetLayerImage(CZImageBuffer* image, int layer) const;

    // Quality 0 is normal, everything above it high. The switches belong to the current world.
    void SetQualityMode(bool redoSamples, int quality);
    void EnableLegacyMode() { SetLegacyMode(true); }
    void DisableLegacyMode() { SetLegacyMode(false); }
    void EnableSmartUpdate() { SetSmartUpdate(true); }
    void DisableSmartUpdate() { SetSmartUpdate(false); }

    // For the statistics line.
    unsigned GetRenderTime() const { return 0; }   // milliseconds spent on the present render
    unsigned GetElapsedTime() const { return 0; }  // milliseconds since it began
    size_t GetKdTreeBytes() const { return 0; }
    void AppendToneMapStatus(CZString* text) const {}

private:
    CZWorld* GetWorld() const;
    void SetLegacyMode(bool on);
    void SetSmartUpdate(bool on);

    IZRTSceneSource* m_scene = nullptr;
    CZCamera* m_camera = nullptr;
    int m_width = 0;
    int m_height = 0;
    int m_state = kZRTStateRestartPending;
    int m_layerRequest = 0;
    bool m_premultBaseAlpha = true;
    int m_qualityMode = 0;
};
