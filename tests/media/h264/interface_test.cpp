/*
 * Tests the decoder through its public calls, on streams that it writes itself. PcmStream produces
 * parameter sets and pictures whose every sample follows from a formula, so results can be checked
 * without another decoder. The fixture opens a decoder that works in the calling thread, and next
 * feeds it until a picture is ready; position and status keep the place in the stream and the last
 * answer between calls. The tests then ask for formats, tags, payloads, planes and saved states,
 * also before there is a picture and after the decoder was opened again.
 */
#include <gtest/gtest.h>

#include <algorithm>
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
    // 64 x 48 samples before cropping.
    static constexpr uint32_t kWidth = 4, kHeight = 3, kCount = kWidth * kHeight;

    uint32_t cropLeft = 0, cropTop = 0, cropBottom = 0;  // in pairs of samples
    int aspectIdc = 0;                                   // 0 writes no VUI
    Bytes bytes;

    static uint8_t sample(uint32_t picture, uint32_t macroblock, int plane) {
        // Picture 1 has 27 in its first luma macroblock and 126 in its last. The sum wraps at 256,
        // but as 7 is odd, the same place has different values in any two pictures less than 256
        // apart.
        return uint8_t(20 + picture * 7 + macroblock * 9 + unsigned(plane) * 31);
    }

    void sequenceSet() {
        BitWriter bits;
        // Baseline profile, level 3. The third code after them, 2, chooses the order type in which
        // pictures are shown as they are decoded, so slices need no field for it. The code before
        // it gives the frame number four bits, which picture relies on.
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
        // Left, right, top, bottom; the right side is never cropped.
        if (cropped) bits.ue(cropLeft).ue(0).ue(cropTop).ue(cropBottom);
        bits.u(1, aspectIdc != 0);
        if (aspectIdc) {
            // Works for the listed shapes only: 255 would have to be followed by a width and a
            // height.
            bits.u(1, 1).u(8, uint32_t(aspectIdc)).u(1, 0).u(1, 0).u(1, 0);
            // Timing: 1 unit per tick and 60 ticks per second, each a 32-bit field written in two
            // halves. The last four bits say that nothing else follows.
            bits.u(1, 1).u(16, 0).u(16, 1).u(16, 0).u(16, 60).u(1, 1).u(4, 0);
        }
        addUnit(bytes, 0x67, bits.end());
    }
    void pictureSet() {
        BitWriter bits;
        // The single 1 near the end announces filter settings in slice headers, so that picture
        // can switch the edge filter off.
        bits.ue(0).ue(0).u(2, 0).ue(0).ue(0).ue(0).u(3, 0).se(0).se(0).se(0).u(1, 1).u(2, 0);
        addUnit(bytes, 0x68, bits.end());
    }
    void picture(uint32_t number, uint32_t first = 0, uint32_t end = kCount) {  // a slice of an IDR picture
        BitWriter bits;
        // The picture's number is its IDR number, which tells one IDR picture from the next, since
        // the frame number is 0 in all of them. The final 1 turns the edge filter off; it would
        // otherwise be free to change samples at macroblock borders.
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
        decoder.open();
        decoder.setThreading(H264Decoder::Threading::kNone);
    }
    // Feeds until a picture comes or everything is consumed and drained.
    bool next(const Bytes& stream) {
        // position outlives the call, so passing the same stream again goes on where the last
        // picture came. A test that starts another stream has to set it to 0.
        while (position < stream.size()) {
            position += decoder.decode(std::span(stream).subspan(position));
            status = decoder.takeStatus();
            if (status & H264Decoder::kPictureReady) return true;
        }
        // Reached when everything is fed: what the decoder still holds comes out one picture per
        // call.
        if (!decoder.drain()) return false;
        status = decoder.takeStatus();
        return status & H264Decoder::kPictureReady;
    }

    H264Decoder decoder;
    size_t position = 0;
    uint32_t status = 0;
};

