// Texts, variants, object identity and memory streams of the component interfaces.
#include <gtest/gtest.h>
#include <string>

#include "platform/com/com_ptr.h"
#include "platform/com/object.h"
#include "platform/com/stream.h"
#include "platform/com/types.h"

// Exercises counted strings, VARIANT conversions, reference counting and memory streams through
// their public calls. Three helpers build VARIANTs for inputs and expected results; a text made
// this way owns a BSTR that VariantClear must free. The object tests pass a pointer to a local
// counter into small classes whose constructors raise it and destructors lower it, so a test can
// tell exactly when an object dies.
static VARIANT Text(const std::u16string& text) {
    VARIANT value;
    value.vt = VT_BSTR;
    value.bstrVal = SysAllocStringLen(text.data(), UINT(text.size()));
    return value;
}
static VARIANT Long(LONG number) {
    VARIANT value;
    value.vt = VT_I4;
    value.lVal = number;
    return value;
}
static VARIANT Float(float number) {
    VARIANT value;
    value.vt = VT_R4;
    value.fltVal = number;
    return value;
}

TEST(Bstr, HoldsCountedCharacters) {
    BSTR text = SysAllocStringLen(u"a\0b", 3);
    EXPECT_EQ(SysStringLen(text), 3u);
    // Reading four characters from a text of length 3 takes in the terminator, which is stored but
    // not counted.
    EXPECT_EQ(std::u16string(text, 4), std::u16string(u"a\0b\0", 4));
    SysFreeString(text);
    EXPECT_EQ(SysStringLen(nullptr), 0u);
    SysFreeString(nullptr);
    // The byte size for this count does not fit in 32 bits, so the allocation must fail instead of
    // wrapping to a small block.
    EXPECT_EQ(SysAllocStringLen(nullptr, 0xFFFFFFFF), nullptr);
}

TEST(Variant, ConvertsBetweenNumbersAndTexts) {
    const struct {
        VARIANT value;
        VARTYPE type;
        VARIANT expected;
    } cases[] = {
        {Text(u" +12 "), VT_I4, Long(12)},
        {Text(u"2.5"), VT_I4, Long(2)},
        {Text(u"-1e2"), VT_R4, Float(-100)},
        {Text(u"True"), VT_I4, {}},
        {Text(u""), VT_I4, {}},
        {Text(u"1,5"), VT_R4, {}},
        {Text(u"1 2"), VT_I4, {}},
        {Text(u"nan"), VT_R4, {}},
        {Text(u"3000000000"), VT_I4, {}},
        {Float(1e10f), VT_I4, {}},
        {Long(-1), VT_UI4, {}},
        {Long(-12), VT_BSTR, Text(u"-12")},
        {Float(0.05f), VT_BSTR, Text(u"0.05")},
        {VARIANT(), VT_BSTR, Text(u"")},
        {VARIANT(), VT_I4, Long(0)},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        VARIANT out = Long(77);
        HRESULT result = VariantChangeType(&out, &c.value, c.type);
        // An expected value left empty marks a conversion that has to fail.
        if (c.expected.vt == VT_EMPTY) {
            EXPECT_TRUE(result == DISP_E_TYPEMISMATCH || result == DISP_E_OVERFLOW);
            EXPECT_EQ(out.lVal, 77) << "a failure leaves the target alone";
        } else {
            EXPECT_EQ(result, S_OK);
            ASSERT_EQ(out.vt, c.type);
            if (c.type == VT_BSTR) {
                EXPECT_EQ(std::u16string(out.bstrVal), c.expected.bstrVal);
            } else {
                // For VT_R4 this reads the float's bits through the union, so the comparison is
                // exact.
                EXPECT_EQ(out.lVal, c.expected.lVal);
            }
        }
        VariantClear(&out);
    }
    for (const auto& c : cases) {
        // The table is const, so its texts are freed through copies that hold the same BSTR
        // pointers. This has to come after the checks, since the table's pointers are dead
        // afterwards.
        VARIANT value = c.value, expected = c.expected;
        VariantClear(&value);
        VariantClear(&expected);
    }
}

TEST(Variant, ConvertsInPlaceAndReadsTruth) {
    VARIANT value = Text(u"TRUE");
    EXPECT_EQ(VariantChangeType(&value, &value, VT_BOOL), S_OK);
    EXPECT_EQ(value.boolVal, VARIANT_TRUE);
    // VARIANT_TRUE is -1, and its text is that number, not the word it was read from.
    EXPECT_EQ(VariantChangeType(&value, &value, VT_BSTR), S_OK);
    EXPECT_EQ(std::u16string(value.bstrVal), u"-1");
    VariantClear(&value);
}

namespace {

// With IUnknown as a virtual base, CZComObject can supply the reference counting for the interface
// too, and an object has one IUnknown.
struct IInner : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(9001);
    virtual int GetNumber() = 0;
};
struct IOuter : virtual IUnknown {
    static constexpr GUID iid = PlatformInterfaceId(9002);
};

