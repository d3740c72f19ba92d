// A scene that reacts to the mouse: a chest that opens, a ball with a tooltip, a cushion that can be pressed,
// a crate that can be dragged over the floor, and a sign that opens a page. The keys 1 and 2 choose a camera.
#include <algorithm>
#include <cmath>

#include "animation/bounding_cns.h"
#include "animation/pin_joint_cns.h"
#include "animation/value_anim_drivers.h"
#include "behavior/deform_actions.h"
#include "behavior/input_sensors.h"
#include "behavior/manip_object_action.h"
#include "behavior/page_actions.h"
#include "behavior/playback_actions.h"
#include "behavior/switch_actions.h"
#include "core/noise.h"
#include "image/text_image.h"
#include "material/material.h"
#include "modelling/text_geometry.h"
#include "sample_scene.h"
#include "scene/camera.h"
#include "scene/composite_geometry.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"
#include "scene/world.h"

namespace {

// The floor picture covers a square with this side, so PaintFloor and the disc that Build makes
// must share the value for the painted shadows to lie under their objects.
constexpr float kFloorDiameter = 11;

constexpr CZVector3 kChest{-2.5f, 0, 0.1f};
constexpr CZVector3 kChestSize{1.9f, 0.85f, 1.1f};
constexpr float kLidHeight = 0.3f;
// In radians, about 109 degrees, so the open lid leans back past upright.
constexpr float kOpenAngle = 1.9f;

constexpr float kBallRadius = 0.62f;
constexpr CZVector3 kBall{0.1f, kBallRadius, -1.5f};

constexpr CZVector3 kCushion{-0.3f, 0.3f, 1.9f};
constexpr float kCrateEdge = 1.1f;
// Half the edge as the height puts the underside of the crate on the floor.
constexpr CZVector3 kCrate{2.3f, kCrateEdge / 2, 1.2f};
constexpr CZVector3 kSign{2.7f, 0, -1.7f};

// A pale floor with the soft shadows of the objects that don't move.
CZColor PaintFloor(float u, float v) {
    // The middle of the picture is the middle of the floor: u = 0.5 gives x = 0, and u = 1 gives x
    // = 5.5.
    const CZVector3 point{(u - 0.5f) * kFloorDiameter, 0, (v - 0.5f) * kFloorDiameter};
    float shade = std::max(GetShade(point, kBall, kBallRadius, 0.15f),
                           GetShade(point, {kCushion.x, 0.15f, kCushion.z}, 0.75f, 0.15f));
    // A box has no shade function of its own, so two rows of overlapping balls stand in for the
    // chest. Taking the maximum instead of a sum keeps the overlaps from getting darker than a
    // single shadow.
    for (float x = -0.5f; x <= 0.5f; x += 0.1f)
        for (const float height : {0.3f, 0.7f})
            shade = std::max(shade, GetShade(point, {kChest.x + x, height, kChest.z}, 0.55f, 0.12f));
    // The post is a stack of small balls. The softness grows from 0.04 at the foot to about 0.065
    // at the top, so the shadow blurs away from the post.
    for (float height = 0; height < 1.3f; height += 0.05f)
        shade = std::max(shade, GetShade(point, {kSign.x, height, kSign.z}, 0.07f, 0.04f + 0.02f * height));
    // Full shade leaves 0.62 of the light. The noise adds a faint grain.
    const float light = (1 - 0.38f * shade) * (1 + 0.012f * ZFractalNoise2(u * 160, v * 160, 3));
    return {0.88f * light, 0.87f * light, 0.83f * light};
}

// Builds the scene through one SampleScene, so the sensors and actions end up in the one behaviour
// that it keeps. The objects take their places from the constants above, which PaintFloor reads
// too: a chest, ball, cushion or sign that is moved there takes its painted shadow along. The
// crate moves at run time, so it isn't in the picture and gets a shadow sheet instead.
class TouchScene {
public:
    explicit TouchScene(CZFramework* framework) : m_framework(framework), m_scene(framework) {}

