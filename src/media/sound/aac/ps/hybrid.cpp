/*
 * Splits the lowest subbands into narrower bands and puts them together again. The two layouts are
 * built once from prototype filters, together with the table that gives each hybrid band its
 * stereo band and centre. HybridAnalysis runs a layout's filters along time, with the end of the
 * last frame kept in `subbands_`, and passes the higher subbands through. joinHybridBands undoes
 * this by plain sums and needs the same layout.
 */
#include "media/sound/aac/ps/hybrid.h"

#include <algorithm>
#include <numbers>
#include <numeric>
#include <span>

#include "media/sound/aac/ps/parameters.h"

namespace aac {
namespace {

using Split = HybridLayout::Split;

// Up to the middle tap; the others mirror them.
using Prototype = double[HybridLayout::kTaps / 2 + 1];
// In each prototype the middle value times the number of filters is 1, here 8 * 0.125. The joining
// of the parts rests on this.
constexpr Prototype kFewInEight = {0.00746082949812,
                                   0.02270420949825,
                                   0.04546865930473,
                                   0.07266113929591,
                                   0.09885108575264,
                                   0.11793710567217,
                                   0.125};
constexpr Prototype kFewInTwo = {0, 0.01899487526049, 0, -0.07293139167538, 0, 0.30596630545168, 0.5};
constexpr Prototype kManyInTwelve = {0.04081179924692, 0.03812810994926, 0.05144908135699, 0.06399831151592,
                                     0.07428313801106, 0.08100347892914, 0.08333333333333};
constexpr Prototype kManyInEight = {0.01565675600122,
                                    0.03752716391991,
                                    0.05417891378782,
                                    0.08417044116767,
                                    0.10307344158036,
                                    0.12222452249753,
                                    0.125};
constexpr Prototype kManyInFour = {-0.05908211155639, -0.04871498374946, 0,   0.07778723915851,
                                   0.16486303567403,  0.23279856662996,  0.25};

// Filter q is the prototype moved to (q + offset) / count turns a slot, and adds to the part `parts[q]`.
Split makeSplit(const Prototype& prototype, const std::vector<int>& parts, double offset) {
    constexpr int kMiddle = HybridLayout::kTaps / 2;
    Split split = {std::ranges::max(parts) + 1, {}};
    for (size_t q = 0; q < parts.size(); q++) {
        for (int tap = 0; tap < HybridLayout::kTaps; tap++) {
            // Taps 0 and 12 both take value 0, and tap 6 takes the middle one, value 6.
            const double size = prototype[kMiddle - std::abs(tap - kMiddle)];
            const double angle =
                2 * std::numbers::pi * (double(q) + offset) / double(parts.size()) * (kMiddle - tap);
            // Added rather than set, since several filters may share a part. The eight filters
            // with parts {2, 3, 4, 5, 5, 4, 0, 1} make six: filters 2 and 5 both go to part 4,
            // filters 3 and 4 to part 5.
            split.taps[tap].re[parts[q]] += float(size * std::cos(angle));
            split.taps[tap].im[parts[q]] += float(size * std::sin(angle));
        }
    }
    return split;
}

Split makeEvenSplit(const Prototype& prototype, size_t count) {
    std::vector<int> parts(count);
    std::iota(parts.begin(), parts.end(), 0);
    return makeSplit(prototype, parts, 0.5);
}

// The centre is a whole number of 1 / `centreUnit` subbands: -3 with a unit of 8 is -0.375. It is
// negative for parts of subband 0 that turn backwards.
struct Part {
    int stereoBand, centre;
};

// `edges` are those of the last stereo bands, which have whole subbands.
HybridLayout makeLayout(std::vector<Split> splits, std::span<const Part> parts, int centreUnit,
                        std::span<const int> edges, int stereoBands) {
    HybridLayout layout = {std::move(splits), int(parts.size()), {}, stereoBands};
    for (const Part& part : parts)
        layout.bands.push_back({part.stereoBand, double(part.centre) / centreUnit});
    for (size_t i = 0; i + 1 < edges.size(); i++) {
        // Counts back from the end, so the last pair of edges gets the last stereo band. The 13
        // edges of the 20 bands make 12, and the first pair gets band 20 - 12 = 8, right after the
        // 0 to 7 of the parts. The first edge has to equal the number of split subbands, or some
        // would be missing or doubled.
        const int stereoBand = stereoBands - int(edges.size() - 1 - i);
        for (int k = edges[i]; k < edges[i + 1]; k++) layout.bands.push_back({stereoBand, k + 0.5});
    }
    return layout;
}

HybridLayout makeFewBands() {
    static constexpr Part kParts[] = {{1, -3}, {0, -1}, {0, 1},  {1, 3},  {2, 5},
                                      {3, 7},  {4, 10}, {5, 14}, {6, 18}, {7, 22}};
    static constexpr int kEdges[] = {3, 4, 5, 6, 7, 8, 9, 11, 14, 18, 23, 35, 64};
    return makeLayout({makeSplit(kFewInEight, {2, 3, 4, 5, 5, 4, 0, 1}, 0.5), makeSplit(kFewInTwo, {1, 0}, 0),
                       makeSplit(kFewInTwo, {0, 1}, 0)},
                      kParts, 8, kEdges, kFewStereoBands);
}

HybridLayout makeManyBands() {
    // clang-format off
    static constexpr Part kParts[] = {
        {0, 2}, {1, 6}, {2, 10}, {3, 14}, {4, 18}, {5, 22}, {6, 26}, {6, 30}, {7, 34}, {2, -10}, {1, -6}, {0, -2},
        {10, 51}, {10, 57}, {4, 15}, {5, 21}, {6, 27}, {7, 33}, {8, 39}, {9, 45},
        {10, 54}, {11, 66}, {12, 78}, {9, 42},
        {14, 102}, {11, 66}, {12, 78}, {13, 90},
        {14, 102}, {15, 114}, {16, 126}, {13, 90}};
    // clang-format on
    static constexpr int kEdges[] = {5, 6, 7, 8, 9, 10, 11, 13, 15, 17, 19, 21, 24, 27, 30, 33, 37, 41, 64};
    // Serves the subbands 2, 3 and 4 alike. With 12 and 8 parts for the first two that makes 32,
    // as many as `kParts` has entries.
    const Split inFour = makeEvenSplit(kManyInFour, 4);
    return makeLayout(
        {makeEvenSplit(kManyInTwelve, 12), makeEvenSplit(kManyInEight, 8), inFour, inFour, inFour}, kParts,
        24, kEdges, kManyStereoBands);
}

}  // namespace

// Both layouts are made at the first call and last as long as the program, so references to them
// may be kept.
const HybridLayout& HybridLayout::of(bool manyBands) {
    static const HybridLayout layouts[] = {makeFewBands(), makeManyBands()};
    return layouts[manyBands];
}

void HybridAnalysis::analyse(const HybridLayout& layout, const QmfFrame& frame, HybridSlot* slots) {
    // All kMostSplits subbands are stored even if the layout splits fewer, so that a change of
    // layout finds their past slots.
    for (int k = 0; k < kMostSplits; k++) {
        auto& subband = subbands_[k];
        // Must run upwards: the first places take the last slots of the previous frame from
        // further up, before those are overwritten. At the other end it reads kSlotsAhead slots
        // past the kSlots of the frame, so these must be filled in already.
        for (int slot = -kSlotsAhead; slot < kSlots + kSlotsAhead; slot++) {
            const int at = kSlotsAhead + slot;
            subband.re[at] = slot < 0 ? subband.re[at + kSlots] : frame[slot].re[k];
            subband.im[at] = slot < 0 ? subband.im[at + kSlots] : frame[slot].im[k];
        }
    }
    // The parts are made in fours; what overruns is covered by the next ones.
    const int splitCount = int(layout.splits.size());
    for (int slot = 0; slot < kSlots; slot++) {
        for (int k = 0, band = 0; k < splitCount; band += layout.splits[k++].parts) {
            const Split& split = layout.splits[k];
            for (int part = 0; part < split.parts; part += 4) {
                Complex4 sum = {};
                for (int tap = 0; tap < HybridLayout::kTaps; tap++) {
                    // Place slot + tap counts from kSlotsAhead slots before the frame, so the
                    // middle tap falls on the slot being made.
                    const Complex4 sample = {_mm_set1_ps(subbands_[k].re[slot + tap]),
                                             _mm_set1_ps(subbands_[k].im[slot + tap])};
                    sum = sum + sample * split.taps[tap].at(part);
                }
                // Six parts fill eight places, and the two too many are bands 6 and 7, which the
                // next subband then writes. Behind the last split the copies below do this, so
                // they have to come after the loop.
                slots[slot].set(band + part, sum);
            }
        }
        std::copy(frame[slot].re + splitCount, frame[slot].re + kSubbands,
                  slots[slot].re + layout.splitBands);
        std::copy(frame[slot].im + splitCount, frame[slot].im + kSubbands,
                  slots[slot].im + layout.splitBands);
    }
}

// The parts of a subband add up to the subband again, apart from rounding: summed over all filters
// of a split, every tap but the middle one cancels or is 0, and the middle one comes to 1.
void joinHybridBands(const HybridLayout& layout, const HybridSlot& hybrid, QmfSlot& slot) {
    const auto join = [&](const float* from, float* to) {
        for (const Split& split : layout.splits) {
            *to++ = std::accumulate(from, from + split.parts, 0.0f);
            from += split.parts;
        }
        // By now `from` and `to` stand behind the split subbands, and the rest is carried over
        // unchanged.
        std::copy_n(from, kSubbands - layout.splits.size(), to);
    };
    join(hybrid.re, slot.re);
    join(hybrid.im, slot.im);
}

}  // namespace aac
