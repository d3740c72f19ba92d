/*
 * Keeps the list of worlds, the current world's index and the processors that belong to no world.
 * Requests about the contents of a world are looked up by index and passed on to that world, and
 * an index outside the list makes them do nothing. Each world is told its place in the list
 * whenever that changes, because objects are later removed through the world index they carry. The
 * universe's chunk in a stream holds the clock, and without one neither writing nor reading
 * starts.
 */
#include "scene/universe.h"

#include "core/persist_context.h"
#include "core/status.h"
#include "entity/action.h"
#include "entity/behavior.h"
#include "entity/clock.h"
#include "entity/data_map.h"
#include "entity/entity_address.h"
#include "entity/growing_list.h"
#include "entity/property.h"
#include "entity/sensor.h"
#include "entity/universe_mgr.h"
#include "scene/world.h"

CZUniverse::CZUniverse() : m_currentWorld(kZNoWorld) {}

// ---- Worlds

int CZUniverse::AddWorld(CZWorld* world) {
    const int index = m_worlds.GetCount();
    m_worlds.Add(world);
    // The index is the world's place in the list, taken before the append. The first world added
    // also becomes the current one.
    world->MoveToIndex(index);
    if (m_currentWorld == kZNoWorld) m_currentWorld = index;
    return index;
}

void CZUniverse::RemoveWorld(CZWorld* world) {
    // Found before anything changes. A world that isn't in the list still loses its index, but the
    // list and the current world stay as they are.
    const int removed = m_worlds.IndexOf(world);
    world->MoveToIndex(kZNoWorld);
    if (removed < 0) return;
    m_worlds.RemoveAt(removed);

    // The worlds behind it, and everything in them, move up by one index.
    for (int i = removed; i < m_worlds.GetCount(); i++) m_worlds[i]->MoveToIndex(i);
    if (m_currentWorld == kZNoWorld) return;
    // The current index has to follow the shift. If world 1 is removed while 3 is current, 2
    // becomes current, which is the same world as before. If the current world itself goes, the
    // first remaining one takes over.
    if (m_currentWorld == removed)
        m_currentWorld = m_worlds.GetCount() > 0 ? 0 : kZNoWorld;
    else if (m_currentWorld > removed)
        m_currentWorld--;
}

CZWorld* CZUniverse::GetWorld(int index) const {
    return index >= 0 && index < m_worlds.GetCount() ? m_worlds[index] : nullptr;
}

// Returns the world's own list, not a copy, so the pointer must not be used after the world is
// gone.
const CZObjectPtrFArray* CZUniverse::GetMacroObjects(int worldIndex) const {
    CZWorld* world = GetWorld(worldIndex);
    return world ? &world->GetMacroObjects() : nullptr;
}

CZProcessor* CZUniverse::FindProcessorInWorld(int classId, int worldIndex) const {
    const CZWorld* world = GetWorld(worldIndex);
    return world ? world->FindProcessorByType(classId) : nullptr;
}

// ---- The contents of a world

void CZUniverse::AddActionToWorld(CZAction* action, int worldIndex) {
    // With an invalid index the action is added nowhere and the caller gets no sign of it. The
    // other methods that add or reserve behave the same way.
    if (CZWorld* world = GetWorld(worldIndex)) world->AddAction(action);
}

void CZUniverse::AddBehaviorToWorld(CZBehavior* behavior, int worldIndex) {
    if (CZWorld* world = GetWorld(worldIndex)) world->AddBehavior(behavior);
}

void CZUniverse::AddDataMapToWorld(CZDataMap* dataMap, int worldIndex) {
    if (CZWorld* world = GetWorld(worldIndex)) world->AddDataMap(dataMap);
}

void CZUniverse::AddObjectToWorld(CZObject* object, int worldIndex) {
    if (CZWorld* world = GetWorld(worldIndex)) world->AddObject(object);
}

void CZUniverse::AddProcessorToWorld(CZProcessor* processor, int worldIndex) {
    if (CZWorld* world = GetWorld(worldIndex)) world->AddProcessor(processor);
}

void CZUniverse::AddPropertyToWorld(CZProperty* property, int worldIndex) {
    if (CZWorld* world = GetWorld(worldIndex)) world->AddProperty(property);
}

void CZUniverse::AddSensorToWorld(CZSensor* sensor, int worldIndex) {
    if (CZWorld* world = GetWorld(worldIndex)) world->AddSensor(sensor);
}

void CZUniverse::ReserveActionsInWorld(int count, int worldIndex) {
    if (CZWorld* world = GetWorld(worldIndex)) world->ReserveActions(count);
}

void CZUniverse::ReserveBehaviorsInWorld(int count, int worldIndex) {
    if (CZWorld* world = GetWorld(worldIndex)) world->ReserveBehaviors(count);
}

void CZUniverse::ReserveDataMapsInWorld(int count, int worldIndex) {
    if (CZWorld* world = GetWorld(worldIndex)) world->ReserveDataMaps(count);
}

void CZUniverse::ReserveObjectsInWorld(int count, int worldIndex) {
    if (CZWorld* world = GetWorld(worldIndex)) world->ReserveObjects(count);
}

