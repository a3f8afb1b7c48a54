/*
 * Smooths the block edges of a decoded picture, one row of macroblocks at a time. `filterRow`
 * walks the addresses, lets `enterSlice` update the shared header and thresholds when the slice
 * changes, and runs a `MacroblockFilter` on each macroblock. That one finds four strengths from 0
 * to 4 for an edge, packed into 32 bits, and hands them to the kernels, or to `filterQuarters` for
 * formats the kernels do not cover. Filtering changes samples on both sides of an edge and later
 * edges read them, so macroblocks must go in address order and rows from top to bottom.
 */
#include "media/h264/deblock/deblock.h"

#include <emmintrin.h>

#include <cstring>

#include "media/h264/kernels/edge_filter.h"

// An edge has four quarters. Masks have a bit for each, strengths a byte, the first one lowest.

namespace {

enum Direction { kVertical, kHorizontal };  // of the edge

constexpr uint32_t kEveryQuarter = 0x01010101;

// Strength 2 where a quarter has coefficients, 1 where only its motion differs, else 0. The
// product copies the mask at shifts 0, 7, 14 and 21, which puts bit n at bit 8n. Coded 0001 with
// moved 0011 gives 0x00000102.
uint32_t strengthsOf(unsigned coded, unsigned moved) {
    auto spread = [](unsigned mask) { return mask * 0x00204081 & kEveryQuarter; };
    return 2 * spread(coded & 15) + spread(moved & ~coded & 15);
}

// A bit for each block, row by row, becomes column by column.
unsigned transposed(unsigned blocks) {
    // Exchanges the masked bits with those `distance` higher: first inside each 2x2 group, then
    // the two off-diagonal groups. Bit 3 (row 0, column 3) goes to 6, then to 12 (row 3, column
    // 0).
    auto swap = [&](unsigned mask, int distance) {
        unsigned differing = (blocks ^ blocks >> distance) & mask;
        blocks ^= differing | differing << distance;
    };
    swap(0x0A0A, 3);
    swap(0x00CC, 6);
    return blocks;
}

// Whether two blocks use other pictures, or move apart by more than `most` (x and y in each 32 bits), however
// their lists are paired.
[[gnu::always_inline]] inline bool movesApart(const H264MotionBlock& p, int blockP, const H264MotionBlock& q,
                                              int blockQ, __m128i most) {
    auto vectors = [](const H264MotionBlock& motion, int block) {
        return _mm_unpacklo_epi32(_mm_loadu_si32(&motion.mv[0][block]), _mm_loadu_si32(&motion.mv[1][block]));
    };
    // Pictures are kept for each 8x8 quarter, one byte per list: block 6, in row 1 and column 2,
    // reads quarter 1.
    auto pictures = [](const H264MotionBlock& motion, int block) {
        uint16_t both;
        memcpy(&both, motion.refPictures[block / 8 * 2 + block % 4 / 2], 2);
        return both;
    };
    // The low half compares list 0 with list 0 and 1 with 1, the high half crosses the lists of
    // `q`. One subtraction thus covers both pairings.
    __m128i a = _mm_shuffle_epi32(vectors(p, blockP), _MM_SHUFFLE(1, 0, 1, 0));
    __m128i b = _mm_shuffle_epi32(vectors(q, blockQ), _MM_SHUFFLE(0, 1, 1, 0));
    // The larger of both saturated differences is the absolute value; without saturation, vectors
    // far apart could wrap round and look close.
    __m128i distance = _mm_max_epi16(_mm_subs_epi16(a, b), _mm_subs_epi16(b, a));
    int isFar = _mm_movemask_epi8(_mm_cmpgt_epi16(distance, most));
    uint16_t ofP = pictures(p, blockP), ofQ = pictures(q, blockQ);
    // The byte swap exchanges the two lists of `q`. The blocks move apart only if both pairings
    // fail; one that matches in pictures and vectors is enough to leave the edge alone.
    bool straight = (isFar & 255) | (ofP ^ ofQ), crossed = isFar >> 8 | (ofP ^ __builtin_bswap16(ofQ));
    return straight & crossed;
}

}  // namespace

