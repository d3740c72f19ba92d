/*
 * Keeps the lists of frameworks and the sound devices they share, one device for each window.
 * CreateFramework enters a framework in a list and then attaches a device; ReleaseFramework undoes
 * both and deletes the framework. A use count in each device decides when it is deleted.
 * PauseAllTimers and ResumeAllTimers walk the same lists, so changes to them are made under
 * s_lock.
 */
#include "framework/framework_mgr.h"

#include "core/lock.h"
#include "core/status.h"
#include "framework/framework.h"
#include "material/sound_device.h"

namespace {

// Guards the lists: the out-of-memory handler may be called from any allocation.
CRITICAL_SECTION s_lock;
CZFrameworkMgr s_manager;

}  // namespace

CZFrameworkMgr* CZFrameworkMgr::Get() {
    return &s_manager;
}

CZFrameworkMgr::CZFrameworkMgr() {
    ZSetFrameworkMgr(this);
}

CZFrameworkMgr::~CZFrameworkMgr() {
    ZSetFrameworkMgr(nullptr);
}

CZFramework* CZFrameworkMgr::CreateFramework(bool hasTimeline, bool passive, HWND soundWindow) {
    auto* framework = new CZFramework(hasTimeline, passive);
    {
        CZLockScope lock(&s_lock);
        (hasTimeline ? m_timelineFrameworks : m_otherFrameworks).push_back(framework);
    }
    if (soundWindow && !framework->IsPassive()) framework->SetSoundDevice(AcquireSoundDevice(soundWindow));
    return framework;
}

void CZFrameworkMgr::ReleaseFramework(CZFramework* framework) {
    {
        // Off the list first, so that PauseAllTimers and ResumeAllTimers can no longer reach a
        // framework that is being taken apart.
        CZLockScope lock(&s_lock);
        std::erase(framework->HasTimeline() ? m_timelineFrameworks : m_otherFrameworks, framework);
    }
    CZSoundDevice* device = framework->GetSoundDevice();
    // Detach the device before releasing it, since the release deletes it when this was its last
    // user.
    framework->SetSoundDevice(nullptr);
    ReleaseSoundDevice(device);
    delete framework;
}

CZFramework* CZFrameworkMgr::LockFirstTimelineFramework() {
    CZLockScope lock(&s_lock);
    return m_timelineFrameworks.empty() ? nullptr : m_timelineFrameworks.front();
}

CZSoundDevice* CZFrameworkMgr::AcquireSoundDevice(HWND window) {
    CZLockScope lock(&s_lock);
    // Two frameworks in one window share a device with a use count of 2, and only the second
    // release deletes it.
    for (CZSoundDevice* device : m_soundDevices) {
        if (device->GetWindow() != window) continue;
        ++device->useCount;
        return device;
    }
    auto device = std::make_unique<CZSoundDevice>();
    // On failure the unique_ptr frees the device, so the list holds only devices that opened.
    if (ZFailed(device->Init(window))) return nullptr;
    device->useCount = 1;
    m_soundDevices.push_back(device.get());
    return device.release();
}

void CZFrameworkMgr::ReleaseSoundDevice(CZSoundDevice* device) {
    if (!device || --device->useCount > 0) return;
    {
        CZLockScope lock(&s_lock);
        std::erase(m_soundDevices, device);
    }
    delete device;
}

void CZFrameworkMgr::PauseAllTimers() {
    CZLockScope lock(&s_lock);
    for (CZFramework* framework : m_timelineFrameworks) framework->Suspend();
    for (CZFramework* framework : m_otherFrameworks) framework->Suspend();
}

void CZFrameworkMgr::ResumeAllTimers() {
    CZLockScope lock(&s_lock);
    for (CZFramework* framework : m_timelineFrameworks) framework->Resume();
    for (CZFramework* framework : m_otherFrameworks) framework->Resume();
}
