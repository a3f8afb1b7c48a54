/*
 * Builds a KOB file in memory, out of pieces that are encoded as soon as they are added. The pool
 * keeps constants as encoded entries and finds an equal one again by its bytes; methods, bodies,
 * classes and scripts go into byte sections with running counts and refer to constants and to one
 * another by index. Whatever an entry names must therefore be added first, to have an index.
 * Encoding an entry may still add strings to the pool, which is why nothing is joined before
 * bytes() writes version, pool and sections in their fixed order.
 */
#include "odc/kob/kob_file.h"

namespace odc {
namespace {

Writer fields(std::initializer_list<uint32_t> values) {
    Writer out;
    for (uint32_t value : values) out.u30(value);
    return out;
}

uint32_t either(bool isAttribute, ConstantKind attribute, ConstantKind plain) {
    return uint32_t(isAttribute ? attribute : plain);
}

void writeList(const std::vector<uint32_t>& values, Writer* out) {
    out->u30(uint32_t(values.size()));
    for (uint32_t value : values) out->u30(value);
}

void writeTraits(const Traits& traits, Writer* out) {
    out->u30(uint32_t(traits.size()));
    for (const Trait& trait : traits) {
        out->u30(trait.name);
        // The kind shares its byte with the flags. The metadata flag must agree with the list
        // written at the end of the trait, as nothing else tells whether that list is there.
        out->u8(uint8_t(trait.kind) | (trait.isFinal ? ork2::kTraitFinal : 0) |
                (trait.isOverride ? ork2::kTraitOverride : 0) |
                (trait.metadata.empty() ? 0 : ork2::kTraitHasMetadata));
        out->u30(0);  // the machine numbers slots and methods
        out->u30(trait.target);
        if (trait.kind == TraitKind::kSlot || trait.kind == TraitKind::kConst) {
            out->u30(trait.value.index);
            // Index 0 stands for the start value of the type, and then no kind follows. The
            // defaults in addMethod() differ: they carry their kind in any case.
            if (trait.value.index != 0) out->u8(uint8_t(trait.value.kind));
        }
        if (!trait.metadata.empty()) writeList(trait.metadata, out);
    }
}

}  // namespace

// The count starts at 1, so the first entry gets index 1 and the count stays one above the number
// of entries.
uint32_t Pool::List::append(const Writer& entry) {
    entries.append(entry.bytes);
    return count++;
}

// Looking up a new key puts a 0 in the map, and as 0 is no index that append() gives out, it marks
// the entry as new. The reference stays valid during append(), which does not touch the map.
uint32_t Pool::List::intern(const Writer& entry) {
    uint32_t& index = indexes[entry.bytes];
    if (index == 0) index = append(entry);
    return index;
}

uint32_t Pool::integer(int32_t value) {
    return ints_.intern(fields({uint32_t(value)}));
}

uint32_t Pool::unsignedInteger(uint32_t value) {
    return uints_.intern(fields({value}));
}

// Equality is that of the encoded bytes, not of the values: 0 and -0 get separate entries, while a
// NaN with the same bits is found again.
uint32_t Pool::number(double value) {
    Writer entry;
    entry.f64(value);
    return doubles_.intern(entry);
}

// The length counts bytes, not characters.
uint32_t Pool::string(std::string_view text) {
    Writer entry = fields({uint32_t(text.size())});
    entry.append(Bytes(text.begin(), text.end()));
    return strings_.intern(entry);
}

// The kind is part of the key, so the same uri as a package and as a plain namespace makes two
// entries that share one string.
uint32_t Pool::nameSpace(ConstantKind kind, std::string_view uri) {
    return namespaces_.intern(fields({uint32_t(kind), string(uri)}));
}

// Goes past the map on purpose: with intern() two private namespaces of the same uri would become
// one, and their members would be visible to each other.
uint32_t Pool::newPrivateNamespace(std::string_view uri) {
    return namespaces_.append(fields({uint32_t(ConstantKind::kPrivateNamespace), string(uri)}));
}

uint32_t Pool::qname(uint32_t ns, std::string_view name, bool isAttribute) {
    const uint32_t kind = either(isAttribute, ConstantKind::kQNameAttribute, ConstantKind::kQName);
    return multinames_.intern(fields({kind, ns, nameIndex(name)}));
}

// The set is a constant of its own, compared in its order: {1, 2} and {2, 1} are two sets. The
// late form holds no name, just kind and set.
uint32_t Pool::multiname(const Namespaces& set, Name name, bool isAttribute) {
    using enum ConstantKind;
    Writer entry;
    writeList(set, &entry);
    const uint32_t index = sets_.intern(entry);
    return multinames_.intern(
        name ? fields({either(isAttribute, kMultinameAttribute, kMultiname), nameIndex(*name), index})
             : fields({either(isAttribute, kMultinameLateAttribute, kMultinameLate), index}));
}

uint32_t Pool::runtimeQName(Name name, bool isAttribute) {
    using enum ConstantKind;
    return multinames_.intern(
        name ? fields({either(isAttribute, kRuntimeQNameAttribute, kRuntimeQName), nameIndex(*name)})
             : fields({either(isAttribute, kRuntimeQNameLateAttribute, kRuntimeQNameLate)}));
}

// The 1 is the number of type parameters that follow.
uint32_t Pool::typeName(uint32_t generic, uint32_t parameter) {
    return multinames_.intern(fields({uint32_t(ConstantKind::kTypeName), generic, 1, parameter}));
}

// The count goes out as it is kept, one above the number of entries: three strings are written as
// 4, an empty list as 1.
void Pool::write(Writer* out) const {
    for (const List* list : {&ints_, &uints_, &doubles_, &strings_, &namespaces_, &sets_, &multinames_}) {
        out->u30(list->count);
        out->append(list->entries.bytes);
    }
}

uint32_t KobFile::addMethod(const Signature& signature) {
    methods_.u30(uint32_t(signature.parameters.size()));
    methods_.u30(signature.result);
    for (uint32_t type : signature.parameters) methods_.u30(type);
    methods_.u30(signature.name.empty() ? 0 : pool.string(signature.name));
    // Whether there are defaults is read from the list itself, so callers need not set that flag.
    methods_.u8(signature.flags | (signature.defaults.empty() ? 0 : Signature::kDefaults));
    if (!signature.defaults.empty()) methods_.u30(uint32_t(signature.defaults.size()));
    for (const StoredValue& value : signature.defaults) {
        methods_.u30(value.index);
        methods_.u8(uint8_t(value.kind));
    }
    // Methods count from 0, unlike constants, so here 0 is a real index.
    return methods_.count++;
}

void KobFile::addBody(uint32_t method, const Body& body) {
    bodies_.count++;
    // A body names its method by index, so bodies may come in another order than methods.
    bodies_.append(
        fields({method, body.maxStack, body.registers, 0, body.maxScopes, uint32_t(body.code.size())}).bytes);
    bodies_.append(body.code);
    bodies_.u30(uint32_t(body.handlers.size()));
    for (const Handler& h : body.handlers)
        bodies_.append(fields({h.from, h.to, h.target, h.type, h.variable}).bytes);
    writeTraits(body.activation, &bodies_);
}

uint32_t KobFile::addMetadata(const Metadata& metadata) {
    metadata_.u30(pool.string(metadata.name));
    metadata_.u30(uint32_t(metadata.items.size()));
    for (const auto& [key, value] : metadata.items) {
        metadata_.u30(key.empty() ? 0 : pool.string(key));
        metadata_.u30(pool.string(value));
    }
    return metadata_.count++;
}

// A class is written in two halves. The instance half and the static half are matched by position
// alone, so both must be appended in the same call.
void KobFile::addClass(const ClassEntry& entry) {
    instances_.count++;
    instances_.u30(entry.name);
    instances_.u30(entry.base);
    instances_.u8(entry.flags);
    // The field exists only under this flag; without it the namespace in the entry is ignored.
    if (entry.flags & ork2::kClassHasProtectedNs) instances_.u30(entry.protectedNamespace);
    writeList(entry.interfaces, &instances_);
    instances_.u30(entry.constructor);
    writeTraits(entry.instanceTraits, &instances_);
    classes_.u30(entry.initializer);
    writeTraits(entry.staticTraits, &classes_);
}

void KobFile::addScript(uint32_t initializer, const Traits& traits) {
    scripts_.count++;
    scripts_.u30(initializer);
    writeTraits(traits, &scripts_);
}

Bytes KobFile::bytes() const {
    Writer out;
    out.u16(ork2::kKobMinorVersion);
    out.u16(ork2::kKobMajorVersion);
    pool.write(&out);
    for (const Section* section : {&methods_, &metadata_, &instances_, &scripts_, &bodies_}) {
        out.u30(section->count);
        out.append(section->bytes);
        // The static halves have no count of their own: there are as many as instances, and they
        // must follow directly.
        if (section == &instances_) out.append(classes_.bytes);
    }
    // A member of a local is not moved by itself on return; without the move the whole file would
    // be copied.
    return std::move(out.bytes);
}

}  // namespace odc
