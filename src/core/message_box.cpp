/*
 * Shows modal Windows message boxes and turns the pressed button into the engine's own answer
 * codes. ZMessageBox refuses a null or empty text and expands the blank-line marks in a copy, then
 * passes it to ZShowMessageBox, which picks buttons, icon and default caption from the kind.
 */
#include "core/message_box.h"

#include "core/engine_string.h"
#include "core/status.h"
#include "platform/message_box.h"

int ZMessageBox(int kind, const char* text, const char* caption) {
    if (!text || !*text) return kZFailed;
    CZString message(text);
    message.ReplaceAll("&&", "\n\n");
    return ZShowMessageBox(kind, message.c_str(), caption);
}

int ZShowMessageBox(int kind, const char* text, const char* caption) {
    // A kind without a branch below, even an unknown number, gets the information box with a
    // single OK button.
    UINT type = MB_OK | MB_ICONINFORMATION;
    const char* ownCaption = "Orlyn 3D Viewer - Information";
    if (kind == kZMessageError) {
        type = MB_OK | MB_ICONERROR;
        ownCaption = "Orlyn 3D Viewer - Error";
    } else if (kind == kZMessageQuestion || kind == kZMessageQuestionCancel) {
        type = (kind == kZMessageQuestion ? MB_YESNO : MB_YESNOCANCEL) | MB_ICONQUESTION;
        ownCaption = "Orlyn 3D Viewer - Question";
    }

    switch (MessageBoxA(nullptr, text, caption ? caption : ownCaption, type | MB_TASKMODAL | MB_TOPMOST)) {
        case IDYES:
            return kZAnswerYes;
        case IDNO:
            return kZAnswerNo;
        case IDCANCEL:
            return kZAnswerCancel;
        default:
            return kZAnswerOther;
    }
}
