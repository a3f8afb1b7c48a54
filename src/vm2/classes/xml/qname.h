// A name of E4X as a value: a local name or "*", in one namespace or in any.
#pragma once

#include "vm2/classes/xml/xml_names.h"
#include "vm2/core/e4x_object.h"

namespace ork2 {

class QNameObject final : public E4XObject {
  public:
    QNameObject(VTable* vtable, ScriptObject* prototype) : E4XObject(vtable, prototype) {}

    static QNameObject* make(const Toplevel& toplevel, const Multiname& name);
    static QNameObject* from(const OrkCore& core, Atom value);        // null for any other value
    static Multiname nameFrom(const Toplevel& toplevel, Atom value);  // that of `new QName(value)`

    Multiname name() const { return name_.get(); }
    String* localName() const;
    String* uri() const;  // null for any namespace

    bool equals(Atom other) override;
    Multiname multiname() const override;

    int32_t nextNameIndex(int32_t index, ForInSite) override { return index < 2 ? index + 1 : 0; }
    Atom nextName(int32_t index) override;
    Atom nextValue(int32_t index) override;

  private:
    StoredName name_;
};

class QNameClass final : public ClassClosure {
  public:
    using ClassClosure::ClassClosure;

    Atom call(int32_t argc, Atom* argv) override { return construct(argc, argv); }
    Atom construct(int32_t argc, Atom* argv) override;
};

}  // namespace ork2
