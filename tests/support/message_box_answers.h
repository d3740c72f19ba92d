// Answers message boxes while it exists, and records them.
//
// Each box gets the next of the given buttons; the last button is repeated.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "platform/message_box.h"

class MessageBoxAnswers {
public:
    struct Box {
        std::string text;
        std::string caption;
        UINT type;
    };

    explicit MessageBoxAnswers(std::vector<int> buttons) : m_buttons(std::move(buttons)) {
        m_previous = SetMessageBoxAnswer([this](const char* text, const char* caption, UINT type) {
            size_t next = boxes.size() < m_buttons.size() ? boxes.size() : m_buttons.size() - 1;
            boxes.push_back({text, caption, type});
            return m_buttons[next];
        });
    }
    ~MessageBoxAnswers() { SetMessageBoxAnswer(std::move(m_previous)); }
    MessageBoxAnswers(const MessageBoxAnswers&) = delete;
    MessageBoxAnswers& operator=(const MessageBoxAnswers&) = delete;

    std::vector<Box> boxes;

private:
    std::vector<int> m_buttons;
    MessageBoxAnswer m_previous;
};
