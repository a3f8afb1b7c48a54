#pragma once

#include "media/sound/aac/complex_lanes.h"
#include "media/sound/aac/tables.h"

// The filter banks in which SBR and parametric stereo work. A frame is 32 slots of time; a slot has a complex
// sample for each of 64 subbands, of which the core's sound fills the lower 32.

namespace aac {

constexpr int kSlots = 32, kSubbands = 64, kCoreSubbands = kSubbands / 2;
using QmfSlot = ComplexRow<kSubbands>;
using CoreSlot = ComplexRow<kCoreSubbands>;

// A frame's high band may reach this far into the next one. So much of the low band is known ahead, too.
constexpr int kSlotsAhead = 6;
using QmfFrame = QmfSlot[kSlots + kSlotsAhead];

class QmfAnalysis {
  public:
    void analyse(const float* samples, CoreSlot* slots);  // of one frame

  private:
    static constexpr int kKept = kQmfTaps / 2 - kCoreSubbands;

    alignas(16) float samples_[kKept + kSlots * kCoreSubbands] = {};
};

class QmfSynthesis {
  public:
    void synthesise(const QmfSlot* slots, float* samples);  // of one frame

  private:
    static constexpr int kParts = kQmfTaps / kSubbands;

    // What the last slots give, before the window. Their waves repeat with changing sign after these samples.
    alignas(16) float waves_[kParts][2 * kSubbands] = {};
    int newest_ = 0;
};

}  // namespace aac
