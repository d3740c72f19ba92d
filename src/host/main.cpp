// Plays the page and the browser around the control.
#include "host/commands.h"
#include "host/options.h"
#include "host/page.h"
#include "platform/message_box.h"
#include "platform/window.h"

#include <cstdio>
#include <cstring>
#include <fstream>
#include <iostream>

namespace {

enum EZExitStatus { kDone = 0, kFailed = 1, kWrongUsage = 2, kTimeout = 3 };

void Print(const std::string& line) {
    printf("%s\n", line.c_str());
    fflush(stdout);
}

int Fail(EZExitStatus status, const std::string& message) {
    fprintf(stderr, "host: %s\n", message.c_str());
    return status;
}

// There is nobody to answer: the first button is taken.
int AnswerMessageBox(const char* text, const char* caption, UINT type) {
    Print("message " + ToOneLine(std::string(caption) + ": " + text));
    const UINT buttons = type & MB_TYPEMASK;
    return buttons == MB_YESNO || buttons == MB_YESNOCANCEL ? IDYES : IDOK;
}

int WaitForScene(CZPage& page, const CZHostOptions& options) {
    const EZPageState state = page.Wait(options.longestWait);
    if (state == kZPageLoaded) return kDone;
    Print(GetStateName(state));
    return state == kZPageFailed ? Fail(kFailed, "the scene can't be loaded")
                                 : Fail(kTimeout, "the scene takes too long");
}

int SavePicture(CZPage& page, const CZHostOptions& options) {
    if (const int status = WaitForScene(page, options)) return status;
    return page.SavePicture(options.pictureFile) ? kDone
                                                 : Fail(kFailed, "can't write " + options.pictureFile);
}

int RunPage(CZPage& page, const CZHostOptions& options) {
    if (!options.commandFile.empty()) {
        std::ifstream file;
        const bool isInput = options.commandFile == "-";
        if (!isInput) file.open(options.commandFile);
        if (!isInput && !file) return Fail(kWrongUsage, "can't read " + options.commandFile);
        RunCommands(isInput ? std::cin : file, page, options.longestWait, Print);
    }
    if (!options.pictureFile.empty()) return SavePicture(page, options);
    if (!options.commandFile.empty()) return kDone;

    // A scene that takes long may still come.
    if (!options.scene.empty() && WaitForScene(page, options) == kFailed) return kFailed;
    while (!page.IsClosedByUser()) page.Run(1);
    return kDone;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc == 2 && (!strcmp(argv[1], "--help") || !strcmp(argv[1], "-h"))) {
        fputs(kZHostUsage, stdout);
        return kDone;
    }
    CZHostOptions options;
    if (!ReadHostOptions(argc, argv, &options)) {
        fputs(kZHostUsage, stderr);
        return kWrongUsage;
    }
    if (options.onScreen && !ConnectDisplay())
        return Fail(kFailed, "there is no display; -o FILE saves a picture");
    SetMessageBoxAnswer(AnswerMessageBox);
    options.page.browser.log = Print;

    CZPage page(options.page);
    if (FAILED(page.Open()))
        return Fail(kWrongUsage, "the control refuses the scene's address or a -p value");
    const int status = RunPage(page, options);
    if (!page.Close()) return Fail(kFailed, "a part of the control is left");
    return status;
}
