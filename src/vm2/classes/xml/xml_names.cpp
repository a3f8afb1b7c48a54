/*
 * Turns values and the names written in code into Multinames for XML nodes, and keeps such names
 * inside collected objects. In toXMLName a QName object's name passes through as it stands, while
 * other values are interned and a leading "@" or a lone "*" is then read as a mark. An unqualified
 * name from code also receives the default XML namespace before that reading.
 */
#include "vm2/classes/xml/xml_names.h"

#include <algorithm>

#include "vm2/classes/xml/qname.h"
#include "vm2/exec/toplevel.h"

namespace ork2 {
namespace {

// The "@" is handled before the "*" test, so "@*" first becomes an attribute name "*" and then one
// with a null name.
void interpretName(OrkCore& core, Multiname* name) {
    if (name->name && !name->isAttribute() && name->name->view().starts_with(u'@')) {
        name->setName(core.internChars(name->name->view().substr(1)));
        name->setFlag(Multiname::kAttribute);
    }
    if (name->name == core.names.asterisk) name->setName(nullptr);
}

void addNamespace(OrkCore& core, Namespace* added, Multiname* name) {
    const std::span<Namespace* const> given = name->namespaces();
    if (std::ranges::any_of(given, [added](const Namespace* ns) { return ns->hasUriAndKindOf(*added); }))
        return;
    // One slot more than given, and the loop runs up to and including given.size(), so its last
    // pass stores the added namespace: with two given, slots 0 and 1 are copies and slot 2 is new.
    NamespaceSet* const set = NamespaceSet::make(core, uint32_t(given.size()) + 1);
    for (uint32_t i = 0; i <= given.size(); ++i) set->set(i, i < given.size() ? given[i] : added);
    name->setNamespaceSet(set);
}

}  // namespace

void StoredName::set(const Multiname& name) {
    name_ = name.name;
    namespace_ = name.hasNamespaceSet() ? nullptr : name.getNamespace();
    set_ = const_cast<NamespaceSet*>(name.namespaceSet());
    flags_ = name.flags & ~uint32_t{Multiname::kWhoseCode};
}

Multiname StoredName::get() const {
    Multiname name(namespace_, name_);
    if (set_) name.setNamespaceSet(set_);
    // Flags go last, so whatever the constructor or setNamespaceSet did to them gives way to the
    // stored ones.
    name.flags = flags_;
    return name;
}

// Sets match only when they are the same object; equal contents are not enough.
bool StoredName::is(const Multiname& name) const {
    return name_ == name.name && flags_ == (name.flags & ~uint32_t{Multiname::kWhoseCode}) &&
           (set_ ? set_ == name.namespaceSet() : namespace_ == name.getNamespace());
}

Multiname toXMLName(const Toplevel& toplevel, Atom value) {
    OrkCore& core = toplevel.core();
    if (value.isNullOrUndefined()) toplevel.throwTypeError(ErrorId::kUndefinedTerm);
    if (const QNameObject* const given = QNameObject::from(core, value)) return given->name();
    Multiname name(core.publicNamespace, core.intern(value));
    interpretName(core, &name);
    return name;
}

Multiname toAttributeName(const Toplevel& toplevel, Atom value) {
    if (value.isNullOrUndefined() || value.isBoolean() || value.isNumber())
        toplevel.throwTypeError(ErrorId::kUndefinedTerm);
    Multiname name = QNameObject::nameFrom(toplevel, value);
    // An attribute without a prefix lies in no namespace, whatever the default is.
    if (!name.isQualified() && !name.isAnyNamespace()) name.setNamespace(toplevel.core().publicNamespace);
    name.setFlag(Multiname::kAttribute);
    return name;
}

Multiname toXMLMultiname(const Toplevel& toplevel, const Multiname& given) {
    Multiname name = given;
    if (!name.isQualified() && !name.isAnyNamespace())
        addNamespace(toplevel.core(), toplevel.getDefaultNamespace(), &name);
    interpretName(toplevel.core(), &name);
    return name;
}

std::optional<uint32_t> indexIn(const Multiname& name) {
    return name.name && !name.isAttribute() ? toArrayIndex(name.name->view()) : std::nullopt;
}

}  // namespace ork2
