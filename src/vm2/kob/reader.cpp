/*
 * Holds the reader's rarer paths: numbers longer than one byte, and faults.
 */
#include "vm2/kob/reader.h"

#include "vm2/core/core.h"
#include "vm2/core/pool.h"

namespace ork2 {

KobReader::KobReader(const ConstantPool& pool, uint32_t position, Toplevel* toplevel)
    : bytes_(pool.bytes), position_(position), core_(*pool.core), toplevel_(toplevel) {}

uint32_t KobReader::longU32(uint8_t first) {
    constexpr uint8_t kMore = 0x80;
    uint32_t value = first & ~kMore;
    // Up to four more bytes, at shifts 7 to 28: 81 01 gives 1 + 128 = 129. Of a fifth, only the
    // low four bits survive.
    for (uint32_t shift = 7; shift < 32; shift += 7) {
        const uint8_t byte = u8();
        value |= uint32_t(byte & ~kMore) << shift;
        if (!(byte & kMore)) break;
    }
    return value;
}

void KobReader::fail(ErrorId id, ErrorArg a, ErrorArg b) const {
    core_.throwVerifyError(toplevel_, id, a, b);
}

}  // namespace ork2
