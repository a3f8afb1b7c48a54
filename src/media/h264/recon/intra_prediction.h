/*
 * Predicts blocks of N x N samples and whole planes from samples already decoded around them. For
 * blocks, `H264Edges` loads the surroundings into one array, smooths them if the block is 8x8, and
 * computes a sample from its mode and place; `h264PredictBlock` writes the result, and
 * `kH264BlockPredictors` picks its instance by mode number. Plane prediction reads the picture
 * directly and takes no availability, so its caller must have checked left, top and corner.
 */
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <utility>

#include "media/h264/kernels/residual.h"

// Intra prediction from the samples around a block. Strides count samples. Edges that are not available are
// never read: they hold the middle value, so that a damaged stream which asks for them gets defined samples.

enum H264IntraMode : int {
    // The numbers are the standard's and index `kH264BlockPredictors`, so their order must stay.
    kIntraVertical,
    kIntraHorizontal,
    kIntraDc,
    kIntraDownLeft,
    kIntraDownRight,
    kIntraVerticalRight,
    kIntraHorizontalDown,
    kIntraVerticalLeft,
    kIntraHorizontalUp,
};

struct H264Available {
    bool left, top, topRight, topLeft;
};

// The samples around an N x N block: left from bottom to top, the corner, then above and above right.
template <int N>
struct H264Edges {
    // One array, so that diagonal modes can walk round the corner by index alone. For N = 4,
    // entries 0 to 3 are left(3) to left(0), 4 is the corner and 5 to 12 are top(0) to top(7).
    int line[3 * N + 1];
    H264Available available;

    int& left(int y) { return line[N - 1 - y]; }
    int& corner() { return line[N]; }
    int& top(int x) { return line[N + 1 + x]; }

    template <class Sample>
    void load(const Sample* block, ptrdiff_t stride, H264Available around, int middle) {
        available = around;
        for (int y = 0; y < N; y++) left(y) = around.left ? block[y * stride - 1] : middle;
        corner() = around.topLeft ? block[-stride - 1] : middle;
        for (int x = 0; x < N; x++) top(x) = around.top ? block[x - stride] : middle;
        // Needs top(N - 1) in place: it is repeated where above right is missing.
        for (int x = N; x < 2 * N; x++)
            top(x) = around.topRight && around.top ? block[x - stride] : top(N - 1);
    }

    // The low-pass filter that 8x8 prediction runs over its edges first.
    void smooth() {
        // A copy, because filtering in place would feed smoothed samples to the next step.
        int source[3 * N + 1];
        for (int i = 0; i <= 3 * N; i++) source[i] = line[i];
        auto filter = [&](int i, int before, int behind) {
            line[i] = (source[before] + 2 * source[i] + source[behind] + 2) >> 2;
        };
        for (int i = 1; i < 3 * N; i++) filter(i, i - 1, i + 1);
        filter(0, 0, 1);
        filter(3 * N, 3 * N - 1, 3 * N);
        // Without a corner, left(0) and top(0) are filtered again with themselves in its place.
        // With a corner but one side missing, the corner stands in for that side.
        if (!available.topLeft) {
            filter(N - 1, N - 2, N - 1);
            filter(N + 1, N + 1, N + 2);
        } else if (!available.left || !available.top) {
            filter(N, available.left ? N - 1 : N, available.top ? N + 1 : N);
        }
    }

    int pair(int i) const { return (line[i] + line[i + 1] + 1) >> 1; }                      // of i and i + 1
    int triple(int i) const { return (line[i - 1] + 2 * line[i] + line[i + 1] + 2) >> 2; }  // around i

    int dc(int middle) {
        int sum = 0;
        if (available.left) {
            for (int y = 0; y < N; y++) sum += left(y);
        }
        if (available.top) {
            for (int x = 0; x < N; x++) sum += top(x);
        }
        int count = N * (available.left + available.top);
        return count ? (sum + count / 2) / count : middle;
    }

