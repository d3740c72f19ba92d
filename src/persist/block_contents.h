// The contents of a block of a scene stream.
//
// Large blocks are unpacked on a thread of their own as soon as their bytes have arrived, while earlier
// blocks are still being loaded. Take unpacks small ones, and those whose thread hasn't begun yet.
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
