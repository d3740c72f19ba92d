// The viewer set's graph ports, and the OpenGL objects that wait to be released on them.
#include <algorithm>

#include "core/status.h"
#include "framework/framework.h"
#include "framework/framework_mgr.h"
#include "framework/viewer_set.h"
#include "material/image_map.h"
#include "material/material.h"
#include "render_gl/graph_port_contexts.h"
#include "scene/shape.h"
#include "scene/shape_shader.h"
#include "scene/world.h"

// ---- Making ports

CZGraphicsSettings& CZViewerSet::GetGraphicsSettings() const {
    return CZFrameworkMgr::Get()->GetGraphicsSettings();
}

IZGraphPort3D* CZViewerSet::AddNewPort(std::unique_ptr<IZGraphPort3D> port, int status) {
    // On failure the unique_ptr still owns the port and deletes it. On success the caller takes
    // over and hands it back through ReleasePort().
    if (ZFailed(status)) return nullptr;
    RegisterPort(port.get());
    return port.release();
}

IZGraphPort3D* CZViewerSet::CreateWindowedPort(HWND window, int width, int height, bool hardwareAcceleration,
                                               int minSamples, int maxSamples) {
    IZGraphPort3D *hardware, *software;
    // Fetched before the new port is registered, so that it is never offered to itself.
    GetFirstPorts(&hardware, &software);
    int accumPreference = hardwareAcceleration && m_framework->IsPassive() ? kZAccumFewerBits : kZAccumAny;
    auto port = std::make_unique<CZGraphPortWnded_OGL>();
    int status = port->Init(window, width, height, hardwareAcceleration, accumPreference, minSamples,
                            maxSamples, hardware, software, GetGraphicsSettings());
    return AddNewPort(std::move(port), status);
}

IZGraphPort3D* CZViewerSet::CreateWindowlessPort(int width, int height, bool transparentBackground) {
    IZGraphPort3D* software;
    GetFirstPorts(nullptr, &software);
    auto port = std::make_unique<CZGraphPortWndless_OGL>();
    int status = port->Init(width, height, software, GetGraphicsSettings(), transparentBackground);
    return AddNewPort(std::move(port), status);
}

IZGraphPort3D* CZViewerSet::CreateMemoryPort(int width, int height, int mostRows) {
    IZGraphPort3D* software;
    GetFirstPorts(nullptr, &software);
    auto port = std::make_unique<CZGraphPortMem_OGL>();
    int status = port->Init(width, height, software, GetGraphicsSettings(), mostRows);
    return AddNewPort(std::move(port), status);
}

// Tries a plain resize first. If that fails, the same port object is initialised again, so
// pointers to it stay valid.
int CZViewerSet::ResizeMemoryPort(IZGraphPort3D* port, int width, int height) {
    int status = port->Resize(width, height);
    if (!ZFailed(status)) return status;

    // The bitmap can't be resized, and the context depends on it: create both anew.
    UnregisterPort(port);
    // With the port unregistered, this finds another software port or null, not the port being
    // rebuilt.
    IZGraphPort3D* software;
    GetFirstPorts(nullptr, &software);
    status = static_cast<CZGraphPortMem_OGL*>(port)->Init(width, height, software, GetGraphicsSettings());
    RegisterPort(port);
    return status;
}

// Either argument may be null if the caller doesn't need that kind. The result is null where no
// port of the kind is registered.
void CZViewerSet::GetFirstPorts(IZGraphPort3D** hardware, IZGraphPort3D** software) const {
    if (hardware) *hardware = m_hardwarePorts.empty() ? nullptr : m_hardwarePorts.front();
    if (software) *software = m_softwarePorts.empty() ? nullptr : m_softwarePorts.front();
}

// ---- Registering and releasing

void CZViewerSet::RegisterPort(IZGraphPort3D* port) {
    (port->IsHardwareAccelerated() ? m_hardwarePorts : m_softwarePorts).push_back(port);
}

void CZViewerSet::UnregisterPort(IZGraphPort3D* port) {
    port->IsHardwareAccelerated() ? UnregisterHardwarePort(port) : UnregisterSoftwarePort(port);
}

// Unregistering must come before the deletion, because it makes the port's context current to
// release OpenGL objects there.
void CZViewerSet::ReleasePort(IZGraphPort3D* port) {
    UnregisterPort(port);
    delete port;
}

void CZViewerSet::UnregisterHardwarePort(IZGraphPort3D* port) {
    // Done for every hardware port that goes, not just the last. The first two calls make the
    // owners queue their ids, and the flush then deletes these with the ids already waiting, so it
    // has to come last. If the context can't be made current, nothing is released here.
    if (!ZFailed(port->MakeCurrent())) {
        ReleaseWorldTextures(true);
        ReleaseWorldBuffers();
        FlushHardwareQueues(port);
    }
    std::erase(m_hardwarePorts, port);

    // The remaining ids belong to contexts that no longer exist.
    if (m_hardwarePorts.empty()) {
        // Cleared even if MakeCurrent() failed, or old ids could later be deleted in a new context
        // where the same numbers stand for other objects.
        m_textureQueue.Clear();
        m_vertexBufferQueue.Clear();
        m_indexBufferQueue.Clear();
    }
}

