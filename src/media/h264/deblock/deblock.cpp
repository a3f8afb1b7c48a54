#include "media/h264/deblock/deblock.h"

#include <emmintrin.h>

#include <algorithm>
#include <cstring>

#include "media/h264/deblock/edge_filter.h"

namespace {

enum Direction { Vertical, Horizontal };  // of the edge

class MacroblockFilter {
  public:
    MacroblockFilter(const H264DeblockPicture& deblock, const H264EdgeKernels& kernels, int address)
        : deblock(deblock),
          kernels(kernels),
          picture(*deblock.picture),
          address(address),
          mb(picture.macroblocks[address]),
          header(deblock.slices[mb.slice]->header),
          width(picture.widthInMbs),
          isFieldPicture(picture.structure != H264Frame),
          isFieldMb(mb.flags & MbField) {
        int pair = address / 2;
        mbX = deblock.mbaff ? pair % width : address % width;
        mbY = deblock.mbaff ? pair / width * 2 + (address & 1) : address / width;
        chromaFormat = int(deblock.sps->chromaFormatIdc);
        for (int plane = 0; plane < 3; plane++) {
            ptrdiff_t stride = picture.strides[plane];
            ptrdiff_t line =
                isFieldMb ? ptrdiff_t(mbY & ~1) * height(plane) + (mbY & 1) : ptrdiff_t(mbY) * height(plane);
            start[plane] = picture.planes[plane] + line * stride + (mbX * (plane ? 8 : 16) << isWide(plane));
            lineStep[plane] = stride << isFieldMb;
        }
    }

    void run() {
        if (header.disableDeblocking == 1) return;
        if (mbX) leftEdge();
        innerEdges(Vertical);
        topEdge();
        innerEdges(Horizontal);
    }

  private:
    int height(int plane) const { return plane && chromaFormat == 1 ? 8 : 16; }
    unsigned depth(int plane) const {
        return plane ? deblock.sps->bitDepthChroma : deblock.sps->bitDepthLuma;
    }
    bool isWide(int plane) const { return depth(plane) > 8; }
    const H264MotionBlock& motionOf(const H264MacroblockRecord& other) const {
        return picture.motion[&other - picture.macroblocks];
    }
    bool canFilterWith(const H264MacroblockRecord& other) const {
        return other.slice != kH264NotDecoded && (header.disableDeblocking != 2 || other.slice == mb.slice);
    }

    H264EdgeThresholds thresholds(const H264MacroblockRecord& other, int plane) const {
        int qp = (mb.qp[plane] + other.qp[plane] + 1) >> 1;
        return h264EdgeThresholds(qp + header.alphaOffset, qp + header.betaOffset, depth(plane));
    }

    // The four vectors along an edge.
    static __m128i vectors(const H264MotionVector* first, int along) {
        if (along == 1) return _mm_loadu_si128(reinterpret_cast<const __m128i*>(first));
        auto vector = [&](int i) { return _mm_loadu_si32(first + i * along); };
        return _mm_unpacklo_epi64(_mm_unpacklo_epi32(vector(0), vector(1)),
                                  _mm_unpacklo_epi32(vector(2), vector(3)));
    }

    // For the four pairs of blocks along an edge, a bit each: whether their motion differs by a whole sample
    // of a frame, or they use other pictures.
    int motionDiffers(const H264MotionBlock& p, int blockP, const H264MotionBlock& q, int blockQ,
                      int along) const {
        const int limit = isFieldPicture || isFieldMb ? 2 : 4;
        const __m128i most = _mm_set1_epi32((limit - 1) << 16 | 3);
        auto differs = [&](int listP, int listQ) {
            __m128i a = vectors(p.mv[listP] + blockP, along), b = vectors(q.mv[listQ] + blockQ, along);
            __m128i distance = _mm_max_epi16(_mm_subs_epi16(a, b), _mm_subs_epi16(b, a));
            __m128i isFar = _mm_cmpgt_epi16(distance, most);  // of x and y
            return _mm_movemask_ps(_mm_castsi128_ps(_mm_or_si128(isFar, _mm_slli_epi32(isFar, 16))));
        };
        int straight = 0, crossed = 0;  // blocks that use the same pictures with the same, the other list
        for (int half = 0; half < 2; half++) {
            unsigned endP = unsigned(blockP + 2 * half * along), endQ = unsigned(blockQ + 2 * half * along);
            unsigned p8 = endP / 8 * 2 + endP % 4 / 2, q8 = endQ / 8 * 2 + endQ % 4 / 2;
            uint8_t p0 = p.refPicture[0][p8], p1 = p.refPicture[1][p8];
            uint8_t q0 = q.refPicture[0][q8], q1 = q.refPicture[1][q8];
            if (p0 == q0 && p1 == q1) straight |= 3 << 2 * half;
            if (p0 == q1 && p1 == q0) crossed |= 3 << 2 * half;
        }
        int same = straight ? straight & ~(differs(0, 0) | differs(1, 1)) : 0;
        if (crossed & ~same) same |= crossed & ~(differs(0, 1) | differs(1, 0));
        return ~same & 15;
    }

