/*
 * Decodes real streams and compares their sums with those in a table, over thread modes, input
 * pieces, kernel sets and moves between decoders. Two further tests break the input: one slips in
 * a new format and expects damage to be reported, the other damages a stream at random and expects
 * a sound copy behind it to decode exactly. knownStreams() supplies the inputs, and decodeStream()
 * does the decoding.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <random>

#include "media/video/common/kernels.h"
#include "tests/media/h264/bit_writer.h"
#include "tests/media/h264/md5.h"
#include "tests/media/h264/stream_reader.h"

// Streams whose frames are known from another decoder: streams.tsv lists them all with their sums. A few lie
// in streams/; streams.sh makes the rest in the folder that ZINDO_H264_STREAMS names.

namespace {

using enum H264Decoder::Threading;

// frames holds the expected sum over all frames, to compare with StreamResult::md5, not a number
// of frames.
struct KnownStream {
    std::string name, frames;
    std::vector<uint8_t> bytes;
};

std::vector<KnownStream> knownStreams() {
    std::vector<KnownStream> found;
    const char* folder = getenv("ZINDO_H264_STREAMS");
    std::ifstream table(H264_TESTS "/streams.tsv");
    std::string name, sum, frames;
    while (table >> name >> sum >> frames) {
        std::vector<uint8_t> bytes = readFile(H264_TESTS "/streams/" + name + ".264");
        if (bytes.empty() && folder) bytes = readFile(std::string(folder) + "/" + name + ".264");
        // A stream found in neither place is left out, and loops over the list pass without it;
        // that is why the first test asks for at least five.
        if (bytes.empty()) continue;
        Md5 own;
        own.add(bytes.data(), bytes.size());
        // The table keeps the first eight digits of the file's own sum, enough to notice a file
        // that was encoded differently and so has other frames.
        EXPECT_EQ(own.hex().substr(0, 8), sum) << name << " was made by another encoder: take its sums anew";
        found.push_back({name, frames, bytes});
    }
    return found;
}

TEST(H264Streams, EveryFrameIsExactHoweverTheWorkIsShared) {
    std::vector<KnownStream> streams = knownStreams();
    ASSERT_GE(streams.size(), 5u);
    // Values without names are threading, threadCount, restoreEvery and pieceSeed, so the fifth
    // case runs two threads on pieces drawn with seed 9.
    const StreamOptions cases[] = {{},
                                   {.pieceSeed = 7},
                                   {kSlices, 2},
                                   {kPictures, 1},
                                   {kPictures, 2, 0, 9},
                                   {kPictures, 3},
                                   {kPictures, 8}};
    for (const KnownStream& stream : streams) {
        for (const StreamOptions& options : cases) {
            StreamResult result = decodeStream(stream.bytes, options);
            EXPECT_EQ(result.md5, stream.frames) << stream.name << ", mode " << int(options.threading) << ", "
                                                 << options.threadCount << " threads";
            EXPECT_EQ(result.damaged, 0u) << stream.name;
        }
    }
}

TEST(H264Streams, EverySetOfKernelsGivesTheSameFrames) {
    KernelSet best = kernelSet();
    for (KernelSet set : {KernelSet::kScalar, KernelSet::kSse2}) {
        setKernelSet(set);
        for (const KnownStream& stream : knownStreams())
            EXPECT_EQ(decodeStream(stream.bytes).md5, stream.frames) << stream.name << ", set " << int(set);
    }
    // The choice of kernels outlives the test, so the earlier one is put back. EXPECT_EQ does not
    // return on a mismatch, so this line is still reached.
    setKernelSet(best);
}

TEST(H264Streams, ASavedStateGoesOnInAnotherDecoder) {
    for (const KnownStream& stream : knownStreams()) {
        for (const auto threading : {kNone, kPictures}) {
            // With pieces of at most 50 bytes, 97 calls cover 4850 bytes at most, so the moves
            // fall at arbitrary places in the stream.
            StreamResult result = decodeStream(
                stream.bytes, {.threading = threading, .threadCount = 3, .restoreEvery = 97, .pieceSeed = 4});
            EXPECT_EQ(result.md5, stream.frames) << stream.name << ", mode " << int(threading);
            EXPECT_EQ(result.lostStates, 0u);
        }
    }
}

// Without a key picture a new format meets first fields and references that were made for the old one.
TEST(H264Streams, AFormatThatChangesInMidSequenceCountsAsDamage) {
    const std::vector<uint8_t> sound = readFile(H264_TESTS "/streams/pafc.264");
    for (auto [chromaFormat, width] : {std::pair{2u, 5u}, {1u, 40u}, {1u, 1u}}) {
        BitWriter set;
        // A High profile set with id 0, two map units high. The last five bits, 00100, allow
        // fields and leave out cropping and VUI.
        set.u(8, 100).u(16, 30).ue(0).ue(chromaFormat).ue(0).ue(0).u(2, 0).ue(0).ue(0).ue(4).ue(3).u(1, 0);
        std::vector<uint8_t> unit;
        addUnit(unit, 0x67, set.ue(width - 1).ue(1).u(5, 4).end());
        auto place = sound.begin();
        for (int before = 1; before < 9; before++) {  // two parameter sets, then fields
            // The stream's own first four bytes serve as the start code to look for, and place + 4
            // steps over the one just found. Units count from 0, so before = 3 puts the new set
            // right behind the first field. The stream must have at least nine units, or the
            // search runs off its end.
            place = std::search(place + 4, sound.end(), sound.begin(), sound.begin() + 4);
            if (before < 3) continue;
            std::vector<uint8_t> bytes = sound;
            // place points into sound, so its distance from the start is carried over to the copy.
            bytes.insert(bytes.begin() + (place - sound.begin()), unit.begin(), unit.end());
            EXPECT_GT(decodeStream(bytes).damaged, 0u) << width << " wide behind unit " << before;
        }
    }
}

// Cuts, flips, drops and repeats parts of a stream.
std::vector<uint8_t> damage(std::vector<uint8_t> bytes, std::minstd_rand& random) {
    // One to eight changes, drawn from the caller's generator, so that a seed repeats its damage.
    // The range at to at + size stays within the bytes there are at that moment.
    for (unsigned count = 1 + random() % 8; count--;) {
        size_t at = random() % bytes.size(), size = std::min<size_t>(1 + random() % 3000, bytes.size() - at);
        auto first = bytes.begin() + ptrdiff_t(at), last = first + ptrdiff_t(size);
        switch (random() % 4) {
            case 0:
                *first ^= uint8_t(1 << random() % 8);
                break;
            case 1:
                for (size_t i = 0; i < 20 && first != last; i++) *first++ = uint8_t(random());
                break;
            case 2:
                // Never erases everything, because the next round divides by bytes.size().
                if (size < bytes.size()) bytes.erase(first, last);
                break;
            case 3: {
                // Copied first, since insert() must not be given a range of the vector it is
                // changing.
                std::vector<uint8_t> copy(first, last);
                bytes.insert(bytes.begin() + ptrdiff_t(random() % bytes.size()), copy.begin(), copy.end());
            }
        }
    }
    return bytes;
}

TEST(H264Streams, DamagedStreamsEndAndTheNextSequenceIsRightAgain) {
    for (const KnownStream& stream : knownStreams()) {
        std::vector<std::string> sound = decodeStream(stream.bytes).frameSums;
        for (unsigned seed = 1; seed <= 8; seed++) {
            std::minstd_rand random(seed * 77);
            std::vector<uint8_t> bytes = damage(stream.bytes, random);
            bytes.insert(bytes.end(), stream.bytes.begin(), stream.bytes.end());
            StreamResult result = decodeStream(bytes, {seed % 2 ? kNone : kPictures, 3});
            // Stops here if there are too few frames, as the subtraction below would reach before
            // the first sum. The damaged part may give any number of frames, so only the tail is
            // compared.
            ASSERT_GE(result.frameSums.size(), sound.size());
            std::vector<std::string> last(result.frameSums.end() - ptrdiff_t(sound.size()),
                                          result.frameSums.end());
            EXPECT_EQ(last, sound) << stream.name << ", seed " << seed;
        }
    }
}

}  // namespace
