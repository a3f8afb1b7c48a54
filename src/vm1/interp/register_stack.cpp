/*
 * Adds chunks to the stack and steps back through them, for when take() finds too little room or
 * giveBack() gets an atom of an earlier chunk.
 */
#include "vm1/interp/register_stack.h"

#include <new>

void Ork1RegisterStack::use(uint32_t chunks) {
    inUse_ = chunks;
    const Chunk& chunk = *chunks_[chunks - 1];
    bottom_ = chunk.slots.get();
    top_ = chunk.top;
    limit_ = bottom_ + chunk.size;
}

bool Ork1RegisterStack::nextChunk(uint32_t count) {
    constexpr uint32_t kUsualSize = 512;
    if (inUse_ == chunks_.size() || chunks_[inUse_]->size <= count) {
        // One more than asked, since take() wants count to be less than the room: 600 atoms need
        // 601.
        const uint32_t size = std::max(kUsualSize, count + 1);
        auto* slots = new (std::nothrow) Ork1Atom[size];
        if (!slots) return false;
        // Chunks not in use go, as the next one is too small.
        chunks_.resize(inUse_);
        chunks_.push_back(std::make_unique<Chunk>(gc_, slots, size));
    }
    if (inUse_) chunks_[inUse_ - 1]->top = top_;
    chunks_[inUse_]->top = chunks_[inUse_]->slots.get();
    use(inUse_ + 1);
    return true;
}

void Ork1RegisterStack::previousChunk() {
    std::fill(bottom_, top_, Ork1Atom::undefined());
    use(inUse_ - 1);
}

void Ork1RegisterStack::clear() {
    if (!inUse_) return;
    // Unwinds to the first chunk, which is kept.
    giveBack(chunks_[0]->slots.get());
    chunks_.resize(1);
}
