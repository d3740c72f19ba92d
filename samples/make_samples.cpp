// Writes all sample scenes into a folder: make_samples FOLDER
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "core/status.h"
#include "framework/framework.h"
#include "framework/framework_mgr.h"
#include "framework/processor_graph.h"
#include "framework/update_scheduler.h"
#include "sample_scene.h"
#include "support/stream_builder.h"
#include "webhost/web_integration_mgr.h"

namespace {

// Each row pairs the name of a file in the target folder with the function that fills the
// framework. A new scene needs a row here to be written.
constexpr struct {
    const char* name;
    void (*build)(CZFramework* framework);
} kScenes[] = {
    {"first.tks", BuildFirstScene},     {"motion.tks", BuildMotionScene},
    {"forces.tks", BuildForcesScene},   {"clockwork.tks", BuildClockworkScene},
    {"pointer.tks", BuildPointerScene}, {"touch.tks", BuildTouchScene},
    {"room.tks", BuildRoomScene},       {"chair.tks", BuildChairScene},
    {"traced.tks", BuildTracedScene},
};

// Gives every scene a framework of its own, so nothing carries over from one to the next.
std::string MakeStream(void (*build)(CZFramework* framework)) {
    CZFramework* framework = CZFrameworkMgr::Get()->CreateFramework(false, true, nullptr);
    CZWebIntegrationMgr::Create(framework);
    framework->Init(nullptr, nullptr, nullptr, nullptr);
    build(framework);

    // Simulations run in small steps only if the stored order marks their processors.
    CZUpdateScheduler* scheduler = framework->GetUpdateScheduler();
    // A scene without processors skips this. Otherwise both calls must come before the stream is
    // written, since the marks are stored in it.
    if (scheduler->GetGraph()->GetNodeCount() > 0) {
        scheduler->GetGraph()->MarkSubStepNodes();
        scheduler->SetKeepStreamOrder(true);
    }
    // The string holds the result, so it outlives the framework that is released below.
    std::string stream = WriteSceneStream(framework);
    framework->Shutdown();
    CZFrameworkMgr::Get()->ReleaseFramework(framework);
    return stream;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 2) {
        fputs("make_samples FOLDER\n", stderr);
        return 2;
    }
    // The scenes create picture files, which are stored in the streams and not needed afterwards.
    const std::filesystem::path folder = std::filesystem::absolute(argv[1]);
    const std::filesystem::path scratch = std::filesystem::temp_directory_path() / "make_samples";
    bool areWritten = true;
    for (const auto& scene : kScenes) {
        std::filesystem::create_directories(scratch);
        // The scenes save pictures under bare names such as floor.jpg, which land in the working
        // directory. This change of directory is why the target folder was made absolute first.
        std::filesystem::current_path(scratch);
        const std::string stream = MakeStream(scene.build);
        // Leaves the scratch folder before deleting it, as some systems refuse to remove the
        // working directory. Deleting it after each scene keeps equal picture names apart.
        std::filesystem::current_path("/");
        std::filesystem::remove_all(scratch);

        const std::filesystem::path target = folder / scene.name;
        std::ofstream file(target, std::ios::binary);
        file.write(stream.data(), std::streamsize(stream.size()));
        file.close();
        // Checked after close, because a failure to write buffered data may show only then. A
        // missing target folder also ends up here, as the file can't be opened.
        const bool isWritten = !stream.empty() && file.good();
        if (isWritten) printf("%s: %zu bytes\n", target.c_str(), stream.size());
        areWritten &= isWritten;
    }
    // One failed scene doesn't stop the others, but it makes the exit code 1. Wrong usage gives 2.
    return areWritten ? 0 : 1;
}
