// Downloads: streams that arrive piece by piece, and whole files in the cache.
//
// Addresses of http, https and ftp are fetched; file addresses and plain paths are
// read from the disk. A blank and "%20" mean the same in an address.
#pragma once

#include "platform/com/types.h"

struct IStream;

// Returned when the download continues after the call.
constexpr HRESULT MK_S_ASYNCHRONOUS = HRESULT(0x000401E8);

// Error codes of bindings.
constexpr HRESULT INET_E_INVALID_URL = HRESULT(0x800C0002);
constexpr HRESULT INET_E_CANNOT_CONNECT = HRESULT(0x800C0004);
constexpr HRESULT INET_E_OBJECT_NOT_FOUND = HRESULT(0x800C0006);
constexpr HRESULT INET_E_DOWNLOAD_FAILURE = HRESULT(0x800C0008);

// Receives the progress of a download. Returning E_ABORT ends the binding.
struct IBindStatusCallback : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(4);

    // Called once, before the first byte; E_NOTIMPL means that the defaults are fine.
    virtual HRESULT OnStartBinding() { return E_NOTIMPL; }
    virtual HRESULT GetPriority(LONG* priority) { return E_NOTIMPL; }
    virtual HRESULT GetBindInfo(DWORD* flags) { return E_NOTIMPL; }
    // Part of the interface, but never called.
    virtual HRESULT OnLowResource() { return E_NOTIMPL; }
    virtual HRESULT OnObjectAvailable(const GUID& interfaceId, IUnknown* object) { return E_NOTIMPL; }

    // In both calls, received is the total number of bytes so far. OnProgress is also called at intervals
    // while no data arrives.
    virtual HRESULT OnProgress(DWORD received) = 0;
    // The stream returns S_OK, E_PENDING when it has no more bytes for now, and S_FALSE at its end. Unread
    // bytes are kept for the next call.
    virtual HRESULT OnDataAvailable(DWORD received, IStream* stream) = 0;
    // Always called exactly once, at the end: with S_OK or the failure.
    virtual HRESULT OnStopBinding(HRESULT result) = 0;
};

// Starts a download and returns MK_S_ASYNCHRONOUS. All data and failures are delivered by the message loop,
// and the binding holds the callback until it has finished. Only a plain local path, as returned by
// URLDownloadToCacheFileA, is delivered within the call, which then returns S_OK or the failure. The caller
// is the site of the requesting control, or null.
HRESULT URLOpenPullStreamA(IUnknown* caller, const char* url, IBindStatusCallback* callback);

// Fetches an address into the cache folder, waits for it and returns the file's path; for a local file,
// that is its own. Also fails when the path doesn't fit the buffer.
HRESULT URLDownloadToCacheFileA(const char* url, char* path, DWORD pathSize);

// Whether a binding has started and not yet stopped: one of this caller, or any for null.
bool IsDownloadOpen(const IUnknown* caller = nullptr);
// Runs the message loop until all bindings have stopped, except those that wait for a callback to return.
void FinishDownloads();
