// A block of bytes that grows as data arrives, and can be passed from one owner to the next.
#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>

#include "core/aligned_block.h"

class CZByteBlock {
public:
    CZByteBlock() = default;
    CZByteBlock(CZByteBlock&& other) noexcept { Swap(other); }
    CZByteBlock& operator=(CZByteBlock&& other) noexcept {
        CZByteBlock taken(std::move(other));
        Swap(taken);
        return *this;
    }
    CZByteBlock(const CZByteBlock&) = delete;
    CZByteBlock& operator=(const CZByteBlock&) = delete;
    ~CZByteBlock() { ZFree(m_data); }

    uint8_t* GetData() { return m_data; }
    const uint8_t* GetData() const { return m_data; }
    size_t GetSize() const { return m_size; }

    // Data can be written after the present size, up to the capacity, and is then included with SetSize.
    size_t GetCapacity() const { return m_capacity; }
    void SetSize(size_t size) { m_size = size; }
    void Reserve(size_t capacity) {
        if (capacity <= m_capacity) return;
        m_data = static_cast<uint8_t*>(ZReallocate(m_data, capacity));
        m_capacity = capacity;
    }

private:
    void Swap(CZByteBlock& other) {
        std::swap(m_data, other.m_data);
        std::swap(m_size, other.m_size);
        std::swap(m_capacity, other.m_capacity);
    }

    uint8_t* m_data = nullptr;
    size_t m_size = 0;
    size_t m_capacity = 0;
};
