// The base of XML, XMLList and QName objects: what the operators == and === must ask them (ECMA-357, 11.5).
#pragma once

#include "vm2/core/object.h"

namespace ork2 {

class E4XObject : public ScriptObject {
  public:
    using ScriptObject::ScriptObject;

    bool hasPlainProperties() const override { return false; }

    // ==. An XMLList is asked about any value; XML and QName only about another object of their class.
    virtual bool equals(Atom other) = 0;
    // The two below are asked of XML only.
    virtual bool holdsSameNode(const E4XObject&) const { return false; }  // ===
    virtual bool hasSimpleContent() const { return false; }

    virtual Atom add(Atom) { return Atom::undefined(); }  // + of two that are XML or XMLList
    virtual String* toXMLString() { return toString(); }  // of XML and XMLList
    virtual Multiname multiname() const { return {}; }    // what a QName stands for as a property's name
};

}  // namespace ork2
