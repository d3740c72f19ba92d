/*
 * Allocates one 16-bit unit for each byte and converts the bytes from the calling thread's ANSI
 * code page.
 */
#include "webhost/com/page_text.h"

#include <utility>

#include "platform/text.h"

CZPageText::CZPageText(const char* text, int length) : m_text(SysAllocStringLen(nullptr, UINT(length))) {
    if (m_text) MultiByteToWideChar(CP_THREAD_ACP, text, length, m_text, length);
}

BSTR CZPageText::Detach() {
    return std::exchange(m_text, nullptr);
}
