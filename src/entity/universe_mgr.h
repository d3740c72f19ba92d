// The one interface through which every part of a running scene reaches its framework.
//
// It creates entities and gives each its framework, adds them to worlds and registers them with the managers
// concerned, finds them, and deletes them. It also gives entities access to the clock, the viewers, the input
// state and the page host. CZFramework implements it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/aligned_block.h"

class CZActionTrigger;
class CZBehavior;
class CZCamera;
class CZClock;
class CZDataMap;
class CZEntity;
class CZGeometry;
class CZIStream;
class CZKeyboardState;
class CZMaterial;
class CZMouseState;
class CZOStream;
class CZObject;
class CZObjectPtrFArray;
class CZPoseMixer;
class CZProcessor;
class CZProperty;
class CZShape;
class CZSoundDevice;
class CZString;
class CZTextureBuffer;
class IZDownloadRequester;
class IZGraphPort3D;
class IZUniverseEventHandler;
class CZTriggerInfo;
class CZFullKS;
struct CZThreadingSettings;

// Special world indices.
constexpr int kZNoWorld = 4095;        // in no world; for the universe: no current world
constexpr int kZUniverseWorld = 4094;  // held by the universe itself, not by a world

class IZUniverseMgr {
public:
    // Deletion and the bookkeeping of parameters and macro objects.
    virtual void DeleteEntityLater(CZEntity* entity) = 0;
    virtual void OnParamsRemoved(CZEntity* entity, int firstParamId, int lastParamId) = 0;
    virtual void UnregisterMacroObject(CZObject* object) = 0;
    virtual void RegisterMacroObject(CZObject* object) = 0;
    // The macro objects of the current world without gaps (look a MOID up with CZWorld::GetMacroObject);
    // null without a current world.
    virtual const CZObjectPtrFArray* GetMacroObjects() = 0;

    // Creation by class id: null for an unknown one. The entity is in no world yet.
    virtual CZObject* CreateObject(int typeId) = 0;
    virtual CZProcessor* FindProcessorByType(int typeId) = 0;
    virtual CZProcessor* CreateProcessor(int typeId) = 0;
    virtual void AddProcessor(CZProcessor* processor, bool activate) = 0;
    virtual void DeleteProcessor(CZProcessor* processor) = 0;
    virtual void OnProcessorPriorityChanged(CZProcessor* processor) = 0;
    // Call when an active processor starts or stops being time-dependent.
    virtual void OnProcessorActiveChanged(CZProcessor* processor, bool on) = 0;
    virtual void DeactivateProcessor(CZProcessor* processor) = 0;
    virtual void ActivateProcessor(CZProcessor* processor) = 0;
    virtual CZPoseMixer* GetPoseMixer(CZFullKS* state, int priority, bool create) = 0;
    virtual bool DeleteUnusedPoseMixers(CZEntity* entity) = 0;

    // Processors held by the universe itself.
    virtual int AddUniverseProcessor(CZProcessor* processor) = 0;
    virtual CZProcessor* FindUniverseProcessorByType(int typeId) = 0;
    virtual void RemoveUniverseProcessor(CZProcessor* processor) = 0;

    virtual CZProperty* CreateProperty(int typeId) = 0;
    virtual void AddPropertyToWorld(CZProperty* property, int worldIndex) = 0;
    virtual void DeleteProperty(CZProperty* property) = 0;
    virtual CZDataMap* CreateDataMap(int typeId) = 0;
    virtual void AddDataMapToWorld(CZDataMap* dataMap, int worldIndex) = 0;
    virtual void DeleteDataMap(CZDataMap* dataMap) = 0;

    // OpenGL objects are released later, on the context that created them. The functions for buffers reset
    // the caller's id to 0.
    virtual void ReleaseTextureLater(int textureId) = 0;
    virtual void ReleaseOffscreenTextureLater(int textureId) = 0;
    virtual void ReleaseVertexBufferLater(unsigned* bufferId) = 0;
    virtual void ReleaseIndexBufferLater(unsigned* bufferId) = 0;

    // Texture buffers by name. Every returned buffer has one more reference, for the caller to release.
    virtual CZTextureBuffer* FindTextureBuffer(const char* name) = 0;
    virtual CZTextureBuffer* GetTextureBufferFromMemory(const char* name, const uint8_t* bytes, size_t size,
                                                        bool keepBytes) = 0;
    virtual CZTextureBuffer* GetTextureBufferFromFile(const char* name, const char* path) = 0;
    virtual CZTextureBuffer* CreateTextureBuffer(const char* name, CZBufferPtr pixels, int width, int height,
                                                 int pixelType, float minAlpha, float maxAlpha) = 0;
    virtual int ReleaseTextureBuffer(CZTextureBuffer* buffer) = 0;

