// An entity that behaviour attaches to.
//
// It lists, without owning them, the processors that read it and those that write it, the actions that read
// it or change it, and the sensors that watch it. The other side makes and removes the links. All of them are
// notified when one of the entity's parameters or elements is removed, and may unlink themselves meanwhile.
#pragma once

#include "core/long_list.h"
#include "entity/entity.h"

class CZAction;
class CZProcessor;
class CZSensor;

class CZIOEntity : public CZKindOf<CZEntity, kZClassIOEntity> {
public:
    void NotifyParamElementRemoved(int id, int element) override;
    void NotifyParamRemoved(int id) override;

    // Data used only by entities like this one, such as the script of an expression. The framework deletes it
    // with the last user.
    virtual CZIOEntity* GetHelper() const { return nullptr; }

    // Each list holds an element once: adding it again only returns its index. Removing returns -1 for an
    // element that isn't listed.
    void AddInputUser(CZProcessor* processor, int* index = nullptr);
    void AddDriver(CZProcessor* processor, int* index = nullptr);
    void AddSourceAction(CZAction* action, int* index = nullptr);
    void AddTargetAction(CZAction* action, int* index = nullptr);
    void AddSensor(CZSensor* sensor, int* index = nullptr);  // also lists mouse sensors separately
    int RemoveInputUser(CZProcessor* processor);
    int RemoveDriver(CZProcessor* processor);
    int RemoveSourceAction(CZAction* action);
    int RemoveTargetAction(CZAction* action);
    int RemoveSensor(CZSensor* sensor);

    // Processors that read this entity, processors that write it.
    const CZProcessorPtrFArray& GetInputUsers() const { return m_inputUsers.GetArray(); }
    const CZProcessorPtrFArray& GetDrivers() const { return m_drivers; }
    // Actions that read this entity, and actions that change it.
    const CZActionPtrFArray& GetSourceActions() const { return m_sourceActions; }
    const CZActionPtrFArray& GetTargetActions() const { return m_targetActions; }
    const CZSensorPtrFArray& GetSensors() const { return m_sensors; }
    const CZSensorPtrFArray& GetMouseSensors() const { return m_mouseSensors; }

    // The first processor of a class, beginning at the start index, that reads or writes the parameter;
    // kZNoParam ignores the parameter. -1 when there is none.
    int FindInputUserIndex(int classId, int paramId, int start) const;
    int FindDriverIndex(int classId, int paramId, int start) const;
    CZProcessor* FindDriver(int classId, int paramId) const;
    // The first one of a class; null when there is none.
    CZAction* FindSourceAction(int classId) const;

private:
    void NotifyLinked(const CZEntityAddr& reference, bool wholeParam);
    void NotifyWatchers(const CZEntityAddr& reference, bool wholeParam);

    CZLongList<CZProcessorPtrFArray> m_inputUsers;  // long for the clock, which all moving things read
    CZProcessorPtrFArray m_drivers;
    CZActionPtrFArray m_sourceActions;
    CZActionPtrFArray m_targetActions;
    CZSensorPtrFArray m_sensors;
    CZSensorPtrFArray m_mouseSensors;
};
