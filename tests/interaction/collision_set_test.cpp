#include "interaction/collision_set.h"

#include <gtest/gtest.h>

#include "core/random.h"
#include "scene/composite_geometry.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"
#include "scene/null_object.h"
#include "scene/world.h"
#include "support/near.h"
#include "support/test_framework.h"

namespace {

constexpr float kDegree = kZPi / 180;
constexpr float kTolerance = 0.01f;

class CollisionSet : public testing::Test {
protected:
    CollisionSet() { framework->CreateWorld(); }

    // Adds a box that is an obstacle, with its centre at the position.
    CZObject* AddBox(const CZVector3& position, const CZVector3& size = {1, 1, 1}) {
        auto* box = framework.Add<CZNullObject>();
        box->SetUnitBox();
        box->GetKS()->SetPosition(position);
        box->GetKS()->SetScale(size);
        MakeObstacle(box);
        return box;
    }
    static void MakeObstacle(CZObject* object) {
        object->SetMacroObject(true);
        object->GetMacroObjectInfo()->SetFlag(kZMOObstacle, true);
    }
    void Collect(std::initializer_list<CZObject*> moving) {
        set.Clear();
        starts.clear();
        orientations.clear();
        for (CZObject* object : moving) {
            set.AddMovingObject(object);
            starts.push_back(object->GetKS()->GetPosition());
            orientations.push_back(object->GetKS()->GetOrientation());
        }
        set.CollectObstacles(framework);
    }
    bool CollidesAt(const CZVector3& displacement) {
        set.PlaceTranslated(starts, displacement);
        return set.Collides();
    }
    CZVector3 Move(CZVector3 displacement) {
        set.RespondTranslation(starts, &displacement);
        return displacement;
    }
    float Turn(const CZVector3& axis, float degrees, float stepDegrees, const CZOrbit& orbit = {}) {
        CZOrientation rotation = CZOrientation::FromAxisAngle(axis, degrees * kDegree);
        set.ApproachRotation({starts, orientations}, orbit, stepDegrees * kDegree, &rotation);
        return rotation.GetAngle() / kDegree;
    }

    TestFramework framework;
    CZCollisionSet set;
    std::vector<CZVector3> starts;
    std::vector<CZOrientation> orientations;
};

}  // namespace

TEST_F(CollisionSet, LetsBoxesTouchButNotOverlap) {
    CZObject* box = AddBox({0, 0, 0});
    AddBox({5, 0, 0}, {1, 3, 3});
    Collect({box});
    struct Case {
        CZVector3 position;
        float turn;  // about the z axis
        bool collides;
    };
    const Case cases[] = {
        {{4, 0, 0}, 0, false},                      // the faces touch
        {{4 + kTolerance * 0.9f, 0, 0}, 0, false},  // an overlap within the tolerance
        {{4 + kTolerance * 1.1f, 0, 0}, 0, true},
        {{3.85f, 0, 0}, 45, true},  // a turned box reaches farther
        {{3.75f, 0, 0}, 45, false},
        {{5, 2.1f, 0}, 0, false},
        {{5, 0, 0}, 0, true},
    };
    for (const Case& c : cases) {
        set.PlaceMoving(0, c.position, CZOrientation::FromAxisAngle({0, 0, 1}, c.turn * kDegree));
        EXPECT_EQ(set.Collides(), c.collides) << c.position.x << ", " << c.position.y << " at " << c.turn;
    }

    // Two sheets collide even though they are thinner than the tolerance.
    CZObject* sheet = AddBox({0, 0, 20}, {1, 1, 0.001f});
    AddBox({0, 0, 20.005f}, {1, 1, 0.001f});
    Collect({sheet});
    EXPECT_TRUE(CollidesAt({}));
}

TEST_F(CollisionSet, TakesTopmostObstaclesAndTheirParts) {
    // A group far from the origin, with two boxes in opposite corners.
    auto* group = framework.Add<CZCompositeObject>();
    auto* geometry = framework.Add<CZCompositeGeom>();
    group->SetKSAndGeom(group->GetKS(), geometry);
    group->GetKS()->SetPosition({100, 50, 0});
    CZObject* part = AddBox({100, 50, 0});
    CZObject* other = AddBox({104, 54, 0});
    group->AddChild(part);
    group->AddChild(other);
    MakeObstacle(group);
    AddBox({500, 0, 0})->GetMacroObjectInfo()->SetFlag(kZMOObstacle, false);

    CZObject* box = AddBox({0, 0, 0});
    Collect({box});
    EXPECT_EQ(set.GetObstacleCount(), 1);
    EXPECT_FALSE(CollidesAt({104, 50, 0}));  // an empty corner
    EXPECT_TRUE(CollidesAt({100.5f, 50, 0}));
    EXPECT_TRUE(CollidesAt({104, 53.5f, 0}));
    EXPECT_FALSE(CollidesAt({500, 0, 0}));

    // A group without obstacles counts as a single box.
    part->GetMacroObjectInfo()->SetFlag(kZMOObstacle, false);
    other->SetMacroObject(false);
    Collect({box});
    EXPECT_TRUE(CollidesAt({104, 54, 0}));

    // A moving object is no obstacle, and neither is its group.
    Collect({part});
    EXPECT_EQ(set.FindMoving(part), 0);
    EXPECT_EQ(set.GetObstacleCount(), 1);  // the other box
}

