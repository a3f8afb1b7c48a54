// The natives of XML and XMLList.
#include <algorithm>

#include "vm2/classes/arrays/array.h"
#include "vm2/classes/xml/namespace_class.h"
#include "vm2/classes/xml/qname.h"
#include "vm2/classes/xml/xml.natives.h"
#include "vm2/classes/xml/xml_editor.h"
#include "vm2/classes/xml/xml_letters.h"
#include "vm2/classes/xml/xml_list.h"

namespace ork2 {
namespace {

using Kind = E4XNode::Kind;

// The name is converted here because select takes it as it comes.
XMLListObject* selectBy(XMLValue* self, const Multiname& name) {
    return self->select(toXMLMultiname(self->toplevel(), name));
}

// The children of all items that pass the test.
template <class Test>
XMLListObject* gatherChildren(XMLValue* self, const Multiname& targetName, Test passes) {
    XMLListObject* const found = XMLListObject::make(self->toplevel());
    XMLListObject* const list = XMLListObject::from(self->core(), self->atom());
    // This target lasts only if nothing is found, as appendNode sets it anew for each child. Only
    // a list passes the name on; for a single XML the target has none.
    list ? found->setTarget(list, targetName) : found->setTarget(self->item(0));
    // A single XML and a list both answer length and item, so one loop serves both. Items that are
    // no elements have no children to offer.
    for (uint32_t i = 0; i < self->length(); ++i) {
        const E4XElement* const element = self->item(i)->asElement();
        if (!element) continue;
        for (E4XNode* child : element->children())
            if (passes(*child)) found->appendNode(child);
    }
    return found;
}

XMLListObject* commentsOf(XMLValue* self) {
    // The empty name leaves an empty result without a name to make an element by.
    return gatherChildren(self, {}, [](const E4XNode& child) { return child.kind == Kind::kComment; });
}

XMLListObject* textsOf(XMLValue* self) {
    return gatherChildren(self, {}, [](const E4XNode& child) { return child.isText(); });
}

XMLListObject* elementsOf(XMLValue* self, Atom given) {
    // The same name filters the children and becomes the target name of an empty result from a
    // list, so that an assignment to it can make the element. The test for an element keeps out
    // instructions, which have names too.
    const Multiname name = toXMLMultiname(self->toplevel(), toXMLName(self->toplevel(), given));
    return gatherChildren(
        self, name, [&name](const E4XNode& child) { return child.asElement() && child.isSelectedBy(name); });
}

XMLListObject* instructionsOf(XMLValue* self, Atom given) {
    const Multiname name = toXMLName(self->toplevel(), given);
    return gatherChildren(self, {}, [&name](const E4XNode& child) {
        // The name is matched directly, without the conversion by toXMLMultiname that elements
        // get. A wildcard therefore takes every instruction.
        const Multiname target = child.name();
        return child.kind == Kind::kInstruction && name.matches(&target);
    });
}

XMLListObject* descendantsOf(XMLValue* self, Atom name) {
    return XMLListObject::from(self->core(), self->getDescendants(toXMLName(self->toplevel(), name)));
}

Multiname anyAttribute() {
    // Without a name it matches any, and the flag turns the search from the children to the
    // attributes.
    Multiname name;
    name.setFlag(Multiname::kAttribute);
    return name;
}

// A value that is no XML is parsed, but from version 10 on it is a text.
Atom toInserted(NativeCall& call, Atom value) {
    // An XML or XMLList is passed on without a copy; a caller that needs one makes it first, as
    // replace does.
    if (call.core.isXML(value) || call.core.isXMLList(value)) return value;
    const Atom text = call.core.string(value)->atom();
    // "<b/>" gives an element b before version 10, and from then on a text of four characters.
    return call.core.runsVersion10() ? text : XMLClass::of(call.toplevel()).toXML(text);
}

// `offset` from the child; without a child at the end that lies opposite.
Atom insertBeside(NativeCall& call, XMLObject* self, Atom child, uint32_t offset, Atom given) {
    if (!self->element()) return Atom::undefined();
    // Converted before any index is worked out, since the conversion can run a script that changes
    // the children.
    const Atom value = toInserted(call, given);
    const NodeList& children = self->element()->children();
    // For a child at 2, offset 1 gives index 3 and offset 0 gives 2. With null, offset 1 gives 0,
    // the front, and offset 0 gives the number of children, the end.
    uint32_t index = offset ? 0 : children.size();
    if (!child.isNull()) {
        const auto at = children.indexOf(onlyNodeOf(call.core, child));
        // A child that is not in this element leaves the tree as it is, and the caller gets
        // undefined instead of the XML.
        if (!at) return Atom::undefined();
        index = *at + offset;
    }
    const XMLEditor editor(call.toplevel(), self->element());
    editor.insertValueAt(index, value);
    // Told last, when the tree is complete. A value that is still a plain text is not announced.
    editor.announce(XMLChange::kNodeAdded, value);
    return self->atom();
}

Namespace* toNamespace(OrkCore& core, Atom value) {
    // A Namespace is used as it is, with its prefix; any other value is made into one.
    return value.isNamespace() ? value.ns() : newNamespaceFromAtom(core, value);
}

AtomArray& namespacesInScope(const Toplevel& toplevel, const E4XNode* node) {
    auto* const found = gcNew<AtomArray>(toplevel.core().gc, 0);
    // A null node gives an empty array, which lets namespaceDeclarations ask for the parent of a
    // root.
    if (node) node->collectNamespaces(toplevel, found);
    return *found;
}

// The element that declares the namespaces of this node; null for none.
E4XElement* declarerOf(E4XNode* node) {
    return node->isAttribute() ? node->parent.get() : node->asElement();
}

String* validName(NativeCall& call, String* name) {
    // A null name is a wildcard. It becomes the asterisk only so that the error can show it, since
    // an asterisk is no XML name and fails the next test.
    if (!name) name = call.core.names.asterisk;
    if (!isXMLName(name->view())) call.toplevel().throwTypeError(ErrorId::kXmlInvalidName, name);
    return name;
}

}  // namespace

// --- Settings

#define SETTING(Type, name)                                                \
    Type XMLNatives::get_##name(NativeCall&, XMLClass* self) {             \
        return self->settings.name;                                        \
    }                                                                      \
    void XMLNatives::set_##name(NativeCall&, XMLClass* self, Type value) { \
        self->settings.name = value;                                       \
    }
