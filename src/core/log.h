// Placeholder for a log: levels, a threshold, further ids and a choice of sink. The engine keeps no log:
// ZLogWrite does nothing.
#pragma once

enum EZLogLevel : int {
    kZLogCritical,
    kZLogAlert,
    kZLogError,
    kZLogWarn,
    kZLogNotice,
    kZLogInfo,
    kZLogDebug,
};

enum EZLogSink : int {
    kZLogSinkDefault = 1,
    kZLogSinkFile = 2,
    kZLogSinkOther = 3,
};

void ZLogWrite(int id, int a, int b, int level, const char* format, ...);

int ZLogGetThreshold();
void ZLogSetThreshold(int level);
void ZLogSetFlag(unsigned char flag);

// Returns the new id, 0 when the table is full. The name must outlive the log.
int ZLogAddUserId(const char* name);
const char* ZLogGetName(int id);  // of a level or an id; "" for an unused one

// Takes effect only when the file can be written.
void ZLogUseFileSink(const char* path);
void ZLogUseDefaultSink();
void ZLogUseOtherSink();
int ZLogGetSink();
