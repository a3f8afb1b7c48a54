/*
 * Carries out property operations on a proxy by calling methods of its script class. The overrides
 * pick the method name and convert the result; keyOf turns a compiled name into the key to pass,
 * and ask finds the method and calls it.
 */
#include "api/utils/proxy.h"

#include "api/integration/toplevel.h"
#include "vm2/classes/heap_scratch.h"
#include "vm2/classes/xml/qname.h"

namespace ork2 {

namespace {

// Made once for the core, so ask can look up methods without interning the namespace each time.
struct ProxyNames final : ApiService {
    explicit ProxyNames(PlayerVmCore& core)
        : ApiService(core), ns(core.internNamespace(core.newNamespace(core.name<"zindo.utils.proxy">()))) {}

    Namespace* const ns;
};

PlayerVmCore& vmOf(const ScriptObject* object) {
    return PlayerVmCore::of(object->core());
}

}  // namespace

Atom ProxyObject::keyOf(const Multiname& name) const {
    const bool isPlain = name.isBinding() && name.containsNamespace(core().publicNamespace);
    if (isPlain) return name.name->atom();
    Multiname qualified = name;
    // Of several namespaces that include the public one, the QName gets just that one. The change
    // is made on a copy.
    if (name.containsNamespace(core().publicNamespace)) qualified.setNamespace(core().publicNamespace);
    return QNameObject::make(toplevel(), qualified)->atom();
}

Atom ProxyObject::keyOf(uint32_t index) const {
    return core().uintToAtom(index);
}

Atom ProxyObject::ask(String* method, Atom first, std::span<const Atom> more) {
    // Room for the receiver, the first argument and the rest: setProperty takes three places and
    // is called with a count of 2, since the receiver is not counted. The size is at least 2, so
    // an empty buffer means that memory ran out.
    const HeapScratch<Atom> argv(gc(), uint32_t(more.size()) + 2);
    if (argv.empty()) core().throwOutOfMemory();
    argv[0] = atom();
    argv[1] = first;
    std::ranges::copy(more, argv.begin() + 2);
    // Not by way of callproperty: a subclass that has broken the binding would come back here for ever.
    const Binding binding = traits()->findBinding({vmOf(this).service<ProxyNames>().ns, method});
    // A missing method ends here too, as a TypeError that names it.
    if (!binding.isMethod()) toplevel().throwTypeError(ErrorId::kNotAFunction, method);
    return vtable->method(binding.index())->coerceEnter(int32_t(argv.size()) - 1, argv.data());
}

Atom ProxyObject::getAtomProperty(Atom name) {
    return ask(vmOf(this).name<"getProperty">(), name);
}

void ProxyObject::setAtomProperty(Atom name, Atom value) {
    // What the script's method returns is dropped.
    ask(vmOf(this).name<"setProperty">(), name, {&value, 1});
}

bool ProxyObject::deleteAtomProperty(Atom name) {
    return OrkCore::boolean(ask(vmOf(this).name<"deleteProperty">(), name));
}

bool ProxyObject::hasAtomProperty(Atom name) {
    return OrkCore::boolean(ask(vmOf(this).name<"hasProperty">(), name));
}

Atom ProxyObject::getDescendants(const Multiname& name) {
    return ask(vmOf(this).name<"getDescendants">(), keyOf(name));
}

Atom ProxyObject::callProperty(const Multiname& name, int32_t argc, Atom* argv) {
    // The receiver at argv[0] is skipped, because ask puts the proxy itself there. With argc 0 the
    // span is empty.
    return ask(vmOf(this).name<"callProperty">(), keyOf(name), {argv + 1, size_t(argc)});
}

int32_t ProxyObject::nextNameIndex(int32_t index, ForInSite) {
    return core().integer(ask(vmOf(this).name<"nextNameIndex">(), core().intToAtom(index)));
}

Atom ProxyObject::nextName(int32_t index) {
    return ask(vmOf(this).name<"nextName">(), core().intToAtom(index));
}

Atom ProxyObject::nextValue(int32_t index) {
    return ask(vmOf(this).name<"nextValue">(), core().intToAtom(index));
}

}  // namespace ork2
