// The first passes of a render: they copy the scene, compute how light spreads in it, and estimate the
// brightness of the picture.
#include <algorithm>
#include <cmath>

#include "core/status.h"
#include "geometry/mesh_surface.h"
#include "raytracer/rt_controller.h"
#include "raytracer/scene_source.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/world.h"

namespace {

const CZRTLayerMode kPictureLayer{true, true, false};
const CZRTLayerMode kInvertedLayer{false, false, true};
const CZKdTreeParams kMeshTreeParams;

}  // namespace

// ---- 0: the scene and the camera

void CZRTController::PassPrepare() {
    const bool filter = m_settings.filmFilter;
    m_layers.luminance1 = m_film.AddColorLayer("Luminance1", filter, kPictureLayer);
    // An index of -1 stands for a layer that doesn't exist. MakeShading tests the occlusion index
    // this way.
    m_layers.luminance2 =
        m_settings.twoLuminanceLayers ? m_film.AddColorLayer("Luminance2", filter, kPictureLayer) : -1;
    m_layers.occlusion = m_settings.multiPass && m_settings.occlusionSamples > 0
                             ? m_film.AddGrayLayer("Occlusion", true, kInvertedLayer)
                             : -1;
    m_rays.Setup(GetCamera(), m_width, m_height, m_settings.panoramic);
    // At least one worker runs, and no more than there are per-thread records, because workers are
    // looked up by index.
    m_workerCount = std::clamp(m_scene->GetWorkerThreads(), 1, m_threads->GetCount());

    // A copy that is no longer intact can't be updated in parts, so everything counts as stale and
    // the branch below rebuilds it.
    if (!m_copy.IsIntact()) m_stale.MarkEverything();
    // Without smart updates, each render computes the light cache again, and with it all colours.
    if (!m_settings.smartUpdate) m_stale.lightCache = true;
    // Earlier rounds without a layer of their own have mixed their samples into the main layer, so shade that
    // again.
    if (m_settings.multiPass && !m_settings.twoLuminanceLayers) m_stale.MarkColors();
    // All later results derive from the shapes, so a rebuild makes them stale too. The shapes flag
    // is cleared last, because marking everything would set it again.
    if (m_stale.shapes) {
        m_copy.RebuildShapes();
        m_copy.RebuildMeshes();
        m_stale.MarkEverything();
        m_stale.shapes = false;
    } else {
        m_copy.RefreshMaterials();
    }
    // Only requests the images. PassLayers checks in this or a later step whether they have
    // arrived.
    m_copy.RequestImages();
    m_round = kZRTRoundMain;
    m_stopRounds = false;
    AdvanceState();
}

// ---- 1: materials and layers

void CZRTController::PassLayers() {
    // The render waits for pictures that are still loading.
    if (m_copy.IsWaitingForImage()) {
        // The state isn't advanced, so RunPasses returns after this pass, the caller is told that
        // there is more work, and the next step tries again.
        m_timedOut = true;
        return;
    }
    if (m_copy.UpdateHoles()) m_stale.MarkShadows();
    m_copy.PrepareMaterials(m_settings, &m_sunSky);
    AddOutputLayers();
    AdvanceState();
}

// ---- 2: the trees

void CZRTController::PassKdTrees() {
    if (m_stale.sceneTree) {
        m_copy.BuildSceneTree(&m_threads->GetWorker(0).buildBuffers);
        m_threads->GetWorker(0).buildBuffers.Release();
        m_copy.RecordPoses();
        m_stale.sceneTree = false;
        m_stale.lights = true;  // their rays depend on the size of the scene
    }
    // The trees can be outdated without the flag being set, so the copy is asked as well.
    // RunPasses abandons the render if they still aren't current after this pass.
    if (m_stale.meshTrees || !m_copy.AreTreesCurrent()) BuildMeshTrees();
    m_stale.meshTrees = false;
    AdvanceState();
}

