// Writing through a list changes the tree that its items lie in (ECMA-357, 9.2.1.2).
//
// Conversions and notifiers run scripts, which may shorten the list: an index is tested again after each.
#include "vm2/classes/xml/xml_editor.h"
#include "vm2/classes/xml/xml_list.h"

namespace ork2 {
namespace {

using Kind = E4XNode::Kind;

Namespace* namespaceForNewNode(const Toplevel& toplevel, const Multiname& name) {
    // A name that is open to several namespaces cannot say which one a new node gets, so the
    // default one decides.
    return name.namespaces().size() > 1 ? toplevel.getDefaultNamespace() : name.getNamespace();
}

}  // namespace

// Null when there is none.
XMLValue* XMLListObject::resolveTarget() {
    // This and resolveValue call each other once for each list in a chain of targets, so the guard
    // stands where every round passes.
    guardWalk(toplevel());
    if (targetList_) return targetList_->resolveValue();
    return targetNode_ ? XMLObject::make(toplevel(), targetNode_) : nullptr;
}

// An empty list makes the element that it stands for.
XMLListObject* XMLListObject::resolveValue() {
    // Take an empty list for b whose target is an empty list for a, whose target is the element r.
    // Resolving the target of b comes here for a, selects a from r, finds none, puts an empty text
    // under that name to make the element, and answers the new selection. A wildcard or an
    // attribute name makes nothing and gives null.
    if (length() > 0) return this;
    const Multiname name = targetName_.get();
    XMLValue* const base = name.isAttribute() || !name.name ? nullptr : resolveTarget();
    if (!base) return nullptr;
    // The element may have been made since this list was selected; then it is used and no second
    // one is added.
    if (XMLListObject* const found = base->select(name); found->length() > 0) return found;
    base->setMultinameProperty(name, core().names.empty->atom());
    return base->select(name);
}

void XMLListObject::setMultinameProperty(const Multiname& name, Atom value) {
    if (const auto index = indexIn(name)) return setUintProperty(*index, value);
    // With several items it would be unclear which one is meant.
    if (length() > 1) toplevel().throwTypeError(ErrorId::kXmlListAssignment);
    if (length() == 0) {
        // The resolved element also becomes an item of this list, so the line after the block
        // finds item 0 in either case.
        const XMLListObject* const resolved = resolveValue();
        if (!resolved || resolved->length() != 1) return;
        append(resolved->atom());
    }
    XMLObject::make(toplevel(), item(0))->setMultinameProperty(name, value);
}

void XMLListObject::setUintProperty(uint32_t index, Atom given) {
    // Taken before resolving, to tell a list that stands free, which may still grow, from one
    // whose target led nowhere, where the assignment does nothing.
    const bool hasTarget = targetNode_ || targetList_;
    const XMLValue* const owner = resolveTarget();
    if (hasTarget && !owner) return;
    // Tested only after resolveTarget, which can change the tree and run scripts. Any index beyond
    // the end means the next item: with 2 items, index 7 becomes 2. An owner must be a single
    // element to take the new node.
    if (index >= length()) {
        E4XElement* const parent = owner && owner->length() == 1 ? owner->item(0)->asElement() : nullptr;
        if ((owner && !parent) || !appendPlaceFor(given, parent)) return;
        index = length() - 1;
    }

    const Atom value = textIfPrimitive(toplevel(), given);
    if (index >= length()) return;
    E4XNode* const old = item(index);
    if (old->isAttribute()) {
        assignAttribute(index, value);
    } else if (const XMLListObject* const list = from(core(), value)) {
        // An element that gets a text stays in place and only its content changes; other nodes are
        // replaced themselves.
        assignList(index, *list);
    } else if (value.isString() && old->asElement()) {
        XMLEditor(toplevel(), old->asElement()).put({}, value);
    } else {
        assignNode(index, value);
    }
}

// A new last item, for the value to replace. False when there can be none.
bool XMLListObject::appendPlaceFor(Atom value, E4XElement* parent) {
    OrkCore& c = core();
    Multiname name = targetName_.get();
    if (name.isAttribute()) {
        // A wildcard names no attribute to make, and one that the parent already has must not be
        // added twice.
        if (!name.name || (parent && XMLObject::make(toplevel(), parent)->hasMultinameProperty(name)))
            return false;
        E4XNode* const attribute = E4XNode::makeLeaf(c.gc, Kind::kAttribute, c.names.empty);
        // Unlike a new element, an attribute with several possible namespaces gets none, not the
        // default.
        attribute->setName(c, name.name, name.namespaces().size() > 1 ? nullptr : name.getNamespace());
        attribute->parent = parent;  // which lists one of this name when the value is put
        if (parent) notify(toplevel(), parent, XMLChange::kAttributeAdded, name.name->atom());
        appendNode(attribute);
        return true;
    }

    const E4XNode* const given = c.isXML(value) ? onlyNodeOf(c, value) : nullptr;
    // Assigning "x" under the name item makes an empty element item here, which setUintProperty
    // then fills with the text. Without a name, or for a given attribute or text, the place is a
    // text node.
    const bool isText = !name.name || (given && (given->isAttribute() || given->kind == Kind::kText));
    E4XNode* const place =
        isText ? E4XNode::makeLeaf(c.gc, Kind::kText, c.names.empty) : E4XElement::make(c.gc);
    // The name of a given element goes before the list's own, and the target name of a given list
    // before both.
    if (given && given->asElement()) name = given->name();
    if (const XMLListObject* const list = from(c, value); list && list->targetName_.get().name)
        name = list->targetName_.get();
    if (!isText) place->setName(c, name.name, namespaceForNewNode(toplevel(), name));
    if (parent) {
        // Has to come before the insertion, so that a refused value leaves no empty place in the
        // tree.
        XMLEditor(toplevel(), parent).refuseCycle(value);
        // The place goes right behind the last item: if the list holds the first two of three
        // children, last is 1 and the place gets index 2. If the last item is no child of the
        // parent, or there is none, it goes to the end.
        const auto last = length() > 0 ? parent->children().lastIndexOf(item(length() - 1)) : std::nullopt;
        parent->insertChild(last ? *last + 1 : parent->children().size(), place);
    }
    appendNode(place);
    return true;
}

void XMLListObject::assignAttribute(uint32_t index, Atom value) {
    E4XNode* const attribute = item(index);
    E4XElement* const parent = attribute->parent;
    if (!parent) {
        attribute->value = core().string(value);
        return;
    }
    XMLEditor(toplevel(), parent).put(attribute->name(), value);
    // The tree may now hold another node under this name, so the item is read back from it. The
    // index is tested again because put can run notifiers.
    const XMLListObject* const now = XMLObject::make(toplevel(), parent)->select(attribute->name());
    if (index < length() && now->length() > 0) editNodes().set(index, now->item(0));
}

void XMLListObject::assignList(uint32_t index, const XMLListObject& list) {
    XMLListObject* const items = make(toplevel());  // `list` may be this one
    items->append(list.atom());
    E4XNode* const old = item(index);
    E4XElement* const parent = old->parent;
    const auto at = parent ? parent->children().lastIndexOf(old) : std::nullopt;
    if (at) XMLEditor(toplevel(), parent).replaceAt(*at, items->atom());
    // This also ends any sharing, which lets the loop below write to own_ directly.
    editNodes().removeAt(index);
    for (uint32_t i = 0; i < items->length(); ++i) {
        // Reads back what now stands in the tree, so that list and tree hold the same nodes even
        // where the editor did not use the given ones.
        if (at) items->own_.set(i, parent->children()[*at + i]);
        own_.insertAt(index + i, items->item(i));
    }
    if (!at) return;
    const XMLEditor editor(toplevel(), parent);
    // List and tree are both finished before scripts are told. Replacing b by x and y reports x as
    // a change, with b as the detail, and y as an addition.
    if (items->length() > 0 && items->item(0) != old)
        editor.announce(XMLChange::kNodeChanged, items->item(0), old);
    for (uint32_t i = 1; i < items->length(); ++i) editor.announce(XMLChange::kNodeAdded, items->item(i));
}

// When the item leaves its element: the selection that this list shares with it. Null: it has to be gathered
// anew.
Selection* XMLListObject::selectionToFollow(const E4XNode& item) const {
    // Callers must ask before they change the tree, and afterwards give the selection back to the
    // parent and share it anew. Other lists that share it then see a higher count and keep their
    // old items.
    const bool canFollow = shared_ && item.parent && !item.wasPlacedTwice() && item.parent->keeps(shared_) &&
                           shared_->changes() < Selection::kMostChanges;
    return canFollow ? shared_.get() : nullptr;
}

void XMLListObject::assignNode(uint32_t index, Atom value) {
    const E4XNode* const old = item(index);
    E4XElement* const parent = old->parent;
    const auto at = parent ? parent->children().lastIndexOf(old) : std::nullopt;
    // An item outside any children is replaced in the list alone, with the value converted to XML.
    if (!at) {
        E4XNode* const node = onlyNodeOf(core(), XMLClass::of(toplevel()).toXML(value));
        return editNodes().set(index, node);
    }
    const XMLEditor editor(toplevel(), parent);
    Selection* const selection = selectionToFollow(*old);
    editor.replaceAt(*at, value);
    if (*at >= parent->children().size()) return;
    E4XNode* const node = parent->children()[*at];
    // The selection can follow only if the very node that was given now stands there and still
    // matches the name. Otherwise its items would no longer be what the name selects, so this list
    // goes on with its own array.
    if (selection && node == onlyNodeOf(core(), value) && node->isSelectedBy(selection->name.get())) {
        selection->change(index, node);
        parent->keep(selection);
        share(selection);
    } else if (index < length()) {
        editNodes().set(index, node);
    }
    editor.announce(XMLChange::kNodeAdded, node);
}

bool XMLListObject::delUintProperty(uint32_t index) {
    if (index >= length()) return true;
    E4XNode* const node = item(index);
    if (Selection* const selection = selectionToFollow(*node)) {
        E4XElement* const parent = node->parent;
        // The node was not placed twice, so the first index found is the only one.
        parent->removeChild(*parent->children().indexOf(node));
        selection->change(index, nullptr);
        parent->keep(selection);
        share(selection);
        if (node->asElement()) XMLEditor(toplevel(), parent).announce(XMLChange::kNodeRemoved, node);
        return true;
    }
    // The item leaves the list before the tree changes, so no notifier finds it here.
    editNodes().removeAt(index);
    if (!node->parent) return true;
    const XMLEditor editor(toplevel(), node->parent);
    // Attributes are not among the children and have to be removed by name.
    if (node->isAttribute()) {
        editor.remove(node->name());
    } else if (const auto at = node->parent->children().indexOf(node)) {
        editor.removeChild(*at);
    }
    return true;
}

}  // namespace ork2
