// Replaces the framework of a scene: creates entities, adds them to worlds, deletes them, and records the
// calls that it receives.
//
//     CZFrameworkStub framework;
//     auto* object = framework.Make<CZNullObject>();
//     framework.AddObjectToWorld(object, framework.AddWorld());
//
// Its factory knows the classes of the scene and the animation room; a test registers all others that it
// creates by class id. The remaining entities are deleted at the end. References in streams use stream
// addresses (see AssignAddress). Tests set the answers about viewers and modes as fields.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/engine_string.h"
#include "core/flex_array.h"
#include "entity/entity.h"
#include "entity/entity_factory.h"
#include "entity/load_host.h"
#include "framework/threading_settings.h"
#include "scene/universe.h"

class CZIOEntity;

// Owns the entities that it creates. A test must not delete them directly or with a smart pointer,
// since the destructor would delete them again; Delete is the way to end one early. Pointers to
// entities are invalid once the stub is gone, so it must outlive their users.
class CZFrameworkStub : public IZLoadHost {
public:
    // Fills the factory but creates no world, so a test that needs one calls AddWorld first.
    CZFrameworkStub();
    ~CZFrameworkStub();

    // Open to tests, which must register further classes before the first creation by class id or
    // tag that needs them.
    CZEntityFactory factory;
    CZUniverse universe;

    // The received calls, such as "ActivateProcessor" or "OnParamsRemoved(20100000, 20100025)".
    std::vector<std::string> calls;
    int CountCalls(std::string_view name) const;

    // Creates an entity without the factory.
    template <class T, class... TArguments>
    T* Make(TArguments&&... arguments) {
        // The entity gets its framework in Keep, after its constructor has run, so the constructor
        // can't find the framework through the entity. The entity belongs to no world yet.
        T* entity = new T(std::forward<TArguments>(arguments)...);
        Keep(entity);
        return entity;
    }
    int AddWorld();  // with a kinematic state; returns the world's index
    // The default suits the usual test with a single world.
    CZWorld* GetWorld(int index = 0) { return universe.GetWorld(index); }
    // Unlinks the entity from processors, removes it from its world, resets it and deletes it.
    void Delete(CZEntity* entity);
    // Counts the living entities. m_entities would be wrong here, as it keeps the slots of deleted
    // ones: after three creations and one deletion it has 3 slots, while this returns 2.
    int GetEntityCount() const { return int(m_places.size()); }

    // Gives an entity the address by which references in streams name it.
    void AssignAddress(CZEntity* entity, int address);
    // Clears the lookup for reading, but not the addresses stored in the entities. WriteEntityRef
    // therefore still writes the old ones, and ReadEntityRef fails until AssignAddress is called
    // again.
    void ForgetAddresses() { m_addresses.clear(); }

    // The answers to calls.
    CZCamera* activeCamera = nullptr;
    // Independent of activeCamera: SwitchCamera leaves it alone, so a test that needs both must
    // set both.
    CZCamera* renderingCamera = nullptr;
    // Null unless a test supplies a port; the stub doesn't delete it.
    IZGraphPort3D* port = nullptr;
    float cameraFactor = 0;
    float frameRate = 25;
    int viewportWidth = 640;
    int viewportHeight = 480;
    // One answer for all cameras, whichever is asked about.
    bool cameraShown = false;
    bool timelineMode = false;
    bool interactive = true;
    bool allowsJointEditing = false;
    bool allowsScriptEditing = false;
    bool authoringMode = false;
    // Answers both HasTimeline and HasTimelineFrameworks, so the two can't differ in a test.
    bool hasTimeline = false;
    // Set by SetGraphFrozen, which isn't recorded, so a test checks this field instead.
    bool graphFrozen = false;
    // The stub hands out the pointers in these fields without taking ownership. They must stay
    // valid while entities may ask for them, and Delete doesn't clear a field that points to the
    // deleted entity.
    CZClock* clock = nullptr;
    CZObject* cursor = nullptr;
    CZMouseState* mouseState = nullptr;
    CZKeyboardState* keyboardState = nullptr;
    CZSoundDevice* soundDevice = nullptr;
    CZBehavior* defaultBehavior = nullptr;
    CZMaterial* defaultMaterial = nullptr;
    // Handed out by address, so changes that a caller makes stay in effect for the rest of the
    // test.
    CZThreadingSettings threadingSettings;
    CZInterfacePersister* persister = nullptr;
    CZGeomModelingMgr* geomModelingMgr = nullptr;
    IZRegistrationHost* registrationHost = nullptr;
    // The sensors are not created by the stub. Until a test sets them, the three getters return
    // null.
    CZSensor* timeSensor = nullptr;
    CZSensor* browserSensor = nullptr;
    CZSensor* selectionSensor = nullptr;
    // Images, movies and sounds share this map, so a name must not stand for two kinds at once.
    // Deleting a data map doesn't remove its entry; the test has to do that.
    std::map<std::string, CZDataMap*> media;                 // by address, file or source name
    // An entry that a test adds by hand must bring a reference along, because the destructor
    // releases each buffer that is left here.
    std::map<std::string, CZTextureBuffer*> textureBuffers;  // by name; the stub holds one reference
    std::string folder;                                      // put before every relative path

