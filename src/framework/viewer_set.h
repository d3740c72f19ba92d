// The framework's registry of everything tied to drawing rather than to one world: viewers and their
// ray-tracing controllers, graph ports and the OpenGL objects to be released on them, cameras, lights and
// emissive shapes, materials, images, texts and shared texture buffers.
#pragma once

#include <climits>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "core/box.h"
#include "core/color.h"
#include "core/long_list.h"
#include "entity/entity_addr.h"
#include "platform/types.h"
#include "raytracer/scene_source.h"

class CZ2DText;
class CZCamera;
class CZClipBox;
class CZFramework;
class CZGeometry;
class CZGraphicsSettings;
class CZIStream;
class CZImage;
class CZMaterial;
class CZMeasurementViewer;
class CZOStream;
class CZObject;
class CZOffscreenViewer;
class CZPicker;
class CZRTController;
class CZShape;
class CZTextureBuffer;
class CZViewer3D;
class CZWorld;
class IZGraphPort3D;
class IZViewerHook;

// OpenGL ids to be released when their context is current; each is listed once.
class CZReleaseQueue {
public:
    void Add(unsigned id) {
        if (m_known.insert(id).second) m_ids.push_back(id);
    }
    void Clear() {
        m_ids.clear();
        m_known.clear();
    }
    bool IsEmpty() const { return m_ids.empty(); }
    const std::vector<unsigned>& GetIds() const { return m_ids; }

private:
    std::vector<unsigned> m_ids;
    std::unordered_set<unsigned> m_known;
};

class CZViewerSet : public IZRTSceneSource {
public:
    CZViewerSet();
    ~CZViewerSet();
    CZViewerSet(const CZViewerSet&) = delete;
    CZViewerSet& operator=(const CZViewerSet&) = delete;

    void Init(CZFramework* framework, IZViewerHook* hook);
    void PrepareShutdown();
    void Shutdown();
    bool IsShuttingDown() const override { return m_shuttingDown; }

    // Ports. These return null when a port can't be initialised.
    IZGraphPort3D* CreateWindowedPort(HWND window, int width, int height, bool hardwareAcceleration,
                                      int minSamples, int maxSamples);
    IZGraphPort3D* CreateWindowlessPort(int width, int height, bool transparentBackground);
    // With mostRows, the port only allocates memory for strips of that many rows.
    IZGraphPort3D* CreateMemoryPort(int width, int height, int mostRows = INT_MAX);
    int ResizeMemoryPort(IZGraphPort3D* port, int width, int height);
    void RegisterPort(IZGraphPort3D* port);
    void UnregisterPort(IZGraphPort3D* port);
    void ReleasePort(IZGraphPort3D* port);
    void GetFirstPorts(IZGraphPort3D** hardware, IZGraphPort3D** software) const;

    // OpenGL objects to be released when their context is current. The buffer functions reset the caller's id
    // to 0.
    void QueueTextureRelease(int id);
    void QueueSoftwareTextureRelease(int id);
    void QueueVertexBufferRelease(unsigned* id);
    void QueueIndexBufferRelease(unsigned* id);
    void UpdatePorts();

    // Viewers.
    void AddViewer(CZViewer3D* viewer);
    void RemoveViewer(CZViewer3D* viewer);
    CZViewer3D* FindViewerByType(int typeId) const;
    CZViewer3D* GetActiveViewer() const;  // null until it has a port
    void SetActiveViewer(CZViewer3D* viewer);
    CZViewer3D* GetRenderingViewer() const;
    void SetRenderingViewer(CZViewer3D* viewer);
    // Both are created on first use. The offscreen viewer has no camera until it is given one; the
    // measurement viewer has its own, and is null without a current world.
    CZOffscreenViewer* GetOffscreenViewer();
    CZMeasurementViewer* GetMeasurementViewer();
    void SetDisplayFlags(unsigned mask, bool on);
    bool IsCameraShown(const CZCamera* camera) const;
    bool GetStoredAccelPreference() const { return false; }
    void UpdateContrastMaterial(const CZColor& background);
    CZMaterial* GetContrastMaterial() const { return m_contrastMaterial; }
    CZPicker* GetPicker() const { return m_picker.get(); }

