/*
 * Mirrors the current world as flat lists that rays can index, and remembers counters and pointers
 * from which later calls tell what has changed. Shapes are gathered first, since the list of
 * meshes, the scene tree, the lights and the prepared materials are all derived from them. Most
 * queries compare the live entities with values stored at the last build or preparation, so
 * whoever rebuilds a part must also store its new values. Lights and shapes point at each other,
 * which is why the lights are dropped whenever a shape that gives light goes away.
 */
#include "raytracer/scene_copy.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>
#include <utility>

#include "geometry/mesh_surface.h"
#include "material/material.h"
#include "raytracer/object_marks.h"
#include "raytracer/rt_settings.h"
#include "raytracer/scene_source.h"
#include "raytracer/sun_sky.h"
#include "scene/full_ks.h"
#include "scene/lights.h"
#include "scene/ray_objects.h"
#include "scene/shape.h"
#include "scene/world.h"

CZMeshSurface* CZRTMesh::GetMesh() const {
    return static_cast<CZMeshSurface*>(geometry.GetEntity());
}

// The third and fourth number change with the normals.
static std::array<int, 5> GetVersion(const CZMeshSurface& mesh) {
    // The counter of the texture coordinates is left out on purpose: GetUVCount follows it for
    // each shape, so new coordinates alone don't make a tree outdated.
    return {mesh.GetPositionChangeCount(), mesh.GetTopologyChangeCount(), mesh.GetNormalMode(),
            mesh.GetNormalChangeCount(), mesh.IsSingleSided()};
}

bool CZRTMesh::IsCurrent() const {
    const CZMeshSurface* mesh = GetMesh();
    return mesh && GetVersion(*mesh) == m_version;
}

// The mesh must still exist here, unlike in IsCurrent, which answers false for a deleted one.
void CZRTMesh::MarkCurrent() {
    m_version = GetVersion(*GetMesh());
}

CZRTSceneCopy::CZRTSceneCopy() = default;
CZRTSceneCopy::~CZRTSceneCopy() = default;

void CZRTSceneCopy::Bind(IZRTSceneSource* scene) {
    m_scene = scene;
    m_materials.SetScene(scene);
}

void CZRTSceneCopy::Release() {
    // Open meshes are held as plain pointers, so their access ends before anything else is let go.
    // The lights go before the shapes that they were made from.
    CloseMeshes();
    ClearLights();
    m_shapes.clear();
    m_shapeIndices.clear();
    m_meshes.clear();
    m_sceneTree.Clear();
    m_materials.Clear();
    m_extent = {};
}

// ---- Shapes

int CZRTSceneCopy::FindShape(const CZObject* object) const {
    // The map is keyed by address, and a new object may get the address of a deleted one. The
    // tracked reference in the shape then no longer yields this object, so the stale entry counts
    // as not found.
    auto found = m_shapeIndices.find(object);
    return found == m_shapeIndices.end() || m_shapes[found->second]->GetObject() != object ? -1
                                                                                           : found->second;
}

bool CZRTSceneCopy::IsWanted(CZObject* object) const {
    // The marking comes first because it has to happen even for an object without a pose, which is
    // then turned down.
    return ZMarkForRayTracing(object, m_scene->GetDefaultMaterial()) && object->GetKS();
}

// Materials that transmit more than half of the light cast no shadow.
static bool CastsShadow(const CZRTShape& shape) {
    const CZMaterial* material = shape.GetObject()->GetMaterial();
    // A shape without a material casts a shadow if its flag is set. A transmission of exactly 0.5
    // still does, 0.51 doesn't.
    return shape.GetObject()->HasFlag(kZObjectRenderFlag) &&
           (!material || material->GetTransmission() <= 0.5f);
}

// Light falls through the holes in a picture. Pictures of thin cloth without holes cast a shadow.
static bool HasHoles(const CZRTShape& shape) {
    const CZMaterial* material = shape.GetMaterial() ? shape.GetMaterial()->GetMaterial() : nullptr;
    // A picture whose greatest transparency is 0.6 counts as cloth, one that reaches 1 has holes.
    return material && ZGetRayTracedImage(*material) && material->GetMaxTransparency(0) > 0.99f;
}

