/*
 * Implements the tree behind XML values: nodes that know their parent, and elements that own lists
 * of children, attributes and declared namespaces. Large elements also keep Selections, lists of
 * the children that fit a name, and `adopt`, `dismiss` and `setName` drop them when they could go
 * stale. A node may be placed in more than one element while `parent` names just the latest, which
 * `liesBelow` and `keptSelection` allow for. Walks that recurse call `guardWalk` first.
 */
#include "vm2/classes/xml/e4x_node.h"

#include <algorithm>

#include "vm2/classes/xml/xml.h"

namespace ork2 {
namespace {

constexpr uint32_t kFewestChildrenToKeepSelection = 16;
constexpr int kMostKeptSelections = 4;

// The namespaces are looked at only when there is a local name, as `setName` leaves none on a node
// without one.
bool haveSameName(const E4XNode& a, const E4XNode& b) {
    return a.localName() == b.localName() &&
           (!a.localName() || a.nameSpace()->hasUriAndKindOf(*b.nameSpace()));
}

// Tests only that each of `first` has an equal in `second`, so the caller has to compare the sizes
// beforehand. The search wraps around: with three attributes, the last is tried against places 2,
// 0 and 1.
bool haveEqualAttributes(const Toplevel& toplevel, const NodeList& first, const NodeList& second) {
    for (uint32_t i = 0; i < first.size(); ++i) {
        guardWalk(toplevel);
        uint32_t tried = 0;  // from the same place on: most often the order is the same
        while (tried < second.size() && !first[i]->equals(toplevel, *second[(i + tried) % second.size()]))
            ++tried;
        if (tried == second.size()) return false;
    }
    return true;
}

}  // namespace

void guardWalk(const Toplevel& toplevel) {
    OrkCore& core = toplevel.core();
    // The address of the current frame stands for the stack's depth; the stack grows downwards, so
    // below the limit means too deep.
    if (reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) < core.stackLimit) [[unlikely]]
        core.stackOverflow(toplevel.vtable->init);
    core.checkInterrupt();
}

std::optional<uint32_t> NodeList::indexOf(const E4XNode* node) const {
    for (uint32_t i = 0; i < size(); ++i)
        if ((*this)[i] == node) return i;
    return {};
}

std::optional<uint32_t> NodeList::lastIndexOf(const E4XNode* node) const {
    for (uint32_t i = size(); i-- > 0;)
        if ((*this)[i] == node) return i;
    return {};
}

// Logs the change so that `copyFrom` can undo it. A replaced place is stored as its complement, a
// removed one as it is: ~0 is -1, so even index 0 can be told apart. The old node must be saved
// before `nodes` changes.
void Selection::change(uint32_t index, E4XNode* successor) {
    places.push(successor ? ~int32_t(index) : int32_t(index));
    former.push(nodes[index]);
    successor ? nodes.set(index, successor) : nodes.removeAt(index);
}

// Rebuilds the nodes as they were before the given change, undoing the newest first because each
// index holds only for the state of its time. Say A, B, C loses A and then has C replaced by D:
// from B, D it puts back C at 1, then A at 0. `out` has to start empty for the indexes to fit.
void Selection::copyFrom(uint32_t change, NodeList& out) const {
    out.append(nodes);
    for (uint32_t i = changes(); i-- > change;) {
        const int32_t place = places[i];
        place < 0 ? out.set(uint32_t(~place), former[i]) : out.insertAt(uint32_t(place), former[i]);
    }
}

// --- Nodes

E4XNode* E4XNode::makeLeaf(GC* gc, Kind kind, String* value) {
    return gcNew<E4XNode>(gc, 0, kind, value);
}

Multiname E4XNode::name() const {
    Multiname own(namespace_, localName_, localName_ != nullptr);
    own.setFlag(Multiname::kAttribute, isAttribute());
    return own;
}

// The name must be interned, because `isSelectedBy` compares names by pointer. A missing
// namespace, or one with neither uri nor prefix, becomes the public one.
void E4XNode::setName(OrkCore& core, String* interned, Namespace* ns) {
    localName_ = interned;
    namespace_ = !interned                                        ? nullptr
                 : ns && (!ns->uri()->empty() || ns->hasPrefix()) ? ns
                                                                  : core.publicNamespace;
    // The new name may fit other selections than the old one did. Only the current parent hears of
    // it.
    if (parent) parent->selection_ = nullptr;
}

