#pragma once

#include <array>
#include <vector>

#include "foundation/big_endian.h"
#include "peer/base/bytes.h"

// What the bodies of chunks are made of.
//   VLU      an unsigned number in groups of 7 bits, highest first; every byte but the last has bit 0x80
//   field    a VLU length and that many bytes
//   option   a field that holds a VLU type and a value; an empty field ends a list of them
namespace peer {

class Vlu {
  public:
    static constexpr size_t kMaxSize = 10;

    explicit Vlu(uint64_t value) {
        bytes_[--start_] = char(value & 0x7f);
        while (value >>= 7) bytes_[--start_] = char(value | 0x80);
    }
    size_t size() const { return kMaxSize - start_; }
    operator ByteView() const { return {bytes_.data() + start_, size()}; }

  private:
    std::array<char, kMaxSize> bytes_{};
    size_t start_ = kMaxSize;
};

Bytes join(std::initializer_list<ByteView> pieces);
Bytes field(ByteView bytes);
Bytes option(uint64_t type, ByteView value = {});
Bytes bigEndian(uint64_t value, size_t byteCount);
Bytes littleEndian32(uint32_t value);

struct Option {
    uint64_t type;
    ByteView value;
};

class WireReader : public BigEndianReader {
  public:
    explicit WireReader(ByteView bytes) : BigEndianReader(asBytes(bytes)) {}

    uint64_t readVlu();  // all ones for a number beyond 64 bits
    uint32_t readLittleEndian32() { return __builtin_bswap32(readU32()); }
    ByteView read(uint64_t count) {
        return asText(readBytes(uint32_t(std::min<uint64_t>(count, UINT32_MAX))));
    }
    ByteView readField() { return read(readVlu()); }
    ByteView rest() { return asText(readRest()); }
    std::optional<Option> readOption();  // nothing for an empty one, and after a failure

    void fail() { skip(uint32_t(remaining()) + 1); }
};

// All of a list in which empty options mean nothing.
std::optional<std::vector<Option>> parseOptions(ByteView bytes);

}  // namespace peer
