// Reading an interface block.
//
//   the clock, world count (1), world id, world body, index of the current world,
//   state of the viewer set, state of the web integration manager
//
// The load modes read the rest of the block, the evaluation order of the processors. A world body lists, for
// each kind of entity, records with the entities' own data. Their references to each other follow in separate
// records, once all entities that they can refer to have been read. Properties, and the world itself, have
// both in one record.
#include "animation/particle_simulator.h"
#include "animation/particle_system.h"
#include "core/persist_context.h"
#include "entity/load_host.h"
#include "material/material.h"
#include "persist/entity_family.h"
#include "persist/interface_persister.h"
#include "scene/full_ks.h"
#include "scene/shape.h"
#include "scene/universe.h"
#include "scene/world.h"

namespace {
// A record of an entity has at least its two tags and a byte between them.
constexpr int kSmallestRecord = 5;
constexpr int kSmallestClassTag = 100;
}  // namespace

int CZInterfacePersister::ReadInterfaceHeader(CZIStream& stream, bool readUniverse, bool merging,
                                              CZDownloadRequest* request) {
    int currentWorld = 0;  // of the universe that was written; the loaded world becomes the current one
    m_isStreamFile = stream.GetMode() == kZStreamFile;
    int status =
        readUniverse ? m_framework->GetUniverse()->ReadChunk(stream, merging) : SkipUniverseChunk(stream);
    if (!ZFailed(status)) status = ReadWorlds(stream);
    if (!ZFailed(status)) status = stream.ReadInt(&currentWorld);
    if (!ZFailed(status)) status = m_framework->ReadViewerSetState(stream);
    if (!ZFailed(status)) status = m_framework->ReadWebState(stream, m_loadMode, request);
    return status;
}

int CZInterfacePersister::SkipUniverseChunk(CZIStream& stream) {
    stream.SetChunkTags(kZTagUniverse, kZTagUniverse + 1);
    stream.SetChunkLengths(true);
    int status = stream.ReadChunkBeginTag();
    if (!ZFailed(status)) status = stream.ReadChunkLength();
    if (!ZFailed(status)) status = stream.SkipToChunkEnd();
    if (!ZFailed(status)) status = stream.ReadChunkEndTag();
    stream.SetChunkLengths(false);
    return status;
}

int CZInterfacePersister::ReadWorlds(CZIStream& stream) {
    int count = 0;
    int worldId = 0;
    stream.ReadInt(&count);
    const int status = stream.ReadInt(&worldId);
    if (ZFailed(status)) return status;
    if (count != 1 || worldId < 0 || worldId > kZMaxWorldId) return kZFailed;

    m_loadWorld = static_cast<CZWorld*>(m_framework->CreateObject(kZClassWorld));
    if (!m_loadWorld) return kZFailed;
    m_loadWorldId = worldId;
    return ReadWorld(stream, m_loadWorld);
}

int CZInterfacePersister::ReadWorld(CZIStream& stream, CZWorld* world) {
    if (stream.IsVersionAtMost(1, 5, 109)) return ReadWorldOld(stream, world);

    int status = ReadList(stream, m_dataMaps, CZEntityFamily::kDataMaps, kZDataPass);
    if (!ZFailed(status)) status = ReadList(stream, m_processors, CZEntityFamily::kProcessors, kZDataPass);
    if (!ZFailed(status)) status = ReadList(stream, m_actions, CZEntityFamily::kActions, kZDataPass);
    if (!ZFailed(status)) status = ReadList(stream, m_sensors, CZEntityFamily::kSensors, kZDataPass);
    if (!ZFailed(status)) status = ReadList(stream, m_behaviors, CZEntityFamily::kBehaviors, kZDataPass);
    if (!ZFailed(status))
        status = ReadList(stream, m_properties, CZEntityFamily::kProperties, kZDataAndRefsPass);
    if (!ZFailed(status)) status = ReadObjectList(stream);
    if (!ZFailed(status)) status = ReadWorldRecord(stream, world);
    if (!ZFailed(status)) status = ReadDataMapRefs(stream);
    if (!ZFailed(status)) status = ReadProcessorRefs(stream);
    if (!ZFailed(status)) status = ReadRefs(stream, m_actions, CZEntityFamily::kActions);
    if (!ZFailed(status)) status = ReadRefs(stream, m_sensors, CZEntityFamily::kSensors);
    if (!ZFailed(status)) status = ReadRefs(stream, m_behaviors, CZEntityFamily::kBehaviors);
    if (!ZFailed(status)) FinishWorld(world);
    return status;
}

// Up to version 1.5.109 each kind is complete before the next one begins, and there are no behaviours.
int CZInterfacePersister::ReadWorldOld(CZIStream& stream, CZWorld* world) {
    int status = ReadList(stream, m_dataMaps, CZEntityFamily::kDataMaps, kZDataPass);
    if (!ZFailed(status))
        status = ReadList(stream, m_properties, CZEntityFamily::kProperties, kZDataAndRefsPass);
    if (!ZFailed(status)) status = ReadObjectList(stream);
    if (!ZFailed(status)) status = ReadWorldRecord(stream, world);
    if (!ZFailed(status)) status = ReadList(stream, m_processors, CZEntityFamily::kProcessors, kZDataPass);
    if (!ZFailed(status)) status = ReadProcessorRefs(stream);
    if (!ZFailed(status)) status = ReadList(stream, m_actions, CZEntityFamily::kActions, kZDataPass);
    if (!ZFailed(status)) status = ReadRefs(stream, m_actions, CZEntityFamily::kActions);
    if (!ZFailed(status)) status = ReadList(stream, m_sensors, CZEntityFamily::kSensors, kZDataAndRefsPass);
    if (!ZFailed(status) && stream.IsVersionAfter(1, 0, 811)) status = ReadDataMapRefs(stream);
    if (!ZFailed(status)) FinishWorld(world);
    return status;
}

