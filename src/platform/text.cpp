#include "platform/text.h"

#include <algorithm>

// The characters of the bytes 0x80 to 0x9F; every other byte is its own character. The five
// bytes that mean nothing keep their number, so that any text survives the way there and back.
static const char16_t kZHighCharacters[32] = {0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,
                                              0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x008D, 0x017D, 0x008F,
                                              0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                                              0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178};

static char ToByte(char16_t character) {
    if (character < 0x80 || (character >= 0xA0 && character <= 0xFF)) return char(character);
    for (int i = 0; i < 32; i++) {
        if (kZHighCharacters[i] == character) return char(0x80 + i);
    }
    return '?';
}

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
        unsigned char byte = text[i];
        out[i] = byte >= 0x80 && byte < 0xA0 ? kZHighCharacters[byte - 0x80] : byte;
    }
    return length;
}

std::string ToCodePage(std::u16string_view text) {
    std::string bytes(text.size(), 0);
    for (size_t i = 0; i < text.size(); i++) bytes[i] = ToByte(text[i]);
    return bytes;
}

bool IsSameName(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, ToSmallLetter, ToSmallLetter);
}

bool IsNameBefore(std::string_view a, std::string_view b) {
    return std::ranges::lexicographical_compare(a, b, {}, ToSmallLetter, ToSmallLetter);
}
