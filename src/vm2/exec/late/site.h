// What an instruction that is bound at run time keeps: its operands, decoded, and what it found out last
// time.
//
// Sites belong to a method's code, which all toplevels share: they hold types, offsets and bindings, never an
// object. The method keeps its sites alive, so code may hold their addresses.
#pragma once

#include <cstdint>

#include "vm2/core/method.h"

namespace ork2 {

struct Site {
    // The short way to the property, for receivers of `type`.
    enum class Access : uint8_t {
        kGeneral,  // none
        kSlot,     // at `offset`, in the form `rep`
        kMethod,   // the method, getter or setter with the dispatch id `offset`
        kTable,    // among the dynamic properties of a plain object; `offset` is where it was found last
    };

    static Site* make(MethodInfo& owner);

    Member<Traits> type;  // the instruction's operand, or the type that the fields below hold for
    Access access = Access::kGeneral;
    Rep rep = Rep::kAtom;
    uint32_t offset = 0;
    Binding binding;
    Member<Traits> slotType;

    Multiname name;
    uint32_t count = 0;  // of arguments or elements; for finddef the multiname's index
    uint32_t scopeDepth = 0, withBase = 0;
    Member<MethodInfo> method;

    Member<Site> next;
};

}  // namespace ork2
