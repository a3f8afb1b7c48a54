/*
 * Makes, joins, converts and compares the machine's strings: UTF-16 units with a 0 unit behind
 * them, a length, and a mark for text in the system's encoding. concat() copies nothing; it leaves
 * a chain of parts that flatten() later writes into one buffer. Buffers may be shared between
 * strings, so a finished text is never changed in place. make(), copyOf() and concat() answer null
 * on failure, while the makers that take a Player and substring() answer the empty string.
 */
#include "vm1/object/ork1_string.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "foundation/numbers.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/letter_case.h"
#include "foundation/strings/utf.h"
#include "player/core/player.h"
#include "vm1/ork1_machine.h"

namespace {

constexpr uint32_t kLegacyBelow = 6;  // movies of older versions write in the system's encoding

// A collected buffer for `count` units and the 0 unit behind them.
char16_t* newUnits(GC* gc, uint32_t count) {
    auto* units = static_cast<char16_t*>(gc->alloc((count + 1) * sizeof(char16_t), 0));
    if (units) units[count] = 0;
    return units;
}

// Whether so many of the units are at least half of the memory that they would keep.
bool isMostOfBlock(const char16_t* units, uint32_t count) {
    // A block of 200 bytes is worth keeping for 50 units (50 * 2 * 2 = 200) but not for 49. Units
    // outside any collected block count as not worth it, so they get copied.
    const void* const block = GC::findContainer(units);
    return block && uint64_t{count} * 2 * sizeof *units >= GC::blockSize(block);
}

uint32_t lengthUpTo(const char16_t* units, uint32_t limit) {
    uint32_t length = 0;
    while (length < limit && units[length]) ++length;
    return length;
}

bool hasUnitAbove127(const char16_t* units) {
    for (; *units; ++units) {
        if (*units > 127) return true;
    }
    return false;
}

}  // namespace

// --- Makers

Ork1String* Ork1String::make(GC* gc, uint32_t length, bool legacy) {
    if (length > kMaxLength) return nullptr;
    auto* string = gcNew<Ork1String>(gc, 0);
    char16_t* units = string ? newUnits(gc, length) : nullptr;
    if (!units) return nullptr;
    // The barrier does the store itself and tells the collector of it; a plain assignment would
    // leave the buffer unknown to a running mark phase.
    GC::writeBarrier(gc, string, &string->chars_, units);
    string->length_ = length;
    string->legacy_ = legacy;
    return string;
}

Ork1String* Ork1String::fromCString(Player& player, const char* text, int32_t movieVersion) {
    Ork1String* empty = player.ork1->emptyString;
    if (!text || !*text) return empty;
    const size_t bytes = std::strlen(text);
    // Tested before the length is narrowed to 32 bits. Too long a text becomes empty here, whereas
    // fromUtf16() cuts it at kMaxLength.
    if (bytes > kMaxLength) return empty;
    const bool legacy = movieVersion < int32_t{kLegacyBelow};

    // One unit for each byte is always room enough.
    Ork1String* string = make(player.gc, uint32_t(bytes), legacy);
    if (!string) return empty;
    char16_t* units = string->chars_;
    size_t count = 0;
    if (legacy) {
        for (size_t i = 0; i < bytes; ++i) {
            const uint8_t byte = uint8_t(text[i]);
            if (!isDoubleByteLead(text[i])) {
                units[count++] = byte;
            } else if (++i < bytes) {
                // A lead byte and its follower share one unit: 0x82 0xA0 becomes 0x82A0. A lead
                // byte with nothing after it is dropped.
                units[count++] = char16_t(byte << 8 | uint8_t(text[i]));
            }
        }
    } else {
        count = utf8ToUtf16(text, bytes, units, bytes);
        // A 0 unit that the conversion counted must not become part of the length.
        if (count && units[count - 1] == 0) --count;
    }
    if (!count) return empty;
    // make() put its 0 unit behind the room for all bytes; the text may be shorter, so it needs
    // its own.
    units[count] = 0;
    string->length_ = uint32_t(count);
    return string;
}

Ork1String* Ork1String::fromUtf16(Player& player, const char16_t* units, int32_t movieVersion) {
    return fromUtf16Length(player, units, kMaxLength, movieVersion);
}

