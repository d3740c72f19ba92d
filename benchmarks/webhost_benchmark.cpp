// Large batches of commands, as pages send them to set up a scene, and pictures for the page.
#include <benchmark/benchmark.h>
#include <optional>
#include <string>

#include "core/aligned_block.h"
#include "core/param_value.h"
#include "framework/viewer3d.h"
#include "image/image_buffer.h"
#include "scene/null_object.h"
#include "scene/shape.h"
#include "support/page_commands.h"
#include "support/viewer_scene.h"
#include "webhost/web_commands.h"
#include "webhost/web_integration_mgr.h"
#include "webhost/web_param.h"

// Each command takes 100 bytes.
static std::string MakeBatch(int commands) {
    std::string batch = "[";
    for (int i = 0; i < commands; ++i) {
        std::string item = R"({"cmd":"SetWebParamValue","name":"Item)" + std::to_string(i) + R"(","value":")";
        // Pads the value so that the length doesn't depend on the number of digits. For item 7,
        // the text has 50 characters and gets 47 more; the closing quote, brace and comma then
        // bring it from 97 to 100.
        item.resize(97, 'x');
        batch += item + "\"},";
    }
    // The comma after the last command becomes the closing bracket, so a batch has 100 * commands
    // + 1 bytes. There has to be at least one command, or the opening bracket would be
    // overwritten.
    batch.back() = ']';
    return batch;
}

// Sets parameters by names that are registered in the scene, or by unknown ones.
static void RunBatch(benchmark::State& state, bool areRegistered) {
    TestFramework framework;
    framework->CreateWorld();
    auto* object = framework.Add<CZNullObject>();
    CZWebIntegrationMgr* manager = CZWebIntegrationMgr::Get(framework);
    const int group = manager->AddGroup();
    // For unknown names the loop doesn't run at all, so the manager has an empty group and each
    // lookup fails.
    for (int i = 0; areRegistered && i < int(state.range(0)); ++i) {
        auto param = std::make_shared<CZWebParam>();
        // The parameters have different names but the same target, the visibility of one object,
        // so the scene stays equally small for 1000 and 10,000 names.
        param->Bind(object, kZParamObjectVisible, 0, kZUnitNone);
        param->SetName(("Item" + std::to_string(i)).c_str());
        manager->AddWebParam(std::move(param), group);
    }
    const std::string batch = MakeBatch(int(state.range(0)));
    for (auto _ : state) {
        std::optional<std::string> answer;
        // The result isn't looked at, as the commands of UnknownNames can't find their parameters.
        // SetNamedParams does check it.
        manager->ExecCmdBatch(batch.c_str(), &answer);
    }
    state.SetBytesProcessed(int64_t(batch.size()) * state.iterations());
}
BENCHMARK_CAPTURE(RunBatch, UnknownNames, false)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(RunBatch, RegisteredNames, true)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

// Sets parameters that a stream has defined. Each name has to be found among all of them.
static void SetNamedParams(benchmark::State& state) {
    TestFramework framework;
    framework->CreateWorld();
    auto* object = framework.Add<CZNullObject>();
    CZWebIntegrationMgr* manager = CZWebIntegrationMgr::Get(framework);
    const int count = int(state.range(0));
    for (int i = 0; i < count; ++i) {
        auto param = std::make_shared<CZWebParam>();
        param->Bind(object, kZParamObjectVisible, 0, kZUnitNone);
        param->SetName(("Item" + std::to_string(i)).c_str());
        // Unlike in RunBatch, no group is given.
        manager->AddWebParam(std::move(param));
    }
    std::string batch = "[";
    for (int i = 0; i < count; ++i)
        batch += R"({"cmd":"SetWebParamValue","name":"Item)" + std::to_string(i) + R"(","value":"Yes"},)";
    batch.back() = ']';
    for (auto _ : state) {
        std::optional<std::string> answer;
        // Each name in the batch was added above, so anything but kZDone means that the measured
        // time isn't that of successful commands.
        if (manager->ExecCmdBatch(batch.c_str(), &answer) != kZDone)
            state.SkipWithError("a name wasn't found");
    }
}
// Both the commands and the parameters grow tenfold from 1000 to 10,000. If each command searched
// through all names, the time would grow about a hundredfold; with a lookup of constant cost,
// about tenfold.
BENCHMARK(SetNamedParams)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

