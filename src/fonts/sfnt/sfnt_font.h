#pragma once

#include <array>
#include <functional>
#include <memory>

#include "fonts/sfnt/character_map.h"
#include "fonts/sfnt/lookup_set.h"
#include "platform/host/font.h"

namespace fonts {

// The numbers are those that the text engine's formats store.
enum class Baseline : uint8_t {
    kIdeographicTop,
    kIdeographicCenter,
    kIdeographicBottom,
    kRoman,
    kAscent,
    kDescent
};
constexpr size_t kBaselineCount = 6;

enum class Axis : uint8_t { kHorizontal, kVertical };

// An open TrueType or OpenType font. Tables are read in place, when asked, so a query can fail long after the
// font has opened. Lengths are in design units, y upward. One thread at a time.
class SfntFont {
  public:
    struct Tables {
        FontTable head, cmap, loca, glyf, cff, hhea, hmtx, vmtx, gsub, gpos, gdef, vorg, kern, os2, base,
            post, name;
    };
    struct Box {
        int32_t xMin = 0, yMin = 0, xMax = 0, yMax = 0;
    };
    struct LineMetrics {
        int32_t ascent, descent, lineGap;
    };
    struct ScriptMetrics {
        int32_t xSize, ySize, xOffset, yOffset;
    };
    struct Stroke {
        int32_t position, thickness;
    };

    // Each gives null and an error for a font that is refused. `file` must outlive the font.
    static std::unique_ptr<SfntFont> open(FontError& error, FontBytes file, uint32_t fontIndex = 0);
    static std::unique_ptr<SfntFont> loadTables(FontError& error,
                                                const std::function<FontTable(Tag)>& loadTable);

    const Tables& tables() const { return tables_; }
    int32_t unitsPerEm() const { return unitsPerEm_; }  // never 0
    bool hasTrueTypeOutlines() const { return tables_.loca.has_value(); }
    bool isSymbolFont() const { return cmap_.isSymbolFont(); }
    bool isSystemFont() const { return platformFont != host::kNoFont; }

    Glyph glyphFor(FontError& error, char32_t code) const;
    Glyph variationGlyph(FontError& error, char32_t code, char32_t selector) const {
        return cmap_.variationGlyph(error, code, selector);
    }

    int32_t horizontalAdvance(FontError& error, Glyph glyph) const;
    int32_t verticalAdvance(FontError& error, Glyph glyph) const;
    int32_t verticalOrigin(FontError& error, Glyph glyph) const;
    Box glyphBox(FontError& error, Glyph glyph) const;                   // of TrueType outlines
    int32_t kernValue(FontError& error, Glyph left, Glyph right) const;  // from the old 'kern' table
    std::vector<int32_t> ligatureCaretPositions(FontError& error, Glyph glyph) const;

    Box fontBoundingBox(FontError& error) const;
    LineMetrics lineMetrics(FontError& error) const;
    ScriptMetrics subscriptMetrics(FontError& error) const;
    ScriptMetrics superscriptMetrics(FontError& error) const;
    Stroke strikeoutMetrics(FontError& error) const;
    std::optional<Stroke> underlineMetrics(FontError& error) const;
    int32_t baseline(FontError& error, Baseline kind, Axis axis) const;

    bool hasScript(FontError& error, LayoutTable table, Tag script) const;  // 'DFLT' does not stand in
    // What these features do in this font; empty without the table. Kept as long as the font.
    const LookupSet& lookups(FontError& error, const FeatureQuery& query) const;
    const FontTable& layoutTable(LayoutTable table) const {
        return table == LayoutTable::kSubstitution ? tables_.gsub : tables_.gpos;
    }

    void* owner = nullptr;  // whatever the font's user wants to find again
    host::FontId platformFont = host::kNoFont;
    int style =
        0;  // host::kBold, host::kItalic: as asked for; fonts that supply missing characters follow it
    std::vector<std::vector<uint8_t>> ownedTables;  // where there is no file

  private:
    // 'hmtx' or 'vmtx': `longCount` pairs of advance and side bearing, then side bearings alone.
    struct MetricsTable {
        FontBytes bytes;
        uint32_t longCount;
        int32_t advance(FontError& error, Glyph glyph) const;
        int32_t sideBearing(FontError& error, Glyph glyph) const;
    };
    struct KnownLookups {
        FeatureQuery query;
        LookupSet lookups;
        FontError error = FontError::kNone;
    };

    static std::optional<MetricsTable> openMetrics(FontError& error, FontTable header, FontTable metrics);
    ScriptMetrics scriptMetrics(FontError& error, uint32_t os2Offset, int32_t defaultRise) const;

    Tables tables_;
    CharacterMap cmap_;
    std::optional<MetricsTable> horizontalMetrics_, verticalMetrics_;
    int32_t unitsPerEm_ = 0;
    bool longLocations_ = false;
    mutable std::array<uint16_t, 256> latin1Glyphs_{};  // 0: not asked for yet, or missing
    mutable std::vector<std::unique_ptr<KnownLookups>> knownLookups_;
};

// A font file with one glyph, a crossed box: text always has something to be measured and drawn with.
FontBytes fallbackFontFile();

}  // namespace fonts
