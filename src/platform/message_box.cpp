/*
 * Passes each message to the installed function, or prints it if there is none.
 */
#include "platform/message_box.h"

#include <cstdio>
#include <utility>

namespace {

// Created at its first use, so it's ready even during static initialisation elsewhere.
MessageBoxAnswer& InstalledAnswer() {
    static MessageBoxAnswer answer;
    return answer;
}

}  // namespace

int MessageBoxA(HWND /*owner*/, const char* text, const char* caption, UINT type) {
    if (!text) text = "";
    if (!caption) caption = "Error";
    const MessageBoxAnswer& answer = InstalledAnswer();
    if (answer) return answer(text, caption, type);
    std::fprintf(stderr, "%s: %s\n", caption, text);
    return 0;
}

MessageBoxAnswer SetMessageBoxAnswer(MessageBoxAnswer answer) {
    return std::exchange(InstalledAnswer(), std::move(answer));
}
