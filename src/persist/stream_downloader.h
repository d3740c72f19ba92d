// Loads a scene stream while it arrives.
//
// The parser takes the stream part by part: each part contains the length of the next, and is read once all
// of its bytes have arrived. Blocks are loaded as soon as they are complete, so that the scene appears and
// moves before the download ends. Subclasses provide the bytes.
#pragma once

#include <deque>
#include <string>

#include "core/ref_counted.h"
#include "persist/stream_reader.h"

class IZWebBrowser;
struct IStream;

// A download in progress as the page host sees it.
class IZDownloader {
public:
    virtual CZDownloadRequest* GetRequest() = 0;
    virtual int GetState() = 0;  // an EZRequestState
    // With forgetOwner no further notification reaches the owner.
    virtual void Cancel(bool forgetOwner) = 0;

protected:
    ~IZDownloader() = default;
};

class CZDownloaderZWS : public IZDownloader {
public:
    CZDownloaderZWS() = default;
    CZDownloaderZWS(const CZDownloaderZWS&) = delete;
    CZDownloaderZWS& operator=(const CZDownloaderZWS&) = delete;

    CZDownloadRequest* GetRequest() override { return m_request.Get(); }
    int GetState() override { return m_state; }
    void Cancel(bool forgetOwner) override;
    virtual ~CZDownloaderZWS() = default;
    virtual void Reset();

    // Without a request the stream replaces the scene.
    void Start(IZWebBrowser* owner, CZDownloadRequest* request);

    // Reads the data that has arrived. Returns kZDone when the stream is complete or nothing has arrived, 0
    // when more bytes are needed, otherwise the failure. consumed receives the number of bytes read from the
    // source. Recursive calls read nothing and return 0.
    int Parse(int available, IStream* source, int* consumed);

    // Call when the source has no more bytes. If the stream is incomplete, this reports the reason or,
    // without one, how much has arrived.
    void EndOfSource(const char* reason = nullptr);

    bool IsComplete() const { return m_parseState == kComplete; }
    uint64_t GetTotalReceived() const { return m_totalReceived; }
    // The length of the whole stream; 0 until the block table has arrived.
    uint64_t GetExpectedTotal() const { return m_expectedTotal; }

protected:
    // Fills the receive buffer with the bytes that the current part needs: kZDone when all have arrived, 0
    // when the source has no more for now. Implementations read into the space from AllocBuffer and call
    // AddReceived, until nothing is missing or the source is empty.
    virtual int EnsureBytes(int available, IStream* source, int* consumed) = 0;

    // Called before a stream closes the old scene. Returns true if that must wait: Parse then continues when
    // it is called after EndWaiting, even without new bytes.
    virtual bool StartWaiting() { return false; }
    void EndWaiting() { m_waiting = false; }
    // Whether bytes that have arrived are still to be parsed.
    bool IsBusy() const { return m_parsing || m_waiting; }

    // The bytes that the present part still lacks.
    size_t GetBytesMissing() const { return m_bytesNeeded - m_buffer.GetSize(); }
    // The space for the next bytes, never more than are missing. The buffer grows with the bytes received,
    // not with the size claimed by a header.
    uint8_t* AllocBuffer(size_t* room);
    void AddReceived(size_t count, int* consumed);

    IZWebBrowser* GetOwner() const { return m_owner; }

private:
    enum EZParseState { kBannerTag, kVersionPart, kHeader, kBlockTable, kBlocks, kComplete };

    bool MustWait();
    bool HasAllBlocks() const;
    int ParsePart();
    int LoadNextBlock(CZDownloadRequest* request);
    int NotifyOwner(uint32_t blockIndex);
    void Need(size_t bytes, EZParseState state);
    std::string DescribeFailure(int status) const;
    void ReportFailure(const std::string& text);

    IZWebBrowser* m_owner = nullptr;
    CZRefPtr<CZDownloadRequest> m_request;
    CZReaderZWS m_reader;
    EZParseState m_parseState = kBannerTag;
    uint32_t m_blockIndex = 0;             // of the block to be loaded
    std::deque<CZBlockContents> m_blocks;  // the current block and the next ones that have arrived
    size_t m_bytesNeeded = CZFileHeaderReaderZWS::kTagSize;
    CZByteBlock m_buffer;
    uint64_t m_totalReceived = 0;
    uint64_t m_expectedTotal = 0;
    int m_state = kZRequestNew;
    bool m_parsing = false;
    bool m_waiting = false;
    bool m_clockStarted = false;  // in the present Parse
    bool m_tookSceneDown = false;
    bool m_isShown = false;
    bool m_failureReported = false;
};
