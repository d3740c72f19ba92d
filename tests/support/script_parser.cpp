/*
 * Turns the text of an expression into a tree of script nodes by recursive descent. Each level of
 * precedence has a method that calls the next tighter one, from ParseChoice for "?:" down to
 * ParsePrimary and ParseName, which return to ParseChoice for parentheses, vectors and arguments.
 * There is no separate list of tokens: the methods share the position m_next and match the text
 * directly. An error leaves all levels at once as an exception.
 */
#include "support/script_parser.h"

#include <cctype>
#include <stdexcept>

#include "behavior/script_functions.h"

namespace {

// The index of a name is cast to EZPredefFunc, so the order must be that of the enum: "length" is
// 0, "distance" is 2. A name inserted out of order would shift the functions after it.
constexpr const char* kFunctions[] = {
    "length",      "setLength", "distance",  "dot",     "cross",       "randomRange", "year",
    "month",       "day",       "hours",     "minutes", "seconds",     "clockTime",   "abs",
    "acos",        "asin",      "atan",      "atan2",   "ceil",        "cos",         "exp",
    "floor",       "log",       "max",       "min",     "pow",         "round",       "sin",
    "sqrt",        "tan",       "toBool",    "toLong",  "toNumber",    "toString",    "indexOf",
    "lastIndexOf", "replace",   "substring", "substr",  "toLowerCase", "toUpperCase", "makeOrientation",
    "degToRad",    "radToDeg"};
// Indexes are cast to EZValueCacheKind, so this order is bound to that enum too.
constexpr const char* kCaches[] = {"previous", "delta", "speed", "velocity"};

// Takes the array by reference to keep its length, which a pointer would lose. Returns -1 for an
// unknown name.
template <size_t count>
int Find(const char* const (&list)[count], const std::string& name) {
    for (size_t i = 0; i < count; i++)
        if (name == list[i]) return int(i);
    return -1;
}

// Adds the children in the order of the list, which is the order of the operands. Pass {} for a
// leaf.
template <class TNode, class... TArguments>
CZJSNode::Ptr Make(std::vector<CZJSNode::Ptr> children, TArguments... arguments) {
    auto node = std::make_unique<TNode>(arguments...);
    for (CZJSNode::Ptr& child : children) node->AddChild(std::move(child));
    return node;
}

// Needed because an initializer list can only copy its elements, while nodes have to be moved.
template <class... TNodes>
std::vector<CZJSNode::Ptr> List(TNodes... nodes) {
    std::vector<CZJSNode::Ptr> list;
    (list.push_back(std::move(nodes)), ...);
    return list;
}

// Keeps references to the text and the names, so both must outlive it. The position never goes
// back to the start, so one parser serves one text.
class Parser {
public:
    Parser(const std::string& text, const ScriptNames& names) : m_text(text), m_names(names) {}

    CZJSNode::Ptr ParseAll() {
        // "a; b; c" nests to the left, as ((a; b); c). An expression must follow each semicolon,
        // so a trailing one is an error.
        CZJSNode::Ptr node = ParseChoice();
        while (Take(";")) node = Make<CZJSNode_SrcElements>(List(std::move(node), ParseChoice()));
        // Without this check, "1 2" would be accepted as 1; now it fails with the rest, "2".
        if (Peek()) Fail();
        return node;
    }

private:
    [[noreturn]] void Fail() const { throw std::invalid_argument(m_text.substr(m_next)); }
    // Skips spaces only, not tabs or line breaks. Returns 0 at the end, which matches no token,
    // digit or letter.
    char Peek() {
        while (m_next < m_text.size() && m_text[m_next] == ' ') m_next++;
        return m_next < m_text.size() ? m_text[m_next] : 0;
    }
    // Compares a prefix and moves on only if it matches, so callers can try one token after
    // another.
    bool Take(const std::string& token) {
        Peek();
        if (m_text.compare(m_next, token.size(), token) != 0) return false;
        m_next += token.size();
        return true;
    }
    void Expect(const char* token) {
        if (!Take(token)) Fail();
    }

    CZJSNode::Ptr ParseChoice() {
        CZJSNode::Ptr condition = ParseOr();
        if (!Take("?")) return condition;
        // Parsed before the call below, since ":" has to be consumed between the two branches and
        // the order in which arguments are evaluated isn't fixed.
        CZJSNode::Ptr yes = ParseChoice();
        Expect(":");
        return Make<CZJSNode_CondExpr>(List(std::move(condition), std::move(yes), ParseChoice()));
    }

