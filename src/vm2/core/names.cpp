/*
 * Compares names, hands the parts of a namespace to for-in, and turns names into text. A namespace
 * is judged by address or by URI and kind, and a Multiname builds on that when it is matched
 * against the name of a node. The text methods share one helper that joins namespaces with commas
 * and another that puts a single URI before a name. A NamespaceSet is made with its size fixed and
 * then filled slot by slot before it is read.
 */
#include "vm2/core/names.h"

#include <algorithm>

#include "vm2/core/core.h"

namespace ork2 {
namespace {

enum NamespaceProperty { kUri = 1, kPrefix = 2 };

void appendNamespaces(StringBuilder& text, const OrkCore& core, std::span<Namespace* const> namespaces) {
    const char* separator = "";
    for (const Namespace* ns : namespaces) {
        text.append(separator).append(ns == core.publicNamespace ? u"public" : ns->uri()->view());
        separator = ",";
    }
}

}  // namespace

Namespace::Namespace(Atom prefix, String* uri, Kind kind)
    : ScriptableObject(Atom::kNamespace), prefix_(prefix), uri_(uri), kind_(kind) {}

Namespace::~Namespace() = default;

bool Namespace::hasPrefix() const {
    return prefix().isString() && prefix().string()->isInterned() && !prefix().string()->empty();
}

bool Namespace::equals(const Namespace& other) const {
    // A private namespace equals only itself, even if another has the same URI and kind. The rest
    // compare URIs by the address of the String, so equal text in two String objects does not
    // count as equal.
    return isPrivate() || other.isPrivate() ? this == &other : hasUriAndKindOf(other);
}

Atom Namespace::nextName(int32_t index) const {
    const ConstantStrings& names = gc()->core->names;
    return Atom::fromString(index == kUri ? names.uri : index == kPrefix ? names.prefix : nullptr);
}

Atom Namespace::nextValue(int32_t index) const {
    return index == kUri ? uri()->atom() : index == kPrefix ? prefix() : Atom::undefined();
}

NamespaceSet* NamespaceSet::make(OrkCore& core, uint32_t count) {
    // One block holds the record and, right behind it, `count` pointers. The count is widened
    // first, so that the product cannot wrap around at 32 bits.
    auto* set =
        new (core.allocRecord(sizeof(NamespaceSet) + uint64_t{count} * sizeof(Namespace*))) NamespaceSet;
    set->count_ = count;
    return set;
}

void NamespaceSet::set(uint32_t index, Namespace* ns) {
    GC::writeBarrierRC(reinterpret_cast<Namespace**>(this + 1) + index, ns);
}

String* NamespaceSet::format(OrkCore& core) const {
    StringBuilder text(core.gc);
    appendNamespaces(text.append("{"), core, namespaces());
    return text.append("}").finish();
}

bool Multiname::matches(const Multiname* other) const {
    if (other && isAttribute() != other->isAttribute()) return false;
    // An unqualified * takes even a node without a name. A qualified one, such as a.b::*, needs a
    // named node and goes on to the namespaces.
    if (isAnyName() && !isQualified()) return true;
    if (!other || (!isAnyName() && name != other->name)) return false;
    if (isAnyNamespace()) return true;

    const Namespace* wanted = other->getNamespace();
    return wanted &&
           std::ranges::any_of(namespaces(), [&](auto* ns) { return ns->hasUriAndKindOf(*wanted); });
}

bool Multiname::isInNewCode() const {
    return name->gc()->core->runsVersion10();
}

String* Multiname::format(OrkCore& core, Format format) const {
    const Text localName = hasRuntimeName() ? u"[]" : name ? name->view() : u"*";
    StringBuilder text(core.gc);
    if (isAttribute()) text.append("@");

    if (hasRuntimeNamespace()) {
        text.append("[]::");
    } else if (isAnyNamespace()) {
        text.append("*::");
    } else if (isQualified() && namespaces().size() == 1) {
        // The @ is already in the text, so it lands behind the URI, as in a.b::@x.
        return formatQName(core, getNamespace(), text.append(localName).finish(), false, false);
    } else if (format == Format::kNamespacesOnly) {
        appendNamespaces(text, core, namespaces());
        return text.finish();
    } else if (format == Format::kFull) {
        appendNamespaces(text.append("{"), core, namespaces());
        text.append("}::");
    }
    return text.append(localName).finish();
}

String* Multiname::formatQName(OrkCore& core, const Namespace* ns, String* text, bool attribute,
                               bool hideNonPublic) {
    if (!ns || ns == core.publicNamespace || (hideNonPublic && ns->kind() != Namespace::Kind::kPublic))
        return text;
    return core.concatStrings({attribute ? "@" : "", ns->uri(), "::", text});
}

}  // namespace ork2
