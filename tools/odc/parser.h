// One parser for both languages; what only OD3 has is asked for behind `od3_`.
#pragma once

#include <utility>

#include "odc/ast.h"
#include "odc/lexer.h"

namespace odc {

class Parser {
  public:
    // Parses a script into a Function node without name and parameters.
    static NodePtr parse(std::vector<Token> tokens, Language language);

  private:
    using Kind = NodeKind;

    Parser(std::vector<Token> tokens, Language language)
        : tokens_(std::move(tokens)), token_(tokens_.data()), od3_(language == Language::kOd3) {}

    // --- parser.cpp

    template <class... Kids>
    NodePtr make(Kind kind, std::string text = "", Kids... kids) {
        return makeNode(kind, token_->line, std::move(text), std::move(kids)...);
    }

    // A list of items up to the closing sign.
    template <class Item>
    void list(std::string_view close, Item item) {
        if (accept(close)) return;
        do item();
        while (accept(",") && !(od3_ && token_->is(close)));
        expect(close);
    }

    [[noreturn]] void unexpected(const std::string& wanted);
    const Token& ahead(size_t count) const;
    bool onNewLine() const { return token_ != tokens_.data() && token_[-1].line != token_->line; }
    bool accept(std::string_view signOrWord);
    bool acceptStartOfSign(char sign);
    void expect(std::string_view signOrWord);
    bool atStatementEnd() const;
    void endStatement();
    bool isName(const Token& token) const;
    static bool isConstant(const Token& token);
    std::string name();
    bool closes(int brace, const Token* package = nullptr);
    void findLoneBrace() const;
    int expectedEnd(const Token& package) const;
    [[noreturn]] void misplaced(const std::string& what, const char* where, int line) const;
    NodePtr leaf(Kind kind);
    static void requireTarget(const Node& node);

    // --- parse_expressions.cpp

    NodePtr expression();
    NodePtr assignment();
    NodePtr conditional();
    int binaryLevel() const;
    NodePtr binary(int level);
    NodePtr unary();
    NodePtr postfix(NodePtr node);
    bool member(NodePtr* node);
    NodePtr propertyName(NodePtr object, Kind kind);
    void arguments(Node* call);
    NodePtr primary();
    NodePtr inParentheses();
    NodePtr construction();
    std::string memberName(double number) const;
    NodePtr object();
    NodePtr intrinsic();
    NodePtr coreClass(const std::string& name);
    NodePtr xml();

    // --- parse_statements.cpp

    void body(Node* owner, bool inBraces);
    NodePtr statement();
    NodePtr block();
    NodePtr simpleStatement();
    NodePtr variables();
    NodePtr ifStatement();
    NodePtr doStatement();
    NodePtr forStatement();
    NodePtr forPart();
    NodePtr switchStatement();
    NodePtr tryStatement();

    // --- parse_definitions.cpp

    NodePtr function();
    void parameter(Node* function);
    NodePtr declaration(Attributes attributes);
    NodePtr directive();
    size_t metadataLength(size_t from) const;
    bool definitionFollows() const;
    Attributes attributes();
    Metadata metadata();
    NodePtr definition();
    NodePtr classDefinition();
    std::string dottedName();
    NodePtr type();
    NodePtr typeParameter(NodePtr generic);
    NodePtr optionalType();

    // One level of what may hold itself. Deeper sources than kMostLevels are refused, before the stack ends.
    class Level {
      public:
        explicit Level(Parser& parser) : parser_(parser) { parser.checkDepth(++parser.levels_); }
        ~Level() { --parser_.levels_; }

      private:
        Parser& parser_;
    };
    void checkDepth(int levels) const;

    std::vector<Token> tokens_;
    Token* token_;
    int levels_ = 0;
    const bool od3_;
    bool inForHead_ = false;             // "in" ends an expression
    int function_ = 0, class_ = 0;       // the lines of those that this is in
    bool undefinedIsVariable_ = false;   // of a function around
    std::vector<NodePtr> declarations_;  // functions declared so far in the body being read
};

}  // namespace odc
