// Makes the scenes of this folder: make_samples FOLDER
//
// Everything comes out of this file: the shapes, the wood of the box, and the shadows that lie on the floor.
#include "core/noise.h"
#include "core/status.h"
#include "entity/clock.h"
#include "framework/framework.h"
#include "framework/framework_mgr.h"
#include "geometry/mesh_primitives.h"
#include "image/image_buffer.h"
#include "image/text_image.h"
#include "material/image.h"
#include "material/material.h"
#include "modelling/text_geometry.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/lights.h"
#include "scene/shape.h"
#include "scene/universe.h"
#include "scene/world.h"
#include "support/stream_builder.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>

namespace {

// ---- What stands where

constexpr float kFloorDiameter = 11;
constexpr float kFloorHeight = 0.2f;
constexpr float kBoxEdge = 2;
constexpr float kBoxAngle = 0.5f;
constexpr CZVector3 kBoxPosition{-1.6f, 1, -0.4f};
constexpr float kBallRadius = 0.85f;
constexpr CZVector3 kBallPosition{1.5f, kBallRadius, -0.1f};
constexpr CZVector3 kTextPosition{-2.45f, 0, 2.2f};
constexpr float kTextDepth = 0.22f;
constexpr CZVector3 kSunDirection{0.55f, 1.25f, 0.7f};  // towards the sun

// ---- Pictures

// Fills a picture with the colours of paint(u, v), v up, and stores it as a JPEG file.
template <class Paint>
void SaveTexture(const char* name, int size, Paint paint) {
    uint8_t* pixels = nullptr;
    uint8_t* next = ZAllocBuffer(&pixels, size_t(size) * size_t(size) * 3);
    for (int row = 0; row < size; ++row) {
        for (int column = 0; column < size; ++column) {
            const float u = (float(column) + 0.5f) / float(size), v = 1 - (float(row) + 0.5f) / float(size);
            const CZColor color = paint(u, v);
            for (int i = 0; i < 3; ++i) *next++ = uint8_t(std::clamp(color[i], 0.f, 1.f) * 255 + 0.5f);
        }
    }
    CZImageBuffer picture;
    picture.SetPixels(pixels, size, size, kZPixelRGB);
    uint8_t* file = nullptr;
    int fileSize = 0;
    picture.EncodeJPEG(0, &file, &fileSize);
    std::ofstream(name, std::ios::binary).write(reinterpret_cast<const char*>(file), fileSize);
    ZFreeBuffer(&file);
}

// A crate: upright planks in a frame of boards.
CZColor PaintWood(float u, float v) {
    constexpr float kFrame = 0.13f;
    constexpr float kPlanks = 5;
    const float edge = std::min({u, v, 1 - u, 1 - v});
    const bool isFrame = edge < kFrame;
    const bool runsAcross = isFrame && std::min(v, 1 - v) < std::min(u, 1 - u);
    const float along = runsAcross ? u : v, across = runsAcross ? v : u;
    const float plank = isFrame ? 20 + std::floor(across * 2) + 3 * runsAcross
                                : std::floor((u - kFrame) / (1 - 2 * kFrame) * kPlanks);

    // Long fibres, wavy year rings, and a tone of its own for each board.
    const float fibres = ZFractalNoise2(across * 90 + plank * 17, along * 4 + plank * 5, 3);
    const float rings =
        std::sin(40 * (across + 0.06f * ZFractalNoise2(along * 3 + plank * 7, across * 5, 2)));
    const float tone = 0.86f + 0.07f * std::sin(plank * 2.4f) + 0.07f * fibres + 0.05f * rings;

    // Gaps between the boards, and the shadow of the frame.
    const float inPlank = isFrame ? 0.5f : (u - kFrame) / (1 - 2 * kFrame) * kPlanks - plank;
    const float gap = std::min(1.f, std::min(inPlank, 1 - inPlank) / 0.045f);
    const float recess =
        isFrame ? std::min(1.f, (kFrame - edge) / 0.006f) : std::min(1.f, (edge - kFrame) / 0.035f);
    const float light = tone * (0.45f + 0.55f * gap) * (0.6f + 0.4f * recess) * (isFrame ? 1.06f : 0.94f);
    return {0.86f * light, 0.61f * light, 0.36f * light};
}

// The front of the text, seen from the front.
struct Letters {
    explicit Letters(CZMeshSurface* text) {
        const CZGeometryAccess access(text, kZGeomReadPositions | kZGeomReadFaceNormals | kZGeomReadTopology);
        for (int i = 0; i < text->GetTriangleCount(); ++i) {
            int corners[3];
            text->GetTriangleVertices(i, corners);
            if (text->GetFaceNormal(i).z < 0.9f) continue;
            for (const int corner : corners) points.push_back(text->GetPosition(corner) + kTextPosition);
        }
    }
    bool Contains(float x, float y) const {
        if (y < 0 || y > 1) return false;
        for (size_t i = 0; i < points.size(); i += 3) {
            const auto side = [&](const CZVector3& a, const CZVector3& b) {
                return (b.x - a.x) * (y - a.y) - (b.y - a.y) * (x - a.x);
            };
            const float a = side(points[i], points[i + 1]), b = side(points[i + 1], points[i + 2]),
                        c = side(points[i + 2], points[i]);
            if ((a >= 0 && b >= 0 && c >= 0) || (a <= 0 && b <= 0 && c <= 0)) return true;
        }
        return false;
    }
    std::vector<CZVector3> points;
};

// Whether something stands between a point of the floor and the sun.
bool IsShaded(const CZVector3& point, const CZVector3& sun, const Letters& letters) {
    constexpr int kSlices = 6;
    for (int i = 0; i < kSlices; ++i) {
        const float depth = kTextDepth * float(i) / (kSlices - 1);
        const float distance = (kTextPosition.z - depth - point.z) / sun.z;
        if (distance > 0 && letters.Contains(point.x + distance * sun.x, distance * sun.y)) return true;
    }

    const CZVector3 toBall = kBallPosition - point;
    const float along = toBall.Dot(sun);
    if (along > 0 && toBall.Dot(toBall) - along * along < kBallRadius * kBallRadius) return true;

    // The box in its own directions.
    const float c = std::cos(kBoxAngle), s = std::sin(kBoxAngle);
    const auto turn = [c, s](const CZVector3& v) {
        return CZVector3{c * v.x - s * v.z, v.y, s * v.x + c * v.z};
    };
    const CZVector3 start = turn(point - kBoxPosition), direction = turn(sun);
    float enter = 0, leave = 100;
    for (int axis = 0; axis < 3; ++axis) {
        const float a = (-kBoxEdge / 2 - start[axis]) / direction[axis];
        const float b = (kBoxEdge / 2 - start[axis]) / direction[axis];
        enter = std::max(enter, std::min(a, b));
        leave = std::min(leave, std::max(a, b));
    }
    return enter < leave;
}

// Pale boards with the soft shadows of what stands on them.
CZColor PaintFloor(float u, float v, const Letters& letters) {
    constexpr int kRays = 10;
    const CZVector3 point{(u - 0.5f) * kFloorDiameter, 0, (v - 0.5f) * kFloorDiameter};
    int shaded = 0;
    for (int i = 0; i < kRays; ++i) {
        for (int j = 0; j < kRays; ++j) {
            CZVector3 sun = kSunDirection;
            sun.x += 0.16f * (float(i) / (kRays - 1) - 0.5f);
            sun.z += 0.16f * (float(j) / (kRays - 1) - 0.5f);
            sun.Normalize();
            shaded += IsShaded(point, sun, letters);
        }
    }
    const float light = 1 - 0.45f * float(shaded) / (kRays * kRays);
    const float grain = 1 + 0.008f * ZFractalNoise2(u * 200, v * 200, 2);
    return {0.93f * light * grain, 0.92f * light * grain, 0.90f * (0.08f + 0.92f * light) * grain};
}

// ---- The scene

// Everything here is laid out with y up; the world's own up is z.
CZVector3 ToWorld(const CZVector3& v) {
    return {v.x, -v.z, v.y};
}
CZOrientation ToWorld(const CZVector3& x, const CZVector3& y, const CZVector3& z) {
    CZOrientation orientation;
    orientation.SetAxes(ToWorld(x), ToWorld(y), ToWorld(z));
    return orientation;
}

class Scene {
public:
    explicit Scene(CZFramework* framework) : m_framework(framework), m_world(framework->CreateWorld()) {}