    virtual void StartClock() = 0;
    virtual void StopClock() = 0;
    // Makes the next tick run the processors, whether or not the clock moves.
    virtual void RequestUpdate() = 0;

    // Entity addresses in streams. Reading returns kZBadStream for no entity and for one of another class.
    virtual int WriteEntityRef(CZOStream& stream, const CZEntity* entity) = 0;
    virtual int ReadEntityRef(CZIStream& stream, int typeId, CZEntity** entity) = 0;

    // The active viewer: null or 0 without one.
    virtual CZCamera* GetActiveCamera() = 0;
    virtual float GetActiveCameraFactor() = 0;
    virtual CZCamera* GetRenderingCamera() = 0;
    virtual IZGraphPort3D* GetActiveGraphPort() = 0;
    virtual float GetFrameRate() = 0;
    virtual void GetViewportSize(int* width, int* height) = 0;
    virtual bool IsCameraShown(CZCamera* camera) = 0;
    virtual bool WasMovedByManipulator(CZEntity* entity) = 0;

    // Settings of the current world; defaults when there is none.
    virtual float GetLengthTolerance() = 0;
    virtual float GetTextureScale() = 0;
    virtual int GetOrientationMode() = 0;
    virtual float GetMergeTolerance() = 0;

    virtual bool IsModified() = 0;
    virtual void ClearModified() = 0;

    virtual CZClock* GetClock() = 0;
    virtual CZObject* Get3DCursor() = 0;
    virtual CZMouseState* GetMouseState() = 0;
    virtual CZKeyboardState* GetKeyboardState() = 0;
    virtual CZSoundDevice* GetSoundDevice() = 0;
    virtual CZBehavior* GetDefaultBehavior() = 0;
    virtual CZMaterial* GetDefaultMaterial() = 0;
    virtual CZThreadingSettings* GetThreadingSettings() = 0;
    virtual void GetFolderPath(const char* path, CZString* folder) = 0;

    // Reports from entities. A handler can receive those of one entity, or of all. Adding it again only
    // changes that.
    virtual void AddUniverseEventHandler(IZUniverseEventHandler* handler,
                                         const CZEntity* entity = nullptr) = 0;
    virtual void RemoveUniverseEventHandler(IZUniverseEventHandler* handler) = 0;
    virtual void AddUniverseEventInfo(CZEntity* entity) = 0;
    virtual CZTriggerInfo* AddDelayedTrigger(CZActionTrigger* trigger, bool activate, float delay) = 0;
    virtual void SwitchCamera(CZCamera* camera) = 0;

    // The page host.
    virtual bool HostRequest(intptr_t a, intptr_t b, intptr_t c, intptr_t d, intptr_t e) = 0;
    virtual int ResolveURL(const char* address, CZString* resolved) = 0;
    virtual int RunScript(const char* script) = 0;
    // Opens a page. Only http, https, ftp and mailto addresses are allowed, and file addresses if the page
    // itself is a file.
    virtual void OpenURL(const char* address, bool newWindow, CZEntity* requester) = 0;
    // readerMode is an EZReaderMode; option is not used.
    virtual int DownloadStream(const char* address, int readerMode, int option,
                               IZDownloadRequester* requester) = 0;
    virtual int DownloadFile(const char* address, int kind, bool blocking,
                             IZDownloadRequester* requester) = 0;
    virtual int CancelDownloadsOf(IZDownloadRequester* requester) = 0;
    virtual int DetachRequester(IZDownloadRequester* requester) = 0;
    virtual bool IsDownloadInProgress() = 0;

    virtual bool IsTimelineMode() = 0;
    virtual bool IsInteractive() = 0;
    virtual bool AllowsJointEditing() = 0;
    virtual bool AllowsScriptEditing() = 0;
    virtual bool IsAuthoringMode() = 0;

    // Keep the viewer set's lists of emissive shapes and portals up to date.
    virtual int OnShapeMaterialChanged(CZShape* shape, CZMaterial* material) = 0;
    virtual int OnShapeGeometryChanged(CZShape* shape, CZGeometry* geometry) = 0;
    virtual int OnMaterialEmitterChanged(CZMaterial* material) = 0;
    virtual void SetEmitterTracking(bool emitters, bool portals) = 0;

    // All generated meshes together have a limit of triangles. Returns false, and counts nothing, if the
    // change would exceed it.
    virtual bool CountGeneratedTriangles(int64_t change) = 0;

    virtual void SetModified() = 0;

protected:
    ~IZUniverseMgr() = default;
};
