/*
 * Connects the stream base classes to files and to blocks of memory. Opening a file closes the
 * previous one first, so a failed open leaves none. A memory stream either owns a copy of its
 * bytes or borrows the caller's.
 */
#include "core/byte_streams.h"

#include "platform/files.h"

CZIFileStream::~CZIFileStream() = default;

int CZIFileStream::Open(const char* path) {
    Close();
    FILE* file = OpenFileStream(path, "rb");
    if (!file) return kZUnknownParam;
    SetFile(file);
    m_path.AssignCStr(path);
    return kZDone;
}

void CZIFileStream::Close() {
    CloseInput();
    m_path.Free();
}

CZOFileStream::~CZOFileStream() = default;

int CZOFileStream::Open(const char* path, int mode) {
    return kZFailed;
}

void CZOFileStream::Close() {
    SetOutputStream(nullptr);
    m_path.Free();
}

CZIMemoryStream::~CZIMemoryStream() = default;

void CZIMemoryStream::SetData(const void* bytes, int64_t size) {
    // The new bytes may be a part of the old ones.
    std::unique_ptr<uint8_t[]> copy(new uint8_t[size_t(size > 0 ? size : 0)]);
    if (size > 0) memcpy(copy.get(), bytes, size_t(size));
    m_copy = std::move(copy);
    SetMemory(m_copy.get(), size);
}

void CZIMemoryStream::SetView(const void* bytes, int64_t size) {
    // The stream leaves the old copy before that is freed, so it never points to released memory.
    SetMemory(bytes, size);
    m_copy.reset();
}

void CZIMemoryStream::Close() {
    CloseInput();
    m_copy.reset();
}
