// Completes a type at its first use: lays out the slots, places the methods, and checks that each method fits
// what it overrides or implements.
#include <algorithm>
#include <utility>

#include "vm2/core/core.h"
#include "vm2/core/object.h"
#include "vm2/core/pool.h"

namespace ork2 {
namespace {

// Hands out offsets in the order of asking. A Number lies at a multiple of 8, and the gap that this may leave
// goes to the next small slot.
class SlotLayout {
  public:
    // The start must lie past the C++ object, as offset 0 means "no gap" here and "not yet
    // defined" in the slot table.
    explicit SlotLayout(uint32_t start) : size_(start) {}

    uint32_t place(Rep rep) {
        // One gap is enough: while it is open size_ stays a multiple of 8, because small slots
        // fill the gap before they append. With 4-byte slots and a start of 20, a Number leaves
        // the gap at 20 and lies at 24; the next small slot gets 20, and the one after it 32.
        if (rep != Rep::kNumber) return hole_ ? std::exchange(hole_, 0) : append(sizeof(Slot));
        if (size_ % sizeof(double)) hole_ = append(sizeof(Slot));
        return append(sizeof(double));
    }
    uint32_t append(uint32_t bytes) { return std::exchange(size_, size_ + bytes); }
    uint32_t size() const { return size_; }

  private:
    uint32_t size_;
    uint32_t hole_ = 0;
};

// Tells whether a default needs no entry in the defaults table because zeroed memory already reads
// as it. An atom slot is always recorded. For the other forms a word up to kTagMask is a bare tag
// with nothing above it.
bool readsAsZero(Rep rep, Atom value) {
    if (rep == Rep::kAtom) return false;
    return value.isNumber() ? value.numberValue() == 0 : value.w <= Atom::kTagMask;
}

}  // namespace

// Links one type, once. The constructor sizes the tables and copies what is inherited, and link()
// adds the type's own members, so the base must be linked by then and the type's counts must be
// final.
class TraitsLinker {
  public:
    // The layout goes on where the base's ends: this type's C++ object, then room for what the
    // base has beyond its own. The members are initialised in the order of their declaration, so
    // layoutBase_ is ready when layout_ reads it.
    TraitsLinker(Traits& type, Toplevel* toplevel)
        : type_(type),
          // All that Object has beyond its C++ object is a table, which sealed subclasses must not carry.
          layoutBase_(type.base != type.core->traits.object ? type.base.get() : nullptr),
          core_(*type.core),
          toplevel_(toplevel),
          layout_(type.sizeofInstance + (layoutBase_ ? layoutBase_->extraSize() : 0)) {
        copyBaseTables();
    }

    void link() {
        for (const TraitEntry& entry : type_.entries())
            entry.isSlot() ? defineSlot(entry) : placeMethod(entry);
        // Needs all entries done, since a slot counts as missing when it still has no offset, and
        // has to precede finishLayout(), which closes the size and looks at the defaults.
        defineMissingSlots();
        finishLayout();
        // The checks below compare types by pointer, so each signature has to be resolved before
        // them.
        for (MethodInfo* method : type_.methods()) {
            if (method) method->resolveSignature(toplevel_);
        }
        if (!checkOverrides() || !checkInterfaces()) {
            fail(ErrorId::kIllegalOverride, Multiname(type_.ns, type_.name), &type_);
        }
        // Set last: fail() throws, so a type that breaks a rule is not marked as linked.
        type_.flags |= Traits::kLinked;
    }

    // Gives a slot its type, form and offset. Entries, missing slots and the variable of a catch
    // all come through here, and each call adds at most one default.
    void defineSlot(uint32_t index, Traits* slotType, ConstantRef start) {
        const Atom value = type_.pool->getDefaultValue(start, slotType, toplevel_);
        Traits::SlotInfo& slot = type_.slots_[index];
        slot.type = slotType;
        slot.rep = repOf(slotType);
        slot.offset = layout_.place(slot.rep);
        if (readsAsZero(slot.rep, value)) return;

        Traits::SlotDefault& added = type_.defaults_[type_.defaultCount_++];
        added.offset = slot.offset;
        added.rep = slot.rep;
        added.value = value;
    }

