// Texts in the system's code page and in UTF-16.
//
// The code page is always 1252: one byte per character, and "?" for missing characters. The given length is
// used even if the text contains a NUL. Functions with a buffer return the number of characters written, or 0
// when the buffer is too small; without a buffer, they return the number needed.
#pragma once

#include <string>
#include <string_view>

#include "platform/types.h"

constexpr UINT CP_ACP = 0;         // the system's code page
constexpr UINT CP_THREAD_ACP = 3;  // the thread's, which is the same

int WideCharToMultiByte(UINT codePage, const char16_t* text, int length, char* out, int outSize);
int MultiByteToWideChar(UINT codePage, const char* text, int length, char16_t* out, int outSize);

// A whole text in the system's code page.
std::string ToCodePage(std::u16string_view text);

// UTF-8, as used by terminals and files. ToUtf8 expects characters of up to 16 bits, as the code page has no
// others. FromUtf8 takes invalid UTF-8 for text in the code page.
std::string ToUtf8(std::u16string_view text);
std::u16string FromUtf8(std::string_view text);

// Comparisons of names that ignore the case of ASCII letters, in every locale. The C library's don't: in a
// Turkish locale, "I" isn't the capital of "i".
constexpr char ToSmallLetter(char c) {
    return c >= 'A' && c <= 'Z' ? char(c + ('a' - 'A')) : c;
}
bool IsSameName(std::string_view a, std::string_view b);
bool IsNameBefore(std::string_view a, std::string_view b);