void CZRTSceneCopy::AddShape(CZObject* object) {
    // Taken before the shape is appended, so the size is the index that it will get.
    m_shapeIndices[object] = int(m_shapes.size());
    m_shapes.push_back(std::make_unique<CZRTShape>(static_cast<CZShape*>(object), &m_materials,
                                                   m_scene->GetDefaultMaterial()));
    CZRTShape* shape = m_shapes.back().get();
    // From here on these are the values to compare with: HasChanged looks at the mesh, IsIntact at
    // mesh and pose. The pose can be used unchecked because callers add only objects that passed
    // IsWanted.
    shape->mesh = shape->GetMesh();
    shape->pose = object->GetKS();
    shape->poseCount = object->GetKS()->GetChangeCount();
    shape->castsShadow = CastsShadow(*shape);
    shape->isExcludedFromLayers = object->IsExcludedFromLayers();
}

bool CZRTSceneCopy::HasChanged(const CZRTShape& shape) const {
    // The test for a deleted object must come first, as the last test hands the object on for
    // marking.
    return !shape.GetObject() || shape.GetMesh() != shape.mesh || !IsWanted(shape.GetObject());
}

bool CZRTSceneCopy::HasOtherObjects() const {
    // The loop runs on after the first new object, because IsWanted also sets marks, and the
    // remaining objects need theirs too.
    bool changed = false;
    for (CZObject* object : m_scene->GetCurrentWorld()->GetObjects())
        if (IsWanted(object) && FindShape(object) < 0) changed = true;
    return changed || std::any_of(m_shapes.begin(), m_shapes.end(),
                                  [&](const auto& shape) { return HasChanged(*shape); });
}

void CZRTSceneCopy::RebuildShapes() {
    ClearLights();
    m_shapes.clear();
    m_shapeIndices.clear();
    // Until PrepareMaterials has run again, the new shapes have no stored revisions, and
    // FindChangedLooks reports none of them as changed.
    m_areMaterialsPrepared = false;
    if (CZWorld* world = m_scene->GetCurrentWorld())
        for (CZObject* object : world->GetObjects())
            if (IsWanted(object)) AddShape(object);
    // Spare materials are released only now, so that those which the new shapes use again can stay
    // in the list.
    m_materials.ReleaseSpareMaterials();
    m_materials.ReleaseSpareTextures();
}

// Kept shapes retain their order. If B is removed from A, B, C, D and E is new, the map becomes 0,
// -1, 1, 2, firstAdded is 3, and E gets index 3.
void CZRTSceneCopy::UpdateShapes(std::vector<int>* map, int* firstAdded) {
    // Remove the old shapes, and close the gaps.
    map->assign(m_shapes.size(), -1);
    m_shapeIndices.clear();
    int kept = 0;
    for (size_t i = 0; i < m_shapes.size(); i++) {
        if (HasChanged(*m_shapes[i])) {
            // A light made from this shape must not outlive it. All lights go, so BuildLights has
            // to follow. Slots before this one may already be empty from moving, which ClearLights
            // allows for.
            if (m_shapes[i]->light) ClearLights();
            continue;
        }
        (*map)[i] = kept;
        m_shapeIndices[m_shapes[i]->GetObject()] = kept;
        // Only the pointer moves. The shape keeps its address, so lights made from it stay valid.
        if (int(i) != kept) m_shapes[kept] = std::move(m_shapes[i]);
        kept++;
    }
    m_shapes.resize(size_t(kept));

    *firstAdded = kept;
    // An object with a new mesh was dropped above and is missing from the indices, so it comes
    // back here as a new shape.
    for (CZObject* object : m_scene->GetCurrentWorld()->GetObjects())
        if (IsWanted(object) && !m_shapeIndices.count(object)) AddShape(object);
    m_materials.ReleaseSpareMaterials();
    m_materials.ReleaseSpareTextures();
}

// ---- Meshes and trees

