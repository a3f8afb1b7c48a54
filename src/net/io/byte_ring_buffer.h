#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

// A queue of bytes that grows as needed; taking from its front moves nothing.
class ByteRingBuffer {
  public:
    size_t size() const { return size_; }
    bool append(std::span<const uint8_t> bytes);  // false: no memory, nothing was added
    bool consume(size_t count);                   // false: there are fewer, nothing was taken
    void read(std::span<uint8_t> out);            // takes the first bytes; there must be enough

    // The bytes in their order; the second part is empty unless they wrap around.
    struct Spans {
        std::span<const uint8_t> first, second;
    };
    Spans readableSpans() const;

  private:
    bool reserve(size_t count);

    std::unique_ptr<uint8_t[]> data_;
    size_t capacity_ = 0, start_ = 0, size_ = 0;
};
