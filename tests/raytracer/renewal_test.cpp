// After any changes, an updated picture equals the one that a new ray tracer renders.
#include <gtest/gtest.h>
#include <random>
#include <string>

#include "material/image.h"
#include "raytracer/rt_scene.h"

namespace {

// Two boxes, a luminous quad, a mirror and two panes of glass one behind the other, on a floor in the sun.
struct Room : RTScene {
    // The members below are set up before this body runs, so the floor is added after all the
    // other shapes.
    Room() : RTScene(72, 56) {
        // With one worker, each pass needs several launches, so a render can stop in the middle of a pass.
        framework->GetThreadingSettings()->workerThreads = 1;
        AddQuad({0, 0, 0}, 70, 54, {0.7f, 0.7f, 0.6f});
        LookFrom({20, -50, 50}, {0, 0, 4});
        TurnSun(sun, 1);
        CZMaterial* silver = mirror->GetMaterial();
        silver->SetRoughness(0);
        silver->SetReflectionLevel(1);
        CZOrientation upright;
        // The mirror faces the side where the camera stands, and a little upwards.
        upright.PointAxisAt(2, {0.2f, -1, 0.3f});
        mirror->GetKS()->SetOrientation(upright);
        for (CZShape* pane : panes) pane->GetMaterial()->SetTransmission(0.9f);
        quad->GetMaterial()->SetImageMap(MakeImage("fields", {{1, 1, 1}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}}));
        // The change of texture coordinates writes them for each vertex, so the surface has to use
        // those.
        static_cast<CZMeshSurface*>(quad->GetGeometry())->SetUVMode(kZUVPerVertex);
    }

    CZDirectionalLight* sun = AddSun(20);
    CZShape* box = AddBox({-20, -10, 2}, {10, 10, 10}, {1, 0.3f, 0.2f});
    CZShape* cube = AddBox({5, -15, 1}, {6, 6, 6}, {0.3f, 0.8f, 0.2f});
    CZShape* quad = AddShining({20, 0, 5}, 8, 8, {0.2f, 0.3f, 1});
    CZShape* mirror = AddQuad({0, 18, 8}, 50, 20, {0.9f, 0.9f, 0.9f});
    CZShape* panes[2] = {AddQuad({12, -10, 14}, 20, 20, {0.9f, 1, 0.9f}),
                         AddQuad({12, -12, 18}, 20, 20, {0.9f, 1, 1})};
};

// One kind of edit. The name goes into the story that a failed check prints. The function is a
// plain pointer, so the lambdas in the table can't capture anything and get all they need from the
// room and x.
struct Change {
    const char* name;
    void (*make)(Room& room, float x);  // x is between 0 and 1
};

void SetOption(Room& room, int parameter, int value) {
    room.world->SetParamLong(parameter, 0, value);
}

