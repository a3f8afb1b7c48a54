// A type: the instances of a class, a class object, a script's global object, an activation, a catch scope or
// a function value. It binds names to slots and methods, and fixes the layout of an instance.
//
// The parser enters the names. Slot types, offsets, methods and the size exist only after resolveSignatures,
// which the first user of a type calls. Types are shared by all toplevels, so they never point to an object.
//
// An instance is its C++ object (sizeofInstance bytes), then the slots, and among them the table of dynamic
// properties.
#pragma once

#include <cstdint>
#include <span>

#include "memory/member.h"
#include "vm2/core/names.h"
#include "vm2/core/tables.h"

namespace ork2 {

class ConstantPool;
class MethodInfo;
class OrkCore;
class Shape;
class Toplevel;
class Traits;
struct NativeClass;
struct TraitEntry;

// How a value of a type lies in a slot of an object, and alike elsewhere: as an atom (*, Object, void), as a
// number, as 0 or 1, or as a pointer without tag. Only kNumber takes two words.
enum class Rep : uint8_t { kAtom, kInt, kUint, kNumber, kBoolean, kString, kNamespace, kObject };

constexpr bool isPointerRep(Rep rep) {
    return rep >= Rep::kString;
}

// Into a slot of an object, with counts and barrier. The value has the slot's type already.
void storeInSlot(Rep rep, Atom value, void* place);

// What a name means in a type. An accessor takes two dispatch ids: the getter's, and the next for the setter.
class Binding {
  public:
    enum Kind : uint32_t {
        kNone = 0,
        kMethod = 1,
        kVariable = 2,
        kConstant = 3,
        kAmbiguous = 4,  // a namespace set reaches two different bindings
        kGetter = 5,
        kSetter = 6,
        kGetterAndSetter = 7,
    };

    constexpr Binding() = default;
    constexpr Binding(Kind kind, uint32_t index) : word_(index << 3 | kind) {}
    static constexpr Binding fromWord(uint32_t word) {
        return word == MultinameHashtable::kAmbiguous ? Binding(kAmbiguous, 0)
                                                      : Binding(Kind(word & 7), word >> 3);
    }

    constexpr uint32_t word() const { return word_; }
    constexpr Kind kind() const { return Kind(word_ & 7); }
    constexpr uint32_t index() const { return word_ >> 3; }  // of the slot, or the dispatch id
    constexpr uint32_t getterId() const { return index(); }
    constexpr uint32_t setterId() const { return index() + 1; }

    constexpr explicit operator bool() const { return word_; }
    constexpr bool isAmbiguous() const { return kind() == kAmbiguous; }
    constexpr bool isMethod() const { return kind() == kMethod; }
    constexpr bool isSlot() const { return kind() == kVariable || kind() == kConstant; }
    constexpr bool isAccessor() const { return kind() >= kGetter; }
    constexpr bool hasGetter() const { return (word_ & kGetter) == kGetter; }
    constexpr bool hasSetter() const { return (word_ & kSetter) == kSetter; }
    constexpr bool operator==(const Binding&) const = default;

  private:
    uint32_t word_ = 0;
};

// The static types of the outer scopes that a type's methods see. The entries lie behind the record.
class alignas(8) ScopeTypeChain {
  public:
    struct Entry {
        Member<Traits> type;  // null: any
        bool isWith;
    };

    // The entries of `outer` (may be null), `added` empty ones, and `expected` (0 or 1) beyond `size`.
    static ScopeTypeChain* make(OrkCore& core, const ScopeTypeChain* outer, uint32_t added,
                                uint32_t expected = 0);

    Entry& operator[](uint32_t i) { return reinterpret_cast<Entry*>(this + 1)[i]; }
    const Entry& operator[](uint32_t i) const { return reinterpret_cast<const Entry*>(this + 1)[i]; }
    bool operator==(const ScopeTypeChain& other) const;

