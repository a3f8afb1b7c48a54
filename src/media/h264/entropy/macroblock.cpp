#include <array>

#include "media/h264/entropy/cabac_reader.h"
#include "media/h264/entropy/cavlc_reader.h"
#include "media/h264/entropy/entropy.h"
#include "media/h264/entropy/tables.h"
#include "media/h264/motion/prediction.h"
#include "media/h264/syntax/scan_tables.h"

// The macroblock layer, the same for both entropy coders.

namespace {

enum Lists : uint8_t { kNoList, kList0, kList1, kBothLists };

using enum H264Grain;

struct PartitionedType {
    H264Grain grain;
    uint8_t lists[2];  // of each partition
};

constexpr PartitionedType kTypesP[5] = {{kWhole, {kList0}},
                                        {kRows, {kList0, kList0}},
                                        {kColumns, {kList0, kList0}},
                                        {kQuarters, {}},
                                        {kQuarters, {}}};

constexpr PartitionedType kTypesB[23] = {{kWhole, {}},
                                         {kWhole, {kList0}},
                                         {kWhole, {kList1}},
                                         {kWhole, {kBothLists}},
                                         {kRows, {kList0, kList0}},
                                         {kColumns, {kList0, kList0}},
                                         {kRows, {kList1, kList1}},
                                         {kColumns, {kList1, kList1}},
                                         {kRows, {kList0, kList1}},
                                         {kColumns, {kList0, kList1}},
                                         {kRows, {kList1, kList0}},
                                         {kColumns, {kList1, kList0}},
                                         {kRows, {kList0, kBothLists}},
                                         {kColumns, {kList0, kBothLists}},
                                         {kRows, {kList1, kBothLists}},
                                         {kColumns, {kList1, kBothLists}},
                                         {kRows, {kBothLists, kList0}},
                                         {kColumns, {kBothLists, kList0}},
                                         {kRows, {kBothLists, kList1}},
                                         {kColumns, {kBothLists, kList1}},
                                         {kRows, {kBothLists, kBothLists}},
                                         {kColumns, {kBothLists, kBothLists}},
                                         {kQuarters, {}}};

struct SubType {
    uint8_t shape;  // as in subMbShapes
    uint8_t lists;
};

constexpr SubType kSubTypesP[4] = {{0, kList0}, {1, kList0}, {2, kList0}, {3, kList0}};
constexpr SubType kSubTypesB[13] = {
    {0, kNoList}, {0, kList0},     {0, kList1},     {0, kBothLists}, {1, kList0}, {2, kList0},    {1, kList1},
    {2, kList1},  {1, kBothLists}, {2, kBothLists}, {3, kList0},     {3, kList1}, {3, kBothLists}};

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
        : context_(context),
          state_(context.entropy),
          mb_(*context.mb),
          slice_(context.slice->header),
          reader_(context) {}

    bool parse() {
        if (context_.mbaff) return parseInPair();
        h264LinkNeighbours(context_);
        bool isSound = slice_.type != kH264SliceI && reader_.skipped() ? skip() : macroblock();
        return isSound && !reader_.isDamaged();
    }

  private:
    [[gnu::noinline]] bool parseInPair() {
        bool bottom = context_.mbAddress & 1, top = !bottom;
        if (top) {
            state_.fieldPair = inferFieldPair();
            state_.topSkipped = state_.bottomKnown = false;
        }
        setField();
        if (slice_.type != kH264SliceI) {
            bool lookedAhead = bottom && state_.bottomKnown;
            bool skipped = lookedAhead ? state_.bottomSkipped : reader_.skipped();
            if (reader_.isDamaged()) return false;
            if (skipped && top) {
                state_.topSkipped = true;
                mb_.flags |= kMbSkipped;
                reader_.lookAhead();
                setField();
            }
            if (skipped) return skip() && !reader_.isDamaged();
        }
        // A bottom macroblock reads the pair's flag when the top one was skipped.
        if (top || (bottom && state_.topSkipped && !state_.bottomKnown)) {
            state_.fieldPair = reader_.fieldFlag();
            setField();
        }
        return macroblock() && !reader_.isDamaged();
    }

    // Of pairs that are skipped as a whole: as beside, else as above.
    bool inferFieldPair() const {
        const H264MacroblockRecord* pair = context_.mb;
        auto available = [&](const H264MacroblockRecord* other) {
            return other->slice == context_.sliceNumber;
        };
        if (context_.mbX && available(pair - 2)) return pair[-2].flags & kMbField;
        const H264MacroblockRecord* above = pair - 2 * context_.widthInMbs;
        return context_.mbY && available(above) && above->flags & kMbField;
    }

    void setField() {
        mb_.flags = (mb_.flags & ~uint32_t(kMbField)) | (state_.fieldPair ? uint32_t(kMbField) : 0);
        h264LinkNeighboursOfPair(context_);
    }

