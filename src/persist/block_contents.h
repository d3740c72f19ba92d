// The contents of a block of a scene stream.
//
// Unpacking runs on a thread of its own. It starts when all bytes of the block have arrived, while earlier
// blocks are still being loaded. If the contents are needed before the thread has begun, the caller unpacks
// them instead.
#pragma once

#include <deque>
#include <memory>

#include "core/byte_block.h"
#include "persist/stream_header.h"

class CZBlockContents {
public:
    CZBlockContents(const CZStreamBlockInfo& info, CZByteBlock stored);

    // Waits for the end of unpacking and moves the contents out; call it only once. Returns kZDone only if
    // they have exactly the size given in the block's entry.
    int Take(CZByteBlock* contents);

    // Whether enough blocks are being unpacked ahead: the current and the next one, and more if they are
    // small, so that loading rarely waits.
    static bool IsEnough(const std::deque<CZBlockContents>& blocks);

private:
    struct Unpacking;

    size_t m_size;
    int m_status;
    CZByteBlock m_plain;
    std::shared_ptr<Unpacking> m_unpacking;  // lives as long as its thread
};
