/*
 * Keeps XML nodes in a tree linked by parent, siblings and first and last child, and shows it to
 * scripts. A node needs no script object: object, childNodes and attributes make theirs when first
 * asked and then keep it. Once a childNodes array exists it has to follow the tree, so insert and
 * remove patch one end of it if it still matches, and rebuild it otherwise. Writing, cloning and
 * the search for namespaces walk the links without recursion and stop when the machine is out of
 * time.
 */
#include "vm1/builtins/xml_node.h"

#include <string_view>
#include <vector>

#include "foundation/strings/utf.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "security/scoped_context.h"
#include "vm1/object/lent_classes.h"
#include "vm1/ork1_machine.h"

// The text of an element is its name, that of any other type its value.
Ork1XmlNode::Ork1XmlNode(uint32_t type, Ork1String* text) : type(type) {
    (type == kElement ? name : value) = text;
}

Ork1XmlNode::~Ork1XmlNode() = default;

// The player is found through the collector that holds the node, so nodes must come from gcNew.
Ork1Machine& Ork1XmlNode::machine() const {
    return *GC::of(this)->player->ork1;
}

Ork1XmlNode* Ork1XmlNode::of(Ork1Atom value) {
    if (!value.isObject()) return nullptr;
    Ork1Object* const object = value.object();
    // The kind must be tested before the cast, as other kinds of object may have something else
    // behind them.
    const bool isNode = object->kind == kXmlNodeObject || object->kind == kXmlObject;
    return isNode ? static_cast<Ork1XmlNode*>(object->behind().nativeObject.get()) : nullptr;
}

Ork1XmlNode* Ork1XmlNode::make(Ork1Machine& machine, uint32_t type, Ork1String* text) {
    return gcNew<Ork1XmlNode>(machine.player.gc, 0, type, text);
}

// --- The script's side

void Ork1XmlNode::bind(Ork1Object* object, Ork1Kind kind) {
    // A constructor can run twice on one object; the first node then goes on without it.
    if (Ork1XmlNode* old = of(Ork1Atom::rawObject(object))) old->scriptObject_ = nullptr;
    // Node and kind are set together, since `of` trusts the kind when it casts what is behind the
    // object.
    object->ensureExtension().nativeObject = this;
    object->kind = kind;
    scriptObject_ = object;
}

// In whose name the objects of a tree are made: they belong to its owner, if another site looks first. Null:
// to whoever looks, with the helpers that he has given his classes.
SecurityContext* Ork1XmlNode::owner() const {
    const Ork1XmlNode* const known = scriptObject_ ? this : parent.get();
    const Ork1Object* const object = known ? known->scriptObject_.get() : nullptr;
    return object ? ownerOfParts(*object) : nullptr;
}

Ork1Object* Ork1XmlNode::object() {
    if (scriptObject_) return scriptObject_;
    if (isDeclaration() && machine().version() != 5) return nullptr;
    // Stays in force until the return, so that both the new object and the search for its class
    // fall under the owner.
    const CalleeRights rights(machine().player, owner());
    Ork1Object* made = machine().newObject();
    if (!made) return nullptr;
    machine().setPrototypeFromClass(made, machine().makeName("XMLNode"));
    bind(made, kXmlNodeObject);
    return made;
}

Ork1Object* Ork1XmlNode::childNodes() {
    if (!childNodes_) {
        const CalleeRights rights(machine().player, owner());
        // Stored before it is filled, because refreshChildNodes works on the member and does
        // nothing while it is null.
        childNodes_ = machine().newArray();
        refreshChildNodes();
    }
    return childNodes_;
}

// A declaration is listed without an object instead of being left out, so that the array's length
// and positions agree with childCount_.
Ork1Atom Ork1XmlNode::listedAtom() {
    return machine().objectAtom(isDeclaration() ? nullptr : object());
}

