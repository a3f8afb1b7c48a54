// Shader programs against the same formulas as plain loops, 1024 x 1024 pixels, CPU time, median of nine
// runs; interpreted and compiled. Then eight threads against one, as if each had a processor of its own.

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "bench/measure.h"
#include "memory/region.h"
#include "odc/shader.h"
#include "shader/engine/parser.h"
#include "shader/engine/program.h"

namespace {

// kRuns is odd, so a sorted list has a middle entry, and kThreads divides kSide, so the bands of
// 128 rows cover the picture exactly.
constexpr int kSide = 1024, kRuns = 9, kThreads = 8;
constexpr int kPictures = 8;  // that the threads make, or starting them would count
constexpr float kInv255 = 1.0f / 255;

using Pixels = std::vector<uint32_t>;
using Words = std::vector<uint16_t>;

// Colour already multiplied by alpha, 1 standing for 255.
struct Color {
    float r, g, b, a;
};

// --- The plain loops

inline Color sampleLinear(const uint32_t* pixels, float x, float y) {
    // Places become fixed point with 8 bits of fraction, counted from pixel centres: x = 10.75
    // gives u = 2624, which is pixel 10 with a weight of 64 out of 256 for pixel 11. Places left
    // of or above the first centre are held at 0.
    const int u = std::max(int(std::lrintf((x - 0.5f) * 256)), 0),
              v = std::max(int(std::lrintf((y - 0.5f) * 256)), 0);
    // Past the right or bottom edge both neighbours are the last pixel, so the edge repeats and no
    // read leaves the picture.
    const int x0 = std::min(u >> 8, kSide - 1), y0 = std::min(v >> 8, kSide - 1);
    const int x1 = std::min(x0 + 1, kSide - 1), y1 = std::min(y0 + 1, kSide - 1);
    // The mask keeps every other byte, leaving 8 free bits above each, so one multiplication
    // weights two channels.
    const uint32_t wx = u & 255, wy = v & 255, odd = 0x00FF00FF;
    const uint32_t p00 = pixels[y0 * kSide + x0], p10 = pixels[y0 * kSide + x1],
                   p01 = pixels[y1 * kSide + x0], p11 = pixels[y1 * kSide + x1];
    const auto mixed = [&](int shift) {
        const uint32_t a = p00 >> shift & odd, b = p10 >> shift & odd, c = p01 >> shift & odd,
                       d = p11 >> shift & odd;
        // A negative difference wraps round, and the mask drops what spills out of the byte. From
        // 100 to 50 at weight 128 the product shifted down stands for -25, and adding 100 leaves
        // 75.
        const uint32_t top = (((b - a) * wx >> 8) + a) & odd, bottom = (((d - c) * wx >> 8) + c) & odd;
        return (((bottom - top) * wy >> 8) + top) & odd;
    };
    // Pixels are alpha, red, green, blue from the top byte down, so rb has red in its upper half
    // and ag has alpha there.
    const uint32_t rb = mixed(0), ag = mixed(8);
    return {float(rb >> 16) * kInv255, float(ag & 255) * kInv255, float(rb & 255) * kInv255,
            float(ag >> 16) * kInv255};
}

inline uint32_t channel(float value, float most) {
    return uint32_t(std::lrintf(std::min(std::max(value, 0.0f), most) * 255));
}
// Alpha is clamped first because it is the limit for the other channels: with alpha 0.5, a red of
// 0.8 is cut to 0.5 and both are stored as 128.
inline uint32_t packed(const Color& c) {
    const float a = std::min(std::max(c.a, 0.0f), 1.0f);
    return channel(c.b, a) | channel(c.g, a) << 8 | channel(c.r, a) << 16 | channel(a, 1) << 24;
}

void weightedLoop(const uint32_t* source, uint32_t* target) {
    for (int y = 0; y < kSide; ++y) {
        for (int x = 0; x < kSide; ++x) {
            Color sum{};
            for (int j = -2; j <= 2; ++j) {
                for (int i = -2; i <= 2; ++i) {
                    // Adding 0.5 gives the pixel's centre. Steps of 1.3 mostly fall between
                    // pixels, so the interpolation has real work, and the 25 samples weigh 0.04
                    // each, 1 in all.
                    const Color c = sampleLinear(source, x + 0.5f + i * 1.3f, y + 0.5f + j * 1.3f);
                    sum = {sum.r + c.r * 0.04f, sum.g + c.g * 0.04f, sum.b + c.b * 0.04f,
                           sum.a + c.a * 0.04f};
                }
            }
            target[y * kSide + x] = packed(sum);
        }
    }
}

void swirlLoop(const uint32_t* source, uint32_t* target) {
    for (int y = 0; y < kSide; ++y) {
        for (int x = 0; x < kSide; ++x) {
            // The offset from the centre is turned by 0.01 radians for each pixel of distance, so
            // a pixel 100 away turns by one radian. 512 is half of kSide and must change with it,
            // here and in kSwirl.
            const float dx = x + 0.5f - 512, dy = y + 0.5f - 512;
            const float angle = std::sqrt(dx * dx + dy * dy) * 0.01f, s = std::sin(angle),
                        c = std::cos(angle);
            target[y * kSide + x] =
                packed(sampleLinear(source, dx * c - dy * s + 512, dx * s + dy * c + 512));
        }
    }
}

void conditionLoop(const uint32_t* source, uint32_t* target) {
    for (int y = 0; y < kSide; ++y) {
        for (int x = 0; x < kSide; ++x) {
            const uint32_t p = source[y * kSide + x];
            Color c{float(p >> 16 & 255) * kInv255, float(p >> 8 & 255) * kInv255, float(p & 255) * kInv255,
                    float(p >> 24) * kInv255};
            // The new red feeds the blue below: red 0.4, green 0.4 and blue 0.2 give red 0.36,
            // then blue 0.1 + 0.36 = 0.46.
            if (c.r < 0.5f) {
                c.r = c.r * c.g + 0.2f;
                if (c.g < 0.5f)
                    c.b = c.b * 0.5f + c.r;
                else
                    c.g = c.g - c.b * 0.25f;
            } else {
                c.r = c.r - 0.1f;
            }
            target[y * kSide + x] = packed(c);
        }
    }
}

// A colour for each place, by arithmetic alone.
void arithmeticLoop(uint32_t* target) {
    for (int y = 0; y < kSide; ++y) {
        for (int x = 0; x < kSide; ++x) {
            float u = (x + 0.5f) * 0.001f, v = (y + 0.5f) * 0.001f;
            for (int i = 0; i < 4; ++i) {
                // The product is taken before u is overwritten, since the new v needs the old u.
                // From u = 0.5 and v = 0.2 come u = 0.51 and v = 0.6.
                const float w = u * v;
                u = u * u - v * v + 0.3f;
                v = w + w + 0.4f;
            }
            target[y * kSide + x] = packed({u * u, v * v, u * v, 1});
        }
    }
}

// Screen, on 16-bit channels.
void blendLoop(const uint16_t* source, uint16_t* target) {
    // Each pixel is four words: blue, green, red, alpha. The target is also an input, so every run
    // starts from the result of the one before.
    for (int i = 0; i < kSide * kSide; ++i) {
        const uint16_t *s = source + i * 4, *d = target + i * 4;
        const auto screen = [&](int k) {
            const float a = s[k] * kInv255, b = d[k] * kInv255;
            return a + b - a * b;
        };
        const float alpha = std::min(std::max(screen(3), 0.0f), 1.0f);
        const uint32_t b = channel(screen(0), alpha), g = channel(screen(1), alpha),
                       r = channel(screen(2), alpha);
        // Two words are packed in each 32-bit value with the first in the low half, which gives
        // the right order in memory on a little-endian processor.
        const uint32_t pixel[2] = {b | g << 16, r | channel(alpha, 1) << 16};
        std::memcpy(target + i * 4, pixel, 8);
    }
}

// --- The programs

std::string weightedText() {
    std::string text = "in float2 f0.xy _OutCoord\nout float4 f1 dst\nconst f5 0.04\n";
    for (int j = -2; j <= 2; ++j) {
        for (int i = -2; i <= 2; ++i) {
            // The add overwrites f2, so both offsets are loaded afresh for each of the 25 samples.
            text += "const f2.x " + std::to_string(i * 1.3) + "\nconst f2.y " + std::to_string(j * 1.3) +
                    "\nadd f2.xy f0.xy\nlinear f3 f2.xy 0\nmul f3 f5\nadd f1 f3\n";
        }
    }
    return text;
}

// An instruction's first operand is also its result, so f0 is copied to f5 before each product;
// the offset is still needed for the second coordinate. f5.z holds the product to be added or
// subtracted.
constexpr char kSwirl[] = R"(in float2 f0.xy _OutCoord
out float4 f1 dst
const f2.xy 512
sub f0.xy f2.xy
length f3.x f0.xy
const f3.y 0.01
mul f3.x f3.y
sin f4.x f3.x
cos f4.y f3.x
mov f5.x f0.x
mul f5.x f4.y
mov f5.z f0.y
mul f5.z f4.x
sub f5.x f5.z
mov f5.y f0.x
mul f5.y f4.x
mov f5.z f0.y
mul f5.z f4.y
add f5.y f5.z
add f5.xy f2.xy
linear f1 f5.xy 0)";

