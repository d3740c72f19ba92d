// A scene in motion: a ball on its path, an arm that follows it, a door that opens and closes, and a wagon on
// its track.
#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "animation/ball_joint_cns.h"
#include "animation/constraint_util.h"
#include "animation/curve_cns.h"
#include "animation/kine_chain.h"
#include "animation/kine_chain_bone.h"
#include "animation/kine_chain_updater.h"
#include "animation/ks_anim_drivers.h"
#include "animation/pin_joint_cns.h"
#include "animation/value_anim_drivers.h"
#include "material/material.h"
#include "modelling/subdiv_curve.h"
#include "sample_scene.h"
#include "scene/full_ks.h"
#include "scene/pose_cns.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"
#include "scene/world.h"

namespace {

constexpr float kFloorDiameter = 11;

// The ball moves in a loop in front of the arm, which seems to carry it.
constexpr float kBallRadius = 0.32f;
constexpr float kBallRound = 7;  // seconds
// Pairs of time and place, in rising time. The last place repeats the first, so the loop closes
// without a jump.
constexpr std::pair<float, CZVector3> kBallPath[] = {{0, {3.3f, 2.3f, 0.2f}},    {1.2f, {2.8f, 3.2f, -0.3f}},
                                                     {2.4f, {1.6f, 3.1f, 0.3f}}, {3.6f, {1.5f, 2, 0.9f}},
                                                     {4.8f, {2.3f, 1.4f, 0.8f}}, {6, {3.1f, 1.5f, 0.4f}},
                                                     {7, {3.3f, 2.3f, 0.2f}}};

constexpr CZVector3 kShoulder{0.7f, 1.3f, 0};
// Both parts together reach 3.1 from the shoulder. Of the keys of the ball, the first puts the
// hand farthest away, at about 2.69, so the arm stays bent there. Check this when changing the
// path or the lengths.
constexpr float kUpperArm = 1.6f;
constexpr float kLowerArm = 1.5f;

constexpr CZVector3 kDoorway{-2.9f, 0, -0.6f};  // the left edge, with the hinge
constexpr float kDoorWidth = 1.5f;
constexpr float kDoorHeight = 2.7f;
constexpr float kPostWidth = 0.16f;
// In radians, about 100 degrees.
constexpr float kOpenAngle = 1.75f;

// Control points of a closed curve, so the first point isn't repeated at the end.
constexpr CZVector3 kTrack[] = {{-4.3f, 0, 0.3f},  {-3.4f, 0, 2.6f}, {-1.2f, 0, 2.4f}, {0.6f, 0, 3.2f},
                                {2.8f, 0, 3.1f},   {4.3f, 0, 1.2f},  {4.2f, 0, -1.4f}, {2.4f, 0, -3.5f},
                                {-0.4f, 0, -3.2f}, {-3.1f, 0, -2.8f}};
constexpr float kTrackRound = 16;
constexpr float kHalfGauge = 0.16f;
constexpr float kWheelRadius = 0.13f;
// The height of the wagon's frame above the floor. AddTrack lifts the curve by it and AddWagon
// subtracts it again to put the wheels on the floor.
constexpr float kFrameHeight = 0.18f;

// The shadows of the objects that don't move, from 0 to 1.
float GetShadeAt(const CZVector3& floorPoint) {
    float shade = 0;
    // Keeps the darkest shadow instead of a sum, so overlapping balls don't darken each other. The
    // last argument of GetShade grows with the height of the place.
    const auto add = [&](const CZVector3& place, float radius) {
        shade = std::max(shade, GetShade(floorPoint, place, radius, 0.04f + 0.02f * place.y));
    };
    add({kShoulder.x, 0.05f, kShoulder.z}, 0.45f);
    // Tall and long objects are treated as rows of balls, 0.1 apart. The radius 0.17 is half the
    // width of the pillar that AddArm builds, and the foot and shoulder above and below match
    // their shapes in the same way.
    for (float height = 0; height < kShoulder.y; height += 0.1f)
        add({kShoulder.x, height, kShoulder.z}, 0.17f);
    add(kShoulder, 0.24f);
    // The middles of the two posts, at -0.08 and 1.58 from the hinge.
    for (const float x : {-kPostWidth / 2, kDoorWidth + kPostWidth / 2})
        for (float height = 0; height < kDoorHeight; height += 0.1f)
            add(kDoorway + CZVector3(x, height, 0), 0.1f);
    for (float x = -kPostWidth / 2; x < kDoorWidth + kPostWidth; x += 0.1f)
        add(kDoorway + CZVector3(x, kDoorHeight + kPostWidth / 2, 0), 0.1f);
    return shade;
}

// Each part of the scene has its own method. Methods that build something others depend on return
// its shape, which Build hands on, and the movement is left to drivers, joints and constraints
// added to the framework.
class MotionScene {
public:
    explicit MotionScene(CZFramework* framework) : m_framework(framework), m_scene(framework) {}

