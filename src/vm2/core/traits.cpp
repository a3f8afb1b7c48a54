/*
 * Builds type records and answers questions about them, and stores and releases what their
 * instances hold. A new type takes over its base's counts and supertypes. Name lookups and
 * metadata searches start at the type itself and climb the base links. On the instance side, start
 * values go in through storeInSlot, and a dying object gives its counted references back through
 * destroyInstance, whether its destructor or a finalizer leads there. Qualified names, object
 * texts and the vector type of an element are made at the first request and then kept in the type.
 */
#include "vm2/core/traits.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "memory/counting_record.h"
#include "vm2/core/core.h"
#include "vm2/core/object.h"
#include "vm2/core/plain_finalizer.h"
#include "vm2/core/pool.h"
#include "vm2/exec/function_object.h"

namespace ork2 {
namespace {

// The metadata of the nearest definition that has some.
template <class IsWanted>
MetadataPos findMetadata(const Traits* type, IsWanted isWanted) {
    for (; type; type = type->base) {
        for (const TraitEntry& entry : type->entries()) {
            // An entry without metadata does not end the search, so an override that has none
            // yields that of the definition it overrides.
            if (entry.metadataPos && isWanted(entry)) return {type->pool, entry.metadataPos};
        }
    }
    return {};
}

// The new type has the model's instance size and pool, but only two of its flags. It is not linked
// yet.
Traits* instantiate(String* name, Namespace* ns, const Traits* model, Traits* base) {
    Traits* type = Traits::newTraits(*model->core, base, 0, 0, model->sizeofInstance);
    type->flags |= model->flags & (Traits::kDynamic | Traits::kHoldsRow);
    type->pool = model->pool;
    type->ns = ns;
    type->name = name;
    return type;
}

}  // namespace

void storeInSlot(Rep rep, Atom value, void* place) {
    if (rep == Rep::kAtom) {
        *static_cast<AtomField*>(place) = value;
    } else if (isPointerRep(rep)) {
        Slot& word = *static_cast<Slot*>(place);
        auto* target = payload<GCRefCounted>(value.word());
        if (word) fromWord<GCRefCounted>(word)->decrementRef();
        word = toWord(target);
        // A stored null needs neither a count nor the barrier.
        if (!target) return;
        target->incrementRef();
        // Marking may already have passed the object that holds this place, so the collector must
        // be told of the new pointer.
        if (GC::marking()) GC::markStoredInto(place, target);
    } else {
        OrkCore::atomToNative(rep, value, place);
    }
}

ScopeTypeChain* ScopeTypeChain::make(OrkCore& core, const ScopeTypeChain* outer, uint32_t added,
                                     uint32_t expected) {
    const uint32_t inherited = outer ? outer->size : 0;
    // Summed in 64 bits, so that the three counts cannot wrap around to a small block.
    const uint64_t fullSize = uint64_t{inherited} + added + expected;
    auto* chain = new (core.allocRecord(sizeof(ScopeTypeChain) + fullSize * sizeof(Entry))) ScopeTypeChain;
    chain->size = inherited + added;
    chain->fullSize = uint32_t(fullSize);
    for (uint32_t i = 0; i < inherited; ++i) (*chain)[i] = (*outer)[i];
    return chain;
}

bool ScopeTypeChain::operator==(const ScopeTypeChain& other) const {
    auto same = [](const Entry& a, const Entry& b) { return a.type == b.type && a.isWith == b.isWith; };
    // The sizes come first because std::equal reads as many entries from the other chain. The
    // range goes to fullSize, so an expected entry beyond size counts too; outer is not compared.
    return size == other.size && fullSize == other.fullSize &&
           std::equal(&(*this)[0], &(*this)[fullSize], &other[0], same);
}

Traits::Traits(OrkCore& core, uint32_t tableSize, uint32_t sizeofInstance, uint32_t flags)
    : core(&core), flags(flags), sizeofInstance(sizeofInstance), supertypeMask_(tableSize - 1) {
    // The first interface gets 0xFFFFFFFF, the second 0xFFFFFFFE. In a table of 8 these become
    // places 7 and 6, while classes fill it from 0 upwards.
    if (isInterface()) place_ = ~core.interfaceCount++;
}

Traits* Traits::newTraits(OrkCore& core, Traits* base, uint32_t nameCount, uint32_t interfaceCount,
                          uint32_t sizeofInstance, uint32_t flags) {
    // The base itself and all of its supertypes. This is an upper bound, since an interface that
    // is reached twice is entered once.
    const uint32_t supertypeCount = interfaceCount + (base ? base->supertypeCount_ + 1 : 0);
    if (supertypeCount > kMaxSupertypes) core.throwOutOfMemory();
    // More than twice as many places as supertypes, so a probe always meets an empty one and ends.
    // 3 supertypes give 7 and thus 8 places; 4 give 9 and thus 16.
    const uint32_t tableSize = std::max(std::bit_ceil(supertypeCount * 2 + 1), kLeastTable);
    void* block = core.allocRecord(sizeof(Traits) + tableSize * sizeof(uint32_t));
    auto* type = new (counting_record::note(block)) Traits(core, tableSize, sizeofInstance, flags);
    type->bindings.reserve(nameCount);
    if (!base) return type;

    type->base = base;
    type->place_ = base->place_ + 1;
    type->addSupertype(base);
    type->slotCount = base->slotCount;
    type->methodCount = base->methodCount;
    if (sizeofInstance != base->sizeofInstance) {
        // The inherited slots lie farther back in the new type, so the offsets of the bases no
        // longer hold for every instance. As slotCount includes inherited slots, no base beyond
        // the first without any can have one.
        for (Traits* moved = base; moved && moved->slotCount; moved = moved->base) moved->flags |= kSlotsMove;
    }
    return type;
}

Traits* Traits::vectorOf(OrkCore& core, Traits* element) {
    const BuiltinTraits& builtin = core.traits;
    if (!element) return builtin.objectVector;
    if (element == builtin.intType) return builtin.intVector;
    if (element == builtin.uintType) return builtin.uintVector;
    if (element == builtin.number) return builtin.doubleVector;
    // Kept with the element's type, not by name: classes of two domains may have the same one.
    if (!element->vector_) {
        String* name = core.internString(core.concatStrings({"Vector.<", element->getQualifiedName(), ">"}));
        element->vector_ = instantiate(name, builtin.vector->ns, builtin.objectVector, builtin.objectVector);
        element->vector_->element = element;
    }
    return element->vector_;
}

Traits* Traits::newInstantiatedClassTraits(String* name, Namespace* ns, Traits* model) {
    return instantiate(name, ns, model, model->base);
}

void Traits::addSupertype(Traits* type) {
    auto add = [this](Traits* supertype) {
        uint32_t* entry = supertypeEntry(supertype);
        // Already entered by another way: it must not be counted again.
        if (*entry) return;
        *entry = toWord(supertype);
        ++supertypeCount_;
        if (GC::marking()) GC::markStoredInto(entry, supertype);
        if (supertype->isInterface()) flags |= kHasInterfaces;
    };
    add(type);
    type->forEachSupertype(add);
}

Binding Traits::findBinding(const Multiname& name) const {
    if (!name.isBinding()) return {};
    for (const Traits* type = this; type; type = type->base) {
        // The nearest type that knows the name decides. An ambiguous result is not zero either, so
        // it ends the search and does not fall through to a base.
        if (const uint32_t word = type->bindings.getMulti(name)) return Binding::fromWord(word);
    }
    return {};
}

Binding Traits::findLibraryMember(const Multiname& name) const {
    auto mayBeLibrary = [](const Namespace* ns) {
        return ns->kind() == Namespace::Kind::kPublic && !ns->uri()->empty();
    };
    if (!name.isBinding() || std::ranges::none_of(name.namespaces(), mayBeLibrary)) return {};
    for (const Traits* type = this; type; type = type->base) {
        // Types that are not from a builtin pool are passed over, but the climb goes on, since a
        // script's class may extend a library's.
        if (!type->pool || !type->pool->isBuiltin || type->isInterface()) continue;
        for (Namespace* ns : {core->coreNamespace, core->publicNamespace}) {
            if (const uint32_t word = type->bindings.getMulti(name.in(ns))) return Binding::fromWord(word);
        }
    }
    return {};
}

std::span<const TraitEntry> Traits::entries() const {
    // A type without entries may have no pool, which must not be touched then.
    return entryCount ? std::span(pool->traitEntries).subspan(firstEntry, entryCount)
                      : std::span<TraitEntry>();
}

void Traits::applySlotDefaults(ScriptObject* instance) const {
    // The instance may be of a subtype with a larger C++ object, which pushes these slots back by
    // the difference. With 32 bytes here and 48 there, an offset of 32 must reach byte 48.
    char* const start =
        reinterpret_cast<char*>(instance) + instance->traits()->sizeofInstance - sizeofInstance;
    for (const SlotDefault& slot : std::span(defaults_, defaultCount_)) {
        storeInSlot(slot.rep, slot.value, start + slot.offset);
    }
}

// Without a shape the properties are in the table. With one, their values fill the places inside
// the object first, and the rest lie in a separate row.
void ScriptObject::releaseProperties() {
    const Shape* const known = shape();
    if (!known) return table().destroy();
    const auto release = [](const ValueField* first, uint32_t count) {
        for (uint32_t i = 0; i < count; ++i) first[i].release();
    };
    release(fromWord<ValueField>(toWord(this) + known->firstPlace), std::min(known->count, known->inside));
    if (uint32_t& outside = row()) {
        // The larger of the two keeps the difference from going below zero. With 3 places inside,
        // 5 values leave 2 for the row, and 2 values leave none.
        release(fromWord<ValueField>(outside), std::max(known->count, known->inside) - known->inside);
        GC::free(fromWord(std::exchange(outside, 0)));
    }
    if (known->isBesideTable) table().destroy();
    shapeWord_ = 0;
}

void Traits::destroyInstance(ScriptObject* instance) const {
    char* const start = reinterpret_cast<char*>(instance);
    if (countedWords_) {
        Slot* const words = reinterpret_cast<Slot*>(instance + 1);
        // Each round clears the lowest set bit: 0b1010 visits word 1, then word 3. Each word is
        // emptied before its count drops.
        for (uint64_t rest = countedWords_; rest; rest &= rest - 1) {
            const Atom held = Atom::fromWord(std::exchange(words[std::countr_zero(rest)], 0));
            // A pointer without tag counts too.
            if (held.tag() < Atom::kUndefined && !held.isNull())
                payload<GCRefCounted>(held.word())->decrementRef();
        }
    } else if (hasCountedSlots_) {
        // The slower way, by slot type, for instances whose counted words the bit mask does not
        // cover. The offsets fit because the callers here pass the instance's own type.
        for (const SlotInfo& slot : slots()) {
            if (slot.rep == Rep::kAtom) {
                *reinterpret_cast<AtomField*>(start + slot.offset) = Atom::null();
            } else if (isPointerRep(slot.rep)) {
                Slot& word = *reinterpret_cast<Slot*>(start + slot.offset);
                if (word) fromWord<GCRefCounted>(word)->decrementRef();
                word = 0;
            }
        }
    }
    if (hashtableOffset != kNoHashtable) instance->releaseProperties();
}

// Stands here so that releasing becomes a part of it.
ScriptObject::~ScriptObject() {
    traits()->destroyInstance(this);
}

// Its block is free right after that.
[[gnu::flatten]] void finalizePlain(GCRefCounted& dying) {
    auto& object = static_cast<ScriptObject&>(dying);
    const Traits& type = *object.traits();
    if (type.core->hooks) return object.finalize();  // a sampler may want to hear of it
    type.destroyInstance(&object);
    // No destructor runs on this path, so the delegate is let go by hand.
    object.delegate = nullptr;
}

FunctionObject::~FunctionObject() {
    env.scope->~ScopeChain();  // its own
}

[[gnu::flatten]] void finalizeFunction(GCRefCounted& dying) {
    auto& function = static_cast<FunctionObject&>(dying);
    // The qualified call names the destructor directly, without virtual dispatch.
    function.core().hooks ? function.finalize() : function.FunctionObject::~FunctionObject();
}

String* Traits::getQualifiedName() {
    if (!qualifiedName_) {
        String* text = Multiname(ns, name, true).format(*core);
        // A class object's type is named with a "$" at the end: "a.b::Name$" is kept as
        // "a.b::Name".
        qualifiedName_ = text->view().ends_with('$') ? text->substring(0, text->length() - 1) : text;
    }
    return qualifiedName_;
}

// Libraries tell types by it, so it is asked for often.
String* Traits::getObjectText() {
    if (!objectText_) {
        const bool isClass = itraits && isSubtypeOf(core->traits.classType);
        objectText_ = core->internString(
            core->concatStrings({isClass ? "[class " : "[object ", isClass ? itraits->name : name, "]"}));
    }
    return objectText_;
}

String* Traits::format() const {
    if (!name) return core->concatStrings({"Traits@", core->toHexString(toWord(this))});
    return Multiname::formatQName(*core, ns, name);
}

MetadataPos Traits::getSlotMetadataPos(uint32_t slot) const {
    // Slots and dispatch ids are numbered apart, so slot 3 and method 3 can both exist; isSlot
    // tells them apart.
    return findMetadata(this, [&](const TraitEntry& entry) { return entry.isSlot() && entry.place == slot; });
}

MetadataPos Traits::getMethodMetadataPos(uint32_t dispId) const {
    return findMetadata(this,
                        [&](const TraitEntry& entry) { return !entry.isSlot() && entry.place == dispId; });
}

}  // namespace ork2
