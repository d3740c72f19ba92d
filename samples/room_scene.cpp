// A room with a table and a lamp, and a stream with a chair, which a page can add any number of times. The
// page addresses them by the numbers of their macro objects and by the names given here.
//
// Sizes are given in metres, but the scenes use centimetres, since pages read sizes as whole numbers.
#include <cmath>

#include "animation/bounding_cns.h"
#include "behavior/input_sensors.h"
#include "behavior/manip_object_action.h"
#include "behavior/page_actions.h"
#include "behavior/param_actions.h"
#include "behavior/script_holders.h"
#include "core/noise.h"
#include "entity/class_ids.h"
#include "entity/clock.h"
#include "geometry/geometry.h"
#include "material/material.h"
#include "sample_scene.h"
#include "scene/camera.h"
#include "scene/composite_object.h"
#include "scene/full_ks.h"
#include "scene/group_cns.h"
#include "scene/macro_object_info.h"
#include "scene/null_object.h"
#include "scene/pose_mixer.h"
#include "scene/selection_info.h"
#include "scene/shape.h"
#include "support/script_parser.h"
#include "webhost/web_integration_mgr.h"
#include "webhost/web_param.h"

namespace {

constexpr float kRoomWidth = 5.6f;
constexpr float kRoomDepth = 4.6f;
constexpr float kWallHeight = 2.3f;
constexpr float kChairSide = 0.44f;

// Floorboards.
CZColor PaintFloor(float u, float v) {
    constexpr float kBoards = 22;
    const float across = v * kBoards, board = std::floor(across);
    const float along = u + 0.37f * board, piece = std::floor(along * 2.5f);
    const float tone = 0.9f + 0.06f * std::sin(board * 2.4f + piece * 1.7f);
    const float fibres = 0.06f * ZFractalNoise2(across * 9, along * 12 + piece * 3, 3);
    const float toEdge = std::min(across - board, board + 1 - across);
    const float toEnd = std::min(along * 2.5f - piece, piece + 1 - along * 2.5f) * 9;
    const float gap = std::min(1.f, std::min(toEdge, toEnd) / 0.04f);
    const float light = (tone + fibres) * (0.65f + 0.35f * gap);
    return {0.80f * light, 0.66f * light, 0.50f * light};
}

// Woven threads.
CZColor PaintFabric(float u, float v) {
    constexpr float kThreads = 24;
    const float x = u * kThreads, y = v * kThreads;
    const bool isOver = (int(x) + int(y)) % 2 == 0;
    const float round = std::sin((isOver ? x - std::floor(x) : y - std::floor(y)) * 3.14159f);
    const float light = 0.72f + 0.22f * round + 0.05f * ZFractalNoise2(u * 60, v * 60, 2);
    return {0.92f * light, 0.88f * light, 0.80f * light};
}

// Builds objects of several parts that are placed as one.
class Workshop {
public:
    explicit Workshop(CZFramework* framework) : m_framework(framework), scene(framework, 100) {}

