// The tree behind XML values. Scripts never hold a node, only an XMLObject or XMLListObject that names it.
//
// Placing a node into an element does not take it out of the one that listed it before. So a node may be
// listed by several elements, while `parent` is the one that took it last. No element is ever below itself.
//
// Nodes are plain collected records. What walks a tree calls guardWalk at each element, since scripts decide
// how deep and how large it is.
#pragma once

#include "vm2/classes/arrays/elements.h"
#include "vm2/classes/xml/xml_names.h"

namespace ork2 {

class E4XElement;
class E4XNode;

// Raises the errors for an exhausted stack and for a script that has run too long.
void guardWalk(const Toplevel& toplevel);

// Inside a collected block. A node stands in it as the atom that points to any such block.
class NodeList {
  public:
    uint32_t size() const { return atoms_.size(); }
    bool empty() const { return atoms_.empty(); }
    E4XNode* operator[](uint32_t index) const { return payload<E4XNode>(atoms_[index].word()); }
    std::optional<uint32_t> indexOf(const E4XNode* node) const;
    std::optional<uint32_t> lastIndexOf(const E4XNode* node) const;

    void push(E4XNode* node) { atoms_.push(atomOf(node)); }
    void append(const NodeList& other) { atoms_.append(other.atoms_.view()); }  // not itself
    void insertAt(uint32_t index, E4XNode* node) { atoms_.insertAt(index, atomOf(node)); }
    void set(uint32_t index, E4XNode* node) { atoms_.set(index, atomOf(node)); }
    void removeAt(uint32_t index) { atoms_.removeAt(index); }

    // For loops that change nothing and run no script.
    struct Iterator {
        const Atom* at;
        E4XNode* operator*() const { return payload<E4XNode>(at->word()); }
        void operator++() { ++at; }
        bool operator==(const Iterator&) const = default;
    };
    Iterator begin() const { return {atoms_.view().data()}; }
    Iterator end() const { return {atoms_.view().data() + size()}; }

  private:
    static Atom atomOf(const E4XNode* node) { return Atom::fromWord(toWord(node) | Atom::kDouble); }

    AtomArray atoms_;
};

// The children that a name selected, for all lists that ask for them. Loops delete and replace `x.item[i]`:
// then these change along, and a list from before takes its copy when it is next asked.
struct Selection {
    // How often they have changed. Beyond that limit they are better gathered anew.
    static constexpr uint32_t kMostChanges = 256;
    uint32_t changes() const { return former.size(); }
    void change(uint32_t index, E4XNode* successor);      // null: the item goes
    void copyFrom(uint32_t change, NodeList& out) const;  // as they were then, into an empty list

    StoredName name;
    NodeList nodes;
    Member<Selection> older;   // that the same element keeps
    NodeList former;           // what each change has taken away
    Elements<int32_t> places;  // where that stood; the complement, where another has taken its place
};

class E4XNode {
  public:
    enum class Kind : uint8_t { kAttribute, kText, kCData, kComment, kInstruction, kElement };

    static E4XNode* makeLeaf(GC* gc, Kind kind, String* value);
    E4XNode(Kind kind, String* value) : value(value), kind(kind) {}

    bool isAttribute() const { return kind == Kind::kAttribute; }
    bool isText() const { return kind == Kind::kText || kind == Kind::kCData; }
    bool isRemark() const { return kind == Kind::kComment || kind == Kind::kInstruction; }
    E4XElement* asElement();  // null for the other kinds
    const E4XElement* asElement() const;

    // Texts and comments have none; that of a processing instruction is its target.
    String* localName() const { return localName_; }
    Namespace* nameSpace() const { return namespace_; }
    Multiname name() const;
    void setName(OrkCore& core, String* interned, Namespace* nsOrNull);
    bool isSelectedBy(const Multiname& name) const;          // as a child or an attribute
    bool wasPlacedTwice() const { return wasPlacedTwice_; }  // an element other than `parent` may list it

    bool hasComplexContent() const;
    bool hasSimpleContent() const { return !isRemark() && !hasComplexContent(); }
    bool equals(const Toplevel& toplevel, const E4XNode& other) const;
    E4XNode* deepCopy(const Toplevel& toplevel) const;  // leaves out what the settings of XML ignore

    // The declarations from here upwards, the nearest one of each prefix; `into` starts empty.
    void collectNamespaces(const Toplevel& toplevel, AtomArray* into) const;

    Member<E4XElement> parent;
    Member<String> value;  // null in an element
    const Kind kind;

  private:
    friend class E4XElement;

    bool wasPlacedTwice_ = false;
    Member<String> localName_;
    Member<Namespace> namespace_;
};

class E4XElement final : public E4XNode {
  public:
    static E4XElement* make(GC* gc);
    E4XElement() : E4XNode(Kind::kElement, nullptr) {}

    const NodeList& children() const { return children_; }
    void insertChild(uint32_t index, E4XNode* child);
    void appendChild(E4XNode* child) { insertChild(children_.size(), child); }
    E4XNode* replaceChild(uint32_t index, E4XNode* child);  // both answer the node that stood there
    E4XNode* removeChild(uint32_t index);
    bool liesBelow(const Toplevel& toplevel, const E4XNode& node) const;  // or is that node

    // Loops over `x.item[i]` ask for the same children again and again, so a large element keeps its last
    // answers. Null when it keeps none.
    const Selection* keptSelection(const Multiname& name);
    bool keeps(const Selection* selection) const;
    void keep(Selection* selection);  // again, when it has followed a change of the children

    const NodeList& attributes() const { return attributes_; }
    void addAttribute(E4XNode* attribute);
    E4XNode* removeAttribute(uint32_t index);

    void declareNamespace(OrkCore& core, Namespace* ns);
    Namespace* declarationOf(const String* uri) const;  // its first; null for none

    AtomArray namespaces;  // those that it declares itself
    Member<ScriptObject> notifier;

  private:
    friend class E4XNode;

    void adopt(E4XNode* child);
    E4XNode* dismiss(E4XNode* child);
    bool lists(const Toplevel& toplevel, const E4XElement& wanted) const;

    NodeList children_, attributes_;
    Member<Selection> selection_;
};

inline E4XElement* E4XNode::asElement() {
    return kind == Kind::kElement ? static_cast<E4XElement*>(this) : nullptr;
}

inline const E4XElement* E4XNode::asElement() const {
    return const_cast<E4XNode*>(this)->asElement();
}

}  // namespace ork2
