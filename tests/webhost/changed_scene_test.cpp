// A script that changes a scene and immediately queries it gets the same answers as after a pause.
#include <gtest/gtest.h>
#include <random>

#include "animation/ks_anim_drivers.h"
#include "behavior/script_holders.h"
#include "behavior/selection_sensor.h"
#include "geometry/mesh_primitives.h"
#include "scene/composite_geometry.h"
#include "scene/composite_object.h"
#include "scene/macro_object_info.h"
#include "scene/pose_cns.h"
#include "scene/pose_mixer.h"
#include "scene/selection_info.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/near.h"
#include "support/page_commands.h"
#include "support/script_parser.h"
#include "support/viewer_scene.h"

namespace {

// Checks that page commands take effect at once, without a frame having to pass in between.
// RandomPage builds a scene and a script from a seed, and its Run alternates Change with readings
// of places. The first test runs each seed twice, with and without Pause, and compares the
// readings. The other two tests use Follow to tie the x of a state to a size or a selection, send
// one command and one query, and then read that x directly.
constexpr int kGroups = 3;
constexpr int kThings = 20;

// A scene of nested groups, whose objects follow each other in several ways, and a random script of the page.
class RandomPage {
public:
    // The order of the Place calls decides the numbers: the groups become objects 0 to 2 and the
    // squares 3 to 22, which PickBelow and the kGroups offsets below rely on.
    RandomPage(unsigned seed, bool withPauses) : m_random(seed), m_withPauses(withPauses) {
        for (int i = 0; i < kGroups; ++i) {
            auto* group = m_scene.framework.Add<CZCompositeObject>();
            // Group i can only go into one of the i groups before it or into the world, so no
            // group ends up inside itself. Group 0 always lands in the world.
            Place(group, i);
        }
        for (int i = 0; i < kThings; ++i) Place(m_scene.AddQuad({Pick(), Pick(), Pick()}, 2, 1, {}), kGroups);
        // Objects only follow earlier ones, so there are no cycles.
        for (int i = 0; i < 6; ++i) {
            // The leader is one of the squares 3 to 21, which leaves at least one later square.
            // For leader 21 the follower can only be 22, for leader 3 it is one of 4 to 22.
            const int leader = kGroups + PickBelow(kThings - 1);
            const int follower = leader + 1 + PickBelow(kGroups + kThings - leader - 1);
            Tie(m_things[size_t(follower)], m_things[size_t(leader)], i % 3);
        }
        // Many unrelated processors, so that running only the affected ones is worthwhile.
        auto* others = m_scene.framework.Add<CZCompositeObject>();
        // These states hang on a group that is neither in the world nor a macro object, so no
        // command of the script can reach them.
        for (int i = 0; i < 150; ++i)
            TieToGroup(m_scene.framework, m_scene.MakeState({float(i), 0, 0}), others->GetKS());
        m_scene.framework.Tick(0.5f);
        Pause();
    }

    // Returns the places of objects that were read between the changes.
    std::vector<CZVector3> Run() {
        std::vector<CZVector3> found;
        for (int step = 0; step < 30; ++step) {
            Change();
            if (m_withPauses) Pause();
            for (int i = 0; i < 3; ++i) {
                // The number is drawn before the check for deleted objects, so both runs of a seed
                // use up the same random numbers, whatever the state of their scenes.
                const int moid = PickBelow(kGroups + kThings);
                if (!m_scene.world->GetMacroObject(moid)) continue;
                // The answer itself is dropped. In a run without pauses, this query is all that
                // happens between the change and the direct reading in the next line.
                m_page.Get(GetName(moid, "MeasurementInfo").c_str());
                m_things[size_t(moid)]->GetKS()->TransformPoint({1, 1, 1}, &found.emplace_back());
            }
        }
        return found;
    }

private:
    // The end is exclusive and must be above 0, as it is a divisor.
    int PickBelow(int end) { return int(m_random() % unsigned(end)); }
    float Pick() { return float(PickBelow(20) - 10); }
    static std::string GetName(int moid, const char* property) {
        return "ZMO[" + std::to_string(moid) + "]." + property;
    }

