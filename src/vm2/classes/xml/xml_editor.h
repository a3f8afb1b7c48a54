// Changes to the children and attributes of one element, and the notifications that tell scripts of them.
//
// A notifier is a script and may change the tree again, so no index is trusted beyond a call of one.
#pragma once

#include "vm2/classes/xml/e4x_node.h"

namespace ork2 {

enum class XMLChange : uint8_t {
    kAttributeAdded,
    kAttributeRemoved,
    kAttributeChanged,
    kNodeAdded,
    kNodeRemoved,
    kNodeChanged,
    kNamespaceAdded,
    kNamespaceRemoved,
    kNamespaceSet,
    kNameSet,
    kTextSet,
};

// Calls the notifiers from `changed` upwards.
void notify(const Toplevel& toplevel, E4XNode* changed, XMLChange change, Atom value,
            Atom detail = Atom::undefined());

// A `value` is an XML, an XMLList for all its items, or anything else for a text.
class XMLEditor {
  public:
    XMLEditor(const Toplevel& toplevel, E4XElement* element) : toplevel_(toplevel), element_(element) {}

    Atom copyOf(Atom value) const;       // deep, of an XML or XMLList
    void refuseCycle(Atom value) const;  // TypeError 1118
    void insertValueAt(uint32_t index, Atom value) const;
    // Answers the node that stood there; an index beyond the children appends.
    E4XNode* replaceAt(uint32_t index, Atom value) const;
    void removeChild(uint32_t index) const;
    // Answers where the first one that the name selects then stands.
    std::optional<uint32_t> removeAllButFirst(const Multiname& name) const;

    // Names have been through toXMLMultiname.
    void put(const Multiname& name, Atom value) const;
    void remove(const Multiname& name) const;

    void normalize() const;
    void removeNamespace(Namespace* ns) const;

    // Tells of XML and XMLList values only.
    void announce(XMLChange change, Atom value, E4XNode* detail = nullptr) const;
    void announce(XMLChange change, E4XNode* value, E4XNode* detail = nullptr) const;

  private:
    E4XNode* nodeFor(Atom value) const;
    void putAttribute(const Multiname& name, String* value) const;
    void removeAttribute(uint32_t index) const;
    void putText(const Multiname& name, String* text) const;
    void setText(String* text) const;
    void mergeTexts(uint32_t index) const;

    const Toplevel& toplevel_;
    E4XElement* const element_;
};

// The text of a value that is no XML, or is an attribute or a text, alone or as the one item of a list. Else
// the value itself.
Atom textIfPrimitive(const Toplevel& toplevel, Atom value);

}  // namespace ork2
