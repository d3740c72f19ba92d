// One running instance of the engine: a universe, its clock, and every manager that works on them.
//
// Entities, processors, sensors, actions, readers and viewers reach it as their IZUniverseMgr; the loader
// reaches it as its IZLoadHost. Entities are deleted only through it: a deletion asks everything that depends
// on the entity whether it can live without it, and also deletes whatever nothing else uses. The source
// files: framework, framework_entities, framework_services, framework_loading, entity_deletion.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "entity/load_host.h"
#include "entity/universe_mgr.h"
#include "framework/threading_settings.h"
#include "platform/types.h"

class CZAction;
class CZAnimationMgr;
class CZEntityAddr;
class CZEntityFactory;
class CZEventDispatcher;
class CZGeomModelingMgr;
class CZInputHandler;
class CZInterfacePersister;
class CZMacroObjectInfo;
class CZMediaRegistry;
class CZSelectionInfo;
class CZSensor;
class CZUniverse;
class CZUpdateScheduler;
class CZViewer;
class CZViewerSet;
class IZWebIntegration;
class CZWorld;
class IZInputHost;
class IZViewerHook;

// The owner of a framework outside of the control, which answers some of the framework's questions. The
// control has none.
class IZFrameworkHost {
public:
    virtual void GetFolderPath(const char* path, CZString* folder) = 0;
    virtual bool Request(intptr_t a, intptr_t b, intptr_t c, intptr_t d, intptr_t e) = 0;
    virtual int ResolveURL(const char* address, CZString* resolved) = 0;
    virtual bool AllowsJointEditing() = 0;
    virtual bool AllowsScriptEditing() = 0;
    virtual void DeleteEntity(CZEntity* entity) = 0;  // in place of the framework
    virtual void OnParamsRemoved(CZEntity* entity, int firstParamId, int lastParamId) = 0;

protected:
    ~IZFrameworkHost() = default;
};

class CZFramework final : public IZLoadHost {
public:
    CZFramework(bool hasTimeline, bool passive);
    ~CZFramework();
    CZFramework(const CZFramework&) = delete;
    CZFramework& operator=(const CZFramework&) = delete;

    // Called by the web host before Init, with the framework's side of the page.
    void SetWebIntegration(std::unique_ptr<IZWebIntegration> web);
    // Creates all other managers; Shutdown destroys them. The control passes null for everything but the
    // module.
    void Init(HINSTANCE module, IZInputHost* inputHost, IZViewerHook* viewerHook, IZFrameworkHost* host);
    void Shutdown();
    void Suspend();
    void Resume();

    // The share of the hardware threads, in percent, that the ray tracer may use.
    int SetCoreLoad(int percent);
    int GetCoreLoad() const;
    void SetSoundDevice(CZSoundDevice* device) { m_soundDevice = device; }
    // For a program that edits scenes and registers merged entities itself.
    void SetRegistrationHost(IZRegistrationHost* host) { m_registrationHost = host; }
    bool IsPassive() const { return m_threading.passive; }

    // Held during ticks, input events and page commands. A request to destroy the framework within these
    // waits until the outermost scope ends.
    class CallScope {
    public:
        explicit CallScope(CZFramework* framework);
        ~CallScope();
        CallScope(const CallScope&) = delete;
        CallScope& operator=(const CallScope&) = delete;

    private:
        CZFramework* m_framework;
    };
    bool IsInCall() const { return m_callDepth > 0; }
    // True in a call made by a page function that itself runs inside a call.
    bool IsInNestedCall() const { return m_callDepth > 1; }
    // Runs the action once: immediately, or after the outermost open call.
    void RunAfterCall(std::function<void()> action);

    // Managers.
    CZUniverse* GetUniverse() override { return m_universe.get(); }
    CZWorld* GetCurrentWorld() const;
    CZViewerSet* GetViewerSet() const { return m_viewerSet.get(); }
    CZMediaRegistry* GetMediaRegistry() const { return m_mediaRegistry.get(); }
    CZGeomModelingMgr* GetGeomModelingMgr() override { return m_geomModelingMgr.get(); }
    CZEventDispatcher* GetEventDispatcher() const { return m_eventDispatcher.get(); }
    IZWebIntegration* GetWebIntegration() const { return m_webIntegration.get(); }
    CZInputHandler* GetInputHandler() const { return m_inputHandler.get(); }
    CZUpdateScheduler* GetUpdateScheduler() const { return m_scheduler.get(); }
    CZInterfacePersister* GetInterfacePersister() override { return m_persister.get(); }
    CZSelectionInfo* GetSelectionInfo() const { return m_selectionInfo; }
    CZSensor* GetSelectionSensor() override;

