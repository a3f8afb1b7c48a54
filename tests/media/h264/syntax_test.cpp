/*
 * Checks the parsers on bits written by hand: splitting a stream into units, sequence and picture
 * parameter sets, slice headers and SEI messages. writeSps() and writePps() produce sets with a
 * few values to vary, and reader() turns the bytes into parser input. The slice header tests first
 * fill the tables with one set of each kind, because the length and presence of header fields
 * depend on them. Refused input matters as much as accepted input: cut sets, values just past
 * their limits and what a refusal leaves in the table.
 */
#include <gtest/gtest.h>

#include <functional>

#include "media/h264/syntax/nal_assembler.h"
#include "media/h264/syntax/parameter_set_parser.h"
#include "media/h264/syntax/sei.h"
#include "media/h264/syntax/slice_header.h"
#include "tests/media/h264/bit_writer.h"

namespace {

using Bytes = std::vector<uint8_t>;

// The reader is given a bare pointer, so payload has to live until parsing is over. A temporary
// passed within the parsing call lives long enough.
H264BitReader reader(const Bytes& payload) {
    return {payload.data(), h264PayloadBits(payload.data(), payload.size())};
}

TEST(H264NalAssembler, SplitsAtStartCodesHoweverTheBytesArrive) {
    // The two 9s before the first start code are dropped, and a 3 behind two zeros is removed, in
    // mid-unit as well as right before a start code. Of the three zeros behind 0x41 one stays in
    // the unit. The start code at the end is needed to close the unit {8}.
    const Bytes stream = {9, 9, 0, 0, 1,    0x65, 1, 0, 0, 3, 1, 7, 0, 0,
                          3, 0, 0, 1, 0x41, 0,    0, 0, 1, 8, 0, 0, 1};
    const std::vector<Bytes> expected = {{0x65, 1, 0, 0, 1, 7, 0, 0}, {0x41, 0}, {8}};
    // Trying all sizes from one byte up splits start codes and the 0 0 3 sequences at every place.
    for (size_t piece = 1; piece <= stream.size(); piece++) {
        H264NalAssembler assembler;
        std::vector<Bytes> units;
        for (size_t position = 0; position < stream.size();) {
            // feed() may stop early when a unit is complete, so the position moves by consumed,
            // not by size.
            size_t consumed, size = std::min(piece, stream.size() - position);
            if (assembler.feed(stream.data() + position, size, consumed))
                units.push_back(assembler.takeUnit());
            position += consumed;
        }
        EXPECT_EQ(units, expected) << "pieces of " << piece;
    }
}

struct SpsValues {
    // frameNumBits is written as the count less 4, so 13 stands for 17 bits.
    uint32_t profile = 66, reserved = 0, id = 0, frameNumBits = 0, references = 1;
    uint32_t cropLeft = 0, cropRight = 0, cropBottom = 0;
    uint32_t chromaLocation = 0;  // a VUI with it when not 0
    std::function<void(BitWriter&)> scaling = {};
};

Bytes writeSps(const SpsValues& values) {
    BitWriter bits;
    bits.u(8, values.profile).u(4, 0).u(4, values.reserved).u(8, 30).ue(values.id);
    // Only this one of the profiles used here carries chroma format, bit depths and scaling lists;
    // written for profile 66 they would shift all that follows.
    if (values.profile == 100) {
        bits.ue(1).ue(0).ue(0).u(1, 0).u(1, values.scaling != nullptr);
        if (values.scaling) values.scaling(bits);
    }
    bits.ue(values.frameNumBits).ue(0).ue(0).ue(values.references).u(1, 0);
    // Sizes are coded less one: 11 x 9 macroblocks.
    bits.ue(10).ue(8).u(1, 1).u(1, 1);  // 176 x 144
    bits.u(1, 1).ue(values.cropLeft).ue(values.cropRight).ue(0).ue(values.cropBottom);
    bits.u(1, values.chromaLocation != 0);
    if (values.chromaLocation) {
        bits.u(1, 0).u(1, 0).u(1, 0).u(1, 1).ue(values.chromaLocation).ue(0);
        bits.u(1, 0).u(1, 0).u(1, 0).u(1, 1).u(1, 0);
    }
    return bits.end();
}

TEST(H264ParameterSets, AcceptsWhatItKnowsAndRefusesTheRest) {
    struct {
        const char* name;
        SpsValues values;
        bool accepted;
    } cases[] = {
        {"baseline", {}, true},
        {"id 32", {.id = 32}, false},
        {"further constraints", {.reserved = 15}, true},
        {"frame_num of 17 bits", {.frameNumBits = 13}, false},
        {"17 references", {.references = 17}, false},
        {"broken VUI", {.chromaLocation = 6}, true},
    };
    for (auto& [name, values, accepted] : cases) {
        H264SeqParamSets table;
        Bytes payload = writeSps(values);
        EXPECT_EQ(h264ParseSeqParamSet(reader(payload), table) != nullptr, accepted) << name;
        // Holds for the broken VUI too: chroma location 6 is past the limit of 5, so the set is
        // kept and its VUI dropped. The first half of the condition covers refused sets, which
        // leave slot 0 empty.
        EXPECT_FALSE(table[0] && table[0]->vuiPresent) << name;
        if (values.chromaLocation) continue;  // a cut VUI costs the VUI only
        for (size_t size = 0; size + 1 < payload.size();
             size++) {  // a cut set is never taken for a whole one
            Bytes cut(payload.begin(), payload.begin() + ptrdiff_t(size));
            // 0x80 is a stop bit alone, so the cut payload has a proper end but lacks fields. The
            // loop stops two bytes short of the whole, since the last byte may hold nothing but
            // the stop bit, and cutting just that would lose nothing.
            cut.push_back(0x80);
            EXPECT_EQ(h264ParseSeqParamSet(reader(cut), table), nullptr) << name << " cut to " << size;
        }
    }
}

TEST(H264ParameterSets, ARefusedSetEmptiesItsSlot) {
    H264SeqParamSets table;
    ASSERT_TRUE(h264ParseSeqParamSet(reader(writeSps({.id = 5})), table));
    // 37 would hit slot 5 if ids were reduced to the table's size; the set stored there has to
    // survive.
    EXPECT_FALSE(h264ParseSeqParamSet(reader(writeSps({.id = 32 + 5})), table));
    EXPECT_TRUE(table[5]);  // no slot has that id
    EXPECT_FALSE(h264ParseSeqParamSet(reader(writeSps({.id = 5, .frameNumBits = 13})), table));
    EXPECT_FALSE(table[5]);
}

TEST(H264ParameterSets, DropsACropThatLeavesNothing) {
    H264SeqParamSets table;
    // Crop units are two samples in 4:2:0, so 44 + 44 units are 176 samples, the full width. Left
    // and right are dropped together, while the bottom crop of 8 out of 144 rows stays.
    auto* sps =
        h264ParseSeqParamSet(reader(writeSps({.cropLeft = 44, .cropRight = 44, .cropBottom = 4})), table);
    ASSERT_TRUE(sps);
    EXPECT_EQ(sps->cropLeft, 0u);
    EXPECT_EQ(sps->cropRight, 0u);
    EXPECT_EQ(sps->cropBottom, 4u);
}

TEST(H264ParameterSets, ReadsScalingLists) {
    auto lists = [](BitWriter& bits) {
        // Values are coded as differences that start from 8. A sum of 0 at the first entry selects
        // the default list; later on it repeats the last value to the end. The six zero bits mark
        // the remaining lists as absent.
        bits.u(1, 1).se(-8);               // the default list
        bits.u(1, 1).se(0).se(2).se(-10);  // 8, 10, then 10 to the end
        bits.u(6, 0);
    };
    H264SeqParamSets table;
    auto* sps = h264ParseSeqParamSet(reader(writeSps({.profile = 100, .scaling = lists})), table);
    ASSERT_TRUE(sps);
    EXPECT_TRUE(sps->scaling.useDefault[0]);
    EXPECT_FALSE(sps->scaling.useDefault[1]);
    EXPECT_EQ(sps->scaling.lists4x4[1][0], 8);
    for (int i = 1; i < 16; i++) EXPECT_EQ(sps->scaling.lists4x4[1][i], 10);
}

Bytes writePps(int qp, int chromaOffset, bool extended) {
    BitWriter bits;
    // Writes id 3 for sequence set 0, three default references in list 0 (coded as 2), explicit
    // weights for P slices and filter settings in the slice header. The slice header tests depend
    // on these choices.
    bits.ue(3).ue(0).u(1, 0).u(1, 0).ue(0).ue(2).ue(0).u(1, 1).u(2, 1).se(qp).se(0).se(chromaOffset).u(3, 4);
    if (extended) bits.u(1, 1).u(1, 0).se(-5);
    return bits.end();
}

TEST(H264ParameterSets, ThePictureSetsExtensionIsOptional) {
    H264PicParamSets table;
    auto* plain = h264ParsePicParamSet(reader(writePps(-50, 12, false)), table);
    ASSERT_TRUE(plain);
    // The value is coded relative to 26, so -50 gives -24. That is the lowest accepted: -51 is
    // refused below, as is a chroma offset of 13 after 12.
    EXPECT_EQ(plain->picInitQp, -24);
    EXPECT_EQ(plain->defaultActiveRefs[0], 3u);
    // Without the extension the second chroma offset takes the value of the first.
    EXPECT_EQ(plain->chromaQpIndexOffset[1], 12);
    EXPECT_FALSE(plain->transform8x8Mode);
    auto* extended = h264ParsePicParamSet(reader(writePps(0, 12, true)), table);
    ASSERT_TRUE(extended);
    EXPECT_EQ(extended->chromaQpIndexOffset[1], -5);
    EXPECT_TRUE(extended->transform8x8Mode);
    EXPECT_FALSE(h264ParsePicParamSet(reader(writePps(-51, 0, false)), table));
    EXPECT_FALSE(h264ParsePicParamSet(reader(writePps(0, 13, false)), table));
}

class H264SliceHeaderTest : public testing::Test {
  protected:
    void SetUp() override {
        // Sequence set 0 and picture set 3 are what start() refers to; without them no header
        // could be parsed.
        ASSERT_TRUE(h264ParseSeqParamSet(reader(writeSps({.references = 4})), seqSets));
        ASSERT_TRUE(h264ParsePicParamSet(reader(writePps(0, 0, false)), picSets));
    }

