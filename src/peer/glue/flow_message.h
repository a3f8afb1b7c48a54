#pragma once

#include <optional>

#include "net/rtmp/media_message.h"
#include "peer/base/bytes.h"

// How messages travel in flows: a type, a timestamp of 4 bytes, the payload.
namespace peer {

Bytes toFlowMessage(const MediaMessage& message);
std::optional<MediaMessage> fromFlowMessage(ByteView bytes);

// Where the order matters between the flows of a stream, the same event goes on each of them.
struct SyncEvent {
    static constexpr uint16_t kType = 0x22;  // of a MediaMessage::kStreamEvent

    static std::optional<SyncEvent> read(const MediaMessage& message);
    Bytes toFlowMessage() const;

    uint32_t number, flowCount;
};

}  // namespace peer
