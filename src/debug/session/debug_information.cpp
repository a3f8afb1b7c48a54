/*
 * Reads the records of a movie's debug file into the lists of DebugInformation. After the header
 * is checked, a loop takes one record after another and adds it once its fields have been read.
 * Data that ends too early ends the loop, and what was read before it stays.
 */
#include "debug/session/debug_information.h"

#include <cstring>

#include "player/movie/tag_reader.h"

namespace {

std::string textOf(const char* text) {
    return text ? text : "";
}

DebugInformation::Registers readRegisters(TagReader& in) {
    DebugInformation::Registers registers{.offset = in.readU32(), .names = {}};
    // The count is one byte, so at most 255 names; running out of data ends the loop sooner.
    for (int left = in.readU8(); left > 0 && !in.truncated; --left) {
        const uint8_t number = in.readU8();
        registers.names.push_back({number, textOf(in.readString())});
    }
    return registers;
}

}  // namespace

bool DebugInformation::read(std::span<const uint8_t> bytes) {
    constexpr uint32_t kHeader = 4, kHighestLine = 0xFFFF;
    if (bytes.empty()) return true;
    // The size is tested first, as the comparison and the version in the fourth byte need all four
    // bytes.
    if (bytes.size() < kHeader || std::memcmp(bytes.data(), kSignature, 3) || bytes[3] < kOldestVersion)
        return false;
    TagReader in(bytes.data(), kHeader, uint32_t(bytes.size()));
    while (!in.atEnd()) {
        switch (in.readU32()) {
            case kFile: {
                const uint32_t id = in.readU32(), attributes = in.readU32();
                const std::string name = textOf(in.readString());
                if (!in.truncated) files.push_back({id, attributes, name, textOf(in.readString())});
                break;
            }
            case kLine: {
                const uint32_t file = in.readU32(), line = in.readU32(), offset = in.readU32();
                // A line above 65535 is left out, but its fields have been read, so the next
                // record is still found.
                if (!in.truncated && line <= kHighestLine) lines.push_back({file, line, offset});
                break;
            }
            case kBreakpoint: {
                const uint32_t location = in.readU32();
                if (!in.truncated) breakpoints.push_back(location);
                break;
            }
            case kIdentity: {
                Identity found;
                // Kept only when all 16 bytes are there.
                if (in.readBytes(found.data(), uint32_t(found.size())) == found.size()) identity = found;
                break;
            }
            case kRegisters: {
                Registers found = readRegisters(in);
                if (!in.truncated) registers.push_back(std::move(found));
                break;
            }
            default:
                // Records carry no length, so an unknown kind cannot be skipped. Reading ends
                // here, and the records before it count.
                return true;
        }
        if (in.truncated) break;
    }
    return true;
}
