// The one way in which the engine speaks to the user: a modal box with the product's captions.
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

// "&&" in the text is a blank line. Without a caption the box takes the one of its kind. An empty text
// shows nothing and answers kZFailed.
int ZMessageBox(int kind, const char* text, const char* caption = nullptr);

// The same for a text that stands as it is shown. Allocates nothing.
int ZShowMessageBox(int kind, const char* text, const char* caption);
