// Geometries that are built, bent and pushed in a running framework, and how they look.
#include <gtest/gtest.h>
#include <set>

#include "core/scalar.h"
#include "core/status.h"
#include "entity/clock.h"
#include "entity/mouse_state.h"
#include "framework/framework.h"
#include "framework/input_handler.h"
#include "framework/viewer3d.h"
#include "geometry/glyph_font.h"
#include "geometry/mesh_primitives.h"
#include "modelling/bend_deform.h"
#include "modelling/copy_geometry.h"
#include "modelling/geometry_generator.h"
#include "modelling/mesh_extrusion.h"
#include "modelling/mesh_revolution.h"
#include "modelling/parametric_curves.h"
#include "modelling/push_surface_deform.h"
#include "modelling/text_geometry.h"
#include "persist/stream_reader.h"
#include "scene/camera.h"
#include "scene/full_ks.h"
#include "scene/shape.h"
#include "scene/universe.h"
#include "scene/world.h"
#include "support/memory_ostream.h"
#include "support/stream_builder.h"
#include "support/viewer_scene.h"

namespace {

// A scene made with kHeight shows one unit per pixel, which the pointer test needs to turn pixels
// into positions.
constexpr int kWidth = 160, kHeight = 120;

template <class T>
T* MakeGeometry(ViewerScene* scene, int classId) {
    // The cast isn't checked, so classId must name T or a class derived from it, as where
    // CZMeshSurface stands for a mesh of revolution.
    auto* geometry = static_cast<T*>(scene->framework->CreateDataMap(classId));
    geometry->MarkLoaded();
    scene->framework->AddDataMapToWorld(geometry, 0);
    return geometry;
}

template <class T>
T* MakeProcessor(ViewerScene* scene, int classId) {
    // The processor isn't running yet. Callers set its shapes first and then pass it to
    // AddProcessor.
    return static_cast<T*>(scene->framework->CreateProcessor(classId));
}

// Returns the first match or null. The cast is unchecked, so the name must belong to a shape and
// not to another kind of object.
CZShape* FindShape(CZFramework* framework, const char* name) {
    for (CZObject* object : framework->GetCurrentWorld()->GetObjects())
        if (ZCompareStrings(object->GetName(), name) == 0) return static_cast<CZShape*>(object);
    return nullptr;
}

// Replaces the world of the framework by that of a stream, and starts the clock.
void Load(TestFramework* framework, const std::string& stream) {
    if ((*framework)->GetUniverse()->GetWorldCount() > 0) (*framework)->DeleteWorld(0);
    CZIMemoryStream input;
    input.SetView(stream.data(), int64_t(stream.size()));
    CZStreamVersion version;
    CZReaderZWS reader;
    reader.SetReaderMode(kZReaderModeReplace);
    // If reading fails, the assertion leaves only this function, so the clock doesn't start and
    // the calling test goes on.
    ASSERT_EQ(reader.ReadAll(input, *framework, false, &version), kZDone);
    (*framework)->GetClock()->Run();
}

class EventCounter : public IZUniverseEventHandler {
public:
    // The handler registers itself and is removed in the destructor, so the framework must outlive
    // the counter. Declaring the counter after the scene ensures that.
    explicit EventCounter(CZFramework* framework) : m_framework(framework) {
        framework->AddUniverseEventHandler(this);
    }
    ~EventCounter() { m_framework->RemoveUniverseEventHandler(this); }
    void OnUniverseEvent(CZEntity*) override { count++; }
    int count = 0;

private:
    CZFramework* m_framework;
};

// Counts the areas of the background that the drawing encloses.
int CountOpenings(const CZPicture& picture) {
    const int width = picture.GetWidth(), height = picture.GetHeight();
    std::vector<bool> seen(size_t(width * height), false);
    int fields = 0;
    for (int start = 0; start < width * height; start++) {
        // The fill keeps its own stack, since an area can cover most of the picture and recursion
        // would go too deep.
        std::vector<int> work{start};
        int size = 0;
        while (!work.empty()) {
            const int at = work.back(), x = at % width, y = at / width;
            work.pop_back();
            // A pixel can be pushed by several neighbours before it is visited, so it is checked
            // when it is taken out and not when it is pushed.
            if (seen[at] || !IsNear(picture.At(x, y), {0, 0, 0}, 20)) continue;
            seen[at] = true;
            size++;
            if (x > 0) work.push_back(at - 1);
            if (x < width - 1) work.push_back(at + 1);
            if (y > 0) work.push_back(at - width);
            if (y < height - 1) work.push_back(at + width);
        }
        // Areas of five pixels or fewer don't count, so specks at the edges of letters aren't
        // taken for openings.
        fields += size > 5;
    }
    return fields - 1;  // without the area around everything
}

}  // namespace

