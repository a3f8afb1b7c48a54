#include "player/movie/image_movie.h"

#include <utility>

#include "player/core/player.h"
#include "player/movie/movie_hooks.h"
#include "player/movie/movie_thread.h"
#include "player/movie/tags.h"

namespace {

class MovieWriter {
  public:
    std::vector<uint8_t> bytes;

    void put(uint32_t value, int size) {
        for (int i = 0; i < size; ++i) bytes.push_back(static_cast<uint8_t>(value >> 8 * i));
    }
    void tag(int code, uint32_t length) {
        put(code << 6 | 63, 2);
        put(length, 4);
    }
    // A rectangle from the origin.
    void rect(uint32_t width, uint32_t height) {
        constexpr int kWidth = 31;
        putBits(kWidth, 5);
        for (uint32_t value : {0u, width, 0u, height}) putBits(value, kWidth);
        if (bitCount_ % 8) putBits(0, 8 - bitCount_ % 8);
    }

  private:
    void putBits(uint32_t value, int count) {
        while (count--) {
            if (bitCount_++ % 8 == 0) bytes.push_back(0);
            bytes.back() |= (value >> count & 1) << (-bitCount_ & 7);
        }
    }
    int bitCount_ = 0;
};

}  // namespace

void feedImageMovie(MovieThread& movie, const std::vector<uint8_t>& file) {
    constexpr uint32_t kFlags = 0x1006;  // image, matrix, character
    const auto fileSize = static_cast<uint32_t>(file.size());
    int32_t width = 0, height = 0;
    if (movieHooks.imageSize) movieHooks.imageSize(file.data(), fileSize, &width, &height);

    MovieWriter head, tail;
    head.bytes = {'V', 'M', 'Z', static_cast<uint8_t>(movie.player->movieVersion())};
    head.put(0, 4);
    head.rect(width * 20, height * 20);
    head.put(12 << 8, 2);
    head.put(1, 2);
    head.tag(kTagImageBitmap, 2 + fileSize);
    head.put(1, 2);

    tail.tag(kTagPlace3, 7);
    tail.put(kFlags, 2);
    tail.put(1, 2);  // depth
    tail.put(1, 2);  // id
    tail.put(0, 1);  // the identity
    tail.put(kTagShowFrame << 6, 2);
    tail.put(kTagEnd, 2);

    const size_t size = head.bytes.size() + fileSize + tail.bytes.size();
    for (int i = 0; i < 4; ++i) head.bytes[4 + i] = static_cast<uint8_t>(size >> 8 * i);
    for (const std::vector<uint8_t>* part : {&std::as_const(head.bytes), &file, &std::as_const(tail.bytes)}) {
        movie.streamData(part->data(), static_cast<uint32_t>(part->size()));
    }
}
