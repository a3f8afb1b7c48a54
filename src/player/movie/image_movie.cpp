/*
 * Shows a picture file by wrapping it in a movie of one frame, so that it takes the same path as
 * any other movie. feedImageMovie() writes what goes before and after the file and streams the
 * three parts in order. canShowPicture() then finds the bitmap under the same id, so it has to run
 * after that.
 */
#include "player/movie/image_movie.h"

#include <utility>

#include "memory/gc.h"
#include "memory/plain_account.h"
#include "player/calls/bitmap.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/damage.h"
#include "player/movie/movie.h"
#include "player/movie/movie_writer.h"
#include "player/movie/tags.h"

static constexpr uint16_t kPictureId = 1;

void feedImageMovie(Movie& movie, const std::vector<uint8_t>& file) {
    constexpr uint32_t kFlags = 0x1006;  // image, matrix, character
    const auto fileSize = static_cast<uint32_t>(file.size());
    int32_t width = 0, height = 0;
    bitmap_calls::imageSize(file, &width, &height);

    MovieWriter head, tail;
    head.bytes = {'V', 'M', 'Z', static_cast<uint8_t>(movie.player->movieVersion())};
    // Room for the length of the whole movie, which is filled in below once all parts are written.
    head.put(0, 4);
    head.rect(width * kTwipsPerPixel, height * kTwipsPerPixel);
    head.put(12 << 8, 2);
    head.put(1, 2);
    const bool deblocks = movie.deblocking && movie.contentKind == Movie::kJpeg;
    // Before the file come 2 bytes of id, and with deblocking 4 + 2 more, which makes 8.
    head.tag(deblocks ? kTagImageBitmapDeblock : kTagImageBitmap, (deblocks ? 8 : 2) + fileSize);
    head.put(kPictureId, 2);
    if (deblocks) {
        head.put(fileSize, 4);  // no alpha plane follows
        head.put(movie.deblocking, 2);
    }

    // The body has 2 + 2 + 2 + 1 = 7 bytes.
    tail.tag(kTagPlace3, 7);
    tail.put(kFlags, 2);
    tail.put(1, 2);  // depth
    tail.put(kPictureId, 2);
    tail.put(0, 1);  // the identity
    tail.put(kTagShowFrame << 6, 2);
    tail.put(kTagEnd, 2);

    const size_t size = head.bytes.size() + fileSize + tail.bytes.size();
    // The lowest byte goes first: a size of 0x12345 becomes 45 23 01 00.
    for (int i = 0; i < 4; ++i) head.bytes[4 + i] = static_cast<uint8_t>(size >> 8 * i);
    // std::as_const gives the three pointers one type, which the braced list needs.
    for (const std::vector<uint8_t>* part : {&std::as_const(head.bytes), &file, &std::as_const(tail.bytes)}) {
        movie.streamData(part->data(), static_cast<uint32_t>(part->size()));
    }
}

bool canShowPicture(Movie& movie) {
    auto* const picture = movie.dictionary.findAs<BitmapCharacter>(kPictureId);
    int32_t width = 0, height = 0;
    if (picture) picture->size(&width, &height);
    const int copies = movie.usesOrk2() ? 2 : 1;  // its Bitmap takes the pixels over
    const auto hasRoom = [=] { return PlainAccount::makeRoomFor(int64_t{width} * height * 4 * copies); };
    // A collection is costly, so it is run only when room is lacking, and then the question is
    // asked again.
    if (!hasRoom()) movie.player->gc->collect();
    if (!hasRoom()) {
        reportNoRoom(movie);
    } else if (!picture || !picture->surface()->pixels) {
        reportDamage(movie, "its pixels");
    } else {
        return true;
    }
    return false;
}
