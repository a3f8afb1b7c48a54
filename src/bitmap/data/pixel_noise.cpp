/*
 * Fills targets with seeded noise and dissolves pictures pixel by pixel. noise() draws straight
 * from Random, one value after the other, while perlinNoise() uses Random just to build a Lattice,
 * after which each row can be computed by itself and shared among threads. Slots decides for both
 * how many values a pixel takes and where they go. pixelDissolve() has a generator of its own, a
 * shift register whose states are read as pixel coordinates. The number and order of draws are
 * part of the result: one draw more or less changes everything after it.
 */
#include "bitmap/data/pixel_noise.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>

#include "bitmap/data/for_rows.h"
#include "bitmap/data/pixel_ops.h"
#include "foundation/numbers.h"

namespace {

// The "minimal standard" generator of Park and Miller.
class Random {
  public:
    // Brings any seed into 1 to kModulus - 1, as a state of 0 would stay 0. Seed 0 becomes 1, and
    // -5 becomes 6.
    explicit Random(int32_t seed)
        : state_(seed <= 0 ? 1 - seed % (kModulus - 1) : std::min(seed, kModulus - 1)) {}

    uint32_t next() {
        const uint64_t product = uint64_t{state_} * 16807;
        // Remainder without a division: 2^31 leaves 1 when divided by kModulus, so the high part
        // can be added to the low one. The high part is below 16807, so one subtraction is enough
        // afterwards.
        state_ = uint32_t((product & kModulus) + (product >> 31));
        if (state_ >= uint32_t{kModulus}) state_ -= kModulus;
        return state_;
    }

  private:
    static constexpr int32_t kModulus = 0x7FFFFFFF;
    uint32_t state_;
};

// The values that are drawn for a pixel, in their order, and which channels each one goes to.
struct Slots {
    int colorCount = 0;
    uint32_t colors[3];  // 1 in each of its channels
    bool hasAlpha;       // follows the colours

    // Drawn values are multiplied by these masks, so 0x010101 copies one value to all three
    // colours. An opaque target has no alpha slot, and no value is drawn for one.
    Slots(const RasterTarget& target, const NoiseSettings& settings)
        : hasAlpha(isTransparent(target) && settings.channels & kAlphaChannel) {
        if (settings.grayscale) {
            colors[colorCount++] = 0x010101;
            return;
        }
        for (int i = 0; i < 3; ++i) {
            if (settings.channels & kRedChannel << i) colors[colorCount++] = 0x010000 >> 8 * i;
        }
    }
};

// --- Perlin noise, as the turbulence filter of SVG has it

using SlotValues = double __attribute__((vector_size(16)));  // of two slots
constexpr int kLatticeSize = 256;
// Added to positions so that moderate negative offsets still land on positive cells. It is a
// multiple of 256 and so does not change which lattice entry a cell takes.
constexpr int64_t kPositionBias = 4096;

struct Lattice {
    struct Gradient {
        SlotValues x, y;
    };
    uint8_t order[kLatticeSize];
    Gradient gradients[2][kLatticeSize];  // for slots 0 and 1, and for 2 and 3

    // Gradients for all four slots are drawn, used or not, before the shuffle, so the tables
    // depend on nothing but the seed.
    explicit Lattice(int32_t seed) {
        Random random(seed);
        auto component = [&] { return (int(random.next() % 512) - 256) / 256.0; };
        for (int slot = 0; slot < 4; ++slot) {
            for (Gradient& gradient : gradients[slot / 2]) {
                // x must be drawn before y. A pair of zeros has no direction and stays a zero
                // gradient.
                const double x = component(), y = component(), length = std::sqrt(x * x + y * y);
                gradient.x[slot % 2] = length ? x / length : 0;
                gradient.y[slot % 2] = length ? y / length : 0;
            }
        }
        std::iota(order, order + kLatticeSize, 0);
        // Each swap picks from all 256 entries, not just from those up to i; narrowing the range
        // would give other pictures for the same seed.
        for (int i = kLatticeSize - 1; i > 0; --i) std::swap(order[i], order[random.next() % kLatticeSize]);
    }
};

// Where a column or a row lies in the lattice of one octave.
struct LatticePlace {
    double fraction, weight;
    uint8_t before, after;
    bool isTooFar;  // for 64 bits: the octave adds nothing there
};

// One direction of the picture.
class Axis {
  public:
    Axis(double base, int32_t size, bool stitch) : frequency_(base ? 1 / std::fabs(base) : 0) {
        if (!stitch) return;
        if (frequency_) {
            // Stitching needs a whole number of cells across the picture, so the frequency moves
            // to the nearer neighbour by ratio. Size 100 and base 30 make 3.33 cells: low is 0.03,
            // high 0.04, and low wins with 3 cells. With less than one cell, low is 0, the
            // division gives infinity, and high wins.
            const double low = std::floor(size * frequency_) / size,
                         high = std::ceil(size * frequency_) / size;
            frequency_ = frequency_ / low < high / frequency_ ? low : high;
        }
        period_ = roundToInt64(size * frequency_);
    }