    void Build() {
        m_scene.SetLongClock();
        // The picture is stored before the material that names its file is made.
        SaveTexture("floor.jpg", 512, PaintFloor);
        // With a thickness of 0.01 and its centre at -0.005, the disc has its top at height 0,
        // which is the height GetShade works with.
        m_scene.AddShape("Floor", m_scene.AddCylinder(kFloorDiameter, 0.01f),
                         m_scene.AddMaterial({1, 1, 1}, 1, "floor.jpg"), {0, -0.005f, 0});
        // The top of the plinth is at -0.11 + 0.1 = -0.01, where the floor disc ends.
        m_scene.AddShape("Plinth", m_scene.AddCylinder(kFloorDiameter, 0.2f),
                         m_scene.AddMaterial({0.78f, 0.78f, 0.77f}, 1), {0, -0.11f, 0});
        AddChest();
        AddBall();
        AddCushion();
        AddCrate();
        AddSign();
        m_scene.AddLights();
        AddCameras();
    }

private:
    // Starts an action on a mouse event over an object.
    CZActionTrigger* Bind(CZIOEntity* target, int event, CZAction* action) {
        // Each call makes a sensor of its own for the target. The trigger is returned so that the
        // caller can change how it starts and stops the action, as AddChest does.
        auto* sensor = m_scene.AddSensor<CZMouseSensor>();
        sensor->SetTarget(kZMouseScopeTarget, target);
        return sensor->AddTrigger(action, event);
    }

    // Makes an object an obstacle for the crate.
    static void MakeSolid(CZObject* object) {
        object->SetMacroObject(true);
        object->GetMacroObjectInfo()->SetFlag(kZMOObstacle, true);
        object->GetMacroObjectInfo()->SetFlag(kZMOSelectable, false);
    }

    // ---- The chest

    void AddChest() {
        CZMaterial* wood = m_scene.AddMaterial({0.45f, 0.26f, 0.12f}, 0.6f);
        CZMaterial* brass = m_scene.AddMaterial({0.85f, 0.65f, 0.25f}, 0.15f);
        CZCompositeObject* chest = m_scene.AddGroup("Chest", kChest);
        // Members of a group are placed in the world, so the position of the chest is added to
        // each place. Heights therefore count from the floor.
        const auto add = [&](const char* name, const CZVector3& size, const CZVector3& place,
                             CZMaterial* material) {
            CZShape* part = m_scene.AddShape(name, m_scene.AddBox(size), material, kChest + place);
            m_scene.MoveInto(chest, part);
            return part;
        };

        // The lid turns about the upper edge of the back.
        constexpr float kWall = 0.08f;
        const CZVector3 size = kChestSize;
        // These are the distances from the middle of the chest to the middles of the walls. For
        // the front, (1.1 - 0.08) / 2 = 0.51, and half a wall more gives 0.55, flush with the edge
        // of the bottom.
        const float front = (size.z - kWall) / 2, side = (size.x - kWall) / 2;
        add("Bottom", {size.x, kWall, size.z}, {0, kWall / 2, 0}, wood);
        CZShape* back = add("Back", {size.x, size.y, kWall}, {0, size.y / 2, -front}, wood);
        add("Front", {size.x, size.y, kWall}, {0, size.y / 2, front}, wood);
        for (const float x : {-side, side}) add("Side", {kWall, size.y, size.z}, {x, size.y / 2, 0}, wood);
        // The extra 0.01 is half the thickness of a band, so its back touches the outside of the
        // front wall.
        for (const float x : {-0.6f, 0.6f})
            add("Band", {0.12f, size.y, 0.02f}, {x, size.y / 2, size.z / 2 + 0.01f}, brass);
        // The ball reaches up to 0.28 + 0.45 = 0.73, below the rim at 0.85, so the closed lid
        // clears it. Its lowest point, at -0.17, is hidden inside the plinth.
        m_scene.MoveInto(
            chest, m_scene.AddShape("Gold", m_scene.AddBall(0.45f), brass, kChest + CZVector3(0, 0.28f, 0)));

        // The lid sticks out by 0.03 on each side, and a gap of 0.01 separates it from the walls.
        CZShape* lid = add("Lid", {size.x + 0.06f, kLidHeight, size.z + 0.06f},
                           {0, size.y + kLidHeight / 2 + 0.01f, 0}, wood);
        CZShape* lock = add("Lock", {0.2f, 0.24f, 0.06f}, {0, size.y + 0.05f, size.z / 2 + 0.05f}, brass);
        // The lock hangs down over the front wall but has to rise with the lid. Follow keeps the
        // present relation, so both must be in their closed places by now.
        m_scene.Follow(lock, lid);
        auto* hinge = m_scene.MakeProcessor<CZPinJointCns>();
        // The joint holds the lid relative to the back wall, and its result goes through the pose
        // mixer of the lid.
        hinge->Setup(lid->GetKS(), back->GetKS(),
                     m_framework->GetPoseMixer(lid->GetKS(), kZMixerPriorityJoint, true), false);
        // The anchor is the outer upper edge of the back: (-2.5, 0.85, -0.45) with y up, which
        // ToWorld turns into (-2.5, 0.45, 0.85).
        hinge->SetAnchorPosition(SampleScene::ToWorld(kChest + CZVector3(0, size.y, -size.z / 2)));
        // About the negative x axis, a positive angle lifts the front edge by the right-hand rule.
        // With the opposite sign the lid would turn down into the chest.
        hinge->SetAxis(SampleScene::ToWorld({-1, 0, 0}));
        hinge->SetFree(false);
        m_framework->AddProcessor(hinge, true);

        MakeSolid(chest);

        // Each click reverses the motion of the lid, even halfway.
        auto* angles = m_scene.AddGeometry<CZKeyedAnimMap_Float>(CZKeyedAnimMap_Float::kClass);
        // Time 0 is the closed lid and time 1.2 the open one. The driver plays this map forwards
        // to open and backwards to close.
        angles->SetKeyValue(angles->CreateKeyAt(0, true), 0);
        angles->SetKeyValue(angles->CreateKeyAt(1.2f, true), kOpenAngle);
        auto* driver = m_scene.MakeProcessor<CZFloatAnimDriver>();
        // Without a time source, CZAnimDriver::Init takes the time of the framework's clock.
        driver->Init(nullptr, 0, angles, hinge, kZParamPinAngle);
        driver->SetInterpolation(kZInterpEased);
        // The play action starts the driver on a click, whereas the hinge has to hold the lid from
        // the beginning.
        m_framework->AddProcessor(driver, false);
        auto* open = m_scene.AddAction<CZPlayAnimAction>();
        open->SetDriver(driver);
        CZActionTrigger* trigger = Bind(chest, kZOnLeftClick, open);
        trigger->SetCondition(kZConditionTrue);
        // One trigger both opens and closes. A click at time 0.6 pauses the play there and
        // reverses it, and resuming goes on from that place instead of from an end of the map.
        trigger->SetMode(kZTriggerToggleRun);
        trigger->SetStartMode(kZStartResume);
        trigger->SetStopMode(kZStopPauseReverse);
    }

