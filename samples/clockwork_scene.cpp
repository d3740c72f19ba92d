// A scene run by formulas: a wall clock that shows the time of day, its pendulum, a lamp that is on while the
// pendulum is on the right, and a bird that comes out every ten seconds.
#include <algorithm>
#include <cmath>

#include "behavior/script_holders.h"
#include "behavior/state_sensors.h"
#include "core/noise.h"
#include "core/scalar.h"
#include "entity/composite_action.h"
#include "material/material.h"
#include "sample_scene.h"
#include "scene/full_ks.h"
#include "scene/lights.h"
#include "scene/pose_mixer.h"
#include "scene/shape.h"
#include "support/script_parser.h"

namespace {

// PaintWall uses this to turn texture coordinates into places on the wall, so the painted shadows
// stay behind their objects when the width changes.
constexpr float kWallWidth = 12;
constexpr float kDialDiameter = 2;
constexpr CZVector3 kDial{0, 0.75f, 0.42f};  // the centre, in front of the wall
constexpr float kRodLength = 2.05f;
constexpr CZVector3 kLamp{2.45f, 0.35f, 0.4f};
constexpr CZVector3 kHouse{-2.45f, 0.6f, 0.3f};

// ---- Pictures

// The darkness, from 0 to 1, of the shadow that a flat object casts on the wall. away returns the distance of
// a point from the object's outline, negative inside; it takes the distances from the object's centre.
template <class F>
float GetWallShade(const CZVector3& wallPoint, const CZVector3& middle, const F& away) {
    constexpr float kSoftness = 0.09f;
    // Follows the light from the middle of the object to the wall: the shadow moves sideways in
    // proportion to the object's distance, middle.z, so at 0.4 it is shifted twice as far as at
    // 0.2. The sun's direction must have a z other than 0.
    const float x = wallPoint.x - middle.x + middle.z * kSunDirection.x / kSunDirection.z;
    const float y = wallPoint.y - middle.y + middle.z * kSunDirection.y / kSunDirection.z;
    // Falls from 1 at 0.09 inside the outline to 0 at 0.09 outside, and the next line rounds off
    // both ends of the ramp. On the outline the ramp is 0.5 and stays 0.5; at 0.045 outside, 0.25
    // becomes about 0.16.
    const float edge =
        std::clamp((kSoftness - away(std::fabs(x), std::fabs(y))) / (2 * kSoftness), 0.0f, 1.0f);
    return edge * edge * (3 - 2 * edge);
}

// Striped wallpaper with the shadows of the objects in front of it.
CZColor PaintWall(float u, float v) {
    const CZVector3 point{(u - 0.5f) * kWallWidth, (0.5f - v) * kWallWidth, 0};
    // The larger of the two distances counts, so the outline keeps square corners. With a width of
    // 1.3, the side lies at x = 0.65.
    const auto box = [](float width, float height) {
        return [=](float x, float y) { return std::max(x - width / 2, y - height / 2); };
    };
    // The radius of the clock's frame: (2 + 0.36) / 2 = 1.18, with the 0.36 from AddClock.
    const auto dial = [](float x, float y) { return std::hypot(x, y) - 1.18f; };
    // Takes the darkest shadow instead of adding them up, so overlapping shadows don't get darker
    // than one. The places and sizes repeat those of the shapes built below and have to be changed
    // with them.
    const float shade = std::max({GetWallShade(point, {kDial.x, kDial.y, 0.2f}, dial),
                                  GetWallShade(point, {0, -0.85f, 0.1f}, box(1.3f, 2.1f)),
                                  GetWallShade(point, {0, -1.96f, 0.2f}, box(1.5f, 0.12f)),
                                  GetWallShade(point, {kHouse.x, kHouse.y, 0.2f}, box(1, 1.1f)),
                                  GetWallShade(point, {kLamp.x, kLamp.y, 0.4f}, box(0.3f, 0.3f)),
                                  GetWallShade(point, {kLamp.x, kLamp.y - 0.35f, 0.1f}, box(0.3f, 0.4f))});
    // fmod keeps the sign of its first argument, so 100 is added to make it positive across the
    // wall, from -6 to 6. Stripes are 0.4 wide: x = 0.2 is in a dark one, x = 0.6 in a light one.
    const bool isDark = std::fmod(point.x + 100, 0.8f) < 0.4f;
    const float light =
        (isDark ? 0.95f : 1) * (1 - 0.35f * shade) * (1 + 0.01f * ZFractalNoise2(u * 300, v * 300, 2));
    return {0.72f * light, 0.80f * light, 0.76f * light};
}

// A dial with marks for minutes and hours, and a double mark at the top.
CZColor PaintDial(float u, float v) {
    const float x = (u - 0.5f) * 2, y = (0.5f - v) * 2, away = std::hypot(x, y);
    // The arguments of atan2 are swapped to measure from the top instead of from the right. The
    // added whole turn keeps the value positive and doesn't move the marks, as their counts are
    // whole: the right side gives 1.25, and 1.25 * 12 = 15 lies exactly on a mark.
    const float turn = std::atan2(x, y) / 6.2831853f + 1;  // 0 at the top, clockwise
    const auto isStroke = [&](float count, float inner, float halfWidth) {
        // The angle to the nearest mark, in radians. Multiplied by the radius through its sine, it
        // becomes the distance from the mark's centre line, so a stroke is equally wide along its
        // length. At turn 1.26 and radius 0.8, the nearest hour mark is 0.05 away, more than
        // 0.022, so nothing is drawn.
        const float place = turn * count, off = (place - std::round(place)) / count * 6.2831853f;
        return away > inner && away < 0.92f && std::fabs(away * std::sin(off)) < halfWidth;
    };
    const bool isTop = y > 0.7f && y < 0.92f && std::fabs(std::fabs(x) - 0.045f) < 0.022f;
    // Clears a strip around the top, so that the ordinary hour mark doesn't fill the gap between
    // the two bars, which run from 0.023 to 0.067 on either side.
    const bool isInTop = y > 0 && std::fabs(x) < 0.08f;
    if (isTop || (!isInTop && (isStroke(60, 0.87f, 0.007f) || isStroke(12, 0.76f, 0.022f))))
        return {0.12f, 0.12f, 0.14f};
    return {0.97f, 0.95f, 0.88f};
}

class ClockworkScene {
public:
    explicit ClockworkScene(CZFramework* framework) : m_framework(framework), m_scene(framework) {}