  private:
    // An empty table stays null. The size is computed in 64 bits, so a large count cannot wrap
    // before allocRecord sees it.
    template <class T>
    void allocate(T*& table, uint32_t count) {
        GC::writeBarrier(&table,
                         count ? static_cast<T*>(core_.allocRecord(uint64_t{count} * sizeof(T))) : nullptr);
    }

    [[noreturn]] void fail(ErrorId id, ErrorArg a = {}, ErrorArg b = {}) {
        core_.throwVerifyError(toplevel_, id, a, b);
    }

    // Inherited slots keep their place relative to the end of the C++ object.
    uint32_t shift() const { return type_.sizeofInstance - type_.base->sizeofInstance; }

    void copyBaseTables() {
        const Traits* base = type_.base;
        const auto slotEntries = uint32_t(std::ranges::count_if(type_.entries(), &TraitEntry::isSlot));
        // slotCount includes the inherited slots, so it must not be less than the base's, or this
        // unsigned difference wraps.
        const uint32_t ownSlots = type_.slotCount - (base ? base->slotCount : 0);
        allocate(type_.slots_, type_.slotCount);
        allocate(type_.methods_, type_.methodCount);
        allocate(type_.defaults_,
                 ownSlots + slotEntries);  // a file may define a slot twice, and another never
        // Only defaults of this type's own slots are listed; those of the base are not copied.
        type_.defaultCount_ = 0;
        if (!base) return;

        for (uint32_t i = 0; i < base->slotCount; ++i) {
            type_.slots_[i] = base->slots_[i];
            type_.slots_[i].offset += shift();
        }
        // Copied one by one, because each pointer stored in a collected block has to pass the
        // write barrier.
        for (uint32_t i = 0; i < base->methodCount; ++i)
            GC::writeBarrier(type_.methods_ + i, base->methods_[i]);
        type_.flags |= base->flags & Traits::kDictionary;
    }

    void defineSlot(const TraitEntry& entry) {
        ConstantPool& pool = *type_.pool;
        // For a class the subject is an index into classInits, and the slot's type is the one that
        // declares that initializer. For the other kinds it names the type, and a name that cannot
        // be resolved throws.
        Traits* slotType = entry.kind == TraitKind::kClass
                               ? pool.classInits[entry.subject]->declaringTraits.get()
                               : pool.getTraitsOrThrow(entry.subject, toplevel_);
        defineSlot(entry.place, slotType, {entry.value, entry.valueKind});
    }

    void defineMissingSlots() {
        for (uint32_t i = 0; i < type_.slotCount; ++i) {
            // Inherited and defined slots have an offset by now, and none of those is 0.
            if (type_.slots_[i].offset) continue;
            if (type_.pool->verbose) {
                core_.console.format("WARNING: slot %d on ", i + 1)
                    .writeTraits(&type_)
                    .write(" not defined by compiler.  Using *\n");
            }
            // A null type makes the slot untyped. This happens whether verbose or not; only the
            // warning depends on that.
            defineSlot(i, nullptr, {});
        }
    }

    void placeMethod(const TraitEntry& entry) {
        // A filled place holds an inherited method or one that an earlier entry put there. An
        // overriding entry replaces it, and any other entry is refused.
        MethodInfo*& place = type_.methods_[entry.place];
        // The parser has seen to it that exactly what is inherited is declared as overriding.
        if (place && !entry.overrides) fail(ErrorId::kDuplicateDispId, place, entry.place);
        GC::writeBarrier(&place, type_.pool->methods[entry.subject].get());
    }

    // An inherited table lies within the part taken over from the base, so it only moves by the
    // shift: from 40 to 48 for a shift of 8. Otherwise a dynamic type gets its own behind all
    // slots, which is why totalSize is read after that.
    void finishLayout() {
        if (layoutBase_ && layoutBase_->hashtableOffset != Traits::kNoHashtable) {
            type_.hashtableOffset = int32_t(layoutBase_->hashtableOffset + shift());
        } else if (type_.isDynamic()) {
            type_.hashtableOffset = int32_t(layout_.append(sizeof(Hashtable)));
        }
        type_.totalSize = layout_.size();
        noteCountedSlots();

        // The flag is set only when there are defaults to store. A bytecode init must have its
        // body by then; a native one is marked without that test.
        if (MethodInfo* init = type_.init; init && type_.defaultCount_) {
            if (!init->is(MethodInfo::kNative) && !static_cast<BytecodeMethod*>(init)->hasBody()) {
                fail(ErrorId::kCorruptKob);
            }
            init->flags |= MethodInfo::kSetsSlotDefaults;
        }
    }