    void Build() {
        m_scene.SetLongClock();
        // The calls are nested because of what they need: the wagon rides on the curve that
        // AddTrack returns, and the arm reaches for the ball. AddTrack also creates the floor, as
        // the rails are part of its picture.
        AddWagon(AddTrack());
        AddDoor();
        AddArm(AddBall());
        m_scene.AddLights();
        m_scene.AddCamera({0.7f, 4.2f, 11}, {0.1f, 1.4f, 0});
    }

private:
    // ---- The ball

    template <class TMap>
    TMap* AddMap(std::initializer_list<std::pair<float, typename TMap::Value>> keys) {
        // The map type supplies its own class id. Each key is created at its time first and then
        // given its value. An empty list gives an empty map, which AddBall fills itself.
        auto* map = m_scene.AddGeometry<TMap>(TMap::kClass);
        for (const auto& [time, value] : keys) map->SetKeyValue(map->CreateKeyAt(time, true), value);
        return map;
    }

    // Animates a number from key to key, in a loop.
    void Drive(CZIOEntity* entity, int paramId, int interpolation,
               std::initializer_list<std::pair<float, float>> keys) {
        auto* driver = m_scene.MakeProcessor<CZFloatAnimDriver>();
        driver->Init(nullptr, 0, AddMap<CZKeyedAnimMap_Float>(keys), entity, paramId);
        driver->SetInterpolation(interpolation);
        // Each driver loops over its own keys. The ball takes 7 seconds, the door 8 and the wagon
        // 16, so the scene as a whole repeats after 112 seconds.
        driver->SetEndModes(kZAnimLoop);
        m_framework->AddProcessor(driver, true);
    }

    // Returns the ball so that AddArm can tie the hand to it.
    CZShape* AddBall() {
        CZShape* ball =
            m_scene.AddShape("Ball", m_scene.AddBall(kBallRadius),
                             m_scene.AddMaterial({0.95f, 0.62f, 0.08f}, 0.1f), kBallPath[0].second);
        auto* path = AddMap<CZKeyedAnimMap_Vct3>({});
        // The path is written with y up like the rest of the scene, but the driver sets positions
        // in the world, so each key is converted.
        for (const auto& [time, place] : kBallPath)
            path->SetKeyValue(path->CreateKeyAt(time, true), SampleScene::ToWorld(place));
        auto* driver = m_scene.MakeProcessor<CZKSPosAnimDriver>();
        // The driver writes to the ball's pose mixer instead of setting the position directly.
        driver->Init(nullptr, 0, m_framework->GetPoseMixer(ball->GetKS(), kZMixerPriorityNormal, true),
                     nullptr, path);
        driver->SetInterpolation(kZInterpBezier);
        driver->SetEndModes(kZAnimLoop);
        m_framework->AddProcessor(driver, true);
        return ball;
    }

    // ---- The arm: invisible bones, and shapes that follow them

    CZKineChainBone* AddBone(int kind, const CZVector3& position) {
        // The bone is made with new and not by the framework's CreateObject, so its framework,
        // place and loaded mark are set by hand before it joins the world.
        auto* bone = new CZKineChainBone(kind);
        bone->SetFramework(m_framework);
        bone->SetKS(m_scene.MakePlace(position));
        bone->MarkLoaded();
        m_framework->AddObjectToCurrentWorld(bone);
        return bone;
    }

    // Joins a child to its parent at a point. A hinge turns about the axis.
    template <class T>
    T* Join(const CZObject* child, const CZObject* parent, const CZVector3& point, const CZVector3& axis) {
        auto* joint = m_scene.MakeProcessor<T>();
        // The parent is the reference, and the result goes to the pose mixer of the child at joint
        // priority. Bones and plain shapes can both be joined this way.
        joint->Setup(child->GetKS(), parent->GetKS(),
                     m_framework->GetPoseMixer(child->GetKS(), kZMixerPriorityJoint, true), false);
        joint->SetAnchorPosition(SampleScene::ToWorld(point));
        joint->SetAxis(SampleScene::ToWorld(axis));
        m_framework->AddProcessor(joint, true);
        // The joint is returned for further settings: the chain takes the arm's joints, and
        // AddDoor sets limits on its hinge.
        return joint;
    }

