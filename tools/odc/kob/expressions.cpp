// Values: literals, functions, calls.
#include "odc/kob/method_writer.h"
#include "odc/kob/numbers.h"

namespace odc::kob {

// Writes code that leaves the value on the stack, and returns the type that is certain for it.
// `wanted` is a hint for choosing the form, not a promise: the result may have another type, and
// convert can then bring it to the wanted one.
Type MethodWriter::value(const Node& node, const Type& wanted) {
    switch (node.kind) {
        case Kind::Number:
            return number(node.number, wanted);
        case Kind::String:
            code_.emit(Op::kPushString, pool_.string(node.text));
            return {Type::kString};
        case Kind::Constant:
            return literal(node.text);
        case Kind::Array:
            for (const NodePtr& element : node.kids) value(*element);
            code_.emit(Op::kNewArray, uint32_t(node.kids.size()));
            return program_.coreType("Array");
        case Kind::Object:
            return object(node);
        case Kind::Vector:
            return vector(node);
        case Kind::ApplyType:
            value(*node.kids[0]);
            classValue(node.type.get());
            code_.emit(Op::kApplyType, 1);
            return {};
        case Kind::Function:
            return functionValue(node);
        case Kind::Call:
            return call(node, Use::kValue);
        case Kind::New:
            return construct(node);
        case Kind::Filter:
            return filter(node);
        case Kind::Unary:
            return unary(node, wanted);
        case Kind::Binary:
            return binary(node, wanted);
        case Kind::Conditional:
            return conditional(node, wanted);
        case Kind::Assign:
            return assignment(node, Use::kValue);
        case Kind::Step:
            return step(node, Use::kValue);
        case Kind::Intrinsic:
            return intrinsic(node, Use::kValue);
        default:
            return read(node);
    }
}

// Leaves the stack as it was. Kinds that can do without a result are told so, both sides of a
// comma are run for effect, and anything else is worked out and popped.
void MethodWriter::effect(const Node& node) {
    if (node.kind == Kind::Assign) {
        assignment(node, Use::kEffect);
    } else if (node.kind == Kind::Step) {
        step(node, Use::kEffect);
    } else if (node.kind == Kind::Call) {
        call(node, Use::kEffect);
    } else if (node.kind == Kind::Intrinsic) {
        intrinsic(node, Use::kEffect);
    } else if (node.kind == Kind::Binary && node.text == ",") {
        effect(*node.kids[0]);
        effect(*node.kids[1]);
    } else {
        value(node);
        code_.emit(Op::kPop);
    }
}

// A certain type "*" only says that nothing is certain.
void MethodWriter::convert(const Type& certain, const Type& to) {
    static constexpr Op kByKind[] = {Op::kCoerceA, Op::kConvertI, Op::kConvertU, Op::kConvertD, Op::kConvertB,
                                     Op::kCoerceS, Op::kCoerceO,  Op::kCoerceA,  Op::kCoerce};
    // The table follows the order of Type::Kind. From int to int nothing is written, but from "*"
    // to "*" there is still a kCoerceA. `to.name` matters just to an opcode with an operand.
    if (certain != to || to.kind == Type::kAny) code_.emit(kByKind[to.kind], to.name);
}

Type MethodWriter::number(double value, const Type& wanted) {
    if (wanted.kind == Type::kInt) value = toInt(value);
    // -1 wanted as a uint becomes 4294967295.
    if (wanted.kind == Type::kUint) value = uint32_t(toInt(value));
    if (wanted.kind == Type::kNumber || (!isInt(value) && !isUint(value))) {
        std::isnan(value) ? code_.emit(Op::kPushNaN) : code_.emit(Op::kPushDouble, pool_.number(value));
        return {Type::kNumber};
    }
    // With no type wanted, 3000000000 is too large for an int and becomes a uint.
    if (wanted.kind == Type::kUint || !isInt(value)) {
        code_.emit(Op::kPushUint, pool_.unsignedInteger(uint32_t(value)));
        return {Type::kUint};
    }
    const int32_t whole = int32_t(value);
    // The cast is a range test: 200 turns into -56 as int8_t and so goes on to the short form.
    if (whole == int8_t(whole)) {
        code_.emit(Op::kPushByte, uint8_t(whole));
    } else if (whole == int16_t(whole)) {
        code_.emit(Op::kPushShort, uint16_t(whole));
    } else {
        code_.emit(Op::kPushInt, pool_.integer(whole));
    }
    return {Type::kInt};
}

Type MethodWriter::literal(const std::string& word) {
    if (word == "true" || word == "false") {
        code_.emit(word == "true" ? Op::kPushTrue : Op::kPushFalse);
        return {Type::kBoolean};
    }
    code_.emit(word == "null" ? Op::kPushNull : Op::kPushUndefined);
    // Reported as "*", so that a later convert always writes its instruction.
    return {};
}

Type MethodWriter::object(const Node& node) {
    for (size_t i = 0; i < node.kids.size(); i++) {
        code_.emit(Op::kPushString, pool_.string(node.names[i]));
        value(*node.kids[i]);
    }
    code_.emit(Op::kNewObject, uint32_t(node.kids.size()));
    return {Type::kObject};
}

Type MethodWriter::vector(const Node& node) {
    const Type type = program_.typeOf(node.type.get(), scope_);
    classValue(node.type.get());
    // The vector is built at its full length, then its items are set one by one.
    number(double(node.kids.size()));
    code_.emit(Op::kConstruct, 1);
    convert({}, type);
    for (size_t i = 0; i < node.kids.size(); i++) {
        // kSetProperty takes this copy, the index as run-time part of the name, and the item, so
        // the vector itself is still on the stack after the last one.
        code_.emit(Op::kDup);
        number(double(i));
        value(*node.kids[i], *type.element);
        code_.emit(Op::kSetProperty, {pool_.multiname({pool_.package("")}, {}), 1});
    }
    return type;
}

// The class object of a type; null for "*".
void MethodWriter::classValue(const Node* type) {
    if (!type) return code_.emit(Op::kPushNull);
    if (type->kind != Kind::ApplyType)
        return code_.emit(Op::kGetLex, program_.nameOf(program_.typeOf(type, scope_)));
    // Works from the outside in: `Vector.<Vector.<int>>` pushes Vector, Vector and int, then
    // applies twice.
    classValue(type->kids[0].get());
    classValue(type->type.get());
    code_.emit(Op::kApplyType, 1);
}

// A function that calls itself by the name it has as a value finds that name in a scope of its own.
Type MethodWriter::functionValue(const Node& node) {
    if (node.text.empty() || !freeNames(node).contains(node.text)) {
        pushFunction(node, {});
        return {};
    }
    // One copy of the object becomes the scope, the other waits below the function for
    // kSetProperty. That instruction takes both, so the function is kept in a temporary and
    // fetched again as the result.
    code_.emit(Op::kNewObject, 0);
    code_.emit(Op::kDup);
    withObject([&] { pushFunction(node, {}); });
    const uint32_t function = copyToTemporary({}, {});
    code_.emit(Op::kSetProperty, pool_.publicName(node.text));
    return takeBack(function);
}

uint32_t MethodWriter::arguments(const Node& call, const Definition* callee) {
    const size_t count = call.kids.size() - 1;
    // kids[0] is the callee. Parameter types are hints for `value`; arguments beyond the known
    // parameters get "*".
    for (size_t i = 0; i < count; i++)
        value(*call.kids[i + 1], callee && i < callee->parameters.size() ? callee->parameters[i] : Type());
    return uint32_t(count);
}

Type MethodWriter::call(const Node& node, Use use) {
    const Node& callee = *node.kids[0];
    const bool keeps = use == Use::kValue;
    if (isPlainName(callee, "super")) {
        code_.getLocal(0);
        code_.emit(Op::kConstructSuper, arguments(node, nullptr));
        // kConstructSuper leaves nothing, so a value in demand has to be pushed.
        if (keeps) code_.emit(Op::kPushUndefined);
        return {};
    }
    // A function in a variable gets no receiver; nor does one that an expression answers.
    const bool isProperty =
        callee.kind == Kind::Name || callee.kind == Kind::Member || callee.kind == Kind::Index;
    if (!isProperty || callee.isAttribute || isPlainName(callee, "this") ||
        (isPlainName(callee) && meaningOf(callee.text).variable)) {
        value(callee);
        // The null stands in the place of the receiver. kCall gives a result in any case, which is
        // popped when not wanted.
        code_.emit(Op::kPushNull);
        code_.emit(Op::kCall, arguments(node, nullptr));
        if (!keeps) code_.emit(Op::kPop);
        return {};
    }
    const Reference target = reference(callee);
    const Definition* const known = definitionOf(callee);
    // The order on the stack is fixed: holder, run-time parts of the name, arguments.
    pushHolder(target, Op::kFindPropStrict);
    pushNameParts(target);
    // Only a method has parameters to go by; a variable or getter may yield some other function at
    // run time.
    const uint32_t count = arguments(node, known && known->kind == Definition::kMethod ? known : nullptr);
    code_.emit(target.isSuper() ? (keeps ? Op::kCallSuper : Op::kCallSuperVoid)
                                : (keeps ? Op::kCallProperty : Op::kCallPropVoid),
               target.name, count);
    return {};
}

Type MethodWriter::construct(const Node& node) {
    const Node& callee = *node.kids[0];
    const bool isProperty =
        (callee.kind == Kind::Name && !isPlainName(callee, "this")) || callee.kind == Kind::Member;
    const Reference target = isProperty ? reference(callee) : Reference();
    // kConstructProp finds its class as a property. What lies in a variable, comes from an
    // expression or hangs on `super` is fetched as a value and given to kConstruct.
    if (!isProperty || target.variable || target.isSuper()) {
        value(callee);
        code_.emit(Op::kConstruct, arguments(node, nullptr));
        return {};
    }
    const Definition* const known = definitionOf(callee);
    pushHolder(target, Op::kFindPropStrict);
    pushNameParts(target);
    const uint32_t count = arguments(node, known && known->defined ? known->defined->constructor : nullptr);
    code_.emit(Op::kConstructProp, target.name, count);
    return {};
}

// A new XMLList of the items for which the condition holds, each item being the innermost scope in turn.
Type MethodWriter::filter(const Node& node) {
    value(*node.kids[0]);
    // Without this, bindLoopHead would make code reachable again and write a loop that nothing
    // leads to.
    if (!code_.isReachable()) return {};
    code_.emit(Op::kCheckFilter);
    const uint32_t items = saveInTemporary({}, {});
    const uint32_t index = saveInTemporary(number(0), {}), count = saveInTemporary(number(0), {});
    code_.emit(Op::kFindPropStrict, pool_.publicName("XMLList"));
    code_.emit(Op::kConstructProp, pool_.publicName("XMLList"), 0);
    const uint32_t result = saveInTemporary({}, {});

    const Label head = code_.newLabel(), next = code_.newLabel();
    // The test stands at the end, and jumping there first makes an empty list skip the body.
    code_.branch(Op::kJump, next);
    code_.bindLoopHead(head);
    code_.getLocal(items);
    code_.getLocal(index);
    code_.emit(Op::kNextValue);
    withObject([&] {
        const Label skip = code_.newLabel();
        const uint32_t item = enclosures_.back().variable.reg;
        branchIf(false, *node.kids[1], skip);
        // Pushed as object, index and value for result[count] = item. `count` grows just for items
        // that pass: if the first and third of three do, they land at 0 and 1.
        for (uint32_t r : {result, count, item}) code_.getLocal(r);
        code_.emit(Op::kSetProperty, {pool_.multiname({pool_.package("")}, {}), 1});
        code_.emit(Op::kIncLocalI, count);
        // Bound inside the lambda, so that kept and skipped items leave the scope by the same way.
        code_.bind(skip);
    });
    code_.bind(next);
    code_.getLocal(items);
    code_.getLocal(index);
    code_.emit(Op::kHasNext);
    code_.emit(Op::kDup);
    // One copy of the new index is stored, the other tested; 0 ends the loop.
    code_.setLocal(index);
    code_.branch(Op::kIfTrue, head);
    for (uint32_t r : {items, index, count}) release(r);
    return takeBack(result);
}

}  // namespace odc::kob