    // Maps the words behind the ScriptObject that hold an atom or a pointer, one bit each: slots
    // at words 1 and 3 give binary 1010.
    void noteCountedSlots() {
        constexpr size_t kWords = 64;
        uint64_t words = 0;
        bool areNear = true;
        for (const Traits::SlotInfo& slot : type_.slots()) {
            if (slot.rep != Rep::kAtom && !isPointerRep(slot.rep)) continue;
            const size_t word = (slot.offset - sizeof(ScriptObject)) / sizeof(Slot);
            // The remainder keeps the shift below 64 and still sets some bit for a far slot. So
            // word 70 sets bit 6: hasCountedSlots_ becomes true, while countedWords_ is left 0
            // because the map would name the wrong word.
            words |= uint64_t{1} << word % kWords;
            areNear &= word < kWords;
        }
        type_.hasCountedSlots_ = words;
        type_.countedWords_ = areNear ? words : 0;
    }

    // --- The checks write their findings to the console, whether it is verbose or not.

    bool checkOverrides() {
        const uint32_t inherited = type_.base ? type_.base->methodCount : 0;
        for (uint32_t id = 0; id < inherited; ++id) {
            MethodInfo* virt = type_.base->methods_[id];
            // A method that was not overridden is the same pointer in both tables and passes at
            // once. The first mismatch ends the search, unlike in checkInterfaces().
            if (virt && !checkOverrideSignatures(virt, type_.methods_[id])) return false;
        }
        return true;
    }

    bool checkInterfaces() {
        bool ok = true;
        if (type_.isInterface()) return ok;
        type_.forEachSupertype([&](const Traits* interface) {
            if (!interface->isInterface()) return;
            // The &= still runs the check after a failure, so the console names every member that
            // does not fit before the type is refused.
            interface->bindings.forEach([&](const auto& member) { ok &= checkMember(*interface, member); });
        });
        return ok;
    }

    // The ids in `wanted` index the interface's methods and those in `found` index this type's, so
    // the two must not be mixed.
    bool checkMember(const Traits& interface, const MultinameHashtable::Entry& member) {
        const Binding wanted = Binding::fromWord(member.value);
        const Binding found = findImplementation(member, wanted);
        auto fits = [&](uint32_t wantedId, uint32_t foundId) {
            return checkOverrideSignatures(interface.methods_[wantedId], type_.methods_[foundId]);
        };
        auto missing = [&](const char* what) {
            PrintWriter& out = core_.console.format("\n%s not implemented ", what);
            if (wanted.isMethod()) {
                out.writeObject(interface.methods_[wanted.index()]);
            } else {
                out.writeNamespace(member.ns()).format("::%S", member.name());
            }
            out.format("\n   over-binding %d in ", found.word()).writeTraits(&type_).write("\n");
            return false;
        };

        if (wanted.isMethod())
            return found.isMethod() ? fits(wanted.index(), found.index()) : missing("method");
        if (!found.isAccessor()) return missing("accessor");
        // Each half is checked only if the interface asks for it: a getter alone is met by an
        // accessor that has both, and the extra setter is not looked at.
        bool ok = true;
        if (wanted.hasGetter())
            ok &= found.hasGetter() ? fits(wanted.getterId(), found.getterId()) : missing("getter");
        if (wanted.hasSetter())
            ok &= found.hasSetter() ? fits(wanted.setterId(), found.setterId()) : missing("setter");
        return ok;
    }

    // A public member implements an interface's, and is bound under the interface's namespace too.
    Binding findImplementation(const MultinameHashtable::Entry& member, Binding wanted) {
        auto isSameKind = [&](Binding b) { return wanted.isMethod() ? b.isMethod() : b.isAccessor(); };
        const Binding exact = type_.findBinding(type_.pool->spell(member.ns(), member.name()));
        const Binding inPublic = type_.findBinding(type_.pool->spell(core_.publicNamespace, member.name()));
        // A subclass may have added the other half of an accessor since its base was bound this way.
        const bool isOutdated =
            exact.isAccessor() && inPublic.isAccessor() && exact.index() == inPublic.index();
        // The exact binding stands if it is of the right kind and current, if the public one
        // cannot replace it, or if both are the same. Say a base bound a getter under the
        // interface's namespace and a subclass adds the setter: both bindings share an index but
        // differ in their words, so the public one is taken.
        if ((isSameKind(exact) && !isOutdated) || !isSameKind(inPublic) || exact == inPublic) return exact;
        // The walk in checkInterfaces() goes over an interface's bindings, and this type is no
        // interface, so adding here does not disturb it.
        type_.bindings.add(member.name(), member.ns(), inPublic.word());
        return inPublic;
    }

