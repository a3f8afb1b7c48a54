/*
 * Writes bytes as hex text, reads them back, and compares secrets.
 */
#include "peer/base/bytes.h"

#include "foundation/strings/byte_text.h"

namespace peer {

std::string toHex(ByteView bytes) {
    constexpr char kDigits[] = "0123456789abcdef";
    std::string text;
    for (const uint8_t byte : bytes) text += {kDigits[byte >> 4], kDigits[byte & 15]};
    return text;
}

std::optional<Bytes> fromHex(std::string_view text) {
    if (text.size() % 2) return std::nullopt;
    Bytes bytes;
    for (size_t i = 0; i < text.size(); i += 2) {
        const int high = hexDigitValue(text[i]), low = hexDigitValue(text[i + 1]);
        // One bad digit voids the whole text; no partial result is returned.
        if (high < 0 || low < 0) return std::nullopt;
        bytes += char(high << 4 | low);
    }
    return bytes;
}

bool equalInConstantTime(ByteView a, ByteView b) {
    if (a.size() != b.size()) return false;
    // Volatile keeps the compiler from ending the loop at the first difference, which would show
    // in the time taken.
    volatile uint8_t difference = 0;
    for (size_t i = 0; i < a.size(); ++i) difference = difference | uint8_t(a[i] ^ b[i]);
    return difference == 0;
}

}  // namespace peer
