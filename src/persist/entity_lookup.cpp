// Resolves the references in a stream to entities.

#include "animation/particle_simulator.h"
#include "animation/particle_system.h"
#include "core/persist_context.h"
#include "entity/clock.h"
#include "entity/load_host.h"
#include "persist/interface_persister.h"
#include "scene/universe.h"
#include "scene/world.h"

// An address packs the world, the kind and the serial number into one integer.
CZEntity* CZInterfacePersister::FindEntityByAddr(int address) const {
    return FindEntity(ZAddressWorldId(address), ZAddressKind(address), ZAddressSerial(address));
}

CZEntity* CZInterfacePersister::FindEntity(int worldId, int kind, int serial) const {
    if (!m_framework) return nullptr;
    // The clock has a reserved address and comes from the framework, so it is answered before the
    // tables and the world check.
    if (worldId == kZClockWorldId && kind == kZKindProcessor && serial == 0) return m_framework->GetClock();

    // If the loaded world will be merged into another one, references to it mean that one.
    if (kind == kZKindWorld) {
        if (m_loadMode == kZLoadMerge || m_loadMode == kZLoadAttach)
            return m_framework->GetUniverse()->GetCurrentWorld();
        // In the other modes the loaded world stands for itself, and only under its own id.
        return worldId == m_loadWorldId ? m_loadWorld : nullptr;
    }

    const Table* table = nullptr;
    switch (kind) {
        case kZKindObject:
            table = &m_objects;
            break;
        case kZKindProperty:
            table = &m_properties;
            break;
        case kZKindProcessor:
            table = &m_processors;
            break;
        case kZKindDataMap:
            table = &m_dataMaps;
            break;
        case kZKindBehavior:
            table = &m_behaviors;
            break;
        case kZKindAction:
            table = &m_actions;
            break;
        case kZKindSensor:
            table = &m_sensors;
            break;
        default:
            return nullptr;
    }
    // The serial number is the index in the table of its kind. It comes from the stream, so both
    // ends are checked, and entities of other worlds are not found.
    if (worldId != m_loadWorldId || serial < 0 || size_t(serial) >= table->size()) return nullptr;
    return (*table)[size_t(serial)].GetEntity();
}

int CZInterfacePersister::ReadEntityRef(CZIStream& stream, int classId, CZEntity** entity) const {
    *entity = nullptr;
    int address = kZNoStreamAddress;
    const int status = stream.ReadEntityAddr(&address);
    if (ZFailed(status)) return status;
    CZEntity* found = address == kZNoStreamAddress ? nullptr : FindEntityByAddr(address);
    // A stored "no entity", an unknown address and a wrong class all count as a bad stream, and
    // the caller's pointer stays null.
    if (!found || !found->IsKindOf(classId)) return kZBadStream;

    // Old streams name the simulator where they mean its particles.
    auto* simulator = ZCastTo<CZParticleSimulator>(found);
    if (simulator && CZParticleSystem::IsInSimulator(stream)) {
        CZEntity* system = simulator->GetParticleSystem();
        // The simulator has already passed the class check, so the swap happens only if the
        // requested class fits both. Otherwise the simulator itself is returned.
        if (system && system->IsKindOf(classId)) found = system;
    }
    *entity = found;
    return status;
}

int CZInterfacePersister::WriteEntityRef(CZOStream& stream, const CZEntity* entity) {
    // Null is written as the "no entity" address, which ReadEntityRef refuses, so a reference that
    // may be null needs a reader that allows for it.
    return stream.WriteEntityAddr(unsigned(entity ? entity->GetStreamAddress() : kZNoStreamAddress));
}
