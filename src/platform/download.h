// Downloads: streams that arrive piece by piece, and whole files in the cache.
//
// Addresses of http, https and ftp are fetched; file addresses and plain paths are
// read from the disk. A blank and "%20" mean the same in an address.
#pragma once

#include "platform/com/types.h"

struct IStream;

// The answer of a download that goes on after the call.
constexpr HRESULT MK_S_ASYNCHRONOUS = HRESULT(0x000401E8);

// What a binding fails with.
constexpr HRESULT INET_E_INVALID_URL = HRESULT(0x800C0002);
constexpr HRESULT INET_E_CANNOT_CONNECT = HRESULT(0x800C0004);
constexpr HRESULT INET_E_OBJECT_NOT_FOUND = HRESULT(0x800C0006);
constexpr HRESULT INET_E_DOWNLOAD_FAILURE = HRESULT(0x800C0008);

// What a download tells its requester. E_ABORT from any of these ends the binding.
struct IBindStatusCallback : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(4);

    // Asked once before the first byte; E_NOTIMPL means that the defaults are fine.
    virtual HRESULT OnStartBinding() { return E_NOTIMPL; }
    virtual HRESULT GetPriority(LONG* priority) { return E_NOTIMPL; }
    virtual HRESULT GetBindInfo(DWORD* flags) { return E_NOTIMPL; }
    // Part of the interface, never called here.
    virtual HRESULT OnLowResource() { return E_NOTIMPL; }
    virtual HRESULT OnObjectAvailable(const GUID& interfaceId, IUnknown* object) { return E_NOTIMPL; }

    // Both sizes count all bytes that have arrived so far. OnProgress also comes now and then
    // while nothing arrives.
    virtual HRESULT OnProgress(DWORD received) = 0;
    // The stream answers S_OK, E_PENDING when it has no more bytes for now, and S_FALSE
    // at its end. What isn't read now stays for the next call.
    virtual HRESULT OnDataAvailable(DWORD received, IStream* stream) = 0;
    // Comes once and last, whatever happened: S_OK or the failure.
    virtual HRESULT OnStopBinding(HRESULT result) = 0;
};

// Starts a download and answers MK_S_ASYNCHRONOUS: everything arrives from the message
// loop, where failures are reported too. The binding holds the callback until it has
// stopped. Only a plain local path, as URLDownloadToCacheFileA answers it, is delivered
// inside the call, which then answers S_OK or the failure. The caller is the site of the control
// that asks; it may be null.
HRESULT URLOpenPullStreamA(IUnknown* caller, const char* url, IBindStatusCallback* callback);

// Fetches an address into the cache folder, waits for it and answers the file's path; a
// local file answers its own. Fails too when the path doesn't fit the buffer.
HRESULT URLDownloadToCacheFileA(const char* url, char* path, DWORD pathSize);

// Whether a binding has started and not yet stopped: one of this caller, or any for null.
bool IsDownloadOpen(const IUnknown* caller = nullptr);
// Runs the message loop until all bindings have stopped, except those that wait for a callback to return.
void FinishDownloads();