    uint32_t size;
    uint32_t fullSize;  // one more where the method must push its own class or instance next
    // Of a function: its ScopeChain begins with one of this type in place of repeating it.
    Member<ScopeTypeChain> outer;
};

// Where a definition's metadata lies in a pool's bytes: a count, then indexes for ConstantPool::metadata.
struct MetadataPos {
    explicit operator bool() const { return offset; }
    ConstantPool* pool = nullptr;
    uint32_t offset = 0;
};

class alignas(8) Traits {
  public:
    enum Flag : uint32_t {
        kDynamic = 0x1,  // instances carry a Hashtable
        kLinked = 0x2,
        kFinal = 0x4,
        kMachineType = 0x8,  // Object, void, int, uint, Boolean, Number: a slot holds no plain pointer
        kInterface = 0x10,
        kNumeric = 0x40,
        kHasInterfaces = 0x80,
        kNotComparedByIdentity = 0x100,
        kDictionary = 0x400,       // property names stay atoms
        kCustomConstruct = 0x800,  // `new` must go through the class object
        kActivation = 0x1000,
        // A subtype has a larger C++ object, which pushes this type's slots back: the offsets of slots() hold
        // only for instances of exactly this type.
        kSlotsMove = 0x2000,
        kHoldsRow = 0x4000,    // an Array or a Vector, whose elements for-in visits first
        kHoldsBytes = 0x8000,  // a BytesObject
    };
    struct SlotInfo {
        Member<Traits> type;  // null: any
        uint32_t offset;      // from the object's start
        Rep rep;
    };
    struct InterfaceEntry {
        uint32_t method;  // of an interface, as a word; or 0
        uint32_t dispId;  // of the one that implements it
    };
    static constexpr int32_t kNoHashtable = -1;
    static constexpr uint32_t kInterfaceTableSize = 7;
    // Linking recurses through them, and each type repeats those of its base.
    static constexpr uint32_t kMaxSupertypes = 4096;

    // An unlinked type without members of its own. Throws error 1000 for absurdly many supertypes.
    static Traits* newTraits(OrkCore& core, Traits* base, uint32_t nameCount, uint32_t interfaceCount,
                             uint32_t sizeofInstance, uint32_t flags = 0);
    // Vector.<element>, made once; null is the any type.
    static Traits* vectorOf(OrkCore& core, Traits* element);
    // The type of such a vector's class object: a sibling of `model`.
    static Traits* newInstantiatedClassTraits(String* name, Namespace* ns, Traits* model);
    // The linked type of a catch scope: one variable.
    static Traits* newCatchTraits(ConstantPool& pool, String* name, Namespace* ns, Traits* type);

    bool is(Flag flag) const { return flags & flag; }
    bool isDynamic() const { return is(kDynamic); }
    bool isInterface() const { return is(kInterface); }
    bool isLinked() const { return is(kLinked); }

    // --- Names, as the code that spells them knows them: this type's own, then along the bases

    Binding findBinding(const Multiname& name) const;  // none unless name.isBinding(); may be ambiguous
    // Compilers may know the namespace of our libraries' members by another URI than we do. For names that
    // findBinding does not know: the member that is meant if one of their namespaces is such a one.
    Binding findLibraryMember(const Multiname& name) const;

    // --- Supertypes: all bases and interfaces, but not the type itself

    bool findSupertype(const Traits* type) const { return *supertypeEntry(type); }
    bool isSubtypeOf(const Traits* type) const { return this == type || findSupertype(type); }
    void addSupertype(Traits* type);  // with all of its own; newTraits has made the room
    uint32_t supertypeCount() const { return supertypeCount_; }
    template <class Visit>
    void forEachSupertype(Visit visit) const {
        for (uint32_t i = 0; i <= supertypeMask_; ++i) {
            if (supertypes()[i]) visit(fromWord<Traits>(supertypes()[i]));
        }
    }

    // --- Linking. It throws VerifyErrors, and the type stays unlinked then.

