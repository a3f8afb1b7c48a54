#pragma once

#include "peer/base/bytes.h"

namespace peer {

// What a flow tells its receiver about its purpose.
struct FlowMetadata {
    enum class Kind { kInOrder, kAsCompleted };  // how its messages are to be delivered

    static std::optional<FlowMetadata> decode(ByteView bytes);
    Bytes encode() const;
    bool operator==(const FlowMetadata&) const = default;

    Kind kind = Kind::kInOrder;
    std::optional<uint32_t> streamId = {};
};

}  // namespace peer
