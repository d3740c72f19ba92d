/*
 * Takes paths apart, compares them, turns them into file URLs and back, and wraps the platform's
 * file calls in simple results. The text functions build on ZFileNameOffset(), which finds where
 * the name starts, and accept both kinds of slash as separators. JoinPath() and ZCombineUrl()
 * build their result in a local string and swap it in at the end, so that the old output stays
 * readable meanwhile. ZCombineUrlWithPath() chains two steps: it makes a URL of the base path and
 * then resolves the relative one against it. No state is kept between calls.
 */
#include "core/paths.h"

#include <climits>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "core/engine_string.h"
#include "core/status.h"
#include "platform/files.h"
#include "platform/url.h"

namespace {

constexpr char kFileScheme[] = "file://";

bool IsSeparator(char c) {
    return c == '/' || c == '\\';
}

bool StartsWith(const char* text, const char* start) {
    return strncmp(text, start, strlen(start)) == 0;
}

bool StartsWithNoCase(const char* text, const char* start) {
    return ZStrNICmp(text, start, ZStrLen(start)) == 0;
}

bool HasDrive(const char* path) {
    // Setting this bit turns an ASCII capital into its small letter. An empty path fails the
    // letter test, so path[1] is not read beyond its end.
    const char letter = char(path[0] | 0x20);
    return letter >= 'a' && letter <= 'z' && path[1] == ':';
}

// The text's first bytes, without the separators at their end.
void AssignTrimmed(const char* text, int length, CZString* out) {
    while (length > 0 && IsSeparator(text[length - 1])) --length;
    // "C:\a\" becomes "C:\a" and "C:\" becomes "C:". A path of separators alone ends up empty.
    out->AssignSubstring(text, 0, length);
}

// The path must not end with a separator, because FindFirstFileA() finds nothing then.
bool IsDirectory(const char* path) {
    WIN32_FIND_DATAA found;
    const HANDLE search = FindFirstFileA(path, &found);
    if (search == INVALID_HANDLE_VALUE) return false;
    FindClose(search);
    return (found.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY) != 0;
}

}  // namespace

// Scans back to the last separator or drive colon: "C:\a\b.txt" gives 5 and "C:b.txt" gives 2. A
// path that ends with a separator gives its length, meaning an empty name.
int ZFileNameOffset(const char* path) {
    int offset = ZStrLen(path);
    while (offset && !IsSeparator(path[offset - 1]) && path[offset - 1] != ':') --offset;
    return offset;
}

int ZExtensionOffset(const char* path) {
    const char* point = path ? strrchr(path, '.') : nullptr;
    // Without a point the offset is the length, so the extension reads as an empty text.
    return point ? int(point - path) : ZStrLen(path);
}

// The extension starts at the first point of the name here, but at the last one in
// ZExtensionOffset(): "a.tar.gz" gives 1 here and 5 there.
void ZSplitPathOffsets(const char* path, int* nameOffset, int* extensionOffset) {
    *nameOffset = ZFileNameOffset(path);
    *extensionOffset = *nameOffset + (path ? int(strcspn(path + *nameOffset, ".")) : 0);
}

void ZGetFileName(const char* path, CZString* name) {
    if (path)
        name->AssignCStr(path + ZFileNameOffset(path));
    else
        name->Clear();
}

void ZGetDirectory(const char* path, CZString* directory) {
    // The separator before the name is dropped as well: "C:\a\b.txt" gives "C:\a", and a bare name
    // gives an empty text.
    AssignTrimmed(path, ZFileNameOffset(path), directory);
}

bool ZIsRelativePath(const char* path) {
    // "\a", "//a", "C:a" and the empty path are not relative, but "/a" with its single slash is.
    if (!path || !*path || *path == '\\' || StartsWith(path, "//") || HasDrive(path)) return false;
    for (const char* scheme : {"file:", "ftp:", "http:", "https:"})
        if (StartsWithNoCase(path, scheme)) return false;
    return true;
}

// Points into this string's own text, so the result is good until the string changes.
const char* CZString::GetFileName() const {
    return c_str() + ZFileNameOffset(c_str());
}

const char* CZString::GetExtension() const {
    return c_str() + ZExtensionOffset(c_str());
}

void CZString::JoinPath(const CZString& directory, const char* name, const char* extension) {
    // Built aside because name or extension may point into this string.
    CZString joined;
    joined.Printf("%s\\%s%s", directory.c_str(), name, extension ? extension : "");
    Swap(&joined);
}

void CZString::SetPath(const CZString& other, bool directoryOnly) {
    if (directoryOnly)
        ZGetDirectory(other.c_str(), this);
    else
        AssignString(other);
}

