#pragma once

#include <set>

#include "peer/flow/flow.h"
#include "peer/session/transmission.h"

// The sending end of a flow. It finds a session, cuts messages into fragments, and keeps each until it is
// acknowledged or its message's life is over. After close() it goes on until all is acknowledged.
namespace peer {

struct MessageLifetimes {
    static constexpr Milliseconds kNoLimit = UINT32_MAX;

    Milliseconds unsent = kNoLimit;  // from the write
    Milliseconds sent = kNoLimit;    // from a fragment's first transmission
    bool sendOnce = false;
};

class SendFlow : public Flow, public std::enable_shared_from_this<SendFlow> {
  public:
    SendFlow(PeerInstance& instance, Bytes target, const FlowSettings& settings);

    // For the application.

    bool isOpen() const { return open_; }
    bool hasRoom() const { return isWritable() && queuedBytes_ < capacity_; }
    bool isIdle() const { return queue_.empty(); }  // all that was written has been acknowledged
    Priority priority() const { return priority_; }

    // Takes an open session with the target, or says hello at each address, `step` later than at the one
    // before. False, with the flow closed, when no attempt can be made.
    bool connect(std::span<const PeerAddress> addresses, Milliseconds firstDelay, Milliseconds step);
    bool setReturnFlow(const RecvFlow& answered);  // before the first write
    void requestReadyNotice();
    bool write(ByteView message,
               const MessageLifetimes& lifetimes = {});  // also without room, not without a session
    void close();

    // For the instance and the session.

    enum class Filled { kNothingToSend, kNoRoom, kWrote };
    // What one acknowledgement chunk has taken out of the queue.
    struct Acknowledged {
        uint64_t bytes = 0, count = 0, highestPacketNumber = 0;
    };

    void offerSession(PeerSession& offered, PeerSession* alternative);
    void dropSession(PeerSession& session);
    void bindSession(PeerSession& session);
    void reportClosed(uint64_t exceptionCode);
    void onSessionEnded();

    Filled writeChunks(PeerPacket& packet);
    void onLost(uint64_t sequenceNumber);
    bool onAck(ChunkType type, WireReader& body, Acknowledged& acknowledged);
    void onException(uint64_t code);

  private:
    struct Message {
        Bytes data;
        MessageLifetimes lifetimes;
        Milliseconds queuedAt;
        bool abandoned = false;
    };
    struct Item {
        std::shared_ptr<Message> message;  // none once it is acknowledged: it stays until those before it go
        ByteView data;
        uint8_t flags;
        uint64_t packetNumber = 0;  // of its last transmission; 0 before the first
        Milliseconds firstSentAt = 0;
        std::optional<FlightPosition> flight = {};
    };

    bool isWritable() const;
    uint64_t nextNumber() const { return headNumber_ + queue_.size(); }
    Item& item(uint64_t sequenceNumber) { return queue_[sequenceNumber - headNumber_]; }
    double quietRatio() const override { return queue_.empty() || statistics_.hasGoodCount() ? 1 : 0; }

    PeerSession* startAttempt();
    bool accepts(const PeerSession& session) const;
    void addCandidate(PeerSession& session);
    void dropCandidatesBut(const PeerSession* kept);

    bool isFarWindowFull() const { return outstandingBytes_ >= farWindow_ && !refused_; }
    void schedule();
    bool isAbandoned(Item& item) const;
    bool skipAbandonedHead();
    bool writeItem(PeerPacket& packet, uint64_t sequenceNumber, uint64_t previousInPacket);
    void release(Item& item);
    void dropReleasedHead();
    void acknowledge(uint64_t low, uint64_t high, Acknowledged& acknowledged);
    bool acknowledgeRanges(WireReader& body, uint64_t cumulative, Acknowledged& acknowledged);
    void acknowledgeBitmap(ByteView bitmap, uint64_t cumulative, Acknowledged& acknowledged);
    void onProbeTimer();
    void checkReadyNotice();
    void checkLingering();

    const Bytes target_;  // an encoded discriminator, or empty
    const size_t capacity_;
    const Priority priority_;
    uint32_t id_ = 0;
    Bytes options_;  // with their end mark; they go with every packet until the first acknowledgement

    std::vector<std::shared_ptr<PeerSession>> candidates_;
    std::set<PeerAddress> triedAddresses_;

    std::deque<Item> queue_;  // one for each number from headNumber_ on; the first is not acknowledged
    uint64_t headNumber_ = 1;
    uint64_t forwardNumber_ = 0;
    uint64_t firstToSend_ = 1;  // no item below it waits to be sent
    size_t queuedBytes_ = 0, outstandingBytes_ = 0;
    size_t farWindow_ = 64 * kKibibyte;

    bool open_ = true;
    bool refused_ = false;  // by the receiver, whose window then counts no more
    bool readyNoticeWanted_ = false, readyNoticePosted_ = false;
    Milliseconds probeInterval_ = 1000;
    PeerTimer probeTimer_, lingerTimer_;
};

}  // namespace peer
