/*
 * Stores vertex indices as packed bytes, each element 1, 2 or 4 bytes wide. The largest index sets
 * the width, which has to be chosen before adding, since a change of width discards the contents.
 * Adding a primitive checks its indices, makes room and then appends, and an exported view points
 * straight into the storage, so it holds only until the buffer grows or is freed.
 */
#include "geometry/index_buffer.h"

#include <algorithm>
#include <cstring>

#include "render_gl/graph_port.h"

unsigned ZIndexWidthMax(int width) {
    return width == 1 ? 0xFF : width == 2 ? 0xFFFF : width == 4 ? 0xFFFFFFFF : 0;
}

int ZIndexWidthTypeCode(int width) {
    return width == 1 ? kZComponentUByte : width == 2 ? kZComponentUShort : width == 4 ? kZComponentUInt : 0;
}

CZIndexBuffer::CZIndexBuffer(bool triangles) : m_triangles(triangles) {
    SetMaxIndex(0xFFFFFFFF);
}

// The limit becomes the largest value of the chosen width, not the number passed in: after 300,
// indices up to 65535 are accepted.
void CZIndexBuffer::SetMaxIndex(unsigned largestIndex) {
    const int width = largestIndex < 256 ? 1 : largestIndex < 65536 ? 2 : 4;
    if (width == m_width) return;
    Free();
    m_width = width;
    m_maxIndex = ZIndexWidthMax(width);
}

void CZIndexBuffer::Free() {
    m_data = {};
    m_capacity = 0;
    m_count = 0;
}

void CZIndexBuffer::Reserve(unsigned more) {
    if (m_capacity - unsigned(m_count) >= more) return;

    // Round up to whole primitives.
    const unsigned unit = m_triangles ? 3 : 2;
    // With 3 indices held and 4 more wanted, triangles get a capacity of 9.
    m_capacity = (unsigned(m_count) + more + unit - 1) / unit * unit;
    m_data.resize(size_t(m_capacity) * size_t(m_width));
}

// Grows by a tenth of the capacity, but by at least 6 triangles or 8 lines, so that single
// additions seldom reallocate.
void CZIndexBuffer::MakeRoom(unsigned elements) {
    if (m_capacity - unsigned(m_count) < elements)
        Reserve(std::max(m_triangles ? 18u : 16u, m_capacity / 10));
}

// Copies the low bytes of the index, which come first on a little-endian machine. The position
// must lie within the capacity.
void CZIndexBuffer::SetAt(int position, unsigned index) {
    memcpy(m_data.data() + size_t(position) * size_t(m_width), &index, size_t(m_width));
}

unsigned CZIndexBuffer::GetAt(int position) const {
    unsigned index = 0;
    memcpy(&index, m_data.data() + size_t(position) * size_t(m_width), size_t(m_width));
    return index;
}

void CZIndexBuffer::Append(unsigned index) {
    SetAt(m_count++, index);
}

bool CZIndexBuffer::AddLine(unsigned a, unsigned b) {
    if (a > m_maxIndex || b > m_maxIndex) return false;
    MakeRoom(2);
    Append(a);
    Append(b);
    return true;
}

bool CZIndexBuffer::AddTriangle(unsigned a, unsigned b, unsigned c) {
    if (a > m_maxIndex || b > m_maxIndex || c > m_maxIndex) return false;
    MakeRoom(3);
    Append(a);
    Append(b);
    Append(c);
    return true;
}

void CZIndexBuffer::Export(CZIndexBufferView* view) const {
    const int changeCounter = view->changeCounter;
    *view = CZIndexBufferView();
    view->changeCounter = changeCounter;
    if (m_count == 0) return;
    view->data = m_data.data();
    view->byteSize = size_t(m_count) * size_t(m_width);
    view->primitiveCount = GetPrimitiveCount();
    view->elementType = ZIndexWidthTypeCode(m_width);
}

void CZIndexBuffer::Assign(const CZIndexBuffer& other) {
    if (this == &other) return;
    // An empty source leaves this buffer empty with its own width.
    Free();
    if (other.m_count == 0) return;
    m_width = other.m_width;
    m_maxIndex = other.m_maxIndex;
    m_count = other.m_count;
    m_capacity = unsigned(m_count);
    m_data.assign(other.m_data.begin(), other.m_data.begin() + ptrdiff_t(m_count) * m_width);
}

void CZIndexBuffer::SetFromList(const std::vector<unsigned>& indices) {
    Free();
    const size_t unit = m_triangles ? 3 : 2;
    if (indices.empty() || indices.size() % unit != 0) return;
    // Reserving everything at once keeps the additions below from reallocating.
    Reserve(unsigned(indices.size()));
    for (size_t i = 0; i < indices.size(); i += unit) {
        if (m_triangles)
            AddTriangle(indices[i], indices[i + 1], indices[i + 2]);
        else
            AddLine(indices[i], indices[i + 1]);
    }
}