    void Build() {
        m_scene.SetLongClock();
        // The picture is written before the material that names it is made; AddClock does the same
        // with the dial.
        SaveTexture("wall.jpg", 1024, PaintWall);
        FaceViewer(m_scene.AddShape("Wall", m_scene.AddCylinder(kWallWidth, 0.02f),
                                    m_scene.AddMaterial({1, 1, 1}, 1, "wall.jpg"), {0, 0, 0}));
        // The clock has to come first, because it makes the wood, brass and black materials that
        // the other parts use. The pendulum is built before the lamp, whose sensor watches the
        // returned weight.
        AddClock();
        AddLamp(AddPendulum());
        AddBird();
        m_scene.AddLights();
        m_scene.AddCamera({0.9f, 0.7f, 8.6f}, {0, 0, 0});
    }

private:
    // Turns the upper side of a shape towards the viewer.
    static void FaceViewer(CZShape* shape) {
        // The shape's second axis is turned to the scene's z, out of the wall. The third is the
        // cross product of the first two, (1, 0, 0) x (0, 0, 1) = (0, -1, 0), so the shape isn't
        // mirrored.
        shape->GetKS()->SetOrientation(CZOrientation::FromAxes(SampleScene::ToWorld({1, 0, 0}),
                                                               SampleScene::ToWorld({0, 0, 1}),
                                                               SampleScene::ToWorld({0, -1, 0})));
    }
    // Turns a shape clockwise, as seen by the viewer, by an angle in degrees.
    static void TurnBy(CZShape* shape, float angle) {
        CZFullKS* place = shape->GetKS();
        const CZOrientation turn = CZOrientation::FromAngles({0, angle * kZPi / 180, 0});
        // Adds the turn to the present orientation instead of replacing it. The axis is the
        // world's y, which points away from the viewer; that is why a positive angle looks
        // clockwise, here and in the formulas.
        place->SetOrientation(turn * place->GetOrientation());
    }
    CZShape* AddDisc(const char* name, float diameter, float height, CZMaterial* material,
                     const CZVector3& place) {
        CZShape* disc = m_scene.AddShape(name, m_scene.AddCylinder(diameter, height), material, place);
        FaceViewer(disc);
        return disc;
    }

    // ---- Formulas

