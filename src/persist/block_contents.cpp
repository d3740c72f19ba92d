/*
 * Holds a block's bytes until the loader takes them. A plain block is kept as it came, while a
 * compressed one gets its buffers at once and, if large, a thread. The thread and Take share one
 * Unpacking, and whichever claims it first does the work.
 */
#include "persist/block_contents.h"

#include <atomic>
#include <system_error>
#include <thread>

#include "core/status.h"
#include "image/packed_bytes.h"

// Below this size a thread costs more than it saves.
static constexpr size_t kWorthAThread = 32 * 1024;

struct CZBlockContents::Unpacking {
    void Run() {
        // The exchange lets one caller through. The other returns before the result exists, which
        // is why Take still waits for isDone.
        if (isTaken.exchange(true)) return;
        status = ZUnpackBytesTo(contents.GetData(), contents.GetSize(), stored.GetData(), stored.GetSize());
        // Set this last: it publishes status and contents to the waiting thread.
        isDone = true;
        isDone.notify_all();
    }

    CZByteBlock stored;
    CZByteBlock contents;
    int status = kZFailed;
    std::atomic<bool> isTaken = false;
    std::atomic<bool> isDone = false;
};

CZBlockContents::CZBlockContents(const CZStreamBlockInfo& info, CZByteBlock stored) : m_size(info.m_size) {
    const size_t size = m_size;
    if (!info.IsCompressed()) {
        m_status = size == stored.GetSize() ? kZDone : kZFailed;
        m_plain = std::move(stored);
        return;
    }
    // Refuses a size that the stored bytes can't possibly unpack to, before any memory is reserved
    // for it.
    m_status = size / kZTightestPacking > stored.GetSize() ? kZFailed : kZDone;
    if (ZFailed(m_status)) return;

    // Allocate here: if there isn't enough memory, only this thread can ask the user.
    m_unpacking = std::make_shared<Unpacking>();
    m_unpacking->stored = std::move(stored);
    m_unpacking->contents.Reserve(size);
    m_unpacking->contents.SetSize(size);
    if (size < kWorthAThread) return;
    try {
        std::thread([unpacking = m_unpacking] { unpacking->Run(); }).detach();
    } catch (const std::system_error&) {
        // There are too many threads: Take unpacks the contents.
    }
}

bool CZBlockContents::IsEnough(const std::deque<CZBlockContents>& blocks) {
    // A single block is never enough, however large; two are once they total 4 MiB.
    constexpr size_t kMostBlocks = 8, kMostBytes = 4 << 20;
    if (blocks.size() < 2) return false;
    size_t bytes = 0;
    for (const CZBlockContents& block : blocks) bytes += block.m_size;
    return blocks.size() >= kMostBlocks || bytes >= kMostBytes;
}

int CZBlockContents::Take(CZByteBlock* contents) {
    if (ZFailed(m_status)) return m_status;
    if (!m_unpacking) {
        *contents = std::move(m_plain);
        return m_status;
    }
    m_unpacking->Run();
    m_unpacking->isDone.wait(false);
    if (!ZFailed(m_unpacking->status)) *contents = std::move(m_unpacking->contents);
    return m_unpacking->status;
}
