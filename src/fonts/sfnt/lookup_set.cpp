/*
 * Finds the lookups that a 'GSUB' or 'GPOS' table holds for a set of features, and reads the
 * structures that both tables share. selectLookups() goes from the script to its language system,
 * on to the features and their lookups, and collects each lookup once with the features that ask
 * for it. Each lookup then gets a digest of the glyphs at which it can begin, so that it need not
 * be tried at the others. Subtable, coverageIndex() and classOf() read the data of a single
 * lookup.
 */
#include "fonts/sfnt/lookup_set.h"

#include <map>

namespace fonts {
namespace {

using enum Subtable::Type;

constexpr size_t kMaxLookups = 4096;
constexpr int64_t kDigestSteps = 1 << 20;  // for one set; lookups beyond them are tried at every glyph

// The same number means different things in the two tables: 5 is kContext among the substitutions
// and kMarkToLigature among the positionings.
Subtable::Type typeOf(LayoutTable table, uint32_t number) {
    static constexpr Subtable::Type kTypes[2][10] = {
        {kUnsupported, kSingle, kMultiple, kAlternate, kLigature, kContext, kChainingContext, kExtension},
        {kUnsupported, kSingleAdjustment, kPair, kCursive, kMarkToBase, kMarkToLigature, kMarkToMark,
         kContext, kChainingContext, kExtension}};
    return number < std::size(kTypes[0]) ? kTypes[size_t(table)][number] : kUnsupported;
}

uint32_t lastFormat(Subtable::Type type) {
    if (type == kContext || type == kChainingContext) return 3;
    if (type == kSingle || type == kSingleAdjustment || type == kPair) return 2;
    // A last format of 0 makes the constructor of Subtable refuse every format, which also stops
    // an extension inside an extension.
    return type == kUnsupported || type == kExtension ? 0 : 1;
}

// Coverages and classes both store ranges as 6 bytes: first glyph, last glyph and a value.
std::optional<uint64_t> findRange(FontDataStream ranges, Glyph glyph) {
    return ranges.search(4, ranges.readU16(2), 6, [&](uint64_t at) {
        return compareToRange(glyph, ranges.readU16(at), ranges.readU16(at + 2));
    });
}

// Falls back from the script to the default script, and from the language to the script's default
// language system, which can be missing too.
std::optional<FontDataStream> findLanguageSystem(FontDataStream table, const FeatureQuery& query) {
    auto script = findTagged(table.follow(4), 0, query.script);
    if (!script) script = findTagged(table.follow(4), 0, kDefaultScript);
    if (!script) return {};
    const auto own =
        query.language == kDefaultLanguage ? std::nullopt : findTagged(*script, 2, query.language);
    return own ? own : script->linked(0);
}

std::optional<FontDataStream> findFeature(FontDataStream features, FontDataStream languageSystem,
                                          Tag wanted) {
    for (uint32_t i = 0; i < languageSystem.readU16(4); ++i) {
        const uint32_t index = languageSystem.readU16(6 + 2 * i);
        // An index beyond the feature list is passed over and is no error.
        if (index < features.readU16(0) && features.readU32(2 + 6 * index) == wanted)
            return features.follow(6 + 6 * index);
    }
    return {};
}

// Glyphs with the same remainder share a bit, so a set bit only says that a glyph may be covered,
// while a clear one rules it out.
void addToDigest(Lookup& lookup, FontDataStream coverage, int64_t& steps) {
    const uint32_t format = coverage.readU16(0);
    if (format != 1 && format != 2) coverage.fail(FontError::kUnsupported);
    // `steps` runs down over the whole set, because a few bytes can name ranges of thousands of
    // glyphs.
    for (uint32_t i = 0; i < coverage.readU16(2) && --steps > 0; ++i) {
        const Glyph first = coverage.readU16(format == 1 ? 4 + 2 * i : 4 + 6 * i);
        const Glyph last = format == 1 ? first : coverage.readU16(6 + 6 * i);
        for (Glyph glyph = first; glyph <= last && --steps > 0; ++glyph)
            lookup.digest.set(glyph % Lookup::kDigestSize);
    }
}

// A damaged lookup reports its error when it runs, not here.
void makeDigest(Lookup& lookup, LayoutTable kind, FontBytes table, int64_t& steps) {
    FontError error = FontError::kNone;
    const FontDataStream data = lookupAt({table, error}, lookup.index);
    for (uint32_t i = 0; i < data.readU16(4) && --steps > 0; ++i)
        addToDigest(lookup, Subtable(kind, data, i).firstCoverage(), steps);
    // A digest cut short would rule out glyphs that are covered, so it is filled instead. Once the
    // steps are used up, the same happens to the later lookups of the set.
    if (failed(error) || steps <= 0) lookup.digest.set();
}

}  // namespace

LookupSet selectLookups(FontDataStream table, const FeatureQuery& query, bool anyVertical) {
    const FontDataStream features = table.follow(6);
    const auto languageSystem = findLanguageSystem(table, query);
    // Sorted by index, so the lookups come out in the order of the table, whatever the order of
    // the features.
    std::map<uint32_t, uint32_t> featuresByLookup;
    for (size_t i = 0; i < query.features.size(); ++i) {
        const Tag wanted = query.features[i];
        auto feature = languageSystem ? findFeature(features, *languageSystem, wanted) : std::nullopt;
        // In vertical text 'vert' is taken from the feature list itself if the language system
        // does not name it.
        if (!feature && anyVertical && wanted == tag("vert")) feature = findTagged(features, 0, wanted);
        for (uint32_t k = 0; feature && k < feature->readU16(2); ++k)
            featuresByLookup[feature->readU16(4 + 2 * k)] |= 1u << i;
    }
    if (featuresByLookup.size() > kMaxLookups) table.fail(FontError::kMalformed);
    if (table.failed()) return {};

    LookupSet lookups;
    int64_t steps = kDigestSteps;
    for (const auto& [index, bits] : featuresByLookup) {
        lookups.push_back({index, bits, {}});
        makeDigest(lookups.back(), query.table, table.readBytes(0, table.size()), steps);
    }
    return lookups;
}

Subtable::Subtable(LayoutTable table, FontDataStream lookup, uint32_t index)
    : data(lookup.follow(6 + 2 * index)), type(typeOf(table, lookup.readU16(0))) {
    // An extension holds just the real type and a 32-bit offset from its own start. It is
    // unwrapped here, so that its users see the real type and data.
    if (type == kExtension && data.readU16(0) == 1) {
        type = typeOf(table, data.readU16(2));
        data = data.from(data.readU32(4));
    }
    format = data.readU16(0);
    if (format == 0 || format > lastFormat(type)) data.fail(FontError::kUnsupported);
}

// Format 3 has a coverage for each glyph. In a chaining context those of the glyphs before come
// first, so with 2 of them the first input coverage is named at 6 + 2 * 2 = 10.
FontDataStream Subtable::firstCoverage() const {
    if (format != 3) return data.follow(2);
    return data.follow(type == kContext ? 6 : 6 + 2 * data.readU16(2));
}

// Each record is a tag of 4 bytes and an offset of 2, counted from the start of `list`. An offset
// of 0 gives an empty result, as if the tag were not there.
std::optional<FontDataStream> findTagged(FontDataStream list, uint32_t countAt, Tag wanted) {
    for (uint32_t i = 0; i < list.readU16(countAt); ++i)
        if (list.readU32(countAt + 2 + 6 * i) == wanted) return list.linked(countAt + 6 + 6 * i);
    return {};
}

std::optional<uint32_t> coverageIndex(FontDataStream coverage, Glyph glyph) {
    const uint32_t format = coverage.readU16(0);
    if (format == 1) {
        const auto compare = [&](uint64_t at) { return compareTo(glyph, coverage.readU16(at)); };
        // A glyph found at offset 10 has the index (10 - 4) / 2 = 3.
        if (const auto at = coverage.search(4, coverage.readU16(2), 2, compare)) return uint32_t(*at - 4) / 2;
    } else if (format == 2) {
        // The index runs on from range to range: if the glyphs 20 to 29 start at index 5, glyph 23
        // has 5 + 23 - 20 = 8.
        if (const auto at = findRange(coverage, glyph))
            return coverage.readU16(*at + 4) + glyph - coverage.readU16(*at);
    } else {
        coverage.fail(FontError::kUnsupported);
    }
    return {};
}

// A glyph that the table does not list belongs to class 0.
uint32_t classOf(FontDataStream classes, Glyph glyph) {
    const uint32_t format = classes.readU16(0);
    if (format == 1) {
        // Wraps round for a glyph below the first one, which then fails the comparison.
        const uint32_t index = glyph - classes.readU16(2);
        if (index < classes.readU16(4)) return classes.readU16(6 + 2 * index);
    } else if (format == 2) {
        if (const auto at = findRange(classes, glyph)) return classes.readU16(*at + 4);
    } else {
        classes.fail(FontError::kUnsupported);
    }
    return 0;
}

}  // namespace fonts
