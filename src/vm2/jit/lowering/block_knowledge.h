// What the code has found out by some place in a block: where the slots' values are, and what is known of
// them. Behind a label nothing of it is certain, so each block begins with a new one. Who tries something, or
// leaves for a while, keeps a copy and puts it back.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <vector>

#include "vm2/jit/mir/mir.h"

namespace ork2 {
class MethodInfo;
class Traits;
}  // namespace ork2

namespace ork2::jit {

struct BlockKnowledge {
    struct Held {
        Ref ref = 0;  // 0: only its variable has it
        bool saved = true;
    };

    explicit BlockKnowledge(size_t slotCount = 0) : held(slotCount) {}

    std::vector<Held> held;          // by slot
    Ref env = 0;                     // 0: only its variable has it
    std::map<uint32_t, Ref> scopes;  // by index: those that the method keeps in variables
    std::set<Ref> numbers;           // Values that have been found to be numbers
    std::set<Ref> newTexts;          // joined here, and known to nobody but one operand or local
    // What came out of Vectors, was converted with `as` or made here, with its type: pointers are surely of
    // that type or null, Values mostly.
    std::map<Ref, const Traits*> types;
    std::map<Ref, MethodInfo*> madeFunctions;    // here, from which text
    std::map<Ref, MethodInfo*> likelyFunctions;  // loaded from a slot of ConstantPool::likelyFunctions
    std::optional<size_t> storedStretch;  // between which edges of protected ranges the node's position lies
};

}  // namespace ork2::jit
