/*
 * Turns a movie's bitmap tags into pixels when somebody asks, and gives them up again when memory
 * is short. Each character with a surface_ has exactly one entry in `decoded`, which all players
 * share; surface() moves it to the end and dropSurface() searches from the front. Use counts of
 * the shared pointers tell whether anyone else still holds the pixels.
 */
#include <algorithm>
#include <cassert>
#include <list>
#include <utility>

#include "memory/plain_account.h"
#include "memory/script_thread.h"
#include "player/calls/bitmap.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/lossless_bitmap.h"
#include "player/movie/movie.h"
#include "player/movie/tag_reader.h"
#include "player/movie/tags.h"

// By when they were last asked for their pixels. A list: where one more finds no memory, another one goes.
static std::list<BitmapCharacter*> decoded;

BitmapCharacter::BitmapCharacter(Movie* movie, uint16_t id, uint16_t tagCode)
    : Character(movie, id, kKind, tagCode) {}

BitmapCharacter::~BitmapCharacter() {
    // An entry left behind would point to a destroyed character.
    if (surface_) forgetSurface();
}

static bool isLossless(uint16_t tagCode) {
    return tagCode == kTagLosslessBitmap1 || tagCode == kTagLosslessBitmap2;
}

std::shared_ptr<BitmapSurface> BitmapCharacter::surface() {
    assert(script_thread::isCurrent());
    if (surface_) {
        // Moves the existing entry without allocating. It must be there, since surface_ is set.
        decoded.splice(decoded.end(), decoded, std::ranges::find(decoded, this));
        return surface_;
    }
    int32_t width, height;
    size(&width, &height);
    // Four bytes a pixel, asked for before decoding. The wide type matters: 65535 by 65535 comes
    // to 17179344900 bytes.
    PlainAccount::makeRoomFor(int64_t{width} * height * 4);
    auto pixels = std::make_shared<BitmapSurface>();
    decode(pixels.get());
    // A failed decode is entered and kept, too, so it isn't repeated at each call and isDamaged()
    // can tell.
    decoded.push_back(this);
    return surface_ = std::move(pixels);
}

std::shared_ptr<BitmapSurface> BitmapCharacter::surfaceToCopy() {
    std::shared_ptr<BitmapSurface> pixels = surface();
    const bool isHeld = pixels.use_count() > 2;  // beside these two
    // With no other holder the caller becomes the sole owner of the pixels, and the next surface()
    // decodes afresh. A surface without pixels stays, as the mark of the failure.
    if (pixels->pixels && !isHeld) forgetSurface();
    return pixels;
}

void BitmapCharacter::forgetSurface() {
    std::erase(decoded, this);
    surface_.reset();
}

bool BitmapCharacter::dropSurface(const GC* gc) {
    const auto found = std::ranges::find_if(decoded, [gc](const BitmapCharacter* character) {
        const std::shared_ptr<BitmapSurface>& surface = character->surface_;
        // A count of 1 means that only the character holds it; dropping any other would free
        // nothing. Nor would one without pixels.
        return surface.use_count() == 1 && surface->pixels && (!gc || character->movie->player->gc == gc);
    });
    if (found == decoded.end()) return false;
    (*found)->forgetSurface();
    return true;
}

BitmapCharacter::ImageData BitmapCharacter::imageData() const {
    TagReader reader(data, 0, dataLength);
    const bool hasAlpha = tagCode == kTagImageBitmapAlpha || tagCode == kTagImageBitmapDeblock;
    // The two tags with alpha begin with the file's length, and the deblocking tag has its 16-bit
    // value next, so the reads must keep this order. What follows the file is the alpha data; for
    // other tags the file is everything.
    const uint32_t fileLength = hasAlpha ? reader.readU32() : dataLength;
    const uint16_t deblocking = tagCode == kTagImageBitmapDeblock ? reader.readU16() : 0;
    const std::span<const uint8_t> rest(reader.here(), reader.remaining());
    // A length beyond the tag's end is cut: 5000 with 1200 bytes left gives a file of 1200 and no
    // alpha.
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
        // Passes over the byte before width and height. The pixels aren't unpacked for this.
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
        // Made once and owned by this character, so the pointer is good as long as the character
        // lives. It shares the id and has no `data` of its own.
        image_ = std::make_unique<PlacedBitmapCharacter>(movie, id);
        image_->bitmap = this;
        image_->shapeBounds = image_->edgeBounds = {0, width * kTwipsPerPixel, 0, height * kTwipsPerPixel};
    }
    return image_.get();
}
