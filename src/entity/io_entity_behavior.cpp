// The actions and sensors that are linked to an entity.

#include "core/status.h"
#include "entity/action.h"
#include "entity/growing_list.h"
#include "entity/io_entity.h"
#include "entity/sensor.h"

void CZIOEntity::AddSensor(CZSensor* sensor, int* index) {
    ZAppendOnce(&m_sensors, sensor, index);
    if (sensor->IsKindOf(kZClassMouseSensor)) ZAppendOnce(&m_mouseSensors, sensor);
}

int CZIOEntity::RemoveSensor(CZSensor* sensor) {
    // Only compare addresses: the sensor may be in the middle of its deletion.
    m_mouseSensors.RemoveAt(ZFindFromEnd(m_mouseSensors, sensor));
    const int index = ZFindFromEnd(m_sensors, sensor);
    m_sensors.RemoveAt(index);
    return index < 0 ? kZFailed : kZDone;
}

CZAction* CZIOEntity::FindSourceAction(int classId) const {
    for (CZAction* action : m_sourceActions)
        if (action->IsKindOf(classId)) return action;
    return nullptr;
}

void CZIOEntity::NotifyWatchers(const CZEntityAddr& reference, bool wholeParam) {
    const auto tell = [&](auto* watcher) { watcher->OnParamRemoved(reference, wholeParam); };
    ZForEachFromEnd(m_sourceActions, tell);
    ZForEachFromEnd(m_targetActions, tell);
    ZForEachFromEnd(m_sensors, tell);
}
