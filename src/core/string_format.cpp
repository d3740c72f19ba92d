// The formatter of CZString.
#include <clocale>
#include <cstdint>
#include <cstring>
#include <string>

#include "core/engine_string.h"

namespace {

// Numbers are always written with a decimal point, whatever the locale.
void UseDecimalPoint(char* number) {
    const char* mark = localeconv()->decimal_point;
    if (strcmp(mark, ".") == 0 || !*mark) return;
    if (char* found = strstr(number, mark)) {
        const size_t length = strlen(mark);
        memmove(found + 1, found + length, strlen(found + length) + 1);
        *found = '.';
    }
}

// One "%..." of a format, parsed, with its original text.
struct Piece {
    std::string flags;  // flags, width and precision, as written
    std::string length;
    char conversion = 0;
    bool leftAligned = false;
    bool zeroPadded = false;
    int width = 0;
    int precision = -1;  // none
};

// Reads a number, limited to the largest possible length of a text.
int TakeNumber(const char** cursor, std::string* written) {
    int64_t value = 0;
    for (; **cursor >= '0' && **cursor <= '9'; ++*cursor) {
        written->push_back(**cursor);
        if (value < INT32_MAX) value = value * 10 + (**cursor - '0');
    }
    return int(value < INT32_MAX ? value : INT32_MAX);
}

// Parses the text after a '%', and leaves the cursor at the conversion letter.
Piece TakePiece(const char** cursor) {
    Piece piece;
    for (; **cursor && strchr(" #+-", **cursor); ++*cursor) {
        piece.flags.push_back(**cursor);
        if (**cursor == '-') piece.leftAligned = true;
    }
    piece.zeroPadded = **cursor == '0';
    piece.width = TakeNumber(cursor, &piece.flags);
    if (**cursor == '.') {
        piece.flags.push_back(*(*cursor)++);
        piece.precision = TakeNumber(cursor, &piece.flags);
    }
    for (; **cursor && strchr("lhjtzqLI3264", **cursor); ++*cursor) piece.length.push_back(**cursor);
    piece.conversion = **cursor;
    return piece;
}

// A text of any length, padded to the width.
void AppendText(const Piece& piece, const char* text, CZString* out) {
    if (!text) text = "(null)";
    const int length = piece.precision < 0 ? ZStrLen(text) : ZStrNLen(text, piece.precision);
    const char fill = piece.zeroPadded && !piece.leftAligned ? '0' : ' ';
    const int padding = ZMaxInt(piece.width - length, 0);
    if (piece.leftAligned) out->AppendBytes(text, length);
    if (padding) {
        out->Reserve(out->GetLength() + padding);
        for (int i = 0; i < padding; ++i) out->AddChar(fill);
    }
    if (!piece.leftAligned) out->AppendBytes(text, length);
}

}  // namespace

bool CZString::Printf(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const bool done = Format(format, ZStrLen(format), arguments);
    va_end(arguments);
    return done;
}

bool CZString::Printf(const CZString* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const bool done = Format(format->c_str(), format->GetLength(), arguments);
    va_end(arguments);
    return done;
}

bool CZString::Format(const char* format, int formatLength, va_list arguments) {
    Clear();
    if (!format) return false;
    if (formatLength <= 0) return true;
    Reserve(formatLength);

    while (*format) {
        // Copy the plain text up to the next piece.
        const int plain = int(strcspn(format, "%"));
        AppendBytes(format, plain);
        format += plain;
        if (!*format) break;

        ++format;
        const Piece piece = TakePiece(&format);
        const bool is64 = piece.length == "ll";
        if (!piece.length.empty() && piece.length != "l" && !is64) return false;

        // All arguments have a fixed width, so use the C library's length modifier for that width.
        char number[1024];
        int length = 0;
        const std::string start = "%" + piece.flags;
        switch (piece.conversion) {
            case 'd':
            case 'i':
            case 'o':
            case 'u':
            case 'x':
            case 'X':
                if (is64)
                    length = snprintf(number, sizeof(number), (start + "ll" + piece.conversion).c_str(),
                                      va_arg(arguments, long long));
                else
                    length = snprintf(number, sizeof(number), (start + piece.conversion).c_str(),
                                      va_arg(arguments, int));
                break;
            case 'e':
            case 'f':
            case 'g':
            case 'E':
            case 'G':
            case 'a':
            case 'A':
                if (!piece.length.empty()) return false;
                length = snprintf(number, sizeof(number), (start + piece.conversion).c_str(),
                                  va_arg(arguments, double));
                if (length >= 0 && length < int(sizeof(number))) {
                    UseDecimalPoint(number);
                    length = int(strlen(number));
                }
                break;
            case 'c': {
                if (!piece.length.empty()) return false;
                const int c = va_arg(arguments, int);
                if (!char(c)) return true;
                length = snprintf(number, sizeof(number), (start + "c").c_str(), c);
                break;
            }
            case 's':
                if (!piece.length.empty()) return false;
                AppendText(piece, va_arg(arguments, const char*), this);
                ++format;
                continue;
            case 0:
            case '*':
            case 'C':
            case 'D':
            case 'F':
            case 'O':
            case 'S':
            case 'U':
            case 'n':
            case 'p':
                return false;
            case '%':
                AddChar('%');
                ++format;
                continue;
            default:
                // Unknown letters take no argument: the text is copied.
                Append((start + piece.length + piece.conversion).c_str());
                ++format;
                continue;
        }
        if (length < 0 || length >= int(sizeof(number))) return false;
        AppendBytes(number, length);
        ++format;
    }
    return true;
}
