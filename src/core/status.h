// The status codes that operations return.
//
// A negative status is a failure, any other one a success. Test with ZFailed, don't compare with kZDone:
// "nothing to do" is a success too.
#pragma once

enum EZStatus : int {
    kZDone = 7,                // done, or something changed
    kZMoreWork = 10,           // a step is done, and there are more
    kZNothingToDo = 5555,      // not applicable
    kZFailed = -1,             // bad argument or general failure
    kZReadPastEnd = -3,        // a stream ended too early
    kZBadStream = -4,          // a stream failed, or has unexpected content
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
