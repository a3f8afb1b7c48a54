#include "foundation/noise.h"

#include <sys/random.h>

#include <cerrno>

#include "foundation/clock.h"

uint32_t noiseHash(uint32_t x) {
    // The right shifts are those of signed numbers.
    auto fold = [](uint32_t v) { return ((v << 13) ^ v) - uint32_t(int32_t(v) >> 21); };
    uint32_t y = fold(x);
    return fold(y + (((y * y * 15731 + 789221) * y + 1376312589) & 0x7FFFFFFF));
}

int32_t randomNext(RandomState* state) {
    constexpr uint32_t kFeedback = 0x48000000;
    if (!state->value && !fillRandomSeed(&state->value, sizeof state->value))
        state->value = uint32_t(Moment::now().timestamp());
    if (!state->value) state->value = 1;  // 0 would stay 0
    state->value = (state->value >> 1) ^ (state->value & 1 ? kFeedback : 0);
    return int32_t(noiseHash(state->value * 71) & 0x7FFFFFFF);
}

int32_t randomInt(int32_t n, RandomState* state) {
    return n < 1 ? 0 : randomNext(state) % n;
}

bool fillRandomSeed(void* bytes, size_t count) {
    for (size_t filled = 0; filled < count;) {
        const ssize_t got = getrandom(static_cast<char*>(bytes) + filled, count - filled, 0);
        if (got < 0 && errno != EINTR) return false;
        if (got > 0) filled += size_t(got);
    }
    return true;
}
