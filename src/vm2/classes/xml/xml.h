// XML values (ECMA-357). An XMLObject only names a node; two that name the same node are the same value.
#pragma once

#include "vm2/classes/xml/e4x_node.h"
#include "vm2/core/e4x_object.h"
#include "vm2/exec/toplevel.h"

namespace ork2 {

class XMLListObject;

struct XMLSettings {
    bool ignoreComments = true, ignoreProcessingInstructions = true, ignoreWhitespace = true,
         prettyPrinting = true;
    int32_t prettyIndent = 2;

    bool ignores(E4XNode::Kind kind) const {
        return kind == E4XNode::Kind::kComment
                   ? ignoreComments
                   : kind == E4XNode::Kind::kInstruction && ignoreProcessingInstructions;
    }
};

class XMLClass final : public ClassClosure {
  public:
    using ClassClosure::ClassClosure;
    static XMLClass& of(const Toplevel& toplevel) {
        return *toplevel.builtinClass<XMLClass>(CoreClass::kXml);
    }

    Atom toXML(Atom value);
    Atom call(int32_t argc, Atom* argv) override;
    Atom construct(int32_t argc, Atom* argv) override;

    XMLSettings settings;
};

// What XML and XMLList do alike. An XML value behaves as a list of itself.
class XMLValue : public E4XObject {
  public:
    using E4XObject::E4XObject;

    virtual uint32_t length() const = 0;
    virtual E4XNode* item(uint32_t index) const = 0;
    // The children or attributes that a name selects; it has been through toXMLMultiname.
    virtual XMLListObject* select(const Multiname& name) = 0;

    Atom getAtomProperty(Atom name) final { return getMultinameProperty(toXMLName(toplevel(), name)); }
    void setAtomProperty(Atom name, Atom value) final {
        setMultinameProperty(toXMLName(toplevel(), name), value);
    }
    bool deleteAtomProperty(Atom name) final { return deleteMultinameProperty(toXMLName(toplevel(), name)); }
    bool hasAtomProperty(Atom name) final { return hasMultinameProperty(toXMLName(toplevel(), name)); }

    Atom getMultinameProperty(const Multiname& name) final;
    bool deleteMultinameProperty(const Multiname& name) final;
    bool hasMultinameProperty(const Multiname& name) final;
    Atom getDescendants(const Multiname& name) final;
    Atom callProperty(const Multiname& name, int32_t argc, Atom* argv) final;
    bool hasUintProperty(uint32_t index) final { return index < length(); }

    int32_t nextNameIndex(int32_t index, ForInSite) final {
        return uint32_t(index) < length() ? index + 1 : 0;
    }
    Atom nextName(int32_t index) final;
    Atom nextValue(int32_t index) final { return getUintProperty(uint32_t(index) - 1); }

    Atom defaultValue() final { return toString()->atom(); }
    Atom add(Atom other) final;
    String* toXMLString() final;
};

class XMLObject final : public XMLValue {
  public:
    XMLObject(VTable* vtable, ScriptObject* prototype, E4XNode* node)
        : XMLValue(vtable, prototype), node_(node) {}

    static XMLObject* make(const Toplevel& toplevel, E4XNode* node);
    static Atom atomOf(const Toplevel& toplevel, E4XNode* node);  // undefined for null
    static XMLObject* from(const OrkCore& core, Atom value);      // null for any other value

    E4XNode* node() const { return node_; }
    E4XElement* element() const { return node_->asElement(); }
    String* kindName() const;

    uint32_t length() const override { return 1; }
    E4XNode* item(uint32_t) const override { return node_; }
    XMLListObject* select(const Multiname& name) override;

    void setMultinameProperty(const Multiname& name, Atom value) override;
    Atom getUintProperty(uint32_t index) override { return index == 0 ? atom() : Atom::undefined(); }
    void setUintProperty(uint32_t index, Atom value) override;
    bool delUintProperty(uint32_t) override { return true; }

    bool equals(Atom other) override;
    bool holdsSameNode(const E4XObject& other) const override {
        return node_ == static_cast<const XMLObject&>(other).node_;
    }
    bool hasSimpleContent() const override { return node_->hasSimpleContent(); }
    String* toString() override;
    String* format(OrkCore& core) const override;

  private:
    Member<E4XNode> node_;
};

// Of an XML value or a list of one item; null for any other value.
E4XNode* onlyNodeOf(const OrkCore& core, Atom value);

// Those of the node's attributes or children among which the name selects.
const NodeList* candidatesFor(const E4XNode& node, const Multiname& name);  // null unless it is an element

}  // namespace ork2