// The values lie in the class object and not in an XML, so a change concerns every XML that reads
// its settings there. Each of these lines makes one getter and one setter.
SETTING(bool, ignoreComments)
SETTING(bool, ignoreProcessingInstructions)
SETTING(bool, ignoreWhitespace)
SETTING(bool, prettyPrinting)
SETTING(int32_t, prettyIndent)
#undef SETTING

// --- What both classes do alike

#define FOR_BOTH(Natives, Self)                                                          \
    XMLListObject* Natives::attribute(NativeCall& call, Self* self, Atom name) {         \
        return selectBy(self, toAttributeName(call.toplevel(), name));                   \
    }                                                                                    \
    XMLListObject* Natives::attributes(NativeCall&, Self* self) {                        \
        return self->select(anyAttribute());                                             \
    }                                                                                    \
    XMLListObject* Natives::children(NativeCall&, Self* self) {                          \
        return self->select({});                                                         \
    }                                                                                    \
    XMLListObject* Natives::comments(NativeCall&, Self* self) {                          \
        return commentsOf(self);                                                         \
    }                                                                                    \
    XMLListObject* Natives::descendants(NativeCall&, Self* self, Atom name) {            \
        return descendantsOf(self, name);                                                \
    }                                                                                    \
    XMLListObject* Natives::elements(NativeCall&, Self* self, Atom name) {               \
        return elementsOf(self, name);                                                   \
    }                                                                                    \
    XMLListObject* Natives::processingInstructions(NativeCall&, Self* self, Atom name) { \
        return instructionsOf(self, name);                                               \
    }                                                                                    \
    XMLListObject* Natives::text(NativeCall&, Self* self) {                              \
        return textsOf(self);                                                            \
    }                                                                                    \
    bool Natives::hasOwnProperty(NativeCall&, Self* self, Atom name) {                   \
        return self->hasAtomProperty(name);                                              \
    }                                                                                    \
    bool Natives::hasSimpleContent(NativeCall&, Self* self) {                            \
        return self->hasSimpleContent();                                                 \
    }                                                                                    \
    String* Natives::toString(NativeCall&, Self* self) {                                 \
        return self->toString();                                                         \
    }                                                                                    \
    String* Natives::toXMLString(NativeCall&, Self* self) {                              \
        return self->toXMLString();                                                      \
    }
FOR_BOTH(XMLNatives, XMLObject)
FOR_BOTH(XMLListNatives, XMLListObject)
#undef FOR_BOTH

// --- XML: reading

