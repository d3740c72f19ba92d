// What the ray tracer asks of the running scene. The viewer set answers; tests give a small one of their own.
//
// Everything it hands out belongs to the scene and may go between two steps of a render.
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

    // Gives back a reference to the pixels of a picture.
    virtual int ReleaseTextureBuffer(CZTextureBuffer* buffer) = 0;

    virtual int GetHardwareThreads() const = 0;
    virtual int GetWorkerThreads() const = 0;  // how many of them a render may use now
    virtual int GetAlignment() const = 0;      // of the workers' memory, in bytes; 0 for any
    virtual bool IsShuttingDown() const = 0;

protected:
    ~IZRTSceneSource() = default;
};
