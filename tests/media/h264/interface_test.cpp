#include <gtest/gtest.h>

#include <set>
#include <utility>

#include "media/h264/h264.h"
#include "tests/media/h264/bit_writer.h"
#include "tests/media/h264/md5.h"
#include "tests/media/h264/stream_reader.h"

namespace {

using Bytes = std::vector<uint8_t>;

// Pictures of 4 x 3 macroblocks whose samples are known without a decoder: every macroblock is I_PCM, filled
// with a value of its own.
struct PcmStream {
    static constexpr uint32_t kWidth = 4, kHeight = 3, kCount = kWidth * kHeight;

    uint32_t cropLeft = 0, cropTop = 0, cropBottom = 0;  // in pairs of samples
    int aspectIdc = 0;                                   // 0 writes no VUI
    Bytes bytes;

    static uint8_t sample(uint32_t picture, uint32_t macroblock, int plane) {
        return uint8_t(20 + picture * 7 + macroblock * 9 + unsigned(plane) * 31);
    }

    void sequenceSet() {
        BitWriter bits;
        bits.u(8, 66)
            .u(8, 0)
            .u(8, 30)
            .ue(0)
            .ue(0)
            .ue(2)
            .ue(1)
            .u(1, 0)
            .ue(kWidth - 1)
            .ue(kHeight - 1)
            .u(1, 1)
            .u(1, 1);
        const bool cropped = cropLeft || cropTop || cropBottom;
        bits.u(1, cropped);
        if (cropped) bits.ue(cropLeft).ue(0).ue(cropTop).ue(cropBottom);
        bits.u(1, aspectIdc != 0);
        if (aspectIdc) {
            bits.u(1, 1).u(8, uint32_t(aspectIdc)).u(1, 0).u(1, 0).u(1, 0);
            bits.u(1, 1).u(16, 0).u(16, 1).u(16, 0).u(16, 60).u(1, 1).u(4, 0);
        }
        addUnit(bytes, 0x67, bits.end());
    }
    void pictureSet() {
        BitWriter bits;
        bits.ue(0).ue(0).u(2, 0).ue(0).ue(0).ue(0).u(3, 0).se(0).se(0).se(0).u(1, 1).u(2, 0);
        addUnit(bytes, 0x68, bits.end());
    }
    void picture(uint32_t number, uint32_t first = 0, uint32_t end = kCount) {  // a slice of an IDR picture
        BitWriter bits;
        bits.ue(first).ue(7).ue(0).u(4, 0).ue(number).u(2, 0).se(0).ue(1);
        for (uint32_t macroblock = first; macroblock < end; macroblock++) {
            bits.ue(25);
            while (bits.size() % 8) bits.u(1, 0);
            for (int i = 0; i < 384; i++)
                bits.u(8, sample(number, macroblock, i < 256 ? 0 : i < 320 ? 1 : 2));
        }
        addUnit(bytes, 0x65, bits.end());
    }
};

class H264InterfaceTest : public testing::Test {
  protected:
    void SetUp() override {
        decoder = createH264Decoder();
        control(H264Open);
        control(H264SetThreadingMode, 0);
    }
    void TearDown() override { releaseH264Decoder(decoder); }

    int32_t control(uint32_t code, int32_t argument = 0, void* pointer = nullptr, uint32_t size = 0) {
        return decoder->control(decoder, argument, code, pointer, size);
    }
    // Feeds until a picture comes or everything is consumed and drained.
    bool next(const Bytes& stream) {
        while (position < stream.size()) {
            position +=
                size_t(decoder->decode(decoder, stream.data() + position, int32_t(stream.size() - position)));
            status = uint32_t(control(H264TakeStatus));
            if (status & H264StatusPictureReady) return true;
        }
        if (!decoder->decode(decoder, nullptr, 0)) return false;
        status = uint32_t(control(H264TakeStatus));
        return status & H264StatusPictureReady;
    }

