/*
 * Turns short calls from the sample scenes into entities of the framework: meshes, materials,
 * poses, objects, lights, cameras, input and constraints. Callers use coordinates with y up;
 * MakeTurnedPlace converts positions to the axes of the world and multiplies them by m_scale,
 * while mesh sizes are only multiplied. Once an entity is set up, it is marked as loaded and
 * registered with the framework, for objects, data maps, sensors and actions by an overload of
 * Place. Sensors and actions share one behavior. Textures are painted pixel by pixel into files,
 * which must be written before a material names them.
 */
#include "sample_scene.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <utility>

#include "behavior/input_sensors.h"
#include "behavior/manip_camera_action.h"
#include "core/noise.h"
#include "entity/action.h"
#include "entity/behavior.h"
#include "entity/clock.h"
#include "entity/sensor.h"
#include "geometry/mesh_primitives.h"
#include "image/image_buffer.h"
#include "material/image.h"
#include "material/material.h"
#include "scene/camera.h"
#include "scene/composite_geometry.h"
#include "scene/composite_object.h"
#include "scene/drag_modes.h"
#include "scene/full_ks.h"
#include "scene/lights.h"
#include "scene/pose_cns.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/picture.h"

void SaveTexture(const char* name, int size, const CZPainter& paint) {
    CZBufferPtr pixels = ZAllocBuffer(size_t(size) * size_t(size) * 3);
    uint8_t* next = pixels.get();
    for (int row = 0; row < size; ++row) {
        for (int column = 0; column < size; ++column) {
            // Samples the centres of the pixels. Rows run down but v runs up, so with a size of
            // 512 the first row has v = 0.999.
            const float u = (float(column) + 0.5f) / float(size), v = 1 - (float(row) + 0.5f) / float(size);
            const CZColor color = paint(u, v);
            // Clamping comes first, since converting a float outside the range of a byte is
            // undefined. Adding 0.5 rounds to the nearest value: 0.5 becomes 128.
            for (int i = 0; i < 3; ++i) *next++ = uint8_t(std::clamp(color[i], 0.f, 1.f) * 255 + 0.5f);
        }
    }
    CZImageBuffer picture;
    picture.SetPixels(std::move(pixels), size, size, kZPixelRGB);
    CZBufferPtr file;
    int fileSize = 0;
    picture.EncodeJPEG(0, &file, &fileSize);
    std::ofstream(name, std::ios::binary).write(reinterpret_cast<const char*>(file.get()), fileSize);
}

CZColor PaintCrate(float u, float v) {
    constexpr float kFrame = 0.13f;
    constexpr float kPlanks = 5;
    const float edge = std::min({u, v, 1 - u, 1 - v});
    const bool isFrame = edge < kFrame;
    // In the corners, the nearer edge wins, so the boards of the frame meet along diagonals.
    const bool runsAcross = isFrame && std::min(v, 1 - v) < std::min(u, 1 - u);
    const float along = runsAcross ? u : v, across = runsAcross ? v : u;
    // The number selects the tone and the noise of a board, so each needs its own: 0 to 4 for the
    // planks inside, 20 and 21 for the left and right sides, 23 and 24 for the bottom and top. For
    // example, u = 0.5 inside the frame gives 0.37 / 0.74 * 5 = 2.5, which is plank 2.
    const float plank = isFrame ? 20 + std::floor(across * 2) + 3 * runsAcross
                                : std::floor((u - kFrame) / (1 - 2 * kFrame) * kPlanks);

    // Add long fibres and wavy growth rings, and a different tone for each board.
    const float fibres = ZFractalNoise2(across * 90 + plank * 17, along * 4 + plank * 5, 3);
    const float rings =
        std::sin(40 * (across + 0.06f * ZFractalNoise2(along * 3 + plank * 7, across * 5, 2)));
    const float tone = 0.86f + 0.07f * std::sin(plank * 2.4f) + 0.07f * fibres + 0.05f * rings;

    // Darken the gaps between the boards, and the planks along the frame.
    const float inPlank = isFrame ? 0.5f : (u - kFrame) / (1 - 2 * kFrame) * kPlanks - plank;
    // Rises from 0 at the joint to 1 within 4.5% of a plank. The frame has the constant 0.5 as its
    // position, so it gets no gaps.
    const float gap = std::min(1.f, std::min(inPlank, 1 - inPlank) / 0.045f);
    // Both sides are darkest where the frame meets the planks. The frame recovers within 0.006 but
    // the planks only within 0.035, which makes them look set back.
    const float recess =
        isFrame ? std::min(1.f, (kFrame - edge) / 0.006f) : std::min(1.f, (edge - kFrame) / 0.035f);
    const float light = tone * (0.45f + 0.55f * gap) * (0.6f + 0.4f * recess) * (isFrame ? 1.06f : 0.94f);
    return {0.86f * light, 0.61f * light, 0.36f * light};
}

