/*
 * Makes a display object of a line's finished runs and answers for its extent. Two rectangles are
 * kept, both in twips: the room that the caller gave, and one computed once from the fonts'
 * bounding boxes, from which the area to draw is taken. As the runs are constant, the second stays
 * valid. The runs point to their fonts without owning them, so the object also keeps the movies
 * that these fonts belong to.
 */
#include "text/layout/line_display.h"

#include <algorithm>
#include <cmath>

#include "display/display_list.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "raster/raster.h"

namespace layout {
namespace {

struct Box {  // pixels, y upward
    // Starts inside out, so the first point sets all four sides; left > right means that nothing
    // was included.
    double left = INFINITY, right = -INFINITY, bottom = INFINITY, top = -INFINITY;

    void include(double x, double y) {
        left = std::min(left, x);
        right = std::max(right, x);
        bottom = std::min(bottom, y);
        top = std::max(top, y);
    }
};

// The platform makes styles that a font has no file for from its plain letters.
fonts::SfntFont::Box withMadeStyle(fonts::SfntFont::Box box, const fonts::SfntFont& font) {
    // With 2048 units to the em, bold adds 85 to the right and the top.
    constexpr int kSlant = 5, kThickening = 24;  // one unit for so many of the height, or of the em
    if (font.style & host::kBold) {
        box.xMax += font.unitsPerEm() / kThickening;
        box.yMax += font.unitsPerEm() / kThickening;
    }
    if (font.style & host::kItalic) {
        // Slanting moves a point by a fifth of its height: a yMax of 1900 pushes the right edge
        // out by 380, a yMin of -400 the left one by 80. The comparisons with 0 keep the box from
        // shrinking.
        box.xMin += std::min(box.yMin, 0) / kSlant;
        box.xMax += std::max(box.yMax, 0) / kSlant;
    }
    return box;
}

// As far as the font's largest glyphs would reach.
void includeRun(Box& box, const LineRun& run) {
    fonts::FontError ignored = fonts::FontError::kNone;
    const fonts::SfntFont::Box font = withMadeStyle(run.font->fontBoundingBox(ignored), *run.font);
    const auto scaled = [&](int32_t units) {
        return fonts::fix11MulDiv(units, run.fontSize, run.font->unitsPerEm());
    };
    for (const LineRun::Glyph& glyph : run.glyphs.unpack()) {
        // Two opposite corners are enough, as rotations are quarter turns and include() sorts the
        // sides.
        for (const auto& [x, y] : {std::pair{font.xMin, font.yMin}, std::pair{font.xMax, font.yMax}}) {
            const Offset corner = glyph.at.moved(scaled(x), scaled(y), run.rotation);
            box.include(toPixels(corner.x), toPixels(corner.y));
        }
    }
}

Rect inkBoundsOf(const std::vector<LineRun>& runs) {
    Box box;
    for (const LineRun& run : runs) includeRun(box, run);
    // Without glyphs the sides are still infinite, which has no integer value.
    if (box.left > box.right) box = {0, 0, 0, 0};
    const auto outward = [](double pixels, auto round) { return truncToInt(round(pixels * kTwipsPerPixel)); };
    const auto floor = [](double v) { return std::floor(v); };
    const auto ceil = [](double v) { return std::ceil(v); };
    // Here y turns downward, so top and bottom change sign. A box from 0 to 10.02 across ends at
    // 221 twips: 11.02 pixels are 220.4, rounded up.
    return {outward(box.left, floor), outward(box.right + 1, ceil), outward(-box.top, floor),
            outward(1 - box.bottom, ceil)};
}

}  // namespace

// Members are set up in the order of their declaration: the ink bounds must be read from `runs`,
// as the parameter has been moved from by then.
LineDisplay::LineDisplay(std::vector<LineRun> lineRuns, const Rect& bounds)
    : runs(std::move(lineRuns)), bounds_(bounds), inkBounds_(inkBoundsOf(runs)), fontOwners_(GC::of(this)) {
    for (const LineRun& run : runs) {
        const auto* const font = static_cast<const FontCharacter*>(run.font->owner);
        Movie* const owner = font ? font->movie : nullptr;
        if (owner && std::ranges::find(fontOwners_, owner, &Member<Movie>::get) == fontOwners_.end())
            fontOwners_.add(owner);
    }
}

// Null when there is no memory for the object.
LineDisplay* LineDisplay::create(Movie& movie, std::vector<LineRun> runs, const Rect& bounds) {
    Player& player = *movie.player;
    DisplayList& list = player.displayList;
    auto* const line = gcNew<LineDisplay>(player.gc, 0, std::move(runs), bounds);
    if (!line) return nullptr;
    line->character =
        movie.dictionary.own<Character>(&movie, CharacterDictionary::kTextLineId, kTextLineKind);
    line->timeline = &movie;  // keeps the character
    line->depth = kScriptListDepth;
    line->xScale = line->yScale = 100;
    line->flags = kVisible | kPlacedByScript;
    line->setRenderContext(list.stageRoot->cacheOwner());
    list.assignInstanceName(line);
    return line;
}

void LineDisplay::boundsThroughMatrix(const Matrix& toDevice, Rect* out) {
    constexpr int32_t kSoftEdge = 2;  // pixels
    toDevice.transformRect(inkBounds_, out);
    const Raster* const raster = targetRaster();
    // The margin is multiplied as the rectangle is in the raster's sub-pixels: at a scale of 4 it
    // is 8.
    out->outset(kSoftEdge * (raster ? raster->scale() : 1));
}

uint64_t LineDisplay::size() const {
    uint64_t bytes = sizeof *this + runs.size() * sizeof(LineRun);
    for (const LineRun& run : runs) bytes += run.glyphs.size();
    return bytes;
}

}  // namespace layout
