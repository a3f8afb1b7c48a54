#include <array>

#include "media/h264/entropy/cabac_reader.h"
#include "media/h264/entropy/cavlc_reader.h"
#include "media/h264/entropy/entropy.h"
#include "media/h264/entropy/tables.h"
#include "media/h264/motion/prediction.h"
#include "media/h264/syntax/scan_tables.h"

// The macroblock layer, the same for both entropy coders.

namespace {

enum Lists : uint8_t { NoList, List0, List1, BothLists };

using enum H264Grain;

struct PartitionedType {
    H264Grain grain;
    uint8_t lists[2];  // of each partition
};

constexpr PartitionedType kTypesP[5] = {
    {Whole, {List0}}, {Rows, {List0, List0}}, {Columns, {List0, List0}}, {Quarters, {}}, {Quarters, {}}};

constexpr PartitionedType kTypesB[23] = {{Whole, {}},
                                         {Whole, {List0}},
                                         {Whole, {List1}},
                                         {Whole, {BothLists}},
                                         {Rows, {List0, List0}},
                                         {Columns, {List0, List0}},
                                         {Rows, {List1, List1}},
                                         {Columns, {List1, List1}},
                                         {Rows, {List0, List1}},
                                         {Columns, {List0, List1}},
                                         {Rows, {List1, List0}},
                                         {Columns, {List1, List0}},
                                         {Rows, {List0, BothLists}},
                                         {Columns, {List0, BothLists}},
                                         {Rows, {List1, BothLists}},
                                         {Columns, {List1, BothLists}},
                                         {Rows, {BothLists, List0}},
                                         {Columns, {BothLists, List0}},
                                         {Rows, {BothLists, List1}},
                                         {Columns, {BothLists, List1}},
                                         {Rows, {BothLists, BothLists}},
                                         {Columns, {BothLists, BothLists}},
                                         {Quarters, {}}};

struct SubType {
    uint8_t shape;  // as in subMbShapes
    uint8_t lists;
};

constexpr SubType kSubTypesP[4] = {{0, List0}, {1, List0}, {2, List0}, {3, List0}};
constexpr SubType kSubTypesB[13] = {{0, NoList}, {0, List0}, {0, List1},    {0, BothLists}, {1, List0},
                                    {2, List0},  {1, List1}, {2, List1},    {1, BothLists}, {2, BothLists},
                                    {3, List0},  {3, List1}, {3, BothLists}};

// The scale that leaves levels as they are.
template <size_t kCount, int32_t kOne>
constexpr std::array<int32_t, kCount> kUnscaled = [] {
    std::array<int32_t, kCount> scale;
    scale.fill(kOne);
    return scale;
}();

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
        if (context.mbaff) return parseInPair();
        h264LinkNeighbours(context);
        bool isSound = slice.type != H264SliceI && reader.skipped() ? skip() : macroblock();
        return isSound && !reader.isDamaged();
    }

  private:
    [[gnu::noinline]] bool parseInPair() {
        bool bottom = context.mbAddress & 1, top = !bottom;
        if (top) {
            state.fieldPair = inferFieldPair();
            state.topSkipped = state.bottomKnown = false;
        }
        setField();
        if (slice.type != H264SliceI) {
            bool lookedAhead = bottom && state.bottomKnown;
            bool skipped = lookedAhead ? state.bottomSkipped : reader.skipped();
            if (reader.isDamaged()) return false;
            if (skipped && top) {
                state.topSkipped = true;
                mb.flags |= MbSkipped;
                reader.lookAhead();
                setField();
            }
            if (skipped) return skip() && !reader.isDamaged();
        }
        // A bottom macroblock reads the pair's flag when the top one was skipped.
        if (top || (bottom && state.topSkipped && !state.bottomKnown)) {
            state.fieldPair = reader.fieldFlag();
            setField();
        }
        return macroblock() && !reader.isDamaged();
    }

    // Of pairs that are skipped as a whole: as beside, else as above.
    bool inferFieldPair() const {
        const H264MacroblockRecord* pair = context.mb;
        auto available = [&](const H264MacroblockRecord* other) {
            return other->slice == context.sliceNumber;
        };
        if (context.mbX && available(pair - 2)) return pair[-2].flags & MbField;
        const H264MacroblockRecord* above = pair - 2 * context.widthInMbs;
        return context.mbY && available(above) && above->flags & MbField;
    }

    void setField() {
        mb.flags = (mb.flags & ~uint32_t(MbField)) | (state.fieldPair ? uint32_t(MbField) : 0);
        h264LinkNeighboursOfPair(context);
    }

    bool isB() const { return slice.type == H264SliceB; }

    bool skip() {
        mb.flags |= MbSkipped;
        state.lastQpDelta = 0;
        isB() ? direct() : h264PredictSkip(context);
        return true;
    }

    void direct() {
        mb.flags |= MbDirect;
        mb.directBlocks = 15;
        h264PredictDirect(context);
    }

    [[gnu::noinline]] bool macroblock() {
        unsigned type = reader.macroblockType();
        unsigned interTypes = slice.type == H264SliceI ? 0 : isB() ? 23 : 5;
        if (type >= interTypes) return type - interTypes <= 25 && intra(type - interTypes);
        allows8x8 = context.pps->transform8x8Mode;
        if (isB() && !type) {
            direct();
            allows8x8 = allows8x8 && context.sps->direct8x8Inference;
            return codedLevels();
        }
        const PartitionedType& partitioned = isB() ? kTypesB[type] : kTypesP[type];
        h264LoadMotion(context);
        bool isSound = partitioned.grain == Whole     ? partitions<Whole>(partitioned.lists)
                       : partitioned.grain == Rows    ? partitions<Rows>(partitioned.lists)
                       : partitioned.grain == Columns ? partitions<Columns>(partitioned.lists)
                                                      : subMacroblocks(!isB() && type == 4);  // P_8x8ref0
        return isSound && codedLevels();
    }

    bool intra(unsigned type) {
        context.motion->forget(mb.flags & MbField);
        if (type == 25) return pcm();
        if (!type) {
            mb.flags |= MbIntraNxN;
            if (context.pps->transform8x8Mode && reader.transform8x8()) mb.flags |= MbTransform8x8;
            mb.flags& MbTransform8x8 ? intraModes<2>() : intraModes<1>();
        } else {
            mb.flags |= MbIntra16x16;
            context.intra16x16Mode = (type - 1) % 4;
            mb.codedBlockPattern = uint8_t((type > 12 ? 15 : 0) | (type - 1) / 4 % 3 << 4);
        }
        if (context.chromaFormat) {
            unsigned mode = reader.chromaMode();
            if (mode > 3) return false;
            mb.intraChromaMode = uint8_t(mode);
        }
        return codedLevels();
    }

    template <int kSize>  // in 4x4 blocks
    void intraModes() {
        // -1: the neighbour is not available, and its other neighbour does not count either.
        auto modeOf = [&](const H264MacroblockRecord* other, int block) {
            if (!other || (context.pps->constrainedIntraPred && !(other->flags & MbIntra))) return -1;
            return other->flags & MbIntraNxN ? int(other->intraModes[block]) : 2;
        };
        for (int i = 0; i < 16; i += kSize * kSize) {
            int block = kH264BlockOrder[i], x = block % 4, y = block / 4;
            const auto& beside = context.cache.left[y];
            int left = x ? mb.intraModes[block - 1] : modeOf(beside.mb, beside.row * 4 + 3);
            int top = y ? mb.intraModes[block - 4] : modeOf(context.top, 12 + x);
            int predicted = left < 0 || top < 0 ? 2 : std::min(left, top);
            int mode = reader.remainingMode();
            mode = mode < 0 ? predicted : mode + (mode >= predicted);
            for (int j = 0; j < kSize; j++) std::fill_n(mb.intraModes + block + 4 * j, kSize, int8_t(mode));
        }
    }

    bool pcm() {
        mb.flags |= MbIPcm;
        H264BitReader& bits = reader.beginSamples();
        int chroma = context.chromaFormat * 64;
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
        memset(mb.rowLevels, 16, sizeof mb.rowLevels);
        memset(mb.columnLevels, 16, sizeof mb.columnLevels);
        // The filter takes a quantiser of 0 here; the next macroblock goes on from the one before.
        int qp = context.qp;
        setQp(0);
        h264SetQp(context, qp);
        return true;
    }

    void setQp(int qp) {
        h264SetQp(context, qp);
        std::copy_n(context.filterQp, 3, mb.qp);
    }

    // Reads the index of a partition that uses the list; false where it refers to nothing.
    template <int kWidth, int kHeight>
    bool refIdx(int list, int x, int y, bool used) {
        int value = -1;
        if (used) {
            unsigned count = slice.activeRefs[list] << bool(mb.flags & MbField);
            unsigned index = count > 1 ? reader.refIdx(list, x, y, count) : 0;
            if (index >= count) return false;
            value = int(index);
        }
        context.cache.fill<kWidth, kHeight>(list, x, y, value);
        return true;
    }

    template <int kWidth, int kHeight>
    void vector(int list, int x, int y, H264Grain grain, bool used = true) {
        H264MotionVector vector{};
        if (used) {
            vector = h264PredictVector(context.cache, list, x, y, kWidth, grain);
            H264MotionVector difference = reader.vectorDifference(list, x, y, kWidth, kHeight);
            vector = {int16_t(vector.x + difference.x), int16_t(vector.y + difference.y)};
        }
        context.cache.fill<kWidth, kHeight>(list, x, y, vector);
    }

    template <H264Grain kGrain>
    bool partitions(const uint8_t* lists) {
        constexpr int kWidth = kGrain == Columns ? 2 : 4, kHeight = kGrain == Rows ? 2 : 4;
        constexpr int kCount = kGrain == Whole ? 1 : 2, kStepX = kWidth & 2, kStepY = kHeight & 2;
        for (int list = 0; list <= isB(); list++) {
            for (int i = 0; i < kCount; i++) {
                if (!refIdx<kWidth, kHeight>(list, i * kStepX, i * kStepY, lists[i] >> list & 1))
                    return false;
            }
        }
        for (int list = 0; list <= isB(); list++) {
            for (int i = 0; i < kCount; i++)
                vector<kWidth, kHeight>(list, i * kStepX, i * kStepY, kGrain, lists[i] >> list & 1);
        }
        h264StoreMotion(context, kGrain);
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
        if (mb.directBlocks) h264PredictDirectBlocks(context, mb.directBlocks);
        auto isDirect = [&](int i) { return mb.directBlocks >> i & 1; };
        for (int list = 0; list < listCount; list++) {
            for (int i = 0; i < 4; i++) {
                if (isDirect(i)) continue;
                bool used = lists[i] >> list & 1;
                if (used && refIdxIsZero) {
                    context.cache.fill<2, 2>(list, i % 2 * 2, i / 2 * 2, 0);
                } else if (!refIdx<2, 2>(list, i % 2 * 2, i / 2 * 2, used)) {
                    return false;
                }
            }
        }
        for (int list = 0; list < listCount; list++) {
            for (int i = 0; i < 4; i++) {
                if (!isDirect(i)) subPartitions(list, i, lists[i] >> list & 1);
            }
        }
        const uint8_t* shapes = context.subMbShapes;
        h264StoreMotion(context, shapes[0] | shapes[1] | shapes[2] | shapes[3] ? Small : Quarters);
        return true;
    }

    void subPartitions(int list, int block, bool used) {
        int x = block % 2 * 2, y = block / 2 * 2, shape = context.subMbShapes[block];
        if (!used || !shape) return vector<2, 2>(list, x, y, Quarters, used);
        for (int i = 0; i < (shape == 3 ? 4 : 2); i++) {
            if (shape == 1) vector<2, 1>(list, x, y + i, Small);
            if (shape == 2) vector<1, 2>(list, x + i, y, Small);
            if (shape == 3) vector<1, 1>(list, x + i % 2, y + i / 2, Small);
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
        if (delta) setQp((context.qp + delta - lowest + range) % range + lowest);
        luma();
        if (mb.codedBlockPattern >> 4) chroma();
        return true;
    }

    bool isFieldScan() const { return context.fieldPicture || mb.flags & MbField; }

    const int32_t* scale4x4(int plane) const {
        if (context.transformBypass) return kUnscaled<16, 16>.data();
        return context.scale4x4[plane + (mb.flags & MbIntra ? 0 : 3)][context.qpPrime[plane]];
    }

    // Starts the record's numbers of levels with those at the neighbours' borders.
    void loadLevelCounts(int plane) {
        uint8_t missing = reader.levelsOfMissingBlock();
        uint8_t *rows = mb.rowLevels[plane], *columns = mb.columnLevels[plane];
        context.top ? memcpy(columns, context.top->columnLevels[plane], 4) : memset(columns, missing, 4);
        context.left[0] ? memcpy(rows, context.left[0]->rowLevels[plane], 4) : memset(rows, missing, 4);
        if (context.left[0] == context.left[1]) return;
        int shift = plane && context.chromaFormat == 1;  // from rows of luma blocks to the plane's
        for (int y = 0; y < 4 >> shift; y++) {
            const auto& beside = context.cache.left[y << shift];
            rows[y] = beside.mb->rowLevels[plane][beside.row >> shift];
        }
    }

    // Reads the block in column x and row y of a plane; its bit in the plane's mask, when it has levels.
    template <H264BlockKind kKind>
    [[gnu::always_inline]] unsigned block(int plane, int x, int y, const uint8_t* scan,
                                          const int32_t* scale) {
        uint8_t &left = mb.rowLevels[plane][y], &top = mb.columnLevels[plane][x];
        int number = y * (kKind == H264BlockKind::ChromaAc ? 2 : 4) + x;
        unsigned count =
            reader.template block<kKind>(left, top, {context.coefficients[plane] + number * 16, scan, scale});
        left = top = uint8_t(count);
        return unsigned(count != 0) << number;
    }

    void luma() {
        loadLevelCounts(0);
        const uint8_t* scan = isFieldScan() ? kH264FieldScan4x4 : kH264ZigZag4x4;
        if (mb.flags & MbTransform8x8) return luma8x8();
        if (!(mb.flags & MbIntra16x16)) return luma4x4<H264BlockKind::Luma4x4>(scan);
        mb.dcCoded = reader.template dcBlock<H264BlockKind::LumaDc>(0, {context.dcLevels[0], scan, nullptr});
        luma4x4<H264BlockKind::LumaAc>(scan + 1);
    }

    // Calls `read` with the first column and row of each 8x8 block that has levels, and gathers its results.
    template <class Read>
    void readQuarters(Read read) {
        unsigned coded = 0;
        for (int i = 0; i < 4; i++) {
            int x = i % 2 * 2, y = i & 2;
            if (mb.codedBlockPattern >> i & 1) {
                coded |= read(x, y);
            } else {
                memset(&mb.rowLevels[0][y], 0, 2);
                memset(&mb.columnLevels[0][x], 0, 2);
            }
        }
        mb.codedLuma = uint16_t(coded);
    }

    template <H264BlockKind kKind>
    void luma4x4(const uint8_t* scan) {
        const int32_t* scale = scale4x4(0);
        readQuarters([&](int x, int y) {
            unsigned coded = 0;
            for (int i = 0; i < 4; i++) coded |= block<kKind>(0, x + i % 2, y + i / 2, scan, scale);
            return coded;
        });
    }

    void luma8x8() {
        const uint8_t* scan = isFieldScan() ? kH264FieldScan8x8 : kH264ZigZag8x8;
        const int32_t* scale = context.transformBypass
                                   ? kUnscaled<64, 64>.data()
                                   : context.scale8x8[!(mb.flags & MbIntra)][context.qpPrime[0]];
        readQuarters([&](int x, int y) {
            H264BlockTarget target{context.coefficients[0] + (y + x / 2) * 64, scan, scale};
            return reader.block8x8(&mb.rowLevels[0][y], &mb.columnLevels[0][x], target) ? 0x33u << (y * 4 + x)
                                                                                        : 0;
        });
    }

    void chroma() {
        bool tall = context.chromaFormat == 2;
        for (int plane = 1; plane < 3; plane++) {
            H264BlockTarget target{context.dcLevels[plane], kH264ScanChromaDc[tall], nullptr};
            mb.dcCoded |= uint8_t(reader.template dcBlock<H264BlockKind::ChromaDc>(plane, target) << plane);
        }
        if (mb.codedBlockPattern < 32) return;
        const uint8_t* scan = (isFieldScan() ? kH264FieldScan4x4 : kH264ZigZag4x4) + 1;
        for (int plane = 1; plane < 3; plane++) {
            loadLevelCounts(plane);
            const int32_t* scale = scale4x4(plane);
            unsigned coded = 0;
            for (int y = 0; y < 2 << tall; y++) {
                for (int x = 0; x < 2; x++) coded |= block<H264BlockKind::ChromaAc>(plane, x, y, scan, scale);
            }
            context.codedChroma[plane - 1] = uint16_t(coded);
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
    if (context.pps->entropyCodingMode)
        return !state.cabac.coder.terminate() && !state.cabac.coder.isPastEnd();
    return state.skipRun > 0 || state.bits.bitsLeft() > 1;
}
