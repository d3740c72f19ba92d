/*
 * Fetches an address on a thread and hands the bytes to a callback on the message loop. The thread
 * appends to m_arrived and posts a delivery, which moves the bytes to m_unread, where the callback
 * reads them through the stream. When the fetch has finished, the last delivery joins the thread,
 * reports the result and drops the reference that kept the binding alive. A plain path uses the
 * same delivery code, but without thread or message loop.
 */
#include "platform/download.h"

#include <algorithm>
#include <condition_variable>
#include <cstring>
#include <memory>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

#include "platform/com/com_ptr.h"
#include "platform/com/object.h"
#include "platform/com/stream.h"
#include "platform/fetch.h"
#include "platform/loop_work.h"
#include "platform/message_loop.h"
#include "platform/url.h"

namespace {

// A transfer pauses when this much has arrived and the message loop hasn't read it.
constexpr size_t kMaxWaiting = 4 * 1024 * 1024;

// One download: a thread fetches the bytes, and the message loop passes them to the callback, which reads
// them from this object.
class CZBinding final : public IStream, public CZComObject {
public:
    CZBinding(IUnknown* caller, const char* url, IBindStatusCallback* callback)
        : m_fetch(url), m_caller(caller), m_callback(callback) {}

    void Start();
    // Delivers everything within the call.
    HRESULT RunNow();
    void EndThread();
    const IUnknown* GetCaller() const { return m_caller.Get(); }
    bool IsDelivering() const { return m_delivering; }

    HRESULT Read(void* out, ULONG size, ULONG* read) override;
    HRESULT Write(const void*, ULONG, ULONG*) override { return E_NOTIMPL; }
    HRESULT Seek(int64_t, DWORD, uint64_t*) override { return E_NOTIMPL; }

private:
    void* FindInterface(const GUID& interfaceId) override { return FindAmong<IStream>(this, interfaceId); }

    // On the fetching thread.
    bool Arrive(const BYTE* data, size_t size);
    void Finish(HRESULT result);
    void PostDelivery();

    // On the user-interface thread.
    void Deliver();
    void DeliverArrived();
    void TellCallback(bool hasNews);
    bool Abort(HRESULT answer);
    void Cancel();
    void Stop(HRESULT result);

    CZFetch m_fetch;
    std::thread m_thread;

    std::mutex m_mutex;  // guards the members up to the next blank line
    std::condition_variable m_taken;
    std::vector<BYTE> m_arrived;
    // Set from posting a delivery until DeliverArrived has taken the bytes, so at most one is
    // outstanding.
    bool m_deliveryPosted = false;
    bool m_finished = false;
    bool m_cancelled = false;
    HRESULT m_result = S_OK;

