#pragma once

#include <cstdint>
#include <span>

#include "vm2/classes/arrays/elements.h"
#include "vm2/exec/value.h"

namespace ork2 {

// The dense part of an Array: atoms, or doubles without boxes from the first number on that an atom could not
// hold by itself, for as long as there are only numbers. One that turns out mixed stays with atoms until it
// is empty.
//
// Lies inside a collected object and is valid when zeroed. No index is checked.
class ArrayElements {
  public:
    ArrayElements() : atoms_() {}
    ~ArrayElements() { holdsNumbers_ ? numbers_.~Elements() : atoms_.~Elements(); }
    ArrayElements(const ArrayElements&) = delete;
    ArrayElements& operator=(const ArrayElements&) = delete;

    uint32_t size() const { return atoms_.size(); }
    bool holdsNumbers() const { return holdsNumbers_; }
    std::span<const double> numbers() const { return numbers_.view(); }  // while it holds these
    std::span<const Atom> atoms() {                                      // boxes what it has to
        if (holdsNumbers_) becomeAtoms();
        return atoms_.view();
    }

    Value valueAt(uint32_t index) const {
        return holdsNumbers_ ? Value::number(numbers_[index]) : Value::of(atoms_[index]);
    }
    Atom operator[](uint32_t index) const { return holdsNumbers_ ? boxAt(index) : atoms_[index]; }

    void set(uint32_t index, Atom value) {
        if (!takesAtom(value)) return setValue(index, Value::of(value));
        atoms_.set(index, value);
    }
    void setValue(uint32_t index, Value value) {
        if (holdsNumbers_ || needsBox(value)) return setSlowly(index, value);
        atoms_.set(index, atomOf(value));
    }

    void push(Atom value) {
        if (!takesAtom(value)) return pushValue(Value::of(value));
        atoms_.push(value);
    }
    void pushValue(Value value) {
        if (holdsNumbers_ || needsBox(value)) return pushSlowly(value);
        atoms_.push(atomOf(value));
    }
    Value pop();  // these two of one that is not empty
    Atom shift();

    // `values` are not these elements themselves, nor is `other` this.
    void splice(uint32_t at, uint32_t deleteCount, std::span<const Atom> values);
    void append(const ArrayElements& other, uint32_t start, uint32_t count);

    void truncate(uint32_t count);
    void reserve(uint64_t count);
    void reverse() { holdsNumbers_ ? numbers_.reverse() : atoms_.reverse(); }
    uint64_t sizeInBytes() const {
        return uint64_t{size()} * (holdsNumbers_ ? sizeof(double) : sizeof(Atom));
    }

  private:
    friend struct Layout;

    bool takesAtom(Atom value) const { return !holdsNumbers_ && (!value.isDouble() || isMixed_); }
    static bool needsBox(Value value) {
        return value.isNumber() && !(value.isInteger() && Atom::fitsInt(value.asInteger()));
    }
    static Atom atomOf(Value value) {  // of one that needs no box
        return value.isPlain() ? value.atom() : Atom::fromSmallInt(value.asInt());
    }
    bool takesAsNumber(Value value);
    void setSlowly(uint32_t index, Value value);
    void pushSlowly(Value value);
    Atom boxAt(uint32_t index) const;
    void becomeNumbers();
    void becomeAtoms();

    // Both have the same fields, so either tells the size.
    union {
        AtomArray atoms_;
        Elements<double> numbers_;
    };
    bool holdsNumbers_ = false;
    bool isMixed_ = false;  // while it holds atoms: some number is in a box, and something is no number
};

}  // namespace ork2
