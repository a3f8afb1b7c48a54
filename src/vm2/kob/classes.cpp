// KobParser: classes and scripts, and the members of every kind of type.
#include <algorithm>

#include "vm2/core/object.h"
#include "vm2/kob/native_library.h"
#include "vm2/kob/sections.h"

namespace ork2 {
namespace {

using Naming = MethodInfo::Naming;

// As the listing calls them, by TraitKind; null where a file may not have the kind.
constexpr const char* kTraitKindNames[kTraitKindMask + 1] = {"slot",  "method", "getter", "setter",
                                                             "class", nullptr,  "const"};

// The file marks a class as sealed while Traits marks it as dynamic, so the first test is
// inverted. A byte of 0 gives kDynamic alone, and sealed plus final gives kFinal alone.
uint32_t traitsFlagsOf(uint8_t classFlags) {
    uint32_t flags = 0;
    if (!(classFlags & kClassSealed)) flags |= Traits::kDynamic;
    if (classFlags & kClassFinal) flags |= Traits::kFinal;
    if (classFlags & kClassInterface) flags |= Traits::kInterface;
    return flags;
}

// Each class has a protected namespace of its own, in which it also finds the protected members of its bases.
void inheritProtectedBindings(Traits& type) {
    // Each protected entry of the base is added again under the namespace of the derived type,
    // with the same binding word, so slot and method ids carry over. One level is enough, because
    // the table of the base already holds the copies made from its own base. parseTraits calls
    // this before it reads any member, so that bindSlot and bindMethod see the copies.
    if (!type.base || !type.base->protectedNs || !type.protectedNs) return;
    type.base->bindings.forEach([&](const MultinameHashtable::Entry& entry) {
        if (entry.ns() == type.base->protectedNs)
            type.bindings.add(entry.name(), type.protectedNs, entry.value, entry.since());
    });
}

}  // namespace

// --- Instances

void KobParser::parseInstanceInfos() {
    const uint32_t count = beginSection("class_count");
    reserve(pool_.instanceTraits, count);
    reserve(pool_.classInits, count);
    // Null stands for a class whose class object is not parsed yet. checkClassTrait tells by it
    // that a trait refers to a class too early.
    for (uint32_t i = 0; i < count; ++i) pool_.classInits.add(nullptr);
    for (uint32_t i = 0; i < count; ++i) {
        Traits* type = parseInstanceInfo(i);
        pool_.instanceTraits.add(type);
        // The type gets its name only once it is complete. Where the name already resolves, the
        // earlier type keeps it, and the later class is reached by its index in instanceTraits.
        if (!pool_.getTraits(pool_.spell(type->ns, type->name)))
            pool_.namedTraits.add(type->name, type->ns, type);
    }
}

// The fields must be read in file order, yet newTraits needs the size and the number of supertypes
// up front. So the head is gathered first, parseTraits then allocates the type and reads its
// members, and whatever needs the finished type follows: the checks of interfaces, the initializer
// and the list of interfaces.
Traits* KobParser::parseInstanceInfo(uint32_t index) {
    beginItem();
    const Multiname& name = pool_.multiname(readQNameIndex());
    TypeHead head{.base = parseBase(name), .ns = name.getNamespace(), .name = name.name};
    const uint8_t classFlags = in_.u8();
    head.flags = traitsFlagsOf(classFlags);
    if (classFlags & kClassHasProtectedNs) head.protectedNs = readNamespace();
    // The list is read a second time from here by addInterfaces, once there is a type to add to.
    const uint32_t interfacesPos = in_.position();
    head.interfaceCount = countInterfaces(name);
    MethodInfo* init = checkMethodIndex(in_.u30());
    if (pool_.verbose) {
        out_.format("    %d:instance[%d] ", itemOffset_, index).writeMultiname(&name);
        if (head.base) out_.write(" extends ").writeTraits(head.base);
        out_.format(" interface_count=%d iinit_index=%d\n", KobReader(pool_, interfacesPos, toplevel_).u30(),
                    init->id);
    }

    const NativeClass* native = nativeClass(index);
    // An instance must have room for the native part of its base and for that of its own native
    // class, so the larger one counts. With a base of 48 bytes and a native class of 64 it is 64;
    // with neither it is the size of a ScriptObject.
    head.nativeSize = std::max(head.base ? head.base->sizeofInstance : uint32_t{sizeof(ScriptObject)},
                               native ? native->instanceSize : 0);
    Traits* type = parseTraits(head);
    if (!core_.traits.object) core_.traits.object = type;  // the first class of the core library
    // Known only after parseTraits, which counts the slots while it binds them.
    if (type->isInterface() && type->slotCount) in_.fail(ErrorId::kOnlyMethods, type);
    if (type->isInterface() && head.base) in_.fail(ErrorId::kCannotExtend, name, head.base);
    bindInitializer(init, type, Naming::kInstanceInit);
    addInterfaces(*type, interfacesPos);
    return type;
}

// Reads the index of the base and returns null for a class without one. The checks run before the
// type is allocated, so no type is ever built on a refused base.
Traits* KobParser::parseBase(const Multiname& className) {
    Traits* base = pool_.getTraitsOrThrow(in_.u30(), toplevel_);
    if (!base) return nullptr;
    // The types of class objects and of functions are refused by identity, whatever their flags
    // say.
    if (base->is(Traits::kFinal) || base == core_.traits.classType || base == core_.traits.function) {
        if (pool_.verbose)
            out_.writeMultiname(&className).write(" can't extend final class ").writeTraits(base).write("\n");
        in_.fail(ErrorId::kFinalBase, className);
    }
    if (base->isInterface()) in_.fail(ErrorId::kCannotExtend, className, base);
    return base;
}

// An upper bound of the supertypes that the list adds.
uint32_t KobParser::countInterfaces(const Multiname& className) {
    // Each interface counts for itself and for all its supertypes, and one reached twice is
    // counted twice, hence only a bound. Interfaces with 2 and 0 supertypes give 3 + 1 = 4.
    uint32_t bound = 0;
    for (uint32_t left = in_.count(); left; --left) {
        const Traits* interface = pool_.getTraitsOrThrow(in_.u30(), toplevel_);
        if (!interface || !interface->isInterface())
            in_.fail(ErrorId::kCannotImplement, className, interface);
        // Capped one above the limit, so that a long list can't overflow the sum while an excess
        // still shows.
        bound = std::min(bound + interface->supertypeCount() + 1, Traits::kMaxSupertypes + 1);
    }
    return bound;
}

// Uses a reader of its own, since in_ has moved past the members by now and must stay there.
// countInterfaces has already gone through the same list and refused whatever is no interface, so
// nothing is checked again.
void KobParser::addInterfaces(Traits& type, uint32_t listPos) {
    KobReader list(pool_, listPos, toplevel_);
    for (uint32_t i = 0, count = list.u30(); i < count; ++i) {
        Traits* interface = pool_.getTraitsOrThrow(list.u30(), toplevel_);
        type.addSupertype(interface);
        if (pool_.verbose) out_.format("        interface[%d]=", i).writeTraits(interface).write("\n");
    }
}

// Null both for a file without native classes and for an index past their table. The callers then
// fall back to the plain object sizes.
const NativeClass* KobParser::nativeClass(uint32_t index) const {
    return natives_ && index < natives_->classes.size() ? natives_->classes[index] : nullptr;
}

// Makes init the initializer of the type. A method that already belongs to a type is refused
// first, so two types can't share one initializer.
void KobParser::bindInitializer(MethodInfo* init, Traits* type, Naming naming) {
    if (init->declaringTraits) in_.fail(ErrorId::kAlreadyBound, init, init->declaringTraits.get());
    init->makeMethodOf(type);
    init->setNaming(naming);
    // Only the initializers of classes and scripts get these flags; those of instances stay as
    // they are.
    if (naming != Naming::kInstanceInit) {
        if (!core_.compileInitializers) init->flags |= MethodInfo::kInterpretOnly;
        if (pool_.isBuiltin) init->flags |= MethodInfo::kStartsLibrary;
    }
    type->init = init;
}

// --- Class objects and scripts

void KobParser::parseClassInfos() {
    // This section has no count, as it holds one item for each instance type in the same order.
    // beginSection would read a count, so the start is set by hand.
    sectionStart_ = in_.position();
    for (uint32_t i = 0; i < pool_.instanceTraits.size(); ++i) {
        beginItem();
        Traits* instances = pool_.instanceTraits[i];
        MethodInfo* init = checkMethodIndex(in_.u30());
        if (pool_.verbose) {
            out_.format("    %d:class[%d] ", itemOffset_, i).writeNamespace(instances->ns);
            out_.format("::%S cinit_index=%d\n", instances->name.get(), init->id);
        }
        const NativeClass* native = nativeClass(i);
        // The class object has a type of its own, named after the class with a "$" added: Point
        // gives Point$. It shares the namespaces of the instance type.
        Traits* type =
            parseTraits({.base = core_.traits.classType,
                         .ns = instances->ns,
                         .name = core_.internString(core_.concatStrings({instances->name.get(), "$"})),
                         .protectedNs = instances->protectedNs,
                         .flags = Traits::kDynamic | Traits::kFinal,
                         .nativeSize = native ? native->classSize : uint32_t{sizeof(ClassClosure)}});
        type->nativeInfo = native;
        type->itraits = instances;
        bindInitializer(init, type, Naming::kClassInit);
        // Set after the members are parsed, so a class trait in a class object can refer to
        // earlier classes but not to the class itself.
        pool_.classInits[i] = init;
    }
}

void KobParser::parseScriptInfos() {
    const uint32_t count = beginSection("script_count");
    reserve(pool_.scripts, count);
    for (uint32_t i = 0; i < count; ++i) {
        beginItem();
        MethodInfo* init = checkMethodIndex(in_.u30());
        if (pool_.verbose) out_.format("    %d:script[%d] init_index=%d\n", itemOffset_, i, init->id);
        Traits* type = parseTraits({.base = core_.traits.object,
                                    .ns = core_.publicNamespace,
                                    .name = core_.names.global,
                                    .flags = Traits::kDynamic | Traits::kFinal,
                                    .nativeSize = sizeof(ScriptObject),
                                    .isScript = true});
        type->scope = ScopeTypeChain::make(core_, nullptr, 0);
        bindInitializer(init, type, Naming::kScriptInit);
        // The list holds initializers, and the type of a script is reached through the
        // declaringTraits of its initializer.
        pool_.scripts.add(init);
    }
}

// --- Members

Traits* KobParser::parseTraits(const TypeHead& head) {
    // Common to instances, class objects and scripts. The number of members comes first in the
    // file, since the type is allocated for that many.
    const uint32_t count = in_.count();
    if (pool_.verbose) out_.format("        trait_count=%d\n", count);
    Traits* type =
        Traits::newTraits(core_, head.base, count, head.interfaceCount, head.nativeSize, head.flags);
    type->ns = head.ns;
    type->name = head.name;
    type->protectedNs = head.protectedNs;
    type->pool = &pool_;
    inheritProtectedBindings(*type);

    // The entries of one type form a single run in the list shared by the pool, told by its start
    // and length. That holds because no other type is parsed before this loop ends.
    type->firstEntry = uint32_t(pool_.traitEntries.size());
    // A limit of 0 means that the slot ids of the file are not used and slots are numbered as they
    // come. Otherwise no id may exceed the number of members.
    const uint32_t maxSlotId = pool_.canUseSlotIds(head.base) ? count : 0;
    for (uint32_t i = 0; i < count; ++i) parseTrait(*type, head.isScript, maxSlotId);
    type->entryCount = uint32_t(pool_.traitEntries.size()) - type->firstEntry;
    return type;
}

// Reads one member and binds it. Binding has to wait until the metadata at the end is read,
// because the version and some of the method flags come from there.
void KobParser::parseTrait(Traits& type, bool isScript, uint32_t maxSlotId) {
    TraitEntry entry{};
    entry.name = readQNameIndex();
    // The low bits hold the kind, the others the attributes. The table of names covers every
    // masked value, so an unknown kind finds null and is refused.
    const uint8_t kindByte = in_.u8(), kind = kindByte & kTraitKindMask;
    if (!kTraitKindNames[kind]) in_.fail(ErrorId::kUnsupportedTraitKind, int32_t{kind});
    entry.kind = TraitKind(kind);
    entry.overrides = kindByte & kTraitOverride;
    const uint32_t fileId = in_.u30();  // of a slot from 1, or 0 for "the next"; that of a method is ignored
    entry.subject = in_.u30();
    if (entry.kind == TraitKind::kSlot || entry.kind == TraitKind::kConst) {
        checkIndex(entry.subject, pool_.multinames.size());
        entry.value = in_.u30();
        // The kind byte is in the file only if the value index isn't 0. Reading it regardless
        // would shift all that follows.
        if (entry.value) entry.valueKind = ConstantKind(in_.u8());
    }

    Annotation annotation;
    if (kindByte & kTraitHasMetadata) {
        entry.metadataPos = in_.position();
        annotation = parseTraitMetadata();
    }
    entry.since = annotation.since;

    if (entry.isSlot()) {
        bindSlot(type, entry, maxSlotId ? fileId : 0, maxSlotId);
        if (entry.kind == TraitKind::kClass) checkClassTrait(entry, isScript);
    } else {
        if (kindByte & kTraitFinal) annotation.methodFlags |= MethodInfo::kFinal;
        if (entry.overrides) annotation.methodFlags |= MethodInfo::kOverride;
        bindMethod(type, entry, annotation.methodFlags);
    }
    if (pool_.verbose) listTrait(entry, fileId, kindByte & kTraitFinal);
    // Stored last, because the list takes a copy and binding fills in the place.
    pool_.traitEntries.push_back(entry);
}

// Merges all annotations of a member: the highest version wins and the method flags add up.
// Versions 3 and 5 give 5.
KobParser::Annotation KobParser::parseTraitMetadata() {
    Annotation all;
    for (uint32_t left = in_.count(); left; --left) {
        const uint32_t index = in_.u30();
        if (index >= annotations_.size())
            in_.fail(ErrorId::kPoolIndexRange, index, uint32_t(annotations_.size()));
        all.since = std::max(all.since, annotations_[index].since);
        all.methodFlags |= annotations_[index].methodFlags;
        if (pool_.verbose) {
            out_.format("            [%S]\n",
                        pool_.strings[KobReader(pool_, pool_.metadata[index], toplevel_).u30()].get());
        }
    }
    return all;
}

// File ids start at 1 and places at 0: id 3 gives place 2 and raises slotCount to at least 3. Id 0
// takes the place after the last one so far.
void KobParser::bindSlot(Traits& type, TraitEntry& entry, uint32_t slotId, uint32_t maxSlotId) {
    const Multiname& name = pool_.multiname(entry.name);
    if (slotId > maxSlotId) in_.fail(ErrorId::kCorruptKob);
    entry.place = slotId ? slotId - 1 : type.slotCount;
    type.slotCount = std::max(type.slotCount, entry.place + 1);
    // A place below the slot count of the base would fall on an inherited slot.
    if (type.base && entry.place < type.base->slotCount)
        in_.fail(ErrorId::kIllegalOverride, name, type.base.get());
    // Also refuses a name copied from the protected members of the base, since those are in this
    // table already.
    if (type.bindings.get(name.name, name.getNamespace())) in_.fail(ErrorId::kCorruptKob);

    // Only kSlot can be written to as a variable; classes and constants are both bound as
    // constants.
    const Binding binding(entry.kind == TraitKind::kSlot ? Binding::kVariable : Binding::kConstant,
                          entry.place);
    type.bindings.add(name.name, name.getNamespace(), binding.word(), entry.since);
}

// The class must be parsed already. While instances are parsed all entries are still null, so a
// class trait in an instance is refused.
void KobParser::checkClassTrait(const TraitEntry& entry, bool isScript) {
    const uint32_t index = entry.subject;
    if (index >= pool_.classInits.size()) in_.fail(ErrorId::kClassIndexRange, index, pool_.classInits.size());
    if (!pool_.classInits[index]) in_.fail(ErrorId::kClassBeforeDefinition, index);
    if (!entry.metadataPos) return;
    // Metadata on a class that a script defines goes to the type of its instances, elsewhere to
    // the type of the class object.
    Traits* classType = pool_.classInits[index]->declaringTraits;
    (isScript ? classType->itraits.get() : classType)->metadataPos = {&pool_, entry.metadataPos};
}

// Gives the method its id. An override takes the id it inherits, so that a call through the base
// reaches it; otherwise a new one is drawn from methodCount.
void KobParser::bindMethod(Traits& type, TraitEntry& entry, uint32_t methodFlags) {
    const bool isMethod = entry.kind == TraitKind::kMethod, isGetter = entry.kind == TraitKind::kGetter;
    MethodInfo* method = checkMethodIndex(entry.subject);
    if (!method->makeMethodOf(&type)) in_.fail(ErrorId::kCorruptKob);
    method->setNaming(isMethod ? Naming::kMethod : isGetter ? Naming::kGetter : Naming::kSetter, entry.name);
    method->flags |= methodFlags;

    const Multiname& name = pool_.multiname(entry.name);
    const Binding inherited = pool_.checkOverride(&type, entry, toplevel_);
    const Binding own = Binding::fromWord(type.bindings.get(name.name, name.getNamespace()));
    Binding binding;
    if (isMethod) {
        // A second method of one name shares the first one's id, which linking then refuses.
        binding = inherited        ? inherited
                  : own.isMethod() ? own
                                   : Binding(Binding::kMethod, type.methodCount++);
        entry.place = binding.index();
    } else {
        // The own binding goes first, as it may already hold the other half of the pair.
        const Binding current = own ? own : inherited;
        if (current && !current.isAccessor()) in_.fail(ErrorId::kCorruptKob);
        // A new accessor reserves two ids, for getter and setter. With methodCount at 5 a getter
        // takes id 5 and leaves the count at 7. A setter of that name then finds the binding,
        // keeps id 5 and only adds its kind.
        const uint32_t id = current ? current.index() : std::exchange(type.methodCount, type.methodCount + 2);
        binding =
            Binding(Binding::Kind(current.kind() | (isGetter ? Binding::kGetter : Binding::kSetter)), id);
        entry.place = isGetter ? binding.getterId() : binding.setterId();
    }
    type.bindings.add(name.name, name.getNamespace(), binding.word(), entry.since);
}

// Must run after binding, since it prints the place, and for a class it relies on checkClassTrait
// having refused a null entry.
void KobParser::listTrait(const TraitEntry& entry, uint32_t fileId, bool isFinal) {
    const Multiname& name = pool_.multiname(entry.name);
    out_.format("            %s name=%S", kTraitKindNames[size_t(entry.kind)],
                Multiname::formatQName(core_, name.getNamespace(), name.name));
    if (entry.kind == TraitKind::kClass) {
        out_.format(" slot_id=%d type=", entry.place)
            .writeTraits(pool_.classInits[entry.subject]->declaringTraits);
    } else if (entry.isSlot()) {
        out_.format(" slot_id=%d value_index=%d type=", entry.place, entry.value)
            .writeMultiname(&multinameAt(entry.subject));
    } else {
        out_.format(" disp_id=%d (ignored) method_info=%d attr=%s%s", fileId, entry.subject,
                    isFinal ? "final" : "virtual", entry.overrides ? "|override" : "");
    }
    out_.write("\n");
}

}  // namespace ork2
