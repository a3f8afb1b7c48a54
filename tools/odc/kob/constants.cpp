// Expressions that are worked out by the tool: start values of slots, defaults of parameters, labels of a
// switch.
#include <cfloat>
#include <cmath>

#include "odc/kob/numbers.h"
#include "odc/kob/program.h"
#include "odc/kob/tree.h"

namespace odc::kob {
namespace {

using Kind = NodeKind;

constexpr int kDeepestDefinition = 64;  // ends constants that are defined by each other

constexpr std::pair<std::string_view, double> kCoreConstants[] = {{"NaN", NAN},
                                                                  {"Infinity", INFINITY},
                                                                  {"Number.NaN", NAN},
                                                                  {"Number.POSITIVE_INFINITY", INFINITY},
                                                                  {"Number.NEGATIVE_INFINITY", -INFINITY},
                                                                  {"Number.MAX_VALUE", DBL_MAX},
                                                                  {"Number.MIN_VALUE", DBL_TRUE_MIN},
                                                                  {"int.MAX_VALUE", INT32_MAX},
                                                                  {"int.MIN_VALUE", INT32_MIN},
                                                                  {"uint.MAX_VALUE", UINT32_MAX},
                                                                  {"uint.MIN_VALUE", 0}};

// Any NaN becomes the one NAN, so its bits do not depend on the arithmetic that produced it.
Constant number(double value) {
    return {Constant::kNumber, std::isnan(value) ? NAN : value};
}

std::optional<Constant> literal(const std::string& word) {
    if (word == "true" || word == "false") return Constant{Constant::kBoolean, double(word == "true")};
    // A word other than the three named ones counts as undefined.
    return Constant{word == "null" ? Constant::kNull : Constant::kUndefined};
}

std::optional<Constant> unary(const std::string& op, const Constant& a) {
    // The operand is known to be constant by now, so leaving it out loses no effect.
    if (op == "void") return Constant{Constant::kUndefined};
    if (a.kind != Constant::kNumber) return {};
    if (op == "+" || op == "-") return number(op == "+" ? a.number : -a.number);
    if (op == "~") return number(~toInt(a.number));
    return {};
}

std::optional<Constant> binary(const std::string& op, const Constant& a, const Constant& b) {
    // Strings join only with strings; "a" + 1 gives no constant.
    if (op == "+" && a.kind == Constant::kString && b.kind == Constant::kString)
        return Constant{Constant::kString, 0, a.text + b.text};
    if (a.kind != Constant::kNumber || b.kind != Constant::kNumber) return {};
    const double x = a.number, y = b.number;
    const int32_t i = toInt(x), j = toInt(y);
    // All results are worked out before one is picked, so each must be defined for every pair of
    // numbers. Hence the masks: 1 << 33 becomes 1 << 1 = 2, and -1 >>> 28 shifts as unsigned and
    // gives 15.
    const std::pair<std::string_view, double> results[] = {{"+", x + y},
                                                           {"-", x - y},
                                                           {"*", x * y},
                                                           {"/", x / y},
                                                           {"%", std::fmod(x, y)},
                                                           {"&", i & j},
                                                           {"|", i | j},
                                                           {"^", i ^ j},
                                                           {"<<", i << (j & 31)},
                                                           {">>", i >> (j & 31)},
                                                           {">>>", uint32_t(i) >> (j & 31)}};
    for (const auto& [text, result] : results)
        if (text == op) return number(result);
    return {};
}

std::optional<Constant> coreConstant(const Node& node) {
    // `int.MAX_VALUE` is a Member of the plain name `int`; the two are joined with a dot to match
    // the table.
    const bool isMember = node.kind == Kind::Member && isPlainName(*node.kids[0]);
    if (!isMember && !isPlainName(node)) return {};
    const std::string name = isMember ? node.kids[0]->text + "." + node.text : node.text;
    for (const auto& [text, value] : kCoreConstants)
        if (text == name) return number(value);
    return {};
}

// As a variable of the type would hold it.
std::optional<Constant> convert(const Constant& value, const Type& type) {
    if (type.kind == Type::kAny) return value;
    if (value.kind == Constant::kUndefined || value.kind == Constant::kNull) {
        // Numbers and Booleans cannot hold null or undefined; a variable of another type than "*"
        // turns undefined into null.
        if (type.isNumeric() || type.kind == Type::kBoolean) return {};
        return Constant{Constant::kNull};
    }
    if (type.kind == Type::kObject) return value;
    // For a uint, -1 passes through int32_t and becomes 4294967295.
    if (value.kind == Constant::kNumber && type.isWhole())
        return number(type.kind == Type::kInt ? double(toInt(value.number)) : uint32_t(toInt(value.number)));
    const Type::Kind own = value.kind == Constant::kNumber    ? Type::kNumber
                           : value.kind == Constant::kBoolean ? Type::kBoolean
                                                              : Type::kString;
    // Kinds are not turned into each other: `true` for a Number or 1 for a String gives nothing.
    return type.kind == own ? std::optional(value) : std::nullopt;
}

}  // namespace

// Resolves `a` or `A.b`, where A must be found as a class, to its definition. Variables, and
// constants without a value, give null, since there is nothing to work out.
const Definition* Program::namedConstant(const Node& node, const Scope& scope) {
    const Definition* found = nullptr;
    if (isPlainName(node)) {
        found = find(node.text, scope);
    } else if (node.kind == Kind::Member && !node.qualifier && isPlainName(*node.kids[0])) {
        const Definition* const owner = find(node.kids[0]->text, scope);
        if (owner && owner->defined) found = findMember(*owner->defined, node.text, true, scope);
    }
    return found && found->kind == Definition::kConstant && found->value ? found : nullptr;
}

// Works a tree out from its leaves and gives nothing as soon as one part is not constant. `depth`
// grows only when a name is followed to its definition, not with nested operators.
std::optional<Constant> Program::constantOf(const Node& node, const Scope& scope, int depth) {
    if (node.kind == Kind::Number) return number(node.number);
    if (node.kind == Kind::String) return Constant{Constant::kString, 0, node.text};
    if (node.kind == Kind::Constant) return literal(node.text);
    if (node.kind == Kind::Unary || node.kind == Kind::Binary) {
        const auto first = constantOf(*node.kids[0], scope, depth);
        // Stopping at a failed first operand also keeps `A = A + A` to one chain of 64 steps,
        // where trying both sides would double the work at each.
        if (!first || node.kind == Kind::Unary) return first ? unary(node.text, *first) : std::nullopt;
        const auto second = constantOf(*node.kids[1], scope, depth);
        return second ? binary(node.text, *first, *second) : std::nullopt;
    }
    // Core names come first, so a definition called `NaN` is not consulted here.
    if (const auto value = coreConstant(node)) return value;
    const Definition* const named = depth < kDeepestDefinition ? namedConstant(node, scope) : nullptr;
    // Names in the value are looked up where the constant is defined, not where it is used.
    const auto value = named ? constantOf(*named->value, *named->scope, depth + 1) : std::nullopt;
    // The reader gets what the constant holds: with `N: uint = -1`, N + 1 is 4294967296.
    return value ? convert(*value, named->type) : std::nullopt;
}

std::optional<StoredValue> Program::store(const Constant& given, const Type& type) {
    const auto value = convert(given, type);
    if (!value) return {};
    // These kinds need no entry in the pool, so the number of the kind serves as index.
    const auto itself = [](ConstantKind kind) {
        return StoredValue{uint32_t(kind), kind};
    };  // any index but 0
    switch (value->kind) {
        case Constant::kUndefined:
            return StoredValue{};
        case Constant::kNull:
            return itself(ConstantKind::kNull);
        case Constant::kBoolean:
            return itself(value->number != 0 ? ConstantKind::kTrue : ConstantKind::kFalse);
        case Constant::kString:
            return StoredValue{pool.string(value->text), ConstantKind::kUtf8};
        case Constant::kNumber:
            break;
    }
    // The value picks the pool, whatever the type: 5 goes to the integers, 3000000000 to the
    // unsigned ones and 0.5 to the doubles.
    if (isInt(value->number)) return StoredValue{pool.integer(int32_t(value->number)), ConstantKind::kInt};
    if (isUint(value->number))
        return StoredValue{pool.unsignedInteger(uint32_t(value->number)), ConstantKind::kUint};
    return StoredValue{pool.number(value->number), ConstantKind::kDouble};
}

// An empty optional says that the trait cannot carry the value, because it is not constant, does
// not suit the type or is -0. A StoredValue{} says that there is none to carry.
std::optional<StoredValue> Program::startValue(const Definition& definition) {
    if (!definition.value) return StoredValue{};
    const auto value = constantOf(*definition.value, *definition.scope);
    // The machine leaves a slot as it is for any zero.
    if (!value || (value->number == 0 && std::signbit(value->number))) return {};
    return store(*value, definition.type);
}

}  // namespace odc::kob
