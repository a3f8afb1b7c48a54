// What the graphics card makes of a source and a destination, against the renderer's own formulas.
#include <random>

#include "media/video/common/codec.h"
#include "raster/kernels/span_kernels.h"
#include "raster/raster_client.h"
#include "raster/scan/compositing.h"
#include "shader/glsl/fragment_program.h"
#include "shader/present/gpu_video_surface.h"
#include "tests/shader/present/card_picture.h"

namespace {

constexpr int kPairs = 50;
constexpr Rect kRow = {0, kPairs, 0, 1};

// The surface needs a client, but nothing here draws shapes, so a request for edge records aborts
// instead of going on with none.
class Client : public RasterClient {
  public:
    int movieVersion() const override { return 10; }
    EdgeRecordAllocator& edgeRecords() override { std::abort(); }
    void reportEdgeWithoutFill() override {}
};

using Row = std::array<uint32_t, kPairs>;

// Colours are premultiplied, with no channel above alpha: an alpha of 64 allows 0 to 64, and an
// alpha of 0 leaves the whole pixel 0.
Row randomColors(std::mt19937& random, bool opaque) {
    Row row;
    for (uint32_t& pixel : row) {
        const uint32_t alpha = opaque || random() % 4 == 0 ? 255 : random() % 256;
        pixel = alpha << 24;
        for (int shift = 0; shift < 24; shift += 8) pixel |= (random() % (alpha + 1)) << shift;
    }
    return row;
}

// Planes that give rather different colours; each chroma sample serves two pixels.
struct Video {
    // picture points into the arrays of this object, so a copied Video would still refer to the
    // old one's planes. Without alpha the last plane is null, from which draw tells the form of
    // the surface to make.
    Video(std::mt19937& random, bool hasAlpha) {
        for (auto* plane : {&y, &u, &v, &a})
            for (uint8_t& value : *plane) value = uint8_t(16 + random() % 220);
        picture.width = kPairs;
        picture.height = 1;
        picture.planes = {y.data(), u.data(), v.data(), hasAlpha ? a.data() : nullptr};
        picture.lumaStride = picture.chromaStride = picture.alphaStride = kPairs;
    }
    Row colors() const {
        Row row;
        const BitmapDescriptor bitmap{RgbFormat::kArgb32, kPairs, 1, sizeof row, row.data()};
        yuvConvertFrame(picture, &bitmap);
        return row;
    }

    std::array<uint8_t, kPairs> y, u, v, a;
    CodecHandle picture;
};

class CardBlend : public testing::TestWithParam<BlitProgramKey::Source> {
  protected:
    void SetUp() override {
        ASSERT_TRUE(testCard());
        ASSERT_TRUE(surface.allocate());
    }
    // Changes the software pixels only; the card gets them with a later blit.
    void write(const Row& row) {
        std::copy(row.begin(), row.end(), reinterpret_cast<uint32_t*>(surface.pixels()));
    }

    // Draws the source in a way of its own and answers what it was.
    Row draw(const BlendGroup& group) {
        GpuCard& card = *GpuCard::of(&surface);
        // The destination is already on the card by now, so its software pixels can be overwritten
        // with the source.
        if (GetParam() == BlitProgramKey::kTexture || GetParam() == BlitProgramKey::kSolidColor) {
            const Row row = randomColors(random, false);
            write(row);
            if (GetParam() == BlitProgramKey::kTexture) {
                AcceleratedCopy copy;
                card.blitSurface(surface, copy, kRow, {}, &group);
            }
            // The second condition skips this for a texture. A fill has one colour, so each pixel
            // is a rectangle of its own: pixel 7 is {7, 8, 0, 1}.
            for (int i = 0; i < kPairs && GetParam() == BlitProgramKey::kSolidColor; ++i)
                card.fillRect({i, i + 1, 0, 1}, row[size_t(i)], &group);
            return row;
        }
        const Video video(random, GetParam() == BlitProgramKey::kVideoWithAlpha);
        auto planes = card.makeVideoSurface(
            kPairs, 1, video.picture.planes.a ? VideoForm::kPlanesWithAlpha : VideoForm::kPlanes);
        planes->uploadPlanes(video.picture);
        EXPECT_TRUE(card.blitTransformed(*planes, {{{0, 0}, {kPairs, 0}, {0, 1}, {kPairs, 1}}}, &group));
        return video.colors();
    }

