#include "media/h264/entropy/cabac_reader.h"
#include "media/h264/entropy/cavlc_reader.h"
#include "media/h264/entropy/entropy.h"
#include "media/h264/entropy/tables.h"
#include "media/h264/motion/prediction.h"
#include "media/h264/syntax/scan_tables.h"

// The macroblock layer, the same for both entropy coders.

namespace {

enum Lists : uint8_t { NoList, List0, List1, BothLists };

struct PartitionedType {
    uint32_t shape;
    uint8_t lists[2];  // of each partition
};

constexpr PartitionedType kTypesP[5] = {
    {Mb16x16, {List0}}, {Mb16x8, {List0, List0}}, {Mb8x16, {List0, List0}}, {Mb8x8, {}}, {Mb8x8, {}}};

constexpr PartitionedType kTypesB[23] = {{MbDirect | Mb8x8, {}},
                                         {Mb16x16, {List0}},
                                         {Mb16x16, {List1}},
                                         {Mb16x16, {BothLists}},
                                         {Mb16x8, {List0, List0}},
                                         {Mb8x16, {List0, List0}},
                                         {Mb16x8, {List1, List1}},
                                         {Mb8x16, {List1, List1}},
                                         {Mb16x8, {List0, List1}},
                                         {Mb8x16, {List0, List1}},
                                         {Mb16x8, {List1, List0}},
                                         {Mb8x16, {List1, List0}},
                                         {Mb16x8, {List0, BothLists}},
                                         {Mb8x16, {List0, BothLists}},
                                         {Mb16x8, {List1, BothLists}},
                                         {Mb8x16, {List1, BothLists}},
                                         {Mb16x8, {BothLists, List0}},
                                         {Mb8x16, {BothLists, List0}},
                                         {Mb16x8, {BothLists, List1}},
                                         {Mb8x16, {BothLists, List1}},
                                         {Mb16x8, {BothLists, BothLists}},
                                         {Mb8x16, {BothLists, BothLists}},
                                         {Mb8x8, {}}};

struct SubType {
    uint8_t shape;  // as in subMbShapes
    uint8_t lists;
};

constexpr SubType kSubTypesP[4] = {{0, List0}, {1, List0}, {2, List0}, {3, List0}};
constexpr SubType kSubTypesB[13] = {{0, NoList}, {0, List0}, {0, List1},    {0, BothLists}, {1, List0},
                                    {2, List0},  {1, List1}, {2, List1},    {1, BothLists}, {2, BothLists},
                                    {3, List0},  {3, List1}, {3, BothLists}};

template <class Reader>
class MacroblockParser {
  public:
    explicit MacroblockParser(H264SliceContext& context)
        : context(context),
          state(context.entropy),
          mb(*context.mb),
          slice(context.slice->header),
          reader(context) {}

    bool parse() {
        bool bottom = context.mbaff && context.mbAddress & 1, top = context.mbaff && !bottom;
        if (top) {
            state.fieldPair = inferFieldPair();
            state.topSkipped = state.bottomKnown = false;
        }
        setField();
        if (slice.type != H264SliceI) {
            bool lookedAhead = bottom && state.bottomKnown;
            bool skipped = lookedAhead ? state.bottomSkipped : reader.skipped();
            if (reader.isDamaged()) return false;
            if (skipped) return skip(top);
        }
        // A bottom macroblock reads the pair's flag when the top one was skipped.
        if (top || (bottom && state.topSkipped && !state.bottomKnown)) {
            state.fieldPair = reader.fieldFlag();
            setField();
        }
        return macroblock() && !reader.isDamaged();
    }

  private:
    // Of pairs that are skipped as a whole: as beside, else as above.
    bool inferFieldPair() const {
        const H264MacroblockRecord* pair = context.picture->macroblocks + context.mbAddress;
        auto available = [&](const H264MacroblockRecord* other) {
            return other->slice == context.sliceNumber;
        };
        if (context.mbX && available(pair - 2)) return pair[-2].flags & MbField;
        const H264MacroblockRecord* above = pair - 2 * context.widthInMbs;
        return context.mbY && available(above) && above->flags & MbField;
    }

    void setField() {
        mb.flags =
            (mb.flags & ~uint32_t(MbField)) | (context.mbaff && state.fieldPair ? uint32_t(MbField) : 0);
        h264LinkNeighbours(context);
        h264LocateNeighbours(context);
    }

    bool isB() const { return slice.type == H264SliceB; }
    bool skip(bool top) {
        mb.flags |= MbSkipped;
        std::fill_n(mb.intraModes, 16, int8_t(2));
        if (top) {
            state.topSkipped = true;
            reader.lookAhead();
            setField();
        }
        if (isB()) {
            direct();
        } else {
            mb.flags |= Mb16x16;
            h264PredictSkip(context);
        }
        h264StoreMotion(context);
        return !reader.isDamaged();
    }

