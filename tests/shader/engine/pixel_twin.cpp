/*
 * Interprets a parsed program for one pixel at a time, to give results that the engine's own can
 * be compared with. renderSpan builds a fresh Pixel for each place; its run first fills in the
 * constants, then walks the records in order, keeping track of open branches. Arithmetic goes to
 * step, which passes texture reads on to sample, and output writes the pixel. They all share one
 * array of untyped 32-bit cells, read as float or integer as the step demands. Functions without a
 * case of their own go through the math pointer of the twin.
 */
#include "tests/shader/engine/pixel_twin.h"

#include <bit>
#include <cmath>
#include <cstring>

namespace {

// The float nearest to 1/255; 255 times it rounds to exactly 1.
constexpr float kInv255 = std::bit_cast<float>(0x3B808081);

int32_t toInt(float value) {
    // Written as a negated range so that NaN fails it too. Such values give INT32_MIN, since
    // casting them directly would be undefined.
    if (!(value >= -2147483648.0f && value < 2147483648.0f)) return INT32_MIN;
    // Rounds by the current mode, which by default takes halves to the even neighbour: 2.5 becomes
    // 2 and 3.5 becomes 4.
    return int32_t(std::nearbyint(value));
}

// Numbers too small for the usual form count as 0. Arithmetic does that by itself, a choice does not.
float flushed(float value) {
    // The sign survives, so a tiny negative number becomes -0.
    return std::fpclassify(value) == FP_SUBNORMAL ? std::copysign(0.0f, value) : value;
}

int32_t clampIndex(int32_t index, int size) {
    return index < 0 ? 0 : index > size - 1 ? size - 1 : index;
}

// An aggregate that renderSpan fills by position, so the order of the members must match the list
// there. The cells have to be sized before run is called.
struct Pixel {
    const PixelTwin& twin;
    const ShaderImage& target;
    std::span<const ShaderImage> inputs;
    // The place in the target, while x and y are the coordinates the program itself sees.
    int column, row;
    float x, y;
    std::vector<uint32_t> cells;
    // One entry per open if, true while its current branch is not taken.
    std::vector<bool> skips;

    float f(uint32_t cell) const { return std::bit_cast<float>(cells[cell]); }
    int32_t i(uint32_t cell) const { return int32_t(cells[cell]); }
    void set(uint32_t cell, float value) { cells[cell] = std::bit_cast<uint32_t>(value); }

    // Looks at all levels, because an inner branch that is taken still must not run inside an
    // outer one that is not.
    bool skipping() const {
        for (bool skip : skips)
            if (skip) return true;
        return false;
    }

    void run() {
        using enum ShaderOpCode;
        // Constants are in their cells before the first step, wherever their records stand, even
        // inside a branch that is skipped.
        for (const ShaderOpRecord& r : twin.code.records)
            if (r.code == kConst) cells[r.dest] = r.extra;
        for (const ShaderOpRecord& r : twin.code.records) {
            if (r.code == kIf) {
                // Done even while skipping, so that each else and endif meets its own entry. The
                // condition may then be stale, but the outer entry keeps the steps from running.
                skips.push_back(i(r.right) == 0);
            } else if (r.code == kElse) {
                skips.back() = !skips.back();
            } else if (r.code == kEndIf) {
                skips.pop_back();
            } else if (r.code == kOutput) {
                // Stands before the test for skipping, so an output is written whatever the state
                // of the branches.
                output(r);
            } else if (!skipping()) {
                step(r);
            }
        }
    }

