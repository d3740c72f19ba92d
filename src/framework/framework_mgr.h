// Holds every framework of the process, the sound devices that they share and the graphics settings.
//
// Through the small interface of its base the out-of-memory handler pauses and resumes all of them.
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

    // Makes a framework that the caller initialises next. One with a timeline is never passive;
    // soundWindow may be null.
    CZFramework* CreateFramework(bool hasTimeline, bool passive, HWND soundWindow);
    // Takes a framework that was shut down out of the lists and frees it.
    void ReleaseFramework(CZFramework* framework);
    size_t GetFrameworkCount() const { return m_timelineFrameworks.size() + m_otherFrameworks.size(); }
    bool HasTimelineFrameworks() const { return !m_timelineFrameworks.empty(); }
    CZFramework* LockFirstTimelineFramework();

    // One device for each window; null when none can be made.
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