// Plain pictures have 8-bit 4:2:0 samples and no MBAFF.
template <bool kIsPlain>
class H264Deblocker::MacroblockFilter {
  public:
    // In MBAFF frames mbY counts rows as if all macroblocks were frame macroblocks.
    MacroblockFilter(const H264Deblocker& deblocker, int address, int mbX, int mbY)
        : deblocker_(deblocker),
          picture_(*deblocker.picture_.picture),
          mb_(deblocker.picture_.macroblocks[address]),
          motion_(picture_.motion[address]),
          mbX_(mbX),
          mbY_(mbY),
          isFieldMb_(!kIsPlain && mb_.flags & kMbField),
          isField_(isFieldMb_ || picture_.structure != kH264Frame),
          most_(_mm_set1_epi32((isField_ ? 1 : 3) << 16 | 3)) {}

    // All vertical edges come before the horizontal ones, which read samples the vertical ones
    // changed. Without intra coding, luma coefficients or split motion, the inner strengths would
    // all be 0, so those edges are skipped.
    void run() {
        if (mbX_) leftEdge();
        bool hasInnerEdges = (mb_.flags & kMbIntra) | mb_.codedLuma | unsigned(motion_.grain);
        if (hasInnerEdges) innerEdges<kVertical>();
        topEdge();
        if (hasInnerEdges) innerEdges<kHorizontal>();
    }

  private:
    bool isMbaff() const { return !kIsPlain && deblocker_.picture_.mbaff; }
    int chromaFormat() const { return kIsPlain ? 1 : int(deblocker_.picture_.sps->chromaFormatIdc); }
    int height(int plane) const { return plane && chromaFormat() == 1 ? 8 : 16; }
    int planeCount() const { return chromaFormat() ? 3 : 1; }
    bool isWide(int plane) const {
        const H264SeqParamSet& sps = *deblocker_.picture_.sps;
        return !kIsPlain && (plane ? sps.bitDepthChroma : sps.bitDepthLuma) > 8;
    }

    // Steps are in bytes.
    ptrdiff_t lineStep(int plane) const { return picture_.strides[plane > 0] << isFieldMb_; }
    uint8_t* start(int plane) const {
        ptrdiff_t line = isFieldMb_ ? (mbY_ & ~1) * height(plane) + (mbY_ & 1) : mbY_ * height(plane);
        return picture_.planes[plane] + line * picture_.strides[plane > 0] +
               (mbX_ * (plane ? 8 : 16) << isWide(plane));
    }

    // The value 2 of `disableDeblocking` keeps the filter inside the slice, so only edges to other
    // slices depend on it.
    bool canFilterWith(const H264MacroblockRecord& other) const {
        return other.slice == mb_.slice ||
               (other.slice != kH264NotDecoded && deblocker_.header_->disableDeblocking != 2);
    }

    // Uses the mean of both QPs, rounded up: 27 and 30 give 29. The slice offsets are already in
    // the table, so `enterSlice` must have run for this macroblock's slice.
    const H264EdgeThresholds& thresholds(const H264MacroblockRecord& other, int plane) const {
        return deblocker_.thresholds_[plane > 0][((mb_.qp[plane] + other.qp[plane] + 1) >> 1) - kLowestQp];
    }

    // The quarters where the motion of edge `index` of this macroblock differs from that on its other side.
    template <Direction kDirection>
    [[gnu::always_inline]] unsigned movedQuarters(const H264MotionBlock& other, int index) const {
        // Steps in block numbers: across a vertical edge the next block is 1 further, along it 4;
        // for a horizontal edge the other way round.
        constexpr int kAcross = kDirection == kVertical ? 1 : 4, kAlong = 4 / kAcross;
        auto differs = [&](int quarter) -> unsigned {
            int block = quarter * kAlong;
            return movesApart(other, block + (index + 3) % 4 * kAcross, motion_, block + index * kAcross,
                              most_);
        };
        H264Grain grain = motion_.grain | other.grain;
        // Motion that neither macroblock splits along the edge is the same in all quarters, so one
        // comparison serves for four. With nothing smaller than 8x8, two serve, each for a pair of
        // quarters.
        if (!cuts(grain, kDirection == kVertical ? kHorizontal : kVertical)) return differs(0) * 15;
        if (grain != H264Grain::kSmall) return differs(0) * 3 + differs(2) * 12;
        return differs(0) + differs(1) * 2 + differs(2) * 4 + differs(3) * 8;
    }

    static bool cuts(H264Grain grain, Direction direction) {
        return unsigned(grain) & unsigned(direction == kVertical ? H264Grain::kColumns : H264Grain::kRows);
    }