// Follows the sunlight from the centre of the ball down to the floor at y = 0 and measures the
// distance from there. The shadow is treated as a circle, and floorPoint.y isn't used. With radius
// 1 and softness 0.2, the distances 0.8, 1 and 1.2 give 1, 0.5 and 0. The softness must be above
// 0, since it divides.
float GetShade(const CZVector3& floorPoint, const CZVector3& ball, float radius, float softness) {
    const float x = floorPoint.x - ball.x + ball.y * kSunDirection.x / kSunDirection.y;
    const float z = floorPoint.z - ball.z + ball.y * kSunDirection.z / kSunDirection.y;
    const float edge = std::clamp((radius + softness - std::hypot(x, z)) / (2 * softness), 0.0f, 1.0f);
    return edge * edge * (3 - 2 * edge);
}

// Stores a picture of a soft round shadow, which is transparent at its edge.
static void SaveShade(const char* name) {
    constexpr int kSize = 128;
    CZPicture picture(kSize, kSize);
    for (int y = 0; y < kSize; ++y) {
        for (int x = 0; x < kSize; ++x) {
            const float u = (float(x) + 0.5f) * 2 / kSize - 1, v = (float(y) + 0.5f) * 2 / kSize - 1;
            // Full up to a distance of 0.4 and gone at 0.9, before the border of the picture at 1,
            // so no straight edge shows.
            const float edge = std::clamp((0.9f - std::hypot(u, v)) / 0.5f, 0.0f, 1.0f);
            picture.Set(x, y, {20, 20, 20, int(100 * edge * edge * (3 - 2 * edge))});
        }
    }
    picture.SavePng(name);
}

// Later methods use both m_world and the framework's current world, so these must stay the same
// world while the scene is built.
SampleScene::SampleScene(CZFramework* framework, float scale)
    : m_framework(framework), m_world(framework->CreateWorld()), m_scale(scale) {}

// ---- Shapes and materials

void SampleScene::SetCreased(CZGeometry* mesh) {
    mesh->SetParamBool(kZParamMeshSmoothShading, true);
    mesh->SetParamBool(kZParamMeshUseCreaseAngle, true);
    // About 40 degrees. The sides of a 96-sided cylinder meet at 3.75 degrees and look round,
    // while the right angles of a box stay sharp.
    mesh->SetParamFloat(kZParamMeshCreaseAngle, 0, 0.7f);
}

CZGeometry* SampleScene::AddBall(float radius, int segments) {
    auto* ball = AddGeometry<CZMeshSphere>(kZClassMeshSphere);
    ball->SetParamFloat(kZParamSphereRadius, 0, radius * m_scale);
    ball->SetParamLong(kZParamSphereSegments, 0, segments);
    ball->SetParamLong(kZParamSphereBands, 0, segments * 3 / 4);
    return ball;
}

// The size is along the box's own axes. MakePlace turns these so that y points up; a caller that
// resets the orientation must swap y and z, as Workshop::AddBox does.
CZGeometry* SampleScene::AddBox(const CZVector3& size) {
    auto* box = AddGeometry<CZMeshCube>(kZClassMeshCube);
    box->SetParamFloat(kZParamCubeSizeX, 0, size.x * m_scale);
    box->SetParamFloat(kZParamCubeSizeY, 0, size.y * m_scale);
    box->SetParamFloat(kZParamCubeSizeZ, 0, size.z * m_scale);
    SetCreased(box);
    return box;
}

CZGeometry* SampleScene::AddCylinder(float diameter, float height) {
    auto* cylinder = AddGeometry<CZMeshCylinder>(kZClassMeshCylinder);
    cylinder->SetParamFloat(kZParamCylinderHeight, 0, height * m_scale);
    cylinder->SetParamFloat(kZParamCylinderDiameter, 0, diameter * m_scale);
    cylinder->SetParamLong(kZParamCylinderSegments, 0, 96);
    cylinder->SetParamBool(kZParamCylinderTopCap, true);
    SetCreased(cylinder);
    return cylinder;
}

