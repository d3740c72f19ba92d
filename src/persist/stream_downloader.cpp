/*
 * Turns the bytes of a scene into loaded blocks while they are still arriving, and tells the owner
 * how far the scene has come. Need sets the size and kind of the next part, AllocBuffer and
 * AddReceived collect it in m_buffer, and ParsePart consumes it once complete. Tag, version,
 * header and block table come first, then the blocks, which queue unpacked in m_blocks until
 * LoadNextBlock loads them in order. Parse drives these steps and can be called again after it
 * stops for lack of bytes.
 */
#include "persist/stream_downloader.h"

#include <algorithm>
#include <filesystem>

#include "core/byte_streams.h"
#include "core/failure_report.h"
#include "core/message_box.h"
#include "entity/load_host.h"
#include "entity/page_host.h"
#include "scene/universe.h"

namespace {
// The memory for parts larger than this grows as they arrive.
constexpr size_t kFirstRoom = 256 * 1024;
// Parse also returns this when it has to wait for the owner or is already running.
constexpr int kNeedsBytes = 0;
}  // namespace

void CZDownloaderZWS::Start(IZWebBrowser* owner, CZDownloadRequest* request) {
    m_owner = owner;
    m_request = CZRefPtr<CZDownloadRequest>::Share(request);
    m_reader.SetReaderMode(request ? request->GetReaderMode() : kZReaderModeReplace);
    m_state = kZRequestStarted;
}

// Received bytes and queued blocks stay until Reset. With forgetOwner, the checks of m_owner
// elsewhere skip further calls to it.
void CZDownloaderZWS::Cancel(bool forgetOwner) {
    m_state = kZRequestCancelled;
    if (forgetOwner) m_owner = nullptr;
}

void CZDownloaderZWS::Reset() {
    m_owner = nullptr;
    m_buffer = CZByteBlock();
    m_blocks.clear();
    m_request = nullptr;
    m_state = kZRequestNew;
}

uint8_t* CZDownloaderZWS::AllocBuffer(size_t* room) {
    const size_t size = m_buffer.GetSize();
    // Room grows only when full, so a large announced size takes no memory before its bytes
    // arrive. A part of 1000000 bytes asks for 262144, then 524288, then 1000000, where the cap
    // replaces the doubled 1048576.
    if (size == m_buffer.GetCapacity())
        m_buffer.Reserve(std::min(m_bytesNeeded, std::max(kFirstRoom, 2 * size)));
    *room = m_buffer.GetCapacity() - size;
    return m_buffer.GetData() + size;
}

void CZDownloaderZWS::AddReceived(size_t count, int* consumed) {
    // The caller has already put count bytes at the pointer from AllocBuffer, within the room it
    // was given.
    m_buffer.SetSize(m_buffer.GetSize() + count);
    m_totalReceived += count;
    *consumed += int(count);
}

int CZDownloaderZWS::Parse(int available, IStream* source, int* consumed) {
    *consumed = 0;
    // Even without new bytes there is work left if blocks are queued or the current part is
    // already complete.
    if (IsComplete() || (available == 0 && GetBytesMissing() > 0 && m_blocks.empty())) return kZDone;

    // A notification or a message box can deliver more data meanwhile, which has to wait.
    if (m_parsing) return kNeedsBytes;
    m_parsing = true;
    m_clockStarted = false;
    // A notification may lead to Reset, which drops m_request. This reference keeps the request
    // alive for LoadNextBlock.
    const CZRefPtr<CZDownloadRequest> request = m_request;

    int status = kZDone;
    while (status == kZDone && !IsComplete()) {
        // Prepare blocks ahead, so that the next ones are unpacked while the current one is loaded. Only
        // complete ones are taken.
        if (!CZBlockContents::IsEnough(m_blocks) && !HasAllBlocks()) {
            const int arrived =
                GetBytesMissing() > 0 ? EnsureBytes(available, source, consumed) : int(kZDone);
            // If the next part is incomplete but a block is queued, that block is loaded
            // meanwhile. With an empty queue, the status ends the loop.
            if (arrived == kZDone || m_blocks.empty()) {
                status = arrived == kZDone ? ParsePart() : arrived;
                continue;
            }
        }
        status = MustWait() ? kNeedsBytes : LoadNextBlock(request.Get());
    }

    // Don't count the loading time as one long frame.
    if (m_clockStarted && m_owner && m_owner->GetFramework()) m_owner->GetFramework()->RestartFrameTiming();
    m_parsing = false;
    if (ZFailed(status)) ReportFailure(DescribeFailure(status));
    return status;
}

