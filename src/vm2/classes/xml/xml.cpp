// The class XML, and the property operations of XML values.
#include "vm2/classes/xml/xml.h"

#include "vm2/classes/xml/xml_editor.h"
#include "vm2/classes/xml/xml_list.h"
#include "vm2/classes/xml/xml_text.h"
#include "vm2/exec/foreign_objects.h"

namespace ork2 {
namespace {

using Kind = E4XNode::Kind;

// In the order of E4XNode::Kind.
constexpr Text kKindNames[] = {u"attribute", u"text", u"text", u"comment", u"processing-instruction",
                               u"element"};

// Of several outermost nodes; null unless there is one element, and no text beside it.
E4XNode* rootAmong(const NodeList& nodes) {
    // Comments, instructions and whitespace may stand beside the root: `<a/> <!--c-->` gives the
    // element `a`, while `<a/><b/>` and `<a/>x` give null.
    E4XNode* root = nullptr;
    for (E4XNode* node : nodes) {
        if (node->asElement() ? root != nullptr : node->kind == Kind::kText && !node->value->isWhitespace())
            return nullptr;
        if (node->asElement()) root = node;
    }
    return root;
}

void collectDescendants(const Toplevel& toplevel, const E4XElement& element, const Multiname& name,
                        NodeList* into) {
    // Each level of the tree is one level of recursion, so the guard has to come before any work
    // on the element.
    guardWalk(toplevel);
    if (name.isAttribute()) {
        for (E4XNode* attribute : element.attributes())
            if (attribute->isSelectedBy(name)) into->push(attribute);
    }
    for (E4XNode* child : element.children()) {
        // A child goes in before what lies below it, which keeps document order. With an attribute
        // name no child is taken, but the walk still goes through them all, as any element may
        // hold a match.
        if (!name.isAttribute() && child->isSelectedBy(name)) into->push(child);
        if (child->asElement()) collectDescendants(toplevel, *child->asElement(), name, into);
    }
}

Atom callOnText(const Toplevel& toplevel, const E4XNode& node, const Multiname& name, int32_t argc,
                Atom* argv) {
    // The string replaces the XML value as the receiver in argv[0], so the caller's arguments are
    // changed and the method runs on the string itself.
    const Atom text = stringValueOf(toplevel, node)->atom();
    argv[0] = text;
    return toplevel.callproperty(text, name, argc, argv, toplevel.toVTable(text));
}

}  // namespace

E4XNode* onlyNodeOf(const OrkCore& core, Atom value) {
    if (!core.isXML(value) && !core.isXMLList(value)) return nullptr;
    const auto* const xml = static_cast<const XMLValue*>(value.object());
    // An XML value has the length 1, so one test serves both it and a list.
    return xml->length() == 1 ? xml->item(0) : nullptr;
}

const NodeList* candidatesFor(const E4XNode& node, const Multiname& name) {
    const E4XElement* const element = node.asElement();
    // The answer points into the element and changes along with it; loops that may run script have
    // to ask for its size again.
    return !element ? nullptr : name.isAttribute() ? &element->attributes() : &element->children();
}

// --- The class

Atom XMLClass::toXML(Atom value) {
    OrkCore& c = core();
    if (value.isNullOrUndefined()) toplevel().throwNullError(value);
    if (c.isXML(value)) return value;
    // For a list this is its one item, or null when it has none or several, which ends in the
    // TypeError below.
    E4XNode* node = onlyNodeOf(c, value);
    // Any other value is parsed as text, and the children of the parser's element are the
    // outermost nodes. None makes an empty text, one is taken whatever its kind, and several need
    // a single root among them.
    if (!c.isXMLList(value)) {
        const NodeList& nodes = parseXml(toplevel(), c.string(value))->children();
        node = nodes.empty()       ? E4XNode::makeLeaf(c.gc, Kind::kText, c.names.empty)
               : nodes.size() == 1 ? nodes[0]
                                   : rootAmong(nodes);
        // Cuts the node off from the parser's element, which would otherwise show up as its
        // parent.
        if (node) node->parent = nullptr;
    }
    if (!node) toplevel().throwTypeError(ErrorId::kXmlMarkupAfterRoot);
    return XMLObject::atomOf(toplevel(), node);
}

Atom XMLClass::call(int32_t argc, Atom* argv) {
    // Null and undefined count as the empty string here and give an empty text, while `toXML`
    // throws for them.
    return toXML(argc == 0 || argv[1].isNullOrUndefined() ? core().names.empty->atom() : argv[1]);
}

Atom XMLClass::construct(int32_t argc, Atom* argv) {
    const Atom xml = call(argc, argv);
    // Only an argument that already named a node has to be copied, as parsed text has made new
    // nodes. The conversion runs first, so a list of several items has thrown before this line.
    const E4XNode* const given = argc == 0 ? nullptr : onlyNodeOf(core(), argv[1]);
    return given ? XMLObject::atomOf(toplevel(), given->deepCopy(toplevel())) : xml;
}

// --- XML and XMLList

Atom XMLValue::getMultinameProperty(const Multiname& given) {
    const Multiname name = toXMLMultiname(toplevel(), given);
    const auto index = indexIn(name);
    // A name that is no index always answers a list. Where nothing matches, that list is empty, so
    // a missing child is not undefined.
    return index ? getUintProperty(*index) : select(name)->atom();
}

bool XMLValue::deleteMultinameProperty(const Multiname& given) {
    const Multiname name = toXMLMultiname(toplevel(), given);
    if (const auto index = indexIn(name)) return delUintProperty(*index);
    // Removal may call notifiers, and these may run script, so the length and the item are asked
    // anew on each turn. Items that are no elements have nothing to remove.
    for (uint32_t i = 0; i < length(); ++i)
        if (E4XElement* const element = item(i)->asElement()) XMLEditor(toplevel(), element).remove(name);
    return true;
}

bool XMLValue::hasMultinameProperty(const Multiname& given) {
    const Multiname name = toXMLMultiname(toplevel(), given);
    if (const auto index = indexIn(name)) return hasUintProperty(*index);
    for (uint32_t i = 0; i < length(); ++i) {
        // Null for an item that is no element, which the loop condition below takes as nothing to
        // search.
        const NodeList* const candidates = candidatesFor(*item(i), name);
        for (uint32_t k = 0; candidates && k < candidates->size(); ++k)
            if ((*candidates)[k]->isSelectedBy(name)) return true;
    }
    return false;
}

Atom XMLValue::getDescendants(const Multiname& given) {
    const Multiname name = toXMLMultiname(toplevel(), given);
    // The search starts below each item: an item itself is not matched, though its own attributes
    // are when the name asks for attributes.
    XMLListObject* const found = XMLListObject::make(toplevel());
    for (uint32_t i = 0; i < length(); ++i)
        if (const E4XElement* const element = item(i)->asElement())
            collectDescendants(toplevel(), *element, name, &found->editNodes());
    return found->atom();
}

// What is neither a method nor a child is asked of the one item of a list, and then of the text of simple
// content.
Atom XMLValue::callProperty(const Multiname& name, int32_t argc, Atom* argv) {
    // On simple content, a library method of String goes straight to the text, before the delegate
    // or any child is asked.
    const bool isStringMethod = !isPlainName(name) && core().traits.string->findLibraryMember(name);
    if (isStringMethod && length() == 1 && item(0)->hasSimpleContent())
        return callOnText(toplevel(), *item(0), name, argc, argv);

    // The delegate is asked before the children, so its method wins over a child of the same name.
    Atom function = visibleDelegate(*this)->getMultinameProperty(name);
    if (function.isUndefined()) {
        function = getMultinameProperty(name);
        const XMLListObject* const children = XMLListObject::from(core(), function);
        // An empty list means that no child has this name. Only a single item can then be asked
        // instead; with none or several, the empty list itself goes to `op_call`.
        const bool passesOn = children && children->length() == 0 && length() == 1;
        // The item is asked as an XML value, not as a list, so this passes on once and does not
        // repeat.
        if (passesOn && core().isXMLList(atom()))
            return XMLObject::make(toplevel(), item(0))->callProperty(name, argc, argv);
        if (passesOn && item(0)->hasSimpleContent())
            return callOnText(toplevel(), *item(0), name, argc, argv);
    }
    argv[0] = atom();
    return toplevel().op_call(function, argc, argv);
}

Atom XMLValue::nextName(int32_t index) {
    // Positions count from 1 and names from 0, so position 1 is named "0". Position 0 wraps round
    // to the largest unsigned number and fails the test.
    return uint32_t(index) - 1 < length() ? core().internInt(index - 1)->atom() : Atom::nullString();
}

Atom XMLValue::add(Atom other) {
    XMLListObject* const both = XMLListObject::make(toplevel());
    // The order of the operands is the order of the items.
    both->append(atom());
    both->append(other);
    return both->atom();
}

String* XMLValue::toXMLString() {
    StringBuilder text(core().gc);
    // The line break goes before each item but the first, so three items have two breaks and none
    // at the end.
    for (uint32_t i = 0; i < length(); ++i) writeXml(toplevel(), *item(i), &text.append(i ? "\n" : ""));
    return text.finish();
}

// --- XML

XMLObject* XMLObject::make(const Toplevel& toplevel, E4XNode* node) {
    const XMLClass& type = XMLClass::of(toplevel);
    return newScriptObject<XMLObject>(type.ivtable(), type.prototype, node);
}

Atom XMLObject::atomOf(const Toplevel& toplevel, E4XNode* node) {
    return node ? make(toplevel, node)->atom() : Atom::undefined();
}

XMLObject* XMLObject::from(const OrkCore& core, Atom value) {
    return core.isXML(value) ? static_cast<XMLObject*>(value.object()) : nullptr;
}

String* XMLObject::kindName() const {
    return core().internChars(kKindNames[size_t(node_->kind)]);
}

XMLListObject* XMLObject::select(const Multiname& name) {
    XMLListObject* const found = XMLListObject::make(toplevel());
    // Set before the search, so that a list without a match has its target too.
    found->setTarget(node_, name);
    // Selections are kept for children alone. Attributes, and elements that keep no answer for
    // this name, are searched one by one below.
    if (const Selection* const kept =
            element() && !name.isAttribute() ? element()->keptSelection(name) : nullptr) {
        found->share(kept);
    } else if (const NodeList* const candidates = candidatesFor(*node_, name)) {
        for (E4XNode* candidate : *candidates)
            if (candidate->isSelectedBy(name)) found->editNodes().push(candidate);
    }
    return found;
}

void XMLObject::setMultinameProperty(const Multiname& given, Atom value) {
    const Multiname name = toXMLMultiname(toplevel(), given);
    // An index ends in the TypeError of `setUintProperty`. A name on anything but an element is
    // passed over without an error.
    if (const auto index = indexIn(name)) return setUintProperty(*index, value);
    if (element()) XMLEditor(toplevel(), element()).put(name, value);
}

void XMLObject::setUintProperty(uint32_t, Atom) {
    toplevel().throwTypeError(ErrorId::kXmlIndexedAssignment);
}

// A text or an attribute equals whatever has simple content of the same text.
bool XMLObject::equals(Atom other) {
    // `other` must be an XML value, not a list. The text "5" equals `<a>5</a>` by its string, but
    // `<a>5</a>` and `<b>5</b>` are compared as nodes, since neither is a text or an attribute.
    const E4XNode &a = *node_, &b = *from(core(), other)->node_;
    const auto isValue = [](const E4XNode& node) { return node.isText() || node.isAttribute(); };
    if ((isValue(a) && b.hasSimpleContent()) || (isValue(b) && a.hasSimpleContent()))
        return stringValueOf(toplevel(), a)->equals(stringValueOf(toplevel(), b));
    return a.equals(toplevel(), b);
}

String* XMLObject::toString() {
    return stringValueOf(toplevel(), *node_);
}

String* XMLObject::format(OrkCore& core) const {
    StringBuilder text(core.gc);
    text.append(ScriptObject::format(core)).append(u' ').append(kindName()).append(u' ');
    // The start tag alone is written, so the children do not add to the description.
    writeStartTag(toplevel(), *node_, &text);
    return text.finish();
}

}  // namespace ork2
