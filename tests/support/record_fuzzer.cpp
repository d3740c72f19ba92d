#include "support/record_fuzzer.h"

#include <cstdio>
#include <cstring>
#include <gtest/gtest.h>
#include <new>
#include <random>
#include <signal.h>
#include <unistd.h>

#include "support/allocation_counter.h"
#include "support/memory_ostream.h"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/common_interface_defs.h>
#endif

namespace {

// The current input as text, so that it can be printed without allocating memory when the program crashes.
char s_input[1 << 16];

void PrintInput(const char* why) {
    for (const char* text : {"\n", why, " at this input:\n", static_cast<const char*>(s_input), "\n"})
        (void)!write(STDERR_FILENO, text, strlen(text));
}

void ReportSignal(int signal) {
    PrintInput(signal == SIGALRM ? "The reader hangs" : "The reader crashes");
    ::signal(signal, SIG_DFL);
    raise(signal);
}

// Handles the signals that end the program during a fuzz run. A sanitizer reports crashes itself, and calls
// us before it ends the program.
class CrashReports {
public:
#ifdef __SANITIZE_ADDRESS__
    CrashReports() {
        __sanitizer_set_death_callback([] { PrintInput("The reader fails"); });
        signal(SIGALRM, ReportSignal);
    }
    ~CrashReports() {
        __sanitizer_set_death_callback(nullptr);
    }
#else
    CrashReports() {
        for (int number : kSignals) signal(number, ReportSignal);
    }
    ~CrashReports() {
        for (int number : kSignals) signal(number, SIG_DFL);
    }

private:
    static constexpr int kSignals[] = {SIGALRM, SIGSEGV, SIGABRT, SIGFPE, SIGBUS, SIGILL};
#endif
};

std::string Damage(std::string bytes, std::mt19937* random) {
    if (bytes.empty()) return bytes;
    const auto below = [&](size_t limit) { return size_t((*random)() % limit); };
    for (size_t changes = 1 + below(3); changes; --changes) {
        const size_t at = below(bytes.size());
        const uint32_t kWords[] = {0,          1,          0xFFFFFFFF, 0x7FFFFFFF,
                                   0x80000000, 0x10000000, 0x00FFFFFF, 0x7FC00000};
        switch (below(5)) {
            case 0:
                bytes[at] = char((*random)());
                break;
            case 1:
                bytes[at] = char(bytes[at] ^ 1 << below(8));
                break;
            case 2: {
                const uint32_t word = kWords[below(std::size(kWords))];
                memcpy(&bytes[at], &word, std::min(sizeof(word), bytes.size() - at));
                break;
            }
            case 3: {
                // Insert a copy of other bytes, which are likely to have a meaning here, too.
                const size_t from = below(bytes.size()),
                             length = 1 + below(std::min<size_t>(16, bytes.size()));
                bytes.insert(at, bytes.substr(from, length));
                break;
            }
            case 4:
                // Replace one number, such as a reference, by another.
                bytes.replace(at, 4, bytes.substr(below(bytes.size()), 4));
                break;
        }
    }
    return bytes;
}

}  // namespace

void FuzzRecord(const std::string& good, const std::function<void(const uint8_t*, size_t)>& read,
                const FuzzLimits& limits) {
    const CrashReports reports;
    std::mt19937 random(limits.seed);

    const auto feed = [&](const std::string& bytes) {
        snprintf(s_input, sizeof(s_input), "%s", HexFromBytes(bytes).c_str());
        // With a block of exactly this size, the sanitizer detects every byte that is read past its end.
        const std::unique_ptr<uint8_t[]> block(new uint8_t[bytes.size()]);
        memcpy(block.get(), bytes.data(), bytes.size());

        alarm(unsigned(limits.seconds));
        AllocationCounter memory(limits.memory);
        bool escaped = false;
        try {
            read(block.get(), bytes.size());
        } catch (const std::bad_alloc&) {
            escaped = true;
        }
        alarm(0);
        memory.SetLimit(SIZE_MAX);
        EXPECT_FALSE(escaped || memory.GetFailures())
            << "asked for " << memory.GetLargest() << " bytes at " << s_input;
    };

    // Truncate the record after each byte or, if it is long, at about a thousand places.
    const size_t step = good.size() / 1000 + 1;
    for (size_t size = 0; size < good.size(); size += step) feed(good.substr(0, size));
    for (int i = 0; i < limits.rounds && !testing::Test::HasFailure(); ++i) feed(Damage(good, &random));
}
