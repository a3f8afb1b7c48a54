/*
 * Decides whether a text can be drawn from glyph pictures and collects its glyphs for a single
 * fill. create() turns away a text whose settings, target or matrix rule that out; the constructor
 * then settles scale, angle and grid fit for the whole list. prepareGlyph() takes one glyph at a
 * time, snaps and places it and adds it to the list. addGlyphFill() comes last, as it hands over
 * what has been collected by then.
 */
#include "text/classic/aa/glyph_draw_context.h"

#include <cmath>

#include "display/display_object.h"
#include "display/drawing/outline_drawing.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "player/movie/tags.h"
#include "raster/raster.h"
#include "text/classic/aa/antialias_tables.h"
#include "text/classic/aa/glyph_render_context.h"
#include "text/classic/render_settings.h"

namespace {

constexpr int32_t kLargestPicture = 1024;  // pixels a side

uint32_t premultiplied(uint32_t argb) {
    // Alpha plus one lets a shift stand in for a division by 255: alpha 255 gives factor 256 and
    // leaves the channels as they are, alpha 0 turns 255 * 1 >> 8 into 0.
    const uint32_t factor = (argb >> 24) + 1;
    return (argb & 0xFF000000) | ((argb & 0xFF00FF) * factor >> 8 & 0xFF00FF) |
           ((argb & 0xFF00) * factor >> 8 & 0xFF00);
}

}  // namespace

std::optional<TextScale> TextScale::of(const Matrix& m, int antialiasScale) {
    constexpr double kMostSkew = 0.01;
    const double area = m.getA() * m.getD() - m.getB() * m.getC();
    // The axes' dot product is held against the area, which is negative for a mirrored matrix and
    // 0 for a flat one, so both fail; the negated test turns away NaN too.
    if (!(std::abs(m.getA() * m.getC() + m.getB() * m.getD()) < kMostSkew * area)) return {};
    const double toPixels = double{kTwipsPerPixel} / antialiasScale;
    // Matrices know a twentieth only roughly, and an unscaled text should have scale 1.
    auto scale = [&](double x, double y) {
        return float(std::round(std::hypot(x, y) * toPixels * 2048) / 2048);
    };
    return TextScale{scale(m.getA(), m.getB()), scale(m.getC(), m.getD()),
                     float(0 - std::atan2(m.getB(), m.getA()))};
}

bool wantsAdvancedAntialiasing(DisplayObject& text) {
    return getMovieVersion(text.character->movie) >= 8 && usesAdvancedAntialiasing(text);
}

std::unique_ptr<GlyphDrawContext> GlyphDrawContext::create(DisplayObject& text, const DrawContext& context,
                                                           const Matrix& toSubpixels) {
    const Raster& raster = *text.targetRaster();
    if (!wantsAdvancedAntialiasing(text) || !raster.target() || text.player().vectorOutput() ||
        text.isInMask())
        return nullptr;
    const std::optional<TextScale> scale = TextScale::of(toSubpixels, raster.scale());
    return scale ? std::make_unique<GlyphDrawContext>(text, context, toSubpixels, *scale) : nullptr;
}

// Needs a raster with a target, which create() has checked, and must not outlive the text's
// settings or the draw context, as it keeps references into both.
GlyphDrawContext::GlyphDrawContext(DisplayObject& text, const DrawContext& context, const Matrix& toSubpixels,
                                   TextScale scale)
    : context_(getGlyphRenderContext(text.player())),
      settings_(ensureTextRenderSettings(text)),
      colors_(context.colorTransform),
      toSubpixels_(toSubpixels),
      antialiasScale_(text.targetRaster()->scale()),
      builtinTablesOnly_(text.character->movie->antialiasMode != Movie::kDefaultAntialiasMode) {
    const RasterTarget& target = *text.targetRaster()->target();
    surface_ = {0, target.width(), 0, target.height()};
    const int32_t fit = gridFitTypeOf(settings_);
    GlyphList& list = *list_;
    list.renderer = &context_;
    list.movieVersion = getMovieVersion(text.character->movie);
    list.scaleX = scale.scaleX;
    list.scaleY = scale.scaleY;
    // With fitting on, nearly level text becomes exactly level, because the grid fit and the
    // colour mode below ask for an angle of just 0.
    list.angle = fit != TextRenderSettings::kNoFit && scale.isLevel() ? 0 : scale.angle;
    list.followsHints = fit != TextRenderSettings::kNoFit && fit <= TextRenderSettings::kSubpixelFit &&
                        isAlongPixels(list.angle);
    gridFit_ = list.angle == 0 && fit <= TextRenderSettings::kSubpixelFit ? GridFit(fit) : GridFit::kNone;
    // Colours of their own need to know what lies below, and which way the screen's stripes run.
    list.mode = context_.lcdDisplay && list.angle == 0 && target.pixelFormat() != kPixels32Alpha &&
                context.groups.groups.empty();
}

