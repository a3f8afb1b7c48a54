#pragma once

#include <list>

#include "peer/core/instance.h"
#include "peer/session/congestion.h"

// When a session sends, and what: whose data fill a packet, when acknowledgements leave, what counts as lost.
namespace peer {

// A fragment that has been sent and is neither acknowledged nor given up for lost.
struct InFlight {
    SendFlow* flow;
    uint64_t sequenceNumber, packetNumber;
    size_t size;
    int misses = 0;  // acknowledgements of later packets
};
using FlightPosition = std::list<InFlight>::iterator;

// Keeps its session in one of the instance's counts until a while after the last time-critical packet.
class TimeCriticalActivity {
  public:
    static constexpr Milliseconds kDuration = 800;

    TimeCriticalActivity(PeerInstance& instance, int& count);
    bool isActive() const { return timer_.isRunning(); }
    void note();
    void stop();

  private:
    void onTimer();

    PeerInstance& instance_;
    int& count_;
    Milliseconds last_ = 0;
    PeerTimer timer_;
};

class Transmission {
  public:
    explicit Transmission(PeerSession& session);

    const RoundTrip& roundTrip() const { return roundTrip_; }
    size_t window() const { return window_.size(); }
    size_t bytesInFlight() const { return bytesInFlight_; }
    bool awaitsAnswer() const { return unansweredSince_.has_value(); }
    bool isTimerArmed() const { return retransmissionTimer_.isRunning(); }

    // For the session.

    void updateFromHeader(const PacketHeader& header);
    void prepareHeader(PacketHeader& header) const;
    void fillPacket(PeerPacket& packet, Priority priority);
    void afterUserData();
    void afterAcknowledgements(size_t inFlightBefore, uint64_t highestPacketNumber);
    void sendKeepalive();
    void noteAnswer();
    void onPathChanged() { roundTrip_.forget(); }
    void stop();

    // For its flows.

    void scheduleFlow(SendFlow& flow);
    FlightPosition trackInFlight(SendFlow& flow, uint64_t sequenceNumber, size_t chunkSize);
    void untrackInFlight(FlightPosition position);
    void markTimeCriticalSend(PacketHeader& header);
    void acknowledgeNow() { acknowledgeNow_ = true; }  // with the next requestAck
    void requestAck(RecvFlow& flow);
    void armRetransmission();

  private:
    bool isWindowOpen() const { return bytesInFlight_ < window_.size() || lossDetected_; }
    CongestionWindow::Growth growth() const;
    void requestSendAll();
    bool writeData(PeerPacket& packet, Priority priority);
    void writeAcks(PeerPacket& packet);
    void sendAcksNow();
    void declareLost(FlightPosition position);
    void onAckTimer();
    void onRetransmissionTimer();

    PeerSession& session_;
    PeerInstance& instance_;
    RoundTrip roundTrip_;
    CongestionWindow window_;

    std::optional<Milliseconds> lastReceiveTime_, lastReverseNotice_;
    uint16_t farTimestamp_ = 0;
    TimeCriticalActivity receivesTimeCritical_, sendsTimeCritical_;

    std::array<std::deque<std::shared_ptr<SendFlow>>, kPriorityCount> sendQueues_;
    std::list<InFlight> inFlight_;  // oldest first
    size_t bytesInFlight_ = 0;
    uint64_t packetNumber_ = 1;
    int packetsSinceAck_ = 0;
    bool lossDetected_ = false;  // one packet may go although the window is full

    std::deque<std::shared_ptr<RecvFlow>> owingAcks_;
    bool acknowledgeNow_ = false, dataSinceAck_ = false;
    Milliseconds ackDue_ = 0;
    PeerTimer ackTimer_;

    std::optional<Milliseconds> unansweredSince_;
    bool pingOutstanding_ = false;
    Milliseconds retransmissionDue_ = 0;  // moves with every packet; the timer follows only when it fires
    PeerTimer retransmissionTimer_;
};

}  // namespace peer