    // Creation. The functions that take a tag return the factory's status; those that take a class id return
    // null for unknown ones.
    int CreateActionFromTag(int tag, CZAction** action) override;
    int CreateDataMapFromTag(int tag, CZDataMap** dataMap) override;
    int CreateObjectFromTag(int tag, CZObject** object) override;
    int CreateProcessorFromTag(int tag, CZProcessor** processor) override;
    int CreatePropertyFromTag(int tag, CZProperty** property) override;
    int CreateSensorFromTag(int tag, CZSensor** sensor) override;
    CZBehavior* CreateBehavior() override;
    CZSensor* CreateSensor(int typeId);
    CZAction* CreateAction(int typeId);

    // An empty world with its own state and geometry.
    CZWorld* CreateWorld(int* worldIndex = nullptr);

    // These add entities to a world and register them with the managers concerned.
    void AddActionToWorld(CZAction* action, int worldIndex) override;
    void AddActionToCurrentWorld(CZAction* action);
    void AddBehaviorToWorld(CZBehavior* behavior, int worldIndex) override;
    void AddBehaviorToCurrentWorld(CZBehavior* behavior);
    void AddObjectToWorld(CZObject* object, int worldIndex) override;
    void AddObjectToCurrentWorld(CZObject* object);
    void AddSensorToWorld(CZSensor* sensor, int worldIndex) override;
    void AddSensorToCurrentWorld(CZSensor* sensor);
    void AddProcessorToWorld(CZProcessor* processor, int worldIndex, bool activate) override;
    void AddPropertyToCurrentWorld(CZProperty* property);
    void AddViewer(CZViewer* viewer);
    void RemoveViewer(CZViewer* viewer);

    // These free entities that were never added to a world; for others use the deletion functions below.
    void FreeAction(CZAction* action) override;
    void FreeBehavior(CZBehavior* behavior) override;
    void FreeDataMap(CZDataMap* dataMap) override;
    void FreeObject(CZObject* object) override;
    void FreeProcessor(CZProcessor* processor) override;
    void FreeProperty(CZProperty* property) override;
    void FreeSensor(CZSensor* sensor) override;

    void ReserveActions(int count, int worldIndex) override;
    void ReserveBehaviors(int count, int worldIndex) override;
    void ReserveDataMaps(int count, int worldIndex) override;
    void ReserveObjects(int count, int worldIndex) override;
    void ReserveProcessors(int count, int worldIndex) override;
    void ReserveProperties(int count, int worldIndex) override;
    void ReserveSensors(int count, int worldIndex) override;

    void EnsureSelectionInfo() override;
    void RetargetKSAnimDrivers(CZObject* object, CZObject* reference) override;
    void EnterAuthoringMode() {}
    void LeaveAuthoringMode() { m_threading.authoring = false; }
    void EnterTimelineMode();
    void EnterInteractiveMode();
    void ReleaseGraphContents() override;

    // Deletion.
    void ProcessDeferredDeletions();
    // The same for things deleted by the page: also ends the looping sounds that nothing else can stop.
    void DeleteQueuedThings();
    void DeleteEntity(CZEntity* entity);
    // Deletes a shared property or data map when it has no users left.
    void DeleteIfUnused(const CZEntityAddr& shared);
    void DeleteBehavior(CZBehavior* behavior) override;
    void DeleteSensor(CZSensor* sensor) override;
    void DeleteAction(CZAction* action) override;
    void DeleteObject(CZObject* object, bool withChildren) override;
    void DeleteWorld(int worldIndex);
    void RemoveCustomParam(CZEntity* entity, int paramId);
    void RemoveMacroObjectItem(CZMacroObjectInfo* info, int element);
    void RemoveSensorDependents(CZEntity* entity, int paramId);
    void RemoveActionDependents(CZEntity* entity, int paramId);
    void RemoveProcessorDependents(CZEntity* entity, int paramId);

