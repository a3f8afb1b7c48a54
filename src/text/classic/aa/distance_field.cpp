/*
 * Renders a glyph as a signed distance field and turns the distances into coverage. A copy of the
 * shape's points is placed on the picture's pixels, fitted to the grid if asked, and given to the
 * field, which cuts curves into straight pieces. A piece lowers the squared distances near it and
 * notes where it crosses the rows; only when the distances are taken do the crossings give them
 * their sign. The two cut-offs then make them one byte a pixel, or three colour channels.
 */
#include "text/classic/aa/distance_field.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "foundation/geometry/point.h"
#include "foundation/numbers.h"
#include "text/classic/aa/distance_shape.h"
#include "text/classic/aa/outline_fitting.h"

namespace {

// Distances are pixels in both directions, however many samples a pixel has. They are measured only in a band
// around the outline: the work grows with its length, not with the picture's area.
class DistanceField {
  public:
    DistanceField(int width, int height, int samplesPerPixel, float reach)
        : columns_(width * samplesPerPixel),
          rows_(height),
          perPixel_(float(samplesPerPixel)),
          reach_(reach),
          samples_(size_t(columns_) * rows_, kFar * kFar),
          crossings_(samples_.size()) {}

    // The outline must open with a move, and a control must stand right before its anchor, as an
    // anchor looks back at the point before it. Contours must end where they began: nothing here
    // closes them, and a gap would upset the winding.
    void addOutline(const GlyphOutline& outline) {
        FloatPoint pen{};
        for (size_t i = 0; i < outline.size(); ++i) {
            const FloatPoint point{outline[i].x, outline[i].y};
            if (outline[i].kind == OutlinePoint::kControl) continue;
            if (outline[i].kind == OutlinePoint::kAnchor) {
                const OutlinePoint& before = outline[i - 1];
                before.kind == OutlinePoint::kControl ? addCurve(pen, {before.x, before.y}, point)
                                                      : addPiece(pen, point);
            }
            pen = point;
        }
    }

    // Row after row. What the outline winds around is inside.
    std::vector<float> takeDistances() {
        for (size_t row = 0; row < samples_.size(); row += columns_) {
            int winding = 0;
            for (size_t i = row; i < row + columns_; ++i) {
                winding += crossings_[i];
                // A sample outside the band of every piece still holds kFar squared and becomes
                // 1000 or -1000, by the winding alone.
                samples_[i] = winding ? std::sqrt(samples_[i]) : -std::sqrt(samples_[i]);
            }
        }
        return std::move(samples_);
    }

  private:
    static constexpr float kFar = 1000;

    // The first index at or after a place; firstBehind() gives the first strictly after it. 2.3
    // gives 3 in both, 2 gives 2 and 3. Clamping keeps them usable as loop bounds outside the
    // picture.
    static int firstFrom(float at, int count) {
        return truncToInt(std::clamp(std::ceil(at), 0.0f, float(count)));
    }
    static int firstBehind(float at, int count) { return firstFrom(std::floor(at) + 1, count); }

    void addCurve(FloatPoint from, FloatPoint control, FloatPoint to) {
        const float bendX = control.x - (from.x + to.x) / 2, bendY = control.y - (from.y + to.y) / 2;
        // A curve strays from its chord by half the bend, and n pieces divide that by n squared,
        // so the error stays under a tenth of a sample: a bend of 5 gives sqrt(25) + 1 = 6 pieces
        // and 5 / 2 / 36 = 0.07.
        const int pieces = truncToInt(std::sqrt(5 * std::hypot(bendX * perPixel_, bendY))) + 1;
        FloatPoint pen = from;
        for (int k = 1; k < pieces; ++k) {
            const float t = float(k) / float(pieces), bulge = 2 * t * (1 - t);
            const FloatPoint next{from.x + (to.x - from.x) * t + bendX * bulge,
                                  from.y + (to.y - from.y) * t + bendY * bulge};
            addPiece(pen, next);
            pen = next;
        }
        addPiece(pen, to);
    }

    void addPiece(FloatPoint from, FloatPoint to) {
        const float dx = to.x - from.x, dy = to.y - from.y, squared = dx * dx + dy * dy;
        const auto [bottom, top] = std::minmax(from.y, to.y);
        const int left = firstFrom((std::min(from.x, to.x) - reach_) * perPixel_, columns_);
        const int right = firstBehind((std::max(from.x, to.x) + reach_) * perPixel_, columns_);
        // A piece with next to no length gets 0 here, so `along` is 0 and distances are measured
        // from its start.
        const float step = 1 / perPixel_, perSquared = squared > 1e-12f ? 1 / squared : 0;
        for (int row = firstFrom(bottom - reach_, rows_), end = firstBehind(top + reach_, rows_); row < end;
             ++row) {
            float* line = &samples_[size_t(row) * columns_];
            const float y = float(row) - from.y;
            for (int column = left; column < right; ++column) {
                const float x = float(column) * step - from.x;
                const float along = std::min(std::max((x * dx + y * dy) * perSquared, 0.0f), 1.0f);
                const float offX = x - along * dx, offY = y - along * dy;
                line[column] = std::min(line[column], offX * offX + offY * offY);
            }
        }
        // A row through a corner belongs to the piece above it.
        for (int row = firstFrom(bottom, rows_), end = firstFrom(top, rows_); row < end; ++row) {
            // A crossing left of the picture is clamped to column 0 and still counts for the whole
            // row; one behind the last sample has nothing to change and is dropped. Horizontal
            // pieces never get here, so dy is not 0.
            const int column = firstBehind((from.x + (float(row) - from.y) / dy * dx) * perPixel_, columns_);
            if (column < columns_) crossings_[size_t(row) * columns_ + column] += dy > 0 ? 1 : -1;
        }
    }

