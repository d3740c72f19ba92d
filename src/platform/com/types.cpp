/*
 * Implements counted texts and the conversions between variant types. VariantChangeType picks a
 * converter by the wanted type: numbers and truth values pass through a double, while texts are
 * formatted directly from the source's own type. The result is built in a separate variant and
 * replaces the target only after success. Texts in variants are owned, so each conversion to a
 * text allocates a new one.
 */
#include "platform/com/types.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string>
#include <string_view>

#include "platform/text.h"

// The length in bytes is stored just before the text, which is aligned to 8 bytes.
static constexpr size_t kPrefixSize = 8;

// Gives the start of the allocation, which is what free needs; a BSTR itself points 8 bytes into
// it.
static BYTE* GetPrefix(BSTR text) {
    return reinterpret_cast<BYTE*>(text) - kPrefixSize;
}

// For 3 characters the block has 8 + 6 + 2 = 16 bytes: the length 6 at offset 4, the text at 8 and
// the closing NUL at 14. The result is null if the text is too long or memory runs out.
BSTR SysAllocStringLen(const OLECHAR* text, UINT length) {
    const size_t bytes = size_t(length) * sizeof(OLECHAR);
    if (bytes > INT32_MAX) return nullptr;
    BYTE* block = static_cast<BYTE*>(malloc(kPrefixSize + bytes + sizeof(OLECHAR)));
    if (!block) return nullptr;

    const uint32_t stored = uint32_t(bytes);
    memcpy(block + kPrefixSize - sizeof stored, &stored, sizeof stored);
    BSTR copy = reinterpret_cast<BSTR>(block + kPrefixSize);
    if (text) memcpy(copy, text, bytes);
    copy[length] = 0;
    return copy;
}

UINT SysStringLen(BSTR text) {
    uint32_t bytes = 0;
    if (text) memcpy(&bytes, GetPrefix(text) + kPrefixSize - sizeof bytes, sizeof bytes);
    return bytes / sizeof(OLECHAR);
}

void SysFreeString(BSTR text) {
    if (text) free(GetPrefix(text));
}

// Only a text owns memory. Resetting the variant to VT_EMPTY makes a second call harmless.
HRESULT VariantClear(VARIANT* value) {
    if (value->vt == VT_BSTR) SysFreeString(value->bstrVal);
    *value = VARIANT();
    return S_OK;
}

namespace {

std::string ToBytes(BSTR text) {
    return ToCodePage({text, SysStringLen(text)});
}

// Parses a text that consists of a single number, with optional blanks around it.
HRESULT ParseNumber(BSTR text, double* out) {
    const std::string bytes = ToBytes(text);
    std::string_view digits = bytes;
    const char* blanks = " \t\r\n";
    size_t first = digits.find_first_not_of(blanks);
    if (first == digits.npos) return DISP_E_TYPEMISMATCH;
    digits = digits.substr(first, digits.find_last_not_of(blanks) - first + 1);
    // from_chars accepts a minus but no plus, so a plus is dropped here. "+-5" keeps its plus and
    // is therefore rejected.
    if (digits.size() > 1 && digits[0] == '+' && digits[1] != '-') digits.remove_prefix(1);

    auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), *out);
    if (error == std::errc::result_out_of_range) return DISP_E_OVERFLOW;
    // The whole text must be used up: "12px" stops at the p and is a type mismatch.
    if (error != std::errc() || end != digits.data() + digits.size()) return DISP_E_TYPEMISMATCH;
    // from_chars also reads "inf" and "nan", which don't count as numbers here.
    return std::isfinite(*out) ? S_OK : DISP_E_TYPEMISMATCH;
}

// The value as a number. A double holds every number that a variant can hold.
HRESULT ToNumber(const VARIANT& value, double* out) {
    switch (value.vt) {
        case VT_EMPTY:
            *out = 0;
            return S_OK;
        case VT_I4:
            *out = value.lVal;
            return S_OK;
        case VT_UI4:
            *out = value.ulVal;
            return S_OK;
        case VT_R4:
            *out = value.fltVal;
            return S_OK;
        // VARIANT_TRUE becomes -1, not 1.
        case VT_BOOL:
            *out = value.boolVal;
            return S_OK;
        case VT_BSTR:
            return ParseNumber(value.bstrVal, out);
    }
    return DISP_E_TYPEMISMATCH;
}

