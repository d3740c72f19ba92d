// Makes the scenes of this folder: make_samples FOLDER
//
// Everything comes out of this file: the shapes, the wood of the box, and the shadows that lie on the floor.
#include "animation/full_ks.h"
#include "core/noise.h"
#include "core/status.h"
#include "framework/framework.h"
#include "framework/framework_mgr.h"
#include "geometry/mesh_primitives.h"
#include "geometry/text_geometry.h"
#include "interaction/camera.h"
#include "material/image.h"
#include "material/image_buffer.h"
#include "material/material.h"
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

constexpr float kFloorDiameter = 15;
constexpr float kFloorHeight = 0.2f;
constexpr float kBoxEdge = 2;
constexpr float kBoxAngle = 0.5f;
constexpr CZVector3 kBoxPosition{-1.6f, 1, -0.4f};
constexpr float kBallRadius = 0.85f;
constexpr CZVector3 kBallPosition{1.5f, kBallRadius, -0.1f};
constexpr CZVector3 kTextPosition{-2.35f, 0, 2.2f};
constexpr CZVector3 kSunDirection{0.55f, 1.25f, 0.7f};  // towards the sun

// ---- Pictures

// Fills a picture with the colours of paint(u, v) and stores it as a JPEG file.
template <class Paint>
void SaveTexture(const char* name, int size, Paint paint) {
    uint8_t* pixels = nullptr;
    uint8_t* next = ZAllocBuffer(&pixels, size_t(size) * size_t(size) * 3);
    for (int y = 0; y < size; ++y) {
        for (int x = 0; x < size; ++x) {
            const CZColor color = paint((float(x) + 0.5f) / float(size), (float(y) + 0.5f) / float(size));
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

// Whether something stands between a point of the floor and the sun.
bool IsShaded(const CZVector3& point, const CZVector3& sun) {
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
CZColor PaintFloor(float u, float v) {
    constexpr int kRays = 12;
    const CZVector3 point{(u - 0.5f) * kFloorDiameter, 0, (v - 0.5f) * kFloorDiameter};
    int shaded = 0;
    for (int i = 0; i < kRays; ++i) {
        for (int j = 0; j < kRays; ++j) {
            CZVector3 sun = kSunDirection;
            sun.x += 0.16f * (float(i) / (kRays - 1) - 0.5f);
            sun.z += 0.16f * (float(j) / (kRays - 1) - 0.5f);
            sun.Normalize();
            shaded += IsShaded(point, sun);
        }
    }
    const float light = 1 - 0.45f * float(shaded) / (kRays * kRays);
    const float grain = 1 + 0.02f * ZFractalNoise2(u * 160, v * 160, 3);
    return {0.93f * light * grain, 0.92f * light * grain, 0.90f * (0.08f + 0.92f * light) * grain};
}

// ---- The scene

class Scene {
public:
    explicit Scene(CZFramework* framework) : m_framework(framework), m_world(framework->CreateWorld()) {}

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

    CZShape* AddShape(const char* name, CZGeometry* geometry, CZMaterial* material,
                      const CZVector3& position) {
        auto* shape = static_cast<CZShape*>(m_framework->CreateObject(kZClassShape));
        shape->SetName(name);
        shape->SetKSAndGeometry(MakePlace(position), geometry);
        shape->SetMaterial(material);
        Place(shape);
        return shape;
    }

    // Cameras and lights point against their z axis.
    template <class T>
    T* AddPointing(const char* name, int classId, const CZVector3& position, const CZVector3& target) {
        T* object = static_cast<T*>(m_framework->CreateObject(classId));
        CZOrientation orientation;
        orientation.PointAxisAt(2, position - target);
        object->SetName(name);
        object->SetKS(MakePlace(position));
        object->GetKS()->SetOrientation(orientation);
        Place(object);
        return object;
    }

private:
    template <class T>
    T* Make(CZEntity* entity) {
        entity->MarkLoaded();
        return static_cast<T*>(entity);
    }
    CZFullKS* MakePlace(const CZVector3& position) {
        auto* place = Make<CZFullKS>(m_framework->CreateProperty(kZClassFullKS));
        place->SetPosition(position);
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

    auto* floor = scene.AddGeometry<CZMeshCylinder>(kZClassMeshCylinder);
    floor->SetParamFloat(kZParamCylinderHeight, 0, kFloorHeight);
    floor->SetParamFloat(kZParamCylinderDiameter, 0, kFloorDiameter);
    floor->SetParamLong(kZParamCylinderSegments, 0, 96);
    floor->SetParamBool(kZParamCylinderTopCap, true);
    CZMaterial* floorMaterial = scene.AddMaterial({1, 1, 1}, "floor.jpg");
    floorMaterial->SetRoughness(1);
    scene.AddShape("Floor", floor, floorMaterial, {0, -kFloorHeight / 2, 0});

    auto* box = scene.AddGeometry<CZMeshCube>(kZClassMeshCube);
    for (const int id : {kZParamCubeSizeX, kZParamCubeSizeY, kZParamCubeSizeZ})
        box->SetParamFloat(id, 0, kBoxEdge);
    CZMaterial* wood = scene.AddMaterial({1, 1, 1}, "wood.jpg");
    wood->SetRoughness(0.8f);
    CZOrientation turned;
    turned.SetEulerAngles(0, kBoxAngle, 0);
    scene.AddShape("Box", box, wood, kBoxPosition)->GetKS()->SetOrientation(turned);

    auto* ball = scene.AddGeometry<CZMeshSphere>(kZClassMeshSphere);
    ball->SetParamFloat(kZParamSphereRadius, 0, kBallRadius);
    ball->SetParamLong(kZParamSphereSegments, 0, 64);
    ball->SetParamLong(kZParamSphereBands, 0, 48);
    CZMaterial* lacquer = scene.AddMaterial({0.05f, 0.45f, 0.62f});
    lacquer->SetRoughness(0.15f);
    scene.AddShape("Ball", ball, lacquer, kBallPosition);

    auto* text = scene.AddGeometry<CZTextGeom>(kZClassTextGeom);
    text->SetParamBool(kZParamTextExtruded, true);
    text->SetParamFloat(kZParamTextDepth, 0, 0.2f);
    text->SetParamBool(kZParamTextStoreOutlines, true);
    text->SetAll("Orlyn 3D", "Arial", 1, 8, false);
    CZMaterial* paint = scene.AddMaterial({0.85f, 0.22f, 0.12f});
    paint->SetRoughness(0.4f);
    scene.AddShape("Text", text, paint, kTextPosition);

    scene.AddPointing<CZDirectionalLight>("Sun", kZClassDirectionalLight, kSunDirection * 8, {0, 0, 0});
    auto* fill = scene.AddPointing<CZPointLight>("Lamp", kZClassPointLight, {-6, 5, 7}, {0, 0, 0});
    fill->SetIntensity(0.35f);

    auto* camera =
        scene.AddPointing<CZCamera>("Camera", kZClassCamera, {0.6f, 3.6f, 9.5f}, {-0.05f, 0.75f, 0});
    camera->SetFieldOfView(0.62f);
    camera->SetNearDistance(0.5f);
    camera->SetFarDistance(100);
    camera->SetBackgroundColor({0.62f, 0.72f, 0.80f});
    camera->SetViewMode(kZViewByMaterial);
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
    SaveTexture("wood.jpg", 512, PaintWood);
    SaveTexture("floor.jpg", 1024, PaintFloor);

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
