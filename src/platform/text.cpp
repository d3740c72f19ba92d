/*
 * Converts between UTF-16, code page 1252 and UTF-8, and compares names. The code page conversions
 * map one character to one byte, so lengths never change, and they share one table for the bytes
 * where the two differ. FromUtf8 falls back on the code page when its input isn't valid UTF-8.
 */
#include "platform/text.h"

#include <algorithm>
#include <locale>

// The characters of the bytes 0x80 to 0x9F; all other bytes equal their character. The five unused bytes keep
// their number, so that any text can be converted to UTF-16 and back without loss.
static const char16_t kHighCharacters[32] = {0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,
                                             0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x008D, 0x017D, 0x008F,
                                             0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                                             0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178};

// Characters 0x80 to 0x9F also go through the table: 0x81 is found there and keeps its number, but
// 0x80 isn't and becomes "?".
static char ToByte(char16_t character) {
    if (character < 0x80 || (character >= 0xA0 && character <= 0xFF)) return char(character);
    for (int i = 0; i < 32; i++) {
        if (kHighCharacters[i] == character) return char(0x80 + i);
    }
    return '?';
}

// The code page argument is ignored. No terminator is added, and a buffer that is too small is
// left untouched.
int WideCharToMultiByte(UINT codePage, const char16_t* text, int length, char* out, int outSize) {
    if (!text || length <= 0) return 0;
    if (!out || outSize == 0) return length;
    if (outSize < length) return 0;

    for (int i = 0; i < length; i++) out[i] = ToByte(text[i]);
    return length;
}

int MultiByteToWideChar(UINT codePage, const char* text, int length, char16_t* out, int outSize) {
    if (!text || length <= 0) return 0;
    if (!out || outSize == 0) return length;
    if (outSize < length) return 0;

    for (int i = 0; i < length; i++) {
        // Unsigned, because a negative char would miss the table: byte 0x93 must give index 19,
        // which is 0x201C.
        unsigned char byte = text[i];
        out[i] = byte >= 0x80 && byte < 0xA0 ? kHighCharacters[byte - 0x80] : byte;
    }
    return length;
}

std::string ToCodePage(std::u16string_view text) {
    std::string bytes(text.size(), 0);
    for (size_t i = 0; i < text.size(); i++) bytes[i] = ToByte(text[i]);
    return bytes;
}

std::string ToUtf8(std::u16string_view text) {
    std::string out;
    for (char16_t c : text) {
        if (c < 0x80) {
            out += char(c);
        } else if (c < 0x800) {
            out += {char(0xC0 | c >> 6), char(0x80 | (c & 63))};
        } else {
            // Splits the 16 bits into 4, 6 and 6: 0x20AC becomes E2 82 AC.
            out += {char(0xE0 | c >> 12), char(0x80 | (c >> 6 & 63)), char(0x80 | (c & 63))};
        }
    }
    return out;
}

std::u16string FromUtf8(std::string_view text) {
    using Converter = std::codecvt<char16_t, char8_t, std::mbstate_t>;
    std::u16string out(text.size(), 0);  // no character has more units than bytes
    const auto* bytes = reinterpret_cast<const char8_t*>(text.data());
    const char8_t* readTo = nullptr;
    char16_t* writtenTo = nullptr;
    std::mbstate_t state = {};
    if (std::use_facet<Converter>(std::locale::classic())
            .in(state, bytes, bytes + text.size(), readTo, out.data(), out.data() + out.size(), writtenTo) ==
        std::codecvt_base::ok) {
        // Drops the unused end: the bytes C3 A9 become one unit, so a size of 2 shrinks to 1.
        out.resize(size_t(writtenTo - out.data()));
    } else {
        // Also reached when the text ends within a character. The whole text is converted again
        // from its start, overwriting any partial result, and fills the buffer exactly.
        MultiByteToWideChar(CP_ACP, text.data(), int(text.size()), out.data(), int(out.size()));
    }
    return out;
}

bool IsSameName(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, ToSmallLetter, ToSmallLetter);
}

// A strict order that agrees with IsSameName: names that differ only in case are never before each
// other.
bool IsNameBefore(std::string_view a, std::string_view b) {
    return std::ranges::lexicographical_compare(a, b, {}, ToSmallLetter, ToSmallLetter);
}
