/*
 * Registers the parts of a scene in one table per kind, numbers its macro objects, and writes and
 * reads the world's record. Adding a part appends it and gives it the world's index; removing it
 * takes it out and sets that index to kZNoWorld. Macro objects are held twice: in a list without
 * gaps, and in a table whose positions are their numbers. AddObject and RemoveObject keep both in
 * step with the object table. ReadData takes its fields in the order in which WriteData puts them,
 * and passes over those that the stream's version doesn't have.
 */
#include "scene/world.h"

#include "entity/action.h"
#include "entity/behavior.h"
#include "entity/data_map.h"
#include "entity/entity_refs.h"
#include "entity/growing_list.h"
#include "entity/processor.h"
#include "entity/property.h"
#include "entity/sensor.h"
#include "entity/universe_mgr.h"
#include "scene/macro_object_info.h"

namespace {

// There is no search for the part first, so the caller must see to it that the part isn't in the
// table yet.
template <class TArray, class T>
void Register(CZLongList<TArray>* table, T* part, int worldIndex) {
    if (!part) return;
    table->Append(part);
    part->SetWorldIndex(worldIndex);
}

// The part must still be alive, since its index is cleared after it has left the table.
template <class TArray, class T>
void Unregister(CZLongList<TArray>* table, T* part) {
    if (!part) return;
    table->RemoveAt(table->Find(part));
    part->SetWorldIndex(kZNoWorld);
}

template <class TArray>
void ReserveMore(CZLongList<TArray>* table, int count) {
    if (count > 0) table->Reserve(count);
}

}  // namespace

CZWorld::CZWorld() {
    SetFlag(kZObjectVisible, false);
}

// Numbering starts again from the empty table: the next macro object registered gets number 0.
void CZWorld::Reset() {
    m_moidTable.RemoveAll();
    CZCompositeObject::Reset();
}

// ---- The tables

void CZWorld::AddBehavior(CZBehavior* behavior) {
    Register(&m_behaviors, behavior, GetWorldIndex());
}

void CZWorld::AddSensor(CZSensor* sensor) {
    Register(&m_sensors, sensor, GetWorldIndex());
}

void CZWorld::AddAction(CZAction* action) {
    Register(&m_actions, action, GetWorldIndex());
}

void CZWorld::AddProcessor(CZProcessor* processor) {
    Register(&m_processors, processor, GetWorldIndex());
}

void CZWorld::AddObject(CZObject* object) {
    if (!object) return;
    m_objects.Append(object);
    RegisterMacroObject(object);
    object->SetWorldIndex(GetWorldIndex());

    // An object that became a macro object before it was added brings its information along.
    CZMacroObjectInfo* info = object->GetMacroObjectInfo();
    // An index other than kZNoWorld means that the information is registered as a property
    // already, and it must not be entered twice.
    if (info && info->GetWorldIndex() == kZNoWorld) AddProperty(info);
}

void CZWorld::AddProperty(CZProperty* property) {
    Register(&m_properties, property, GetWorldIndex());
}

void CZWorld::AddDataMap(CZDataMap* dataMap) {
    Register(&m_dataMaps, dataMap, GetWorldIndex());
}

void CZWorld::RemoveBehavior(CZBehavior* behavior) {
    Unregister(&m_behaviors, behavior);
}

void CZWorld::RemoveSensor(CZSensor* sensor) {
    Unregister(&m_sensors, sensor);
}

void CZWorld::RemoveAction(CZAction* action) {
    Unregister(&m_actions, action);
}

void CZWorld::RemoveProcessor(CZProcessor* processor) {
    Unregister(&m_processors, processor);
}

// The object's macro object information stays in the property table until RemoveProperty takes it
// out.
void CZWorld::RemoveObject(CZObject* object) {
    if (!object) return;
    UnregisterMacroObject(object);
    Unregister(&m_objects, object);
}

void CZWorld::RemoveProperty(CZProperty* property) {
    Unregister(&m_properties, property);
}

void CZWorld::RemoveDataMap(CZDataMap* dataMap) {
    Unregister(&m_dataMaps, dataMap);
}

void CZWorld::ReserveBehaviors(int count) {
    ReserveMore(&m_behaviors, count);
}

void CZWorld::ReserveSensors(int count) {
    ReserveMore(&m_sensors, count);
}

void CZWorld::ReserveActions(int count) {
    ReserveMore(&m_actions, count);
}

void CZWorld::ReserveProcessors(int count) {
    ReserveMore(&m_processors, count);
}

void CZWorld::ReserveObjects(int count) {
    ReserveMore(&m_objects, count);
}

void CZWorld::ReserveProperties(int count) {
    ReserveMore(&m_properties, count);
}

void CZWorld::ReserveDataMaps(int count) {
    ReserveMore(&m_dataMaps, count);
}

// Goes backwards, so a newer processor hides an older one of the same type. The ids must be equal:
// asking for a base class doesn't find a derived type that has its own id.
CZProcessor* CZWorld::FindProcessorByType(int classId) const {
    for (int i = m_processors.GetCount() - 1; i >= 0; i--)
        if (m_processors[i]->GetTypeId() == classId) return m_processors[i];
    return nullptr;
}

void CZWorld::MoveToIndex(int index) {
    // The world's own index changes first, because the Add methods hand it to whatever is
    // registered later.
    SetWorldIndex(index);
    const auto moveAll = [index](const auto& table) {
        for (auto* part : table) part->SetWorldIndex(index);
    };
    moveAll(m_behaviors);
    moveAll(m_sensors);
    moveAll(m_actions);
    moveAll(m_processors);
    moveAll(m_objects);
    moveAll(m_properties);
    moveAll(m_dataMaps);
}

