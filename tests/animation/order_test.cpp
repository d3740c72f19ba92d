// Pages can merge the parts of a scene in any order. The scene must move in the same way.
#include <algorithm>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <random>

#include "animation/bounding_cns.h"
#include "animation/constraint_scene.h"
#include "animation/curve_cns.h"
#include "animation/direction_cns.h"
#include "animation/dist_cns.h"
#include "animation/ks_anim_drivers.h"
#include "animation/value_anim_drivers.h"
#include "behavior/script_holders.h"
#include "behavior/script_map.h"
#include "entity/clock.h"
#include "scene/null_object.h"
#include "support/near.h"
#include "support/script_parser.h"

namespace {

// The objects are made by the member initializers, and what moves or binds them waits as closures
// in m_parts. Play shuffles these and runs them one by one, so the order of the objects stays
// fixed while that of the parts varies.
class MixedScene : public ConstraintScene {
public:
    // The closures capture this, so a scene must stay where it was made. Nothing is tied or
    // animated until Play calls them.
    MixedScene() {
        m_parts = {
            [this] { Tie(m_cabinet, m_room); },
            [this] { Tie(m_drawer, m_cabinet); },
            [this] { Tie(m_box, m_drawer); },
            [this] { Tie(m_lamp, m_cabinet); },
            [this] { Tie(m_bird, m_cabinet); },
            [this] {
                Animate<CZKSPosAnimDriver, CZKeyedAnimMap_Vct3>(m_room, {0, 0, 0}, {3, 0, 0});
            },
            [this] { Animate<CZKSOriAnimDriver, CZKeyedAnimMap_Ori>(m_cabinet, Turn(0), Turn(1)); },
            [this] {
                // This driver and the next one write different components of the same position,
                // while the tie to the cabinet acts on the drawer as well.
                AnimateValue<CZFloatAnimDriver, CZKeyedAnimMap_Float>(m_drawer, kZParamKSPositionY, 0, 2);
            },
            [this] {
                AnimateValue<CZFloatAnimDriver, CZKeyedAnimMap_Float>(m_drawer, kZParamKSPositionZ, 1, 5);
            },
            [this] { AnimateValue<CZFloatAnimDriver, CZKeyedAnimMap_Float>(m_box, kZParamKSScaleX, 1, 2); },
            [this] {
                AnimateValue<CZOriAnimDriver, CZKeyedAnimMap_Ori>(m_lamp, kZParamKSOrientation, Turn(0),
                                                                  Turn(2));
            },
            [this] {
                AnimateValue<CZVct3AnimDriver, CZKeyedAnimMap_Vct3>(m_bird, kZParamKSPosition,
                                                                    CZVector3(0, 0, 0), CZVector3(0, 1, 0))
                    ->SetAdditive(true);
            },
            [this] { Tie(m_door, m_wall); },
            [this] {
                AnimateValue<CZFloatAnimDriver, CZKeyedAnimMap_Float>(m_door, kZParamKSPositionX, 0, 3);
            },
            [this] { Tie(m_window, m_wall); },
            [this] {
                AnimateValue<CZFloatAnimDriver, CZKeyedAnimMap_Float>(m_window, kZParamKSPositionZ, 0, 3)
                    ->SetAdditive(true);
            },
            [this] { Hold<CZDirectionCns>(m_eye, m_drawer); },
            [this] { Hold<CZDistCns>(m_dog, m_box); },
            [this] { Constrain<CZBoundingSphereCns>(m_ball, m_box->GetKS(), kZMixerPriorityBounds); },
            [this] { Constrain<CZCurveCns>(m_train, m_track); },
            [this] { Tie(m_guest, m_cabinet); },
            [this] { Follow(m_guest, m_dog); },
            [this] { Follow(m_cart, m_guest); },
            [this] { Follow(m_cart, m_train); },
            [this] {
                // The formula gives 3 where the drawer's y is 0, and 5 where it is 2.
                Write(m_lamp, kZParamKSPositionX, "3 + x", {{"x", {m_drawer->GetKS(), kZParamKSPositionY}}});
            },
            [this] {
                // This reads the value that the lamp's formula writes, so the two relations form a
                // chain: an x of 3 gives a scale of 1, and 5 gives 3. The result must not depend
                // on which of the two was added first.
                Write(m_guest, kZParamKSScaleY, "x - 2", {{"x", {m_lamp->GetKS(), kZParamKSPositionX}}});
            },
        };
    }

