// Variables and properties: finding, reading and changing them.
#include "odc/kob/method_writer.h"

namespace odc::kob {
namespace {

// Turns a name, member or index expression into a Reference and writes the bytecode that reads,
// assigns, changes or deletes it. reference() decides between a variable of this function and a
// property, with meaningOf() searching from the inside out and propertyName() choosing the
// namespaces. The emitters share one stack order: the holder from pushHolder(), the name parts
// from pushNameParts(), then the value, and after that load() or store(). assign() and modify()
// keep to this order, so a step added between them must leave the stack as it was.
bool isPrototype(const Node& node) {
    return (node.kind == NodeKind::Name || node.kind == NodeKind::Member) && node.text == "prototype";
}

}  // namespace

// Each function's enclosures are searched from the innermost out before its variables, so a catch
// name hides a variable of the same name. A function whose variables are not visible is passed
// over, and the search goes on outward. The second part of the result says that the variable
// belongs to an enclosing function.
MethodWriter::Meaning MethodWriter::meaningOf(const std::string& name) const {
    for (const MethodWriter* function = this; function; function = function->outer_) {
        for (auto around = function->enclosures_.rbegin(); around != function->enclosures_.rend(); ++around) {
            // The object of a `with` may have a property of any name, so nothing further out can
            // be relied on. The result names neither variable nor definition, and the name is
            // looked up at run time.
            if (around->kind == Enclosure::kWith) return {.isUncertain = true};
            if (around->kind == Enclosure::kCatch && around->name == name)
                return {around->variable, function != this};
        }
        const auto found = function->variables_.find(name);
        if (function->variablesAreVisible_ && found != function->variables_.end())
            return {found->second, function != this};
    }
    return {.definition = program_.find(name, scope_)};
}

// For a.b.c the leftmost part, a, decides: when it is a variable or a known definition, the whole
// is member access and no package. A leftmost part that is a call or an index gives nothing
// either.
std::optional<std::string> MethodWriter::packageOf(const Node& node) const {
    const Node* first = &node;
    while (first->kind == Kind::Member) first = first->kids[0].get();
    if (!isPlainName(*first)) return {};
    const Meaning meaning = meaningOf(first->text);
    return meaning.variable || meaning.definition ? std::nullopt : program_.packageOf(node, scope_);
}

// Null unless these sources define it.
const Definition* MethodWriter::definitionOf(const Node& node) {
    if (isPlainName(node)) return meaningOf(node.text).definition;
    if (node.kind != Kind::Member || node.qualifier || node.isAttribute) return nullptr;
    const Node& object = *node.kids[0];
    // An object that is itself the name of a class is searched for members of that class, and a
    // miss there is final. Any other object is searched by its expected type.
    if (isPlainName(object)) {
        const Definition* const owner = definitionOf(object);
        if (owner && owner->defined) return program_.findMember(*owner->defined, node.text, true, scope_);
    }
    const Class* const known = expectedType(object).known;
    return known ? program_.findMember(*known, node.text, false, scope_) : nullptr;
}

Type MethodWriter::expectedPropertyType(const Node& node) {
    if (node.qualifier || node.isAttribute) return {};
    if (isPlainName(node, "this")) return receiver_;
    if (node.kind == Kind::Name) {
        if (const auto variable = meaningOf(node.text).variable) return variable->type;
    } else if (node.kind == Kind::Index) {
        const Type object = expectedType(*node.kids[0]);
        // Only a numeric index surely reaches an element; another key may name an ordinary
        // property, so nothing is promised for it.
        return object.element && expectedType(*node.kids[1]).isNumeric() ? *object.element : Type();
    }
    if (const Definition* const known = definitionOf(node)) {
        // A setter has no result to go by, so its first parameter tells the type. Methods fall
        // through to the empty type below.
        if (known->kind == Definition::kSetter)
            return known->parameters.empty() ? Type() : known->parameters[0];
        return known->isSlot() || known->kind == Definition::kGetter ? known->type : Type();
    }
    if (node.kind != Kind::Member || node.text != "length") return {};
    // A string gives an int length, while something with an element type or an Array gives uint.
    // Any other object may define length as it likes.
    const Type object = expectedType(*node.kids[0]);
    return {object.kind == Type::kString               ? Type::kInt
            : object.element || object.text == "Array" ? Type::kUint
                                                       : Type::kAny};
}

MethodWriter::Reference MethodWriter::reference(const Node& node) {
    Reference result{.type = expectedType(node)};
    if (isPlainName(node, "this") || isPlainName(node, "super"))
        throw Error(node.line, node.text + " cannot be used like this");
    if (isPlainName(node)) {
        const Meaning meaning = meaningOf(node.text);
        // A variable of an enclosing function has no register here, so it is left out of the
        // result and reached by name like a property.
        if (!meaning.isOuter) result.variable = meaning.variable;
        if (result.variable) return result;
    } else if (const auto package = node.kind == Kind::Member ? packageOf(*node.kids[0]) : std::nullopt) {
        // With a.b a package, a.b.C is one fixed name and not a chain of reads, so no object is
        // recorded for it.
        result.name = {pool_.qname(pool_.package(*package), node.text)};
        return result;
    }
    if (node.kind != Kind::Name) result.object = node.kids[0].get();
    result.name = propertyName(node, &result);
    return result;
}

// Fills in the late parts of the reference and returns the name with the number of parts that must
// lie on the stack when it is used. A name and namespace that are both written out need 0, o[i]
// needs 1, and a late namespace with a late name needs 2.
Multiname MethodWriter::propertyName(const Node& node, Reference* reference) {
    reference->lateName = lateName(node);
    const int lateNames = reference->lateName != nullptr;
    const Pool::Name name = lateNames ? Pool::Name() : node.text;
    Namespaces set = reference->object ? scope_.open : program_.namespacesFor(node.text, scope_);
    if (node.qualifier) {
        const std::string& qualifier = node.qualifier->text;
        std::optional<uint32_t> ns;
        // A qualifier that is a variable can hold any namespace at run time, so it is pushed as a
        // value even if a namespace of that name is known.
        if (!meaningOf(qualifier).variable) ns = program_.namespaceOf(qualifier, scope_);
        if (!ns) {
            reference->lateNamespace = node.qualifier.get();
            return {pool_.runtimeQName(name, node.isAttribute), 1 + lateNames};
        }
        if (name) return {pool_.qname(*ns, *name, node.isAttribute)};
        // Index 0 means any namespace. A single qualified name can carry that, but a namespace set
        // cannot.
        if (*ns == 0) throw Error(node.line, "*:: needs a name that is written out");
        set = {*ns};
    } else if (reference->isSuper() && scope_.owner) {
        // Protected members of the base stand in the namespaces of the base, not in that of this
        // class, so super needs those as well. The set is a copy, so scope_.open stays as it is.
        std::ranges::copy(program_.protectedNamespacesOfBase(*scope_.owner), std::back_inserter(set));
    } else if (reference->object && isPrototype(*reference->object)) {
        // Array.prototype is an Array, whose fixed methods would be found in place of its functions.
        std::erase(set, *program_.namespaceOf("core", scope_));
    }
    return {pool_.multiname(set, name, node.isAttribute), lateNames};
}

// The object that has the slot or property; nothing for a register.
void MethodWriter::pushHolder(const Reference& reference, Op find) {
    if (reference.variable) {
        // A variable with a slot lives in an object kept in its register, and that object is the
        // holder. One without a slot is the register itself, and nothing is pushed.
        if (reference.variable->slot != 0) code_.getLocal(reference.variable->reg);
    } else if (reference.isSuper()) {
        code_.getLocal(0);
    } else if (reference.object) {
        value(*reference.object);
    } else {
        // The find instruction uses up the name parts, so callers push them again for the access
        // that follows.
        pushNameParts(reference);
        code_.emit(find, reference.name);
    }
}

// The namespace goes below the name, as the instructions expect. When copies is given, each part
// is also kept in a temporary, in the same order, so that modify() can push it a second time.
void MethodWriter::pushNameParts(const Reference& reference, std::vector<uint32_t>* copies) {
    if (reference.lateNamespace) {
        const Type type = program_.coreType("Namespace");
        valueAs(*reference.lateNamespace, type);
        if (copies) copies->push_back(copyToTemporary(type, {}));
    }
    if (!reference.lateName) return;
    Type certain = value(*reference.lateName);
    // A name used together with a namespace from the stack must be a String already; the
    // instruction does not convert it.
    if (reference.lateNamespace) {
        code_.emit(Op::kConvertS);
        certain = {Type::kString};
    }
    if (copies) copies->push_back(copyToTemporary(certain, expectedType(*reference.lateName)));
}

// Behind the holder and the parts of the name.
Type MethodWriter::load(const Reference& reference) {
    if (!reference.variable) {
        code_.emit(reference.isSuper() ? Op::kGetSuper : Op::kGetProperty, reference.name);
        return {};
    }
    const Variable& variable = *reference.variable;
    variable.slot != 0 ? code_.emit(Op::kGetSlot, variable.slot) : code_.getLocal(variable.reg);
    // variables() drops a register's start value only while this mark is unset, so each access has
    // to set it.
    registers_[variable.reg].isUsed = true;
    return variable.type;
}

// Behind those and the value, which for a variable has its type.
void MethodWriter::store(const Reference& reference) {
    if (!reference.variable)
        return code_.emit(reference.isSuper() ? Op::kSetSuper : Op::kSetProperty, reference.name);
    const Variable& variable = *reference.variable;
    variable.slot != 0 ? code_.emit(Op::kSetSlot, variable.slot) : code_.setLocal(variable.reg);
    registers_[variable.reg].isUsed = true;
}

Type MethodWriter::read(const Node& node) {
    if (isPlainName(node, "this")) {
        code_.getLocal(0);
        return {};
    }
    const Reference source = reference(node);
    // GetLex finds and reads in one instruction but takes nothing from the stack, so it fits only
    // a bare name without late parts.
    if (!source.variable && !source.object && source.name.runtimeParts == 0 && !node.isAttribute) {
        code_.emit(Op::kGetLex, source.name);
        return {};
    }
    pushHolder(source, Op::kFindPropStrict);
    pushNameParts(source);
    if (node.kind != Kind::Descendants) return load(source);
    code_.emit(Op::kGetDescendants, source.name);
    return {};
}

Type MethodWriter::assign(const Reference& target, Use use, const Producer& produce) {
    pushHolder(target, Op::kFindPropStrict);
    pushNameParts(target);
    // The value of an assignment to a property is the one given, not what the property makes of it.
    Type certain = produce(target.variable || use == Use::kEffect ? target.type : Type());
    // After the conversion the stack holds the variable's type, and certain has to say so for the
    // code below.
    if (target.variable) convert(std::exchange(certain, target.type), target.type);
    if (use == Use::kEffect) {
        store(target);
        return {};
    }
    // Nothing lies under the value of a register variable, so a plain duplicate serves as the
    // result.
    if (target.variable && target.variable->slot == 0) {
        code_.emit(Op::kDup);
        store(target);
        return certain;
    }
    // Here the holder and name parts lie under the value and the store takes them all, so the
    // result waits in a temporary until that is done.
    const uint32_t copy = copyToTemporary(certain, {});
    store(target);
    return takeBack(copy);
}

// `change` finds the old value on the stack and leaves the new one. Holder and name are evaluated once.
void MethodWriter::modify(const Reference& target, const std::function<Type(const Type&)>& change) {
    pushHolder(target, Op::kFindPropStrict);
    // The holder is needed twice, by load() and by store(). A register variable has none to
    // duplicate.
    if (!target.variable || target.variable->slot != 0) code_.emit(Op::kDup);
    std::vector<uint32_t> nameParts;
    pushNameParts(target, &nameParts);
    const Type certain = change(load(target));
    if (target.variable) convert(certain, target.type);
    // The new value lies on top, but the name parts belong under it. With a namespace n, a name m
    // and a value v, the stack goes from v to v n, n v, n v m and n m v.
    for (uint32_t part : nameParts) {
        takeBack(part);
        code_.emit(Op::kSwap);
    }
    store(target);
}

Type MethodWriter::assignment(const Node& node, Use use) {
    const Reference target = reference(*node.kids[0]);
    if (node.text.empty())
        return assign(target, use, [&](const Type& wanted) { return value(*node.kids[1], wanted); });
    uint32_t copy = 0;
    modify(target, [&](const Type& loaded) {
        const Type wanted = target.variable || use == Use::kEffect ? target.type : Type();
        // modify() has already loaded the left operand, so the callback writes nothing and only
        // reports its type.
        Type certain = operate(node, wanted, [&](const Type&) { return loaded; });
        if (use == Use::kEffect) return certain;
        // The copy is taken after the conversion because the result is what the variable holds:
        // with an int i of 1, `i += 0.5` gives 1, not 1.5.
        if (target.variable) convert(std::exchange(certain, target.type), target.type);
        copy = copyToTemporary(certain, {});
        return certain;
    });
    return use == Use::kValue ? takeBack(copy) : Type();
}

Type MethodWriter::step(const Node& node, Use use) {
    const Reference target = reference(*node.kids[0]);
    // The operator is spelt as in x++ or ++x. The second character is the sign in both forms, and
    // the first is x only when the old value is the result.
    const bool rises = node.text[1] == '+', givesOld = node.text[0] == 'x', keeps = use == Use::kValue;
    const Type type = expectedType(node);
    const bool isWhole = type.isWhole();
    // The register can be stepped in place only if it already has the type of the result. The
    // whole-number instructions leave an int, which rules out uint.
    if (target.variable && target.variable->slot == 0 && target.type == type && type.kind != Type::kUint) {
        if (keeps && givesOld) load(target);
        code_.emit(
            isWhole ? (rises ? Op::kIncLocalI : Op::kDecLocalI) : (rises ? Op::kIncLocal : Op::kDecLocal),
            target.variable->reg);
        registers_[target.variable->reg].isUsed = true;
        if (keeps && !givesOld) load(target);
        return type;
    }
    uint32_t copy = 0;
    modify(target, [&](const Type& loaded) {
        if (keeps && givesOld) {
            // The old value is converted before it is copied, so what x++ gives back has the type
            // of the expression and not that of whatever was stored.
            convert(loaded, type);
            copy = copyToTemporary(type, {});
        }
        code_.emit(isWhole ? (rises ? Op::kIncrementI : Op::kDecrementI)
                           : (rises ? Op::kIncrement : Op::kDecrement));
        convert({isWhole ? Type::kInt : Type::kNumber}, type);
        if (keeps && !givesOld) copy = copyToTemporary(type, {});
        return type;
    });
    return keeps ? takeBack(copy) : Type();
}

Type MethodWriter::remove(const Node& node) {
    const Reference target = reference(node);
    // A variable cannot be deleted, so the result is a fixed false and no access is written.
    if (target.variable) return literal("false");
    // The strict find would throw for a name that no object has, while deleting such a name must
    // not fail.
    pushHolder(target, Op::kFindProperty);
    pushNameParts(target);
    code_.emit(Op::kDeleteProperty, target.name);
    return {Type::kBoolean};
}

}  // namespace odc::kob
