/*
 * Derives the division of the high band from a header and the sampling rate. The master bands come
 * first, laid out evenly or by octaves between a start and a stop subband. The high resolution is
 * what lies above the crossover, the low resolution joins its bands in pairs, and the noise bands
 * group those of the low one. Patches say which low subbands are copied where, and the limiter
 * bands are built last from the low edges and the patches. Settings that allow no valid division
 * give an empty result.
 */
#include "media/sound/aac/sbr/bands.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "media/sound/aac/sbr/qmf.h"

namespace aac {
namespace {

using Widths = std::vector<int>;

// Halves go up, also below zero: 2.5 becomes 3 and -0.5 becomes 0.
int nearest(double value) {
    return int(std::floor(value + 0.5));
}

int subbandAt(double frequency, int32_t rate) {
    // Subbands lie rate / (2 * kSubbands) Hz apart.
    return nearest(frequency * 2 * kSubbands / rate);
}

double octaves(int from, int to) {
    return std::log2(double(to) / from);
}

// Of `count` bands that are equal on a scale of octaves; the narrowest first.
Widths geometricWidths(int from, int to, int count) {
    // Rounding the edges rather than the widths makes the widths add up exactly to the range. From
    // 10 to 20 in 4 bands the edges are 10, 12, 14, 17, 20. Rounding can upset the order of the
    // widths, hence the sort.
    const auto edge = [&](int i) { return nearest(from * std::pow(double(to) / from, double(i) / count)); };
    Widths widths;
    for (int i = 0; i < count; i++) widths.push_back(edge(i + 1) - edge(i));
    std::ranges::sort(widths);
    return widths;
}

// One row holds for rates up to its highestRate. The offsets, in subbands, are chosen by the
// header's start code.
struct RateLimits {
    int32_t highestRate;
    int lowestStart;  // in Hz; the lowest stop is twice that
    int mostSubbands;
    int8_t startOffsets[16];
};
constexpr RateLimits kRateLimits[] = {
    {16000, 3000, 48, {-8, -7, -6, -5, -4, -3, -2, -1, 0, 1, 2, 3, 4, 5, 6, 7}},
    {22050, 3000, 48, {-5, -4, -3, -2, -1, 0, 1, 2, 3, 4, 5, 6, 7, 9, 11, 13}},
    {24000, 3000, 48, {-5, -3, -2, -1, 0, 1, 2, 3, 4, 5, 6, 7, 9, 11, 13, 16}},
    {32000, 4000, 48, {-6, -4, -2, -1, 0, 1, 2, 3, 4, 5, 6, 7, 9, 11, 13, 16}},
    {44100, 4000, 35, {-4, -2, -1, 0, 1, 2, 3, 4, 5, 6, 7, 9, 11, 13, 16, 20}},
    {48000, 4000, 32, {-4, -2, -1, 0, 1, 2, 3, 4, 5, 6, 7, 9, 11, 13, 16, 20}},
    {64000, 5000, 32, {-4, -2, -1, 0, 1, 2, 3, 4, 5, 6, 7, 9, 11, 13, 16, 20}},
    {INT32_MAX, 5000, 32, {-2, -1, 0, 1, 2, 3, 4, 5, 6, 7, 9, 11, 13, 16, 20, 24}},
};

int stopSubband(int code, int start, int lowest) {
    constexpr int kSteps = 13;  // the two codes above them stand for twice and three times the start
    // Code 14 is twice the start and 15 three times, but never beyond kSubbands.
    if (code > kSteps) return std::min((code - kSteps + 1) * start, kSubbands);
    const Widths widths = geometricWidths(lowest, kSubbands, kSteps);
    // Lower codes add that many of the narrowest widths to the lowest stop; code 0 is the lowest
    // stop itself.
    return std::accumulate(widths.begin(), widths.begin() + code, lowest);
}

Widths linearWidths(int total, bool wide) {
    const int width = wide ? 2 : 1;
    // The number of bands is even, so their widths may miss the total slightly. A total of 13 with
    // width 2 gives 6 bands and an excess of 1, which goes to the last; a total of 10 also gives
    // 6, and the first two shrink to 1.
    Widths widths(size_t(2 * ((total + (wide ? 2 : 0)) / (2 * width))), width);
    if (widths.empty()) return {};
    const int excess = total - int(widths.size()) * width;  // -2 to 1
    for (int i = 0; i < -excess; i++) widths[i]--;
    if (excess > 0) widths.back()++;
    return widths;
}

Widths logarithmicWidths(int start, int stop, const SbrHeader::Range& range) {
    constexpr double kWidestSingleRegion = 2.2449, kUpperWarp = 1.3;
    // Scales 1, 2 and 3 give 12, 10 and 8 bands per octave. Scale 0 does not come here, but to
    // linearWidths.
    const double bandsPerOctave = 14 - 2 * range.scale;
    const auto region = [](int from, int to, double density) {
        // Halving before the rounding and doubling after it keeps the count even.
        return geometricWidths(from, to, 2 * nearest(density * octaves(from, to) / 2));
    };
    if (double(stop) / start <= kWidestSingleRegion) return region(start, stop, bandsPerOctave);

    // A wide range is split one octave above the start, so that the upper part can have fewer
    // bands per octave.
    Widths lower = region(start, 2 * start, bandsPerOctave);
    Widths upper = region(2 * start, stop, bandsPerOctave / (range.alterScale ? kUpperWarp : 1));
    if (upper.empty()) return {};
    // Widths should not drop where the regions meet. The narrowest upper band grows at the cost of
    // the widest, so the total stays: with 4 below and 2 to 7 above, the change is 2, giving 4 and
    // 5. Taking at most half the difference keeps the two from changing places.
    if (upper.front() < lower.back()) {
        const int change = std::min(lower.back() - upper.front(), (upper.back() - upper.front()) / 2);
        upper.front() += change;
        upper.back() -= change;
        std::ranges::sort(upper);
    }
    lower.insert(lower.end(), upper.begin(), upper.end());
    return lower;
}

// The finest division, of which all others are made. Empty if there is none.
BandEdges masterBands(const SbrHeader::Range& range, int32_t rate) {
    // The last row's highestRate is the largest int32_t, so a row is found for any rate.
    const RateLimits& limits = *std::ranges::lower_bound(kRateLimits, rate, {}, &RateLimits::highestRate);
    const int start = subbandAt(limits.lowestStart, rate) + limits.startOffsets[range.start];
    const int stop = stopSubband(range.stop, start, subbandAt(2 * limits.lowestStart, rate));
    if (stop <= start || stop - start > limits.mostSubbands) return {};
    const Widths widths =
        range.scale ? logarithmicWidths(start, stop, range) : linearWidths(stop - start, range.alterScale);
    // Rounding can leave a band without subbands, which rules out the whole division.
    if (widths.empty() || std::ranges::min(widths) < 1) return {};
    BandEdges edges = {start};
    for (const int width : widths) edges.push_back(edges.back() + width);
    return edges;
}

// Each patch takes the top of the low band, moves it by an even count of subbands and ends on a master band's
// edge. Empty if they cannot fill the range.
std::vector<SbrBands::Patch> makePatches(const BandEdges& master, int first, int32_t rate) {
    constexpr int kGoalFrequency = 16000, kNarrowest = 3, kMostPatches = 6;
    const int start = master.front();
    // The goal is an index into the master edges, the first at or above 16 kHz, or the top edge if
    // that is lower.
    int goal =
        std::min(int(std::ranges::lower_bound(master, subbandAt(kGoalFrequency, rate)) - master.begin()),
                 master.count());
    std::vector<SbrBands::Patch> patches;
    // `next` is the first subband still to be filled, and `reach` limits how high the patch may
    // end.
    for (int next = first, reach = start, tries = 0; next < master.back(); tries++) {
        // A round may add no patch, so the tries are bounded as well.
        if (std::ssize(patches) == kMostPatches || tries > 2 * kMostPatches) return {};
        int edge = goal;
        // This is 1 if the shift would be odd; the source then ends one subband lower. With start
        // 10 and an edge at 17, the patch is taken from below 9 and moved by 8.
        const auto odd = [&] { return (master[edge] + start) & 1; };
        while (edge > 0 && master[edge] > start - 1 + reach - odd()) edge--;
        const int width = master[edge] - next;
        if (width > 0) {
            patches.push_back({start - odd() - width, next, width});
            reach = next += width;
        } else {
            // No edge was above `next`, so the search is repeated with a limit counted from the
            // start of the high band.
            reach = first;
        }
        // Once an edge lies within 2 subbands of the goal, the following patches aim for the top.
        if (master[goal] - master[edge] < kNarrowest) goal = master.count();
    }
    // A narrow last patch is dropped if others remain, and the subbands it covered get no source.
    if (patches.size() > 1 && patches.back().width < kNarrowest) patches.pop_back();
    return patches;
}

// The low resolution's edges and those of the patches, thinned out. The latter are the last to go,
// and the top stays even if no patch ends there: else its subbands would have no gain.
BandEdges limiterBands(const SbrBands& bands, int code) {
    constexpr double kBandsPerOctave[] = {0, 1.2, 2, 3}, kNarrowest = 0.49;
    // Code 0 makes the whole high band one limiter band.
    if (!code) return {bands.first(), bands.end()};
    const auto endsPatch = [&](int edge) {
        return edge == bands.first() || edge == bands.end() ||
               std::ranges::any_of(bands.patches,
                                   [&](const auto& patch) { return edge == patch.target + patch.width; });
    };
    std::vector<int> candidates = bands.low;
    for (const SbrBands::Patch& patch : bands.patches) candidates.push_back(patch.target);
    std::ranges::sort(candidates);
    BandEdges edges = {bands.first()};
    for (const int edge : candidates) {
        // At code 2, edges 20 and 23 are 0.2 octaves apart, which makes 0.4 and is too narrow; 20
        // and 24 make 0.53 and both stay.
        if (octaves(edges.back(), edge) * kBandsPerOctave[code] < kNarrowest) {
            // Of two edges that are too close, the new one goes if it is a duplicate or ends no
            // patch. Otherwise it replaces the earlier one, unless that ends a patch too, and then
            // both stay.
            if (edge == edges.back() || !endsPatch(edge)) continue;
            if (!endsPatch(edges.back())) edges.pop_back();
        }
        edges.push_back(edge);
    }
    return edges;
}

}  // namespace

SbrHeader SbrHeader::read(CodecBitReader& bits) {
    SbrHeader header;
    header.coarseLevels = bits.flag();
    // Inside braces the reads run from left to right, which the order of the bits depends on.
    header.range = {int(bits.read(4)), int(bits.read(4)), int(bits.read(3))};
    bits.skip(2);
    // Both flags stand before either block, so they are read together. Fields of an absent block
    // keep their defaults.
    const bool hasScale = bits.flag(), hasLimiter = bits.flag();
    if (hasScale) {
        header.range.scale = int(bits.read(2));
        header.range.alterScale = bits.flag();
        header.range.noiseBands = int(bits.read(2));
    }
    if (hasLimiter) {
        header.limiterBands = int(bits.read(2));
        header.limiterGains = int(bits.read(2));
        header.measuresSubbands = bits.flag();
        header.smoothsGains = !bits.flag();
    }
    return header;
}

std::optional<SbrBands> SbrBands::derive(const SbrHeader& header, int32_t rate) {
    const BandEdges master = masterBands(header.range, rate);
    // At least one master band must be left above the crossover.
    if (header.range.crossover >= master.count()) return std::nullopt;
    SbrBands bands;
    bands.high.assign(master.begin() + header.range.crossover, master.end());
    if (bands.first() > kCoreSubbands) return std::nullopt;

    bands.low = {bands.first()};
    // With an odd count the lowest band stays single: 5 bands give edges 0, 1, 3, 5 of the high
    // resolution, 4 give 0, 2, 4.
    for (int i = 2 - bands.high.count() % 2; i <= bands.high.count(); i += 2)
        bands.low.push_back(bands.high[i]);

    // The header's number is per octave: 2 over 1.5 octaves makes 3 bands. There is at least one.
    const int noiseCount =
        std::max(nearest(header.range.noiseBands * octaves(bands.first(), bands.end())), 1);
    if (noiseCount > kMostNoiseBands) return std::nullopt;
    bands.noise = {bands.first()};
    // Dividing what remains by the bands left spreads the rounding and ends exactly on the top
    // edge. Seven low bands in 3 groups give edges 0, 2, 4, 7.
    for (int left = noiseCount, i = 0; left > 0; left--)
        bands.noise.push_back(bands.low[i += (bands.low.count() - i) / left]);

    bands.patches = makePatches(master, bands.first(), rate);
    const auto isPossible = [](const Patch& patch) { return patch.source >= 0; };
    if (bands.patches.empty() || !std::ranges::all_of(bands.patches, isPossible)) return std::nullopt;
    // This has to come last, since it reads the low resolution and the patches.
    bands.limiter = limiterBands(bands, header.limiterBands);
    return bands;
}

}  // namespace aac
