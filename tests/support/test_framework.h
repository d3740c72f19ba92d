// A real framework with its own page, and a clock that the test controls.
//
//     TestFramework framework;
//     CZWorld* world = framework->CreateWorld();
//     auto* object = framework.Add<CZNullObject>();
//     framework.Tick(0.05f);
//
// Events are active, as after a scene was loaded. All entities are deleted with the framework.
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

    // The page that contains the control.
    CZWebBrowserStub page;

    // Runs one tick of the frame loop, as if requested by its timer or by the page.
    void Tick(float seconds, bool fromTimer = true);
    // Advances the time, and runs the platform's timers that are due.
    void Wait(float seconds);

    // Adds a new entity to the current world. Objects get a kinematic state, processors are activated.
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

// Makes a member's pose follow its group, as usual in stored scenes.
CZGroupCns* TieToGroup(CZFramework* framework, CZFullKS* member, CZFullKS* group);
