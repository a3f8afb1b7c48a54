// Prints milliseconds of processor time on one thread, the best of nine runs.
//
//     pixels_bench            operations on 1000 by 1000 pixels with alpha, some beside pixman's
//     pixels_bench FILE...    decoding of these pictures; a JPEG also with deblocking
#include <pixman.h>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <fstream>
#include <functional>
#include <string>
#include <vector>

#include "bench/measure.h"
#include "bitmap/codecs/codecs.h"
#include "bitmap/data/pixel_noise.h"
#include "bitmap/data/pixel_ops.h"
#include "bitmap/data/pixel_search.h"
#include "raster/bitmap_surface.h"

namespace {

double now() {
    timespec t;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &t);
    return t.tv_sec * 1e3 + t.tv_nsec / 1e6;
}

// The least of the runs is the one that was disturbed least. The body runs nine times on the same
// data, so one that changes its picture starts from its own last result.
double milliseconds(const std::function<void()>& body) {
    double best = 1e9;
    for (int i = 0; i < 9; ++i) {
        const double start = now();
        body();
        best = std::min(best, now() - start);
    }
    return best;
}

// For operations without a peer: the time alone, in the same column as the first figure of
// printRatio().
void measure(const std::string& name, const std::function<void()>& body) {
    std::printf("%-46s %10.2f\n", name.c_str(), milliseconds(body));
}

// Lets pixman work on the memory of one of our pictures. Nothing is copied, so the picture must
// outlive this object, whose end releases only pixman's description and not the pixels.
class PixmanImage {
  public:
    explicit PixmanImage(RasterTarget& picture)
        : image_(pixman_image_create_bits(PIXMAN_a8r8g8b8, picture.width(), picture.height(),
                                          reinterpret_cast<uint32_t*>(picture.pixels()),
                                          picture.rowBytes())) {}
    ~PixmanImage() { pixman_image_unref(image_); }
    // Covers the whole of this image from the top left corner, so the source should be at least as
    // large.
    void draw(pixman_op_t how, const PixmanImage& source) {
        pixman_image_composite32(how, source.image_, nullptr, image_, 0, 0, 0, 0, 0, 0,
                                 pixman_image_get_width(image_), pixman_image_get_height(image_));
    }

  private:
    pixman_image_t* const image_;
};

void measureOperations() {
    const auto source = makeSurface(1000, 1000, kPixels32Alpha),
               target = makeSurface(1000, 1000, kPixels32Alpha);
    const Rect all = boundsOf(*source);
    // Prepared once, so that copyChannel, merge, paletteMap and threshold are timed without it.
    const Transfer transfer(*source, *target, all, {});
    PerlinSettings clouds;
    clouds.baseX = clouds.baseY = 100;
    clouds.octaves.resize(4);
    ColorTransform tint{.redMultiplier = 200, .blueOffset = 10}, fade{.alphaMultiplier = 250};
    // The flags come from the values, so they are brought up to date after the fields are set and
    // before the first use.
    tint.updateFlags();
    fade.updateFlags();
    uint32_t color = 0;

    // These two come first because they also fill the target and the source: the operations after
    // them then meet varied pixels and not an empty picture.
    measure("perlinNoise, 4 octaves", [&] { perlinNoise(*target, clouds); });
    measure("noise, 4 channels", [&] { noise(*source, {1, 15}, 0, 255); });
    // Both sides work on the very same pixels, so neither gains from an easier picture.
    const PixmanImage theirSource(*source);
    PixmanImage theirTarget(*target);
    auto compare = [&](const char* name, pixman_op_t how, const std::function<void()>& body) {
        printRatio(name, milliseconds(body), milliseconds([&] { theirTarget.draw(how, theirSource); }), 1.2);
    };
    compare("copyPixels, pixman", PIXMAN_OP_SRC, [&] { copyPixels(*source, *target, all, {}); });
    measure("copyPixels, through alpha",
            [&] { copyPixels(*source, *target, all, {}, {.alpha = source.get()}); });
    compare("copyPixels over what is there, pixman", PIXMAN_OP_OVER,
            [&] { copyPixels(*source, *target, all, {}, {.copyAlpha = false}); });
    // Changes the target in place, so each run starts from the colours that the last one left.
    measure("colorTransform", [&] { colorTransform(*target, all, tint); });
    measure("colorTransform, alpha alone", [&] { colorTransform(*target, all, fade); });
    measure("copyChannel", [&] { copyChannel(transfer, kRedChannel, kAlphaChannel); });
    measure("merge", [&] { merge(transfer, {50, 100, 150, 200}); });
    measure("paletteMap", [&] { paletteMap(transfer, {}); });
    measure("threshold", [&] { threshold(transfer, {ThresholdTest::kLess, 0x80000000}); });
    // Also leaves the target in a single colour, which makes the whole picture one area for
    // floodFill.
    measure("fillRect", [&] { target->fillRect(all, color); });
    // Each run needs a new colour, because the area already has that of the run before and filling
    // it again would not be the same work.
    measure("floodFill", [&] { floodFill(*target, {500, 500}, ++color); });
    measure("getColorBoundsRect", [&] { getColorBoundsRect(*target, ~0u, 0, true); });
}

// The file is read into memory beforehand, so the disk is not measured. Each run decodes into a
// new surface, whose allocation does count.
void measureDecoding(const std::string& path) {
    std::ifstream in(path, std::ios::binary);
    const std::vector<uint8_t> file(std::istreambuf_iterator<char>(in), {});
    auto decode = [&](uint32_t deblocking) {
        BitmapSurface picture;
        if (!decodeImage(file, &picture, {.deblocking = deblocking})) std::puts("not decoded");
    };
    measure(path, [&] { decode(0); });
    // The kind is told from the contents, not from the name of the file.
    if (imageKind(file) == ImageKind::kJpeg) measure(path + ", deblocked", [&] { decode(256); });
}

}  // namespace

int main(int argc, char** argv) {
    if (argc == 1) measureOperations();
    for (int i = 1; i < argc; ++i) measureDecoding(argv[i]);
}
