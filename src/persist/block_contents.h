// The contents of a block of a scene stream.
//
// They are unpacked on a thread of their own, from the moment on when the stored bytes are there, while the
// blocks before this one are loaded. Whoever needs them before that thread has begun does it instead.
#pragma once

#include <deque>
#include <memory>

#include "core/byte_block.h"
#include "persist/stream_header.h"

class CZBlockContents {
public:
    CZBlockContents(const CZStreamBlockInfo& info, CZByteBlock stored);

    // Waits until they are unpacked, and hands them over, once. kZDone only when they have exactly the size
    // that the block's entry tells.
    int Take(CZByteBlock* contents);

    // Whether so many are on their way that no more should join them: the one to be loaded and the next, and
    // more of small ones, so that this thread seldom waits.
    static bool IsEnough(const std::deque<CZBlockContents>& blocks);

private:
    struct Unpacking;

    size_t m_size;
    int m_status;
    CZByteBlock m_plain;
    std::shared_ptr<Unpacking> m_unpacking;  // lives as long as its thread
};
