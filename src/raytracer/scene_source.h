// The ray tracer's interface to the running scene. The viewer set implements it; tests use a small one of
// their own.
//
// All returned entities belong to the scene, and may be deleted between two steps of a render.
#pragma once

#include <vector>

class CZMaterial;
class CZObject;
class CZShape;
class CZTextureBuffer;
class CZWorld;

class IZRTSceneSource {
public:
    virtual CZWorld* GetCurrentWorld() const = 0;  // null when there is none
    virtual const std::vector<CZObject*>& GetLights() const = 0;
    virtual const std::vector<CZShape*>& GetEmitterShapes() const = 0;
    virtual const std::vector<CZShape*>& GetPortalShapes() const = 0;
    virtual CZMaterial* GetDefaultMaterial() const = 0;

    // Releases a reference to the pixels of a picture.
    virtual int ReleaseTextureBuffer(CZTextureBuffer* buffer) = 0;

    virtual int GetHardwareThreads() const = 0;
    virtual int GetWorkerThreads() const = 0;  // the number that a render may use now
    virtual int GetAlignment() const = 0;      // for the workers' memory, in bytes; 0 for any
    virtual bool IsShuttingDown() const = 0;

protected:
    ~IZRTSceneSource() = default;
};