    LatticePlace place(double pixel, int octave) const {
        const double position = pixel * std::ldexp(frequency_, octave) + kPositionBias;
        // The frequency doubles with each octave, and so does the period.
        const int64_t cell = roundToInt64(position - 0.5), period = int64_t(uint64_t(period_) << octave);
        // With a period of 3, cell 4099 becomes 4096, so the right edge meets the gradients of the
        // left one. A period of 0 leaves the cell as it is; the cast then repeats the lattice
        // every 256 cells.
        auto wrapped = [&](int64_t i) { return uint8_t(i >= period + kPositionBias ? i - period : i); };
        const double t = position - double(cell);
        // The weight 3t² - 2t³ is flat at both ends, which hides the borders between cells.
        return {t, t * t * (3 - 2 * t), wrapped(cell), wrapped(cell + 1), std::fabs(position) >= 0x1p62};
    }

  private:
    double frequency_;
    int64_t period_ = 0;  // cells of the first octave after which it begins again; 0: never
};

// Adds one octave of two slots to a row of sums.
void addOctave(const Lattice& lattice, int pair, const LatticePlace* columns, const LatticePlace& row,
               double amplitude, bool fractal, SlotValues* sums, int32_t width) {
    using Bits = uint64_t __attribute__((vector_size(16)));
    // Clearing the top bit of a double makes it its absolute value.
    const uint64_t kept = fractal ? ~uint64_t{0} : ~uint64_t{0} >> 1;  // turbulence drops the sign
    const double above = row.fraction, below = row.fraction - 1, rowWeight = row.weight;
    struct Corner {
        SlotValues slope, level;  // the gradient's x, and what its y adds in this row
    } corners[4] = {};
    int cell = -1;
    for (int32_t x = 0; x < width; ++x) {
        const LatticePlace& column = columns[x];
        if (column.isTooFar) continue;
        // Neighbouring pixels mostly share a cell, so its corners are kept until it changes. The
        // key holds both sides because stitching can wrap `after` alone; -1 matches no pair of
        // bytes.
        if (cell != (column.before << 8 | column.after)) {
            cell = column.before << 8 | column.after;
            auto corner = [&](uint8_t across, uint8_t down, double distance) {
                const auto& gradient =
                    lattice.gradients[pair][lattice.order[uint8_t(lattice.order[across] + down)]];
                return Corner{gradient.x, distance * gradient.y};
            };
            corners[0] = corner(column.before, row.before, above);
            corners[1] = corner(column.after, row.before, above);
            corners[2] = corner(column.before, row.after, below);
            corners[3] = corner(column.after, row.after, below);
        }
        auto between = [&](const Corner& left, const Corner& right) {
            const SlotValues u = column.fraction * left.slope + left.level;
            const SlotValues v = (column.fraction - 1) * right.slope + right.level;
            return u + column.weight * (v - u);
        };
        const SlotValues top = between(corners[0], corners[1]), bottom = between(corners[2], corners[3]);
        // Each octave blends across, then down, and adds its part to the earlier ones.
        sums[x] += SlotValues(Bits(top + rowWeight * (bottom - top)) & kept) * amplitude;
    }
}

// `sums`: those of slots 0 and 1 for the whole row, then those of slots 2 and 3.
void storeSums(const SlotValues* sums, const Slots& slots, bool fractal, uint32_t* row, int32_t width) {
    for (int32_t x = 0; x < width; ++x) {
        auto value = [&](int slot, int32_t most) {
            const double sum = sums[slot / 2 * width + x][slot % 2];
            // Fractal sums run around 0 and are moved to the middle: -255 gives 0, 0 gives 127,
            // 255 gives 255.
            return uint32_t(std::clamp(fractal ? roundToInt(sum + 255) >> 1 : roundToInt(sum), 0, most));
        };
        const uint32_t alpha = slots.hasAlpha ? value(slots.colorCount, 255) : 255;
        uint32_t pixel = alpha << 24;
        // Colours are capped at alpha, not multiplied by it, which keeps the pixel valid as a
        // premultiplied one: with alpha 100, a colour of 180 is stored as 100.
        for (int slot = 0; slot < slots.colorCount; ++slot) pixel |= value(slot, alpha) * slots.colors[slot];
        row[x] = pixel;
    }
}

// By the number of bits: feedback that takes a shift register through all its values but 0.
constexpr uint32_t kDissolveTaps[33] = {
    0,         0,         0x3,        0x6,        0xC,        0x14,      0x30,     0x60,      0xB8,
    0x110,     0x240,     0x500,      0xCA0,      0x1B00,     0x3500,    0x6000,   0xB400,    0x12000,
    0x20400,   0x72000,   0x90000,    0x140000,   0x300000,   0x420000,  0xD80000, 0x1200000, 0x3880000,
    0x7200000, 0x9000000, 0x14000000, 0x32800000, 0x48000000, 0xA3000000};

}  // namespace