    H264DecoderInterface* decoder;
    size_t position = 0;
    uint32_t status = 0;
};

TEST_F(H264InterfaceTest, TellsTheFormatBeforeAndWithPictures) {
    PcmStream stream;
    stream.cropBottom = 4;
    stream.aspectIdc = 14;
    stream.sequenceSet();
    H264FormatInfo* format = nullptr;
    control(H264OpenForSetsOnly);
    EXPECT_EQ(control(H264FullFormat, 0, &format), -1);
    Bytes sets = stream.bytes;
    sets.insert(sets.end(), {0, 0, 1});
    EXPECT_EQ(decoder->decode(decoder, sets.data(), int32_t(sets.size())), int32_t(sets.size()));
    EXPECT_TRUE(control(H264TakeStatus) & H264StatusSequenceSet);
    ASSERT_EQ(control(H264FullFormat, 0, &format), 0);
    EXPECT_EQ(format->width, 64u);
    EXPECT_EQ(format->height, 40u);
    EXPECT_EQ(format->rateNumerator, 60u);
    EXPECT_EQ(format->rateDenominator, 2u);
    EXPECT_EQ(format->matrixCoefficients, 2u);

    control(H264Configure);
    EXPECT_EQ(control(H264FullFormat, 0, &format), -1);  // now a picture is asked
    stream.pictureSet();
    stream.picture(1);
    char tag[] = "tag";
    control(H264SetTag, 0, tag, sizeof tag);
    ASSERT_TRUE(next(stream.bytes));
    EXPECT_EQ(control(H264FullFormat, 0, &format), 0);
    const char* attached = nullptr;
    ASSERT_EQ(control(H264GetTag, 0, &attached), 0);
    EXPECT_STREQ(attached, "tag");
    H264PictureInfo* info = nullptr;
    ASSERT_EQ(control(H264FullPictureInfo, 0, &info), 0);
    EXPECT_EQ(info->codingType[0], 1u);
    EXPECT_EQ(info->progressive, 1u);
    EXPECT_FALSE(next(stream.bytes));
}

TEST_F(H264InterfaceTest, CopiesPicturesWithSquareSamples) {
    PcmStream stream;
    stream.aspectIdc = 2;  // 12:11
    stream.sequenceSet();
    stream.pictureSet();
    stream.picture(1);
    ASSERT_TRUE(next(stream.bytes));
    Bytes luma(80 * 50, 1), chroma[2] = {Bytes(40 * 30, 1), Bytes(40 * 30, 1)};
    H264PlaneSet planes{};
    EXPECT_EQ(control(H264DirectPlanes, 0, &planes, sizeof planes), -1);
    EXPECT_EQ(planes.planes[0], nullptr);
    planes.widthLimit = 66;
    planes.heightLimit = 48;
    planes.planes[0] = luma.data();
    planes.planes[1] = chroma[0].data();
    planes.planes[2] = chroma[1].data();
    planes.strides[0] = 80;
    planes.strides[1] = planes.strides[2] = 40;
    ASSERT_EQ(control(H264CopyPicture, 0, &planes), 0);
    // The weights of two neighbours sum to 255 of 256.
    EXPECT_EQ(luma[0], PcmStream::sample(1, 0, 0) - 1);
    EXPECT_EQ(luma[47 * 80 + 65], PcmStream::sample(1, 11, 0) - 1);
    EXPECT_EQ(luma[47 * 80 + 66], 1);  // the limit
    EXPECT_EQ(luma[48 * 80], 1);
    EXPECT_EQ(chroma[1][23 * 40 + 32], PcmStream::sample(1, 11, 2) - 1);
    EXPECT_EQ(chroma[1][23 * 40 + 33], 1);

    planes.widthLimit = 80;
    ASSERT_EQ(control(H264CopyPicture, 0, &planes), 0);
    EXPECT_EQ(luma[67], PcmStream::sample(1, 3, 0) - 1);
    EXPECT_EQ(luma[68], PcmStream::sample(1, 3, 0));  // the end of a row is not interpolated
    EXPECT_EQ(luma[69], 1);
}

TEST(H264VisibleArea, IsWhatTheCroppingLeavesWhateverTheShapeOfSamples) {
    for (int aspectIdc : {0, 2}) {
        PcmStream stream;
        stream.cropLeft = 8;
        stream.cropTop = 16;
        stream.aspectIdc = aspectIdc;
        stream.sequenceSet();
        stream.pictureSet();
        stream.picture(1);
        Md5 lastThreeMacroblocks;
        for (int plane = 0; plane < 3; plane++) {
            const uint32_t side = plane ? 8 : 16;
            for (uint32_t i = 0; i < side * 3 * side; i++) {
                const uint8_t sample = PcmStream::sample(1, 9 + i / side % 3, plane);
                lastThreeMacroblocks.add(&sample, 1);
            }
        }
        EXPECT_EQ(decodeStream(stream.bytes).md5, lastThreeMacroblocks.hex()) << aspectIdc;
    }
}

// As the player feeds: a tag, a start code and a unit at a time, so each unit ends with the next one's tag
// set.
TEST_F(H264InterfaceTest, TagsAndUserDataStayWithTheirPictures) {
    std::vector<std::pair<uint32_t, Bytes>> units;
    for (uint32_t number = 1; number <= 4; number++) {
        PcmStream stream;
        auto endUnit = [&] { units.emplace_back(number, std::exchange(stream.bytes, {})); };
        stream.sequenceSet(), endUnit();
        stream.pictureSet(), endUnit();
        addUnit(stream.bytes, 6, {5, 2, 9, uint8_t(number), 0x80}), endUnit();
        stream.picture(number, 0, 5), endUnit();
        stream.picture(number, 5), endUnit();
    }
    uint32_t pictures = 0;
    auto collect = [&] {
        uint32_t status = uint32_t(control(H264TakeStatus));
        if (!(status & H264StatusDecoded)) return;
        const uint32_t* tag = nullptr;
        const H264PayloadList* list = nullptr;
        ASSERT_EQ(control(H264GetTag, 0, &tag) | control(H264GetPayloads, 0, &list), 0);
        EXPECT_EQ(*tag, ++pictures);
        EXPECT_TRUE(status & H264StatusPayloads);
        ASSERT_EQ(list->count, 1u);
        EXPECT_EQ(list->payloads[0].bytes[1], pictures);
    };
    for (auto& [number, unit] : units) {
        control(H264SetTag, 0, &number, sizeof number);
        for (size_t at = 0; at < unit.size(); collect())
            at += size_t(decoder->decode(decoder, &unit[at], int32_t(unit.size() - at)));
    }
    while (decoder->decode(decoder, nullptr, 0)) collect();
    EXPECT_EQ(pictures, 4u);
}

TEST_F(H264InterfaceTest, PlanesThatWereHandedOutOutliveTheirPicture) {
    PcmStream stream;
    stream.sequenceSet();
    stream.pictureSet();
    for (uint32_t number = 0; number < 80; number++) stream.picture(number);
    std::vector<const uint8_t*> planes;
    int32_t count = 0;
    while (next(stream.bytes)) {
        H264PlaneSet set{};
        ASSERT_EQ(control(H264DirectPlanes, 0, &set, sizeof set) | control(H264PictureCount, 0, &count, 4),
                  0);
        planes.push_back(set.planes[0]);
        for (uint32_t age = 0; age <= uint32_t(count) && age < planes.size(); age++) {
            uint32_t number = uint32_t(planes.size()) - 1 - age;
            ASSERT_EQ(*planes[number], PcmStream::sample(number, 0, 0)) << number << " after " << age;
        }
    }
    EXPECT_EQ(planes.size(), 80u);
    EXPECT_LE(std::set(planes.begin(), planes.end()).size(), 2u * uint32_t(count));  // memory is used again
}

TEST_F(H264InterfaceTest, TheNextStreamHasTheMemoryOfTheLastButNotItsPictures) {
    PcmStream first, second;
    for (PcmStream* stream : {&first, &second}) {
        stream->sequenceSet();
        stream->pictureSet();
    }
    for (uint32_t number = 0; number < 80; number++) first.picture(number);
    second.picture(0, 0, PcmStream::kWidth);  // the rows below are missing
    std::set<const uint8_t*> planes;
    H264PlaneSet set{};
    while (next(first.bytes)) {
        ASSERT_EQ(control(H264DirectPlanes, 0, &set, sizeof set), 0);
        planes.insert(set.planes[0]);
    }
    control(H264Open);
    position = 0;
    ASSERT_TRUE(next(second.bytes));
    ASSERT_EQ(control(H264DirectPlanes, 0, &set, sizeof set), 0);
    EXPECT_TRUE(planes.contains(set.planes[0]));
    EXPECT_EQ(set.planes[0][0], PcmStream::sample(0, 0, 0));
    EXPECT_EQ(set.planes[0][set.strides[0] * 40], 0);
}

TEST_F(H264InterfaceTest, AnswersWithoutAPictureAndToUnknownCodes) {
    int32_t count = -1;
    void* pointer = nullptr;
    for (uint32_t code :
         {H264BasicFormat, H264FullFormat, H264BasicPictureInfo, H264FullPictureInfo, H264CopyPicture,
          H264GetTag, H264GetPayloads, H264DirectPlanes, H264AnyPlanes, H264CopySequenceSet}) {
        EXPECT_EQ(control(code, 0, &pointer, 256), -1) << code;
        EXPECT_EQ(pointer, nullptr);
    }
    EXPECT_EQ(control(H264PictureCount, 0, &count, 2), -1);
    EXPECT_EQ(control(H264PictureCount, 0, &count, 4), 0);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(control(0x12345), -1);
    EXPECT_EQ(decoder->decode(decoder, nullptr, 0), 0);
    decoder->destroy(decoder);
    EXPECT_EQ(control(H264PeekStatus), 0);
    EXPECT_EQ(decoder->decode(decoder, nullptr, 0), 0);
}

TEST_F(H264InterfaceTest, SkipsPicturesByLevelAndFlushes) {
    PcmStream stream;
    stream.sequenceSet();
    stream.pictureSet();
    for (uint32_t i = 1; i <= 3; i++) stream.picture(i);
    control(H264Configure, 3);
    ASSERT_TRUE(next(stream.bytes));
    EXPECT_FALSE(status & (H264StatusDecoded | H264StatusDamaged));
    control(H264Flush);
    EXPECT_FALSE(next(stream.bytes));
    control(H264Configure, 0);
    position = 0;
    ASSERT_TRUE(next(stream.bytes));
    EXPECT_TRUE(status & H264StatusDecoded);
}

TEST_F(H264InterfaceTest, RefusesAStateThatIsCut) {
    PcmStream stream;
    stream.sequenceSet();
    stream.pictureSet();
    stream.picture(1);
    ASSERT_TRUE(next(stream.bytes));
    H264StateBuffer state{};
    ASSERT_EQ(control(H264SaveState, 0, &state), 0);
    Bytes bytes(state.size);
    state.bytes = bytes.data();
    ASSERT_EQ(control(H264SaveState, 0, &state), 0);
    for (size_t size = 0; size < bytes.size(); size += 1 + size / 16) {
        Bytes cut(bytes.begin(), bytes.begin() + ptrdiff_t(size));
        cut.reserve(1);
        H264StateBuffer part{cut.data(), size};
        EXPECT_EQ(control(H264RestoreState, 0, &part), -1) << size;
    }
    EXPECT_EQ(control(H264RestoreState, 0, &state), 0);
    H264PlaneSet planes{};
    EXPECT_EQ(control(H264DirectPlanes, 0, &planes, sizeof planes), 0);
    EXPECT_EQ(planes.planes[0][0], PcmStream::sample(1, 0, 0));
}

}  // namespace