    // Parses binary operators of the same precedence, given as tokens with their codes.
    template <class TNode, class TOperator>
    CZJSNode::Ptr ParseLevel(CZJSNode::Ptr (Parser::*next)(),
                             std::initializer_list<std::pair<const char*, TOperator>> operators) {
        // The loop makes operators left-associative: "8 - 3 - 2" becomes (8 - 3) - 2, which is 3;
        // recursion on the right side would give 7.
        CZJSNode::Ptr left = (this->*next)();
        for (bool found = true; found;) {
            found = false;
            for (const auto& [token, code] : operators) {
                if (!Take(token)) continue;
                left = Make<TNode>(List(std::move(left), (this->*next)()), code);
                found = true;
                break;
            }
        }
        return left;
    }
    CZJSNode::Ptr ParseOr() {
        return ParseLevel<CZJSNode_LogExpr, EZScriptLogOperator>(&Parser::ParseAnd, {{"||", kZScriptOr}});
    }
    CZJSNode::Ptr ParseAnd() {
        return ParseLevel<CZJSNode_LogExpr, EZScriptLogOperator>(&Parser::ParseEqu, {{"&&", kZScriptAnd}});
    }
    CZJSNode::Ptr ParseEqu() {
        return ParseLevel<CZJSNode_EquExpr, EZScriptEquOperator>(
            &Parser::ParseRel, {{"==", kZScriptEqual}, {"!=", kZScriptNotEqual}});
    }
    // The longer tokens come first. If "<" were tried before "<=", "a <= 1" would lose its "<" and
    // fail at "= 1".
    CZJSNode::Ptr ParseRel() {
        return ParseLevel<CZJSNode_RelExpr, EZScriptRelOperator>(&Parser::ParseAdd,
                                                                 {{"<=", kZScriptLessOrEqual},
                                                                  {">=", kZScriptGreaterOrEqual},
                                                                  {"<", kZScriptLess},
                                                                  {">", kZScriptGreater}});
    }
    CZJSNode::Ptr ParseAdd() {
        return ParseLevel<CZJSNode_AddExpr, EZScriptAddOperator>(
            &Parser::ParseMul, {{"+", kZScriptSum}, {"-", kZScriptDifference}});
    }
    CZJSNode::Ptr ParseMul() {
        return ParseLevel<CZJSNode_MulExpr, EZScriptMulOperator>(
            &Parser::ParseUnary, {{"*", kZScriptTimes}, {"/", kZScriptOver}, {"%", kZScriptRemainder}});
    }

    // Calls itself, so signs can be stacked, as in "!!x". A negative number is a minus node over a
    // positive literal.
    CZJSNode::Ptr ParseUnary() {
        if (Take("+")) return Make<CZJSNode_UnaryExpr>(List(ParseUnary()), kZScriptPlus);
        if (Take("-")) return Make<CZJSNode_UnaryExpr>(List(ParseUnary()), kZScriptMinus);
        if (Take("!")) return Make<CZJSNode_UnaryExpr>(List(ParseUnary()), kZScriptNot);
        return ParsePrimary();
    }

    std::vector<CZJSNode::Ptr> ParseList(const char* end) {
        std::vector<CZJSNode::Ptr> list;
        // Accepts an empty list, but after a comma an expression is required.
        if (Take(end)) return list;
        do list.push_back(ParseChoice());
        while (Take(","));
        Expect(end);
        return list;
    }

    CZJSNode::Ptr ParsePrimary() {
        const char first = Peek();
        CZParamValue value;
        if (Take("(")) {
            CZJSNode::Ptr node = ParseChoice();
            Expect(")");
            return node;
        }
        if (Take("[")) {
            std::vector<CZJSNode::Ptr> numbers = ParseList("]");
            // The literal carries only the type, and the components are its children. [x, y, z]
            // gives kZParamTypeVct2 + 1, so the vector types must be numbered in sequence.
            value.SetType(kZParamTypeVct2 + int(numbers.size()) - 2);
            return Make<CZJSNode_Literal>(std::move(numbers), value);
        }
        if (Take("'")) {
            // The string runs to the next quote, without escapes. Spaces after the opening quote
            // are kept.
            const size_t end = m_text.find('\'', m_next);
            if (end == std::string::npos) Fail();
            value.SetString(m_text.substr(m_next, end - m_next).c_str());
            m_next = end + 1;
            return Make<CZJSNode_Literal>({}, value);
        }
        if (isdigit(uint8_t(first))) {
            // Numbers without a fraction or an exponent are longs.
            size_t length = 0;
            const std::string rest = m_text.substr(m_next);
            const float number = std::stof(rest, &length);
            // The position has to lie inside the number: in "3*1.5" the point is at 3 but the
            // number has length 1, so 3 is a long.
            if (rest.find_first_of(".e") < length)
                value.SetFloat(number);
            else
                value.SetLong(int(std::stoll(rest)));
            m_next += length;
            return Make<CZJSNode_Literal>({}, value);
        }
        return ParseName();
    }

    CZJSNode::Ptr ParseName() {
        std::string name;
        for (; isalnum(uint8_t(Peek())) || Peek() == '_'; m_next++) name += m_text[m_next];
        if (name.empty()) Fail();
        // Tested before the names, so a parameter can't be called true or false.
        if (name == "true" || name == "false") {
            CZParamValue value;
            value.SetBool(name == "true");
            return Make<CZJSNode_Literal>({}, value);
        }
        if (!Take("(")) {
            const auto found = m_names.find(name);
            if (found == m_names.end()) return Make<CZJSNode_Identifier>({});
            const ScriptParam& param = found->second;
            return Make<CZJSNode_WorldIdentifier>({}, param.entity, param.paramId, param.element,
                                                  param.component, param.unit);
        }

        std::vector<CZJSNode::Ptr> arguments = ParseList(")");
        if (const int cache = Find(kCaches, name); cache >= 0)
            return Make<CZJSNode_ValueCache>(std::move(arguments), EZValueCacheKind(cache));
        const int function = Find(kFunctions, name);
        if (function < 0) throw std::invalid_argument(name);
        // These take any number of arguments, so max(1, 2, 3) gets a single child that holds all
        // three, and the count compared below is 1.
        if (function == kZFuncMax || function == kZFuncMin)
            arguments = List(Make<CZJSNode_ArgumentList>(std::move(arguments)));
        const int count = ZScriptGetArgumentCount(function);
        // A negative count turns the check off.
        if (count >= 0 && count != int(arguments.size())) throw std::invalid_argument(name);
        return Make<CZJSNode_PredefFunc>(std::move(arguments), EZPredefFunc(function));
    }

    const std::string& m_text;
    const ScriptNames& m_names;
    size_t m_next = 0;
};

}  // namespace

CZJSNode::Ptr ParseScript(const std::string& text, const ScriptNames& names) {
    return Parser(text, names).ParseAll();
}
