#include "persist/block_contents.h"

#include "core/status.h"
#include "image/packed_bytes.h"

// Below this size a thread costs more than it saves.
static constexpr size_t kWorthAThread = 32 * 1024;

CZBlockContents::CZBlockContents(const CZStreamBlockInfo& info, CZByteBlock stored) {
    const size_t size = info.m_size;
    if (!info.IsCompressed()) {
        m_status = size == stored.GetSize() ? kZDone : kZFailed;
        m_contents = std::move(stored);
        return;
    }
    m_status = size / kZTightestPacking > stored.GetSize() ? kZFailed : kZDone;
    if (ZFailed(m_status)) return;

    // Memory is taken here: when there is none, this thread is the one that can ask the user.
    m_contents.Reserve(size);
    m_contents.SetSize(size);
    auto unpack = [out = m_contents.GetData(), size, bytes = std::move(stored)] {
        return ZUnpackBytesTo(out, size, bytes.GetData(), bytes.GetSize());
    };
    constexpr auto kWhenAskedFor = std::launch::deferred;
    m_unpacking = std::async(size < kWorthAThread ? kWhenAskedFor : std::launch::async | kWhenAskedFor,
                             std::move(unpack));
}

int CZBlockContents::Take(CZByteBlock* contents) {
    if (m_unpacking.valid()) m_status = m_unpacking.get();
    if (!ZFailed(m_status)) *contents = std::move(m_contents);
    return m_status;
}
