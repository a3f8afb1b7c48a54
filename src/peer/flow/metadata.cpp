/*
 * Translates a flow's purpose to and from bytes: a mark, a byte of flags and, if its flag is set,
 * a stream id.
 */
#include "peer/flow/metadata.h"

#include "peer/base/wire.h"

namespace peer {
namespace {

constexpr ByteView kMark = "TC";
enum Flag : uint8_t { kIsAsCompleted = 0x01, kHasStreamId = 0x04 };

}  // namespace

std::optional<FlowMetadata> FlowMetadata::decode(ByteView bytes) {
    WireReader reader(bytes);
    // Metadata with another mark is refused, while unknown flags and bytes after the known fields
    // are ignored.
    if (reader.read(kMark.size()) != kMark) return std::nullopt;
    const uint8_t flags = reader.readU8();
    FlowMetadata metadata = {flags & kIsAsCompleted ? Kind::kAsCompleted : Kind::kInOrder};
    // A larger id becomes UINT32_MAX instead of being cut to its low 32 bits, which could equal
    // another stream's id.
    if (flags & kHasStreamId) metadata.streamId = uint32_t(std::min<uint64_t>(reader.readVlu(), UINT32_MAX));
    if (reader.failed()) return std::nullopt;
    return metadata;
}

Bytes FlowMetadata::encode() const {
    Bytes bytes(kMark);
    bytes += char((kind == Kind::kAsCompleted ? kIsAsCompleted : 0) | (streamId ? kHasStreamId : 0));
    if (streamId) bytes += Vlu(*streamId);
    return bytes;
}

}  // namespace peer