    // Four bits for each column (Vertical) or row of blocks.
    template <Direction kDirection>
    static unsigned codedLines(const H264MacroblockRecord& record) {
        return kDirection == kVertical ? transposed(record.codedLuma) : record.codedLuma;
    }

    // `isMixed`: one of the two is a field macroblock.
    template <Direction kDirection>
    [[gnu::always_inline]] uint32_t outerStrengths(const H264MacroblockRecord& other, bool isMixed) const {
        // Intra edges get 4, but horizontal ones that involve field lines get 3.
        if ((mb_.flags | other.flags) & kMbIntra)
            return (kDirection == kHorizontal && (isField_ || isMixed) ? 3 : 4) * kEveryQuarter;
        // Records and motion are both indexed by address, so the distance between the records
        // finds the neighbour's motion. Between a field and a frame macroblock vectors are not
        // comparable, and each quarter counts as moved.
        unsigned moved = isMixed ? 15 : movedQuarters<kDirection>((&motion_)[&other - &mb_], 0);
        if (!(mb_.codedLuma | other.codedLuma)) return strengthsOf(0, moved);
        // The shift brings the last line of `other` down to face the first line of this
        // macroblock. `strengthsOf` ignores the bits above the lowest four.
        return strengthsOf(codedLines<kDirection>(mb_) | codedLines<kDirection>(other) >> 12, moved);
    }

    template <class Sample>
    static void filterLines(int plane, uint8_t* q, ptrdiff_t across, ptrdiff_t along, int lines, int strength,
                            const H264EdgeThresholds& limits) {
        auto filter = plane ? h264FilterChroma<Sample> : h264FilterLuma<Sample>;
        // Callers count steps in bytes, the kernels in samples.
        constexpr ptrdiff_t kSize = sizeof(Sample);
        filter(reinterpret_cast<Sample*>(q), across / kSize, along / kSize, lines, strength, limits);
    }

    // What the kernels do not cover, line by line.
    void filter(int plane, uint8_t* q, ptrdiff_t across, ptrdiff_t along, int lines, int strength,
                const H264EdgeThresholds& limits) const {
        if (!strength) return;
        if (isWide(plane)) return filterLines<uint16_t>(plane, q, across, along, lines, strength, limits);
        filterLines<uint8_t>(plane, q, across, along, lines, strength, limits);
    }

    // An edge `distance` samples into the macroblock. With `fields` 2 it has every second line on each side.
    struct Place {
        Direction direction;
        int distance, fields = 1;
    };

    uint8_t* firstSample(int plane, Place place) const {
        return start(plane) +
               place.distance * (place.direction == kVertical ? 1 << isWide(plane) : lineStep(plane));
    }

    void filterQuarters(int plane, Place place, uint32_t strengths, const H264MacroblockRecord& other) const {
        ptrdiff_t across = 1 << isWide(plane), along = lineStep(plane) * place.fields;
        if (place.direction == kHorizontal) std::swap(across, along);
        // Lines in a quarter of the edge: 4 for luma, 2 for chroma, but 4 along the vertical
        // chroma edges of 4:2:2, where chroma has its full height.
        int lines = (place.direction == kVertical ? height(plane) : plane ? 8 : 16) / 4;
        for (int i = 0; i < 4; i++) {
            filter(plane, firstSample(plane, place) + i * lines * along, across, along, lines,
                   strengths >> 8 * i & 255, thresholds(other, plane));
        }
    }

    [[gnu::always_inline]] void lumaEdge(Place place, uint32_t strengths,
                                         const H264MacroblockRecord& other) const {
        const H264EdgeThresholds& limits = thresholds(other, 0);
        // The filter needs a step across the edge smaller than `alpha`, so with 0 no sample can
        // change.
        if (!limits.alpha) return;
        if (isWide(0)) return filterQuarters(0, place, strengths, other);
        deblocker_.kernels_.luma[place.direction](firstSample(0, place), lineStep(0) * place.fields,
                                                  strengths, limits);
    }

