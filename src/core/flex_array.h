// The growable arrays of the engine's older lists; new code uses std::vector.
//
// CZFlexArray has a capacity and grows to exactly the size requested, except in Append; code that adds many
// elements reserves first. CZPtrArray has none: it reallocates on every insertion and serves short lists that
// rarely change. Elements are plain values or pointers, moved byte by byte; pointers are never owned, except
// in CZStringPtrFArray.
#pragma once

#include <cassert>
#include <climits>
#include <cstdint>
#include <cstring>
#include <type_traits>
#include <typeinfo>
#include <utility>

#include "core/aligned_block.h"

// Operations on elements that both arrays use.
namespace array_detail {

template <class T>
int IndexOf(const T* data, int count, const T& value) {
    for (int i = 0; i < count; ++i)
        if (data[i] == value) return i;
    return -1;
}

template <class T>
void MoveElement(T* data, int count, int from, int to) {
    if (from == to || from < 0 || to < 0 || from >= count || to >= count) return;
    const T moved = data[from];
    if (from < to)
        memmove(static_cast<void*>(data + from), data + from + 1, sizeof(T) * size_t(to - from));
    else
        memmove(static_cast<void*>(data + to + 1), data + to, sizeof(T) * size_t(from - to));
    data[to] = moved;
}

// The place of a value in an ascending array: before the first greater element, or -1 when the
// value must be unique and is there already.
template <class T>
int SortedPlace(const T* data, int count, const T& value, bool unique) {
    int place = 0;
    while (place < count && !(data[place] > value)) {
        if (unique && data[place] == value) return -1;
        ++place;
    }
    return place;
}

// The size in bytes of a block of count elements. For an impossible count, it is larger than any memory, so
// that the out-of-memory handler is called.
template <class T>
size_t BlockSize(int64_t count) {
    return count > INT_MAX ? size_t(PTRDIFF_MAX) : sizeof(T) * size_t(count);
}

}  // namespace array_detail

template <class T>
class CZFlexArray {
public:
    CZFlexArray() = default;
    explicit CZFlexArray(const CZAlignment* alignment) : m_alignment(alignment) {}
    CZFlexArray(const CZFlexArray&) = delete;
    CZFlexArray& operator=(const CZFlexArray&) = delete;
    CZFlexArray(CZFlexArray&& other) noexcept { Swap(&other); }
    CZFlexArray& operator=(CZFlexArray&& other) noexcept {
        Swap(&other);
        return *this;
    }
    virtual ~CZFlexArray() { FreeBlock(); }

    int GetCount() const { return m_count; }
    int GetCapacity() const { return m_capacity; }
    T* GetData() { return m_data; }
    const T* GetData() const { return m_data; }

    T& operator[](int index) {
        assert(index >= 0 && index < m_count);
        return m_data[index];
    }
    const T& operator[](int index) const {
        assert(index >= 0 && index < m_count);
        return m_data[index];
    }
    const T& GetAt(int index) const { return (*this)[index]; }
    void SetAt(int index, const T& value) { (*this)[index] = value; }

    T* begin() { return m_data; }
    T* end() { return m_data + m_count; }
    const T* begin() const { return m_data; }
    const T* end() const { return m_data + m_count; }

    // Makes room for n more elements.
    void Reserve(int n) {
        if (int64_t(m_count) + n > m_capacity) Grow(int64_t(m_count) + n);
    }

    // Opens n uninitialised slots before index; does nothing when index is out of range.
    void InsertAt(int n, int index) {
        if (n < 1 || index < 0 || index > m_count) return;
        Reserve(n);
        if (index < m_count)
            memmove(static_cast<void*>(m_data + index + n), m_data + index,
                    sizeof(T) * size_t(m_count - index));
        m_count += n;
    }
    void InsertOneAt(int index) { InsertAt(1, index); }

    void Add(const T& value, int* index = nullptr) {
        const T added = value;  // the value may be in the block that is about to move
        InsertAt(1, m_count);
        m_data[m_count - 1] = added;
        if (index) *index = m_count - 1;
    }

    // Like Add, for lists that can get long: grows by half the size, so that adding ten thousand elements
    // doesn't take ten thousand copies.
    void Append(const T& value, int* index = nullptr) {
        const T added = value;
        if (m_count == m_capacity && m_count >= 4) Reserve(m_count / 2);
        Add(added, index);
    }

    // Appends n uninitialised slots; index receives the first of them.
    void AddEmpty(int n = 1, int* index = nullptr) {
        if (index) *index = m_count;
        InsertAt(n, m_count);
    }

