#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>

// A digest tells two runs of values apart, but for one chance in 2^62. It is no protection against anybody
// who looks for two that are alike. 0 stands for no values.
//
// Collected objects keep digests. In a collected object each half that looks like an address below 2 GiB
// counts as one, so both halves have their highest bit set.
template <class Value>
void addToDigest(uint64_t* digest, const Value& value) {
    constexpr uint64_t kOdd = 0x9E3779B97F4A7C15, kNoAddress = 0x80000000'80000000;
    uint64_t words[(sizeof value + sizeof(uint64_t) - 1) / sizeof(uint64_t)] = {};
    std::memcpy(words, &value, sizeof value);
    for (const uint64_t word : words) {
        *digest = (*digest ^ word) * kOdd;
        *digest ^= *digest >> 32;
    }
    *digest |= kNoAddress;
}

inline void addTextToDigest(uint64_t* digest, std::string_view text) {
    addToDigest(digest, text.size());
    for (const char letter : text) addToDigest(digest, letter);
}
