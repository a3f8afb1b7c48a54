#include "odc/parser.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace odc {
namespace {

using Kind = NodeKind;

constexpr std::string_view kReserved[] = {"break", "case",       "catch",   "continue", "default",  "delete",
                                          "do",    "else",       "finally", "for",      "function", "if",
                                          "in",    "instanceof", "new",     "return",   "switch",   "throw",
                                          "try",   "typeof",     "var",     "while",    "with"};
constexpr std::string_view kConstants[] = {"true", "false", "null", "undefined"};

struct Operator {
    std::string_view text;
    int level;  // a higher one binds closer
};
constexpr Operator kBinary[] = {{"||", 1}, {"&&", 2},         {"|", 3},   {"^", 4},  {"&", 5},   {"==", 6},
                                {"!=", 6}, {"===", 6},        {"!==", 6}, {"<", 7},  {">", 7},   {"<=", 7},
                                {">=", 7}, {"instanceof", 7}, {"<<", 8},  {">>", 8}, {">>>", 8}, {"+", 9},
                                {"-", 9},  {"*", 10},         {"/", 10},  {"%", 10}};
constexpr std::string_view kAssign[] = {
    "=", "+=", "-=", "*=", "/=", "%=", "&=", "|=", "^=", "<<=", ">>=", ">>>="};

template <class List>
bool contains(const List& list, std::string_view word) {
    return std::find(std::begin(list), std::end(list), word) != std::end(list);
}

class Parser {
  public:
    explicit Parser(const std::vector<Token>& tokens) : first_(tokens.data()), token_(first_) {}

    NodePtr script() {
        NodePtr function = make(Kind::Function);
        functionBody(function.get(), [this] { return token_->kind == Token::End; });
        return function;
    }

  private:
    // --- helpers

    template <class... Kids>
    NodePtr make(Kind kind, std::string text = "", Kids... kids) {
        NodePtr node = std::make_unique<Node>();
        node->kind = kind;
        node->line = token_->line;
        node->text = std::move(text);
        (node->kids.push_back(std::move(kids)), ...);
        return node;
    }

    // What is missing belongs behind the token before this one, maybe lines above.
    [[noreturn]] void unexpected(const std::string& wanted) {
        const Token& before = token_ == first_ ? *token_ : token_[-1];
        throw Error(before.line, "expected " + wanted + " before " +
                                     (token_->kind == Token::String ? "a text" : token_->text));
    }

    bool accept(std::string_view signOrWord) {
        if (!token_->is(signOrWord) && !token_->isWord(signOrWord)) return false;
        token_++;
        return true;
    }

    void expect(std::string_view signOrWord) {
        if (!accept(signOrWord)) unexpected("'" + std::string(signOrWord) + "'");
    }

    std::string name() {
        if (token_->kind != Token::Name || contains(kReserved, token_->text) ||
            contains(kConstants, token_->text))
            unexpected("a name");
        return (token_++)->text;
    }

    // A list of items up to the closing sign.
    template <class Item>
    void list(std::string_view close, Item item) {
        if (accept(close)) return;
        do item();
        while (accept(","));
        expect(close);
    }

    void requireTarget(const Node& node) {
        if (node.kind != Kind::Name && node.kind != Kind::Member && node.kind != Kind::Index)
            throw Error(node.line, "only names and members can be changed");
    }

    // --- functions

    template <class AtEnd>
    void functionBody(Node* function, AtEnd atEnd) {
        std::vector<NodePtr> outer = std::exchange(declarations_, {});
        std::vector<NodePtr> statements;
        while (!atEnd()) statements.push_back(statement());
        function->kids = std::exchange(declarations_, std::move(outer));
        std::move(statements.begin(), statements.end(), std::back_inserter(function->kids));
    }

    // Behind the word "function".
    NodePtr function() {
        NodePtr node = make(Kind::Function);
        if (token_->kind == Token::Name) node->text = name();
        expect("(");
        list(")", [&] { node->names.push_back(name()); });
        expect("{");
        functionBody(node.get(), [this] { return accept("}"); });
        return node;
    }

    // --- expressions

    NodePtr expression() {
        NodePtr left = conditional();
        if (token_->kind != Token::Sign || !contains(kAssign, token_->text)) return left;
        requireTarget(*left);
        std::string op = token_->text;
        op.pop_back();
        NodePtr node = make(Kind::Assign, op, std::move(left));
        token_++;
        node->kids.push_back(expression());
        return node;
    }

    NodePtr conditional() {
        NodePtr condition = binary(1);
        if (!token_->is("?")) return condition;
        NodePtr node = make(Kind::Conditional, "", std::move(condition));
        token_++;
        node->kids.push_back(expression());
        expect(":");
        node->kids.push_back(expression());
        return node;
    }

