// A list of vertex indices: pairs for lines, or triples for triangles. The elements are just wide enough for
// the largest index.
//
// The owner clears the buffer, announces the largest index, reserves room, adds the primitives and
// exports a view whenever a renderer asks for one.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

// An index list for a renderer. The owner of the list sets the change counter: if it differs from the last
// one seen, the list must be uploaded again.
struct CZIndexBufferView {
    const void* data = nullptr;
    size_t byteSize = 0;
    int primitiveCount = 0;
    int elementType = 0;  // EZComponentType: unsigned bytes, shorts or ints
    int changeCounter = 0;
};

// The largest index and the component type code of an element of 1, 2 or 4 bytes; 0 for other widths.
unsigned ZIndexWidthMax(int width);
int ZIndexWidthTypeCode(int width);

class CZIndexBuffer {
public:
    explicit CZIndexBuffer(bool triangles);
    CZIndexBuffer(const CZIndexBuffer&) = delete;
    CZIndexBuffer& operator=(const CZIndexBuffer&) = delete;

    // Chooses the element width. If that changes, the contents are dropped.
    void SetMaxIndex(unsigned largestIndex);

    // Both return false, and add nothing, when an index exceeds the announced range.
    bool AddLine(unsigned a, unsigned b);
    bool AddTriangle(unsigned a, unsigned b, unsigned c);

    // Makes room for more elements (not primitives).
    void Reserve(unsigned more);
    void Clear() { m_count = 0; }
    void Free();

    // Everything but the change counter; all zero for an empty buffer.
    void Export(CZIndexBufferView* view) const;

    int GetPrimitiveCount() const { return m_count / (m_triangles ? 3 : 2); }
    bool IsEmpty() const { return m_count == 0; }
    int GetCount() const { return m_count; }
    unsigned GetCapacity() const { return m_capacity; }
    int GetWidth() const { return m_width; }
    unsigned GetAt(int position) const;
    void SetAt(int position, unsigned index);

    // Copies the indices of another buffer, but keeps its own kind of primitives.
    void Assign(const CZIndexBuffer& other);

    // Refuses lists with incomplete primitives, and skips primitives out of range.
    void SetFromList(const std::vector<unsigned>& indices);

private:
    void MakeRoom(unsigned elements);
    void Append(unsigned index);

    bool m_triangles;
    std::vector<uint8_t> m_data;
    int m_width = 0;
    unsigned m_maxIndex = 0;
    unsigned m_capacity = 0;  // elements
    int m_count = 0;
};
