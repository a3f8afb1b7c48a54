// The rules for reading and writing properties. A name that the object's static type binds becomes a slot or
// a call; every other is looked up when the instruction runs.
#include <algorithm>
#include <utility>

#include "vm2/exec/toplevel.h"
#include "vm2/exec/verifier/verifier.h"

namespace ork2 {

// `operands` counts the object and what lies above the parts of the name; the answer counts those parts too.
uint32_t Verifier::checkNameOperands(const Multiname& name, uint64_t operands, uint32_t results) {
    checkStack(operands + name.hasRuntimeName() + name.hasRuntimeNamespace(), results);
    uint32_t depth = std::max(static_cast<uint32_t>(operands), 1u);
    if (name.hasRuntimeName()) {
        if (name.isQualified()) checkType(below(depth), types_.string);
        ++depth;
    }
    if (name.hasRuntimeNamespace()) checkType(below(depth), types_.namespaceType);
    return static_cast<uint32_t>(operands) + name.hasRuntimeName() + name.hasRuntimeNamespace();
}

void Verifier::prepareSearch(Traits& type, const Multiname& name) {
    constexpr uint64_t kWorkOfSearch = 8;
    spend(depthOf(&type) * (kWorkOfSearch + name.namespaces().size()));
    type.resolveSignatures(toplevel_);
}

Binding Verifier::bindingOf(Traits* type, const Multiname& name) {
    if (!type) return {};
    prepareSearch(*type, name);
    return toplevel_->getBinding(type, name);
}

// A subclass may hide a public member from its own code, with a private one of that name.
bool Verifier::isHiddenInSubclass(const Traits& type, const Multiname& name) {
    spend(pool_.classInits.size());
    return std::ranges::any_of(pool_.classInits, [&](const MethodInfo* classInit) {
        const Traits* other =
            classInit->declaringTraits ? classInit->declaringTraits->itraits.get() : nullptr;
        return other && other->isSubtypeOf(&type) &&
               other->findBinding(name) != other->findBinding(name.in(core_.publicNamespace));
    });
}

// A public member of a class is that of all subclasses too, so there is no need to look it up at run time.
// False when the object keeps its declared type; otherwise what comes of it is still declared as any.
bool Verifier::takesActualType(uint32_t object, const Multiname& name) {
    Traits* type = state_[object].actual;
    if (!type || name.isRuntime() || !name.isBinding()) return false;
    const Binding binding = bindingOf(type, name);
    if (!binding || binding != type->findBinding(name.in(core_.publicNamespace)) ||
        isHiddenInSubclass(*type, name)) {
        return false;
    }
    coerce(object, type);
    return true;
}

bool Verifier::isElementName(const Multiname& name) const {
    return name.hasRuntimeName() && !name.hasRuntimeNamespace() && !name.isAttribute() &&
           name.containsNamespace(core_.publicNamespace);
}

// `object["name"]` reads and writes as `object.name` does. Digits may be an index.
bool Verifier::isNamedByLiteral(const Multiname& name, uint32_t key) const {
    const String* text = state_[key].literal;
    if (!text || !isElementName(name) || !text->isInterned() || text->empty()) return false;
    const char16_t first = text->getCharAt(0);
    return first < '0' || first > '9';
}

// The literal is a part of this file's code as much as a name is.
static Multiname withName(Multiname name, String* text, const ConstantPool& pool) {
    name.setName(text);
    name.setFlag(pool.whoseCode());
    return name;
}

// The type of the elements, when a Vector of int, uint or Number is indexed by an integer.
Traits* Verifier::typedElementOf(const Multiname& name, uint32_t object) const {
    if (!isElementName(name) || !state_[object + 1].isInteger()) return nullptr;
    const Traits* type = state_[object].traits;
    if (type == types_.intVector) return types_.intType;
    if (type == types_.uintVector) return types_.uintType;
    return type == types_.doubleVector ? types_.number : nullptr;
}

PropertySite* Verifier::newElementSite(const Multiname& name, uint32_t object) {
    auto* site = newSite<PropertySite>(name);
    const Traits* type = state_[object].traits;
    site->indexesVector = state_[object + 1].isInteger() && type && type->isSubtypeOf(types_.objectVector);
    return site;
}

void Verifier::getProperty(const Multiname& name, uint32_t operands) {
    if (isNamedByLiteral(name, top())) {
        const Multiname fixed = withName(name, state_[top()].literal, pool_);
        pop();
        return getProperty(fixed, operands - 1);
    }
    const uint32_t object = below(operands);
    const bool wasAny = takesActualType(object, name);
    Traits* owner = state_[object].traits;
    const Binding binding = bindingOf(owner, name);
    if (binding.isSlot() || binding.hasGetter()) {
        binding.isSlot() ? getSlot(object, owner, binding.index())
                         : callMember(owner, name, binding, binding.getterId(), 0);
        if (wasAny) coerce(object, nullptr);
        return;
    }

    Traits* element = typedElementOf(name, object);
    if (element) {
        nullCheck(object);
        sink_.emitGetTypedElement(object, element->rep);
    } else if (isElementName(name)) {
        sink_.emitGetElement(newElementSite(name, object), object);
    } else if (name.isRuntime()) {
        sink_.emitLate(LateOp::kGetProperty, newSite(name), object, operands);
    } else {
        sink_.emitGetProperty(newSite<PropertySite>(name), object);
    }
    const Traits* indexed = isElementName(name) && state_[object + 1].isNumeric() ? owner : nullptr;
    replace(operands, element);
    if (indexed && indexed->element && indexed->element->rep == Rep::kObject)
        state_[top()].actual = indexed->element;
}

void Verifier::setProperty(bool initializes) {
    Multiname name = checkMultiname(instruction_.first);
    uint32_t operands = checkNameOperands(name, 2, 0);
    if (const uint32_t key = below(2); isNamedByLiteral(name, key)) {
        name = withName(name, state_[key].literal, pool_);
        sink_.emitCopy(top(), key);
        state_[key] = state_[top()];
        pop();
        --operands;
    }
    const uint32_t object = below(operands);
    takesActualType(object, name);
    Traits* owner = state_[object].traits;
    const Binding binding = bindingOf(owner, name);
    if (binding.hasSetter()) {
        callMember(owner, name, binding, binding.setterId(), 1);
        return pop();
    }

    if (binding.kind() == Binding::kVariable ||
        (binding.isSlot() && initializes && owner->init == &method_)) {
        setSlot(object, top(), owner, binding.index());
    } else if (Traits* element = typedElementOf(name, object)) {
        nullCheck(object);
        coerce(top(), element);
        sink_.emitSetTypedElement(object, element->rep);
    } else if (initializes) {
        sink_.emitLate(LateOp::kInitProperty, newSite(name), object, operands);
    } else if (isElementName(name)) {
        sink_.emitSetElement(newElementSite(name, object), object);
    } else if (name.isRuntime()) {
        sink_.emitLate(LateOp::kSetProperty, newSite(name), object, operands);
    } else {
        sink_.emitSetProperty(newSite<PropertySite>(name), object);
    }
    pop(operands);
}

void Verifier::accessLate(LateOp op, Traits* result) {
    const Multiname& name = checkMultiname(instruction_.first);
    callLate(op, newSite(name), checkNameOperands(name, 1, 1), result);
}

// --- Of the base class

// The receiver is an instance of the method's own class. Any other class may have overridden the member to
// guard it, as Stage does.
Traits* Verifier::checkSuperReceiver(uint32_t slot) {
    Traits* base = method_.declaringTraits->base;
    if (!base) fail(ErrorId::kIllegalSuper, &method_);
    base->resolveSignatures(toplevel_);
    coerce(slot, method_.declaringTraits);
    nullCheck(slot);
    return base;
}

void Verifier::getSuper() {
    const Multiname& name = checkMultiname(instruction_.first);
    const uint32_t operands = checkNameOperands(name, 1, 1);
    if (name.isAttribute()) fail(ErrorId::kIllegalNameForOpcode, name);
    Traits* base = checkSuperReceiver(below(operands));
    const Binding binding = bindingOf(base, name);
    if (binding.isSlot()) {
        getSlot(top(), base, binding.index());
    } else if (binding.hasGetter()) {
        callEarly({EarlyCall::kSuper, base->methods()[binding.getterId()], 0, binding.getterId()});
    } else {
        callLate(LateOp::kGetSuper, newSite(name), operands);
    }
}

void Verifier::setSuper() {
    const Multiname& name = checkMultiname(instruction_.first);
    const uint32_t operands = checkNameOperands(name, 2, 0);
    if (name.isAttribute()) fail(ErrorId::kIllegalNameForOpcode, name);
    Traits* base = checkSuperReceiver(below(operands));
    const Binding binding = bindingOf(base, name);
    if (binding.kind() == Binding::kVariable) {
        setSlot(below(2), top(), base, binding.index());
        return pop(2);
    }
    if (binding.hasSetter()) {
        callEarly({EarlyCall::kSuper, base->methods()[binding.setterId()], 1, binding.setterId()});
    } else {
        callLate(LateOp::kSetSuper, newSite(name), operands);
    }
    pop();
}

// --- Slots

void Verifier::checkSlot(Traits* owner, uint32_t index) {
    spend(depthOf(owner));
    if (owner && !pool_.canUseSlotIds(owner)) fail(ErrorId::kIllegalEarlyBinding, owner);
    const uint32_t count = owner ? owner->slotCount : 0;
    if (index >= count) fail(ErrorId::kSlotRange, index + 1, count, owner);
    owner->resolveSignatures(toplevel_);
}

void Verifier::getSlot(uint32_t object, Traits* owner, uint32_t index) {
    if (owner->isInterface()) fail(ErrorId::kIllegalEarlyBinding, owner);
    nullCheck(object);
    sink_.emitGetSlot(object, owner, index);
    state_[object] = {owner->slots()[index].type};
}

void Verifier::setSlot(uint32_t object, uint32_t value, Traits* owner, uint32_t index) {
    if (owner->isInterface()) fail(ErrorId::kIllegalEarlyBinding, owner);
    nullCheck(object);
    coerce(value, owner->slots()[index].type);
    if (freshFunction_) pool_.likelyFunctions[{owner, index}] = std::exchange(freshFunction_, nullptr);
    sink_.emitSetSlot(object, value, owner, index);
}

}  // namespace ork2
