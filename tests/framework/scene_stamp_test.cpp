// Every visible change of a scene leads to a new frame, although frames are only drawn when they would look
// different.
#include <gtest/gtest.h>
#include <memory>
#include <set>
#include <utility>
#include <vector>

#include "core/param_value.h"
#include "core/rect.h"
#include "framework/framework.h"
#include "framework/update_scheduler.h"
#include "framework/viewer3d.h"
#include "geometry/mesh_primitives.h"
#include "image/text_image.h"
#include "material/image.h"
#include "material/material.h"
#include "material/text_map.h"
#include "modelling/parametric_curves.h"
#include "modelling/text_geometry.h"
#include "platform/gdi.h"
#include "scene/full_ks.h"
#include "scene/image_object.h"
#include "scene/lights.h"
#include "scene/selection_info.h"
#include "scene/shape.h"
#include "scene/world.h"
#include "support/viewer_scene.h"

namespace {

// Builds one scene with many kinds of entities, changes their parameters one by one and compares
// two pictures after each change: one from an ordinary tick and one from a forced redraw. If they
// differ, the change was visible but didn't lead to a new frame by itself. GetOther supplies the
// new values, ListParams the ids to try, and ManyThings the scene and its pictures. A parameter
// that has shown is put back, and where that doesn't restore the picture, the scene is built
// again.
constexpr int kWidth = 128, kHeight = 96;

// A value of the same type that differs in all its parts. The result has no type if there is no such value.
CZParamValue GetOther(const CZParamValue& value) {
    CZParamValue other;
    switch (value.GetType()) {
        case kZParamTypeBool:
            other.SetBool(!value.GetBool());
            break;
        case kZParamTypeFloat:
            // Keeps values between 0 and 1 within 0.1 to 0.9, so 1 becomes 0.9 and 0 becomes 0.1.
            other.SetFloat(value.GetFloat() * 0.8f + 0.1f);
            break;
        case kZParamTypeLong:
            // Goes up by one, except that 2 goes back to 1.
            other.SetLong(value.GetLong() == 2 ? 1 : value.GetLong() + 1);
            break;
        case kZParamTypeVct2:
            other.SetVector2({value.GetVector2().x * 0.8f + 0.1f, value.GetVector2().y * 0.7f + 0.1f});
            break;
        case kZParamTypeVct3:
            other.SetVector3(value.GetVector3() * 0.8f + CZVector3(1, 2, 0.3f));
            break;
        case kZParamTypeOri:
            // The old orientation isn't used; these angles are the same for each entity.
            other.SetEulerAngles(0.3f, 0.2f, 0.1f);
            break;
        case kZParamTypeColor: {
            const CZColor& color = value.GetColor();
            // For parts between 0 and 1, the results stay in that range too: black becomes (1,
            // 0.9, 0.8) and white (0.2, 0.1, 0).
            other.SetColor({1 - color.r * 0.8f, 0.9f - color.g * 0.8f, 0.8f - color.b * 0.8f, 1});
            break;
        }
        case kZParamTypeString:
            other.SetString("Q");
            break;
        default:
            break;
    }
    return other;
}

// A view on a page, with shapes, texts, pictures, lights and a selection.
class ManyThings {
public:
    // The test only reaches parameters of classes that occur here and can only notice them if they
    // affect the picture. A new kind of entity therefore has to be added here, in a place where it
    // can be seen.
    ManyThings() {
        scene.AddLight()->SetAmbientFactor(0.2f);
        AddObject<CZPointLight>(kZClassPointLight, {-10, 5, 30});
        AddObject<CZSpotLight>(kZClassSpotLight, {10, 5, 30});

        CZShape* textured = scene.AddQuad({-16, 10, 0}, 16, 12, {1, 0.9f, 0.8f});
        textured->GetMaterial()->SetImageMap(MakeImage("a"));
        textured->GetMaterial()->GetPlacement().SetUVProjection(kZUVBoxByExtents);
        textured->SetTooltip("T");
        textured->SetMacroObject(true);
        auto* ball = Add<CZMeshSphere>(kZClassMeshSphere);
        ball->SetParamFloat(kZParamSphereRadius, 0, 6);
        scene.AddShape(ball, scene.MakeMaterial({0.3f, 0.9f, 0.4f}), {0, 10, 0});
        auto* box = Add<CZMeshCube>(kZClassMeshCube);
        for (int id : {kZParamCubeSizeX, kZParamCubeSizeY, kZParamCubeSizeZ}) box->SetParamFloat(id, 0, 9);
        CZMaterial* drawn = scene.MakeMaterial({0.9f, 0.6f, 0.5f});
        drawn->SetLightingModel(kZModelFlat);
        drawn->SetOutlineWidth(2);
        scene.AddShape(box, drawn, {16, 10, 0});
        scene.AddShape(Add<CZCircleCurve>(kZClassCircleCurve), scene.MakeMaterial({1, 1, 0}), {-26, 0, 0});
        scene.AddQuad({0, -10, 5}, 10, 8, {0, 0, 1})->GetMaterial()->SetTransmission(0.5f);
        for (bool is2D : {false, true}) {
            auto* text = Add<CZTextGeom>(kZClassTextGeom);
            text->SetAll("Ab", "Arial", kZTextRegular, 20, is2D);
            scene.AddShape(text, nullptr, {is2D ? 4.0f : 16.0f, -6, 8})->GetKS()->SetScale({9, 9, 1});
        }

        auto* words = Add<CZ2DText>(kZClass2DText);
        words->SetParamString(kZParamTextMapText, 0, "HI");
        AddObject<CZImageObject>(kZClassImageObject, {20, -12, 0})->SetImage(words);
        auto* anchored = AddObject<CZImageObject>(kZClassImageObject, {-20, -12, 0});
        anchored->SetImage(MakeImage("b"));
        anchored->SetParamBool(kZParamImageWorldAnchored, true);
        scene.framework.Add<CZSelectionInfo>()->Select(textured);

        m_viewer = scene.AddWindowlessViewer(kWidth, kHeight);
        scene.framework->StartClock();
    }

