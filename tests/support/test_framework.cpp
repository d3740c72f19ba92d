/*
 * Brings up a real framework on a manual clock and takes it down again. The constructor attaches
 * the stub page before Init and activates event dispatch afterwards. Add in the header ends in the
 * Place overload for the entity's base type, which registers the entity. Tick drives the update
 * scheduler directly, while Wait drives the message loop.
 */
#include "support/test_framework.h"

#include "behavior/event_dispatcher.h"
#include "entity/action.h"
#include "entity/behavior.h"
#include "entity/data_map.h"
#include "entity/sensor.h"
#include "framework/framework_mgr.h"
#include "framework/update_scheduler.h"
#include "platform/message_loop.h"
#include "scene/group_cns.h"
#include "scene/pose_mixer.h"
#include "scene/universe.h"
#include "webhost/web_integration_mgr.h"

TestFramework::TestFramework(bool passive, bool hasTimeline, IZInputHost* inputHost) {
    UseManualClock(true);
    m_framework = CZFrameworkMgr::Get()->CreateFramework(hasTimeline, passive, nullptr);
    CZWebIntegrationMgr::Create(m_framework)->AttachHost(&page);
    m_framework->Init(nullptr, inputHost, nullptr, nullptr);
    m_framework->GetEventDispatcher()->Activate();
    page.framework = m_framework;
}

TestFramework::~TestFramework() {
    CZWebIntegrationMgr::Get(m_framework)->DetachHost();
    m_framework->Shutdown();
    CZFrameworkMgr::Get()->ReleaseFramework(m_framework);
    UseManualClock(false);
}

void TestFramework::Tick(float seconds, bool fromTimer) {
    // The clock moves first, so that the tick already sees the new time. Fractions of a
    // millisecond are dropped: 0.0125 s advances it by 12 ms.
    AdvanceClock(DWORD(seconds * 1000));
    m_framework->GetUpdateScheduler()->OnTimerTick(seconds, fromTimer);
}

void TestFramework::Wait(float seconds) {
    // Single steps let a timer run at its own millisecond rather than at the end of the wait; 0.05
    // s gives 50 steps.
    for (int milliseconds = int(seconds * 1000 + 0.5f); milliseconds > 0; --milliseconds) {
        AdvanceClock(1);
        while (PumpMessages()) {
        }
    }
}

void TestFramework::Place(CZObject* object) {
    // The new state goes through Add as well, so it is registered before its object. A state set
    // earlier is kept.
    if (!object->GetKS()) object->SetKS(Add<CZFullKS>());
    m_framework->AddObjectToCurrentWorld(object);
}

void TestFramework::Place(CZProcessor* processor) {
    m_framework->AddProcessor(processor, true);
}

void TestFramework::Place(CZProperty* property) {
    m_framework->AddPropertyToCurrentWorld(property);
}

void TestFramework::Place(CZDataMap* dataMap) {
    m_framework->AddDataMapToWorld(dataMap, m_framework->GetUniverse()->GetCurrentWorldIndex());
}

void TestFramework::Place(CZSensor* sensor) {
    m_framework->AddSensorToCurrentWorld(sensor);
}

void TestFramework::Place(CZAction* action) {
    m_framework->AddActionToCurrentWorld(action);
}

void TestFramework::Place(CZBehavior* behavior) {
    m_framework->AddBehaviorToCurrentWorld(behavior);
}

CZGroupCns* TieToGroup(CZFramework* framework, CZFullKS* member, CZFullKS* group) {
    auto* tie = static_cast<CZGroupCns*>(framework->CreateProcessor(kZClassGroupCns));
    tie->Attach(group, framework->GetPoseMixer(member, kZMixerPriorityGroup, true), true);
    framework->AddProcessor(tie, true);
    return tie;
}