    // Edges sharper than 40 degrees stay edges.
    static void SetCreased(CZGeometry* mesh) {
        mesh->SetParamBool(kZParamMeshSmoothShading, true);
        mesh->SetParamBool(kZParamMeshUseCreaseAngle, true);
        mesh->SetParamFloat(kZParamMeshCreaseAngle, 0, 0.7f);
    }

    template <class T>
    T* AddGeometry(int classId) {
        T* geometry = Make<T>(m_framework->CreateDataMap(classId));
        m_framework->AddDataMapToWorld(geometry, 0);
        return geometry;
    }

    CZMaterial* AddMaterial(const CZColor& color, const char* textureFile = nullptr) {
        auto* material = Make<CZMaterial>(m_framework->CreateProperty(kZClassMaterial));
        material->SetDefaultFlag(false);
        material->SetActiveColor(color);
        m_framework->AddPropertyToCurrentWorld(material);
        if (textureFile) {
            auto* image = AddGeometry<CZImage>(kZClassImage);
            image->SetImageFile(textureFile);
            image->EnsureLoaded();
            material->SetImageMap(image);
            material->GetPlacement().SetUVProjection(kZUVPlanar);
            material->GetPlacement().SetMipMapped(true);
        }
        return material;
    }

    // The angle turns it about the vertical.
    void AddShape(const char* name, CZGeometry* geometry, CZMaterial* material, const CZVector3& position,
                  float angle = 0) {
        auto* shape = static_cast<CZShape*>(m_framework->CreateObject(kZClassShape));
        const float c = std::cos(angle), s = std::sin(angle);
        shape->SetName(name);
        shape->SetKSAndGeometry(MakePlace(position, ToWorld({c, 0, -s}, {0, 1, 0}, {s, 0, c})), geometry);
        shape->SetMaterial(material);
        // Its picture comes behind the scene, which shows before it is all there.
        shape->SetStreamFlagRecursive(true);
        Place(shape);
    }