    CZScriptMap* AddFormula(const char* text, const ScriptNames& names = {}) {
        auto* map = m_scene.AddGeometry<CZScriptMap>(kZClassScriptMap);
        // The names connect identifiers in the text with parameters of entities, so a formula can
        // read, for example, the position of another object.
        map->SetTree(ParseScript(text, names));
        return map;
    }
    // Lets a formula compute one channel of the object's pose, in the axes of the world and in degrees.
    void MoveBy(const CZObject* object, int channel, const char* formula, const ScriptNames& names = {}) {
        auto* relation = m_scene.MakeProcessor<CZCustomRelation>();
        // The formula's value goes to the object's pose mixer rather than straight into its state.
        // Only the orientation channel is given in degrees; positions have no unit. The relation
        // is set up before it is added to the framework.
        relation->SetUp(AddFormula(formula, names),
                        m_framework->GetPoseMixer(object->GetKS(), relation->GetPriority(), true), channel,
                        channel == kZMixOrientation ? kZUnitDegrees : kZUnitNone);
        m_framework->AddProcessor(relation, true);
    }
    CZCustomAction* AddSetter(const char* formula, CZIOEntity* entity, int paramId) {
        auto* action = m_scene.AddAction<CZCustomAction>();
        // The formula is computed when the action runs, not here, so a setter with clockTime()
        // stores the moment of the event.
        action->SetUp(AddFormula(formula), entity, paramId, 0, kZUnitNone);
        return action;
    }
    // A small ball that a formula turns. The parts that turn with it are attached to it.
    CZShape* AddAxle(const char* name, const CZVector3& place, float radius, CZMaterial* material,
                     const char* formula, const ScriptNames& names = {}) {
        CZShape* axle = m_scene.AddShape(name, m_scene.AddBall(radius, 24), material, place);
        axle->GetKS()->SetOrientation({});
        MoveBy(axle, kZMixOrientation, formula, names);
        return axle;
    }

    // ---- The clock

    void AddClock() {
        m_wood = m_scene.AddMaterial({0.36f, 0.2f, 0.1f}, 0.5f);
        m_brass = m_scene.AddMaterial({0.85f, 0.65f, 0.25f}, 0.15f);
        m_black = m_scene.AddMaterial({0.1f, 0.1f, 0.12f}, 0.4f);
        // The frame reaches from 0.01 to 0.39 in front of the wall and the dial from 0.375 to
        // 0.405, so the dial stands out a little and kDial, at 0.42, lies in front of both.
        AddDisc("Frame", kDialDiameter + 0.36f, 0.38f, m_wood, {kDial.x, kDial.y, 0.2f});
        SaveTexture("dial.jpg", 512, PaintDial);
        AddDisc("Dial", kDialDiameter, 0.03f, m_scene.AddMaterial({1, 1, 1}, 0.9f, "dial.jpg"),
                {kDial.x, kDial.y, 0.39f});

        CZMaterial* red = m_scene.AddMaterial({0.75f, 0.1f, 0.08f}, 0.4f);
        // The hour hand moves on with the minutes: at 3:30 it is at 90 + 15 = 105 degrees. The
        // minute hand likewise moves on with the seconds, by 3 degrees in half a minute.
        AddHand("Hour hand", 0.55f, 0.09f, 0.02f, m_black,
                "makeOrientation(0, hours() * 30 + minutes() * 0.5, 0)");
        AddHand("Minute hand", 0.82f, 0.06f, 0.05f, m_black,
                "makeOrientation(0, minutes() * 6 + seconds() * 0.1, 0)");
        AddHand("Second hand", 0.86f, 0.022f, 0.08f, red, "makeOrientation(0, seconds() * 6, 0)");
    }

    void AddHand(const char* name, float length, float width, float height, CZMaterial* material,
                 const char* formula) {
        constexpr float kTail = 0.15f;
        // Each hand has its own distance from the dial: 0.02, 0.05 and 0.08. The hands are 0.015
        // thick, so they pass over each other without touching.
        const CZVector3 axlePlace = kDial + CZVector3(0, 0, height);
        const CZShape* axle = AddAxle("Axle", axlePlace, 0.05f, material, formula);
        // The hand is made pointing straight up, which is angle 0 in the formulas. Its centre is
        // moved up so that only the tail lies below the axle: a length of 0.55 gives a box of 0.7
        // from -0.15 to 0.55.
        m_scene.Follow(m_scene.AddShape(name, m_scene.AddBox({width, length + kTail, 0.015f}), material,
                                        axlePlace + CZVector3(0, (length - kTail) / 2, 0)),
                       axle);
    }

