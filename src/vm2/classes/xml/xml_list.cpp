/*
 * Makes XMLLists from values or parsed text, gathers nodes by name and answers reads of the whole
 * list. Items lie in the list's own array or in a selection borrowed from an element, so reads go
 * through nodes() and changes through editNodes(), which first takes the borrowed items over.
 * Whatever fills a list also sets its target, which a later assignment to a missing item follows
 * back to the tree.
 */
#include "vm2/classes/xml/xml_list.h"

#include "vm2/classes/xml/xml_editor.h"
#include "vm2/classes/xml/xml_text.h"

namespace ork2 {
namespace {

constexpr Text kListStart = u"<>", kListEnd = u"</>";

XMLListObject* parseList(const Toplevel& toplevel, String* text) {
    // The marks take 2 + 3 = 5 characters: "<>ab</>" has 7, so substring(2, 2) leaves "ab", and
    // "<></>" leaves an empty text.
    const uint32_t marks = kListStart.size() + kListEnd.size();
    if (text->length() >= marks && text->view().starts_with(kListStart) && text->view().ends_with(kListEnd))
        text = text->substring(kListStart.size(), text->length() - marks);
    XMLListObject* const list = XMLListObject::make(toplevel);
    const E4XElement* const wrapper = parseXml(toplevel, text);
    for (E4XNode* node : wrapper->children()) {
        // The wrapper only served the parser. The link goes before appendNode, which would
        // otherwise make the wrapper the target of the list.
        node->parent = nullptr;
        // Not over a default namespace that the element declares itself.
        if (node->asElement() && toplevel.getDefaultNamespace()->hasPrefix())
            node->asElement()->declareNamespace(toplevel.core(), toplevel.getDefaultNamespace());
        list->appendNode(node);
    }
    return list;
}

}  // namespace

Atom XMLListClass::call(int32_t argc, Atom* argv) {
    // A call hands a given list back as it is, while construct makes a second list of the same
    // nodes.
    return argc > 0 && core().isXMLList(argv[1]) ? argv[1] : construct(argc, argv);
}

Atom XMLListClass::construct(int32_t argc, Atom* argv) {
    const Atom given = argc > 0 ? argv[1] : Atom::undefined();
    // Null and undefined skip the parser and fall through to append, which ignores them, so they
    // give an empty list.
    if (!given.isNullOrUndefined() && !core().isXML(given) && !core().isXMLList(given))
        return parseList(toplevel(), core().string(given))->atom();
    XMLListObject* const list = XMLListObject::make(toplevel());
    list->append(given);
    return list->atom();
}

XMLListObject* XMLListObject::make(const Toplevel& toplevel) {
    const ClassClosure* const type = toplevel.builtinClass(CoreClass::kXmlList);
    return newScriptObject<XMLListObject>(type->ivtable(), type->prototype);
}

XMLListObject* XMLListObject::from(const OrkCore& core, Atom value) {
    return core.isXMLList(value) ? static_cast<XMLListObject*>(value.object()) : nullptr;
}

NodeList& XMLListObject::editNodes() {
    // Passing the count from when sharing began gives this list the items it had then, even if the
    // selection has changed since.
    if (shared_) {
        shared_->copyFrom(sharedSince_, own_);
        shared_ = nullptr;
    }
    return own_;
}

void XMLListObject::setTarget(E4XNode* node, const Multiname& name) {
    targetNode_ = node;
    targetList_ = nullptr;
    targetName_.set(name);
}

void XMLListObject::setTarget(XMLListObject* list, const Multiname& name) {
    targetNode_ = nullptr;
    targetList_ = list;
    targetName_.set(name);
}

void XMLListObject::takeTargetOf(const XMLListObject& other) {
    targetNode_ = other.targetNode_;
    targetList_ = other.targetList_;
    targetName_.set(other.targetName_.get());
}

void XMLListObject::appendNode(E4XNode* node) {
    editNodes().push(node);
    // Texts and remarks bring no name of use here, so the former target name stays.
    setTarget(node->parent, node->asElement() || node->isAttribute() ? node->name() : targetName_.get());
}

void XMLListObject::append(Atom value) {
    if (const XMLObject* const xml = XMLObject::from(core(), value)) appendNode(xml->node());
    if (const XMLListObject* const list = from(core(), value)) {
        // Appending even an empty list replaces the target; callers that want to keep theirs must
        // skip empty ones.
        takeTargetOf(*list);
        editNodes().append(list->nodes());
    }
}

XMLListObject* XMLListObject::copy() const {
    XMLListObject* const made = make(toplevel());
    made->takeTargetOf(*this);
    for (const E4XNode* node : nodes()) made->own_.push(node->deepCopy(toplevel()));
    return made;
}

void XMLListObject::normalize() {
    // The index moves on only past an item that stays, because a deletion slides the next one into
    // its place. The texts "a", "b" before an element become "ab" and the element. Neighbours in
    // the list are merged even if they are no siblings in a tree, and delUintProperty takes the
    // surplus ones out of their parents too.
    for (uint32_t i = 0; i < length();) {
        E4XNode* const node = item(i);
        if (node->asElement()) XMLEditor(toplevel(), node->asElement()).normalize();
        while (node->isText() && i + 1 < length() && item(i + 1)->isText()) {
            node->value = String::concat(node->value, item(i + 1)->value);
            delUintProperty(i + 1);
        }
        node->isText() && node->value->empty() ? void(delUintProperty(i)) : void(++i);
    }
}

XMLListObject* XMLListObject::select(const Multiname& name) {
    XMLListObject* const found = make(toplevel());
    E4XNode* lastOwner = nullptr;
    for (E4XNode* node : nodes()) {
        const NodeList* const candidates = candidatesFor(*node, name);
        if (!candidates) continue;
        // With one item and a name that is no attribute, the element may still hold the selection
        // from an earlier call. It is then borrowed whole instead of testing each child.
        if (const Selection* const kept =
                length() == 1 && !name.isAttribute() ? node->asElement()->keptSelection(name) : nullptr) {
            found->share(kept);
            if (!kept->nodes.empty()) lastOwner = node;
            break;
        }
        for (E4XNode* candidate : *candidates) {
            if (!candidate->isSelectedBy(name)) continue;
            found->own_.push(candidate);
            lastOwner = node;
        }
    }
    // The target is the last item that contributed: if a and b of the items a, b, c have a match,
    // it is b. With no match it is this list, so that an assignment can resolve the chain and make
    // what is missing.
    lastOwner ? found->setTarget(lastOwner, name) : found->setTarget(this, name);
    return found;
}

Atom XMLListObject::getUintProperty(uint32_t index) {
    return XMLObject::atomOf(toplevel(), index < length() ? item(index) : nullptr);
}

bool XMLListObject::equals(Atom other) {
    // Undefined equals an empty list, and a value that is no list can equal only a list of one.
    // Two lists need equal lengths and equal items in the same order.
    if (other.isUndefined() && length() == 0) return true;
    XMLListObject* const list = from(core(), other);
    if (!list) return length() == 1 && core().eq(getUintProperty(0), other);
    if (list->length() != length()) return false;
    for (uint32_t i = 0; i < length(); ++i)
        if (!core().eq(getUintProperty(i), list->getUintProperty(i))) return false;
    return true;
}

bool XMLListObject::hasSimpleContent() const {
    // An empty list counts as simple and so prints as an empty text; of several items none may be
    // an element.
    return length() == 1 ? item(0)->hasSimpleContent() : !hasComplexContent();
}

bool XMLListObject::hasComplexContent() const {
    if (length() == 1) return item(0)->hasComplexContent();
    for (const E4XNode* node : nodes())
        if (node->asElement()) return true;
    return false;
}

String* XMLListObject::toString() {
    if (!hasSimpleContent()) return toXMLString();
    if (length() == 1) return stringValueOf(toplevel(), *item(0));
    StringBuilder text(core().gc);
    // No item can be an element here, or the content would not be simple, so the value of each
    // node is its whole text. Texts "a" and "b" give "ab".
    for (const E4XNode* node : nodes())
        if (!node->isRemark()) text.append(node->value);
    return text.finish();
}

}  // namespace ork2