TEST(RunningScene, RebuildsSweptMeshesOnceForEveryChange) {
    // The scene is written in a block of its own, so the first framework is gone before the stream
    // is loaded into another one.
    std::string stream;
    {
        ViewerScene scene;
        CZShape* outline =
            scene.AddShape(MakeGeometry<CZRectangleCurve>(&scene, kZClassRectangleCurve), nullptr, {5, 0, 0});
        outline->SetName("outline");
        for (int classId : {kZClassMeshRevolution, kZClassMeshExtrusion}) {
            CZShape* shape = scene.AddShape(MakeGeometry<CZMeshSurface>(&scene, classId), nullptr, {});
            shape->SetName(classId == kZClassMeshRevolution ? "turned" : "drawn out");
            auto* generator = MakeProcessor<CZGeometryGenerator>(&scene, kZClassGeometryGenerator);
            generator->SetInputs(shape, outline, nullptr);
            scene.framework->AddProcessor(generator, true);
        }
        stream = WriteSceneStream(scene.framework);
    }

    TestFramework framework;
    Load(&framework, stream);
    CZShape* outline = FindShape(framework, "outline");
    CZGeometry* meshes[2] = {FindShape(framework, "turned")->GetGeometry(),
                             FindShape(framework, "drawn out")->GetGeometry()};
    // These ticks let the loaded generators build their meshes. The counts taken afterwards are
    // the base for the comparison below.
    for (int i = 0; i < 3; i++) framework.Tick(0.05f);
    int builds[2];
    for (int i = 0; i < 2; i++) {
        EXPECT_GT(static_cast<CZMeshSurface*>(meshes[i])->GetTriangleCount(), 0);
        builds[i] = meshes[i]->GetRegenerationCount();
    }
    const float right = meshes[0]->GetBoundingBox().max.x;

    outline->GetKS()->SetPosition({7, 0, 0});
    for (int tick = 0; tick < 5; tick++) {
        framework.Tick(0.05f);
        // The count must be one higher after the first tick and stay there for the other four: the
        // move causes one rebuild, and an unchanged outline causes none.
        for (int i = 0; i < 2; i++) EXPECT_EQ(meshes[i]->GetRegenerationCount(), builds[i] + 1);
    }
    // The outline moved from 5 to 7, away from the axis, so the outermost point of the turned mesh
    // moves by the same 2.
    EXPECT_FLOAT_EQ(meshes[0]->GetBoundingBox().max.x, right + 2);
}

TEST(RunningScene, BendsALoadedMeshAndLeavesItAsItWas) {
    std::string stream;
    {
        ViewerScene scene(kHeight);
        auto* bar = MakeGeometry<CZMeshCylinder>(&scene, kZClassMeshCylinder);
        bar->SetParamFloat(kZParamCylinderHeight, 0, 100);
        bar->SetParamFloat(kZParamCylinderDiameter, 0, 20);
        bar->SetParamLong(kZParamCylinderHeightSegments, 0, 40);
        bar->StoreRestPositions();
        bar->SetFrozen(true);
        CZShape* shape = scene.AddShape(bar, scene.MakeMaterial({1, 0, 0, 1}), {});
        shape->SetName("bar");
        scene.AddLight();
        // The copy is added ahead of the bend, so that a tick can start from the rest positions
        // again. Otherwise each bend would come on top of the last one, and angle 0 wouldn't bring
        // the bar back.
        auto* copy = MakeProcessor<CZCopyGeometry>(&scene, kZClassCopyGeometry);
        copy->SetShape(shape);
        scene.framework->AddProcessor(copy, true);
        auto* bend = MakeProcessor<CZBendDeform>(&scene, kZClassBendDeform);
        bend->SetShape(shape);
        scene.framework->AddProcessor(bend, true);
        stream = WriteSceneStream(scene.framework);
    }

    ViewerScene scene(kHeight);
    Load(&scene.framework, stream);
    CZViewer3D* viewer = scene.AddWindowlessViewer(kWidth, kHeight);
    CZGeometry* bar = FindShape(scene.framework, "bar")->GetGeometry();
    CZBendDeform* bend = nullptr;
    // The processors come from the stream, so the bend is looked up among the drivers of the
    // loaded mesh. It stays null if that link was lost.
    for (CZProcessor* driver : bar->GetDrivers())
        if (driver->IsKindOf(kZClassBendDeform)) bend = static_cast<CZBendDeform*>(driver);
    ASSERT_NE(bend, nullptr);
    const std::vector<CZVector3> rest(bar->GetPositions(), bar->GetPositions() + bar->GetVertexCount());
    scene.framework.Tick(0.05f);
    const CZPicture straight = scene.Draw(viewer);

    // The angle falls from 1.5 to 0 in steps of 0.15. Each picture but the last must differ from
    // the straight bar.
    for (int i = 10; i >= 0; i--) {
        bend->SetParamFloat(kZParamBendAngle, 0, float(i) * 0.15f);
        scene.framework.Tick(0.05f);
        const CZPicture picture = scene.Draw(viewer);
        EXPECT_EQ(picture.Difference(straight) > 0.01, i > 0) << i;
    }
    // The comparison is exact, so rounding errors that add up over the ticks would show here.
    for (size_t i = 0; i < rest.size(); i++) ASSERT_TRUE(bar->GetPosition(int(i)).Equals(rest[i]));
    // With the angle unchanged, further ticks mustn't write the positions again.
    const int written = bar->GetPositionChangeCount();
    for (int i = 0; i < 5; i++) scene.framework.Tick(0.05f);
    EXPECT_EQ(bar->GetPositionChangeCount(), written);
}

