#pragma once

#include "vm2/core/object.h"

namespace ork2 {

// An object whose property names may be objects, told apart by identity. Those have a table of their own; any
// other key is an ordinary name.
class DictionaryObject final : public ScriptObject {
  public:
    DictionaryObject(VTable* vtable, ScriptObject* prototype) : ScriptObject(vtable, prototype, 0) {}

    bool hasWeakKeys() const { return weak_; }
    void holdKeysWeakly();  // while it is empty

    bool hasPlainProperties() const override { return false; }
    Atom getAtomProperty(Atom name) override;
    void setAtomProperty(Atom name, Atom value) override;
    bool deleteAtomProperty(Atom name) override;
    bool hasAtomProperty(Atom name) override;

    int32_t nextNameIndex(int32_t index, ForInSite site) override;
    Atom nextName(int32_t index) override;
    Atom nextValue(int32_t index) override;

  private:
    template <class Operation>
    auto withObjectKeys(Operation operation);

    Member<HeapHashtable> strong_;  // at most one of the two is there
    Member<WeakKeyHashtable> weak_;
};

class DictionaryClass final : public ClassClosure {
  public:
    explicit DictionaryClass(VTable* vtable) : ClassClosure(vtable) {
        instanceTraits()->flags |= Traits::kDictionary;
    }
};

}  // namespace ork2
