/*
 * Encodes bytes as base64, turning each group of three into 24 bits and then four letters.
 */
#include "foundation/strings/base64.h"

#include <cstdint>

std::string base64(std::string_view bytes) {
    constexpr const char* kLetters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::string text;
    for (size_t i = 0; i < bytes.size(); i += 3) {
        const std::string_view group = bytes.substr(i, 3);
        uint32_t bits = 0;
        for (size_t k = 0; k < 3; ++k) bits = bits << 8 | (k < group.size() ? uint8_t(group[k]) : 0);
        // A group of n bytes fills n + 1 letters: "M" gives "TQ==".
        for (size_t k = 0; k < 4; ++k) text += k <= group.size() ? kLetters[bits >> (18 - 6 * k) & 63] : '=';
    }
    return text;
}