TEST_F(H264InterfaceTest, TellsTheFormatBeforeAndWithPictures) {
    PcmStream stream;
    stream.cropBottom = 4;
    stream.aspectIdc = 14;
    stream.sequenceSet();
    // In this mode the format is known from the sequence set alone, with no picture decoded.
    decoder.openForSetsOnly();
    EXPECT_EQ(decoder.format(), nullptr);
    Bytes sets = stream.bytes;
    // The start code ends the set before it, which otherwise would stay incomplete.
    sets.insert(sets.end(), {0, 0, 1});
    EXPECT_EQ(decoder.decode(sets), sets.size());
    EXPECT_TRUE(decoder.takeStatus() & H264Decoder::kSequenceSet);
    const H264FormatInfo* const format = decoder.format();
    ASSERT_TRUE(format);
    EXPECT_EQ(format->width, 64u);
    // 48 rows less 4 pairs.
    EXPECT_EQ(format->height, 40u);
    EXPECT_EQ(format->rateNumerator, 60u);
    // A frame lasts two ticks, so 60 ticks per second are 60 / 2 = 30 frames.
    EXPECT_EQ(format->rateDenominator, 2u);
    // 2 stands for unspecified, as the stream describes no colours.
    EXPECT_EQ(format->matrixCoefficients, 2u);

    decoder.configure();
    EXPECT_EQ(decoder.format(), nullptr);  // now a picture is asked
    // Added to the same bytes, so the decoder is fed the sequence set a second time; position is
    // still 0 because the call above did not go through next.
    stream.pictureSet();
    stream.picture(1);
    const Bytes tag = {1, 2, 3};
    decoder.setTag(tag);
    ASSERT_TRUE(next(stream.bytes));
    EXPECT_TRUE(decoder.format());
    EXPECT_TRUE(std::ranges::equal(decoder.tag(), tag));
    const H264PictureInfo* const info = decoder.pictureInfo();
    ASSERT_TRUE(info);
    EXPECT_EQ(info->codingType[0], 1u);
    EXPECT_EQ(info->progressive, 1u);
    // There was only one picture, and draining does not give it twice.
    EXPECT_FALSE(next(stream.bytes));
}

TEST_F(H264InterfaceTest, CopiesPicturesWithSquareSamples) {
    PcmStream stream;
    stream.aspectIdc = 2;  // 12:11
    stream.sequenceSet();
    stream.pictureSet();
    stream.picture(1);
    ASSERT_TRUE(next(stream.bytes));
    // Filled with 1, a value that the copied samples here do not have, so untouched places can be
    // told.
    Bytes luma(80 * 50, 1), chroma[2] = {Bytes(40 * 30, 1), Bytes(40 * 30, 1)};
    H264PlaneSet planes{};
    // The samples are not square, so the decoded planes cannot be shown as they are; copyPicture
    // has to stretch them.
    EXPECT_FALSE(decoder.planesToShow(&planes));
    EXPECT_EQ(planes.planes[0], nullptr);
    planes.widthLimit = 66;
    planes.heightLimit = 48;
    planes.planes[0] = luma.data();
    planes.planes[1] = chroma[0].data();
    planes.planes[2] = chroma[1].data();
    planes.strides[0] = 80;
    planes.strides[1] = planes.strides[2] = 40;
    ASSERT_TRUE(decoder.copyPicture(planes));
    // The weights of two neighbours sum to 255 of 256.
    EXPECT_EQ(luma[0], PcmStream::sample(1, 0, 0) - 1);
    EXPECT_EQ(luma[47 * 80 + 65], PcmStream::sample(1, 11, 0) - 1);
    EXPECT_EQ(luma[47 * 80 + 66], 1);  // the limit
    EXPECT_EQ(luma[48 * 80], 1);
    EXPECT_EQ(chroma[1][23 * 40 + 32], PcmStream::sample(1, 11, 2) - 1);
    EXPECT_EQ(chroma[1][23 * 40 + 33], 1);

    // Now the picture's own width ends the row: 64 * 12 / 11 is 69.8, so 69 columns are written
    // and column 69 stays untouched.
    planes.widthLimit = 80;
    ASSERT_TRUE(decoder.copyPicture(planes));
    EXPECT_EQ(luma[67], PcmStream::sample(1, 3, 0) - 1);
    EXPECT_EQ(luma[68], PcmStream::sample(1, 3, 0));  // the end of a row is not interpolated
    EXPECT_EQ(luma[69], 1);
}

