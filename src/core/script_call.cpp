/*
 * Recognises script texts by recursive descent, without running them. ScriptText holds a single
 * cursor, and each piece that is taken also takes the blanks after it, so the next piece starts at
 * once. ZIsScriptCall must use up the whole text with this grammar, while ZIsPageCallback parses
 * only the name and the opening bracket, and then looks at the end of the text.
 */
#include "core/script_call.h"

#include <cstring>
#include <initializer_list>
#include <string_view>

#include "core/engine_string.h"

namespace {

bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}
bool IsUpper(char c) {
    return c >= 'A' && c <= 'Z';
}
bool IsLetter(char c) {
    return IsUpper(c) || (c >= 'a' && c <= 'z');
}
bool IsNameStart(char c) {
    return IsLetter(c) || c == '_' || c == '$';
}

// Parses a script text piece by piece. Each function reads the piece in its name and any blanks after it, and
// returns false if the text has something else there.
class ScriptText {
public:
    explicit ScriptText(const char* text) : m_next(text) { SkipSpace(); }

    bool AtEnd() const { return !*m_next; }
    std::string_view GetRest() const { return m_next; }

    bool Take(char c) {
        if (*m_next != c) return false;
        ++m_next;
        SkipSpace();
        return true;
    }

    bool TakeFunctionName() {
        if (!IsUpper(*m_next) && *m_next != '_') return false;
        while (IsLetter(*m_next) || IsDigit(*m_next) || *m_next == '_') ++m_next;
        SkipSpace();
        return true;
    }

    // Terms joined by '+'.
    bool TakeArgument() {
        do {
            // The first three leave the cursor alone when they fail, so the next can try the same
            // place. TakeList may have moved it, so it comes last.
            if (!TakeQuoted() && !TakeNumber() && !TakeName() && !TakeList(0)) return false;
        } while (Take('+'));
        return true;
    }

private:
    static constexpr int kDeepestList = 100;

    void SkipSpace() {
        while (ZIsSpace(*m_next)) ++m_next;
    }

    bool TakeQuoted() {
        const char quote = *m_next;
        if (quote != '"' && quote != '\'') return false;
        const char* end = m_next + 1;
        for (; *end != quote; ++end) {
            // Steps over a backslash, so an escaped quote doesn't end the text. The next test
            // still catches a terminating zero or line break behind the backslash.
            if (*end == '\\') ++end;
            if (!*end || *end == '\n' || *end == '\r') return false;
        }
        m_next = end + 1;
        SkipSpace();
        return true;
    }

    bool TakeNumber() {
        const char* end = m_next;
        int digits = 0;
        if (*end == '-') ++end;
        for (; IsDigit(*end); ++end) ++digits;
        if (*end == '.') ++end;
        for (; IsDigit(*end); ++end) ++digits;
        // Digits on one side of the point are enough: "5." and "-.5" pass, "-" and "." don't.
        if (!digits) return false;
        if (*end == 'e' || *end == 'E') {
            ++end;
            if (*end == '+' || *end == '-') ++end;
            if (!IsDigit(*end)) return false;
            while (IsDigit(*end)) ++end;
        }
        m_next = end;
        SkipSpace();
        return true;
    }

    // A plain or dotted name. Operators that are words, such as "new", are harmless: no second name may
    // follow them.
    bool TakeName() {
        const char* end = m_next;
        do {
            // From the second pass on, this skips the dot. A name must follow, so "a." is refused.
            if (end != m_next) ++end;
            if (!IsNameStart(*end)) return false;
            while (IsNameStart(*end) || IsDigit(*end)) ++end;
        } while (*end == '.');
        m_next = end;
        SkipSpace();
        return true;
    }

    bool TakeLiteral() {
        for (const char* word : {"true", "false", "null"}) {
            const size_t length = strlen(word);
            // Compares only a prefix: "nullx" leaves the 'x', which then fits neither ',' nor the
            // closing bracket.
            if (strncmp(m_next, word, length) != 0) continue;
            m_next += length;
            SkipSpace();
            return true;
        }
        return false;
    }

    // A JSON list or object.
    bool TakeList(int depth) {
        const bool isObject = *m_next == '{';
        const char end = isObject ? '}' : ']';
        // The limit bounds the recursion, and with it the use of the stack.
        if (depth > kDeepestList || !Take(isObject ? '{' : '[')) return false;
        // Only here may a list end without a value, so "[]" passes and "[1,]" doesn't.
        if (Take(end)) return true;
        do {
            if (isObject && (!TakeQuoted() || !Take(':'))) return false;
            if (!TakeQuoted() && !TakeNumber() && !TakeLiteral() && !TakeList(depth + 1)) return false;
        } while (Take(','));
        return Take(end);
    }

    const char* m_next;
};

}  // namespace

bool ZIsScriptCall(const char* script) {
    // A null script counts as an empty one, which fails for lack of a name.
    ScriptText text(script ? script : "");
    if (!text.TakeFunctionName() || !text.Take('(')) return false;
    if (!text.Take(')')) {
        do {
            if (!text.TakeArgument()) return false;
        } while (text.Take(','));
        if (!text.Take(')')) return false;
    }
    text.Take(';');
    // "F();G()" still has "G()" left here, and is refused.
    return text.AtEnd();
}

bool ZIsPageCallback(const char* script) {
    ScriptText text(script ? script : "");
    if (!text.TakeFunctionName() || !text.Take('(')) return false;
    std::string_view rest = text.GetRest();
    const auto trimEnd = [&rest] {
        while (!rest.empty() && ZIsSpace(rest.back())) rest.remove_suffix(1);
    };
    trimEnd();
    // Removes just one: "F(1);;" still ends with ';' and is refused.
    if (rest.ends_with(';')) rest.remove_suffix(1);
    trimEnd();
    // The opening bracket is already taken, so "F(" leaves an empty rest and fails.
    return rest.ends_with(')');
}