XMLListObject* XMLNatives::child(NativeCall& call, XMLObject* self, Atom name) {
    const Multiname wanted = toXMLName(call.toplevel(), name);
    // A name that is an index picks by position: child(1) answers the second child. An index
    // beyond the children, or on a node that is no element, gives an empty list without a target.
    const auto index = indexIn(wanted);
    if (!index) return selectBy(self, wanted);
    XMLListObject* const found = XMLListObject::make(call.toplevel());
    if (self->element() && *index < self->element()->children().size())
        found->appendNode(self->element()->children()[*index]);
    return found;
}

int32_t XMLNatives::childIndex(NativeCall&, XMLObject* self) {
    const E4XNode* const node = self->node();
    // An attribute has a parent but is not among its children, so it gets -1 as a root does. The
    // -1 passes through an unsigned value and comes back when cast to int32_t.
    return node->parent ? int32_t(node->parent->children().indexOf(node).value_or(-1)) : -1;
}

bool XMLNatives::contains(NativeCall& call, XMLObject* self, Atom value) {
    const XMLObject* const other = XMLObject::from(call.core, value);
    // Compares this node itself with the value and does not search its children. A value that is
    // no XML, even a list of one, gives false.
    return other && self->node()->equals(call.toplevel(), *other->node());
}

XMLObject* XMLNatives::copy(NativeCall& call, XMLObject* self) {
    // The copy goes down through the whole subtree, so changes to it do not reach this XML.
    return XMLObject::make(call.toplevel(), self->node()->deepCopy(call.toplevel()));
}

bool XMLNatives::hasComplexContent(NativeCall&, XMLObject* self) {
    return self->node()->hasComplexContent();
}

String* XMLNatives::nodeKind(NativeCall&, XMLObject* self) {
    return self->kindName();
}

Atom XMLNatives::parent(NativeCall& call, XMLObject* self) {
    // For a root the null parent goes to atomOf, which answers for it.
    return XMLObject::atomOf(call.toplevel(), self->node()->parent);
}

// --- XML: changing children

XMLObject* XMLNatives::appendChild(NativeCall& call, XMLObject* self, Atom child) {
    XMLListObject* const end =
        XMLListObject::make(call.toplevel());  // an empty list puts its item behind all children
    // The target has no name, so setUintProperty puts an empty text node behind the last child and
    // then replaces it by the value. That way the check for cycles and the notifications are those
    // of list assignment. If this node is no element, the target cannot take a child and nothing
    // happens.
    end->setTarget(self->node());
    end->setUintProperty(0, toInserted(call, child));
    return self;
}

XMLObject* XMLNatives::prependChild(NativeCall& call, XMLObject* self, Atom child) {
    // Null with offset 1 stands for index 0. The answer is dropped because this method returns the
    // XML in any case.
    insertBeside(call, self, Atom::null(), 1, child);
    return self;
}

Atom XMLNatives::insertChildAfter(NativeCall& call, XMLObject* self, Atom child, Atom value) {
    // The result is this XML, or undefined if the child is not found or this is no element.
    return insertBeside(call, self, child, 1, value);
}

Atom XMLNatives::insertChildBefore(NativeCall& call, XMLObject* self, Atom child, Atom value) {
    // A null child puts the value at the end here, while insertChildAfter puts it at the front.
    return insertBeside(call, self, child, 0, value);
}

XMLObject* XMLNatives::replace(NativeCall& call, XMLObject* self, Atom name, Atom given) {
    if (!self->element()) return self;
    const XMLEditor editor(call.toplevel(), self->element());
    // The copy is taken first, so a given XML stays where it is in its own tree and even a part of
    // this element can be the replacement.
    const Atom value = toInserted(call, editor.copyOf(given));
    // A text such as "2" is a position and anything else a name. With children a, b, a, the name a
    // removes the last one and answers 0, so the result is the new value and b. A name that
    // selects nothing leaves the index empty, and nothing is replaced.
    auto index = toArrayIndex(call.core.string(name)->view());
    if (!index) index = editor.removeAllButFirst(QNameObject::nameFrom(call.toplevel(), name));
    // The arguments are evaluated before the call, so the replacement is done when the notifiers
    // run, and they get the node that stood there as the detail.
    if (index) editor.announce(XMLChange::kNodeChanged, value, editor.replaceAt(*index, value));
    return self;
}

XMLObject* XMLNatives::setChildren(NativeCall&, XMLObject* self, Atom value) {
    // The empty name stands for all children, so the value takes the place of the whole content.
    self->setMultinameProperty({}, value);
    return self;
}

XMLObject* XMLNatives::normalize(NativeCall& call, XMLObject* self) {
    if (self->element()) XMLEditor(call.toplevel(), self->element()).normalize();
    return self;
}

