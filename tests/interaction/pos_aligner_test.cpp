/*
 * Checks where an aligner would snap a box, with targets at known coordinates so that the expected
 * places can be worked out by hand. A test adds its candidates first and then passes a moving box
 * to Search, which hands both to the aligner and looks for matches. The outcome is read from the
 * snap result, or through GetPlace, which falls back to the current position. Further searches
 * with the same box keep the aligner's state, and the tests about changes and obstacles rely on
 * that.
 */
#include "interaction/pos_aligner.h"

#include <gtest/gtest.h>

#include "core/scalar.h"
#include "interaction/collision_set.h"
#include "interaction/snap_boxes.h"
#include "interaction/snap_result.h"
#include "support/near.h"

namespace {

constexpr CZVector3 kUnit(1, 1, 1);

class PosAligner : public testing::Test, public SnapBoxes {
protected:
    void Search(CZObject* moving, bool stickyOnly = false) {
        // The candidates are handed over only when the moving object changes. One added after the
        // first search for the same object would stay unknown to the aligner, so tests add them
        // all before.
        if (m_aligner.GetMovingObject() != moving) {
            m_aligner.SetTolerance(&framework);
            m_aligner.SetMovingObject(moving);
            ZRefreshSnapBoxes(candidates);
            m_aligner.SetCandidates(candidates);
        }
        m_aligner.FindMatches({0, 0, 100}, stickyOnly);
    }
    CZSnapResult GetResult() {
        CZSnapResult result;
        m_aligner.GetSnapResult(true, &result);
        return result;
    }
    // The position of the object after snapping.
    CZVector3 GetPlace() {
        // Without a snapped position this reads the moving object itself, so it can't be used
        // after that object is deleted.
        const CZSnapResult result = GetResult();
        return result.HasPosition() ? result.GetPosition()
                                    : m_aligner.GetMovingObject()->GetKS()->GetPosition();
    }
    static void Turn(CZObject* object, float x, float y, float z) {
        object->GetKS()->SetOrientation(CZOrientation::FromAngles({x, y, z}));
    }

    CZPosAligner m_aligner;
};

}  // namespace

TEST_F(PosAligner, BringsOneFeatureOntoAnother) {
    struct Case {
        const char *source, *target;
        CZVector3 from, to;  // the target is a box of size 4 at the origin
        int stickyKind;
    };
    // The target's faces are at 2 and -2. The box corner (2.2, 2.1, 2) is 0.22 from the corner (2,
    // 2, 2), so a SnapDist of 0.2 just rules it out. The face centre (2.4, 2.3, 3) lies 1 beyond
    // the end of the edge, and needs the larger DistRange to move by (-0.4, -0.3, 0). The face
    // that spans 1.4 to 2.4 in y and -2.5 to -1.5 in z is pushed by -0.4 and 0.5 to get inside the
    // border.
    for (const Case& c : {
             // The nearest corners meet, unless they are farther apart than the snap distance.
             Case{"Nature=Point_AllCorners",
                  "Nature=Point_AllCorners&Sticky=1",
                  {2.7f, 1.6f, 1.5f},
                  {2.5f, 1.5f, 1.5f},
                  kZClassPoseCns},
             Case{"Nature=Point_AllCorners&SnapDist=0.2",
                  "Nature=Point_AllCorners&Sticky=1",
                  {2.7f, 1.6f, 1.5f},
                  {2.7f, 1.6f, 1.5f},
                  0},
             // A point snaps to the line through an edge, even beyond the end of the edge.
             Case{"Nature=Point_FaceCenter&BBoxFace=-X&DistRange=9",
                  "Nature=Line_SingleEdge&BBoxFace1=+X&BBoxFace2=+Y",
                  {2.9f, 2.3f, 3},
                  {2.5f, 2, 3},
                  0},
             Case{"Nature=Point_FaceCenter&BBoxFace=-X",
                  "Nature=Line_SingleEdge&BBoxFace1=+X&BBoxFace2=+Y",
                  {2.9f, 2.3f, 3},
                  {2.9f, 2.3f, 3},
                  0},
             // A face snaps onto another one, and is moved inside its border.
             Case{"Nature=Face_SingleFace&BBoxFace=-X",
                  "Nature=Face_SingleFace&BBoxFace=+X&Sticky=1",
                  {3, 0.5f, 1},
                  {2.5f, 0.5f, 1},
                  kZClassContourCns},
             Case{"Nature=Face_SingleFace&BBoxFace=-X",
                  "Nature=Face_SingleFace&BBoxFace=+X&Sticky=1",
                  {3, 1.9f, -2},
                  {2.5f, 1.5f, -1.5f},
                  kZClassContourCns},
             // Snap types must have a name in common.
             Case{"Nature=Face_SingleFace&BBoxFace=-X&SnapType=wall",
                  "Nature=Face_SingleFace&BBoxFace=+X",
                  {3, 0, 0},
                  {3, 0, 0},
                  0},
         }) {
        SCOPED_TRACE(std::string(c.source) + " onto " + c.target);
        candidates.RemoveAll();
        CZObject* target = AddCandidate({0, 0, 0}, {4, 4, 4}, {c.target});
        Search(AddMoving(c.from, kUnit, {c.source}));
        const CZSnapResult result = GetResult();
        EXPECT_TRUE(Near(GetPlace(), c.to, 1e-4f));
        EXPECT_FALSE(result.HasOrientation());
        EXPECT_EQ(result.GetStickyInfo().kind, c.stickyKind);
        EXPECT_EQ(result.GetStickyInfo().target, c.stickyKind ? target : nullptr);
        // Index 0 is the +X face. A corner match has no face to report, and neither has a result
        // without sticky info.
        EXPECT_EQ(result.GetStickyInfo().face, c.stickyKind == kZClassContourCns ? 0 : kZSnapUnknown);
    }
}

