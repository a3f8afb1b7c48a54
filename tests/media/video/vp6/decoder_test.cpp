/*
 * Runs the VP6 decoder over stored streams and over frames written here by hand, and checks its
 * pictures, result codes and handling of damage. Decoder wraps the call order for one frame: parse
 * the header of a key frame, decode, then get the frame, which puts it on show. Tests that look at
 * the states in between call the handle directly. BoolWriter produces the arithmetic-coded bits
 * for keyFrame() and movedFrame().
 */
#include <random>

#include "media/video/vp6/tables.h"
#include "media/video/vp6/vp6.h"
#include "tests/media/h264/md5.h"
#include "tests/media/video/kernel_sets.h"
#include "tests/media/video/stream_file.h"

namespace {

using Bytes = std::vector<uint8_t>;
constexpr int kNoPostProcessing = 1, kHighestLevel = 5;

Frames stream(const std::string& name) {
    return readFrames(VIDEO_TESTS "/vp6/streams/" + name + ".vp6");
}

Bytes rowsOf(const uint8_t* plane, int stride, int width, int height) {
    Bytes samples;
    for (int y = 0; y < height; y++)
        samples.insert(samples.end(), plane + y * stride, plane + y * stride + width);
    return samples;
}

struct Decoder {
    explicit Decoder(int level = kNoPostProcessing) { vp6DecoderSetPostProcessing(*handle, level); }

    // Inter frames skip the header and keep the size of the last key frame. An empty frame counts
    // as a key frame, so its first byte is not read and the header parser refuses it.
    bool show(const Bytes& frame) {
        const bool isKeyFrame = frame.empty() || frame[0] < 0x80;
        if (isKeyFrame && vp6DecoderParseHeader(*handle, frame, width, height) != Vp6Result::kOk)
            return false;
        return vp6DecoderDecode(*handle, frame) == Vp6Result::kOk &&
               vp6DecoderGetFrame(*handle, nullptr, width, height) == Vp6Result::kOk;
    }
    Bytes luma() const { return rowsOf(handle->planes.y, handle->lumaStride, handle->width, handle->height); }
    // Hashes luma and then both chroma planes, frame after frame, without the gaps between rows. A
    // frame that fails ends the run with a word that no digest equals.
    std::string sum(const Frames& frames) {
        Md5 md5;
        for (const Bytes& frame : frames) {
            if (!show(frame)) return "failed";
            for (const Bytes& plane :
                 {luma(), rowsOf(handle->planes.u, handle->chromaStride, width / 2, height / 2),
                  rowsOf(handle->planes.v, handle->chromaStride, width / 2, height / 2)}) {
                md5.add(plane.data(), plane.size());
            }
        }
        return md5.hex();
    }

