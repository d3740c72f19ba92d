/*
 * Escapes text byte by byte for one terminal line, and converts a BSTR by its stored length.
 */
#include "host/text.h"

#include "platform/text.h"

std::string ToOneLine(std::string_view text) {
    std::string line;
    for (char c : text) {
        switch (c) {
            // Escaped too, so that a backslash followed by an "n" in the text stays distinct from
            // a line end.
            case '\\':
                line += "\\\\";
                break;
            case '\r':
                line += "\\r";
                break;
            case '\n':
                line += "\\n";
                break;
            case '\0':
                line += "\\0";
                break;
            default:
                line += c;
        }
    }
    return line;
}

std::string ToBytes(BSTR text) {
    return ToUtf8({text, SysStringLen(text)});
}