bool CZDownloaderZWS::HasAllBlocks() const {
    // Loaded plus queued blocks: with 3 loaded and 7 queued of 10, no further part may be read.
    return m_parseState == kBlocks && m_blockIndex + m_blocks.size() == m_reader.GetHeader().m_blockCount;
}

// The first block of a new scene closes the old one.
bool CZDownloaderZWS::MustWait() {
    if (m_blockIndex > 0 || m_reader.GetReaderMode() != kZReaderModeReplace) return false;
    // Once StartWaiting has returned true it isn't asked again while m_waiting is set. The first
    // block stays queued for a later Parse.
    if (!m_waiting && m_owner) m_waiting = StartWaiting();
    return m_waiting;
}

// Reads one part, whose bytes have all arrived, and determines the next.
int CZDownloaderZWS::ParsePart() {
    CZByteBlock bytes = std::move(m_buffer);
    if (m_parseState == kBlocks) {
        const uint32_t index = m_blockIndex + uint32_t(m_blocks.size());
        m_blocks.push_back(m_reader.Unpack(index, std::move(bytes)));
        Need(m_reader.GetBlockSize(index + 1), kBlocks);
        return kZDone;
    }

    CZIMemoryStream stream;
    stream.SetView(bytes.GetData(), int64_t(bytes.GetSize()));
    switch (m_parseState) {
        case kBannerTag: {
            const int status = m_reader.ReadTag(stream);
            if (ZFailed(status)) return status;
            Need(CZFileHeaderReaderZWS::GetVersionPartSize(), kVersionPart);
            return status;
        }
        case kVersionPart: {
            const int status = m_reader.ReadBannerAndVersion(stream);
            if (ZFailed(status)) return status;
            if (m_reader.GetVersionLevel() == kZVersionTooOld)
                ZMessageBox(
                    kZMessageError,
                    "The version of the file you are trying to load is no longer supported by the Orlyn 3D "
                    "Viewer.",
                    "Orlyn 3D Viewer");
            // On failure m_parseState still names this part, which lets DescribeFailure report the
            // version.
            if (m_reader.GetVersionLevel() != kZVersionSupported) return kZFailed;
            Need(m_reader.GetHeaderSize(), kHeader);
            return kZDone;
        }
        case kHeader: {
            const int status = m_reader.ReadHeader(stream);
            if (ZFailed(status)) return status;
            // A scene has at least its interface block.
            const CZStreamHeader& header = m_reader.GetHeader();
            if (header.m_blockCount == 0) return kZFailed;
            Need(size_t(header.m_blockInfoSize) * header.m_blockCount, kBlockTable);
            return status;
        }
        default: {
            stream.SetStreamVersion(&m_reader.GetVersion());
            const int status = m_reader.ReadBlockTable(stream);
            if (ZFailed(status)) return status;
            // Only the parts before the blocks have arrived by now: 300 bytes of these and blocks
            // of 1000 and 500 make 1800.
            m_expectedTotal = m_totalReceived;
            for (const CZStreamBlockInfo& info : m_reader.GetBlockTable())
                m_expectedTotal += info.m_storedSize;
            Need(m_reader.GetBlockSize(0), kBlocks);
            return status;
        }
    }
}

void CZDownloaderZWS::Need(size_t bytes, EZParseState state) {
    m_bytesNeeded = bytes;
    m_parseState = state;
}

int CZDownloaderZWS::LoadNextBlock(CZDownloadRequest* request) {
    const uint32_t index = m_blockIndex;
    const bool replaces = m_reader.GetReaderMode() == kZReaderModeReplace;

    // The framework exists from the first block on. Every notification may cancel the download, or destroy
    // the owner or the framework, so check both each time.
    if (replaces && index == 0 && m_owner) {
        m_tookSceneDown = true;
        m_owner->ResetUniverse();
    }
    IZLoadHost* framework = m_owner ? m_owner->GetFramework() : nullptr;
    // The emptied entry stays at the front until the pop below, so m_blockIndex plus the queue
    // length doesn't change during loading.
    int status = m_reader.LoadBlock(index, std::move(m_blocks.front()), framework, false, request);
    if (ZFailed(status)) return status;

    if (replaces) {
        status = NotifyOwner(index);
        // Reported here because Parse would describe it as a damaged block, and the first report
        // wins. Any other status than kZDone also stops Parse, before the block counts as loaded.
        if (ZFailed(status)) ReportFailure("can't be shown here (status " + std::to_string(status) + ")");
        if (status != kZDone) return status;
    }

    m_blocks.pop_front();
    m_blockIndex = index + 1;
    if (m_blockIndex == m_reader.GetHeader().m_blockCount) {
        Need(1, kComplete);
        m_state = kZRequestDone;
        if (replaces && !m_isShown) ReportFailure("has no block after which it is to be shown");
    }
    return kZDone;
}