int CZInterfacePersister::ReadWorldRecord(CZIStream& stream, CZWorld* world) {
    stream.SetPass(kZDataAndRefsPass);
    int tag = 0;
    const int status = stream.ReadUShortToInt(&tag);
    if (ZFailed(status)) return status;
    return tag == kZTagWorld ? ReadRecord(stream, world) : int(kZFailed);
}

void CZInterfacePersister::FinishWorld(CZWorld* world) {
    world->UpdateCompositeGeom();
    world->ClearInheritedTransparency();
}

int CZInterfacePersister::ReadList(CZIStream& stream, Table& table, const CZEntityFamily& family, int pass) {
    int count = 0;
    int status = stream.ReadCount(kSmallestRecord, &count);
    if (!ZFailed(status) && count > kZMaxEntitySerial + 1) return stream.Fail();
    stream.SetPass(pass);
    for (int i = 0; i < count && !ZFailed(status); ++i) {
        int tag = 0;
        status = ReadClassTag(stream, family, &tag);
        if (ZFailed(status)) return status;

        // Some valid tags create no entity, but every record needs one.
        CZEntity* entity = nullptr;
        status = family.create(m_framework, tag, &entity);
        if (ZFailed(status)) return status;
        if (!entity) return kZFailed;
        if (entity->GetTypeId() == kZClassParticleSimulator && CZParticleSystem::IsInSimulator(stream))
            ConvertParticleSimulator(static_cast<CZParticleSimulator*>(entity));

        status = ReadRecord(stream, entity);
        if (ZFailed(status)) {
            entity->Reset();  // it may have linked itself to others
            family.free(m_framework, entity);
        } else {
            table.emplace_back(entity);
        }
    }
    return status;
}

// Creates what now shows a simulator's particles: a shape with a pose, a material, and a particle system,
// which reads its settings from the rest of the record.
void CZInterfacePersister::ConvertParticleSimulator(CZParticleSimulator* simulator) {
    const auto keep = [](CZEntity* entity, Table& table) {
        if (!entity) return false;
        entity->MarkLoaded();
        table.emplace_back(entity);
        return true;
    };
    auto* system = static_cast<CZParticleSystem*>(m_framework->CreateDataMap(kZClassParticleSystem));
    auto* state = static_cast<CZFullKS*>(m_framework->CreateProperty(kZClassFullKS));
    auto* material = static_cast<CZMaterial*>(m_framework->CreateProperty(kZClassMaterial));
    auto* shape = static_cast<CZShape*>(m_framework->CreateObject(kZClassShape));
    const bool areMade = keep(system, m_convertedDataMaps) & keep(state, m_convertedProperties) &
                         keep(material, m_convertedProperties) & keep(shape, m_convertedObjects);
    if (!areMade) return;
    material->SetDefaultFlag(false);
    shape->SetKSAndGeometry(state, system);
    shape->SetMaterial(material);
    simulator->SetParticleSystem(system);
}

int CZInterfacePersister::ReadClassTag(CZIStream& stream, const CZEntityFamily& family, int* tag) {
    const int status = stream.ReadUShortToInt(tag);
    if (ZFailed(status)) return status;
    return family.checksTag && *tag < kSmallestClassTag ? int(kZFailed) : status;
}

int CZInterfacePersister::ReadRecord(CZIStream& stream, CZEntity* entity) {
    return m_isStreamFile ? entity->ReadChunkForMode(stream, kZMainStreamMode)
                          : entity->ReadChunkAndMarkLoaded(stream);
}

int CZInterfacePersister::ReadObjectList(CZIStream& stream) {
    const int status = ReadList(stream, m_objects, CZEntityFamily::kObjects, kZDataPass);
    return ZFailed(status) ? status : ReadRefs(stream, m_objects, CZEntityFamily::kObjects);
}

int CZInterfacePersister::ReadRefs(CZIStream& stream, const Table& table, const CZEntityFamily& family) {
    stream.SetPass(kZRefsPass);
    for (const CZEntityAddr& entry : table) {
        const int status = ReadEntityRefs(stream, entry.GetEntity(), family);
        if (ZFailed(status)) return status;
    }
    return kZDone;
}

int CZInterfacePersister::ReadEntityRefs(CZIStream& stream, CZEntity* entity, const CZEntityFamily& family) {
    int tag = 0;
    const int status = ReadClassTag(stream, family, &tag);
    if (ZFailed(status)) return status;
    return entity ? ReadRecord(stream, entity) : int(kZFailed);
}

// Only script maps contain references.
int CZInterfacePersister::ReadDataMapRefs(CZIStream& stream) {
    stream.SetPass(kZRefsPass);
    for (const CZEntityAddr& entry : m_dataMaps) {
        bool hasRefs = false;
        int status = stream.ReadBool(&hasRefs);
        if (!ZFailed(status) && hasRefs)
            status = ReadEntityRefs(stream, entry.GetEntity(), CZEntityFamily::kDataMaps);
        if (ZFailed(status)) return status;
    }
    return kZDone;
}

int CZInterfacePersister::ReadProcessorRefs(CZIStream& stream) {
    stream.SetPass(kZRefsPass);
    m_processorsActive.assign(m_processors.size(), false);
    for (size_t i = 0; i < m_processors.size(); ++i) {
        bool active = false;
        int status = ReadEntityRefs(stream, m_processors[i].GetEntity(), CZEntityFamily::kProcessors);
        if (!ZFailed(status)) status = stream.ReadBool(&active);
        if (ZFailed(status)) return status;
        m_processorsActive[i] = active;
    }
    return kZDone;
}