    CZCompositeObject* AddMacroObject(const char* name, const CZVector3& place) {
        CZCompositeObject* group = scene.AddGroup(name, place);
        group->GetKS()->SetOrientation(CZOrientation());  // the page's angles start from 0
        group->SetMacroObject(true);
        CZMacroObjectInfo* info = group->GetMacroObjectInfo();
        info->SetFlag(kZMOObstacle, true);
        info->SetFlag(kZMOSelectable, true);
        info->SetTranslationModes("Front/Back");
        return group;
    }
    // Shapes for parts, along the axes of the room.
    CZGeometry* AddBox(const CZVector3& size) { return scene.AddBox({size.x, size.z, size.y}); }
    CZGeometry* AddCylinder(float diameter, float height) {
        CZGeometry* cylinder = scene.AddCylinder(diameter, height);
        CZGeometryAccess access(cylinder, kZGeomReadPositions | kZGeomWritePositions);
        for (int i = 0; i < cylinder->GetVertexCount(); i++)
            cylinder->SetVertexPosition(i, SampleScene::ToWorld(cylinder->GetPosition(i)));
        cylinder->SetFrozen(true);
        return cylinder;
    }
    // Adds a part at a place in the room. From then on, it moves with its group. It isn't turned, so the page
    // can make the whole object wider, deeper or taller.
    CZShape* AddPart(CZCompositeObject* group, const char* name, CZGeometry* geometry, CZMaterial* material,
                     const CZVector3& place) {
        CZShape* part = scene.AddShape(name, geometry, material, place);
        part->GetKS()->SetOrientation(CZOrientation());
        scene.MoveInto(group, part);
        auto* tie = static_cast<CZGroupCns*>(m_framework->CreateProcessor(kZClassGroupCns));
        tie->Attach(group->GetKS(), m_framework->GetPoseMixer(part->GetKS(), kZMixerPriorityGroup, true),
                    true);
        tie->MarkLoaded();
        m_framework->AddProcessor(tie, true);
        return part;
    }
    // Adds a shadow on the floor. It isn't larger than the object, since it is measured with it.
    void AddShadeTo(CZCompositeObject* group, const CZVector3& place, const CZVector3& size) {
        CZShape* shade = AddPart(group, "Shade", AddBox({size.x, 0.001f, size.z}), scene.AddShadeMaterial(),
                                 {place.x, 0.004f, place.z});
        shade->SetFlag(kZObjectPickable, false);
        shade->SetFlag(kZObjectRenderFlag, false);  // it casts no shadow itself
    }
    // Keeps an object on the floor while the user drags it, however the page has turned and scaled it. The
    // page itself can place it anywhere.
    void KeepInRoom(CZCompositeObject* group, float width, float depth) {
        CZFullKS* place = group->GetKS();
        CZFullKS* bounds = AddBounds();

        // The size of the area that is left for the centre of the object.
        char formula[300];
        snprintf(formula, sizeof formula,
                 "[%g - abs(%g * x * cos(turn)) - abs(%g * y * sin(turn)), 1000,"
                 " %g - abs(%g * x * sin(turn)) - abs(%g * y * cos(turn))]",
                 double(kRoomWidth), double(width), double(depth), double(kRoomDepth), double(width),
                 double(depth));
        auto* map = scene.AddGeometry<CZScriptMap>(kZClassScriptMap);
        map->SetTree(ParseScript(formula, {{"x", {place, kZParamKSScaleX}},
                                           {"y", {place, kZParamKSScaleY}},
                                           {"turn", {place, kZParamKSOrientation, 0, kZComponentZ}}}));
        auto* relation = scene.MakeProcessor<CZCustomRelation>();
        relation->SetUp(map, m_framework->GetPoseMixer(bounds, relation->GetPriority(), true), kZMixScale,
                        kZUnitNone);
        m_framework->AddProcessor(relation, true);

        CZParamValue on, off;
        on.SetBool(true);
        off.SetBool(false);
        SetDuringDrags(KeepInside(place, bounds), kZParamProcessorActive, on, off);
    }
    // Does the same for chairs that a page adds with MergeAndConnect: each gets copies of the constraints of
    // an older object with its name. The pattern isn't a member of the world, since the path "Chair" must
    // lead to a real chair.
    void KeepChairsInRoom() {
        auto* pattern = static_cast<CZNullObject*>(m_framework->CreateObject(kZClassNullObject));
        pattern->SetName("Chair");
        pattern->SetFlag(kZObjectVisible, false);
        pattern->SetKS(scene.MakePlace({0, 0, 0}));
        pattern->GetKS()->SetOrientation(CZOrientation());
        pattern->MarkLoaded();
        m_framework->AddObjectToCurrentWorld(pattern);
        CZFullKS* bounds = AddBounds();
        KeepInside(pattern->GetKS(), bounds);

        // Chairs can be turned in any direction. When none is dragged, there are no walls for them.
        constexpr float kSpace = kChairSide * 1.4143f, kFar = 1000;
        CZParamValue room, everywhere;
        room.SetVector3({kRoomWidth - kSpace, kFar, kRoomDepth - kSpace});
        everywhere.SetVector3({kFar, kFar, kFar});
        SetDuringDrags(bounds, kZParamKSScale, room, everywhere);
    }
    // Gives a parameter a name by which the page can address it.
    void Name(const char* name, CZEntity* entity, int paramId) {
        auto param = std::make_shared<CZWebParam>();
        param->Bind(entity, paramId, 0, kZUnitNone);
        param->SetName(name);
        CZWebIntegrationMgr::Get(m_framework)->AddWebParam(std::move(param));
    }

private:
    // Adds an invisible box. Its scale is its size in metres.
    CZFullKS* AddBounds() {
        CZShape* bounds = scene.AddShape("Bounds", scene.AddBox({1, 1, 1}), nullptr, {0, 0, 0});
        for (const EZObjectFlag flag : {kZObjectVisible, kZObjectPickable, kZObjectRayTraced})
            bounds->SetFlag(flag, false);
        return bounds->GetKS();
    }
    CZProcessor* KeepInside(CZFullKS* place, CZFullKS* bounds) {
        auto* keep = scene.MakeProcessor<CZBoundingBoxCns>();
        keep->Attach(place, bounds, m_framework->GetPoseMixer(place, kZMixerPriorityBounds, true));
        keep->SetParamBool(kZParamBoxCnsInside, true);
        keep->SetParamBool(kZParamBoxCnsUseShape, false);
        m_framework->AddProcessor(keep, true);
        return keep;
    }
    void SetDuringDrags(CZIOEntity* entity, int paramId, const CZParamValue& during,
                        const CZParamValue& otherwise) {
        auto* action = scene.AddAction<CZToggleParamAction>();
        action->SetValues(during, otherwise);
        action->SetTargetAndStop(entity, paramId, 0);
        dragActions.push_back(action);
    }

