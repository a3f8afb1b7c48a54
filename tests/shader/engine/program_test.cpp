/*
 * Checks shader programs in three ways: against a twin that renders the same pictures, against the
 * standard math functions, and across threads. allWays lists the engines to try; each Way pairs an
 * engine for ShaderProgram with a function that runs the same kernels on one value. The random
 * test hands that function to the twin, so an error in the math itself stays hidden there, and the
 * two tests of functions measure it instead. The thread tests compare split work with a single run
 * and count the memory mappings that many programs leave.
 */
#include "shader/engine/program.h"

#include <gtest/gtest.h>
#include <xmmintrin.h>

#include <bit>
#include <cmath>
#include <cstring>
#include <fstream>
#include <random>
#include <thread>

#include "odc/shader.h"
#include "shader/engine/parser.h"
#include "tests/shader/engine/pixel_twin.h"
#include "tests/shader/engine/random_shader.h"

namespace {

ShaderOpList parsed(std::span<const uint8_t> bytes) {
    ShaderOpList code;
    std::vector<ShaderDeclaration> declarations;
    EXPECT_EQ(parseShaderBytecode(bytes, &code, &declarations), ShaderParseResult::kAccepted);
    return code;
}

// One function of the engine's math library, for one value.
template <const StripKernels& kernels, bool isFast>
float callMath(ShaderOpCode code, float left, float right) {
    // Registers 0 and 1 hold the operands and 2 takes the result, as the record below says. Each
    // row is 64 bytes, aligned to 64, so kernels can load and store whole vectors although only
    // the first float matters.
    alignas(64) float cells[3][16] = {{left}, {right}, {}};
    Strip strip;
    strip.cells = reinterpret_cast<char*>(cells);
    strip.cellBytes = sizeof cells[0];
    strip.usedBytes = uint32_t(kernels.vectorBytes);
    strip.on = strip.all = 1;
    strip.lanes = 1;
    strip.isFast = isFast;
    const ShaderOpRecord record{.code = code, .dest = 2, .right = 1, .left = 0};
    kernels.steps[size_t(code)](strip, record);
    return cells[2][0];
}

struct Way {
    const char* name;
    ShaderEngine engine;
    bool isFast;
    PixelTwin::Math math;
};

// Four ways without AVX2, eight with it. The check stands before the AVX2 entries, since running
// their kernels on a processor without it would end in an illegal instruction.
std::vector<Way> allWays() {
    std::vector<Way> ways;
    for (bool generates : {false, true}) {
        ways.push_back({"sse2", {&sse2Strips, generates}, false, callMath<sse2Strips, false>});
        ways.push_back({"sse2 fast", {&sse2Strips, generates}, true, callMath<sse2Strips, true>});
        if (!__builtin_cpu_supports("avx2")) continue;
        ways.push_back({"avx2", {&avx2Strips, generates}, false, callMath<avx2Strips, false>});
        ways.push_back({"avx2 fast", {&avx2Strips, generates}, true, callMath<avx2Strips, true>});
    }
    return ways;
}

// A copy keeps image.pixels as it is, pointing into the bytes of the original, until the caller
// sets it again.
struct Picture {
    Picture(ShaderImage::Format format, int channels, int width, int height, std::mt19937& random)
        : image{.width = width, .height = height, .format = format, .channels = channels} {
        // Rows end in 0, 8 or 16 spare bytes. They are filled and compared like pixels, so a write
        // past the end of a row can be noticed.
        image.rowBytes = width * image.pixelBytes() + int(random() % 3) * 8;
        bytes.resize(size_t(image.rowBytes) * height);
        for (size_t i = 0; i + 4 <= bytes.size(); i += 4) {
            uint32_t value = uint32_t(random());
            if (format == ShaderImage::kWords) value &= 0x00FF00FF;
            if (format == ShaderImage::kFloats)
                value = std::bit_cast<uint32_t>(float(int(value % 4001) - 2000) / 500);
            std::memcpy(&bytes[i], &value, 4);
        }
        image.pixels = bytes.data();
    }

