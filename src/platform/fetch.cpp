/*
 * Fetches the bytes behind an address and hands them piece by piece to a receiver on the calling
 * thread. Run picks between ReadFile and Transfer, and wraps the receiver to limit the total size.
 * Transfer drives one libcurl handle in a loop of short waits, with CheckHeader and ReceiveBytes
 * as callbacks, and ToResult turns libcurl's code into an HRESULT. Cancel shares only the flag and
 * the multi handle with that loop; the flag is never cleared, so a cancelled object stays
 * cancelled.
 */
#include "platform/fetch.h"

#include <curl/curl.h>
#include <memory>
#include <mutex>
#include <sstream>
#include <vector>

#include "platform/address.h"
#include "platform/download.h"
#include "platform/files.h"
#include "platform/url.h"

// A folder exists but OpenFileStream refuses it, so it gives INET_E_DOWNLOAD_FAILURE rather than
// INET_E_OBJECT_NOT_FOUND.
HRESULT GetOpenFailure(const std::string& path) {
    return PathExists(path.c_str()) ? INET_E_DOWNLOAD_FAILURE : INET_E_OBJECT_NOT_FOUND;
}

CZFetch::CZFetch(const std::string& address) : m_address(address) {
    // libcurl's global setup must come before its other calls, and call_once lets several threads
    // create their first objects at the same time.
    static std::once_flag started;
    std::call_once(started, [] { curl_global_init(CURL_GLOBAL_DEFAULT); });
    m_transfers = curl_multi_init();
}

// Run must have returned and no Cancel may still be running, since both use this handle.
CZFetch::~CZFetch() {
    curl_multi_cleanup(m_transfers);
}

HRESULT CZFetch::Run(const Receiver& receive) {
    // Sizes are reported in 32 bits.
    uint64_t total = 0;
    // The piece that crosses the limit isn't passed on: after 4294967290 bytes, 10 more make
    // 4294967300, above UINT32_MAX, and the fetch stops with E_ABORT. Calls without bytes add 0
    // and still reach the receiver.
    const Receiver receiveLimited = [&](const BYTE* data, size_t size) {
        total += size;
        return total <= UINT32_MAX && receive(data, size);
    };
    if (!IsNetworkAddress(m_address)) return ReadFile(receiveLimited);
    bool isMislabelled = false;
    const HRESULT result = Transfer(receiveLimited, &isMislabelled);
    // The second try passes the data on undecoded. It is only possible while the receiver has got
    // nothing, or it would see the start of the data twice.
    return isMislabelled && total == 0 ? Transfer(receiveLimited, nullptr) : result;
}

// The flag is set before the wakeup, so that the loop in Transfer finds it when the waiting ends.
void CZFetch::Cancel() {
    m_cancelled = true;
    curl_multi_wakeup(m_transfers);
}

HRESULT CZFetch::ReadFile(const Receiver& receive) {
    const std::string path = GetLocalPath(m_address);
    std::unique_ptr<FILE, int (*)(FILE*)> file(OpenFileStream(path.c_str(), "rb"), fclose);
    if (!file) return GetOpenFailure(path);

    std::vector<BYTE> piece(256 * 1024);
    while (size_t size = fread(piece.data(), 1, piece.size(), file.get())) {
        if (m_cancelled || !receive(piece.data(), size)) return E_ABORT;
    }
    // The loop ends on 0 bytes, which fread returns both at the end and after an error; only
    // ferror tells them apart. An empty file gives S_OK without any call of the receiver.
    return ferror(file.get()) ? INET_E_DOWNLOAD_FAILURE : S_OK;
}

static size_t ReceiveBytes(char* data, size_t, size_t size, void* receiver) {
    const auto& receive = *static_cast<const CZFetch::Receiver*>(receiver);
    return receive(reinterpret_cast<const BYTE*>(data), size) ? size : CURL_WRITEFUNC_ERROR;
}

// What CheckHeader needs between its calls. The size adds up over the whole transfer, including
// the responses that redirect.
struct Headers {
    CURL* transfer;
    size_t size = 0;
};

// Refuses data that was compressed more than once: a few bytes could then keep the decoder busy for hours,
// without any way to stop it.
static size_t CheckHeader(char* line, size_t, size_t size, void* context) {
    // libcurl keeps all headers in memory, and limits only those before the data.
    constexpr size_t kLargestSize = 1 << 20;
    auto* headers = static_cast<Headers*>(context);
    headers->size += size;
    // A result other than the line's size makes libcurl fail with CURLE_WRITE_ERROR, which
    // ToResult reports as E_ABORT.
    if (headers->size > kLargestSize) return 0;
    if (*line != '\r' && *line != '\n') return size;  // more lines follow

    constexpr size_t kMostHeaders = 5;  // a server can send thousands
    int compressions = 0;
    for (const char* name : {"Content-Encoding", "Transfer-Encoding"}) {
        curl_header* header = nullptr;
        // Request -1 is the latest one, so after a redirect the headers of earlier responses don't
        // count.
        for (size_t i = 0;
             curl_easy_header(headers->transfer, name, i, CURLH_HEADER, -1, &header) == CURLHE_OK; ++i) {
            if (header->amount > kMostHeaders) return 0;
            std::istringstream methods(header->value);
            // One header can list several methods: "gzip , chunked" is split into "gzip" and
            // "chunked", without the blanks around them.
            for (std::string method; std::getline(methods >> std::ws, method, ',');) {
                method.erase(method.find_last_not_of(" \t") + 1);
                // These two don't compress.
                if (!curl_strequal(method.c_str(), "identity") && !curl_strequal(method.c_str(), "chunked"))
                    ++compressions;
            }
        }
    }
    // Both headers count together: gzip in each makes 2 and is refused, while gzip content sent in
    // chunks makes 1 and passes.
    return compressions > 1 ? 0 : size;
}

