// The load modes: how a loaded world joins the scene.
//
// Each mode first reads the interface block into a world of its own, and only changes the scene if that
// succeeds. Replace keeps the loaded world, Substitute only its data maps; the others move its contents into
// the current world.
#include <utility>
#include <vector>

#include "animation/particle_simulator.h"
#include "animation/particle_system.h"
#include "core/persist_context.h"
#include "entity/download_request.h"
#include "entity/load_host.h"
#include "geometry/geometry.h"
#include "modelling/geometry_modelling_manager.h"
#include "persist/entity_family.h"
#include "persist/interface_persister.h"
#include "scene/composite_geometry.h"
#include "scene/full_ks.h"
#include "scene/pose_cns.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"
#include "scene/universe.h"
#include "scene/world.h"

// One run of a load mode. At its end, in any case, the processor graph is unfrozen and the persister is idle.
struct CZInterfacePersister::LoadRun {
    LoadRun(CZInterfacePersister& persister, EZLoadMode mode) : persister(persister) {
        persister.ClearTables();
        persister.m_loadMode = mode;
    }
    ~LoadRun() {
        persister.m_framework->SetGraphFrozen(false);
        persister.m_framework->PruneWebParams();
        persister.m_loadMode = kZLoadNone;
    }

    // Reads the block up to the evaluation order of the processors. If that fails, everything read is
    // discarded.
    int Read(CZIStream& stream, bool readUniverse, bool merging, CZDownloadRequest* request);
    // Reads that order, if the graph is empty. It is last in the block and only saves the graph some work: if
    // it is damaged, the graph builds its own, and loading continues.
    void ReadGraph(CZIStream& stream);

    CZInterfacePersister& persister;
};

int CZInterfacePersister::LoadRun::Read(CZIStream& stream, bool readUniverse, bool merging,
                                        CZDownloadRequest* request) {
    IZLoadHost* framework = persister.m_framework;
    bool hasOrder = false;
    int status = persister.ReadInterfaceHeader(stream, readUniverse, merging, request);
    if (!ZFailed(status) && stream.IsVersionAtLeast(3, 0, 4)) status = stream.ReadBool(&hasOrder);

    framework->SetGraphFrozen(hasOrder && persister.m_loadMode == kZLoadReplace && persister.m_isStreamFile &&
                              framework->CanTakeGraphOrder());
    if (ZFailed(status)) persister.DiscardLoaded();
    return status;
}

void CZInterfacePersister::LoadRun::ReadGraph(CZIStream& stream) {
    if (stream.IsVersionAtLeast(3, 0, 4)) persister.m_framework->ReadGraph(stream);
    persister.m_framework->SetGraphFrozen(false);
}

int CZInterfacePersister::LoadReplace(CZIStream& stream, CZLoadedDataMaps* dataMaps,
                                      CZDownloadRequest* request) {
    dataMaps->clear();
    if (!m_framework) return kZNoScene;

    LoadRun run(*this, kZLoadReplace);
    const int status = run.Read(stream, true, false, request);
    if (ZFailed(status)) return status;

    // The loaded world becomes the current one, even if there was another.
    CZUniverse* universe = m_framework->GetUniverse();
    const int worldIndex = universe->AddWorld(m_loadWorld);
    universe->SetCurrentWorldIndex(worldIndex);
    RegisterAll(worldIndex, false, request);
    RegisterConverted(worldIndex);
    KeepDataMaps(dataMaps);

    // The order refers to processors by their stream addresses, so the load tables must still be there.
    run.ReadGraph(stream);

    UpgradeOldScene(stream);
    universe->GetCurrentWorld()->ApplyEmitterLighting();
    RegenerateGeometries();
    return status;
}

int CZInterfacePersister::LoadMerge(CZIStream& stream, bool readUniverse, bool connect,
                                    CZLoadedDataMaps* dataMaps, CZDownloadRequest* request) {
    dataMaps->clear();
    CZWorld* world = m_framework ? m_framework->GetUniverse()->GetCurrentWorld() : nullptr;
    if (!world) return kZNoScene;

    LoadRun run(*this, kZLoadMerge);
    const int oldObjectCount = world->GetObjects().GetCount();
    const int status = run.Read(stream, readUniverse, true, request);
    if (ZFailed(status)) return status;

    RegisterAll(world->GetWorldIndex(), true, request);
    MoveLoadWorldContents(world);
    run.ReadGraph(stream);
    KeepDataMaps(dataMaps);
    DeleteConverted();
    ClearTables();

    if (connect) ConnectByName(world, oldObjectCount);
    world->ApplyEmitterLighting();
    return status;
}

