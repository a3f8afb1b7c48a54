// How code names a property: an interned string, in a namespace or in one of a set of namespaces.
//
// Namespaces of names are interned (OrkCore::internNamespace) or private, so they compare by address. Only
// E4X makes others, and compares them by URI and kind.
#pragma once

#include <cstdint>
#include <span>

#include "vm2/core/atom.h"
#include "vm2/core/scriptable_object.h"
#include "vm2/core/since.h"

namespace ork2 {

class OrkCore;

class Namespace final : public ScriptableObject {
  public:
    enum class Kind : uint8_t { kPublic, kProtected, kInternal, kPrivate, kExplicit, kStaticProtected };

    // `prefix` is a string, undefined for none, or null for the private namespaces of a KOB file.
    Namespace(Atom prefix, String* uri, Kind kind);
    ~Namespace() override;

    Atom atom() const override { return Atom::fromNamespace(this); }
    uint64_t size() const override { return 8; }

    Atom prefix() const { return prefix_; }
    String* uri() const { return uri_; }
    Kind kind() const { return kind_; }

    bool isPrivate() const { return prefix().isNull(); }  // equal to nothing but itself
    bool hasPrefix() const;                               // an interned one that is not empty
    bool hasUriAndKindOf(const Namespace& other) const {
        return uri() == other.uri() && kind_ == other.kind_;
    }
    bool equals(const Namespace& other) const;

    // for-in visits "uri" and "prefix".
    int32_t nextNameIndex(int32_t index) const { return index < 2 ? index + 1 : 0; }
    Atom nextName(int32_t index) const;
    Atom nextValue(int32_t index) const;

  private:
    AtomField prefix_;
    Member<String> uri_;
    Kind kind_;
};

// Not changed once it is filled. The namespaces lie behind the record.
class alignas(8) NamespaceSet {
  public:
    static NamespaceSet* make(OrkCore& core, uint32_t count);
    void set(uint32_t index, Namespace* ns);

    std::span<Namespace* const> namespaces() const {
        return {reinterpret_cast<Namespace* const*>(this + 1), count_};
    }
    bool contains(const Namespace* ns) const {
        for (const Namespace* member : namespaces()) {
            if (member == ns) return true;
        }
        return false;
    }
    String* format(OrkCore& core) const;  // "{public,a.b}"

  private:
    uint32_t count_;
};

// A plain value for the stack and the constant pool; it holds no counts.
class Multiname {
  public:
    enum Flag : uint32_t {
        kAttribute = 0x01,
        kQualified = 0x02,
        kRuntimeNamespace = 0x04,  // the namespace comes from the operand stack
        kRuntimeName = 0x08,       // so does the name
        kNamespaceSet = 0x10,
        kParameterized = 0x40,  // a generic type, applied to `typeParameter`
        // Whose code spells it, which tells what it finds (Since): that of libraries and of movies from
        // version 10 on, or of older ones. Without either a native does it for the running code.
        kInNewCode = 0x20,
        kInOldCode = 0x80,
        kWhoseCode = kInNewCode | kInOldCode,
    };
    enum class Format { kFull, kNameOnly, kNamespacesOnly };

    Multiname() = default;
    Multiname(Namespace* ns, String* name, bool qualified = false)
        : flags(qualified ? uint32_t{kQualified} : 0), name(name), ns_(ns) {}
    explicit Multiname(const NamespaceSet* set) : flags(kNamespaceSet), set_(set) {}

    bool isAttribute() const { return flags & kAttribute; }
    bool isQualified() const { return flags & kQualified; }
    bool hasRuntimeNamespace() const { return flags & kRuntimeNamespace; }
    bool hasRuntimeName() const { return flags & kRuntimeName; }
    bool isRuntime() const { return flags & (kRuntimeNamespace | kRuntimeName); }
    bool hasNamespaceSet() const { return flags & kNamespaceSet; }
    bool isParameterized() const { return flags & kParameterized; }
    bool isAnyName() const { return !name && !hasRuntimeName(); }
    bool isAnyNamespace() const { return !(flags & (kRuntimeNamespace | kNamespaceSet)) && !ns_; }
    // Can it name a member of a type: complete, and neither attribute nor wildcard?
    bool isBinding() const {
        return !(flags & (kAttribute | kRuntimeNamespace | kRuntimeName)) && name && ns_;
    }

    // Those of the set, or the single one; none for "any namespace".
    std::span<Namespace* const> namespaces() const {
        if (!ns_) return {};
        return hasNamespaceSet() ? set_->namespaces() : std::span(&ns_, 1);
    }
    Namespace* getNamespace(uint32_t index = 0) const {  // null beyond a set's end
        if (!hasNamespaceSet()) return ns_;
        return index < namespaces().size() ? namespaces()[index] : nullptr;
    }
    const NamespaceSet* namespaceSet() const { return hasNamespaceSet() ? set_ : nullptr; }
    bool containsNamespace(const Namespace* ns) const {
        return hasNamespaceSet() ? set_ && set_->contains(ns) : ns_ == ns;
    }
    bool canMean(Since since) const {
        return since == Since::kAlways || flags & kInNewCode || (!(flags & kInOldCode) && isInNewCode());
    }
    // The same name in one namespace, spelled by the same code.
    Multiname in(Namespace* ns) const {
        Multiname one(ns, name);
        one.flags = flags & kWhoseCode;
        return one;
    }

    // Each also drops the flags that it contradicts. Null is the wildcard.
    void setName(String* interned) {
        name = interned;
        flags &= ~kRuntimeName;
    }
    void setNamespace(Namespace* ns) {
        ns_ = ns;
        flags &= ~(kRuntimeNamespace | kNamespaceSet);
    }
    void setNamespaceSet(const NamespaceSet* set) {
        set_ = set;
        flags = (flags & ~kRuntimeNamespace) | kNamespaceSet;
    }
    void setFlag(Flag flag, bool on = true) { flags = on ? flags | flag : flags & ~flag; }

    // E4X: does this name, perhaps a wildcard, select a node named `other` (null: a node without name)?
    bool matches(const Multiname* other) const;

    String* format(OrkCore& core, Format format = Format::kFull) const;
    // "uri::text", or the text alone in the public namespace and, with `hideNonPublic`, in those of other
    // kinds.
    static String* formatQName(OrkCore& core, const Namespace* ns, String* text, bool attribute = false,
                               bool hideNonPublic = true);

    uint32_t flags = 0;
    uint32_t typeParameter = 0;  // index of a multiname in the same pool
    String* name = nullptr;      // interned

  private:
    bool isInNewCode() const;  // the running code

    union {
        Namespace* ns_ = nullptr;
        const NamespaceSet* set_;
    };
};

}  // namespace ork2
