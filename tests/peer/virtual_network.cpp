#include "tests/peer/virtual_network.h"

namespace peer::test {
namespace {

Bytes sealAsItStands(SessionKeys& keys, SessionId receiver, PacketHeader::Mode mode, ByteView chunks) {
    const Bytes plain = bigEndian(uint8_t(mode), 1) + Bytes(chunks);
    Bytes buffer(plain.size() + SessionKeys::kMaxOverhead, 0);
    const ByteView encrypted = keys.encrypt(plain, buffer);
    return join({littleEndian32(receiver ^ sessionIdOf(encrypted.substr(0, 8))), encrypted});
}

}  // namespace

Node::Node(Network& network, PeerAddress address, CryptoSettings settings)
    : network(network), address(address) {
    settings.fillRandom = [&network](std::span<char> bytes) {
        for (char& byte : bytes) byte = char(network.random());
        return true;
    };
    crypto = CryptoAdapter::create(settings);
    instance = PeerInstance::create(*this, *this, *crypto);
    instance->addInterface();
}

Milliseconds Node::now() const {
    return network.now;
}

void Node::sendTo(ByteView datagram, const Path& path) {
    network.send(*this, datagram, path.address);
}

std::vector<Milliseconds> Node::timesOf(ChunkType type) const {
    std::vector<Milliseconds> times;
    for (const SentChunk& one : sent) {
        if (one.type == type) times.push_back(one.time - Network::kStart);
    }
    return times;
}

std::string Node::lastSent(ChunkType type) const {
    const auto found =
        std::find_if(sent.rbegin(), sent.rend(), [&](const SentChunk& one) { return one.type == type; });
    return found == sent.rend() ? "none" : toHex(found->body);
}

void Node::inject(PeerSession& from, ByteView chunks, const PeerAddress& source) {
    const auto mode =
        from.isInitiator() ? PacketHeader::Mode::kFromInitiator : PacketHeader::Mode::kFromResponder;
    instance->receivePacket(sealAsItStands(from.keys(), from.farId(), mode, chunks), {source, 1});
}

void Node::injectStartup(SessionId receiver, ByteView chunks, const PeerAddress& source) {
    instance->receivePacket(
        sealAsItStands(instance->defaultKeys(), receiver, PacketHeader::Mode::kStartup, chunks), {source, 1});
}

Node& Network::add(CryptoSettings settings) {
    return nodes_.emplace_back(*this, PeerAddress(bigEndian(0x0a000001 + nodes_.size(), 4), 1935), settings);
}

// Reads with a copy of the receiver's keys. False when the datagram is to be dropped.
bool Network::tap(Node& sender, ByteView datagram, const PeerAddress& to) {
    std::vector<SessionKeys> keys = {sender.instance->defaultKeys()};
    for (Node& node : nodes_) {
        if (PeerSession* session = node.instance->sessions().byId.find(sessionIdOf(datagram)))
            keys.push_back(session->keys());
    }
    std::array<char, kPacketBufferSize> buffer;
    for (SessionKeys& key : keys) {
        const auto plain = key.decrypt(datagram.substr(kSessionIdSize), buffer);
        auto packet = plain ? ReceivedPacket::parse(*plain) : std::nullopt;
        if (!packet) continue;
        bool passes = true;
        while (const auto next = packet->readChunk()) {
            sender.sent.push_back({now, to, next->type, Bytes(next->body)});
            if (drops && drops(sender, sender.sent.back())) passes = false;
        }
        return passes;
    }
    return true;
}

void Network::send(Node& sender, ByteView datagram, const PeerAddress& to) {
    if ((taps && !tap(sender, datagram, to)) || chance(loss)) return;
    do
        travelling_.emplace(now + delay + random() % (jitter + 1),
                            Datagram{Bytes(datagram), sender.address, to});
    while (chance(doubles));
}

bool Network::runUntil(const std::function<bool()>& done, Milliseconds limit) {
    for (const Milliseconds end = now + limit;;) {
        Milliseconds next = UINT64_MAX;
        for (Node& node : nodes_) {
            node.instance->runTimers();
            while (node.wantsWrite) node.wantsWrite = node.instance->onInterfaceWritable(1);
            next = std::min(next, now + node.instance->timeUntilNextTimer());
        }
        if (done()) return true;
        if (!travelling_.empty()) next = std::min(next, travelling_.begin()->first);
        now = std::min(next, end);
        if (next > end) return false;
        if (travelling_.empty() || travelling_.begin()->first > now) continue;
        const Datagram datagram = std::move(travelling_.extract(travelling_.begin()).mapped());
        for (Node& node : nodes_) {
            if (node.address == datagram.to) node.instance->receivePacket(datagram.bytes, {datagram.from, 1});
        }
    }
}

}  // namespace peer::test
