/*
 * Gathers a static text's glyphs for smooth drawing and adds them to the drawing as one fill. The
 * drawing stays untouched until every glyph is prepared and the text has proved undamaged, so
 * after false the caller can still draw outlines.
 */
#include "text/classic/aa/smooth_static_text.h"

#include "display/display_object.h"
#include "display/drawing/font_glyphs.h"
#include "display/drawing/outline_drawing.h"
#include "display/static_text.h"
#include "player/movie/character.h"
#include "text/classic/aa/glyph_draw_context.h"

bool drawSmoothStaticText(DisplayObject& object, const DrawContext& context, OutlineDrawing* drawing) {
    StaticTextReader text(object, context.matrix);
    const std::unique_ptr<GlyphDrawContext> smooth =
        GlyphDrawContext::create(object, context, text.textMatrix());
    if (!smooth) return false;
    while (text.next()) {
        // Such a glyph is left out without giving up the rest.
        if (!text.font || text.glyph >= text.font->glyphCount) continue;
        // What is kept with a font is no part of its definition.
        auto& font = const_cast<FontCharacter&>(*text.font);
        if (!smooth->prepareGlyph({font, text.glyph, findGlyphCharacter(font, text.glyph), text.height,
                                   double(text.origin.x), double(text.origin.y), text.color}))
            return false;
    }
    if (text.damaged()) return false;
    Rect area;
    object.boundsThroughMatrix(context.matrix, &area);
    // The area has already gone through the context's matrix.
    drawing->setMatrix(Matrix());
    if (!area.isEmpty()) smooth->addGlyphFill(drawing, area);
    return true;
}