    bool isB() const { return slice_.type == kH264SliceB; }

    bool skip() {
        mb_.flags |= kMbSkipped;
        state_.lastQpDelta = 0;
        isB() ? direct() : h264PredictSkip(context_);
        return true;
    }

    void direct() {
        mb_.flags |= kMbDirect;
        mb_.directBlocks = 15;
        h264PredictDirect(context_);
    }

    [[gnu::noinline]] bool macroblock() {
        unsigned type = reader_.macroblockType();
        unsigned interTypes = slice_.type == kH264SliceI ? 0 : isB() ? 23 : 5;
        if (type >= interTypes) return type - interTypes <= 25 && intra(type - interTypes);
        allows8x8_ = context_.pps->transform8x8Mode;
        if (isB() && !type) {
            direct();
            allows8x8_ = allows8x8_ && context_.sps->direct8x8Inference;
            return codedLevels();
        }
        const PartitionedType& partitioned = isB() ? kTypesB[type] : kTypesP[type];
        h264LoadMotion(context_);
        bool isSound = partitioned.grain == kWhole     ? partitions<kWhole>(partitioned.lists)
                       : partitioned.grain == kRows    ? partitions<kRows>(partitioned.lists)
                       : partitioned.grain == kColumns ? partitions<kColumns>(partitioned.lists)
                                                       : subMacroblocks(!isB() && type == 4);  // P_8x8ref0
        return isSound && codedLevels();
    }

    bool intra(unsigned type) {
        context_.motion->forget(mb_.flags & kMbField);
        if (type == 25) return pcm();
        if (!type) {
            mb_.flags |= kMbIntraNxN;
            if (context_.pps->transform8x8Mode && reader_.transform8x8()) mb_.flags |= kMbTransform8x8;
            mb_.flags& kMbTransform8x8 ? intraModes<2>() : intraModes<1>();
        } else {
            mb_.flags |= kMbIntra16x16;
            context_.intra16x16Mode = (type - 1) % 4;
            mb_.codedBlockPattern = uint8_t((type > 12 ? 15 : 0) | (type - 1) / 4 % 3 << 4);
        }
        if (context_.chromaFormat) {
            unsigned mode = reader_.chromaMode();
            if (mode > 3) return false;
            mb_.intraChromaMode = uint8_t(mode);
        }
        return codedLevels();
    }

    template <int kSize>  // in 4x4 blocks
    void intraModes() {
        // -1: the neighbour is not available, and its other neighbour does not count either.
        auto modeOf = [&](const H264MacroblockRecord* other, int block) {
            if (!other || (context_.pps->constrainedIntraPred && !(other->flags & kMbIntra))) return -1;
            return other->flags & kMbIntraNxN ? int(other->intraModes[block]) : 2;
        };
        for (int i = 0; i < 16; i += kSize * kSize) {
            int block = kH264BlockOrder[i], x = block % 4, y = block / 4;
            const auto& beside = context_.cache.left[y];
            int left = x ? mb_.intraModes[block - 1] : modeOf(beside.mb, beside.row * 4 + 3);
            int top = y ? mb_.intraModes[block - 4] : modeOf(context_.top, 12 + x);
            int predicted = left < 0 || top < 0 ? 2 : std::min(left, top);
            int mode = reader_.remainingMode();
            mode = mode < 0 ? predicted : mode + (mode >= predicted);
            for (int j = 0; j < kSize; j++) std::fill_n(mb_.intraModes + block + 4 * j, kSize, int8_t(mode));
        }
    }

    bool pcm() {
        mb_.flags |= kMbIPcm;
        H264BitReader& bits = reader_.beginSamples();
        int chroma = context_.chromaFormat * 64;
        int64_t needed = 256 * context_.sps->bitDepthLuma + 2 * chroma * context_.sps->bitDepthChroma;
        if (bits.bitsLeft() < needed) return false;
        for (int i = 0; i < 256; i++)
            context_.coefficients[0][i] = int32_t(bits.read(context_.sps->bitDepthLuma));
        for (int plane = 1; plane < 3; plane++) {
            for (int i = 0; i < chroma; i++)
                context_.coefficients[plane][i] = int32_t(bits.read(context_.sps->bitDepthChroma));
        }
        reader_.endSamples();
        mb_.codedBlockPattern = 47;
        mb_.dcCoded = 7;
        mb_.codedLuma = 0xFFFF;
        memset(mb_.rowLevels, 16, sizeof mb_.rowLevels);
        memset(mb_.columnLevels, 16, sizeof mb_.columnLevels);
        // The filter takes a quantiser of 0 here; the next macroblock goes on from the one before.
        int qp = context_.qp;
        setQp(0);
        h264SetQp(context_, qp);
        return true;
    }

