#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <vector>

#include "memory/root_region.h"
#include "vm1/object/ork1_atom.h"

// The registers and arguments of the calls that run. They lie in root regions, so they are stored without
// counts and barriers, and they never move.
class Ork1RegisterStack {
  public:
    explicit Ork1RegisterStack(GC* gc) : gc_(gc) {}

    // That many atoms in a row, all undefined. Null: no memory.
    Ork1Atom* take(uint32_t count) {
        if (count >= uint32_t(limit_ - top_) && !nextChunk(count)) return nullptr;
        top_ += count;
        return top_ - count;
    }
    // Gives back what take() answered, and all that was taken after it.
    void giveBack(Ork1Atom* first) {
        while (first < bottom_ || first > top_) previousChunk();
        for (Ork1Atom *slot = first, *end = top_; slot != end; ++slot) *slot = Ork1Atom::undefined();
        top_ = first;
    }
    void clear();

  private:
    struct Chunk : GCRootRegion {
        Chunk(GC* gc, Ork1Atom* slots, uint32_t size)
            : GCRootRegion(gc, slots, size * sizeof *slots), slots(slots), size(size) {}
        std::unique_ptr<Ork1Atom[]> slots;
        uint32_t size;
        Ork1Atom* top = nullptr;  // while a later chunk is in use
    };

    [[gnu::cold]] bool nextChunk(uint32_t count);
    [[gnu::cold]] void previousChunk();
    void use(uint32_t chunks);

    GC* const gc_;
    std::vector<std::unique_ptr<Chunk>> chunks_;
    uint32_t inUse_ = 0;                                              // chunks
    Ork1Atom *bottom_ = nullptr, *top_ = nullptr, *limit_ = nullptr;  // of the last of those
};
