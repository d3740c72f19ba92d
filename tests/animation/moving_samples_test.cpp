// The sample scenes that move: whatever goes while they run, the rest runs on.
#include <gtest/gtest.h>

#include <deque>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "core/status.h"
#include "entity/clock.h"
#include "entity/data_map.h"
#include "entity/entity_addr.h"
#include "scene/world.h"
#include "support/stream_builder.h"
#include "support/test_framework.h"

namespace {

// A file that cannot be opened gives an empty string and no error here. Binary mode keeps the
// bytes of the stream untranslated.
std::string ReadSample(const char* name) {
    std::ifstream file(std::filesystem::path(SAMPLE_FOLDER) / name, std::ios::binary);
    std::ostringstream bytes;
    bytes << file.rdbuf();
    return bytes.str();
}

// References, since others go along with what is deleted.
std::deque<CZEntityAddr> ListEntities(const CZWorld* world) {
    std::deque<CZEntityAddr> entities;
    // A generic lambda, so that each list may hold pointers to its own entity class.
    const auto append = [&](const auto& list) {
        for (CZEntity* entity : list) entities.emplace_back(entity);
    };
    append(world->GetObjects());
    append(world->GetProcessors());
    append(world->GetProperties());
    append(world->GetDataMaps());
    return entities;
}

void Move(TestFramework& framework) {
    for (int i = 0; i < 3; ++i) framework.Tick(0.04f);
}

}  // namespace

class MovingSample : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(All, MovingSample, testing::Values("motion.tks", "forces.tks", "pointer.tks"));

TEST_P(MovingSample, RunsOnWithoutAnyOfItsParts) {
    // In each round every tenth entity goes, one after the other.
    constexpr size_t kRounds = 10;
    const std::string sample = ReadSample(GetParam());
    for (size_t round = 0; round < kRounds; ++round) {
        TestFramework framework;
        ASSERT_EQ(ReadSceneStream(framework, sample), kZDone);
        framework->GetClock()->Run();
        Move(framework);
        // The list is taken before anything is deleted, so an index keeps its meaning for the
        // whole round.
        const std::deque<CZEntityAddr> entities = ListEntities(framework->GetCurrentWorld());
        EXPECT_GT(entities.size(), 40u);
        // Round 3 deletes entities 3, 13, 23 and so on. With lists of equal length, the ten rounds
        // together try each index once.
        for (size_t i = round; i < entities.size(); i += kRounds) {
            // An earlier deletion may have taken this entity along, and its reference is then
            // empty.
            if (!entities[i].GetEntity()) continue;
            SCOPED_TRACE(testing::Message()
                         << "without " << i << ", of class " << entities[i].GetEntity()->GetTypeId());
            // Deletions add up within a round, so the scene must run on with less and less.
            framework->DeleteEntity(entities[i].GetEntity());
            Move(framework);
        }
        // What is left must also still be fit for writing.
        EXPECT_FALSE(WriteSceneStream(framework).empty());
    }
}
