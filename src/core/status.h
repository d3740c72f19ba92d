// The status codes that operations answer.
//
// A status below zero is a failure, every other one a success. Test with ZFailed, not with a
// comparison to kZDone: "nothing to do" is a success too.
#pragma once

enum EZStatus : int {
    kZDone = 7,                // done, or something changed
    kZMoreWork = 10,           // a step is done and more are to come
    kZNothingToDo = 5555,      // not applicable
    kZFailed = -1,             // bad argument or general failure
    kZReadPastEnd = -3,        // a stream ended too early
    kZBadStream = -4,          // a stream failed or holds something else than expected
    kZWriteFailed = -5,        // a stream took no more bytes
    kZNoScene = -6,            // no scene is loaded
    kZBusy = -8,               // a download was refused
    kZBadArguments = -81,      // malformed arguments or an unrecognised batch command
    kZUnknownCommand = -9999,  // an unrecognised command
    kZUnknownParam = -12345,   // an unrecognised web parameter
};

constexpr bool ZFailed(int status) {
    return status < 0;
}
