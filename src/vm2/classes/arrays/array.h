#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "vm2/classes/arrays/elements.h"
#include "vm2/core/object.h"

namespace ork2 {

// An Array: a dense part for the indexes from 0 up to the first hole, and behind it ordinary dynamic
// properties. An append takes over those that follow it, and deleting inside the dense part spills the rest.
// Scripts make most arrays small, so one of the class itself has room for a few elements in the object.
//
// An instance of a subclass that is not dynamic has the dense part only. The methods of Array change it;
// scripts read it by index, as any array, but can neither store elements so nor set the length.
class ArrayObject : public ScriptObject {
  public:
    ArrayObject(VTable* vtable, ScriptObject* delegate) : ScriptObject(vtable, delegate, 0) {}

    static constexpr uint32_t kMostInside = 6;
    static constexpr uint32_t roomInside(uint64_t count) {  // of one that is made for so many
        constexpr uint32_t kToGrow = 4;
        return !count ? kToGrow : count <= kMostInside ? uint32_t(count) : 0;
    }

    static ArrayObject* make(const Toplevel& toplevel, std::span<const Atom> values = {});
    static ArrayObject* makeOf(const Toplevel& toplevel, std::span<const Value> values);
    static ArrayObject* makeFor(const Toplevel& toplevel, uint64_t count);   // none yet
    static ArrayObject* makeOpen(const Toplevel& toplevel, uint32_t count);  // startElement comes next
    void startElement(uint32_t index, Value value) { dense_.start(index, value); }
    static ArrayObject* from(OrkCore& core, Atom value);  // null for what is no Array

    uint32_t length() const { return length_; }
    void setLength(uint32_t length);

    bool isDense() const { return dense_.size() == length_; }
    uint32_t denseSize() const { return dense_.size(); }
    std::span<const Value> dense() const { return dense_.view(); }  // the dense part, until the array changes

    // What the virtual operations do, for callers that know the type, and may. A negative index is an
    // ordinary name.
    Atom _getUintProperty(uint32_t index) { return getValue(index).toAtom(core()); }
    void _setUintProperty(uint32_t index, Atom value) { setValue(index, Value::of(value)); }

    // Elements as they are stored, without a box for a number.
    Value getValue(uint32_t index) { return index < dense_.size() ? dense_[index] : getBeyondDense(index); }
    void setValue(uint32_t index, Value value) {
        if (index >= dense_.size()) return setBeyondDense(index, value);
        dense_.set(index, value);
    }

    void push(Atom value) { push(Value::of(value)); }
    void push(Value value) { setBeyondDense(length_, value); }
    void append(Value value) {  // likewise, for an instance of Array itself
        if (!isDense()) [[unlikely]]
            return push(value);
        dense_.push(value);
        ++length_;
    }
    void push(std::span<const Atom> values);
    Value pop();

    // These three are for an array that is dense. `values` do not lie in it.
    Value shiftDense();
    void spliceDense(uint32_t at, uint32_t deleteCount, std::span<const Atom> values);
    void appendDense(const ArrayObject& other, uint32_t start, uint32_t count);  // from another's dense part
    void reverseDense() { dense_.reverse(); }
    void reserve(uint64_t count) { dense_.reserve(count); }

    bool hasPlainProperties() const override { return false; }
    Atom getAtomProperty(Atom name) override;
    void setAtomProperty(Atom name, Atom value) override;
    bool deleteAtomProperty(Atom name) override;
    bool hasAtomProperty(Atom name) override;
    bool getAtomPropertyIsEnumerable(Atom name) override;

    Atom getUintProperty(uint32_t index) final { return _getUintProperty(index); }
    void setUintProperty(uint32_t index, Atom value) final;
    bool delUintProperty(uint32_t index) final;
    bool hasUintProperty(uint32_t index) final;

    int32_t nextNameIndex(int32_t index, ForInSite site) override;
    Atom nextName(int32_t index) override;
    Atom nextValue(int32_t index) override;

    String* format(OrkCore& core) const override;
    uint64_t size() const override;

    static ArrayObject& owning(ValueArray& elements) {
        return *fromWord<ArrayObject>(toWord(&elements) - uint32_t{sizeof(ScriptObject)});
    }

  private:
    friend struct Layout;

    template <uint32_t kRoom>
    static ArrayObject* makeWithin(const Toplevel& toplevel);

    bool namesDenseElement(Atom name) const;
    Atom sparseKey(uint32_t index) const;
    void addSparse(uint32_t index, Value value);
    Value getBeyondDense(uint32_t index);
    void setBeyondDense(uint32_t index, Value value);
    void absorbSparseElements();
    void dropSparseElements(uint32_t from);

    ValueArray dense_;
    uint32_t length_ = 0;  // never below the size of the dense part
};

class ArrayClass final : public ClassClosure {
  public:
    explicit ArrayClass(VTable* vtable);

    Atom call(int32_t argc, Atom* argv) override { return construct(argc, argv); }

    // The public property of any object, as a uint.
    static uint32_t getLengthProperty(ScriptObject* object);
    static void setLengthProperty(ScriptObject* object, uint32_t length);
};

// The index that a property's name spells: an integer that is not negative, or its text.
std::optional<uint32_t> indexOfName(Atom name);

}  // namespace ork2