    void AddDisc(const char* name, float height, CZMaterial* material, const CZVector3& position) {
        auto* disc = AddGeometry<CZMeshCylinder>(kZClassMeshCylinder);
        disc->SetParamFloat(kZParamCylinderHeight, 0, height);
        disc->SetParamFloat(kZParamCylinderDiameter, 0, kFloorDiameter);
        disc->SetParamLong(kZParamCylinderSegments, 0, 96);
        disc->SetParamBool(kZParamCylinderTopCap, true);
        SetCreased(disc);
        AddShape(name, disc, material, position);
    }

    // Cameras and lights point against their z axis.
    template <class T>
    T* AddPointing(const char* name, int classId, const CZVector3& position, const CZVector3& target) {
        T* object = static_cast<T*>(m_framework->CreateObject(classId));
        CZVector3 back = position - target, right, up;
        back.Normalize();
        right.SetCross({0, 1, 0}, back);
        right.Normalize();
        up.SetCross(back, right);
        object->SetName(name);
        object->SetKS(MakePlace(position, ToWorld(right, up, back)));
        Place(object);
        return object;
    }

private:
    template <class T>
    T* Make(CZEntity* entity) {
        entity->MarkLoaded();
        return static_cast<T*>(entity);
    }
    CZFullKS* MakePlace(const CZVector3& position, const CZOrientation& orientation) {
        auto* place = Make<CZFullKS>(m_framework->CreateProperty(kZClassFullKS));
        place->SetPosition(ToWorld(position));
        place->SetOrientation(orientation);
        m_framework->AddPropertyToCurrentWorld(place);
        return place;
    }
    void Place(CZObject* object) {
        object->MarkLoaded();
        m_framework->AddObjectToCurrentWorld(object);
        m_world->AddChild(object);
    }