    void RemoveAt(int index) {
        if (index < 0 || index >= m_count) return;
        --m_count;
        if (index < m_count)
            memmove(static_cast<void*>(m_data + index), m_data + index + 1,
                    sizeof(T) * size_t(m_count - index));
    }

    // Empties the array and keeps its block.
    void RemoveAll() { m_count = 0; }

    // Empties the array and frees its block.
    void Free() {
        FreeBlock();
        m_data = nullptr;
        m_count = m_capacity = 0;
    }

    // Moves one element to another index; those in between move up or down by one.
    void MoveElement(int from, int to) { array_detail::MoveElement(m_data, m_count, from, to); }

    // Replaces the elements by those of another array.
    void CopyFrom(const CZFlexArray& other) {
        if (this == &other) return;
        m_count = 0;
        AddEmpty(other.m_count);
        if (m_count) memcpy(static_cast<void*>(m_data), other.m_data, sizeof(T) * size_t(m_count));
    }

    void Swap(CZFlexArray* other) {
        std::swap(m_data, other->m_data);
        std::swap(m_count, other->m_count);
        std::swap(m_capacity, other->m_capacity);
        std::swap(m_alignment, other->m_alignment);
    }

    // The first index of a value, -1 when it isn't there.
    int IndexOf(const T& value) const { return array_detail::IndexOf(m_data, m_count, value); }
    int IndexOfLong(int value) const { return IndexOf(T(value)); }
    int IndexOfFloat(float value) const { return IndexOf(value); }
    int IndexOfBool(bool value) const { return IndexOf(value); }

    // Puts a value into its place in an ascending array, after those equal to it. With unique set, a
    // value that is there already isn't added again and index receives -1.
    void InsertSorted(const T& value, bool unique, int* index = nullptr) {
        const T added = value;
        const int place = array_detail::SortedPlace(m_data, m_count, added, unique);
        if (index) *index = place;
        if (place < 0) return;
        InsertAt(1, place);
        m_data[place] = added;
    }
    void InsertSortedLong(int value, bool unique, int* index = nullptr) {
        InsertSorted(T(value), unique, index);
    }
    void InsertSortedFloat(float value, bool unique, int* index = nullptr) {
        InsertSorted(value, unique, index);
    }

    // Sorts an inclusive range by CompareElements; equal elements may change places.
    void Sort(int first, int last) {
        if (first < 0 || last >= m_count) return;
        if (typeid(*this) == typeid(CZFlexArray))
            SortRange(first, last, [](const T* a, const T* b) { return CompareValues(*a, *b); });
        else
            SortRange(first, last, [this](const T* a, const T* b) { return CompareElements(a, b); });
    }
    void Sort() { Sort(0, m_count - 1); }

    // The order in which Sort puts elements: -1, 0 or 1.
    virtual int CompareElements(const T* a, const T* b) const { return CompareValues(*a, *b); }

protected:
    // Skips that many slots at the front; a negative number restores them. All must be restored before the
    // block grows or is freed.
    void MoveFront(int slots) {
        m_data += slots;
        m_capacity -= slots;
    }

private:
    static int CompareValues(const T& a, const T& b) {
        if constexpr (std::is_scalar_v<T>)
            return a < b ? -1 : a > b ? 1 : 0;
        else
            return 0;
    }

    void FreeBlock() {
        if (m_alignment)
            m_alignment->Free(m_data);
        else
            ZFree(m_data);
    }

    void Grow(int64_t capacity) {
        static_assert(std::is_trivially_copyable_v<T>);
        const size_t size = array_detail::BlockSize<T>(capacity);
        if (m_alignment) {
            void* block = m_alignment->Allocate(size);
            if (m_count) memcpy(block, m_data, sizeof(T) * size_t(m_count));
            m_alignment->Free(m_data);
            m_data = static_cast<T*>(block);
        } else {
            m_data = static_cast<T*>(ZReallocate(m_data, size));
        }
        m_capacity = int(capacity);
    }

    // The median of nine elements, spread over the range. With fewer, values that rise and then fall, such as
    // distances along a ring, often give a bad pivot.
    template <class TCompare>
    const T* FindPivot(int first, int last, const TCompare& compare) const {
        constexpr int kSamples = 9;
        constexpr int kWorthSampling = 40;
        const int length = last - first;
        if (length < kWorthSampling) return m_data + first + length / 2;
        const T* samples[kSamples];
        for (int i = 0; i < kSamples; ++i) {
            const T* sample = m_data + first + int64_t(length) * i / (kSamples - 1);
            int place = i;
            for (; place > 0 && compare(samples[place - 1], sample) > 0; --place)
                samples[place] = samples[place - 1];
            samples[place] = sample;
        }
        return samples[kSamples / 2];
    }

