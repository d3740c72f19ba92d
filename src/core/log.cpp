/*
 * Keeps the settings of a log in one static object, which the functions read and change without a
 * lock. ZLogWrite is empty, so no setting has an effect on output.
 */
#include "core/log.h"

#include "core/engine_string.h"

namespace {

constexpr int kMaxNames = 20;

struct LogState {
    // The first seven indices are the EZLogLevel values, so added ids share the table and run from
    // 7 to 19.
    const char* names[kMaxNames] = {"Critical", "Alert", "Error", "Warn", "Notice", "Info", "Debug"};
    int nameCount = 7;
    int threshold = kZLogInfo;
    unsigned char flag = 1;
    int sink = kZLogSinkDefault;
    CZString path;
};

LogState& GetLog() {
    static LogState log;
    return log;
}

void UseSink(EZLogSink sink) {
    GetLog().sink = sink;
    // Clearing the path here means that ZLogUseFileSink must assign its path after this call.
    GetLog().path.Clear();
}

}  // namespace

void ZLogWrite(int id, int a, int b, int level, const char* format, ...) {}

int ZLogGetThreshold() {
    return GetLog().threshold;
}

void ZLogSetThreshold(int level) {
    GetLog().threshold = level;
}

void ZLogSetFlag(unsigned char flag) {
    GetLog().flag = flag;
}

int ZLogAddUserId(const char* name) {
    LogState& log = GetLog();
    if (log.nameCount == kMaxNames) return 0;
    const int id = log.nameCount++;
    log.names[id] = name;
    ZLogWrite(id, 0, 0, kZLogInfo, "Adding user logging Id %s", name);
    return id;
}

const char* ZLogGetName(int id) {
    const LogState& log = GetLog();
    return id >= 0 && id < log.nameCount && log.names[id] ? log.names[id] : "";
}

void ZLogUseFileSink(const char* path) {
    // Opening for writing tests the path, and also creates or empties the file. On failure the
    // previous sink stays.
    FILE* file = CZString(path).Open("w");
    if (!file) return;
    fclose(file);
    UseSink(kZLogSinkFile);
    GetLog().path.AssignCStr(path);
}

void ZLogUseDefaultSink() {
    UseSink(kZLogSinkDefault);
}

void ZLogUseOtherSink() {
    UseSink(kZLogSinkOther);
}

int ZLogGetSink() {
    return GetLog().sink;
}
