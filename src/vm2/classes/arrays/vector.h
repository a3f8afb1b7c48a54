#pragma once

#include <cstdint>
#include <span>

#include "vm2/classes/arrays/elements.h"
#include "vm2/core/object.h"

// Vector.<T>: elements of one type, without holes. Those of int, uint and Number have classes of their own
// and lie there without boxes. The class of any other is made from Vector$object when T is first applied.

namespace ork2 {

// T is int32_t, uint32_t, double or Atom. A double may be any NaN: natives fill vectors from bytes.
template <class T>
class TypedVectorObject : public ScriptObject {
  public:
    using Element = T;

    TypedVectorObject(VTable* vtable, ScriptObject* delegate) : ScriptObject(vtable, delegate, 0) {}

    uint32_t length() const { return elements.size(); }
    void setLength(uint32_t length);
    void ensureLength(
        uint32_t length);  // for natives that fill it: refuses a fixed vector whatever the length
    void checkNotFixed() const;

    // RangeError outside; an index one behind the end appends. It is an int or a uint, as the message shows
    // it.
    T get(int64_t index) const {
        if (uint64_t(index) >= length()) [[unlikely]]
            throwOutOfRange(index);
        const T element = elements[uint32_t(index)];
        if constexpr (std::is_same_v<T, Atom>) {
            if (!element.word()) return blank_;
        }
        return element;
    }
    void set(int64_t index, T element) {  // one that toElement has given
        if (uint64_t(index) >= length()) return append(index, element);
        elements.set(uint32_t(index), element);
    }
    [[noreturn]] void throwOutOfRange(int64_t index) const;
    // `inserted` are of the element type and do not lie in this vector; the range lies inside it.
    void splice(uint32_t at, uint32_t deleteCount, std::span<const T> inserted);

    T toElement(Atom value) const;  // may run a script, which may change the vector
    Atom toAtom(T element) const;

    bool hasPlainProperties() const final { return false; }
    Atom getAtomProperty(Atom name) final;
    void setAtomProperty(Atom name, Atom value) final;
    bool hasAtomProperty(Atom name) final;
    Atom getUintProperty(uint32_t index) final;
    void setUintProperty(uint32_t index, Atom value) final;
    bool hasUintProperty(uint32_t index) final { return index < length(); }
    int32_t nextNameIndex(int32_t index, ForInSite) final {
        return uint32_t(index) < length() ? index + 1 : 0;
    }
    Atom nextName(int32_t index) final;
    Atom nextValue(int32_t index) final;

    Elements<T> elements;
    bool fixed = false;

  protected:
    // Of a vector of atoms: the type, null for any, and what an element that was never stored reads as.
    Member<Traits> elementTraits_;
    Atom blank_ = Atom::null();

  private:
    void append(int64_t index, T element);
};

class IntVectorObject final : public TypedVectorObject<int32_t> {
  public:
    using TypedVectorObject::TypedVectorObject;
    static IntVectorObject* make(const Toplevel& toplevel, uint32_t length = 0);
};

class UIntVectorObject final : public TypedVectorObject<uint32_t> {
  public:
    using TypedVectorObject::TypedVectorObject;
    static UIntVectorObject* make(const Toplevel& toplevel, uint32_t length = 0);
};

class DoubleVectorObject final : public TypedVectorObject<double> {
  public:
    using TypedVectorObject::TypedVectorObject;
    static DoubleVectorObject* make(const Toplevel& toplevel, uint32_t length = 0);
};

class ObjectVectorObject final : public TypedVectorObject<Atom> {
  public:
    ObjectVectorObject(VTable* vtable, ScriptObject* delegate, ClassClosure* type = nullptr);
    // `type` is none of int, uint and Number; null gives a Vector.<*>.
    static ObjectVectorObject* make(const Toplevel& toplevel, ClassClosure* type, uint32_t length = 0);

    const Member<ClassClosure> type;  // null: any
};

// The class of vectors of one type. Calling it converts anything that has a length and elements.
class TypedVectorClass : public ClassClosure {
  public:
    using ClassClosure::ClassClosure;

    Atom call(int32_t argc, Atom* argv) override;
};

class ObjectVectorClass final : public TypedVectorClass {
  public:
    using TypedVectorClass::TypedVectorClass;

    ScriptObject* createInstance(VTable* ivtable, ScriptObject* prototype) override;

    Member<ClassClosure> type;  // null: any
};

// Vector itself, which only serves to apply a type.
class VectorClass final : public ClassClosure {
  public:
    explicit VectorClass(VTable* vtable);

    Atom applyTypeArgs(int32_t argc, const Atom* types) override;
    ClassClosure* of(ClassClosure* type);  // null: any
    ScriptObject* createInstance(VTable* ivtable, ScriptObject* prototype) override;

  private:
    ObjectVectorClass* instantiate(ClassClosure* type);

    // By the class object, not its name: two movies may both have a class Foo. A movie that has gone takes
    // both along: the table keeps neither, and each that lives keeps the class of its elements.
    Member<WeakValueHashtable> instantiations_;
};

}  // namespace ork2