    NodePtr binary(int level) {
        NodePtr left = unary();
        for (;;) {
            const Operator* op =
                std::find_if(std::begin(kBinary), std::end(kBinary), [this](const Operator& o) {
                    return token_->kind != Token::String && o.text == token_->text;
                });
            if (op == std::end(kBinary) || op->level < level) return left;
            left = make(Kind::Binary, std::string(op->text), std::move(left));
            token_++;
            left->kids.push_back(binary(op->level + 1));
        }
    }

    NodePtr unary() {
        if (token_->is("++") || token_->is("--")) {
            NodePtr node = make(Kind::Step, token_->text + "x");
            token_++;
            node->kids.push_back(unary());
            requireTarget(*node->kids[0]);
            return node;
        }
        for (std::string_view op : {"!", "~", "+", "-", "typeof", "delete"}) {
            if (!token_->is(op) && !token_->isWord(op)) continue;
            NodePtr node = make(Kind::Unary, std::string(op));
            token_++;
            node->kids.push_back(unary());
            if (op == "-" && node->kids[0]->kind == Kind::Number) {
                node->kids[0]->number = -node->kids[0]->number;
                return std::move(node->kids[0]);
            }
            if (op == "delete") requireTarget(*node->kids[0]);
            return node;
        }
        NodePtr node = postfix(primary());
        if (!token_->is("++") && !token_->is("--")) return node;
        requireTarget(*node);
        node = make(Kind::Step, "x" + token_->text, std::move(node));
        token_++;
        return node;
    }

    NodePtr postfix(NodePtr node) {
        for (;;) {
            if (token_->is("(")) {
                node = make(Kind::Call, "", std::move(node));
                arguments(node.get());
            } else if (!member(&node)) {
                return node;
            }
        }
    }

    bool member(NodePtr* node) {
        if (accept(".")) {
            if (token_->kind != Token::Name) unexpected("a member name");
            *node = make(Kind::Member, token_->text, std::move(*node));
            token_++;
            return true;
        }
        if (!accept("[")) return false;
        *node = make(Kind::Index, "", std::move(*node));
        (*node)->kids.push_back(expression());
        expect("]");
        return true;
    }

    void arguments(Node* call) {
        expect("(");
        list(")", [&] { call->kids.push_back(expression()); });
    }

    NodePtr primary() {
        const Token& token = *token_;
        if (token.kind == Token::Number) {
            NodePtr node = make(Kind::Number);
            node->number = token.number;
            token_++;
            return node;
        }
        if (token.kind == Token::String) return leaf(Kind::String);
        if (token.kind == Token::Name) {
            if (contains(kConstants, token.text)) return leaf(Kind::Constant);
            if (accept("function")) return function();
            if (accept("new")) return construction();
            if (!contains(kReserved, token.text)) return leaf(Kind::Name);
        }
        if (accept("(")) {
            NodePtr node = expression();
            expect(")");
            return node;
        }
        if (accept("[")) {
            NodePtr node = make(Kind::Array);
            list("]", [&] { node->kids.push_back(expression()); });
            return node;
        }
        if (accept("{")) return object();
        if (accept("%")) return intrinsic();
        unexpected("a value");
    }

    NodePtr leaf(Kind kind) {
        NodePtr node = make(kind, token_->text);
        token_++;
        return node;
    }

    NodePtr construction() {
        NodePtr type = primary();
        while (member(&type)) {
        }
        NodePtr node = make(Kind::New, "", std::move(type));
        if (token_->is("(")) arguments(node.get());
        return node;
    }

    NodePtr object() {
        NodePtr node = make(Kind::Object);
        list("}", [&] {
            if (token_->kind != Token::Name && token_->kind != Token::String && token_->kind != Token::Number)
                unexpected("a member name");
            node->names.push_back(token_->text);
            token_++;
            expect(":");
            node->kids.push_back(expression());
        });
        return node;
    }

    // %Name(values; immediates)
    NodePtr intrinsic() {
        if (token_->kind != Token::Name) unexpected("the name of an action");
        NodePtr node = leaf(Kind::Intrinsic);
        expect("(");
        bool hasImmediates = accept(";");
        while (!hasImmediates && !token_->is(")")) {
            node->kids.push_back(expression());
            hasImmediates = accept(";");
            if (!hasImmediates && !token_->is(")")) expect(",");
        }
        if (hasImmediates) {
            list(")", [&] { node->immediates.push_back(expression()); });
        } else {
            expect(")");
        }
        return node;
    }

    // --- statements

    NodePtr statement() {
        if (accept("{")) {
            NodePtr block = make(Kind::Block);
            while (!accept("}")) block->kids.push_back(statement());
            return block;
        }
        if (accept(";")) return make(Kind::Block);
        if (accept("function")) return declaration();
        if (token_->isWord("if")) return ifStatement();
        if (token_->isWord("for")) return forStatement();
        if (token_->isWord("switch")) return switchStatement();
        if (token_->isWord("try")) return tryStatement();
        if (token_->isWord("while") || token_->isWord("with")) {
            NodePtr node = make(token_->isWord("while") ? Kind::While : Kind::With);
            token_++;
            node->kids.push_back(inParentheses());
            node->kids.push_back(statement());
            return node;
        }
        if (token_->isWord("do")) {
            NodePtr node = make(Kind::DoWhile);
            token_++;
            NodePtr body = statement();
            expect("while");
            node->kids.push_back(inParentheses());
            node->kids.push_back(std::move(body));
            expect(";");
            return node;
        }
        NodePtr node = simpleStatement();
        expect(";");
        return node;
    }

