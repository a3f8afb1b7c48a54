#pragma once

struct FillColorRecord;
struct GlyphOutline;
class OutlineDrawing;

// Adds a glyph, at the drawing's matrix, in that fill. False for damaged data; what came before them stays.
bool drawGlyph(const GlyphOutline& outline, FillColorRecord* fill, OutlineDrawing* drawing);