bool E4XNode::isSelectedBy(const Multiname& wanted) const {
    if (kind != Kind::kElement && !isAttribute()) return wanted.matches(nullptr);
    // A cheap way out before a Multiname is built; a wanted name of null goes on to the full test.
    if (wanted.name && wanted.name != localName_) return false;
    const Multiname own = name();
    return wanted.matches(&own);
}

bool E4XNode::hasComplexContent() const {
    if (const E4XElement* const element = asElement()) {
        for (const E4XNode* child : element->children())
            if (child->asElement()) return true;
    }
    return false;
}

// Children have to be equal in order, attributes in any order. Nodes other than elements are equal
// by kind, name and value.
bool E4XNode::equals(const Toplevel& toplevel, const E4XNode& other) const {
    if (this == &other) return true;
    if (kind != other.kind || !haveSameName(*this, other)) return false;
    if (!asElement()) return value->equals(other.value);

    guardWalk(toplevel);
    const E4XElement &a = *asElement(), &b = *other.asElement();
    if (a.attributes_.size() != b.attributes_.size() || a.children_.size() != b.children_.size())
        return false;
    for (uint32_t i = 0; i < a.children_.size(); ++i)
        if (!a.children_[i]->equals(toplevel, *b.children_[i])) return false;
    return haveEqualAttributes(toplevel, a.attributes_, b.attributes_);
}

// The copy's root has no parent. Names and namespaces are shared with the original, while nodes
// below are copied anew.
E4XNode* E4XNode::deepCopy(const Toplevel& toplevel) const {
    GC* const gc = toplevel.core().gc;
    E4XNode* const copy = asElement() ? E4XElement::make(gc) : makeLeaf(gc, kind, value);
    copy->localName_ = localName_;
    copy->namespace_ = namespace_;
    if (!asElement()) return copy;

    guardWalk(toplevel);
    const XMLSettings& settings = XMLClass::of(toplevel).settings;
    E4XElement& element = *copy->asElement();
    element.namespaces.append(asElement()->namespaces.view());
    for (const E4XNode* attribute : asElement()->attributes_)
        element.addAttribute(attribute->deepCopy(toplevel));
    // Kinds that the current settings ignore are left out, so a copy can have fewer children than
    // its model.
    for (const E4XNode* child : asElement()->children_)
        if (!settings.ignores(child->kind)) element.appendChild(child->deepCopy(toplevel));
    return copy;
}

void E4XNode::collectNamespaces(const Toplevel& toplevel, AtomArray* into) const {
    // Goes from the nearest element outwards, so a nearer declaration hides an outer one with the
    // same prefix. What `into` already holds hides too.
    for (const E4XElement* element = asElement() ? asElement() : parent.get(); element;
         element = element->parent) {
        for (const Atom declared : element->namespaces.view()) {
            guardWalk(toplevel);
            const auto hides = [declared](Atom nearer) {
                return nearer.ns()->prefix() == declared.ns()->prefix();
            };
            if (std::ranges::none_of(into->view(), hides)) into->push(declared);
        }
    }
}

// --- Elements

E4XElement* E4XElement::make(GC* gc) {
    return gcNew<E4XElement>(gc, 0);
}

// A child that still has a parent is marked for good as placed twice. The old parent's selections
// must go, since later renamings of the child will reach only the new parent.
void E4XElement::adopt(E4XNode* child) {
    if (child->parent) {
        child->wasPlacedTwice_ = true;
        child->parent->selection_ = nullptr;
    }
    child->parent = this;
    selection_ = nullptr;
}

E4XNode* E4XElement::dismiss(E4XNode* child) {
    // A child that has since been adopted elsewhere keeps its newer parent.
    if (child->parent == this) child->parent = nullptr;
    selection_ = nullptr;
    return child;
}

void E4XElement::insertChild(uint32_t index, E4XNode* child) {
    index < children_.size() ? children_.insertAt(index, child) : children_.push(child);
    adopt(child);
}

E4XNode* E4XElement::replaceChild(uint32_t index, E4XNode* child) {
    // Dismissing comes before adopting, so putting a child back in its own place does not mark it
    // as placed twice.
    E4XNode* const old = dismiss(children_[index]);
    children_.set(index, child);
    adopt(child);
    return old;
}

