/*
 * Counts the lines that meshes offer for drawing their edges, and measures the part of the screen
 * that a clip box covers. The fixture holds a camera and a separate state that places the mesh,
 * and ZGetMeshView makes a view of both. With that view a mesh selects its silhouette and its
 * visible creases, while the vertices for graphics cards and the wireframe don't depend on it. An
 * access with `kLines` must be open while lines are asked for.
 */
#include <gtest/gtest.h>

#include "core/rect.h"
#include "geometry/mesh_fixture.h"
#include "render_gl/graph_port.h"
#include "scene/camera.h"
#include "scene/clip_box.h"
#include "scene/full_ks.h"
#include "scene/shape.h"
#include "scene/shape_drawing.h"
#include "support/framework_stub.h"

namespace {

constexpr unsigned kLines = kZGeomReadTopology | kZGeomReadEdgeLines;

class EdgeBuffers : public testing::Test {
protected:
    EdgeBuffers() {
        camera = framework.Make<CZCamera>();
        // The camera gets a state of its own, apart from the one below. So a test can move the
        // mesh and leave the camera where it is.
        camera->SetKinematicState(framework.Make<CZFullKS>(), false);
        camera->SetOrthographic(false);
        state = framework.Make<CZFullKS>();
    }
    // Places the camera and turns it towards the origin. From there its z axis points to the
    // position, so the negative one points back. The position must not be the origin itself, which
    // gives no direction.
    void LookFrom(const CZVector3& position) {
        camera->GetKS()->SetPosition(position);
        CZOrientation orientation;
        orientation.PointAxisAt(2, position);  // the camera looks along its negative z axis
        camera->GetKS()->SetOrientation(orientation);
    }

    CZFrameworkStub framework;
    CZCamera* camera;
    CZFullKS* state;
};

}  // namespace

TEST_F(EdgeBuffers, OutlineABoxAsTheCameraSeesIt) {
    struct Case {
        const char* name;
        CZVector3 position;
        bool orthographic;
        int silhouette;
        int visibleCreases;
    };
    CZMeshCube* cube = framework.Make<CZMeshCube>();
    cube->SetNormalMode(kZNormalsFaceted);
    // A face seen alone has 4 borders and no crease inside. Three visible faces have 6 borders and
    // 3 creases between them. The last two cases share a position slightly above the middle:
    // parallel rays still reach the top face, but in perspective a camera at a height of 0.1 is
    // below it. That leaves two faces, with 6 borders and 1 crease.
    for (const Case& c : {Case{"one face", {0, 0, 5}, false, 4, 0}, Case{"a corner", {5, 5, 5}, false, 6, 3},
                          Case{"an edge from far away", {5, 0.1f, 5}, true, 6, 3},
                          Case{"an edge from near by", {5, 0.1f, 5}, false, 6, 1}}) {
        SCOPED_TRACE(c.name);
        camera->SetOrthographic(c.orthographic);
        LookFrom(c.position);
        CZGeometryAccess access(cube, kLines);
        CZIndexBufferView view;
        cube->GetSilhouetteEdgeLines(ZGetMeshView(*camera, state), &view);
        EXPECT_EQ(view.primitiveCount, c.silhouette);
        // The counter is kept here because the creases are written into the same `view`.
        const int counter = view.changeCounter;
        cube->GetVisibleCreaseEdgeLines(ZGetMeshView(*camera, state), &view);
        EXPECT_EQ(view.primitiveCount, c.visibleCreases);

        // The lines are kept for the same view, and built again for another one.
        cube->GetSilhouetteEdgeLines(ZGetMeshView(*camera, state), &view);
        EXPECT_EQ(view.changeCounter, counter);
        // Even a shift of 0.01 makes another view. It is undone below, so that the next case
        // starts at the origin.
        state->SetPosition(state->GetPosition() + CZVector3(0, 0, 0.01f));
        cube->GetSilhouetteEdgeLines(ZGetMeshView(*camera, state), &view);
        EXPECT_NE(view.changeCounter, counter);
        state->SetPosition({0, 0, 0});
    }
}

TEST_F(EdgeBuffers, OutlineAnOpenSheetFromItsFrontOnly) {
    CZMeshGrid* sheet = framework.Make<CZMeshGrid>();
    // One division each way gives two triangles, with four borders and a diagonal between them.
    sheet->SetParamLong(kZParamGridDivisionsU, 0, 1);
    sheet->SetParamLong(kZParamGridDivisionsV, 0, 1);
    for (bool singleSided : {true, false}) {
        sheet->SetParamBool(kZParamSurfaceSingleSided, singleSided);
        for (float z : {5.0f, -5.0f}) {
            LookFrom({0, 0, z});
            CZGeometryAccess access(sheet, kLines);
            CZIndexBufferView view;
            sheet->GetSilhouetteEdgeLines(ZGetMeshView(*camera, state), &view);
            // From behind, a single-sided sheet shows nothing and has no outline. In the other
            // three combinations, all four borders count.
            EXPECT_EQ(view.primitiveCount, z > 0 || !singleSided ? 4 : 0);
        }
    }

    // The vertices for graphics cards contain the four borders, marked by normals of 5, but no diagonal.
    CZGeometryAccess access(sheet, kLines);
    CZVertexArrayLayout layout;
    int edgeCount = 0;
    sheet->GetSilhouetteEdgeVertices(&layout, &edgeCount);
    EXPECT_EQ(edgeCount, 4);
    // Four edges with two vertices of 60 bytes each make 480 bytes.
    ASSERT_EQ(layout.size, 4u * 2 * 60);
    EXPECT_EQ(static_cast<const float*>(layout.data)[3], 5);
}