Ork1String* Ork1String::fromUtf16Length(Player& player, const char16_t* units, uint32_t count,
                                        int32_t movieVersion) {
    Ork1String* empty = player.ork1->emptyString;
    // A 0 unit ends the text even when count promises more.
    const uint32_t length = units ? lengthUpTo(units, count) : 0;
    Ork1String* string =
        length ? copyOf(player.gc, units, length, movieVersion < int32_t{kLegacyBelow}) : nullptr;
    return string ? string : empty;
}

Ork1String* Ork1String::copyOf(GC* gc, const char16_t* units, uint32_t length, bool legacy) {
    Ork1String* string = make(gc, length, legacy);
    if (string) std::copy_n(units, length, string->chars_);
    return string;
}

Ork1String* Ork1String::concat(Ork1String* left, Ork1String* right) {
    if (!right->length_) return left;
    if (!left->length_) return right;
    // Written as a subtraction so that the sum of the lengths cannot wrap.
    if (right->length_ > kMaxLength - left->length_) return nullptr;

    // A node has room for one run of units besides its left part, so the right side must be in one
    // piece. The left may stay a chain, which makes repeated appending cheap: "ab" + "cde" + "f"
    // stores only links until the text is read.
    right->flatten();
    auto* string = right->left_ ? nullptr : gcNew<Ork1String>(GC::of(left), 0);
    if (!string) return nullptr;
    string->left_ = left;
    GC::writeBarrier(GC::of(string), string, &string->chars_, right->chars_);
    string->length_ = left->length_ + right->length_;
    string->legacy_ = left->legacy_;
    return string;
}

Ork1String* Ork1String::substring(int32_t start, int32_t end) {
    Ork1String* empty = GC::of(this)->player->ork1->emptyString;
    if (start < 0 || start == end || start >= int32_t(length_)) return empty;
    // An end of -1 means the end of the text: for "hello", (1, -1) gives last = 5 and the 4 units
    // "ello". A larger end is clipped.
    const int32_t last = end == -1 ? int32_t(length_) : std::min(end, int32_t(length_));
    if (last <= start) return empty;

    // Must come before chars_ is used below, which holds just the last part while the string is
    // still a chain.
    const char16_t* source = chars();
    const auto count = uint32_t(last - start);
    Ork1String* string = nullptr;
    if (last != int32_t(length_) || !isMostOfBlock(source, count)) {
        string = copyOf(GC::of(this), source + start, count, legacy_);
    } else if ((string = gcNew<Ork1String>(GC::of(this), 0))) {
        // It ends where the text does, so it shares the characters: long texts are taken apart like this.
        GC::writeBarrier(GC::of(this), string, &string->chars_, chars_ + start);
        string->length_ = count;
        string->legacy_ = legacy_;
    }
    return string ? string : empty;
}

// Maps unit by unit, so the length stays. The result is this very string when it is empty or
// memory runs out; callers cannot count on a new one.
template <char16_t (*map)(char16_t)>
Ork1String* Ork1String::mapped() {
    if (!length_) return this;
    const char16_t* source = chars();
    Ork1String* string = make(GC::of(this), length_, legacy_);
    if (!string) return this;
    std::transform(source, source + length_, string->chars_, map);
    return string;
}

Ork1String* Ork1String::toUpperCase() {
    return mapped<upperCaseOf>();
}
Ork1String* Ork1String::toLowerCase() {
    return mapped<lowerCaseOf>();
}

// The chain grows to the left: each node holds the units that follow those of its left part.
void Ork1String::flatten() {
    if (!left_) return;
    char16_t* units = newUnits(GC::of(this), length_);
    if (!units) {
        Player* player = GC::of(this)->player;
        player->stopForLackOfMemory();
        // Readers stop at the 0 unit; what they get is the empty text, never a part of the wrong length.
        Ork1String* empty = player->ork1->emptyString;
        GC::writeBarrier(GC::of(this), this, &chars_, empty->chars_);
        length_ = 0;
        left_ = nullptr;
        return;
    }
    const Ork1String* node = this;
    // Fills the buffer from its end. For "ab" + "cde" + "f" the "f" goes to 5, "cde" to 2, and
    // "ab", which has no left part, to 0 after the loop. A loop instead of recursion keeps long
    // chains off the stack.
    for (; node->left_; node = node->left_) {
        const uint32_t before = node->left_->length_;
        std::copy_n(node->chars_, node->length_ - before, units + before);
    }
    std::copy_n(node->chars_, node->length_, units);
    GC::writeBarrier(GC::of(this), this, &chars_, units);
    // Marks the string as flat and lets go of the left parts, which were needed until here.
    left_ = nullptr;
}