// Each lt leaves its answer in i0.x, so the first is moved to i1.x before the second comparison
// replaces it.
constexpr char kConditions[] = R"(in float2 f0.xy _OutCoord
out float4 f1 dst
near f1 f0.xy 0
const f2.x 0.5
const f2.y 0.2
const f2.z 0.1
const f2.w 0.25
lt f1.x f2.x
mov i1.x i0.x
lt f1.y f2.x
mov i2.x i0.x
if i1.x
mul f1.x f1.y
add f1.x f2.y
if i2.x
mul f1.z f2.x
add f1.z f1.x
else
mov f3.x f1.z
mul f3.x f2.w
sub f1.y f3.x
endif
else
sub f1.x f2.z
endif)";

// The product goes to f3 before f1 changes, for a + b - a * b needs both original values.
constexpr char kScreen[] = R"(in float2 f0.xy _OutCoord
out float4 f1 dst
near f1 f0.xy 0
near f2 f0.xy 1
mov f3 f1
mul f3 f2
add f1 f2
sub f1 f3)";

std::string arithmeticText() {
    std::string text =
        "in float2 f0.xy _OutCoord\nout float4 f1 dst\nconst f2.x 0.001\nconst f2.y 0.3\nconst f2.z 0.4\nmul "
        "f0.xy f2.xx\n";
    for (int i = 0; i < 4; ++i) {
        // f3.x keeps u * v before both are squared in place, and adding it twice makes the 2 * u *
        // v of the plain loop.
        text +=
            "mov f3.x f0.x\nmul f3.x f0.y\nmul f0.xy f0.xy\nsub f0.x f0.y\nadd f0.x f2.y\nmov f0.y f3.x\n"
            "add f0.y f3.x\nadd f0.y f2.z\n";
    }
    return text +
           "mov f1.x f0.x\nmul f1.x f0.x\nmov f1.y f0.y\nmul f1.y f0.y\nmov f1.z f0.x\nmul f1.z f0.y\nconst "
           "f1.w 1";
}

