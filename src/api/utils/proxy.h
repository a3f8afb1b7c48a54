#pragma once

#include <span>

#include "vm2/core/object.h"

namespace ork2 {

// Turns each operation on a property into a call of the script's method for it. The name that it passes is a
// QName when the code gives a namespace or asks for an attribute, else the key itself.
class ProxyObject final : public ScriptObject {
  public:
    ProxyObject(VTable* vtable, ScriptObject* prototype) : ScriptObject(vtable, prototype, 0) {}

    bool hasPlainProperties() const override { return false; }
    Atom getAtomProperty(Atom name) override;
    void setAtomProperty(Atom name, Atom value) override;
    bool deleteAtomProperty(Atom name) override;
    bool hasAtomProperty(Atom name) override;

    Atom getMultinameProperty(const Multiname& name) override { return getAtomProperty(keyOf(name)); }
    void setMultinameProperty(const Multiname& name, Atom value) override {
        setAtomProperty(keyOf(name), value);
    }
    bool deleteMultinameProperty(const Multiname& name) override { return deleteAtomProperty(keyOf(name)); }
    bool hasMultinameProperty(const Multiname& name) override { return hasAtomProperty(keyOf(name)); }
    Atom getDescendants(const Multiname& name) override;
    Atom callProperty(const Multiname& name, int32_t argc, Atom* argv) override;

    Atom getUintProperty(uint32_t index) override { return getAtomProperty(keyOf(index)); }
    void setUintProperty(uint32_t index, Atom value) override { setAtomProperty(keyOf(index), value); }
    bool delUintProperty(uint32_t index) override { return deleteAtomProperty(keyOf(index)); }
    bool hasUintProperty(uint32_t index) override { return hasAtomProperty(keyOf(index)); }

    int32_t nextNameIndex(int32_t index, ForInSite) override;
    Atom nextName(int32_t index) override;
    Atom nextValue(int32_t index) override;

  private:
    Atom keyOf(const Multiname& name) const;
    Atom keyOf(uint32_t index) const;
    Atom ask(String* method, Atom first, std::span<const Atom> more = {});
};

}  // namespace ork2
