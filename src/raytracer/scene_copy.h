// What a render works on: the shapes, materials and lights of the current world as the ray tracer uses them,
// and the trees that its rays go through.
//
// The scene goes on changing between the steps of a render. The copy refers to entities by tracked references
// and says when one of them is gone or another (IsIntact); nothing in it may be used then before it is built
// again. While workers run, the meshes are open for reading (OpenMeshes).
#pragma once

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

// One mesh, whatever the number of shapes that show it.
struct CZRTMesh {
    CZEntityAddr geometry;
    // The change counters with which the render took it over.
    int positionCount = 0;
    int topologyCount = 0;

    CZMeshSurface* GetMesh() const;
    bool IsTreeCurrent() const;
};

class CZRTSceneCopy {
public:
    CZRTSceneCopy();
    ~CZRTSceneCopy();

    void Bind(IZRTSceneSource* scene);
    void Release();

    // ---- Shapes. Their place in the list is the index that hits give.

    const std::vector<std::unique_ptr<CZRTShape>>& GetShapes() const { return m_shapes; }
    int FindShape(const CZObject* object) const;  // -1 for none

    // Whether an object belongs in the list. Marks it as viewers need it.
    bool IsWanted(CZObject* object) const;
    // Whether objects have come or gone. One with another mesh is another object.
    bool HasOtherObjects() const;
    void RebuildShapes();
    // Takes out what isn't wanted any more and adds what is new at the end. The map gives each old shape's
    // new index, -1 when it is gone.
    void UpdateShapes(std::vector<int>* map, int* firstAdded);

    // ---- Meshes and trees

    void RebuildMeshes();
    std::vector<std::unique_ptr<CZRTMesh>>& GetMeshes() { return m_meshes; }
    const CZKdTree& GetSceneTree() const { return m_sceneTree; }
    const CZRTSceneExtent& GetExtent() const { return m_extent; }
    void BuildSceneTree(CZKdTreeBuildBuffers* buffers);
    void RecordPoses();
    // Whether a shape has begun or ceased to cast a shadow since this was asked last.
    bool TakeOtherShadows();

    // Whether every entity is still there and is what the copy was made of.
    bool IsIntact() const;
    bool AreTreesCurrent() const;
    // Whether a mesh was edited, or will be built anew when it is read.
    bool HasOtherMeshes() const;
    void OpenMeshes();
    void CloseMeshes();
    // Brings the matrices of everything up to date, which workers may only read.
    void UpdateMatrices();

    // ---- Materials

    void RefreshMaterials();
    void RequestImages();
    bool IsWaitingForImage() const;
    // The shapes whose material has changed since it was prepared; none before the first time.
    std::vector<bool> FindOtherLooks() const;
    void PrepareMaterials(const CZRTSettings& settings, const CZRTSunSky* sunSky);

    // ---- Lights, at most as many as pixel records have bits for.

    const std::vector<std::unique_ptr<CZRTLight>>& GetLights() const { return m_lights; }
    void BuildLights(const CZRTSunSky* sunSky);
    // Whether other sources than those of the present lights would be taken now, or one has changed. The
    // first leaves out changes that leave all shadows as they are.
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
    bool HasChanged(const CZRTShape& shape) const;  // or is gone
    void ClearLights();

    IZRTSceneSource* m_scene = nullptr;
    CZRTMaterialList m_materials;
    std::vector<std::unique_ptr<CZRTShape>> m_shapes;
    std::unordered_map<const CZObject*, int> m_shapeIndices;
    std::vector<std::unique_ptr<CZRTMesh>> m_meshes;
    std::vector<CZMeshSurface*> m_openMeshes;
    std::vector<std::unique_ptr<CZRTLight>> m_lights;
    std::vector<LightSource> m_lightSources;  // of the same; only to be compared
    bool m_areMaterialsPrepared = false;

    CZKdTree m_sceneTree;
    CZRTSceneExtent m_extent;
};
