/*
 * Joins the XML tree to scripts: each native finds the node or document behind `this`, works on it
 * and turns the answer into an atom. The table reaches most of them through onNode, onDocument and
 * withArgument, which end the call quietly if the object or the argument is missing, so the
 * functions behind them need not test for it. Constructors bind an object to a new node and give
 * it accessors, which call back into the same table by number. The links and the parsing are left
 * to Ork1XmlNode and Ork1XmlDocument.
 */
#include <string>

#include "foundation/numbers.h"
#include "player/core/player.h"
#include "security/scoped_context.h"
#include "vm1/builtins/native_call.h"
#include "vm1/builtins/xml_node.h"
#include "vm1/object/lent_classes.h"
#include "vm1/ork1_machine.h"

// XMLNode and XML: what scripts do with the nodes of a tree, and with the document at its root.
namespace {

// Each accessor name takes two numbers from its start, the getter and then the setter. nodeName is
// the sixth node name, so it has 100 + 2 * 5 = 110 and 111.
constexpr uint32_t kClass = 253, kNodeAccessors = 100, kDocumentAccessors = 200;

// An undefined argument counts as not given, even if the script passed it.
bool isGiven(const Ork1NativeCall& call, uint32_t i = 0) {
    return !call.argument(i).isUndefined();
}

Ork1String* textArgument(const Ork1NativeCall& call, uint32_t i = 0) {
    return call.machine().toString(call.argument(i));
}

// The object of a node: null without a node, undefined when scripts do not see it.
Ork1Atom atomOf(const Ork1NativeCall& call, Ork1XmlNode* node) {
    if (!node) return Ork1Atom::null();
    // node->object() may make the object only now, so the owner of the object that was asked is
    // put in force first. If it does make one, it puts the node's own owner in force in turn.
    const Ork1Atom from = call.thisValue.plain();
    const CalleeRights rights(call.player, from.isObject() ? ownerOfParts(*from.object()) : nullptr);
    return call.machine().objectAtom(node->object());
}

Ork1Atom atomOf(Ork1String* text) {
    return text ? Ork1Atom::string(text) : Ork1Atom::null();
}

// A document passes too, since Ork1XmlNode::of takes both kinds of object.
template <void (*method)(Ork1NativeCall& call, Ork1XmlNode& node)>
void onNode(Ork1NativeCall& call) {
    if (Ork1XmlNode* node = Ork1XmlNode::of(call.thisValue)) method(call, *node);
}

template <void (*method)(Ork1NativeCall& call, Ork1XmlDocument& document)>
void onDocument(Ork1NativeCall& call) {
    if (Ork1XmlDocument* document = Ork1XmlDocument::of(call.thisValue)) method(call, *document);
}

// Assigning undefined to a document property therefore leaves it as it was. The test also lets
// setSetting and setStatus read arguments[0] directly.
template <void (*method)(Ork1NativeCall& call, Ork1XmlDocument& document)>
void withArgument(Ork1NativeCall& call) {
    if (isGiven(call)) onDocument<method>(call);
}

void ignore(Ork1NativeCall&) {}  // stores into what cannot be changed

// --- Constructors

void addNodeAccessors(Ork1Object* object) {
    // Documents get these as well, besides their own. The names are parted by zeros, and the list
    // ends in an empty one.
    object->addNativeAccessors(
        "attributes\0childNodes\0firstChild\0lastChild\0nextSibling\0nodeName\0nodeType\0nodeValue\0"
        "parentNode\0previousSibling\0prefix\0localName\0namespaceURI\0",
        kClass, kNodeAccessors);
}

void makeNode(Ork1NativeCall& call) {
    Ork1Object* const object = call.thisValue.isObject() ? call.constructed() : nullptr;
    // Both the type and the text are required; without them the object stays a plain one, with no
    // node behind it.
    if (!object || !isGiven(call, 0) || !isGiven(call, 1)) return;
    const auto type = uint32_t(call.machine().toInt32(call.arguments[0]));
    Ork1XmlNode* node = Ork1XmlNode::make(call.machine(), type, textArgument(call, 1));
    if (!node) return;
    // This ties object and node to each other; from here on Ork1XmlNode::of finds the node.
    node->bind(object, kXmlNodeObject);
    addNodeAccessors(object);
}

void makeDocument(Ork1NativeCall& call) {
    Ork1Object* const object = call.thisValue.isObject() ? call.constructed() : nullptr;
    if (object) makeXmlDocument(*object, isGiven(call) ? textArgument(call) : nullptr);
}

// No tree is made here, the object only gets its kind.
void makeVariables(Ork1NativeCall& call) {
    Ork1Object* const object = call.thisValue.isObject() ? call.constructed() : nullptr;
    if (object) object->kind = kLoadVarsObject;
}

// --- Methods of nodes

void cloneNode(Ork1NativeCall& call, Ork1XmlNode& node) {
    const bool deep = call.argumentCount && call.machine().toBoolean(call.arguments[0]);
    call.result = atomOf(call, node.clone(deep));
}

void removeNode(Ork1NativeCall&, Ork1XmlNode& node) {
    node.remove();
}

void insertBefore(Ork1NativeCall& call, Ork1XmlNode& node) {
    Ork1XmlNode* child = Ork1XmlNode::of(call.argument(0));
    // A null second argument ends the call, but another value that is no node, such as an explicit
    // undefined, becomes a null `before`, and the child is put at the end.
    if (!child || call.argumentCount < 2 || call.arguments[1].isNull()) return;
    node.insert(child, Ork1XmlNode::of(call.arguments[1]));
}

void appendChild(Ork1NativeCall& call, Ork1XmlNode& node) {
    if (Ork1XmlNode* child = Ork1XmlNode::of(call.argument(0))) node.insert(child, nullptr);
}

void hasChildNodes(Ork1NativeCall& call, Ork1XmlNode& node) {
    call.result = Ork1Atom::boolean(node.firstChild);
}

void toString(Ork1NativeCall& call, Ork1XmlNode& node) {
    std::u16string text;
    // For a plain node this is null, and the text starts at the node itself. A document puts its
    // declarations in front.
    if (Ork1XmlDocument* document = Ork1XmlDocument::of(call.thisValue)) {
        document->writeDocument(&text);
    } else {
        node.write(&text);
    }
    call.result =
        Ork1Atom::string(Ork1String::fromUtf16(call.player, text.c_str(), call.machine().version()));
}

void getNamespaceForPrefix(Ork1NativeCall& call, Ork1XmlNode& node) {
    call.result = Ork1Atom::null();
    if (!isGiven(call)) return;
    Ork1String* uri = node.namespaceForPrefix(textArgument(call)->chars());
    // An empty address, as in xmlns="", is found but still answers null.
    if (uri && uri->length()) call.result = atomOf(uri);
}

// Null means that no declaration matched; the default namespace answers with an empty string
// instead.
void getPrefixForNamespace(Ork1NativeCall& call, Ork1XmlNode& node) {
    call.result = isGiven(call) ? atomOf(node.prefixForNamespace(textArgument(call))) : Ork1Atom::null();
}

// --- Properties of nodes

void getAttributes(Ork1NativeCall& call, Ork1XmlNode& node) {
    call.result = call.machine().objectAtom(node.attributes());
}

// The node takes a copy of the members, so later changes to the given object do not reach it.
// Other values are ignored.
void setAttributes(Ork1NativeCall& call, Ork1XmlNode& node) {
    if (call.argument(0).isObject()) node.setAttributes(call.arguments[0].object());
}

void getChildNodes(Ork1NativeCall& call, Ork1XmlNode& node) {
    call.result = call.machine().objectAtom(node.childNodes());
}

// `onward` is the direction in which nodes hidden from scripts are passed over: from the first
// child it goes by next, from the last by previous.
template <Ork1XmlNode::Link start, Ork1XmlNode::Link onward>
void getNeighbour(Ork1NativeCall& call, Ork1XmlNode& node) {
    call.result = atomOf(call, node.visible(start, onward));
}

void getParent(Ork1NativeCall& call, Ork1XmlNode& node) {
    call.result = atomOf(call, node.parent);
}

void getType(Ork1NativeCall& call, Ork1XmlNode& node) {
    call.result = call.machine().integer(node.type);
}

template <Member<Ork1String> Ork1XmlNode::*text>
void getText(Ork1NativeCall& call, Ork1XmlNode& node) {
    call.result = atomOf((node.*text).get());
}

void setName(Ork1NativeCall& call, Ork1XmlNode& node) {
    if (isGiven(call)) node.setName(textArgument(call));
}

// Unlike setName this can store directly, as nothing is derived from the value.
void setValue(Ork1NativeCall& call, Ork1XmlNode& node) {
    if (isGiven(call)) node.value = textArgument(call);
}

// Null without a name, an empty string for "b", and "a" for "a:b", where the colon is at 1.
void getPrefix(Ork1NativeCall& call, Ork1XmlNode& node) {
    call.result = Ork1Atom::null();
    if (!node.name) return;
    const size_t length = node.prefixLength();
    const bool hasPrefix = length != std::u16string::npos;
    call.result = Ork1Atom::string(node.name->substring(0, hasPrefix ? int32_t(length) : 0));
}

// The whole name is the answer unless there is a colon: "a:b" is cut from 1 + 1 = 2 on and gives
// "b".
void getLocalName(Ork1NativeCall& call, Ork1XmlNode& node) {
    call.result = atomOf(node.name);
    const size_t length = node.name ? node.prefixLength() : std::u16string::npos;
    if (length == std::u16string::npos) return;
    call.result = Ork1Atom::string(node.name->substring(int32_t(length) + 1, -1));
}

void getNamespaceUri(Ork1NativeCall& call, Ork1XmlNode& node) {
    call.result = atomOf(node.namespaceUri());
}

// --- Methods and properties of documents

template <Ork1XmlNode::Type type>
void createNode(Ork1NativeCall& call, Ork1XmlDocument&) {
    call.result = atomOf(call, Ork1XmlNode::make(call.machine(), type, textArgument(call)));
}

// Nothing is returned; how the parsing went is left in document.status.
void parseXml(Ork1NativeCall& call, Ork1XmlDocument& document) {
    document.parse(textArgument(call));
}

void getContentType(Ork1NativeCall& call, Ork1XmlDocument& document) {
    call.result = Ork1Atom::string(document.effectiveContentType());
}

// Without a text the result is left alone, so the script does not get null here.
template <Member<Ork1String> Ork1XmlDocument::*text>
void getDeclaration(Ork1NativeCall& call, Ork1XmlDocument& document) {
    if (document.*text) call.result = Ork1Atom::string(document.*text);
}

template <Member<Ork1String> Ork1XmlDocument::*text>
void setText(Ork1NativeCall& call, Ork1XmlDocument& document) {
    document.*text = textArgument(call);
}

void getIgnoreWhite(Ork1NativeCall& call, Ork1XmlDocument& document) {
    call.result = Ork1Atom::boolean(document.ignoresWhite());
}

// A document on which loaded was not set gives no result, which differs from both true and false.
void getLoaded(Ork1NativeCall& call, Ork1XmlDocument& document) {
    if (document.loaded != Ork1XmlDocument::kNotSet) call.result = Ork1Atom::boolean(document.loaded);
}

// Once set, the document's own value counts; for ignoreWhite it then hides the setting of the
// class.
template <Ork1XmlDocument::Setting Ork1XmlDocument::*setting>
void setSetting(Ork1NativeCall& call, Ork1XmlDocument& document) {
    const bool on = call.machine().toBoolean(call.arguments[0]);
    document.*setting = on ? Ork1XmlDocument::kOn : Ork1XmlDocument::kOff;
}

void getStatus(Ork1NativeCall& call, Ork1XmlDocument& document) {
    call.result = call.machine().integer(document.status);
}

// Fractions are cut off, so 2.9 is stored as 2.
void setStatus(Ork1NativeCall& call, Ork1XmlDocument& document) {
    document.status = truncToInt(call.machine().toNumber(call.arguments[0]));
}

using Node = Ork1XmlNode;
using Document = Ork1XmlDocument;

// From 100 on the numbers must stay in step with the name lists in addNodeAccessors and
// makeXmlDocument: a name put in the middle moves all later ones of its list by two.
constexpr Ork1NativeMethod kMethods[] = {
    {0, makeNode},
    {1, onNode<cloneNode>},
    {2, onNode<removeNode>},
    {3, onNode<insertBefore>},
    {4, onNode<appendChild>},
    {5, onNode<hasChildNodes>},
    {6, onNode<toString>},
    {7, onNode<getNamespaceForPrefix>},
    {8, onNode<getPrefixForNamespace>},
    {9, makeDocument},
    {10, withArgument<createNode<Node::kElement>>},
    {11, withArgument<createNode<Node::kText>>},
    {12, withArgument<parseXml>},
    {13, makeVariables},

    // Getter and setter of each accessor, in the order of their names.
    {100, onNode<getAttributes>},
    {101, onNode<setAttributes>},
    {102, onNode<getChildNodes>},
    {103, ignore},
    {104, onNode<getNeighbour<&Node::firstChild, &Node::next>>},
    {105, ignore},
    {106, onNode<getNeighbour<&Node::lastChild, &Node::previous>>},
    {107, ignore},
    {108, onNode<getNeighbour<&Node::next, &Node::next>>},
    {109, ignore},
    {110, onNode<getText<&Node::name>>},
    {111, onNode<setName>},
    {112, onNode<getType>},
    {113, ignore},
    {114, onNode<getText<&Node::value>>},
    {115, onNode<setValue>},
    {116, onNode<getParent>},
    {117, ignore},
    {118, onNode<getNeighbour<&Node::previous, &Node::previous>>},
    {119, ignore},
    {120, onNode<getPrefix>},
    {121, ignore},
    {122, onNode<getLocalName>},
    {123, ignore},
    {124, onNode<getNamespaceUri>},
    {125, ignore},

    {200, onDocument<getContentType>},
    {201, withArgument<setText<&Document::contentType>>},
    {202, onDocument<getDeclaration<&Document::docType>>},
    {203, withArgument<setText<&Document::docType>>},
    {204, onDocument<getIgnoreWhite>},
    {205, withArgument<setSetting<&Document::ignoreWhite>>},
    {206, onDocument<getLoaded>},
    {207, withArgument<setSetting<&Document::loaded>>},
    {208, onDocument<getStatus>},
    {209, withArgument<setStatus>},
    {210, onDocument<getDeclaration<&Document::declaration>>},
    {211, withArgument<setText<&Document::declaration>>},
};

}  // namespace

void makeXmlDocument(Ork1Object& object, Ork1String* text) {
    auto* document = gcNew<Ork1XmlDocument>(object.player().gc, 0);
    if (!document) return;
    // Must come before parse, which looks for ignoreWhite on the prototype of the bound object and
    // enters elements with an id in that object.
    document->bind(&object, kXmlObject);
    if (text && text->length()) document->parse(text);
    object.addNativeAccessors("contentType\0docTypeDecl\0ignoreWhite\0loaded\0status\0xmlDecl\0", kClass,
                              kDocumentAccessors);
    addNodeAccessors(&object);
}

const Ork1NativeClass xmlClass{kClass, kMethods};