    // Ray tracing. The overrides are the controllers' interface to the scene.
    CZWorld* GetCurrentWorld() const override;
    int GetHardwareThreads() const override;
    int GetWorkerThreads() const override;
    int GetAlignment() const override;
    CZRTController* GetRTController(const CZViewer3D* viewer) const;
    CZRTController* GetOrCreateRTController(CZViewer3D* viewer);
    int ReleaseRTController(CZViewer3D* viewer);
    void ReleaseAllRTControllers();
    // The controller for layer images, with its own camera; null without a current world.
    CZRTController* GetMultiLayerRTController();
    void EnterRayTracingView();
    void LeaveRayTracingView();
    void RequestEarlyFinish(CZRTController* controller);

    // Cameras.
    void AddSceneCamera(CZCamera* camera);
    void RemoveSceneCamera(CZCamera* camera);
    CZCamera* GetFirstCamera() const;  // of the scene's own; null when there is none
    CZCamera* FindCameraByName(const char* name) const;
    void ShowFirstCamera(CZViewer3D* viewer);
    void SetViewerCamera(CZViewer3D* viewer, CZCamera* camera);
    void SwitchViewerCamera(CZViewer3D* viewer, CZCamera* camera);
    void DetachViewerCamera(CZViewer3D* viewer);
    void RetargetCursorUpdaters(CZCamera* camera);
    // A camera for internal use, placed like the source, if there is one.
    CZCamera* CreateOwnCamera(CZEntityAddr* holder, CZCamera* source);
    CZClipBox* GetClipBox() const;
    void SetClipBox(CZClipBox* box);  // of every camera

    // Lights and shapes that give light.
    void AddLight(CZObject* light);
    void RemoveLight(CZObject* light);
    void AddShape(CZShape* shape);
    void RemoveShape(CZShape* shape);
    int OnShapeMaterialChanged(CZShape* shape, CZMaterial* oldMaterial);
    int OnShapeGeometryChanged(CZShape* shape, CZGeometry* oldGeometry);
    int OnMaterialEmitterChanged(CZMaterial* material);
    void SetEmitterTracking(bool emitters, bool portals);
    const std::vector<CZObject*>& GetLights() const override { return m_lights; }
    const std::vector<CZShape*>& GetEmitterShapes() const override { return m_emitterShapes; }
    const std::vector<CZShape*>& GetPortalShapes() const override { return m_portalShapes; }

    // Materials, images, texts and texture buffers.
    void AddMaterial(CZMaterial* material);
    void RemoveMaterial(CZMaterial* material);
    CZMaterial* GetDefaultMaterial() const override { return m_defaultMaterial; }
    const CZFlexArray<CZMaterial*>& GetMaterials() const { return m_materials.GetArray(); }
    void AddImage(CZImage* image);
    void RemoveImage(CZImage* image);
    void Add2DText(CZ2DText* text);
    void Remove2DText(CZ2DText* text);
    CZImage* FindImageByMapName(const char* name) const;  // images from files
    CZImage* FindImageByName(const char* source) const;   // images from addresses
    CZTextureBuffer* FindTextureBuffer(const char* name);
    CZTextureBuffer* GetTextureBufferFromFile(const char* name, const char* path);
    CZTextureBuffer* GetTextureBufferFromMemory(const char* name, const uint8_t* data, size_t size,
                                                bool keepBytes);
    CZTextureBuffer* CreateTextureBuffer(const char* name, CZBufferPtr pixels, int width, int height,
                                         int pixelType, float minAlpha, float maxAlpha);
    int ReleaseTextureBuffer(CZTextureBuffer* buffer) override;

    // Settings of the measurement viewer, for the page; kZFailed without a current world.
    int SetMeasurementTextSettings(const char* fontName, int fontHeight, const CZColor& fontColor,
                                   const char* fractionStyle, float formatScale, const char* unitSuffix);
    int SetMeasurementPrintSize(int width, int height, float resolution, int antialias);
    int SetMeasurementLayout(float stringSpacing, float stringHeight, const CZColor& lineColor,
                             const CZColor& tickColor, const CZColor& backgroundColor);
    int SetPrintViewpoint(const CZVector3& eye, const CZVector3& direction, const CZVector3& up,
                          int pointCount, const CZVector3* points, float clip, bool doubleSided);
    int SetMeasurements(const char* text);
    int SetMeasuredMacroObjects(const char* text);

