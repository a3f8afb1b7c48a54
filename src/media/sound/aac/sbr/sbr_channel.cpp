/*
 * Keeps a sliding window of subband slots for one channel, so that a frame can be finished while
 * the low band six slots beyond it is already known. Call begin(), then perhaps replicate(), then
 * finish(), once for each frame, as begin() moves the buffers on by a frame. The crossover noted
 * for a slot tells finish() how much of it to take from the low band.
 */
#include "media/sound/aac/sbr/sbr_channel.h"

#include <algorithm>
#include <span>

namespace aac {

void SbrChannel::begin(const float* samples) {
    std::copy(low_ + kSlots, std::end(low_), low_);
    for (CoreSlot& slot :
         std::span(low_, kSlotsBefore + kSlotsAhead)) {  // of the last frame only its low band counts
        std::fill(slot.re + lastCrossover_, std::end(slot.re), 0.0f);
        std::fill(slot.im + lastCrossover_, std::end(slot.im), 0.0f);
    }
    // Without a replicate() in this frame, the next begin() keeps all 32 core subbands.
    lastCrossover_ = kCoreSubbands;
    analysis_.analyse(samples, low_ + kSlotsBefore + kSlotsAhead);
    std::copy(whole_ + kSlots, std::end(whole_), whole_);
    std::fill(std::copy(crossovers_ + kSlots, std::end(crossovers_), crossovers_), std::end(crossovers_), 0);
}

void SbrChannel::replicate(const SbrHeader& header, const SbrBands& bands, const SbrChannelData& data,
                           const SbrLevels& levels) {
    const int firstSlot = data.grid.borders[0], endSlot = data.grid.borders[data.grid.count];
    std::fill(whole_ + firstSlot, whole_ + endSlot, QmfSlot{});
    lastCrossover_ = bands.first();
    generator_.generate(low_, data, bands, whole_);
    adjuster_.adjust(header, bands, data, levels, whole_);
    // Slots before the first envelope that the last frame has not filled have an empty high band.
    for (int slot = 0; slot < endSlot; slot++) {
        // If the last frame ended at slot 33, its slot 32 is now slot 0 and stays; with a first
        // envelope at 2, slot 1 is emptied here.
        if (slot < firstSlot && crossovers_[slot]) continue;
        if (slot < firstSlot) whole_[slot] = {};
        crossovers_[slot] = bands.first();
    }
}

QmfFrame& SbrChannel::finish() {
    for (int slot = 0; slot < kSlots + kSlotsAhead; slot++) {
        if (!crossovers_[slot]) whole_[slot] = {};
        const int crossover = crossovers_[slot] ? crossovers_[slot] : kCoreSubbands;
        std::copy_n(low_[kSlotsBefore + slot].re, crossover, whole_[slot].re);
        std::copy_n(low_[kSlotsBefore + slot].im, crossover, whole_[slot].im);
    }
    return whole_;
}

void SbrChannel::restart() {
    adjuster_.restart();
}

}  // namespace aac