    void step(const ShaderOpRecord& r) {
        using enum ShaderOpCode;
        // Both operands are read up front, so dest may be one of them. It also means that left and
        // right must be valid cells even for steps that use only one; those with one operand take
        // it from right.
        const float a = f(r.left), b = f(r.right);
        const int32_t m = i(r.left), n = i(r.right);
        switch (r.code) {
            case kMove:
                // Copies the bits, so integers and NaNs pass unchanged.
                cells[r.dest] = cells[r.right];
                break;
            case kAdd:
                set(r.dest, a + b);
                break;
            case kSub:
                set(r.dest, a - b);
                break;
            case kMul:
                set(r.dest, a * b);
                break;
            case kDiv:
                set(r.dest, a / b);
                break;
            // If either operand is NaN the comparison fails and the right one is taken; the same
            // holds for kMax.
            case kMin:
                set(r.dest, flushed(a < b ? a : b));
                break;
            case kMax:
                set(r.dest, flushed(a > b ? a : b));
                break;
            // The result takes the sign of the divisor: for -1 and 3 the floor is -1, the product
            // -3 and the result 2.
            case kMod: {
                const float floor = std::floor(a / b), product = b * floor;
                set(r.dest, a - product);
                break;
            }
            // Gives 1 when the two are equal, and also when either is NaN.
            case kStep:
                set(r.dest, a < b ? 0.0f : 1.0f);
                break;
            case kAbs:
                set(r.dest, std::fabs(b));
                break;
            case kRecip:
                set(r.dest, 1.0f / b);
                break;
            case kSign:
                set(r.dest, b < 0 ? -1.0f : b > 0 ? 1.0f : 0.0f);
                break;
            case kSqrt:
                set(r.dest, std::sqrt(b));
                break;
            case kRsqrt:
                set(r.dest, 1.0f / std::sqrt(b));
                break;
            case kFloor:
                set(r.dest, std::floor(b));
                break;
            case kCeil:
                set(r.dest, std::ceil(b));
                break;
            case kFract:
                set(r.dest, b - std::floor(b));
                break;
            // Comparisons store the integer 0 or 1, not a float.
            case kFloatEq:
                cells[r.dest] = a == b;
                break;
            case kFloatNe:
                cells[r.dest] = a != b;
                break;
            case kFloatLt:
                cells[r.dest] = a < b;
                break;
            case kFloatLe:
                cells[r.dest] = a <= b;
                break;
            case kFloatToInt:
                cells[r.dest] = uint32_t(toInt(b));
                break;
            case kIntToFloat:
                set(r.dest, float(n));
                break;
            // Sums, differences and products are taken on unsigned cells, so they wrap around
            // where signed overflow would be undefined.
            case kIntAdd:
                cells[r.dest] = cells[r.left] + cells[r.right];
                break;
            case kIntSub:
                cells[r.dest] = cells[r.left] - cells[r.right];
                break;
            case kIntMul:
                cells[r.dest] = cells[r.left] * cells[r.right];
                break;
            case kIntDiv:
                // Dividing by 0 gives 0. The 64 bits are for INT32_MIN / -1, which does not fit in
                // 32 and here wraps back to INT32_MIN.
                cells[r.dest] = n == 0 ? 0 : uint32_t(int64_t(m) / n);
                break;
            case kIntNot:
                cells[r.dest] = n == 0;
                break;
            case kIntOr:
                cells[r.dest] = cells[r.left] | cells[r.right];
                break;
            case kIntAnd:
                cells[r.dest] = cells[r.left] & cells[r.right];
                break;
            case kIntXor:
                cells[r.dest] = cells[r.left] ^ cells[r.right];
                break;
            case kIntEq:
                cells[r.dest] = m == n;
                break;
            case kIntNe:
                cells[r.dest] = m != n;
                break;
            case kIntLt:
                cells[r.dest] = m < n;
                break;
            case kIntLe:
                cells[r.dest] = m <= n;
                break;
            case kZeroIfZero:
                // Otherwise dest keeps what an earlier step put there.
                if (n == 0) cells[r.dest] = 0;
                break;
            case kSelect:
                // Here extra is the number of a third cell, whereas in a constant it holds the
                // value itself.
                cells[r.dest] = cells[n == 1 ? r.left : r.extra];
                break;
            case kCoordX:
                set(r.dest, x);
                break;
            case kCoordY:
                set(r.dest, y);
                break;
            case kSample:
                sample(r);
                break;
            // Already placed by run.
            case kConst:
                break;
            default:
                set(r.dest, twin.math(r.code, a, b));
                break;
        }
    }