    // IZLoadHost.
    IZRegistrationHost* GetRegistrationHost() override { return m_registrationHost; }
    bool HasTimeline() override { return m_threading.hasTimeline; }
    bool HasTimelineFrameworks() override;
    CZDataMap* FindImageByAddress(const char* address) override;
    CZDataMap* FindImageByFileName(const char* fileName) override;
    CZDataMap* FindMovieByAddress(const char* address) override;
    CZDataMap* FindMovieByFileName(const char* fileName) override;
    CZDataMap* FindSoundBySource(const char* sourceName) override;
    CZSensor* GetTimeSensor() override;
    CZSensor* GetBrowserSensor() override;
    int ReadViewerSetState(CZIStream& stream) override;
    int WriteViewerSetState(CZOStream& stream) override;
    int ReadWebState(CZIStream& stream, int loadMode, CZDownloadRequest* request) override;
    int WriteWebState(CZOStream& stream) override;
    void PruneWebParams() override;
    void SetGraphFrozen(bool frozen) override;
    bool CanTakeGraphOrder() override;
    bool WantsGraphOrderStored() override;
    int ReadGraph(CZIStream& stream) override;
    int WriteGraph(CZOStream& stream) override;
    void ForceUpdate() override;
    void FinishUpdate() override;
    void PauseViewers() override;
    void ResumeViewers() override;
    void PauseTimer() override;
    void ResumeTimer() override;
    void RestartFrameTiming() override;

    // IZUniverseMgr.
    void DeleteEntityLater(CZEntity* entity) override;
    void OnParamsRemoved(CZEntity* entity, int firstParamId, int lastParamId) override;
    void UnregisterMacroObject(CZObject* object) override;
    void RegisterMacroObject(CZObject* object) override;
    const CZObjectPtrFArray* GetMacroObjects() override;
    CZObject* CreateObject(int typeId) override;
    CZProcessor* FindProcessorByType(int typeId) override;
    CZProcessor* CreateProcessor(int typeId) override;
    void AddProcessor(CZProcessor* processor, bool activate) override;
    void DeleteProcessor(CZProcessor* processor) override;
    void OnProcessorPriorityChanged(CZProcessor* processor) override;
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
    void StartClock() override;
    void StopClock() override;
    void RequestUpdate() override;
    int WriteEntityRef(CZOStream& stream, const CZEntity* entity) override;
    int ReadEntityRef(CZIStream& stream, int typeId, CZEntity** entity) override;
    CZCamera* GetActiveCamera() override;
    float GetActiveCameraFactor() override;
    CZCamera* GetRenderingCamera() override;
    IZGraphPort3D* GetActiveGraphPort() override;
    float GetFrameRate() override;
    void GetViewportSize(int* width, int* height) override;
    bool IsCameraShown(CZCamera* camera) override;
    bool WasMovedByManipulator(CZEntity* entity) override;
    float GetLengthTolerance() override;
    float GetTextureScale() override;
    int GetOrientationMode() override;
    float GetMergeTolerance() override;
    bool IsModified() override { return m_modified; }
    void ClearModified() override { m_modified = false; }
    CZClock* GetClock() override;
    CZObject* Get3DCursor() override;
    CZMouseState* GetMouseState() override { return m_mouseState.get(); }
    CZKeyboardState* GetKeyboardState() override { return m_keyboardState.get(); }
    CZSoundDevice* GetSoundDevice() override { return m_soundDevice; }
    CZBehavior* GetDefaultBehavior() override;
    CZMaterial* GetDefaultMaterial() override;
    CZThreadingSettings* GetThreadingSettings() override { return &m_threading; }
    void GetFolderPath(const char* path, CZString* folder) override;
    void AddUniverseEventHandler(IZUniverseEventHandler* handler, const CZEntity* entity = nullptr) override;
    void RemoveUniverseEventHandler(IZUniverseEventHandler* handler) override;
    void AddUniverseEventInfo(CZEntity* entity) override;
    CZTriggerInfo* AddDelayedTrigger(CZActionTrigger* trigger, bool activate, float delay) override;
    void SwitchCamera(CZCamera* camera) override;
    bool HostRequest(intptr_t a, intptr_t b, intptr_t c, intptr_t d, intptr_t e) override;
    int ResolveURL(const char* address, CZString* resolved) override;
    int RunScript(const char* script) override;
    void OpenURL(const char* address, bool newWindow, CZEntity* requester) override;
    int DownloadStream(const char* address, int readerMode, int option,
                       IZDownloadRequester* requester) override;
    int DownloadFile(const char* address, int kind, bool blocking, IZDownloadRequester* requester) override;
    int CancelDownloadsOf(IZDownloadRequester* requester) override;
    int DetachRequester(IZDownloadRequester* requester) override;
    bool IsDownloadInProgress() override;
    bool IsTimelineMode() override;
    bool IsInteractive() override;
    bool AllowsJointEditing() override;
    bool AllowsScriptEditing() override;
    bool IsAuthoringMode() override { return m_threading.authoring; }
    int OnShapeMaterialChanged(CZShape* shape, CZMaterial* material) override;
    int OnShapeGeometryChanged(CZShape* shape, CZGeometry* geometry) override;
    int OnMaterialEmitterChanged(CZMaterial* material) override;
    void SetEmitterTracking(bool emitters, bool portals) override;
    bool CountGeneratedTriangles(int64_t change) override;
    void SetModified() override { m_modified = true; }

private:
    // The reasons for a group constraint to check again what drives its object.
    enum EZGroupUpdate : int {
        kZProcessorAdded = 0,
        kZProcessorRemoved = 1,
        kZProcessorActivated = 2,
        kZProcessorDeactivated = 3,
        kZPriorityChanged = 4,
    };