class CZInner : public IInner, public CZComObject {
public:
    CZInner(IUnknown* outer, int* alive) : CZComObject(outer), alive(alive) { ++*alive; }
    ~CZInner() override { --*alive; }
    int GetNumber() override { return 5; }

private:
    void* FindInterface(const GUID& interfaceId) override { return FindAmong<IInner>(this, interfaceId); }
    // Takes a reference and drops it again during the final release. The object must still be
    // destroyed exactly once, which the test sees as a counter of 0.
    void FinalRelease() override { CZComPtr<IUnknown> visitor(this); }
    int* alive;
};

// Offers the interfaces of its part as if they were its own.
class CZOuter : public IOuter, public CZComObject {
public:
    explicit CZOuter(int* alive) : part(new CZInner(this, alive)) {}
    // GetInner gives the part's own IUnknown. Releasing the part directly would count on this
    // outer object instead, and the part would stay alive.
    ~CZOuter() override { part->GetInner()->Release(); }

private:
    void* FindInterface(const GUID& interfaceId) override {
        if (void* found = FindAmong<IOuter>(this, interfaceId)) return found;
        void* found = nullptr;
        if (FAILED(part->GetInner()->QueryInterface(interfaceId, &found))) return nullptr;
        // For example, a count of 1 becomes 2 through the part, 1 here, and 2 again in the caller.
        // Releasing before the query could end the object.
        Release();  // the part has added a reference, and the caller adds another one
        return found;
    }
    CZInner* part;
};

}  // namespace

TEST(ComObject, AnOuterObjectCountsAndAnswersForItsParts) {
    int alive = 0;
    auto outer = CZComPtr<IOuter>::Adopt(new CZOuter(&alive));
    CZComPtr<IInner> inner = QueryFor<IInner>(outer.Get());
    ASSERT_TRUE(inner);
    EXPECT_EQ(inner->GetNumber(), 5);
    // Object identity: asking for IUnknown through either interface has to give the same pointer.
    EXPECT_EQ(QueryFor<IUnknown>(inner.Get()).Get(), QueryFor<IUnknown>(outer.Get()).Get());
    EXPECT_TRUE(QueryFor<IOuter>(inner.Get()));
    EXPECT_FALSE(QueryFor<IStream>(inner.Get()));

    outer.Reset();
    EXPECT_EQ(alive, 1) << "the part keeps the whole alive";
    inner.Reset();
    EXPECT_EQ(alive, 0);
}

namespace {
// When its last reference is released, this object stores a new one in the given pointer.
class CZSurvivor : public CZComObject {
public:
    CZSurvivor(CZComPtr<IUnknown>* keeper, int* alive) : keeper(keeper), alive(alive) { ++*alive; }
    ~CZSurvivor() override { --*alive; }

private:
    void* FindInterface(const GUID&) override { return nullptr; }
    void FinalRelease() override {
        // The pointer is cleared before the assignment, so the object saves itself once. Otherwise
        // dropping the keeper would store it again and it would never die.
        if (keeper) *std::exchange(keeper, nullptr) = this;
    }
    CZComPtr<IUnknown>* keeper;
    int* alive;
};
}  // namespace

TEST(ComObject, LivesOnWhenSomebodyTakesItAtItsEnd) {
    int alive = 0;
    CZComPtr<IUnknown> keeper;
    // The count goes from 1 to 0, the final release raises it to 1 again, and Release reports that
    // 1.
    EXPECT_EQ((new CZSurvivor(&keeper, &alive))->Release(), 1u);
    EXPECT_EQ(alive, 1);
    keeper.Reset();
    EXPECT_EQ(alive, 0);
}

TEST(MemoryStream, ReadsAndWritesItsBlock) {
    HGLOBAL block = GlobalAlloc(GMEM_MOVEABLE, 4);
    CZComPtr<IStream> stream;
    ASSERT_EQ(CreateStreamOnHGlobal(block, true, stream.Receive()), S_OK);
    ULONG count = 0;
    EXPECT_EQ(stream->Write("abcdef", 6, &count), S_OK);
    EXPECT_EQ(count, 6u);
    // Six bytes went into a block of four, so the stream has enlarged it. The handle stays valid,
    // but the address must be fetched anew with GlobalLock.
    EXPECT_EQ(std::string(static_cast<char*>(GlobalLock(block)), 6), "abcdef");
    GlobalUnlock(block);

    uint64_t position = 0;
    EXPECT_EQ(stream->Seek(-2, STREAM_SEEK_END, &position), S_OK);
    EXPECT_EQ(position, 4u);
    char bytes[4] = {};
    EXPECT_EQ(stream->Read(bytes, 2, &count), S_OK);
    // The position is 6, the end. Nothing is copied, so the zeros left in the buffer end the
    // string compared below.
    EXPECT_EQ(stream->Read(bytes + 2, 2, &count), S_FALSE);
    EXPECT_EQ(count, 0u);
    EXPECT_STREQ(bytes, "ef");
    // From position 6, going back 7 would land at -1.
    EXPECT_EQ(stream->Seek(-7, STREAM_SEEK_CUR, nullptr), E_INVALIDARG);

    HGLOBAL fixed = GlobalAlloc(GMEM_FIXED, 4);
    EXPECT_EQ(GlobalLock(fixed), fixed);
    // A fixed block is refused, and it still belongs to the caller, who frees it.
    EXPECT_EQ(CreateStreamOnHGlobal(fixed, false, stream.Receive()), E_INVALIDARG);
    GlobalFree(fixed);
}
