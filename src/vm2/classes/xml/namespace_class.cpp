/*
 * Builds namespace values from what scripts pass, either from a single value or from a prefix with
 * a URI. Both ways first take the URI of a QName and otherwise intern the value as text.
 * `construct` chooses between them by the argument count and turns a null result into a TypeError,
 * while `call` hands a lone namespace back as it is.
 */
#include "vm2/classes/xml/namespace_class.h"

#include "vm2/classes/xml/namespace.natives.h"
#include "vm2/classes/xml/xml_letters.h"
#include "vm2/exec/native.h"

namespace ork2 {

namespace {

Namespace* make(OrkCore& core, Atom prefix, String* uri) {
    return gcNew<Namespace>(core.gc, 0, prefix, uri, Namespace::Kind::kPublic);
}

// Interned; null for what is no QName, and for one in any namespace.
String* uriOfQName(OrkCore& core, Atom value) {
    if (!core.isQName(value)) return nullptr;
    const Atom uri = value.object()->toplevel().getPublicProperty(value, core.names.uri);
    return uri.isNull() ? nullptr : core.intern(uri);
}

}  // namespace

Namespace* newNamespaceFromAtom(OrkCore& core, Atom value) {
    // A namespace is copied with its prefix, so the result is a different object from the
    // argument.
    if (value.isNamespace()) return make(core, value.ns()->prefix(), value.ns()->uri());
    if (String* uri = uriOfQName(core, value)) return make(core, Atom::undefined(), uri);
    return core.newNamespace(core.intern(value));
}

Namespace* newNamespacePrefixUri(OrkCore& core, Atom prefix, Atom uriValue) {
    String* uri = uriOfQName(core, uriValue);
    if (!uri) uri = core.intern(uriValue);
    const String* text = core.intern(prefix);
    // The empty URI goes only with an empty prefix: ("", "") gives a namespace, ("a", "") gives
    // null.
    if (uri->empty()) return text->empty() ? core.newNamespace(uri) : nullptr;
    const bool isUsable = !prefix.isNullOrUndefined() && (text->empty() || isXMLName(text->view()));
    return make(core, isUsable ? text->atom() : Atom::undefined(), uri);
}

Atom NamespaceClass::call(int32_t argc, Atom* argv) {
    return argc == 1 && argv[1].isNamespace() ? argv[1] : construct(argc, argv);
}

Atom NamespaceClass::construct(int32_t argc, Atom* argv) {
    // argv[0] is the receiver and is not counted, so one argument stands in argv[1]. No argument
    // counts as the empty string.
    if (argc < 2) return newNamespaceFromAtom(core(), argc ? argv[1] : core().names.empty->atom())->atom();
    const Namespace* made = newNamespacePrefixUri(core(), argv[1], argv[2]);
    if (!made) toplevel().throwTypeError(ErrorId::kPrefixWithoutNamespace, core().string(argv[1]));
    return made->atom();
}

Atom NamespaceNatives::get_prefix(NativeCall&, Namespace* self) {
    return self->prefix();
}

String* NamespaceNatives::get_uri(NativeCall&, Namespace* self) {
    return self->uri();
}

}  // namespace ork2
