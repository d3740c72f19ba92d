// Finds the closest hits in a mesh of a million triangles, for the rays of a camera and for random rays, with
// one thread and with eight. If Embree is installed, it traces the same rays for comparison.
#include <benchmark/benchmark.h>
#include <cstdint>

#include "bumpy_ball.h"
#include "core/rt_ray.h"
#include "core/scalar.h"
#include "geometry/kd_tree.h"
#ifdef HAVE_EMBREE
#include <embree3/rtcore.h>
#endif

namespace {

// Measures how many rays per second find their closest hit in a bumpy ball, through the mesh's own
// kd-tree and, if HAVE_EMBREE is defined, through an Embree scene with the same vertices and
// triangles. GetRays and GetBall make the rays and the mesh once, and the threads of a run share
// them. TraceAll does the timing and counting for both tracers, each of which passes in a callable
// that traces one line.
struct Line {
    CZVector3 from, direction;
};

constexpr int kRays = 2048 * 2048, kBlock = 1 << 15;

// The rays of a camera in front of the ball, row by row.
std::vector<Line> MakePrimaryRays() {
    std::vector<Line> lines(kRays);
    for (int i = 0; i < kRays; i++) {
        // Adding a half sends each ray through the centre of its pixel. The window reaches 0.4 to
        // each side at distance 1, so in the plane z = 0, 3000 away, it covers 1200 to each side.
        const float x = (float(i % 2048) + 0.5f) / 2048, y = (float(i / 2048) + 0.5f) / 2048;
        CZVector3 direction(0.4f * (2 * x - 1), 0.4f * (2 * y - 1), -1);
        lines[i] = {{0, 0, 3000}, direction * (1 / direction.Length())};
    }
    return lines;
}

// Gives a fixed value from 0 up to but not including 1 for each q, with no state between calls.
// Adding 1 matters for q = 0, which the steps below would otherwise leave at 0. The last shift
// keeps 24 bits, as many as a float holds exactly, so the result cannot round up to 1.
float Hash(uint64_t q) {
    uint64_t z = (q + 1) * 0x9E3779B97F4A7C15;
    z = (z ^ z >> 30) * 0xBF58476D1CE4E5B9;
    z = (z ^ z >> 27) * 0x94D049BB133111EB;
    return float((z ^ z >> 31) >> 40) / float(1 << 24);
}

// A uniform z and an independent angle spread the points evenly, since slices of equal height have
// equal areas on a sphere. Point m uses the hash numbers 2m and 2m + 1, so no two points share
// one.
CZVector3 GetSpherePoint(uint64_t m) {
    const float z = 1 - 2 * Hash(2 * m), angle = kZTwoPi * Hash(2 * m + 1);
    const float r = std::sqrt(std::max(0.0f, 1 - z * z));
    return CZVector3(r * std::cos(angle), r * std::sin(angle), z) * 1200;
}

// Rays between random points around the ball.
std::vector<Line> MakeIncoherentRays() {
    std::vector<Line> lines(kRays);
    for (int i = 0; i < kRays; i++) {
        // Ray i joins points 2i and 2i + 1: ray 3 runs from point 6 to point 7. No point serves
        // two rays.
        const CZVector3 from = GetSpherePoint(2 * uint64_t(i));
        const CZVector3 way = GetSpherePoint(2 * uint64_t(i) + 1) - from;
        lines[i] = {from, way * (1 / way.Length())};
    }
    return lines;
}

enum ERays { kPrimary, kIncoherent };

const std::vector<Line>& GetRays(ERays kind) {
    // The first call makes both sets, whichever is asked for, and other threads wait until they
    // are complete. Their order has to match ERays, which is the index.
    static const std::vector<Line> rays[] = {MakePrimaryRays(), MakeIncoherentRays()};
    return rays[kind];
}

// Traces the rays in blocks, each thread in an order of its own. trace returns whether a ray hits.
template <class Trace>
void TraceAll(benchmark::State& state, ERays kind, Trace&& trace) {
    const std::vector<Line>& rays = GetRays(kind);
    int64_t hits = 0;
    int block = state.thread_index() * 41;
    for (auto _ : state) {
        // There are 4194304 / 32768 = 128 blocks. As 37 is odd, it shares no factor with 128, so
        // 128 steps in a row visit each block once. Thread 0 takes blocks 0, 37, 74, 111, 20;
        // thread 1 begins at 41 * 37 % 128 = 109.
        const Line* first = &rays[size_t(block++ * 37 % (kRays / kBlock)) * kBlock];
        for (int i = 0; i < kBlock; i++) hits += trace(first[i]);
    }
    state.SetItemsProcessed(state.iterations() * kBlock);
    // Each thread reports its own fraction of hits, and kAvgThreads averages them, so the value
    // does not grow with the number of threads.
    state.counters["hits"] = benchmark::Counter(double(hits) / double(state.iterations() * kBlock),
                                                benchmark::Counter::kAvgThreads);
}

CZMeshSurface* GetBall() {
    static CZMeshSurface ball;
    // Building in the initializer of a static lets the first caller fill the mesh while any others
    // wait for it.
    static const bool built = [] {
        BuildBumpyBall(&ball, kMillionTriangles);
        return true;
    }();
    (void)built;
    return &ball;
}

constexpr unsigned kForRays = kZGeomReadPositions | kZGeomReadFaceNormals | kZGeomReadRenderVertices;

void BuildBallTree(benchmark::State& state) {
    CZMeshSurface* ball = GetBall();
    CZGeometryAccess access(ball, kForRays);
    const CZKdTreeParams params;
    for (auto _ : state) {
        // Made anew in each iteration, so the time includes reserving the buffers as well as
        // releasing the old tree.
        CZKdTreeBuildBuffers buffers;
        buffers.Reserve(ball->GetTriangleCount(), 0);
        ball->ReleaseKdTree();
        ball->PrepareKdTree(true, &params, &buffers);
    }
    state.counters["MB"] = double(ball->GetKdTree()->GetBuildStats().memoryUsed) / 1e6;
}
BENCHMARK(BuildBallTree)->Unit(benchmark::kMillisecond);

void TraceTree(benchmark::State& state, ERays kind) {
    // Static, like the tree below, so that one access serves all threads and stays open between
    // the runs. It comes first because the build needs the mesh data too.
    static CZGeometryAccess access(GetBall(), kForRays);
    static const CZMeshSurface* ready = [] {
        const CZKdTreeParams params;
        CZKdTreeBuildBuffers buffers;
        buffers.Reserve(GetBall()->GetTriangleCount(), 0);
        GetBall()->PrepareKdTree(true, &params, &buffers);
        return GetBall();
    }();
    CZMeshSurface* ball = const_cast<CZMeshSurface*>(ready);
    // Each thread has its own state, since they trace through the shared mesh at the same time.
    CZKdTreeTraversalState traversal;
    TraceAll(state, kind, [&](const Line& line) {
        CZRTRay ray;
        ray.Aim(line.from, line.direction);
        CZRTPixelHit hit;
        return ball->IntersectRay(&ray, &hit, &traversal);
    });
}
BENCHMARK_CAPTURE(TraceTree, Primary, kPrimary)->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK_CAPTURE(TraceTree, Incoherent, kIncoherent)->Threads(1)->Threads(8)->UseRealTime();

#ifdef HAVE_EMBREE
RTCScene GetEmbreeScene() {
    static const RTCScene scene = [] {
        RTCDevice device = rtcNewDevice(nullptr);
        RTCScene made = rtcNewScene(device);
        RTCGeometry geometry = rtcNewGeometry(device, RTC_GEOMETRY_TYPE_TRIANGLE);
        CZMeshSurface* ball = GetBall();
        CZGeometryAccess access(ball, kForRays);
        // Embree allocates the buffer and steps through it by sizeof(CZVector3), reading three
        // floats from the start of each element.
        const auto vertices = static_cast<CZVector3*>(
            rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3, sizeof(CZVector3),
                                    size_t(ball->GetVertexCount())));
        for (int i = 0; i < ball->GetVertexCount(); i++) vertices[i] = ball->GetPosition(i);
        const auto indices =
            static_cast<int*>(rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3,
                                                      3 * sizeof(int), size_t(ball->GetTriangleCount())));
        for (int t = 0; t < ball->GetTriangleCount(); t++) ball->GetTriangleVertices(t, indices + 3 * t);
        // The geometry is committed after its buffers are filled, and the scene after the geometry
        // is attached. Committing the scene builds Embree's search structure, here outside the
        // timed loop.
        rtcCommitGeometry(geometry);
        rtcAttachGeometry(made, geometry);
        rtcCommitScene(made);
        return made;
    }();
    return scene;
}