void CZRTSceneCopy::RebuildMeshes() {
    std::unordered_map<const CZMeshSurface*, std::unique_ptr<CZRTMesh>> old;
    // Entries whose mesh was deleted are not carried over, and vanish when the list is cleared.
    for (auto& mesh : m_meshes)
        if (const CZMeshSurface* geometry = mesh->GetMesh()) old[geometry] = std::move(mesh);
    m_meshes.clear();

    // Meshes that are still shown keep their trees.
    std::unordered_set<const CZMeshSurface*> seen;
    for (const auto& shape : m_shapes) {
        CZMeshSurface* geometry = shape->GetMesh();
        // Shapes without a mesh are skipped, and a shared mesh is listed once: shapes with meshes
        // A, B, A give the list A, B.
        if (!geometry || !seen.insert(geometry).second) continue;
        auto found = old.find(geometry);
        if (found != old.end()) {
            // A kept mesh is not marked as current, so edits since its tree was built still show
            // in IsCurrent.
            m_meshes.push_back(std::move(found->second));
        } else {
            m_meshes.push_back(std::make_unique<CZRTMesh>());
            m_meshes.back()->geometry.SetEntity(geometry);
            // Reading may first rebuild the mesh and so raise its counters. They are therefore
            // taken while the mesh is open; otherwise the first reader would make it look edited.
            CZGeometryAccess access(geometry, kZGeomReadPositions | kZGeomReadTopology);
            m_meshes.back()->MarkCurrent();
        }
    }
}

bool CZRTSceneCopy::UpdateShadowCasters() {
    bool changed = false;
    for (const auto& shape : m_shapes) {
        // Shapes of deleted objects keep their last state. For the others, a difference between
        // two truth values means that flipping gives the new one.
        if (!shape->GetObject() || shape->castsShadow == CastsShadow(*shape)) continue;
        shape->castsShadow = !shape->castsShadow;
        changed = true;
    }
    return changed;
}

// All objects must still exist. The pose entities are stored anew here, so IsIntact compares with
// those that the tree was built from.
void CZRTSceneCopy::BuildSceneTree(CZKdTreeBuildBuffers* buffers) {
    m_sceneTree.Reset();
    std::vector<CZObject*> objects;
    for (const auto& shape : m_shapes) {
        objects.push_back(shape->GetObject());
        shape->pose = shape->GetObject()->GetKS();
    }
    std::vector<CZKdTreeObject> placed = ZGetRayObjects(objects.data(), int(objects.size()));
    // Relies on the placed objects being in the order of the shapes, one for each.
    for (size_t i = 0; i < placed.size(); i++) placed[i].castsShadow = m_shapes[i]->castsShadow;

    CZKdTreeParams params;
    int exponent = 0;
    // The exponent is the number of binary digits of the count, so the depth grows with its
    // logarithm: 5 objects give 3 and a depth of 6, 8 objects give 4 and 8. An empty scene gives
    // 0, which is raised to 1.
    std::frexp(float(objects.size()), &exponent);
    params.maxDepth = unsigned(2 * std::max(exponent, 1));
    params.minPrimsPerTree = 1;
    params.minPrimsPerLeaf = 0;
    params.maxBadSplits = 2;
    params.traversalCost = 10;
    params.intersectionCost = 20;
    if (!objects.empty()) {
        buffers->Reserve(int(objects.size()), int(params.maxDepth));
        m_sceneTree.BuildOverObjects(std::move(placed), params, buffers);
    }

    const CZBox3D& bounds = m_sceneTree.GetBounds();
    const CZVector3 size = bounds.GetSize();
    const float side = std::max({size.x, size.y, size.z});
    // Written as a negation so that a side that is not a number also ends here. The extent then
    // keeps its former values.
    if (!(side > 0 && std::isfinite(side))) return;

    // Far from the origin, rounding puts places on a surface farther below it than a small part of the scene.
    // With too small a margin, the surface would shade itself. Reflected and transmitted rays skip their own
    // triangle; a larger margin would also skip what lies close behind glass.
    float farthest = 0;
    // The greatest distance from the origin along an axis: a box from -30 to 10 gives 30.
    for (int i = 0; i < 3; i++) farthest = std::max({farthest, -bounds.min[i], bounds.max[i]});
    const float rounding = 5e-7f * farthest;
    // With a side of 10 and a farthest coordinate of 1000, rounding is 0.0005. The second value
    // stays at 0.001, but the fourth rises from 0.00001 to 0.0005. At 10000, rounding is 0.005 and
    // decides both.
    m_extent = {1e-6f * side, std::max(1e-4f * side, rounding), 2 * side, std::max(1e-6f * side, rounding)};
}

