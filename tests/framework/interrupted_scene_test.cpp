// Random scenes reach the same end with ticks of up to half a second, and with pauses.
#include <algorithm>
#include <gtest/gtest.h>
#include <random>

#include "animation/ks_anim_drivers.h"
#include "animation/rigid_body_simulator.h"
#include "animation/spring_damper.h"
#include "animation/value_anim_drivers.h"
#include "behavior/param_actions.h"
#include "behavior/playback_actions.h"
#include "behavior/time_sensor.h"
#include "entity/behavior.h"
#include "entity/clock.h"
#include "entity/composite_action.h"
#include "framework/processor_graph.h"
#include "framework/update_scheduler.h"
#include "scene/null_object.h"
#include "scene/pose_mixer.h"
#include "support/test_framework.h"

namespace {

// The last trigger fires at 3.9 + 0.07 seconds at the latest, its delay adds up to 0.7 and the
// longest action takes 3.1, which makes 7.77. The rest of the time lets the weight settle.
constexpr float kEnd = 12;  // all actions have ended by then

// The values work as bits: kBoth is 1 | 2, so "& kPauses" holds for kPauses and kBoth, and ">=
// kLongTicks" holds for kLongTicks and kBoth.
enum Disturbance { kNone, kPauses, kLongTicks, kBoth };

class RandomScene {
public:
    // All random choices of the scene are made here, before Play draws from the same generator.
    // Two objects with the same seed therefore hold the same scene, whatever the disturbance.
    explicit RandomScene(unsigned seed) : m_random(seed) {
        framework->CreateWorld();
        m_behavior = framework.Add<CZBehavior>();
        m_shared = MakeObject();
        HangUpWeight();

        // Actions without a duration change the same value, so the result shows their order.
        std::vector<CZAction*> actions;
        for (int i = 0; i < 4; i++) actions.push_back(SetLevel(m_shared, nullptr));
        auto* row = MakeAction<CZCompositeAction>();
        for (int i = 0; i < 4; i++) row->AddSubAction(SetLevel(m_shared, nullptr), 0.1f * Pick(9));
        actions.insert(actions.end(), {row, SetLevelSlowly(), Move()});

        // All trigger times are different, even with delays.
        auto* sensor = framework.Add<CZTimeSensor>();
        m_behavior->AddSensor(sensor);
        // The trigger times and delays are whole tenths of a second, and the added 0.01 to 0.07
        // keeps their sums apart. Draws of 0 to 4 out of 12 are clamped to no delay.
        for (size_t i = 0; i < actions.size(); i++)
            sensor->AddTriggerAtTime(actions[i], 0.1f * Pick(40) + 0.01f * float(i + 1))
                ->SetDelay(0.1f * std::max(Pick(12) - 4, 0.0f));
    }

    // Returns the positions and levels of all objects at the end.
    std::vector<float> Play(Disturbance disturbance) {
        framework->GetUpdateScheduler()->GetGraph()->MarkSubStepNodes();  // as in a scene from a stream
        framework->StartClock();
        // The time left is read from the clock and not summed up from the ticks, since ticks
        // during a pause don't advance it. The last tick is cut short, so that all runs stop at
        // the same time, and 0.001 keeps a rounding error from causing one more.
        for (float left = kEnd; left > 0.001f; left = kEnd - framework->GetClock()->GetTime()) {
            framework.Tick(std::min(left, disturbance >= kLongTicks ? 0.1f * (5 - Pick(2)) : 0.05f));
            EXPECT_LT(m_weight->GetKS()->GetPosition().Length(), 5) << "it has torn itself away";
            // A pause follows about one tick in five. Its tick of up to 1.9 seconds falls between
            // StopClock and StartClock and must leave no trace in the result.
            if (!(disturbance & kPauses) || Pick(5) > 0) continue;
            framework->StopClock();
            framework.Tick(0.1f * Pick(20));
            framework->StartClock();
        }
        std::vector<float> ends;
        for (CZNullObject* object : m_objects) {
            for (int i = 0; i < 3; i++) ends.push_back(object->GetKS()->GetPosition()[i]);
            ends.push_back(object->GetParamFloat(kZFirstCustomParam, 0));
        }
        return ends;
    }

private:
    float Pick(int count) { return float(m_random() % unsigned(count)); }
    // The level is the first parameter that is added, so kZFirstCustomParam addresses it on each
    // object made here.
    CZNullObject* MakeObject() {
        m_objects.push_back(framework.Add<CZNullObject>());
        m_objects.back()->AddCustomParam("level", kZParamTypeFloat);
        return m_objects.back();
    }
    template <class T>
    T* MakeAction() {
        auto* action = framework.Add<T>();
        m_behavior->AddAction(action);
        return action;
    }
    template <class T>
    T* MakeMap(float duration, const typename T::Value& end) {
        auto* map = framework.Add<T>();
        map->CreateKeyAt(0, false);
        map->SetKeyValue(map->CreateKeyAt(duration, false), end);
        return map;
    }