// Unlike SetPath(), this also drops the separators at the end when the whole path is wanted.
void CZString::SetPathTrimmed(const char* text, bool directoryOnly) {
    if (directoryOnly)
        ZGetDirectory(text, this);
    else
        AssignTrimmed(text, ZStrLen(text), this);
}

bool CZString::FileExists() const {
    return HasText() && PathExists(c_str());
}

bool CZString::IsWritableFile() const {
    return HasText() && IsPathReadableAndWritable(c_str());
}

bool CZString::RemoveFile() const {
    return HasText() && DeletePath(c_str());
}

bool CZString::IsSameFile(const CZString& other) const {
    return ZIsSameFile(c_str(), other.c_str());
}

FILE* CZString::Open(const char* mode) const {
    return HasText() ? OpenFileStream(c_str(), mode) : nullptr;
}

void CZString::ToNameRecord(CZNameRecord* record) const {
    record->reserved = 0;
    ZStrNCopy(record->text, c_str(), sizeof(record->text) - 1);
    // Longer texts are cut to the size of the record. This zero ends the text even when the copy
    // filled all the space before it.
    record->text[sizeof(record->text) - 1] = 0;
}

void CZString::SetFromNameRecord(const CZNameRecord& record) {
    // The length is limited to the array, so a record without a final zero is read no further than
    // its end.
    AssignTrimmed(record.text, ZStrNLen(record.text, sizeof(record.text)), this);
}

// Returns 0 for a missing, unreadable or empty file alike; callers cannot tell them apart. A
// failing ftell() gives -1, which becomes 0 too.
int64_t ZFileSize(const char* path) {
    FILE* file = path && *path ? OpenFileStream(path, "rb") : nullptr;
    if (!file) return 0;
    const int64_t size = fseek(file, 0, SEEK_END) == 0 ? ftell(file) : 0;
    fclose(file);
    return size > 0 ? size : 0;
}

int ZReadWholeFile(const char* path, int* size, CZBufferPtr* buffer) {
    *size = 0;
    // The outputs are emptied first, so after a failure the caller holds no buffer and a size of
    // 0.
    buffer->reset();
    const int64_t length = ZFileSize(path);
    // The size is reported as an int, which sets the upper limit. An empty file counts as a
    // failure.
    if (length == 0 || length > INT_MAX) return kZFailed;
    FILE* file = OpenFileStream(path, "rb");
    if (!file) return kZFailed;

    CZBufferPtr bytes = ZAllocBuffer(size_t(length));
    // The file may have shrunk since its size was taken, and then a partial read is refused. No
    // final zero is added to the bytes.
    const bool whole = fread(bytes.get(), 1, size_t(length), file) == size_t(length);
    fclose(file);
    if (!whole) return kZFailed;
    *buffer = std::move(bytes);
    *size = int(length);
    return kZDone;
}

bool ZIsSameFile(const char* a, const char* b) {
    if (!a || !b || !*a || !*b) return false;
    if (ZCompareStringsNoCase(a, b) == 0) return true;
    // Paths with different file names are taken for different files without asking the file
    // system.
    if (ZCompareStringsNoCase(a + ZFileNameOffset(a), b + ZFileNameOffset(b)) != 0) return false;

    // Two different paths may lead to the same file: ask the file system.
    BY_HANDLE_FILE_INFORMATION information[2];
    bool known = true;
    for (int i = 0; i < 2; ++i) {
        const HANDLE file = CreateFileA(i ? b : a);
        // Once one file fails, known stays false, yet the loop goes on and closes whichever
        // handles were opened.
        known = known && file != INVALID_HANDLE_VALUE && GetFileInformationByHandle(file, &information[i]);
        if (file != INVALID_HANDLE_VALUE) CloseHandle(file);
    }
    return known && information[0] == information[1];
}

int ZCopyFile(const char* from, const char* to, bool overwrite) {
    // The platform's flag means "fail if the target exists", hence the negation.
    return CopyFileA(from, to, !overwrite) ? kZDone : kZFailed;
}

int ZCreateDirectory(const char* path) {
    // This fails too when the directory already exists or its parent does not.
    return CreateDirectoryA(path) ? kZDone : kZFailed;
}

void ZGetCurrentDirectory(CZString* directory) {
    directory->Clear();
    // With no buffer the call returns the size needed, including the final zero; with one it
    // returns the length without it. If the directory has changed to a longer one in between,
    // length is not below size and the result stays empty.
    const DWORD size = GetCurrentDirectoryA(0, nullptr);
    if (!size) return;
    const std::unique_ptr<char[]> text(new char[size]);
    const DWORD length = GetCurrentDirectoryA(size, text.get());
    if (length && length < size) directory->Assign(text.get(), int(length));
}