void CZRTSceneCopy::RecordPoses() {
    for (const auto& shape : m_shapes) shape->poseCount = shape->GetObject()->GetKS()->GetChangeCount();
}

// Compares identities, not contents: a moved object or an edited mesh leaves the copy intact. A
// shape without a mesh does not. Methods that use objects and poses unchecked, such as
// UpdateMatrices, depend on a true answer.
bool CZRTSceneCopy::IsIntact() const {
    for (const auto& shape : m_shapes) {
        const CZShape* object = shape->GetObject();
        if (!object || !shape->mesh || shape->GetMesh() != shape->mesh || object->GetKS() != shape->pose)
            return false;
    }
    for (const auto& mesh : m_meshes)
        if (!mesh->GetMesh()) return false;
    for (const auto& light : m_lights)
        if (!light->GetSource() || !light->GetSource()->GetKS()) return false;
    return true;
}

// Doesn't open the meshes, so a rebuild that is still due goes unnoticed here; HasChangedMeshes
// finds it.
bool CZRTSceneCopy::AreTreesCurrent() const {
    return std::all_of(m_meshes.begin(), m_meshes.end(), [](const auto& mesh) { return mesh->IsCurrent(); });
}

bool CZRTSceneCopy::HasChangedMeshes() const {
    return std::any_of(m_meshes.begin(), m_meshes.end(), [](const auto& mesh) {
        if (!mesh->GetMesh()) return true;
        // Opening the mesh carries out a rebuild that is due, and only then do the counters tell
        // the truth.
        CZGeometryAccess access(mesh->GetMesh(), kZGeomReadPositions | kZGeomReadTopology);
        return !mesh->IsCurrent();
    });
}

void CZRTSceneCopy::OpenMeshes() {
    constexpr unsigned kForRays =
        kZGeomReadPositions | kZGeomReadFaceNormals | kZGeomReadTopology | kZGeomReadRenderVertices;
    for (const auto& mesh : m_meshes) {
        // The pointers are kept apart from m_meshes, so CloseMeshes ends access to exactly the
        // meshes that were opened, even if that list has changed meanwhile.
        m_openMeshes.push_back(mesh->GetMesh());
        m_openMeshes.back()->BeginAccess(kForRays);
    }
}

void CZRTSceneCopy::CloseMeshes() {
    for (CZMeshSurface* mesh : m_openMeshes) mesh->EndAccess();
    m_openMeshes.clear();
}

void CZRTSceneCopy::UpdateMatrices() {
    for (const auto& shape : m_shapes) shape->GetObject()->GetKS()->UpdateMatrices();
    // Light objects need not be among the shapes, so their poses are updated separately.
    for (const auto& light : m_lights) light->GetSource()->GetKS()->UpdateMatrices();
}

// ---- Materials

void CZRTSceneCopy::RefreshMaterials() {
    for (const auto& material : m_materials.GetMaterials()) material->MarkForTextureCheck();
    for (const auto& shape : m_shapes)
        if (shape->GetObject()) shape->UpdateMaterial(&m_materials, m_scene->GetDefaultMaterial());
    // Comes after the shapes have switched materials, when the ones they left are no longer in
    // use.
    m_materials.ReleaseSpareMaterials();
}

void CZRTSceneCopy::RequestImages() {
    for (const auto& material : m_materials.GetMaterials())
        if (material->GetRefCount() > 1) material->RequestImage();
}

bool CZRTSceneCopy::IsWaitingForImage() const {
    return std::any_of(m_materials.GetMaterials().begin(), m_materials.GetMaterials().end(),
                       [](const auto& material) { return material->IsImagePending(); });
}

static int GetMaterialRevision(const CZRTShape& shape) {
    CZMaterial* material = shape.GetMaterial() ? shape.GetMaterial()->GetMaterial() : nullptr;
    // With -1 for no material, gaining or losing one also shows as a change.
    return material ? int(material->GetRevision()) : -1;
}

// The counter of the texture coordinates, if the shape shows those of its mesh. OpenGL overwrites them for
// materials that project their picture.
static int GetUVCount(const CZRTShape& shape) {
    // A constant 0 for other shapes keeps the coordinates that OpenGL writes from looking like an
    // edit.
    return shape.ShowsMeshUVs() && shape.GetMesh() ? shape.GetMesh()->GetUVChangeCount() : 0;
}

