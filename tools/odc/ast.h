#pragma once

#include <memory>
#include <string>
#include <vector>

namespace odc {

// One kind of node serves the whole tree; this table says what its fields hold. An expression in parentheses
// stands for itself. A kid marked ? may be null.
enum class NodeKind {
    // expressions
    Number,       // number
    String,       // text
    Constant,     // text: true, false, null, undefined
    Name,         // text, also "this", "super" and "arguments"
    Array,        // kids: elements
    Object,       // names and kids: members
    Function,     // text: name; names: parameters; kids: statements, the functions it declares first
    Member,       // kids: object; text: member name
    Index,        // kids: object, member name
    Call,         // kids: function, arguments
    New,          // kids: class, arguments
    Unary,        // text: operator; kids: operand
    Binary,       // text: operator, also && and ||; kids: left, right
    Conditional,  // kids: condition, first, second
    Assign,       // text: the operator before "=" or empty; kids: target, value
    Step,         // text: "++x", "x++", "--x" or "x--"; kids: target
    Intrinsic,    // text: name; kids: values; immediates: what is written behind the code

    // statements
    Expression,  // kids: expression
    Declare,     // kids: a Function with a name
    Var,         // names; kids: a value? for each
    Block,       // kids: statements
    If,          // kids: condition, statement, else?
    While,       // kids: condition, statement
    DoWhile,     // kids: condition, statement
    For,         // kids: first?, condition?, step?, statement
    ForIn,       // kids: Var or target, object, statement
    Switch,      // kids: value, Case...
    Case,        // kids: value? (none: default), statements
    Break,
    Continue,
    Return,  // kids: value?
    Throw,   // kids: value
    Try,     // text: name of the caught value; kids: block, catch?, finally?
    With,    // kids: object, statement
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
};

}  // namespace odc