    // Types must be identical, not merely compatible: a narrower return type or a wider parameter
    // is refused too. The receiver alone has a looser rule, in checkReceiver().
    bool checkOverrideSignatures(MethodInfo* virt, MethodInfo* over) {
        if (virt == over) return true;
        PrintWriter& out = core_.console;
        auto differ = [&](Traits* virtType, Traits* overType) {
            out.write("   virt ").writeTraits(virtType).format(" %m\n", virt);
            out.write("   over ").writeTraits(overType).format(" %m\n", over);
            return false;
        };

        if (virt->returnType != over->returnType) {
            out.write("\nreturn types dont match\n");
            return differ(virt->returnType, over->returnType);
        }
        if (virt->paramCount != over->paramCount || virt->optionalCount != over->optionalCount) {
            out.write("\nparam count mismatch\n");
            out.format("   virt params=%d optional=%d %m\n", virt->paramCount, virt->optionalCount, virt);
            out.format("   over params=%d optional=%d %m\n", over->paramCount, over->optionalCount, over);
            return false;
        }
        if (!checkReceiver(virt->paramType(0), *over)) {
            out.write("\nparam 0 incompatible\n");
            return differ(virt->paramType(0), &type_);
        }
        // Parameter 0 is the receiver and is not part of paramCount, hence the start at 1 and the
        // inclusive end.
        for (int32_t i = 1; i <= virt->paramCount; ++i) {
            if (virt->paramType(i) == over->paramType(i)) continue;
            out.format("\nparam %d incompatible\n", i);
            return differ(virt->paramType(i), over->paramType(i));
        }
        // Hands the mark down a chain of overrides. It relies on the supertypes having been linked
        // first, so that virt already has its own.
        over->flags |= virt->flags & MethodInfo::kBoxedReceiver;
        return true;
    }

    // Callers pass the receiver in the form of the type that declared the overridden method.
    bool checkReceiver(const Traits* declared, MethodInfo& over) {
        if (declared == &type_) return true;
        // From here on another type declared the method. A machine type is refused even when that
        // is Object.
        if (type_.is(Traits::kMachineType)) return false;
        if (declared != core_.traits.object)
            return !declared->is(Traits::kMachineType) && type_.findSupertype(declared);
        over.flags |= MethodInfo::kBoxedReceiver;
        return true;
    }

    Traits& type_;
    const Traits* const layoutBase_;
    OrkCore& core_;
    Toplevel* const toplevel_;
    SlotLayout layout_;
};

// The linker reads the base's offsets and methods and the interfaces' signatures, so the
// supertypes have to be completed first.
void Traits::link(Toplevel* toplevel) {
    forEachSupertype([&](Traits* supertype) { supertype->resolveSignatures(toplevel); });
    TraitsLinker(*this, toplevel).link();
}

// Makes a final type without a base whose only slot holds the caught variable. Without a name or
// namespace there is no binding, and the slot can be reached by its index only.
Traits* Traits::newCatchTraits(ConstantPool& pool, String* name, Namespace* ns, Traits* variableType) {
    Traits* type = newTraits(*pool.core, nullptr, 1, 0, sizeof(ScriptObject));
    type->flags |= kFinal;
    type->pool = &pool;
    // Must be set before the linker is made, since its constructor sizes the tables from it.
    type->slotCount = 1;
    if (name && ns) type->bindings.add(name, ns, Binding(Binding::kVariable, 0).word());
    TraitsLinker linker(*type, nullptr);
    // There is no entry for this slot, so it is defined by hand before link(), which would
    // otherwise take it for missing and make it untyped.
    linker.defineSlot(0, variableType, {});
    linker.link();
    return type;
}

}  // namespace ork2
