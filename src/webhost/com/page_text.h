// Converts texts between the page (16-bit characters) and the engine (bytes).
#pragma once

#include "core/engine_string.h"
#include "platform/com/types.h"

// Holds a text for or from the page, and frees it.
class CZPageText {
public:
    CZPageText() = default;
    explicit CZPageText(const char* text) : CZPageText(text, ZStrLen(text)) {}
    CZPageText(const char* text, int length);
    CZPageText(const CZPageText&) = delete;
    CZPageText& operator=(const CZPageText&) = delete;
    ~CZPageText() { SysFreeString(m_text); }

    BSTR Get() const { return m_text; }
    // For functions that return a text through an argument.
    BSTR* Receive() { return &m_text; }
    // Passes ownership of the text to the caller.
    BSTR Detach();

private:
    BSTR m_text = nullptr;
};

// Converts a text from the page; null becomes an empty text.
inline CZString ZFromPageText(BSTR text) {
    CZString result;
    result.AssignWide(text);
    return result;
}
