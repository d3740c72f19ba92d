// The ray tracer's copy of the scene: the shapes, materials and lights of the current world, and the trees
// that rays traverse.
//
// The scene may change between the steps of a render. The copy holds tracked references to the entities, and
// IsIntact tells whether they all still exist. If not, the copy must be rebuilt before use. While workers
// run, the meshes are open for reading (OpenMeshes).
#pragma once

#include <array>
#include <memory>
#include <unordered_map>
#include <vector>

#include "entity/entity_addr.h"
#include "geometry/kd_tree.h"
#include "raytracer/material_list.h"
#include "raytracer/rt_light.h"
#include "raytracer/rt_shape.h"

class CZMeshSurface;
class CZObject;
class CZRTSunSky;
class IZRTSceneSource;
struct CZRTSettings;

// A mesh, which several shapes may share.
struct CZRTMesh {
    CZEntityAddr geometry;

    CZMeshSurface* GetMesh() const;
    // Whether the mesh, except for its texture coordinates, is the same as at the last call of MarkCurrent,
    // which follows the building of its tree.
    bool IsCurrent() const;
    void MarkCurrent();

private:
    std::array<int, 5> m_version = {};
};

class CZRTSceneCopy {
public:
    CZRTSceneCopy();
    ~CZRTSceneCopy();

    void Bind(IZRTSceneSource* scene);
    void Release();

    // ---- Shapes. Hits refer to them by their index in the list.

    const std::vector<std::unique_ptr<CZRTShape>>& GetShapes() const { return m_shapes; }
    int FindShape(const CZObject* object) const;  // -1 for none

    // Whether an object belongs in the list. Also sets the marks that viewers need.
    bool IsWanted(CZObject* object) const;
    // Whether objects have been added or removed. An object with a new mesh counts as a new object.
    bool HasOtherObjects() const;
    void RebuildShapes();
    // Removes unwanted shapes and appends new ones. The map gives the new index of each old shape, -1 for
    // removed ones.
    void UpdateShapes(std::vector<int>* map, int* firstAdded);

    // ---- Meshes and trees

    void RebuildMeshes();
    std::vector<std::unique_ptr<CZRTMesh>>& GetMeshes() { return m_meshes; }
    const CZKdTree& GetSceneTree() const { return m_sceneTree; }
    const CZRTSceneExtent& GetExtent() const { return m_extent; }
    void BuildSceneTree(CZKdTreeBuildBuffers* buffers);
    void RecordPoses();
    // Finds the shapes that cast a shadow. Returns whether any has started or stopped since the last call.
    bool UpdateShadowCasters();

    // Whether all entities exist, and every shape has the same mesh and pose entity as before.
    bool IsIntact() const;
    bool AreTreesCurrent() const;
    // Whether a mesh has been edited, or will be rebuilt when it is read.
    bool HasChangedMeshes() const;
    void OpenMeshes();
    void CloseMeshes();
    // Updates all cached matrices, since workers may only read them.
    void UpdateMatrices();

    // ---- Materials

    void RefreshMaterials();
    void RequestImages();
    bool IsWaitingForImage() const;
    // Flags the shapes whose material or texture coordinates have changed since they were prepared; none
    // before the first time.
    std::vector<bool> FindChangedLooks() const;
    // Finds the shapes whose pictures have holes. Returns whether these may have changed.
    bool UpdateHoles();
    void PrepareMaterials(const CZRTSettings& settings, const CZRTSunSky* sunSky);

    // ---- Lights, at most as many as pixel records have bits for.

    const std::vector<std::unique_ptr<CZRTLight>>& GetLights() const { return m_lights; }
    void BuildLights(const CZRTSunSky* sunSky);
    // Whether the set of light sources would be different now, or one of them has changed. HaveLightsMoved
    // ignores changes that don't affect shadows.
    bool HaveLightsMoved(const CZRTSunSky& sunSky) const;
    bool HaveLightsChanged(const CZRTSunSky& sunSky) const;

private:
    struct LightSource {
        CZObject* object;
        enum Kind { kLight, kEmitter, kSun, kSky } kind;
        bool operator==(const LightSource&) const = default;
    };
    std::vector<LightSource> FindLightSources(const CZRTSunSky& sunSky) const;
    void AddShape(CZObject* object);
    bool HasChanged(const CZRTShape& shape) const;  // or was deleted
    void ClearLights();

    IZRTSceneSource* m_scene = nullptr;
    CZRTMaterialList m_materials;
    std::vector<std::unique_ptr<CZRTShape>> m_shapes;
    std::unordered_map<const CZObject*, int> m_shapeIndices;
    std::vector<std::unique_ptr<CZRTMesh>> m_meshes;
    std::vector<CZMeshSurface*> m_openMeshes;
    std::vector<std::unique_ptr<CZRTLight>> m_lights;
    std::vector<LightSource> m_lightSources;  // only for comparison
    bool m_areMaterialsPrepared = false;

    CZKdTree m_sceneTree;
    CZRTSceneExtent m_extent;
};