double seconds(clockid_t clock) {
    timespec now;
    clock_gettime(clock, &now);
    return now.tv_sec + now.tv_nsec * 1e-9;
}

// Sorting and taking the fifth of nine times keeps a few disturbed runs out of the result, which
// is in milliseconds. With a thread's clock, only work done on the calling thread is counted.
double median(clockid_t clock, const std::function<void()>& work) {
    std::array<double, kRuns> times;
    for (double& time : times) {
        const double start = seconds(clock);
        work();
        time = seconds(clock) - start;
    }
    std::ranges::sort(times);
    return times[kRuns / 2] * 1000;
}

// Only times are compared, not pixels, so a formula changed in a loop must be changed in its
// program as well.
void compare(const char* name, const std::string& text, ShaderImage target, const ShaderImage* inputs,
             const std::function<void()>& loop) {
    ShaderOpList code;
    std::vector<ShaderDeclaration> declarations;
    parseShaderBytecode(odc::assembleShader(text), &code, &declarations);
    const ShaderProgram program(std::make_shared<ShaderCode>(code), false),
        interpreted(std::make_shared<ShaderCode>(code, ShaderEngine{&stripKernels(), false}), false);
    const auto run = [&](const ShaderProgram& each, int first, int rows) {
        ShaderImage band = target, images[kMostShaderTextures];
        std::copy_n(inputs, kMostShaderTextures, images);
        band.pixels = static_cast<char*>(target.pixels) + first * target.rowBytes;
        // A picture in step is moved down together with the band. The others are sampled by
        // coordinates, which count from the top of the whole picture, so they keep their first
        // row.
        for (ShaderImage& image : images)
            if (image.inStep) image.pixels = static_cast<char*>(image.pixels) + first * image.rowBytes;
        // The coordinates start at the centre of the band's first pixel: for the fourth thread,
        // first is 384 and y starts at 384.5.
        each.renderSpan(band, images, 0.5f, float(first) + 0.5f, 1, 0, kSide, rows);
    };
    std::vector<double> slowest;
    const auto runThreads = [&] {
        std::vector<std::thread> threads;
        std::array<double, kThreads> used;
        for (int i = 0; i < kThreads; ++i) {
            // i is copied because the loop goes on changing it; the rest may be shared, as every
            // thread is joined before runThreads returns. Each thread writes only its own rows and
            // its own entry of used.
            threads.emplace_back([&, i] {
                const double start = seconds(CLOCK_THREAD_CPUTIME_ID);
                for (int k = 0; k < kPictures; ++k) run(program, i * kSide / kThreads, kSide / kThreads);
                used[i] = seconds(CLOCK_THREAD_CPUTIME_ID) - start;
            });
        }
        for (std::thread& thread : threads) thread.join();
        // The slowest thread decides when a picture would be complete if each had a processor. Its
        // own clock leaves out the time spent waiting for one.
        slowest.push_back(std::ranges::max(used) * 1000);
    };
    const double loopTime = median(CLOCK_THREAD_CPUTIME_ID, loop);
    const double steps = median(CLOCK_THREAD_CPUTIME_ID, [&] { run(interpreted, 0, kSide); });
    const double generated = median(CLOCK_THREAD_CPUTIME_ID, [&] { run(program, 0, kSide); });
    for (int i = 0; i < kRuns; ++i) runThreads();
    std::ranges::sort(slowest);
    printRatio(name + std::string(", compiled, a loop in C++"), generated, loopTime, 1.5);
    printRatio(name + std::string(", interpreted, a loop in C++"), steps, loopTime);
    // Each time covers kPictures bands, hence the division. A perfect split would give a ratio of
    // 1 / 8.
    printRatio(name + std::string(", eight threads, one"), slowest[kRuns / 2] / kPictures, generated,
               1 / 6.0);
}

}  // namespace