// One block can trigger several calls, in this order. If m_loadedBlock is 0 and the other two are
// 2, block 0 brings OnUniverseLoaded and OnInitialDownload, block 2 ActivateEvents and StartClock.
// Each step checks m_owner again, as the call before may have cleared it.
int CZDownloaderZWS::NotifyOwner(uint32_t blockIndex) {
    const CZStreamHeader& header = m_reader.GetHeader();
    if (blockIndex == header.m_loadedBlock && m_owner) {
        const int status = m_owner->OnUniverseLoaded();
        if (status != kZDone) return status;
        m_isShown = true;
    }
    if (blockIndex == header.m_eventsBlock && m_owner) m_owner->ActivateEvents();
    if (blockIndex == header.m_clockStartBlock && m_owner) {
        m_owner->StartClock();
        m_clockStarted = true;
    }
    if (blockIndex == 0 && m_owner) m_owner->OnInitialDownload();
    return kZDone;
}

// ---- Failures

void CZDownloaderZWS::EndOfSource(const char* reason) {
    if (IsComplete()) return;
    if (reason) return ReportFailure(reason);
    // Until the block table is read the total is unknown and left out. Later the text can be "ends
    // after 700 of 1800 bytes".
    std::string text = "ends after " + std::to_string(m_totalReceived);
    if (m_expectedTotal > 0) text += " of " + std::to_string(m_expectedTotal);
    ReportFailure(text + " bytes");
}

std::string CZDownloaderZWS::DescribeFailure(int status) const {
    if (status == kZNoScene) return "finds no scene that it could join";
    const std::string number = "status " + std::to_string(status);
    switch (m_parseState) {
        case kBannerTag:
            return "is no scene";
        case kVersionPart: {
            const CZStreamVersion& version = m_reader.GetVersion();
            if (status == kZBadStream) return "is no scene";
            return "is of version " + std::to_string(version.major) + "." + std::to_string(version.minor) +
                   "." + std::to_string(version.build) + ", which can't be read";
        }
        case kBlocks:
            break;
        default:
            return "has a damaged header (" + number + ")";
    }

    const CZStreamPlace& place = m_reader.GetFailurePlace();
    // m_blockIndex counts from 0 and hasn't advanced past the failing block, so index 2 of 5 reads
    // "3 of 5".
    std::string text = "has a damaged block, " + std::to_string(m_blockIndex + 1) + " of " +
                       std::to_string(m_reader.GetHeader().m_blockCount) + " (" + number;
    if (place.position < 0) return text + ", it can't be unpacked)";
    text += ", byte " + std::to_string(place.position);
    if (place.chunk != 0) text += ", chunk " + std::to_string(place.chunk);
    if (place.source.line() != 0)
        text += ", " + std::filesystem::path(place.source.file_name()).filename().string() + ":" +
                std::to_string(place.source.line());
    return text + ")";
}

// Reports the first failure, unless the download was cancelled.
void CZDownloaderZWS::ReportFailure(const std::string& text) {
    // The exchange is evaluated last, so a call dropped for a missing owner or a cancelled
    // download doesn't use up the single report.
    if (!m_owner || m_state == kZRequestCancelled || std::exchange(m_failureReported, true)) return;

    IZLoadHost* framework = m_owner->GetFramework();
    const bool hasWorld = framework && framework->GetUniverse()->GetWorldCount() > 0;
    // A failure in the header leaves the old scene in place. One in the first block of a replacing
    // stream comes after ResetUniverse and before m_isShown, so there is nothing to show.
    const bool leavesScene = hasWorld && (m_isShown || !m_tookSceneDown);
    const std::string address = m_request ? m_request->GetURL().c_str() : "the scene";
    ZReportFailure(address + " " + text +
                   (leavesScene ? "; the scene stays as it is" : "; there is nothing to show"));
}