    // Along an edge between inter macroblocks.
    void interStrengths(const H264MacroblockRecord& p, int blockP, int blockQ, int along, bool isMixed,
                        uint8_t strengths[4]) const {
        int differs = isMixed ? 15 : motionDiffers(motionOf(p), blockP, motionOf(mb), blockQ, along);
        int coded = p.codedLuma >> blockP | mb.codedLuma >> blockQ;
        for (int i = 0; i < 4; i++) strengths[i] = coded >> i * along & 1 ? 2 : differs >> i & 1;
    }

    template <class Sample>
    void filterLines(int plane, uint8_t* q, ptrdiff_t across, ptrdiff_t along, int lines, int strength,
                     const H264EdgeThresholds& limits) {
        auto* sample = reinterpret_cast<Sample*>(q);
        if (plane) {
            h264FilterChroma(sample, across, along, lines, strength, limits);
        } else {
            h264FilterLuma(sample, across, along, lines, strength, limits);
        }
    }

    // Steps are in bytes.
    void filter(int plane, uint8_t* q, ptrdiff_t across, ptrdiff_t along, int lines, int strength,
                const H264EdgeThresholds& limits) {
        if (!strength || !limits.alpha || !limits.beta) return;
        if (isWide(plane)) {
            filterLines<uint16_t>(plane, q, across / 2, along / 2, lines, strength, limits);
        } else {
            filterLines<uint8_t>(plane, q, across, along, lines, strength, limits);
        }
    }

    // An edge of one plane, cut into four parts of equal strength.
    void edge(int plane, Direction direction, uint8_t* q, ptrdiff_t line, const uint8_t strengths[4],
              const H264EdgeThresholds& limits) {
        if (!isWide(plane) && (!plane || chromaFormat == 1)) {
            if (!limits.alpha || !limits.beta) return;
            return (plane ? kernels.chroma : kernels.luma)[direction](q, line, strengths, limits);
        }
        ptrdiff_t sample = 1 << isWide(plane);
        ptrdiff_t across = direction == Vertical ? sample : line,
                  along = direction == Vertical ? line : sample;
        int lines = (direction == Vertical ? height(plane) : plane ? 8 : 16) / 4;
        for (int i = 0; i < 4; i++)
            filter(plane, q + i * lines * along, across, along, lines, strengths[i], limits);
    }

    int planeCount() const { return chromaFormat ? 3 : 1; }

    void wholeEdge(Direction direction, const H264MacroblockRecord& other, const uint8_t strengths[4]) {
        if (!(strengths[0] | strengths[1] | strengths[2] | strengths[3])) return;
        for (int plane = 0; plane < planeCount(); plane++)
            edge(plane, direction, start[plane], lineStep[plane], strengths, thresholds(other, plane));
    }

    void leftEdge() {
        const H264MacroblockRecord* left = &mb - (deblock.mbaff ? 2 : 1);
        if (!canFilterWith(*left)) return;
        if (deblock.mbaff && bool(left->flags & MbField) != isFieldMb)
            return mixedLeftEdge(left - (address & 1));
        uint8_t strengths[4];
        bool isIntra = (mb.flags | left->flags) & MbIntra;
        if (isIntra) {
            std::fill_n(strengths, 4, 4);
        } else {
            interStrengths(*left, 3, 0, 4, false, strengths);
        }
        wholeEdge(Vertical, *left, strengths);
    }

    // Between a field pair and a frame pair the lines of one macroblock meet both of the other pair.
    void mixedLeftEdge(const H264MacroblockRecord* pair) {
        int half = address & 1;
        for (int plane = 0; plane < planeCount(); plane++) {
            H264EdgeThresholds limits[2] = {thresholds(pair[0], plane), thresholds(pair[1], plane)};
            int lines = height(plane);
            for (int y = 0; y < lines; y++) {
                // Line of the pair, then of the macroblock on the other side.
                int line = isFieldMb ? 2 * y + half : half * lines + y;
                int other = isFieldMb ? line / lines : line & 1;
                int otherLine = isFieldMb ? line % lines : line / 2;
                const H264MacroblockRecord& left = pair[other];
                int block = y * 4 / lines * 4, otherBlock = otherLine * 4 / lines * 4 + 3;
                bool isCoded = left.codedLuma >> otherBlock & 1 || mb.codedLuma >> block & 1;
                int strength = (mb.flags | left.flags) & MbIntra ? 4 : isCoded ? 2 : 1;
                filter(plane, start[plane] + y * lineStep[plane], 1 << isWide(plane), lineStep[plane], 1,
                       strength, limits[other]);
            }
        }
    }

