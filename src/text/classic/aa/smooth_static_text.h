#pragma once

class DisplayObject;
struct DrawContext;
class OutlineDrawing;

// Adds the glyphs of a static text with advanced anti-aliasing. False: it has not, and they are to be drawn
// from their outlines.
bool drawSmoothStaticText(DisplayObject& text, const DrawContext& context, OutlineDrawing* drawing);
