/*
 * Decodes the glyph records of a static text, and bases drawing, selection bounds and the search
 * for a glyph at a point on that one reading. The reader takes a record's header, then its glyphs
 * one by one; font, colour, height and pen position hold until a later record changes them. Each
 * next() leaves the current glyph in the public fields, with a matrix from font units to the space
 * the caller asked for. A glyph's number in the whole text is also its index in the object's
 * `textSelection`.
 */
#include "display/static_text.h"

#include <cstdlib>
#include <utility>

#include "display/character_kind.h"
#include "display/display_object.h"
#include "display/drawing/font_glyphs.h"
#include "display/drawing/outline_drawing.h"
#include "display/drawing/shape_drawing.h"
#include "player/calls/text.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "player/movie/shape_reader.h"
#include "player/movie/tags.h"

namespace {

// Being in font units, the margin grows with the text: with 1024 units to the em and a height of
// 320 twips, it is 32 * 320 / 1024 = 10 twips.
constexpr int32_t kGroundMargin = 32;  // font units

// False also for a selected glyph whose font is unknown or has no box for it; such a glyph gets no
// ground.
bool selectedGround(const StaticTextReader& text, Rect* out) {
    if (!text.selected || !text.font || !findGlyphBox(*text.font, text.glyph, out)) return false;
    out->outset(kGroundMargin);
    return true;
}

}  // namespace

// --- Reading

StaticTextReader::StaticTextReader(const DisplayObject& object, const Matrix& toOut)
    : reader_(object.character->data, 0, object.character->dataLength),
      object_(object),
      withAlpha_(object.character->tagCode == kTagStaticText2) {
    // The order of reading is that of the data: matrix, then the two bit widths, then the records.
    // Joining `toOut` here once spares each glyph a second mapping.
    reader_.readMatrix(&textMatrix_);
    Matrix next = toOut;
    textMatrix_.concat(next, &textMatrix_);
    glyphBits_ = reader_.readU8();
    advanceBits_ = reader_.readU8();
    // A width above 32 bits cannot fit the fields. With the flag set, the first next() already
    // returns false.
    damaged_ = reader_.truncated || glyphBits_ > 32 || advanceBits_ > 32;
}

bool StaticTextReader::readRecord() {
    enum Flag { kHasX = 1, kHasY = 2, kHasColor = 4, kHasFont = 8 };
    // A zero byte in place of the flags ends the text; this is the regular end, not damage.
    const uint8_t flags = reader_.readU8();
    if (!flags) return false;
    if (flags & kHasFont) {
        const Movie* movie = object_.character->movie;
        font = movie ? movie->dictionary.findAs<FontCharacter>(reader_.readU16()) : nullptr;
    }
    if (flags & kHasColor) color = reader_.readRgba(withAlpha_);
    if (flags & kHasX) x_ = reader_.readI16();
    const int32_t lastY = y_;
    if (flags & kHasY) y_ = reader_.readI16();
    // The font flag is tested twice because the data has the height after colour, x and y, while
    // the font's number comes before them.
    if (flags & kHasFont) {
        height = reader_.readU16();
        const int32_t em = font ? unitsPerEm(*font) : 1024;
        if (object_.player().version8RulesApply()) {
            const float scale = height / static_cast<float>(em);
            glyphScale_.setScaleFloat(scale, scale);
        } else {
            // 65536 stands for a scale of 1. Dividing first keeps the product in range, as 65536 *
            // height would overflow from a height of 32768. The quotient loses its fraction: an em
            // of 1024 gives exactly 64, one of 20480 gives 3 and not 3.2.
            const int32_t scale = 65536 / em * height;
            glyphScale_.setScale(scale, scale);
        }
    }
    // A new line needs a glyph before it and a drop of more than the height: from y 300 at height
    // 240, y 600 starts one and y 500 does not. The first half carries the mark over a record
    // without glyphs, where `indexInLine` is still -1.
    startsLine = (startsLine && indexInLine < 0) || (index >= 0 && y_ > lastY + height);
    glyphsLeft_ = reader_.readU8();
    indexInLine = -1;
    damaged_ |= reader_.truncated;
    return !damaged_;
}

bool StaticTextReader::next() {
    while (!damaged_) {
        if (glyphsLeft_ == 0) {
            // Glyph entries are packed in bits, but a record starts on a whole byte.
            reader_.syncBytes();
            if (!readRecord()) return false;
            // Back to the loop rather than straight on, as the new record may have no glyphs at
            // all.
            continue;
        }
        --glyphsLeft_;
        glyph = reader_.readUBits(glyphBits_);
        advance = reader_.readSBits(advanceBits_);
        if (reader_.truncated) {
            damaged_ = true;
            break;
        }
        ++index;
        // The mark holds for the first glyph of the record only.
        if (++indexInLine > 0) startsLine = false;
        const TextSelection* selection = object_.ext->textSelection.get();
        // The list may be shorter than the text; glyphs beyond its end count as not selected.
        selected = selection && static_cast<size_t>(index) < selection->selected.size() &&
                   selection->selected[index];
        placeGlyph();
        return true;
    }
    return false;
}

