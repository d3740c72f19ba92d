// Passes a scene stream to its parser as the data arrives.
#pragma once

#include "persist/stream_downloader.h"
#include "platform/com/com_ptr.h"
#include "platform/com/object.h"
#include "platform/com/stream.h"
#include "platform/download.h"
#include "webhost/com/module.h"

class CZDownloaderZWS_AX final : public IBindStatusCallback, public CZComObject, public CZDownloaderZWS {
public:
    // IBindStatusCallback
    HRESULT OnProgress(DWORD received) override;
    HRESULT OnDataAvailable(DWORD received, IStream* stream) override;
    HRESULT OnStopBinding(HRESULT result) override;

    // Tells the parser that no more data arrives. Call this for downloads that fail before they begin.
    void TellEnd(HRESULT result);

private:
    ~CZDownloaderZWS_AX() override = default;
    void* FindInterface(const GUID& interfaceId) override {
        return FindAmong<IBindStatusCallback>(this, interfaceId);
    }
    int EnsureBytes(int available, IStream* source, int* consumed) override;
    bool StartWaiting() override;
    void GoOn();
    // Whether the download has failed or was cancelled, or the page host has dropped it.
    bool IsOver();

    CZModuleLock m_moduleLock;

    // Data that arrived while the parser was waiting.
    CZComPtr<IStream> m_stream;
    DWORD m_received = 0;
    bool m_stopped = false;
    HRESULT m_result = S_OK;  // the final result of the download
};