    void topEdge() {
        bool isBottom = address & 1;
        if (!deblock.mbaff) {
            if (mbY) topEdgeWith(*(&mb - width), false);
            return;
        }
        if (isBottom && !isFieldMb) return topEdgeWith(*(&mb - 1), false);
        if (mbY < 2) return;
        const H264MacroblockRecord* above = &mb - isBottom - 2 * width;
        bool isAboveField = above->flags & MbField;
        if (isFieldMb) return topEdgeWith(isAboveField ? above[isBottom] : above[1], !isAboveField);
        if (!isAboveField) return topEdgeWith(above[1], false);
        // A frame macroblock below a field pair: each field meets its own lines.
        for (int field = 0; field < 2; field++) {
            const H264MacroblockRecord& other = above[field];
            if (!canFilterWith(other)) return;
            uint8_t strengths[4];
            topStrengths(other, true, strengths);
            for (int plane = 0; plane < planeCount(); plane++) {
                edge(plane, Horizontal, start[plane] + field * lineStep[plane], 2 * lineStep[plane],
                     strengths, thresholds(other, plane));
            }
        }
    }

    void topEdgeWith(const H264MacroblockRecord& other, bool isMixed) {
        if (!canFilterWith(other)) return;
        uint8_t strengths[4];
        topStrengths(other, isMixed, strengths);
        wholeEdge(Horizontal, other, strengths);
    }

    void topStrengths(const H264MacroblockRecord& other, bool isMixed, uint8_t strengths[4]) const {
        bool isIntra = (mb.flags | other.flags) & MbIntra, isField = isFieldPicture || isFieldMb || isMixed;
        if (isIntra) {
            std::fill_n(strengths, 4, 4 - isField);
        } else {
            interStrengths(other, 12, 0, 1, isMixed, strengths);
        }
    }

    void innerEdges(Direction direction) {
        bool isIntra = mb.flags & MbIntra, is8x8 = mb.flags & MbTransform8x8;
        bool isPlain = !isIntra && !mb.codedLuma && mb.flags & Mb16x16;
        if (isPlain) return;
        H264EdgeThresholds limits[3];
        for (int plane = 0; plane < planeCount(); plane++) limits[plane] = thresholds(mb, plane);
        int step = direction == Vertical ? 1 : 4, along = direction == Vertical ? 4 : 1;
        for (int i = 1; i < 4; i++) {
            bool isTall = chromaFormat == 2 && direction == Horizontal;
            bool hasLuma = !is8x8 || i == 2, hasChroma = chromaFormat && (isTall || i == 2);
            if (!hasLuma && !hasChroma) continue;
            uint8_t strengths[4];
            if (isIntra) {
                std::fill_n(strengths, 4, 3);
            } else {
                interStrengths(mb, (i - 1) * step, i * step, along, false, strengths);
            }
            if (!(strengths[0] | strengths[1] | strengths[2] | strengths[3])) continue;
            for (int plane = hasLuma ? 0 : 1; plane < (hasChroma ? 3 : 1); plane++) {
                int distance = plane && !isTall ? 4 : 4 * i;
                ptrdiff_t offset =
                    direction == Vertical ? distance << isWide(plane) : distance * lineStep[plane];
                edge(plane, direction, start[plane] + offset, lineStep[plane], strengths, limits[plane]);
            }
        }
    }

    const H264DeblockPicture& deblock;
    const H264EdgeKernels& kernels;
    const H264PictureRecord& picture;
    const int address;
    const H264MacroblockRecord& mb;
    const H264SliceHeader& header;
    const int width;
    const bool isFieldPicture, isFieldMb;
    int mbX, mbY, chromaFormat;
    uint8_t* start[3];
    ptrdiff_t lineStep[3];
};

}  // namespace

void h264DeblockRow(const H264DeblockPicture& deblock, int row) {
    const H264EdgeKernels& kernels = h264EdgeKernels();
    int count = deblock.picture->widthInMbs << deblock.mbaff;
    for (int address = row * count; address < (row + 1) * count; address++) {
        if (deblock.picture->macroblocks[address].slice != kH264NotDecoded)
            MacroblockFilter(deblock, kernels, address).run();
    }
}