    CZFramework* m_framework;
    CZWorld* m_world;
};

void BuildFirstScene(CZFramework* framework) {
    Scene scene(framework);
    // A clock that loops has the page load the scene anew at its end.
    framework->GetClock()->SetLooping(false);

    auto* text = scene.AddGeometry<CZTextGeom>(kZClassTextGeom);
    text->SetParamBool(kZParamTextExtruded, true);
    text->SetParamFloat(kZParamTextDepth, 0, kTextDepth);
    text->SetParamBool(kZParamTextStoreOutlines, true);
    text->SetAll("ORLYN 3D", "Arial", kZTextBold, 8, false);
    Scene::SetCreased(text);
    CZMaterial* paint = scene.AddMaterial({0.85f, 0.22f, 0.12f});
    paint->SetRoughness(0.4f);
    scene.AddShape("Text", text, paint, kTextPosition);

    const Letters letters(text);
    SaveTexture("floor.jpg", 512, [&letters](float u, float v) { return PaintFloor(u, v, letters); });
    CZMaterial* floorMaterial = scene.AddMaterial({1, 1, 1}, "floor.jpg");
    floorMaterial->SetRoughness(1);
    CZMaterial* rim = scene.AddMaterial({0.8f, 0.79f, 0.77f});
    rim->SetRoughness(1);
    scene.AddDisc("Floor", 0.01f, floorMaterial, {0, -0.005f, 0});
    scene.AddDisc("Plinth", kFloorHeight, rim, {0, -0.01f - kFloorHeight / 2, 0});

    auto* box = scene.AddGeometry<CZMeshCube>(kZClassMeshCube);
    for (const int id : {kZParamCubeSizeX, kZParamCubeSizeY, kZParamCubeSizeZ})
        box->SetParamFloat(id, 0, kBoxEdge);
    Scene::SetCreased(box);
    SaveTexture("wood.jpg", 512, PaintWood);
    CZMaterial* wood = scene.AddMaterial({1, 1, 1}, "wood.jpg");
    wood->SetRoughness(0.8f);
    scene.AddShape("Box", box, wood, kBoxPosition, kBoxAngle);

    auto* ball = scene.AddGeometry<CZMeshSphere>(kZClassMeshSphere);
    ball->SetParamFloat(kZParamSphereRadius, 0, kBallRadius);
    ball->SetParamLong(kZParamSphereSegments, 0, 64);
    ball->SetParamLong(kZParamSphereBands, 0, 48);
    CZMaterial* lacquer = scene.AddMaterial({0.05f, 0.45f, 0.62f});
    lacquer->SetRoughness(0.05f);
    scene.AddShape("Ball", ball, lacquer, kBallPosition);

    scene.AddPointing<CZDirectionalLight>("Sun", kZClassDirectionalLight, kSunDirection * 8, {0, 0, 0});
    auto* fill = scene.AddPointing<CZPointLight>("Lamp", kZClassPointLight, {-6, 5, 7}, {0, 0, 0});
    fill->SetIntensity(0.35f);

    auto* camera = scene.AddPointing<CZCamera>("Camera", kZClassCamera, {0.9f, 3.6f, 9.5f}, {0, 0.9f, 0.3f});
    camera->SetOrthographic(false);
    camera->SetFieldOfView(0.64f);
    camera->SetNearDistance(0.5f);
    camera->SetFarDistance(100);
    camera->SetBackgroundColor({0.62f, 0.72f, 0.80f});
    camera->SetViewMode(kZViewByMaterial);
    camera->SetAccumulationLevel(2);
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 2) {
        fputs("make_samples FOLDER\n", stderr);
        return 2;
    }
    // Pictures go into the stream; their files stay behind.
    const std::filesystem::path target = std::filesystem::absolute(argv[1]) / "first.tks";
    const std::filesystem::path scratch = std::filesystem::temp_directory_path() / "make_samples";
    std::filesystem::create_directories(scratch);
    std::filesystem::current_path(scratch);

    CZFramework* framework = CZFrameworkMgr::Get()->CreateFramework(false, true, nullptr);
    framework->Init(nullptr, nullptr, nullptr, nullptr);
    BuildFirstScene(framework);
    const std::string stream = WriteSceneStream(framework);
    framework->Shutdown();
    CZFrameworkMgr::Get()->ReleaseFramework(framework);
    std::filesystem::current_path("/");
    std::filesystem::remove_all(scratch);

    std::ofstream file(target, std::ios::binary);
    file.write(stream.data(), std::streamsize(stream.size()));
    file.close();
    const bool isWritten = !stream.empty() && file.good();
    if (isWritten) printf("%s: %zu bytes\n", target.c_str(), stream.size());
    return isWritten ? 0 : 1;
}
