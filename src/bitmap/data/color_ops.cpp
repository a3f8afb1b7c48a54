/*
 * Computes pixels from a source and a destination, or from two whole targets. copyChannel(),
 * merge() and paletteMap() only supply a formula to combineStraight(), which unmultiplies strips
 * of both sides, applies it and stores the result in the destination's form. threshold() works on
 * stored pixels instead and goes through Transfer::combine(). haveSamePixels() and compare() take
 * their size from the first target, so the others must be at least as large.
 */
#include "bitmap/data/color_ops.h"

#include <cstring>

#include "bitmap/filters/kernels/kernels.h"

namespace {

constexpr int32_t kStrip = 256;  // pixels that are worked on together

// Each destination pixel becomes combine(source pixel, destination pixel), all three straight.
template <class Combine>
void combineStraight(const Transfer& transfer, Combine combine) {
    const FilterKernels& kernels = filterKernels();
    const bool opaque = !isTransparent(transfer.destination());
    const int32_t width = transfer.area().width();
    uint32_t source[kStrip], below[kStrip];
    for (int32_t y = 0; y < transfer.area().height(); ++y) {
        for (int32_t x = 0; x < width; x += kStrip) {
            // The last strip of a row may be shorter: a width of 600 gives 256, 256 and 88.
            const int32_t count = std::min(kStrip, width - x);
            uint32_t* const to = transfer.destRow(y) + x;
            kernels.unmultiply(transfer.sourceRow(y) + x, source, count);
            kernels.unmultiply(to, below, count);
            for (int32_t i = 0; i < count; ++i) below[i] = combine(source[i], below[i]);
            if (opaque) {
                // With full alpha, straight and premultiplied colours are equal, so setting the
                // alpha is enough here.
                for (int32_t i = 0; i < count; ++i) to[i] = below[i] | kOpaque;
            } else {
                kernels.premultiply(below, to, count);
            }
        }
    }
}

struct ChannelBits {
    int shift = 0;
    uint32_t mask = 0;

    // Only an exact match counts: kGreenChannel gives shift 8 and mask 0xFF00, while 3, being red
    // and green together, matches nothing and leaves both at 0.
    explicit ChannelBits(int32_t channel) {
        constexpr Channel kFromLowToHigh[] = {kBlueChannel, kGreenChannel, kRedChannel, kAlphaChannel};
        for (int i = 0; i < 4; ++i) {
            if (channel != kFromLowToHigh[i]) continue;
            shift = 8 * i;
            mask = 255u << shift;
        }
    }
};

}  // namespace

void copyChannel(const Transfer& transfer, int32_t sourceChannel, int32_t destChannel) {
    const ChannelBits from(sourceChannel), to(destChannel);
    combineStraight(transfer, [=](uint32_t s, uint32_t d) {
        // Red to alpha turns 0x00AB0000 into 0xAB and then 0xAB000000. The last mask matters when
        // the destination channel is unknown: its shift is 0, and the byte would otherwise land in
        // blue.
        return (d & ~to.mask) | ((s & from.mask) >> from.shift << to.shift & to.mask);
    });
}

void merge(const Transfer& transfer, const MergeMultipliers& multipliers) {
    combineStraight(transfer, [m = multipliers](uint32_t s, uint32_t d) {
        // A source of 200 over 100 with m = 64 gives (12800 + 19200) >> 8 = 125. Above 256 the
        // unsigned arithmetic wraps, and `& 255` keeps the result from spilling into the
        // neighbouring channel.
        auto mix = [](uint32_t s, uint32_t d, uint32_t m) { return (s * m + d * (256 - m)) >> 8 & 255; };
        return makePixel(mix(alphaOf(s), alphaOf(d), m.alpha), mix(redOf(s), redOf(d), m.red),
                         mix(greenOf(s), greenOf(d), m.green), mix(blueOf(s), blueOf(d), m.blue));
    });
}