    // Adds the parts in an order that depends on the seed, and returns the poses of all objects in ten ticks.
    std::vector<CZVector3> Play(unsigned seed) {
        // Seed 0 is shuffled too, so the expected poses do not come from the order written above.
        // The list itself is reordered, so a second call on the same scene would start from
        // another order.
        std::shuffle(m_parts.begin(), m_parts.end(), std::mt19937(seed));
        // The clock stands still while the parts arrive, but frames are processed.
        framework->GetClock()->Halt();
        // The tick after each part makes the framework process a half-built scene, in which a part
        // may arrive before those it depends on.
        for (const auto& makePart : m_parts) {
            makePart();
            framework.Tick(0.1f);
        }
        framework->GetClock()->Run();
        std::vector<CZVector3> places;
        std::map<const CZFullKS*, std::pair<CZVector3, int>> seen;
        for (int i = 0; i < 10; i++) {
            framework.Tick(0.1f);
            // The index of a value has to mean the same in every run. That holds because the
            // objects are created in the same order, whatever the seed.
            for (const CZObject* object : framework->GetCurrentWorld()->GetObjects()) {
                const CZFullKS* state = object->GetKS();
                // Each object adds four values per tick, so the remainder of a failing index
                // divided by 4 tells which one differs: 0 is the position, 1 and 2 are the axes, 3
                // is the scale. Two axes settle a rotation, as the third follows from them.
                places.insert(places.end(), {state->GetPosition(), state->GetRotation().GetXAxis(),
                                             state->GetRotation().GetYAxis(), state->GetScale()});

                // Every move must change the change count.
                auto& [position, count] = seen[state];
                // In the first tick there is no earlier pose to compare with.
                if (i > 0 && !state->GetPosition().NearlyEquals(position, 1e-3f)) {
                    EXPECT_NE(state->GetChangeCount(), count) << "seed " << seed << ", tick " << i;
                }
                // Stored in every tick, moved or not, so the comparison is between neighbouring
                // ticks.
                position = state->GetPosition();
                count = state->GetChangeCount();
            }
        }
        return places;
    }

private:
    // The angle is in radians and turns about the z axis.
    static CZOrientation Turn(float z) { return CZOrientation::FromAngles({0, 0, z}); }
    template <class T>
    void Hold(CZObject* object, CZObject* target) {
        // The temporary T serves just to ask for the type id. The cast relies on the framework
        // creating the class that belongs to this id.
        auto* constraint = static_cast<T*>(framework->CreateProcessor(T().GetTypeId()));
        constraint->Attach(object->GetKS(), target->GetKS(), GetMixer(object, constraint->GetPriority()),
                           true);
        framework->AddProcessor(constraint, true);
    }
    void Follow(CZObject* object, CZObject* target) {
        auto* constraint = static_cast<CZPoseCns*>(framework->CreateProcessor(kZClassPoseCns));
        constraint->Attach(target->GetKS(), GetMixer(object), true);
        // With the scale left out, a follower does not take over its target's size. The guest
        // needs this, as a formula writes its y scale.
        constraint->SetScaleEnabled(false);
        framework->AddProcessor(constraint, true);
    }
    void Write(CZObject* object, int paramId, const char* formula, const ScriptNames& names) {
        auto* relation = static_cast<CZCustomRelation*>(framework->CreateProcessor(kZClassCustomRelation));
        auto* map = framework.Add<CZScriptMap>();
        // The names bind each variable of the formula to a parameter of some object's state.
        map->SetTree(ParseScript(formula, names));
        relation->SetUp(map, object->GetKS(), paramId, 0, kZUnitNone);
        framework->AddProcessor(relation, true);
    }
    void Tie(CZObject* object, CZObject* group) {
        auto* tie = static_cast<CZGroupCns*>(framework->CreateProcessor(kZClassGroupCns));
        // The tie asks for a mixer at the group priority, while Follow takes the default one for
        // the same object.
        tie->Attach(group->GetKS(), GetMixer(object, kZMixerPriorityGroup), true);
        framework->AddProcessor(tie, true);
    }
    template <class TMap>
    TMap* MakeMap(const typename TMap::Value& from, const typename TMap::Value& to) {
        auto* map = framework.Add<TMap>();
        // The keys stand at 0 and 2, and the ten ticks of 0.1 in Play cover at most half of that
        // stretch. So the poses are compared while the values are still changing.
        map->SetKeyValue(map->CreateKeyAt(0, false), from);
        map->SetKeyValue(map->CreateKeyAt(2, false), to);
        return map;
    }
    template <class TDriver, class TMap>
    void Animate(CZObject* object, const typename TMap::Value& from, const typename TMap::Value& to) {
        // Pose drivers write into a mixer of the object at their own priority, together with the
        // constraints. AnimateValue differs: its drivers get the object's state and a parameter
        // id.
        auto* driver = static_cast<TDriver*>(framework->CreateProcessor(TDriver().GetTypeId()));
        driver->Init(nullptr, 0, GetMixer(object, driver->GetPriority()), nullptr, MakeMap<TMap>(from, to));
        framework->AddProcessor(driver, true);
    }
    template <class TDriver, class TMap>
    TDriver* AnimateValue(CZObject* object, int paramId, const typename TMap::Value& from,
                          const typename TMap::Value& to) {
        auto* driver = static_cast<TDriver*>(framework->CreateProcessor(TDriver().GetTypeId()));
        driver->Init(nullptr, 0, MakeMap<TMap>(from, to), object->GetKS(), paramId);
        framework->AddProcessor(driver, true);
        // Returned so that the caller can still make the driver additive after it was added.
        return driver;
    }