    ShaderImage image;
    std::vector<uint8_t> bytes;
};

// NaNs are equal whatever their other bits.
bool isSame(const Picture& a, const Picture& b) {
    // Apart from NaNs, floats are compared bit by bit, so 0 and -0 differ. Both pictures must have
    // the same size, as the length of a bounds the reads of b.
    if (a.image.format != ShaderImage::kFloats) return a.bytes == b.bytes;
    for (size_t i = 0; i + 4 <= a.bytes.size(); i += 4) {
        float x, y;
        std::memcpy(&x, &a.bytes[i], 4);
        std::memcpy(&y, &b.bytes[i], 4);
        if (std::memcmp(&x, &y, 4) != 0 && !(std::isnan(x) && std::isnan(y))) return false;
    }
    return true;
}

TEST(ShaderProgram, AllWaysMakeWhatTheTwinMakes) {
    const unsigned usual = _mm_getcsr();
    const std::vector<Way> ways = allWays();
    for (uint32_t seed = 0; seed < 1500; ++seed) {
        std::mt19937 random(seed);
        const int channels = 1 + int(random() % 4);
        const std::vector<uint8_t> bytes = randomShader(random, channels, 1 + int(random() % 40));
        const ShaderOpList code = parsed(bytes);
        const auto format = ShaderImage::Format(random() % 3);
        const int count = 1 + int(random() % 130), rows = 1 + int(random() % 3);
        const Picture before(format, format == ShaderImage::kFloats ? channels : 4, count, rows, random);
        const Picture bytesInput(ShaderImage::kBytes, 4, 7, 5, random);
        const Picture floatsInput(ShaderImage::kFloats, 1 + int(random() % 4), 6, 9, random);
        Picture wordsInput(ShaderImage::kWords, 4, count, rows, random);
        wordsInput.image.inStep = random() % 2;
        wordsInput.image.single = wordsInput.image.inStep && random() % 4 == 0;
        ShaderImage inputs[kMostShaderTextures] = {bytesInput.image, floatsInput.image, wordsInput.image};
        if (random() % 8 == 0) inputs[0].pixels = nullptr;
        inputs[1].scaleX = 1.3f, inputs[1].scaleY = 0.6f;
        const float x = float(random() % 100) / 8 - 4, dx = float(random() % 16) / 8,
                    dy = float(random() % 5) / 16;

        for (const Way& way : ways) {
            // Both copies still point at the pixels of before. Without the two lines below, both
            // renderings would go there and the comparison would see two untouched copies.
            Picture made = before, expected = before;
            made.image.pixels = made.bytes.data();
            expected.image.pixels = expected.bytes.data();
            ShaderProgram(std::make_shared<ShaderCode>(code, way.engine), way.isFast)
                .renderSpan(made.image, inputs, x, 0.5f, dx, dy, count, rows);
            // 0x8000 flushes results below the normal range to zero, and 0x0040 reads such
            // operands as zero. The usual mode returns right after the twin, so the next program
            // starts from it.
            _mm_setcsr(usual | 0x8040);  // as programs run
            PixelTwin{code, way.math}.renderSpan(expected.image, inputs, x, 0.5f, dx, dy, count, rows);
            _mm_setcsr(usual);
            ASSERT_TRUE(isSame(made, expected))
                << "seed " << seed << ", " << way.name << (way.engine.generatesCode ? ", generated" : "");
        }
    }
}

TEST(ShaderProgram, FunctionsAreRightToTheLastDigits) {
    using enum ShaderOpCode;
    // Functions of one operand use the right one. The ranges of exp and exp2 keep results normal:
    // 2^120 is below the overflow at 2^128, and 2^-120 above 2^-126, the smallest normal float.
    const struct {
        ShaderOpCode code;
        double (*exact)(double, double);
        float low, high;
    } cases[] = {
        {kSin, [](double, double x) { return std::sin(x); }, -30, 30},
        {kCos, [](double, double x) { return std::cos(x); }, -30, 30},
        {kTan, [](double, double x) { return std::tan(x); }, -30, 30},
        {kAsin, [](double, double x) { return std::asin(x); }, -1, 1},
        {kAcos, [](double, double x) { return std::acos(x); }, -1, 1},
        {kAtan, [](double, double x) { return std::atan(x); }, -30, 30},
        {kAtan2, [](double y, double x) { return std::atan2(y, x); }, -30, 30},
        {kExp, [](double, double x) { return std::exp(x); }, -80, 80},
        {kExp2, [](double, double x) { return std::exp2(x); }, -120, 120},
        {kLog, [](double, double x) { return std::log(x); }, 0, 1000},
        {kLog2, [](double, double x) { return std::log2(x); }, 0, 1000},
        {kPow, [](double x, double y) { return std::pow(x, y); }, 0, 20},
    };
    // Counts the steps from one float to the other. Positive bit patterns ascend with the value;
    // negative ones are mirrored, so -0 lands on 0 and 0x80000001, the next float below, on -1.
    // Places can be almost 2^32 apart, hence the 64 bits.
    const auto distance = [](float a, float b) {
        const auto place = [](float v) {
            const auto bits = std::bit_cast<int32_t>(v);
            return int64_t{bits < 0 ? INT32_MIN - bits : bits};
        };
        return std::abs(place(a) - place(b));
    };
    std::mt19937 random(1);
    for (const Way& way : allWays()) {
        // math is the same function whether or not the engine generates code, so these ways would
        // only repeat the others.
        if (way.engine.generatesCode) continue;
        for (const auto& c : cases) {
            for (int i = 0; i < 2000; ++i) {
                std::uniform_real_distribution<float> range(c.low, c.high);
                const float left = range(random), right = range(random);
                const float made = way.math(c.code, left, right), exact = float(c.exact(left, right));
                ASSERT_LE(distance(made, exact), 4)
                    << way.name << ", operation " << int(c.code) << " of " << left << ", " << right;
            }
        }
    }
}

// Where there is no result, a fast program still gets a number.
TEST(ShaderProgram, FunctionsAtTheEndsOfTheirRange) {
    using enum ShaderOpCode;
    constexpr float kInfinity = std::numeric_limits<float>::infinity(),
                    kNan = std::numeric_limits<float>::quiet_NaN();
    // For log and exp the fast column takes an operand out of range to the nearest limit: log2 of
    // -1 counts as log2 of 2^-126, which is -126, and exp of 100 as exp of about 88.38, still
    // finite. With base 1 and an exponent of infinity or NaN both columns expect NaN, where
    // std::pow answers 1.
    const struct {
        ShaderOpCode code;
        float left, right, full, fast;
    } cases[] = {
        {kLog, 0, 0, -kInfinity, std::log(0x1p-126f)},
        {kLog2, 0, -1, kNan, -126},
        {kExp, 0, 100, kInfinity, std::exp(88.3762589f)},
        {kExp2, 0, -200, 0, std::exp2(-127.499992f)},
        {kPow, -8, 3, -512, 0},
        {kPow, 1, kInfinity, kNan, kNan},
        {kPow, 1, kNan, kNan, kNan},
        {kPow, 2, 10, 1024, 1024},
    };
    const auto expectNear = [](float made, float expected, int code) {
        if (std::isnan(expected) || std::isinf(expected) || expected == 0)
            EXPECT_TRUE(std::isnan(expected) ? std::isnan(made) : made == expected) << code << ": " << made;
        else
            EXPECT_NEAR(made / expected, 1, 1e-5) << code << ": " << made;
    };
    for (const Way& way : allWays())
        for (const auto& c : cases)
            expectNear(way.math(c.code, c.left, c.right), way.isFast ? c.fast : c.full, int(c.code));
}

TEST(ShaderProgram, SeveralThreadsRunOneProgram) {
    std::mt19937 random(7);
    // The branch is taken where x < y + 3: in the first row, with y = 0.5, by the pixels at 0.5,
    // 1.5 and 2.5. The edge moves one pixel per row, so neighbouring pixels part ways and state
    // shared between threads would spoil the output.
    const ShaderOpList code =
        parsed(odc::assembleShader("in float2 f0 _OutCoord\nout float4 f1 dst\nlinear f1 f0.xy 0\nconst f2.x "
                                   "3\nadd f2.x f0.y\nlt f0.x f2.x\n"
                                   "if i0.x\nmul f1.xyz f1.w\nsin f1.x f0.x\nendif"));
    const Picture source(ShaderImage::kBytes, 4, 200, 64, random);
    const ShaderImage inputs[kMostShaderTextures] = {source.image};
    // shared is copied before alone is drawn, so both start from the same bytes, spare ones
    // included.
    Picture alone(ShaderImage::kBytes, 4, 200, 64, random), shared = alone;
    alone.image.pixels = alone.bytes.data();
    const ShaderProgram program(std::make_shared<ShaderCode>(code), false);
    program.renderSpan(alone.image, inputs, 0.5f, 0.5f, 1, 0, 200, 64);

    std::vector<std::thread> threads;
    // Eight bands of 8 rows make the 64 rows and don't overlap, so no lock is needed. Band 3
    // starts 24 rows down in memory, at y = 24.5.
    for (int band = 0; band < 8; ++band) {
        threads.emplace_back([&, band] {
            ShaderImage target = shared.image;
            target.pixels = shared.bytes.data() + band * 8 * target.rowBytes;
            program.renderSpan(target, inputs, 0.5f, 0.5f + float(band) * 8, 1, 0, 200, 8);
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(alone.bytes, shared.bytes);
}

// Made by several threads; four of five are gone before the others run again.
TEST(ShaderProgram, ManyShareTheMemoryOfTheirCode) {
    constexpr int kThreads = 4, kEach = 100;
    const auto countRegions = [] {
        std::ifstream maps("/proc/self/maps");
        int count = 0;
        for (std::string line; std::getline(maps, line);)
            count += line.find("zindo code") != std::string::npos;
        return count;
    };
    // With x = 0 the program's add leaves its constant unchanged, so the answer tells whose code
    // ran.
    const auto run = [](const ShaderProgram& program) {
        float pixel[4] = {};
        const ShaderImage inputs[kMostShaderTextures] = {};
        program.renderSpan({.pixels = pixel,
                            .width = 1,
                            .height = 1,
                            .rowBytes = sizeof pixel,
                            .format = ShaderImage::kFloats,
                            .channels = 4},
                           inputs, 0, 0, 1, 0, 1, 1);
        return pixel[0];
    };
    const int before = countRegions();
    std::unique_ptr<ShaderProgram> programs[kThreads * kEach];
    std::vector<std::thread> threads;
    for (int thread = 0; thread < kThreads; ++thread) {
        threads.emplace_back([&, thread] {
            for (int i = thread * kEach; i < (thread + 1) * kEach; ++i) {
                const ShaderOpList code =
                    parsed(odc::assembleShader("in float2 f0 _OutCoord\nout float4 f1 dst\nconst f1.x " +
                                               std::to_string(i) + "\nadd f1.x f0.x"));
                programs[i] = std::make_unique<ShaderProgram>(std::make_shared<ShaderCode>(code), false);
                EXPECT_EQ(run(*programs[i]), float(i));
                // Keeps the multiples of 5, which are 80 of 400. With a region of its own, mapped
                // twice, each would add 2 mappings, 160 together, far over the 8 allowed below.
                if (i % 5) programs[i].reset();
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_LE(countRegions() - before, 2 * 4);  // each is mapped twice
    // The survivors run again after their neighbours are gone, so code that was overwritten or
    // unmapped too early shows here.
    for (int i = 0; i < kThreads * kEach; i += 5) EXPECT_EQ(run(*programs[i]), float(i));
}

}  // namespace
