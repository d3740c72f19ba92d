// The first scene: a wooden box, a ball and solid letters on a round floor.
//
// This file creates everything in it, including the wood texture of the box and the shadows painted on the
// floor.
#include <algorithm>
#include <cmath>

#include "core/noise.h"
#include "entity/clock.h"
#include "geometry/mesh_surface.h"
#include "image/text_image.h"
#include "modelling/text_geometry.h"
#include "sample_scene.h"

namespace {

// ---- Sizes and places

constexpr float kFloorDiameter = 11;
constexpr float kFloorHeight = 0.2f;
// The sizes and places below feed both the shapes and the ray tests in IsShaded, so changing one
// moves an object and its painted shadow together.
constexpr float kBoxEdge = 2;
constexpr float kBoxAngle = 0.5f;
// The height of 1 is half of kBoxEdge, so the box stands on the floor at y = 0.
constexpr CZVector3 kBoxPosition{-1.6f, 1, -0.4f};
constexpr float kBallRadius = 0.85f;
constexpr CZVector3 kBallPosition{1.5f, kBallRadius, -0.1f};
constexpr CZVector3 kTextPosition{-2.45f, 0, 2.2f};
constexpr float kTextDepth = 0.22f;

// ---- Pictures

// The outline of the text as seen from the front, as triangles.
struct Letters {
    explicit Letters(CZMeshSurface* text) {
        // The access names the data that the loop reads and stays in scope until the loop is done.
        const CZGeometryAccess access(text, kZGeomReadPositions | kZGeomReadFaceNormals | kZGeomReadTopology);
        for (int i = 0; i < text->GetTriangleCount(); ++i) {
            int corners[3];
            text->GetTriangleVertices(i, corners);
            // Keeps only triangles that face the front. The sides and the back are skipped, so
            // points holds three corners per front triangle, moved to where the text stands in the
            // scene.
            if (text->GetFaceNormal(i).z < 0.9f) continue;
            for (const int corner : corners) points.push_back(text->GetPosition(corner) + kTextPosition);
        }
    }
    bool Contains(float x, float y) const {
        // Heights outside 0 to 1 count as empty without testing a triangle, so text taller than 1
        // would lose the top of its shadow.
        if (y < 0 || y > 1) return false;
        for (size_t i = 0; i < points.size(); i += 3) {
            // Positive if the point lies to the left of the line from a to b, negative if to the
            // right. With a = (0, 0), b = (1, 0) and the point (0, 1) it gives 1.
            const auto side = [&](const CZVector3& a, const CZVector3& b) {
                return (b.x - a.x) * (y - a.y) - (b.y - a.y) * (x - a.x);
            };
            const float a = side(points[i], points[i + 1]), b = side(points[i + 1], points[i + 2]),
                        c = side(points[i + 2], points[i]);
            // Equal signs on all three sides mean inside. Both signs are accepted, so the winding
            // of the triangle doesn't matter, and a point on an edge counts as inside.
            if ((a >= 0 && b >= 0 && c >= 0) || (a <= 0 && b <= 0 && c <= 0)) return true;
        }
        return false;
    }
    std::vector<CZVector3> points;
};

// Whether an object blocks the sun at a point of the floor.
bool IsShaded(const CZVector3& point, const CZVector3& sun, const Letters& letters) {
    constexpr int kSlices = 6;
    // The solid text is tested as six copies of its front outline, at depths 0, 0.044 and so on to
    // 0.22. The ray meets each plane at the computed distance, and its height there is distance *
    // sun.y because it starts at y = 0.
    for (int i = 0; i < kSlices; ++i) {
        const float depth = kTextDepth * float(i) / (kSlices - 1);
        const float distance = (kTextPosition.z - depth - point.z) / sun.z;
        if (distance > 0 && letters.Contains(point.x + distance * sun.x, distance * sun.y)) return true;
    }

    const CZVector3 toBall = kBallPosition - point;
    // The length of the ray up to the point closest to the ball's centre. By Pythagoras the next
    // line gets the squared gap between centre and ray, which holds only if sun has length 1.
    const float along = toBall.Dot(sun);
    if (along > 0 && toBall.Dot(toBall) - along * along < kBallRadius * kBallRadius) return true;

    // Intersect the ray with the box, along the axes of the box.
    const float c = std::cos(kBoxAngle), s = std::sin(kBoxAngle);
    const auto turn = [c, s](const CZVector3& v) {
        return CZVector3{c * v.x - s * v.z, v.y, s * v.x + c * v.z};
    };
    const CZVector3 start = turn(point - kBoxPosition), direction = turn(sun);
    // The ray is inside the box where its spans between the three pairs of faces overlap. Starting
    // at 0 ignores whatever lies behind the floor point.
    float enter = 0, leave = 100;
    for (int axis = 0; axis < 3; ++axis) {
        const float a = (-kBoxEdge / 2 - start[axis]) / direction[axis];
        const float b = (kBoxEdge / 2 - start[axis]) / direction[axis];
        enter = std::max(enter, std::min(a, b));
        leave = std::min(leave, std::max(a, b));
    }
    return enter < leave;
}

// A pale floor with the soft shadows of the objects on it.
CZColor PaintFloor(float u, float v, const Letters& letters) {
    constexpr int kRays = 10;
    const CZVector3 point{(u - 0.5f) * kFloorDiameter, 0, (v - 0.5f) * kFloorDiameter};
    int shaded = 0;
    for (int i = 0; i < kRays; ++i) {
        for (int j = 0; j < kRays; ++j) {
            CZVector3 sun = kSunDirection;
            sun.x += 0.16f * (float(i) / (kRays - 1) - 0.5f);
            sun.z += 0.16f * (float(j) / (kRays - 1) - 0.5f);
            // IsShaded needs a unit vector, and the shifts of up to 0.08 in x and z have changed
            // the length.
            sun.Normalize();
            shaded += IsShaded(point, sun, letters);
        }
    }
    // With all 100 rays blocked the light falls to 0.55. Partly blocked points lie in between,
    // which makes the edges soft.
    const float light = 1 - 0.45f * float(shaded) / (kRays * kRays);
    const float grain = 1 + 0.008f * ZFractalNoise2(u * 200, v * 200, 2);
    // Blue fades less than red and green: at a light of 0.55 its factor is 0.586, so shadows turn
    // slightly bluish.
    return {0.93f * light * grain, 0.92f * light * grain, 0.90f * (0.08f + 0.92f * light) * grain};
}

}  // namespace

