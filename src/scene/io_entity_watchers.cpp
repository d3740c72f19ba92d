// The side of an entity that sensors and actions hold on to.
#include "behavior/action.h"
#include "behavior/input_sensors.h"
#include "core/status.h"
#include "scene/growing_list.h"
#include "scene/io_entity.h"

namespace {

// The first match in list order wins; an empty list or one without a match gives null.
CZAction* FindOfClass(const CZActionPtrFArray& list, int classId) {
    for (CZAction* action : list)
        if (action->IsKindOf(classId)) return action;
    return nullptr;
}

CZMouseSensor* AsMouseSensor(CZSensor* sensor) {
    return sensor->IsKindOf(kZClassMouseSensor) ? static_cast<CZMouseSensor*>(sensor) : nullptr;
}

}  // namespace

void CZIOEntity::AddSensor(CZSensor* sensor, int* index) {
    const int count = m_sensors.GetCount();
    ZAppendOnce(&m_sensors, sensor, index);
    // An unchanged count means the sensor was already held. Stopping here keeps m_mouseSensors
    // free of duplicates, so RemoveSensor has just one entry to take out.
    if (m_sensors.GetCount() == count) return;
    if (CZMouseSensor* mouseSensor = AsMouseSensor(sensor)) ZAppend(&m_mouseSensors, mouseSensor);
}

int CZIOEntity::RemoveSensor(CZSensor* sensor) {
    const int index = ZFindFromEnd(m_sensors, sensor);
    // A sensor that is not held leaves both lists untouched. Past this point a mouse sensor is in
    // both, because AddSensor put it there.
    if (index < 0) return kZFailed;
    m_sensors.RemoveAt(index);
    if (CZMouseSensor* mouseSensor = AsMouseSensor(sensor))
        m_mouseSensors.RemoveAt(ZFindFromEnd(m_mouseSensors, mouseSensor));
    return kZDone;
}

CZAction* CZIOEntity::FindSourceAction(int classId) const {
    return FindOfClass(m_sourceActions, classId);
}

CZAction* CZIOEntity::FindTargetAction(int classId) const {
    return FindOfClass(m_targetActions, classId);
}

void CZIOEntity::NotifyWatchers(const CZEntityAddr& reference, bool wholeParam) {
    const auto tell = [&](auto* watcher) { watcher->OnParamRemoved(reference, wholeParam); };
    // Going from the end keeps the indices still to be visited valid if a watcher leaves the list
    // while it is being told.
    ZForEachFromEnd(m_sourceActions, tell);
    ZForEachFromEnd(m_targetActions, tell);
    ZForEachFromEnd(m_sensors, tell);
}