TEST_F(PosAligner, TurnsFacesFlush) {
    // The wall's face is at x = 1, so a unit box that stands flush against it has its middle at
    // 1.5.
    AddCandidate({0, 0, 0}, {2, 20, 20}, {"Nature=Face_SingleFace&BBoxFace=+X"});
    struct Case {
        const char* options;
        CZVector3 angles, snapped;
        float x;
    };
    for (const Case& c : {
             // Angles are in radians, and x is the normal of the wall. A turn of 0.01 beyond a
             // quarter goes back to the quarter and not to zero. After the half turn, the -X face
             // is at 2.5, 1.5 away from the wall, which the larger SnapDist covers. OriOnly
             // corrects the turn but leaves x at 2.
             Case{"", {0, 0, 0.2f}, {0, 0, 0}, 1.5f},
             Case{"", {0, -0.1f, 0.1f}, {0, 0, 0}, 1.5f},
             // A turn about the normal is only corrected if the edges are almost parallel.
             Case{"", {0.3f, 0, 0}, {0.3f, 0, 0}, 1.5f},
             Case{"", {0.01f, 0, 0}, {0, 0, 0}, 1.5f},
             Case{"", {kZPi / 2 + 0.01f, 0, 0}, {kZPi / 2, 0, 0}, 1.5f},
             // An object with the wrong side to the wall is turned about the upright axis.
             Case{"&SnapDist=3", {0, 0, kZPi}, {0, 0, 0}, 1.5f},
             Case{"&OriOnly=1", {0, 0, 0.2f}, {0, 0, 0}, 2},
         }) {
        CZObject* moving =
            AddMoving({2, 1, 1}, kUnit, {std::string("Nature=Face_SingleFace&BBoxFace=-X") + c.options});
        Turn(moving, c.angles.x, c.angles.y, c.angles.z);
        Search(moving);
        const CZSnapResult result = GetResult();
        const CZOrientation& turned =
            result.HasOrientation() ? result.GetOrientation() : moving->GetKS()->GetOrientation();
        EXPECT_TRUE(turned.IsNear(CZOrientation::FromAngles(c.snapped), 0.002f))
            << c.angles.x << " " << c.angles.y << " " << c.angles.z;
        EXPECT_TRUE(Near(GetPlace(), {c.x, 1, 1}, 1e-3f));
    }
}

// A cupboard and its mirrored twin turn the same side to a wall.
TEST_F(PosAligner, KeepsTheSidesOfMirroredObjects) {
    // A negative size mirrors a box. The boxes are parallel to the wall already, so an orientation
    // in the result would mean that the mirroring was taken for a turn.
    for (const CZVector3& wall : {CZVector3(2, 20, 20), CZVector3(2, -20, 20)}) {
        for (const CZVector3& size : {kUnit, CZVector3(1, -1, 1), CZVector3(1, 1, -1)}) {
            candidates.RemoveAll();
            AddCandidate({0, 0, 0}, wall, {"Nature=Face_SingleFace&BBoxFace=+X"});
            Search(AddMoving({2, 1, 1}, size, {"Nature=Face_SingleFace&BBoxFace=-X"}));
            EXPECT_FALSE(GetResult().HasOrientation()) << wall.y << " " << size.y << " " << size.z;
            EXPECT_TRUE(Near(GetPlace(), {1.5f, 1, 1}, 1e-4f));
        }
    }
}

