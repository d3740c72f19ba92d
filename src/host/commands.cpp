/*
 * Runs text commands against a page, one a line, and logs the outcome of each. RunCommands reads
 * them from a stream and RunTypedCommands from typed input; both go through RunLine, which trims
 * the line, to RunCommand, which takes off the first word and passes the rest to the page. A
 * failed command doesn't stop the ones after it, but makes the final result false. Both loops end
 * early when the user closes the page.
 */
#include "host/commands.h"

#include <cstdio>
#include <istream>

#include "core/base64.h"
#include "core/status.h"
#include "host/page.h"
#include "platform/files.h"

namespace {

std::string GetResultName(HRESULT result) {
    switch (result) {
        case S_OK:
            return "S_OK";
        case S_FALSE:
            return "S_FALSE";
        case E_FAIL:
            return "E_FAIL";
        case E_INVALIDARG:
            return "E_INVALIDARG";
    }
    // Other results appear as eight hexadecimal digits, such as 80020006 for DISP_E_UNKNOWNNAME.
    // With the closing null they fit the buffer.
    char digits[12];
    snprintf(digits, sizeof digits, "%08X", unsigned(result));
    return digits;
}

// Takes a word off the front of a text, or everything between two double quotes.
std::string TakeWord(std::string* text) {
    const bool isQuoted = text->starts_with('"');
    const size_t start = isQuoted ? 1 : 0;
    // Without a closing quote or a space, find returns npos and the word runs to the end of the
    // text.
    const size_t end = std::min(text->find(isQuoted ? '"' : ' ', start), text->size());
    const std::string word = text->substr(start, end - start);
    // Adding start steps over the closing quote. In "a b" 5, with its quotes, start is 1 and end
    // is 4, so the search begins at 5 and leaves the text 5. Without quotes start is 0 and nothing
    // is added.
    const size_t next = text->find_first_not_of(' ', std::min(end + start, text->size()));
    // When nothing but spaces follows, next is npos and the whole text is erased.
    text->erase(0, next);
    return word;
}

// Takes the rest of the line. Quotes aren't needed here, but are accepted, as names may be copied from a
// "set" or an "image".
std::string TakeAll(std::string* text) {
    return text->starts_with('"') ? TakeWord(text) : *text;
}

// Plays "down X Y", "up X Y", "move X Y" or "wheel X Y NOTCHES", followed by the button unless it is the left
// one.
HRESULT PlayMouse(const std::string& text, CZPage& page) {
    // The widths in the formats below leave room for the closing null: 5 letters for the action
    // and 6 for the button, enough for "wheel" and "middle".
    char action[6] = "", button[7] = "left";
    int x = 0, y = 0, notches = 0;
    if (sscanf(text.c_str(), "%5s %d %d", action, &x, &y) != 3) return E_INVALIDARG;
    const std::string what = action;
    if (what == "move") {
        page.MoveMouse(x, y);
    } else if (what == "wheel") {
        // Fields marked with * are skipped and not counted, so a result of 1 means that the
        // notches were read.
        if (sscanf(text.c_str(), "%*s %*d %*d %d", &notches) != 1) return E_INVALIDARG;
        page.TurnWheel(x, y, notches);
    } else if (what == "down" || what == "up") {
        // The result isn't checked, because the button may be missing; the array then still holds
        // "left".
        sscanf(text.c_str(), "%*s %*d %*d %6s", button);
        const std::string name = button;
        if (name != "left" && name != "right" && name != "middle") return E_INVALIDARG;
        page.PressButton(x, y,
                         name == "left"    ? kZPointerLeft
                         : name == "right" ? kZPointerRight
                                           : kZPointerMiddle,
                         what == "down");
    } else {
        return E_INVALIDARG;
    }
    return S_OK;
}

// "down CODE" or "up CODE".
HRESULT PlayKey(const std::string& text, CZPage& page) {
    char action[5] = "";
    int code = 0;
    // %i also takes hexadecimal and octal numbers, so 27 and 0x1B mean the same key.
    if (sscanf(text.c_str(), "%4s %i", action, &code) != 2 || code <= 0 || code > 255) return E_INVALIDARG;
    const bool down = std::string(action) == "down";
    if (!down && std::string(action) != "up") return E_INVALIDARG;
    page.PressKey(code, down);
    return S_OK;
}

// Turns the outcome of writing a file into a result; said is only changed on failure.
HRESULT TellOfFile(bool isWritten, const std::string& path, std::string* said) {
    if (!isWritten) *said = "can't write " + path;
    return isWritten ? S_OK : E_FAIL;
}

// Requests a picture, and saves the JPEG file that the answer contains.
HRESULT SaveImage(const std::string& path, const std::string& query, CZPage& page, std::string* said) {
    std::string answer;
    // Any result but S_OK, S_FALSE included, goes back to the caller before a file is opened. Null
    // characters at the end of the answer are cut off next, so that only the Base64 text is
    // decoded.
    const HRESULT result = page.Call("GetWebParam", {query}, &answer);
    if (result != S_OK) return result;
    while (answer.ends_with('\0')) answer.pop_back();
    CZByteBuffer holder;
    const uint8_t* bytes = nullptr;
    int count = 0;
    const int status = ZBase64Decode(&holder, answer.data(), int(answer.size()), &bytes, &count);
    // An empty picture counts as a failure too, so no empty file is left behind.
    if (ZFailed(status) || count == 0) return E_FAIL;
    FILE* file = OpenFileStream(path.c_str(), "wb");
    // A short write makes this false. The file is closed in either case, and CloseNewFile is told
    // whether the content is complete.
    const bool isWhole = file && fwrite(bytes, 1, size_t(count), file) == size_t(count);
    return TellOfFile(file && CloseNewFile(file, path.c_str(), isWhole), path, said);
}

HRESULT TestPoint(const std::string& text, const CZPage& page, std::string* answer) {
    int x = 0, y = 0;
    if (sscanf(text.c_str(), "%d %d", &x, &y) != 2) return E_INVALIDARG;
    // Any value other than a hit or a transparent hit is reported as "outside".
    DWORD hit = HITRESULT_OUTSIDE;
    const HRESULT result = page.HitTest({x, y}, &hit);
    if (result == S_OK)
        *answer = hit == HITRESULT_HIT ? "hit" : hit == HITRESULT_TRANSPARENT ? "transparent" : "outside";
    return result;
}

HRESULT MoveControl(const std::string& text, CZPage& page) {
    int x = 0, y = 0, width = 0, height = 0;
    if (sscanf(text.c_str(), "%d %d %d %d", &x, &y, &width, &height) != 4 || width <= 0 || height <= 0)
        return E_INVALIDARG;
    // The command gives a size but the page wants corners: "10 20 300 200" becomes the rectangle
    // 10, 20, 310, 220.
    return page.SetPlace({x, y, x + width, y + height});
}

// Runs one command, logs its result, and returns whether it succeeded.
bool RunCommand(const std::string& line, CZPage& page, double longestWait, const HostLog& log) {
    std::string rest = line, answer;
    const std::string command = TakeWord(&rest);
    // Stays in place for an unknown command and for branches that can't read their numbers, so
    // these need no error handling of their own.
    HRESULT result = E_INVALIDARG;
    if (command == "set") {
        const std::string name = TakeWord(&rest);
        // Only the name may be quoted. The value is the rest of the line as it stands, with its
        // spaces and quotes.
        result = page.Call("SetWebParam", {name, rest}, nullptr);
        // Fetches the reason for the log line. The result of this second call is ignored, so the
        // command still counts as failed.
        if (result == E_FAIL) page.Call("GetWebParam", {"ZLastError"}, &answer);
    } else if (command == "get") {
        result = page.Call("GetWebParam", {TakeAll(&rest)}, &answer);
    } else if (command == "batch") {
        result = page.Call("ExecCmdBatch", {rest}, &answer);
    } else if (command == "prop") {
        const std::string name = TakeWord(&rest);
        // A name alone reads the property; any text after it is the value to set.
        result =
            rest.empty() ? page.GetProperty(name.c_str(), &answer) : page.SetProperty(name.c_str(), rest);
        if (result == DISP_E_UNKNOWNNAME) answer = "there is no property " + name;
        if (result == DISP_E_MEMBERNOTFOUND) answer = name + " can only be read";
    } else if (command == "wait") {
        if (rest.empty()) {
            // Without a number, wait for the page to load, but no longer than longestWait. This
            // logs the state in place of a result, and only "loaded" is a success.
            const EZPageState state = page.Wait(longestWait);
            log(GetStateName(state));
            return state == kZPageLoaded;
        }
        double seconds = 0;
        if (sscanf(rest.c_str(), "%lf", &seconds) == 1) {
            // With a number, the page simply runs for that many seconds, whether or not it has
            // loaded.
            page.Run(seconds);
            result = S_OK;
        }
    } else if (command == "mouse") {
        result = PlayMouse(rest, page);
    } else if (command == "key") {
        result = PlayKey(rest, page);
    } else if (command == "hit") {
        result = TestPoint(rest, page, &answer);
    } else if (command == "rect") {
        result = MoveControl(rest, page);
    } else if (command == "off") {
        result = page.Deactivate();
    } else if (command == "on") {
        result = page.Activate();
    } else if (command == "image") {
        // The path comes first and needs quotes if it contains spaces; what follows it is the
        // query.
        const std::string path = TakeWord(&rest);
        result = SaveImage(path, rest, page, &answer);
    } else if (command == "draw") {
        const std::string path = TakeAll(&rest);
        result = TellOfFile(page.SaveDrawing(path), path, &answer);
    } else if (command == "save") {
        const std::string path = TakeAll(&rest);
        result = TellOfFile(page.SavePicture(path), path, &answer);
    } else if (command == "page") {
        int red = 0, green = 0, blue = 0;
        if (sscanf(rest.c_str(), "%d %d %d", &red, &green, &blue) == 3) {
            page.SetBackground(RGB(red, green, blue));
            result = S_OK;
        }
    } else {
        answer = "unknown command " + command;
    }
    // The result comes first and then the answer, if there is one: "hit 5 5" on the control gives
    // "S_OK hit". ToOneLine keeps a longer answer on the same log line.
    log(GetResultName(result) + (answer.empty() ? "" : " " + ToOneLine(answer)));
    // S_FALSE counts as success here, although its name is logged.
    return SUCCEEDED(result);
}

// Files of other systems end their lines with a carriage return, and lines may be indented.
bool RunLine(const std::string& line, CZPage& page, double longestWait, const HostLog& log) {
    const size_t start = line.find_first_not_of(" \t\r");
    // A blank line does nothing and counts as success.
    if (start == line.npos) return true;
    // The line has a visible character by now, so end lies beyond start even after the carriage
    // return is dropped. Spaces at the end are kept and can become part of a value.
    const size_t end = line.ends_with('\r') ? line.size() - 1 : line.size();
    return RunCommand(line.substr(start, end - start), page, longestWait, log);
}

}  // namespace