    // IZUniverseMgr
    void DeleteEntityLater(CZEntity* entity) override;  // immediately
    void OnParamsRemoved(CZEntity* entity, int firstParamId, int lastParamId) override;
    // Macro objects go straight to the universe and leave no record in calls.
    void UnregisterMacroObject(CZObject* object) override { universe.UnregisterMacroObject(object); }
    void RegisterMacroObject(CZObject* object) override { universe.RegisterMacroObject(object); }
    const CZObjectPtrFArray* GetMacroObjects() override;
    CZObject* CreateObject(int typeId) override;
    CZProcessor* FindProcessorByType(int typeId) override;
    CZProcessor* CreateProcessor(int typeId) override;
    void AddProcessor(CZProcessor* processor, bool activate) override;  // to the current world
    void DeleteProcessor(CZProcessor* processor) override;
    // Nothing is sorted anew here; a test sees just that the change was reported.
    void OnProcessorPriorityChanged(CZProcessor* processor) override { Record("OnProcessorPriorityChanged"); }
    void OnProcessorActiveChanged(CZProcessor* processor, bool on) override;
    void DeactivateProcessor(CZProcessor* processor) override;
    void ActivateProcessor(CZProcessor* processor) override;
    CZPoseMixer* GetPoseMixer(CZFullKS* state, int priority, bool create) override;
    bool DeleteUnusedPoseMixers(CZEntity* entity) override;
    int AddUniverseProcessor(CZProcessor* processor) override;
    CZProcessor* FindUniverseProcessorByType(int typeId) override;
    void RemoveUniverseProcessor(CZProcessor* processor) override;
    CZProperty* CreateProperty(int typeId) override;
    void AddPropertyToWorld(CZProperty* property, int worldIndex) override;
    void DeleteProperty(CZProperty* property) override;
    CZDataMap* CreateDataMap(int typeId) override;
    void AddDataMapToWorld(CZDataMap* dataMap, int worldIndex) override;
    void DeleteDataMap(CZDataMap* dataMap) override;
    void ReleaseTextureLater(int textureId) override;
    void ReleaseOffscreenTextureLater(int textureId) override;
    void ReleaseVertexBufferLater(unsigned* bufferId) override;
    void ReleaseIndexBufferLater(unsigned* bufferId) override;
    CZTextureBuffer* FindTextureBuffer(const char* name) override;
    CZTextureBuffer* GetTextureBufferFromMemory(const char* name, const uint8_t* bytes, size_t size,
                                                bool keepBytes) override;
    CZTextureBuffer* GetTextureBufferFromFile(const char* name, const char* path) override;
    CZTextureBuffer* CreateTextureBuffer(const char* name, CZBufferPtr pixels, int width, int height,
                                         int pixelType, float minAlpha, float maxAlpha) override;
    int ReleaseTextureBuffer(CZTextureBuffer* buffer) override;
    // Recorded without touching clock, so a test that needs a running clock must start it itself.
    void StartClock() override { Record("StartClock"); }
    void StopClock() override { Record("StopClock"); }
    // Leaves no trace, unlike ForceUpdate and FinishUpdate, so CountCalls can't find it.
    void RequestUpdate() override {}
    int WriteEntityRef(CZOStream& stream, const CZEntity* entity) override;
    int ReadEntityRef(CZIStream& stream, int typeId, CZEntity** entity) override;
    CZCamera* GetActiveCamera() override { return activeCamera; }
    float GetActiveCameraFactor() override { return cameraFactor; }
    CZCamera* GetRenderingCamera() override { return renderingCamera; }
    IZGraphPort3D* GetActiveGraphPort() override { return port; }
    float GetFrameRate() override { return frameRate; }
    void GetViewportSize(int* width, int* height) override;
    bool IsCameraShown(CZCamera* camera) override { return cameraShown; }
    // No entity counts as moved by a manipulator, so code that depends on this takes its ordinary
    // path.
    bool WasMovedByManipulator(CZEntity* entity) override { return false; }
    float GetLengthTolerance() override;
    float GetTextureScale() override;
    int GetOrientationMode() override;
    float GetMergeTolerance() override;
    // The flag changes through SetModified and ClearModified alone. To check that an operation
    // marks the scene as modified, clear it first, since the preparation may have set it already.
    bool IsModified() override { return m_modified; }
    void ClearModified() override { m_modified = false; }
    CZClock* GetClock() override { return clock; }
    CZObject* Get3DCursor() override { return cursor; }
    CZMouseState* GetMouseState() override { return mouseState; }
    CZKeyboardState* GetKeyboardState() override { return keyboardState; }
    CZSoundDevice* GetSoundDevice() override { return soundDevice; }
    CZBehavior* GetDefaultBehavior() override { return defaultBehavior; }
    CZMaterial* GetDefaultMaterial() override { return defaultMaterial; }
    CZThreadingSettings* GetThreadingSettings() override { return &threadingSettings; }
    void GetFolderPath(const char* path, CZString* result) override;
    // The handler is not stored, so it receives no events. The record doesn't tell which handler
    // it was.
    void AddUniverseEventHandler(IZUniverseEventHandler* handler, const CZEntity* entity = nullptr) override {
        Record("AddUniverseEventHandler");
    }
    void RemoveUniverseEventHandler(IZUniverseEventHandler* handler) override {
        Record("RemoveUniverseEventHandler");
    }
    void AddUniverseEventInfo(CZEntity* entity) override { Record("AddUniverseEventInfo"); }
    CZTriggerInfo* AddDelayedTrigger(CZActionTrigger* trigger, bool activate, float delay) override;
    // Takes effect at once and isn't recorded: GetActiveCamera returns the new camera from here
    // on, and null is accepted as well.
    void SwitchCamera(CZCamera* camera) override { activeCamera = camera; }
    // Refuses every request, whatever the arguments, so callers must manage without the host.
    bool HostRequest(intptr_t a, intptr_t b, intptr_t c, intptr_t d, intptr_t e) override { return false; }
    int ResolveURL(const char* address, CZString* resolved) override;
    int RunScript(const char* script) override;
    void OpenURL(const char* address, bool newWindow, CZEntity* requester) override;
    int DownloadStream(const char* address, int readerMode, int option,
                       IZDownloadRequester* requester) override;
    int DownloadFile(const char* address, int kind, bool blocking, IZDownloadRequester* requester) override;
    int CancelDownloadsOf(IZDownloadRequester* requester) override;
    int DetachRequester(IZDownloadRequester* requester) override;
    // Matches the download methods, which record a request but start nothing.
    bool IsDownloadInProgress() override { return false; }
    bool IsTimelineMode() override { return timelineMode; }
    bool IsInteractive() override { return interactive; }
    bool AllowsJointEditing() override { return allowsJointEditing; }
    bool AllowsScriptEditing() override { return allowsScriptEditing; }
    bool IsAuthoringMode() override { return authoringMode; }
    int OnShapeMaterialChanged(CZShape* shape, CZMaterial* material) override;
    int OnShapeGeometryChanged(CZShape* shape, CZGeometry* geometry) override;
    int OnMaterialEmitterChanged(CZMaterial* material) override;
    // No total is kept, so the answer is the same for any change, positive or negative.
    bool CountGeneratedTriangles(int64_t change) override { return true; }
    void SetEmitterTracking(bool emitters, bool portals) override;
    void SetModified() override { m_modified = true; }