    // The smallest box that a page render must cover; empty for none.
    void SetMinRenderBox(const CZBox3D& box) { m_minRenderBox = box; }
    const CZBox3D& GetMinRenderBox() const { return m_minRenderBox; }

    // The set's part of a stream's interface block, and the camera link in a viewer's settings.
    int WriteData(CZOStream& stream);
    int ReadData(CZIStream& stream);
    int WriteViewerCamera(CZOStream& stream, CZViewer3D* viewer);
    int ReadViewerCamera(CZIStream& stream, CZViewer3D* viewer);

private:
    // Ports.
    IZGraphPort3D* AddNewPort(std::unique_ptr<IZGraphPort3D> port, int status);
    CZGraphicsSettings& GetGraphicsSettings() const;
    void UnregisterHardwarePort(IZGraphPort3D* port);
    void UnregisterSoftwarePort(IZGraphPort3D* port);
    void FlushHardwareQueues(IZGraphPort3D* port);
    void FlushSoftwareQueue(IZGraphPort3D* port);
    void ReleaseWorldTextures(bool hardware);
    void ReleaseWorldBuffers();

    int FindViewer(const CZViewer3D* viewer) const;  // -1 if not registered
    void DeleteViewer(CZViewer3D* viewer);
    bool IsOwnCamera(const CZCamera* camera) const;
    void AddPrivateCamera(CZCamera* camera);

    // Sources of light.
    void AddEmitterShape(CZShape* shape);
    void RemoveEmitterShape(CZShape* shape);
    void AddPortalShape(CZShape* shape);
    void RemovePortalShape(CZShape* shape);
    void PlaceShape(CZShape* shape);  // moves it into the right list

    CZTextureBuffer* RegisterTextureBuffer(CZTextureBuffer* buffer);

    CZFramework* m_framework = nullptr;
    IZViewerHook* m_hook = nullptr;
    bool m_shuttingDown = false;

    std::vector<CZViewer3D*> m_viewers;
    std::vector<std::unique_ptr<CZRTController>> m_rtControllers;  // parallel to the viewers
    std::unique_ptr<CZRTController> m_multiLayerController;
    CZViewer3D* m_activeViewer = nullptr;
    CZViewer3D* m_renderingViewer = nullptr;
    std::unique_ptr<CZPicker> m_picker;

    std::vector<IZGraphPort3D*> m_hardwarePorts;
    std::vector<IZGraphPort3D*> m_softwarePorts;
    CZReleaseQueue m_textureQueue;
    CZReleaseQueue m_softwareTextureQueue;
    CZReleaseQueue m_vertexBufferQueue;
    CZReleaseQueue m_indexBufferQueue;

    std::vector<CZCamera*> m_sceneCameras;
    std::vector<std::unique_ptr<CZEntityAddr>> m_privateCameras;  // made by programs for their own views
    // These belong to the world that was current when they were made, and are deleted with it.
    CZEntityAddr m_measurementCamera;
    CZEntityAddr m_multiLayerCamera;
    CZEntityAddr m_clipBox;

    std::vector<CZObject*> m_lights;
    std::vector<CZShape*> m_emitterShapes;
    std::vector<CZShape*> m_portalShapes;
    bool m_portalTracking = false;

    CZMaterial* m_defaultMaterial = nullptr;
    CZMaterial* m_contrastMaterial = nullptr;  // owned, deleted through the framework
    CZLongList<CZFlexArray<CZMaterial*>> m_materials;
    std::vector<CZImage*> m_images;
    std::vector<CZ2DText*> m_texts;
    std::unordered_map<std::string, std::vector<CZTextureBuffer*>> m_textureBuffers;  // by name
    std::unordered_map<const CZTextureBuffer*, std::string> m_textureBufferNames;

    CZBox3D m_minRenderBox;
};
