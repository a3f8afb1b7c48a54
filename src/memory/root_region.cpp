/*
 * Keeps registered ranges in a doubly linked list that starts at the collector's `roots_`.
 * `operator new` leaves the bounds of its block in `pending()`, where the short constructor picks
 * them up, because a base class cannot tell how large the whole object is. The long constructor
 * takes its bounds from the caller. `pending()` has no lock, and the list is changed on the script
 * thread only.
 */
#include "memory/root_region.h"

#include <algorithm>
#include <cassert>
#include <cstring>
#include <new>
#include <vector>

#include "memory/gc.h"
#include "memory/script_thread.h"

namespace {

// Objects whose memory operator new has handed out and whose constructor has not come yet: usually one, more
// when a constructor's arguments make further objects.
struct Extent {
    const char *first, *last;
};
// Never destroyed, so roots that go at program exit can still use it.
std::vector<Extent>& pending() {
    static std::vector<Extent>& extents = *new std::vector<Extent>;
    return extents;
}

auto extentAround(const void* p) {
    return std::find_if(pending().begin(), pending().end(),
                        [p](const Extent& e) { return p >= e.first && p < e.last; });
}

}  // namespace

void* GCRootRegion::operator new(size_t size) {
    size = (size + 7) & ~size_t{7};  // whole words for the scan
    auto* memory = static_cast<char*>(::operator new(size));
    std::memset(memory, 0, size);
    // Bounds left from an earlier block at this place would be found first and give the wrong
    // range.
    std::erase_if(pending(), [=](const Extent& e) { return e.first < memory + size && e.last > memory; });
    pending().push_back({memory, memory + size});
    return memory;
}

void GCRootRegion::operator delete(void* p) {
    // Bounds remain when the short constructor never ran, as after an exception in its arguments.
    if (auto extent = extentAround(p); extent != pending().end()) pending().erase(extent);
    ::operator delete(p);
}

GCRootRegion::GCRootRegion(GC* gc) {
    // `this` may lie inside the block, not at its start, when another base comes first.
    if (auto extent = extentAround(this); extent != pending().end()) {
        first_ = extent->first;
        last_ = extent->last;
        pending().erase(extent);
    } else {
        first_ = reinterpret_cast<const char*>(this);
        last_ = first_ + sizeof *this;
    }
    enlist(gc);
}

GCRootRegion::GCRootRegion(GC* gc, const void* start, size_t length) {
    setRange(start, static_cast<const char*>(start) + length);
    enlist(gc);
}

GCRootRegion::~GCRootRegion() {
    clear();
}

void GCRootRegion::enlist(GC* gc) {
    assert(script_thread::isCurrent());
    owner_ = gc;
    next_ = gc->roots_;
    if (next_) next_->previous_ = this;
    gc->roots_ = this;
}

void GCRootRegion::setRange(const void* start, const void* end) {
    first_ = static_cast<const char*>(start);
    last_ = static_cast<const char*>(end);
}

void GCRootRegion::clear() {
    assert(script_thread::isCurrent());
    // The destructor comes here again after an early call.
    if (!owner_) return;
    (previous_ ? previous_->next_ : owner_->roots_) = next_;
    if (next_) next_->previous_ = previous_;
    previous_ = next_ = nullptr;
    owner_ = nullptr;
}