TEST(RunningScene, PushesAMeshUnderThePointer) {
    ViewerScene scene(kHeight);
    auto* sheet = MakeGeometry<CZMeshGrid>(&scene, kZClassMeshGrid);
    sheet->SetParamLong(kZParamGridDivisionsU, 0, 60);
    sheet->SetParamLong(kZParamGridDivisionsV, 0, 60);
    CZShape* shape = scene.AddShape(sheet, scene.MakeMaterial({1, 0, 0, 1}), {});
    shape->GetKS()->SetScale({10, 10, 10});
    scene.AddLight();
    CZViewer3D* viewer = scene.AddWindowlessViewer(kWidth, kHeight);
    const CZPicture flat = scene.Draw(viewer);
    CZFramework* framework = scene.framework;
    framework->GetClock()->Run();

    sheet->StoreRestPositions();
    auto* copy = MakeProcessor<CZCopyGeometry>(&scene, kZClassCopyGeometry);
    copy->SetShape(shape);
    framework->AddProcessor(copy, true);
    auto* push = MakeProcessor<CZPushSurfaceDeform>(&scene, kZClassPushSurfaceDeform);
    push->SetShape(shape);
    framework->AddProcessor(push, true);
    const EventCounter events(framework);
    push->StartPush();

    const auto findDent = [&] {
        CZVector3 deepest;
        for (int v = 0; v < sheet->GetVertexCount(); v++)
            if (sheet->GetPosition(v).z < deepest.z) deepest = sheet->GetPosition(v);
        return deepest * 10;
    };
    // Pixel 60 is 20 left of the centre and pixel 100 is 20 right of it, while row 40 is 20 above
    // it, because rows count downwards and y upwards. In the second round the first dent must have
    // receded, or findDent could still return it.
    for (int x : {60, 100}) {
        framework->GetMouseState()->SetPosition({x, 40}, nullptr);
        for (int i = 0; i < 20; i++) scene.framework.Tick(0.05f);
        const CZVector3 dent = findDent();
        EXPECT_NEAR(dent.x, x - kWidth / 2, 6);
        EXPECT_NEAR(dent.y, kHeight / 2 - 40, 6);
        EXPECT_LT(dent.z, -5);
    }

    push->StartRelease();
    for (int i = 0; i < 50; i++) scene.framework.Tick(0.05f);
    EXPECT_TRUE(push->IsAtRest());
    // The push and its release together raise a single event, although they run over 90 ticks.
    EXPECT_EQ(events.count, 1);
    EXPECT_EQ(findDent().z, 0);
    EXPECT_EQ(scene.Draw(viewer).Difference(flat), 0);
}

