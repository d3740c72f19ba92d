// The cost of a drag among many other objects: obstacles, and targets for snapping.
#include <benchmark/benchmark.h>
#include <cmath>

#include "interaction/collision_set.h"
#include "interaction/pos_aligner.h"
#include "interaction/snap_boxes.h"
#include "scene/full_ks.h"
#include "scene/macro_object_info.h"
#include "scene/null_object.h"
#include "support/test_framework.h"

namespace {

// A thousand boxes at different angles, some of them in the way of the drag.
class ObstacleField {
public:
    ObstacleField() {
        framework->CreateWorld();
        for (int i = 0; i < 1000; i++) {
            CZObject* obstacle = AddBox({float(i % 25 * 4), float(i / 25 * 4 - 80), 0});
            obstacle->GetKS()->SetOrientation(
                CZOrientation::FromAngles({float(i), float(i * 2), float(i * 3)}));
            obstacle->GetKS()->SetScale({3.9f, 2, 2});
        }
        start = {-10, 0.5f, 0};
        moving = AddBox(start);
        set.AddMovingObject(moving);
        set.CollectObstacles(framework);
    }
    CZObject* AddBox(const CZVector3& position) {
        auto* box = framework.Add<CZNullObject>();
        box->SetUnitBox();
        box->GetKS()->SetPosition(position);
        box->SetMacroObject(true);
        box->GetMacroObjectInfo()->SetFlag(kZMOObstacle, true);
        return box;
    }

    TestFramework framework;
    CZCollisionSet set;
    CZObject* moving = nullptr;
    CZVector3 start;
};

// The complete collision response of a frame: shorten the move, then slide along each axis.
void BM_BlockedDrag(benchmark::State& state) {
    ObstacleField field;
    for (auto _ : state) {
        CZVector3 displacement{20, 3, 0};
        field.set.RespondTranslation({&field.start, 1}, &displacement);
        benchmark::DoNotOptimize(displacement);
    }
}
BENCHMARK(BM_BlockedDrag);

// The arithmetic alone, for comparison: one test of all separating axes, for the obstacles near the way.
void BM_FifteenAxesOfNearPairs(benchmark::State& state) {
    ObstacleField field;
    const CZOBBNode moving(field.moving);
    std::vector<CZOBBNode> near;
    for (CZObject* object : *field.framework->GetMacroObjects()) {
        const CZVector3& position = object->GetKS()->GetPosition();
        if (object != field.moving && position.x < 14 && std::abs(position.y - 2) < 6)
            near.emplace_back(object);
    }
    state.counters["pairs"] = double(near.size());
    for (auto _ : state) {
        float least = 0;
        for (const CZOBBNode& node : near) {
            const CZVector3 way = node.GetCentre() - moving.GetCentre();
            CZVector3 axes[15];
            for (int i = 0; i < 3; i++) {
                axes[i] = moving.GetAxes().GetColumn(i);
                axes[3 + i] = node.GetAxes().GetColumn(i);
            }
            for (int i = 0; i < 9; i++) {
                axes[6 + i].SetCross(axes[i / 3], axes[3 + i % 3]);
                axes[6 + i].Normalize();
            }
            for (const CZVector3& axis : axes) {
                float reach = 0;
                for (int i = 0; i < 3; i++)
                    reach += std::abs(axis.Dot(axes[i])) * moving.GetHalfExtents()[i] +
                             std::abs(axis.Dot(axes[3 + i])) * node.GetHalfExtents()[i];
                least = std::min(least, std::abs(way.Dot(axis)) - reach);
            }
        }
        benchmark::DoNotOptimize(least);
    }
}
BENCHMARK(BM_FifteenAxesOfNearPairs);

// Drags half of the obstacles on a large floor: collects the others, and tests each object against those near
// it. The time per object should be independent of their number.
void BM_DragHalfOfAll(benchmark::State& state) {
    TestFramework framework;
    framework->CreateWorld();
    CZCollisionSet set;
    const auto side = int(std::sqrt(float(state.range(0))));
    for (int i = 0; i < side * side; i++) {
        auto* box = framework.Add<CZNullObject>();
        box->SetUnitBox();
        box->GetKS()->SetPosition({float(i % side) * 3, float(i / side) * 3, 0});
        box->SetMacroObject(true);
        box->GetMacroObjectInfo()->SetFlag(kZMOObstacle, true);
        if (i % 2) set.AddMovingObject(box);
    }
    for (auto _ : state) {
        set.CollectObstacles(framework);
        benchmark::DoNotOptimize(set.Collides());
        set.UpdateCollisionFlags(true);
    }
    state.SetItemsProcessed(state.iterations() * set.GetMovingCount());
}
BENCHMARK(BM_DragHalfOfAll)->RangeMultiplier(4)->Range(500, 8000)->Unit(benchmark::kMillisecond);

// A box among a thousand others. Each of them offers its corners, an edge and two faces for snapping.
class SnapRoom : public SnapBoxes {
public:
    explicit SnapRoom(bool mandatory) {
        for (int i = 0; i < 1000; i++) {
            const CZVector3 position(float(i % 10) * 2, float(i / 10 % 10) * 2, float(i / 100) * 2);
            AddCandidate(position, {1, 1, 1},
                         {"Nature=Point_AllCorners", "Nature=Line_SingleEdge&BBoxFace1=+X&BBoxFace2=+Y",
                          "Nature=Face_SingleFace&BBoxFace=+X", "Nature=Face_SingleFace&BBoxFace=+Y"});
        }
        const std::string option = mandatory ? "&Mandatory=1" : "";
        CZObject* moving = AddMoving({9, 9, 9.2f}, {1, 1, 1},
                                     {"Nature=Point_FaceCorners&BBoxFace=-Z", "Nature=Point_FaceCenter",
                                      "Nature=Face_SingleFace&BBoxFace=-X" + option});
        aligner.SetTolerance(&framework);
        aligner.SetMovingObject(moving);
        ZRefreshSnapBoxes(candidates);
        aligner.SetCandidates(candidates);
    }

    CZPosAligner aligner;
};

// Each frame of a drag runs one search. It should take only a small part of the frame's 16 ms.
void BM_SnapSearch(benchmark::State& state) {
    SnapRoom room(state.range(0) != 0);
    for (auto _ : state) room.aligner.FindMatches({0, 0, 100}, false);
    state.counters["matches"] = room.aligner.GetMatches().GetCount();
}
BENCHMARK(BM_SnapSearch)->ArgName("mandatory")->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);

}  // namespace