    void setQp(int qp) {
        h264SetQp(context_, qp);
        std::copy_n(context_.filterQp, 3, mb_.qp);
    }

    // Reads the index of a partition that uses the list; false where it refers to nothing.
    template <int kWidth, int kHeight>
    bool refIdx(int list, int x, int y, bool used) {
        int value = -1;
        if (used) {
            unsigned count = slice_.activeRefs[list] << bool(mb_.flags & kMbField);
            unsigned index = count > 1 ? reader_.refIdx(list, x, y, count) : 0;
            if (index >= count) return false;
            value = int(index);
        }
        context_.cache.fill<kWidth, kHeight>(list, x, y, value);
        return true;
    }

    template <int kWidth, int kHeight>
    void vector(int list, int x, int y, H264Grain grain, bool used = true) {
        H264MotionVector vector{};
        if (used) {
            vector = h264PredictVector(context_.cache, list, x, y, kWidth, grain);
            H264MotionVector difference = reader_.vectorDifference(list, x, y, kWidth, kHeight);
            vector = {int16_t(vector.x + difference.x), int16_t(vector.y + difference.y)};
        }
        context_.cache.fill<kWidth, kHeight>(list, x, y, vector);
    }

    template <H264Grain kGrain>
    bool partitions(const uint8_t* lists) {
        constexpr int kWidth = kGrain == kColumns ? 2 : 4, kHeight = kGrain == kRows ? 2 : 4;
        constexpr int kCount = kGrain == kWhole ? 1 : 2, kStepX = kWidth & 2, kStepY = kHeight & 2;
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
        h264StoreMotion(context_, kGrain);
        return true;
    }

