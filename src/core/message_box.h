// The engine's only messages to the user: modal boxes with the product's captions.
#pragma once

enum EZMessageKind : int {
    kZMessageInfo = 1,
    kZMessageError = 2,
    kZMessageQuestion = 3,        // Yes and No
    kZMessageQuestionCancel = 4,  // Yes, No and Cancel
};

enum EZMessageAnswer : int {
    kZAnswerYes = 2,
    kZAnswerNo = 3,
    kZAnswerOther = 7,  // OK, or a box that couldn't be shown
    kZAnswerCancel = 14,
};

// "&&" in the text is a blank line. Without a caption, the default for the kind is used. An empty text shows
// nothing and returns kZFailed.
int ZMessageBox(int kind, const char* text, const char* caption = nullptr);

// The same for a text to be shown unchanged. Allocates nothing.
int ZShowMessageBox(int kind, const char* text, const char* caption);
