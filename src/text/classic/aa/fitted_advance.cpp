/*
 * Says whether a field's letters are laid out on whole pixels, and works out from a glyph's
 * horizontal alignment zone how fitting stretches it and changes the step to the next glyph.
 */
#include "text/classic/aa/fitted_advance.h"

#include <cmath>

#include "text/classic/aa/glyph_draw_context.h"
#include "text/classic/aa/glyph_outline.h"
#include "text/classic/render_settings.h"
#include "text/classic/text_field.h"

bool areLettersFitted(const TextField& field) {
    if (!field.hasFlag(TextField::kUseOutlines) || !field.movie() ||
        field.autoSize >= TextField::kSizeFromCenter)
        return false;
    DisplayObject& object = *field.displayObject;
    return wantsAdvancedAntialiasing(object) &&
           gridFitTypeOf(ensureTextRenderSettings(object)) == TextRenderSettings::kPixelFit;
}

FittedGlyph::FittedGlyph(const FontCharacter& font, uint16_t glyph, char16_t code, float pixelsPerEm) {
    const std::optional<AlignmentZone> zone = zonesOfGlyph(font, glyph).x;
    if (!zone || fitsOutline(font, code)) return;
    stretch = zoneStretch(*zone, pixelsPerEm, false);
    zoneStart = zone->start * pixelsPerEm * stretch;
}

// With advance 6.3, stretch 1 and zones at 0.5 and 0.8, round(6.6) - 0.3 gives 6.7: the next zone
// lands at 7.5, seven pixels on.
double fittedAdvance(double advance, const FittedGlyph& glyph, const FittedGlyph& next) {
    const double betweenZones = next.zoneStart - glyph.zoneStart;
    return std::round(advance * glyph.stretch + betweenZones) - betweenZones;
}