    int predict(int mode, int x, int y) {
        switch (mode) {
            case kIntraVertical:
                return top(x);
            case kIntraHorizontal:
                return left(y);
            case kIntraDownLeft:
                // The last sample would need the entry after top(2N - 1), past the array's end, so
                // that one counts three times.
                if (x + y == 2 * N - 2) return (top(2 * N - 2) + 3 * top(2 * N - 1) + 2) >> 2;
                return triple(N + 2 + x + y);
            case kIntraDownRight:
                return triple(N + x - y);
            case kIntraVerticalRight: {
                int z = 2 * x - y;
                // Far enough below the diagonal the direction meets the left edge: for N = 4, (0,
                // 3) has z = -3 and takes triple(2), around left(1).
                if (z < -1) return triple(N + 1 - y + 2 * x);
                return z & 1 ? triple(N + x - (y >> 1)) : pair(N + x - (y >> 1));
            }
            case kIntraHorizontalDown: {
                int z = 2 * y - x;
                if (z < -1) return triple(N - 1 + x - 2 * y);
                return z & 1 ? triple(N - y + (x >> 1)) : pair(N - 1 - y + (x >> 1));
            }
            case kIntraVerticalLeft: {
                int i = N + 1 + x + (y >> 1);
                return y & 1 ? triple(i + 1) : pair(i);
            }
            case kIntraHorizontalUp: {
                int z = x + 2 * y, i = N - 1 - (y + (x >> 1));
                // The direction leaves the left edge at its lower end; from there on left(N - 1)
                // is repeated.
                if (z > 2 * N - 3) return left(N - 1);
                if (z == 2 * N - 3) return (left(N - 2) + 3 * left(N - 1) + 2) >> 2;
                return z & 1 ? triple(i - 1) : pair(i - 1);
            }
        }
        return 0;
    }
};

// With the mode known and all loops unrolled, only the edges and means that it needs are left.
template <int N, class Sample, int kMode>
[[gnu::flatten]] void h264PredictBlock(Sample* block, ptrdiff_t stride, H264Available available, int middle) {
    H264Edges<N> edges;
    edges.load(block, stride, available, middle);
    if (N == 8) edges.smooth();
    // DC is one mean for the block, so it is taken once here and `predict` has no case for it.
    int dc = kMode == kIntraDc ? edges.dc(middle) : 0;
#pragma GCC unroll 8
    for (int y = 0; y < N; y++) {
        Sample row[N];
#pragma GCC unroll 8
        for (int x = 0; x < N; x++) row[x] = Sample(kMode == kIntraDc ? dc : edges.predict(kMode, x, y));
        memcpy(block + y * stride, row, sizeof row);
    }
}

template <int N, class Sample>
constexpr auto kH264BlockPredictors = []<int... kModes>(std::integer_sequence<int, kModes...>) {
    return std::array{h264PredictBlock<N, Sample, kModes>...};
}
(std::make_integer_sequence<int, kIntraHorizontalUp + 1>());

// Plane prediction of a whole macroblock plane, 16 or 8 wide.
template <class Sample>
void h264PredictPlane(Sample* block, ptrdiff_t stride, int width, int height, int most) {
    auto top = [&](int x) { return int(block[x - stride]); };
    auto left = [&](int y) { return int(block[y * stride - 1]); };
    int horizontal = 0, vertical = 0;
    // At i = width / 2 the second index is -1, the corner sample.
    for (int i = 1; i <= width / 2; i++) horizontal += i * (top(width / 2 - 1 + i) - top(width / 2 - 1 - i));
    for (int i = 1; i <= height / 2; i++)
        vertical += i * (left(height / 2 - 1 + i) - left(height / 2 - 1 - i));
    // Slopes in 32nds: an edge rising by 1 at each sample sums to 408 over 16 samples and 60 over
    // 8, and both give 32.
    auto slope = [](int sum, int size) { return size == 16 ? (5 * sum + 32) >> 6 : (34 * sum + 32) >> 6; };
    int b = slope(horizontal, width), c = slope(vertical, height);
    int a = 16 * (left(height - 1) + top(width - 1));
    for (int y = 0; y < height; y++) {
        int value = a + 16 - b * (width / 2 - 1) + c * (y - height / 2 + 1);
        for (int x = 0; x < width; x++, value += b)
            block[y * stride + x] = h264Clip<Sample>(value >> 5, most);
    }
}