    const CZComPtr<IUnknown> m_caller;
    CZComPtr<IBindStatusCallback> m_callback;
    // The first m_readPosition bytes have been read already; the next delivery drops them.
    std::vector<BYTE> m_unread;
    size_t m_readPosition = 0;
    uint64_t m_received = 0;
    bool m_started = false;
    bool m_ended = false;
    bool m_aborted = false;
    bool m_delivering = false;
    bool m_deliverAgain = false;
};

// Unfinished bindings, with a reference to each. If the process ends before they do, their threads are ended,
// and everything else is abandoned.
struct OpenBindings {
    std::vector<CZBinding*>& list = *new std::vector<CZBinding*>;
    ~OpenBindings() {
        for (CZBinding* binding : list) binding->EndThread();
    }
};

std::vector<CZBinding*>& GetOpenBindings() {
    static OpenBindings open;
    return open.list;
}

void CZBinding::Start() {
    // This reference is released in Stop. The thread and the posted deliveries hold a plain
    // pointer and rely on it.
    AddRef();
    GetOpenBindings().push_back(this);
    try {
        m_thread = std::thread([this] {
            Finish(m_fetch.Run([this](const BYTE* data, size_t size) { return Arrive(data, size); }));
        });
    } catch (const std::system_error&) {
        // The failure takes the usual way through the message loop, so the callback isn't called
        // before Start returns.
        Finish(INET_E_DOWNLOAD_FAILURE);  // there are too many threads
    }
}

HRESULT CZBinding::RunNow() {
    AddRef();
    GetOpenBindings().push_back(this);
    // Lets FinishDownloads return when the callback calls it, as this binding can't end before the
    // callback does.
    m_delivering = true;
    HRESULT result = m_fetch.Run([this](const BYTE* data, size_t size) {
        m_arrived.assign(data, data + size);
        DeliverArrived();
        return !m_aborted;
    });
    m_finished = true;
    m_result = result;
    CZComPtr<CZBinding> self(this);
    DeliverArrived();
    return m_aborted ? E_ABORT : result;
}

void CZBinding::Cancel() {
    m_fetch.Cancel();
    {
        // With the lock, the flag can't change between the check in Arrive and its sleep, where
        // the wake-up would be lost.
        std::lock_guard lock(m_mutex);
        m_cancelled = true;
    }
    m_taken.notify_all();
}

void CZBinding::EndThread() {
    Cancel();
    if (m_thread.joinable()) m_thread.join();
}

bool CZBinding::Arrive(const BYTE* data, size_t size) {
    std::unique_lock lock(m_mutex);
    // The limit is checked before adding, so the last piece may exceed it: with 4,194,303 bytes
    // waiting, 16,384 more are still accepted.
    m_taken.wait(lock, [this] { return m_cancelled || m_arrived.size() < kMaxWaiting; });
    if (m_cancelled) return false;
    m_arrived.insert(m_arrived.end(), data, data + size);
    PostDelivery();
    return true;
}

void CZBinding::Finish(HRESULT result) {
    std::lock_guard lock(m_mutex);
    m_finished = true;
    m_result = result;
    PostDelivery();
}

// The caller holds m_mutex. Three pieces of 1000 bytes that arrive before the loop gets to run
// make one delivery of 3000.
void CZBinding::PostDelivery() {
    if (m_deliveryPosted) return;
    m_deliveryPosted = true;
    PostToLoop([this] { Deliver(); });
}

void CZBinding::Deliver() {
    // A callback may run the message loop itself. Data that arrives there waits until the callback returns.
    if (m_delivering) {
        m_deliverAgain = true;
        return;
    }
    // Stop may release the last other reference, and m_deliverAgain is read after that.
    CZComPtr<CZBinding> self(this);
    m_delivering = true;
    do {
        m_deliverAgain = false;
        DeliverArrived();
    } while (m_deliverAgain);
    m_delivering = false;
}

void CZBinding::DeliverArrived() {
    // Drop the bytes already read, and add the new ones.
    m_unread.erase(m_unread.begin(), m_unread.begin() + ptrdiff_t(m_readPosition));
    m_readPosition = 0;
    bool finished, anyArrived;
    HRESULT result;
    {
        std::lock_guard lock(m_mutex);
        anyArrived = !m_arrived.empty();
        m_received += m_arrived.size();
        if (m_unread.empty()) {
            m_unread.swap(m_arrived);
        } else {
            m_unread.insert(m_unread.end(), m_arrived.begin(), m_arrived.end());
        }
        m_arrived.clear();
        // Cleared under the same lock that reads m_finished. Nothing is posted after Finish, so
        // once a delivery sees the end, no other is queued that would use a deleted binding.
        m_deliveryPosted = false;
        finished = m_finished;
        result = m_result;
    }
    m_taken.notify_all();

    m_ended = finished && SUCCEEDED(result);
    // The end counts as news even without new bytes, so that the callback can read S_FALSE from
    // the stream.
    const bool hasNews = anyArrived || m_ended;
    // A download that fails before any byte has arrived skips this, and the callback may get
    // OnStopBinding alone.
    if (!m_aborted && (hasNews || !finished)) TellCallback(hasNews);
    if (finished) Stop(m_aborted ? E_ABORT : result);
}

// Also called without new data, so that a callback can end a download whose server has stopped sending.
void CZBinding::TellCallback(bool hasNews) {
    if (!m_started) {
        m_started = true;
        LONG priority = 0;
        DWORD flags = 0;
        if (Abort(m_callback->OnStartBinding()) || Abort(m_callback->GetPriority(&priority)) ||
            Abort(m_callback->GetBindInfo(&flags))) {
            return;
        }
    }
    if (Abort(m_callback->OnProgress(DWORD(m_received)))) return;
    if (hasNews) Abort(m_callback->OnDataAvailable(DWORD(m_received), this));
}

// Only E_ABORT counts; other answers, including failures, let the download go on. OnStopBinding
// follows once the fetch has finished.
bool CZBinding::Abort(HRESULT answer) {
    if (answer != E_ABORT) return false;
    m_aborted = true;
    Cancel();
    return true;
}

void CZBinding::Stop(HRESULT result) {
    if (m_thread.joinable()) m_thread.join();
    m_callback->OnStopBinding(result);
    // The callback may hold the stream, which is this object; letting go of it breaks that cycle.
    m_callback.Reset();
    std::erase(GetOpenBindings(), this);
    Release();
}

// With 100 bytes unread, reading 64 twice gives 64 and S_OK, then 36 and E_PENDING, or S_FALSE if
// the download has ended successfully.
HRESULT CZBinding::Read(void* out, ULONG size, ULONG* read) {
    ULONG count = ULONG(std::min<size_t>(size, m_unread.size() - m_readPosition));
    if (count) memcpy(out, m_unread.data() + m_readPosition, count);
    m_readPosition += count;
    if (read) *read = count;
    if (count == size) return S_OK;
    return m_ended ? S_FALSE : E_PENDING;
}

}  // namespace

HRESULT URLOpenPullStreamA(IUnknown* caller, const char* url, IBindStatusCallback* callback) {
    if (!url || !*url || !callback) return E_INVALIDARG;
    auto binding = CZComPtr<CZBinding>::Adopt(new CZBinding(caller, url, callback));
    // Addresses with a scheme, "file" included, go through the thread.
    if (GetScheme(url).empty()) return binding->RunNow();
    binding->Start();
    return MK_S_ASYNCHRONOUS;
}

bool IsDownloadOpen(const IUnknown* caller) {
    return std::ranges::any_of(GetOpenBindings(), [caller](const CZBinding* binding) {
        return !caller || binding->GetCaller() == caller;
    });
}

void FinishDownloads() {
    constexpr int kLongestWait = 20;
    while (!std::ranges::all_of(GetOpenBindings(), &CZBinding::IsDelivering)) PumpMessages(kLongestWait);
}