    std::unique_ptr<Vp6DecoderHandle> handle = vp6DecoderCreate();
    int32_t width = 0, height = 0;
};

TEST(Vp6, StreamsGiveTheirSumsWithEveryKernelSet) {
    std::ifstream table(VIDEO_TESTS "/vp6/sums.tsv");
    ASSERT_TRUE(table);
    for (std::string line; std::getline(table, line);) {
        if (line[0] == '#') continue;
        const std::string name = line.substr(0, line.find('\t'));
        const Frames frames = stream(name);
        withEveryKernelSet(
            [&] { EXPECT_EQ(Decoder().sum(frames), line.substr(line.rfind('\t') + 1)) << name; });
    }
}

TEST(Vp6, DamagedFramesGiveTheSamePicturesWithEveryKernelSetAndLevel) {
    std::mt19937 random(7);
    for (const char* name : {"mixed", "filters", "huffman", "tokens", "versions"}) {
        for (int level = kNoPostProcessing; level <= kHighestLevel; level++) {
            Frames frames = stream(name);
            for (Bytes& frame : frames) {
                constexpr size_t kSizeFields = 10;  // which stay, or the frames might be huge
                // A size of 10 would make the modulus below zero. Of the longer frames about half
                // stay whole; the rest get one flipped bit in three cases of four and are cut
                // short in the fourth.
                if (frame.size() <= kSizeFields || random() % 2) continue;
                const size_t place = kSizeFields + random() % (frame.size() - kSizeFields);
                if (random() % 4) {
                    frame[place] ^= uint8_t(1 << random() % 8);
                } else {
                    frame.resize(place);
                }
            }
            // The damage is done before the kernel sets run, so they decode the same bytes, and
            // the scalar result becomes the reference.
            std::string first;
            withEveryKernelSet([&] {
                const std::string sum = Decoder(level).sum(frames);
                if (first.empty()) first = sum;
                EXPECT_NE(sum, "failed");
                EXPECT_EQ(sum, first) << name << " at level " << level;
            });
        }
    }
}

// The inverse of the boolean decoder, one bit of code to a byte.
class BoolWriter {
  public:
    BoolWriter& put(bool bit, int probability) {
        // The probability is that of a zero. With range 255 and probability 128 the split is 1 +
        // (254 * 128 >> 8) = 128: a zero keeps 128, a one keeps 127, which is then doubled to 254.
        take(bit, 1 + ((range_ - 1) * probability >> 8));
        while (range_ < 128) shift();
        return *this;
    }
    // The highest bit goes first, and each bit halves the range and shifts exactly once. From 255
    // a zero leaves 128 and shifts to 256, where put() would not shift.
    BoolWriter& even(int count, int value) {
        while (count--) {
            take(value >> count & 1, (range_ + 1) / 2);
            shift();
        }
        return *this;
    }
    // Packs eight bits to a byte after `start`. They are the low end of the range, so with zeros
    // behind them further bits decode as 0.
    Bytes behind(Bytes start) const {
        for (size_t i = 0; i < low_.size(); i++) {
            if (i % 8 == 0) start.push_back(0);
            start.back() |= uint8_t(low_[i] << (7 - i % 8));
        }
        return start;
    }

  private:
    void take(bool bit, int split) {
        range_ = bit ? range_ - split : split;
        // Adds the split to the code from its last bit upwards. Code plus range stays within 8
        // bits plus one per shift, so the carry dies out before the front.
        for (int carry = bit ? split : 0, i = int(low_.size()) - 1; carry; i--) {
            carry += low_[i];
            low_[i] = carry & 1;
            carry >>= 1;
        }
    }
    void shift() {
        range_ *= 2;
        low_.push_back(0);
    }

