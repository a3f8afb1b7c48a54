#pragma once

#include "peer/flow/flow.h"
#include "peer/flow/reassembly.h"
#include "peer/flow/session_flows.h"

// The receiving end of a flow. Its capacity is what it asks the sender to keep to: a longer message still
// passes, a packet at a time. What a sender can make it hold by force is bounded apart from that.
namespace peer {

enum class DeliveryMode { kInOrder, kAsCompleted, kHeld };

class RecvFlow : public Flow, public std::enable_shared_from_this<RecvFlow> {
  public:
    RecvFlow(PeerSession& session, uint64_t id, FlowMetadata metadata, std::shared_ptr<SendFlow> returnFlow);

    // For the application.

    uint64_t id() const { return id_; }
    bool isOpen() const { return state_ == State::kAccepting; }
    const FlowMetadata& metadata() const { return metadata_; }
    SendFlow* returnFlow() const;  // the one that this flow answers, while that is open

    bool accept(size_t capacity, DeliveryMode mode = DeliveryMode::kInOrder);  // in onIncomingFlow only
    void reject(uint64_t code);
    void close() { reject(0); }

    DeliveryMode deliveryMode() const { return mode_; }
    void setDeliveryMode(DeliveryMode mode);

    // For the session.

    void offerToListener();
    bool onData(const DataNumbers& numbers, uint8_t flags, ByteView data);  // false: as if it had been lost
    void acknowledgeAtOnce();
    bool writeAck(PeerPacket& packet);
    void onSessionEnded();

  private:
    enum class State { kUndecided, kAccepting, kRejected };

    bool canHold(const DataNumbers& numbers, size_t size) const;
    void advanceCumulative(uint64_t forwardNumber);
    void checkComplete();
    Reassembly::Run store(uint64_t sequenceNumber, uint8_t flags, ByteView data);
    Bytes take(const Reassembly::Run& run);
    void dropFragments();
    void deliver(std::optional<Reassembly::Run> arrived);
    void deliverRun(const Reassembly::Run& run);
    uint64_t availableKibibytes() const;
    Bytes exceptionBody() const { return join({Vlu(id_), Vlu(exceptionCode_)}); }
    void onExceptionTimer();

    const uint64_t id_;
    const FlowMetadata metadata_;
    const std::shared_ptr<SendFlow> returnFlow_;
    State state_ = State::kUndecided;
    DeliveryMode mode_ = DeliveryMode::kInOrder;
    uint64_t exceptionCode_ = 0;
    size_t capacity_ = 0;
    uint64_t advertisedKibibytes_ = 0;

    uint64_t cumulative_ = 0;  // all up to it have arrived or never will
    RangeSet received_;        // above it
    std::optional<uint64_t> finalNumber_;
    bool complete_ = false;
    Reassembly fragments_;

    PeerTimer exceptionTimer_, lingerTimer_;
};

}  // namespace peer