    // Component k belongs in cell dest + k, and components outside the mask keep their old value.
    void store(const ShaderOpRecord& r, int component, float value) {
        if (hasComponent(r.mask, component)) set(r.dest + component, value);
    }

    void unpack(const ShaderOpRecord& r, const ShaderImage& image, const uint8_t* at) {
        if (image.format == ShaderImage::kFloats) {
            // The channels are handed out in order to the components in the mask: with x and z
            // selected and two channels, x gets channel 0 and z channel 1. Components left over
            // once the channels run out are not touched.
            for (int k = 0, from = 0; k < 4; ++k) {
                if (!hasComponent(r.mask, k) || from >= image.channels) continue;
                float value;
                std::memcpy(&value, at + 4 * from++, 4);
                set(r.dest + k, value);
            }
            return;
        }
        for (int k = 0; k < 4; ++k) {
            // Colours lie in memory as blue, green, red, alpha, so components 0 to 2 are mirrored
            // and alpha stays last.
            const int place = k == 3 ? 3 : 2 - k;
            uint16_t word = at[place];
            if (image.format == ShaderImage::kWords) std::memcpy(&word, at + 2 * place, 2);
            store(r, k, word * kInv255);
        }
    }

    void sample(const ShaderOpRecord& r) {
        const ShaderImage& image = inputs[r.texture];
        // An image without pixels reads as 0 in the selected components.
        if (!image.pixels || image.width <= 0 || image.height <= 0) {
            for (int k = 0; k < 4; ++k) store(r, k, 0);
            return;
        }
        const auto* pixels = static_cast<const uint8_t*>(image.pixels);
        const auto at = [&](int column, int row) {
            return pixels + int64_t{row} * image.rowBytes + int64_t{column} * image.pixelBytes();
        };
        // No coordinates are used here: the pixel at the same column and row is taken, or the
        // first one if the image is single.
        if (image.inStep) return unpack(r, image, image.single ? pixels : at(column, row));
        // The horizontal coordinate is in right and the vertical one in left.
        const float sx = f(r.right) * image.scaleX + image.offset,
                    sy = f(r.left) * image.scaleY + image.offset;
        // Positions are rounded to 1/256 before the shift takes the floor: 1.25 gives 448 >> 8 =
        // 1, 1.5 gives 512 >> 8 = 2. A negative result or NaN ends at index 0.
        if (!r.linear) {
            return unpack(r, image,
                          at(clampIndex(toInt(256 * (sx + 0.5f)) >> 8, image.width),
                             clampIndex(toInt(256 * (sy + 0.5f)) >> 8, image.height)));
        }
        if (image.format == ShaderImage::kWords) return;
        // The low eight bits are the weight of the next pixel: 1.25 gives 320, so pixel 1 with
        // weight 64 of 256. At the last column or row the neighbour is the pixel itself, so the
        // weight has no effect there.
        const int32_t fx = std::max(toInt(256 * sx), 0), fy = std::max(toInt(256 * sy), 0);
        const int x0 = std::min(fx >> 8, image.width - 1), y0 = std::min(fy >> 8, image.height - 1);
        const uint32_t wx = fx & 255, wy = fy & 255;
        const int x1 = x0 < image.width - 1 ? x0 + 1 : x0, y1 = y0 < image.height - 1 ? y0 + 1 : y0;
        if (image.format == ShaderImage::kFloats) {
            // The factor is exactly 1/256.
            const float u = wx * 0.00390625f, v = wy * 0.00390625f;
            for (int k = 0, from = 0; k < 4; ++k) {
                if (!hasComponent(r.mask, k) || from >= image.channels) continue;
                const auto value = [&](int column, int row) {
                    float result;
                    std::memcpy(&result, at(column, row) + 4 * from, 4);
                    return result;
                };
                const float c00 = value(x0, y0), c10 = value(x1, y0), c01 = value(x0, y1),
                            c11 = value(x1, y1);
                const float top = c00 + (c10 - c00) * u, bottom = c01 + (c11 - c01) * u;
                set(r.dest + k, top + (bottom - top) * v);
                ++from;
            }
            return;
        }
        constexpr uint32_t kOdd = 0x00FF00FF;
        // Takes two of the four bytes at once, leaving eight free bits above each for the
        // products.
        const auto pair = [&](int column, int row, int shift) {
            uint32_t value;
            std::memcpy(&value, at(column, row), 4);
            return value >> shift & kOdd;
        };
        const auto mixed = [&](int shift) {
            const auto across = [&](int row) {
                const uint32_t left = pair(x0, row, shift), right = pair(x1, row, shift);
                // A falling value borrows from the bits above, and the mask removes that: from 20
                // to 10 with weight 128 gives 0x0100000F, masked to 15.
                return (((right - left) * wx >> 8) + left) & kOdd;
            };
            const uint32_t top = across(y0), bottom = across(y1);
            return ((bottom - top) * wy >> 8) + top;
        };
        // The last mix is not masked, so each line below cuts out its own byte. On a little-endian
        // machine rb holds red above blue, and ag alpha above green.
        const uint32_t rb = mixed(0), ag = mixed(8);
        store(r, 0, float((rb & kOdd) >> 16) * kInv255);
        store(r, 1, float(ag & 255) * kInv255);
        store(r, 2, float(rb & 255) * kInv255);
        store(r, 3, float((ag & kOdd) >> 16) * kInv255);
    }