    // ---- The ball and the cushion

    void AddBall() {
        CZShape* ball = m_scene.AddShape("Ball", m_scene.AddBall(kBallRadius),
                                         m_scene.AddMaterial({0.05f, 0.45f, 0.62f}, 0.1f), kBall);
        MakeSolid(ball);
        auto* glow = m_scene.AddAction<CZMaterialSwitchAction>();
        glow->SetUp(ball, m_scene.AddMaterial({0.95f, 0.62f, 0.08f}, 0.1f));
        auto* text = m_scene.AddAction<CZTooltipTextAction>();
        text->SetUp(ball);
        text->SetParamString(kZParamTooltipText, 0, "A ball");
        auto* sensor = m_scene.AddSensor<CZMouseSensor>();
        sensor->SetTarget(kZMouseScopeTarget, ball);
        // The two actions have different types, so the element type of the list must be written
        // out. The condition lets both the coming and the leaving of the mouse through, so that
        // the glow and the tooltip can end again.
        for (CZAction* action : std::initializer_list<CZAction*>{glow, text})
            sensor->AddTrigger(action, kZOnMouseOver)->SetCondition(kZConditionAny);
    }

    void AddCushion() {
        CZShape* cushion = m_scene.AddShape("Cushion", m_scene.AddBall(0.85f, 96),
                                            m_scene.AddMaterial({0.7f, 0.15f, 0.3f}, 0.9f), kCushion);
        // The radius 0.85 times 0.35 is about 0.3, the height of the centre in kCushion, so the
        // flattened ball rests on the floor.
        cushion->GetKS()->SetScale({1, 0.35f, 1});
        MakeSolid(cushion);
        auto* press = m_scene.AddAction<CZPushSurfaceAction>();
        // The values are relative to the size of the cushion.
        press->SetUp(cushion, 0.13f, 0.05f, 0.2f);
        Bind(cushion, kZOnLeftClick, press);
    }

    // ---- The crate