void Ork1XmlNode::refreshChildNodes() {
    Ork1Object* const array = childNodes_;
    if (!array) return;
    std::vector<Ork1Atom> listed;  // the nodes keep the objects alive
    listed.reserve(size_t(childCount_));
    for (Ork1XmlNode* child = firstChild; child && !machine().isOutOfTime(); child = child->next) {
        listed.push_back(child->listedAtom());
    }
    // All old elements are replaced in one step where the array allows it; otherwise it is emptied
    // and filled again one by one.
    if (array->splicePlainArray(0, array->getLength(), listed, Ork1Object::Order::kRising)) return;
    array->setLength(0);
    for (Ork1XmlNode* child = firstChild; child && !machine().isOutOfTime(); child = child->next) {
        array->arrayPush(child->listedAtom());
    }
}

// Is the array as it was left? What scripts have done to it is lost with the next change of the tree.
bool Ork1XmlNode::childNodesAreInStep() const {
    // Only the length and both ends are compared, so the cost does not grow with the number of
    // children: with 3 of them, elements 0 and 2 are looked at.
    if (!childNodes_ || childNodes_->getLength() != childCount_) return false;
    Ork1Atom first, last;
    return !childCount_ ||
           (childNodes_->getElement(0, &first) && childNodes_->getElement(childCount_ - 1, &last) &&
            first == firstChild->listedAtom() && last == lastChild->listedAtom());
}

Ork1Object* Ork1XmlNode::attributes() {
    if (!attributes_) {
        const CalleeRights rights(machine().player, owner());
        attributes_ = machine().newObject();
    }
    return attributes_;
}

void Ork1XmlNode::setAttributes(Ork1Object* from) {
    Ork1Object* made = machine().canAccessObject(from, Access::kUse) ? machine().newObject() : nullptr;
    if (!made) return;
    from->nameElements();
    for (uint32_t i = 0; i < from->count; ++i) {
        const Ork1Property& record = from->records[i];
        // Empty slots and members hidden from enumeration are not taken over.
        if (record.isEmpty() || (record.attributes() & kDontEnumerate)) continue;
        made->putMember(record.nameAtom(), record.value.get().plain());
    }
    // Replaced only after the copying, so `from` may be the node's present attributes, and a
    // failure above leaves those in place.
    attributes_ = made;
}

void Ork1XmlNode::setName(Ork1String* text) {
    name = text;
    // The kept address was found for the prefix of the old name.
    namespaceUri_ = nullptr;
}

// --- The tree

bool Ork1XmlNode::isInside(const Ork1XmlNode* other) const {
    const Ork1XmlNode* node = this;
    while (node && node != other) node = node->parent;
    return node;
}

void Ork1XmlNode::insert(Ork1XmlNode* child, Ork1XmlNode* before) {
    // A child that is already here is not moved, and `before` has to be a child of this node.
    if (child->parent == this || (before && before->parent != this)) return;
    // A node may not come below itself, which would close the tree into a ring. A child without
    // children cannot be an ancestor, so the walk is spared.
    if (child == this || (child->firstChild && isInside(child))) return;
    child->remove();
    // Array and tree must be compared before the links change, as afterwards they differ by the
    // new child.
    const bool isAtAnEnd = (!before || before == firstChild) && childNodesAreInStep();
    Ork1XmlNode* const after = before ? before->previous : lastChild;
    child->parent = this;
    child->previous = after;
    child->next = before;
    (after ? after->next : firstChild) = child;
    (before ? before->previous : lastChild) = child;
    ++childCount_;
    // Asked for after the linking, since a new object takes its owner from the parent. With b and
    // c present, d at the end is pushed and a before b is spliced in at 0, but a node between them
    // has the array rebuilt.
    const Ork1Atom listed = isAtAnEnd ? child->listedAtom() : Ork1Atom::undefined();
    if (isAtAnEnd && !before) {
        childNodes_->arrayPush(listed);
    } else if (!isAtAnEnd || !childNodes_->splicePlainArray(0, 0, {&listed, 1}, Ork1Object::Order::kRising)) {
        refreshChildNodes();
    }
}

// Changes the links and the count only; the caller must bring the parent's childNodes array into
// step.
void Ork1XmlNode::unlink() {
    if (!parent) return;
    (previous ? previous->next : parent->firstChild) = next;
    (next ? next->previous : parent->lastChild) = previous;
    --parent->childCount_;
    parent = previous = next = nullptr;
}

