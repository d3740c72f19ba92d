/*
 * Writes numbers as grouped decimal text and parses numbers out of text. The signed and
 * fixed-point formatters let ZFormatGroupedUInt64 write the digits, which replaces the target's
 * text, and then add the sign and decimals. The scanners move through the text number by number
 * and stop at the first item that isn't one, leaving the remaining outputs untouched.
 */
#include "core/number_text.h"

#include <charconv>
#include <climits>
#include <cmath>
#include <cstdio>
#include <cstring>

#include "core/engine_string.h"

void ZFormatGroupedUInt64(uint64_t value, CZString* text) {
    char digits[32];
    const int length = snprintf(digits, sizeof(digits), "%llu", static_cast<unsigned long long>(value));
    text->Clear();
    text->Reserve(length + length / 3);
    for (int i = 0; i < length; ++i) {
        // A comma goes where a multiple of three digits remains: with 7 digits, before digits 1
        // and 4, counted from 0. Testing i avoids a leading comma for 6 digits.
        if (i && (length - i) % 3 == 0) text->AddChar(',');
        text->AddChar(digits[i]);
    }
}

void ZFormatGroupedInt64(int64_t value, CZString* text) {
    if (value >= 0) return ZFormatGroupedUInt64(uint64_t(value), text);
    CZString digits;
    // Unsigned subtraction gives the right magnitude even for INT64_MIN, which has no positive
    // counterpart in int64_t.
    ZFormatGroupedUInt64(0 - uint64_t(value), &digits);
    text->AssignCStr("-");
    text->AppendString(digits);
}

bool ZFormatFixed(double value, int decimals, CZString* text) {
    text->Clear();
    ZClampInt(&decimals, 0, 15);
    double whole = 0;
    const double fraction = std::modf(std::fabs(value), &whole);
    const double scaled = fraction * std::pow(10.0, decimals);
    // The negated comparison also rejects NaN, and infinity fails it too. Below 2^53 the cast to
    // an integer is exact.
    if (!(whole < 9007199254740992.0) || (whole == 0 && scaled < 1)) return false;

    ZFormatGroupedUInt64(uint64_t(whole), text);
    if (value < 0) {
        CZString digits;
        digits.Swap(text);
        text->AssignCStr("-");
        text->AppendString(digits);
    }

    // The decimals are cut off, and so are the zeros at their end.
    const uint64_t cut = uint64_t(scaled);
    // The integer has lost its leading zeros, so it is padded: 3.0625 with 4 decimals gives 625,
    // printed as "0625". A cut of 0 writes no point at all.
    if (decimals > 0 && cut) {
        char digits[24];
        int length =
            snprintf(digits, sizeof(digits), "%0*llu", decimals, static_cast<unsigned long long>(cut));
        while (length && digits[length - 1] == '0') --length;
        text->AddChar('.');
        text->AppendBytes(digits, length);
    }
    return true;
}

void ZFormatDuration(unsigned milliseconds, CZString* text) {
    unsigned minutes = milliseconds / 60000;
    float seconds = float(milliseconds % 60000) * 0.001f;
    if (minutes == 0) {
        text->Printf(" %.2f secs ", seconds);
    } else if (minutes == 1 && seconds + 0.5f < 10) {
        // Tenths are shown while the seconds would round to a single digit: 65000 ms gives 5.0,
        // but 69700 ms gives 10.
        text->Printf(" %d min %.1f secs ", minutes, seconds);
    } else {
        // Seconds that round up to a whole minute show as one.
        if (std::nearbyint(seconds) >= 60) {
            // For example, 119600 ms is 1 minute and 59.6 seconds, which becomes 2 min 0 secs
            // instead of 1 min 60 secs.
            ++minutes;
            seconds = 0;
        }
        text->Printf(" %d min %.0f secs ", minutes, seconds);
    }
}

namespace {

const char* SkipSpace(const char* text) {
    while (ZIsSpace(*text)) ++text;
    return text;
}

// Reads a sign and digits. Once the value exceeds 32 bits, further digits are skipped, so that it can't
// overflow.
bool TakeInteger(const char** text, bool* negative, uint64_t* magnitude) {
    // Working on a local cursor leaves the caller's position unchanged if no digit follows.
    const char* cursor = SkipSpace(*text);
    *negative = *cursor == '-';
    if (*cursor == '-' || *cursor == '+') ++cursor;
    if (*cursor < '0' || *cursor > '9') return false;
    *magnitude = 0;
    // The last digit accepted can raise the value to at most 42949672959, which also fits an
    // int64_t when negated.
    for (; *cursor >= '0' && *cursor <= '9'; ++cursor)
        if (*magnitude <= UINT_MAX) *magnitude = *magnitude * 10 + uint64_t(*cursor - '0');
    *text = cursor;
    return true;
}

// The value of a number that a float can't hold: infinite or zero.
float OutOfRange(const char* first, const char* last) {
    // A double can still hold a number like 1e39 or 1e-60, and its size then tells overflow from
    // underflow.
    double value = 0;
    if (std::from_chars(first, last, value).ec == std::errc())
        return std::fabs(value) > 1 ? float(value) : 0.f;
    const char* exponent = first;
    while (exponent < last && *exponent != 'e' && *exponent != 'E') ++exponent;
    // Beyond double as well, the exponent's sign decides: 1e-400 gives 0, and -1e400 gives minus
    // infinity.
    const bool tiny = exponent < last && exponent[1] == '-';
    return tiny ? 0 : *first == '-' ? -INFINITY : INFINITY;
}

}  // namespace

int ZScanFloats(const char* text, float* values, int count) {
    if (!text) return 0;
    const char* end = text + strlen(text);
    for (int i = 0; i < count; ++i) {
        text = SkipSpace(text);
        // std::from_chars doesn't accept a plus sign, so it is skipped here. In "+-5" it stays and
        // ends the scan.
        if (text[0] == '+' && text[1] != '-') ++text;
        // Numbers start with a digit or a point, which excludes names such as "nan".
        const char start = text[*text == '-'];
        if (start != '.' && (start < '0' || start > '9')) return i;
        float value = 0;
        const std::from_chars_result result = std::from_chars(text, end, value);
        if (result.ec == std::errc::invalid_argument) return i;
        // On a range error from_chars leaves value alone but still returns the end of the number,
        // so the scan can go on.
        values[i] = result.ec == std::errc() ? value : OutOfRange(text, result.ptr);
        text = result.ptr;
    }
    return count;
}

int ZScanLongs(const char* text, int* values, int count) {
    if (!text) return 0;
    for (int i = 0; i < count; ++i) {
        bool negative;
        uint64_t magnitude;
        if (!TakeInteger(&text, &negative, &magnitude)) return i;
        const int64_t value = negative ? -int64_t(magnitude) : int64_t(magnitude);
        // Values outside int are clamped: "3000000000" gives INT_MAX.
        values[i] = int(value < INT_MIN ? INT_MIN : value > INT_MAX ? INT_MAX : value);
    }
    return count;
}

bool ZScanULong(const char* text, unsigned* value) {
    bool negative;
    uint64_t magnitude;
    if (!text || !TakeInteger(&text, &negative, &magnitude)) return false;
    // Too large a magnitude gives UINT_MAX whatever its sign, while smaller negative numbers wrap:
    // "-1" gives 4294967295.
    if (magnitude > UINT_MAX)
        *value = UINT_MAX;
    else
        *value = negative ? 0 - unsigned(magnitude) : unsigned(magnitude);
    return true;
}