// The caller owns the new text. VT_EMPTY leaves end at the start of the buffer and so gives an
// empty text; a true VT_BOOL gives "-1".
HRESULT ToText(const VARIANT& value, BSTR* out) {
    char digits[40];
    char* end = digits;
    switch (value.vt) {
        case VT_EMPTY:
            break;
        case VT_BSTR:
            *out = SysAllocStringLen(value.bstrVal, SysStringLen(value.bstrVal));
            return *out ? S_OK : E_OUTOFMEMORY;
        case VT_R4:
            // Without a format or precision, to_chars writes the shortest text that reads back as
            // the same float.
            end = std::to_chars(digits, std::end(digits), value.fltVal).ptr;
            break;
        case VT_UI4:
            end = std::to_chars(digits, std::end(digits), value.ulVal).ptr;
            break;
        case VT_BOOL:
            end = std::to_chars(digits, std::end(digits), value.boolVal).ptr;
            break;
        default:
            end = std::to_chars(digits, std::end(digits), value.lVal).ptr;
    }
    *out = SysAllocStringLen(nullptr, UINT(end - digits));
    if (!*out) return E_OUTOFMEMORY;
    // Widens each character to 16 bits; the closing NUL has already been written.
    std::copy(digits, end, *out);
    return S_OK;
}

// The words are tried first; any other text must be a number, so "2" is true, "0" is false and
// "yes" is a type mismatch.
HRESULT ToBool(const VARIANT& value, VARIANT_BOOL* out) {
    if (value.vt == VT_BSTR) {
        const std::string text = ToBytes(value.bstrVal);
        const bool isTrue = IsSameName(text, "true");
        if (isTrue || IsSameName(text, "false")) {
            *out = isTrue ? VARIANT_TRUE : VARIANT_FALSE;
            return S_OK;
        }
    }
    double number = 0;
    HRESULT result = ToNumber(value, &number);
    if (SUCCEEDED(result)) *out = number != 0 ? VARIANT_TRUE : VARIANT_FALSE;
    return result;
}

}  // namespace

HRESULT VariantChangeType(VARIANT* out, const VARIANT* value, VARTYPE type) {
    VARIANT converted;
    converted.vt = type;
    double number = 0;
    HRESULT result = S_OK;
    switch (type) {
        case VT_EMPTY:
            break;
        case VT_BSTR:
            result = ToText(*value, &converted.bstrVal);
            break;
        case VT_BOOL:
            result = ToBool(*value, &converted.boolVal);
            break;
        case VT_R4:
            result = ToNumber(*value, &number);
            converted.fltVal = float(number);
            // A finite double can be too large for a float: "1e39" becomes infinite in the cast
            // and is reported as an overflow. A source that is already infinite is passed on.
            if (SUCCEEDED(result) && std::isinf(converted.fltVal) && !std::isinf(number))
                result = DISP_E_OVERFLOW;
            break;
        case VT_I4:
        case VT_UI4:
            // Halves round to the even number.
            result = ToNumber(*value, &number);
            number = std::nearbyint(number);
            if (FAILED(result)) break;
            // The range is tested after rounding: 2147483647.5 becomes 2147483648 and overflows as
            // VT_I4. A true VT_BOOL is -1 and so overflows as VT_UI4. NaN fails both comparisons
            // and ends as an overflow, too.
            if (type == VT_I4 && number >= INT32_MIN && number <= INT32_MAX) {
                converted.lVal = LONG(number);
            } else if (type == VT_UI4 && number >= 0 && number <= UINT32_MAX) {
                converted.ulVal = DWORD(number);
            } else {
                result = DISP_E_OVERFLOW;
            }
            break;
        default:
            return DISP_E_TYPEMISMATCH;
    }
    // Nothing needs to be freed here, because a failed ToText leaves no text behind.
    if (FAILED(result)) return result;

    // This must come after the conversion: out may be the value itself, whose text was needed
    // until now. The assignment then hands the new text over to out.
    VariantClear(out);
    *out = converted;
    return S_OK;
}