void TraceEmbree(benchmark::State& state, ERays kind) {
    const RTCScene scene = GetEmbreeScene();
    RTCIntersectContext context;
    rtcInitIntersectContext(&context);
    TraceAll(state, kind, [&](const Line& line) {
        RTCRayHit query = {};
        query.ray.org_x = line.from.x;
        query.ray.org_y = line.from.y;
        query.ray.org_z = line.from.z;
        query.ray.dir_x = line.direction.x;
        query.ray.dir_y = line.direction.y;
        query.ray.dir_z = line.direction.z;
        // The zeroed query would have an empty range and a mask that can exclude geometry, so both
        // are opened fully. Embree writes geomID only on a hit, so it has to start as invalid for
        // the test below to work.
        query.ray.tfar = FLT_MAX;
        query.ray.mask = ~0u;
        query.hit.geomID = RTC_INVALID_GEOMETRY_ID;
        rtcIntersect1(scene, &context, &query);
        return query.hit.geomID != RTC_INVALID_GEOMETRY_ID;
    });
}
BENCHMARK_CAPTURE(TraceEmbree, Primary, kPrimary)->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK_CAPTURE(TraceEmbree, Incoherent, kIncoherent)->Threads(1)->Threads(8)->UseRealTime();
#endif

}  // namespace
