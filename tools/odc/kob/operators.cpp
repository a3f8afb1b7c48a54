// Operators, conditions, and the types that expressions are expected to have.
#include <algorithm>

#include "odc/kob/method_writer.h"
#include "odc/kob/numbers.h"

namespace odc::kob {
namespace {

// Emits stack code for operators and conditions, and predicts from the tree what type an
// expression will have. Operands come from value() or, for the left side in operate() and
// logical(), from a Producer, so that assignments with an operator can share the code of binary
// expressions. The wanted type travels down, and the type left on the stack comes back as the
// result. Where a 32-bit result is wanted, isExactOnInts() and staysWhole() decide whether integer
// instructions may replace those on doubles. Conditions go through branchIf(), which avoids making
// a Boolean where it can.
constexpr Op kNone = Op::kNop;

struct Operator {
    std::string_view text;
    Op op;
    Type::Kind result;
    Type::Kind operands = Type::kAny;
    Op onInts = kNone;                    // gives the low 32 bits of the result
    Op ifHolds = kNone, ifFails = kNone;  // as a branch
    bool isNegated = false;
};

// The value form of != and !== is the opposite test followed by kNot. As branches they need no
// kNot, since the two jumps are simply swapped.
constexpr Operator comparison(std::string_view text, Op op, Op ifHolds, Op ifFails, bool isNegated = false) {
    return {text, op, Type::kBoolean, Type::kAny, kNone, ifHolds, ifFails, isNegated};
}

constexpr Operator kOperators[] = {
    {"+", Op::kAdd, Type::kAny, Type::kAny, Op::kAddI},
    {"-", Op::kSubtract, Type::kNumber, Type::kAny, Op::kSubtractI},
    {"*", Op::kMultiply, Type::kNumber, Type::kAny, Op::kMultiplyI},
    {"/", Op::kDivide, Type::kNumber},
    {"%", Op::kModulo, Type::kNumber},
    {"&", Op::kBitAnd, Type::kInt, Type::kInt},
    {"|", Op::kBitOr, Type::kInt, Type::kInt},
    {"^", Op::kBitXor, Type::kInt, Type::kInt},
    {"<<", Op::kLShift, Type::kInt, Type::kInt},
    {">>", Op::kRShift, Type::kInt, Type::kInt},
    {">>>", Op::kURShift, Type::kUint, Type::kInt},
    {"in", Op::kIn, Type::kBoolean},
    {"instanceof", Op::kInstanceOf, Type::kBoolean},
    {"is", Op::kIsTypeLate, Type::kBoolean},
    {"as", Op::kAsTypeLate, Type::kAny},
    comparison("==", Op::kEquals, Op::kIfEq, Op::kIfNe),
    comparison("!=", Op::kEquals, Op::kIfNe, Op::kIfEq, true),
    comparison("===", Op::kStrictEquals, Op::kIfStrictEq, Op::kIfStrictNe),
    comparison("!==", Op::kStrictEquals, Op::kIfStrictNe, Op::kIfStrictEq, true),
    comparison("<", Op::kLessThan, Op::kIfLt, Op::kIfNlt),
    comparison("<=", Op::kLessEquals, Op::kIfLe, Op::kIfNle),
    comparison(">", Op::kGreaterThan, Op::kIfGt, Op::kIfNgt),
    comparison(">=", Op::kGreaterEquals, Op::kIfGe, Op::kIfNge),
};

// Null for the comma, && and ||.
const Operator* findOperator(const Node& node) {
    const auto found = std::ranges::find(kOperators, node.text, &Operator::text);
    return found == std::end(kOperators) ? nullptr : found;
}

bool isLogical(const Node& node) {
    return node.text == "&&" || node.text == "||";
}

// A 32-bit number times this, and sums of such products, are exact as doubles.
bool isSmallFactor(const Node& node) {
    // The largest product has a size of 2^32 * 2^16 = 2^48, well inside the 2^53 up to which
    // doubles hold whole numbers exactly.
    return node.kind == NodeKind::Number && isInt(node.number) && std::abs(node.number) <= 0x10000;
}

// What holds a value of either type unchanged.
Type join(const Type& a, const Type& b) {
    if (a == b && a.isPrimitive()) return a;
    return {a.isNumeric() && b.isNumeric() ? Type::kNumber : Type::kAny};
}

}  // namespace

Type MethodWriter::unary(const Node& node, const Type& wanted) {
    const Node& operand = *node.kids[0];
    const auto apply = [&](Op op, Type::Kind result, Type::Kind as = Type::kAny) {
        value(operand, {as});
        code_.emit(op);
        return Type{result};
    };
    if (node.text == "!") return apply(Op::kNot, Type::kBoolean);
    if (node.text == "~") return apply(Op::kBitNot, Type::kInt, Type::kInt);
    if (node.text == "+") return apply(Op::kConvertD, Type::kNumber);
    if (node.text == "delete") return remove(operand);
    if (node.text == "-") {
        // Integer negation may wrap, which keeps the low 32 bits that a whole wanted type asks
        // for. Otherwise a double is needed: -x is -0 for x = 0 and 2147483648 for x =
        // -2147483648.
        return wanted.isWhole() && staysWhole(operand) ? apply(Op::kNegateI, Type::kInt, Type::kInt)
                                                       : apply(Op::kNegate, Type::kNumber);
    }
    if (node.text == "void") {
        effect(operand);
        return literal("undefined");
    }
    if (!isPlainName(operand) || operand.text == "this" || meaningOf(operand.text).variable)
        return apply(Op::kTypeOf, Type::kString);
    const Reference name = reference(operand);  // typeof of a name that nobody has is no error
    pushHolder(name, Op::kFindProperty);
    load(name);
    code_.emit(Op::kTypeOf);
    return {Type::kString};
}

Type MethodWriter::binary(const Node& node, const Type& wanted) {
    if (node.text != ",")
        return operate(node, wanted, [&](const Type& as) { return value(*node.kids[0], as); });
    effect(*node.kids[0]);
    return value(*node.kids[1], wanted);
}

// Of a Binary, or of an Assign with an operator.
Type MethodWriter::operate(const Node& node, const Type& wanted, const Producer& left) {
    // Must come first: findOperator() has no row for && and ||, and the next line dereferences its
    // result.
    if (isLogical(node)) return logical(node, left);
    const Operator& op = *findOperator(node);
    // In (a + b) & 255 with int a and b, the & asks its sides for kInt. The + then has a whole
    // wanted type and two sides that stay whole, so kAddI is emitted in place of kAdd.
    const bool wraps = wanted.isWhole() && op.onInts != kNone && isExactOnInts(node);
    const Type as{wraps ? Type::kInt : op.operands};
    const Type first = left(as), second = value(*node.kids[1], as);
    code_.emit(wraps ? op.onInts : op.op);
    if (op.isNegated) code_.emit(Op::kNot);
    if (wraps) return {Type::kInt};
    return {op.op == Op::kAdd && first.isNumeric() && second.isNumeric() ? Type::kNumber : op.result};
}

// Whether 32-bit arithmetic gives the low bits of what doubles give.
bool MethodWriter::isExactOnInts(const Node& operation) {
    const Node &left = *operation.kids[0], &right = *operation.kids[1];
    if (operation.text == "+" || operation.text == "-") return staysWhole(left) && staysWhole(right);
    // One factor must be a small literal, because a product of two full ints can pass 2^53, where
    // a double drops low bits that integer arithmetic keeps. The other must be whole by its type
    // and not merely by staysWhole(), or (a * 65535) * 65535 would pass the test too.
    return operation.text == "*" && ((isSmallFactor(right) && expectedType(left).isWhole()) ||
                                     (isSmallFactor(left) && expectedType(right).isWhole()));
}

// Broader than expectedType(): for int a and b, a + b is a Number there, yet whole here, even when
// the sum leaves the 32-bit range.
bool MethodWriter::staysWhole(const Node& node) {
    if (node.kind == Kind::Unary && node.text == "-") return staysWhole(*node.kids[0]);
    return (node.kind == Kind::Binary && isExactOnInts(node)) || expectedType(node).isWhole();
}

Type MethodWriter::logical(const Node& node, const Producer& left) {
    const Type type = expectedResult(node);
    const Label end = code_.newLabel();
    // Both sides are brought to one type, because the two paths that meet at `end` must leave the
    // same kind of value.
    convert(left(type), type);
    // The branch uses up the copy. In a && b with a = 0 the jump is taken and the original 0 is
    // the result; otherwise kPop removes it before the right side is computed.
    code_.emit(Op::kDup);
    code_.branch(node.text == "&&" ? Op::kIfFalse : Op::kIfTrue, end);
    code_.emit(Op::kPop);
    valueAs(*node.kids[1], type);
    code_.bind(end);
    return type;
}

Type MethodWriter::conditional(const Node& node, const Type& wanted) {
    // kAny and kVoid say nothing useful about the two values, so their common type is taken: c ? 1
    // : 2.5 makes both a Number.
    const Type type = wanted.kind == Type::kAny || wanted.kind == Type::kVoid ? expectedType(node) : wanted;
    const Label otherwise = code_.newLabel(), end = code_.newLabel();
    branchIf(false, *node.kids[0], otherwise);
    valueAs(*node.kids[1], type);
    code_.branch(Op::kJump, end);
    code_.bind(otherwise);
    valueAs(*node.kids[2], type);
    code_.bind(end);
    return type;
}

// Jumps to `to` when the truth of the condition equals `holds`, else runs on into the code that
// follows.
void MethodWriter::branchIf(bool holds, const Node& condition, Label to) {
    const bool isBinary = condition.kind == Kind::Binary;
    const Operator* const op = isBinary ? findOperator(condition) : nullptr;
    if (condition.kind == Kind::Unary && condition.text == "!") {
        branchIf(!holds, *condition.kids[0], to);
    } else if (condition.kind == Kind::Constant) {
        if ((condition.text == "true") == holds) code_.branch(Op::kJump, to);
    } else if (isBinary && isLogical(condition)) {
        const bool decides = condition.text == "||";  // what makes the right side needless
        const Label end = code_.newLabel();
        // For a || b with `holds` false, a true left side jumps to `end`, past the right side, and
        // a false right side jumps to `to`. For a && b with `holds` false, either side being false
        // jumps to `to`.
        branchIf(decides, *condition.kids[0], decides == holds ? to : end);
        branchIf(holds, *condition.kids[1], to);
        code_.bind(end);
    } else if (op && op->ifHolds != kNone) {
        value(*condition.kids[0]);
        value(*condition.kids[1]);
        // ifFails is not the opposite comparison: with NaN both a < b and a >= b are false, so
        // leaving when < fails takes kIfNlt, where kIfGe would not jump.
        code_.branch(holds ? op->ifHolds : op->ifFails, to);
    } else {
        value(condition);
        code_.branch(holds ? Op::kIfTrue : Op::kIfFalse, to);
    }
}

Type MethodWriter::expectedType(const Node& node) {
    switch (node.kind) {
        case Kind::Number:
            return {isInt(node.number) ? Type::kInt : isUint(node.number) ? Type::kUint : Type::kNumber};
        case Kind::String:
            return {Type::kString};
        case Kind::Constant:
            return {node.text == "true" || node.text == "false" ? Type::kBoolean : Type::kAny};
        case Kind::Name:
        case Kind::Member:
        case Kind::Index:
            return expectedPropertyType(node);
        case Kind::Call:
        case Kind::New:
            return expectedCallType(node);
        case Kind::Unary:
            return {node.text == "~"                            ? Type::kInt
                    : node.text == "-" || node.text == "+"      ? Type::kNumber
                    : node.text == "!" || node.text == "delete" ? Type::kBoolean
                                                                : Type::kAny};
        case Kind::Binary:
            return expectedResult(node);
        case Kind::Conditional:
            return join(expectedType(*node.kids[1]), expectedType(*node.kids[2]));
        case Kind::Step: {
            const Type type = expectedType(*node.kids[0]);
            return type.isWhole() ? type : Type{Type::kNumber};
        }
        default:
            return {};
    }
}

Type MethodWriter::expectedResult(const Node& operation) {
    if (operation.text == ",") return expectedType(*operation.kids[1]);
    if (!isLogical(operation) && operation.text != "+") return {findOperator(operation)->result};
    const Type both = join(expectedType(*operation.kids[0]), expectedType(*operation.kids[1]));
    if (isLogical(operation)) return both;
    return {both.isNumeric() ? Type::kNumber : Type::kAny};
}

Type MethodWriter::expectedCallType(const Node& node) {
    const Node& callee = *node.kids[0];
    const Definition* const known = definitionOf(callee);
    if (known && known->kind == Definition::kMethod && node.kind == Kind::Call) return known->type;
    if (known && known->defined && node.kind == Kind::New) return program_.typeOf(*known->defined);
    for (const char* conversion : {"int", "uint", "Number", "Boolean"}) {
        if (!isPlainName(callee, conversion)) continue;
        const Meaning meaning = meaningOf(conversion);
        // int(x) has the type int only if the name still means the core class: no variable hides
        // it, its meaning is certain, and a definition found for it in these sources is a class.
        if (!meaning.variable && !meaning.isUncertain && (!known || known->defined))
            return program_.coreType(conversion);
    }
    return {};
}

}  // namespace odc::kob
