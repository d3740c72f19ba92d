// Gets the bytes behind an address. For the platform itself.
//
// One object makes one transfer, on the thread that calls Run; any other thread may cancel it.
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

    // Hands the bytes over as they come, until there are no more or the receiver answers
    // false. While a server says nothing, the receiver is called with no bytes now and then.
    // Answers S_OK, a failure of download.h, or E_ABORT when it was stopped.
    using Receiver = std::function<bool(const BYTE* data, size_t size)>;
    HRESULT Run(const Receiver& receive);
    void Cancel();

private:
    HRESULT ReadFile(const Receiver& receive);
    // Tells whether the bytes aren't packed in the way that the server says. For null it unpacks none.
    HRESULT Transfer(const Receiver& receive, bool* isMislabelled);

    std::string m_address;
    void* m_transfers;  // libcurl's, which Cancel wakes
    std::atomic<bool> m_cancelled = false;
};

// Why a local file can't be opened. One that is there may be unreadable, or one file too many.
HRESULT GetOpenFailure(const std::string& path);
// Whether an address is fetched over the network.
bool IsNetworkAddress(const std::string& address);
