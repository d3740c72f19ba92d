// A real framework with a page of its own, on a clock that only the test moves.
//
//     TestFramework framework;
//     CZWorld* world = framework->CreateWorld();
//     auto* object = framework.Add<CZNullObject>();
//     framework.Tick(0.05f);
//
// Events are on, as in a page whose scene has been loaded. Everything goes with the test.
#pragma once

#include <type_traits>

#include "entity/processor.h"
#include "entity/property.h"
#include "framework/framework.h"
#include "scene/full_ks.h"
#include "scene/object.h"
#include "support/host_stubs.h"

class CZGroupCns;

class TestFramework {
public:
    explicit TestFramework(bool passive = false, bool hasTimeline = false, IZInputHost* inputHost = nullptr);
    ~TestFramework();
    TestFramework(const TestFramework&) = delete;
    TestFramework& operator=(const TestFramework&) = delete;

    CZFramework* Get() const { return m_framework; }
    CZFramework* operator->() const { return m_framework; }
    operator CZFramework*() const { return m_framework; }

    // The page that holds the control.
    CZWebBrowserStub page;

    // One tick of the frame loop, as its timer or as the page asks for it.
    void Tick(float seconds, bool fromTimer = true);
    // Lets the time pass for everything that runs on the platform's timers.
    void Wait(float seconds);

    // A new entity in the current world; objects get a place of their own, processors are activated.
    template <class T, class... Arguments>
    T* Add(Arguments&&... arguments) {
        T* entity = new T(std::forward<Arguments>(arguments)...);
        entity->SetFramework(m_framework);
        entity->MarkLoaded();
        Place(entity);
        return entity;
    }

private:
    void Place(CZObject* object);
    void Place(CZProcessor* processor);
    void Place(CZProperty* property);
    void Place(CZDataMap* dataMap);
    void Place(CZSensor* sensor);
    void Place(CZAction* action);
    void Place(CZBehavior* behavior);

    CZFramework* m_framework;
};

// Has a member's pose follow its group, as in the scenes that people make.
CZGroupCns* TieToGroup(CZFramework* framework, CZFullKS* member, CZFullKS* group);