ClassClosure* XMLNatives::notification(NativeCall&, XMLObject* self) {
    // Only elements hold a notifier; other nodes answer null.
    return self->element() ? static_cast<ClassClosure*>(self->element()->notifier.get()) : nullptr;
}

void XMLNatives::setNotification(NativeCall& call, XMLObject* self, Atom f) {
    // The type is tested before the kind of node, so a wrong argument throws even on a node that
    // would ignore it. Null passes and clears the notifier.
    if (!f.isNull() && !call.core.istype(f, call.core.traits.function))
        call.toplevel().throwArgumentError(ErrorId::kInvalidArgument, "f");
    if (self->element()) self->element()->notifier = f.object();
}

// --- XML: names

Atom XMLNatives::localName(NativeCall&, XMLObject* self) {
    return Atom::fromString(self->node()->localName());
}

Atom XMLNatives::name(NativeCall& call, XMLObject* self) {
    // Nodes without a name answer null instead of a QName.
    return self->node()->localName() ? QNameObject::make(call.toplevel(), self->node()->name())->atom()
                                     : Atom::null();
}

void XMLNatives::setLocalName(NativeCall& call, XMLObject* self, Atom name) {
    E4XNode* const node = self->node();
    // A node without a name cannot get one, and the new name is then not even tested.
    if (!node->localName()) return;
    const QNameObject* const qname = QNameObject::from(call.core, name);
    // A QName gives only its local name, as the namespace of the node is kept. Any other value is
    // interned as text. An invalid name throws here, before the node changes.
    String* const local = validName(call, qname ? qname->localName() : call.core.intern(name));
    // Has to be read before setName, because the notifiers get the former name as the detail.
    const String* const old = node->localName();
    node->setName(call.core, local, node->nameSpace());
    notify(call.toplevel(), node, XMLChange::kNameSet, local->atom(), old->atom());
}

void XMLNatives::setName(NativeCall& call, XMLObject* self, Atom given) {
    E4XNode* const node = self->node();
    if (!node->localName()) return;
    // A QName whose namespace is null means any namespace, which a node cannot have. It is cut
    // down to its local name and then treated like a plain text.
    if (const QNameObject* const qname = QNameObject::from(call.core, given); qname && !qname->uri())
        given = qname->localName()->atom();
    const Multiname name = QNameObject::nameFrom(call.toplevel(), given);
    const String* const old = node->localName();
    // Instructions have no namespace, and a name open to several does not settle on one, so both
    // leave the node without.
    const bool hasNamespace = node->kind != Kind::kInstruction && name.namespaces().size() == 1;
    Namespace* const ns = hasNamespace ? name.getNamespace() : nullptr;
    node->setName(call.core, validName(call, name.name), ns);
    // The namespace must be declared where the node can find it: at the element itself, or at the
    // parent for an attribute. An attribute without a parent and an instruction have no such
    // element. An empty URI needs no declaration.
    if (ns && !ns->uri()->empty() && declarerOf(node)) declarerOf(node)->declareNamespace(call.core, ns);
    notify(call.toplevel(), node, XMLChange::kNameSet, given, old->atom());
}

// --- XML: namespaces

XMLObject* XMLNatives::addNamespace(NativeCall& call, XMLObject* self, Atom given) {
    Namespace* const ns = toNamespace(call.core, given);
    // Only an element stores the declaration, but the notifiers are called for any node.
    if (self->element()) self->element()->declareNamespace(call.core, ns);
    notify(call.toplevel(), self->node(), XMLChange::kNamespaceAdded, ns->atom());
    return self;
}

XMLObject* XMLNatives::removeNamespace(NativeCall& call, XMLObject* self, Atom ns) {
    // The value is converted only for an element; on other nodes the call has no effect.
    if (self->element())
        XMLEditor(call.toplevel(), self->element()).removeNamespace(toNamespace(call.core, ns));
    return self;
}

void XMLNatives::setNamespace(NativeCall& call, XMLObject* self, Atom given) {
    E4XNode* const node = self->node();
    // Other kinds of node have no namespace to set.
    if (!node->asElement() && !node->isAttribute()) return;
    Namespace* const ns = toNamespace(call.core, given);
    node->setName(call.core, node->localName(), ns);
    // An attribute relies on its parent for the declaration, so the parent gets it. Unlike in
    // setName, a namespace with an empty URI is passed on as well.
    if (declarerOf(node)) declarerOf(node)->declareNamespace(call.core, ns);
    notify(call.toplevel(), node, XMLChange::kNamespaceSet, ns->atom());
}