    Bytes low_ = Bytes(8);
    int range_ = 255;
};

// Behind its size all is zeros, which code an empty picture.
Bytes keyFrame(int columns, int rows, int version = 8, bool interlaced = false) {
    // Rows come before columns, both in macroblocks of 16 pixels: 3 by 2 gives 48 x 32. The clear
    // top bit of the first byte marks a key frame.
    return BoolWriter()
        .even(8, rows)
        .even(8, columns)
        .behind({0, uint8_t(version << 3 | 3 << 1 | interlaced)});
}

TEST(Vp6, UnusableHeadersBlockTheHandOverUntilAFrameDecodes) {
    const Bytes inter = {0x80};
    Decoder decoder;
    EXPECT_EQ(vp6DecoderGetFrame(*decoder.handle, nullptr, 0, 0), Vp6Result::kNoFrame);
    EXPECT_EQ(vp6DecoderParseHeader(*decoder.handle, inter, decoder.width, decoder.height),
              Vp6Result::kUnreadableHeader);
    EXPECT_EQ(vp6DecoderDecode(*decoder.handle, keyFrame(0, 0)), Vp6Result::kOk);  // no other size yet
    EXPECT_EQ(vp6DecoderDecode(*decoder.handle, inter), Vp6Result::kNoFrame);

    for (const Bytes& bad :
         {keyFrame(3, 2, 9), keyFrame(3, 2, 8, true), keyFrame(3, 0), keyFrame(0, 0), Bytes()}) {
        ASSERT_TRUE(decoder.show(keyFrame(3, 2)));
        EXPECT_EQ(std::pair(decoder.width, decoder.height), std::pair(48, 32));
        // A refused key frame takes the picture off show but leaves the frame to build on, so the
        // inter frame below decodes and shows again.
        EXPECT_EQ(vp6DecoderDecode(*decoder.handle, bad), Vp6Result::kNoFrame);
        EXPECT_EQ(vp6DecoderGetFrame(*decoder.handle, nullptr, 48, 32), Vp6Result::kNoFrame);
        EXPECT_EQ(decoder.handle->planes.y, nullptr);
        EXPECT_TRUE(decoder.show(inter));

        const Frames frames = stream("filters");  // whose frames need what the first header said
        Decoder disturbed, plain;
        for (const Bytes& frame : frames) {
            ASSERT_TRUE(disturbed.show(frame) && plain.show(frame));
            ASSERT_EQ(disturbed.luma(), plain.luma());
            // The refused header must leave the stream's settings untouched, or later frames would
            // differ from those of the undisturbed decoder.
            EXPECT_EQ(vp6DecoderDecode(*disturbed.handle, bad), Vp6Result::kNoFrame);
        }
    }
}

// An inter frame that changes no model and moves its only macroblock sideways.
Bytes movedFrame(int quarters) {
    BoolWriter bools;
    bools.put(0, 128).put(0, 128).put(0, 128).put(0, 128);
    for (int context = 0; context < vp6::kModeContexts; context++) bools.put(0, 174).put(0, 254);
    // A zero at each chance of an update leaves the model as it is. The loops must follow the
    // order in which the decoder reads, since a bit has to be coded with the odds it is decoded
    // with.
    const auto keep = [&](const uint8_t* odds, size_t count) {
        while (count--) bools.put(0, *odds++);
    };
    for (const auto& [first, count] : {std::pair(0, 2), {2, 7}, {9, 8}}) {
        for (const auto& component : vp6::kVectorUpdates) keep(component + first, size_t(count));
    }
    for (const auto& odds : vp6::kDcUpdates) keep(odds, sizeof odds);
    bools.put(0, 128);
    for (const auto& odds : vp6::kRunUpdates) keep(odds, sizeof odds);
    for (int i = 0; i < 36; i++) keep(vp6::kAcUpdates[i / 12][i / 6 % 2][i % 6], vp6::kTokenNodes);

    bools.put(0, 10).put(0, 157).put(0, 255).put(1, 1);  // the mode, by the default counts
    bools.put(1, 162);
    // Eight magnitude bits in the decoder's order, then the sign; the vertical part is left to the
    // zeros behind the data.
    for (const int bit : {0, 1, 2, 7, 6, 5, 4, 3})
        bools.put(std::abs(quarters) >> bit & 1, vp6::kDefaultLongVectorBits[0][bit]);
    return bools.put(quarters < 0, 128).behind({0x80});
}

TEST(Vp6, AVectorThatLeadsTooFarOutEndsTheFrame) {
    // In quarter pixels: 46 to the left and 45.75 to the right still work. Copying from a plain
    // picture changes nothing, so a difference shows that the vector was refused.
    for (const int quarters : {-185, -184, 183, 184}) {
        Decoder decoder;
        ASSERT_TRUE(decoder.show(keyFrame(1, 1)));
        const Bytes grey = decoder.luma();
        EXPECT_TRUE(decoder.show(movedFrame(quarters)));
        EXPECT_EQ(decoder.luma() == grey, quarters == -184 || quarters == 183) << quarters;
    }
}

TEST(Vp6, HandOverChecksSizeAndBitmap) {
    Decoder decoder;
    ASSERT_TRUE(decoder.show(keyFrame(2, 1)));
    EXPECT_EQ(vp6DecoderGetFrame(*decoder.handle, nullptr, 33, 16), Vp6Result::kNoFrame);
    EXPECT_EQ(vp6DecoderGetFrame(*decoder.handle, nullptr, 32, 17), Vp6Result::kNoFrame);
    std::vector<uint32_t> pixels(4);
    BitmapDescriptor bitmap = {RgbFormat::kRgb555, 4, 1, 16, pixels.data()};
    EXPECT_EQ(vp6DecoderGetFrame(*decoder.handle, &bitmap, 3, 1), Vp6Result::kConversionFailed);
    bitmap.format = RgbFormat::kArgb32;
    EXPECT_EQ(vp6DecoderGetFrame(*decoder.handle, &bitmap, 3, 1), Vp6Result::kOk);
    EXPECT_EQ(pixels[2] >> 24, 255u);
    // Three pixels were asked for, so the fourth keeps its zero although the bitmap has room for
    // it.
    EXPECT_EQ(pixels[3], 0u);

    // A header alone has made frames of another size, with nothing in them to show.
    vp6DecoderParseHeader(*decoder.handle, keyFrame(4, 4), decoder.width, decoder.height);
    EXPECT_EQ(vp6DecoderGetFrame(*decoder.handle, nullptr, 16, 16), Vp6Result::kNoFrame);
    EXPECT_FALSE(decoder.show({0x80}));  // nor to build on
}

TEST(Vp6, ThePictureOnShowOutlivesTheNextFrameAndAChangeOfSize) {
    const Frames frames = stream("mixed");
    for (int level = kNoPostProcessing; level <= kHighestLevel; level++) {
        Decoder decoder(level);
        for (const Bytes& frame : frames) {
            // Decoding alone must not touch the planes on show; vp6DecoderGetFrame() is what
            // replaces them.
            const Bytes shown = decoder.luma();
            ASSERT_EQ(vp6DecoderDecode(*decoder.handle, frame), Vp6Result::kOk);
            EXPECT_EQ(decoder.luma(), shown);
            ASSERT_EQ(vp6DecoderGetFrame(*decoder.handle, nullptr, 48, 32), Vp6Result::kOk);
        }
    }
}

TEST(Vp6, ASecondStreamIsTheAlpha) {
    const Frames colours = stream("tokens"), alphas = stream("bicubic");
    Decoder colour, alpha, plain;
    std::vector<uint32_t> pixels(64 * 48);
    const BitmapDescriptor bitmap = {RgbFormat::kArgb32, 64, 48, 64 * 4, pixels.data()};
    for (size_t i = 0; i < colours.size(); i++) {
        ASSERT_TRUE(alpha.show(alphas[i]) && plain.show(alphas[i]));
        // Attached again for each picture and before the colour is handed over, as the alpha
        // decoder has just put a new frame on show.
        vp6DecoderAttachAlpha(*colour.handle, *alpha.handle);
        ASSERT_EQ(vp6DecoderDecode(*colour.handle, colours[i]), Vp6Result::kOk);
        ASSERT_EQ(vp6DecoderGetFrame(*colour.handle, &bitmap, 64, 48), Vp6Result::kOk);
        Bytes got;
        // The top byte of a pixel is its alpha, which must equal the luma of the second stream.
        for (const uint32_t pixel : pixels) got.push_back(uint8_t(pixel >> 24));
        EXPECT_EQ(got, plain.luma()) << i;
    }

    // The alpha stream shrinks: its old plane stays readable, and the new one is refused.
    const std::vector<uint32_t> before = pixels;
    ASSERT_TRUE(alpha.show(keyFrame(1, 1)));
    yuvConvertFrame(*colour.handle, &bitmap);
    EXPECT_EQ(pixels, before);
    vp6DecoderAttachAlpha(*colour.handle, *alpha.handle);
    EXPECT_EQ(colour.handle->planes.y, nullptr);
    EXPECT_EQ(vp6DecoderGetFrame(*colour.handle, &bitmap, 64, 48), Vp6Result::kNoFrame);
}

}  // namespace
