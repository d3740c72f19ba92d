// The concrete streams: from a file, from memory, and into a file.
#pragma once

#include "core/engine_string.h"
#include "core/persist_context.h"

class CZIFileStream : public CZIStream {
public:
    ~CZIFileStream() override;

    // kZDone, or kZUnknownParam when the file can't be read. Closes the file that was open.
    int Open(const char* path);
    void Close();
    const CZString& GetPath() const { return m_path; }

private:
    CZString m_path;
};

// The viewer stores no scene: opening always returns kZFailed, and callers stop there.
class CZOFileStream : public CZOStream {
public:
    ~CZOFileStream() override;

    int Open(const char* path, int mode);
    void Close();

private:
    CZString m_path;
};

// Reads a block of bytes in memory. The caller sets the version, mode and banner form.
class CZIMemoryStream : public CZIStream {
public:
    ~CZIMemoryStream() override;

    // Reads a private copy of the bytes.
    void SetData(const void* bytes, int64_t size);
    // Reads the caller's own bytes, which must outlive the reading.
    void SetView(const void* bytes, int64_t size);
    void Close();

private:
    std::unique_ptr<uint8_t[]> m_copy;
};
