/*
 * Keeps one listener in a function-local static, created on first use, and passes it the reports;
 * installing another returns the previous one.
 */
#include "core/failure_report.h"

#include <utility>

static CZFailureListener& GetListener() {
    static CZFailureListener listener;
    return listener;
}

CZFailureListener ZSetFailureListener(CZFailureListener listener) {
    return std::exchange(GetListener(), std::move(listener));
}

void ZReportFailure(const std::string& text, bool isMinor) {
    if (const CZFailureListener& listener = GetListener()) listener(text, isMinor);
}