void noise(RasterTarget& target, const NoiseSettings& settings, uint8_t low, uint8_t high) {
    const Slots slots(target, settings);
    Random random(settings.seed);
    // The range includes both ends: 10 to 20 is a remainder by 11, plus 10.
    auto draw = [&, range = high - low + 1u] { return random.next() % range + low; };
    for (int32_t y = 0; y < target.height(); ++y) {
        uint32_t* row = pixelAddress(target, 0, y);
        for (int32_t x = 0; x < target.width(); ++x) {
            uint32_t pixel = kOpaque;
            for (int slot = 0; slot < slots.colorCount; ++slot) pixel |= draw() * slots.colors[slot];
            // Alpha is drawn after the colours, and only if it has a slot.
            row[x] = slots.hasAlpha ? scalePixelAlpha(pixel, draw()) : pixel;
        }
    }
}

void perlinNoise(RasterTarget& target, const PerlinSettings& settings, WorkerPool* workers) {
    // Later octaves are too faint to matter, at 255 / 2^60 or less. The limit also keeps the shift
    // of the period in Axis::place() below 64 bits.
    constexpr size_t kOctavesThatShow = 60;
    const int octaves = int(std::min(settings.octaves.size(), kOctavesThatShow));
    const int32_t width = target.width();
    const Slots slots(target, settings);
    // Three colours and alpha take two pairs; gray with or without alpha takes one.
    const int pairs = (slots.colorCount + slots.hasAlpha + 1) / 2;
    const Lattice lattice(settings.seed);
    const Axis across(settings.baseX, width, settings.stitch),
        down(settings.baseY, target.height(), settings.stitch);

    // Column places are the same in every row, so they are worked out once, octave after octave,
    // and the threads just read them.
    std::vector<LatticePlace> columns;
    for (int octave = 0; octave < octaves; ++octave) {
        for (int32_t x = 0; x < width; ++x)
            columns.push_back(across.place(x + settings.octaves[octave].x, octave));
    }
    forRows(workers, target.height(), int64_t{width} * (octaves + 1) * pairs,
            [&](int32_t first, int32_t end) {
                std::vector<SlotValues> sums;
                for (int32_t y = first; y < end; ++y) {
                    sums.assign(size_t(width) * pairs, SlotValues{});
                    for (int octave = 0; octave < octaves; ++octave) {
                        const LatticePlace row = down.place(y + settings.octaves[octave].y, octave);
                        for (int pair = 0; pair < pairs && !row.isTooFar; ++pair)
                            addOctave(lattice, pair, &columns[size_t(octave) * width], row,
                                      std::ldexp(255.0, -octave), settings.fractalNoise,
                                      &sums[size_t(pair) * width], width);
                    }
                    storeSums(sums.data(), slots, settings.fractalNoise, pixelAddress(target, 0, y), width);
                }
            });
}

Dissolved pixelDissolve(const RasterTarget& source, RasterTarget& destination, Rect sourceRect,
                        Point destPoint, uint32_t seed, int32_t count, uint32_t fillColor) {
    Rect area = rectAt(destPoint, sourceRect);
    // From here on both sides are at least 2, so the register has at least 2 bits and a valid
    // entry in the table.
    if (!clipCopyRects(source, destination, &sourceRect, &area) || area.width() == 1 || area.height() == 1)
        return {seed, Rect()};
    const bool fills = &source == &destination;
    if (fills) area = sourceRect;
    const uint32_t alpha = isTransparent(destination) ? 0 : kOpaque;
    auto dissolve = [&](uint32_t x, uint32_t y) {
        *pixelAddress(destination, area.xmin + x, area.ymin + y) =
            (fills ? fillColor : *pixelAddress(source, sourceRect.xmin + x, sourceRect.ymin + y)) | alpha;
    };

    const uint32_t width = area.width(), height = area.height();
    // Width 100 and height 50 take 7 and 6 bits: a register of 13, with taps 0x1B00.
    const int columnBits = std::bit_width(width - 1);
    const uint32_t taps = kDissolveTaps[columnBits + std::bit_width(height - 1)];
    // The sequence repeats, once the surplus bits of a large seed have left the register.
    constexpr int32_t kLeadIn = 32;
    const int32_t period = int32_t(width * height - 1);
    // Whole rounds are left out, since they would only repeat. For 10 by 10 pixels the period is
    // 99, and a count of 1000 becomes 32 + 99 + 77 = 208, which is 8 rounds less and ends in the
    // same state.
    if (count > kLeadIn + 2 * period) count = kLeadIn + period + (count - kLeadIn) % period;

    // The register does not run through 0, so the corner is done up front, whatever the count, and
    // is not counted.
    dissolve(0, 0);
    uint32_t state = seed ? seed : taps;
    // For 4 by 4 pixels the taps are 0xC: states 1, 12 and 6 name the pixels (1, 0), (0, 3) and
    // (2, 1). States outside the area are passed over without using up the count.
    for (; count > 0; state = state >> 1 ^ (state & 1 ? taps : 0)) {
        const uint32_t x = state & ((1u << columnBits) - 1), y = state >> columnBits;
        if (x >= width || y >= height) continue;
        dissolve(x, y);
        --count;
    }
    // This state has not been used yet, so a call that takes it as its seed continues where this
    // one stopped.
    return {state, area};
}