// A polygon of five corners, whose diagonals are marked as scenes do it.
struct PolygonMesh : CZMeshSurface {
    void Build(const std::vector<CZVector3>& corners) {
        // The three triangles form a fan around corner 0. Only its two diagonals, from 0 to 2 and
        // from 0 to 3, have a twin, so exactly these are marked, on both of their sides. The mesh
        // must be built first, since that finds the twins.
        BuildMesh(this, corners, {{{0, 1, 2}}, {{0, 2, 3}}, {{0, 3, 4}}});
        for (CZHalfEdge& edge : m_halfEdges)
            if (edge.twin >= 0) edge.word |= CZHalfEdge::kInternal;
    }
};

TEST_F(EdgeBuffers, SliversInPolygonsHaveNoOutline) {
    // By rounding, the triangle in the middle faces away.
    PolygonMesh polygon;
    // Corner 3 lies 0.0001 below the line from corner 0 to corner 2, which turns the triangle 0,
    // 2, 3 over. Both diagonals then separate a front from a back, as silhouettes do, but their
    // marks must keep them out: 5 lines, not 7.
    polygon.Build({{0, 0, 0}, {1, -1, 0}, {2, 0, 0}, {1, -0.0001f, 0}, {0, 1, 0}});
    polygon.SetParamBool(kZParamSurfaceSingleSided, false);
    LookFrom({0, 0, 5});
    CZGeometryAccess access(&polygon, kLines);
    CZIndexBufferView view;
    polygon.GetSilhouetteEdgeLines(ZGetMeshView(*camera, state), &view);
    EXPECT_EQ(view.primitiveCount, 5);
    CZVertexArrayLayout layout;
    int edgeCount = 0;
    polygon.GetSilhouetteEdgeVertices(&layout, &edgeCount);
    EXPECT_EQ(edgeCount, 5);
}

TEST_F(EdgeBuffers, CountWireframeLinesByPart) {
    CZMeshSurface* mesh = framework.Make<CZMeshSurface>();
    std::vector<CZVector3> positions = kCubeCorners;
    std::vector<TestFace> faces = kCubeFaces;
    positions.insert(positions.end(), {{5, 0, 0}, {6, 0, 0}, {5, 1, 0}});
    // The cube uses vertices 0 to 7, so this triangle shares none with it and is a part of its
    // own. Its 3 edges follow the 12 of the cube, whose diagonals aren't counted.
    faces.push_back({{8, 9, 10}});
    BuildMesh(mesh, positions, faces);
    CZGeometryAccess access(mesh, kLines);
    CZIndexBufferView view;
    std::vector<int> counts;
    mesh->GetWireframeLines(&view, &counts);
    EXPECT_EQ(view.primitiveCount, 15);
    EXPECT_EQ(counts, (std::vector<int>{12, 3}));
}

TEST_F(EdgeBuffers, ClipBoxesCoverARectangleOfTheScreen) {
    // 100 pixels show 10 units, so a box of 2 x 1 units covers 20 x 10 pixels in the middle.
    const CZRect viewport(0, 0, 100, 100);
    camera->SetOrthographic(true);
    camera->SetViewHeight(10);
    LookFrom({0, 0, 20});
    CZClipBox* box = framework.Make<CZClipBox>();
    box->SetParamFloat(kZParamCubeSizeX, 0, 2);
    box->ComputeScreenRect(viewport, camera);
    CZRect rect;
    EXPECT_FALSE(box->GetScreenRect(&rect));  // no shape uses the box yet
    EXPECT_TRUE(rect.IsEmpty());

    CZShape* shape = framework.Make<CZShape>();
    shape->SetKSAndGeometry(state, box);
    box->ComputeScreenRect(viewport, camera);
    EXPECT_TRUE(box->GetScreenRect(&rect));
    // At 10 pixels a unit, the box reaches from 50 - 10 = 40 across 20 pixels, and from 50 - 5 =
    // 45 down 10 pixels. The expected sizes are one larger and have a tolerance of one, which
    // leaves room for rounding outwards.
    EXPECT_NEAR(rect.x, 40, 1);
    EXPECT_NEAR(rect.width, 21, 1);
    EXPECT_NEAR(rect.y, 45, 1);
    EXPECT_NEAR(rect.height, 11, 1);

    // The shape shares this state, so the box moves with it. The rectangle has to be computed
    // again before it is asked for.
    state->SetPosition({0, 0, 50});  // behind the camera
    box->ComputeScreenRect(viewport, camera);
    EXPECT_FALSE(box->GetScreenRect(&rect));
    EXPECT_TRUE(rect.IsEmpty());
}
