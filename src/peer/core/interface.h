#pragma once

#include <deque>
#include <memory>
#include <unordered_set>

#include "peer/core/packet.h"

namespace peer {

// The two highest are time-critical: other traffic of both ends makes room for them.
enum Priority : uint8_t { kLowPriority, kNormalPriority, kHighPriority, kHighestPriority, kPriorityCount };
constexpr Priority kPrioritiesDownward[] = {kHighestPriority, kHighPriority, kNormalPriority, kLowPriority};

enum class Sent { kNothing, kLast, kMore };

class PeerSender {
  public:
    virtual ~PeerSender() = default;
    virtual Sent sendNext(InterfaceId interface, Priority priority) = 0;  // at most one packet
};

// One way out of an instance, and who waits for it. Higher priorities go first; equal ones take turns.
class PeerInterface {
  public:
    explicit PeerInterface(InterfaceId id) : id_(id) {}

    void enqueue(std::shared_ptr<PeerSender> sender, Priority priority);
    Sent sendNext();

  private:
    struct Queue {
        std::deque<std::shared_ptr<PeerSender>> senders;
        std::unordered_set<const PeerSender*> members;
    };

    InterfaceId id_;
    std::array<Queue, kPriorityCount> queues_;
};

}  // namespace peer
