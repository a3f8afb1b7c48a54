// What an instruction that is bound at run time keeps: its operands, decoded, and what it found out last
// time. Each kind of instruction has a record of its own; one that needs no more than a name has a Site.
//
// Sites belong to a method's code, which all toplevels share: they hold types, offsets and bindings, and keep
// no object alive. The method keeps its sites alive, so code may hold their addresses. What a site has met in
// a movie that may end before the code does, a guest, it forgets at each collection.
#pragma once

#include <array>
#include <cassert>
#include <cstdint>
#include <span>
#include <vector>

#include "vm2/core/method.h"
#include "vm2/core/object.h"

namespace ork2 {

// Does what the other file has defined live for as long as the code? So it is in its domain and those above,
// and in the libraries.
bool keeps(const ConstantPool& code, const ConstantPool* other);
bool keeps(const ConstantPool& code, const Traits* type);

struct Site {
    enum class Kind : uint8_t {
        kName,
        kType,
        kDefinition,
        kInterface,
        kScope,
        kRow,
        kLiteral,
        kProperty,
        kCall
    };
    static constexpr Kind kKind = Kind::kName;

    template <class T>
    static T* make(MethodInfo& owner) {
        auto* site = gcNew<T>(GC::of(&owner), 0);
        site->kind = T::kKind;
        if constexpr (requires { site->home; }) site->home.set(owner.pool);
        site->next = owner.sites;
        GC::writeBarrier(&owner.sites, static_cast<Site*>(site));
        return site;
    }

    template <class T>
    T* as() {
        assert(kind == T::kKind || (kind == Kind::kCall && T::kKind == Kind::kProperty));
        return static_cast<T*>(this);
    }

    Member<Site> next;                 // an older one of the same method
    uint32_t codeOffset = UINT32_MAX;  // of an instruction that can take over what an older site has met
    Kind kind = Kind::kName;
    Multiname name;
};

// Of `is`, `as` and a catch's scope.
struct TypeSite : Site {
    static constexpr Kind kKind = Kind::kType;

    Member<Traits> type;
};

// Of a name that the verifier has found in a script.
struct DefinitionSite : Site {
    static constexpr Kind kKind = Kind::kDefinition;

    Member<Traits> global;  // the type of the script's global object
    uint32_t nameIndex = 0;
};

// Of an EarlyCall of an interface's method, getter or setter.
struct InterfaceSite : Site {
    static constexpr Kind kKind = Kind::kInterface;

    Member<MethodInfo> method;
    uint32_t entry = 0;                       // in the receiver's Traits::interfaceTable
    Binding::Kind wanted = Binding::kMethod;  // or kGetter, or kSetter
};

// Of what looks along the scopes, or keeps them.
struct ScopeSite : Site {
    static constexpr Kind kKind = Kind::kScope;

    uint32_t scopeDepth = 0, withBase = 0;
    Member<MethodInfo> method;  // to make a function or a class of
};

// Of an Array, or of a generic type with its parameters.
struct RowSite : Site {
    static constexpr Kind kKind = Kind::kRow;

    uint32_t count = 0;
};

// Of an object. All that it makes mostly get the same properties, so it remembers for how many.
struct LiteralSite : Site {
    static constexpr Kind kKind = Kind::kLiteral;

    void takeOver(const LiteralSite& older);

    uint32_t count = 0;        // of names and values together
    uint32_t room = 0;         // for how many properties, if for more than it names
    Member<Shape> shape;       // of what it makes
    Member<GCWeakRef> sample;  // the second object that it has made, until the third
    uint8_t made = 0;          // how many objects, up to two
};

// The short way to a property, for receivers of one type.
struct Shortcut {
    enum class Access : uint8_t {
        kGeneral,  // none
        kSlot,     // in the form `rep`
        kMethod,   // the method, getter or setter
        kClosure,  // the method, bound to the receiver
        kTable,    // among the dynamic properties of a plain object
        kElement,  // of a Vector
        // What the library's own methods do, in place:
        kArrayLength,
        kTextLength,
        kArrayPush,  // of one value
        kArrayPop,
        kArrayShift,
        kFunctionCall,
        kFunctionApply,
        kCharAt,  // these two with one argument
        kCharCodeAt,
    };

