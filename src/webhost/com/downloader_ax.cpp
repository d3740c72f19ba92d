/*
 * Feeds arriving bytes to the inherited parser and reports progress and the end to the page host.
 * When the parser has to wait, the stream, the byte count and a final result are kept in members,
 * and GoOn later replays the callbacks with them.
 */
#include "webhost/com/downloader_ax.h"

#include "core/status.h"
#include "entity/page_host.h"

bool CZDownloaderZWS_AX::IsOver() {
    return !GetOwner() || !GetRequest() || GetState() == kZRequestFailed || GetState() == kZRequestCancelled;
}

HRESULT CZDownloaderZWS_AX::OnProgress(DWORD received) {
    if (IsOver()) return E_ABORT;
    // The range test also rules out a division by zero, since a total of 0 fails it. With 512 of
    // 2048 bytes the host hears 0.25.
    if (received > 0 && received <= GetExpectedTotal())
        GetOwner()->OnDownloadProgress(GetRequest(), float(received) / float(GetExpectedTotal()));
    return S_OK;
}

HRESULT CZDownloaderZWS_AX::OnDataAvailable(DWORD received, IStream* stream) {
    if (IsOver()) return E_ABORT;
    // Kept before parsing, because the parser may start to wait and GoOn then needs both.
    m_stream = stream;
    m_received = received;
    int consumed = 0;
    // The received count covers the whole download, so only the difference is new: 5000 with 3000
    // already taken leaves 2000.
    const int status = Parse(int(received - GetTotalReceived()), stream, &consumed);
    if (ZFailed(status)) {
        Cancel(false);
        return E_ABORT;
    }

    // Discard any data after the end of the scene.
    if (IsComplete()) {
        char rest[4096];
        ULONG count = 0;
        while (SUCCEEDED(stream->Read(rest, sizeof rest, &count)) && count > 0) {
        }
    }
    return status == 0 ? S_FALSE : S_OK;
}

// A page function can cause data to arrive in the middle of a tick of the old scene. The parser then waits
// for the end of that tick.
bool CZDownloaderZWS_AX::StartWaiting() {
    // The counted reference in the callback keeps this object alive until GoOn has run.
    return GetOwner()->WaitForCall([self = CZComPtr<CZDownloaderZWS_AX>(this)] { self->GoOn(); });
}

void CZDownloaderZWS_AX::GoOn() {
    EndWaiting();
    // A reference of its own, because OnStopBinding can reset m_stream while the raw pointer is in
    // use.
    const CZComPtr<IStream> stream = m_stream;
    OnDataAvailable(m_received, stream.Get());
    // The end came while the parser was busy and was only noted, so it is handled now.
    if (m_stopped) OnStopBinding(m_result);
}

int CZDownloaderZWS_AX::EnsureBytes(int available, IStream* source, int* consumed) {
    while (GetBytesMissing() > 0) {
        size_t room = 0;
        uint8_t* buffer = AllocBuffer(&room);
        ULONG count = 0;
        source->Read(buffer, ULONG(room), &count);
        // Nothing more to read for now; the bytes taken so far are already counted.
        if (count == 0) return 0;
        AddReceived(count, consumed);
    }
    return kZDone;
}

static const char* GetReason(HRESULT result) {
    switch (result) {
        case S_OK:
            return nullptr;
        case INET_E_INVALID_URL:
            return "is no address that can be fetched";
        case INET_E_CANNOT_CONNECT:
            return "can't be reached";
        case INET_E_OBJECT_NOT_FOUND:
            return "isn't there";
        default:
            return "can't be fetched to its end";
    }
}

void CZDownloaderZWS_AX::TellEnd(HRESULT result) {
    EndOfSource(GetReason(result));
}

HRESULT CZDownloaderZWS_AX::OnStopBinding(HRESULT result) {
    m_stopped = true;
    m_result = result;
    if (IsBusy()) return S_OK;
    m_stream.Reset();
    IZWebBrowser* owner = GetOwner();
    if (!owner || !GetRequest()) return S_OK;
    TellEnd(result);
    const int state = GetState();
    const bool isFinal = state == kZRequestDone || state == kZRequestFailed || state == kZRequestCancelled;
    // A download that ends in any other state, such as one cut short, is reported as failed.
    owner->OnDownloadComplete(GetRequest(), isFinal ? state : int(kZRequestFailed));
    return S_OK;
}