TEST_F(CollisionSet, StopsAMoveAndSlidesOn) {
    CZObject* box = AddBox({0, 0, 0});
    CZObject* wall = AddBox({5, 0, 0}, {1, 20, 20});
    Collect({box});
    const CZVector3 stopped = Move({5, 3, 0});
    EXPECT_NEAR(stopped.x, 4, 2 * kTolerance);
    EXPECT_NEAR(stopped.y, 3, 1e-4f);
    EXPECT_FALSE(CollidesAt(stopped));
    EXPECT_TRUE(Near(Move({3, 3, 3}), CZVector3{3, 3, 3}, 0));
    EXPECT_TRUE(Near(Move({50, 0, 0}), CZVector3{50, 0, 0}, 0));  // ends behind the wall

    // In a corner, the box can't slide any further.
    AddBox({0, 5, 0}, {20, 1, 20});
    Collect({box});
    const CZVector3 corner = Move({5, 5, 0});
    EXPECT_TRUE(Near(corner, CZVector3{4, 4, 0}, 2 * kTolerance));

    // An object that starts inside an obstacle can move anywhere.
    wall->GetKS()->SetPosition({0.5f, 0, 0});
    Collect({box});
    EXPECT_TRUE(Near(Move({0, 0.3f, 0}), CZVector3{0, 0.3f, 0}, 0));

    // Deleted objects are skipped.
    framework->DeleteEntity(wall);
    EXPECT_TRUE(Near(Move({5, 0, 0}), CZVector3{5, 0, 0}, 0));
    framework->DeleteEntity(box);
    EXPECT_FALSE(set.Collides());
    set.UpdateCollisionFlags(true);
}

// The result must be the same as that of testing one length after the other.
TEST_F(CollisionSet, FindsTheSameLengthsAsStepByStep) {
    CZRandom random;
    auto at = [&](float range) { return (float(random.NextU32()) / 2147483648.0f - 1) * range; };
    std::vector<CZObject*> obstacles;
    for (int i = 0; i < 20; i++) obstacles.push_back(AddBox({}));
    CZObject* box = AddBox({0, 0, 0}, {2, 1, 0.5f});
    int shortened = 0;
    for (int round = 0; round < 1000; round++) {
        for (CZObject* obstacle : obstacles) {
            obstacle->GetKS()->SetPosition({at(12), at(12), at(6)});
            obstacle->GetKS()->SetOrientation(CZOrientation::FromAngles({at(3), at(3), at(3)}));
            obstacle->GetKS()->SetScale({2 + at(1.9f), 5 + at(3), 4 + at(2)});
        }
        Collect({box});
        const CZVector3 wanted(at(15), at(15), at(8));
        if (CollidesAt({})) continue;

        auto part = [](const CZVector3& way, double length) { return way * float(length / way.Length()); };
        auto close = [&](const CZVector3& from, const CZVector3& way, double free, double blocked) {
            while (blocked - free >= kTolerance) {
                const double middle = (free + blocked) / 2;
                (CollidesAt(from + part(way, middle)) ? blocked : free) = middle;
            }
            return free;
        };
        const double length = wanted.Length();
        double free = length;
        int steps = 0;
        while (free > 0 && CollidesAt(part(wanted, free))) free = std::max(0.0, length - ++steps);
        CZVector3 expected = wanted;
        if (steps) {
            shortened++;
            expected = part(wanted, close({}, wanted, free, length - (steps - 1)));
            const CZVector3 rest = wanted - expected;
            CZVector3 slide;
            for (int axis = 0; axis < 3; axis++) {
                CZVector3 way;
                way[axis] = rest[axis];
                const double end = way.Length();
                double reached = 0, next = std::min(1.0, end);
                while (reached < end && !CollidesAt(expected + part(way, next))) {
                    reached = next;
                    next = std::min(next + 1, end);
                }
                if (reached < end) reached = close(expected, way, reached, next);
                if (reached > slide.Length()) slide = part(way, reached);
            }
            expected += slide;
        }
        EXPECT_TRUE(Near(Move(wanted), expected, 1e-3f)) << "round " << round;
    }
    EXPECT_GT(shortened, 50);
}

