// KobParser: the seven lists of constants.
#include "memory/counting_record.h"
#include "vm2/kob/sections.h"

namespace ork2 {
namespace {

// As the listing calls them, by ConstantKind.
constexpr const char* kKindNames[] = {"const-0",
                                      "utf8",
                                      "const-2",
                                      "int",
                                      "uint",
                                      "private",
                                      "double",
                                      "qname",
                                      "namespace",
                                      "multiname",
                                      "false",
                                      "true",
                                      "null",
                                      "@qname",
                                      "@multiname",
                                      "rtqname",
                                      "@rtqname",
                                      "rtqnamelate",
                                      "@rtqnamelate",
                                      "",
                                      "",
                                      "namespaceset",
                                      "namespace",
                                      "internal",
                                      "protected",
                                      "explicit",
                                      "staticprotected",
                                      "multinamelate",
                                      "@multinamelate",
                                      "typename"};

// The flags of a multiname also tell its fields: namespace, name and set, in this order, unless they come at
// run time. 0 for a kind that is no plain multiname.
constexpr uint32_t flagsOf(ConstantKind kind) {
    using enum Multiname::Flag;
    // For example, kRuntimeQName has a namespace that comes at run time, so only its name is in
    // the file. kMultinameLate has only its set there.
    switch (kind) {
        case ConstantKind::kQName:
            return kQualified;
        case ConstantKind::kQNameAttribute:
            return kQualified | kAttribute;
        case ConstantKind::kRuntimeQName:
            return kQualified | kRuntimeNamespace;
        case ConstantKind::kRuntimeQNameAttribute:
            return kQualified | kRuntimeNamespace | kAttribute;
        case ConstantKind::kRuntimeQNameLate:
            return kQualified | kRuntimeNamespace | kRuntimeName;
        case ConstantKind::kRuntimeQNameLateAttribute:
            return kQualified | kRuntimeNamespace | kRuntimeName | kAttribute;
        case ConstantKind::kMultiname:
            return kNamespaceSet;
        case ConstantKind::kMultinameAttribute:
            return kNamespaceSet | kAttribute;
        case ConstantKind::kMultinameLate:
            return kNamespaceSet | kRuntimeName;
        case ConstantKind::kMultinameLateAttribute:
            return kNamespaceSet | kRuntimeName | kAttribute;
        // The 0 makes parseMultiname refuse the entry. A type name would end here too, but it is
        // handled before this is asked.
        default:
            return 0;
    }
}

// The two overloads let parseConstants fill plain vectors and lists of collected objects alike.
template <class T>
void append(std::vector<T>& list, T value) {
    list.push_back(value);
}

template <class T>
void append(CollectedList<Member<T>>& list, T* value) {
    list.add(value);
}

}  // namespace

// The count includes the unused entry 0.
template <class List, class Read>
void KobParser::parseConstants(Section section, List& list, Read read) {
    // Entries are numbered from 1, so a count of 3 is followed by two items, 1 and 2. A count of 0
    // leaves the list empty.
    measure(section, [&] {
        const uint32_t count = beginSection(nullptr);
        reserve(list, count);
        // Entry 0 is the zero value of whatever read returns: 0, 0.0 or null. It keeps file
        // indices equal to list indices. Inside decltype the call is never run, so it takes
        // nothing from the input.
        if (count) append(list, decltype(read(0)){});
        for (uint32_t i = 1; i < count; ++i) {
            beginItem();
            append(list, read(i));
        }
    });
}

// The order is that of the file and also one of dependence: namespaces need the strings, sets need
// the namespaces, and multinames need all three.
void KobParser::parseCpool() {
    parseConstants(Section::kInts, pool_.ints, [&](uint32_t index) {
        const int32_t value = in_.s32();
        if (pool_.verbose) listConstant("int", index, ConstantKind::kInt).format("%d\n", value);
        return value;
    });
    parseConstants(Section::kUints, pool_.uints, [&](uint32_t index) {
        const uint32_t value = in_.u32();
        // Listed as a double, which holds every uint32_t exactly, so that 4294967295 does not show
        // as a negative number.
        if (pool_.verbose) listConstant("uint", index, ConstantKind::kUint).format("%f\n", double(value));
        return value;
    });
    parseConstants(Section::kDoubles, pool_.doubles, [&](uint32_t index) {
        const double value = in_.d64();
        if (pool_.verbose) listConstant("double", index, ConstantKind::kDouble).format("%f\n", value);
        return isNaN(value) ? makeNaN() : value;  // the interpreter keeps tags in the bits of NaNs
    });
    parseConstants(Section::kStrings, pool_.strings, [&](uint32_t index) {
        // The length counts bytes of UTF-8, not characters.
        const auto utf8 = in_.take(in_.u30());
        String* value = core_.internStringUTF8({reinterpret_cast<const char*>(utf8.data()), utf8.size()});
        if (pool_.verbose) listConstant("string", index, ConstantKind::kUtf8).format("%a\n", value->atom());
        return value;
    });
    if (!pool_.strings.empty()) counting_record::note(pool_.strings.begin());
    parseConstants(Section::kNamespaces, pool_.namespaces,
                   [&](uint32_t index) { return parseNamespace(index); });
    parseConstants(Section::kNamespaceSets, pool_.namespaceSets,
                   [&](uint32_t index) { return parseNamespaceSet(index); });
    measure(Section::kMultinames, [&] { parseMultinames(); });
}

// A private namespace is a new object for each entry, so two of them with the same URI stay
// different. The other kinds are interned, so equal entries share one object. A missing URI
// becomes the empty string for a private namespace and the name undefined for the others.
Namespace* KobParser::parseNamespace(uint32_t index) {
    const auto constantKind = ConstantKind(in_.u8());
    const std::optional<Namespace::Kind> kind = namespaceKindOf(constantKind);
    if (!kind) in_.fail(ErrorId::kPoolEntryWrongType, index);
    String* uri = readString();
    Namespace* ns =
        kind == Namespace::Kind::kPrivate
            ? gcNew<Namespace>(core_.gc, 0, Atom::nullString(), uri ? uri : core_.names.empty, *kind)
            : core_.internNamespace(core_.newNamespace(uri ? uri : core_.names.undefined, *kind));
    if (pool_.verbose) listConstant("ns", index, constantKind).format("%a\n", ns->atom());
    return ns;
}

NamespaceSet* KobParser::parseNamespaceSet(uint32_t index) {
    const uint32_t count = in_.count();
    NamespaceSet* set = NamespaceSet::make(core_, count);
    for (uint32_t i = 0; i < count; ++i) {
        Namespace* ns = readNamespace();
        // Index 0 reads as null, which can't be a member of a set.
        if (!ns) in_.fail(ErrorId::kIllegalNamespace);
        set->set(i, ns);
    }
    if (pool_.verbose)
        listConstant("ns_set", index, ConstantKind::kNamespaceSet).format("%S\n", set->format(core_));
    return set;
}

// A type name may come before the generic name that it applies, so the list is read twice.
void KobParser::parseMultinames() {
    // The list gets its full size first, so that a type name can refer to a later entry. If entry
    // 2 applies entry 5, the first pass copies a blank name into 2, and the second copies the one
    // that 5 has got meanwhile.
    const uint32_t count = beginSection(nullptr);
    pool_.multinames.resize(count);
    for (const bool isLastPass : {false, true}) {
        // Back to the first item, just after the count, which is not read again.
        in_.seek(sectionStart_);
        for (uint32_t i = 1; i < count; ++i) {
            beginItem();
            const ConstantKind kind = parseMultiname(i);
            // In the first pass a type name may still be blank, and listing both passes would show
            // each entry twice.
            if (pool_.verbose && isLastPass)
                listConstant("mn", i, kind).writeMultiname(&pool_.multinames[i]).write("\n");
        }
    }
}

// Fills one entry and returns its kind for the listing. It runs twice for each index, so it builds
// the name afresh and overwrites the entry as a whole.
ConstantKind KobParser::parseMultiname(uint32_t index) {
    const auto kind = ConstantKind(in_.u8());
    Multiname name;
    if (kind == ConstantKind::kTypeName) {
        const uint32_t generic = checkNonZeroIndex(in_.u30(), pool_.multinames.size());
        name = pool_.multinames[generic];
        // A type name can't be applied again. An entry that names itself passes the first time,
        // when it is still blank, and is refused in the second pass, when it carries the flag.
        if (name.isParameterized()) in_.fail(ErrorId::kPoolEntryWrongType, generic);
        // Exactly one type parameter is accepted.
        if (in_.u30() != 1) in_.fail(ErrorId::kCorruptKob);
        name.setFlag(Multiname::kParameterized);
        // Kept as an index and not looked up here, so it may point to a later entry.
        name.typeParameter = in_.u30();
    } else {
        name.flags = flagsOf(kind);
        if (!name.flags) in_.fail(ErrorId::kPoolEntryWrongType, index);
        // A part that comes at run time has no field in the file. Reading one for it would take
        // bytes of the next entry.
        if (name.isQualified() && !name.hasRuntimeNamespace()) name.setNamespace(readNamespace());
        if (!name.hasRuntimeName()) name.setName(readString());
        if (name.hasNamespaceSet()) {
            name.setNamespaceSet(
                pool_.namespaceSets[checkNonZeroIndex(in_.u30(), pool_.namespaceSets.size())]);
        }
    }
    // What a library looks up by a name from elsewhere is its caller's matter.
    if (!pool_.isBuiltin || !name.hasRuntimeName()) name.setFlag(pool_.whoseCode());
    pool_.multinames[index] = name;
    return kind;
}

// Writes the start of the line and returns the writer, to which the caller adds the value. The
// kind indexes the table of names unchecked, so callers must have refused unknown kinds before.
PrintWriter& KobParser::listConstant(const char* list, uint32_t index, ConstantKind kind) {
    return out_.format("    %d:cpool_%s[%d]=%s ", itemOffset_, list, index, kKindNames[size_t(kind)]);
}

}  // namespace ork2