E4XNode* E4XElement::removeChild(uint32_t index) {
    E4XNode* const old = dismiss(children_[index]);
    children_.removeAt(index);
    return old;
}

// The parents are the only way down to here, unless one of them was placed twice.
bool E4XElement::liesBelow(const Toplevel& toplevel, const E4XNode& node) const {
    const E4XElement* const top = node.asElement();
    // With nothing below it, `node` can only be this element itself.
    if (!top || top->children_.empty()) return top == this;
    bool hasOtherWays = false;
    for (const E4XElement* above = this; above; above = above->parent) {
        if (above == top) return true;
        hasOtherWays |= above->wasPlacedTwice_;
    }
    // The costly search downwards is needed only if some element on the way up was placed twice.
    return hasOtherWays && top->lists(toplevel, *this);
}

bool E4XElement::lists(const Toplevel& toplevel, const E4XElement& wanted) const {
    guardWalk(toplevel);
    for (const E4XNode* child : children_)
        if (child == &wanted || (child->asElement() && child->asElement()->lists(toplevel, wanted)))
            return true;
    return false;
}

// Null means too few children to be worth a list, and the caller has to look through them itself.
const Selection* E4XElement::keptSelection(const Multiname& name) {
    if (children_.size() < kFewestChildrenToKeepSelection) return nullptr;
    int kept = 0;
    for (const Selection* selection = selection_; selection; selection = selection->older) {
        if (selection->name.is(name)) return selection;
        ++kept;
    }
    // When four are kept and none fits, all are let go at once rather than just the oldest.
    if (kept == kMostKeptSelections) selection_ = nullptr;
    auto* const made = gcNew<Selection>(GC::of(this), 0);
    made->name.set(name);
    // A child whose `parent` is another element would report its renaming there, and a list kept
    // here would go stale. Such a list is still returned, but not kept.
    bool hearsOfRenaming = true;
    for (E4XNode* child : children_) {
        if (child->isSelectedBy(name)) made->nodes.push(child);
        hearsOfRenaming &= child->parent == this;
    }
    if (hearsOfRenaming) keep(made);
    return made;
}

// Compares by identity: a selection may never have been kept, or have been dropped by a change
// since.
bool E4XElement::keeps(const Selection* wanted) const {
    const Selection* selection = selection_;
    while (selection && selection != wanted) selection = selection->older;
    return selection;
}

void E4XElement::keep(Selection* selection) {
    selection->older = selection_;
    selection_ = selection;
}

// Kept selections hold children only, so they can stay.
void E4XElement::addAttribute(E4XNode* attribute) {
    attributes_.push(attribute);
    attribute->parent = this;
}

E4XNode* E4XElement::removeAttribute(uint32_t index) {
    E4XNode* const old = attributes_[index];
    attributes_.removeAt(index);
    old->parent = nullptr;
    return old;
}

void E4XElement::declareNamespace(OrkCore& core, Namespace* ns) {
    if (!ns || !ns->prefix().isString()) return;
    // An unprefixed declaration would claim the name of an element that is in no namespace, so it
    // is not made.
    if (!ns->hasPrefix() && localName() && nameSpace()->uri()->empty()) return;
    for (uint32_t i = namespaces.size(); i-- > 0;) {
        if (namespaces[i].ns()->prefix() != ns->prefix()) continue;
        if (namespaces[i].ns()->uri() != ns->uri()) namespaces.removeAt(i);
        break;
    }
    namespaces.push(ns->atom());

    // Names that carry this prefix get a namespace with the same uri but without the prefix, which
    // now belongs to the declaration. This covers the element and its attributes, not its
    // children.
    const auto dropPrefix = [&](E4XNode* node) {
        if (node->localName() && node->nameSpace()->prefix() == ns->prefix())
            node->setName(core, node->localName(), core.newNamespace(node->nameSpace()->uri()));
    };
    dropPrefix(this);
    for (E4XNode* attribute : attributes_) dropPrefix(attribute);
}

// Compares uris by pointer, so an equal text in another String is not found.
Namespace* E4XElement::declarationOf(const String* uri) const {
    for (const Atom declared : namespaces.view())
        if (declared.ns()->uri() == uri) return declared.ns();
    return nullptr;
}

}  // namespace ork2
