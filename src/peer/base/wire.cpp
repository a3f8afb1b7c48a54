/*
 * Builds chunk bodies out of nested byte strings and takes them apart again, with option and
 * readOption as mirror images: a length around a type and a value.
 */
#include "peer/base/wire.h"

namespace peer {

Bytes join(std::initializer_list<ByteView> pieces) {
    Bytes bytes;
    for (const ByteView piece : pieces) bytes += piece;
    return bytes;
}

Bytes field(ByteView bytes) {
    return join({Vlu(bytes.size()), bytes});
}

// Type 10 with three bytes of value becomes 04 0a and the value, since the length counts the type
// too.
Bytes option(uint64_t type, ByteView value) {
    return field(join({Vlu(type), value}));
}

Bytes bigEndian(uint64_t value, size_t byteCount) {
    Bytes bytes;
    while (byteCount--) bytes += char(value >> 8 * byteCount);
    return bytes;
}

Bytes littleEndian32(uint32_t value) {
    return bigEndian(__builtin_bswap32(value), 4);
}

uint64_t WireReader::readVlu() {
    uint64_t value = 0;
    uint8_t byte;
    do {
        byte = readU8();
        // The bytes 81 00 give 1 << 7 | 0 = 128. Once any of the top 7 bits is in use another
        // shift would lose it, so the value sticks at all ones.
        value = value >> (64 - 7) ? UINT64_MAX : value << 7 | (byte & 0x7f);
    } while (byte & 0x80);
    return value;
}

std::optional<Option> WireReader::readOption() {
    const ByteView bytes = readField();
    if (bytes.empty()) return std::nullopt;
    WireReader inner(bytes);
    const uint64_t type = inner.readVlu();
    if (!inner.failed()) return Option{type, inner.rest()};
    // A broken type fails the outer reader too, so parseOptions rejects the whole list.
    fail();
    return std::nullopt;
}

std::optional<std::vector<Option>> parseOptions(ByteView bytes) {
    WireReader reader(bytes);
    std::vector<Option> options;
    while (reader.remaining()) {
        if (const auto next = reader.readOption()) options.push_back(*next);
    }
    if (reader.failed()) return std::nullopt;
    return options;
}

}  // namespace peer