    void AddArm(const CZShape* ball) {
        // The arm is built stretched out along x, with the elbow at (2.3, 1.3, 0) and the hand at
        // (3.8, 1.3, 0). Bones, joints and shapes must all be placed in this same pose, since the
        // shapes keep their places relative to the bones.
        const CZVector3 elbow = kShoulder + CZVector3(kUpperArm, 0, 0),
                        hand = elbow + CZVector3(kLowerArm, 0, 0);
        CZKineChainBone* base = AddBone(kZBoneBase, kShoulder);
        CZKineChainBone* upper = AddBone(kZBoneBallToPin, kShoulder);
        // Placed at the hand and not at the elbow, so pulling this bone to a goal moves the tip of
        // the arm.
        CZKineChainBone* lower = AddBone(kZBonePinEnd, hand);
        // The shoulder can turn in all directions, while the elbow only bends about one axis.
        auto* shoulderJoint = Join<CZBallJointCns>(upper, base, kShoulder, {1, 0, 0});
        auto* elbowJoint = Join<CZPinJointCns>(lower, upper, elbow, {0, 0, 1});

        auto* chain = static_cast<CZKineChain_BP*>(m_framework->CreateObject(kZClassKineChain_BP));
        m_framework->AddObjectToCurrentWorld(chain);
        // Bones are listed from the base to the tip, with one joint between each pair of
        // neighbours: three bones, two joints.
        chain->Setup({base, upper, lower}, {shoulderJoint, elbowJoint}, m_scene.MakePlace(kShoulder),
                     nullptr);
        m_framework->GetCurrentWorld()->AddChild(chain);
        auto* solver = m_scene.MakeProcessor<CZKineChainUpdater_BP>();
        solver->Setup(chain);
        m_framework->AddProcessor(solver, true);

        // The hand stays just below the ball.
        CZPoseCns* hold = m_scene.Follow(lower, ball);
        // Only the position of the hand is prescribed. Its orientation follows from the bend of
        // the arm.
        hold->SetOrientationEnabled(false);
        // The hand is 0.36 below the middle of the ball. With its radius of 0.12 it sinks 0.08
        // into the ball, so the two seem to touch.
        hold->SetParamVct3(kZParamPoseCnsPositionOffset, 0, {0, -kBallRadius - 0.04f, 0});

        CZMaterial* iron = m_scene.AddMaterial({0.25f, 0.27f, 0.3f}, 0.4f);
        CZMaterial* blue = m_scene.AddMaterial({0.1f, 0.35f, 0.6f}, 0.4f);
        m_scene.AddShape("Pillar", m_scene.AddCylinder(0.34f, kShoulder.y), iron,
                         {kShoulder.x, kShoulder.y / 2, kShoulder.z});
        m_scene.AddShape("Foot", m_scene.AddCylinder(0.9f, 0.1f), iron, {kShoulder.x, 0.05f, kShoulder.z});
        m_scene.AddShape("Shoulder", m_scene.AddBall(0.24f), iron, kShoulder);
        // Places the shape first and ties it to the bone afterwards, so that it keeps its distance
        // from the bone in the stretched pose.
        const auto addPart = [&](const char* name, CZGeometry* geometry, CZMaterial* material,
                                 const CZVector3& place, const CZObject* bone) {
            m_scene.Follow(m_scene.AddShape(name, geometry, material, place), bone);
        };
        // The upper arm and the elbow follow the upper bone, the lower arm and the hand the lower
        // one. Pillar, foot and shoulder follow nothing and stay put.
        addPart("Upper arm", m_scene.AddBox({kUpperArm, 0.2f, 0.2f}), blue, (kShoulder + elbow) * 0.5f,
                upper);
        addPart("Elbow", m_scene.AddBall(0.17f), iron, elbow, upper);
        addPart("Lower arm", m_scene.AddBox({kLowerArm, 0.14f, 0.14f}), blue, (elbow + hand) * 0.5f, lower);
        addPart("Hand", m_scene.AddBall(0.12f), iron, hand, lower);
    }

    // ---- The door

