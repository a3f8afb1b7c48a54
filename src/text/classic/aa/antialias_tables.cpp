/*
 * Chooses the two cut-off distances with which a glyph is drawn. A font's name and style lead to a
 * table, from the movie's own list or the builtin one, and FontState remembers it.
 * resolveAntialiasRow() then takes the rows nearest to the size, blends them and shifts the result
 * by the text's thickness and sharpness. The setters change what these steps read and invalidate
 * what is on display.
 */
#include "text/classic/aa/antialias_tables.h"

#include <algorithm>
#include <cassert>

#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/font_state.h"
#include "memory/script_thread.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "player/movie/tags.h"
#include "text/classic/aa/glyph_render_context.h"
#include "text/classic/render_settings.h"

namespace {

constexpr uint32_t kBoldItalic = FontCharacter::kBold | FontCharacter::kItalic;

// Tries the font's own style in the movie's list and then the builtin one, and after that the
// regular style in both. The last resort goes by the font's hint. All four names there exist as
// regular builtin tables, so the result is not null, and resolveAntialiasRow() relies on that.
const AntialiasTable* antialiasTableForFont(const FontCharacter& font) {
    assert(script_thread::isCurrent());
    constexpr const char* kByWeight[] = {"Courier New", "Arial", "Arial Black", "default"};
    const AntialiasTableList* const builtin = &builtinAntialiasTables();
    if (font.tagCode == kTagFont4) return builtin->find("Arial", 0);
    const AntialiasTableList* const own = font.movie->antialiasTables.get();
    // Going through c_str() cuts the name at its first NUL; find() compares whole lengths and
    // would miss it otherwise.
    const std::string name = font.nameText().c_str();  // some end with a NUL
    for (uint32_t style : {font.flags & kBoldItalic, 0u}) {
        for (const AntialiasTableList* list : {own, builtin}) {
            if (const AntialiasTable* table = list ? list->find(name, style) : nullptr) return table;
        }
    }
    return builtin->find(kByWeight[font.tableHint & 3], 0);
}

// Makes the font look for its table again when it is next resolved. Only the first match counts:
// an export of that name, then a font of that style, then one that also has the kShiftJis flag.
void clearFontTableCache(Movie& movie, const char* name, uint8_t style) {
    assert(script_thread::isCurrent());
    Character* found = movie.findExport(name);
    if (!found) found = movie.findFont(name, style, false);
    if (!found) found = movie.findFont(name, style | FontCharacter::kShiftJis, false);
    if (FontCharacter* font = found ? found->as<FontCharacter>() : nullptr)
        FontState::of(*font).cachedAntialiasTable = nullptr;
}

// The nearest rows on both sides of a size.
struct RowsAround {
    const AntialiasRow *lower = nullptr, *upper = nullptr;

    explicit operator bool() const { return lower || upper; }
};

// Rows may come in any order. A row of exactly this size counts as lower: with 8, 12 and 16, size
// 12 gives 12 and 16. Beyond either end one side stays null. The pointers hold until the table's
// rows are replaced.
RowsAround rowsAround(const AntialiasTable* table, float size, AntialiasColor color) {
    RowsAround found;
    if (!table) return found;
    for (const AntialiasRow& row : table->rows) {
        if (row.colorType != color) continue;
        if (row.fontSize <= size && (!found.lower || row.fontSize >= found.lower->fontSize))
            found.lower = &row;
        if (row.fontSize > size && (!found.upper || row.fontSize < found.upper->fontSize)) found.upper = &row;
    }
    return found;
}

// Falls back to the builtin table of the same name when the given one has no row of this colour.
// With builtinOnly the given table supplies just its name and style.
RowsAround selectAntialiasRows(const AntialiasTable& table, float size, AntialiasColor color,
                               bool builtinOnly) {
    const RowsAround own = builtinOnly ? RowsAround() : rowsAround(&table, size, color);
    return own ? own : rowsAround(builtinAntialiasTables().find(table.name, table.style), size, color);
}

bool isLight(uint32_t color) {
    // Weighted brightness from 0 to 255, without alpha. Pure yellow comes to about 227 and is
    // light; pure green, at about 150, is dark.
    return 0.3 * (color >> 16 & 255) + 0.59 * (color >> 8 & 255) + 0.11 * (color & 255) > 200;
}

// The part of the font's size by which a setting moves the cut-offs. The movie may hold what is no number.
float share(float setting) {
    constexpr float kMost = 0.02f;
    // Only NaN differs from itself, and clamp would let it through. A setting of 50 gives 0.005;
    // from 200 on, either way, the limit holds.
    return setting == setting ? std::clamp(setting / 10000, -kMost, kMost) : 0;
}

}  // namespace

