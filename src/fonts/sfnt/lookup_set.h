#pragma once

#include <bitset>
#include <vector>

#include "fonts/sfnt/font_data_stream.h"
#include "fonts/sfnt/tag.h"

// What 'GSUB' and 'GPOS' have in common: from script, language and features to the lookups that have to run.
// layout/opentype.h runs them.
namespace fonts {

enum class LayoutTable : uint8_t { kSubstitution, kPositioning };

struct FeatureQuery {
    LayoutTable table = LayoutTable::kSubstitution;
    Tag script = kDefaultScript, language = kDefaultLanguage;
    std::vector<Tag> features;  // at most 32
    bool operator==(const FeatureQuery&) const = default;
};

struct Lookup {
    static constexpr size_t kDigestSize = 2048;

    uint32_t index;     // in the table's lookup list
    uint32_t features;  // a bit for each feature of the query that lists it
    // The glyphs at which it can begin, modulo the size: most glyphs need no look into the font.
    std::bitset<kDigestSize> digest;

    bool mayBeginAt(Glyph glyph) const { return digest[glyph % kDigestSize]; }
};

using LookupSet = std::vector<Lookup>;  // in the order to run them

// `anyVertical`: where the language system lacks 'vert', the font's first such feature stands in.
LookupSet selectLookups(FontDataStream table, const FeatureQuery& query, bool anyVertical);

// A lookup's subtable, an extension resolved.
struct Subtable {
    // clang-format off
    enum class Type : uint8_t {
        kUnsupported, kSingle, kMultiple, kAlternate, kLigature, kContext, kChainingContext, kExtension,
        kSingleAdjustment, kPair, kCursive, kMarkToBase, kMarkToLigature, kMarkToMark,
    };
    // clang-format on

    Subtable(LayoutTable table, FontDataStream lookup, uint32_t index);
    FontDataStream firstCoverage() const;  // of the glyph at which it begins

    FontDataStream data;
    Type type;
    uint32_t format;
};

inline FontDataStream lookupAt(FontDataStream table, uint32_t index) {
    return table.follow(8).follow(2 + 2 * index);
}

// In a list of a count (at `countAt`) and records of tag and offset. An offset of 0 counts as absent.
std::optional<FontDataStream> findTagged(FontDataStream list, uint32_t countAt, Tag wanted);

std::optional<uint32_t> coverageIndex(FontDataStream coverage, Glyph glyph);
uint32_t classOf(FontDataStream classes, Glyph glyph);

}  // namespace fonts