    void AddCrate() {
        SaveTexture("wood.jpg", 512, PaintCrate);
        CZShape* crate = m_scene.AddShape("Crate", m_scene.AddBox({kCrateEdge, kCrateEdge, kCrateEdge}),
                                          m_scene.AddMaterial({1, 1, 1}, 0.8f, "wood.jpg"), kCrate, 0.3f);
        auto* drag = m_scene.AddAction<CZManipObjectAction>();
        drag->Init(crate, kZParamKSPosition);
        drag->SetParamLong(kZParamManipTranslationMode, 0, kZTranslateFrontBack);
        // With collisions on, the drag takes account of the objects that MakeSolid marks as
        // obstacles.
        drag->SetParamBool(kZParamManipCollision, true);
        Bind(crate, kZOnLeftClick, drag);
        MakeSolid(crate);

        // An invisible ball keeps the crate on the floor.
        CZShape* bounds =
            m_scene.AddShape("Bounds", m_scene.AddBall(kFloorDiameter / 2), nullptr, {0, kCrate.y, 0});
        // The ball surrounds the scene. If it stayed pickable, it could catch the clicks meant for
        // the objects inside.
        for (const EZObjectFlag flag : {kZObjectVisible, kZObjectPickable, kZObjectRayTraced})
            bounds->SetFlag(flag, false);
        auto* keep = m_scene.MakeProcessor<CZBoundingSphereCns>();
        keep->Attach(crate->GetKS(), bounds->GetKS(),
                     m_framework->GetPoseMixer(crate->GetKS(), kZMixerPriorityBounds, true));
        // The crate is to stay within the sphere, not outside of it.
        keep->SetParamBool(kZParamSphereCnsInside, true);
        m_framework->AddProcessor(keep, true);

        // Its shadow follows it on the floor.
        CZShape* shade =
            m_scene.AddShape("Shade", m_scene.AddCylinder(2.3f, 0.0001f), m_scene.AddShadeMaterial(),
                             {kCrate.x - 0.15f, 0.006f, kCrate.z - 0.18f});
        // The sheet is wider than the crate, so its rim would otherwise take clicks.
        shade->SetFlag(kZObjectPickable, false);
        shade->SetFlag(kZObjectRenderFlag, false);  // it casts no shadow itself
        m_scene.Follow(shade, crate);
    }

    // ---- The sign

    void AddSign() {
        CZMaterial* post = m_scene.AddMaterial({0.35f, 0.33f, 0.3f}, 0.8f);
        CZMaterial* white = m_scene.AddMaterial({0.95f, 0.95f, 0.92f}, 0.8f);
        // The post stays outside the group, so a click on it doesn't open the page.
        m_scene.AddShape("Post", m_scene.AddCylinder(0.12f, 1.5f), post, kSign + CZVector3(0, 0.75f, 0));
        CZCompositeObject* sign = m_scene.AddGroup("Sign", kSign);
        m_scene.MoveInto(sign, m_scene.AddShape("Board", m_scene.AddBox({1.7f, 0.7f, 0.08f}), white,
                                                kSign + CZVector3(0, 1.6f, 0.08f)));
        auto* text = m_scene.AddGeometry<CZTextGeom>(kZClassTextGeom);
        text->SetParamBool(kZParamTextExtruded, true);
        text->SetParamFloat(kZParamTextDepth, 0, 0.05f);
        text->SetParamBool(kZParamTextStoreOutlines, true);
        text->SetAll("more", "Arial", kZTextBold, 4, false);
        // The fronts and sides of the letters meet at right angles, more than the 40 degrees that
        // get smoothed, so these edges stay crisp while the curves look round.
        SampleScene::SetCreased(text);
        CZShape* letters = m_scene.AddShape("Text", text, m_scene.AddMaterial({0.1f, 0.3f, 0.6f}, 0.4f),
                                            kSign + CZVector3(-0.6f, 1.45f, 0.15f));
        m_scene.MoveInto(sign, letters);
        // The letters shrink to half their width and height, but keep their depth of 0.05.
        letters->GetKS()->SetScale({0.5f, 0.5f, 1});

        auto* link = m_scene.AddAction<CZHyperlinkAction>();
        link->SetParamString(kZParamHyperlinkText, 0, "https://example.org/");
        link->SetParamBool(kZParamHyperlinkNewWindow, true);
        // The group is the target, so the board and the letters react alike.
        Bind(sign, kZOnLeftClick, link);
    }

    // ---- The view

    void AddCameras() {
        const CZVector3 places[] = {{0.6f, 4.2f, 11}, {-5, 9, 5}}, middle{0, 0.7f, 0};
        auto* keys = m_scene.AddSensor<CZKeyboardSensor>();
        keys->SetKeySet(kZKeySetDigits);
        for (int i = 0; i < 2; ++i) {
            auto* choose = m_scene.AddAction<CZCameraSwitchAction>();
            CZCamera* camera = m_scene.AddCamera(places[i], middle);
            choose->SetUp(camera);
            // The first place belongs to key 1, hence i + 1.
            keys->AddTrigger(choose, i + 1)->SetCondition(kZConditionTrue);
        }
    }

    CZFramework* m_framework;
    SampleScene m_scene;
};

}  // namespace

void BuildTouchScene(CZFramework* framework) {
    // The builder is gone after this statement, so nothing that it creates may keep a pointer to
    // it.
    TouchScene(framework).Build();
}