    [[gnu::always_inline]] void chromaEdge(Place place, uint32_t strengths,
                                           const H264MacroblockRecord& other) const {
        const H264EdgeThresholds &cb = thresholds(other, 1), &cr = thresholds(other, 2);
        // The kernel takes both planes in one call, so it is left out only when neither can
        // change.
        if (!chromaFormat() || !(cb.alpha | cr.alpha)) return;
        if (isWide(1) || (chromaFormat() == 2 && place.direction == kVertical)) {
            filterQuarters(1, place, strengths, other);
            return filterQuarters(2, place, strengths, other);
        }
        deblocker_.kernels_.chroma[place.direction]({firstSample(1, place), firstSample(2, place)},
                                                    lineStep(1) * place.fields, strengths, cb, cr);
    }

    template <Direction kDirection>
    [[gnu::always_inline]] void outerEdge(const H264MacroblockRecord& other, bool isMixed,
                                          Place place = {kDirection, 0}) const {
        if (!canFilterWith(other)) return;
        uint32_t strengths = outerStrengths<kDirection>(other, isMixed);
        if (!strengths) return;
        lumaEdge(place, strengths, other);
        chromaEdge(place, strengths, other);
    }

    void leftEdge() const {
        // MBAFF numbers macroblocks pair by pair, so 2 back is the same half of the left pair.
        // When both pairs are of one kind, those two share their whole edge.
        const H264MacroblockRecord* left = &mb_ - (isMbaff() ? 2 : 1);
        if (!isMbaff() || bool(left->flags & kMbField) == isFieldMb_)
            return outerEdge<kVertical>(*left, false);
        // Steps back to the upper macroblock of the left pair. One check does for both, as a pair
        // is never split between slices.
        if (canFilterWith(*left)) mixedLeftEdge(left - (mbY_ & 1));
    }

    // Between a field pair and a frame pair the lines of one macroblock meet both of the other pair.
    void mixedLeftEdge(const H264MacroblockRecord* pair) const {
        int half = mbY_ & 1;
        for (int plane = 0; plane < planeCount(); plane++) {
            int lines = height(plane), shift = lines == 16 ? 2 : 1;  // from lines to rows of luma blocks
            uint8_t* q = start(plane);
            for (int y = 0; y < lines; y++) {
                // Line of the pair, then of the macroblock on the other side.
                int line = isFieldMb_ ? 2 * y + half : half * lines + y;
                const H264MacroblockRecord& left = pair[isFieldMb_ ? line >= lines : line & 1];
                int otherLine = isFieldMb_ ? line & (lines - 1) : line / 2;
                // Compares the right column of blocks on the left side with the left column of
                // this macroblock, each in its own row.
                bool isCoded =
                    (left.codedLuma >> ((otherLine >> shift) * 4 + 3) | mb_.codedLuma >> (y >> shift) * 4) &
                    1;
                int strength = (mb_.flags | left.flags) & kMbIntra ? 4 : 1 + isCoded;
                filter(plane, q + y * lineStep(plane), 1 << isWide(plane), lineStep(plane), 1, strength,
                       thresholds(left, plane));
            }
        }
    }

    void topEdge() const {
        if (!isMbaff()) {
            if (mbY_) outerEdge<kHorizontal>(*(&mb_ - picture_.widthInMbs), false);
            return;
        }
        bool isBottom = mbY_ & 1;
        // The upper edge of a lower frame macroblock lies inside the pair, so its neighbour is the
        // address before.
        if (isBottom && !isFieldMb_) return outerEdge<kHorizontal>(*(&mb_ - 1), false);
        if (mbY_ < 2) return;
        // The upper macroblock of the pair above: `isBottom` goes back to the start of this pair,
        // then a row of pairs is twice the width in addresses.
        const H264MacroblockRecord* above = &mb_ - isBottom - 2 * picture_.widthInMbs;
        bool isAboveField = above->flags & kMbField;
        // A field macroblock below a field pair meets the same field. Below a frame pair the
        // neighbour is its lower macroblock, for either field. What remains after this is an upper
        // frame macroblock under a field pair.
        if (isFieldMb_ || !isAboveField)
            return outerEdge<kHorizontal>(above[isBottom || !isAboveField], isFieldMb_ != isAboveField);
        // A frame macroblock below a field pair: each field meets its own lines.
        for (int field = 0; field < 2; field++)
            outerEdge<kHorizontal>(above[field], true, {kHorizontal, field, 2});
    }