    void direct() {
        mb.flags |= MbDirect | Mb8x8;
        mb.directBlocks = 15;
        h264LoadMotion(context);
        h264PredictDirect(context, 15);
    }

    bool macroblock() {
        unsigned type = reader.macroblockType();
        unsigned interTypes = slice.type == H264SliceI ? 0 : isB() ? 23 : 5;
        if (type >= interTypes) return type - interTypes <= 25 && intra(type - interTypes);
        std::fill_n(mb.intraModes, 16, int8_t(2));
        const PartitionedType& partitioned = isB() ? kTypesB[type] : kTypesP[type];
        mb.flags |= partitioned.shape;
        allows8x8 = context.pps->transform8x8Mode;
        if (partitioned.shape & MbDirect) {
            direct();
            allows8x8 = allows8x8 && context.sps->direct8x8Inference;
        } else {
            h264LoadMotion(context);
            bool isZero = !isB() && type == 4;  // P_8x8ref0
            if (!(partitioned.shape == Mb8x8 ? subMacroblocks(isZero) : partitions(partitioned)))
                return false;
        }
        h264StoreMotion(context);
        return codedLevels();
    }

    bool intra(unsigned type) {
        h264StoreIntraMotion(context);
        std::fill_n(mb.intraModes, 16, int8_t(2));
        if (type == 25) return pcm();
        if (!type) {
            mb.flags |= MbIntraNxN;
            if (context.pps->transform8x8Mode && reader.transform8x8()) mb.flags |= MbTransform8x8;
            intraModes();
        } else {
            mb.flags |= MbIntra16x16;
            context.intra16x16Mode = (type - 1) % 4;
            mb.codedBlockPattern = uint8_t((type > 12 ? 15 : 0) | (type - 1) / 4 % 3 << 4);
        }
        if (context.sps->chromaFormatIdc) {
            unsigned mode = reader.chromaMode();
            if (mode > 3) return false;
            mb.intraChromaMode = uint8_t(mode);
        }
        return codedLevels();
    }

    void intraModes() {
        // -1: the neighbour is not available, and its other neighbour does not count either.
        auto modeOf = [&](const H264MacroblockRecord* other, int block) {
            if (!other || (context.pps->constrainedIntraPred && !(other->flags & MbIntra))) return -1;
            return int(other->intraModes[block]);
        };
        int size = mb.flags & MbTransform8x8 ? 2 : 1;
        for (int i = 0; i < 16; i += size * size) {
            int block = kH264BlockOrder[i], x = block % 4, y = block / 4;
            const auto& beside = context.cache.left[y];
            int left = x ? mb.intraModes[block - 1] : modeOf(beside.mb, beside.row * 4 + 3);
            int top = y ? mb.intraModes[block - 4] : modeOf(context.top, 12 + x);
            int predicted = left < 0 || top < 0 ? 2 : std::min(left, top);
            int mode = reader.remainingMode();
            mode = mode < 0 ? predicted : mode + (mode >= predicted);
            for (int j = 0; j < size; j++) std::fill_n(mb.intraModes + block + 4 * j, size, int8_t(mode));
        }
    }

    bool pcm() {
        mb.flags |= MbIPcm;
        H264BitReader& bits = reader.beginSamples();
        int chroma = context.sps->chromaFormatIdc * 64;
        int64_t needed = 256 * context.sps->bitDepthLuma + 2 * chroma * context.sps->bitDepthChroma;
        if (bits.bitsLeft() < needed) return false;
        for (int i = 0; i < 256; i++)
            context.coefficients[0][i] = int32_t(bits.read(context.sps->bitDepthLuma));
        for (int plane = 1; plane < 3; plane++) {
            for (int i = 0; i < chroma; i++)
                context.coefficients[plane][i] = int32_t(bits.read(context.sps->bitDepthChroma));
        }
        reader.endSamples();
        mb.codedBlockPattern = 47;
        mb.dcCoded = 7;
        mb.codedLuma = 0xFFFF;
        std::fill_n(mb.nonZero[0], sizeof mb.nonZero, uint8_t(16));
        // The filter takes a quantiser of 0 here; the next macroblock goes on from the one before.
        int qp = context.qp;
        h264SetQp(context, 0);
        int8_t filterQp[3];
        std::copy_n(mb.qp, 3, filterQp);
        h264SetQp(context, qp);
        std::copy_n(filterQp, 3, mb.qp);
        return true;
    }

