// Texts on their way between the page and the engine: 16-bit characters there, bytes here.
#pragma once

#include "core/engine_string.h"
#include "platform/com/types.h"

// Holds a text for the page, or one that came from it, and frees it in the end.
class CZPageText {
public:
    CZPageText() = default;
    explicit CZPageText(const char* text) : CZPageText(text, ZStrLen(text)) {}
    CZPageText(const char* text, int length);
    CZPageText(const CZPageText&) = delete;
    CZPageText& operator=(const CZPageText&) = delete;
    ~CZPageText() { SysFreeString(m_text); }

    BSTR Get() const { return m_text; }
    // For functions that answer a text through an argument.
    BSTR* Receive() { return &m_text; }
    // Hands the text to the caller.
    BSTR Detach();

private:
    BSTR m_text = nullptr;
};

// A missing text is an empty one.
inline CZString ZFromPageText(BSTR text) {
    CZString result;
    result.AssignWide(text);
    return result;
}
