/*
 * Makes and reads QName values, each of which wraps one stored name. `construct` and `nameFrom`
 * turn script values into that name, in which a null local name stands for "*" and no namespace
 * for any. The local name, the URI, comparison and for-in are all derived from it when asked, and
 * `multiname` interns its namespace for lookups on types.
 */
#include "vm2/classes/xml/qname.h"

#include "vm2/classes/xml/namespace_class.h"
#include "vm2/classes/xml/qname.natives.h"

namespace ork2 {
namespace {

// Null for "*".
String* localNameFrom(OrkCore& core, Atom value) {
    // Only the local name of a QName counts here; the caller supplies the namespace.
    if (const QNameObject* const given = QNameObject::from(core, value)) return given->name().name;
    String* const text = value.isUndefined() ? core.names.empty : core.intern(value);
    // Interned text can be compared with the asterisk by pointer.
    return text == core.names.asterisk ? nullptr : text;
}

}  // namespace

QNameObject* QNameObject::make(const Toplevel& toplevel, const Multiname& name) {
    const ClassClosure* const type = toplevel.builtinClass(CoreClass::kQName);
    auto* const made = newScriptObject<QNameObject>(type->ivtable(), type->prototype);
    made->name_.set(name);
    return made;
}

QNameObject* QNameObject::from(const OrkCore& core, Atom value) {
    return core.isQName(value) ? static_cast<QNameObject*>(value.object()) : nullptr;
}

Multiname QNameObject::nameFrom(const Toplevel& toplevel, Atom value) {
    if (const QNameObject* const given = from(toplevel.core(), value)) return given->name();
    String* const local = localNameFrom(toplevel.core(), value);
    // "*" gets no namespace and so means any, while "item" gets the default namespace in force at
    // this moment.
    return {local ? toplevel.getDefaultNamespace() : nullptr, local};
}

String* QNameObject::localName() const {
    const Multiname own = name();
    return own.isAnyName() ? core().names.asterisk : own.name;
}

String* QNameObject::uri() const {
    const Multiname own = name();
    if (own.namespaces().empty()) return nullptr;
    // A name with a set of namespaces has no single URI to give and answers the empty string.
    return own.namespaces().size() > 1 ? core().names.empty : own.getNamespace()->uri();
}

// `other` must be a QName, since the result of `from` is used without a test.
bool QNameObject::equals(Atom other) {
    const QNameObject& second = *from(core(), other);
    return uri() == second.uri() && localName() == second.localName();
}

// Types know their members by interned namespaces, which those of nodes are not.
Multiname QNameObject::multiname() const {
    Multiname own = name();
    if (!own.hasNamespaceSet() && own.getNamespace())
        own.setNamespace(core().internNamespace(own.getNamespace()));
    return own;
}

Atom QNameObject::nextName(int32_t index) {
    return index == 1   ? core().names.uri->atom()
           : index == 2 ? core().internChars(u"localName")->atom()
                        : Atom::null();
}

// In the other order than the names.
Atom QNameObject::nextValue(int32_t index) {
    return Atom::fromString(index == 1 ? localName() : index == 2 ? uri() : nullptr);
}

Atom QNameClass::construct(int32_t argc, Atom* argv) {
    OrkCore& c = core();
    if (argc == 1 && c.isQName(argv[1])) return argv[1];
    // An undefined first argument counts as not given: (undefined, "a") takes argv[2], a lone
    // undefined takes argv[1], which makes an empty local name.
    if (argc < 2 || argv[1].isUndefined()) {
        const Atom given = argc == 0 ? Atom::undefined() : argv[std::min(argc, 2)];
        return QNameObject::make(toplevel(), QNameObject::nameFrom(toplevel(), given))->atom();
    }
    Namespace* ns = nullptr;
    // Null as the namespace leaves `ns` null, which makes a name in any namespace.
    if (!argv[1].isNull())
        ns = c.internNamespace(argv[1].isNamespace() ? argv[1].ns() : newNamespaceFromAtom(c, argv[1]));
    return QNameObject::make(toplevel(), {ns, localNameFrom(c, argv[2]), ns != nullptr})->atom();
}

String* QNameNatives::get_localName(NativeCall&, QNameObject* self) {
    return self->localName();
}

Atom QNameNatives::get_uri(NativeCall&, QNameObject* self) {
    return Atom::fromString(self->uri());
}

}  // namespace ork2