void Ork1XmlNode::remove() {
    // Remembered because unlink clears it, and the array of the old parent is still to be changed.
    Ork1XmlNode* const oldParent = parent;
    if (!oldParent) return;
    const bool isFirst = !previous, isLast = !next;
    const bool isAtAnEnd = (isFirst || isLast) && oldParent->childNodesAreInStep();
    unlink();
    Ork1Atom listed;
    // An only child is both first and last, and is popped.
    if (isAtAnEnd && isLast) {
        oldParent->childNodes_->arrayPop(&listed);
    } else if (!isAtAnEnd ||
               !oldParent->childNodes_->splicePlainArray(0, 1, {}, Ork1Object::Order::kRising)) {
        oldParent->refreshChildNodes();
    }
}

// The array is rebuilt once at the end, not for each child.
void Ork1XmlNode::removeChildren() {
    while (firstChild) firstChild->unlink();
    refreshChildNodes();
}

Ork1XmlNode* Ork1XmlNode::visible(Link start, Link onward) {
    const bool passesOver = machine().version() == 5;
    // Equal links mean that a sibling is asked for, and in version 5 a declaration has none that
    // scripts may see.
    if (passesOver && start == onward && isDeclaration()) return nullptr;
    Ork1XmlNode* node = this->*start;
    while (node && passesOver && node->isDeclaration()) node = node->*onward;
    return node;
}

Ork1XmlNode* Ork1XmlNode::copy() {
    Ork1XmlNode* made = make(machine(), type, type == kElement ? name : value);
    // Goes through setAttributes, so the copy has an attributes object of its own.
    if (made && attributes_) made->setAttributes(attributes_);
    return made;
}

Ork1XmlNode* Ork1XmlNode::clone(bool deep) {
    Ork1XmlNode* const root = copy();
    Ork1XmlNode *from = this, *to = root;  // `to` is the copy of `from`
    // Both pointers move in step. For a with children b and c, where b holds d: after d they climb
    // to b and its copy, `from` goes on to c, and `to` rises to the copy of a, which receives the
    // copy of c.
    while (deep && to && !machine().isOutOfTime()) {
        if (from->firstChild) {
            from = from->firstChild;
        } else {
            while (from != this && from && to && !from->next) {
                from = from->parent;
                to = to->parent;
            }
            if (from == this || !from || !to) break;
            from = from->next;
            to = to->parent;
        }
        Ork1XmlNode* child = to ? from->copy() : nullptr;
        // If a copy fails, what has been copied so far is returned.
        if (!child) break;
        to->insert(child, nullptr);
        to = child;
    }
    return root;
}

// --- Texts

void appendXmlEscaped(const char16_t* text, std::u16string* out) {
    // Reads up to the closing zero. Quotes are replaced too, so the same function serves attribute
    // values.
    for (; *text; ++text) {
        switch (*text) {
            case '"':
                *out += u"&quot;";
                break;
            case '&':
                *out += u"&amp;";
                break;
            case '\'':
                *out += u"&apos;";
                break;
            case '<':
                *out += u"&lt;";
                break;
            case '>':
                *out += u"&gt;";
                break;
            default:
                *out += *text;
        }
    }
}

void Ork1XmlNode::write(std::u16string* out) {
    Ork1XmlNode* node = this;
    while (!machine().isOutOfTime()) {
        node->writeStart(out);
        // Such a text could not become a string, so the scripts are stopped and the rest is not
        // written.
        if (out->size() > Ork1String::kMaxLength) {
            machine().player.scriptRun.abortScripts = true;
            return;
        }
        if (node->type == kElement && node->firstChild) {
            node = node->firstChild;
            continue;
        }
        // End tags are written while climbing from a last child. The climb ends at the starting
        // node, whose siblings do not belong to the text.
        while (node != this && !node->next) {
            node = node->parent;
            if (!node) return;
            if (node->name && node->name->length()) out->append(u"</").append(node->name->chars()) += u'>';
        }
        if (node == this) return;
        node = node->next;
    }
}