// ---- Macro objects

void CZWorld::AddMacroObject(CZObject* object) {
    m_macroObjects.Append(object);
    m_moidTable.Append(object);
    // The number is the position just filled: with three entries before, the new one gets 3. An
    // object without information has its place in the table but can't tell its number.
    if (object->GetMacroObjectInfo()) object->GetMacroObjectInfo()->SetMoid(m_moidTable.GetCount() - 1);
}

void CZWorld::RemoveMacroObject(CZObject* object) {
    m_macroObjects.RemoveAt(m_macroObjects.Find(object));

    // Leave the position empty, so that the other numbers stay valid.
    CZMacroObjectInfo* info = object->GetMacroObjectInfo();
    int moid = info ? info->GetMoid() : -1;
    // The number in the information counts only if the table holds this object there. Without
    // information, or with a number of -1, GetMacroObject gives null and the table is searched
    // instead. Removing B from A, B, C leaves A, null, C: C keeps 2, and the next object gets 3.
    if (GetMacroObject(moid) != object) moid = ZFindFromEnd(m_moidTable, object);
    if (moid >= 0) m_moidTable[moid] = nullptr;
    if (info) info->SetMoid(-1);
}

void CZWorld::RegisterMacroObject(CZObject* object) {
    if (object->IsMacroObject()) AddMacroObject(object);
}

// The object must still count as a macro object at this moment, or its entries in both tables stay
// behind.
void CZWorld::UnregisterMacroObject(CZObject* object) {
    if (object->IsMacroObject()) RemoveMacroObject(object);
}

CZObject* CZWorld::GetMacroObject(int moid) const {
    return moid >= 0 && moid < m_moidTable.GetCount() ? m_moidTable[moid] : nullptr;
}

// ---- Stream settings, which apply to the world's sounds too

void CZWorld::SetUpdateStreamable(bool on) {
    for (CZDataMap* dataMap : m_dataMaps)
        if (dataMap->IsKindOf(kZClassSound)) dataMap->SetStreamMode(kZUpdateStreamMode, on);
    CZCompositeObject::SetUpdateStreamable(on);
}

void CZWorld::SetStreamGroup(int group) {
    for (CZDataMap* dataMap : m_dataMaps)
        if (dataMap->IsKindOf(kZClassSound)) dataMap->SetOwnStreamGroup(group);
    CZCompositeObject::SetStreamGroup(group);
}

// ---- The record in a stream

constexpr int kMaxOrientationMode = 5;

int CZWorld::WriteData(CZOStream& stream) {
    const int status = CZCompositeObject::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteFloat(m_lengthTolerance);
    stream.WriteFloat(m_textureScale);
    stream.WriteFloat(m_sceneRadius);
    stream.WriteFloat(m_mergeTolerance);
    // The bound is the number of possible values, so 6 for the modes 0 to 5. ReadData must pass
    // the same one.
    stream.WriteBoundedValue(kMaxOrientationMode + 1, m_orientationMode);
    m_renderSettings.Write(stream);
    m_lightTracingSettings.Write(stream);
    m_samplingSettings.Write(stream);
    m_toneMapSettings.Write(stream);
    return m_environmentSettings.Write(stream);
}

// A field that the stream is too old for keeps the value it had before the call.
int CZWorld::ReadData(CZIStream& stream) {
    const int status = CZCompositeObject::ReadData(stream);
    if (ZFailed(status)) return status;
    if (stream.IsVersionAtLeast(3, 0, 47)) {
        stream.ReadFloat(&m_lengthTolerance);
        // Written as a negation so that NaN, for which every comparison is false, is replaced by
        // the minimum too.
        if (!(m_lengthTolerance > kZMinLengthTolerance)) m_lengthTolerance = kZMinLengthTolerance;
    }
    if (stream.IsVersionAtLeast(4, 5, 7)) stream.ReadFloat(&m_textureScale);
    if (stream.IsVersionAtLeast(5, 0, 9)) stream.ReadFloat(&m_sceneRadius);
    if (stream.IsVersionAtLeast(5, 0, 105)) {
        stream.ReadFloat(&m_mergeTolerance);
        stream.ReadBoundedValue(kMaxOrientationMode + 1, &m_orientationMode);
        m_orientationMode = std::min(m_orientationMode, kMaxOrientationMode);
    }

    // Each record of settings was added in a version of its own.
    if (stream.IsVersionBefore(3, 0, 51)) {
        m_renderSettings.ResetForOldStream();
        m_lightTracingSettings.ResetForOldStream();
        return stream.GetStatus();
    }
    m_renderSettings.Read(stream);
    m_lightTracingSettings.Read(stream);
    // A stream of version 5.0.20, for example, has the sampling record, but neither the tone
    // mapping nor the environment one.
    if (stream.IsVersionAtLeast(5, 0, 9)) m_samplingSettings.Read(stream);
    if (stream.IsVersionAtLeast(5, 0, 92)) m_toneMapSettings.Read(stream);
    // Version 5.0.96 has no environment record, though 5.0.95 has one. Reading it there would
    // consume data that belongs to whatever comes next.
    if (stream.IsVersionEqual(5, 0, 95) || stream.IsVersionAtLeast(5, 0, 97))
        m_environmentSettings.Read(stream);
    return stream.GetStatus();
}