TEST_F(PosAligner, StandsInACorner) {
    AddCandidate({-1, 0, 0}, {2, 20, 20}, {"Nature=Face_SingleFace&BBoxFace=+X"});
    AddCandidate({0, -1, 0}, {20, 2, 20}, {"Nature=Face_SingleFace&BBoxFace=+Y"});
    for (const float angle : {0.0f, 0.1f}) {
        CZObject* moving =
            AddMoving({1, 1.2f, 0}, kUnit,
                      {"Nature=Face_SingleFace&BBoxFace=-X", "Nature=Face_SingleFace&BBoxFace=-Y"});
        Turn(moving, 0, 0, angle);
        Search(moving);
        // Each match settles one direction: without a turn, the first moves the box by -0.5 in x
        // and the second by -0.7 in y.
        EXPECT_EQ(m_aligner.GetMatches().GetCount(), 2);
        EXPECT_TRUE(Near(GetPlace(), {0.5f, 0.5f, 0}, 1e-3f));
        EXPECT_EQ(GetResult().HasOrientation(), angle != 0);
    }
}

TEST_F(PosAligner, KeepsAPointThatAsksForTheSameMoveAsAFace) {
    // The face moves by -0.5 to the wall at x = 2, and by -0.4 and 0.5 to get inside its border.
    // The point goes from (3.5, 1.9, -2) to (3, 1.5, -1.5), which is the same move, so neither
    // match has to give way.
    AddCandidate({0, 0, 0}, {4, 4, 4}, {"Nature=Face_SingleFace&BBoxFace=+X"});
    AddCandidate({3.5f, 1.5f, -1.5f}, kUnit, {"Nature=Point_FaceCenter&BBoxFace=-X"});
    Search(
        AddMoving({3, 1.9f, -2}, kUnit,
                  {"Nature=Face_SingleFace&BBoxFace=-X", "Nature=Point_FaceCenter&BBoxFace=+X&SnapDist=2"}));
    EXPECT_EQ(m_aligner.GetMatches().GetCount(), 2);
    EXPECT_TRUE(Near(GetPlace(), {2.5f, 1.5f, -1.5f}, 1e-4f));
}

TEST_F(PosAligner, LetsTheBetterOrTheMandatoryMatchWin) {
    const std::string wall = "Nature=Face_SingleFace&BBoxFace=+X";
    const std::string face = "Nature=Face_SingleFace&BBoxFace=-X",
                      corner = "Nature=Point_FaceCenter&BBoxFace=+X";
    const std::string edge = "Nature=Line_SingleEdge&BBoxFace2=+Y&BBoxFace1=",
                      far = "&SnapDist=2&DistRange=2";
    const std::string back = "Nature=Point_FaceCenter&BBoxFace=-X";
    struct Case {
        std::vector<std::string> sources, targets;
        float x;
    };
    // The faces of the box are at x = 2.5 and 3.5, those of the targets at 2 and 3.9.
    for (const Case& c : {
             // The corner is 0.4 from its target and the face 0.5, but the face wins unless the
             // corner is mandatory. In the last two cases, two points compete for edges that are
             // also 1 away in y. The distances are 1.08 for the corner and 1.12 for the back, so
             // the corner wins until the back is mandatory.
             Case{{face, corner}, {back}, 3.4f},
             Case{{face, corner}, {wall, back}, 2.5f},
             Case{{face, corner + "&Mandatory=1"}, {wall, back}, 3.4f},
             Case{{corner + far, back + far}, {edge + "+X", edge + "-X"}, 3.4f},
             Case{{corner + far, back + "&Mandatory=1"}, {edge + "+X", edge + "-X"}, 2.5f},
         }) {
        candidates.RemoveAll();
        AddCandidate({1, 0, 0}, {2, 2, 2}, {c.targets[0]});
        // With a single target text, back() is also the first one, and both candidates carry it.
        AddCandidate({4.9f, 0, 0}, {2, 2, 2}, {c.targets.back()});
        Search(AddMoving({3, 0, 0}, kUnit, c.sources));
        EXPECT_NEAR(GetPlace().x, c.x, 1e-3f) << c.sources[1] << " " << c.targets[0];
        EXPECT_FALSE(m_aligner.IsMandatoryUnmet());
    }
}