    void RegisterClasses();
    void NotifyClockSwitched(bool started);
    void OnProcessorJoined(CZProcessor* processor);
    void UpdateGroupConstraints(CZProcessor* processor, EZGroupUpdate reason);

    // Deletion. IsInDeletion stops the recursion when entities depend on each other.
    class DeletionScope;
    bool IsInDeletion(const CZEntity* entity) const;
    void RemoveDependents(CZEntity* entity);
    void DeleteDependent(CZEntity* dependent);
    void DeleteInvalidEntities();
    void Unregister(CZBehavior* behavior);
    void Unregister(CZSensor* sensor);
    void Unregister(CZProcessor* processor);
    void Unregister(CZObject* object);
    void Unregister(CZProperty* property);
    void Unregister(CZDataMap* dataMap);

    std::unique_ptr<CZUniverse> m_universe;
    CZClock* m_clock = nullptr;  // owned, freed as a processor
    std::unique_ptr<CZMouseState> m_mouseState;
    std::unique_ptr<CZKeyboardState> m_keyboardState;
    CZSoundDevice* m_soundDevice = nullptr;  // shared through the framework manager
    CZSelectionInfo* m_selectionInfo = nullptr;
    std::unique_ptr<CZGeomModelingMgr> m_geomModelingMgr;
    std::unique_ptr<CZViewerSet> m_viewerSet;
    std::unique_ptr<CZMediaRegistry> m_mediaRegistry;
    std::unique_ptr<CZAnimationMgr> m_animationMgr;
    std::unique_ptr<CZEventDispatcher> m_eventDispatcher;
    std::unique_ptr<IZWebIntegration> m_webIntegration;
    IZFrameworkHost* m_host = nullptr;
    IZRegistrationHost* m_registrationHost = nullptr;
    std::unique_ptr<CZEntityFactory> m_entityFactory;
    std::unique_ptr<CZInputHandler> m_inputHandler;
    std::unique_ptr<CZUpdateScheduler> m_scheduler;
    std::unique_ptr<CZInterfacePersister> m_persister;
    std::vector<std::unique_ptr<CZEntityAddr>> m_deferredDeletions;
    std::vector<const CZEntity*> m_inDeletion;
    CZThreadingSettings m_threading;
    uintptr_t m_gdiplusToken = 0;
    bool m_modified = false;
    int64_t m_generatedTriangles = 0;

    int m_callDepth = 0;
    std::vector<std::function<void()>> m_pendingActions;
};
