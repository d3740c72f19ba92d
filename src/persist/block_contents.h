// The contents of a block of a scene stream.
//
// They are unpacked on a thread of their own, from the moment on when the stored bytes are there, while the
// blocks before this one are loaded.
#pragma once

#include "core/byte_block.h"
#include "persist/stream_header.h"

#include <future>

class CZBlockContents {
public:
    CZBlockContents(const CZStreamBlockInfo& info, CZByteBlock stored);
    CZBlockContents(CZBlockContents&&) = default;

    // Waits until they are unpacked, and hands them over, once. kZDone only when they have exactly the size
    // that the block's entry tells.
    int Take(CZByteBlock* contents);

private:
    int m_status;
    CZByteBlock m_contents;
    std::future<int> m_unpacking;  // into the contents; its end is awaited before they go
};