void BuildFirstScene(CZFramework* framework) {
    SampleScene scene(framework);
    // At the end of a looping clock, the page would reload the scene.
    framework->GetClock()->SetLooping(false);

    auto* text = scene.AddGeometry<CZTextGeom>(kZClassTextGeom);
    text->SetParamBool(kZParamTextExtruded, true);
    text->SetParamFloat(kZParamTextDepth, 0, kTextDepth);
    text->SetParamBool(kZParamTextStoreOutlines, true);
    text->SetAll("ORLYN 3D", "Arial", kZTextBold, 8, false);
    SampleScene::SetCreased(text);
    scene.AddShape("Text", text, scene.AddMaterial({0.85f, 0.22f, 0.12f}, 0.4f), kTextPosition);

    // Reads the triangles of the finished text, so this must follow the text's settings and come
    // before the floor is painted.
    const Letters letters(text);
    SaveTexture("floor.jpg", 512, [&letters](float u, float v) { return PaintFloor(u, v, letters); });
    // The thin disc lies from -0.01 to 0, so its top is the floor level that the shadows assume.
    // The plinth begins right below it.
    scene.AddShape("Floor", scene.AddCylinder(kFloorDiameter, 0.01f),
                   scene.AddMaterial({1, 1, 1}, 1, "floor.jpg"), {0, -0.005f, 0});
    scene.AddShape("Plinth", scene.AddCylinder(kFloorDiameter, kFloorHeight),
                   scene.AddMaterial({0.8f, 0.79f, 0.77f}, 1), {0, -0.01f - kFloorHeight / 2, 0});

    SaveTexture("wood.jpg", 512, PaintCrate);
    scene.AddShape("Box", scene.AddBox({kBoxEdge, kBoxEdge, kBoxEdge}),
                   scene.AddMaterial({1, 1, 1}, 0.8f, "wood.jpg"), kBoxPosition, kBoxAngle);
    scene.AddShape("Ball", scene.AddBall(kBallRadius), scene.AddMaterial({0.05f, 0.45f, 0.62f}, 0.05f),
                   kBallPosition);

    scene.AddLights();
    scene.AddCamera({0.9f, 3.6f, 9.5f}, {0, 0.9f, 0.3f});
}