    // Members are initialized in the order of their declaration, so a group must stand above the
    // objects that are created in it.
    CZCompositeObject* m_room = Add({0, 0, 0});
    CZCompositeObject* m_cabinet = Add({2, 0, 0}, m_room);
    CZCompositeObject* m_drawer = Add({2, 0, 1}, m_cabinet);
    CZShape* m_box = AddBox({1, 1, 1}, {2, 0, 1}, m_drawer);
    CZObject* m_lamp = Add<CZNullObject>({3, 0, 2}, m_cabinet);
    CZObject* m_bird = Add<CZNullObject>({3, 0, 3}, m_cabinet);
    CZCompositeObject* m_wall = Add({0, 9, 0});
    CZObject* m_door = Add<CZNullObject>({0, 9, 0}, m_wall);
    CZObject* m_window = Add<CZNullObject>({2, 9, 1}, m_wall);
    CZObject* m_eye = Add<CZNullObject>({0, -5, 0});
    CZObject* m_dog = Add<CZNullObject>({6, 0, 0});
    CZShape* m_ball = AddBox({1, 1, 1}, {3, 0.2f, 1});
    CZShape* m_track = AddCurve({{0, 0, 0}, {10, 0, 0}, {10, 5, 0}}, false, {0, 4, 0});
    CZObject* m_train = Add<CZNullObject>({3, 4, 0});
    CZObject* m_guest = Add<CZNullObject>({1, 1, 4}, m_cabinet);
    CZObject* m_cart = Add<CZNullObject>({1, 1, 6});
    std::vector<std::function<void()>> m_parts;
};

}  // namespace

TEST(PartsInAnyOrder, MoveTheSame) {
    // The scene is a temporary that is gone after this statement. The poses are plain values and
    // outlast it.
    const std::vector<CZVector3> expected = MixedScene().Play(0);
    for (unsigned seed = 1; seed < 60; seed++) {
        const std::vector<CZVector3> places = MixedScene().Play(seed);
        // Equal sizes are asserted first, as the loop below uses one index for both lists.
        ASSERT_EQ(places.size(), expected.size());
        for (size_t i = 0; i < places.size(); i++)
            ASSERT_TRUE(Near(places[i], expected[i], 1e-3f)) << "seed " << seed << ", value " << i;
    }
}