    CZFramework* m_framework;

public:
    SampleScene scene;
    std::vector<CZAction*> dragActions;  // run while the user drags something
};

void AddTable(Workshop& shop) {
    constexpr float kWidth = 1.8f, kDepth = 0.9f, kHeight = 0.75f, kTop = 0.05f, kLeg = 0.07f;
    SampleScene& scene = shop.scene;
    CZMaterial* wood = scene.AddMaterial({0.50f, 0.30f, 0.16f}, 0.5f);
    CZCompositeObject* table = shop.AddMacroObject("Table", {0, 0, 0});
    shop.AddPart(table, "Top", shop.AddBox({kWidth, kTop, kDepth}), wood, {0, kHeight - kTop / 2, 0});
    CZGeometry* leg = shop.AddBox({kLeg, kHeight - kTop, kLeg});
    for (const float x : {-1, 1})
        for (const float z : {-1, 1})
            shop.AddPart(table, "Leg", leg, wood,
                         {x * (kWidth / 2 - 0.08f), (kHeight - kTop) / 2, z * (kDepth / 2 - 0.08f)});
    shop.AddShadeTo(table, {0, 0, 0}, {kWidth, 0, kDepth});
    shop.KeepInRoom(table, kWidth, kDepth);
}

// Adds the lamp. A click on it calls a function of the page.
void AddLamp(Workshop& shop) {
    constexpr CZVector3 kPlace{-1.9f, 0, -1.4f};
    constexpr float kHeight = 1.45f;
    SampleScene& scene = shop.scene;
    CZMaterial* iron = scene.AddMaterial({0.16f, 0.16f, 0.18f}, 0.4f);
    CZMaterial* paper = scene.AddMaterial({1, 0.90f, 0.68f}, 1);
    paper->SetLuminosity(0.55f);
    CZCompositeObject* lamp = shop.AddMacroObject("Lamp", kPlace);
    shop.AddPart(lamp, "Foot", shop.AddCylinder(0.34f, 0.03f), iron, kPlace + CZVector3(0, 0.015f, 0));
    shop.AddPart(lamp, "Pole", shop.AddCylinder(0.03f, kHeight), iron, kPlace + CZVector3(0, kHeight / 2, 0));
    shop.AddPart(lamp, "Globe", scene.AddBall(0.22f), paper, kPlace + CZVector3(0, kHeight + 0.15f, 0));
    shop.AddShadeTo(lamp, kPlace, {0.44f, 0, 0.44f});
    shop.KeepInRoom(lamp, 0.44f, 0.44f);

    auto* call = scene.AddAction<CZHyperlinkAction>();
    call->SetParamString(kZParamHyperlinkText, 0, "LampClicked()");
    call->SetParamBool(kZParamHyperlinkFunction, true);
    auto* sensor = scene.AddSensor<CZMouseSensor>();
    sensor->SetTarget(kZMouseScopeTarget, lamp);
    sensor->AddTrigger(call, kZOnLeftClick);
}

void AddRoom(SampleScene& scene) {
    constexpr float kWall = 0.1f;
    SaveTexture("floor.jpg", 512, PaintFloor);
    CZMaterial* plaster = scene.AddMaterial({0.86f, 0.87f, 0.84f}, 1);
    const auto add = [&](const char* name, const CZVector3& size, CZMaterial* material,
                         const CZVector3& place) {
        scene.AddShape(name, scene.AddBox(size), material, place)->SetFlag(kZObjectPickable, false);
    };
    add("Floor", {kRoomWidth, kWall, kRoomDepth}, scene.AddMaterial({1, 1, 1}, 0.8f, "floor.jpg"),
        {0, -kWall / 2, 0});
    add("Back wall", {kRoomWidth, kWallHeight, kWall}, plaster,
        {0, kWallHeight / 2 - kWall, -(kRoomDepth + kWall) / 2});
    add("Side wall", {kWall, kWallHeight, kRoomDepth + kWall}, plaster,
        {-(kRoomWidth + kWall) / 2, kWallHeight / 2 - kWall, -kWall / 2});
}

// Lets the user drag the selected objects over the floor. They snap to the places that the page has defined.
void AddDragging(Workshop& shop, CZFramework* framework) {
    SampleScene& scene = shop.scene;
    framework->EnsureSelectionInfo();
    auto* drag = scene.AddAction<CZManipSelectionAction>();
    drag->Init(framework->GetSelectionInfo(), kZParamKSPosition);
    drag->SetParamLong(kZParamManipTranslationMode, 0, kZTranslateFrontBack);
    drag->SetParamBool(kZParamManipCollision, true);
    drag->SetParamBool(kZParamManipAlign, true);
    auto* sensor = scene.AddSensor<CZMouseSensor>();
    sensor->SetTarget(kZMouseScopeTarget, framework->GetSelectionInfo());
    sensor->AddTrigger(drag, kZOnLeftClick);
    for (CZAction* action : shop.dragActions) {
        CZActionTrigger* trigger = sensor->AddTrigger(action, kZOnLeftClick);
        trigger->SetCondition(kZConditionAny);
        trigger->SetMode(kZTriggerStartStop);
    }
}

}  // namespace