// For comparison, a single pass over the text of a batch.
static void ScanBatch(benchmark::State& state) {
    const std::string batch = MakeBatch(int(state.range(0)));
    for (auto _ : state) {
        int separators = 0;
        // Adds the comparisons as 0 or 1. Each command has 12 quotes, 2 braces and 3 commas, but
        // the last comma of the batch is a bracket, so 10,000 commands give 169,999.
        for (const char c : batch) separators += c == ',' || c == '"' || c == '{' || c == '}';
        benchmark::DoNotOptimize(separators);
    }
    state.SetBytesProcessed(int64_t(batch.size()) * state.iterations());
}
BENCHMARK(ScanBatch)->Arg(10000)->Unit(benchmark::kMillisecond);

// A script moves and measures each of many objects in a group: in turns, or all moves first.
static void MoveAndMeasure(benchmark::State& state, bool inTurns) {
    ViewerScene scene;
    auto* room = scene.framework.Add<CZNullObject>();
    const int count = int(state.range(0));
    for (int i = 0; i < count; ++i) {
        CZShape* thing = scene.AddQuad({float(i), 0, 0}, 1, 1, {1, 1, 1});
        // The page commands below address ZMO[0] to ZMO[count - 1], so each quad has to become a
        // macro object.
        thing->SetMacroObject(true);
        TieToGroup(scene.framework, thing->GetKS(), room->GetKS());
    }
    scene.framework.Tick(0.1f);

    const PageCommands page(scene.framework);
    const auto name = [](int i) { return "ZMO[" + std::to_string(i) + "]."; };
    int round = 0;
    for (auto _ : state) {
        // The place differs in each round, "0 0 1", then "0 0 2", so no move repeats the value
        // that the object already has.
        const std::string place = "0 0 " + std::to_string(++round);
        for (int i = 0; i < count; ++i) {
            page.Set((name(i) + "RelPos").c_str(), place.c_str());
            if (inTurns) page.Get((name(i) + "MeasurementInfo").c_str());
        }
        // Both variants make the same calls, one Set and one Get for each object, and differ only
        // in their order. If each measurement after a move had to go through the whole group,
        // InTurns would grow a hundredfold from 200 to 2000 objects.
        for (int i = 0; i < count && !inTurns; ++i) page.Get((name(i) + "MeasurementInfo").c_str());
    }
}
BENCHMARK_CAPTURE(MoveAndMeasure, InTurns, true)->Arg(200)->Arg(2000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(MoveAndMeasure, AllMovesFirst, false)->Arg(200)->Arg(2000)->Unit(benchmark::kMillisecond);

// ---- Pictures for the page

// A scene for full-size pictures. Apart from drawing, a picture should take little longer than its encoding.
struct PictureScene {
    PictureScene() {
        // Ten by ten quads, centred: x runs from -27 to 27 and y from -18 to 18. The colour steps
        // repeat after 7, 5 and 3 quads, so together only after 105, and all hundred colours
        // differ.
        for (int i = 0; i < 100; ++i)
            scene.AddQuad({float(i % 10) * 6 - 27, float(i / 10) * 4 - 18, 0}, 5, 3,
                          {float(i % 7) / 6, float(i % 5) / 4, float(i % 3) / 2});
        // The small viewer has the same proportions as the full picture: 64 / 36 = 1920 / 1080 =
        // 16 / 9.
        scene.AddWindowlessViewer(64, 36);
    }
    ViewerScene scene{36};
};
constexpr int kWidth = 1920, kHeight = 1080;

static void ExportPicture(benchmark::State& state) {
    PictureScene picture;
    for (auto _ : state) {
        std::optional<std::string> answer;
        // The size is part of the request's text, so it has to be changed together with kWidth and
        // kHeight for the result to stay comparable with DeliverPicture.
        CZWebIntegrationMgr::Get(picture.scene.framework)
            ->GetWebParam("ZGetImageStream_JPEG(1920,1080)", &answer);
    }
}
BENCHMARK(ExportPicture)->Unit(benchmark::kMillisecond);

static void DeliverPicture(benchmark::State& state, bool encodeOnly) {
    PictureScene picture;
    CZViewer3D* viewer = picture.scene.AddWindowlessViewer(kWidth, kHeight);
    CZImageBuffer image;
    // The picture is drawn once, before the loop, so the loop measures only what happens to
    // finished pixels.
    viewer->RenderRegionToImage(0, &image);
    for (auto _ : state) {
        if (encodeOnly) {
            // Encodes with the same setting, 2, as the other branch, so the difference between
            // WholeAnswer and EncodingOnly is the cost of turning the encoded picture into text.
            CZBufferPtr data;
            int size = 0;
            image.EncodeJPEG(2, &data, &size);
        } else {
            std::string answer;
            ZWriteImageText(image, 2, &answer);
        }
    }
}
BENCHMARK_CAPTURE(DeliverPicture, WholeAnswer, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(DeliverPicture, EncodingOnly, true)->Unit(benchmark::kMillisecond);
