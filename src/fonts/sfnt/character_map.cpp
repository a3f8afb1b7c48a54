/*
 * Finds the glyph for a character, alone or with a variation selector, in a font's 'cmap' table.
 * open() has to come first: it picks a subtable by platform and encoding and keeps offsets and a
 * view of the table, whose bytes must outlive the map. Each query then reads the table afresh, and
 * lookUp() chooses the reader by the subtable's format. Glyph 0 means that nothing was found, and
 * it is also the answer after a damaged read.
 */
#include "fonts/sfnt/character_map.h"

namespace fonts {
namespace {

struct Encoding {
    uint32_t platform, encoding;
    bool operator==(const Encoding&) const = default;
};

constexpr Encoding kSymbol = {3, 0}, kVariations = {0, 5};
// The first encoding present is taken: those for all of Unicode stand before those limited to 16
// bits, and the symbol encoding counts only if no other is there.
constexpr Encoding kBestFirst[] = {{3, 10}, {0, 4}, {3, 1}, {0, 3}, {0, 2}, {0, 1}, {0, 0}, kSymbol};
constexpr uint32_t kVariationFormat = 14;

std::optional<uint32_t> findSubtable(FontDataStream cmap, Encoding wanted) {
    std::optional<uint32_t> last;
    for (uint32_t i = 0, count = cmap.readU16(2); i < count; ++i) {
        const FontDataStream record = cmap.from(4 + 8 * i);
        // If an encoding is listed twice, the last record wins.
        if (Encoding{record.readU16(0), record.readU16(2)} == wanted) last = record.readU32(4);
    }
    return last;
}

// Glyph 0 means missing, and the delta must not turn it into a real glyph.
Glyph shifted(Glyph glyph, uint32_t delta) {
    return glyph ? glyph + delta : 0;
}

Glyph fromDoubleBytes(FontDataStream table, uint32_t code) {
    const uint32_t low = code & 0xFF, high = code >> 8 & 0xFF;
    const uint32_t key = table.readU16(6 + 2 * low) | high ? high : low;
    // 518 is 6 bytes of head and 256 keys of 2 bytes. A key is itself a distance in bytes.
    const FontDataStream header = table.from(518 + table.readU16(6 + 2 * key));
    // A low byte under the first code wraps round to a large number, so one comparison checks both
    // ends.
    const uint32_t index = low - header.readU16(0);
    if (index >= header.readU16(2)) return 0;
    return shifted(header.readU16(6 + header.readU16(6) + 2 * index), header.readU16(4));
}

// Four parallel arrays: last codes, first codes, deltas, offsets of glyph arrays.
Glyph fromSegments(FontDataStream table, uint32_t code) {
    // With 2 segments each array takes 4 bytes: last codes at 14, 2 bytes of padding at 18, first
    // codes at 20. The search runs over the first codes and looks back across array and padding
    // for the last code.
    const uint32_t count = table.readU16(6) / 2, arraySize = 2 * count;
    const auto first = table.search(16 + arraySize, count, 2, [&](uint64_t at) {
        return compareToRange(code, table.readU16(at), table.readU16(at - arraySize - 2));
    });
    if (!first) return 0;
    const uint32_t delta = table.readU16(*first + arraySize);
    const uint64_t offsetAt = *first + 2 * arraySize;
    const uint32_t offset = table.readU16(offsetAt);
    // Without a glyph array the code itself is moved. The sum can pass 16 bits, and glyphFor()
    // cuts it: 0x41 + 0xFFC3 = 0x10004 gives glyph 4.
    if (offset == 0) return code + delta;
    // The offset counts from the place where it is stored, not from the start of the table.
    return shifted(table.readU16(offsetAt + offset + 2 * (code - table.readU16(*first))), delta);
}

// An index made from a code below the first one has wrapped round and fails the comparison.
Glyph fromArray(FontDataStream glyphs, uint32_t index, uint32_t count) {
    return index < count ? glyphs.readU16(2 * uint64_t(index)) : 0;
}

Glyph fromGroups(FontDataStream groups, uint32_t code) {
    const auto group = groups.search(4, groups.readU32(0), 12, [&](uint64_t at) {
        return compareToRange(code, groups.readU32(at), groups.readU32(at + 4));
    });
    return group ? code - groups.readU32(*group) + groups.readU32(*group + 8) : 0;
}

Glyph lookUp(FontDataStream table, uint32_t code) {
    switch (table.readU16(0)) {
        case 0:
            return code < 256 ? table.readU8(6 + code) : 0;
        case 2:
            return fromDoubleBytes(table, code);
        case 4:
            return fromSegments(table, code);
        case 6:
            return fromArray(table.from(10), code - table.readU16(6), table.readU16(8));
        case 8:
            return fromGroups(table.from(8204), code);
        case 10:
            return fromArray(table.from(20), code - table.readU32(12), table.readU32(16));
        case 12:
            return fromGroups(table.from(12), code);
    }
    table.fail(FontError::kUnsupported);
    return 0;
}

// The fourth byte of a range counts the codes after its first: 0x4E00 with 3 covers 0x4E00 to
// 0x4E03.
bool hasDefaultVariation(FontDataStream ranges, uint32_t code) {
    const auto compare = [&](uint64_t at) {
        return compareToRange(code, ranges.readU24(at), ranges.readU24(at) + ranges.readU8(at + 3));
    };
    return ranges.search(4, ranges.readU32(0), 4, compare).has_value();
}

}  // namespace

void CharacterMap::open(FontError& error, FontBytes table) {
    table_ = table;
    const FontDataStream cmap(table, error);
    if (cmap.readU16(0) != 0) cmap.fail(FontError::kMalformed);
    variationSubtable_ = findSubtable(cmap, kVariations);
    for (const Encoding encoding : kBestFirst) {
        if (const auto found = findSubtable(cmap, encoding)) {
            subtable_ = *found;
            isSymbolFont_ = encoding == kSymbol;
            return;
        }
    }
    cmap.fail(FontError::kMalformed);
}

Glyph CharacterMap::glyphFor(FontError& error, char32_t code) const {
    const auto glyph = uint16_t(lookUp(FontDataStream(table_, error).from(subtable_), code));
    return failed(error) ? 0 : glyph;
}

Glyph CharacterMap::variationGlyph(FontError& error, char32_t code, char32_t selector) const {
    if (!variationSubtable_) return 0;
    const FontDataStream table = FontDataStream(table_, error).from(*variationSubtable_);
    if (table.readU16(0) != kVariationFormat) return 0;
    const auto record = table.search(10, table.readU32(6), 11,
                                     [&](uint64_t at) { return compareTo(selector, table.readU24(at)); });
    if (!record) return 0;
    const uint32_t defaults = table.readU32(*record + 3), specials = table.readU32(*record + 7);
    // A code in the default list looks the same with the selector as without it, so the ordinary
    // glyph is the answer.
    if (defaults && hasDefaultVariation(table.from(defaults), code)) return glyphFor(error, code);
    if (!specials) return 0;
    const auto mapping = table.search(uint64_t(specials) + 4, table.readU32(specials), 5,
                                      [&](uint64_t at) { return compareTo(code, table.readU24(at)); });
    return mapping ? table.readU16(*mapping + 3) : 0;
}

}  // namespace fonts
