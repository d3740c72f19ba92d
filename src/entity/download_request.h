// A download of a scene stream or of a media file, from the request to its end.
//
// The web host queues requests by priority and starts them at the page. A stream's bytes go to the stream
// parser; a media file goes to the requesters, which are the entities waiting for it. The queue, the running
// download and the parser each hold a reference.
#pragma once

#include <cstddef>
#include <cstdint>

#include "core/engine_string.h"
#include "core/flex_array.h"
#include "core/ref_counted.h"

class CZEntityAddr;
class CZObject;

// The ways in which a loaded stream joins the scene.
enum EZReaderMode : int {
    kZReaderModeReplace = 0,          // a new world becomes the current one
    kZReaderModeMerge = 1,            // into the current world
    kZReaderModeSubstitute = 2,       // updates existing data maps of the same name and type
    kZReaderModeMergeAndConnect = 3,  // merges, and connects to existing objects of the same name
    kZReaderModeAttach = 4,           // merges, and puts the root in the place of an object
    kZReaderModeNone = 5,             // the request loads no stream
};

enum EZRequestState : int {
    kZRequestNew = 0,
    kZRequestQueued = 1,
    kZRequestStarted = 2,
    kZRequestDone = 3,
    kZRequestFailed = 4,
    kZRequestCancelled = 5,
};

// An entity that waits for a download.
class IZDownloadRequester {
public:
    virtual void OnStart(float value) = 0;  // for every piece of data: the progress, from 0 to 1
    // The bytes are valid only during the call.
    virtual void OnDataInMemory(const uint8_t* data, size_t size) = 0;
    virtual void OnDataInFile(const char* path) = 0;
    virtual void OnStatus(int status) = 0;
    // For a stream that replaces an object: GetAttachTarget returns that object, and OnAttached receives the
    // root that replaces it. Requesters that attach nothing clear the reference.
    virtual void GetAttachTarget(CZEntityAddr* target) = 0;
    virtual void OnAttached(CZObject* root) = 0;

protected:
    ~IZDownloadRequester() = default;
};

class CZDownloadRequest : public CZRefCounted {
public:
    CZDownloadRequest();

    void Setup(const char* url, int mediaKind, bool toRequesters, EZReaderMode mode, bool viaCache,
               int priority, const char* successCallback, const char* errorCallback,
               IZDownloadRequester* requester, int parentMoid);

    int GetSerialId() const { return m_serialId; }
    const CZString& GetURL() const { return m_url; }
    // The part of the address after its last slash or, without one, its last backslash.
    const char* GetFileName() const;
    int GetMediaKind() const { return m_mediaKind; }
    bool IsToRequesters() const { return m_toRequesters; }
    EZReaderMode GetReaderMode() const { return m_readerMode; }
    bool IsViaCache() const { return m_viaCache; }
    int GetPriority() const { return m_priority; }
    const CZString& GetSuccessCallback() const { return m_successCallback; }
    const CZString& GetErrorCallback() const { return m_errorCallback; }
    int GetParentMoid() const { return m_parentMoid; }

    int GetState() const { return m_state; }
    void SetStatus(int state) { m_state = state; }

    // Set by the loader: the group of web parameters that the stream defines, and its root macro object.
    int GetTagId() const { return m_tagId; }
    void SetTagId(int tagId) { m_tagId = tagId; }
    int GetRootMoid() const { return m_rootMoid; }
    void SetRootMoid(int moid) { m_rootMoid = moid; }

    int GetRequesterCount() const { return m_requesters.GetCount(); }
    IZDownloadRequester* GetRequester(int index) const { return m_requesters[index]; }
    bool HasRequester(IZDownloadRequester* requester) const { return m_requesters.IndexOf(requester) >= 0; }
    void AddRequester(IZDownloadRequester* requester);
    void RemoveRequester(IZDownloadRequester* requester);
    void ClearRequesters() { m_requesters.RemoveAll(); }

    // Notify every requester, in list order. A requester may leave the list, or be deleted after leaving it,
    // during the walk.
    void NotifyStart(float value);
    void NotifyDataInMemory(const uint8_t* data, size_t size);
    void NotifyDataInFile(const char* path);
    // If the request was started, the status becomes its state. Afterwards the list is empty.
    void NotifyComplete(int status);

protected:
    void OnLastRelease() override { Reset(); }
    ~CZDownloadRequest() override = default;

private:
    void Reset();
    template <class Call>
    void NotifyAll(Call call);

    int m_serialId;
    CZString m_url;
    int m_mediaKind = 0;
    int m_parentMoid = -1;
    bool m_toRequesters = false;
    EZReaderMode m_readerMode = kZReaderModeNone;
    bool m_viaCache = false;
    int m_priority = 0;
    CZString m_successCallback;
    CZString m_errorCallback;
    CZDownloadRequesterPtrFArray m_requesters;
    int m_state = kZRequestNew;
    int m_tagId = -1;
    int m_rootMoid = -1;
};
