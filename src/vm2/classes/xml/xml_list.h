// Lists of XML nodes. A list remembers its target, the value and the name that it was selected by, so that an
// assignment to an item that it lacks can make the node in the right place.
#pragma once

#include "vm2/classes/xml/xml.h"

namespace ork2 {

class XMLListObject final : public XMLValue {
  public:
    XMLListObject(VTable* vtable, ScriptObject* prototype) : XMLValue(vtable, prototype) {}

    static XMLListObject* make(const Toplevel& toplevel);
    static XMLListObject* from(const OrkCore& core, Atom value);  // null for any other value

    const NodeList& nodes() const {
        const bool hasChanged = shared_ && shared_->changes() != sharedSince_;
        return !shared_ ? own_ : hasChanged ? const_cast<XMLListObject*>(this)->editNodes() : shared_->nodes;
    }
    NodeList& editNodes();
    void share(const Selection* selection) {  // in an empty list
        shared_ = const_cast<Selection*>(selection);
        sharedSince_ = selection->changes();
    }

    void setTarget(E4XNode* node, const Multiname& name = {});
    void setTarget(XMLListObject* list, const Multiname& name = {});
    // Both also take the target from what they add: a node's parent and name, a list's own target.
    void appendNode(E4XNode* node);
    void append(Atom xmlOrList);

    XMLListObject* copy() const;  // of the nodes too
    void normalize();

    uint32_t length() const override { return nodes().size(); }
    E4XNode* item(uint32_t index) const override { return nodes()[index]; }
    XMLListObject* select(const Multiname& name) override;

    Atom getUintProperty(uint32_t index) override;
    bool equals(Atom other) override;
    bool hasSimpleContent() const override;
    bool hasComplexContent() const;
    String* toString() override;

    // --- xml_list_assignment.cpp

    void setMultinameProperty(const Multiname& name, Atom value) override;
    void setUintProperty(uint32_t index, Atom value) override;
    bool delUintProperty(uint32_t index) override;

  private:
    void takeTargetOf(const XMLListObject& other);

    XMLValue* resolveTarget();
    XMLListObject* resolveValue();
    bool appendPlaceFor(Atom value, E4XElement* parent);
    void assignAttribute(uint32_t index, Atom value);
    void assignList(uint32_t index, const XMLListObject& list);
    void assignNode(uint32_t index, Atom value);
    Selection* selectionToFollow(const E4XNode& item) const;

    NodeList own_;
    Member<Selection> shared_;  // stands in for `own_` until one of them is changed
    uint32_t sharedSince_ = 0;  // that many of its changes

    // At most one of the two is set.
    Member<E4XNode> targetNode_;
    Member<XMLListObject> targetList_;
    StoredName targetName_;
};

class XMLListClass final : public ClassClosure {
  public:
    using ClassClosure::ClassClosure;

    Atom call(int32_t argc, Atom* argv) override;
    Atom construct(int32_t argc, Atom* argv) override;
};

}  // namespace ork2