    // A statement that ends with a semicolon.
    NodePtr simpleStatement() {
        NodePtr node;
        if (token_->isWord("var")) return variables();
        if (token_->isWord("break") || token_->isWord("continue")) {
            node = make(token_->isWord("break") ? Kind::Break : Kind::Continue);
            token_++;
        } else if (token_->isWord("return") || token_->isWord("throw")) {
            node = make(token_->isWord("return") ? Kind::Return : Kind::Throw);
            token_++;
            node->kids.push_back(node->kind == Kind::Return && token_->is(";") ? nullptr : expression());
        } else {
            node = make(Kind::Expression);
            node->kids.push_back(expression());
        }
        return node;
    }

    // Behind the word "function". The function exists before the first statement of the code around it runs.
    NodePtr declaration() {
        NodePtr node = make(Kind::Declare);
        node->kids.push_back(function());
        if (node->kids[0]->text.empty()) throw Error(node->line, "this function needs a name");
        declarations_.push_back(std::move(node));
        return make(Kind::Block);
    }

    NodePtr variables() {
        NodePtr node = make(Kind::Var);
        expect("var");
        do {
            node->names.push_back(name());
            node->kids.push_back(accept("=") ? expression() : nullptr);
        } while (accept(","));
        return node;
    }

    NodePtr inParentheses() {
        expect("(");
        NodePtr node = expression();
        expect(")");
        return node;
    }

    NodePtr ifStatement() {
        NodePtr node = make(Kind::If);
        token_++;
        node->kids.push_back(inParentheses());
        node->kids.push_back(statement());
        node->kids.push_back(accept("else") ? statement() : nullptr);
        return node;
    }

    NodePtr forStatement() {
        NodePtr node = make(Kind::For);
        token_++;
        expect("(");
        if (NodePtr target = forInTarget()) {
            node->kind = Kind::ForIn;
            node->kids.push_back(std::move(target));
            node->kids.push_back(expression());
        } else {
            node->kids.push_back(token_->is(";") ? nullptr : forPart());
            expect(";");
            node->kids.push_back(token_->is(";") ? nullptr : expression());
            expect(";");
            node->kids.push_back(token_->is(")") ? nullptr : forPart());
        }
        expect(")");
        node->kids.push_back(statement());
        return node;
    }

    // The part before "in", which is accepted too; null in a plain for.
    NodePtr forInTarget() {
        const Token* const start = token_;
        const bool declares = accept("var");
        if (token_->kind == Token::Name && token_[1].isWord("in")) {
            NodePtr node = make(declares ? Kind::Var : Kind::Name);
            (declares ? node->names.emplace_back() : node->text) = name();
            if (declares) node->kids.push_back(nullptr);
            token_++;
            return node;
        }
        token_ = start;
        return nullptr;
    }

    // Variables, or expressions with commas between them.
    NodePtr forPart() {
        if (token_->isWord("var")) return variables();
        NodePtr node = make(Kind::Block);
        do node->kids.push_back(make(Kind::Expression, "", expression()));
        while (accept(","));
        return node;
    }

    NodePtr switchStatement() {
        NodePtr node = make(Kind::Switch);
        token_++;
        node->kids.push_back(inParentheses());
        expect("{");
        while (!accept("}")) {
            NodePtr one = make(Kind::Case);
            if (accept("default")) {
                one->kids.push_back(nullptr);
            } else {
                expect("case");
                one->kids.push_back(expression());
            }
            expect(":");
            while (!token_->isWord("case") && !token_->isWord("default") && !token_->is("}"))
                one->kids.push_back(statement());
            node->kids.push_back(std::move(one));
        }
        return node;
    }

    NodePtr tryStatement() {
        NodePtr node = make(Kind::Try);
        token_++;
        node->kids.push_back(block());
        node->kids.push_back(nullptr);
        if (accept("catch")) {
            expect("(");
            node->text = name();
            expect(")");
            node->kids[1] = block();
        }
        node->kids.push_back(accept("finally") ? block() : nullptr);
        if (!node->kids[1] && !node->kids[2]) unexpected("'catch' or 'finally'");
        return node;
    }

    NodePtr block() {
        if (!token_->is("{")) unexpected("'{'");
        return statement();
    }

    const Token* const first_;
    const Token* token_;
    std::vector<NodePtr> declarations_;  // functions declared so far in the function being read
};

}  // namespace

NodePtr parseScript(const std::vector<Token>& tokens) {
    return Parser(tokens).script();
}

}  // namespace odc