// --- Readers

double Ork1String::charCodeAt(int32_t index) {
    if (index < 0) return makeNaN();
    if (uint32_t(index) < length_) return chars()[index];
    // Past the end, legacy strings give 0 and others NaN; a negative index gives NaN for both.
    return legacy_ ? 0 : makeNaN();
}

const char* Ork1String::utf8() {
    if (!length_) return "";
    // Kept with the string, which owns the returned pointer. After a failure nothing is kept, so
    // the next call tries again.
    if (!utf8_) utf8_ = utf16ToUtf8Alloc(chars());
    return utf8_ ? utf8_.get() : "";
}

OwnedText Ork1String::toUtf8Copy() {
    // Null for an empty text, not "".
    return OwnedText(length_ ? copyString(utf8()) : nullptr);
}

OwnedText Ork1String::toCStringCopy() {
    if (!legacy_ || !length_) return toUtf8Copy();
    // Each unit takes at most two bytes, as 0x82A0 goes back to 0x82 0xA0.
    OwnedText bytes(new (std::nothrow) char[size_t{length_} * 2 + 1]);
    if (!bytes) return nullptr;
    char* to = bytes.get();
    for (const char16_t* unit = chars(); *unit; ++unit) {
        if (*unit > 255) *to++ = char(*unit >> 8);
        *to++ = char(*unit);
    }
    *to = 0;
    return bytes;
}

int32_t Ork1String::compare(Ork1String* a, Ork1String* b) {
    if (a == b) return 0;
    // Zero means equal, but the sign is no full ordering: an empty text gives 1 against a longer
    // one, and null counts as equal to an empty text.
    if (!b) return int32_t(a->length_);
    if (!a->length_) return b->length_ ? 1 : 0;
    return a->compareUtf16(b->chars(), b->legacy_);
}

int32_t Ork1String::compareUtf16(const char16_t* units, bool legacy) {
    const char16_t* own = chars();
    if (own == units) return 0;
    if (!units) return -1;
    if (!length_) return *units ? 1 : 0;
    if (!*units) return -1;
    // Above 127 the same unit can mean different characters in the two encodings, so such texts
    // count as different even if their units agree.
    if (legacy != legacy_ && (hasUnitAbove127(own) || hasUnitAbove127(units))) return 1;
    return utf16Compare(own, units);
}

bool Ork1String::rangeEquals(int32_t start, int32_t end, Ork1String* other) {
    if (!length_ || start == end || start >= int32_t(length_)) return other->length_ == 0;
    const int32_t count = (end == -1 ? int32_t(length_) : end) - start;
    if (count != int32_t(other->length_)) return false;
    if (count < 1) return true;
    // Compared in place, without a new string. With a legacy text involved, compare() has to apply
    // its encoding rule.
    if (!legacy_ && !other->legacy_) return !utf16CompareN(chars() + start, other->chars(), uint32_t(count));
    return compare(substring(start, start + count), other) == 0;
}

// --- Names

Ork1String* Ork1String::toLowerCaseInterned() {
    const char16_t* units = chars();
    // A name already in lower case is its own lower name. Since probe() compares lower names by
    // address, this string must be the interned one.
    if (std::none_of(units, units + length_,
                     [](char16_t unit) { return unit >= u'A' && lowerCaseOf(unit) != unit; })) {
        return lowerName_ = this;
    }
    Ork1String* lower = GC::of(this)->player->ork1->internString(toLowerCase()).text();
    // Spares the interned string a scan of its own. "onLoad" and "ONLOAD" now both lead to the
    // same "onload".
    lower->lowerName_ = lower;
    return lowerName_ = lower;
}
