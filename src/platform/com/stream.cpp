/*
 * Keeps memory blocks behind handles and offers a byte stream over the movable ones. The handle
 * functions tell the two kinds of block apart by the handle's lowest bit, which FindMovable
 * decodes. A stream works on the vector behind the handle, so what it writes is also seen through
 * GlobalLock. A pointer from GlobalLock must be fetched again after a write that made the block
 * grow, since the bytes may have moved.
 */
#include "platform/com/stream.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <vector>

#include "platform/com/object.h"

// A movable block is a vector whose address, marked by its lowest bit, is the handle.
using MovableBlock = std::vector<BYTE>;

// Null has the bit clear, so it gives null just as a fixed block does.
static MovableBlock* FindMovable(HGLOBAL block) {
    uintptr_t address = reinterpret_cast<uintptr_t>(block);
    return address & 1 ? reinterpret_cast<MovableBlock*>(address - 1) : nullptr;
}

HGLOBAL GlobalAlloc(UINT flags, size_t size) {
    // malloc(0) may return null, which would look like a failure.
    if (!(flags & GMEM_MOVEABLE)) return malloc(std::max<size_t>(size, 1));
    // For such a size the vector would throw length_error, which the handler below doesn't catch.
    if (size > PTRDIFF_MAX) return nullptr;
    try {
        return reinterpret_cast<HGLOBAL>(reinterpret_cast<uintptr_t>(new MovableBlock(size)) | 1);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

void* GlobalLock(HGLOBAL block) {
    MovableBlock* movable = FindMovable(block);
    return movable ? movable->data() : block;
}

BOOL GlobalUnlock(HGLOBAL block) {
    return block != nullptr;
}

void GlobalFree(HGLOBAL block) {
    if (MovableBlock* movable = FindMovable(block)) {
        delete movable;
    } else {
        free(block);
    }
}

namespace {

class CZMemoryStream final : public IStream, public CZComObject {
public:
    CZMemoryStream(HGLOBAL block, bool ownsBlock)
        : m_block(block), m_bytes(*FindMovable(block)), m_ownsBlock(ownsBlock) {}
    ~CZMemoryStream() override {
        if (m_ownsBlock) GlobalFree(m_block);
    }

    HRESULT Read(void* out, ULONG size, ULONG* read) override {
        // Seek may leave the position beyond the end; without the test the subtraction would wrap.
        // With 10 bytes, position 8 and size 4, left is 2, so two bytes are copied and the result
        // is S_FALSE.
        uint64_t left = m_position < m_bytes.size() ? m_bytes.size() - m_position : 0;
        ULONG count = ULONG(std::min<uint64_t>(size, left));
        if (count) memcpy(out, m_bytes.data() + m_position, count);
        m_position += count;
        if (read) *read = count;
        return count == size ? S_OK : S_FALSE;
    }

    HRESULT Write(const void* data, ULONG size, ULONG* written) override {
        if (written) *written = 0;
        try {
            // Growing fills a gap with zeros: with 4 bytes and position 6, writing 3 gives 9
            // bytes, of which 4 and 5 are 0. If it fails, contents and position stay as they were.
            if (size && m_bytes.size() < m_position + size) m_bytes.resize(m_position + size);
        } catch (const std::exception&) {
            return E_OUTOFMEMORY;
        }
        if (size) memcpy(m_bytes.data() + m_position, data, size);
        m_position += size;
        if (written) *written = size;
        return S_OK;
    }

    HRESULT Seek(int64_t offset, DWORD origin, uint64_t* position) override {
        int64_t from = origin == STREAM_SEEK_CUR   ? int64_t(m_position)
                       : origin == STREAM_SEEK_END ? int64_t(m_bytes.size())
                                                   : 0;
        int64_t target = 0;
        // A target beyond the end is allowed; only a negative or overflowing one is refused,
        // before the position changes.
        if (origin > STREAM_SEEK_END || __builtin_add_overflow(from, offset, &target) || target < 0) {
            return E_INVALIDARG;
        }
        m_position = uint64_t(target);
        if (position) *position = m_position;
        return S_OK;
    }

private:
    void* FindInterface(const GUID& interfaceId) override { return FindAmong<IStream>(this, interfaceId); }

    HGLOBAL m_block;
    MovableBlock& m_bytes;
    uint64_t m_position = 0;
    bool m_ownsBlock;
};

}  // namespace

HRESULT CreateStreamOnHGlobal(HGLOBAL block, BOOL deleteOnRelease, IStream** out) {
    *out = nullptr;
    // A fixed block can't grow, so it is refused.
    if (block && !FindMovable(block)) return E_INVALIDARG;
    HGLOBAL used = block ? block : GlobalAlloc(GMEM_MOVEABLE, 0);
    if (!used) return E_OUTOFMEMORY;
    *out = new CZMemoryStream(used, deleteOnRelease || !block);
    return S_OK;
}