    template <class TCompare>
    void SortRange(int first, int last, const TCompare& compare) {
        while (first < last) {
            if (last == first + 1) {
                if (compare(&m_data[first], &m_data[last]) > 0) std::swap(m_data[first], m_data[last]);
                return;
            }

            // Split the range into elements before, equal to and after the pivot.
            const T pivot = *FindPivot(first, last, compare);
            int before = first - 1, i = first, after = last + 1;
            while (i < after) {
                const int order = compare(&m_data[i], &pivot);
                if (order < 0) {
                    if (++before != i) std::swap(m_data[before], m_data[i]);
                    ++i;
                } else if (order == 0) {
                    ++i;
                } else if (--after != i) {
                    std::swap(m_data[after], m_data[i]);
                }
            }

            // Elements without a consistent order may all end up on one side; stop then.
            if (after == first || before == last) return;

            // Recurse into the shorter side only, so that the stack stays shallow.
            if (before - first < last - after) {
                SortRange(first, before, compare);
                first = after;
            } else {
                SortRange(after, last, compare);
                last = before;
            }
        }
    }

    T* m_data = nullptr;
    int m_count = 0;
    int m_capacity = 0;
    const CZAlignment* m_alignment = nullptr;
};

template <class T>
class CZPtrArray {
public:
    CZPtrArray() = default;
    CZPtrArray(const CZPtrArray&) = delete;
    CZPtrArray& operator=(const CZPtrArray&) = delete;
    ~CZPtrArray() { ZFree(m_data); }

    int GetCount() const { return m_count; }
    T* GetData() { return m_data; }
    const T* GetData() const { return m_data; }
    T& operator[](int index) {
        assert(index >= 0 && index < m_count);
        return m_data[index];
    }
    const T& operator[](int index) const {
        assert(index >= 0 && index < m_count);
        return m_data[index];
    }
    T* begin() { return m_data; }
    T* end() { return m_data + m_count; }
    const T* begin() const { return m_data; }
    const T* end() const { return m_data + m_count; }

    // Opens n uninitialised slots before index; does nothing when index is out of range.
    void InsertAt(int n, int index) {
        static_assert(std::is_trivially_copyable_v<T>);
        if (n < 1 || index < 0 || index > m_count) return;
        m_data = static_cast<T*>(ZReallocate(m_data, array_detail::BlockSize<T>(int64_t(m_count) + n)));
        memmove(static_cast<void*>(m_data + index + n), m_data + index, sizeof(T) * size_t(m_count - index));
        m_count += n;
    }
    void Add(const T& value) {
        const T added = value;
        InsertAt(1, m_count);
        m_data[m_count - 1] = added;
    }
    void RemoveAt(int index) {
        if (index < 0 || index >= m_count) return;
        --m_count;
        memmove(static_cast<void*>(m_data + index), m_data + index + 1, sizeof(T) * size_t(m_count - index));
    }
    void Free() {
        ZFree(m_data);
        m_data = nullptr;
        m_count = 0;
    }
    void MoveElement(int from, int to) { array_detail::MoveElement(m_data, m_count, from, to); }

    int IndexOf(const T& value) const { return array_detail::IndexOf(m_data, m_count, value); }
    int IndexOfLong(int value) const { return IndexOf(T(value)); }
    int IndexOfFloat(float value) const { return IndexOf(value); }
    int IndexOfBool(bool value) const { return IndexOf(value); }
    void InsertSorted(const T& value, bool unique, int* index = nullptr) {
        const T added = value;
        const int place = array_detail::SortedPlace(m_data, m_count, added, unique);
        if (index) *index = place;
        if (place < 0) return;
        InsertAt(1, place);
        m_data[place] = added;
    }
    void InsertSortedLong(int value, bool unique, int* index = nullptr) {
        InsertSorted(T(value), unique, index);
    }

private:
    T* m_data = nullptr;
    int m_count = 0;
};