void CZUniverse::ReserveProcessorsInWorld(int count, int worldIndex) {
    if (CZWorld* world = GetWorld(worldIndex)) world->ReserveProcessors(count);
}

void CZUniverse::ReservePropertiesInWorld(int count, int worldIndex) {
    if (CZWorld* world = GetWorld(worldIndex)) world->ReserveProperties(count);
}

void CZUniverse::ReserveSensorsInWorld(int count, int worldIndex) {
    if (CZWorld* world = GetWorld(worldIndex)) world->ReserveSensors(count);
}

void CZUniverse::RemoveAction(CZAction* action) {
    // The world is found through the action's own index, so this relies on RemoveWorld renumbering
    // the worlds behind a removed one. A stale index would address the wrong world.
    if (CZWorld* world = GetWorld(action->GetWorldIndex())) world->RemoveAction(action);
}

void CZUniverse::RemoveBehavior(CZBehavior* behavior) {
    if (CZWorld* world = GetWorld(behavior->GetWorldIndex())) world->RemoveBehavior(behavior);
}

void CZUniverse::RemoveDataMap(CZDataMap* dataMap) {
    if (CZWorld* world = GetWorld(dataMap->GetWorldIndex())) world->RemoveDataMap(dataMap);
}

void CZUniverse::RemoveObject(CZObject* object) {
    if (CZWorld* world = GetWorld(object->GetWorldIndex())) world->RemoveObject(object);
}

void CZUniverse::RemoveProcessor(CZProcessor* processor) {
    if (CZWorld* world = GetWorld(processor->GetWorldIndex())) world->RemoveProcessor(processor);
}

void CZUniverse::RemoveProperty(CZProperty* property) {
    if (CZWorld* world = GetWorld(property->GetWorldIndex())) world->RemoveProperty(property);
}

void CZUniverse::RemoveSensor(CZSensor* sensor) {
    if (CZWorld* world = GetWorld(sensor->GetWorldIndex())) world->RemoveSensor(sensor);
}

void CZUniverse::RegisterMacroObject(CZObject* object) {
    // The object must already carry the index of its world, so add it to the world before
    // registering it.
    if (CZWorld* world = GetWorld(object->GetWorldIndex())) world->RegisterMacroObject(object);
}

void CZUniverse::UnregisterMacroObject(CZObject* object) {
    if (CZWorld* world = GetWorld(object->GetWorldIndex())) world->UnregisterMacroObject(object);
}

// ---- Processors that belong to no world

void CZUniverse::AddUniverseProcessor(CZProcessor* processor) {
    ZAppendOnce(&m_processors, processor);
    processor->SetWorldIndex(kZUniverseWorld);
}

void CZUniverse::RemoveUniverseProcessor(CZProcessor* processor) {
    const int index = ZFindFromEnd(m_processors, processor);
    // A processor that isn't in this list keeps its index, since it may belong to a world.
    if (index < 0) return;
    m_processors.RemoveAt(index);
    processor->SetWorldIndex(kZNoWorld);
}

CZProcessor* CZUniverse::FindUniverseProcessorByType(int classId) const {
    for (CZProcessor* processor : m_processors)
        if (processor->GetTypeId() == classId) return processor;
    return nullptr;
}

// ---- The chunk in a stream, the only kind that always stores its length

int CZUniverse::WriteChunk(CZOStream& stream) {
    if (!m_clock) return kZFailed;
    stream.SetChunkTags(kZTagUniverse, kZTagUniverse + 1);
    stream.SetChunkLengths(true);
    int status = stream.WriteChunkTag(stream.GetBeginTag());
    // Holds the place of the length, which is known only after the clock is written.
    // PatchChunkLength fills it in afterwards.
    if (!ZFailed(status)) status = stream.WriteLong(0);
    const int64_t start = stream.Tell();
    if (!ZFailed(status)) {
        // The clock gets its fixed address before its data is written.
        m_clock->SetStreamAddress(kZClockAddress);
        status = m_clock->WriteData(stream);
    }
    stream.SetChunkStart(start);
    if (!ZFailed(status)) status = stream.PatchChunkLength();
    if (!ZFailed(status)) status = stream.WriteChunkTag(stream.GetEndTag());
    // Runs after failures too, so that the chunk settings don't affect what is written to the
    // stream next.
    stream.SetChunkTags(0, 0);
    stream.SetChunkLengths(false);
    return ZFailed(status) ? status : kZDone;
}

int CZUniverse::ReadChunk(CZIStream& stream, bool keepClock) {
    if (!m_clock) return kZFailed;
    stream.SetChunkTags(kZTagUniverse, kZTagUniverse + 1);
    stream.SetChunkLengths(true);
    // Follows the order of WriteChunk: begin tag, length, clock, end tag. After the first failure
    // the remaining steps are skipped and its status is returned.
    int status = stream.ReadChunkBeginTag();
    if (!ZFailed(status)) status = stream.ReadChunkLength();
    if (!ZFailed(status)) status = m_clock->ReadClock(stream, keepClock);
    if (!ZFailed(status)) status = stream.ReadChunkEndTag();
    stream.SetChunkLengths(false);
    return ZFailed(status) ? status : kZDone;
}