void StaticTextReader::placeGlyph() {
    // `origin` and `matrix` take the pen position before the advance moves it on to the next
    // glyph.
    origin = {x_, y_};
    matrix = glyphScale_;
    matrix.tx = x_;
    matrix.ty = y_;
    matrix.concat(textMatrix_, &matrix);
    // A glyph that the font does not have takes no room.
    if (!font || glyph < font->glyphCount || font->tagCode == kTagFont4)
        x_ = saturateToInt32(int64_t{x_} + advance);
}

// --- What is asked of a text

void addSelectedGlyphBounds(const DisplayObject& object, const Matrix& toOut, Rect* bounds) {
    if (!object.ext->textSelection) return;
    StaticTextReader text(object, toOut);
    while (text.next()) {
        Rect ground;
        if (!selectedGround(text, &ground)) continue;
        text.matrix.transformRect(ground, &ground);
        bounds->unionWith(ground, bounds);
    }
}

NearestGlyph findNearestGlyph(const DisplayObject& object, const Matrix& toOut, Point point) {
    constexpr int64_t kFarthest = 32767;
    NearestGlyph found;
    StaticTextReader text(object, toOut);
    // An unknown font ends the search, so glyphs after it are neither nearest nor hit.
    while (text.next() && text.font) {
        Rect box;
        if (!findGlyphBox(*text.font, text.glyph, &box)) continue;
        Point centre{(box.xmin + box.xmax) / 2, (box.ymin + box.ymax) / 2};
        text.matrix.transformPoint(centre, &centre);
        const int64_t dx = int64_t{point.x} - centre.x, dy = int64_t{point.y} - centre.y;
        const int64_t squared = dx * dx + dy * dy;
        // A centre 32767 or more away on either axis does not count as nearest. On equal distances
        // the earlier glyph stays.
        if (std::llabs(dx) < kFarthest && std::llabs(dy) < kFarthest && squared < found.squaredDistance) {
            found.squaredDistance = squared;
            found.nearest = text.index;
        }
        Matrix toFont;
        Point inFont;
        // The box is upright only in font units, so the point is brought there; this keeps the
        // test exact for turned or skewed text. A glyph with a matrix that has no inverse can be
        // nearest but not hit.
        if (!text.matrix.invert(&toFont)) continue;
        toFont.transformPoint(point, &inFont);
        if (!box.containsPoint(inFont)) continue;
        found.hit = text.index;
        break;
    }
    return found;
}

// --- Drawing

namespace {

void drawGrounds(DisplayObject& object, const Matrix& toDevice, OutlineDrawing* drawing) {
    const TextSelection* selection = object.ext->textSelection.get();
    if (!selection) return;
    ShapeFill color;
    color.color = selection->color;
    FillColorRecord* fill = nullptr;
    StaticTextReader text(object, toDevice);
    while (text.next()) {
        Rect ground;
        if (!selectedGround(text, &ground)) continue;
        // Made at the first selected glyph, so a selection with nothing in it adds no fill.
        if (!fill) fill = drawing->newFill(color);
        drawing->setMatrix(text.matrix);
        // Neighbours overlap: the area is their union.
        drawing->setFills(fill, nullptr, kWinding);
        drawing->addRect(ground);
    }
}

bool drawStaticText(DisplayObject& object, const CharacterKindOps::DrawRequest& request) {
    if (text_calls::drawWithDeviceFonts(object, request.context)) return true;
    OutlineDrawing drawing(object, request.context, nullptr);
    // Before the glyphs, so that these lie on top, whichever of the two ways below draws them.
    drawGrounds(object, request.context.matrix, &drawing);
    if (text_calls::drawSmooth(object, request.context, &drawing)) {
        drawing.finish();
        return true;
    }
    StaticTextReader text(object, request.context.matrix);
    ShapeFill color;
    FillColorRecord* fills[2] = {};  // in turn: where neighbours overlap, one fill would leave a hole
    bool sound = true;
    while (text.next()) {
        if (!text.font || text.glyph >= text.font->glyphCount) continue;
        // A change of colour replaces both fills. Otherwise the swap below gives consecutive drawn
        // glyphs different ones.
        if (!fills[0] || text.color != color.color) {
            color.color = text.color;
            for (FillColorRecord*& fill : fills) fill = drawing.newFill(color);
        }
        GlyphShape shape;
        sound = findGlyphShape(*text.font, text.glyph, &shape);
        if (!sound) break;
        drawing.setMatrix(text.matrix);
        sound = drawGlyph(shape, fills[0], &drawing);
        if (!sound) break;
        std::swap(fills[0], fills[1]);
    }
    // Also after a failure: what was drawn before it is still completed, and the result tells the
    // caller that the text is not whole.
    drawing.finish();
    return sound && !text.damaged();
}

}  // namespace

// Without `extern`, a constant at namespace scope would by default be visible in this file only.
extern const CharacterKindOps staticTextOps = {.draw = drawStaticText};