    // Returns the weight at the lower end.
    CZShape* AddPendulum() {
        m_scene.AddShape("Case", m_scene.AddBox({1.3f, 2.1f, 0.08f}), m_wood, {0, -0.85f, 0.05f});
        m_scene.AddShape("Case floor", m_scene.AddBox({1.5f, 0.12f, 0.4f}), m_wood, {0, -1.96f, 0.2f});
        const CZVector3 pivot{0, 0.35f, 0.2f};
        // One full swing takes two seconds and goes 11 degrees to each side. The weight then moves
        // 2.05 * sin(11 degrees) = 0.39 sideways and, with its radius of 0.21, stays within the
        // case, which is 0.65 wide on each side. A longer rod or a wider angle needs a wider case.
        const CZShape* axle = AddAxle("Pivot", pivot, 0.03f, m_brass,
                                      "makeOrientation(0, sin(clockTime() * 3.1415927) * 11, 0)");
        m_scene.Follow(m_scene.AddShape("Rod", m_scene.AddBox({0.04f, kRodLength, 0.02f}), m_brass,
                                        pivot - CZVector3(0, kRodLength / 2, 0)),
                       axle);
        CZShape* weight = AddDisc("Weight", 0.42f, 0.09f, m_brass, pivot - CZVector3(0, kRodLength, 0));
        m_scene.Follow(weight, axle);
        return weight;
    }

    // ---- The lamp

    void AddLamp(const CZShape* weight) {
        m_scene.AddShape("Bracket", m_scene.AddBox({0.3f, 0.4f, 0.1f}), m_brass,
                         {kLamp.x, kLamp.y - 0.35f, 0.06f});
        m_scene.AddShape("Arm", m_scene.AddBox({0.07f, 0.07f, 0.4f}), m_brass,
                         {kLamp.x, kLamp.y - 0.4f, 0.25f});
        m_scene.AddShape("Socket", m_scene.AddCylinder(0.2f, 0.2f), m_brass,
                         {kLamp.x, kLamp.y - 0.33f, kLamp.z});
        // This is the colour that the sensor sets when the lamp goes out. With the light switched
        // off below as well, the lamp starts in a consistent state before the first event.
        CZMaterial* glass = m_scene.AddMaterial({0.5f, 0.45f, 0.3f}, 0.2f);
        m_scene.AddShape("Bulb", m_scene.AddBall(0.24f), glass, kLamp);
        auto* light = m_scene.AddPointing<CZPointLight>("Bulb light", kZClassPointLight,
                                                        kLamp + CZVector3(0, 0.1f, 0.5f), kLamp);
        light->SetIntensity(1.5f);
        light->SetParamLong(kZParamPointLightAttenuation, 0, kZAttenuationLinear);
        light->SetParamFloat(kZParamPointLightRange, 0, 3);
        light->SetParamBool(kZParamLightOn, false);

        auto* sensor = m_scene.AddSensor<CZCustomSensor>();
        // The pendulum hangs at x = 0, so the sign of the weight's x tells the side. If the clock
        // is moved sideways, the 0 has to move with it.
        sensor->SetUp(AddFormula("x > 0", {{"x", {weight->GetKS(), kZParamKSPositionX}}}));
        const struct {
            int event;
            const char *light, *color;
        } sides[] = {{0, "true", "[1.0, 0.93, 0.6]"}, {1, "false", "[0.5, 0.45, 0.3]"}};
        // Each event changes both the light and the glass, so the bulb never glows without giving
        // light: event 0 switches both on, event 1 both off.
        for (const auto& side : sides) {
            sensor->AddTrigger(AddSetter(side.light, light, kZParamLightOn), side.event);
            sensor->AddTrigger(AddSetter(side.color, glass, kZParamMaterialColor), side.event);
        }
    }

    // ---- The bird

