#include "odc/parser.h"

#include <algorithm>
#include <utility>

namespace odc {
namespace {

constexpr std::string_view kReserved[] = {"break", "case",       "catch",   "continue", "default",  "delete",
                                          "do",    "else",       "finally", "for",      "function", "if",
                                          "in",    "instanceof", "new",     "return",   "switch",   "throw",
                                          "try",   "typeof",     "var",     "while",    "with"};
constexpr std::string_view kReservedInOd3[] = {"as",     "class",     "const", "extends", "implements",
                                               "import", "interface", "is",    "package", "void"};
constexpr std::string_view kConstants[] = {"true", "false", "null", "undefined"};

}  // namespace

NodePtr Parser::parse(std::vector<Token> tokens, Language language) {
    Parser parser(std::move(tokens), language);
    NodePtr script = parser.make(Kind::Function);
    parser.body(script.get(), false);
    return script;
}

// What is missing belongs behind the token before this one, maybe lines above.
void Parser::unexpected(const std::string& wanted) {
    findLoneBrace();
    const Token& before = token_ == tokens_.data() ? *token_ : token_[-1];
    throw Error(before.line, "expected " + wanted + " before " +
                                 (token_->kind == Token::String ? "a text" : token_->text));
}

void Parser::checkDepth(int levels) const {
    constexpr int kMostLevels = 200000;
    if (levels > kMostLevels) throw Error(token_->line, "this is nested too deeply");
}

const Token& Parser::ahead(size_t count) const {
    return tokens_[std::min(size_t(token_ - tokens_.data()) + count, tokens_.size() - 1)];
}

bool Parser::accept(std::string_view signOrWord) {
    if (!token_->is(signOrWord) && !token_->isWord(signOrWord)) return false;
    token_++;
    return true;
}

// A type may end in the middle of what was read as one sign: "x:*=1", "Vector.<Vector.<int>>".
bool Parser::acceptStartOfSign(char sign) {
    if (token_->kind != Token::Sign || token_->text[0] != sign) return false;
    if (token_->text.size() == 1) {
        token_++;
    } else {
        token_->text.erase(0, 1);
    }
    return true;
}

void Parser::expect(std::string_view signOrWord) {
    if (!accept(signOrWord)) unexpected("'" + std::string(signOrWord) + "'");
}

// Whether the block that began with the brace in that line ends here; it cannot go on behind the script's
// end.
bool Parser::closes(int brace, const Token* package) {
    if (token_->kind != Token::End) return accept("}");
    findLoneBrace();
    if (const int end = package ? expectedEnd(*package) : 0)
        throw Error(end,
                    "a } is missing here or below: the { in line " + std::to_string(brace) + " has none");
    throw Error(brace, "this { has no }");
}

// A brace without its other is only noticed further below, often where the class or script ends. Lines that
// are indented as usual tell which one it is. Careless ones leave others alone, too, but in pairs.
void Parser::findLoneBrace() const {
    struct Bracket {
        const Token* token;
        int column;  // where its statement began
        bool isBrace;

        bool goesOnBehind() const { return token[1].line == token->line; }
        // In a column with others, any of them may be the open one.
        bool standsOut() const { return goesOnBehind() || token[1].indent > column; }
    };
    std::vector<Bracket> open;
    std::vector<const Token*> alone, unpaired;
    int line = 0, column = 0, missing = 0;
    for (const Token& token : tokens_) {
        const bool beginsLine = std::exchange(line, token.line) != token.line;
        if (beginsLine) column = token.indent;
        const bool opens = token.is("{") || token.kind == Token::XmlValue, closes = token.is("}");
        missing += opens - closes;
        if (opens || token.is("(") || token.is("[")) {
            open.push_back({&token, column, opens});
        } else if (closes || token.is(")") || token.is("]")) {
            const bool isIndented = closes && beginsLine;
            for (; !open.empty(); open.pop_back()) {
                const Bracket& last = open.back();
                const bool isInside = isIndented && last.column > column;
                if (last.isBrace == closes && !isInside) break;
                if (last.isBrace && (isInside || last.standsOut())) alone.push_back(last.token);
            }
            // Of two } in a line the second one belongs further out, which few write on purpose.
            const bool isSecond =
                closes && !open.empty() && !open.back().goesOnBehind() && (&token)[-1].is("}");
            if (open.empty() || ((isIndented || isSecond) && open.back().column < column)) {
                if (closes) alone.push_back(&token);
            } else {
                column = open.back().column;
                open.pop_back();
            }
        }
    }
    for (; !open.empty() && open.back().isBrace; open.pop_back()) {
        if (open.back().standsOut()) alone.push_back(open.back().token);
    }
    std::ranges::sort(alone);
    for (const Token* brace : alone) {
        if (brace->is("}") && !unpaired.empty() && !unpaired.back()->is("}")) {
            unpaired.pop_back();
        } else {
            unpaired.push_back(brace);
        }
    }
    if (missing != 0 && unpaired.size() == 1 && unpaired[0] <= token_)
        throw Error(unpaired[0]->line, unpaired[0]->is("}") ? "this } has no {" : "this { has no }");
}

// Behind its first definitions that are public, if they begin in its own column: then each } there may be its
// own. Else 0.
int Parser::expectedEnd(const Token& package) const {
    int depth = 0;
    for (const Token* at = &package; at != token_; at++) {
        depth += at->is("{") - at->is("}");
        if (depth == 1 && at->is("}") && !at[1].isWord("public"))
            return at->indent == package.indent ? at->line : 0;
    }
    return 0;
}

void Parser::misplaced(const std::string& what, const char* where, int line) const {
    findLoneBrace();
    throw Error(token_->line, what + " cannot stand in the " + where + " of line " + std::to_string(line) +
                                  ": is a } missing above?");
}

bool Parser::atStatementEnd() const {
    return token_->is(";") || (od3_ && (token_->is("}") || token_->kind == Token::End || onNewLine()));
}

void Parser::endStatement() {
    if (!atStatementEnd()) unexpected("';'");
    accept(";");
}

bool Parser::isName(const Token& token) const {
    return token.kind == Token::Name && !std::ranges::count(kReserved, token.text) &&
           !(od3_ && std::ranges::count(kReservedInOd3, token.text));
}

bool Parser::isConstant(const Token& token) {
    return token.kind == Token::Name && std::ranges::count(kConstants, token.text);
}

// The core library of OD3 defines `undefined`, and functions may have a variable of that name.
std::string Parser::name() {
    if (!isName(*token_) || (isConstant(*token_) && !(od3_ && token_->text == "undefined")))
        unexpected("a name");
    undefinedIsVariable_ |= function_ && token_->text == "undefined";
    return (token_++)->text;
}

NodePtr Parser::leaf(Kind kind) {
    NodePtr node = make(kind, token_->text);
    node->number = token_->number;
    token_++;
    return node;
}

void Parser::requireTarget(const Node& node) {
    if (node.kind != Kind::Name && node.kind != Kind::Member && node.kind != Kind::Index)
        throw Error(node.line, "only names and members can be changed");
}

}  // namespace odc
