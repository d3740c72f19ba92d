#include "platform/files.h"

#include <algorithm>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/address.h"

std::string NativePath(const char* path) {
    if (!path) return {};

    // There are no drives here: what follows the letter is the path.
    const bool hasDrive = HasDrive(path);
    std::string native = hasDrive ? path + 2 : path;
    if (hasDrive && native.empty()) native.push_back('/');

    std::replace(native.begin(), native.end(), '\\', '/');
    return native;
}

FILE* OpenFileStream(const char* path, const char* mode) {
    // Folders can be opened for reading, but contain no bytes, and pipes can block forever.
    const std::string native = NativePath(path);
    struct stat status;
    const bool reads = *mode == 'r';
    if (reads && (stat(native.c_str(), &status) != 0 || !S_ISREG(status.st_mode))) return nullptr;
    return fopen(native.c_str(), mode);
}

bool CloseNewFile(FILE* file, const char* path, bool isWhole) {
    // Writing the last bytes may fail when the disk is full.
    isWhole &= fclose(file) == 0;
    if (isWhole) return true;

    // Keep devices, such as a terminal or a printer.
    std::error_code error;
    const std::filesystem::path target = std::filesystem::canonical(NativePath(path), error);
    if (std::filesystem::is_regular_file(target, error)) std::filesystem::remove(target, error);
    return false;
}

bool PathExists(const char* path) {
    return access(NativePath(path).c_str(), F_OK) == 0;
}

bool IsPathReadableAndWritable(const char* path) {
    return access(NativePath(path).c_str(), R_OK | W_OK) == 0;
}

bool DeletePath(const char* path) {
    return unlink(NativePath(path).c_str()) == 0;
}

bool CanEnterFolder(const char* path) {
    std::string native = NativePath(path);
    struct stat status;
    return stat(native.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && access(native.c_str(), X_OK) == 0;
}

BOOL CopyFileA(const char* from, const char* to, BOOL failIfExists) {
    using std::filesystem::copy_options;
    std::error_code error;
    copy_options options = failIfExists ? copy_options::none : copy_options::overwrite_existing;
    return std::filesystem::copy_file(NativePath(from), NativePath(to), options, error) && !error;
}

BOOL CreateDirectoryA(const char* path) {
    return mkdir(NativePath(path).c_str(), 0777) == 0;
}

DWORD GetCurrentDirectoryA(DWORD size, char* out) {
    std::error_code error;
    std::string folder = std::filesystem::current_path(error).string();
    if (error) return 0;
    if (!out || size <= folder.size()) return DWORD(folder.size() + 1);
    memcpy(out, folder.c_str(), folder.size() + 1);
    return DWORD(folder.size());
}

HANDLE FindFirstFileA(const char* path, WIN32_FIND_DATAA* found) {
    struct stat status;
    if (stat(NativePath(path).c_str(), &status) != 0) return INVALID_HANDLE_VALUE;
    found->dwFileAttributes = S_ISDIR(status.st_mode) ? FILE_ATTRIBUTE_DIRECTORY : 0;

    // A search only finds one file, so there is no state to keep.
    return reinterpret_cast<HANDLE>(1);
}

BOOL FindClose(HANDLE search) {
    return search && search != INVALID_HANDLE_VALUE;
}

// Handles are the file descriptor plus one, so that they are never null.
static int Descriptor(HANDLE file) {
    return int(reinterpret_cast<intptr_t>(file)) - 1;
}

HANDLE CreateFileA(const char* path) {
    int descriptor = open(NativePath(path).c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    if (descriptor < 0) return INVALID_HANDLE_VALUE;
    struct stat status;
    if (fstat(descriptor, &status) != 0 || S_ISDIR(status.st_mode)) {
        close(descriptor);
        return INVALID_HANDLE_VALUE;
    }
    return reinterpret_cast<HANDLE>(intptr_t(descriptor) + 1);
}

BOOL GetFileInformationByHandle(HANDLE file, BY_HANDLE_FILE_INFORMATION* information) {
    struct stat status;
    if (fstat(Descriptor(file), &status) != 0) return false;
    *information = {status.st_dev, status.st_ino};
    return true;
}

BOOL CloseHandle(HANDLE file) {
    return Descriptor(file) >= 0 && close(Descriptor(file)) == 0;
}
