/*
 * Parses expressions by recursive descent, each method consuming its tokens from token_ and
 * returning a tree that owns its operands. Control runs from expression() through assignment(),
 * conditional() and binary() to unary(), which reads a primary() and lets postfix() wrap calls and
 * member accesses around it. Brackets, arguments and function bodies lead back to the top. Two
 * pieces of state change what is accepted: od3_ chooses the language, and inForHead_ hides the
 * operator `in` while the first part of a for head is read. Level and checkDepth() keep watch on
 * the nesting.
 */
#include <algorithm>
#include <charconv>
#include <iterator>

#include "odc/global_functions.h"
#include "odc/parser.h"

namespace odc {
namespace {

struct Operator {
    std::string_view text;
    int level;  // a higher one binds closer
    bool onlyOd3 = false;
};
// Compared with whole tokens, so the order of the entries does not matter: `>` cannot match the
// start of `>>`.
constexpr Operator kLevels[] = {
    {"||", 1},         {"&&", 2},       {"|", 3},        {"^", 4},  {"&", 5},  {"==", 6},  {"!=", 6},
    {"===", 6},        {"!==", 6},      {"<", 7},        {">", 7},  {"<=", 7}, {">=", 7},  {"in", 7, true},
    {"instanceof", 7}, {"is", 7, true}, {"as", 7, true}, {"<<", 8}, {">>", 8}, {">>>", 8}, {"+", 9},
    {"-", 9},          {"*", 10},       {"/", 10},       {"%", 10}};
// Each is an operator with `=` behind it. assignment() cuts off that last character, so `>>>=` is
// stored as `>>>` and a plain `=` as an empty text.
constexpr std::string_view kAssign[] = {
    "=", "+=", "-=", "*=", "/=", "%=", "&=", "|=", "^=", "<<=", ">>=", ">>>=", "&&=", "||="};

}  // namespace

// Commas nest to the left: `a, b, c` becomes (a, b), c. Where commas separate items, as in
// arguments or arrays, assignment() is called instead.
NodePtr Parser::expression() {
    NodePtr node = assignment();
    while (accept(",")) node = make(Kind::Binary, ",", std::move(node), assignment());
    return node;
}

NodePtr Parser::assignment() {
    const Level level(*this);
    NodePtr left = conditional();
    // The kind is tested too, so that a string holding "=" is not taken for the operator.
    if (token_->kind != Token::Sign || !std::ranges::count(kAssign, token_->text)) return left;
    requireTarget(*left);
    NodePtr node = make(Kind::Assign, token_->text.substr(0, token_->text.size() - 1), std::move(left));
    token_++;
    // Recursion makes assignments group to the right: `a = b = 1` assigns b first.
    node->kids.push_back(assignment());
    return node;
}

NodePtr Parser::conditional() {
    NodePtr condition = binary(1);
    if (!token_->is("?")) return condition;
    NodePtr node = make(Kind::Conditional, "", std::move(condition));
    token_++;
    // Both branches are read as assignments, so `a ? b : c ? d : e` nests in the last branch.
    node->kids.push_back(assignment());
    expect(":");
    node->kids.push_back(assignment());
    return node;
}

// Of the operator that stands here; 0 for none.
int Parser::binaryLevel() const {
    // Leaves the `in` of `for (x in list)` for forStatement(). Parentheses, indexes, arguments and
    // function bodies clear the flag, so `in` is an operator again inside them.
    if (inForHead_ && token_->isWord("in")) return 0;
    for (const Operator& op : kLevels)
        if ((token_->is(op.text) || token_->isWord(op.text)) && (od3_ || !op.onlyOd3)) return op.level;
    return 0;
}

// Climbs the levels: the right operand takes only operators that bind closer than the current one.
// `a + b * c` reads a, then calls binary(10) for `b * c`; in `a - b - c` the call binary(10) stops
// at the second minus, which gives (a - b) - c. No operator has level 0, and lowest is at least 1,
// so the loop ends there.
NodePtr Parser::binary(int lowest) {
    NodePtr left = unary();
    int terms = 1;
    for (int level; (level = binaryLevel()) >= lowest;) {
        // A chain such as `a + b + c` grows one node deeper per operator without recursion, so the
        // depth has to be counted by hand.
        checkDepth(levels_ + ++terms);
        left = make(Kind::Binary, token_->text, std::move(left));
        token_++;
        left->kids.push_back(binary(level + 1));
    }
    return left;
}

NodePtr Parser::unary() {
    const Level level(*this);
    if (token_->is("++") || token_->is("--")) {
        NodePtr node = leaf(Kind::Step);
        // The x marks the operand's place: `++x` steps before the value is taken, `x++` after.
        node->text += "x";
        node->kids.push_back(unary());
        requireTarget(*node->kids[0]);
        return node;
    }
    for (std::string_view op : {"!", "~", "+", "-", "typeof", "delete", "void"}) {
        // A word that isName() accepts here is a variable, and is left to primary().
        if ((!token_->is(op) && !token_->isWord(op)) || isName(*token_)) continue;
        NodePtr node = leaf(Kind::Unary);
        node->kids.push_back(unary());
        // Folds the sign into the literal, so `-5` is a Number node and no operation. Parentheses
        // leave no node, so `-(5)` folds as well.
        if (op == "-" && node->kids[0]->kind == Kind::Number) {
            node->kids[0]->number = -node->kids[0]->number;
            return std::move(node->kids[0]);
        }
        if (op == "delete") requireTarget(*node->kids[0]);
        return node;
    }
    NodePtr node = postfix(primary());
    // A `++` on a new line belongs to the next statement, not to the operand before it.
    if ((!token_->is("++") && !token_->is("--")) || onNewLine()) return node;
    requireTarget(*node);
    node = make(Kind::Step, "x" + token_->text, std::move(node));
    token_++;
    return node;
}

NodePtr Parser::postfix(NodePtr node) {
    for (int members = 0;; ++members) {
        // Each access or call wraps the tree once more in a loop, so long chains are checked like
        // those in binary().
        checkDepth(levels_ + members);
        if (token_->is("(")) {
            node = make(Kind::Call, "", std::move(node));
            arguments(node.get());
            if (!od3_) node = withAction(std::move(node));
        } else if (!member(&node)) {
            return node;
        }
    }
}

// Reads one access and replaces *node by a node that owns the old one; on false nothing has
// changed. Calls are left out so that construction() can use it too.
bool Parser::member(NodePtr* node) {
    if (accept(".")) {
        *node = od3_ && token_->is("(") ? make(Kind::Filter, "", std::move(*node), inParentheses())
                                        : propertyName(std::move(*node), Kind::Member);
    } else if (accept("..")) {
        *node = propertyName(std::move(*node), Kind::Descendants);
    } else if (accept(".<")) {
        *node = typeParameter(std::move(*node));
    } else if (token_->is("[")) {
        *node = propertyName(std::move(*node), Kind::Member);
    } else {
        return false;
    }
    return true;
}

// [@] [qualifier ::] then a name, * or [expression]. Without an object it is looked for in the scopes.
NodePtr Parser::propertyName(NodePtr object, Kind kind) {
    NodePtr node = make(kind);
    if (object) node->kids.push_back(std::move(object));
    node->isAttribute = accept("@");
    if (ahead(1).is("::")) {
        node->qualifier = leaf(Kind::Name);
        token_++;
    }
    if (accept("[")) {
        const bool outer = std::exchange(inForHead_, false);
        node->kids.push_back(expression());
        inForHead_ = outer;
        expect("]");
        // The kids of an Index are the object and the expression. Other kinds keep theirs and
        // carry the expression as last kid, as in `a..[x]` or `@[x]`.
        if (kind == Kind::Member) node->kind = Kind::Index;
    } else if (token_->kind == Token::Name) {
        node->text = (token_++)->text;
    } else if (od3_ && acceptStartOfSign('*')) {
        node->text = "*";
    } else {
        unexpected("a member name");
    }
    return node;
}

// Appends to the kids, so the function or class must already be the first one.
void Parser::arguments(Node* call) {
    const bool outer = std::exchange(inForHead_, false);
    expect("(");
    list(")", [&] { call->kids.push_back(assignment()); });
    inForHead_ = outer;
}

NodePtr Parser::primary() {
    if (token_->kind == Token::Number) return leaf(Kind::Number);
    if (token_->kind == Token::String) return leaf(Kind::String);
    // Comes before the test for names, so that undefined is a constant unless the function at hand
    // uses it as a variable.
    if (isConstant(*token_) && !(undefinedIsVariable_ && token_->isWord("undefined")))
        return leaf(Kind::Constant);
    if (accept("function")) return function();
    if (accept("new")) return construction();
    if (isName(*token_) || token_->is("@") || (od3_ && token_->is("*")))
        return propertyName(nullptr, Kind::Name);
    if (token_->is("(")) return inParentheses();
    if (accept("[")) {
        NodePtr node = make(Kind::Array);
        list("]", [&] {  // a place left out holds undefined
            // The comma is not consumed here: list() needs it as separator, so `[1,,2]` has three
            // kids.
            node->kids.push_back(token_->is(",") ? make(Kind::Constant, "undefined") : assignment());
        });
        return node;
    }
    if (accept("{")) return object();
    if (accept("%")) return intrinsic();
    if (token_->kind == Token::Xml) return xml();
    if (token_->kind != Token::RegExp) unexpected("a value");
    NodePtr node = make(Kind::New, "", coreClass("RegExp"));
    node->kids.push_back(leaf(Kind::String));  // the pattern
    node->kids.push_back(leaf(Kind::String));  // its flags
    return node;
}

// Returns the inner tree itself, with no sign that parentheses stood there.
NodePtr Parser::inParentheses() {
    const bool outer = std::exchange(inForHead_, false);
    expect("(");
    NodePtr node = expression();
    expect(")");
    inForHead_ = outer;
    return node;
}

NodePtr Parser::construction() {
    if (od3_ && accept("<")) {
        NodePtr node = make(Kind::Vector);
        // `new <int>[1, 2]` leaves out the name, so Vector is supplied as the generic and only the
        // parameter is read.
        node->type = typeParameter(make(Kind::Name, "Vector"));
        expect("[");
        list("]", [&] { node->kids.push_back(assignment()); });
        return node;
    }
    // Not postfix(), which would take the parentheses for a call: in `new a.b(1)` they hold the
    // arguments of the construction. Accesses behind them are added by the postfix() in unary().
    NodePtr type = primary();
    while (member(&type)) {
    }
    NodePtr node = make(Kind::New, "", std::move(type));
    if (token_->is("(")) arguments(node.get());
    return node;
}

// By which name the machines find the member of a number.
std::string Parser::memberName(double number) const {
    const bool isPlain = number == 0 || (number >= 1e-6 && number < (od3_ ? 1e21 : 1e15));
    // Enough for the longest plain form: 0.00000 and 17 digits make 24 characters.
    char text[32];
    const char* const end = std::to_chars(text, std::end(text), number,
                                          isPlain ? std::chars_format::fixed : std::chars_format::scientific)
                                .ptr;
    std::string name(text, size_t(end - text));
    const size_t exponent = name.find_first_of("+-");  // of two digits at least
    // to_chars() writes 1e-7 as 1e-07; the zero goes, which leaves 1e-7. In 1e+21 there is none to
    // remove.
    if (exponent != name.npos && name[exponent + 1] == '0') name.erase(exponent + 1, 1);
    return name;
}

NodePtr Parser::object() {
    // names and kids run in parallel, and a repeated name is kept as a second entry.
    NodePtr node = make(Kind::Object);
    list("}", [&] {
        if (token_->kind != Token::Name && token_->kind != Token::String && token_->kind != Token::Number)
            unexpected("a member name");
        node->names.push_back(token_->kind == Token::Number ? memberName(token_->number) : token_->text);
        token_++;
        expect(":");
        node->kids.push_back(assignment());
    });
    return node;
}

// %Name(values; immediates)
NodePtr Parser::intrinsic() {
    if (token_->kind != Token::Name) unexpected("the name of an action");
    NodePtr node = leaf(Kind::Intrinsic);
    expect("(");
    // Values go to kids and, behind the semicolon, immediates to their own list: `%Name(a, b; 1)`
    // has two values and one immediate, `%Name(; 1)` no values.
    bool hasImmediates = accept(";");
    while (!hasImmediates && !token_->is(")")) {
        node->kids.push_back(assignment());
        hasImmediates = accept(";");
        if (!hasImmediates && !token_->is(")")) expect(",");
    }
    if (hasImmediates) {
        list(")", [&] { node->immediates.push_back(assignment()); });
    } else {
        expect(")");
    }
    return node;
}

NodePtr Parser::coreClass(const std::string& name) {
    NodePtr node = make(Kind::Name, name);
    node->qualifier = make(Kind::Name, "public");
    return node;
}

// A literal stands for `new XML(its pieces, joined)`.
NodePtr Parser::xml() {
    NodePtr node = make(Kind::New, "", coreClass(token_->text));
    token_++;
    // The chain begins with a String node even if the literal starts with a value.
    NodePtr text = token_->kind == Token::String ? leaf(Kind::String) : make(Kind::String);
    while (token_->kind != Token::XmlEnd) {
        const bool isValue = token_->kind == Token::XmlValue;
        NodePtr piece = leaf(isValue ? Kind::Intrinsic : Kind::String);
        // The token of the value names the intrinsic that is applied to the expression in braces.
        if (isValue) {
            piece->kids.push_back(expression());
            expect("}");
        }
        text = make(Kind::Binary, "+", std::move(text), std::move(piece));
    }
    token_++;
    node->kids.push_back(std::move(text));
    return node;
}

}  // namespace odc
