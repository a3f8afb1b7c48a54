#include "vm2/core/own_box.h"

#include <cmath>

#include "vm2/core/core.h"

namespace ork2 {

namespace {

uint8_t& stateOf(Atom box) {
    const auto* number = payload<double>(box.w);
    return GCPage::of(number)->stateOf(number);
}

}  // namespace

void storeNumber(OrkCore& core, AtomField& field, double number) {
    const Atom old = field.get();
    if (old.isDouble() && stateOf(old) & kOwnBox) {
        *payload<double>(old.w) = number;
        return;
    }
    const Atom atom = core.doubleToAtom(number);
    field = atom;
    if (atom.isDouble()) stateOf(atom) |= kOwnBox;
}

// A whole number that came into the box becomes what every atom of its value is.
Atom takeAtom(Atom stored) {
    if (!stored.isDouble()) return stored;
    stateOf(stored) &= static_cast<uint8_t>(~kOwnBox);
    const double number = stored.doubleValue();
    const int32_t whole = truncToInt(number);
    const bool isSmall = Atom::fitsInt(whole) && whole == number && (whole || !std::signbit(number));
    return isSmall ? Atom::fromSmallInt(whole) : stored;
}

}  // namespace ork2
