/*
 * Picks a decoder by the first bytes of a file, reads its header, and then either reports the size
 * or decodes the pixels. Only the JPEG path uses the extras: tables go to the decoder, and a
 * separate alpha plane is merged in after the colours are decoded.
 */
#include "bitmap/codecs/codecs.h"

#include <zlib.h>

#include <algorithm>
#include <memory>
#include <string_view>

#include "bitmap/codecs/gif_decoder.h"
#include "bitmap/codecs/jpeg_decoder.h"
#include "bitmap/codecs/png_decoder.h"
#include "bitmap/data/pixel.h"
#include "raster/bitmap_surface.h"

namespace {

// Alphas that cannot be read to the last leave the picture opaque.
void addAlpha(ImageBytes packed, BitmapSurface* picture) {
    const size_t count = size_t(picture->width) * picture->height;
    // Without the memory for it the picture just stays opaque, like one with bad alphas.
    const std::unique_ptr<uint8_t[]> alphas(new (std::nothrow) uint8_t[count]);
    uLongf unpacked = count;
    if (!alphas) return;
    uncompress(alphas.get(), &unpacked, packed.data(), packed.size());
    // `uncompress` sets `unpacked` to the bytes it wrote, so this count decides and not its return
    // value: a short stream is dropped, while one with bytes to spare still fills the plane.
    if (unpacked != count) return;
    auto* pixels = reinterpret_cast<uint32_t*>(picture->pixels);
    for (size_t i = 0; i < count; ++i) {
        const uint32_t a = alphas[i], c = pixels[i];
        // A premultiplied colour must not exceed its alpha, but lossy JPEG colours can: with alpha
        // 100, a red of 103 becomes 100.
        pixels[i] = makePixel(a, std::min(redOf(c), a), std::min(greenOf(c), a), std::min(blueOf(c), a));
    }
    picture->hasAlpha = true;
}

bool decodeByKind(ImageBytes file, BitmapSurface* out, const JpegExtras& extras) {
    if (imageKind(file) == ImageKind::kPng) {
        PngDecoder png(file);
        return png.readHeader() && png.decode(out);
    }
    if (imageKind(file) == ImageKind::kGif) {
        GifDecoder gif(file);
        return gif.readHeader() && gif.decodeFirstImage(out);
    }
    JpegDecoder jpeg(file, extras.tables);
    if (!jpeg.readHeader() || !jpeg.decode(out, extras.deblocking)) return false;
    if (!extras.alpha.empty()) addAlpha(extras.alpha, out);
    return true;
}

template <class Decoder>
ImageSize sizeInHeader(ImageBytes file) {
    Decoder decoder(file);
    return decoder.readHeader() ? decoder.size() : ImageSize();
}

}  // namespace

ImageKind imageKind(ImageBytes file) {
    const std::string_view text(reinterpret_cast<const char*>(file.data()), file.size());
    // A file shorter than a signature matches none, so even an empty one goes to the JPEG decoder.
    if (text.starts_with("\x89PNG\r\n\x1A\n")) return ImageKind::kPng;
    return text.starts_with("GIF87a") || text.starts_with("GIF89a") ? ImageKind::kGif : ImageKind::kJpeg;
}

ImageSize imageSize(ImageBytes file) {
    if (imageKind(file) == ImageKind::kPng) return sizeInHeader<PngDecoder>(file);
    if (imageKind(file) == ImageKind::kGif) return sizeInHeader<GifDecoder>(file);
    return sizeInHeader<JpegDecoder>(file);
}

bool decodeImage(ImageBytes file, BitmapSurface* out, const JpegExtras& extras) {
    // A decoder may fail with pixels already in `out`, so they are released here.
    if (decodeByKind(file, out, extras)) return true;
    out->release();
    return false;
}
