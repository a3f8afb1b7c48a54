#pragma once

#include <chrono>
#include <cmath>
#include <thread>

#include "platform/headless/headless.h"
#include "tests/media/sound/sounds.h"

// Time passes while the microphone records 500 Hz; answers with what is heard meanwhile. Servers and peers
// work in real time. `look` may feed a camera in each step.
inline Samples hearWhileFeedingTone(
    int ms, void (*look)() = [] {}) {
    constexpr int kRate = 8000, kStepMs = 20, kPiece = kRate * kStepMs / 1000;
    Samples heard;
    host::heard();  // what is left of earlier tests
    for (int at = 0; at < kRate / 1000 * ms; at += kPiece) {
        Samples voice;
        for (int i = at; i < at + kPiece; ++i) {
            voice.push_back(int16_t(8000 * std::sin(i * 2 * M_PI * 500 / kRate)));
        }
        host::feedSound(voice);
        look();
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        host::step(kStepMs);
        std::ranges::copy(host::heard(), std::back_inserter(heard));
    }
    return heard;
}

// The usual distance, in samples of one side, from one swing up to the next; 0 for silence. Gaps do not
// matter.
inline long periodOf(const Samples& heard) {
    constexpr int kSwing = 1000;
    std::vector<long> distances;
    long lastRise = 0;
    bool isLow = false;
    for (size_t i = 0; i < heard.size(); i += 2) {
        if (heard[i] < -kSwing) isLow = true;
        if (heard[i] <= kSwing || !isLow) continue;
        isLow = false;
        distances.push_back(long(i / 2) - std::exchange(lastRise, long(i / 2)));
    }
    std::ranges::sort(distances);
    return distances.size() < 20 ? 0 : distances[distances.size() / 2];
}