    void AddDoor() {
        // Places in the door frame are measured from the foot of the hinge, x to the right and y
        // up.
        const auto at = [](float x, float y) { return kDoorway + CZVector3(x, y, 0); };
        CZMaterial* white = m_scene.AddMaterial({0.88f, 0.87f, 0.84f}, 0.8f);
        CZGeometry* post = m_scene.AddBox({kPostWidth, kDoorHeight, 0.24f});
        const CZShape* left = m_scene.AddShape("Post", post, white, at(-kPostWidth / 2, kDoorHeight / 2));
        m_scene.AddShape("Post", post, white, at(kDoorWidth + kPostWidth / 2, kDoorHeight / 2));
        // The lintel is 1.82 wide and reaches from -0.16 to 1.66, just over the outer edges of
        // both posts.
        m_scene.AddShape("Lintel", m_scene.AddBox({kDoorWidth + 2 * kPostWidth, kPostWidth, 0.24f}), white,
                         at(kDoorWidth / 2, kDoorHeight + kPostWidth / 2));

        // The gap is left on all four sides, so the panel is 1.46 wide and 2.66 high.
        constexpr float kGap = 0.02f, kDepth = 0.07f;
        const CZShape* door = m_scene.AddShape(
            "Door", m_scene.AddBox({kDoorWidth - 2 * kGap, kDoorHeight - 2 * kGap, kDepth}),
            m_scene.AddMaterial({0.62f, 0.13f, 0.1f}, 0.5f), at(kDoorWidth / 2, kDoorHeight / 2));
        CZGeometry* knob = m_scene.AddBall(0.06f, 24);
        CZMaterial* brass = m_scene.AddMaterial({0.85f, 0.65f, 0.25f}, 0.15f);
        // One knob on each face of the door. Both follow the door and swing with it.
        for (const float side : {-0.1f, 0.1f})
            m_scene.Follow(
                m_scene.AddShape("Knob", knob, brass, at(kDoorWidth - 0.16f, 1.2f) + CZVector3(0, 0, side)),
                door);

        // The door opens towards the viewer.
        auto* hinge = Join<CZPinJointCns>(door, left, kDoorway, {0, -1, 0});
        // The hinge no longer turns freely but takes its angle from the driver below. About the
        // downward axis a positive angle swings the right edge towards positive z, where the
        // camera is.
        hinge->SetFree(false);
        hinge->SetLimited(true);
        hinge->SetMinAngle(0);
        hinge->SetMaxAngle(kOpenAngle);
        // Opens in 5 seconds and closes in 3. The keys stay within the limits set above, so a
        // wider kOpenAngle changes both.
        Drive(hinge, kZParamPinAngle, kZInterpBezier, {{0, 0}, {5, kOpenAngle}, {8, 0}});
    }

    // ---- The wagon and its track, which is painted on the floor

    CZShape* AddTrack() {
        auto* curve = m_scene.AddGeometry<CZSubdivCurve>(kZClassSubdivCurve);
        for (const CZVector3& point : kTrack) curve->AppendControlPoint(point);
        curve->SetParamBool(kZParamCurveClosed, true);
        curve->SetParamLong(kZParamCurveLevel, 0, 4);

        // Four pieces per sleeper: two are painted as wood and two are left as floor.
        constexpr int kSleepers = 110, kPieces = 4 * kSleepers;
        std::vector<CZVector3> line(kPieces);
        // Samples the curve by its share of the length, so the sleepers are evenly spaced. The
        // last sample is at 439/440, as 1 would repeat the first point of the closed curve.
        for (int i = 0; i < kPieces; ++i) curve->GetPointAtLength(float(i) / kPieces, &line[size_t(i)]);
        SaveTexture("floor.jpg", 1024, [&line](float u, float v) {
            const CZVector3 point{(u - 0.5f) * kFloorDiameter, 0, (v - 0.5f) * kFloorDiameter};
            // Each pixel searches all 440 samples, over 400 million comparisons for the whole
            // picture. Raising the size of the picture or kPieces makes building noticeably
            // slower. Squared distances are enough to find the nearest.
            const auto nearest =
                std::min_element(line.begin(), line.end(), [&](const CZVector3& a, const CZVector3& b) {
                    return CZVector3::DistanceSquared(a, point) < CZVector3::DistanceSquared(b, point);
                });
            const float away = (*nearest - point).Length();
            const float light = 1 - 0.4f * GetShadeAt(point);
            // A rail is 0.05 wide, at 0.135 to 0.185 from the middle of the track on either side.
            // It is tested before the sleepers and so lies on top of them.
            if (std::fabs(away - kHalfGauge) < 0.025f)
                return CZColor(0.35f * light, 0.36f * light, 0.38f * light);
            // Sleepers reach 0.256 to each side, beyond the rails. The index of the nearest sample
            // tells where along the track the point is, and samples 0 and 1 of every four are
            // wood.
            if (away < kHalfGauge * 1.6f && (nearest - line.begin()) % 4 < 2)
                return CZColor(0.55f * light, 0.42f * light, 0.3f * light);
            return CZColor(0.88f * light, 0.89f * light, 0.86f * light);
        });
        m_scene.AddShape("Floor", m_scene.AddCylinder(kFloorDiameter, 0.01f),
                         m_scene.AddMaterial({1, 1, 1}, 1, "floor.jpg"), {0, -0.005f, 0});
        m_scene.AddShape("Plinth", m_scene.AddCylinder(kFloorDiameter, 0.2f),
                         m_scene.AddMaterial({0.78f, 0.78f, 0.77f}, 1), {0, -0.11f, 0});
        CZShape* track =
            m_scene.AddShape("Track", curve, m_scene.AddMaterial({1, 1, 1}, 1), {0, kFrameHeight, 0});
        // The curve only guides the wagon. What is seen of the track is the painted floor.
        track->SetFlag(kZObjectVisible, false);
        return track;
    }

