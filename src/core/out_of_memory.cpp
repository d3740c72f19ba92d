#include "core/out_of_memory.h"

#include <atomic>
#include <cstdlib>
#include <mutex>

#include "core/framework_mgr_interface.h"
#include "core/message_box.h"

namespace {

std::atomic<void*> s_reserve;

// Held by the thread that asks the user.
std::mutex s_questionLock;
std::atomic<unsigned> s_answerCount;
thread_local bool t_isAsking;

// Allocations in these steps may fail too, which ends them with an exception.
template <class TStep>
void TryStep(TStep step) {
    try {
        step();
    } catch (const std::bad_alloc&) {
    }
}

// kZAnswerOther when the box couldn't be shown.
int AskToLeave() {
    int answer = kZAnswerOther;
    TryStep([&answer] {
        answer = ZShowMessageBox(
            kZMessageQuestion,
            "This application is running out of memory. Do you want to leave this application ?\n\n"
            "If you want to leave this application, click Yes (all data in this application will be "
            "lost).\nOtherwise, if you want to stay in this application, you should close other "
            "applications and then click No.",
            "Orlyn 3D Viewer - Error");
    });
    return answer;
}

void RunHandler() {
    ZOutOfMemoryHandler();
}

}  // namespace

std::new_handler ZInstallOutOfMemoryHandler() {
    ZAllocMemoryReserve();
    std::set_new_handler(RunHandler);
    return RunHandler;
}

int ZOutOfMemoryHandler() {
    if (t_isAsking) throw std::bad_alloc();

    // If another thread has got an answer meanwhile, it is valid for this one too.
    unsigned answersBefore = s_answerCount;
    std::lock_guard lock(s_questionLock);
    if (s_answerCount != answersBefore) return 1;

    t_isAsking = true;
    IZFrameworkMgr* manager = ZGetFrameworkMgr();
    if (manager) TryStep([manager] { manager->PauseAllTimers(); });

    int answer = AskToLeave();
    if (answer == kZAnswerOther) {
        ZFreeMemoryReserve();
        answer = AskToLeave();
    }
    // Without anyone to answer, the retries would never end.
    if (answer == kZAnswerOther) std::_Exit(EXIT_FAILURE);
    if (answer == kZAnswerYes) std::_Exit(EXIT_SUCCESS);

    ZAllocMemoryReserve();
    if (manager) TryStep([manager] { manager->ResumeAllTimers(); });
    s_answerCount++;
    t_isAsking = false;
    return 1;
}

void ZAllocMemoryReserve() {
    if (s_reserve) return;
    void* reserve = std::malloc(10240);
    void* none = nullptr;
    if (!s_reserve.compare_exchange_strong(none, reserve)) std::free(reserve);
}

void ZFreeMemoryReserve() {
    std::free(s_reserve.exchange(nullptr));
}