// Entries are drawn by index, so adding, removing or moving one changes which edits the fixed seed
// produces. Each must work in any state that the others leave behind, and more than once in the
// same room.
const Change kChanges[] = {
    {"a box moves",
     [](Room& room, float x) {
         room.box->GetKS()->SetPosition({x * 20 - 20, -10, 2});
     }},
    {"a box comes or goes",
     [](Room& room, float) { room.box->SetFlag(kZObjectVisible, !room.box->HasFlag(kZObjectVisible)); }},
    {"a cube comes or goes",
     [](Room& room, float) { room.cube->SetFlag(kZObjectVisible, !room.cube->HasFlag(kZObjectVisible)); }},
    {"a pane comes or goes",
     [](Room& room, float) {
         // Entries that toggle a flag ignore x. Drawn twice before a check, they cancel out.
         room.panes[0]->SetFlag(kZObjectVisible, !room.panes[0]->HasFlag(kZObjectVisible));
     }},
    {"a new box",
     [](Room& room, float x) {
         // Nothing takes these boxes away again, so they pile up during a run.
         room.AddBox({x * 30 - 15, 5 - x, 1 + x}, {4, 4, 9}, {x, 0.5f, 0.9f});
     }},
    {"a mesh is edited",
     [](Room& room, float x) {
         auto* mesh = static_cast<CZMeshSurface*>(room.quad->GetGeometry());
         // Announces that positions will be written, and has to stay alive during the loop.
         CZGeometryAccess access(mesh, kZGeomWritePositions);
         for (int i = 0; i < mesh->GetVertexCount(); i++)
             mesh->SetVertexPosition(i, mesh->GetPosition(i) * (0.7f + x));
     }},
    {"edges are shaded smoothly or not",
     [](Room& room, float x) {
         auto* mesh = static_cast<CZMeshSurface*>(room.box->GetGeometry());
         mesh->SetNormalMode(x < 0.5f ? kZNormalsFaceted : kZNormalsSmooth);
     }},
    {"other texture coordinates",
     [](Room& room, float x) {
         auto* mesh = static_cast<CZMeshSurface*>(room.quad->GetGeometry());
         CZGeometryAccess access(mesh, kZGeomWriteUVs);
         // The four corners keep their distance of 1 and move together: with x = 0.25, vertex 3
         // gets 1.25, 1.25.
         for (int i = 0; i < 4; i++) mesh->SetVertexUV(i, {x + float(i % 2), x + float(i / 2)});
     }},
    {"another side",
     [](Room& room, float x) {
         // One x picks both settings, and all four pairs can occur: 0.25 gives neither, 0.35 only
         // the single side, 0.65 only the flip and 0.75 both.
         room.panes[1]->GetKS()->SetScale({x < 0.5f ? 1.0f : -1.0f, 1, 1});
         room.panes[1]->GetGeometry()->SetParamBool(kZParamSurfaceSingleSided, int(x * 10) % 2);
     }},
    {"another colour",
     [](Room& room, float x) {
         room.cube->GetMaterial()->SetActiveColor({x, 0.5f, 1 - x});
     }},
    {"another colour of the box",
     [](Room& room, float x) {
         room.box->GetMaterial()->SetActiveColor({1 - x, x, 0.2f});
     }},
    {"another light", [](Room& room, float x) { room.quad->GetMaterial()->SetLuminosity(x); }},
    {"glass or not",
     [](Room& room, float x) { room.cube->GetMaterial()->SetTransmission(x < 0.5f ? 0 : 0.8f); }},
    {"a shadow or none",
     [](Room& room, float) {
         room.box->SetFlag(kZObjectRenderFlag, !room.box->HasFlag(kZObjectRenderFlag));
     }},
    {"a mirror or not",
     [](Room& room, float x) { room.mirror->GetMaterial()->SetRoughness(x < 0.5f ? 0 : 0.9f); }},
    {"the sun turns", [](Room& room, float x) { room.TurnSun(room.sun, 2 * x - 1); }},
    {"the sun fades", [](Room& room, float x) { room.sun->SetIntensity(10 + 20 * x); }},
    {"the camera moves",
     [](Room& room, float x) {
         // The camera slides from -20 to 19.6 along x and keeps looking at the same point.
         room.LookFrom({40 * x - 20, -50, 50}, {0, 0, 4});
     }},
    {"the lens tilts",
     [](Room& room, float x) {
         room.camera->SetLensTilt({x / 5, 0});
     }},
    {"another background",
     [](Room& room, float x) {
         room.camera->SetBackgroundColor({x, x, 1});
     }},
    {"other smoothing",
     [](Room& room, float x) { SetOption(room, kZParamWorldAntiAliasing, 1 + int(2.99f * x)); }},
    {"a new picture is asked for", [](Room& room, float x) { room.controller.SetQualityMode(x < 0.5f, 0); }},
};

}  // namespace

// Takes three rooms through 16 steps each. A step makes random edits, may start renders and leave
// them unfinished, and then compares the renewed picture with a fresh one. The room is kept from
// step to step, so edits add up and a late step also depends on what earlier ones left behind.
TEST(RTRenewal, MakesTheSamePictureAsAFreshRender) {
    // The seed is fixed and the generator's sequence is set by the C++ standard, so a failed story
    // can be repeated. All runs share the generator, which makes each of them different.
    std::mt19937 random(1);
    const auto below = [&](int count) { return int(random() % unsigned(count)); };
    for (int run = 0; run < 3; run++) {
        Room room;
        room.Render();
        std::string story;
        for (int step = 0; step < 16; step++) {
            // Make up to three changes, some of them during a render.
            story = "run " + std::to_string(run) + ", step " + std::to_string(step) + ": ";
            // Counts down from 0, 1 or 2, so there is at least one change.
            for (int i = below(3); i >= 0; i--) {
                const Change& change = kChanges[below(std::size(kChanges))];
                change.make(room, float(below(100)) / 100);
                story += std::string(change.name) + "; ";
                // Two times out of three, the next change follows without a render in between.
                if (below(3) > 0) continue;
                const int steps = below(8);
                room.Start(0);
                // Up to seven steps are made, or none. The next change or the final render then
                // meets whatever state this one has reached.
                for (int k = 0; k < steps; k++) room.controller.ContinueRender(0);
                story += std::to_string(steps) + " steps; ";
            }
            const CZPicture renewed =
                room.Render(below(2) ? room.controller.GetImage()->GetPixels() : nullptr);
            // There is no tolerance: a difference in a single pixel fails and prints the story so
            // far.
            EXPECT_EQ(renewed.Difference(room.RenderAnew()), 0) << story;
        }
    }
}