int CZInterfacePersister::LoadSubstitute(CZIStream& stream, CZLoadedDataMaps* dataMaps,
                                         CZDownloadRequest* request) {
    dataMaps->clear();
    CZWorld* world = m_framework ? m_framework->GetUniverse()->GetCurrentWorld() : nullptr;
    if (!world) return kZNoScene;

    LoadRun run(*this, kZLoadSubstitute);
    const int status = run.Read(stream, false, true, request);
    if (ZFailed(status)) return status;

    // Only the data maps are kept; the stream reader substitutes them for older ones.
    RegisterDataMaps(world->GetWorldIndex(), false);
    run.ReadGraph(stream);
    for (const CZEntityAddr& entry : m_objects) {
        auto* object = static_cast<CZObject*>(entry.GetEntity());
        if (object->IsShape()) static_cast<CZShape*>(object)->ClearGeometry();
    }
    CZCompositeGeom* worldGeometry = m_loadWorld->GetCompositeGeom();
    DiscardEntities(false);
    if (worldGeometry) m_framework->DeleteDataMap(worldGeometry);

    KeepDataMaps(dataMaps);
    ClearTables();
    world->ApplyEmitterLighting();
    return status;
}

int CZInterfacePersister::LoadAttach(CZIStream& stream, bool readUniverse, CZLoadedDataMaps* dataMaps,
                                     CZDownloadRequest* request) {
    dataMaps->clear();
    CZWorld* world = m_framework ? m_framework->GetUniverse()->GetCurrentWorld() : nullptr;
    if (!world) return kZNoScene;

    LoadRun run(*this, kZLoadAttach);
    const int status = run.Read(stream, readUniverse, true, request);
    if (ZFailed(status)) return status;

    // Without a requester, the place for the stream is unknown.
    if (!request || request->GetRequesterCount() == 0) {
        DiscardLoaded();
        return status;
    }

    RegisterAll(world->GetWorldIndex(), true, request);
    const int oldChildCount = world->GetChildCount();
    MoveLoadWorldContents(world);
    run.ReadGraph(stream);
    KeepDataMaps(dataMaps);
    DeleteConverted();
    ClearTables();

    // The contents were moved in reverse order, so the loaded world's first object is now the last one.
    const int childCount = world->GetChildCount();
    if (childCount > oldChildCount && request->GetRequesterCount() > 0)
        AttachRootFor(request->GetRequester(0), world->GetChildAt(childCount - 1));
    world->ApplyEmitterLighting();
    return status;
}

void CZInterfacePersister::KeepDataMaps(CZLoadedDataMaps* dataMaps) const {
    for (const CZEntityAddr& entry : m_dataMaps) {
        CZLoadedDataMap& dataMap = dataMaps->emplace_back();
        dataMap.loaded.SetEntity(entry.GetEntity());
        if (entry.GetEntity()) dataMap.classId = entry.GetEntity()->GetTypeId();
    }
}

void CZInterfacePersister::ClearTables() {
    for (Table* table : {&m_behaviors, &m_sensors, &m_actions, &m_processors, &m_objects, &m_properties,
                         &m_dataMaps, &m_convertedObjects, &m_convertedProperties, &m_convertedDataMaps})
        ClearTable(*table);
    m_processorsActive.clear();
    m_loadWorldId = kZNoWorldId;
    m_loadWorld = nullptr;
}

void CZInterfacePersister::ClearTable(Table& table) {
    for (CZEntityAddr& entry : table) entry.Detach();
    table.clear();
}

void CZInterfacePersister::MoveLoadWorldContents(CZWorld* world) {
    for (int i = m_loadWorld->GetChildCount() - 1; i >= 0; --i) {
        CZObject* child = m_loadWorld->GetChildAt(i);
        m_framework->RetargetKSAnimDrivers(child, world);
        m_loadWorld->RemoveChildAt(i);
        world->AddChild(child);
    }
    DissolveLoadWorld();
}

void CZInterfacePersister::DissolveLoadWorld() {
    CZFullKS* state = m_loadWorld->GetKS();
    CZCompositeGeom* geometry = m_loadWorld->GetCompositeGeom();
    m_loadWorld->Reset();
    m_framework->FreeObject(m_loadWorld);
    m_loadWorld = nullptr;

    // Delete what only the world itself used.
    if (state && state->GetOwnerCount() == 0) m_framework->DeleteProperty(state);
    if (geometry && geometry->GetOwnerCount() == 0) m_framework->DeleteDataMap(geometry);
}

void CZInterfacePersister::DiscardLoaded() {
    DiscardEntities(true);
    ClearTables();
}

