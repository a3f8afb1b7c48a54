#pragma once

#include <algorithm>
#include <cstdint>

#include "vm1/object/ork1_atom.h"
#include "vm1/object/ork1_string.h"

// Attributes of a member. kHiddenTo5 and its like hide it from movies up to that version, kClearedByStore
// from those of version 6 and above.
enum Ork1Attribute : uint16_t {
    kDontEnumerate = 0x0001,
    kDontDelete = 0x0002,
    kReadOnly = 0x0004,
    kForceWrite = 0x0040,  // only as an argument: writes a read-only member; never stored
    kHiddenTo5 = 0x0080,
    kClearedByStore = 0x0100,
    kNoInheritedSetter = 0x0200,  // as an argument: a new member is made without asking prototypes
    kHiddenTo6 = 0x0400,
    kHasHooks = 0x0800,  // accessor or watcher
    kHiddenTo7 = 0x1000,
    kHiddenTo8 = 0x2000,
    kHiddenTo9 = 0x4000,
};

// Those that hide a member from reads by code of a version.
inline uint16_t attributesHiddenFromCode(int32_t version) {
    constexpr uint16_t kTo8 = kHiddenTo8 | kHiddenTo9, kTo7 = kHiddenTo7 | kTo8;
    static constexpr uint16_t kFromVersion5[] = {
        kHiddenTo5 | kHiddenTo6 | kTo7, kClearedByStore | kHiddenTo6 | kTo7, kClearedByStore | kTo7,
        kClearedByStore | kTo8,         kClearedByStore | kHiddenTo9,        kClearedByStore};
    return kFromVersion5[std::clamp(version, 5, 10) - 5];
}

// One member of an object: value, name, attributes. Empty when it has no name.
//
// The name is kept as its key (Ork1String::key()), so elements need no text until somebody asks for it. Lives
// in an object's record array; its address holds until the next member is added.
struct Ork1Property {
    AtomMember1 value;

    uint32_t key() const { return key_; }
    bool isEmpty() const { return !key_; }
    bool isElement() const { return key_ & 1; }
    int32_t elementIndex() const { return int32_t(key_ >> 1); }
    Ork1String* name() const { return isElement() ? elementName() : fromWord<Ork1String>(key_); }
    Ork1Atom nameAtom() const { return isEmpty() ? Ork1Atom::undefined() : Ork1Atom::name(name()); }
    uint16_t attributes() const { return attributes_; }

    void start(uint32_t key, uint16_t attributes, Ork1Atom first) {  // an empty record
        value.start(first);
        key_ = key;
        attributes_ = attributes;
        if (GC::marking()) [[unlikely]]
            GC::markStoredInto(&key_, fromWord(key));
    }
    void renumber(int32_t element) { key_ = Ork1String::elementKey(element); }  // the index must follow
    void moveKey(uint32_t by) { key_ += by; }                                   // likewise
    void setAttributes(uint16_t bits) { attributes_ = bits; }
    [[gnu::always_inline]] void setValue(
        Ork1Atom newValue) {  // a variable that text fields show keeps its name
        const Ork1Atom old = value;
        (old.tag() == Ork1Atom::kNamedValue ? payload<Ork1NamedValue>(old.word())->value : value) =
            newValue.plain();
    }
    void clear() {
        value = Ork1Atom::undefined();
        key_ = attributes_ = 0;
    }

  private:
    Ork1String* elementName() const;

    uint32_t key_ = 0;
    uint16_t attributes_ = 0;
};

// The hash index over an object's records.
//
// Names that differ only in case may stand side by side, because movies of several versions share objects: a
// record enters and leaves under its very name, and only lookups pass over case.
class Ork1PropertyTable final : public GCFinalizable {
  public:
    static constexpr uint32_t kEmpty = 0xFFFFFFFF, kDeleted = 0xFFFFFFFE;

    explicit Ork1PropertyTable(uint32_t capacity);
    ~Ork1PropertyTable() override;
    bool isUsable() const { return slots_; }

    // The slot that holds the record number of the key, or a free one where it belongs.
    uint32_t* probe(const Ork1Property* records, uint32_t key, bool caseSensitive);
    bool insert(const Ork1Property* records, uint32_t recordNumber);  // false: no memory
    void remove(uint32_t* slot);
    void clear();

    // Anew, for the first `count` records.
    bool rebuild(const Ork1Property* records, uint32_t count, uint32_t slotCount);
    bool reindex(const Ork1Property* records, uint32_t count);  // the same, with as many slots as they need
    uint32_t slotCount() const { return slotCount_; }

  private:
    uint32_t* slots_ = nullptr;  // collected
    uint32_t slotCount_ = 0, used_ = 0, deleted_ = 0;
};