// All but the children and the end tag.
void Ork1XmlNode::writeStart(std::u16string* out) {
    if (type != kElement) {
        if (value) appendXmlEscaped(value->chars(), out);
        return;
    }
    const bool isNamed = name && name->length();
    if (isNamed) (*out += u'<') += name->chars();
    Ork1Object* const members = attributes_;
    // Backwards, as the parser stored them from the last to the first: p="1" q="2" is kept as q, p
    // and written as p, q.
    for (uint32_t i = members ? members->count : 0; i > 0 && out->size() <= Ork1String::kMaxLength; --i) {
        // Converting a value can run script code that changes the members, so the index is held
        // against the count each time.
        if (i > members->count || members->records[i - 1].isEmpty()) continue;
        const Ork1Property& record = members->records[i - 1];
        out->append(u" ").append(record.name()->chars()) += u"=\"";
        appendXmlEscaped(machine().toString(record.value)->chars(), out);
        *out += u'"';
    }
    // The test must agree with write, which gives an end tag only to elements with children.
    if (isNamed) *out += firstChild ? u">" : u" />";
}

// --- Namespaces. The nearest declaration counts: an attribute "xmlns:prefix", or "xmlns" for the empty
// prefix.

template <class Matches>
bool Ork1XmlNode::findDeclaration(Matches&& matches) {
    constexpr std::u16string_view kMark = u"xmlns";
    for (Ork1XmlNode* node = this; node && !machine().isOutOfTime(); node = node->parent) {
        Ork1Object* const members = node->attributes_;
        for (uint32_t i = members ? members->count : 0; i > 0; --i) {
            if (i > members->count || members->records[i - 1].isEmpty()) continue;
            const Ork1Property& record = members->records[i - 1];
            const std::u16string_view text(record.name()->chars(), record.name()->length());
            if (!text.starts_with(kMark)) continue;
            // "xmlns:a" has 7 characters, more than 5 + 1, and a colon at 5, so its prefix is "a";
            // plain "xmlns" has the empty one.
            const bool hasPrefix = text.size() > kMark.size() + 1 && text[kMark.size()] == ':';
            const std::u16string prefix(hasPrefix ? text.substr(kMark.size() + 1) : std::u16string_view());
            if (matches(prefix, record.value.get().plain())) return true;
        }
    }
    return false;
}

Ork1String* Ork1XmlNode::namespaceForPrefix(const std::u16string& prefix) {
    Ork1Atom found;
    const bool isDeclared = findDeclaration([&](const std::u16string& declared, Ork1Atom uri) {
        if (declared == prefix) found = uri;
        return declared == prefix;
    });
    return isDeclared ? machine().toString(found) : nullptr;
}

Ork1String* Ork1XmlNode::prefixForNamespace(Ork1String* uri) {
    std::u16string found;
    const bool isDeclared = findDeclaration([&](const std::u16string& declared, Ork1Atom value) {
        // Overwritten by each declaration that is tried, so it holds the right prefix only if the
        // search succeeded.
        found = declared;
        return utf16Compare(machine().toString(value)->chars(), uri->chars()) == 0;
    });
    if (!isDeclared) return nullptr;
    return Ork1String::fromUtf16(machine().player, found.c_str(), machine().version());
}

// Needs a name. Gives npos without a colon, and 1 for "a:b".
size_t Ork1XmlNode::prefixLength() const {
    return std::u16string_view(name->chars(), name->length()).find(u':');
}

Ork1String* Ork1XmlNode::namespaceUri() {
    if (!name || namespaceUri_) return namespaceUri_;
    const size_t length = prefixLength();
    const std::u16string prefix(name->chars(), length == std::u16string::npos ? 0 : length);
    Ork1String* found = namespaceForPrefix(prefix);
    // An empty string records that the search found nothing, so it is not repeated; the answer is
    // kept until setName clears it.
    namespaceUri_ = found ? found : machine().emptyString.get();
    return namespaceUri_;
}