void CZViewerSet::UnregisterSoftwarePort(IZGraphPort3D* port) {
    // Software textures are kept as long as another software port remains. With two ports,
    // removing the first only shortens the list, and removing the second releases the textures.
    bool isLast = m_softwarePorts.size() == 1 && m_softwarePorts.front() == port;
    if (isLast && !ZFailed(port->MakeCurrent())) {
        ReleaseWorldTextures(false);
        FlushSoftwareQueue(port);
    }
    std::erase(m_softwarePorts, port);
    if (m_softwarePorts.empty()) m_softwareTextureQueue.Clear();
}

// Makes every owner of textures queue them for release.
void CZViewerSet::ReleaseWorldTextures(bool hardware) {
    // Without a world there are no image maps to visit, but the set's own materials are still
    // handled below.
    if (CZWorld* world = GetCurrentWorld()) {
        for (CZDataMap* dataMap : world->GetDataMaps()) {
            auto* map = ZCastTo<CZImageMap>(dataMap);
            if (!map) continue;
            hardware ? map->ReleaseHardwareTextures() : map->ReleaseSoftwareTextures();
        }
    }
    for (CZMaterial* material : m_materials) {
        hardware ? material->ReleaseRenderCacheHardwareTexture()
                 : material->ReleaseRenderCacheSoftwareTexture();
    }
}

void CZViewerSet::ReleaseWorldBuffers() {
    CZWorld* world = GetCurrentWorld();
    if (!world) return;
    for (CZObject* object : world->GetObjects()) {
        if (!object->IsShape()) continue;
        if (CZShader* shader = static_cast<CZShape*>(object)->GetShader())
            shader->ReleaseBuffers(m_framework);
    }
}

// ---- The release queues

void CZViewerSet::QueueTextureRelease(int id) {
    // For textures -1 means that there is none, whereas the buffer functions use 0.
    if (id != -1) m_textureQueue.Add(unsigned(id));
}

void CZViewerSet::QueueSoftwareTextureRelease(int id) {
    if (id != -1) m_softwareTextureQueue.Add(unsigned(id));
}

void CZViewerSet::QueueVertexBufferRelease(unsigned* id) {
    // Since the caller's id becomes 0, a second call with the same variable queues nothing. An id
    // of 7 is queued once, and the next call sees 0.
    if (*id) m_vertexBufferQueue.Add(*id);
    *id = 0;
}

void CZViewerSet::QueueIndexBufferRelease(unsigned* id) {
    if (*id) m_indexBufferQueue.Add(*id);
    *id = 0;
}

// Deletes what has been queued since the last call, using the first port of each kind. If there is
// no port or its context can't be made current, the ids stay queued for a later call.
void CZViewerSet::UpdatePorts() {
    // Checked first, so that no context is switched when there is nothing to delete.
    bool hardwareWaits =
        !m_textureQueue.IsEmpty() || !m_vertexBufferQueue.IsEmpty() || !m_indexBufferQueue.IsEmpty();
    if (hardwareWaits && !m_hardwarePorts.empty() && !ZFailed(m_hardwarePorts.front()->MakeCurrent()))
        FlushHardwareQueues(m_hardwarePorts.front());
    if (!m_softwareTextureQueue.IsEmpty() && !m_softwarePorts.empty() &&
        !ZFailed(m_softwarePorts.front()->MakeCurrent())) {
        FlushSoftwareQueue(m_softwarePorts.front());
    }
}

// The port's context must already be current, as both callers see to. The queues are emptied
// afterwards, so no id is deleted twice.
void CZViewerSet::FlushHardwareQueues(IZGraphPort3D* port) {
    for (unsigned id : m_textureQueue.GetIds()) port->DeleteTexture(int(id));
    // The loop variable is a copy, so the port gets the address of that and can't alter the queue.
    for (unsigned id : m_vertexBufferQueue.GetIds()) port->DeleteVertexBuffer(&id);
    for (unsigned id : m_indexBufferQueue.GetIds()) port->DeleteIndexBuffer(&id);
    m_textureQueue.Clear();
    m_vertexBufferQueue.Clear();
    m_indexBufferQueue.Clear();
}

// As with the hardware queues, the caller must have made the context current.
void CZViewerSet::FlushSoftwareQueue(IZGraphPort3D* port) {
    for (unsigned id : m_softwareTextureQueue.GetIds()) port->DeleteTexture(int(id));
    m_softwareTextureQueue.Clear();
}
