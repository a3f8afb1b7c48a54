#include "player/movie/character.h"
#include "player/movie/lossless_bitmap.h"
#include "player/movie/movie_hooks.h"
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
        if (isLossless(tagCode)) {
            decodeLosslessBitmap(data, dataLength, tagCode == kTagLosslessBitmap2, surface_.get());
        } else if (movieHooks.decodeImage) {
            movieHooks.decodeImage(*this, surface_.get());
        }
    }
    return *surface_;
}

void BitmapCharacter::size(int32_t* width, int32_t* height) const {
    *width = *height = 0;
    TagReader reader(data, 0, dataLength);
    if (isLossless(tagCode)) {
        reader.readU8();
        *width = reader.readU16();
        *height = reader.readU16();
        return;
    }
    if (tagCode == kTagImageBitmapAlpha || tagCode == kTagImageBitmapDeblock) reader.readU32();
    if (tagCode == kTagImageBitmapDeblock) reader.readU16();
    if (movieHooks.imageSize) movieHooks.imageSize(reader.here(), reader.remaining(), width, height);
}

PlacedBitmapCharacter* BitmapCharacter::image() {
    if (!image_) {
        int32_t width, height;
        size(&width, &height);
        image_ = std::make_unique<PlacedBitmapCharacter>(movie, id);
        image_->bitmap = this;
        image_->shapeBounds = image_->edgeBounds = {0, width * 20, 0, height * 20};
    }
    return image_.get();
}
