// Objects that follow the pointer: a ball in front of the posts, a box between them and letters behind them.
#include <cmath>

#include "core/box.h"
#include "core/noise.h"
#include "image/text_image.h"
#include "interaction/cursor_3d.h"
#include "modelling/text_geometry.h"
#include "sample_scene.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/shape.h"

namespace {

constexpr float kWallSize = 13;
// The order along z decides what hides what: eye 9, ball 4, post 2.8, box 1.5, post 0.2, text
// -1.2, wall -2.5. A value moved past its neighbour changes the overlaps.
constexpr CZVector3 kWall{0, 0, -2.5f};
constexpr CZVector3 kEye{0, 0, 9};

constexpr float kPostWidth = 0.3f;
constexpr CZVector3 kPosts[] = {{-1.3f, 0, 2.8f}, {1.9f, 0, 0.2f}};

// The places of the objects while the pointer is in the middle.
constexpr CZVector3 kBall{-0.5f, -0.35f, 4};
constexpr CZVector3 kBox{0.85f, -0.6f, 1.5f};
constexpr CZVector3 kText{0, 0.25f, -1.2f};

// Pale plaster, darker towards the edges, with the shadows of the posts.
CZColor PaintWall(float u, float v) {
    const float x = (u - 0.5f) * kWallSize, y = (v - 0.5f) * kWallSize;
    float light = 1 - 0.006f * (x * x + y * y);
    for (const CZVector3& post : kPosts) {
        const float away = post.z - kWall.z;
        // The shadow shifts away from the sun, further for a post that is further from the wall.
        // Only x matters, since the posts are as tall as the wall.
        const float middle = post.x - away * kSunDirection.x / kSunDirection.z;
        // Falls from 1 in the middle to 0 at the edge. The post at z 2.8 is 5.3 from the wall, so
        // its shadow reaches 0.15 + 0.53 = 0.68 to each side; the other one, 2.7 away, reaches
        // 0.42.
        const float shade = 1 - std::abs(x - middle) / (kPostWidth / 2 + 0.1f * away);
        if (shade > 0) light *= 1 - 0.22f * shade;
    }
    light *= 1 + 0.02f * ZFractalNoise2(u * 90, v * 90, 3);
    return {0.93f * light, 0.92f * light, 0.89f * light};
}

class PointerScene {
public:
    explicit PointerScene(CZFramework* framework) : m_framework(framework), m_scene(framework) {}

    void Build() {
        m_scene.SetLongClock();
        // The file must exist before AddMaterial names it, since the image is loaded at once.
        SaveTexture("wall.jpg", 512, PaintWall);
        m_scene.AddShape("Wall", m_scene.AddBox({kWallSize, kWallSize, 0.02f}),
                         m_scene.AddMaterial({1, 1, 1}, 1, "wall.jpg"), kWall);
        CZMaterial* wood = m_scene.AddMaterial({0.62f, 0.44f, 0.27f}, 0.8f);
        for (const CZVector3& post : kPosts)
            m_scene.AddShape("Post", m_scene.AddCylinder(kPostWidth, kWallSize), wood, post);
        m_scene.AddLights();
        CZCamera* camera = m_scene.AddCamera(kEye, {0, 0, 0});

        m_cursor = m_scene.AddObject<CZ3DCursor>(kZClass3DCursor, {0, 0, 8});
        Carry(m_scene.AddShape("Ball", m_scene.AddBall(0.3f),
                               m_scene.AddMaterial({0.05f, 0.45f, 0.62f}, 0.05f), kBall));
        Carry(m_scene.AddShape("Box", m_scene.AddBox({0.8f, 0.8f, 0.8f}),
                               m_scene.AddMaterial({0.95f, 0.62f, 0.08f}, 0.4f), kBox));
        Carry(AddText());

        auto* updater = m_scene.MakeProcessor<CZ3DCursorUpdater>();
        // The Carry calls have filled m_depths by now, in the order in which they attached the
        // states to the cursor.
        updater->Attach(m_cursor, camera, m_depths);
        m_framework->AddProcessor(updater, true);
    }

private:
    CZShape* AddText() {
        auto* text = m_scene.AddGeometry<CZTextGeom>(kZClassTextGeom);
        text->SetParamBool(kZParamTextExtruded, true);
        text->SetParamFloat(kZParamTextDepth, 0, 0.2f);
        text->SetParamBool(kZParamTextStoreOutlines, true);
        text->SetAll("FOLLOW ME", "Arial", kZTextBold, 8, false);
        SampleScene::SetCreased(text);
        // Read after SetAll, since the box depends on the letters. Its middle is subtracted to
        // centre the text: a box from 0 to 6 would move left by 3.
        const CZBox3D& box = text->GetBoundingBox();
        return m_scene.AddShape("Text", text, m_scene.AddMaterial({0.85f, 0.22f, 0.12f}, 0.4f),
                                kText - CZVector3{(box.min.x + box.max.x) / 2, 0, 0});
    }

    // Attaches a shape to the cursor. It stays at its depth, which is taken from an invisible object.
    void Carry(CZShape* shape) {
        // Depth in the scene is negative y in the world: the ball at z 4 has y -4, which gives 4
        // here. The value isn't divided by the scale, so this needs a scale of 1.
        const float z = -shape->GetKS()->GetPosition().y;
        CZFullKS* attached = m_scene.MakePlace({0, 0, z});
        m_cursor->AttachState(attached);
        m_scene.Follow(shape, attached);
        CZNullObject* depth = m_scene.AddObject<CZNullObject>(kZClassNullObject, {0, 0, z});
        depth->SetFlag(kZObjectVisible, false);
        m_depths.push_back(depth->GetKS());
    }

    CZFramework* m_framework;
    SampleScene m_scene;
    CZ3DCursor* m_cursor = nullptr;
    std::vector<CZFullKS*> m_depths;
};

}  // namespace

void BuildPointerScene(CZFramework* framework) {
    PointerScene(framework).Build();
}