    // Made anew on each call. The test goes by index, so entities that are added during the test
    // must come at the end, where they don't shift the others.
    std::vector<CZEntity*> ListEntities() const {
        std::vector<CZEntity*> entities = {scene.world};
        const auto append = [&](const auto& list) {
            entities.insert(entities.end(), list.begin(), list.end());
        };
        append(scene.world->GetDataMaps());
        append(scene.world->GetObjects());
        append(scene.world->GetProperties());  // last, since making a macro object adds a property
        return entities;
    }

    // The picture on the page after a tick. anew forces a redraw.
    CZPicture Show(bool anew = false) {
        if (anew) scene.framework->GetUpdateScheduler()->RequestRedraw();
        scene.framework.Tick(0.05f);
        HDC page = CreateCompatibleDC(nullptr);
        HBITMAP bitmap = CreateBitmap(kWidth, kHeight, 1, 32, nullptr);
        HGDIOBJ previous = SelectObject(page, bitmap);
        m_viewer->PresentToDC(page, kHeight, {0, 0, kWidth, kHeight});
        BITMAPINFO info = {};
        info.bmiHeader.biSize = sizeof info.bmiHeader;
        info.bmiHeader.biWidth = kWidth;
        info.bmiHeader.biHeight = kHeight;
        info.bmiHeader.biPlanes = 1;
        info.bmiHeader.biBitCount = 32;
        // Rows of 32-bit pixels need no padding, so the buffer takes 128 * 96 * 4 = 49152 bytes.
        std::vector<uint8_t> pixels(size_t(kWidth * kHeight * 4));
        GetDIBits(page, bitmap, 0, kHeight, pixels.data(), &info, DIB_RGB_COLORS);
        // GDI can't delete a bitmap that is still selected into a device context, so the previous
        // one goes back first.
        SelectObject(page, previous);
        DeleteObject(bitmap);
        DeleteDC(page);
        return CZPicture::FromPixels(pixels.data(), kWidth, kHeight, true);
    }