    // IZLoadHost
    CZUniverse* GetUniverse() override { return &universe; }
    CZInterfacePersister* GetInterfacePersister() override { return persister; }
    CZGeomModelingMgr* GetGeomModelingMgr() override { return geomModelingMgr; }
    IZRegistrationHost* GetRegistrationHost() override { return registrationHost; }
    bool HasTimeline() override { return hasTimeline; }
    bool HasTimelineFrameworks() override { return hasTimeline; }
    int CreateObjectFromTag(int tag, CZObject** object) override;
    int CreatePropertyFromTag(int tag, CZProperty** property) override;
    int CreateDataMapFromTag(int tag, CZDataMap** dataMap) override;
    int CreateProcessorFromTag(int tag, CZProcessor** processor) override;
    int CreateActionFromTag(int tag, CZAction** action) override;
    int CreateSensorFromTag(int tag, CZSensor** sensor) override;
    CZBehavior* CreateBehavior() override;
    void FreeObject(CZObject* object) override;
    void FreeProperty(CZProperty* property) override;
    void FreeDataMap(CZDataMap* dataMap) override;
    void FreeProcessor(CZProcessor* processor) override;
    void FreeAction(CZAction* action) override;
    void FreeSensor(CZSensor* sensor) override;
    void FreeBehavior(CZBehavior* behavior) override;
    void ReserveObjects(int count, int worldIndex) override;
    void ReserveProperties(int count, int worldIndex) override;
    void ReserveDataMaps(int count, int worldIndex) override;
    void ReserveProcessors(int count, int worldIndex) override;
    void ReserveActions(int count, int worldIndex) override;
    void ReserveSensors(int count, int worldIndex) override;
    void ReserveBehaviors(int count, int worldIndex) override;
    void AddObjectToWorld(CZObject* object, int worldIndex) override;
    void AddProcessorToWorld(CZProcessor* processor, int worldIndex, bool activate) override;
    void AddActionToWorld(CZAction* action, int worldIndex) override;
    void AddSensorToWorld(CZSensor* sensor, int worldIndex) override;
    void AddBehaviorToWorld(CZBehavior* behavior, int worldIndex) override;
    void DeleteObject(CZObject* object, bool withChildren) override;
    void DeleteAction(CZAction* action) override;
    void DeleteSensor(CZSensor* sensor) override;
    void DeleteBehavior(CZBehavior* behavior) override;
    void RetargetKSAnimDrivers(CZObject* object, CZObject* newParent) override;
    void EnsureSelectionInfo() override { Record("EnsureSelectionInfo"); }
    // This and the next four methods search the same map, whether they are given an address, a
    // file name or a source name. A null name is allowed.
    CZDataMap* FindImageByAddress(const char* address) override { return FindMedia(address); }
    CZDataMap* FindImageByFileName(const char* fileName) override { return FindMedia(fileName); }
    CZDataMap* FindMovieByAddress(const char* address) override { return FindMedia(address); }
    CZDataMap* FindMovieByFileName(const char* fileName) override { return FindMedia(fileName); }
    CZDataMap* FindSoundBySource(const char* sourceName) override { return FindMedia(sourceName); }
    CZSensor* GetTimeSensor() override { return timeSensor; }
    CZSensor* GetBrowserSensor() override { return browserSensor; }
    CZSensor* GetSelectionSensor() override { return selectionSensor; }
    // The parts of a stream that belong to the managers only consist of a single 0 each.
    int ReadViewerSetState(CZIStream& stream) override;
    // Must write just what ReadViewerSetState reads, or the parts of the stream that follow would
    // be read from the wrong place.
    int WriteViewerSetState(CZOStream& stream) override;
    int ReadWebState(CZIStream& stream, int loadMode, CZDownloadRequest* request) override;
    int WriteWebState(CZOStream& stream) override;
    void PruneWebParams() override {}
    void SetGraphFrozen(bool frozen) override { graphFrozen = frozen; }
    bool CanTakeGraphOrder() override { return false; }
    bool WantsGraphOrderStored() override { return false; }
    // Accepts graphs with contents, too, by skipping as many bytes as their length says.
    int ReadGraph(CZIStream& stream) override;
    int WriteGraph(CZOStream& stream) override;
    void ReleaseGraphContents() override { Record("ReleaseGraphContents"); }
    void ForceUpdate() override { Record("ForceUpdate"); }
    void FinishUpdate() override { Record("FinishUpdate"); }
    // Pausing and resuming have no effect, but their order is kept in calls, where a test can
    // check that each pause is followed by its resumption.
    void PauseViewers() override { Record("PauseViewers"); }
    void ResumeViewers() override { Record("ResumeViewers"); }
    void PauseTimer() override { Record("PauseTimer"); }
    void ResumeTimer() override { Record("ResumeTimer"); }
    void RestartFrameTiming() override { Record("RestartFrameTiming"); }

private:
    // Without arguments, the bare name is stored, with no parentheses.
    void Record(const char* name, const std::string& arguments = {});
    // Must be called once for each entity. A second call would add a second slot, and Drop would
    // clear just the later one, so the destructor would meet the entity again.
    void Keep(CZEntity* entity);
    // Forgets an entity that is about to be deleted.
    void Drop(CZEntity* entity);
    // Calls Drop before the deletion, so that no slot or address still leads to the entity.
    void Free(CZEntity* entity);
    // Leaves the entity without readers and drivers, but can delete processors on the way. A
    // caller that holds pointers to processors must expect them to be gone.
    void UnlinkProcessors(CZIOEntity* entity);
    CZDataMap* FindMedia(const char* name) const;
    // Takes the status of loading the buffer, and returns the buffer even if that failed, so the
    // caller has to release it in both cases.
    CZTextureBuffer* AddTextureBuffer(const char* name, CZTextureBuffer* buffer, int status);

    // Slots are not reused, so the indices in m_places stay valid for the life of the stub.
    std::vector<CZEntity*> m_entities;  // in order of creation; null for deleted ones
    // Gives the slot of each living entity, which saves Drop a search through m_entities.
    std::unordered_map<const CZEntity*, size_t> m_places;
    // Holds only entities that went through AssignAddress; Drop removes them, so a reference can't
    // lead to a deleted entity.
    std::map<int, CZEntity*> m_addresses;
    bool m_modified = false;
};