static HRESULT ToResult(CURLcode code, CURL* transfer) {
    long status = 0;
    switch (code) {
        case CURLE_OK:
            return S_OK;
        case CURLE_WRITE_ERROR:
            return E_ABORT;
        case CURLE_URL_MALFORMAT:
        case CURLE_UNSUPPORTED_PROTOCOL:
            return INET_E_INVALID_URL;
        case CURLE_COULDNT_RESOLVE_HOST:
        case CURLE_COULDNT_RESOLVE_PROXY:
        case CURLE_COULDNT_CONNECT:
        case CURLE_SSL_CONNECT_ERROR:
        case CURLE_PEER_FAILED_VERIFICATION:
            return INET_E_CANNOT_CONNECT;
        case CURLE_REMOTE_FILE_NOT_FOUND:
            return INET_E_OBJECT_NOT_FOUND;
        // CURLOPT_FAILONERROR causes this code, so that the server's error page isn't delivered as
        // data.
        case CURLE_HTTP_RETURNED_ERROR:
            curl_easy_getinfo(transfer, CURLINFO_RESPONSE_CODE, &status);
            return status == 404 || status == 410 ? INET_E_OBJECT_NOT_FOUND : INET_E_DOWNLOAD_FAILURE;
        default:
            return INET_E_DOWNLOAD_FAILURE;
    }
}

HRESULT CZFetch::Transfer(const Receiver& receive, bool* isMislabelled) {
    CURL* transfer = curl_easy_init();
    if (!transfer || !m_transfers) return E_OUTOFMEMORY;
    curl_easy_setopt(transfer, CURLOPT_URL, EscapeAddress(m_address).c_str());
    curl_easy_setopt(transfer, CURLOPT_PROTOCOLS_STR, "http,https,ftp");
    curl_easy_setopt(transfer, CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(transfer, CURLOPT_FOLLOWLOCATION, 1L);
    curl_easy_setopt(transfer, CURLOPT_MAXREDIRS, 10L);
    curl_easy_setopt(transfer, CURLOPT_FAILONERROR, 1L);
    curl_easy_setopt(transfer, CURLOPT_NOSIGNAL, 1L);

    // libcurl keeps only pointers to the headers and the receiver, so both must live until
    // curl_easy_cleanup.
    Headers headers = {transfer};
    curl_easy_setopt(transfer, CURLOPT_HEADERFUNCTION, CheckHeader);
    curl_easy_setopt(transfer, CURLOPT_HEADERDATA, &headers);
    curl_easy_setopt(transfer, CURLOPT_WRITEFUNCTION, ReceiveBytes);
    curl_easy_setopt(transfer, CURLOPT_WRITEDATA, &receive);

    // Some servers compress the data even when asked not to; libcurl then decompresses it.
    if (isMislabelled) curl_easy_setopt(transfer, CURLOPT_ACCEPT_ENCODING, "identity");

    // Servers that don't respond, or send nothing for a minute, count as failed.
    curl_easy_setopt(transfer, CURLOPT_CONNECTTIMEOUT, 30L);
    curl_easy_setopt(transfer, CURLOPT_LOW_SPEED_LIMIT, 1L);
    curl_easy_setopt(transfer, CURLOPT_LOW_SPEED_TIME, 60L);

    // Run the transfer until it ends, or until Cancel interrupts the waiting.
    constexpr int kSilence = 500;  // milliseconds
    curl_multi_add_handle(m_transfers, transfer);
    int running = 1;
    while (running && !m_cancelled) {
        curl_multi_perform(m_transfers, &running);
        // Returns early when there is network activity or Cancel wakes it. Otherwise it waits half
        // a second, which bounds the time between two calls of the receiver.
        if (running) curl_multi_poll(m_transfers, nullptr, 0, kSilence, nullptr);
        // Ask even while bytes arrive: they may only be headers or empty blocks, without any end.
        if (running && !receive(nullptr, 0)) break;
    }

    int left = 0;
    // There is no message when the loop was left early, which counts as stopped. The message must
    // be read before the handle is removed, because that invalidates it.
    const CURLMsg* message = curl_multi_info_read(m_transfers, &left);
    HRESULT result = message && !m_cancelled ? ToResult(message->data.result, transfer) : E_ABORT;
    if (isMislabelled) *isMislabelled = message && message->data.result == CURLE_BAD_CONTENT_ENCODING;
    curl_multi_remove_handle(m_transfers, transfer);
    curl_easy_cleanup(transfer);
    return result;
}
