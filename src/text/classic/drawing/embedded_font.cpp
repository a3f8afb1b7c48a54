/*
 * Finds the font that a text format names among those that movies bring along, and reads its
 * codes, advances, metrics and kerning directly from the tag's bytes. findEmbeddedFont() searches
 * and EmbeddedFont::of() checks that the tables fit into the data; the getters rely on that check
 * and make none of their own. An EmbeddedFont only points into the FontCharacter, which has to
 * outlive it. The kerning pairs are kept in the font's FontState, shared by all that use the same
 * font.
 */
#include "text/classic/drawing/embedded_font.h"

#include <cstring>

#include "display/drawing/font_glyphs.h"
#include "display/drawing/font_state.h"
#include "player/calls/api_text.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/damage.h"
#include "player/movie/movie.h"
#include "player/movie/tag_reader.h"
#include "player/movie/tags.h"
#include "text/classic/text_field.h"

namespace {

// Byte offsets from the start of the layout block; from the last one on, each glyph has two bytes.
constexpr uint32_t kAscentAt = 0, kDescentAt = 2, kAdvancesAt = 6;

uint16_t u16At(const uint8_t* bytes) {
    uint16_t value;
    // Copied, because the tables may begin at an odd address, where a direct 16-bit read is not
    // allowed everywhere.
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

uint32_t codeSize(const FontCharacter& font) {
    return font.flags & FontCharacter::kWideCodes ? 2 : 1;
}

// It lies behind the glyphs' boxes, which differ in length: so it is read once.
FontState::KerningTable readKerningTable(const FontCharacter& font, TagReader reader) {
    FontState::KerningTable pairs;
    Rect box;
    for (int i = 0; i < font.glyphCount; ++i) {
        // Each box starts on a whole byte, whatever number of bits the one before it took.
        reader.syncBytes();
        reader.readRect(&box);
    }
    auto readCode = [&]() -> uint32_t { return codeSize(font) == 2 ? reader.readU16() : reader.readU8(); };
    for (uint32_t count = reader.readU16(); count > 0; --count) {
        const uint32_t code = readCode(), next = readCode();
        const int16_t adjustment = reader.readI16();
        // Checked before storing, so that a pair cut off by the end of the data is left out, and a
        // count that is too high ends here.
        if (reader.truncated) break;
        pairs[code << 16 | next] = adjustment;
    }
    return pairs;
}

FontCharacter* findFontCharacter(Movie& own, const char* name, uint8_t style) {
    // Those of the movies around it, too: they serve all guests.
    if (Character* exported = own.findExportedCharacter(name)) return exported->as<FontCharacter>();
    if (FontCharacter* font = own.findFont(name, style, false)) return font;
    if (FontCharacter* font = api_calls::registeredFont(own, name, style)) return font;
    // The last resort, in the order of the list; the movie itself is passed over, as it has been
    // searched above.
    for (const Movie* other : own.player->loadedMovies) {
        if (FontCharacter* font = other == &own ? nullptr : other->findFont(name, style, false)) return font;
    }
    return nullptr;
}

}  // namespace

std::optional<EmbeddedFont> EmbeddedFont::of(FontCharacter& font) {
    const bool hasTables = font.tagCode == kTagFont2 || font.tagCode == kTagFont3;
    if (!hasTables || !(font.flags & FontCharacter::kHasLayout) || font.glyphCount == 0) return {};
    const uint32_t codeTable = glyphOffset(font, font.glyphCount);
    // Codes and advances take codeSize + 2 bytes per glyph, plus 6 before the advances: 406 bytes
    // for 100 glyphs with wide codes. The sum is 64 bits wide, so that a huge offset cannot wrap
    // past the check.
    if (uint64_t{codeTable} + font.glyphCount * (codeSize(font) + 2) + kAdvancesAt > font.dataLength) {
        reportDamage(font);
        return {};
    }
    return EmbeddedFont(font, codeTable);
}

EmbeddedFont::EmbeddedFont(FontCharacter& font, uint32_t codeTable)
    : font_(&font),
      codes_(font.data + codeTable),
      layout_(codes_ + font.glyphCount * codeSize(font)),
      unitsPerEm_(unitsPerEm(font)) {}

// A binary search, so the codes must be in ascending order. Among 65, 67 and 70 a search for 70
// first probes 67, then finds index 2.
uint16_t EmbeddedFont::glyphIndexOfChar(char16_t code) const {
    const bool wide = codeSize(*font_) == 2;
    for (int low = 0, high = font_->glyphCount - 1; low <= high;) {
        const int probe = (low + high) / 2;
        const char16_t there = wide ? u16At(codes_ + 2 * probe) : codes_[probe];
        if (there == code) return static_cast<uint16_t>(probe);
        if (there < code) {
            low = probe + 1;
        } else {
            high = probe - 1;
        }
    }
    return kNoGlyph;
}

int32_t EmbeddedFont::advance(uint16_t glyph) const {
    // `glyph` must be below glyphCount; kNoGlyph has to be sorted out before.
    return u16At(layout_ + kAdvancesAt + 2 * glyph);
}

int32_t EmbeddedFont::kerning(char16_t code, char16_t next) const {
    auto& table = FontState::of(*font_).kerning;
    // Read at the first request. An empty table also counts as read, so fonts without pairs are
    // not gone through again.
    if (!table) {
        const auto boxes = static_cast<uint32_t>(layout_ - font_->data) + kAdvancesAt + 2 * font_->glyphCount;
        table = readKerningTable(*font_, TagReader(font_->data, boxes, font_->dataLength));
    }
    const FontState::KerningTable& pairs = *table;
    const auto found = pairs.find(uint32_t{code} << 16 | next);
    return found == pairs.end() ? 0 : found->second;
}

int32_t EmbeddedFont::scale(int32_t length, int32_t height) const {
    // The product is made in 64 bits, and the division drops the rest: 500 units at height 20 and
    // 1024 per em give 9.
    return saturateToInt32(int64_t{length} * height / unitsPerEm_);
}

FontMetrics EmbeddedFont::metrics(int32_t height) const {
    const int32_t ascent = scale(u16At(layout_ + kAscentAt), height);
    const int32_t descent = scale(u16At(layout_ + kDescentAt), height);
    return {double(ascent), double(descent), double((ascent + descent) / 2)};
}

std::optional<EmbeddedFont> findEmbeddedFont(const TextField& field, const TextFormatRecord& format) {
    // Other style flags are masked out, as they say nothing about which font is meant and would
    // enter the comparison of styles.
    constexpr uint32_t kPicksFont =
        TextFormatRecord::kBold | TextFormatRecord::kItalic | TextFormatRecord::kShiftJis;
    Movie* movie = field.movie();
    if (!movie) return {};
    FontCharacter* font =
        findFontCharacter(*movie, format.name(field.movieVersion()).c_str(), format.styleFlags & kPicksFont);
    return font ? EmbeddedFont::of(*font) : std::nullopt;
}