// Workers take meshes from a shared queue one at a time, so a large mesh holds up only the worker
// that builds it. The worker contexts aren't bound here, since the counts and the sample table
// they need are only set up in PassLights.
void CZRTController::BuildMeshTrees() {
    const auto& meshes = m_copy.GetMeshes();
    m_queue.Fill(0, int(meshes.size()));

    ZRunRTWorkers(std::min(m_workerCount, int(meshes.size())), [&](int index) {
        CZRTWorker& worker = m_threads->GetWorker(index);
        for (int item; m_queue.Pop(&item);) {
            CZMeshSurface* mesh = meshes[item]->GetMesh();
            worker.buildBuffers.Reserve(mesh->GetTriangleCount(), 0);
            mesh->PrepareKdTree(true, &kMeshTreeParams, &worker.buildBuffers);
            meshes[item]->MarkCurrent();
        }
        worker.buildBuffers.Release();
    });

    // The statistics include meshes that have kept their trees.
    m_meshTreeStats = {};
    for (const auto& mesh : meshes)
        if (const CZKdTree* tree = mesh->GetMesh()->GetKdTree()) m_meshTreeStats.Merge(tree->GetBuildStats());
}

// ---- 3: the lights

void CZRTController::PassLights() {
    m_sunSky.Prepare();
    if (m_stale.lights) {
        // The light bits in the stored hits refer to the old lights.
        if (m_copy.HaveLightsMoved(m_sunSky)) m_stale.MarkShadows();
        // The comparison above must come first, since building the lights replaces the old ones
        // that it compares with.
        m_copy.BuildLights(&m_sunSky);
        m_copy.UpdateMatrices();
        float power = 0;
        // Two loops are needed because each share depends on the total. With average powers of 30
        // and 10, both lights are given the total of 40 along with the number of paths.
        for (const auto& light : m_copy.GetLights()) {
            light->Setup(m_settings, GetCamera(), m_copy.GetExtent());
            power += light->GetAveragePower();
        }
        for (const auto& light : m_copy.GetLights()) light->SetPathShare(power, m_settings.lightPaths);
        m_stale.lights = false;
    }
    for (const auto& light : m_copy.GetLights()) light->photonsEmitted = 0;
    // Every thread's remembered occluders are reset, not just those of the workers in use, so none
    // refers to a hit from an earlier render.
    for (int i = 0; i < m_threads->GetCount(); i++) {
        auto& occluders = m_threads->GetWorker(i).context.occluders;
        std::fill(occluders.begin(), occluders.end(), CZRTPixelHit());
    }
    m_counts = ZCountRTSamples(m_settings, int(m_copy.GetLights().size()));
    FillSampleTable();
    CheckDeadline();
    AdvanceState();
}

// The table only grows, unless none is needed and it is emptied. If it holds 1024 entries and 256
// are needed, it stays as it is. If 4096 are needed, all are written again from the start of the
// sequence, so the first 1024 keep their values.
void CZRTController::FillSampleTable() {
    const size_t size = size_t(m_counts.GetTableSize(m_settings));
    if (size == 0) m_sampleTable.clear();
    if (size <= m_sampleTable.size()) return;
    m_sampleTable.resize(size);
    CZHalton sequence;
    sequence.Init();
    for (CZRTSampleTableEntry& entry : m_sampleTable)
        sequence.NextPoint4D(&entry.image[0], &entry.image[1], &entry.light[0], &entry.light[1]);
}

// ---- 4: light tracing, one light after the other

void CZRTController::PassLightTracing() {
    // m_subState lets this pass resume in a later step: 0 means not begun, n means that light n -
    // 1 is next, and one more than the number of lights means done. Without tracing it goes
    // straight to the end, with 3 lights to 4, and the loop is skipped.
    const auto& lights = m_copy.GetLights();
    const bool traces = m_settings.lightTracing && m_stale.lightCache;
    if (m_subState == 0) {
        if (traces)
            m_lightCache.Begin(m_settings, m_copy.GetShapes(), lights, m_copy.GetSceneTree(),
                               &m_threads->GetWorker(0).traversal, m_copy.GetExtent().startMargin);
        m_subState = traces ? 1 : int(lights.size()) + 1;
    }
    const CZTimeStamp start = CZTimeStamp::Now();
    while (!m_timedOut && m_subState <= int(lights.size())) {
        // A light that isn't finished yet returns false and is continued in the next turn or step.
        // The deadline is checked after the call, so even a step without any budget makes some
        // progress.
        if (m_lightCache.TraceLight(lights[m_subState - 1].get())) m_subState++;
        CheckDeadline();
    }
    m_stats.lightTracingTime += start.GetAgeMs();
    if (m_subState <= int(lights.size())) return;
    if (traces) {
        const CZTimeStamp traced = CZTimeStamp::Now();
        m_lightCache.Finish(m_settings);
        m_stats.cacheUpdateTime += traced.GetAgeMs();
    }
    // Light that was traced again changes the brightness of the picture. An earlier request to
    // measure it is kept.
    m_stale.brightness |= m_stale.lightCache;
    m_stale.lightCache = false;
    AdvanceState();
}

