#pragma once

#include <cstddef>
#include <cstdint>

// Pseudo-random numbers. None of this is fit for secrets but fillRandomSeed.

uint32_t noiseHash(uint32_t x);

// A shift register; a value of 0 is replaced by one from the system at the next draw.
struct RandomState {
    uint32_t value = 0;
};

int32_t randomNext(RandomState* state);            // 0 to 0x7FFFFFFF
int32_t randomInt(int32_t n, RandomState* state);  // 0 to n - 1; 0 for n below 1

// Bytes that nobody can guess, from the system. False when it has none.
[[nodiscard]] bool fillRandomSeed(void* bytes, size_t count);
