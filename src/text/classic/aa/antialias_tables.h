#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <string_view>
#include <vector>

#include "raster/fills/glyph_fill.h"

struct FontCharacter;
class Movie;
class Player;
class TextRenderSettings;

// Between which distances from its outline a glyph goes from empty to full. Good cut-offs depend on the font,
// on its size, and on whether the text is dark or light; tables give them. Script thread only.

enum AntialiasColor : int32_t { kDarkText = 0, kLightText = 1 };

struct AntialiasRow {
    float fontSize = 16;  // pixels
    AntialiasColor colorType = kDarkText;
    float insideCutoff = 0.5f, outsideCutoff = -0.56f;  // pixels, positive inside
};

struct AntialiasTable {
    std::string name;
    uint32_t style;  // FontCharacter's kBold and kItalic
    std::vector<AntialiasRow> rows;
};

// Tables stay where they are, and none is ever removed.
struct AntialiasTableList {
    // For a style other than regular, the one for bold italic stands in. Null: none.
    const AntialiasTable* find(std::string_view name, uint32_t style) const;

    std::deque<AntialiasTable> tables;
};

const AntialiasTableList& builtinAntialiasTables();
// What scripts set. Each has the movie, or all of them, drawn anew.
void setAntialiasMode(Movie& movie, int32_t mode);
void setAntialiasMaxLevel(Movie& movie, int32_t level);  // other levels than 3, 4 and 7 are ignored
void setLcdDisplay(Player& player, bool isLcd);
// For the fonts of the movie, in place of all rows that were given before.
void setAntialiasTableRows(Movie& movie, const std::string& name, uint32_t style,
                           std::vector<AntialiasRow> rows);

// The cut-offs for a glyph of that size in pixels and that colour, with the text's thickness and sharpness.
// `builtinOnly`: the movie's own tables do not count.
GlyphStyle resolveAntialiasRow(FontCharacter& font, float size, uint32_t color,
                               const TextRenderSettings& settings, bool builtinOnly);