    void output(const ShaderOpRecord& r) {
        auto* at = static_cast<uint8_t*>(target.pixels) + int64_t{row} * target.rowBytes +
                   int64_t{column} * target.pixelBytes();
        if (target.format == ShaderImage::kFloats) {
            // Channel k takes component k directly, without closing gaps as unpack does; channels
            // outside the mask keep what the target had.
            for (int k = 0; k < target.channels; ++k)
                if (hasComponent(r.mask, k)) std::memcpy(at + 4 * k, &cells[r.dest + k], 4);
            return;
        }
        // What is not a number is 0, and no colour exceeds its alpha.
        const auto clamped = [](float value, float most) { return value > 0 ? std::min(value, most) : 0.0f; };
        // Alpha comes first because it limits the colours; without one the pixel is opaque. With
        // alpha 0.5, a red of 0.8 is cut to 0.5 and stored as 127.5 rounded to 128.
        const float alpha = hasComponent(r.mask, 3) ? clamped(f(r.dest + 3), 1) : 1;
        for (int k = 0; k < 4; ++k) {
            const float value = k == 3 ? alpha : hasComponent(r.mask, k) ? clamped(f(r.dest + k), alpha) : 0;
            const auto word = uint16_t(toInt(value * 255));
            const int place = k == 3 ? 3 : 2 - k;
            if (target.format == ShaderImage::kWords)
                std::memcpy(at + 2 * place, &word, 2);
            else
                at[place] = uint8_t(word);
        }
    }
};

}  // namespace

// Going one column right moves the position by dx and dy, going one row down adds 1 to y alone.
// Positions are multiplied out from the start, so rounding errors do not pile up along a row.
void PixelTwin::renderSpan(const ShaderImage& target, std::span<const ShaderImage> inputs, float x, float y,
                           float dx, float dy, int count, int rows) const {
    for (int row = 0; row < rows; ++row) {
        for (int column = 0; column < count; ++column) {
            Pixel pixel{*this, target, inputs, column, row, x + column * dx, y + row + column * dy, {}, {}};
            // The new cells are 0, which is why a register that nobody has written reads as 0 in
            // each pixel.
            pixel.cells.resize(code.cellCount + 4);
            pixel.run();
        }
    }
}