TEST_F(PosAligner, TellsWhenTheSnapStateChanges) {
    CZObject* target = AddCandidate(
        {0, 0, 0}, kUnit, {"Nature=Point_FaceCenter&BBoxFace=+X", "Nature=Point_FaceCenter&BBoxFace=-X"});
    CZObject* moving = AddMoving({1.2f, 0, 0}, kUnit, {"Nature=Point_FaceCenter&BBoxFace=-X"});
    // Moves the same object each time, so Search skips its setup and the aligner can compare the
    // new matches with those of the search before.
    const auto changesAt = [&](float x) {
        moving->GetKS()->SetPosition({x, 0, 0});
        Search(moving);
        return m_aligner.HasSnapStateChanged();
    };
    // The box's -X point is at 0.7 and snaps to the target's point at 0.5. At 1.3 it is still the
    // same pair. At -0.1 the point is at -0.6 and takes the target's other point at -0.5. At 9
    // nothing is near, and at 10 that is still so.
    EXPECT_TRUE(changesAt(1.2f));
    EXPECT_FALSE(changesAt(1.3f));
    EXPECT_TRUE(changesAt(-0.1f));
    EXPECT_TRUE(changesAt(9));
    EXPECT_FALSE(changesAt(10));

    // A mandatory entry finds its target at any distance. Being unmet without a target is a change, too.
    moving->GetMacroObjectInfo()->GetSource(0)->SetFlag(kZParamSnapMandatory, true);
    EXPECT_TRUE(changesAt(50));
    EXPECT_TRUE(Near(GetPlace(), {1, 0, 0}));
    framework.Delete(target);
    EXPECT_TRUE(changesAt(50));
    EXPECT_TRUE(m_aligner.IsMandatoryUnmet());
    EXPECT_FALSE(changesAt(40));
    EXPECT_EQ(m_aligner.GetMatches().GetCount(), 0);
}

TEST_F(PosAligner, ForgetsWhatIsDeleted) {
    CZObject* target = AddCandidate({0, 0, 0}, kUnit, {"Nature=Point_FaceCenter&BBoxFace=+X&Sticky=1"});
    CZObject* moving = AddMoving({1.2f, 0, 0}, kUnit, {"Nature=Point_FaceCenter&BBoxFace=-X"});
    Search(moving);
    EXPECT_EQ(GetResult().GetStickyInfo().target, target);
    // No search runs before the next result is read, so the match found earlier must lose its
    // target through the deletion itself.
    framework.Delete(target);
    EXPECT_FALSE(GetResult().HasStickyInfo());
    framework.Delete(moving);
    EXPECT_FALSE(GetResult().HasPosition());
    // Search isn't used here, since it would be given a pointer to the deleted object.
    m_aligner.FindMatches({}, false);
    EXPECT_EQ(m_aligner.GetMatches().GetCount(), 0);
}

TEST_F(PosAligner, SearchesAmongStickyTargetsOnly) {
    AddCandidate({0, 0, 0}, kUnit, {"Nature=Point_FaceCenter&BBoxFace=+X"});
    CZObject* sticky = AddCandidate({2, 0, 0}, kUnit, {"Nature=Point_FaceCenter&BBoxFace=-X&Sticky=1"});
    // At x = 1 the box touches both neighbours: its -X point at 0.5 meets the plain target, and
    // its +X point at 1.5 the sticky one. The second entry names no face, so it can provide that
    // +X point.
    CZObject* moving =
        AddMoving({1, 0, 0}, kUnit, {"Nature=Point_FaceCenter&BBoxFace=-X", "Nature=Point_FaceCenter"});
    Search(moving, true);
    const CZSnapResult result = GetResult();
    EXPECT_FALSE(result.HasPosition());
    EXPECT_FALSE(result.HasOrientation());
    EXPECT_EQ(result.GetStickyInfo().target, sticky);
}

TEST_F(PosAligner, DoesNotSnapIntoAnObstacle) {
    // Another box is already at the place on the wall.
    AddCandidate({0, 0, 0}, {2, 20, 20}, {"Nature=Face_SingleFace&BBoxFace=+X"});
    // The obstacle spans 1 to 1.4 in x. The snapped box would span 1 to 2 and overlap it, while at
    // 2.1 the box starts at 1.6 and is free.
    CZObject* obstacle = AddCandidate({1.2f, 0, 0}, {0.4f, 1, 1}, {});
    CZObject* moving = AddMoving({2.1f, 0, 0}, kUnit, {"Nature=Face_SingleFace&BBoxFace=-X"});
    for (CZObject* object : {obstacle, moving}) object->GetMacroObjectInfo()->SetFlag(kZMOObstacle, true);
    CZCollisionSet set;
    set.SetTolerance(&framework);
    set.AddMovingObject(moving);
    set.CollectObstacles(&framework);
    ASSERT_EQ(set.GetObstacleCount(), 1);

    // Does the setup once, so that the searches in the loop differ only in the collision set.
    Search(moving);
    for (const bool collision : {false, true}) {
        m_aligner.SetCollisionSet(collision ? &set : nullptr);
        Search(moving);
        EXPECT_NEAR(GetPlace().x, collision ? 2.1f : 1.5f, 1e-4f);
    }
}
