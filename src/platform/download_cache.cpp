#include <cctype>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string>
#include <unistd.h>

#include "platform/address.h"
#include "platform/download.h"
#include "platform/fetch.h"
#include "platform/files.h"
#include "platform/message_loop.h"
#include "platform/shell.h"
#include "platform/url.h"

// The file name for an address, which is always the same. It contains the end of the address to be
// recognisable.
static std::string GetCacheName(const std::string& address) {
    uint64_t hash = 0xCBF29CE484222325;
    for (unsigned char c : address) hash = (hash ^ c) * 0x100000001B3;
    char digits[17];
    snprintf(digits, sizeof digits, "%016llx", (unsigned long long)hash);

    constexpr size_t kMaxNameLength = 60;
    std::string name = address.substr(0, address.find_first_of("?#"));
    name.erase(0, name.rfind('/') + 1);
    if (name.size() > kMaxNameLength) name.erase(0, name.size() - kMaxNameLength);
    for (char& c : name) {
        if (!isalnum((unsigned char)c) && c != '.' && c != '-') c = '_';
    }
    return std::string(digits) + "-" + name;
}

static HRESULT FetchToFile(const std::string& address, const std::string& path) {
    // Download to a temporary name, so that nobody reads an incomplete file.
    const std::string partPath = path + "." + std::to_string(getpid());
    FILE* file = fopen(partPath.c_str(), "wb");
    if (!file) return E_FAIL;
    // The program is blocked meanwhile, so a server that sends almost nothing in a minute counts as failed.
    // Slow connections with long pauses send more than that.
    constexpr uint64_t kMinute = 60'000, kLeastInAMinute = 8 * 1024;  // milliseconds, bytes
    uint64_t start = GetTickCount64(), received = 0;
    HRESULT result = CZFetch(address).Run([&](const BYTE* data, size_t size) {
        received += size;
        if (GetTickCount64() - start > kMinute) {
            if (received < kLeastInAMinute) return false;
            start = GetTickCount64();
            received = 0;
        }
        return size == 0 || fwrite(data, 1, size, file) == size;
    });
    if (fclose(file) != 0 && SUCCEEDED(result)) result = E_FAIL;
    if (SUCCEEDED(result) && rename(partPath.c_str(), path.c_str()) != 0) result = E_FAIL;
    if (FAILED(result)) unlink(partPath.c_str());
    return result;
}

HRESULT URLDownloadToCacheFileA(const char* url, char* path, DWORD pathSize) {
    if (!url || !*url || !path) return E_INVALIDARG;
    std::string local;
    if (IsNetworkAddress(url)) {
        char folder[MAX_PATH];
        if (!SHGetSpecialFolderPathA(folder, CSIDL_INTERNET_CACHE)) return E_FAIL;
        local = std::string(folder) + "/" + GetCacheName(EscapeAddress(url));
    } else {
        std::string scheme = GetScheme(url);
        if (!scheme.empty() && scheme != "file") return INET_E_INVALID_URL;
        local = GetLocalPath(url);
        FILE* file = OpenFileStream(local.c_str(), "rb");
        if (!file) return GetOpenFailure(local);
        fclose(file);
    }

    // Check the buffer's size before using the network.
    if (local.size() >= pathSize) return E_INVALIDARG;
    if (IsNetworkAddress(url)) {
        HRESULT result = FetchToFile(url, local);
        if (FAILED(result)) return result;
    }
    memcpy(path, local.c_str(), local.size() + 1);
    return S_OK;
}
