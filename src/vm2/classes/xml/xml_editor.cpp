/*
 * Changes the children, attributes and namespaces of one element and tells notifiers about it.
 * Assignment by name enters at `put`, which copies the value and passes it to an attribute, to the
 * text of a child or to `replaceAt`; deletion by name enters at `remove`. A notification climbs
 * from the changed node through the elements above and calls each notifier on its way. Such a call
 * may run script that changes this same tree, so loops that announce read sizes and nodes afresh
 * instead of remembering them.
 */
#include "vm2/classes/xml/xml_editor.h"

#include "vm2/classes/xml/xml.h"
#include "vm2/classes/xml/xml_letters.h"
#include "vm2/classes/xml/xml_list.h"
#include "vm2/classes/xml/xml_text.h"

namespace ork2 {
namespace {

using Kind = E4XNode::Kind;

// In the order of XMLChange.
constexpr Text kChangeNames[] = {
    u"attributeAdded", u"attributeRemoved", u"attributeChanged", u"nodeAdded", u"nodeRemoved", u"nodeChanged",
    u"namespaceAdded", u"namespaceRemoved", u"namespaceSet",     u"nameSet",   u"textSet"};

// From `node` upwards.
E4XElement* nextListener(E4XNode* node) {
    // An element may listen to its own changes, while any other node starts at its parent. Null,
    // as above the topmost element, ends the search.
    E4XElement* element = !node ? nullptr : node->asElement() ? node->asElement() : node->parent.get();
    while (element && !element->notifier) element = element->parent;
    return element;
}

Namespace* onlyNamespaceOf(const Multiname& name) {
    // A set of namespaces names no single one, so it gives null just as no namespace does.
    return name.namespaces().size() == 1 ? name.getNamespace() : nullptr;
}

String* joinedBySpaces(const Toplevel& toplevel, const NodeList& nodes) {
    StringBuilder text(toplevel.core().gc);
    // Items "1" and "2" give "1 2"; an empty list gives the empty string.
    for (uint32_t i = 0; i < nodes.size(); ++i)
        text.append(i ? " " : "").append(stringValueOf(toplevel, *nodes[i]));
    return text.finish();
}

// `start` is the changed node, or the element that has just lost it.
void notifyFrom(const Toplevel& toplevel, E4XNode* start, E4XNode* changed, XMLChange change, Atom value,
                Atom detail) {
    // The next listener is looked up after the call, so the climb follows the parents as the
    // notifier has left them.
    for (E4XElement* listener = nextListener(start); listener; listener = nextListener(listener->parent)) {
        // The first entry is the receiver, the global object of the notifier's own code. It is
        // left out of the count: six entries make five arguments.
        Atom argv[] = {listener->notifier->toplevel().atom(),
                       XMLObject::atomOf(toplevel, listener),
                       toplevel.core().internChars(kChangeNames[size_t(change)])->atom(),
                       XMLObject::atomOf(toplevel, changed),
                       value,
                       detail};
        listener->notifier->call(std::size(argv) - 1, argv);
    }
}

}  // namespace

void notify(const Toplevel& toplevel, E4XNode* changed, XMLChange change, Atom value, Atom detail) {
    notifyFrom(toplevel, changed, changed, change, value, detail);
}

Atom textIfPrimitive(const Toplevel& toplevel, Atom value) {
    OrkCore& core = toplevel.core();
    if (!core.isXML(value) && !core.isXMLList(value)) return core.string(value)->atom();
    const E4XNode* const node = onlyNodeOf(core, value);
    // A single text or attribute is reduced to its string, so assigning `y.@id` works like
    // assigning its text. Elements, CDATA and lists of several items stay as they are.
    return node && (node->isAttribute() || node->kind == Kind::kText) ? node->value->atom() : value;
}

void XMLEditor::announce(XMLChange change, Atom value, E4XNode* detail) const {
    const OrkCore& core = toplevel_.core();
    // Values that are not XML are not announced here. The listener is looked for first, so that
    // without one no object is made for `detail`.
    if ((core.isXML(value) || core.isXMLList(value)) && nextListener(element_))
        notify(toplevel_, element_, change, value, XMLObject::atomOf(toplevel_, detail));
}

void XMLEditor::announce(XMLChange change, E4XNode* value, E4XNode* detail) const {
    // Spares making an XML object for `value` when nobody listens.
    if (nextListener(element_)) announce(change, XMLObject::atomOf(toplevel_, value), detail);
}

// --- By index

void XMLEditor::refuseCycle(Atom value) const {
    // An element that came to lie below itself would make walks of the tree endless. All nodes of
    // a list are tested before the first one is placed, so a refused value leaves the children
    // unchanged.
    const auto refuse = [this](const E4XNode* node) {
        if (element_->liesBelow(toplevel_, *node)) toplevel_.throwTypeError(ErrorId::kXmlCycle);
    };
    if (const XMLObject* const xml = XMLObject::from(toplevel_.core(), value)) refuse(xml->node());
    if (const XMLListObject* const list = XMLListObject::from(toplevel_.core(), value))
        for (const E4XNode* node : list->nodes()) refuse(node);
}

// Of a value that is no list.
E4XNode* XMLEditor::nodeFor(Atom value) const {
    OrkCore& core = toplevel_.core();
    const XMLObject* const xml = XMLObject::from(core, value);
    // The node of an XML value is used itself, not a copy. An attribute cannot stand among
    // children, so it becomes a new text with its value, as does everything that is not XML.
    return xml && !xml->node()->isAttribute() ? xml->node()
                                              : E4XNode::makeLeaf(core.gc, Kind::kText, core.string(value));
}

void XMLEditor::insertValueAt(uint32_t index, Atom value) const {
    refuseCycle(value);
    if (const XMLListObject* const list = XMLListObject::from(toplevel_.core(), value)) {
        // Items keep their order: two items inserted at 3 come to stand at 3 and 4.
        for (E4XNode* node : list->nodes())
            element_->insertChild(index++, node->isAttribute() ? nodeFor(node->value->atom()) : node);
        return;
    }
    E4XNode* const node = nodeFor(value);
    element_->insertChild(index, node);
    // The nodes differ when `nodeFor` has made a new text, and only that is announced here.
    // Placing an existing node is left for the caller to announce.
    if (node != onlyNodeOf(toplevel_.core(), value))
        notify(toplevel_, node, XMLChange::kTextSet, node->value->atom());
}

E4XNode* XMLEditor::replaceAt(uint32_t index, Atom value) const {
    // An index past the end appends: with two children, index 5 places the value at 2. Null tells
    // the caller that nothing was replaced.
    if (index >= element_->children().size()) {
        insertValueAt(element_->children().size(), value);
        return nullptr;
    }
    refuseCycle(value);
    // A list may bring no node or several, so the old child goes first and the items take its
    // place. An empty list thus only removes.
    if (toplevel_.core().isXMLList(value)) {
        E4XNode* const old = element_->removeChild(index);
        insertValueAt(index, value);
        return old;
    }
    E4XNode* const node = nodeFor(value);
    E4XNode* const old = element_->replaceChild(index, node);
    if (node != onlyNodeOf(toplevel_.core(), value))
        notify(toplevel_, node, XMLChange::kTextSet, node->value->atom(),
               old->value ? old->value->atom() : Atom::undefined());
    return old;
}

void XMLEditor::removeChild(uint32_t index) const {
    E4XNode* const removed = element_->removeChild(index);
    // Only the loss of an element is announced; texts and remarks go silently.
    if (removed->asElement()) announce(XMLChange::kNodeRemoved, removed);
}

// --- By name

std::optional<uint32_t> XMLEditor::removeAllButFirst(const Multiname& name) const {
    const NodeList& children = element_->children();
    const auto findFirst = [&]() -> std::optional<uint32_t> {
        for (uint32_t i = 0; i < children.size(); ++i)
            if (children[i]->isSelectedBy(name)) return i;
        return {};
    };
    const auto first = findFirst();
    if (!first) return {};
    // Going down from the end keeps the indexes still to come valid: with four children and the
    // first match at 1, it visits 3 and 2. The bounds test covers a notifier that has taken out
    // further children.
    for (uint32_t i = children.size(); --i > *first;)
        if (i < children.size() && children[i]->isSelectedBy(name)) removeChild(i);
    // Searched again, as a notifier may have moved or removed the first match meanwhile.
    return findFirst();
}

void XMLEditor::remove(const Multiname& name) const {
    const NodeList& nodes = name.isAttribute() ? element_->attributes() : element_->children();
    // `nodes` is the element's own list, so after a removal the next node stands at `i` and the
    // index must not advance. The guard on each turn matters because a notifier may keep adding
    // nodes that match.
    for (uint32_t i = 0; i < nodes.size();) {
        guardWalk(toplevel_);
        if (!nodes[i]->isSelectedBy(name)) {
            ++i;
        } else if (name.isAttribute()) {
            removeAttribute(i);
        } else {
            removeChild(i);
        }
    }
}

void XMLEditor::removeAttribute(uint32_t index) const {
    const E4XNode* const removed = element_->removeAttribute(index);
    // The attribute has left the element, so the climb starts at the element, and its name and
    // value go along as strings.
    notify(toplevel_, element_, XMLChange::kAttributeRemoved, removed->localName()->atom(),
           removed->value->atom());
}

Atom XMLEditor::copyOf(Atom value) const {
    // The element gets nodes of its own, so later changes to the assigned tree do not show in it.
    // Values that are not XML pass through.
    if (const XMLListObject* const list = XMLListObject::from(toplevel_.core(), value))
        return list->copy()->atom();
    const XMLObject* const xml = XMLObject::from(toplevel_.core(), value);
    return xml ? XMLObject::atomOf(toplevel_, xml->node()->deepCopy(toplevel_)) : value;
}

void XMLEditor::put(const Multiname& name, Atom given) const {
    OrkCore& core = toplevel_.core();
    // Reducing to text comes first, so a single text or attribute ends as a string and takes the
    // shorter ways below.
    const Atom value = copyOf(textIfPrimitive(toplevel_, given));
    if (name.isAttribute()) {
        const XMLListObject* const list = XMLListObject::from(core, value);
        return putAttribute(name, list ? joinedBySpaces(toplevel_, list->nodes()) : core.string(value));
    }
    // A name that XML does not allow is passed over without an error. A null name means "*" and
    // goes on to `replaceAt`, even with a string.
    if (name.name && !isXMLName(name.name->view())) return;
    if (name.name && value.isString()) return putText(name, value.string());

    // One match at most is left for the value to replace; without a match it goes to the end.
    // Assigning `<c/>` to `a` turns the children a, b, a into c, b.
    const uint32_t index = removeAllButFirst(name).value_or(element_->children().size());
    E4XNode* const old = replaceAt(index, value);
    // After an empty list or a notifier's change there may be no child at this index.
    if (index < element_->children().size())
        announce(old ? XMLChange::kNodeChanged : XMLChange::kNodeAdded, element_->children()[index], old);
}

void XMLEditor::putAttribute(const Multiname& name, String* value) const {
    const NodeList& attributes = element_->attributes();
    E4XNode* kept = nullptr;
    for (uint32_t i = 0; i < attributes.size();) {
        const bool isSelected = attributes[i]->isSelectedBy(name);
        // The first match keeps its place and takes the new value; later ones are removed. The
        // index advances only when nothing was removed.
        if (isSelected && !kept) kept = attributes[i];
        isSelected&& attributes[i] != kept ? removeAttribute(i) : void(++i);
    }
    if (kept) {
        // Read before the node is overwritten, as the notification carries the old value too.
        // Changing the node in place lets XML values that name it see the new text.
        const String* const old = kept->value;
        kept->value = value;
        return notify(toplevel_, element_, XMLChange::kAttributeChanged, kept->localName()->atom(),
                      old->atom());
    }
    // "*" can change an attribute that exists but gives no name for a new one.
    if (!name.name) return;
    E4XNode* const added = E4XNode::makeLeaf(toplevel_.core().gc, Kind::kAttribute, value);
    added->setName(toplevel_.core(), name.name, onlyNamespaceOf(name));
    element_->addAttribute(added);
    notify(toplevel_, element_, XMLChange::kAttributeAdded, name.name->atom(), value->atom());
}

void XMLEditor::putText(const Multiname& name, String* text) const {
    OrkCore& core = toplevel_.core();
    const auto index = removeAllButFirst(name);
    E4XElement* const child = index ? element_->children()[*index]->asElement() : E4XElement::make(core.gc);
    if (!index) {
        // A name that is open to several namespaces cannot decide where a new child belongs, so
        // the default namespace does.
        Namespace* const ns =
            name.namespaces().size() > 1 ? toplevel_.getDefaultNamespace() : name.getNamespace();
        child->setName(core, name.name, ns);
        // The child is placed before its text is set, so that the notification about the text can
        // climb through this element.
        element_->appendChild(child);
        child->declareNamespace(core, ns);
    }
    XMLEditor(toplevel_, child).setText(text);
}

void XMLEditor::setText(String* text) const {
    const NodeList& children = element_->children();
    // Elements are announced while they still stand in the list; the removal follows below.
    for (uint32_t i = 0; i < children.size(); ++i)
        if (children[i]->asElement()) announce(XMLChange::kNodeRemoved, children[i]);
    // The old text has to be read before the children go. It is that of the first child, or
    // undefined when there is none or it is an element.
    const Atom old = !children.empty() && children[0]->value ? children[0]->value->atom() : Atom::undefined();
    while (!children.empty()) element_->removeChild(children.size() - 1);
    // The empty string leaves the element without children and sends no notification about a text.
    if (text->empty()) return;
    E4XNode* const node = nodeFor(text->atom());
    element_->appendChild(node);
    notify(toplevel_, node, XMLChange::kTextSet, text->atom(), old);
}

// --- The whole tree

void XMLEditor::normalize() const {
    const NodeList& children = element_->children();
    for (uint32_t i = 0; i < children.size();) {
        guardWalk(toplevel_);
        E4XNode* const child = children[i];
        if (child->asElement()) XMLEditor(toplevel_, child->asElement()).normalize();
        if (child->isText()) mergeTexts(i);
        // Advances only if the child still stands here. When its text was dropped as whitespace,
        // the next child has moved to `i` and gets its turn.
        if (i < children.size() && children[i] == child) ++i;
    }
}

void XMLEditor::mergeTexts(uint32_t index) const {
    const NodeList& children = element_->children();
    E4XNode* const text = children[index];
    const String* const old = text->value;
    const auto stillStands = [&] { return index < children.size() && children[index] == text; };
    // Texts that follow are drawn into this one: "a", "b" become "ab". Each removal may call a
    // notifier, so the place of the text is checked again before every step.
    while (stillStands() && index + 1 < children.size() && children[index + 1]->isText()) {
        text->value = String::concat(text->value, children[index + 1]->value);
        announce(XMLChange::kNodeRemoved, element_->removeChild(index + 1));
    }
    // Tested after merging, so a space beside "a" survives as part of " a", while whitespace on
    // its own goes.
    if (stillStands() && text->value->isWhitespace())
        announce(XMLChange::kNodeRemoved, element_->removeChild(index));
    // The climb starts at the element, since the text may just have been removed from it.
    if (text->value != old)
        notifyFrom(toplevel_, element_, text, XMLChange::kTextSet, text->value->atom(), old->atom());
}

void XMLEditor::removeNamespace(Namespace* ns) const {
    guardWalk(toplevel_);
    const auto isNamedBy = [&](const E4XNode* node) {
        // URIs are compared by pointer. Without a prefix in `ns` any declaration of the URI counts
        // as use; with one, the first declaration must have the same prefix.
        if (node->nameSpace()->uri() != ns->uri()) return false;
        const Namespace* const declared = element_->declarationOf(ns->uri());
        return declared && (ns->prefix().isUndefined() || ns->prefix() == declared->prefix());
    };
    // A namespace in use by the element or one of its attributes stays, and the elements below are
    // then not visited either.
    if (isNamedBy(element_)) return;
    for (const E4XNode* attribute : element_->attributes())
        if (isNamedBy(attribute)) return;

    AtomArray& declared = element_->namespaces;
    for (uint32_t i = 0; i < declared.size(); ++i) {
        const Namespace& candidate = *declared[i].ns();
        // Declarations without a prefix are left alone. If `ns` has no prefix, the first
        // declaration of its URI that has one goes.
        if (candidate.uri() != ns->uri() || !candidate.hasPrefix()) continue;
        if (!ns->prefix().isUndefined() && candidate.prefix() != ns->prefix()) continue;
        declared.removeAt(i);
        break;
    }
    const NodeList& children = element_->children();
    // The walk goes on below even if nothing was declared here, and the notification of this
    // element comes after those of its children.
    for (uint32_t i = 0; i < children.size(); ++i)
        if (E4XElement* const child = children[i]->asElement())
            XMLEditor(toplevel_, child).removeNamespace(ns);
    notify(toplevel_, element_, XMLChange::kNamespaceRemoved, ns->atom());
}

}  // namespace ork2
