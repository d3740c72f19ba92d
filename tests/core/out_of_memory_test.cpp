/*
 * Tests the handler that asks the user whether to quit when memory runs out. An AllocationCounter
 * makes allocations fail, a replaced message box answer plays the user, and the fixture installs
 * the handler and puts the previous one back. No means try again, Yes ends the process. The tests
 * also cover a failure during the question itself, several threads at once, and a box that gets no
 * answer.
 */
#include "core/out_of_memory.h"

#include <atomic>
#include <gtest/gtest.h>
#include <string>
#include <thread>
#include <vector>

#include "core/aligned_block.h"
#include "core/framework_mgr_interface.h"
#include "support/allocation_counter.h"
#include "support/message_box_answers.h"

namespace {

// Logs when the timers are paused and resumed.
class PausedFrameworks : public IZFrameworkMgr {
public:
    // Registers itself for the whole process, so the object must outlive each question asked
    // during the test.
    explicit PausedFrameworks(std::string* events) : m_events(events) { ZSetFrameworkMgr(this); }
    ~PausedFrameworks() { ZSetFrameworkMgr(nullptr); }
    void PauseAllTimers() override { *m_events += "pause "; }
    void ResumeAllTimers() override { *m_events += "resume "; }

private:
    std::string* m_events;
};

class OutOfMemoryTest : public testing::Test {
protected:
    // The previous handler is read by the initializer, before the body replaces it.
    OutOfMemoryTest() : m_previous(std::get_new_handler()) { ZInstallOutOfMemoryHandler(); }
    ~OutOfMemoryTest() override {
        std::set_new_handler(m_previous);
        ZFreeMemoryReserve();
    }

private:
    std::new_handler m_previous;
};

}  // namespace

TEST_F(OutOfMemoryTest, AsksOnceForEachFailureAndTriesAgainAfterNo) {
    std::string events;
    // Room for the whole log is set aside now, so that appending to it needs no memory while the
    // limit is in force.
    events.reserve(200);
    PausedFrameworks frameworks(&events);
    int questions = 0;
    // The counter is created after the answer that uses it, and only for the allocation, so the
    // limit doesn't hit the setup or the final checks.
    AllocationCounter* memory = nullptr;
    // The user frees memory before answering the second question.
    MessageBoxAnswer previous = SetMessageBoxAnswer([&](const char* text, const char* caption, UINT type) {
        EXPECT_STREQ(caption, "Orlyn 3D Viewer - Error");
        EXPECT_EQ(type & MB_TYPEMASK, MB_YESNO);
        events += "ask ";
        if (++questions == 2) memory->SetLimit(SIZE_MAX);
        return IDNO;
    });
    {
        AllocationCounter counter(1000);
        memory = &counter;
        // 50000 is over the limit of 1000. After the first No the retry fails again; the second
        // question lifts the limit, and the next try succeeds.
        void* block = ZAllocate(50000);
        EXPECT_NE(block, nullptr);
        ZFree(block);
    }
    // The answer refers to local variables and must be gone before they are.
    SetMessageBoxAnswer(std::move(previous));
    EXPECT_EQ(events, "pause ask resume pause ask resume ");
}

TEST_F(OutOfMemoryTest, AFailureWhileAskingThrowsAndTheQuestionComesOnceMore) {
    int questions = 0;
    MessageBoxAnswer previous = SetMessageBoxAnswer([&](const char*, const char*, UINT) {
        if (++questions == 1) {
            AllocationCounter full(0);
            // With a limit of 0 the nested allocation throws right out of the first question. This
            // ends the counter too, so the second question has memory again and its No makes the
            // handler return 1.
            ZFree(ZAllocate(5000));
            ADD_FAILURE() << "the allocation must throw";
        }
        return IDNO;
    });
    EXPECT_EQ(ZOutOfMemoryHandler(), 1);
    SetMessageBoxAnswer(std::move(previous));
    EXPECT_EQ(questions, 2);
}

TEST_F(OutOfMemoryTest, OtherThreadsShareTheAnswer) {
    std::atomic<int> questions = 0, open = 0, waiting = 0;
    MessageBoxAnswer previous = SetMessageBoxAnswer([&](const char*, const char*, UINT) {
        questions++;
        // Fails if two boxes are open at the same time. The loop below keeps the first box open
        // until all three threads have started.
        EXPECT_EQ(++open, 1);
        while (waiting < 3) std::this_thread::yield();
        open--;
        return IDNO;
    });
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; i++) {
        threads.emplace_back([&waiting] {
            // Counted before the call, so a thread may still reach the handler after the box has
            // closed and then ask its own question.
            waiting++;
            EXPECT_EQ(ZOutOfMemoryHandler(), 1);
        });
    }
    for (std::thread& thread : threads) thread.join();
    SetMessageBoxAnswer(std::move(previous));
    // Threads that run out of memory while a question is open share its answer. A later thread asks again.
    EXPECT_GE(questions, 1);
    EXPECT_LE(questions, 3);
}

using OutOfMemoryDeathTest = OutOfMemoryTest;

TEST_F(OutOfMemoryDeathTest, YesLeavesAndNoAnswerAtAllEndsTheProcess) {
    // This style starts the test program anew for each death test instead of going on in a forked
    // copy, which matters after tests with threads.
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    EXPECT_EXIT(
        {
            MessageBoxAnswers user({IDYES});
            ZOutOfMemoryHandler();
        },
        testing::ExitedWithCode(0), "");
    // With no answer set up, the handler must end the process with code 1 and write the message to
    // stderr.
    EXPECT_EXIT(ZOutOfMemoryHandler(), testing::ExitedWithCode(1), "running out of memory");
}
