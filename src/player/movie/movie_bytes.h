#pragma once

#include <atomic>
#include <cstdint>

#include "memory/guarded_region.h"

// The uncompressed bytes of one movie. They never move, and stay as long as anybody holds them
// (std::shared_ptr): queued code, functions and sounds point into them, and may outlive the movie.
//
// The script thread writes; other threads read what lies below size().
class MovieBytes {
  public:
    static constexpr uint32_t kMaxSize = 1u << 30;

    // Room for `length` bytes, or for the largest movie when that is 0. False when there is no address space.
    bool reserve(uint32_t length);

    const uint8_t* data() const { return reinterpret_cast<const uint8_t*>(region_.base); }
    uint32_t size() const { return size_.load(std::memory_order_acquire); }  // arrived so far
    uint32_t capacity() const { return capacity_; }
    bool contains(const uint8_t* p) const { return p > data() && p < data() + size(); }

    // Writable room for up to `wanted` more bytes, and how much it is; 0 when the movie is full or memory is
    // short.
    uint8_t* room(uint32_t wanted, uint32_t* available);
    void advance(uint32_t count) { size_.store(size() + count, std::memory_order_release); }

  private:
    GuardedRegion region_;
    uint32_t capacity_ = 0;
    std::atomic<uint32_t> size_{0};
};
