// Everything that one framework shows: its worlds, which of them is current, the clock that gives the
// scene its time, and the processors that belong to no single world. It owns none of them.
#pragma once

#include "core/flex_array.h"
#include "entity/identified_class.h"

class CZClock;
class CZIStream;
class CZOStream;
class CZWorld;

class CZUniverse : public CZKindOf<CZIdentifiedClass, kZClassUniverse> {
public:
    CZUniverse();

    // Worlds. Adding returns the index; the first world becomes the current one. Removing a world renumbers
    // those behind it, with everything in them.
    int AddWorld(CZWorld* world);
    void RemoveWorld(CZWorld* world);
    int GetWorldCount() const { return m_worlds.GetCount(); }
    CZWorld* GetWorld(int index) const;                          // null for an index without one
    int GetCurrentWorldIndex() const { return m_currentWorld; }  // kZNoWorld when there is none
    void SetCurrentWorldIndex(int index) { m_currentWorld = index; }
    CZWorld* GetCurrentWorld() const { return GetWorld(m_currentWorld); }
    const CZObjectPtrFArray* GetMacroObjects(int worldIndex) const;  // null without such a world
    CZProcessor* FindProcessorInWorld(int classId, int worldIndex) const;

    void AddActionToWorld(CZAction* action, int worldIndex);
    void AddBehaviorToWorld(CZBehavior* behavior, int worldIndex);
    void AddDataMapToWorld(CZDataMap* dataMap, int worldIndex);
    void AddObjectToWorld(CZObject* object, int worldIndex);
    void AddProcessorToWorld(CZProcessor* processor, int worldIndex);
    void AddPropertyToWorld(CZProperty* property, int worldIndex);
    void AddSensorToWorld(CZSensor* sensor, int worldIndex);

    void ReserveActionsInWorld(int count, int worldIndex);
    void ReserveBehaviorsInWorld(int count, int worldIndex);
    void ReserveDataMapsInWorld(int count, int worldIndex);
    void ReserveObjectsInWorld(int count, int worldIndex);
    void ReserveProcessorsInWorld(int count, int worldIndex);
    void ReservePropertiesInWorld(int count, int worldIndex);
    void ReserveSensorsInWorld(int count, int worldIndex);

    // These remove an entity from its world; an entity in no world is ignored.
    void RemoveAction(CZAction* action);
    void RemoveBehavior(CZBehavior* behavior);
    void RemoveDataMap(CZDataMap* dataMap);
    void RemoveObject(CZObject* object);
    void RemoveProcessor(CZProcessor* processor);
    void RemoveProperty(CZProperty* property);
    void RemoveSensor(CZSensor* sensor);

    void RegisterMacroObject(CZObject* object);
    void UnregisterMacroObject(CZObject* object);

    // Processors of the universe itself.
    void AddUniverseProcessor(CZProcessor* processor);
    void RemoveUniverseProcessor(CZProcessor* processor);
    CZProcessor* FindUniverseProcessorByType(int classId) const;  // the first one
    const CZProcessorPtrFArray& GetUniverseProcessors() const { return m_processors; }

    CZClock* GetClock() const { return m_clock; }
    void SetClock(CZClock* clock) { m_clock = clock; }

    // The clock's record, in a chunk of its own. With keepClock the clock keeps its time, and only its span
    // grows.
    int WriteChunk(CZOStream& stream);
    int ReadChunk(CZIStream& stream, bool keepClock);

private:
    CZPtrArray<CZWorld*> m_worlds;
    int m_currentWorld;
    CZClock* m_clock = nullptr;
    CZProcessorPtrFArray m_processors;
};
