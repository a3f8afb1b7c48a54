// Milliseconds that filters take for a picture of 1000 by 1000 pixels, best of several runs: on one thread,
// and with workers.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <thread>

#include "bitmap/data/bitmap_data.h"
#include "bitmap/data/pixel.h"
#include "bitmap/data/pixel_ops.h"
#include "bitmap/filters/blur_filter.h"
#include "bitmap/filters/color_matrix_filter.h"
#include "bitmap/filters/convolution_filter.h"
#include "bitmap/filters/displacement_map_filter.h"
#include "bitmap/filters/shadow_filters.h"
#include "foundation/player_globals.h"
#include "foundation/worker_pool.h"
#include "memory/script_thread.h"
#include "player/core/player.h"

namespace {

constexpr int kSide = 1000;

// Waves of colour; the transparent one has opaque, empty and translucent parts.
std::unique_ptr<RasterTarget> makePicture(PixelFormat format) {
    auto picture = makeSurface(kSide, kSide, format);
    for (int y = 0; y < kSide; ++y) {
        for (int x = 0; x < kSide; ++x) {
            auto wave = [&](double period, double height) {
                return uint32_t(
                    std::clamp(128 + height * std::sin(x / period) * std::cos(y / period), 0.0, 255.0));
            };
            *pixelAddress(*picture, x, y) =
                storedPixel(*picture, makePixel(wave(31, 300), wave(17, 127), wave(23, 127), wave(7, 127)));
        }
    }
    return picture;
}

void measure(const char* name, const BitmapFilter& filter, const RasterTarget& source) {
    static WorkerPool pool(int(std::thread::hardware_concurrency()), false);
    const auto out = makeSurface(kSide, kSide, source.pixelFormat());
    std::printf("%-34s", name);
    for (WorkerPool* workers : {static_cast<WorkerPool*>(nullptr), &pool}) {
        FilterJob job(source, boundsOf(source), *out, {});
        job.workers = workers;
        double best = INFINITY;
        for (int run = 0; run < 15; ++run) {
            const auto start = std::chrono::steady_clock::now();
            filter.apply(job);
            best = std::min(
                best,
                std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
        }
        std::printf(" %6.2f", best);
    }
    std::puts("");
}

template <class Filter>
Filter blurring(double size, int quality) {
    Filter filter;
    filter.blurX = filter.blurY = size;
    filter.quality = quality;
    return filter;
}

void measureAll() {
    const auto transparent = makePicture(kPixels32Alpha), opaque = makePicture(kPixels32);
    measure("blur 9 x 9, quality 1", blurring<BlurFilter>(9, 1), *transparent);
    measure("blur 9 x 9, quality 3", blurring<BlurFilter>(9, 3), *transparent);
    measure("blur 4 x 4, quality 3", blurring<BlurFilter>(4, 3), *transparent);
    measure("drop shadow 9 x 9, quality 3", blurring<DropShadowFilter>(9, 3), *transparent);
    measure("inner bevel 4 x 4, quality 1", BevelFilter(), *transparent);

    ConvolutionFilter box;
    for (int side : {3, 5}) {
        box.matrixX = box.matrixY = side;
        box.matrix.assign(side * side, 1);
        box.divisor = float(side * side);
        measure(side == 3 ? "convolution 3 x 3, opaque" : "convolution 5 x 5, opaque", box, *opaque);
    }

    ColorMatrixFilter grey;
    for (int i = 0; i < 15; ++i) grey.matrix[i] = i % 5 < 3 ? 0.33f : 0;
    grey.prepare();
    measure("colour matrix, opaque", grey, *opaque);
    measure("colour matrix, with alpha", grey, *transparent);

    PlayerGlobals globals;
    Player player(&globals);
    DisplacementMapFilter waves;
    waves.mapBitmap = std::make_shared<BitmapData>(player, makePicture(kPixels32));
    waves.componentX = 1, waves.componentY = 2;
    waves.scaleX = waves.scaleY = 20;
    waves.mode = kDisplaceClamp;
    measure("displacement, clamped", waves, *transparent);
}

}  // namespace

int main() {
    runOnScriptThread(measureAll);
}