// The meshes onto which shapes project pictures in different ways. OpenGL projects them anew in every frame.
static std::unordered_set<const CZMeshSurface*> FindProjectedAnew(
    const std::vector<std::unique_ptr<CZRTShape>>& shapes) {
    std::unordered_map<const CZMeshSurface*, std::pair<int, int>> projections;
    std::unordered_set<const CZMeshSurface*> found;
    for (const auto& shape : shapes) {
        const CZMaterial* material = shape->GetMaterial() ? shape->GetMaterial()->GetMaterial() : nullptr;
        if (!material || !material->GetImageMap()) continue;
        const CZTexturePlacement& placement = material->GetPlacement();
        const std::pair projection(placement.GetUVProjection(), placement.GetProjectionAxis());
        if (projection.first == kZUVOfMesh || projection.first == kZUVSphereMapping) continue;
        const CZMeshSurface* mesh = shape->GetMesh();
        // The first projection found for a mesh stays in the map. A later shape with another
        // projection, or the same one along another axis, adds the mesh to the result.
        if (projections.try_emplace(mesh, projection).first->second != projection) found.insert(mesh);
    }
    return found;
}

std::vector<bool> CZRTSceneCopy::FindChangedLooks() const {
    std::vector<bool> changed(m_shapes.size());
    const auto projectedAnew = FindProjectedAnew(m_shapes);
    // Before the first preparation the loop doesn't run, and all flags stay false. A shape can
    // also be flagged because another shape on its mesh has changed its projection.
    for (size_t i = 0; m_areMaterialsPrepared && i < changed.size(); i++)
        changed[i] = m_shapes[i]->materialRevision != GetMaterialRevision(*m_shapes[i]) ||
                     m_shapes[i]->uvCount != GetUVCount(*m_shapes[i]) ||
                     m_shapes[i]->projectsAnew != projectedAnew.contains(m_shapes[i]->GetMesh());
    return changed;
}

// Must run before PrepareMaterials, which stores the new revisions and so hides the changes.
bool CZRTSceneCopy::UpdateHoles() {
    const std::vector<bool> changedLooks = FindChangedLooks();
    bool changed = false;
    for (size_t i = 0; i < m_shapes.size(); i++) {
        const bool hadHoles = std::exchange(m_shapes[i]->hasHoles, HasHoles(*m_shapes[i]));
        // Having holes both before and after still counts, since a new picture may have them
        // elsewhere. A changed look without holes at either time doesn't matter.
        changed |= changedLooks[i] && (hadHoles || m_shapes[i]->hasHoles);
    }
    return changed;
}

void CZRTSceneCopy::PrepareMaterials(const CZRTSettings& settings, const CZRTSunSky* sunSky) {
    for (const auto& material : m_materials.GetMaterials()) {
        if (!material->GetMaterial()) continue;
        material->RefreshTexture(&m_materials, true);
        material->Update(settings, sunSky);
    }
    // Materials have chosen their textures by now, so replaced ones can go before time is spent on
    // preparing them.
    m_materials.ReleaseSpareTextures();
    for (const auto& texture : m_materials.GetTextures())
        if (texture->HasSource()) texture->Prepare();
    const auto projectedAnew = FindProjectedAnew(m_shapes);
    for (const auto& shape : m_shapes) {
        shape->Prepare();
        // These three are what FindChangedLooks compares with, so they are stored together and for
        // all shapes.
        shape->materialRevision = GetMaterialRevision(*shape);
        shape->projectsAnew = projectedAnew.contains(shape->GetMesh());
        shape->uvCount = GetUVCount(*shape);
    }
    m_areMaterialsPrepared = true;
}

// ---- Lights

