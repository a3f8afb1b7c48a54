/*
 * Media messages are turned into the bytes of a flow message and back, and sync events are wrapped
 * in a media message on the way.
 */
#include "peer/glue/flow_message.h"

namespace peer {
namespace {

constexpr size_t kHeaderSize = 5;

}  // namespace

Bytes toFlowMessage(const MediaMessage& message) {
    BigEndianWriter out;
    out.writeU8(message.type);
    out.writeU32(uint32_t(message.timestamp));
    out.writeBytes(message.payload);
    return Bytes(asText(out.bytes));
}

std::optional<MediaMessage> fromFlowMessage(ByteView bytes) {
    // Exactly five bytes are enough: they give a message with an empty payload.
    if (bytes.size() < kHeaderSize) return std::nullopt;
    BigEndianReader reader(asBytes(bytes));
    MediaMessage message;
    message.type = MediaMessage::Type(reader.readU8());
    // The bits pass unchanged: a timestamp of -1 travels as 0xFFFFFFFF and comes back as -1.
    message.timestamp = int32_t(reader.readU32());
    const std::span<const uint8_t> payload = reader.readRest();
    message.payload.assign(payload.begin(), payload.end());
    return message;
}

std::optional<SyncEvent> SyncEvent::read(const MediaMessage& message) {
    BigEndianReader reader(message.payload);
    if (message.type != MediaMessage::kStreamEvent || reader.readU16() != kType) return std::nullopt;
    const uint32_t number = reader.readU32(), flowCount = reader.readU32();
    return SyncEvent{number, flowCount};
}

Bytes SyncEvent::toFlowMessage() const {
    BigEndianWriter payload;
    payload.writeU16(kType);
    payload.writeU32(number);
    payload.writeU32(flowCount);
    // Without the qualifier the name would mean this member, which takes no message.
    return peer::toFlowMessage({.type = MediaMessage::kStreamEvent, .payload = std::move(payload.bytes)});
}

}  // namespace peer
