/*
 * Parses statements and the bodies that contain them. body() reads a whole script, function,
 * package or class, and calls statement(), which chooses by the first tokens and recurses for
 * nested statements. Functions declared on the way gather in declarations_ and are put before the
 * other statements of their body. The kids of a node have fixed places, with null for a part left
 * out, so whoever reads the tree must test for it.
 */
#include "odc/parser.h"

namespace odc {

// The statements of a script, function, package or class. The functions that they declare come first.
void Parser::body(Node* owner, bool inBraces) {
    // Each body collects its own declarations. Those of the body around it are set aside and put
    // back at the end, so functions declared inside a function stay with it.
    std::vector<NodePtr> outer = std::exchange(declarations_, {});
    // A function expression may stand in the head of a for; inside its body `in` has to be an
    // operator again.
    const bool outerHead = std::exchange(inForHead_, false);
    std::vector<NodePtr> statements;
    const Token* const brace = token_;
    const Token* const package = owner->kind == Kind::Package ? brace : nullptr;
    if (inBraces) expect("{");
    while (inBraces ? !closes(brace->line, package) : token_->kind != Token::End) {
        // Reached only in a script without braces, since closes() deals with the closing brace of
        // the other bodies.
        if (token_->is("}")) {
            findLoneBrace();
            throw Error(token_->line, "this } has no {");
        }
        statements.push_back(statement());
    }
    inForHead_ = outerHead;
    owner->kids = std::exchange(declarations_, std::move(outer));
    std::move(statements.begin(), statements.end(), std::back_inserter(owner->kids));
}

NodePtr Parser::statement() {
    const Level level(*this);
    // Tested before expressions, so a brace at the start of a statement opens a block and not an
    // object.
    if (token_->is("{")) return block();
    if (accept(";")) return make(Kind::Block);
    if (od3_) {
        // These come first because words such as public or a label would otherwise be read as the
        // start of an expression.
        if (NodePtr node = directive()) return node;
        if (definitionFollows()) return definition();
        if (isName(*token_) && ahead(1).is(":")) {
            NodePtr node = leaf(Kind::Labeled);
            token_++;
            node->kids.push_back(statement());
            return node;
        }
    }
    // Without OD3 only: there definitionFollows() has already caught the word function.
    if (accept("function")) return declaration({});
    if (token_->isWord("if")) return ifStatement();
    if (token_->isWord("do")) return doStatement();
    if (token_->isWord("for")) return forStatement();
    if (token_->isWord("switch")) return switchStatement();
    if (token_->isWord("try")) return tryStatement();
    if (token_->isWord("while") || token_->isWord("with")) {
        NodePtr node = leaf(token_->isWord("while") ? Kind::While : Kind::With);
        node->kids.push_back(inParentheses());
        node->kids.push_back(statement());
        return node;
    }
    NodePtr node = simpleStatement();
    endStatement();
    return node;
}

// Has no declarations of its own: a function declared in here moves to the front of the body
// around the block.
NodePtr Parser::block() {
    NodePtr node = make(Kind::Block);
    expect("{");
    while (!closes(node->line)) node->kids.push_back(statement());
    return node;
}

// A statement that ends with a semicolon.
NodePtr Parser::simpleStatement() {
    NodePtr node;
    if (token_->isWord("var")) return variables();
    if (token_->isWord("break") || token_->isWord("continue")) {
        node = leaf(token_->isWord("break") ? Kind::Break : Kind::Continue);
        // Labels exist only in OD3. An empty text means the innermost statement that can be left
        // or continued.
        node->text = od3_ && !atStatementEnd() ? name() : "";
    } else if (token_->isWord("return") || token_->isWord("throw")) {
        node = leaf(token_->isWord("return") ? Kind::Return : Kind::Throw);
        // A bare return has a null kid; throw requires a value.
        node->kids.push_back(node->kind == Kind::Return && atStatementEnd() ? nullptr : expression());
    } else {
        node = make(Kind::Expression);
        node->kids.push_back(expression());
    }
    return node;
}

// names, types and kids run in parallel: `var a:int, b = 2` gives types int and null, and kids
// null and 2. The end of the statement is left to the caller, as the head of a for has none.
NodePtr Parser::variables() {
    NodePtr node = leaf(Kind::Var);
    do {
        node->names.push_back(name());
        node->types.push_back(optionalType());
        node->kids.push_back(accept("=") ? assignment() : nullptr);
    } while (accept(","));
    return node;
}

NodePtr Parser::ifStatement() {
    NodePtr node = leaf(Kind::If);
    node->kids.push_back(inParentheses());
    node->kids.push_back(statement());
    // The inner statement() sees an else first, so it belongs to the nearest if.
    node->kids.push_back(accept("else") ? statement() : nullptr);
    return node;
}

NodePtr Parser::doStatement() {
    NodePtr node = leaf(Kind::DoWhile);
    NodePtr body = statement();
    expect("while");
    // The condition comes first in kids, as for While, although the script has it last.
    node->kids.push_back(inParentheses());
    node->kids.push_back(std::move(body));
    endStatement();
    return node;
}

NodePtr Parser::forStatement() {
    NodePtr node = leaf(Kind::For);
    node->text = od3_ && accept("each") ? "each" : "";
    expect("(");
    // Set for the first part only, so that forPart() stops before `in` and the test below can see
    // it.
    inForHead_ = true;
    NodePtr first = token_->is(";") ? nullptr : forPart();
    inForHead_ = false;
    if (first && first->kids.size() == 1 && accept("in")) {
        node->kind = Kind::ForIn;
        if (first->kind != Kind::Var) {
            // forPart() wraps an expression in an Expression within a Block; both layers are
            // removed to get the bare target.
            first = std::move(first->kids[0]->kids[0]);
            requireTarget(*first);
        }
        node->kids.push_back(std::move(first));
        node->kids.push_back(expression());
    } else {
        if (!node->text.empty()) unexpected("'in'");
        // The kids are start, condition, step and body, the first three possibly null. A ForIn has
        // target, object and body.
        node->kids.push_back(std::move(first));
        expect(";");
        node->kids.push_back(token_->is(";") ? nullptr : expression());
        expect(";");
        node->kids.push_back(token_->is(")") ? nullptr : forPart());
    }
    expect(")");
    node->kids.push_back(statement());
    return node;
}

// Variables, or expressions with commas between them.
NodePtr Parser::forPart() {
    if (token_->isWord("var")) return variables();
    NodePtr node = make(Kind::Block);
    // Every expression gets its own node, so `a, b` has two kids and cannot pass for the single
    // target of a for-in.
    do node->kids.push_back(make(Kind::Expression, "", assignment()));
    while (accept(","));
    return node;
}

NodePtr Parser::switchStatement() {
    NodePtr node = leaf(Kind::Switch);
    node->kids.push_back(inParentheses());
    const int brace = token_->line;
    expect("{");
    while (!closes(brace)) {
        // The first kid is the value, null for default; the statements of the clause follow.
        NodePtr one = make(Kind::Case);
        if (accept("default")) {
            one->kids.push_back(nullptr);
        } else {
            expect("case");
            one->kids.push_back(expression());
        }
        expect(":");
        // `default xml namespace = x` is a statement within the clause, so default with xml behind
        // it does not end it. Stopping at the end of the script leaves an unclosed switch to
        // closes().
        while (!token_->isWord("case") && !(token_->isWord("default") && !ahead(1).isWord("xml")) &&
               !token_->is("}") && token_->kind != Token::End)
            one->kids.push_back(statement());
        node->kids.push_back(std::move(one));
    }
    return node;
}

NodePtr Parser::tryStatement() {
    NodePtr node = leaf(Kind::Try);
    node->kids.push_back(block());
    // Holds the place of finally, so the catch clauses begin at index 2 whether or not there is
    // one.
    node->kids.push_back(nullptr);
    // A size of 2 means no clause yet: without OD3 a try takes one catch, in OD3 several.
    while ((od3_ || node->kids.size() == 2) && token_->isWord("catch")) {
        NodePtr clause = leaf(Kind::Catch);
        expect("(");
        clause->text = name();
        clause->type = optionalType();
        expect(")");
        clause->kids.push_back(block());
        node->kids.push_back(std::move(clause));
    }
    if (accept("finally")) node->kids[1] = block();
    if (!node->kids[1] && node->kids.size() == 2) unexpected("'catch' or 'finally'");
    return node;
}

}  // namespace odc
