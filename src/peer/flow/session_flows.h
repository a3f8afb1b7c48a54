#pragma once

#include "peer/core/instance.h"

// The flows of one session, and the way of their chunks to them.
namespace peer {

struct DataNumbers {
    uint64_t flowId, sequenceNumber, forwardNumber;
};

// What the chunks of one packet leave for those after them, and for the session at the end.
struct PacketWalk {
    std::optional<DataNumbers> previous;  // of the chunk just before
    bool hadUserData = false, hadAcknowledgement = false;
    uint64_t highestPacketNumber = 0;  // of what was acknowledged
};

class SessionFlows {
  public:
    explicit SessionFlows(PeerSession& session) : session_(session) {}

    uint32_t addSendFlow(std::shared_ptr<SendFlow> flow) { return sendFlows_.add(std::move(flow)); }
    void removeSendFlow(uint32_t id);
    void retireReceiveFlow(uint64_t id);  // unless it still holds messages for the application
    void reportPathChanged();
    void closeAll();

    // Each answers false to end the packet.
    bool onUserData(WireReader& body, PacketWalk& walk);
    bool onNextUserData(WireReader& body, PacketWalk& walk);
    bool onBufferProbe(WireReader& body);
    bool onAck(ChunkType type, WireReader& body, PacketWalk& walk);
    bool onFlowException(WireReader& body);

    size_t heldWeight = 0;  // of all receive flows' fragments

  private:
    struct Options {
        std::optional<FlowMetadata> metadata;
        std::optional<uint64_t> returnFlowId;
        bool understood = true;
    };

    static Options readOptions(WireReader& body);
    bool deliverUserData(uint8_t flags, const DataNumbers& numbers, WireReader& body, PacketWalk& walk);
    RecvFlow* findReceiveFlow(uint64_t id) const;
    RecvFlow* createReceiveFlow(uint64_t id, const Options& options);

    PeerSession& session_;
    IdTable<SendFlow> sendFlows_;
    std::map<uint64_t, std::shared_ptr<RecvFlow>> receiveFlows_;
};

}  // namespace peer