// Lights come first, then emissive shapes, then portals, as long as there is room.
std::vector<CZRTSceneCopy::LightSource> CZRTSceneCopy::FindLightSources(const CZRTSunSky& sunSky) const {
    std::vector<LightSource> sources;
    for (CZObject* object : m_scene->GetLights()) {
        const auto* light = static_cast<const CZLight*>(object);
        // A pose is required because UpdateMatrices and IsIntact count on each light source having
        // one.
        if (sources.size() < kZMaxRTLights && light->IsOn() && light->GetIntensity() >= 0.0001f &&
            object->HasFlag(kZObjectRayTraced) && object->GetKS())
            sources.push_back({object, LightSource::kLight});
    }

    auto shines = [&](CZShape* shape, int state) {
        const CZMaterial* material = shape->GetMaterial();
        // The search for the shape matters to BuildLights, which uses the index without checking
        // it.
        return material && material->IsEmitterOn() && material->GetEmitterState() == state &&
               shape->IsVisible() && shape->HasFlag(kZObjectRayTraced) && FindShape(shape) >= 0;
    };
    for (CZShape* shape : m_scene->GetEmitterShapes())
        if (sources.size() < kZMaxRTLights && shines(shape, kZEmitterLight))
            sources.push_back({shape, LightSource::kEmitter});

    // A portal takes one place for the sun and one for the sky. If it needs two and one is left,
    // it is skipped as a whole, not split.
    const size_t lightsOfPortal = size_t(sunSky.HasSun()) + size_t(sunSky.HasSky());
    if (lightsOfPortal == 0) return sources;
    for (CZShape* shape : m_scene->GetPortalShapes()) {
        if (sources.size() + lightsOfPortal > kZMaxRTLights || !shines(shape, kZEmitterPortal)) continue;
        if (sunSky.HasSun()) sources.push_back({shape, LightSource::kSun});
        if (sunSky.HasSky()) sources.push_back({shape, LightSource::kSky});
    }
    return sources;
}

void CZRTSceneCopy::ClearLights() {
    for (const auto& shape : m_shapes)
        if (shape) shape->light = nullptr;
    m_lights.clear();
    m_lightSources.clear();
}

void CZRTSceneCopy::BuildLights(const CZRTSunSky* sunSky) {
    ClearLights();
    m_lightSources = FindLightSources(*sunSky);
    for (const LightSource& source : m_lightSources) {
        if (source.kind == LightSource::kLight) {
            m_lights.push_back(std::make_unique<CZRTLight>(source.object));
            continue;
        }
        CZRTShape* shape = m_shapes[FindShape(source.object)].get();
        if (source.kind == LightSource::kEmitter)
            m_lights.push_back(std::make_unique<CZRTLight>(shape));
        else
            m_lights.push_back(std::make_unique<CZRTLight>(shape, sunSky, source.kind == LightSource::kSun));
        // A portal with both sun and sky makes two lights, and the shape ends up pointing to the
        // later one, the sky.
        shape->light = m_lights.back().get();
    }

    const int skies = int(
        std::count_if(m_lights.begin(), m_lights.end(), [](const auto& light) { return light->IsSky(); }));
    // Bits left over are shared evenly among the skies, on top of the one that each has: 5 spare
    // bits and 2 skies give 1 + 5 / 2 = 3 parts each, unless kZMostSkyParts is lower. Rounding
    // down keeps the total within kZMaxRTLights.
    const int partsOfSky =
        skies > 0 ? std::min(1 + (kZMaxRTLights - int(m_lights.size())) / skies, kZMostSkyParts) : 1;
    int bit = 0;
    for (const auto& light : m_lights) {
        // Each light gets a run of bits after the previous one. A sun followed by two skies of 3
        // parts starts at 0, 1 and 4. The part count is read only after it has been set.
        light->SetBits(bit, light->IsSky() ? partsOfSky : 1);
        bit += light->GetPartCount();
    }
}

bool CZRTSceneCopy::HaveLightsMoved(const CZRTSunSky& sunSky) const {
    // The order and kind of the sources count too. After ClearLights the stored list is empty, so
    // any source found now is reported as a change.
    return m_lightSources != FindLightSources(sunSky) ||
           std::any_of(m_lights.begin(), m_lights.end(), [](const auto& light) { return light->HasMoved(); });
}

bool CZRTSceneCopy::HaveLightsChanged(const CZRTSunSky& sunSky) const {
    return HaveLightsMoved(sunSky) || std::any_of(m_lights.begin(), m_lights.end(),
                                                  [](const auto& light) { return light->HasChanged(); });
}