    void AddWagon(CZShape* track) {
        CZMaterial* green = m_scene.AddMaterial({0.12f, 0.45f, 0.25f}, 0.3f);
        CZMaterial* iron = m_scene.AddMaterial({0.2f, 0.2f, 0.22f}, 0.4f);
        const CZVector3 start = kTrack[0] + CZVector3(0, kFrameHeight, 0);
        // Places are given relative to the middle of the frame at the start of the track.
        const auto addPart = [&](const char* name, CZGeometry* geometry, CZMaterial* material,
                                 const CZVector3& place) {
            return m_scene.AddShape(name, geometry, material, start + place);
        };

        // The frame moves along the curve, and the other parts follow it.
        const CZShape* frame = addPart("Wagon", m_scene.AddBox({0.9f, 0.08f, 0.4f}), iron, {0, 0, 0});
        // CZCurveCns gets this as its up vector, so the wagon stays upright while it turns with
        // the curve.
        const CZVector3 up = SampleScene::ToWorld({0, 1, 0});
        auto* onTrack = m_scene.MakeProcessor<CZCurveCns>();
        onTrack->Attach(frame->GetKS(), track,
                        m_framework->GetPoseMixer(frame->GetKS(), kZMixerPriorityNormal, true));
        m_framework->AddProcessor(onTrack, true);
        // The place on the curve comes from the driven position below, not from projecting the
        // frame onto the curve.
        onTrack->SetParamBool(kZParamCurveCnsProject, false);
        onTrack->SetParamBool(kZParamCurveCnsOrient, true);
        onTrack->SetParamLong(kZParamCurveCnsUpMode, 0, kZUpAlongVector);
        onTrack->SetParamVct3(kZParamCurveCnsUpVector, 0, up);
        // Runs once along the curve in 16 seconds. Positions 0 and 1 are the same point of the
        // closed curve, so the loop shows no jump, and linear steps keep the pace even at the
        // seam.
        Drive(onTrack, kZParamCurveCnsPosition, kZInterpLinear, {{0, 0}, {kTrackRound, 1}});

        // The load is 0.3 high, so at 0.19 its underside is at 0.04, exactly on top of the frame.
        m_scene.Follow(addPart("Load", m_scene.AddBox({0.8f, 0.3f, 0.44f}), green, {0, 0.19f, 0}), frame);
        CZGeometry* wheel = m_scene.AddBall(kWheelRadius, 32);
        // The wheels are centred over the painted rails by kHalfGauge. Their middles are 0.05
        // below the frame, at a height of 0.13, which equals their radius, so they touch the
        // floor. Each follows the frame rigidly.
        for (const float x : {-0.28f, 0.28f})
            for (const float z : {-kHalfGauge, kHalfGauge})
                m_scene.Follow(addPart("Wheel", wheel, iron, {x, kWheelRadius - kFrameHeight, z}), frame);
    }

    CZFramework* m_framework;
    SampleScene m_scene;
};

}  // namespace

void BuildMotionScene(CZFramework* framework) {
    MotionScene(framework).Build();
}
