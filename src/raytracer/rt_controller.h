// Renders one view progressively by ray tracing.
//
// Its owner sets the size and the camera, calls SyncWithScene to detect changes of the scene, and drives the
// render in steps of limited time: RequestRestart and StartRender, then ContinueRender until the picture is
// finished. Viewers show the picture as it grows.
//
// A render is a sequence of passes: preparation (preparation_passes), then the samples (sampling_passes,
// aa_selection). A pass that runs out of time continues in the next step. Results that a change of the scene
// or of the settings doesn't affect are kept; scene_sync and setting_changes decide what is stale.
//
// All functions belong to the scene's thread. Workers only run within a step.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "core/rect.h"
#include "core/time_stamp.h"
#include "entity/entity_addr.h"
#include "image/image_buffer.h"
#include "raytracer/camera_rays.h"
#include "raytracer/film.h"
#include "raytracer/light_cache.h"
#include "raytracer/rt_settings.h"
#include "raytracer/scene_copy.h"
#include "raytracer/shading.h"
#include "raytracer/staleness.h"
#include "raytracer/sun_sky.h"
#include "raytracer/tiles.h"
#include "raytracer/work_queue.h"
#include "raytracer/worker_threads.h"

class CZCamera;
class CZObjectPtrFArray;
class CZString;
class CZWorld;
class IZRTSceneSource;

// The state of a render: none, or the current pass.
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
    CZRTController();
    ~CZRTController();
    CZRTController(const CZRTController&) = delete;
    CZRTController& operator=(const CZRTController&) = delete;

    // Call Bind first, and Unbind before deleting the controller.
    void Bind(IZRTSceneSource* scene);
    void Unbind();

    // Both do nothing if the values haven't changed.
    void SetViewProperties(int width, int height, CZCamera* camera);
    void SetImageSize(int width, int height);
    void SetCamera(CZCamera* camera);
    CZCamera* GetCamera() const;

    // Whether the scene has changed. imageDiscarded tells that no part of the previous picture can be kept.
    bool SyncWithScene(bool* imageDiscarded);
    // The objects that have moved since the scene was copied; false when there are none.
    bool CollectMovedObjects(CZObjectPtrFArray* objects) const;

    // Rendering. Budgets are in milliseconds. The results are kZDone for a finished picture, kZMoreWork,
    // kZBusy while a render is running, and kZFailed when none is possible. With a budget of 0, a step ends
    // as soon as it can. The background has three bytes per pixel.
    int StartRender(unsigned budget, const uint8_t* background);
    int ContinueRender(unsigned budget);
    void RequestRestart();
    void StopRender();
    // Makes the current round of a multi-pass render the last.
    void ForceEarlyComplete();
    // Renders only until the brightness of the picture is known, then locks the tone mapper.
    int ComputeAndLockToneMapper(unsigned budget);
    int ContinueComputeAndLockToneMapper(unsigned budget);

    int GetState() const { return m_state; }
    float GetProgress() const;  // 1 only for a finished picture
    // Three bytes per pixel, bottom row first; null when there is none. The image is valid once it covers the
    // whole view.
    const CZImageBuffer* GetImage() const { return m_image.GetPixels() ? &m_image : nullptr; }
    bool IsImageValid() const { return m_tiles.GetCount() > 0 && !m_tiles.HasFlags(kZTileMain | kZTileShow); }
    // Whether the next render continues with the samples of the last one, which the image shows.
    bool KeepsSamples() const { return m_stale.HasPicture(); }

    // The layers of the next render.
    void SetLayerRequest(int layers) { m_layerRequest = layers; }
    void SetPremultBaseAlpha(bool on) { m_premultBaseAlpha = on; }
    void RefreshLayerExclusion();
    int GetLayerImage(CZImageBuffer* image, int layer) const;

    // Quality 0 is normal; higher values give one render in high quality. Legacy mode and smart updates are
    // settings of the current world.
    void SetQualityMode(bool redoSamples, int quality);
    void SetToneMapKey(float key);
    void EnableLegacyMode() { SetLegacyMode(true); }
    void DisableLegacyMode() { SetLegacyMode(false); }
    void EnableSmartUpdate() { SetSmartUpdate(true); }
    void DisableSmartUpdate() { SetSmartUpdate(false); }

    // For the statistics line.
    unsigned GetRenderTime() const { return m_stats.totalTime; }  // milliseconds spent on the present render
    unsigned GetElapsedTime() const { return m_stats.elapsedTime; }  // milliseconds since it began
    size_t GetKdTreeBytes() const;
    void AppendToneMapStatus(CZString* text) const;

    // Statistics of the current render. Pixels are counted in the rendered part only, rays from the main
    // samples on.
    const CZRTStats& GetStats() const { return m_stats; }
    const CZKdTreeTraversalStats& GetTraversalStats() const { return m_traversalStats; }
    const CZKdTreeBuildStats& GetSceneTreeStats() const { return m_copy.GetSceneTree().GetBuildStats(); }
    const CZKdTreeBuildStats& GetMeshTreeStats() const { return m_meshTreeStats; }
    int64_t GetPixelCount() const { return m_tiles.GetBox().GetPixelCount(); }

