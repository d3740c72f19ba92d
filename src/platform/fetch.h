// Gets the bytes behind an address. For the platform itself.
//
// Each object makes one transfer, on the thread that calls Run. Any other thread may cancel it.
#pragma once

#include <atomic>
#include <functional>
#include <string>

#include "platform/types.h"

class CZFetch {
public:
    // An http, https or ftp address, a file address or a plain path.
    explicit CZFetch(const std::string& address);
    ~CZFetch();
    CZFetch(const CZFetch&) = delete;
    CZFetch& operator=(const CZFetch&) = delete;

    // Passes on the bytes as they arrive, until the end or until the receiver returns false. Over the
    // network, the receiver is also called with no bytes at least twice a second, to let it stop a slow
    // transfer. Returns S_OK, a failure from download.h, or E_ABORT if it was stopped.
    using Receiver = std::function<bool(const BYTE* data, size_t size)>;
    HRESULT Run(const Receiver& receive);
    void Cancel();

private:
    HRESULT ReadFile(const Receiver& receive);
    // isMislabelled tells whether the data isn't compressed as the server claims. If it is null, nothing is
    // decompressed.
    HRESULT Transfer(const Receiver& receive, bool* isMislabelled);

    std::string m_address;
    void* m_transfers;  // the transfer as a libcurl multi handle, which Cancel wakes
    std::atomic<bool> m_cancelled = false;
};

// The reason why a local file can't be opened: it may be missing or unreadable, or too many files may be
// open.
HRESULT GetOpenFailure(const std::string& path);
