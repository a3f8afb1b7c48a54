#pragma once

#include "vm2/core/atom.h"

namespace ork2 {

// Stands for a block as the key of a table, and does not keep it alive. Once it has died another may lie
// there: so the value has to tell whose it is, such as one in a WeakValueHashtable that keeps the block
// itself.
inline Atom unkeptKey(const void* block) {
    return Atom::fromSmallInt(-static_cast<int32_t>(toWord(block) >> Atom::kTagBits));
}

}  // namespace ork2