private:
    // Layer indices in the film; -1 for none.
    struct Layers {
        int luminance1 = -1;
        int luminance2 = -1;
        int occlusion = -1;
        int base = -1;
        int alpha = -1;
        int shadow = -1;
        int reflection = -1;
        int reflectAlpha = -1;
        int reflectance = -1;
    };
    // The change counters of the world's records when they were last read.
    struct SettingsSeen {
        int64_t render = -1;
        int64_t lightTracing = -1;
        int64_t sampling = -1;
    };
    struct ViewSeen {
        int64_t camera = -1;
        int64_t pose = -1;
        CZVector3 background;
    };
    CZWorld* GetWorld() const;

    // ---- The states (rt_controller)
    int RunStep(unsigned budget);
    void RunPasses();
    void AdvanceState();
    void InvalidateRender();
    void EstimateWork();
    void CheckDeadline();
    void ForgetScene();
    void FinishToneMapperStep(int status);

    // ---- Workers
    void RunWorkers(const std::function<void(CZRTWorker*)>& run);
    void BindWorker(CZRTWorker* worker);
    void ResetWorkerStats();
    void MergeWorkerStats();

    // ---- Preparation (preparation_passes)
    void PassPrepare();
    void PassLayers();
    void PassKdTrees();
    void PassLights();
    void PassLightTracing();
    void PassToneMapData();
    void BuildMeshTrees();
    void FillSampleTable();
    void SampleToneMapBlock(int block, CZRTWorker* worker);
    CZRTShading MakeShading(int round) const;

    // ---- Samples (sampling_passes)
    void PassMainSamples();
    void PassAASamples();
    void PassMultiPass();
    void PassFinish();
    void LaunchTiles(const std::function<bool(CZRTWorker*)>& renderTile,
                     const std::function<void(int x, int y, uint8_t rgb[3])>& getPixel);
    void WritePixels(int tile, const std::function<void(int x, int y, uint8_t rgb[3])>& getPixel);
    bool RenderMainSamples(const CZRTShading& shading, CZRTWorker* worker);
    void StartTileInFilm(const CZRTTileRef& tile);
    bool RenderAASamples(const CZRTShading& shading, CZRTWorker* worker);
    bool RenderRound(const CZRTShading& shading, CZRTWorker* worker);
    void MakeRay(float x, float y, int pixel, int index, CZRTThreadContext* context) const;
    void TraceLevel(const CZRTShading& shading, int count, CZRTWorker* worker) const;
    bool KeepsAASamples() const;

    // ---- Anti-aliasing (aa_selection)
    void PassSelectAA();
    uint64_t FindEdgePixels(int tile);
    bool IsEdge(const CZRTPixelHit& a, const CZRTPixelHit& b) const;
    bool HasOtherColor(const uint8_t a[3], const uint8_t b[3]) const;

    // ---- Layers (layer_images)
    void AddOutputLayers();
    void SplatLayers(CZRTWorker* worker);
    bool IsInLayers(const CZRTPixelHit& hit) const;
    float GetLayerReflection(int pixel, CZRTThreadContext* context, CZVector3* color) const;

    // ---- Changes of the scene (scene_sync)
    bool CheckView(bool* imageDiscarded);
    bool CheckObjectSet(bool* imageDiscarded);
    bool CheckMovedObjects();
    bool CheckShadows();
    bool CheckLights();
    bool CheckMaterials(bool* imageDiscarded);
    void TakeView();
    CZRTPixelBox GetRenderBox() const;
    void UpdateRenderBox();
    void UpdateShapeList();
    void RemapPixelHits(const std::vector<int>& map, bool hasNewShapes);
    void MarkTilesOfShape(const CZRTShape& shape);
    void MarkTilesOfShapes(const std::vector<bool>& shapes);

    // ---- Changes of the settings (setting_changes)
    bool ReadSettingsFromWorld();
    void ApplySettings(const CZRTSettings& settings);
    void ApplyQualityMode();
    void SetLegacyMode(bool on);
    void SetSmartUpdate(bool on);

    IZRTSceneSource* m_scene = nullptr;
    CZEntityAddr m_camera;

    CZRTSettings m_settings;
    CZRTSettings m_worldSettings;  // before changes by the quality mode
    SettingsSeen m_settingsSeen;
    int m_qualityMode = 0;         // requested
    int m_appliedQualityMode = 0;  // in use
    CZRTSunSky m_sunSky;

    // The picture.
    int m_width = 0;
    int m_height = 0;
    CZImageBuffer m_image;
    CZRTFilm m_film;
    Layers m_layers;
    int m_layerRequest = 0;
    bool m_premultBaseAlpha = true;
    CZRTTiles m_tiles;
    CZRTStaleness m_stale{&m_tiles};

    // The view that the render uses.
    ViewSeen m_viewSeen;
    CZMatrix4 m_viewProjection;
    CZRTCameraRays m_rays;
    CZVector3 m_background;       // linear
    CZVector3 m_sceneBackground;  // the scene light that the tone mapper shows as m_background

    // The scene that the render uses.
    CZRTSceneCopy m_copy;
    CZRTLightCache m_lightCache;
    CZKdTreeBuildStats m_meshTreeStats;

    // The samples of a multi-pass render.
    CZRTSampleCounts m_counts;
    std::vector<CZRTSampleTableEntry> m_sampleTable;
    int m_round = 0;
    bool m_stopRounds = false;

    // Workers.
    std::unique_ptr<CZRTThreadData> m_threads;
    int m_workerCount = 1;
    CZRTWorkQueue m_queue;
    CZRTWorkQueue m_writeQueue;            // tiles to write once all samples are there
    std::vector<uint8_t> m_renderedTiles;  // in the current launch

    // The progress of the render.
    int m_state = kZRTStateRestartPending;
    int m_subState = 0;  // 0 when a pass starts
    int m_nextItem = 0;
    bool m_timedOut = false;
    bool m_hasTime = false;
    CZTimeStamp m_deadline;
    CZTimeStamp m_startTime;
    CZRTStats m_stats;
    CZKdTreeTraversalStats m_traversalStats;
    bool m_toneMapperOnly = false;
    // The planned progress steps per tile.
    int m_mainSteps = 0;
    int m_aaSteps = 0;
    static constexpr int kRoundSteps = 20;  // in each round of the multi-pass mode
};