CZMaterial* SampleScene::AddMaterial(const CZColor& color, float roughness, const char* textureFile) {
    auto* material = static_cast<CZMaterial*>(m_framework->CreateProperty(kZClassMaterial));
    material->MarkLoaded();
    material->SetDefaultFlag(false);
    material->SetActiveColor(color);
    material->SetRoughness(roughness);
    m_framework->AddPropertyToCurrentWorld(material);
    if (textureFile) {
        auto* image = AddGeometry<CZImage>(kZClassImage);
        image->SetImageFile(textureFile);
        // Loads the picture right away, so the file must already be there.
        image->EnsureLoaded();
        material->SetImageMap(image);
        material->GetPlacement().SetUVProjection(kZUVPlanar);
        material->GetPlacement().SetMipMapped(true);
    }
    return material;
}

CZMaterial* SampleScene::AddShadeMaterial() {
    // Every call writes the same picture again, so several objects can ask for a shade.
    SaveShade("shade.png");
    CZMaterial* material = AddMaterial({1, 1, 1}, 1, "shade.png");
    // Cartoons leave the picture out, and then nothing is left to show.
    material->GetPlacement().SetTextureMode(kZPictureReplaces);
    material->SetTransmission(1);
    material->SetOutlineWidth(0);
    return material;
}

// ---- Poses and objects

static CZOrientation ToWorld(const CZVector3& x, const CZVector3& y, const CZVector3& z) {
    return CZOrientation::FromAxes(SampleScene::ToWorld(x), SampleScene::ToWorld(y), SampleScene::ToWorld(z));
}

CZFullKS* SampleScene::MakePlace(const CZVector3& position, float angle) {
    const float c = std::cos(angle), s = std::sin(angle);
    // The leading colons are needed, since within the class the member ToWorld hides the function
    // above. A positive angle, in radians, turns counterclockwise seen from above: at a quarter
    // turn, x points to -z.
    return MakeTurnedPlace(position, ::ToWorld({c, 0, -s}, {0, 1, 0}, {s, 0, c}));
}

// Shapes may share a geometry, as the legs of the table do, since each gets a pose of its own. The
// material may be null.
CZShape* SampleScene::AddShape(const char* name, CZGeometry* geometry, CZMaterial* material,
                               const CZVector3& position, float angle) {
    auto* shape = static_cast<CZShape*>(m_framework->CreateObject(kZClassShape));
    shape->SetName(name);
    shape->SetKSAndGeometry(MakePlace(position, angle), geometry);
    shape->SetMaterial(material);
    // Its picture follows the first block of the stream, so the scene appears before it is complete.
    shape->SetStreamFlagRecursive(true);
    Place(shape);
    return shape;
}

CZCompositeObject* SampleScene::AddGroup(const char* name, const CZVector3& position) {
    auto* group = static_cast<CZCompositeObject*>(m_framework->CreateObject(kZClassCompositeObject));
    group->SetName(name);
    group->SetKSAndGeom(MakePlace(position), AddGeometry<CZCompositeGeom>(kZClassCompositeGeom));
    Place(group);
    return group;
}

void SampleScene::MoveInto(CZCompositeObject* group, CZObject* object) {
    // The object must still be a direct child of the world, as Place leaves it. Its pose isn't
    // tied to the group here; Workshop::AddPart does that.
    m_world->RemoveChildAt(m_world->IndexOfChild(object));
    group->AddChild(object);
}

void SampleScene::AddLights() {
    // GetShade uses the same direction, so painted shadows agree with this light.
    AddPointing<CZDirectionalLight>("Sun", kZClassDirectionalLight, kSunDirection * 8, {0, 0, 0});
    auto* fill = AddPointing<CZPointLight>("Lamp", kZClassPointLight, {-6, 5, 7}, {0, 0, 0});
    fill->SetIntensity(0.35f);
}

