// How the dynamic properties of plain objects lie.
//
// Objects that have got the same names in the same order share a Shape. It knows the names, and an object
// only keeps its values, each in its place. So code that remembers a Shape finds a property by comparing one
// word.
//
// Names that stand in code make Shapes, and the first texts that scripts use as keys. An object that gets
// others, or many, has a Hashtable instead, and so has one that no Shape is made for any more
// (ScriptObject::getTable). An object with names and indexes mostly has both: a Shape for the names, and the
// Hashtable for its indexes.
#pragma once

#include <optional>

#include "vm2/core/value_field.h"

namespace ork2 {

class Traits;

class Shape {
  public:
    static constexpr uint32_t kMaxPlaces = 128;
    static constexpr uint32_t kUsualRoom = 4;  // in objects of which nothing is known yet

    // Of an object without dynamic properties that has room for so many in itself.
    static Shape* first(Traits& type, uint32_t inside);

    // What adding or removing a property makes of an object. The places of all others stay, and so does the
    // row. Null when there are too many: places of one object, or kinds of objects that go on from this.
    Shape* with(Atom name, bool isHidden = false);
    Shape* withKey(Atom name);  // one that a script has made up
    Shape* without(uint32_t place);
    Shape* showing(uint32_t place, bool inForIn);
    // The same names in an object that has its Hashtable too. That takes the room of the last place inside.
    // Null if there is none, or a name was removed.
    Shape* besideTable();

    std::optional<uint32_t> find(Atom name) const {
        if (!(names_ & bitOf(name))) return std::nullopt;
        if (count > kFew) return findAmongMany(name);
        for (uint32_t i = 0; i < count; ++i) {
            if ((keys()[i] & ~kHidden) == name.w) return i;
        }
        return std::nullopt;
    }
    Atom nameAt(uint32_t place) const { return {keys()[place] & ~kHidden}; }  // null where one was removed
    bool isHidden(uint32_t place) const { return keys()[place] & kHidden; }   // from for-in
    // for-in: 0 both starts and ends. Else the index has the number of places that there were at the start,
    // as those that come meanwhile are not shown, above the next place.
    int32_t nextIndex(int32_t index) const;
    static uint32_t placeOf(int32_t index) { return (static_cast<uint32_t>(index) & kNextPlaceMask) - 1; }
    static constexpr uint32_t kNextPlaceBits = 8, kNextPlaceMask = (1 << kNextPlaceBits) - 1;

    // The places that the object does not have in itself lie in a row of their own.
    uint32_t rowLength() const;

    Member<Traits> type;
    const uint32_t count;              // of places, also of those whose property was removed
    const uint32_t inside;             // of them in the object
    const uint32_t firstPlace, rowAt;  // offsets in the object: of these, and of the row's address
    const uint32_t extraBytes;         // of the object, beyond what its type needs
    const uint32_t isBesideTable;
    uint32_t namesMember = 0;  // one of the names is that of a member of the type too, in any namespace

  private:
    static constexpr uint32_t kHidden = 1, kFew = 16;

    static uint64_t bitOf(Atom name) { return uint64_t{1} << (name.w * 0x9E3779B9 >> 26); }

    Shape(Traits& type, uint32_t count, uint32_t inside, bool isBesideTable);
    std::optional<uint32_t> findAmongMany(Atom name) const;

    uint32_t* keys() const { return reinterpret_cast<uint32_t*>(const_cast<Shape*>(this) + 1); }
    static Shape* make(Traits& type, uint32_t count, uint32_t inside, bool isBesideTable);
    static Shape* first(Traits& type, uint32_t inside, bool isBesideTable);
    Shape* knownBranch(uint32_t step) const;
    Shape* branch(uint32_t step, uint32_t newCount);

    // A bit for each, which several may share. The highest of both words are set, so that neither looks like
    // the address of a collected block.
    uint64_t names_ = 0x8000'0000'8000'0000;
    uint32_t step_ = 0;  // that has led here
    uint32_t branchCount_ = 0, keyBranchCount_ = 0;
    uint32_t madeOfKeys_ = 0;  // of the type's first Shape: how many all have together
    Member<Shape> branches_, nextBranch_, parent_;
    Member<Shape> besideTable_;
};

}  // namespace ork2
