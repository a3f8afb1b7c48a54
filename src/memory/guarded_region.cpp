/*
 * Reserves a range without access, opens it from the front and keeps the count of its open bytes
 * in a PlainAccount::Share. That share lives in a page of its own before base, so a region is
 * always mapped and unmapped with this page. commit raises the share and discard lowers it.
 */
#include "memory/guarded_region.h"

#include <sys/mman.h>
#include <cassert>

#include <algorithm>
#include <new>

#include "memory/page_heap.h"
#include "memory/plain_account.h"

namespace {

size_t roundDown(size_t n) {
    // Needs a page size that is a power of two: 10000 becomes 8192.
    return n & ~size_t{PageHeap::instance().pageSize - 1};
}

// In a page of its own before the region.
PlainAccount::Share& shareOf(char* base) {
    return *reinterpret_cast<PlainAccount::Share*>(base - PageHeap::instance().pageSize);
}

char* reserveWithShare(size_t length) {
    PageHeap& heap = PageHeap::instance();
    char* const start = heap.reserveRegion(heap.pageSize + length);
    if (!start) return nullptr;
    if (!heap.commitRegion(start, heap.pageSize)) {
        heap.unmapRegion(start, heap.pageSize + length);
        return nullptr;
    }
    new (start) PlainAccount::Share;
    return start + heap.pageSize;
}

}  // namespace

char* GuardedRegion::allocate(size_t size) {
    release();
    PageHeap& heap = PageHeap::instance();
    // Leaves between one byte and one page behind size: 5000 gives 8192, and 8192 gives 12288.
    size_t length = roundDown(size + heap.pageSize);
    // The sum has wrapped round for a size near the largest size_t.
    if (length < size) return nullptr;
    base = reserveWithShare(length);
    if (base) end = base + length;
    committedEnd = base;
    return base;
}

char* GuardedRegion::commit(size_t n) {
    assert(base && "allocate() comes first");
    n = std::min<size_t>(n, end - committedEnd);
    if (!n || !PageHeap::instance().commitRegion(committedEnd, n)) return committedEnd;
    committedEnd += n;
    shareOf(base).resize(shareOf(base).bytes() + int64_t(n));
    return committedEnd;
}

void GuardedRegion::discard(size_t from, size_t to) {
    // Only pages that lie wholly inside are freed: 100 to 9000 frees just 4096 to 8192.
    const size_t firstPage = roundDown(from + PageHeap::instance().pageSize - 1), behind = roundDown(to);
    if (firstPage >= behind || madvise(base + firstPage, behind - firstPage, MADV_DONTNEED)) return;
    shareOf(base).resize(shareOf(base).bytes() - int64_t(behind - firstPage));
}

void GuardedRegion::useLargePages() {
    if (base) madvise(base, end - base, MADV_HUGEPAGE);
}

void GuardedRegion::release() {
    if (!base) return;
    PlainAccount::Share& share = shareOf(base);
    share.~Share();
    // The share's address is the start of the whole mapping, and its destructor must run while
    // that page is still there.
    PageHeap::instance().unmapRegion(reinterpret_cast<char*>(&share), end - reinterpret_cast<char*>(&share));
    base = end = committedEnd = nullptr;
}
