// Reads the numbers of a KOB file. The bytes are hostile: whatever would pass their end is VerifyError 1107.
#pragma once

#include <cstdint>
#include <cstring>
#include <span>

#include "vm2/core/errors.h"

namespace ork2 {

class ConstantPool;
class Toplevel;

class KobReader {
  public:
    // `toplevel` gives the error classes; it is null while the core library is read.
    KobReader(const ConstantPool& pool, uint32_t position, Toplevel* toplevel);

    uint32_t position() const { return position_; }
    uint32_t bytesLeft() const { return uint32_t(bytes_.size()) - position_; }
    void seek(uint32_t position) { position_ = position; }  // to where it has been

    uint8_t u8() { return take(1)[0]; }
    uint32_t u32() {  // one to five bytes, seven bits each
        const uint8_t first = u8();
        return first < 0x80 ? first : longU32(first);
    }
    int32_t s32() { return int32_t(u32()); }
    uint32_t u30() {
        const uint32_t value = u32();
        if (value >> 30) fail(ErrorId::kCorruptKob);
        return value;
    }
    // A number of things that take at least a byte each, so that nothing large is allocated for a small file.
    uint32_t count() {
        const uint32_t value = u30();
        if (value > bytesLeft()) fail(ErrorId::kCorruptKob);
        return value;
    }
    double d64() {
        double value;
        std::memcpy(&value, take(sizeof value).data(), sizeof value);
        return value;
    }
    std::span<const uint8_t> take(uint32_t size) {
        if (size > bytesLeft()) fail(ErrorId::kCorruptKob);
        position_ += size;
        return bytes_.subspan(position_ - size, size);
    }

    [[noreturn]] void fail(ErrorId id, ErrorArg a = {}, ErrorArg b = {}) const;  // a VerifyError

  private:
    uint32_t longU32(uint8_t first);

    std::span<const uint8_t> bytes_;
    uint32_t position_;
    OrkCore& core_;
    Toplevel* toplevel_;
};

}  // namespace ork2