const char* GetStateName(EZPageState state) {
    return state == kZPageLoaded ? "loaded" : state == kZPageFailed ? "failed" : "timeout";
}

bool RunCommands(std::istream& commands, CZPage& page, double longestWait, const HostLog& log) {
    bool isDone = true;
    // The page is checked before the next line is read, so no further command is taken once the
    // user has closed it. &= still runs each line after a failure, which && with isDone first
    // would skip.
    for (std::string line; !page.IsClosedByUser() && std::getline(commands, line);)
        isDone &= RunLine(line, page, longestWait, log);
    return isDone;
}

bool RunTypedCommands(CZLineInput& commands, CZPage& page, double longestWait, const HostLog& log) {
    // In seconds. While no line is ready, the page runs in slices of this length, so it stays
    // alive between commands and typed input is still picked up quickly.
    constexpr double kPause = 0.02;
    std::string line;
    bool isDone = true;
    while (!page.IsClosedByUser()) {
        const EZLineState state = commands.Read(&line);
        // The end of the input stops the loop, while a line that isn't complete yet only leads to
        // another pause.
        if (state == kZLineEnd) break;
        if (state == kZLineRead)
            isDone &= RunLine(line, page, longestWait, log);
        else
            page.Run(kPause);
    }
    return isDone;
}
