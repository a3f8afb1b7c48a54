// What an instruction that is bound at run time keeps: its operands, decoded, and what it found out last
// time.
//
// Sites belong to a method's code, which all toplevels share: they hold types, offsets and bindings, and keep
// no object alive. The method keeps its sites alive, so code may hold their addresses.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "vm2/core/method.h"
#include "vm2/core/object.h"

namespace ork2 {

// The short way to a property, for receivers of one type.
struct Shortcut {
    enum class Access : uint8_t {
        kGeneral,  // none
        kSlot,     // at `offset`, in the form `rep`
        kMethod,   // the method, getter or setter with the dispatch id `offset`
        kClosure,  // the method `offset`, bound to the receiver
        kTable,    // among the dynamic properties of a plain object, which lie at `offset`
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

    Member<Traits> type;
    Access access = Access::kGeneral;
    Rep rep = Rep::kAtom;  // of a dynamic property or an element: kNumber when it last was a double
    uint32_t offset = 0;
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

// Its own Shortcut is the one used last. An instruction that takes a type has that in `type` instead.
struct Site : Shortcut {
    static Site* make(MethodInfo& owner);

    // All that it has met, the newest first.
    std::vector<const Shortcut*> known() const;

    Member<std::array<Shortcut, 4>> earlier;  // once it has met a second type
    Member<std::array<Place, 4>> places;      // once it has met a Shape, the newest first
    Member<Shape> shape;                      // of what a literal makes
    Member<GCWeakRef> sample;                 // the second object that it has made, until the third

    Multiname name;
    uint32_t count = 0;  // of arguments or elements; for finddef the multiname's index
    uint32_t scopeDepth = 0, withBase = 0;
    uint32_t room = 0;                 // of a literal: for how many properties, if for more than it names
    uint32_t codeOffset = UINT32_MAX;  // of an instruction that can take over what an older site has met
    bool indexesVector = false;        // by the static types: a negative key is out of range, and no name
    uint8_t votes = 0;                 // of a literal: how many objects it has made, up to two
    Member<MethodInfo> method;         // to make a function of; of a call the one that leads by `votes`
    Member<MethodInfo> alternate;      // of a call the newest other one
    Member<MethodInfo> third;          // of a call the newest besides these two

    Member<Site> next;
};

}  // namespace ork2