    bool subMacroblocks(bool refIdxIsZero) {
        uint8_t lists[4];
        int listCount = isB() ? 2 : 1;
        for (int i = 0; i < 4; i++) {
            unsigned type = reader_.subMacroblockType();
            if (type >= (isB() ? 13 : 4)) return false;
            const SubType& sub = isB() ? kSubTypesB[type] : kSubTypesP[type];
            context_.subMbShapes[i] = sub.shape;
            lists[i] = sub.lists;
            if (sub.lists == kNoList) mb_.directBlocks |= uint8_t(1 << i);
            allows8x8_ = allows8x8_ && !sub.shape && (sub.lists || context_.sps->direct8x8Inference);
        }
        if (mb_.directBlocks) h264PredictDirectBlocks(context_, mb_.directBlocks);
        auto isDirect = [&](int i) { return mb_.directBlocks >> i & 1; };
        for (int list = 0; list < listCount; list++) {
            for (int i = 0; i < 4; i++) {
                if (isDirect(i)) continue;
                bool used = lists[i] >> list & 1;
                if (used && refIdxIsZero) {
                    context_.cache.fill<2, 2>(list, i % 2 * 2, i / 2 * 2, 0);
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
        const uint8_t* shapes = context_.subMbShapes;
        h264StoreMotion(context_, shapes[0] | shapes[1] | shapes[2] | shapes[3] ? kSmall : kQuarters);
        return true;
    }

    void subPartitions(int list, int block, bool used) {
        int x = block % 2 * 2, y = block / 2 * 2, shape = context_.subMbShapes[block];
        if (!used || !shape) return vector<2, 2>(list, x, y, kQuarters, used);
        for (int i = 0; i < (shape == 3 ? 4 : 2); i++) {
            if (shape == 1) vector<2, 1>(list, x, y + i, kSmall);
            if (shape == 2) vector<1, 2>(list, x + i, y, kSmall);
            if (shape == 3) vector<1, 1>(list, x + i % 2, y + i / 2, kSmall);
        }
    }

    // coded_block_pattern and all behind it.
    bool codedLevels() {
        if (!(mb_.flags & kMbIntra16x16)) {
            mb_.codedBlockPattern = uint8_t(reader_.codedBlockPattern());
            if (allows8x8_ && mb_.codedBlockPattern & 15 && !(mb_.flags & kMbIntra) && reader_.transform8x8())
                mb_.flags |= kMbTransform8x8;
            if (!mb_.codedBlockPattern) {
                state_.lastQpDelta = 0;
                return true;
            }
        }
        int delta = reader_.qpDelta(), lowest = -6 * int(context_.sps->bitDepthLuma - 8), range = 52 - lowest;
        if (delta < -range || delta > range) return false;
        if (delta) setQp((context_.qp + delta - lowest + range) % range + lowest);
        luma();
        if (mb_.codedBlockPattern >> 4) chroma();
        return true;
    }

    bool isFieldScan() const { return context_.fieldPicture || mb_.flags & kMbField; }

    const int32_t* scale4x4(int plane) const {
        if (context_.transformBypass) return kUnscaled<16, 16>.data();
        return context_.scale4x4[plane + (mb_.flags & kMbIntra ? 0 : 3)][context_.qpPrime[plane]];
    }

    // Starts the record's numbers of levels with those at the neighbours' borders.
    void loadLevelCounts(int plane) {
        uint8_t missing = reader_.levelsOfMissingBlock();
        uint8_t *rows = mb_.rowLevels[plane], *columns = mb_.columnLevels[plane];
        context_.top ? memcpy(columns, context_.top->columnLevels[plane], 4) : memset(columns, missing, 4);
        context_.left[0] ? memcpy(rows, context_.left[0]->rowLevels[plane], 4) : memset(rows, missing, 4);
        if (context_.left[0] == context_.left[1]) return;
        int shift = plane && context_.chromaFormat == 1;  // from rows of luma blocks to the plane's
        for (int y = 0; y < 4 >> shift; y++) {
            const auto& beside = context_.cache.left[y << shift];
            rows[y] = beside.mb->rowLevels[plane][beside.row >> shift];
        }
    }

    // Reads the block in column x and row y of a plane; its bit in the plane's mask, when it has levels.
    template <H264BlockKind kKind>
    [[gnu::always_inline]] unsigned block(int plane, int x, int y, const uint8_t* scan,
                                          const int32_t* scale) {
        uint8_t &left = mb_.rowLevels[plane][y], &top = mb_.columnLevels[plane][x];
        int number = y * (kKind == H264BlockKind::kChromaAc ? 2 : 4) + x;
        unsigned count = reader_.template block<kKind>(
            left, top, {context_.coefficients[plane] + number * 16, scan, scale});
        left = top = uint8_t(count);
        return unsigned(count != 0) << number;
    }

    void luma() {
        loadLevelCounts(0);
        const uint8_t* scan = isFieldScan() ? kH264FieldScan4x4 : kH264ZigZag4x4;
        if (mb_.flags & kMbTransform8x8) return luma8x8();
        if (!(mb_.flags & kMbIntra16x16)) return luma4x4<H264BlockKind::kLuma4x4>(scan);
        mb_.dcCoded =
            reader_.template dcBlock<H264BlockKind::kLumaDc>(0, {context_.dcLevels[0], scan, nullptr});
        luma4x4<H264BlockKind::kLumaAc>(scan + 1);
    }

    // Calls `read` with the first column and row of each 8x8 block that has levels, and gathers its results.
    template <class Read>
    void readQuarters(Read read) {
        unsigned coded = 0;
        for (int i = 0; i < 4; i++) {
            int x = i % 2 * 2, y = i & 2;
            if (mb_.codedBlockPattern >> i & 1) {
                coded |= read(x, y);
            } else {
                memset(&mb_.rowLevels[0][y], 0, 2);
                memset(&mb_.columnLevels[0][x], 0, 2);
            }
        }
        mb_.codedLuma = uint16_t(coded);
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
        const int32_t* scale = context_.transformBypass
                                   ? kUnscaled<64, 64>.data()
                                   : context_.scale8x8[!(mb_.flags & kMbIntra)][context_.qpPrime[0]];
        readQuarters([&](int x, int y) {
            H264BlockTarget target{context_.coefficients[0] + (y + x / 2) * 64, scan, scale};
            return reader_.block8x8(&mb_.rowLevels[0][y], &mb_.columnLevels[0][x], target)
                       ? 0x33u << (y * 4 + x)
                       : 0;
        });
    }

    void chroma() {
        bool tall = context_.chromaFormat == 2;
        for (int plane = 1; plane < 3; plane++) {
            H264BlockTarget target{context_.dcLevels[plane], kH264ScanChromaDc[tall], nullptr};
            mb_.dcCoded |=
                uint8_t(reader_.template dcBlock<H264BlockKind::kChromaDc>(plane, target) << plane);
        }
        if (mb_.codedBlockPattern < 32) return;
        const uint8_t* scan = (isFieldScan() ? kH264FieldScan4x4 : kH264ZigZag4x4) + 1;
        for (int plane = 1; plane < 3; plane++) {
            loadLevelCounts(plane);
            const int32_t* scale = scale4x4(plane);
            unsigned coded = 0;
            for (int y = 0; y < 2 << tall; y++) {
                for (int x = 0; x < 2; x++)
                    coded |= block<H264BlockKind::kChromaAc>(plane, x, y, scan, scale);
            }
            context_.codedChroma[plane - 1] = uint16_t(coded);
        }
    }

    H264SliceContext& context_;
    H264EntropyState& state_;
    H264MacroblockRecord& mb_;
    const H264SliceHeader& slice_;
    Reader reader_;
    bool allows8x8_ = false;  // an inter macroblock's partitions leave room for the 8x8 transform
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
    state.cabac.startContexts(slice.header.type == kH264SliceI ? 0 : 1 + int(slice.header.cabacInitIdc),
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
