// Batches of a thousand commands, as pages send them to set up a scene.
#include "core/aligned_block.h"
#include "support/test_framework.h"
#include "webhost/web_integration_mgr.h"

#include <benchmark/benchmark.h>

#include <string>

// 100 bytes a command.
static std::string MakeBatch(int commands) {
    std::string batch = "[";
    for (int i = 0; i < commands; ++i) {
        std::string item = R"({"cmd":"SetWebParamValue","name":"Item)" + std::to_string(i) + R"(","value":")";
        item.resize(97, 'x');
        batch += item + "\"},";
    }
    batch.back() = ']';
    return batch;
}

static void RunBatch(benchmark::State& state) {
    TestFramework framework;
    const std::string batch = MakeBatch(int(state.range(0)));
    for (auto _ : state) {
        char* answer = nullptr;
        int length = 0;
        framework->GetWebIntegrationMgr()->ExecCmdBatch(batch.c_str(), &answer, &length, framework);
        ZFree(answer);
    }
    state.SetBytesProcessed(int64_t(batch.size()) * state.iterations());
}
BENCHMARK(RunBatch)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

// What reading the same text takes at least.
static void ScanBatch(benchmark::State& state) {
    const std::string batch = MakeBatch(int(state.range(0)));
    for (auto _ : state) {
        int separators = 0;
        for (const char c : batch) separators += c == ',' || c == '"' || c == '{' || c == '}';
        benchmark::DoNotOptimize(separators);
    }
    state.SetBytesProcessed(int64_t(batch.size()) * state.iterations());
}
BENCHMARK(ScanBatch)->Arg(10000)->Unit(benchmark::kMillisecond);
