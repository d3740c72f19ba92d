// Holds all frameworks of the process, the sound devices that they share, and the graphics settings.
//
// The out-of-memory handler pauses and resumes them through the small interface of the base class.
#pragma once

#include <memory>
#include <vector>

#include "core/framework_mgr_interface.h"
#include "platform/sync.h"
#include "platform/types.h"
#include "render_gl/pixel_format.h"

class CZFramework;
class CZSoundDevice;

class CZFrameworkMgr : public IZFrameworkMgr {
public:
    static CZFrameworkMgr* Get();

    CZFrameworkMgr();
    ~CZFrameworkMgr();
    CZFrameworkMgr(const CZFrameworkMgr&) = delete;
    CZFrameworkMgr& operator=(const CZFrameworkMgr&) = delete;

    // Creates a framework; the caller initialises it. One with a timeline is never passive. soundWindow may
    // be null.
    CZFramework* CreateFramework(bool hasTimeline, bool passive, HWND soundWindow);
    // Removes a framework after its shutdown, and frees it.
    void ReleaseFramework(CZFramework* framework);
    size_t GetFrameworkCount() const { return m_timelineFrameworks.size() + m_otherFrameworks.size(); }
    bool HasTimelineFrameworks() const { return !m_timelineFrameworks.empty(); }
    CZFramework* LockFirstTimelineFramework();

    // One device per window; null when none can be opened.
    CZSoundDevice* AcquireSoundDevice(HWND window);
    void ReleaseSoundDevice(CZSoundDevice* device);

    CZGraphicsSettings& GetGraphicsSettings() { return m_graphicsSettings; }

    void PauseAllTimers() override;
    void ResumeAllTimers() override;

private:
    std::vector<CZFramework*> m_timelineFrameworks;
    std::vector<CZFramework*> m_otherFrameworks;
    std::vector<CZSoundDevice*> m_soundDevices;
    CZGraphicsSettings m_graphicsSettings;
};