const AntialiasTable* AntialiasTableList::find(std::string_view name, uint32_t style) const {
    const AntialiasTable* standIn = nullptr;
    for (const AntialiasTable& table : tables) {
        if (table.name != name) continue;
        if (table.style == style) return &table;
        // Only noted, since an exact match may still follow.
        if (style != 0 && table.style == kBoldItalic) standIn = &table;
    }
    return standIn;
}

static void redraw(const Movie& movie) {
    if (movie.displayObject) movie.displayObject->invalidate();
}

void setAntialiasMode(Movie& movie, int32_t mode) {
    movie.antialiasMode = mode;
    redraw(movie);
}

void setAntialiasMaxLevel(Movie& movie, int32_t level) {
    if (level == movie.antialiasMaxLevel || (level != 3 && level != 4 && level != 7)) return;
    movie.antialiasMaxLevel = level;
    redraw(movie);
}

void setLcdDisplay(Player& player, bool isLcd) {
    getGlyphRenderContext(player).lcdDisplay = isLcd;
    // The flag belongs to the player and not to one movie, so everything below the stage's root is
    // redrawn.
    player.displayList.stageRoot->invalidate();
}

void setAntialiasTableRows(Movie& movie, const std::string& name, uint32_t style,
                           std::vector<AntialiasRow> rows) {
    // In version 8 a font keeps the table that it was first drawn with.
    if (getMovieVersion(&movie) >= 9) clearFontTableCache(movie, name.c_str(), static_cast<uint8_t>(style));
    if (!movie.antialiasTables) movie.antialiasTables = std::make_shared<AntialiasTableList>();
    AntialiasTableList& list = *movie.antialiasTables;
    auto* table = const_cast<AntialiasTable*>(list.find(name, style));
    // A deque does not move its elements when it grows at the end, so the tables that fonts have
    // cached stay valid.
    if (!table) table = &list.tables.emplace_back(AntialiasTable{name, style, {}});
    table->rows = std::move(rows);
    redraw(movie);
}

GlyphStyle resolveAntialiasRow(FontCharacter& font, float size, uint32_t color,
                               const TextRenderSettings& settings, bool builtinOnly) {
    const AntialiasTable*& table = FontState::of(font).cachedAntialiasTable;
    if (!table) table = antialiasTableForFont(font);
    const bool light = isLight(color);
    RowsAround rows = selectAntialiasRows(*table, size, light ? kLightText : kDarkText, builtinOnly);
    // The other colour is used only when neither list has a row of the right one.
    if (!rows) rows = selectAntialiasRows(*table, size, light ? kDarkText : kLightText, builtinOnly);

    // Outside the range of sizes the nearest row is used as it is, without extrapolation. With no
    // row at all, the defaults of AntialiasRow apply.
    const AntialiasRow row = rows.lower ? *rows.lower : rows.upper ? *rows.upper : AntialiasRow();
    float inside = row.insideCutoff, outside = row.outsideCutoff;
    if (rows.lower && rows.upper) {
        // The divisor is above 0, as lower is at most the size and upper is beyond it. With rows
        // at 12 and 16 pixels and insides of 0.305 and 0.44, size 14 gives t = 0.5 and 0.3725.
        const float t = (size - row.fontSize) / (rows.upper->fontSize - row.fontSize);
        inside += (rows.upper->insideCutoff - inside) * t;
        outside += (rows.upper->outsideCutoff - outside) * t;
    }
    // Sharpness brings the cut-offs closer together, thickness moves both outwards. At size 20
    // with both settings at 100, thicker is 0.01 and sharper 0.005: inside falls by 0.3 and
    // outside by 0.1.
    const float thicker = share(settings.thickness), sharper = share(settings.sharpness / 2);
    return {row.fontSize,
            row.colorType,
            row.insideCutoff,
            row.outsideCutoff,
            inside - (sharper + thicker) * size,
            outside + (sharper - thicker) * size};
}
