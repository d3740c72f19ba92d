// The interface of the framework for the loader and the writers of streams.
//
// IZUniverseMgr has the services of the framework for entities. Loading needs more: it creates entities by
// their stream tags, places them in a chosen world, deletes duplicates, and lets the managers read their own
// parts of a stream. CZFramework implements it.
#pragma once

#include "entity/universe_mgr.h"

class CZAction;
class CZDownloadRequest;
class CZGeomModelingMgr;
class CZInterfacePersister;
class CZSensor;
class CZUniverse;

// Registers loaded entities instead of the framework, if that isn't interactive.
class IZRegistrationHost {
public:
    virtual void AddDataMap(CZDataMap* dataMap, int worldIndex, int option) = 0;
    virtual void AddProperty(CZProperty* property, int worldIndex, int option) = 0;
    virtual void AddObject(CZObject* object, int worldIndex, int option) = 0;
    virtual void AddProcessor(CZProcessor* processor, int worldIndex, int option) = 0;
    virtual void AddAction(CZAction* action, int worldIndex, int option) = 0;
    virtual void AddSensor(CZSensor* sensor, int worldIndex, int option) = 0;
    virtual void AddBehavior(CZBehavior* behavior, int worldIndex, int option) = 0;

protected:
    ~IZRegistrationHost() = default;
};

class IZLoadHost : public IZUniverseMgr {
public:
    virtual CZUniverse* GetUniverse() = 0;
    virtual CZInterfacePersister* GetInterfacePersister() = 0;
    virtual CZGeomModelingMgr* GetGeomModelingMgr() = 0;
    // Null in a control.
    virtual IZRegistrationHost* GetRegistrationHost() { return nullptr; }

    // Whether this framework was created for authoring, and whether any in this process was.
    virtual bool HasTimeline() = 0;
    virtual bool HasTimelineFrameworks() = 0;

    // Creation by the class tag of a stream record: kZBadArguments for an unknown tag. The result can
    // be a success without an entity.
    virtual int CreateObjectFromTag(int tag, CZObject** object) = 0;
    virtual int CreatePropertyFromTag(int tag, CZProperty** property) = 0;
    virtual int CreateDataMapFromTag(int tag, CZDataMap** dataMap) = 0;
    virtual int CreateProcessorFromTag(int tag, CZProcessor** processor) = 0;
    virtual int CreateActionFromTag(int tag, CZAction** action) = 0;
    virtual int CreateSensorFromTag(int tag, CZSensor** sensor) = 0;
    virtual CZBehavior* CreateBehavior() = 0;

    // Frees an entity that was never added to a world, without unlinking it.
    virtual void FreeObject(CZObject* object) = 0;
    virtual void FreeProperty(CZProperty* property) = 0;
    virtual void FreeDataMap(CZDataMap* dataMap) = 0;
    virtual void FreeProcessor(CZProcessor* processor) = 0;
    virtual void FreeAction(CZAction* action) = 0;
    virtual void FreeSensor(CZSensor* sensor) = 0;
    virtual void FreeBehavior(CZBehavior* behavior) = 0;

    // Reserves memory for entities that are about to be added to a world.
    virtual void ReserveObjects(int count, int worldIndex) = 0;
    virtual void ReserveProperties(int count, int worldIndex) = 0;
    virtual void ReserveDataMaps(int count, int worldIndex) = 0;
    virtual void ReserveProcessors(int count, int worldIndex) = 0;
    virtual void ReserveActions(int count, int worldIndex) = 0;
    virtual void ReserveSensors(int count, int worldIndex) = 0;
    virtual void ReserveBehaviors(int count, int worldIndex) = 0;

    // Adds an entity to a world and registers it with the managers concerned.
    virtual void AddObjectToWorld(CZObject* object, int worldIndex) = 0;
    virtual void AddProcessorToWorld(CZProcessor* processor, int worldIndex, bool activate) = 0;
    virtual void AddActionToWorld(CZAction* action, int worldIndex) = 0;
    virtual void AddSensorToWorld(CZSensor* sensor, int worldIndex) = 0;
    virtual void AddBehaviorToWorld(CZBehavior* behavior, int worldIndex) = 0;

    // Deletes an entity after unlinking it from everything that depends on it.
    virtual void DeleteObject(CZObject* object, bool withChildren) = 0;
    virtual void DeleteAction(CZAction* action) = 0;
    virtual void DeleteSensor(CZSensor* sensor) = 0;
    virtual void DeleteBehavior(CZBehavior* behavior) = 0;

    // Call after an object has changed its parent: its animation drivers then use the new parent's frame.
    virtual void RetargetKSAnimDrivers(CZObject* object, CZObject* newParent) = 0;
    // Creates the selection object, with its sensor and its processor, if the scene has none.
    virtual void EnsureSelectionInfo() = 0;

    // Media already in the scene: images and movies by their address or, if they have none, by their file
    // name; sounds by the name of their source. Null when not found.
    virtual CZDataMap* FindImageByAddress(const char* address) = 0;
    virtual CZDataMap* FindImageByFileName(const char* fileName) = 0;
    virtual CZDataMap* FindMovieByAddress(const char* address) = 0;
    virtual CZDataMap* FindMovieByFileName(const char* fileName) = 0;
    virtual CZDataMap* FindSoundBySource(const char* sourceName) = 0;

    // Sensors that exist only once per scene; null when there is none.
    virtual CZSensor* GetTimeSensor() = 0;
    virtual CZSensor* GetBrowserSensor() = 0;
    virtual CZSensor* GetSelectionSensor() = 0;

    // The managers' own parts of an interface block. loadMode is an EZLoadMode; the request may be null.
    virtual int ReadViewerSetState(CZIStream& stream) = 0;
    virtual int WriteViewerSetState(CZOStream& stream) = 0;
    virtual int ReadWebState(CZIStream& stream, int loadMode, CZDownloadRequest* request) = 0;
    virtual int WriteWebState(CZOStream& stream) = 0;
    // Call at the end of a load: drops the page's names for entities that were deleted.
    virtual void PruneWebParams() = 0;

    // The evaluation order of the processor graph. It is read and written only while the graph is frozen.
    virtual void SetGraphFrozen(bool frozen) = 0;
    // Whether the graph can read a stored order: it exists and is still empty.
    virtual bool CanTakeGraphOrder() = 0;
    // Whether the graph should store its order: it exists, and this was requested.
    virtual bool WantsGraphOrderStored() = 0;
    virtual int ReadGraph(CZIStream& stream) = 0;
    virtual int WriteGraph(CZOStream& stream) = 0;
    virtual void ReleaseGraphContents() = 0;

    // The frame loop.
    virtual void ForceUpdate() = 0;
    // Runs only the processors affected by changes since the last update.
    virtual void FinishUpdate() = 0;
    virtual void PauseViewers() = 0;
    virtual void ResumeViewers() = 0;
    virtual void PauseTimer() = 0;
    virtual void ResumeTimer() = 0;
    // Restarts the timer and the frame rate's measurement, so that loading isn't one long frame.
    virtual void RestartFrameTiming() = 0;

protected:
    ~IZLoadHost() = default;
};