    void AddBird() {
        CZMaterial* roof = m_scene.AddMaterial({0.62f, 0.13f, 0.1f}, 0.5f);
        CZShape* house = m_scene.AddShape("House", m_scene.AddBox({1, 1.1f, 0.5f}), m_wood, kHouse);
        // The two halves of the roof mirror each other. Turned by 45 degrees, a board reaches 0.45
        // * cos(45 degrees) = 0.32 to each side of its centre at 0.33, so the two nearly meet in
        // the middle.
        for (const float side : {-1.0f, 1.0f}) {
            CZShape* slope = m_scene.AddShape("Roof", m_scene.AddBox({0.9f, 0.08f, 0.8f}), roof,
                                              kHouse + CZVector3(side * 0.33f, 0.79f, 0.05f));
            TurnBy(slope, side * 45);
        }
        // A square standing on its corner, centred on the upper edge of the house: the lower half
        // is hidden inside, and the upper half fills the triangle under the roof. It is 0.02 less
        // deep than the house, so their front faces don't coincide.
        CZShape* gable = m_scene.AddShape("Gable", m_scene.AddBox({0.7f, 0.7f, 0.48f}), m_wood,
                                          kHouse + CZVector3(0, 0.55f, 0));
        TurnBy(gable, 45);
        AddDisc("Door", 0.5f, 0.02f, m_black, kHouse + CZVector3(0, 0.12f, 0.25f));

        // The times of the last call of the bird and of the last ring of the bell, in the scene's time.
        const int called = house->AddCustomParam("called", kZParamTypeFloat);
        const int rung = house->AddCustomParam("rung", kZParamTypeFloat);
        // A time long past keeps both at rest from the start: the bird's clamped time is already
        // 2, where the sine is 0, and the bell's swing is multiplied by exp(-100) or less.
        for (const int id : {called, rung}) house->SetParamFloat(id, 0, -100);

        // The bird comes out for two seconds.
        CZMaterial* yellow = m_scene.AddMaterial({0.95f, 0.75f, 0.1f}, 0.4f);
        // Deep enough to hide the bird: the tip of its beak ends 0.22 in front of the middle of
        // the house, whose front wall is at 0.25.
        const CZVector3 inside = kHouse + CZVector3(0, 0.12f, -0.1f);
        CZShape* bird = m_scene.AddShape("Bird", m_scene.AddBall(0.19f, 32), yellow, inside);
        // The pose mixer works in the axes of the world, so the place is converted before it is
        // written into the formula. There, y gets smaller towards the viewer.
        const CZVector3 place = SampleScene::ToWorld(inside);
        char formula[200];
        snprintf(formula, sizeof formula,
                 "[%g, %g - 0.7 * sin(min(max(clockTime() - called, 0), 2) * 1.5707963), %g]",
                 double(place.x), double(place.y), double(place.z));
        // The time since the call is held between 0 and 2 seconds, so the sine rises to 1 after
        // one second, with the bird 0.7 in front of its place, and returns to 0. After that the
        // bird rests until a new call.
        MoveBy(bird, kZMixPosition, formula, {{"called", {house, called}}});
        m_scene.Follow(m_scene.AddShape("Beak", m_scene.AddBox({0.06f, 0.05f, 0.2f}), roof,
                                        inside + CZVector3(0, 0, 0.22f)),
                       bird);

        // The bell below the house swings less and less.
        const CZVector3 hook = kHouse - CZVector3(0, 0.58f, 0);
        // The swing starts at no more than 35 degrees and shrinks by the factor e each second: to
        // at most 13 degrees after one second and 2 after three. One swing to and fro takes 6.28 /
        // 12 = 0.52 seconds.
        const CZShape* axle =
            AddAxle("Bell hook", hook, 0.04f, m_brass,
                    "makeOrientation(0, sin((clockTime() - rung) * 12) * exp(rung - clockTime()) * 35, 0)",
                    {{"rung", {house, rung}}});
        m_scene.Follow(
            m_scene.AddShape("Bell", m_scene.AddCylinder(0.3f, 0.3f), m_brass, hook - CZVector3(0, 0.3f, 0)),
            axle);

        auto* call = m_scene.AddAction<CZCompositeAction>();
        // The two actions move nothing themselves. They only store the time, and the formulas of
        // the bird and the bell, which read it, start over. The bell rings half a second after the
        // call, when the bird is about 0.5 of its 0.7 out.
        call->AddSubAction(AddSetter("clockTime()", house, called), 0);
        call->AddSubAction(AddSetter("clockTime()", house, rung), 0.5f);
        auto* pulse = m_scene.AddSensor<CZTimePulseSensor>();
        pulse->SetUp();
        // The pulses go on for 86,400 seconds, a whole day.
        pulse->SetEnd(24 * 60 * 60);
        pulse->AddTrigger(call, 0);
    }

    CZFramework* m_framework;
    SampleScene m_scene;
    // These three stay null until AddClock has run.
    CZMaterial* m_wood = nullptr;
    CZMaterial* m_brass = nullptr;
    CZMaterial* m_black = nullptr;
};

}  // namespace

void BuildClockworkScene(CZFramework* framework) {
    // The builder exists only during this statement, so nothing that it puts into the scene may
    // refer back to it.
    ClockworkScene(framework).Build();
}