void ZGetTempDirectory(CZString* directory) {
    // Test folders instead of changing the current one: other threads may be opening files.
    CZString current;
    const char* folder = getenv("TMP");
    // The folder from the environment comes first, then the root, then the current directory.
    if (!folder || !CanEnterFolder(folder)) folder = "\\";
    if (!CanEnterFolder(folder)) {
        ZGetCurrentDirectory(&current);
        folder = current.c_str();
    }
    // The root is trimmed to an empty text, from which JoinPath() still makes "\name".
    AssignTrimmed(folder, ZStrLen(folder), directory);
}

int ZMakeTempFileName(CZString* name, const char* prefix, bool flag) {
    name->Clear();
    return kZFailed;
}

int ZPathToFileUrl(const char* path, CZString* url) {
    if (!path || !url) return kZBadArguments;
    // A path that is already a file URL is copied as it is, and the status tells the caller so.
    if (StartsWith(path, kFileScheme)) {
        url->AssignCStr(path);
        return kZNothingToDo;
    }

    // "\\server\share" contains a host. All other paths get an empty one, and a '|' after the drive letter.
    CZString result(kFileScheme);
    if (StartsWith(path, "\\\\")) {
        result.Append(path + 2);
    } else {
        result.AddChar('/');
        if (path[0] && path[1] == ':') {
            result.AddChar(path[0]);
            result.AddChar('|');
            result.Append(path + 2);
        } else {
            result.Append(path);
        }
    }
    result.ReplaceChar('\\', '/');

    const int length = ZStrLen(path);
    // The slash matters to ZCombineUrl(): without it, the last part of the base counts as a file
    // name and is replaced by the relative one.
    if (length && !IsSeparator(path[length - 1]) && IsDirectory(path)) result.AddChar('/');
    url->Swap(&result);
    return kZDone;
}

int ZFileUrlToPath(const char* url, CZString* path) {
    if (!url || !path || !StartsWith(url, kFileScheme)) return kZBadArguments;
    url += strlen(kFileScheme);
    const bool noHost = *url == '/';
    CZString result(noHost ? url + 1 : url);

    // A drive gets its colon back. Without one, the slash that was dropped belongs to the path.
    if (result.GetLength() >= 2 && result.CharAt(1) == '|') {
        CZString drive(result.c_str(), 1);
        drive.AddChar(':');
        drive.Append(result.c_str() + 2);
        result.Swap(&drive);
    } else if (noHost && !HasDrive(result.c_str()) && !IsSeparator(result.CharAt(0))) {
        CZString rooted("/");
        rooted.AppendString(result);
        result.Swap(&rooted);
    }
    result.ReplaceAll("%20", " ");
    AssignTrimmed(result.c_str(), result.GetLength(), path);
    return kZDone;
}

int ZCombineUrl(const char* relative, const char* base, CZString* url, bool noEncode) {
    if (!relative || !url) return kZBadArguments;
    if (!base) base = "";
    const DWORD flags = noEncode ? ICU_NO_ENCODE : 0;

    // Ask for the size first.
    CZString result;
    DWORD size = 0;
    // Without a buffer the call is expected to report that the buffer is too small and to store
    // the size. Any other answer leaves the result empty, which ends as kZFailed.
    const DWORD answer = InternetCombineUrlA(base, relative, nullptr, &size, flags);
    if (answer == ERROR_INSUFFICIENT_BUFFER && size) {
        size += 2;
        const std::unique_ptr<char[]> text(new char[size]);
        if (InternetCombineUrlA(base, relative, text.get(), &size, flags) == ERROR_SUCCESS)
            result.AssignCStr(text.get());
    }

    // The platform drops a slash before a drive.
    const int scheme = int(strlen(kFileScheme));
    if (result.GetLength() > scheme && StartsWith(result.c_str(), kFileScheme) &&
        result.CharAt(scheme) != '/') {
        CZString rooted("file:///");
        rooted.Append(result.c_str() + scheme);
        result.Swap(&rooted);
    }
    // The output is replaced even on failure and is empty then.
    url->Swap(&result);
    return url->HasText() ? kZDone : kZFailed;
}

int ZCombineUrlWithPath(const char* relative, const char* basePath, CZString* url, bool noEncode) {
    if (!relative || !basePath || !url) return kZBadArguments;
    CZString base;
    const int status = ZPathToFileUrl(basePath, &base);
    // If the base path cannot be converted, url is left untouched.
    return ZFailed(status) ? status : ZCombineUrl(relative, base.c_str(), url, noEncode);
}
