// What dragging asks for in every frame.
#include <benchmark/benchmark.h>

#include "interaction/pos_aligner.h"
#include "interaction/snap_boxes.h"

namespace {

// A box among a thousand others, in a room that is full of them. Each offers its corners, an edge and two
// faces.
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

// One search runs in each frame of a drag: it may take a small part of the 16 ms that a frame has.
void BM_SnapSearch(benchmark::State& state) {
    SnapRoom room(state.range(0) != 0);
    for (auto _ : state) room.aligner.FindMatches({0, 0, 100}, false);
    state.counters["matches"] = room.aligner.GetMatches().GetCount();
}
BENCHMARK(BM_SnapSearch)->ArgName("mandatory")->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);

}  // namespace
