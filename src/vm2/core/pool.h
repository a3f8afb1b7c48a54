// Everything that one KOB file defines. The parser (kob/parser.h) fills it; afterwards the lists do not
// change.
//
// The pool owns a copy of the file's bytes, and positions are offsets in it. Entry 0 of each list of
// constants is unused, and a list's size is the bound for its indexes: whoever takes an index from code tests
// it.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "memory/collected_list.h"
#include "vm2/core/method.h"
#include "vm2/core/names.h"
#include "vm2/kob/format.h"
#include "vm2/kob/reader.h"

class CodeMemory;

namespace ork2 {

class Domain;

constexpr std::optional<Namespace::Kind> namespaceKindOf(ConstantKind kind) {
    switch (kind) {
        case ConstantKind::kNamespace:
        case ConstantKind::kPackageNamespace:
            return Namespace::Kind::kPublic;
        case ConstantKind::kProtectedNamespace:
            return Namespace::Kind::kProtected;
        case ConstantKind::kInternalNamespace:
            return Namespace::Kind::kInternal;
        case ConstantKind::kPrivateNamespace:
            return Namespace::Kind::kPrivate;
        case ConstantKind::kExplicitNamespace:
            return Namespace::Kind::kExplicit;
        case ConstantKind::kStaticProtectedNamespace:
            return Namespace::Kind::kStaticProtected;
        default:
            return std::nullopt;
    }
}

// A member of a type as the parser has read it, until the type is linked.
struct TraitEntry {
    bool isSlot() const {
        return kind == TraitKind::kSlot || kind == TraitKind::kConst || kind == TraitKind::kClass;
    }
    bool isPartOf(Binding binding) const {  // of a method, getter or setter
        return kind == TraitKind::kMethod   ? binding.isMethod()
               : kind == TraitKind::kGetter ? binding.hasGetter()
                                            : binding.hasSetter();
    }

    TraitKind kind;
    bool overrides;
    ConstantKind valueKind;
    Since since;
    uint32_t name;         // multiname
    uint32_t place;        // slot or dispatch id
    uint32_t subject;      // by kind: the multiname of the slot's type, the class, or the method
    uint32_t value;        // the slot's start value, 0 for none
    uint32_t metadataPos;  // 0 for none
};

// A default value as a file names it.
struct ConstantRef {
    uint32_t index;  // 0: the type's own default
    ConstantKind kind;
};

class ConstantPool final : public GCFinalizable {
  public:
    enum class Void { kRefused, kAllowed };

    ConstantPool(OrkCore& core, Domain* domain, std::span<const uint8_t> kob, CodeOf of);
    ~ConstantPool() override;

    const Multiname& multiname(uint32_t index) const { return multinames[index]; }  // stays where it is
    // What the names in its code find.
    Multiname::Flag whoseCode() const {
        return of_ == CodeOf::kOldMovie ? Multiname::kInOldCode : Multiname::kInNewCode;
    }
    Multiname spell(Namespace* ns, String* name) const {  // as its definitions do it
        Multiname own(ns, name, true);
        own.setFlag(of_ == CodeOf::kOldPart ? Multiname::kInOldCode : whoseCode());
        return own;
    }

    // The start value of a slot or an optional parameter; VerifyError 1102 when it does not fit the type.
    Atom getDefaultValue(ConstantRef constant, Traits* type, Toplevel* toplevel) const;

    // --- Types by name: those of the domain and its bases first, then this file's

    // Null for index 0, the any type. VerifyError 1014 when there is no such class.
    Traits* getTraitsOrThrow(uint32_t multinameIndex, Toplevel* toplevel, Void voidType = Void::kRefused);
    Traits* getNamedTraits(const Multiname& name, Toplevel* toplevel) const;  // or null; may throw 1008
    Traits* getTraits(const Multiname& name) const;                           // of one namespace
    // Null for any other factory than Vector.
    Traits* resolveParameterizedType(Traits* factory, Traits* parameter);

    Found<MethodInfo> getNamedScript(const Multiname& name) const;  // the initializer of the defining script

    // Are the type's slots where this file's compiler thought? Only if it saw every type that has some.
    bool canUseSlotIds(const Traits* type) const;
    // The binding that a method, getter or setter of `type` inherits; VerifyError 1053 when it may not.
    Binding checkOverride(Traits* type, const TraitEntry& entry, Toplevel* toplevel) const;

    // --- For OrkCore::verifyEagerly

    void queueMethod(MethodInfo* method);
    void queueTraitsMethods(const Traits* type);
    void runPendingVerification(Toplevel* toplevel);

    OrkCore* const core;
    const std::vector<uint8_t> bytes;
    Member<Domain> domain;
    const bool isBuiltin;  // one of the program's own libraries
    bool verbose = false;

    std::vector<int32_t> ints;
    std::vector<uint32_t> uints;
    std::vector<double> doubles;            // every NaN is the canonical one
    CollectedList<Member<String>> strings;  // interned
    CollectedList<Member<Namespace>> namespaces;
    CollectedList<Member<NamespaceSet>> namespaceSets;
    std::vector<Multiname> multinames;  // they point into the three lists above

    CollectedList<Member<MethodInfo>> methods;
    std::vector<uint32_t> metadata;                // positions of: name, count, pairs of key and value
    CollectedList<Member<Traits>> instanceTraits;  // by class index
    CollectedList<Member<MethodInfo>> classInits;  // by class index; the declaring type is the class object's
    CollectedList<Member<MethodInfo>> scripts;     // their initializers
    std::vector<TraitEntry> traitEntries;

    DefinitionTable<Traits> namedTraits;
    DefinitionTable<MethodInfo> privateScripts;
    std::unique_ptr<CodeMemory> codeMemory;  // of its compiled methods
    // By a type and one of its slots: the function that code was seen to store there. Only ever a guess.
    std::map<std::pair<const Traits*, uint32_t>, MethodInfo*> likelyFunctions;
    std::vector<MethodInfo*> boundScripts;  // by multiname: where the verifier has found it, or null

  private:
    Traits* resolveTypeName(uint32_t multinameIndex, Toplevel* toplevel, Void voidType, int depth);
    Atom getConstant(ConstantRef constant, Traits* type, Toplevel* toplevel) const;

    const CodeOf of_;
    CollectedList<Member<MethodInfo>> pendingVerification_;
};

}  // namespace ork2