    void Pick() { m_viewer->Pick(1, kWidth / 2, kHeight / 2, 4, 4); }

private:
    // The class id must belong to T, as the cast isn't checked. The same holds for AddObject.
    template <class T>
    T* Add(int classId) {
        auto* map = static_cast<T*>(scene.framework->CreateDataMap(classId));
        scene.framework->AddDataMapToWorld(map, 0);
        map->MarkLoaded();
        return map;
    }
    template <class T>
    T* AddObject(int classId, const CZVector3& position) {
        auto* object = static_cast<T*>(scene.framework->CreateObject(classId));
        object->SetKS(scene.MakeState(position));
        object->MarkLoaded();
        scene.framework->AddObjectToCurrentWorld(object);
        scene.world->AddChild(object);
        return object;
    }
    CZImage* MakeImage(const char* name) {
        // Four different colours, so the picture changes if the image is shifted, turned or
        // mirrored.
        return scene.MakeImage(name, {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 1, 1}});
    }

    ViewerScene scene;
    CZViewer3D* m_viewer = nullptr;
};

// The ids of all parameters lie in these blocks. Vertices come last, since a mesh with edited vertices no
// longer follows its other parameters.
std::vector<int> ListParams() {
    std::vector<int> ids;
    // Adds 60 ids from the start of each block, with the last block included. Blocks 20001000 to
    // 20003000 in steps of 500 are five blocks, or 300 ids. If first and last are equal, one block
    // is added whatever the step.
    const auto append = [&](int first, int last, int step) {
        for (int block = first; block <= last; block += step)
            for (int id = block; id < block + 60; id++) ids.push_back(id);
    };
    append(20001000, 20003000, 500);
    append(30000000, 30004000, 1000);
    append(30003100, 30004200, 100);
    append(30100000, 30102000, 1000);
    append(30200000, 30500000, 100000);
    append(10210000, 10220000, 10000);
    append(10200000, 10200000, 1);
    append(10306000, 10313000, 1000);
    append(10303000, 10303200, 100);
    append(10304000, 10305000, 1000);
    append(10300000, 10300000, 1);
    return ids;
}

}  // namespace

TEST(SceneStamp, ChangesWithEveryParameterThatShows) {
    const std::vector<int> ids = ListParams();
    auto things = std::make_unique<ManyThings>();
    things->Show(true);
    const CZPicture original = things->Show(true);
    things->Pick();
    EXPECT_EQ(things->Show().Difference(original), 0) << "picking draws beside the picture";

    std::set<std::pair<int, int>> shownParams;  // class ids and parameter ids
    // The size is read again on each round, since a change can add a property to the scene.
    for (size_t i = 0; i < things->ListEntities().size(); i++) {
        for (const int id : ids) {
            // The entity is fetched again for each id, since the scene may have been replaced
            // after the last one. The index still fits, as each scene is built in the same order.
            CZEntity* entity = things->ListEntities()[i];
            const std::pair param(entity->GetTypeId(), id);
            // A parameter counts once for each class. If it didn't show on one entity, it is tried
            // again on the next one of that class.
            if (shownParams.contains(param) || !entity->IsParamSettable(id)) continue;
            CZParamValue old;
            entity->GetParam(id, &old);
            const CZParamValue other = GetOther(old);
            if (other.GetType() == kZParamTypeNone) continue;

            entity->SetParam(id, other);
            // The ordinary frame must come first. After a forced redraw, the picture would be up
            // to date even if the change had gone unnoticed.
            const CZPicture shown = things->Show(), fresh = things->Show(true);
            EXPECT_EQ(shown.Difference(fresh), 0) << id << " of class " << entity->GetTypeId();
            // A change that doesn't show is left in place. The picture still equals the original,
            // so later comparisons hold.
            if (fresh.Difference(original) == 0) continue;
            shownParams.insert(param);

            // Some changes also affect other parameters and can't be undone, so start with a new scene.
            entity->SetParam(id, old);
            if (things->Show(true).Difference(original) == 0) continue;
            things = std::make_unique<ManyThings>();
            things->Show(true);
        }
    }
    // Guards against a test that passes because hardly any change was visible.
    EXPECT_GT(shownParams.size(), 80u);
}
