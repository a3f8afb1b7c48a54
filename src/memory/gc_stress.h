#pragma once

#include <cstdint>

#include "memory/gc.h"
#include "memory/root_region.h"

// The environment variable ZINDO_GC, a list with commas, makes faults in the use of collected memory show at
// once:
//
//   every=N   a full collection at each N-th allocation, and less often while there is much to scan: pointers
//             kept in plain memory, statics, containers
//   small     marking is always on and goes on in the smallest steps: missing barriers
//   verify    after marking, marks again from the roots and reports what only now is reached:
//             missing barriers
//   reap=N    reaps after each N-th release (16) or some births, and reports reachable blocks that
//             still name what died: uncounted references
//   poison    freed blocks are filled with 0xDD, closed to the address sanitizer and reused late:
//             use after free
//
// A report ends the program unless a test has set `report`.
struct GCStress {
    explicit GCStress(const char* modes);

    void beforeAllocation(GC* gc);
    void unreferenced(bool born);  // an object that has just been made or released

    // Right after marking, from the function that ended it: `stack` is that function's frame.
    void verifyMarks(GC* gc, const void* stack);
    // `dead` objects have been finalized and are about to be freed.
    void findReferences(GC* gc, const uint32_t* dead, uint32_t count);

    // For whoever follows pointers beside the collector.
    template <class Visit>  // (start, end)
    static void eachRoot(const GC* gc, Visit visit) {
        for (const GCRootRegion* r = gc->roots_; r; r = r->next_) visit(r->first_, r->last_);
    }

    static void (*report)(const char* message);

    uint32_t every = 0, reap = 0;
    bool small = false, verify = false, poison = false;

    // In use in place of the collector's own lists, so that each allocation takes the slow way.
    uint32_t freeLists[GC::kLists] = {};

  private:
    uint64_t allocations_ = 0, roundEnd_ = 0, nextCollection_ = 0;
    uint32_t releases_ = 0, births_ = 0;
    bool reapDue_ = false;
};
