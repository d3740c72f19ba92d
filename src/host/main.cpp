// Plays the page and the browser around the control.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>

#include "core/failure_report.h"
#include "host/commands.h"
#include "host/options.h"
#include "host/page.h"
#include "platform/message_box.h"
#include "platform/window.h"

namespace {

enum EZExitStatus { kDone = 0, kFailed = 1, kWrongUsage = 2, kTimeout = 3 };

// Flushes after each line, because output into a pipe is otherwise held back in a buffer, and a
// program that waits for this answer before it sends its next command would hang.
void Print(const std::string& line) {
    printf("%s\n", line.c_str());
    fflush(stdout);
}

void Complain(const std::string& message) {
    fprintf(stderr, "host: %s\n", message.c_str());
}

int Fail(EZExitStatus status, const std::string& message) {
    Complain(message);
    return status;
}

// Answers in place of a user. The only question is whether to quit when memory runs out.
int AnswerMessageBox(const char* text, const char* caption, UINT type) {
    Print("message " + ToOneLine(std::string(caption) + ": " + text));
    // The mask drops icon and default-button flags, so an OK box with an icon still gets IDOK. Any
    // other box ends the process at once, without destructors; the printed line has already been
    // flushed.
    if ((type & MB_TYPEMASK) != MB_OK) std::_Exit(kFailed);
    return IDOK;
}

// Runs the page according to the options.
class Program {
public:
    // The options are kept by reference and have to outlive this object. The listener captures
    // this, so the destructor takes it away before the members go.
    explicit Program(const CZHostOptions& options) : m_options(options), m_page(options.page) {
        ZSetFailureListener([this](const std::string& text, bool isMinor) {
            m_hasFailed |= !isMinor;
            Complain(text);
        });
    }
    ~Program() { ZSetFailureListener(nullptr); }

    int Run() {
        const HRESULT opened = m_page.Open();
        // Mistakes are judged before the result of Open, so a bad param gives status 2 even when
        // opening failed as well.
        for (const std::string& mistake : m_page.GetMistakes()) Complain(mistake);
        if (!m_page.GetMistakes().empty()) return kWrongUsage;
        if (FAILED(opened)) return Fail(kFailed, "the control can't be opened");

        // Incomplete scenes have already been reported.
        int status = m_options.commandFile.empty() ? kDone : RunCommandFile();
        if (status == kDone && !m_options.pictureFile.empty())
            status = SavePicture();
        else if (status == kDone && m_options.commandFile.empty())
            status = ShowWindow();
        // Closes before the final status is formed, since failures reported while closing count
        // too. A failed close overrides an earlier status, even a timeout.
        if (!m_page.Close()) return Fail(kFailed, "a part of the control is left");
        // A reported failure or a failed command turns only a success into 1; a timeout stays 3.
        return status == kDone && (m_hasFailed || m_isRefused) ? int(kFailed) : status;
    }

private:
    // Failed commands still give kDone here, so that a picture asked for with -o is saved
    // afterwards. Run brings the failure back through m_isRefused.
    int RunCommandFile() {
        if (m_options.commandFile == "-") {
            CZLineInput input(kZStandardInput);
            m_isRefused = !RunTypedCommands(input, m_page, m_options.longestWait, Print);
            return kDone;
        }
        std::ifstream file(m_options.commandFile);
        // An empty file only sets the end mark, which !file ignores, so it runs as a list without
        // commands.
        file.peek();  // a folder opens, too
        if (!file) return Fail(kWrongUsage, "can't read " + m_options.commandFile);
        m_isRefused = !RunCommands(file, m_page, m_options.longestWait, Print);
        return kDone;
    }

    int SavePicture() {
        const EZPageState state = m_page.Wait(m_options.longestWait);
        // A closed window also ends Wait early, so this comes before the state is judged as a
        // timeout.
        if (m_page.IsClosedByUser()) return kFailed;
        if (state == kZPageFailed) return FailWithoutScene();
        if (!m_page.HasScene()) return Fail(kTimeout, "the scene takes too long; -t gives it more time");
        if (!m_page.SavePicture(m_options.pictureFile))
            return Fail(kFailed, "can't write " + m_options.pictureFile);
        // An unfinished picture has been written all the same; the status tells the difference.
        return m_page.IsPictureFinished()
                   ? kDone
                   : Fail(kTimeout, "the picture isn't finished; -t gives it more time");
    }

    // Shows the page until the user closes it. A slow scene may still arrive.
    int ShowWindow() {
        EZPageState state;
        do {
            state = m_page.Wait(m_options.longestWait);
        } while (state == kZPageTimeout && !m_page.IsClosedByUser() && !m_page.HasScene());
        if (state == kZPageFailed) return FailWithoutScene();
        while (!m_page.IsClosedByUser()) m_page.Run(1);
        return kDone;
    }

    int FailWithoutScene() { return m_hasFailed ? int(kFailed) : Fail(kFailed, "there is nothing to show"); }

    const CZHostOptions& m_options;
    CZPage m_page;
    bool m_hasFailed = false;
    bool m_isRefused = false;  // a command has failed
};

}  // namespace

int main(int argc, char** argv) {
    const auto asksForHelp = [](const char* argument) {
        return !strcmp(argument, "--help") || !strcmp(argument, "-h");
    };
    if (std::any_of(argv + 1, argv + argc, asksForHelp)) {
        fputs(kZHostUsage, stdout);
        return kDone;
    }
    CZHostOptions options;
    if (!ReadHostOptions(argc, argv, &options)) return kWrongUsage;
    if (options.onScreen && !ConnectDisplay())
        return Fail(kFailed, "there is no display; -o FILE saves a picture");
    SetMessageBoxAnswer(AnswerMessageBox);
    options.page.browser.log = Print;
    const int status = Program(options).Run();
    // Print doesn't look at the result of printf, but the stream remembers an error, such as a
    // full disk, until this point.
    return status == kDone && ferror(stdout) ? Fail(kFailed, "can't write the answers") : status;
}