    void resolveSignatures(Toplevel* toplevel) {
        if (!isLinked()) link(toplevel);
    }
    std::span<const SlotInfo> slots() const { return {slots_, slotCount}; }
    std::span<MethodInfo* const> methods() const {
        return {methods_, methodCount};
    }  // by dispatch id; with holes
    uint32_t extraSize() const { return totalSize - sizeofInstance; }

    // Stores the start values of this type's own slots, where they are not zero. Due when the type's
    // initializer is entered (MethodInfo::kSetsSlotDefaults), and for a type without one when the instance is
    // made.
    void applySlotDefaults(ScriptObject* instance) const;
    // Releases what the slots and the dynamic table of a dying instance hold.
    void destroyInstance(ScriptObject* instance) const;

    // --- Texts and metadata

    std::span<const TraitEntry> entries()
        const;                   // the members that the type declares itself, in the file's order
    String* getQualifiedName();  // "a.b::Name"; a class object's type shows as its class
    String* getObjectText();     // "[object Name]", or "[class Name]" of a class object's type
    String* format() const;
    MetadataPos getSlotMetadataPos(uint32_t slot) const;
    MetadataPos getMethodMetadataPos(uint32_t dispId) const;

    OrkCore* const core;
    uint32_t flags = 0;
    Rep rep = Rep::kObject;
    uint32_t slotCount = 0, methodCount = 0;  // inherited ones included
    uint32_t sizeofInstance;
    uint32_t totalSize = 0;
    int32_t hashtableOffset = kNoHashtable;
    Member<Traits> base;
    Member<Namespace> ns;
    Member<String> name;  // of a class object's type: the class's with "$"; of a script's: "global"
    Member<Namespace> protectedNs;
    Member<Traits> itraits;  // of a class object's type: its instances'
    Member<Traits> element;  // of a Vector's type, unless it holds numbers or anything
    Member<MethodInfo> init;
    Member<ConstantPool> pool;
    Member<ScopeTypeChain> scope;             // null until the code that makes the type's objects is verified
    const NativeClass* nativeInfo = nullptr;  // of a class object's type
    MetadataPos metadataPos;                  // of the definition of the class
    MultinameHashtable bindings;              // Binding::word()
    uint32_t firstEntry = 0, entryCount = 0;  // this type's part of ConstantPool::traitEntries
    InterfaceEntry interfaceTable[kInterfaceTableSize] = {};  // by the method's id; filled by the calls
    Member<Shape> shapes;                                     // of instances without dynamic properties

  private:
    friend class TraitsLinker;
    friend struct Layout;

    struct SlotDefault {
        uint32_t offset;
        Rep rep;
        AtomField value;
    };

    Traits(OrkCore& core, uint32_t tableSize, uint32_t sizeofInstance, uint32_t flags);

    // An open-addressed set of words behind the record, never full. A class has the place of its depth, and
    // bases come before interfaces, so each is found at the first try. Interfaces are numbered from the end.
    static constexpr uint32_t kLeastTable = 8;
    uint32_t* supertypes() const { return reinterpret_cast<uint32_t*>(const_cast<Traits*>(this) + 1); }
    uint32_t* supertypeEntry(const Traits* type) const {
        const uint32_t word = toWord(type);
        for (uint32_t i = type->place_;; ++i) {
            uint32_t* entry = supertypes() + (i & supertypeMask_);
            if (*entry == word || !*entry) return entry;
        }
    }
    void link(Toplevel* toplevel);

    SlotInfo* slots_ = nullptr;
    MethodInfo** methods_ = nullptr;
    SlotDefault* defaults_ = nullptr;
    uint32_t defaultCount_ = 0;
    bool hasCountedSlots_ = false;
    uint64_t countedWords_ = 0;  // a bit for each word behind a ScriptObject; 0 too when one lies farther off
    uint32_t supertypeCount_ = 0, supertypeMask_;
    uint32_t place_ = 0;  // among the supertypes of others
    Member<String> qualifiedName_, objectText_;
    Member<Traits> vector_;
};

inline Rep repOf(const Traits* type) {
    return type ? type->rep : Rep::kAtom;
}

}  // namespace ork2
