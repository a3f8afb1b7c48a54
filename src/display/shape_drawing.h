#pragma once

struct FillColorRecord;
struct GlyphShape;
class OutlineDrawing;

// Adds a glyph, at the drawing's matrix, in that fill. False for damaged data; what came before them stays.
bool drawGlyph(const GlyphShape& shape, FillColorRecord* fill, OutlineDrawing* drawing);