// Frees everything read. Entities refer to each other by plain pointers, so all of them are reset before any
// is deleted. Some delete others meanwhile, whose entries become empty.
void CZInterfacePersister::DiscardEntities(bool withDataMaps) {
    std::vector<std::pair<CZEntity*, const CZEntityFamily*>> entities;
    const auto reset = [&entities](CZEntity* entity, const CZEntityFamily& family) {
        entities.emplace_back(entity, &family);
        entity->Reset();
    };
    const auto resetAll = [&reset](const Table& table, const CZEntityFamily& family) {
        for (const CZEntityAddr& entry : table)
            if (entry.GetEntity()) reset(entry.GetEntity(), family);
    };
    resetAll(m_behaviors, CZEntityFamily::kBehaviors);
    resetAll(m_sensors, CZEntityFamily::kSensors);
    resetAll(m_actions, CZEntityFamily::kActions);
    resetAll(m_processors, CZEntityFamily::kProcessors);
    resetAll(m_objects, CZEntityFamily::kObjects);
    if (m_loadWorld) reset(m_loadWorld, CZEntityFamily::kObjects);
    resetAll(m_properties, CZEntityFamily::kProperties);
    if (withDataMaps) resetAll(m_dataMaps, CZEntityFamily::kDataMaps);
    resetAll(m_convertedObjects, CZEntityFamily::kObjects);
    resetAll(m_convertedProperties, CZEntityFamily::kProperties);
    resetAll(m_convertedDataMaps, CZEntityFamily::kDataMaps);
    for (const auto& [entity, family] : entities) family->free(m_framework, entity);
    m_loadWorld = nullptr;
}

// Particles of old streams are only shown in new scenes. Elsewhere their shapes are deleted, and the
// simulators with them.
void CZInterfacePersister::DeleteConverted() {
    for (const CZEntityAddr& entry : m_convertedObjects)
        if (entry.GetEntity()) m_framework->DeleteObject(static_cast<CZObject*>(entry.GetEntity()), true);
    for (const CZEntityAddr& entry : m_convertedProperties)
        if (entry.GetEntity()) m_framework->DeleteProperty(static_cast<CZProperty*>(entry.GetEntity()));
    for (const CZEntityAddr& entry : m_convertedDataMaps)
        if (entry.GetEntity()) m_framework->DeleteDataMap(static_cast<CZDataMap*>(entry.GetEntity()));
}

void CZInterfacePersister::UpgradeOldScene(const CZIStream& stream) {
    if (CZParticleSystem::IsInSimulator(stream)) PlaceOldParticleSystems();
    if (stream.IsVersionAtMost(1, 5, 109)) AdoptUnownedInImplicitBehavior();
    if (stream.IsVersionBefore(3, 0, 39)) m_framework->EnsureSelectionInfo();
}

// In old streams, an object of the scene emitted the particles. Makes their new shape follow that object.
void CZInterfacePersister::PlaceOldParticleSystems() {
    CZWorld* world = m_framework->GetUniverse()->GetCurrentWorld();
    std::vector<CZParticleSimulator*> simulators;
    for (CZProcessor* processor : world->GetProcessors())
        if (processor->GetTypeId() == kZClassParticleSimulator)
            simulators.push_back(static_cast<CZParticleSimulator*>(processor));

    for (const CZParticleSimulator* simulator : simulators) {
        const CZParticleSystem* system = simulator->GetParticleSystem();
        CZFullKS* state = system ? system->GetEmitterKS() : nullptr;
        if (!state) continue;
        auto* shape = static_cast<CZShape*>(system->GetFirstOwner());
        world->AddChild(shape);

        if (!simulator->GetOldReference()) continue;
        CZPoseMixer* mixer = m_framework->GetPoseMixer(state, kZMixerPriorityNormal, true);
        auto* constraint = static_cast<CZPoseCns*>(m_framework->CreateProcessor(kZClassPoseCns));
        if (!mixer || !constraint) continue;
        constraint->Attach(simulator->GetOldReference(), mixer, false);
        constraint->SetPositionEnabled(shape->CanMove());
        constraint->SetOrientationEnabled(shape->CanRotate());
        constraint->SetScaleEnabled(false);
        m_framework->AddProcessor(constraint, true);
    }
}

void CZInterfacePersister::RegenerateGeometries() {
    // Building one can add others, so walk over a copy.
    const CZGeometryPtrFArray& present = m_framework->GetGeomModelingMgr()->GetGeometries();
    const std::vector<CZGeometry*> geometries(present.begin(), present.end());
    for (CZGeometry* geometry : geometries)
        if (geometry->IsGenerated() && !geometry->IsFrozen()) geometry->Regenerate();
    m_framework->ForceUpdate();
}
