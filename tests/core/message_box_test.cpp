/*
 * Checks how a message kind turns into the caption, buttons and icon of a box, and how the pressed
 * button turns into the answer. MessageBoxAnswers stands in for the user: it supplies the buttons
 * and records each box for the checks.
 */
#include "core/message_box.h"

#include <gtest/gtest.h>

#include "core/status.h"
#include "support/message_box_answers.h"

TEST(MessageBox, EachKindHasItsCaptionAndButtons) {
    // Kind 0 is shown as information. Windows returns the button 0 if a box can't be shown, and
    // the answer is then 7, as after OK.
    struct {
        int kind, button;
        const char* caption;
        UINT type;
        int answer;
    } cases[] = {
        {0, IDOK, "Orlyn 3D Viewer - Information", MB_OK | MB_ICONINFORMATION, 7},
        {kZMessageInfo, IDOK, "Orlyn 3D Viewer - Information", MB_OK | MB_ICONINFORMATION, 7},
        {kZMessageError, IDOK, "Orlyn 3D Viewer - Error", MB_OK | MB_ICONERROR, 7},
        {kZMessageQuestion, IDNO, "Orlyn 3D Viewer - Question", MB_YESNO | MB_ICONQUESTION, 3},
        {kZMessageQuestion, IDYES, "Orlyn 3D Viewer - Question", MB_YESNO | MB_ICONQUESTION, 2},
        {kZMessageQuestionCancel, IDCANCEL, "Orlyn 3D Viewer - Question", MB_YESNOCANCEL | MB_ICONQUESTION,
         14},
        {kZMessageQuestion, 0, "Orlyn 3D Viewer - Question", MB_YESNO | MB_ICONQUESTION, 7},
    };
    for (auto& c : cases) {
        MessageBoxAnswers user({c.button});
        EXPECT_EQ(ZMessageBox(c.kind, "A&&B"), c.answer);
        ASSERT_EQ(user.boxes.size(), 1u);
        // Each & in the text becomes a line break.
        EXPECT_EQ(user.boxes[0].text, "A\n\nB");
        EXPECT_EQ(user.boxes[0].caption, c.caption);
        EXPECT_EQ(user.boxes[0].type, c.type | MB_TASKMODAL | MB_TOPMOST);
    }
}

TEST(MessageBox, AnEmptyTextShowsNothing) {
    MessageBoxAnswers user({IDOK});
    EXPECT_EQ(ZMessageBox(kZMessageInfo, ""), kZFailed);
    EXPECT_EQ(ZMessageBox(kZMessageInfo, nullptr), kZFailed);
    ZMessageBox(kZMessageInfo, "text", "own caption");
    // The two refused calls recorded no box, so only the third is there.
    ASSERT_EQ(user.boxes.size(), 1u);
    EXPECT_EQ(user.boxes[0].caption, "own caption");
}
