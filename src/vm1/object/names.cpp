/*
 * Turns text and numbers into interned names and works out what a name means. becomeInterned sets
 * the name bits and, for elements, the key; findNameInfo fills in the rest: separators, array
 * index, clip property, event and whether the name is plain. Stores and lookups of members choose
 * their way by these results. clipPropertyIndexByName answers from the same information and adds
 * the rule on letter case.
 */
#include <algorithm>
#include <iterator>

#include "foundation/numbers.h"
#include "foundation/strings/letter_case.h"
#include "foundation/strings/utf.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "vm1/clip_properties.h"
#include "vm1/object/intern_table.h"
#include "vm1/ork1_machine.h"

// The position is the number of the property, from 0 for _x to 21 for _ymouse, so the order must
// stay. clipPropertyName expects a number in that range.
static constexpr const char* kClipProperties[] = {
    "_x",          "_y",     "_xscale",      "_yscale",    "_currentframe", "_totalframes",  "_alpha",
    "_visible",    "_width", "_height",      "_rotation",  "_target",       "_framesloaded", "_name",
    "_droptarget", "_url",   "_highquality", "_focusrect", "_soundbuftime", "_quality",      "_xmouse",
    "_ymouse"};

const char* clipPropertyName(uint32_t property) {
    return kClipProperties[property];
}

// --- Making names

Ork1Atom Ork1Machine::internString(Ork1String* string) {
    if (string->isInterned()) return Ork1Atom::name(string);
    return Ork1Atom::name(string->length() ? internTable_->intern(string) : emptyString.get());
}

Ork1Atom Ork1Machine::makeName(const char* text, int32_t movieVersion) {
    return internString(Ork1String::fromCString(player, text, movieVersion));
}

Ork1Atom Ork1Machine::makeName(const char* text) {
    return makeName(text, version());
}

Ork1Atom Ork1Machine::indexName(int32_t index) {
    if (Ork1String* kept = internTable_->nameOfIndex(uint32_t(index))) return Ork1Atom::name(kept);

    char16_t digits[12], *first = std::end(digits);
    // Negated as unsigned, the lowest int32_t also works: -2147483648 becomes 2147483648. Digits
    // are written from the end, and the 12 units have room for its 11 characters.
    uint32_t rest = index < 0 ? 0u - uint32_t(index) : uint32_t(index);
    do *--first = char16_t(u'0' + rest % 10);
    while (rest /= 10);
    if (index < 0) *--first = u'-';
    Ork1String* name = internTable_->intern(first, uint32_t(std::end(digits) - first), version() < 6);
    // Nothing is kept in this case, so the next call tries again.
    if (!name) return Ork1Atom::name(emptyString);
    internTable_->keepNameOfIndex(uint32_t(index), name);
    return Ork1Atom::name(name);
}

// --- What a name means

namespace {

bool equalsNoCase(const char16_t* units, const char* text) {
    for (; *text && *units; ++units, ++text) {
        if (lowerCaseOf(*units) != lowerCaseOf(char16_t(*text))) return false;
    }
    return !*units && !*text;
}

template <size_t count>
int8_t indexIn(const char* const (&names)[count], const char16_t* units) {
    for (size_t i = 0; i < count; ++i) {
        if (equalsNoCase(units, names[i])) return int8_t(i);
    }
    return -1;
}

// The value of a name of digits, after blanks and a sign; -1 when it is none, or no element can have it.
int32_t elementIndex(const char16_t* units) {
    while (*units == u' ') ++units;
    const bool negative = *units == u'-';
    if (negative || *units == u'+') ++units;
    if (!*units) return -1;
    int64_t value = 0;
    for (; *units; ++units) {
        if (*units < u'0' || *units > u'9') return -1;
        value = value * 10 + (*units - u'0');
        // Tested after each digit, so value cannot overflow. 2147483646 is the highest index;
        // 2147483647 gives -1.
        if (value >= 0x7FFFFFFF) return -1;
    }
    // A minus sign is accepted only before zero: -0 gives 0, -5 gives -1.
    return negative && value ? -1 : int32_t(value);
}

}  // namespace

void Ork1String::becomeInterned() {
    const char16_t* units = chars();
    // Only the plain spelling becomes an element key: 7 and 0 do, but 07, +7 and 7 after a blank
    // stay ordinary names, although arrayIndex is 7 for them.
    const bool isBareNumber = units[0] >= u'1' || length_ == 1;
    if (const int32_t index = isBareNumber ? elementIndex(units) : -1; index >= 0) {
        key_ = elementKey(index);
        nameBits_ = kElementBit;
        return;
    }
    uint32_t hash = 0;
    for (uint32_t i = 0; i < length_; ++i) hash = (hash + lowerCaseOf(units[i])) * 2654435761u;
    // With higher bits the word would look like an address to the collector.
    constexpr uint32_t kBits = 28;
    // Two bytes of the hash choose one bit each out of 28, and may choose the same: a byte of 200
    // gives bit 4. Spellings that differ in letter case get the same bits, as the hash is made
    // from lower case.
    nameBits_ = 1u << (hash >> 24) % kBits | 1u << (hash >> 16 & 255) % kBits;
}

const Ork1String::NameInfo& Ork1String::findNameInfo(Player& player) {
    const char16_t* units = chars();
    info_.hasSeparator = std::any_of(
        units, units + length_, [](char16_t unit) { return unit == u'.' || unit == u':' || unit == u'/'; });
    info_.arrayIndex = elementIndex(units);
    if (units[0] == u'_') {
        info_.clipProperty = indexIn(kClipProperties, units);
        info_.isSpecial = equalsNoCase(units, "__proto__") || equalsNoCase(units, "__resolve");
    } else if (lowerCaseOf(units[0]) == u'o' && lowerCaseOf(units[1]) == u'n') {
        constexpr int8_t kClipEvents = 19;  // later ones are not the clip's own
        for (int8_t event = 0; event < kClipEvents; ++event) {
            if (player.eventName(event).text()->lowerName() == lowerName()) info_.event = event;
        }
        info_.isSpecial = info_.event >= 0;
    }
    // The name arguments is left out because looking for it can create the member.
    info_.isPlain = length_ && !info_.isSpecial && !info_.hasSeparator && !equalsNoCase(units, "arguments");
    info_.known = true;
    return info_;
}

int32_t Ork1Machine::clipPropertyIndexByName(Ork1Atom name) {
    if (!name.isText()) return -1;
    const int32_t property = name.text()->nameInfo(player).clipProperty;
    // Where case matters only the lower-case spelling counts: _X is then no property, otherwise it
    // is number 0.
    const bool exact = property < 0 || !caseSensitive() || name.text()->lowerName() == name.text();
    return exact ? property : -1;
}
