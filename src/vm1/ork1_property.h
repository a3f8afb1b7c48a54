#pragma once

#include <cstdint>

#include "vm1/ork1_atom.h"

// Attributes of a member. From kBelow6 on they hide it from movies of some versions.
enum Ork1Attribute : uint16_t {
    kDontEnumerate = 0x0001,
    kDontDelete = 0x0002,
    kReadOnly = 0x0004,
    kForceWrite = 0x0040,  // only as an argument: writes a read-only member; never stored
    kHiddenTo5 = 0x0080,   // from movies up to version 5
    kClearedByStore = 0x0100,
    kNoInheritedSetter = 0x0200,  // as an argument: a new member is made without asking prototypes
    kHiddenTo6 = 0x0400,
    kHasHooks = 0x0800,  // accessor or watcher
    kHiddenFrom7 = 0x1000,
    kHiddenFrom8 = 0x2000,
    kHiddenFrom9 = 0x4000,
};

// One member of an object: value, name, attributes. Empty when it has no name.
//
// Lives in an object's record array; its address holds until the next member is added.
struct Ork1Property {
    AtomMember1 value;
    uint32_t watch = 0;  // of the debugger

    // It has that name, and no attribute that reading or storing its value must look at.
    bool isPlain(const Ork1String* name) const { return (nameWord & ~3u) == toWord(name); }
    bool isEmpty() const { return (nameWord & ~3u) == 0; }
    Ork1String* name() const {
        return nameWord & kBoxed ? box()->name.get() : fromWord<Ork1String>(nameWord & ~7u);
    }
    Ork1Atom nameAtom() const { return isEmpty() ? Ork1Atom::undefined() : Ork1Atom::name(name()); }
    uint16_t attributes() const { return (nameWord & 3) | (nameWord & kBoxed ? box()->attributes : 0); }

    void setName(Ork1String* name);  // of an empty record
    void setAttributes(uint16_t bits);
    void setValue(Ork1Atom value);  // a variable that text fields show keeps its name
    void clear();                   // empties the record
    void moveTo(Ork1Property* to);  // an empty record, of the same or of a new array

  private:
    // Where attributes above 3 are kept.
    struct Box {
        Member<Ork1String> name;
        uint16_t attributes = 0;
    };
    static constexpr uint32_t kBoxed = 4;
    Box* box() const { return fromWord<Box>(nameWord & ~7u); }

    uint32_t nameWord = 0;  // address of the name, or of the box, with two attributes in the low bits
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

    // The slot that holds the record number of the name, or a free one where it belongs.
    uint32_t* probe(const Ork1Property* records, Ork1String* name, bool caseSensitive);
    bool insert(const Ork1Property* records, uint32_t recordNumber);  // false: no memory
    void remove(uint32_t* slot);

    // Anew, for the first `count` records.
    bool rebuild(const Ork1Property* records, uint32_t count, uint32_t slotCount);
    uint32_t slotCount() const { return slotCount_; }

  private:
    uint32_t* slots_ = nullptr;  // collected
    uint32_t slotCount_ = 0, used_ = 0, deleted_ = 0;
};
