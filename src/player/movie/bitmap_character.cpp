#include <algorithm>

#include "player/calls/bitmap.h"
#include "player/movie/character.h"
#include "player/movie/lossless_bitmap.h"
#include "player/movie/tag_reader.h"
#include "player/movie/tags.h"

BitmapCharacter::BitmapCharacter(MovieThread* movie, uint16_t id, uint16_t tagCode)
    : Character(movie, id, kKind, tagCode) {}

BitmapCharacter::~BitmapCharacter() = default;

static bool isLossless(uint16_t tagCode) {
    return tagCode == kTagLosslessBitmap1 || tagCode == kTagLosslessBitmap2;
}

const BitmapSurface& BitmapCharacter::surface() {
    if (!surface_) {
        surface_ = std::make_unique<BitmapSurface>();
        decode(surface_.get());
    }
    return *surface_;
}

BitmapCharacter::ImageData BitmapCharacter::imageData() const {
    TagReader reader(data, 0, dataLength);
    const bool hasAlpha = tagCode == kTagImageBitmapAlpha || tagCode == kTagImageBitmapDeblock;
    const uint32_t fileLength = hasAlpha ? reader.readU32() : dataLength;
    const uint16_t deblocking = tagCode == kTagImageBitmapDeblock ? reader.readU16() : 0;
    const std::span<const uint8_t> rest(reader.here(), reader.remaining());
    const auto file = rest.first(std::min<size_t>(fileLength, rest.size()));
    return {file, rest.subspan(file.size()), deblocking};
}

void BitmapCharacter::decode(BitmapSurface* out) const {
    if (isLossless(tagCode)) {
        decodeLosslessBitmap(data, dataLength, tagCode == kTagLosslessBitmap2, out);
    } else {
        bitmap_calls::decodeImage(*this, out);
    }
}

void BitmapCharacter::size(int32_t* width, int32_t* height) const {
    *width = *height = 0;
    if (isLossless(tagCode)) {
        TagReader reader(data, 0, dataLength);
        reader.readU8();
        *width = reader.readU16();
        *height = reader.readU16();
    } else {
        bitmap_calls::imageSize(imageData().file, width, height);
    }
}

PlacedBitmapCharacter* BitmapCharacter::image() {
    if (!image_) {
        int32_t width, height;
        size(&width, &height);
        image_ = std::make_unique<PlacedBitmapCharacter>(movie, id);
        image_->bitmap = this;
        image_->shapeBounds = image_->edgeBounds = {0, width * kTwipsPerPixel, 0, height * kTwipsPerPixel};
    }
    return image_.get();
}