    const int columns_, rows_;
    const float perPixel_, reach_;
    std::vector<float> samples_;  // squared, until they are taken
    std::vector<int> crossings_;  // of the outline since the sample before
};

// Cut-offs that are equal or swapped make a hard edge: an early return catches the distance before
// the division. With -0.5 and 0.5, distance 0 gives 127.5, so 127 with rounding 0 and 128 with
// 0.5.
uint32_t coverage(float distance, const GlyphRenderParams& params, float rounding) {
    const float outside = params.outsideCutoff, inside = params.insideCutoff;
    if (distance < outside) return 0;
    if (distance >= inside) return 255;
    return std::clamp(truncToInt((distance - outside) / (inside - outside) * 255 + rounding), 0, 255);
}

// Draws the three toward their grey until they are no farther from it than `limit`, together.
uint32_t withLessFringe(int red, int green, int blue, int limit) {
    const int grey = red * 299 / 1000 + green * 587 / 1000 + blue * 114 / 1000;
    const int deviation = std::abs(red - grey) + std::abs(green - grey) + std::abs(blue - grey);
    // The grey's terms are cut to whole numbers, so white comes to 76 + 149 + 29 = 254; equal
    // channels are kept to stay clear of that.
    const bool keep = deviation <= limit || (red == green && green == blue);
    // With limit 32, pure red has grey 76 and deviation 331, and becomes 76 + 179 * 32 / 331 = 93,
    // with 69 in the two others.
    auto tamed = [&](int channel) { return keep ? channel : grey + (channel - grey) * limit / deviation; };
    return tamed(red) << 16 | tamed(green) << 8 | tamed(blue);
}

// Green lies on the pixel's own sample, red on the one before it, blue on the one behind.
void writeColorRow(const float* distances, int width, const GlyphRenderParams& params, uint8_t* out) {
    const int fringe = params.movieVersion < 9 ? 3 * 255 : params.movieVersion == 9 ? 0 : 32;
    uint32_t emptyBehind = 255;
    // From right to left, as an empty pixel keeps in its top byte how many more empty ones follow
    // it, up to 255: ink, two empty pixels, ink gives 0, 1, 0, 0. A run that reaches the right
    // edge counts as 255.
    for (int i = width - 1; i >= 0; --i) {
        auto channel = [&](int sample) { return sample < 0 ? 0 : coverage(distances[sample], params, 0.5f); };
        uint32_t pixel = withLessFringe(channel(3 * i - 1), channel(3 * i), channel(3 * i + 1), fringe);
        const bool empty = pixel == 0;
        if (empty) pixel = emptyBehind << 24;
        emptyBehind = empty ? std::min(emptyBehind + 1, 255u) : 0;
        std::memcpy(out + 4 * i, &pixel, sizeof pixel);
    }
}

// Upright strokes go between samples, not between pixels: with three to a pixel they stay nearly where they
// are.
void fitToSamples(GlyphOutline* outline, float pixelSize, int samplesPerPixel) {
    const auto perPixel = float(samplesPerPixel);
    for (OutlinePoint& point : *outline) point.x *= perPixel;
    fitOutline(outline, pixelSize);
    for (OutlinePoint& point : *outline) point.x /= perPixel;
}

}  // namespace

GlyphImage renderGlyph(const DistanceShape& shape, const GlyphRenderParams& params, const GlyphPlacement& p) {
    constexpr float kWidestBand = 64;  // scripts may give any cut-offs
    const int samplesPerPixel = params.lcd ? 3 : 1;
    GlyphOutline outline = shape.points;
    for (OutlinePoint& point : outline)
        point = {p.m00 * point.x + p.m01 * point.y + p.tx, p.m10 * point.x + p.m11 * point.y + p.ty,
                 point.kind};
    if (params.gridFit == GridFit::kOutline) fitToSamples(&outline, params.size, samplesPerPixel);

    const float band = std::fmax(std::abs(params.outsideCutoff), std::abs(params.insideCutoff));
    DistanceField field(p.width, p.height, samplesPerPixel, std::fmin(band, kWidestBand));
    field.addOutline(outline);
    const std::vector<float> distances = field.takeDistances();

    GlyphImage image{static_cast<uint16_t>(p.width), static_cast<uint16_t>(p.height), params.lcd != 0, {}};
    image.pixels.resize(size_t(p.width) * p.height * (params.lcd ? 4 : 1));
    if (params.lcd) {
        for (size_t at = 0; at < size_t(p.width) * p.height; at += p.width)
            writeColorRow(&distances[3 * at], p.width, params, &image.pixels[4 * at]);
    } else {
        std::ranges::transform(distances, image.pixels.begin(),
                               [&](float d) { return coverage(d, params, 0); });
    }
    return image;
}
