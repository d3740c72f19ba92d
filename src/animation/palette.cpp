/*
 * Stores, reads and searches flat lists of floats or vectors. Write puts a count before the raw
 * elements, and Read adds such a block behind the values already there.
 */
#include "animation/palette.h"

#include "core/persist_context.h"

namespace {

bool IsSame(float a, float b) {
    return a == b;
}
bool IsSame(const CZVector3& a, const CZVector3& b) {
    return a.Equals(b);
}

}  // namespace

template <class T, EZClassId kClassId>
int CZValuePalette<T, kClassId>::Write(CZOStream& stream) const {
    stream.WriteLong(int(m_values.size()));
    // The elements go out as their bytes in memory, so the layout of T is part of the stream
    // format.
    return stream.WriteBytes(m_values.data(), int64_t(m_values.size() * sizeof(T)));
}

template <class T, EZClassId kClassId>
int CZValuePalette<T, kClassId>::Read(CZIStream& stream) {
    int count = 0;
    const int status = stream.ReadCount(sizeof(T), &count);
    if (ZFailed(status)) return status;
    // Old indices stay valid: with 3 values present, the first one read gets index 3.
    const size_t first = m_values.size();
    m_values.resize(first + size_t(count));
    return stream.ReadBytes(m_values.data() + first, int64_t(count) * int64_t(sizeof(T)));
}

template <class T, EZClassId kClassId>
int CZValuePalette<T, kClassId>::Append(const T& value) {
    m_values.push_back(value);
    return int(m_values.size()) - 1;
}

template <class T, EZClassId kClassId>
int CZValuePalette<T, kClassId>::Find(const T& value, int start) const {
    // Comparison of floats is exact, so a NaN is never found.
    for (int i = start < 0 ? 0 : start; i < int(m_values.size()); i++)
        if (IsSame(m_values[size_t(i)], value)) return i;
    return -1;
}

template <class T, EZClassId kClassId>
T CZValuePalette<T, kClassId>::GetValue(int index) const {
    return index >= 0 && index < int(m_values.size()) ? m_values[size_t(index)] : T{};
}

// The templates' bodies are visible only here, so each element type in use needs an instantiation.
template class CZValuePalette<float, kZClassFloatPalette>;
template class CZValuePalette<CZVector3, kZClassVct3Palette>;
