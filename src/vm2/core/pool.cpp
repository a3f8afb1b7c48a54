/*
 * Turns the indexes and names that a pool's definitions carry into atoms, types, scripts and
 * bindings, and throws an error when one of them does not hold. Default values go from a
 * constant's index through a bounds check and a type check to an atom. Type names go through the
 * domain, then the pool's own table, and recurse for type parameters. Overrides are matched
 * against the base class's bindings, which may gain names on the way. Methods wait in
 * pendingVerification_ until runPendingVerification drains it, with kQueued and kEntered keeping
 * each from being queued twice.
 */
#include "vm2/core/pool.h"

#include <vector>

#include "foundation/machine_code/code_memory.h"
#include "vm2/core/core.h"
#include "vm2/core/domain.h"
#include "vm2/exec/exception.h"
#include "vm2/exec/toplevel.h"

namespace ork2 {
namespace {

// Of Vector.<Vector.<...>>. A file can make a type name its own parameter.
constexpr int kMaxTypeNesting = 64;

// Also gives a null constant its typed form: for a String that is nullString, not the plain null.
// No type at all means undefined.
Atom defaultOfType(const OrkCore& core, const Traits* type) {
    switch (repOf(type)) {
        case Rep::kInt:
        case Rep::kUint:
            return Atom::fromSmallInt(0);
        case Rep::kNumber:
            return core.nan;
        case Rep::kBoolean:
            return Atom::fromBool(false);
        case Rep::kString:
            return Atom::nullString();
        case Rep::kNamespace:
            return Atom::nullNamespace();
        default:
            return type ? Atom::null() : Atom::undefined();
    }
}

// Of a `namespace` definition. The members that are simply public lie in the one without a URI.
bool isDefined(const Namespace* ns) {
    return (ns->kind() == Namespace::Kind::kPublic || ns->kind() == Namespace::Kind::kExplicit) &&
           !ns->uri()->empty();
}

// Compilers of files may know a namespace of our libraries by another URI than we do. A member that a class
// overrides under an unknown one tells which is meant; the library's class then has its members under both.
Binding findByOtherUri(Traits* type, const Multiname& name) {
    // A class with more bindings than this is passed over, and the search goes on with its base.
    constexpr uint32_t kMaxMembers = 4096;
    Namespace* const unknown = name.getNamespace();
    if (!isDefined(unknown)) return {};
    for (; type; type = type->base) {
        // Only library classes get further names; classes from files are stepped over on the way
        // up.
        if (!type->pool->isBuiltin || type->bindings.size() > kMaxMembers) continue;
        const Namespace* meant = nullptr;
        type->bindings.forEach([&](const MultinameHashtable::Entry& entry) {
            if (entry.name() == name.name && isDefined(entry.ns())) meant = entry.ns();
        });
        if (!meant) continue;
        // Copied out first, because adding to the table while forEach walks it would change what
        // is being walked.
        Unwound<std::vector<MultinameHashtable::Entry>> members;
        type->bindings.forEach([&](const MultinameHashtable::Entry& entry) {
            if (entry.ns() == meant) members->push_back(entry);
        });
        // Both names now lead to the same binding. The additions stay in the class's table, so a
        // later lookup there under this URI finds them directly.
        for (const MultinameHashtable::Entry& member : *members)
            type->bindings.add(member.name(), unknown, member.value, member.since());
        return type->findBinding(name);
    }
    return {};
}

}  // namespace

ConstantPool::ConstantPool(OrkCore& core, Domain* domain, std::span<const uint8_t> kob, CodeOf of)
    : core(&core),
      bytes(kob.begin(), kob.end()),
      domain(domain),
      isBuiltin(of == CodeOf::kLibrary),
      verbose(core.verbose),
      strings(core.gc),
      namespaces(core.gc),
      namespaceSets(core.gc),
      methods(core.gc),
      instanceTraits(core.gc),
      classInits(core.gc),
      scripts(core.gc),
      of_(of),
      pendingVerification_(core.gc) {}

ConstantPool::~ConstantPool() = default;

// Index 0 means that no constant was given. Any other constant must suit the type: null for an int
// is refused here, and so is a number for a String.
Atom ConstantPool::getDefaultValue(ConstantRef constant, Traits* type, Toplevel* toplevel) const {
    if (!constant.index) return defaultOfType(*core, type);

    const Atom value = getConstant(constant, type, toplevel);
    const bool takesNull = repOf(type) == Rep::kAtom || isPointerRep(repOf(type));
    // Null is judged by the type's representation alone; istype is asked only about other values.
    if (value.isNull() ? !takesNull : !core->istype(value, type)) {
        core->throwVerifyError(toplevel, ErrorId::kIllegalDefaultValue,
                               Multiname(type->ns, type->name, true));
    }
    // Without a type the null has to stay as it is, since defaultOfType would turn it into
    // undefined.
    return value.isNull() && type ? defaultOfType(*core, type) : value;
}

// The type serves only the error message here; whether the value suits it is for getDefaultValue
// to check.
Atom ConstantPool::getConstant(ConstantRef constant, Traits* type, Toplevel* toplevel) const {
    auto entryOf = [&](const auto& list) -> const auto& {
        // With three entries, index 2 is the last that passes and index 3 throws. The throw does
        // not return, so the access below stays in range.
        if (constant.index >= list.size()) {
            core->throwVerifyError(toplevel, ErrorId::kPoolIndexRange, constant.index, uint32_t(list.size()));
        }
        return list[constant.index];
    };
    // Several kinds denote namespaces and share one list, so they are sorted out before the
    // switch.
    if (namespaceKindOf(constant.kind)) return entryOf(namespaces)->atom();
    switch (constant.kind) {
        case ConstantKind::kUtf8:
            return entryOf(strings)->atom();
        case ConstantKind::kInt:
            return core->intToAtom(entryOf(ints));
        case ConstantKind::kUint:
            return core->uintToAtom(entryOf(uints));
        case ConstantKind::kDouble:
            return core->boxDouble(entryOf(doubles));
        case ConstantKind::kFalse:
        case ConstantKind::kTrue:
            return Atom::fromBool(constant.kind == ConstantKind::kTrue);
        case ConstantKind::kNull:
            return Atom::null();
        default:
            // The message below needs the type's name, so without a type a more general error is
            // thrown.
            if (!type) core->throwVerifyError(toplevel, ErrorId::kCorruptKob);
            core->throwVerifyError(toplevel, ErrorId::kIllegalDefaultValue,
                                   Multiname(type->ns, type->name, true));
    }
}

// Answers null for index 0, which stands for the untyped case and is no failure; callers have to
// expect it.
Traits* ConstantPool::getTraitsOrThrow(uint32_t multinameIndex, Toplevel* toplevel, Void voidType) {
    return resolveTypeName(multinameIndex, toplevel, voidType, 0);
}

Traits* ConstantPool::resolveTypeName(uint32_t index, Toplevel* toplevel, Void voidType, int depth) {
    if (!index) return nullptr;
    if (index >= multinames.size()) {
        core->throwVerifyError(toplevel, ErrorId::kPoolIndexRange, index, uint32_t(multinames.size()));
    }
    // A name that is its own parameter would otherwise recurse without end. Depths 0 to 64 pass,
    // 65 throws.
    if (depth > kMaxTypeNesting) core->throwVerifyError(toplevel, ErrorId::kCorruptKob);

    const Multiname& name = multinames[index];
    Traits* type = getNamedTraits(name, toplevel);
    if (name.isParameterized()) {
        // The parameter may never be void, whatever the caller allows for the whole type. Index 0
        // as the parameter gives null, an untyped vector.
        type = resolveParameterizedType(
            type, resolveTypeName(name.typeParameter, toplevel, Void::kRefused, depth + 1));
    }
    // Index 0 has returned already, so null means here that the name was not found or that its
    // factory is not Vector.
    if (!type) {
        if (!toplevel) core->console.write("class not found: ").writeMultiname(&name).write("\n");
        core->throwVerifyError(toplevel, ErrorId::kClassNotFound, name);
    }
    if (type == core->traits.voidType && voidType == Void::kRefused) {
        core->throwVerifyError(toplevel, ErrorId::kVoidMisused);
    }
    return type;
}

Traits* ConstantPool::getNamedTraits(const Multiname& name, Toplevel* toplevel) const {
    if (!name.isBinding()) return nullptr;
    Traits* found = nullptr;
    for (Namespace* ns : name.namespaces()) {
        Traits* type = getTraits(name.in(ns));
        // The same type reached through two namespaces of the set is fine; two different types
        // make the name ambiguous.
        if (found && type && type != found) {
            core->throwErrorV(toplevel ? toplevel->builtinClass(CoreClass::kReferenceError) : nullptr,
                              ErrorId::kAmbiguousName, name);
        }
        if (type) found = type;
    }
    return found;
}

// The domain comes first, so its type wins over one of the same name in this pool.
Traits* ConstantPool::getTraits(const Multiname& name) const {
    Traits* type = domain->getNamedTraits(name);
    return type ? type : namedTraits.getMulti(name).value;
}

Traits* ConstantPool::resolveParameterizedType(Traits* factory, Traits* parameter) {
    return factory == core->traits.vector ? Traits::vectorOf(*core, parameter) : nullptr;
}

Found<MethodInfo> ConstantPool::getNamedScript(const Multiname& name) const {
    const Found<MethodInfo> script = domain->getNamedScript(name);
    return script ? script : privateScripts.getMulti(name);
}

// One type with slots from another pool on the way up makes the answer false. The walk ends at the
// first type without slots, and no type at all gives true.
bool ConstantPool::canUseSlotIds(const Traits* type) const {
    for (; type && type->slotCount; type = type->base) {
        if (type->pool != this) return false;
    }
    return true;
}

// Returns the inherited binding, empty when the member is new, or throws.
Binding ConstantPool::checkOverride(Traits* type, const TraitEntry& entry, Toplevel* toplevel) const {
    const Multiname& name = multinames[entry.name];
    Binding inherited;
    if (const Traits* base = type->base) {
        // Each class has a protected namespace of its own, so a protected name must be looked up
        // in the base's one.
        const bool isProtected = name.getNamespace() == type->protectedNs && base->protectedNs;
        inherited =
            base->findBinding(spell(isProtected ? base->protectedNs.get() : name.getNamespace(), name.name));
        // Only a member marked as an override gets this search; an unmarked one is simply new.
        if (!inherited && entry.overrides) inherited = findByOtherUri(type->base, name);
    }

    // Half of an accessor may be added to the inherited other half; that overrides nothing.
    const bool isMethod = entry.kind == TraitKind::kMethod;
    const bool sameKind = !inherited || (isMethod ? inherited.isMethod() : inherited.isAccessor());
    // Refused are an override with nothing to override, an unmarked member that replaces an
    // inherited one, and a method in place of an accessor or the reverse.
    if (sameKind && entry.overrides == entry.isPartOf(inherited)) return inherited;

    if (verbose && inherited) {
        core->console.write("illegal override in ")
            .writeTraits(type)
            .write(": ")
            .writeMultiname(&name)
            .write("\n");
    }
    core->throwVerifyError(toplevel, ErrorId::kIllegalOverride, name, type);
}

void ConstantPool::queueMethod(MethodInfo* method) {
    if (!method || method->flags & (MethodInfo::kEntered | MethodInfo::kQueued)) return;
    if (!pendingVerification_.add(method)) core->throwOutOfMemory();
    // Set only once the list has taken the method, or it would count as queued without ever being
    // verified.
    method->flags |= MethodInfo::kQueued;
}

void ConstantPool::queueTraitsMethods(const Traits* type) {
    for (MethodInfo* method : type->methods()) queueMethod(method);
}

// Takes from the end until the list is empty, so methods queued during a verification are dealt
// with in the same run.
void ConstantPool::runPendingVerification(Toplevel* toplevel) {
    while (!pendingVerification_.empty()) {
        const uint32_t last = pendingVerification_.size() - 1;
        MethodInfo* method = pendingVerification_[last];
        // Removed before verify runs, since anything queued meanwhile would move the end of the
        // list.
        pendingVerification_.removeAt(last);
        // It may have been called since, and an interface's method has nothing to verify.
        if (method->is(MethodInfo::kEntered) ||
            (method->is(MethodInfo::kAbstract) && !method->is(MethodInfo::kNative)))
            continue;
        method->verify(toplevel);
        // Reached only when verify returns; a method whose verification throws does not count as
        // entered.
        method->flags |= MethodInfo::kEntered;
    }
}

}  // namespace ork2
