/*
 * Keeps, for each type, trees of Shapes that objects walk along as they gain, lose, hide or show
 * dynamic properties. first() gives the root for an object's room, and branch() leads from one
 * Shape to the next, making it when the same step has not been taken before. So objects that take
 * the same steps meet in the same Shape. The keys lie directly behind the Shape, and a key of 0 is
 * a place whose property was removed.
 */
#include "vm2/core/shape.h"

#include <emmintrin.h>

#include <algorithm>
#include <bit>

#include "vm2/core/core.h"
#include "vm2/core/object.h"

namespace ork2 {
namespace {

constexpr uint32_t kKeysAtOnce = sizeof(__m128i) / sizeof(uint32_t);

}  // namespace

// The members are set in the order of their declaration, and `rowAt` and `extraBytes` need
// `firstPlace`. That is rounded up to a multiple of 8, so a type of 36 bytes has its first place
// at 40. Beside a table, the row's address takes one more field behind the places; otherwise it
// borrows a field of the Hashtable that is free while that is empty.
Shape::Shape(Traits& type, uint32_t count, uint32_t inside, bool isBesideTable)
    : type(&type),
      count(count),
      inside(inside),
      firstPlace((type.totalSize + 7) & ~7u),
      rowAt(isBesideTable ? firstPlace + inside * static_cast<uint32_t>(sizeof(ValueField))
                          : static_cast<uint32_t>(type.hashtableOffset) + Hashtable::kFreeWhileEmpty),
      extraBytes(firstPlace + (inside + isBesideTable) * sizeof(ValueField) - type.totalSize),
      isBesideTable(isBesideTable) {}

Shape* Shape::make(Traits& type, uint32_t count, uint32_t inside, bool isBesideTable) {
    // Rounded up to whole groups of four, as findAmongMany() loads four keys at once: 5 places get
    // room for 8 keys.
    const uint32_t room = (count + kKeysAtOnce - 1) / kKeysAtOnce * kKeysAtOnce;
    return new (type.core->allocRecord(sizeof(Shape) + room * sizeof(uint32_t)))
        Shape(type, count, inside, isBesideTable);
}

std::optional<uint32_t> Shape::findAmongMany(Atom name) const {
    const __m128i wanted = _mm_set1_epi32(static_cast<int>(name.w)),
                  withoutMark = _mm_set1_epi32(~static_cast<int>(kHidden));
    for (uint32_t i = 0; i < count; i += kKeysAtOnce) {
        const __m128i some = _mm_loadu_si128(reinterpret_cast<const __m128i*>(keys() + i));
        const __m128i same = _mm_cmpeq_epi32(_mm_and_si128(some, withoutMark), wanted);
        // The mask has four bits for each key. When the third key of the second group matches, the
        // lowest bit set is 8, and 4 + 8 / 4 gives place 6.
        if (const auto found = static_cast<uint32_t>(_mm_movemask_epi8(same)))
            return i + static_cast<uint32_t>(std::countr_zero(found)) / sizeof(uint32_t);
    }
    return std::nullopt;
}

Shape* Shape::first(Traits& type, uint32_t inside, bool isBesideTable) {
    // `end` stops at the link that is still null, so a new root goes to the end of the list. The
    // first root thus stays in front, where withKey() counts for the whole type.
    Member<Shape>* end = &type.shapes;
    for (; *end; end = &(*end)->nextBranch_) {
        if ((*end)->inside == inside && (*end)->isBesideTable == isBesideTable) return *end;
    }
    return *end = make(type, 0, inside, isBesideTable);
}

Shape* Shape::first(Traits& type, uint32_t inside) {
    return first(type, inside, false);
}

Shape* Shape::besideTable() {
    if (isBesideTable || besideTable_) return isBesideTable ? this : besideTable_.get();
    // The names are added again in their order, from a root with one place less inside, so each
    // keeps its place number. Only success is remembered; after a null the next call tries again.
    Shape* same = inside ? first(*type, inside - 1, true) : nullptr;
    for (uint32_t i = 0; i < count && same; ++i)
        same = nameAt(i).isNull() ? nullptr : same->with(nameAt(i), isHidden(i));
    return besideTable_ = same;
}

Shape* Shape::knownBranch(uint32_t step) const {
    Shape* known = branches_;
    while (known && known->step_ != step) known = known->nextBranch_;
    return known;
}

Shape* Shape::branch(uint32_t step, uint32_t newCount) {
    constexpr uint32_t kMaxBranches = 128;
    // Looked for before the limits are tested: a Shape that exists can be reached even when no
    // more are made.
    if (Shape* known = knownBranch(step)) return known;
    if (newCount > kMaxPlaces || branchCount_ == kMaxBranches) return nullptr;
    Shape* made = make(*type, newCount, inside, isBesideTable);
    made->step_ = step;
    // Bits are only ever added on the way down. After a removal one may be left over, which costs
    // find() a search but gives no wrong answer.
    made->names_ = names_;
    made->namesMember = namesMember;
    made->parent_ = this;
    std::copy_n(keys(), count, made->keys());
    made->nextBranch_ = branches_;
    branches_ = made;
    ++branchCount_;
    return made;
}

// Never gives back the count of the name: that leaves it to a full collection, as all interned names are.
Shape* Shape::with(Atom name, bool isHidden) {
    const uint32_t key = name.w | (isHidden ? kHidden : 0);
    Shape* made = branch(key, count + 1);
    // A key of 0 at the new place means that branch() has just made the Shape. One that was known
    // has its key and has counted the name.
    if (made && !made->keys()[count]) {
        made->keys()[count] = key;
        made->names_ |= bitOf(name);
        for (const Traits* owner = type; owner; owner = owner->base)
            made->namesMember |= owner->bindings.getName(name.string()) != 0;
        name.string()->incrementRef();
        if (GC::marking()) GC::markStoredInto(&made->keys()[count], name.string());
    }
    return made;
}

// A table is better for an object with many, and for those that never get the same.
Shape* Shape::withKey(Atom name) {
    constexpr uint32_t kMostPlaces = 16, kMostBranches = 16, kMostShapes = 1024;
    uint32_t& made = type->shapes->madeOfKeys_;
    if (!name.isString() || count >= kMostPlaces) return nullptr;
    // Known ways are free; the limits below are for new ones.
    if (Shape* known = knownBranch(name.w)) return known;
    if (keyBranchCount_ >= kMostBranches || made >= kMostShapes) return nullptr;
    ++keyBranchCount_;
    ++made;
    return with(name);
}

// Where the newest property goes, the object is as it was before.
Shape* Shape::without(uint32_t place) {
    // Removing the newest property also drops the removed places before it. After A, B and C were
    // added and B removed, removing C leaves one place, and the search through the parents finds
    // the Shape that has just A. In other cases a place of 0 remains, and `count` stays.
    uint32_t left = place + 1 == count ? place : count;
    while (left < count && left && !keys()[left - 1]) --left;
    for (Shape* earlier = left < count ? parent_.get() : nullptr; earlier; earlier = earlier->parent_) {
        if (earlier->count == left && std::equal(keys(), keys() + left, earlier->keys())) return earlier;
    }
    // The place stands above the tag bits, and the tag tells a removal from the two steps of
    // showing() and from those that add a name.
    Shape* made = branch(place << Atom::kTagBits | Atom::kUndefined, count);
    if (made) made->keys()[place] = 0;
    return made;
}

Shape* Shape::showing(uint32_t place, bool inForIn) {
    if (inForIn != isHidden(place)) return this;
    Shape* made = branch(place << Atom::kTagBits | (inForIn ? Atom::kInt : Atom::kBoolean), count);
    if (made) made->keys()[place] = keys()[place] ^ kHidden;
    return made;
}

int32_t Shape::nextIndex(int32_t index) const {
    // With three places, the second one hidden, 0 leads to 3 << 8 | 1, then to 3 << 8 | 3, then to
    // 0. The smaller of `known` and `count` is the end, as the object may have fewer places by
    // now.
    const uint32_t known = index ? static_cast<uint32_t>(index) >> kNextPlaceBits : count;
    const uint32_t end = std::min(known, count);
    uint32_t i = static_cast<uint32_t>(index) & kNextPlaceMask;
    while (i < end && (!keys()[i] || isHidden(i))) ++i;
    return i < end ? static_cast<int32_t>(known << kNextPlaceBits | (i + 1)) : 0;
}

uint32_t Shape::rowLength() const {
    constexpr uint32_t kShortestRow = 4;
    // With 4 inside, 5 to 8 places need a row of 4, and 9 need one of 8. The length changes just
    // at powers of two, so most additions leave the row as it is.
    return count > inside ? std::bit_ceil(std::max(count - inside, kShortestRow)) : 0;
}

}  // namespace ork2