// ---- 5: the brightness of the picture

CZRTShading CZRTController::MakeShading(int round) const {
    CZRTShading shading;
    shading.settings = &m_settings;
    shading.counts = &m_counts;
    shading.scene = &m_copy;
    shading.cameraRays = &m_rays;
    shading.lightCache = m_settings.lightTracing ? &m_lightCache : nullptr;
    // m_sceneBackground is derived from the tone mapper at the end of PassToneMapData, so it can't
    // be used for the samples that the tone mapper itself is computed from.
    shading.background = round == kZRTRoundToneMap ? CZVector3() : m_sceneBackground;
    shading.round = round;
    shading.withOcclusion = m_layers.occlusion >= 0 && round >= kZRTRoundMain;
    shading.withShadowLayer = (m_layerRequest & kZRTLayerShadow) != 0;
    return shading;
}

void CZRTController::PassToneMapData() {
    CZRTToneMapper& toneMapper = m_film.toneMapper;
    CZWorld* world = GetWorld();
    // A locked tone mapper keeps its values and takes no samples, but the steps after this block
    // still run.
    if (!toneMapper.IsLocked() && m_stale.brightness) {
        // Every second tile of every second row gives one sample.
        const int across = m_tiles.GetHalfAcross(), down = m_tiles.GetHalfDown();
        // Rounds up, so that a last, partly filled block isn't lost. If a block held 64 samples,
        // 40 by 30 tiles would give (1200 + 63) / 64 = 19 blocks, the last with 1200 - 18 * 64 =
        // 48 samples.
        const int blocks = (across * down + kZRTTilePixels - 1) / kZRTTilePixels;
        const CZTimeStamp start = CZTimeStamp::Now();
        toneMapper.ResetStatistics(across, down);
        m_queue.Fill(0, blocks);
        RunWorkers([&](CZRTWorker* worker) {
            for (int block; m_queue.Pop(&block);) SampleToneMapBlock(block, worker);
        });
        toneMapper.Compute(m_settings.toneMapKey, m_settings.toneMapWhite);
        if (world) toneMapper.Store(&world->GetToneMapSettings());
        m_stats.toneMappingTime += start.GetAgeMs();
        CheckDeadline();
    }
    // Stored colours were made for the old brightness, so they have to be shaded again.
    if (m_stale.brightness) m_stale.MarkColors();
    m_stale.brightness = false;
    m_sceneBackground = toneMapper.GetSceneColor(m_background);
    AdvanceState();
}

// Handles one block of samples as a batch, in a fixed order: make the rays, trace them, get the
// attributes of the hits, test the lights, shade. Each stage reads what the earlier ones left in
// the worker's level 0.
void CZRTController::SampleToneMapBlock(int block, CZRTWorker* worker) {
    const int first = block * kZRTTilePixels;
    const int count = std::min(kZRTTilePixels, m_tiles.GetHalfAcross() * m_tiles.GetHalfDown() - first);
    CZRTLevel& level = worker->context.GetLevel(0);
    level.hits = level.ownHits.data();
    for (int i = 0; i < count; i++) {
        const CZRTTileRef tile = m_tiles.GetTile(m_tiles.GetHalfGridTile(first + i));
        MakeRay(float(tile.x), float(tile.y), i, i, &worker->context);
    }
    const CZRTShading shading = MakeShading(kZRTRoundToneMap);
    TraceLevel(shading, count, worker);
    shading.GetHitAttributes(count, 0, worker);
    if (m_settings.shadowTests) shading.ComputeLightVisibility(count, 0, worker);
    shading.ShadeBatch(count, 0, worker);
    // The sample index is unique over all blocks, so workers fill separate entries.
    for (int i = 0; i < count; i++) m_film.toneMapper.AddSample(level.rays[i].color, first + i);
}
