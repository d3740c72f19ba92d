// Streams and storages of components, and the global memory blocks behind a stream.
#pragma once

#include <cstddef>

#include "platform/com/types.h"

constexpr DWORD STREAM_SEEK_SET = 0;
constexpr DWORD STREAM_SEEK_CUR = 1;
constexpr DWORD STREAM_SEEK_END = 2;

// A stream of bytes with one position for reading and writing. The last argument of
// each operation may be null.
struct IStream : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(2);

    // S_OK when all bytes were read, S_FALSE when the stream ended before.
    virtual HRESULT Read(void* out, ULONG size, ULONG* read) = 0;
    virtual HRESULT Write(const void* data, ULONG size, ULONG* written) = 0;
    virtual HRESULT Seek(int64_t offset, DWORD origin, uint64_t* position) = 0;
};

// A set of named streams.
struct IStorage : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(3);

    // Creates an empty stream, which replaces an older one with that name.
    virtual HRESULT CreateStream(const OLECHAR* name, IStream** out) = 0;
    virtual HRESULT OpenStream(const OLECHAR* name, IStream** out) = 0;
};

// A block of memory. The handle of a fixed block is its address; a movable one is only accessible through
// GlobalLock.
using HGLOBAL = void*;
constexpr UINT GMEM_FIXED = 0;
constexpr UINT GMEM_MOVEABLE = 2;

HGLOBAL GlobalAlloc(UINT flags, size_t size);
void* GlobalLock(HGLOBAL block);
BOOL GlobalUnlock(HGLOBAL block);
void GlobalFree(HGLOBAL block);

// A stream on a movable block, which grows as needed. The stream begins at the start of the block's contents,
// and frees the block at the end if requested. Without a block, it creates an empty one, which it always
// frees.
HRESULT CreateStreamOnHGlobal(HGLOBAL block, BOOL deleteOnRelease, IStream** out);
