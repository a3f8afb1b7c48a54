#pragma once

struct FillColorRecord;
struct GlyphShape;
class OutlineDrawing;
struct Rect;

// Adds a glyph, at the drawing's matrix, in that fill. False for damaged data; what came before them stays.
// `clip`, in the font's units, cuts it off.
bool drawGlyph(const GlyphShape& shape, FillColorRecord* fill, OutlineDrawing* drawing,
               const Rect* clip = nullptr);