    // Puts the object into one of the first groups of m_things, or into the world if the number
    // drawn equals groups. With groups = 3, the numbers 0 to 2 choose a group and 3 the world.
    void Place(CZObject* object, int groups) {
        const int place = PickBelow(groups + 1);
        CZCompositeObject* parent = m_scene.world;
        if (place < groups) parent = static_cast<CZCompositeObject*>(m_things[size_t(place)]);
        if (object->GetParent() != parent) {
            // An object that already has a parent is expected in the world, where AddQuad puts its
            // squares. New groups have no parent yet and skip this.
            if (object->GetParent()) m_scene.world->RemoveChildAt(m_scene.world->IndexOfChild(object));
            parent->AddChild(object);
        }
        if (parent != m_scene.world) TieToGroup(m_scene.framework, object->GetKS(), parent->GetKS());
        object->SetMacroObject(true);
        object->SetName(("Thing" + std::to_string(m_things.size())).c_str());
        // The index in this list must stay equal to the object's MOID, so objects are added right
        // after they become macro objects, and deleted ones keep their entry.
        m_things.push_back(object);
    }

    // Makes the follower depend on the leader by a pose constraint (0), a formula (1) or an
    // animation driver (2). The formula sets the follower's y from the leader's x: an x of 3 gives
    // a y of 7.
    void Tie(const CZObject* follower, CZObject* leader, int way) {
        CZFramework* framework = m_scene.framework;
        CZFullKS* state = follower->GetKS();
        if (way == 0) {
            auto* constraint = static_cast<CZPoseCns*>(framework->CreateProcessor(kZClassPoseCns));
            constraint->Attach(leader->GetKS(), framework->GetPoseMixer(state, kZMixerPriorityNormal, true),
                               true);
            framework->AddProcessor(constraint, true);
        } else if (way == 1) {
            auto* map = m_scene.framework.Add<CZScriptMap>();
            map->SetTree(
                ParseScript("x * 2 + 1", {{"x", {leader->GetKS(), kZParamKSPosition, 0, kZComponentX}}}));
            auto* relation =
                static_cast<CZCustomRelation*>(framework->CreateProcessor(kZClassCustomRelation));
            relation->SetUp(map, state, kZParamKSPositionY, 0, kZUnitNone);
            framework->AddProcessor(relation, true);
        } else {
            auto* map = m_scene.framework.Add<CZKeyedAnimMap_Vct3>();
            map->SetKeyValue(map->CreateKeyAt(0, false), {1, 2, 3});
            auto* driver =
                static_cast<CZKSPosAnimDriver*>(framework->CreateProcessor(kZClassKSPosAnimDriver));
            driver->Init(nullptr, 0, framework->GetPoseMixer(state, driver->GetPriority(), true),
                         leader->GetKS(), map);
            framework->AddProcessor(driver, true);
        }
    }