PaletteMap::PaletteMap() {
    for (uint32_t i = 0; i < 256; ++i) {
        alpha[i] = i << 24;
        red[i] = i << 16;
        green[i] = i << 8;
        blue[i] = i;
    }
}

void paletteMap(const Transfer& transfer, const PaletteMap& map) {
    combineStraight(transfer, [&map](uint32_t s, uint32_t) {
        // Entries are whole words that are added, not joined, so carries pass upwards: 0xFF from
        // blue and 0x01 from green make 0x100.
        return map.alpha[alphaOf(s)] + map.red[redOf(s)] + map.green[greenOf(s)] + map.blue[blueOf(s)];
    });
}

std::optional<ThresholdTest::Operation> ThresholdTest::operationNamed(std::string_view sign) {
    constexpr std::string_view kSigns[] = {"<", ">", "==", "!=", "<=", ">="};
    const auto* found = std::ranges::find(kSigns, sign);
    // The position in kSigns is the enum's value, so both must keep the same order; "==" at 2 is
    // kEqual. An unknown sign gives nullopt.
    return found == std::end(kSigns) ? std::nullopt : std::optional(Operation(found - kSigns));
}

int32_t threshold(const Transfer& transfer, const ThresholdTest& test) {
    // By operation: whether it holds for a pixel below, at and above the threshold.
    constexpr uint32_t kOutcomes[] = {0b001, 0b100, 0b010, 0b101, 0b011, 0b110};
    const uint32_t outcomes = kOutcomes[test.operation], limit = test.threshold & test.mask;
    const uint32_t alpha = isTransparent(transfer.destination()) ? 0 : kOpaque;
    int32_t count = 0;
    transfer.combine([=, &count](uint32_t s, uint32_t d) {
        const uint32_t value = s & test.mask;
        // The shift is 0 below the limit, 1 at it and 2 above. For "<=", 0b011 with an equal value
        // is shifted by 1 and yields 1.
        const uint32_t holds = outcomes >> ((value >= limit) + (value > limit)) & 1;
        const uint32_t otherwise = test.copySource ? s : d;
        count += holds;
        // `-holds` is all ones or 0, which selects test.color or `otherwise` without a branch.
        return (otherwise ^ ((otherwise ^ test.color) & -holds)) | alpha;
    });
    return count;
}

bool haveSamePixels(const RasterTarget& first, const RasterTarget& second) {
    for (int32_t y = 0; y < first.height(); ++y) {
        // Compares stored bytes, and only width * 4 of each row, so whatever follows a row in
        // memory has no influence.
        if (std::memcmp(pixelAddress(first, 0, y), pixelAddress(second, 0, y), size_t(first.width()) * 4))
            return false;
    }
    return true;
}

void compare(const RasterTarget& first, const RasterTarget& second, RasterTarget& out) {
    const FilterKernels& kernels = filterKernels();
    uint32_t p[kStrip], q[kStrip];
    auto difference = [](uint32_t p, uint32_t q) {
        const uint32_t colors = makePixel(0, (redOf(p) - redOf(q)) & 255, (greenOf(p) - greenOf(q)) & 255,
                                          (blueOf(p) - blueOf(q)) & 255);
        // Differences wrap within a byte: 10 - 20 becomes 246. Equal colours with alphas 0x80 and
        // 0xFF give 0x81FFFFFF, and identical pixels give 0x00FFFFFF, which has no alpha.
        return colors ? colors | kOpaque : (alphaOf(p) - alphaOf(q)) << 24 | ~kOpaque;
    };
    for (int32_t y = 0; y < first.height(); ++y) {
        for (int32_t x = 0; x < first.width(); x += kStrip) {
            const int32_t count = std::min(kStrip, first.width() - x);
            kernels.unmultiply(pixelAddress(first, x, y), p, count);
            kernels.unmultiply(pixelAddress(second, x, y), q, count);
            for (int32_t i = 0; i < count; ++i) p[i] = difference(p[i], q[i]);
            kernels.premultiply(p, pixelAddress(out, x, y), count);
        }
    }
}
