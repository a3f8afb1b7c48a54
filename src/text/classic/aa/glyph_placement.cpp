/*
 * Works out where a glyph's picture lies on the pixel grid and which matrix takes its shape there.
 * placeGlyph first stretches and shifts the em according to the grid fitting, then turns it, and
 * last lets frame split the result into a whole pixel origin and a remainder kept in tx and ty.
 * The remaining functions answer questions about angles and characters on which the choice of
 * fitting rests.
 */
#include "text/classic/aa/glyph_placement.h"

#include <algorithm>
#include <cmath>

#include "foundation/numbers.h"
#include "player/movie/movie.h"
#include "text/classic/aa/distance_shape.h"

namespace {

constexpr float kThird = 1.0f / 3;

float stretchTo(float fitted, float size) {
    return size != 0 && fitted != 0 ? fitted / size : 1;
}

// The shortest way to the middle between two samples.
float toBoundary(float at, bool centred) {
    // With 0.5 the way stays above -0.5 by itself; only 0.495 can pass it: 3.998 gives -0.503,
    // which becomes 0.497.
    const float shift = std::floor(at) + (centred ? 0.5f : 0.495f) - at;
    return shift <= -0.5f ? shift + 1 : shift;
}

float toThird(float shift) {
    return shift < -kThird / 2 ? shift + kThird : shift >= kThird / 2 ? shift - kThird : shift;
}

// The picture around the mapped square, which begins at (x, y) so far.
void frame(GlyphPlacement* p, float x, float y, bool thirds) {
    // A corner of the turned square lies lowest where the negative parts of the matrix add up, so
    // the picture begins there at any angle.
    const float left = std::min(p->m00, 0.0f) + std::min(p->m01, 0.0f);
    const float bottom = std::min(p->m10, 0.0f) + std::min(p->m11, 0.0f);
    p->width = truncToInt(std::abs(p->m00) + std::abs(p->m01) + (thirds ? 2 - kThird : 1));
    p->height = truncToInt(std::abs(p->m10) + std::abs(p->m11) + 1);
    // Floor comes before the conversion because truncation would round negative places the wrong
    // way.
    p->originX = truncToInt(std::floor(left + x + (thirds ? kThird / 2 : 0.5f)));
    p->originY = truncToInt(std::floor(bottom + y + 0.5f));
    p->tx = x - float(p->originX);
    p->ty = y - float(p->originY);
}

}  // namespace

float zoneStretch(const AlignmentZone& zone, float pixelsPerEm, bool thirds) {
    const float width = zone.size * pixelsPerEm;
    // 2.3 pixels become 2, or 7/3 with thirds. A zone that rounds to nothing keeps its width,
    // since stretchTo then gives 1.
    return stretchTo(thirds ? std::trunc(3 * width + 0.5f) / 3 : std::trunc(width + 0.5f), width);
}

GlyphPlacement placeGlyph(const DistanceShape& shape, const GlyphRenderParams& params) {
    // Version 8 takes a pixel's corner for its centre.
    const bool centred = params.movieVersion >= 9;
    float x = params.x - (centred ? 0.5f : 0), y = params.y - (centred ? 0.5f : 0);
    float emX = params.size * params.scaleX, emY = params.size * params.scaleY;
    const bool subpixel = params.gridFit == GridFit::kSubpixel;
    GlyphPlacement p{};

    if (params.gridFit == GridFit::kOutline) {
        x += std::floor(params.x + 0.5f) - params.x;
        y += std::floor(params.y + 0.5f) - params.y;
    } else if (params.gridFit != GridFit::kNone) {
        if (const auto& zone = shape.zones.x) {
            emX *= zoneStretch(*zone, emX, subpixel);
            // Uses the em that is already stretched: the zone's start has moved with it.
            p.shiftX = toBoundary(x + emX * zone->start, centred);
            if (subpixel) p.shiftX = toThird(p.shiftX);
            x += p.shiftX;
        }
        if (const auto& zone = shape.zones.y) {
            const float start = y + emY * zone->start, height = emY * zone->size;
            // Heights round up from a fifth: 1.3 becomes 2, but 1.1 becomes 1.
            emY *= stretchTo(std::trunc(height + 0.8f), height);
            // The stretch would carry the zone's start away, so y is worked back from the start as
            // it was before.
            y = start + toBoundary(start, centred) - emY * zone->start;
        }
    }

    const float sx = emX / shape.emUnit, sy = emY / shape.emUnit;
    const float cos = std::cos(params.angle), sin = std::sin(params.angle);
    p.m00 = sx * cos;
    p.m01 = -sy * sin;
    p.m10 = sx * sin;
    p.m11 = sy * cos;
    frame(&p, x - p.m00 * shape.offsetX - p.m01 * shape.offsetY,
          y - p.m10 * shape.offsetX - p.m11 * shape.offsetY, params.lcd || subpixel);
    return p;
}

static long degreesOf(float angle) {
    return std::lrint(angle / 3.141 * 180);
}

bool isAlongPixels(float angle) {
    return degreesOf(angle) % 90 == 0;
}

bool isUpright(float angle) {
    return degreesOf(angle) % 180 != 0;
}

bool fitsOutline(const FontCharacter& font, char16_t code) {
    constexpr std::pair<char16_t, char16_t> kRanges[] = {
        {0x2E80, 0x2FD5}, {0x3005, 0x3005}, {0x3007, 0x3007}, {0x3021, 0x3029}, {0x3038, 0x303B},
        {0x3041, 0x3096}, {0x309D, 0x309F}, {0x3400, 0x4DB5}, {0x4E00, 0x9FFF}, {0xF900, 0xFAD9}};
    return code >= kRanges[0].first && getMovieVersion(font.movie) >= 10 &&
           std::ranges::any_of(kRanges,
                               [code](auto range) { return code >= range.first && code <= range.second; });
}
