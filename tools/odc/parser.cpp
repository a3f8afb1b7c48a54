#include "odc/parser.h"

#include <algorithm>
#include <span>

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
    if (token_->kind == Token::End) findLoneBrace('{');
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
    findLoneBrace('{');
    if (const int end = package ? expectedEnd(*package) : 0)
        throw Error(end,
                    "a } is missing here or below: the { in line " + std::to_string(brace) + " has none");
    throw Error(brace, "this { has no }");
}

// A brace without its other is only noticed where the class or script ends. Lines that are indented as usual
// tell which one it is: by a } that stands elsewhere, else by what follows the block as if it had ended.
void Parser::findLoneBrace(char brace) const {
    struct Bracket {
        int line, indent;
        bool isIndented = false;  // what it holds
        bool isLeft = false;      // by a line behind that, which is not
    };
    std::vector<Bracket> open;
    Bracket here{};  // with the indent of the line where the statement began
    for (const Token& token : std::span<const Token>(tokens_.data(), token_ + 1)) {
        const bool beginsLine = token.line != here.line;
        if (beginsLine) {
            here = {token.line, token.indent};
            if (!open.empty()) {
                Bracket& around = open.back();
                const bool isInside = here.indent > around.indent;
                around.isLeft |= around.isIndented && !isInside;
                around.isIndented |= isInside;
            }
        } else if (!open.empty() && open.back().line == token.line) {
            open.back().isIndented = true;  // or begins behind the bracket
        }
        if (token.is("{") || token.is("(") || token.is("[") || token.kind == Token::XmlValue) {
            open.push_back(here);
        } else if (!open.empty() && (token.is("}") || token.is(")") || token.is("]"))) {
            const Bracket other = open.back();
            if (beginsLine && token.is("}")) {
                if (brace == '}' && here.indent > other.indent) throw Error(here.line, "this } has no {");
                if (brace == '{' && here.indent < other.indent &&
                    std::ranges::count(open, here.indent, &Bracket::indent))
                    throw Error(other.line, "this { has no }");
            }
            here.indent = other.indent;
            open.pop_back();
        }
    }
    for (; brace == '{' && !open.empty(); open.pop_back())
        if (open.back().isLeft) throw Error(open.back().line, "this { has no }");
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
    findLoneBrace('{');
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