    template <Direction kDirection>
    void innerEdges() const {
        bool is8x8 = mb_.flags & kMbTransform8x8, isTall = chromaFormat() == 2 && kDirection == kHorizontal;
        unsigned coded = codedLines<kDirection>(mb_);
        // Each line now also has the bits of the line before, so four bits tell whether either
        // side of an edge has coefficients: 0x0010 becomes 0x0110, which marks edges 1 and 2.
        coded |= coded << 4;
        auto strengthsAt = [&](int index) {
            if (mb_.flags & kMbIntra) return 3 * kEveryQuarter;
            // Vectors can differ at the middle edge only if the partition cuts there, and at edges
            // 1 and 3 only with blocks smaller than 8x8; elsewhere the comparison is saved.
            bool mayMove = index == 2 ? cuts(motion_.grain, kDirection) : motion_.grain == H264Grain::kSmall;
            return strengthsOf(coded >> 4 * index, mayMove ? movedQuarters<kDirection>(motion_, index) : 0);
        };
        auto edge = [&](int index) __attribute__((always_inline)) {
            // An 8x8 transform has no luma edge at 4 or 12, but the chroma of 4:2:2 still has
            // horizontal ones there.
            if (index != 2 && is8x8 && !isTall) return;
            uint32_t strengths = strengthsAt(index);
            if (!strengths) return;
            if (index == 2 || !is8x8) lumaEdge({kDirection, 4 * index}, strengths, mb_);
            // Half-size chroma has one inner edge, at sample 4, which matches luma sample 8 and
            // takes the strengths of edge 2. Full-height chroma has its edges at the same lines as
            // luma.
            if (index == 2 || isTall) chromaEdge({kDirection, isTall ? 4 * index : 4}, strengths, mb_);
        };
        edge(1);
        edge(2);
        edge(3);
    }

    const H264Deblocker& deblocker_;
    const H264PictureRecord& picture_;
    const H264MacroblockRecord& mb_;
    const H264MotionBlock& motion_;
    const int mbX_, mbY_;
    const bool isFieldMb_, isField_;
    // In quarter samples, x in the lower 16 bits: differences of 4 or more count, but vertically 2
    // or more in fields, whose lines are twice as far apart.
    const __m128i most_;  // difference of vectors that needs no filter: less than a sample of a frame
};

void H264Deblocker::enterSlice(uint16_t number) {
    const H264SliceHeader *before = header_, &now = picture_.slices[number]->header;
    slice_ = number;
    header_ = &now;
    // The bit depths come from the picture's single parameter set, so within a picture only the
    // two offsets can make the table out of date.
    if (before && before->alphaOffset == now.alphaOffset && before->betaOffset == now.betaOffset) return;
    for (int qp = kLowestQp; qp <= kHighestQp; qp++) {
        for (int chroma = 0; chroma < 2; chroma++) {
            thresholds_[chroma][qp - kLowestQp] =
                h264EdgeThresholds(qp + now.alphaOffset, qp + now.betaOffset,
                                   chroma ? picture_.sps->bitDepthChroma : picture_.sps->bitDepthLuma);
        }
    }
}

template <bool kIsPlain>
void H264Deblocker::filterRow(int row) {
    // In MBAFF frames a row is a row of pairs. At width 10, row 1 covers addresses 20 to 39, and
    // address 23 is at `mbX` 1, `mbY` 3.
    int pairs = !kIsPlain && picture_.mbaff, count = picture_.picture->widthInMbs << pairs;
    for (int i = 0, address = row * count; i < count; i++, address++) {
        uint16_t number = picture_.macroblocks[address].slice;
        if (number == kH264NotDecoded) continue;
        if (number != slice_) enterSlice(number);
        // Leaves out the edges this macroblock owns, its left, top and inner ones. A later
        // neighbour from another slice may still filter the edge they share.
        if (header_->disableDeblocking == 1) continue;
        MacroblockFilter<kIsPlain>(*this, address, i >> pairs, (row << pairs) + (i & pairs)).run();
    }
}

// The choice is made once per row: with `kIsPlain` true, the tests for format, depth and MBAFF
// become constants inside the loops. Monochrome pictures take the general path.
void H264Deblocker::filterRow(int row) {
    const H264SeqParamSet& sps = *picture_.sps;
    bool isPlain =
        !picture_.mbaff && sps.chromaFormatIdc == 1 && sps.bitDepthLuma == 8 && sps.bitDepthChroma == 8;
    isPlain ? filterRow<true>(row) : filterRow<false>(row);
}