TEST(RunningScene, ShowsLettersWithOpenCounters) {
    for (const char* font : {"Liberation Sans", "Cantarell"}) {
        SCOPED_TRACE(font);
        ViewerScene scene(kHeight);
        auto* text = MakeGeometry<CZTextGeom>(&scene, kZClassTextGeom);
        text->SetParamBool(kZParamTextExtruded, true);
        text->SetAll("Ag8\xE9", font, kZFontRegular, 8, false);
        const CZBox3D box = text->GetBoundingBox();
        // The text is scaled to 140 of the 160 units across the picture, and moved by its scaled
        // centre so that it sits in the middle.
        const float scale = 140 / box.GetSize().x;
        CZShape* shape =
            scene.AddShape(text, scene.MakeMaterial({1, 0.8f, 0, 1}), (box.min + box.max) * (-scale / 2));
        shape->GetKS()->SetScale({scale, scale, scale});
        scene.AddLight();
        const CZPicture picture = scene.Draw(scene.AddWindowlessViewer(kWidth, kHeight));
        // A, g and the accented e have one opening each and 8 has two, which makes five. A letter
        // whose holes were filled or broken open would change the sum.
        EXPECT_EQ(CountOpenings(picture), 5);
    }
}

TEST(RunningScene, ShowsABoxWithSharpAndRoundedEdges) {
    // The box shows three of its faces. Only smooth normals give them many shades.
    ViewerScene scene(kHeight);
    auto* box = MakeGeometry<CZMeshCube>(&scene, kZClassMeshCube);
    for (int id : {kZParamCubeSizeX, kZParamCubeSizeY, kZParamCubeSizeZ}) box->SetParamFloat(id, 0, 60);
    CZShape* shape = scene.AddShape(box, scene.MakeMaterial({1, 1, 1, 1}), {});
    CZOrientation turn;
    turn.PointAxisAt(2, {0.6f, 0.4f, 0.8f});
    shape->GetKS()->SetOrientation(turn);
    scene.AddLight();
    CZViewer3D* viewer = scene.AddWindowlessViewer(kWidth, kHeight);
    // The edges of a box are sharp enough that crease normals look like faceted ones: a few flat
    // shades. Smooth normals blend across each face, so only they exceed ten.
    for (int mode : {kZNormalsFaceted, kZNormalsSmooth, kZNormalsCrease}) {
        SCOPED_TRACE(mode);
        box->SetNormalMode(mode);
        const CZPicture picture = scene.Draw(viewer);
        EXPECT_TRUE(box->CheckRenderData());
        std::set<int> shades;
        // The material is white, so the red channel alone tells the shades apart.
        for (int i = 0; i < kWidth * kHeight; i++) shades.insert(picture.At(i % kWidth, i / kWidth).r);
        EXPECT_EQ(shades.size() > 10, mode == kZNormalsSmooth) << shades.size();
    }
}

// Each mesh is below the limit for one mesh, but a stream can contain any number of them.
TEST(RunningScene, BuildsOnlySoManyTriangles) {
    constexpr int64_t kLimit = 16'000'000;
    ViewerScene scene;
    CZFramework* framework = scene.framework;
    // This uses up all but 1000 triangles of the limit, so a few small meshes are enough to reach
    // it.
    ASSERT_TRUE(framework->CountGeneratedTriangles(kLimit - 1000));
    const auto build = [&](int classId) {
        auto* mesh = MakeGeometry<CZMeshSurface>(&scene, classId);
        if (classId == kZClassTextGeom)
            static_cast<CZTextGeom*>(mesh)->SetAll("Eight of them", "DejaVu Sans", kZFontRegular, 8, false);
        // Opening an access makes the mesh generate its triangles, so the count can be read
        // afterwards.
        CZGeometryAccess(mesh, kZGeomReadTopology).Close();
        return mesh;
    };
    for (const int classId : {kZClassMeshGrid, kZClassMeshSphere, kZClassTextGeom}) {
        // Deleted meshes don't count.
        for (int round = 0; round < 20; round++) {
            // If deleting didn't give the triangles back, these rounds would eat into the
            // remaining 1000 and later meshes could come out empty.
            CZMeshSurface* mesh = build(classId);
            EXPECT_GT(mesh->GetTriangleCount(), 0);
            framework->DeleteDataMap(mesh);
        }
        int count = 0;
        std::vector<CZMeshSurface*> meshes;
        // A mesh that no longer fits stays empty, which ends the loop. The second condition ends
        // it too if the limit isn't kept, and the check below then fails.
        do {
            meshes.push_back(build(classId));
            count += meshes.back()->GetTriangleCount();
        } while (meshes.back()->GetTriangleCount() > 0 && count <= 1000);
        EXPECT_LE(count, 1000);
        // This frees the 1000 triangles for the next class.
        for (CZMeshSurface* mesh : meshes) framework->DeleteDataMap(mesh);
    }
}