CZCamera* SampleScene::AddCamera(const CZVector3& position, const CZVector3& target) {
    auto* camera = AddPointing<CZCamera>("Camera", kZClassCamera, position, target);
    camera->SetOrthographic(false);
    camera->SetFieldOfView(0.64f);
    camera->SetNearDistance(0.5f * m_scale);
    camera->SetFarDistance(100 * m_scale);
    camera->SetBackgroundColor({0.62f, 0.72f, 0.80f});
    camera->SetViewMode(kZViewByMaterial);
    camera->SetAccumulationLevel(2);
    camera->SetFocusDistance((position - target).Length() * m_scale);  // the point about which the view turns
    // Only the first camera sets up the mouse. Otherwise each further one would add another
    // sensor, and a drag would start the same actions twice.
    if (!std::exchange(m_viewMoves, true)) LetUserMoveView();
    return camera;
}

void SampleScene::LetUserMoveView() {
    auto* turn = AddAction<CZManipCameraAction>();
    turn->SetUp(kZDragOrbit);
    turn->SetParamLong(kZParamManipOrbitMode, 0, kZTrackballLocalXOrWorldZ);
    auto* approach = AddAction<CZManipCameraAction>();
    approach->SetUp(kZDragZoom);
    auto* sensor = AddSensor<CZMouseSensor>();
    sensor->SetTarget(kZMouseScopeViewAfterPick, nullptr);
    // The left button stays free for the objects of a scene, such as the furniture that the room
    // lets the user drag.
    sensor->AddTrigger(turn, kZOnRightClick);
    sensor->AddTrigger(approach, kZOnMiddleClick);
}

// Converts only the position; the orientation must already be in the axes of the world.
CZFullKS* SampleScene::MakeTurnedPlace(const CZVector3& position, const CZOrientation& orientation) {
    auto* place = static_cast<CZFullKS*>(m_framework->CreateProperty(kZClassFullKS));
    place->MarkLoaded();
    place->SetPosition(ToWorld(position) * m_scale);
    place->SetOrientation(orientation);
    m_framework->AddPropertyToCurrentWorld(place);
    return place;
}

// The local z axis points away from the target, so a camera looks along -z. A position exactly
// above or below the target leaves no direction for right. That is why the top camera of the room
// stands at z 0.01: right becomes x, and up points almost to -z, the back of the room.
CZFullKS* SampleScene::MakePointingPlace(const CZVector3& position, const CZVector3& target) {
    CZVector3 back = position - target, right, up;
    back.Normalize();
    right.SetCross({0, 1, 0}, back);
    right.Normalize();
    up.SetCross(back, right);
    return MakeTurnedPlace(position, ::ToWorld(right, up, back));
}

// Objects are registered with the framework and also become children of the world, from where
// MoveInto can take them.
void SampleScene::Place(CZObject* object) {
    object->MarkLoaded();
    m_framework->AddObjectToCurrentWorld(object);
    m_world->AddChild(object);
}

void SampleScene::Place(CZDataMap* dataMap) {
    dataMap->MarkLoaded();
    m_framework->AddDataMapToWorld(dataMap, 0);
}

CZBehavior* SampleScene::GetBehavior() {
    // Created when the first sensor or action is placed, then shared by all later ones.
    if (!m_behavior) {
        m_behavior = m_framework->CreateBehavior();
        m_behavior->MarkLoaded();
        m_framework->AddBehaviorToCurrentWorld(m_behavior);
    }
    return m_behavior;
}

void SampleScene::Place(CZSensor* sensor) {
    sensor->MarkLoaded();
    m_framework->AddSensorToCurrentWorld(sensor);
    GetBehavior()->AddSensor(sensor);
}

void SampleScene::Place(CZAction* action) {
    action->MarkLoaded();
    m_framework->AddActionToCurrentWorld(action);
    GetBehavior()->AddAction(action);
}

// ---- Motion

void SampleScene::SetLongClock() {
    // In seconds, 86400, so that the end isn't reached in normal use.
    constexpr float kDay = 24 * 60 * 60;
    m_framework->GetClock()->SetEnd(kDay);
}

CZPoseCns* SampleScene::Follow(const CZObject* object, const CZObject* target) {
    return Follow(object, target->GetKS());
}

CZPoseCns* SampleScene::Follow(const CZObject* object, CZFullKS* target) {
    auto* constraint = MakeProcessor<CZPoseCns>();
    constraint->Attach(target, m_framework->GetPoseMixer(object->GetKS(), kZMixerPriorityNormal, true), true);
    // The object takes over position and orientation but keeps its own size.
    constraint->SetScaleEnabled(false);
    m_framework->AddProcessor(constraint, true);
    return constraint;
}
