// Functions, and what only OD3 has: packages, classes, namespaces, attributes and types.
#include <algorithm>

#include "odc/global_functions.h"
#include "odc/parser.h"

namespace odc {
namespace {

constexpr std::string_view kDefining[] = {"var", "const", "function", "class", "interface"};
constexpr std::pair<std::string_view, bool Attributes::*> kFlags[] = {{"static", &Attributes::isStatic},
                                                                      {"final", &Attributes::isFinal},
                                                                      {"override", &Attributes::isOverride},
                                                                      {"dynamic", &Attributes::isDynamic},
                                                                      {"native", &Attributes::isNative}};

// The word namespace counts only with a name behind it on the same line, so `namespace = 1`
// remains an ordinary expression. The words of kDefining need no such look ahead.
bool beginsDefinition(const Token& token, const Token& next) {
    if (token.isWord("namespace")) return next.kind == Token::Name && next.line == token.line;
    return token.kind == Token::Name && std::ranges::count(kDefining, token.text);
}

}  // namespace

// Behind the word "function".
NodePtr Parser::function() {
    NodePtr node = make(Kind::Function);
    if (token_->kind == Token::Name) node->text = od3_ ? (token_++)->text : name();
    // While the parameters and the body are read, function_ holds this function's line, which
    // attributes() uses to refuse attributes there. The outer value comes back afterwards, so
    // nested functions work.
    const int outer = std::exchange(function_, token_->line);
    // Saved before the parameters and restored after the body, so that a change made in between
    // ends with this function. primary() reads it to decide whether undefined is a constant.
    const bool wasVariable = undefinedIsVariable_;
    expect("(");
    list(")", [&] { parameter(node.get()); });
    node->type = optionalType();
    // In OD3 a function may stop after its head. Otherwise hasBody is true even without a brace,
    // and body() then reports the missing one.
    node->hasBody = !od3_ || token_->is("{");
    if (node->hasBody) body(node.get(), true);
    function_ = outer;
    undefinedIsVariable_ = wasVariable;
    return node;
}

// In OD3 names, types and immediates run in parallel, with null for what is left out: `a, b:int =
// 3` gives names a and b, types null and int, immediates null and 3. Otherwise types and
// immediates stay empty. The check at the top refuses a parameter behind the rest one.
void Parser::parameter(Node* function) {
    if (function->hasRest) unexpected("')'");
    function->hasRest = accept("...");
    function->names.push_back(name());
    if (!od3_) return;
    function->types.push_back(optionalType());
    function->immediates.push_back(accept("=") ? assignment() : nullptr);
}

// Behind the word "function". The function exists before the first statement of the code around it runs.
NodePtr Parser::declaration(Attributes attributes) {
    NodePtr node = make(Kind::Declare);
    node->attributes = std::move(attributes);
    // A name has to follow for get or set to mark an accessor: `function get size()` is the getter
    // of size, while `function get()` is a function called get.
    if (od3_ && (token_->isWord("get") || token_->isWord("set")) && ahead(1).kind == Token::Name)
        node->text = (token_++)->text;
    node->kids.push_back(function());
    const std::string& name = node->kids[0]->text;
    if (name.empty()) throw Error(node->line, "this function needs a name");
    if (!od3_ && isActionName(name))
        throw Error(node->line, name + " is an action, and no name for a function");
    if (!node->kids[0]->hasBody) endStatement();
    // The node goes to the nearest body(), which puts it before the statements, even if the
    // function stands in an inner block. The empty Block returned takes its place among the
    // statements.
    declarations_.push_back(std::move(node));
    return make(Kind::Block);
}

// Null when none stands here.
NodePtr Parser::directive() {
    // Nothing is consumed before a directive is recognised, so on null statement() can go on with
    // the same token. The words use and default need their second word to count, as `default:`
    // also begins a clause of a switch.
    NodePtr node;
    if (token_->isWord("package")) {
        node = leaf(Kind::Package);
        node->text = token_->is("{") ? "" : dottedName();
        body(node.get(), true);
        return node;
    }
    if (token_->isWord("import")) {
        node = leaf(Kind::Import);
        node->text = dottedName();
    } else if (token_->isWord("use") && ahead(1).isWord("namespace")) {
        token_ += 2;
        node = make(Kind::Use, name());
    } else if (token_->isWord("default") && ahead(1).isWord("xml")) {
        token_ += 2;
        expect("namespace");
        expect("=");
        node = make(Kind::Expression, "", make(Kind::Intrinsic, "dxnslate", assignment()));
    } else {
        return nullptr;
    }
    endStatement();
    return node;
}

// In tokens; 0 when no metadata begins there.
size_t Parser::metadataLength(size_t from) const {
    // For `[Embed(source="a")]` the scan begins at the parenthesis, token 2, finds its end at 6
    // and the bracket at 7, and returns 8. `[a, b]` gives 0 and stays an array. Parentheses inside
    // the metadata are not paired: the first closing one ends the scan.
    if (!ahead(from).is("[") || ahead(from + 1).kind != Token::Name) return 0;
    size_t end = from + 2;
    if (ahead(end).is("(")) {
        while (!ahead(end).is(")") && ahead(end).kind != Token::End) end++;
        end++;
    }
    return ahead(end).is("]") ? end + 1 - from : 0;
}

// Looks ahead without consuming. Metadata is skipped, then names are passed over until a defining
// word comes, so `public static var x` succeeds at the third token. Each name must share its line
// with the token after it; a lone `foo` above a line with `var x` is therefore a statement of its
// own.
bool Parser::definitionFollows() const {
    size_t at = 0;
    while (const size_t length = metadataLength(at)) at += length;
    for (; !beginsDefinition(ahead(at), ahead(at + 1)); at++)
        if (!isName(ahead(at)) || ahead(at + 1).line != ahead(at).line) return false;
    return true;
}

// Needs definitionFollows() to have said yes: the loop stops at nothing but a defining word and
// has no check for the end of the script.
Attributes Parser::attributes() {
    Attributes result;
    while (accept("[")) result.metadata.push_back(metadata());
    for (; !beginsDefinition(*token_, ahead(1)); token_++) {
        if (function_) misplaced(token_->text, "function", function_);
        const auto flag =
            std::ranges::find_if(kFlags, [this](const auto& f) { return f.first == token_->text; });
        if (flag != std::end(kFlags)) {
            result.*flag->second = true;
        } else if (result.access.empty()) {
            result.access = token_->text;
        } else {
            throw Error(token_->line,
                        "a definition has one namespace: " + result.access + " or " + token_->text);
        }
    }
    return result;
}

Metadata Parser::metadata() {
    Metadata result{(token_++)->text, {}};
    if (accept("(")) {
        list(")", [&] {
            auto& [key, value] = result.items.emplace_back();
            // An item without `=` keeps an empty key.
            if (ahead(1).is("=")) {
                key = token_->text;
                token_ += 2;
            }
            if (token_->kind == Token::Sign) unexpected("a text");
            value = (token_++)->text;
        });
    }
    expect("]");
    return result;
}

NodePtr Parser::definition() {
    Attributes before = attributes();
    // The attributes go along here because declaration() returns a placeholder; setting them on
    // that node, as is done below for the other definitions, would lose them.
    if (accept("function")) return declaration(std::move(before));
    NodePtr node;
    if (token_->isWord("class") || token_->isWord("interface")) {
        node = classDefinition();
    } else if (accept("namespace")) {
        node = make(Kind::Namespace, name());
        if (accept("=")) {
            if (token_->kind != Token::String) unexpected("the text of a URI");
            node->names.push_back((token_++)->text);
        }
        endStatement();
    } else {
        node = variables();
        endStatement();
    }
    node->attributes = std::move(before);
    return node;
}

NodePtr Parser::classDefinition() {
    // class_ is the line of the class being read, 0 outside one. As classes do not nest, resetting
    // it to 0 after the body is enough.
    if (class_) misplaced("a class", "class", class_);
    const bool isClass = token_->isWord("class");
    NodePtr node = leaf(isClass ? Kind::Class : Kind::Interface);
    node->text = name();
    if (isClass && accept("extends")) {
        node->type = type();
        // type() returns null for `*`, hence the test before its kind is read.
        if (node->type && node->type->kind == Kind::ApplyType)
            throw Error(node->line, "a Vector cannot be extended");
    }
    // A class has one base, in type, and its interfaces in types. An interface has no base in
    // type; what it extends goes to types.
    if (accept(isClass ? "implements" : "extends")) {
        do node->types.push_back(type());
        while (accept(","));
    }
    class_ = node->line;
    body(node.get(), true);
    class_ = 0;
    return node;
}

std::string Parser::dottedName() {
    std::string text = name();
    while (accept(".")) text += "." + (accept("*") ? "*" : name());
    return text;
}

NodePtr Parser::type() {
    // In `var x:*=1` the star arrives as part of the sign `*=`, so only the start of the sign is
    // taken and the rest is left for the initial value. Null means untyped, the same as no type at
    // all.
    if (acceptStartOfSign('*')) return nullptr;
    if (token_->isWord("void")) return leaf(Kind::Name);
    NodePtr node = make(Kind::Name);
    node->text = dottedName();
    return accept(".<") ? typeParameter(std::move(node)) : std::move(node);
}

// Behind ".<".
NodePtr Parser::typeParameter(NodePtr generic) {
    NodePtr node = make(Kind::ApplyType, "", std::move(generic));
    node->type = type();
    // `Vector.<Vector.<int>>` ends in the sign `>>`: the inner call takes its first half and the
    // outer call the second.
    if (!acceptStartOfSign('>')) unexpected("'>'");
    return node;
}

NodePtr Parser::optionalType() {
    return od3_ && accept(":") ? type() : nullptr;
}

}  // namespace odc
