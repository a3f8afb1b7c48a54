#pragma once

#include <memory>
#include <string>
#include <vector>

namespace odc {

// One kind of node serves the whole tree; this table says what its fields hold. An expression in parentheses
// stands for itself. A kid marked ? may be null. A type is a Name, with its package in the text, or an
// ApplyType; null is "*".
enum class NodeKind {
    // expressions
    Number,       // number
    String,       // text
    Constant,     // text: true, false, null, undefined
    Name,         // text, also "this", "super" and "arguments"; or kids: the expression that gives the name
    Array,        // kids: elements
    Object,       // names and kids: members
    Function,     // text: name; names, types and immediates: parameters with their defaults?; type: result;
                  // kids: statements, the functions it declares first
    Member,       // kids: object; text: member name
    Index,        // kids: object, member name
    Call,         // kids: function, arguments
    New,          // kids: class, arguments
    Unary,        // text: operator; kids: operand
    Binary,       // text: operator, also &&, || and the comma; kids: left, right
    Conditional,  // kids: condition, first, second
    Assign,       // text: the operator before "=" or empty; kids: target, value
    Step,         // text: "++x", "x++", "--x" or "x--"; kids: target
    Intrinsic,    // text: name; kids: values; immediates: what is written behind the code
    Action,       // kids: an Intrinsic that stands for a function; see hasValue

    // expressions of OD3
    Descendants,  // like Member or Index
    Filter,       // kids: object, condition
    ApplyType,    // kids: Vector; type: its parameter
    Vector,       // type: an ApplyType; kids: elements

    // statements
    Expression,  // kids: expression
    Declare,     // kids: a Function with a name; text: "get", "set" or empty
    Var,         // text: "var" or "const"; names, types; kids: a value? for each
    Block,       // kids: statements
    If,          // kids: condition, statement, else?
    While,       // kids: condition, statement
    DoWhile,     // kids: condition, statement
    For,         // kids: first?, condition?, step?, statement
    ForIn,       // text: "each" or empty; kids: Var or target, object, statement
    Switch,      // kids: value, Case...
    Case,        // kids: value? (none: default), statements
    Break,       // text: label or empty
    Continue,    // text: label or empty
    Return,      // kids: value?
    Throw,       // kids: value
    Try,         // kids: block, finally?, Catch...
    Catch,       // text and type: of the caught value; kids: block
    With,        // kids: object, statement

    // statements of OD3
    Labeled,    // text: label; kids: statement
    Package,    // text: name; kids: like those of a Function
    Import,     // text: "package.Name" or "package.*"
    Use,        // text: namespace
    Namespace,  // text: name; names: its URI, when it has one
    Class,      // text: name; type: base; types: interfaces; kids: like those of a Function
    Interface,  // the same without a base
};

// [Name(key="value", "value")]
struct Metadata {
    std::string name;
    std::vector<std::pair<std::string, std::string>> items;

    std::string value(std::string_view key) const {
        for (const auto& item : items)
            if (item.first == key) return item.second;
        return "";
    }
};

// What stands before a definition.
struct Attributes {
    std::string access;  // "public", "private", "protected", "internal", the name of a namespace, or empty
    bool isStatic = false, isFinal = false, isOverride = false, isDynamic = false, isNative = false;
    std::vector<Metadata> metadata;

    const Metadata* find(std::string_view name) const {
        for (const Metadata& entry : metadata)
            if (entry.name == name) return &entry;
        return nullptr;
    }
};

struct Node;
using NodePtr = std::unique_ptr<Node>;

struct Node {
    NodeKind kind;
    int line = 0;
    std::string text;
    double number = 0;
    std::vector<std::string> names;
    std::vector<NodePtr> kids;
    std::vector<NodePtr> immediates;

    bool hasValue = false;  // of an Action: its Intrinsic leaves one

    // OD3 only
    NodePtr type;
    std::vector<NodePtr> types;
    NodePtr qualifier;         // of a Name, Member, Index or Descendants: what stands before "::"
    bool isAttribute = false;  // of the same: "@"
    bool hasRest = false;      // of a Function: the last parameter is "...name"
    bool hasBody = true;       // of a Function
    Attributes attributes;     // of a Declare, Var, Namespace, Class or Interface
};

template <class... Kids>
NodePtr makeNode(NodeKind kind, int line, std::string text = "", Kids... kids) {
    NodePtr node = std::make_unique<Node>();
    node->kind = kind;
    node->line = line;
    node->text = std::move(text);
    (node->kids.push_back(std::move(kids)), ...);
    return node;
}

}  // namespace odc