    uint32_t slotOffset() const {
        assert(access == Access::kSlot);
        return offset;
    }
    uint32_t tableOffset() const {
        assert(access == Access::kTable);
        return offset;
    }
    uint32_t dispatchId() const {  // also of what is done in place
        assert(access == Access::kMethod || access == Access::kClosure || access >= Access::kArrayLength);
        return offset;
    }

    Member<Traits> type;
    Access access = Access::kGeneral;
    Rep rep = Rep::kAtom;    // of a dynamic property or an element: kNumber when it last was a double
    uint32_t offset = 0;     // its meaning depends on `access`: see the readers above
    uint32_t pairIndex = 0;  // where in the table it was found last
    Binding binding;
    Member<Traits> slotType;
};

// Where objects of one Shape have the dynamic property that a site names. Where they inherit it, each
// prototype has a Place of its own. So has a property that is missing: no object up to the last one has it.
struct Place {
    struct Prototypes {
        std::array<Member<Shape>, 4> shapes = {};
        // Where these objects lay, as a guess: kept so that it looks like no address.
        std::array<uint32_t, 4> hidden = {};
    };

    Member<Shape> shape;
    Member<Prototypes> above;  // up to the one that has the property in place of the object
    Member<Shape> later;       // the property is missing: what storing it makes of the object
    uint32_t index = 0;
    uint32_t offset = 0;  // of the Value, if it lies in the object itself

    bool isMissing() const { return above && index == Shape::kMaxPlaces; }

    // Without the empty ones at the end.
    std::span<const Member<Shape>> prototypes() const {
        size_t count = 0;
        while (above && count < above->shapes.size() && above->shapes[count]) ++count;
        return {above ? above->shapes.data() : nullptr, count};
    }
    uint32_t likelyPrototype(size_t i) const {
        return ~above->hidden[i];
    }  // its address, should it still live
};

// Of what reads or writes a property or an element, or steps along elements. Its own Shortcut is the one used
// last.
struct PropertySite : Site, Shortcut {
    static constexpr Kind kKind = Kind::kProperty;

    void takeOver(const PropertySite& older);
    // Before it remembers a type, or a function of that file.
    template <class Met>
    void meet(const Met* met) {
        if (!hasGuests && !keeps(*home.get(), met)) noteGuests();
    }
    static void forgetGuests(const GC& gc);      // before it sweeps, and when its machine ends
    std::vector<const Shortcut*> known() const;  // all that it has met, the newest first

    Member<std::array<Place, 4>> places;      // once it has met a Shape, the newest first
    Member<std::array<Shortcut, 4>> earlier;  // once it has met a second type
    bool indexesVector = false;  // by the static types: a negative key is out of range, and no name
    bool findsByText = false;    // a Shape had the place `pairIndex` for a text from the stack
    bool hasGuests = false;
    HiddenRef<ConstantPool> home;  // whose code it belongs to

  private:
    void noteGuests();
    void forgetOwnGuests();
};

// The functions that a call has met: each takes a vote from the one that leads.
struct FunctionVotes {
    Member<MethodInfo> leader;
    Member<MethodInfo> alternate;  // the newest other one
    Member<MethodInfo> third;      // the newest besides these two
    uint8_t count = 0;             // of votes for the leader
    bool hasGuessed = false;       // the compiler has: from now on only other functions would be heard of
};

// Of any call or construction that is not bound.
struct CallSite : PropertySite {
    static constexpr Kind kKind = Kind::kCall;

    void takeOver(const CallSite& older);

    int32_t argumentCount = 0;
    uint32_t appliedCount = 0;  // by Function.apply: the elements that it was last given
    FunctionVotes votes;
};

}  // namespace ork2