    bool parse(BitWriter& bits, unsigned unitType = 1) {
        Bytes payload = bits.end();
        H264BitReader input = reader(payload);
        // The 1 marks the slice as a reference, so the header has to contain marking syntax. Unit
        // type 1 is a slice of a picture that is not IDR.
        return h264ParseSliceHeader(input, 1, unitType, seqSets, picSets, slice);
    }
    static BitWriter start(uint32_t type) {  // up to pic_order_cnt_lsb
        BitWriter bits;
        // The widths of the last two fields, frame_num 2 and order count 6, are the four bits that
        // writeSps() sets by default.
        bits.ue(0).ue(type).ue(3).u(4, 2).u(4, 6);
        return bits;
    }

    H264SeqParamSets seqSets;
    H264PicParamSets picSets;
    H264ParsedSlice slice;
};

TEST_F(H264SliceHeaderTest, ReadsWeightsModificationsAndMarking) {
    BitWriter bits = start(5);
    // Overrides the three default references of the picture set; the count is coded less one.
    bits.u(1, 1).ue(1);                          // two references
    bits.u(1, 1).ue(0).ue(1).ue(2).ue(0).ue(3);  // two modifications
    bits.ue(5).ue(0);                            // weights
    // The first reference has a luma weight of -3 and no chroma weights, the second chroma weights
    // only. What is not coded becomes one shifted by the denominator: 1 << 5 = 32 for luma, 1 << 0
    // = 1 for chroma.
    bits.u(1, 1).se(-3).se(7).u(1, 0).u(1, 0).u(1, 1).se(1).se(0).se(1).se(0);
    bits.u(1, 1).ue(3).ue(2).ue(1).ue(1).ue(4).ue(0);  // operations 3 and 1
    // The QP is 26 + 0 + 4 = 30, and filter offsets are coded in halves, so -6 is read as -12.
    bits.se(4).ue(0).se(-6).se(6).u(1, 0);
    ASSERT_TRUE(parse(bits));
    const H264SliceHeader& header = slice.header;
    EXPECT_EQ(header.type, kH264SliceP);
    EXPECT_EQ(header.activeRefs[0], 2u);
    EXPECT_EQ(header.activeRefs[1], 0u);
    EXPECT_EQ(header.modifications[0][1].idc, 2);
    EXPECT_EQ(header.modifications[0][2].idc, 3);
    EXPECT_EQ(header.weights[0][0].weight[0], -3);
    EXPECT_EQ(header.weights[0][0].weight[1], 1);
    EXPECT_EQ(header.weights[0][1].weight[0], 32);
    EXPECT_EQ(header.explicitWeights, 1);  // the coded chroma weights are the defaults
    // The closing operation 0 is not counted.
    ASSERT_EQ(header.markingCount, 2u);
    EXPECT_EQ(header.marking[0].second, 1u);
    EXPECT_EQ(header.sliceQp, 30);
    EXPECT_EQ(header.alphaOffset, -12);
}

// The refused values lie just past their limits: QP 26 + 26 = 52 where 51 is the highest, a second
// modification for a list of one entry, and a picture number difference of 16 + 1 where frame_num
// has 16 values.
TEST_F(H264SliceHeaderTest, RefusesValuesOutOfRange) {
    auto intra = [](uint32_t type, int qp, uint32_t filter) {
        BitWriter bits = start(type);
        bits.u(1, 0).se(qp).ue(filter).se(0).se(0).u(1, 0);
        return bits;
    };
    struct {
        const char* name;
        BitWriter bits;
        bool accepted;
    } cases[] = {{"intra", intra(2, 0, 0), true},
                 {"slice type 10", intra(10, 0, 0), false},
                 {"qp 52", intra(7, 26, 0), false},
                 {"filter 3", intra(7, 0, 3), false},
                 {"seventeen references", start(0).u(1, 1).ue(16), false},
                 {"too many modifications", start(0).u(1, 1).ue(0).u(1, 1).ue(0).ue(0).ue(0).ue(0), false},
                 {"picture number too far", start(0).u(1, 1).ue(0).u(1, 1).ue(0).ue(16), false}};
    for (auto& [name, bits, accepted] : cases) EXPECT_EQ(parse(bits), accepted) << name;
}

TEST(H264Sei, ReadsTimingAndKeepsUserData) {
    auto sps = std::make_shared<H264SeqParamSet>();
    // pic_struct is in a timing message only if the VUI says so; the sequence set is passed
    // directly, so the table of sets can stay empty.
    sps->vuiPresent = sps->vui.picStructPresent = 1;
    H264SeqParamSets sets;
    H264SeiState state;
    BitWriter bits;
    // Types and sizes add up bytes of 255 until a smaller one comes: 255 + 10 = 265. Its one byte
    // of payload must be skipped for the next message to be found.
    bits.u(8, 255).u(8, 10).u(8, 1).u(8, 0);             // type 265 is passed over
    bits.u(8, 1).u(8, 1).u(4, 4).u(2, 0).u(2, 0);        // bottom field first
    bits.u(8, 4).u(8, 5).u(24, 0xB50031).u(16, 0x4142);  // registered: without its first three bytes
    // 255 + 45 = 300. The message is kept with the 100 bytes that are there, so its length must
    // come from the data and not from the announced size.
    bits.u(8, 5).u(8, 255).u(8, 45);                     // 300 bytes announced, fewer there
    for (int i = 0; i < 100; i++) bits.u(8, 7);
    Bytes payload = bits.end();
    h264ParseSei(reader(payload), sets, sps.get(), state);
    EXPECT_EQ(state.picStruct, 4u);
    EXPECT_TRUE(state.picStructValid);
    ASSERT_EQ(state.payloads.size(), 2u);
    EXPECT_EQ(state.payloads[0].length, 2u);
    EXPECT_EQ(state.payloads[0].bytes[1], 0x42);
    EXPECT_EQ(state.payloads[1].length, 100u);
}

}  // namespace
