/*
 * Counts messages into the current slot of a ring, which advance() moves on, and derives a byte
 * rate from the other slots.
 */
#include "net/rtmp/message_statistics.h"

void MessageStatistics::countMessage(Direction direction, const MediaMessage& message) {
    const Kind kind = message.type == MediaMessage::kAudio   ? kSound
                      : message.type == MediaMessage::kVideo ? kVideo
                                                             : kOther;
    const std::lock_guard guard(lock_);
    Cell& cell = cells_[kind][direction][slot_];
    ++cell.messages;
    cell.bytes += uint32_t(message.payload.size());
}

void MessageStatistics::advance(Moment now) {
    constexpr int64_t kSecond = 1000;
    const std::lock_guard guard(lock_);
    if (now - slotStart_ < kSecond) return;
    slotStart_ = now;
    slot_ = (slot_ + 1) % kSlots;
    for (auto& directions : cells_) {
        // The next slot holds the oldest counts, which must go before new ones are added.
        for (auto& slots : directions) slots[slot_] = {};
    }
}

double MessageStatistics::bytesPerSecond(Kind kind) const {
    const std::lock_guard guard(lock_);
    double bytes = 0;
    for (const auto& slots : cells_[kind]) {
        // The current slot is still filling and would lower the rate. Others with 300, 600 and 900
        // bytes give 600.
        for (size_t slot = 0; slot < kSlots; ++slot) bytes += slot == slot_ ? 0 : slots[slot].bytes;
    }
    return bytes / (kSlots - 1);
}