// The arrays of plain values.
enum EZGeomAccess : unsigned;
class IZRealTimeTimerTarget;
using CZFloatFArray = CZFlexArray<float>;
using CZLongFArray = CZFlexArray<int>;
using CZULongFArray = CZFlexArray<unsigned>;
using CZIntFArray = CZFlexArray<int>;
using CZBoolFArray = CZFlexArray<bool>;
using CZTimeFArray = CZFlexArray<float>;
using CZParamIDFArray = CZFlexArray<int>;
using CZGeometryAccessFArray = CZFlexArray<EZGeomAccess>;
using CZTimerTargetFArray = CZFlexArray<IZRealTimeTimerTarget*>;

// The arrays of pointers.
class CZAction;
class CZActionItem;
class CZBehavior;
class CZBox3D;
class CZCompositeObject;
class CZConstraint;
class CZCurveCnsedObjInfo;
class CZCustomParamInfo;
class CZDataMap;
class CZDownloadRequest;
class CZEntity;
class CZEntityAddr;
class CZFullKS;
class CZGeometry;
class CZIOEntity;
class CZKSManipRecord;
class CZKeyDownInfo;
class CZMouseSensor;
class CZOBBNode;
class CZObject;
class CZPDGNode;
class CZProcessor;
class CZProperty;
struct CZQuat;
class CZRTLight;
class CZRTMaterial;
class CZRTMesh;
class CZRTShape;
class CZRTTexture;
class CZSensor;
class CZShape;
class CZTriggerInfo;
struct CZVector3;
class IZDownloadRequester;
using CZActionItemPtrFArray = CZFlexArray<CZActionItem*>;
using CZActionPtrFArray = CZFlexArray<CZAction*>;
using CZBehaviorPtrFArray = CZFlexArray<CZBehavior*>;
using CZBox3DPtrFArray = CZFlexArray<CZBox3D*>;
using CZCharPtrFArray = CZFlexArray<char*>;
using CZCompositePtrFArray = CZFlexArray<CZCompositeObject*>;
using CZConstraintPtrFArray = CZFlexArray<CZConstraint*>;
using CZCurveCnsedObjInfoPtrFArray = CZFlexArray<CZCurveCnsedObjInfo*>;
using CZCustomParamInfoPtrFArray = CZFlexArray<CZCustomParamInfo*>;
using CZDataMapPtrFArray = CZFlexArray<CZDataMap*>;
using CZDownloadRequestPtrFArray = CZFlexArray<CZDownloadRequest*>;
using CZDownloadRequesterPtrFArray = CZFlexArray<IZDownloadRequester*>;
using CZEntityAddrPtrFArray = CZFlexArray<CZEntityAddr*>;
using CZEntityPtrFArray = CZFlexArray<CZEntity*>;
using CZGeometryPtrFArray = CZFlexArray<CZGeometry*>;
using CZIOEntityPtrFArray = CZFlexArray<CZIOEntity*>;
using CZKSManipRecordPtrFArray = CZFlexArray<CZKSManipRecord*>;
using CZKSPtrFArray = CZFlexArray<CZFullKS*>;
using CZKeyDownInfoPtrFArray = CZFlexArray<CZKeyDownInfo*>;
using CZLongArrayPtrFArray = CZFlexArray<CZLongFArray*>;
using CZMouseSensorPtrFArray = CZFlexArray<CZMouseSensor*>;
using CZOBBNodePtrFArray = CZFlexArray<CZOBBNode*>;
using CZPDGNodePtrFArray = CZFlexArray<CZPDGNode*>;
using CZProcessorPtrFArray = CZFlexArray<CZProcessor*>;
using CZPropertyPtrFArray = CZFlexArray<CZProperty*>;
using CZQuatPtrFArray = CZFlexArray<CZQuat*>;
using CZRTLightPtrFArray = CZFlexArray<CZRTLight*>;
using CZRTMaterialPtrFArray = CZFlexArray<CZRTMaterial*>;
using CZRTMeshPtrFArray = CZFlexArray<CZRTMesh*>;
using CZRTShapePtrFArray = CZFlexArray<CZRTShape*>;
using CZRTTexturePtrFArray = CZFlexArray<CZRTTexture*>;
using CZSensorPtrFArray = CZFlexArray<CZSensor*>;
using CZShapePtrFArray = CZFlexArray<CZShape*>;
using CZTriggerInfoPtrFArray = CZFlexArray<CZTriggerInfo*>;
using CZVector3PtrFArray = CZFlexArray<CZVector3*>;

// Objects, sorted by their distance from the camera, the farthest first.
class CZObjectPtrFArray : public CZFlexArray<CZObject*> {
public:
    int CompareElements(CZObject* const* a, CZObject* const* b) const override;
};
