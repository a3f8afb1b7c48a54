// Milliseconds that filters take for a picture of 1000 by 1000 pixels, best of several runs: with workers
// beside one thread, and one thread beside one of OpenCV.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <functional>
#include <opencv2/imgproc.hpp>
#include <thread>

#include "bench/measure.h"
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
            // A height of 127 keeps a channel within 1 to 255. The 300 of the first channel,
            // alpha, overshoots at both ends, and the clamping turns the peaks into fully opaque
            // areas and the troughs into empty ones, with slopes between them.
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

// Takes the time on the wall and not that of the processor, because a thread's own processor time
// would leave out what the workers do.
template <class Work>
double milliseconds(Work work) {
    double best = INFINITY;
    for (int run = 0; run < 15; ++run) {
        const auto start = std::chrono::steady_clock::now();
        work();
        best = std::min(
            best,
            std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

// What OpenCV does to the same number of pixels. Without one the filter is only held against itself.
using Peer = std::function<void(const cv::Mat& source, cv::Mat& out)>;

// Times the filter on this thread alone first, and then with workers. The first figure serves
// twice: as the base for the workers, and against OpenCV, which main() holds to one thread as
// well.
void measure(const std::string& name, const BitmapFilter& filter, const RasterTarget& source, double goal = 0,
             const Peer& peer = {}) {
    // Kept from the first call on, so that the starting of threads is paid once and outside the
    // timed part.
    static WorkerPool pool(int(std::thread::hardware_concurrency()), false);
    const auto out = makeSurface(kSide, kSide, source.pixelFormat());
    FilterJob job(source, boundsOf(source), *out, {});
    const double alone = milliseconds([&] { filter.apply(job); });
    // Must come after the measurement alone, since both use the same job.
    job.workers = &pool;
    printRatio(name + "; workers, one thread", milliseconds([&] { filter.apply(job); }), alone);
    if (!peer) return;
    // One flat colour in four channels of a byte, with the side of our picture. The peer's result
    // is not compared with ours, only its time.
    const cv::Mat theirSource(kSide, kSide, CV_8UC4, cv::Scalar(30, 60, 90, 120));
    cv::Mat theirs;
    printRatio(name + "; OpenCV", alone, milliseconds([&] { peer(theirSource, theirs); }), goal);
}

// Only the first pass reads the source. The others work on the output in place, so 3 times means
// one pass and two repetitions.
Peer blurred(int side, int times) {
    return [=](const cv::Mat& source, cv::Mat& out) {
        cv::blur(source, out, {side, side});
        for (int i = 1; i < times; ++i) cv::blur(out, out, {side, side});
    };
}

// The weights add up to 1, for a side of 3 nine times 1/9, which makes the result a mean as in our
// box. The depth of -1 keeps that of the source.
Peer convolved(int side) {
    return [kernel = cv::Mat(side, side, CV_32F, cv::Scalar(1.0 / (side * side)))](
               const cv::Mat& source, cv::Mat& out) { cv::filter2D(source, out, -1, kernel); };
}

// Fits filters that have blurX, blurY and quality; what else they have stays at its default.
template <class Filter>
Filter blurring(double size, int quality) {
    Filter filter;
    filter.blurX = filter.blurY = size;
    filter.quality = quality;
    return filter;
}

void measureAll() {
    const auto transparent = makePicture(kPixels32Alpha), opaque = makePicture(kPixels32);
    measure("blur 9 x 9, quality 1", blurring<BlurFilter>(9, 1), *transparent, 0.6, blurred(9, 1));
    measure("blur 9 x 9, quality 3", blurring<BlurFilter>(9, 3), *transparent, 0.6, blurred(9, 3));
    measure("blur 4 x 4, quality 3", blurring<BlurFilter>(4, 3), *transparent, 0.4, blurred(5, 3));
    measure("drop shadow 9 x 9, quality 3", blurring<DropShadowFilter>(9, 3), *transparent);
    measure("inner bevel 4 x 4, quality 1", BevelFilter(), *transparent);

    ConvolutionFilter box;
    for (int side : {3, 5}) {
        box.matrixX = box.matrixY = side;
        // Ones with a divisor of 9 or 25 give the mean of the square.
        box.matrix.assign(side * side, 1);
        box.divisor = float(side * side);
        // The larger square passes 0 as its goal, so its ratio is printed without being judged.
        measure(side == 3 ? "convolution 3 x 3, opaque" : "convolution 5 x 5, opaque", box, *opaque,
                side == 3 ? 0.4 : 0, convolved(side));
    }
    // The same mean of 25 pixels, now with weights of 0.04 and a divisor of 1, so the filter meets
    // fractions in place of whole numbers. The weights are taken from the divisor, which may
    // therefore be changed only afterwards.
    box.matrix.assign(box.matrix.size(), 1 / box.divisor);
    box.divisor = 1;
    measure("convolution 5 x 5 of fractions, opaque", box, *opaque, 1, convolved(5));

    ColorMatrixFilter grey;
    // Three rows of five numbers: the first three of a row are the shares of the colours, and the
    // last two, for alpha and the constant, are 0. The fourth row keeps its default.
    for (int i = 0; i < 15; ++i) grey.matrix[i] = i % 5 < 3 ? 0.33f : 0;
    grey.prepare();
    const cv::Mat greyMatrix(4, 4, CV_32F, cv::Scalar(0.33));
    measure("colour matrix, opaque", grey, *opaque, 0.5,
            [&](const cv::Mat& source, cv::Mat& out) { cv::transform(source, out, greyMatrix); });
    measure("colour matrix, with alpha", grey, *transparent);
    ColorMatrixFilter steep;
    // The places 0, 6 and 12 are the diagonal and 4, 9 and 14 the constants, so a colour v becomes
    // 20 v - 2500. That is 0 for 125 and already 260 for 138: nearly all results lie far outside a
    // byte and have to be clamped.
    for (int i = 0; i < 3; ++i) steep.matrix[i * 6] = 20, steep.matrix[i * 5 + 4] = -2500;
    steep.prepare();
    measure("colour matrix of large values, with alpha", steep, *transparent);

    // The map is a BitmapData, which takes a player to be made.
    PlayerGlobals globals;
    Player player(&globals);
    DisplacementMapFilter waves;
    waves.mapBitmap = std::make_shared<BitmapData>(player, makePicture(kPixels32));
    waves.componentX = 1, waves.componentY = 2;
    waves.scaleX = waves.scaleY = 20;
    waves.mode = kDisplaceClamp;
    cv::Mat places(kSide, kSide, CV_32FC2);
    // Each pixel is fetched from a fixed distance that is not whole, so OpenCV has to mix
    // neighbouring pixels everywhere.
    for (int y = 0; y < kSide; ++y)
        for (int x = 0; x < kSide; ++x)
            places.at<cv::Vec2f>(y, x) = cv::Vec2f(float(x) + 3.3f, float(y) - 2.7f);
    measure("displacement, clamped", waves, *transparent, 1.5, [&](const cv::Mat& source, cv::Mat& out) {
        cv::remap(source, out, places, cv::noArray(), cv::INTER_LINEAR);
    });
}

}  // namespace

int main() {
    // Without this OpenCV could spread its work over several threads, and the figures for one
    // thread would not be comparable.
    cv::setNumThreads(1);
    runOnScriptThread(measureAll);
}
