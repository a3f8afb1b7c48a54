/*
 * Reserves address space for a movie once; room() then commits memory as data comes, and the
 * caller fills it before calling advance().
 */
#include "player/movie/movie_bytes.h"

#include <algorithm>

MovieBytes::~MovieBytes() {
    // Otherwise somebody still holds the region through holdCode(): its code must stay, only the
    // content goes.
    if (region_.use_count() == 1) return;
    for (const Range& range : content_) region_->discard(range.start, range.end);
}

void MovieBytes::addContent(uint32_t start, uint32_t end) {
    // Only the last range is compared: 100 to 200, then 200 to 260, become 100 to 260.
    if (!content_.empty() && content_.back().end == start) {
        content_.back().end = end;
    } else {
        content_.push_back({start, end});
    }
}

bool MovieBytes::reserve(uint32_t length) {
    uint32_t capacity = length ? std::min(length, kMaxSize) : kMaxSize;
    if (!region_->allocate(capacity)) return false;
    constexpr uint32_t kLarge = 8 << 20;
    // Not for a length of 0, though that reserves the most.
    if (length >= kLarge) region_->useLargePages();
    capacity_ = capacity;
    return true;
}

uint8_t* MovieBytes::room(uint32_t wanted, uint32_t* available) {
    constexpr size_t kStep = 16 << 20;
    char* start = region_->base + size();
    char* end = start + std::min(wanted, capacity_ - size());
    while (region_->committedEnd < end) {
        const char* before = region_->committedEnd;
        if (region_->commit(kStep) == before) {  // out of memory
            // What was already committed is still handed out, perhaps 0 bytes.
            end = std::max(region_->committedEnd, start);
            break;
        }
    }
    *available = static_cast<uint32_t>(end - start);
    return reinterpret_cast<uint8_t*>(start);
}