// An object inside an obstacle could pass through it in the next move.
TEST_F(CollisionSet, NeverEndsAMoveInAnObstacle) {
    // The corner of a room whose walls aren't parallel to the axes.
    const CZOrientation turn = CZOrientation::FromAxisAngle({0, 0, 1}, 30 * kDegree);
    CZObject* box = AddBox({0, 0, 0}, {40, 50, 20});
    CZObject* walls[] = {AddBox(turn.Rotate({980, 0, 0}), {20, 2000, 20}),
                         AddBox(turn.Rotate({0, 980, 0}), {2000, 20, 20})};
    for (CZObject* object : {box, walls[0], walls[1]}) object->GetKS()->SetOrientation(turn);
    Collect({box});
    CZRandom random;
    const auto pick = [&](float range) { return float(random.NextU32()) / 4294967296.0f * range; };
    for (int i = 0; i < 5000; i++) {
        starts[0] = turn.Rotate({850 + pick(90), 850 + pick(90), 0});
        starts[0] += Move(turn.Rotate({pick(200), pick(200), 0}));
        ASSERT_FALSE(CollidesAt({0, 0, 0})) << i;
    }
}

TEST_F(CollisionSet, EndsLongMovesInFineScenes) {
    // The search takes millions of steps, which are too small for single precision.
    CZObject* box = AddBox({0, 0, 0});
    AddBox({1e7f, 0, 0}, {1e6f, 100, 100});
    Collect({box});
    const CZVector3 stopped = Move({1e7f, 0, 0});
    EXPECT_NEAR(stopped.x, 9.5e6f, 2);
    EXPECT_TRUE(Near(Move({1e30f, 0, 0}), CZVector3{1e30f, 0, 0}, 0));
}

TEST_F(CollisionSet, TurnsAsFarAsTheWayIsFree) {
    // A bar with a length of 10. At an angle of 60 degrees, its end touches the obstacle.
    CZObject* bar = AddBox({0, 0, 0}, {10, 0.02f, 1});
    AddBox({2.5f, 4.3301270f, 0}, {0.02f, 0.02f, 1});
    AddBox({0, 10, 0}, {3, 3, 1});
    Collect({bar});
    const CZVector3 up{0, 0, 1};
    EXPECT_NEAR(Turn(up, 45, 0), 45, 1e-3f);
    EXPECT_NEAR(Turn(up, 100, 0), 60, 0.5f);
    EXPECT_NEAR(Turn(up, 100, 15), 45, 1e-3f);
    EXPECT_NEAR(Turn(up, 52, 15), 45, 1e-3f);       // rounded to a multiple of the step
    EXPECT_NEAR(Turn(up, 100, 0.0001f), 60, 0.5f);  // a step this small is ignored
    EXPECT_NEAR(Turn(up, 100, 0.01f), 60, 0.5f);

    // A turn about a common centre away from the bar.
    const CZOrbit orbit{true, {-20, 0, 0}};
    EXPECT_NEAR(Turn(up, 90, 0, orbit), 21.57f, 0.2f);
    EXPECT_NEAR(Turn(-up, 90, 0, orbit), 90, 1e-3f);

    // An object that collides at its present place doesn't turn.
    bar->GetKS()->SetPosition({2.5f, 4.33f, 0});
    Collect({bar});
    EXPECT_EQ(Turn(up, 30, 0), 0);
}

TEST_F(CollisionSet, MarksWhatCollides) {
    CZObject *first = AddBox({0, 0, 0}), *second = AddBox({10, 0, 0}), *third = AddBox({10.5f, 0, 0});
    CZObject* obstacle = AddBox({0.5f, 0, 0});
    Collect({first, second, third});
    auto marks = [&] {
        std::string text;
        for (CZObject* object : {first, second, third, obstacle})
            text += object->GetMacroObjectInfo()->HasFlag(kZMOColliding) ? '+' : '-';
        return text;
    };
    set.UpdateCollisionFlags(false);
    EXPECT_EQ(marks(), "+---");
    set.UpdateCollisionFlags(true);
    EXPECT_EQ(marks(), "+++-");
    set.PlaceTranslated(starts, {0, 5, 0});
    set.UpdateCollisionFlags(false);
    EXPECT_EQ(marks(), "----");
}