    // Absolute and relative changes are mixed at random, because relative ones alone would add up
    // to the same level in any order.
    CZSetParamValAction* SetLevel(CZObject* object, CZAnimDriver* driver) {
        auto* action = MakeAction<CZSetParamValAction>();
        CZParamValue value;
        value.SetFloat(1 + Pick(9));
        action->SetUp(object, kZFirstCustomParam, 0, driver);
        action->SetParamValue(kZParamSetValValue, value);
        action->SetParamBool(kZParamSetValRelative, Pick(2) > 0);
        return action;
    }
    // The slow change gets an object of its own, so it can't hide the order of the instant ones on
    // m_shared.
    CZAction* SetLevelSlowly() {
        CZObject* object = MakeObject();
        auto* driver = framework.Add<CZFloatAnimDriver>();
        driver->Init(nullptr, 0, MakeMap<CZKeyedAnimMap_Float>(1, 0), object, kZFirstCustomParam);
        CZSetParamValAction* action = SetLevel(object, driver);
        action->SetParamFloat(kZParamSetValDuration, 0, 0.2f + 0.1f * Pick(30));
        return action;
    }
    CZAction* Move() {
        auto* map = MakeMap<CZKeyedAnimMap_Vct3>(0.2f + 0.1f * Pick(30), {Pick(9), Pick(9), 1});
        auto* driver = framework.Add<CZKSPosAnimDriver>();
        driver->Init(nullptr, 0, framework->GetPoseMixer(MakeObject()->GetKS(), driver->GetPriority(), true),
                     nullptr, map);
        auto* action = MakeAction<CZPlayAnimAction>();
        action->SetDriver(driver);
        return action;
    }
    // The weight starts beside its position of rest.
    void HangUpWeight() {
        const CZNullObject* hook = MakeObject();
        m_weight = MakeObject();
        // The start is at most sqrt(4 + 4 + 9), about 4.1, away from the origin, which leaves some
        // room below the limit of 5 in Play.
        m_weight->GetKS()->SetPosition({1 + Pick(2), Pick(3), -3});
        auto* body =
            static_cast<CZRigidBodySimulator*>(framework->CreateProcessor(kZClassRigidBodySimulator));
        body->Attach(m_weight);
        body->SetGravity({0, 0, -9.81f});
        body->SetLinearDamping(0.99f);
        auto* spring = static_cast<CZSpringDamper*>(framework->CreateProcessor(kZClassSpringDamper));
        spring->SetUp(m_weight->GetKS(), body, hook->GetKS(), nullptr, false);
        spring->SetStiffness(100 * (1 + Pick(8)));
        spring->SetDamping(10);
        framework->AddProcessor(body, true);
        framework->AddProcessor(spring, true);
    }

    std::mt19937 m_random;
    TestFramework framework;
    CZBehavior* m_behavior;
    CZNullObject* m_shared;
    CZNullObject* m_weight;
    std::vector<CZNullObject*> m_objects;
};

}  // namespace

TEST(InterruptedScene, EndsAsAnyOther) {
    for (unsigned seed = 0; seed < 40; seed++) {
        // Each run needs a new scene, because Play leaves the clock, the levels and the weight in
        // their final state.
        const std::vector<float> undisturbed = RandomScene(seed).Play(kNone);
        for (const Disturbance disturbance : {kPauses, kLongTicks, kBoth}) {
            const std::vector<float> ends = RandomScene(seed).Play(disturbance);
            for (size_t i = 0; i < ends.size(); i++)
                EXPECT_NEAR(ends[i], undisturbed[i], 0.01f)
                    << "scene " << seed << ", disturbed by " << disturbance << ", value " << i;
        }
    }
}