    // Reads the index of a partition that uses the list; false where it refers to nothing.
    bool refIdx(int list, int x, int y, int width, int height, bool used) {
        int value = -1;
        if (used) {
            bool field = mb.flags & MbField;
            unsigned coded = slice.activeRefs[list] << field;
            unsigned index = coded > 1 ? reader.refIdx(list, x, y, coded) : 0;
            if (index >= std::min(slice.activeRefs[list] << field, unsigned(kH264MostReferences)))
                return false;
            value = int(index);
        }
        h264FillRefIdx(context, list, x, y, width, height, value);
        return true;
    }

    void vector(int list, int x, int y, int width, int height, uint32_t shape) {
        int refIdx = context.cache.refIdx[list][H264NeighbourCache::at(x, y)];
        H264MotionVector vector = h264PredictVector(context, list, x, y, width, refIdx, shape);
        H264MotionVector difference = reader.vectorDifference(list, x, y, width, height);
        vector = {int16_t(vector.x + difference.x), int16_t(vector.y + difference.y)};
        h264FillVector(context, list, x, y, width, height, vector);
    }

    bool partitions(const PartitionedType& type) {
        int width = type.shape == Mb8x16 ? 2 : 4, height = type.shape == Mb16x8 ? 2 : 4;
        int count = type.shape == Mb16x16 ? 1 : 2, lists = isB() ? 2 : 1;
        auto x = [&](int i) { return i * (width & 2); };
        auto y = [&](int i) { return i * (height & 2); };
        for (int list = 0; list < lists; list++) {
            for (int i = 0; i < count; i++) {
                if (!refIdx(list, x(i), y(i), width, height, type.lists[i] >> list & 1)) return false;
            }
        }
        for (int list = 0; list < lists; list++) {
            for (int i = 0; i < count; i++) {
                if (type.lists[i] >> list & 1) {
                    vector(list, x(i), y(i), width, height, type.shape);
                } else {
                    h264FillVector(context, list, x(i), y(i), width, height, {});
                }
            }
        }
        return true;
    }

    bool subMacroblocks(bool refIdxIsZero) {
        uint8_t lists[4];
        int listCount = isB() ? 2 : 1;
        for (int i = 0; i < 4; i++) {
            unsigned type = reader.subMacroblockType();
            if (type >= (isB() ? 13 : 4)) return false;
            const SubType& sub = isB() ? kSubTypesB[type] : kSubTypesP[type];
            context.subMbShapes[i] = sub.shape;
            lists[i] = sub.lists;
            if (sub.lists == NoList) mb.directBlocks |= uint8_t(1 << i);
            allows8x8 = allows8x8 && !sub.shape && (sub.lists || context.sps->direct8x8Inference);
        }
        if (mb.directBlocks) h264PredictDirect(context, mb.directBlocks);
        auto isDirect = [&](int i) { return mb.directBlocks >> i & 1; };
        for (int list = 0; list < listCount; list++) {
            for (int i = 0; i < 4; i++) {
                if (isDirect(i)) continue;
                bool used = lists[i] >> list & 1;
                if (used && refIdxIsZero) {
                    h264FillRefIdx(context, list, i % 2 * 2, i / 2 * 2, 2, 2, 0);
                } else if (!refIdx(list, i % 2 * 2, i / 2 * 2, 2, 2, used)) {
                    return false;
                }
            }
        }
        for (int list = 0; list < listCount; list++) {
            for (int i = 0; i < 4; i++) {
                if (isDirect(i)) continue;
                int x = i % 2 * 2, y = i / 2 * 2;
                if (lists[i] >> list & 1) {
                    subPartitions(list, x, y, context.subMbShapes[i]);
                } else {
                    h264FillVector(context, list, x, y, 2, 2, {});
                }
            }
        }
        return true;
    }

    void subPartitions(int list, int x, int y, int shape) {
        int width = shape & 2 ? 1 : 2, height = shape & 1 ? 1 : 2;
        for (int i = 0; i < 2; i += height) {
            for (int j = 0; j < 2; j += width) vector(list, x + j, y + i, width, height, Mb8x8);
        }
    }

    // coded_block_pattern and all behind it.
    bool codedLevels() {
        if (!(mb.flags & MbIntra16x16)) {
            mb.codedBlockPattern = uint8_t(reader.codedBlockPattern());
            if (allows8x8 && mb.codedBlockPattern & 15 && !(mb.flags & MbIntra) && reader.transform8x8())
                mb.flags |= MbTransform8x8;
            if (!mb.codedBlockPattern) {
                state.lastQpDelta = 0;
                return true;
            }
        }
        int delta = reader.qpDelta(), lowest = -6 * int(context.sps->bitDepthLuma - 8), range = 52 - lowest;
        if (delta < -range || delta > range) return false;
        if (delta) h264SetQp(context, (context.qp + delta - lowest + range) % range + lowest);
        luma();
        if (mb.codedBlockPattern >> 4) chroma();
        return true;
    }