    // The fixed seed makes failures repeatable. client is declared before surface because the
    // surface is built with it, and so it also outlives the surface.
    std::mt19937 random{1};
    Client client;
    GpuBlendWindowSurface surface{kPairs, 1, client, {testCard(), [] { return WindowPlace(); }}};
};

TEST_P(CardBlend, FollowsTheRenderer) {
    ColorTransform colors;
    colors.redMultiplier = 200;
    colors.greenOffset = 40;
    colors.blueOffset = -30;
    colors.alphaMultiplier = 180;
    colors.updateFlags();
    GpuCard& card = *GpuCard::of(&surface);
    for (int mode = kBlendNormal; mode <= kBlendHardlight; ++mode) {
        for (const bool transforms : {false, true}) {
            SCOPED_TRACE(testing::Message()
                         << "mode " << mode << (transforms ? ", with a colour transform" : ""));
            BlendGroup group{.mode = BlendMode(mode)};
            if (transforms) group.setColorTransform(colors);
            const Row below = randomColors(random, false);
            // The order matters: the destination is written and sent to the card before draw
            // reuses the same software pixels for the source. The result is read back before
            // endLayer, while it is still the layer's content that counts.
            card.beginLayer(kRow);
            write(below);
            card.blitSoftwareRect(kRow);
            const Row source = draw(group);
            Row result;
            ASSERT_TRUE(surface.readPixels(kRow, reinterpret_cast<uint8_t*>(result.data()), sizeof result));
            card.endLayer(kRow, {});

            ColorQuad upper[kPairs], lower[kPairs];
            spanKernels().unpack(source.data(), upper, kPairs, false);
            spanKernels().unpack(below.data(), lower, kPairs, false);
            if (group.lut) group.lut->applyToSpan(upper, kPairs);
            // Modes up to kBlendLayer lay the source plainly over the destination; those after it
            // have their own formulas. Either way the result ends up in lower.
            if (mode > kBlendLayer) {
                blendSpan(upper, false, lower, kPairs, uint8_t(mode), {});
            } else {
                spanKernels().over(upper, lower, kPairs);
            }
            Row expected;
            spanKernels().pack(lower, expected.data(), kPairs, false);
            // This reads as transforms || (GetParam() & 0x40): such cases may be 3 levels off in a
            // channel, the others 2.
            const int tolerance = transforms || GetParam() & 0x40 ? 3 : 2;
            for (size_t i = 0; i < kPairs; ++i) {
                EXPECT_LE(farthestChannel(expected[i], result[i]), tolerance)
                    << std::hex << source[i] << " on " << below[i] << ": " << expected[i] << ", on the card "
                    << result[i];
            }
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Sources, CardBlend,
                         testing::Values(BlitProgramKey::kTexture, BlitProgramKey::kSolidColor,
                                         BlitProgramKey::kOpaqueVideo, BlitProgramKey::kVideoWithAlpha));

// Instructions that no blend program needs.
TEST(FragmentProgram, TranslatesEachInstruction) {
    using namespace shader_token;
    // 0xE4 is 11 10 01 00 in binary, so each component selects itself. r0 goes without it, because
    // a destination has its write mask in these bits.
    constexpr uint32_t r0 = makeRegister(kTemporary, 0), r1 = makeRegister(kTemporary, 1) | 0xE4 << 16,
                       c4 = makeRegister(kConstant, 4) | 0xE4 << 16, xyzw = 15 << 16, x = 1 << 16,
                       xyz = 7 << 16;
    struct Case {
        std::vector<uint32_t> words;
        const char* text;
    };
    // The number shifted by 24 tells how many words follow an opcode. kLrp has its factor first
    // where mix has it last, and kM3x3 names c4 but goes on to c5 and c6. The comment's length of
    // 2 covers the next two words, a kMov among them. Clearing the low bits of r1 turns it into
    // register 0, so the last move copies r0 to itself and leaves an empty body.
    const Case cases[] = {
        {{kDp3 | 3 << 24, r0 | x, r1, c4}, "r0.r = dot(r1.rgb, c4.rgb);"},
        {{kDp2Add | 4 << 24, r0 | x, r1, r1, c4}, "r0.r = dot(r1.rg, r1.rg) + c4.r;"},
        {{kLrp | 4 << 24, r0 | xyz, r1, r1, c4}, "r0.rgb = mix(c4.rgb, r1.rgb, r1.rgb);"},
        {{kSincos | 2 << 24, r0 | 3 << 16, r1}, "r0.r = cos(r1.r);\nr0.g = sin(r1.r);"},
        {{kM3x3 | 3 << 24, r0 | xyz, r1, c4},
         "r0.rgb = vec3(dot(r1.rgb, c4.rgb), dot(r1.rgb, c5.rgb), dot(r1.rgb, c6.rgb));"},
        {{kMul | 3 << 24, r0 | xyzw | kSaturate << 20 | 1 << 24, r1, c4 | kAbsolute << 24},
         "r0 = clamp((abs(c4) * r1)*2.0, vec4(0.0), vec4(1.0));"},
        {{kIfc | 1 << 16 | 2 << 24, r1 & ~(0xFFu << 16), c4 & ~(0xFFu << 16), kElse, kEndIf, kMov | 2 << 24,
          r0 | xyzw, c4},
         "if (r1.rrrr > c4.rrrr)\n{\n} else {\n}\nr0 = c4;"},
        {{kComment | 2 << 16, 0x12345678, kMov, kMov | 2 << 24, r0 | xyzw, r1 & ~15u},
         "{\n}"},  // changes nothing
    };
    // Only a part of the program has to match, so the text around the instruction may change
    // without breaking the test.
    for (const Case& test : cases) {
        const std::string text = generateFragmentProgram(ShaderTokenStream(test.words));
        EXPECT_NE(text.find(test.text), std::string::npos) << test.text << "\nis not in\n" << text;
    }
}

}  // namespace
