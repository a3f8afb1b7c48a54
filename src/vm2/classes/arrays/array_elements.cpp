/*
 * Keeps an Array's dense elements in one of two forms, atoms or bare doubles, and turns one into
 * the other. Both share one union, so holdsNumbers_ has to be asked before either is touched. A
 * store that the inline setters cannot settle comes to setSlowly or pushSlowly, where
 * takesAsNumber first picks and prepares the form; only then is the value written.
 */
#include "vm2/classes/arrays/array_elements.h"

#include <algorithm>

#include "vm2/core/core.h"

namespace ork2 {

namespace {

constexpr uint32_t kLeastRoom = 4;

// One that arithmetic has left as a double.
bool isSmallInteger(Value value) {
    // The limits come before the cast to int32_t, which is undefined for a double out of range;
    // NaN fails them too.
    constexpr double kLimit = Value::kSmallLimit;
    const double number = value.asNumber();
    return number > -kLimit && number < kLimit && Value::number(int32_t(number)) == Value::number(number);
}

OrkCore& coreOf(const ArrayElements* elements) {
    return *GC::of(elements)->core;
}

}  // namespace

// Decides how a value is to be kept that is no number among numbers, and turns the elements into the right
// form for it.
bool ArrayElements::takesAsNumber(Value value) {
    if (holdsNumbers_) {
        becomeAtoms();
        return false;
    }
    if (!needsBox(value) || isSmallInteger(value)) return false;
    const std::span<const Atom> present = atoms_.view();
    if (isMixed_ && !present.empty()) return false;
    // Pushing 0.5 onto [1, 2] finds only numbers and turns them all into doubles. [1, "a"] is
    // marked as mixed instead, and boxes this and later numbers without another look through it
    // until it is empty.
    isMixed_ = !std::ranges::all_of(present, &Atom::isNumber);
    if (!isMixed_) becomeNumbers();
    return !isMixed_;
}

void ArrayElements::setSlowly(uint32_t index, Value value) {
    if (holdsNumbers_ && value.isNumber()) return numbers_.set(index, value.asNumber());
    takesAsNumber(value) ? numbers_.set(index, value.asNumber())
                         : atoms_.set(index, value.toAtom(coreOf(this)));
}

void ArrayElements::pushSlowly(Value value) {
    if (holdsNumbers_ && value.isNumber()) return numbers_.push(value.asNumber());
    takesAsNumber(value) ? numbers_.push(value.asNumber()) : atoms_.push(value.toAtom(coreOf(this)));
}

Atom ArrayElements::boxAt(uint32_t index) const {
    return coreOf(this).doubleToAtom(numbers_[index]);
}

Value ArrayElements::pop() {
    return holdsNumbers_ ? Value::number(numbers_.pop()) : Value::of(atoms_.pop());
}

Atom ArrayElements::shift() {
    return holdsNumbers_ ? coreOf(this).doubleToAtom(numbers_.shift()) : atoms_.shift();
}

void ArrayElements::splice(uint32_t at, uint32_t deleteCount, std::span<const Atom> values) {
    if (holdsNumbers_ && !std::ranges::all_of(values, &Atom::isNumber)) becomeAtoms();
    if (!holdsNumbers_) return atoms_.splice(at, deleteCount, values);
    constexpr size_t kRun = 64;
    double run[kRun];
    // Runs at least once, so that deleting works without values. The first run does all the
    // deleting and each later one goes in behind the last: 100 values at 5 with 3 deleted make 64
    // at 5, then 36 at 69.
    do {
        const size_t count = std::min(values.size(), kRun);
        std::ranges::transform(values.first(count), run,
                               [](Atom value) { return Value::of(value).asNumber(); });
        numbers_.splice(at, deleteCount, {run, count});
        at += uint32_t(count), deleteCount = 0, values = values.subspan(count);
    } while (!values.empty());
}

void ArrayElements::append(const ArrayElements& other, uint32_t start, uint32_t count) {
    if (!other.holdsNumbers_) return splice(size(), 0, other.atoms_.view().subspan(start, count));
    if (!size() && !holdsNumbers_) becomeNumbers();
    if (holdsNumbers_) return numbers_.append(other.numbers().subspan(start, count));
    // pushValue may switch to doubles on the way, after which the rest go in unboxed.
    for (const double number : other.numbers().subspan(start, count)) pushValue(Value::number(number));
}

void ArrayElements::truncate(uint32_t count) {
    holdsNumbers_ ? numbers_.resize(count) : atoms_.resize(count);
}

void ArrayElements::reserve(uint64_t count) {
    holdsNumbers_ ? numbers_.reserve(count) : atoms_.reserve(count);
}

// --- From one form to the other

void ArrayElements::becomeNumbers() {
    const std::span<const Atom> old = atoms_.view();
    double* const block = Elements<double>::newBlock(GC::of(this), std::max(atoms_.room(), kLeastRoom));
    std::ranges::transform(old, block, [](Atom value) { return Value::of(value).asNumber(); });
    numbers_.replace(atoms_, block);
    holdsNumbers_ = true;
}

void ArrayElements::becomeAtoms() {
    OrkCore& core = coreOf(this);
    const std::span<const double> old = numbers_.view();
    Atom* const block = AtomArray::newBlock(GC::of(this), std::max(numbers_.room(), kLeastRoom));
    // The doubles have to stay until all are converted, since replace() then gives the shared
    // fields the new block.
    for (size_t i = 0; i < old.size(); ++i)
        reinterpret_cast<AtomField&>(block[i]) = core.doubleToAtom(old[i]);
    atoms_.replace(numbers_, block);
    holdsNumbers_ = false;
    isMixed_ = true;
}

}  // namespace ork2