void BuildRoomScene(CZFramework* framework) {
    Workshop shop(framework);
    SampleScene& scene = shop.scene;
    scene.SetLongClock();
    framework->GetClock()->SetLooping(false);  // at its end, the page would reload the scene
    AddTable(shop);
    AddLamp(shop);
    shop.KeepChairsInRoom();
    AddRoom(scene);
    scene.AddLights();
    scene.AddCamera({2.6f, 2.9f, 5.4f}, {-0.1f, 0.55f, -0.1f});
    scene.AddCamera({0, 8, 0.01f}, {0, 0, 0})->SetName("Top");
    AddDragging(shop, framework);
}

// The chair has no lights and no camera, since the room has them.
void BuildChairScene(CZFramework* framework) {
    constexpr float kSide = kChairSide, kSeatHeight = 0.45f, kBackHeight = 0.92f, kLeg = 0.04f;
    constexpr float kEdge = kSide / 2 - kLeg / 2;
    Workshop shop(framework);
    SampleScene& scene = shop.scene;
    SaveTexture("fabric.jpg", 256, PaintFabric);
    CZMaterial* paint = scene.AddMaterial({0.82f, 0.30f, 0.16f}, 0.4f);
    CZMaterial* fabric = scene.AddMaterial({1, 1, 1}, 1, "fabric.jpg");

    // The chair faces the back of the room.
    CZCompositeObject* chair = shop.AddMacroObject("Chair", {0, 0, 0});
    const auto add = [&](const char* name, const CZVector3& size, CZMaterial* material,
                         const CZVector3& place) {
        shop.AddPart(chair, name, shop.AddBox(size), material, place);
    };
    for (const float x : {-kEdge, kEdge}) {
        add("Leg", {kLeg, kSeatHeight, kLeg}, paint, {x, kSeatHeight / 2, -kEdge});
        add("Post", {kLeg, kBackHeight, kLeg}, paint, {x, kBackHeight / 2, kEdge});
    }
    add("Frame", {kSide - 0.02f, 0.05f, kSide - 0.02f}, paint, {0, kSeatHeight - 0.03f, 0});
    add("Seat", {kSide - 2 * kLeg, 0.05f, kSide - 0.02f}, fabric, {0, kSeatHeight + 0.015f, 0});
    add("Back", {kSide - 2 * kLeg, 0.26f, 0.025f}, paint, {0, kBackHeight - 0.15f, kEdge});
    shop.AddShadeTo(chair, {0, 0, 0}, {kSide, 0, kSide});

    shop.Name("Color", paint, kZParamMaterialColor);
    shop.Name("Item_Seat", fabric, kZParamMaterialColor);
}