// Upright text stands on few places within a pixel, so that its pictures serve again.
void GlyphDrawContext::position(const Glyph& glyph, GlyphEntry* entry) const {
    const Matrix& m = toSubpixels_;
    double x = (m.getA() * glyph.x + m.getC() * glyph.y + m.tx) / antialiasScale_;
    double y = (m.getB() * glyph.x + m.getD() * glyph.y + m.ty) / antialiasScale_;
    if (isAlongPixels(list_->angle)) {
        const GridFit fit{entry->gridFitType};
        const bool fitted = gridFitTypeOf(settings_) != TextRenderSettings::kNoFit;
        const bool ofEngine = glyph.font.tagCode == kTagFont4;
        // Steps in a pixel. With 4 across and a font other than kTagFont4, x 10.3 becomes 10.8, is
        // rounded as 43.2 to 43 and ends at 10.75; y 7.4 ends at 7 when fitted, else at 7.5.
        double across = fit == GridFit::kPixel || fit == GridFit::kOutline ? 8 : 4, down = fitted ? 1 : 4;
        if (ofEngine && isUpright(list_->angle)) std::swap(across, down);
        x = std::nearbyint((x + (ofEngine ? 0 : 0.5)) * across) / across;
        y = std::nearbyint(y * down) / down;
    }
    entry->x = float(x);
    entry->y = float(y);
}

std::optional<double> GlyphDrawContext::prepareGlyph(const Glyph& glyph) {
    constexpr float kFarOutside = 1 << 20;
    const auto pixelSize = float(glyph.height * list_->scaleY / kTwipsPerPixel);
    if (!(pixelSize <= kLargest && glyph.height * list_->scaleX / kTwipsPerPixel <= 2 * kLargest)) return {};
    GlyphEntry entry;
    entry.font = &glyph.font;
    entry.fontHash = fontDataHash(glyph.font);
    entry.glyph = glyph.index;
    entry.size = quarterPixels(glyph.height);
    GridFit fit = gridFit_ == GridFit::kPixel && !glyph.mayMove ? GridFit::kSubpixel : gridFit_;
    // Must follow the line above: a glyph that may not move has lost kPixel there and so never
    // gets the outline fit.
    if (fit == GridFit::kPixel && fitsOutline(glyph.font, glyph.code)) fit = GridFit::kOutline;
    entry.gridFitType = static_cast<uint8_t>(fit);
    position(glyph, &entry);
    // Answers 0 and not none, so that a glyph this far out, or at NaN, is skipped and not drawn
    // from its outline instead.
    if (!(std::abs(entry.x) < kFarOutside && std::abs(entry.y) < kFarOutside)) return 0;

    const auto shape = context_.shapeOf(*list_, entry);
    if (!shape) return {};
    if (shape->points.empty() || entry.size == 0) return 0;
    const uint32_t color = colors_.applyToColor(glyph.color);
    entry.color = premultiplied(color);
    const GlyphStyle style = resolveAntialiasRow(glyph.font, pixelSize, color, settings_, builtinTablesOnly_);
    const GlyphPlacement placed = GlyphRenderContext::place(*shape, *list_, style, &entry);
    if (placed.width < 1 || placed.height < 1 || std::max(placed.width, placed.height) > kLargestPicture)
        return {};
    // A glyph beside the surface stays out of the fill, yet its shift is answered all the same.
    if (surface_.intersects({entry.left, entry.right, entry.top, entry.bottom}))
        glyphs_.addGlyph(entry, style);
    // A shift of 0.5 pixels at scale 2 is 5 twips. A tiny scale may have been rounded to 0, hence
    // the test.
    return list_->scaleX > 0 ? placed.shiftX * kTwipsPerPixel / list_->scaleX : 0;
}

void GlyphDrawContext::addGlyphFill(OutlineDrawing* drawing, const Rect& area) {
    if (list_->glyphs.empty()) return;
    FillColorRecord* fill = drawing->newFill();
    fill->setKind(list_->mode ? kLcdGlyphFill : kGlyphFill);
    fill->data<GlyphFillData>() = glyphs_;
    drawing->setFills(fill, nullptr);
    drawing->addRect(area);
}
