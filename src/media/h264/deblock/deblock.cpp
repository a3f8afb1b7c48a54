#include "media/h264/deblock/deblock.h"

#include <emmintrin.h>

#include <cstring>

#include "media/h264/kernels/edge_filter.h"

// An edge has four quarters. Masks have a bit for each, strengths a byte, the first one lowest.

namespace {

enum Direction { Vertical, Horizontal };  // of the edge

constexpr uint32_t kEveryQuarter = 0x01010101;

uint32_t strengthsOf(unsigned coded, unsigned moved) {
    auto spread = [](unsigned mask) { return mask * 0x00204081 & kEveryQuarter; };
    return 2 * spread(coded & 15) + spread(moved & ~coded & 15);
}

// A bit for each block, row by row, becomes column by column.
unsigned transposed(unsigned blocks) {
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
    auto pictures = [](const H264MotionBlock& motion, int block) {
        uint16_t both;
        memcpy(&both, motion.refPictures[block / 8 * 2 + block % 4 / 2], 2);
        return both;
    };
    __m128i a = _mm_shuffle_epi32(vectors(p, blockP), _MM_SHUFFLE(1, 0, 1, 0));
    __m128i b = _mm_shuffle_epi32(vectors(q, blockQ), _MM_SHUFFLE(0, 1, 1, 0));
    __m128i distance = _mm_max_epi16(_mm_subs_epi16(a, b), _mm_subs_epi16(b, a));
    int isFar = _mm_movemask_epi8(_mm_cmpgt_epi16(distance, most));
    uint16_t ofP = pictures(p, blockP), ofQ = pictures(q, blockQ);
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
        : deblocker(deblocker),
          picture(*deblocker.picture.picture),
          mb(deblocker.picture.macroblocks[address]),
          motion(picture.motion[address]),
          mbX(mbX),
          mbY(mbY),
          isFieldMb(!kIsPlain && mb.flags & MbField),
          isField(isFieldMb || picture.structure != H264Frame),
          most(_mm_set1_epi32((isField ? 1 : 3) << 16 | 3)) {}

    void run() {
        if (mbX) leftEdge();
        bool hasInnerEdges = (mb.flags & MbIntra) | mb.codedLuma | unsigned(motion.grain);
        if (hasInnerEdges) innerEdges<Vertical>();
        topEdge();
        if (hasInnerEdges) innerEdges<Horizontal>();
    }

  private:
    bool isMbaff() const { return !kIsPlain && deblocker.picture.mbaff; }
    int chromaFormat() const { return kIsPlain ? 1 : int(deblocker.picture.sps->chromaFormatIdc); }
    int height(int plane) const { return plane && chromaFormat() == 1 ? 8 : 16; }
    int planeCount() const { return chromaFormat() ? 3 : 1; }
    bool isWide(int plane) const {
        const H264SeqParamSet& sps = *deblocker.picture.sps;
        return !kIsPlain && (plane ? sps.bitDepthChroma : sps.bitDepthLuma) > 8;
    }

    // Steps are in bytes.
    ptrdiff_t lineStep(int plane) const { return picture.strides[plane > 0] << isFieldMb; }
    uint8_t* start(int plane) const {
        ptrdiff_t line = isFieldMb ? (mbY & ~1) * height(plane) + (mbY & 1) : mbY * height(plane);
        return picture.planes[plane] + line * picture.strides[plane > 0] +
               (mbX * (plane ? 8 : 16) << isWide(plane));
    }

    bool canFilterWith(const H264MacroblockRecord& other) const {
        return other.slice == mb.slice ||
               (other.slice != kH264NotDecoded && deblocker.header->disableDeblocking != 2);
    }

    const H264EdgeThresholds& thresholds(const H264MacroblockRecord& other, int plane) const {
        return deblocker.thresholds[plane > 0][((mb.qp[plane] + other.qp[plane] + 1) >> 1) - kLowestQp];
    }

    // The quarters where the motion of edge `index` of this macroblock differs from that on its other side.
    template <Direction kDirection>
    [[gnu::always_inline]] unsigned movedQuarters(const H264MotionBlock& other, int index) const {
        constexpr int kAcross = kDirection == Vertical ? 1 : 4, kAlong = 4 / kAcross;
        auto differs = [&](int quarter) -> unsigned {
            int block = quarter * kAlong;
            return movesApart(other, block + (index + 3) % 4 * kAcross, motion, block + index * kAcross,
                              most);
        };
        H264Grain grain = motion.grain | other.grain;
        if (!cuts(grain, kDirection == Vertical ? Horizontal : Vertical)) return differs(0) * 15;
        if (grain != H264Grain::Small) return differs(0) * 3 + differs(2) * 12;
        return differs(0) + differs(1) * 2 + differs(2) * 4 + differs(3) * 8;
    }

    static bool cuts(H264Grain grain, Direction direction) {
        return unsigned(grain) & unsigned(direction == Vertical ? H264Grain::Columns : H264Grain::Rows);
    }

    // Four bits for each column (Vertical) or row of blocks.
    template <Direction kDirection>
    static unsigned codedLines(const H264MacroblockRecord& record) {
        return kDirection == Vertical ? transposed(record.codedLuma) : record.codedLuma;
    }

    // `isMixed`: one of the two is a field macroblock.
    template <Direction kDirection>
    [[gnu::always_inline]] uint32_t outerStrengths(const H264MacroblockRecord& other, bool isMixed) const {
        if ((mb.flags | other.flags) & MbIntra)
            return (kDirection == Horizontal && (isField || isMixed) ? 3 : 4) * kEveryQuarter;
        unsigned moved = isMixed ? 15 : movedQuarters<kDirection>((&motion)[&other - &mb], 0);
        if (!(mb.codedLuma | other.codedLuma)) return strengthsOf(0, moved);
        return strengthsOf(codedLines<kDirection>(mb) | codedLines<kDirection>(other) >> 12, moved);
    }

    template <class Sample>
    static void filterLines(int plane, uint8_t* q, ptrdiff_t across, ptrdiff_t along, int lines, int strength,
                            const H264EdgeThresholds& limits) {
        auto filter = plane ? h264FilterChroma<Sample> : h264FilterLuma<Sample>;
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
               place.distance * (place.direction == Vertical ? 1 << isWide(plane) : lineStep(plane));
    }

    void filterQuarters(int plane, Place place, uint32_t strengths, const H264MacroblockRecord& other) const {
        ptrdiff_t across = 1 << isWide(plane), along = lineStep(plane) * place.fields;
        if (place.direction == Horizontal) std::swap(across, along);
        int lines = (place.direction == Vertical ? height(plane) : plane ? 8 : 16) / 4;
        for (int i = 0; i < 4; i++) {
            filter(plane, firstSample(plane, place) + i * lines * along, across, along, lines,
                   strengths >> 8 * i & 255, thresholds(other, plane));
        }
    }

    [[gnu::always_inline]] void lumaEdge(Place place, uint32_t strengths,
                                         const H264MacroblockRecord& other) const {
        const H264EdgeThresholds& limits = thresholds(other, 0);
        if (!limits.alpha) return;
        if (isWide(0)) return filterQuarters(0, place, strengths, other);
        deblocker.kernels.luma[place.direction](firstSample(0, place), lineStep(0) * place.fields, strengths,
                                                limits);
    }

    [[gnu::always_inline]] void chromaEdge(Place place, uint32_t strengths,
                                           const H264MacroblockRecord& other) const {
        const H264EdgeThresholds &cb = thresholds(other, 1), &cr = thresholds(other, 2);
        if (!chromaFormat() || !(cb.alpha | cr.alpha)) return;
        if (isWide(1) || (chromaFormat() == 2 && place.direction == Vertical)) {
            filterQuarters(1, place, strengths, other);
            return filterQuarters(2, place, strengths, other);
        }
        deblocker.kernels.chroma[place.direction]({firstSample(1, place), firstSample(2, place)},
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
        const H264MacroblockRecord* left = &mb - (isMbaff() ? 2 : 1);
        if (!isMbaff() || bool(left->flags & MbField) == isFieldMb) return outerEdge<Vertical>(*left, false);
        if (canFilterWith(*left)) mixedLeftEdge(left - (mbY & 1));
    }

    // Between a field pair and a frame pair the lines of one macroblock meet both of the other pair.
    void mixedLeftEdge(const H264MacroblockRecord* pair) const {
        int half = mbY & 1;
        for (int plane = 0; plane < planeCount(); plane++) {
            int lines = height(plane), shift = lines == 16 ? 2 : 1;  // from lines to rows of luma blocks
            uint8_t* q = start(plane);
            for (int y = 0; y < lines; y++) {
                // Line of the pair, then of the macroblock on the other side.
                int line = isFieldMb ? 2 * y + half : half * lines + y;
                const H264MacroblockRecord& left = pair[isFieldMb ? line >= lines : line & 1];
                int otherLine = isFieldMb ? line & (lines - 1) : line / 2;
                bool isCoded =
                    (left.codedLuma >> ((otherLine >> shift) * 4 + 3) | mb.codedLuma >> (y >> shift) * 4) & 1;
                int strength = (mb.flags | left.flags) & MbIntra ? 4 : 1 + isCoded;
                filter(plane, q + y * lineStep(plane), 1 << isWide(plane), lineStep(plane), 1, strength,
                       thresholds(left, plane));
            }
        }
    }

    void topEdge() const {
        if (!isMbaff()) {
            if (mbY) outerEdge<Horizontal>(*(&mb - picture.widthInMbs), false);
            return;
        }
        bool isBottom = mbY & 1;
        if (isBottom && !isFieldMb) return outerEdge<Horizontal>(*(&mb - 1), false);
        if (mbY < 2) return;
        const H264MacroblockRecord* above = &mb - isBottom - 2 * picture.widthInMbs;
        bool isAboveField = above->flags & MbField;
        if (isFieldMb || !isAboveField)
            return outerEdge<Horizontal>(above[isBottom || !isAboveField], isFieldMb != isAboveField);
        // A frame macroblock below a field pair: each field meets its own lines.
        for (int field = 0; field < 2; field++)
            outerEdge<Horizontal>(above[field], true, {Horizontal, field, 2});
    }

    template <Direction kDirection>
    void innerEdges() const {
        bool is8x8 = mb.flags & MbTransform8x8, isTall = chromaFormat() == 2 && kDirection == Horizontal;
        unsigned coded = codedLines<kDirection>(mb);
        coded |= coded << 4;
        auto strengthsAt = [&](int index) {
            if (mb.flags & MbIntra) return 3 * kEveryQuarter;
            bool mayMove = index == 2 ? cuts(motion.grain, kDirection) : motion.grain == H264Grain::Small;
            return strengthsOf(coded >> 4 * index, mayMove ? movedQuarters<kDirection>(motion, index) : 0);
        };
        auto edge = [&](int index) __attribute__((always_inline)) {
            if (index != 2 && is8x8 && !isTall) return;
            uint32_t strengths = strengthsAt(index);
            if (!strengths) return;
            if (index == 2 || !is8x8) lumaEdge({kDirection, 4 * index}, strengths, mb);
            if (index == 2 || isTall) chromaEdge({kDirection, isTall ? 4 * index : 4}, strengths, mb);
        };
        edge(1);
        edge(2);
        edge(3);
    }

    const H264Deblocker& deblocker;
    const H264PictureRecord& picture;
    const H264MacroblockRecord& mb;
    const H264MotionBlock& motion;
    const int mbX, mbY;
    const bool isFieldMb, isField;
    const __m128i most;  // difference of vectors that needs no filter: less than a sample of a frame
};

void H264Deblocker::enterSlice(uint16_t number) {
    const H264SliceHeader *before = header, &now = picture.slices[number]->header;
    slice = number;
    header = &now;
    if (before && before->alphaOffset == now.alphaOffset && before->betaOffset == now.betaOffset) return;
    for (int qp = kLowestQp; qp <= kHighestQp; qp++) {
        for (int chroma = 0; chroma < 2; chroma++) {
            thresholds[chroma][qp - kLowestQp] =
                h264EdgeThresholds(qp + now.alphaOffset, qp + now.betaOffset,
                                   chroma ? picture.sps->bitDepthChroma : picture.sps->bitDepthLuma);
        }
    }
}

template <bool kIsPlain>
void H264Deblocker::filterRow(int row) {
    int pairs = !kIsPlain && picture.mbaff, count = picture.picture->widthInMbs << pairs;
    for (int i = 0, address = row * count; i < count; i++, address++) {
        uint16_t number = picture.macroblocks[address].slice;
        if (number == kH264NotDecoded) continue;
        if (number != slice) enterSlice(number);
        if (header->disableDeblocking == 1) continue;
        MacroblockFilter<kIsPlain>(*this, address, i >> pairs, (row << pairs) + (i & pairs)).run();
    }
}

void H264Deblocker::filterRow(int row) {
    const H264SeqParamSet& sps = *picture.sps;
    bool isPlain =
        !picture.mbaff && sps.chromaFormatIdc == 1 && sps.bitDepthLuma == 8 && sps.bitDepthChroma == 8;
    isPlain ? filterRow<true>(row) : filterRow<false>(row);
}