    bool isFieldScan() const { return context.fieldPicture || mb.flags & MbField; }

    H264BlockTarget target(int plane, int block, const uint8_t* scan) const {
        int list = plane + (mb.flags & MbIntra ? 0 : 3);
        const int32_t* scale =
            context.transformBypass ? nullptr : context.scale4x4[list][context.qpPrime[plane]];
        return {context.coefficients[plane] + block * 16, scan, scale, 4};
    }

    void luma() {
        const uint8_t* scan = isFieldScan() ? kH264FieldScan4x4 : kH264ZigZag4x4;
        bool whole = mb.flags & MbIntra16x16;
        if (whole && reader.block(H264BlockKind::LumaDc, 0, 0, 16, {context.dcLevels[0], scan, nullptr, 0}))
            mb.dcCoded |= 1;
        H264BlockKind kind = whole ? H264BlockKind::LumaAc : H264BlockKind::Luma4x4;
        for (int i = 0; i < 16; i++) {
            if (!(mb.codedBlockPattern >> (i / 4) & 1)) continue;
            if (mb.flags & MbTransform8x8) {
                luma8x8(i / 4);
                i += 3;
                continue;
            }
            int block = kH264BlockOrder[i];
            if (reader.block(kind, 0, block, whole ? 15 : 16, target(0, block, scan + whole)))
                mb.codedLuma |= uint16_t(1 << block);
        }
    }

    void luma8x8(int block) {
        const uint8_t* scan = isFieldScan() ? kH264FieldScan8x8 : kH264ZigZag8x8;
        const int32_t* scale =
            context.transformBypass ? nullptr : context.scale8x8[!(mb.flags & MbIntra)][context.qpPrime[0]];
        if (reader.block8x8(block, {context.coefficients[0] + block * 64, scan, scale, 6}))
            mb.codedLuma |= uint16_t(0x33 << (block / 2 * 8 + block % 2 * 2));
    }

    void chroma() {
        bool tall = context.sps->chromaFormatIdc == 2;
        int blocks = tall ? 8 : 4;
        for (int plane = 1; plane < 3; plane++) {
            H264BlockTarget dc{context.dcLevels[plane], kH264ScanChromaDc[tall], nullptr, 0};
            if (reader.block(H264BlockKind::ChromaDc, plane, 0, blocks, dc))
                mb.dcCoded |= uint8_t(1 << plane);
        }
        if (mb.codedBlockPattern < 32) return;
        const uint8_t* scan = isFieldScan() ? kH264FieldScan4x4 : kH264ZigZag4x4;
        for (int plane = 1; plane < 3; plane++) {
            for (int block = 0; block < blocks; block++) {
                if (reader.block(H264BlockKind::ChromaAc, plane, block, 15, target(plane, block, scan + 1)))
                    context.codedChroma[plane - 1] |= uint16_t(1 << block);
            }
        }
    }

    H264SliceContext& context;
    H264EntropyState& state;
    H264MacroblockRecord& mb;
    const H264SliceHeader& slice;
    Reader reader;
    bool allows8x8 = false;  // an inter macroblock's partitions leave room for the 8x8 transform
};

}  // namespace

bool h264BeginSliceData(H264SliceContext& context) {
    const H264SliceRecord& slice = *context.slice;
    H264EntropyState& state = context.entropy;
    state.skipRun = -1;
    state.lastQpDelta = 0;
    state.bits = H264BitReader(slice.payload.data(), slice.payloadBits);
    state.bits.skip(slice.dataBit);
    if (state.bits.bitsLeft() <= 0) return false;
    if (!context.pps->entropyCodingMode) return true;
    state.bits.alignToByte();
    state.cabac.startContexts(slice.header.type == H264SliceI ? 0 : 1 + int(slice.header.cabacInitIdc),
                              slice.header.sliceQp);
    state.cabac.coder = {slice.payload.data(), slice.payload.size(), state.bits.bitPosition() / 8};
    return true;
}

bool h264ParseMacroblock(H264SliceContext& context) {
    if (context.pps->entropyCodingMode) return MacroblockParser<H264CabacReader>(context).parse();
    return MacroblockParser<H264CavlcReader>(context).parse();
}

bool h264MoreMacroblocks(H264SliceContext& context) {
    H264EntropyState& state = context.entropy;
    if (context.pps->entropyCodingMode) return !state.cabac.coder.terminate() && !state.cabac.coder.isPastEnd();
    return state.skipRun > 0 || state.bits.bitsLeft() > 1;
}
