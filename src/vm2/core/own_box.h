// Numbers that change in place.
//
// What does not fit an atom lies in a box, and a property that is stored to again and again would need a new
// box each time. So a box may belong to the one field that names it: a dynamic property or an untyped slot.
// The next number is then written into it. Who reads such a field as a number copies that; who reads it as an
// atom, which names the box, takes the box from the field with takeAtom.
#pragma once

#include "memory/gc_page.h"
#include "vm2/core/atom.h"

namespace ork2 {

class OrkCore;

constexpr uint8_t kOwnBox = 64;  // in a block's GCPage::State, where the collector leaves it alone
static_assert(kOwnBox > GCPage::kResting);

void storeNumber(OrkCore& core, AtomField& field, double number);
Atom takeAtom(Atom stored);

}  // namespace ork2
