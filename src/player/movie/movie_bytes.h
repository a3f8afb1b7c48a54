#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "memory/guarded_region.h"

// The uncompressed bytes of one movie. They never move, and stay as long as anybody holds them
// (std::shared_ptr): queued code and sounds point into them, and may outlive the movie. Functions do so for
// much longer, and hold only its code.
//
// The script thread writes; other threads read what lies below size().
class MovieBytes {
  public:
    static constexpr uint32_t kMaxSize = 1u << 30;

    MovieBytes() = default;
    ~MovieBytes();
    MovieBytes(const MovieBytes&) = delete;
    MovieBytes& operator=(const MovieBytes&) = delete;

    // Room for `length` bytes, or for the largest movie when that is 0. False when there is no address space.
    bool reserve(uint32_t length);

    const uint8_t* data() const { return reinterpret_cast<const uint8_t*>(region_->base); }
    uint32_t size() const { return size_.load(std::memory_order_acquire); }  // arrived so far
    uint32_t capacity() const { return capacity_; }
    bool contains(const uint8_t* p) const { return p > data() && p < data() + size(); }

    // Writable room for up to `wanted` more bytes, and how much it is; 0 when the movie is full or memory is
    // short.
    uint8_t* room(uint32_t wanted, uint32_t* available);
    void advance(uint32_t count) { size_.store(size() + count, std::memory_order_release); }

    std::shared_ptr<const void> holdCode() const { return region_; }
    void addContent(uint32_t start, uint32_t end);  // a range without code

  private:
    struct Range {
        uint32_t start, end;
    };

    std::shared_ptr<GuardedRegion> region_ = std::make_shared<GuardedRegion>();
    std::vector<Range> content_;
    uint32_t capacity_ = 0;
    std::atomic<uint32_t> size_{0};
};