int main() {
    region::reserve();  // for the generated code
    Pixels source(kSide * kSide), target(kSide * kSide);
    // The multiplication scatters the colours, and the full alpha means that no colour exceeds it.
    for (size_t i = 0; i < source.size(); ++i) source[i] = uint32_t(i * 2654435761u) | 0xFF000000;
    Words below(kSide * kSide * 4), above(kSide * kSide * 4);
    for (size_t i = 0; i < below.size(); ++i) {
        below[i] = i % 4 == 3 ? 255 : i * 31 & 255;
        // Colours stay below 200, the alpha of this layer, as colours multiplied by alpha must.
        above[i] = i % 4 == 3 ? 200 : i * 17 % 200;
    }
    const auto image = [](void* pixels) {
        return ShaderImage{.pixels = pixels, .width = kSide, .height = kSide, .rowBytes = kSide * 4};
    };
    const auto layer = [](Words& words) {
        return ShaderImage{.pixels = words.data(),
                           .width = kSide,
                           .height = kSide,
                           .rowBytes = kSide * 8,
                           .format = ShaderImage::kWords,
                           .inStep = true};
    };
    // The array has its full length even for one picture, because compare copies
    // kMostShaderTextures entries.
    const ShaderImage inputs[kMostShaderTextures] = {image(source.data())};
    compare("5 x 5", weightedText(), image(target.data()), inputs,
            [&] { weightedLoop(source.data(), target.data()); });
    compare("swirl", kSwirl, image(target.data()), inputs, [&] { swirlLoop(source.data(), target.data()); });
    compare("conditions", kConditions, image(target.data()), inputs,
            [&] { conditionLoop(source.data(), target.data()); });
    compare("arithmetic", arithmeticText(), image(target.data()), inputs,
            [&] { arithmeticLoop(target.data()); });
    const ShaderImage layers[kMostShaderTextures] = {layer(below), layer(above)};
    // The lower layer is both first input and target, as in blendLoop. Being in step, each band
    // reads only rows that its own thread writes.
    compare("blend", kScreen, layer(below), layers, [&] { blendLoop(above.data(), below.data()); });
}