    void Change() {
        // Both numbers and the place are drawn even if the chosen command doesn't need them, and
        // no draw depends on the scene. So the same seed gives the same script in both runs.
        const int moid = PickBelow(kGroups + kThings), other = PickBelow(kGroups + kThings);
        const std::string place = std::to_string(PickBelow(20)) + " " + std::to_string(PickBelow(20)) + " " +
                                  std::to_string(PickBelow(20));
        const auto set = [this](const std::string& name, const std::string& value) {
            m_page.Set(name.c_str(), value.c_str());
        };
        switch (PickBelow(7)) {
            case 0:
            case 1:
                return set(GetName(moid, "RelPos"), place);
            case 2:
                return set(GetName(moid, "RelOri"), place);
            case 3:
                return set(GetName(moid, "HingeValue"), "0." + std::to_string(PickBelow(10)));
            case 4:
                // Like the ties, hinges lead from an earlier square to a later one, which keeps
                // the dependencies free of cycles. With other = 5 and moid = 9, the value is
                // "_FROM(5)_TO(9)_RAN(90)".
                if (kGroups <= other && other < moid)
                    set("ZFunctionAddHinge",
                        "_FROM(" + std::to_string(other) + ")_TO(" + std::to_string(moid) + ")_RAN(90)");
                return;
            case 5:
                // Groups are not deleted, as other objects may be inside them.
                if (moid >= kGroups) set("ZMO_Delete", std::to_string(moid));
                return;
            default:
                // This case follows the pointer in m_things to build the path, so the object must
                // still exist. The cases above only pass a number on and may name a deleted
                // object.
                if (m_scene.world->GetMacroObject(moid)) set(GetPath(m_things[size_t(moid)]) + ".Pos", place);
        }
    }

    // Joins the names from the outermost group down to the object, without the world:
    // "Thing0.Thing2.Thing7" for an object 7 in group 2 in group 0. The object must have a parent.
    static std::string GetPath(const CZObject* object) {
        const CZCompositeObject* parent = object->GetParent();
        return (parent->IsWorld() ? "" : GetPath(parent) + ".") + object->GetName();
    }

    // The frames take no time, so a run with pauses stays at the same scene time as one without.
    void Pause() {
        for (int i = 0; i < 3; ++i) {
            m_scene.framework->RequestUpdate();
            m_scene.framework.Tick(0);
        }
    }

    ViewerScene m_scene;
    // Must be declared after m_scene, from whose framework it is initialized.
    PageCommands m_page{m_scene.framework};
    std::mt19937 m_random;
    bool m_withPauses;
    std::vector<CZObject*> m_things;  // by MOID
};

// Sets the follower's x to the parameter, by a formula.
void Follow(ViewerScene* scene, CZFullKS* follower, const ScriptParam& read) {
    auto* map = scene->framework.Add<CZScriptMap>();
    map->SetTree(ParseScript("x", {{"x", read}}));
    auto* relation = static_cast<CZCustomRelation*>(scene->framework->CreateProcessor(kZClassCustomRelation));
    relation->SetUp(map, follower, kZParamKSPositionX, 0, kZUnitNone);
    scene->framework->AddProcessor(relation, true);
}

}  // namespace

TEST(ChangedScene, LooksAtOnceAsAfterAPause) {
    for (unsigned seed = 0; seed < 12; ++seed) {
        const std::vector<CZVector3> atOnce = RandomPage(seed, false).Run();
        const std::vector<CZVector3> later = RandomPage(seed, true).Run();
        // A reading is skipped when its object is deleted. Different sizes would mean that the
        // runs disagree about which objects exist, and would make the comparison by index
        // meaningless.
        ASSERT_EQ(atOnce.size(), later.size());
        for (size_t i = 0; i < atOnce.size(); ++i)
            ASSERT_TRUE(Near(atOnce[i], later[i], 1e-2f)) << "seed " << seed << ", answer " << i;
    }
}