ArrayObject* XMLNatives::inScopeNamespaces(NativeCall& call, XMLObject* self) {
    AtomArray& found = namespacesInScope(call.toplevel(), self->node());
    // The array has at least one entry: if nothing is declared, it is the namespace with the empty
    // URI.
    if (found.empty()) found.push(call.core.newNamespace(call.core.names.empty)->atom());
    return ArrayObject::make(call.toplevel(), found.view());
}

Atom XMLNatives::namespace_(NativeCall& call, XMLObject* self, Rest prefix) {
    const E4XNode* const node = self->node();
    // Without a prefix the question is for the node's own namespace, which only elements and
    // attributes have. With a prefix, any node can be asked what is in scope.
    if (prefix.empty() && !node->asElement() && !node->isAttribute()) return Atom::null();
    // The strings are compared by address below, so a given prefix has to be interned first.
    const String* const wanted = prefix.empty() ? node->nameSpace()->uri() : call.core.intern(prefix[0]);
    for (const Atom ns : namespacesInScope(call.toplevel(), node).view())
        if ((prefix.empty() ? ns.ns()->uri() : ns.ns()->prefix().string()) == wanted) return ns;
    // If no declaration in scope has the node's URI, a new namespace without a prefix stands in. A
    // prefix that is not found gives undefined.
    return prefix.empty() ? call.core.newNamespace(node->nameSpace()->uri())->atom() : Atom::undefined();
}

ArrayObject* XMLNatives::namespaceDeclarations(NativeCall& call, XMLObject* self) {
    ArrayObject* const result = ArrayObject::make(call.toplevel());
    if (!self->element()) return result;
    // What the parent already has in scope is no declaration of this element's own. A root has a
    // null parent and thus inherits nothing.
    const AtomArray& inherited = namespacesInScope(call.toplevel(), self->node()->parent);
    for (const Atom declared : self->element()->namespaces.view()) {
        const Namespace& own = *declared.ns();
        // If p is bound to a URI outside, declaring p for the same URI again is left out, and so
        // is that URI without a prefix. Declaring q for it is listed, because the prefix is new.
        const auto repeats = [&own](Atom outer) {
            return outer.ns()->uri() == own.uri() &&
                   (!own.hasPrefix() || outer.ns()->prefix() == own.prefix());
        };
        if (!own.uri()->empty() && std::ranges::none_of(inherited.view(), repeats)) result->push(declared);
    }
    return result;
}

// --- XMLList

XMLListObject* XMLListNatives::child(NativeCall& call, XMLListObject* self, Atom name) {
    XMLListObject* const found = XMLListObject::make(call.toplevel());
    // Remains the target only if no item has a matching child.
    found->setTarget(self);
    for (uint32_t i = 0; i < self->length(); ++i) {
        // Each item is asked by itself, so an index counts within each item: child(0) gives the
        // first child of every item, not of the first item alone.
        const XMLListObject* const part =
            XMLNatives::child(call, XMLObject::make(call.toplevel(), self->item(i)), name);
        // An empty part must be skipped, as append would take its target and lose the one set
        // above.
        if (part->length() > 0) found->append(part->atom());
    }
    return found;
}

bool XMLListNatives::contains(NativeCall& call, XMLListObject* self, Atom value) {
    for (uint32_t i = 0; i < self->length(); ++i)
        if (call.core.eq(self->getUintProperty(i), value)) return true;
    return false;
}

XMLListObject* XMLListNatives::copy(NativeCall&, XMLListObject* self) {
    // The nodes are copied too, but the target stays that of the original list.
    return self->copy();
}

bool XMLListNatives::hasComplexContent(NativeCall&, XMLListObject* self) {
    return self->hasComplexContent();
}

int32_t XMLListNatives::length(NativeCall&, XMLListObject* self) {
    return int32_t(self->length());
}

XMLListObject* XMLListNatives::normalize(NativeCall&, XMLListObject* self) {
    // Changes this very list, which can become shorter, and also the trees of its items.
    self->normalize();
    return self;
}

Atom XMLListNatives::parent(NativeCall& call, XMLListObject* self) {
    // The first item sets the parent that all others must share; a single different one makes the
    // answer undefined. An empty list skips the loop and answers like items that all have no
    // parent.
    E4XElement* const first = self->length() > 0 ? self->item(0)->parent.get() : nullptr;
    for (const E4XNode* node : self->nodes())
        if (node->parent != first) return Atom::undefined();
    return XMLObject::atomOf(call.toplevel(), first);
}

}  // namespace ork2
