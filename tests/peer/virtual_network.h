#pragma once

#include <random>

#include "peer/flow/recv_flow.h"
#include "peer/flow/send_flow.h"
#include "peer/session/session.h"

// Instances on a network that exists only as a queue, with a clock that jumps to the next event. All chance
// comes from one seed, the keys too: hours pass in milliseconds, and a failure repeats.
namespace peer::test {

inline Bytes hex(std::string_view text) {
    std::string digits(text);
    std::erase(digits, ' ');
    return fromHex(digits).value();
}

inline Bytes chunk(ChunkType type, ByteView body) {
    return join({bigEndian(uint8_t(type), 1), bigEndian(body.size(), 2), body});
}

// Accepts every flow, and notes what it is told.
struct Recorder : PeerInstanceListener {
    void onIncomingFlow(RecvFlow& flow) override {
        incoming.push_back(flow.shared_from_this());
        if (accepts) flow.accept(capacity, mode);
    }
    void onFlowMessage(RecvFlow& flow, ByteView message) override {
        messages.emplace_back(message);
        if (onMessage) onMessage(flow, message);
    }
    void onRecvFlowClosed(RecvFlow&, Ending ending) override {
        events += ending == Ending::kComplete ? "complete " : "broken ";
    }
    void onRecvFlowPathChanged(RecvFlow&) override { events += "moved "; }
    void onSendFlowClosed(SendFlow&, uint64_t code) override {
        events += join({"closed:", std::to_string(code), " "});
    }
    bool onSendFlowReady(SendFlow& flow) override { return onReady && onReady(flow); }
    void onHelloForAnother(ByteView discriminator, ByteView tag, const Path& from) override {
        if (onHello) onHello(discriminator, tag, from);
    }

    bool accepts = true;
    size_t capacity = 130048;
    DeliveryMode mode = DeliveryMode::kInOrder;
    std::function<void(RecvFlow&, ByteView)> onMessage;
    std::function<bool(SendFlow&)> onReady;
    std::function<void(ByteView, ByteView, const Path&)> onHello;

    std::vector<std::shared_ptr<RecvFlow>> incoming;
    std::vector<Bytes> messages;
    std::string events;
};

class Network;

struct Node : PeerPlatform, Recorder {
    struct SentChunk {
        Milliseconds time;
        PeerAddress to;
        ChunkType type;
        Bytes body;
    };

    Node(Network& network, PeerAddress address, CryptoSettings settings);
    ~Node() override { instance.reset(); }

    Milliseconds now() const override;
    void requestWrite(InterfaceId) override { wantsWrite = true; }
    void sendTo(ByteView datagram, const Path& path) override;
    void shutdownComplete() override { events += "shutdown "; }

    EndpointDiscriminator name() const {
        return EndpointDiscriminator::parse(crypto->ownCertificate().discriminator()).value();
    }
    std::shared_ptr<SendFlow> call(const Node& other, const FlowSettings& settings = {}) {
        return instance->openFlowToPeer(other.name(), {&other.address, 1}, settings);
    }
    size_t sessionCount() const { return instance->sessions().byId.size(); }
    PeerSession& session() const { return *instance->sessions().byId.all().at(0); }
    std::vector<Milliseconds> timesOf(ChunkType type) const;
    std::string lastSent(ChunkType type) const;  // in hexadecimal

    // Chunks as they stand, in a packet that the far end of `from` could not tell from a true one.
    void inject(PeerSession& from, ByteView chunks, const PeerAddress& source);
    void injectStartup(SessionId receiver, ByteView chunks, const PeerAddress& source);

    Network& network;
    PeerAddress address;
    std::unique_ptr<CryptoAdapter> crypto;
    std::unique_ptr<PeerInstance> instance;
    bool wantsWrite = false;
    std::vector<SentChunk> sent;  // while the network taps
};

class Network {
  public:
    static constexpr Milliseconds kStart = (1ull << 32) - 3000;  // nothing may wrap at 32 bits

    explicit Network(uint32_t seed = 1) : random(seed) {}

    Node& add(CryptoSettings settings = {});
    void send(Node& sender, ByteView datagram, const PeerAddress& to);
    bool runUntil(const std::function<bool()>& done, Milliseconds limit = 600'000);
    void run(Milliseconds time) {
        runUntil([] { return false; }, time);
    }

    std::mt19937 random;
    Milliseconds now = kStart;
    Milliseconds delay = 25, jitter = 0;
    double loss = 0, doubles = 0;
    bool taps = true;
    std::function<bool(const Node& sender, const Node::SentChunk&)> drops;  // a datagram with such a chunk

  private:
    struct Datagram {
        Bytes bytes;
        PeerAddress from, to;
    };

    bool chance(double probability) { return random() < probability * random.max(); }
    bool tap(Node& sender, ByteView datagram, const PeerAddress& to);

    std::multimap<Milliseconds, Datagram> travelling_;
    std::deque<Node> nodes_;
};

// Two nodes, with a flow from the first to the second that has its session.
struct Pair {
    explicit Pair(uint32_t seed = 1, const FlowSettings& settings = {})
        : network(seed), flow(a.call(b, settings)) {
        network.runUntil([&] { return flow->session() != nullptr; });
    }
    // To b, and then a moment for its answer.
    void inject(ByteView chunks) {
        b.inject(*flow->session(), chunks, a.address);
        network.run(1);
    }

    Network network;
    Node& a = network.add();
    Node& b = network.add();
    std::shared_ptr<SendFlow> flow;
};

}  // namespace peer::test