TEST(ChangedScene, ReachesWhoeverReadsTheSizeOfThings) {
    ViewerScene scene;
    auto* group = scene.framework.Add<CZCompositeObject>();
    scene.world->AddChild(group);
    group->SetName("Group");
    group->SetKSAndGeom(group->GetKS(), scene.framework.Add<CZCompositeGeom>());
    CZShape* ball = scene.AddShape(scene.framework.Add<CZMeshSphere>(), nullptr, {0, 0, 0});
    ball->SetName("Ball");
    ball->SetMacroObject(true);
    CZShape* box = scene.AddQuad({0, 0, 0}, 2, 2, {});
    box->SetName("Box");
    // Both shapes were added to the world, so they have to leave it before they can join the
    // group.
    for (CZShape* member : {ball, box}) {
        scene.world->RemoveChildAt(scene.world->IndexOfChild(member));
        group->AddChild(member);
    }
    CZFullKS* follower = scene.MakeState({0, 0, 0});
    Follow(&scene, follower, {group, kZParamObjectSize, 0, kZComponentX});
    CZFullKS* others = scene.MakeState({0, 0, 0});
    for (int i = 0; i < 50; ++i) TieToGroup(scene.framework, scene.MakeState({0, 0, 0}), others);
    scene.framework.Tick(0.1f);
    EXPECT_NEAR(follower->GetPosition().x, 2, 0.01f);

    const PageCommands page(scene.framework);
    // The changes add up. Box and ball are 2 wide. With the box at 10, the group reaches from -1
    // to 11, which is 12. A ball of radius 5 makes that -5 to 11, or 16. Without the ball only the
    // box counts, and once that is hidden, nothing does.
    const struct {
        const char *name, *value;
        float size;
    } changes[] = {
        {"Group.Box.Pos", "10 0 0", 12},
        {"Group.Ball.Geometry_ZPID_10310000", "5", 16},
        {"ZMO_Delete", "0", 2},
        {"Group.Box.Visible", "No", 0},
    };
    for (const auto& change : changes) {
        ASSERT_EQ(page.Set(change.name, change.value), kZDone);
        page.Get("ZVersionInfo");
        EXPECT_NEAR(follower->GetPosition().x, change.size, 0.01f) << change.name;
    }
}

TEST(ChangedScene, TellsFormulasWhatIsSelected) {
    ViewerScene scene;
    CZShape* box = scene.AddQuad({0, 0, 0}, 2, 2, {});
    box->SetMacroObject(true);
    // Has to come before GetSelectionInfo, whose result becomes the source of a formula below.
    scene.framework->EnsureSelectionInfo();
    CZFullKS* follower = scene.MakeState({0, 0, 0});
    CZFullKS* ofBox = scene.MakeState({0, 0, 0});
    Follow(&scene, follower, {scene.framework->GetSelectionInfo(), kZParamSelectionCount});
    Follow(&scene, ofBox, {box->GetMacroObjectInfo(), kZParamMOSelected});
    CZFullKS* others = scene.MakeState({0, 0, 0});
    for (int i = 0; i < 50; ++i) TieToGroup(scene.framework, scene.MakeState({0, 0, 0}), others);
    scene.framework.Tick(0);
    const PageCommands page(scene.framework);

    // Before the actions of the event, too.
    CZFullKS* heard = scene.MakeState({0, 0, 0});
    // The action copies the x of follower, which is itself computed from the number of selected
    // objects. It can only hear a 1 if that formula has run before the sensor triggers its
    // actions.
    auto* map = scene.framework.Add<CZScriptMap>();
    map->SetTree(ParseScript("x", {{"x", {follower, kZParamKSPosition, 0, kZComponentX}}}));
    auto* action = scene.framework.Add<CZCustomAction>();
    action->SetUp(map, heard, kZParamKSPositionX, 0, kZUnitNone);
    scene.framework->GetSelectionSensor()->AddTrigger(action, kZOnSelectionChanged);
    page.Set("ZMO_Select", "MOIDs=0&SendSelectionEvents=Yes");
    EXPECT_EQ(heard->GetPosition().x, 1);
    // Clears the selection, so that the loop starts from a count of 0 again.
    page.Set("ZMO_UnselectAll", "");

    for (const auto& [command, count] : {std::pair("ZMO_Select", 1), std::pair("ZMO_UnselectAll", 0)}) {
        page.Set(command, count ? "0" : "");
        page.Get("ZVersionInfo");
        EXPECT_EQ(follower->GetPosition().x, float(count)) << command;
        EXPECT_EQ(ofBox->GetPosition().x, float(count)) << command;
    }
}