TEST(H264VisibleArea, IsWhatTheCroppingLeavesWhateverTheShapeOfSamples) {
    for (int aspectIdc : {0, 2}) {
        PcmStream stream;
        // 16 columns and 32 rows go, which leaves 48 x 16 samples: macroblocks 9, 10 and 11.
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
                // Walks the plane row by row: in luma, samples 0 to 15 belong to macroblock 9, 16
                // to 31 to 10, 32 to 47 to 11, and 48 starts the next row.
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
    std::vector<std::pair<uint8_t, Bytes>> units;
    for (uint8_t number = 1; number <= 4; number++) {
        PcmStream stream;
        // Moves the bytes written so far into a unit of their own and leaves the stream empty for
        // the next.
        auto endUnit = [&] { units.emplace_back(number, std::exchange(stream.bytes, {})); };
        stream.sequenceSet(), endUnit();
        stream.pictureSet(), endUnit();
        // A message of type 5, user data, with two bytes: 9 and the picture's number.
        addUnit(stream.bytes, 6, {5, 2, 9, number, 0x80}), endUnit();
        // The picture comes in two slices, split inside its second row, and must still be counted
        // once.
        stream.picture(number, 0, 5), endUnit();
        stream.picture(number, 5), endUnit();
    }
    uint32_t pictures = 0;
    auto collect = [&] {
        const uint32_t status = decoder.takeStatus();
        if (!(status & H264Decoder::kDecoded)) return;
        // A failed ASSERT leaves only this lambda; the feeding loop goes on.
        ASSERT_EQ(decoder.tag().size(), 1u);
        // Tags must come as 1, 2, 3, 4, without a gap or a repetition.
        EXPECT_EQ(decoder.tag()[0], ++pictures);
        EXPECT_TRUE(status & H264Decoder::kPayloads);
        ASSERT_EQ(decoder.payloads().size(), 1u);
        EXPECT_EQ(decoder.payloads()[0].bytes[1], pictures);
    };
    for (auto& [number, unit] : units) {
        decoder.setTag({&number, 1});
        for (std::span<const uint8_t> rest = unit; !rest.empty(); collect())
            rest = rest.subspan(decoder.decode(rest));
    }
    while (decoder.drain()) collect();
    // No start code follows the last slice, so the end of the stream has to be drained before the
    // count is right.
    EXPECT_EQ(pictures, 4u);
}

TEST_F(H264InterfaceTest, PlanesThatWereHandedOutOutliveTheirPicture) {
    PcmStream stream;
    stream.sequenceSet();
    stream.pictureSet();
    for (uint32_t number = 0; number < 80; number++) stream.picture(number);
    std::vector<const uint8_t*> planes;
    int count = 0;
    while (next(stream.bytes)) {
        H264PlaneSet set{};
        ASSERT_TRUE(decoder.planesToShow(&set));
        count = decoder.pictureCount();
        planes.push_back(set.planes[0]);
        // The newest picture and as many as pictureCount before it must still hold their own
        // samples, although decoding has gone on since their planes were handed out.
        for (uint32_t age = 0; age <= uint32_t(count) && age < planes.size(); age++) {
            uint32_t number = uint32_t(planes.size()) - 1 - age;
            ASSERT_EQ(*planes[number], PcmStream::sample(number, 0, 0)) << number << " after " << age;
        }
    }
    EXPECT_EQ(planes.size(), 80u);
    // Without reuse 80 pictures would have 80 addresses.
    EXPECT_LE(std::set(planes.begin(), planes.end()).size(), 2u * uint32_t(count));  // memory is used again
}

TEST_F(H264InterfaceTest, TheNextStreamHasTheMemoryOfTheLastButNotItsPictures) {
    PcmStream first, second;
    for (PcmStream* stream : {&first, &second}) {
        stream->sequenceSet();
        stream->pictureSet();
    }
    for (uint32_t number = 0; number < 80; number++) first.picture(number);
    // Only the first row of macroblocks is sent, so whatever the others show was not decoded from
    // this stream.
    second.picture(0, 0, PcmStream::kWidth);  // the rows below are missing
    std::set<const uint8_t*> planes;
    H264PlaneSet set{};
    while (next(first.bytes)) {
        ASSERT_TRUE(decoder.planesToShow(&set));
        planes.insert(set.planes[0]);
    }
    decoder.open();
    position = 0;
    ASSERT_TRUE(next(second.bytes));
    ASSERT_TRUE(decoder.planesToShow(&set));
    // The planes are at an address that the first stream used, which makes the next check
    // meaningful: leftovers would be there to see.
    EXPECT_TRUE(planes.contains(set.planes[0]));
    EXPECT_EQ(set.planes[0][0], PcmStream::sample(0, 0, 0));
    // Row 40 lies in the last row of macroblocks, which has no slice: it must be 0 and not a
    // sample of the first stream.
    EXPECT_EQ(set.planes[0][set.strides[0] * 40], 0);
}

// An open decoder that was fed nothing must answer each question with null, empty, false or zero,
// and a reset must not change that.
TEST_F(H264InterfaceTest, AnswersWithoutAPicture) {
    H264PlaneSet planes{};
    EXPECT_FALSE(decoder.format() || decoder.pictureInfo());
    EXPECT_TRUE(decoder.tag().empty() && decoder.payloads().empty());
    EXPECT_FALSE(decoder.planesToShow(&planes) || decoder.copyPicture(planes));
    decoder.planesAsCoded(&planes);
    EXPECT_EQ(planes.planes[0], nullptr);
    EXPECT_EQ(decoder.pictureCount(), 0);
    EXPECT_FALSE(decoder.drain() || decoder.nextPicture());
    decoder.reset();
    EXPECT_EQ(decoder.takeStatus(), 0u);
    EXPECT_FALSE(decoder.drain());
}

TEST_F(H264InterfaceTest, SkipsPicturesByLevelAndFlushes) {
    PcmStream stream;
    stream.sequenceSet();
    stream.pictureSet();
    for (uint32_t i = 1; i <= 3; i++) stream.picture(i);
    decoder.configure(3);
    ASSERT_TRUE(next(stream.bytes));
    // A skipped picture is still reported as ready, but neither as decoded nor as damaged.
    EXPECT_FALSE(status & (H264Decoder::kDecoded | H264Decoder::kDamaged));
    decoder.flush();
    // Neither the rest of the stream nor draining may give a picture after the flush.
    EXPECT_FALSE(next(stream.bytes));
    decoder.configure();
    // Starts from the parameter sets again, now without skipping.
    position = 0;
    ASSERT_TRUE(next(stream.bytes));
    EXPECT_TRUE(status & H264Decoder::kDecoded);
}

TEST_F(H264InterfaceTest, RefusesAStateThatIsCut) {
    PcmStream stream;
    stream.sequenceSet();
    stream.pictureSet();
    stream.picture(1);
    ASSERT_TRUE(next(stream.bytes));
    const Bytes bytes = decoder.saveState();
    // Tries every length up to 16, then steps that grow with the length, so a large state does not
    // need a try for each byte.
    for (size_t size = 0; size < bytes.size(); size += 1 + size / 16) {
        Bytes cut(bytes.begin(), bytes.begin() + ptrdiff_t(size));
        // Gives the empty cut memory too, so that its data pointer is not null.
        cut.reserve(1);
        EXPECT_FALSE(decoder.restoreState(cut)) << size;
    }
    // The refused attempts must leave the decoder able to take the complete state, picture
    // included.
    EXPECT_TRUE(decoder.restoreState(bytes));
    H264PlaneSet planes{};
    EXPECT_TRUE(decoder.planesToShow(&planes));
    EXPECT_EQ(planes.planes[0][0], PcmStream::sample(1, 0, 0));
}

}  // namespace
