// The first byte chooses what the rest is fed to. Packets are sealed here, so that they reach the handlers.
#include "peer/core/turn_client.h"
#include "tests/peer/virtual_network.h"

namespace peer::test {
namespace {

// Chunks with a length of one byte, which a fuzzer hits more often; type 0 ends the packet.
Bytes readPacket(WireReader& input) {
    Bytes chunks;
    while (const uint8_t type = input.readU8())
        chunks += chunk(ChunkType(type), asText(input.readUpTo(input.readU8())));
    return chunks;
}

void fuzzOpenSession(WireReader& input) {
    Pair pair;
    auto& [network, a, b, flow] = pair;
    network.taps = false;
    a.mode = DeliveryMode(input.readU8() % 3);
    // Keeps b's session alive, as packets are still sealed with it after b may have dropped it.
    const auto far = b.session().shared_from_this();
    while (input.remaining()) {
        // One byte steers a whole step: bit 0 writes, bit 1 gives that write a short life, bit 3
        // loses the packets, and the top four bits choose 1 to 32768 ms. So 0x35 writes 53 * 20 =
        // 1060 bytes without a limit and runs the network for 8 ms.
        const uint8_t action = input.readU8();
        if (action & 1)
            flow->write(Bytes(action * 20, 'x'), {.sent = action & 2 ? 100 : MessageLifetimes::kNoLimit});
        if (action == 2) flow->close();
        if (action == 4 && !a.incoming.empty()) a.incoming.back()->close();
        if (action == 6 && !a.incoming.empty()) a.incoming.back()->setDeliveryMode(DeliveryMode::kInOrder);
        network.loss = action >> 3 & 1;
        network.run(1 << (action >> 4));
        a.inject(*far, readPacket(input), action == 8 ? a.address : b.address);
    }
    // Gives timers left over from the input a chance to fire before everything is destroyed.
    network.run(140'000);
}

// One node is in the middle of keying, another answers; tags and cookies are the same in every run.
void fuzzHandshake(WireReader& input) {
    Network network;
    Node &a = network.add(), &b = network.add();
    network.taps = false;
    a.call(b);
    // The two lengths stop the handshake at different stages.
    network.run(input.readU8() % 2 ? 10 : 60);
    while (input.remaining()) {
        // Bit 0 picks the receiving node, with the other's address as the sender; the upper six
        // bits are a wait of 0 to 63 ms.
        const uint8_t action = input.readU8();
        (action & 1 ? a : b).injectStartup(action & 2, readPacket(input), action & 1 ? b.address : a.address);
        network.run(action >> 2);
    }
}

void fuzzOptionLists(WireReader& input) {
    // Being static, it makes its keys once and not for every input.
    static const auto server =
        CryptoAdapter::create({.keys = CryptoSettings::Keys::kEphemeral, .hostname = "a"});
    const auto certificate = PeerCertificate::parse(input.read(input.readU8()));
    const ByteView rest = input.rest();
    FlowMetadata::decode(rest);
    if (!certificate) return;
    discriminatorMatches(rest, *certificate);
    server->answerKeyAgreement(*certificate, rest);
    if (const auto initiation = server->startKeyAgreement(*certificate))
        server->finishKeyAgreement(*certificate, rest, *initiation);
}

void fuzzRelay(WireReader& input) {
    struct : TurnClientListener {
        void onAllocated() override {}
        void onAllocationFailed() override {}
        // Hashing reads every byte, so a view that leaves its buffer shows up under a memory
        // checker.
        void onRelayedData(ByteView datagram, const PeerAddress&) override { Sha256::digest(datagram); }
        // Bytes 2 to 19 are the STUN header after the message type, transaction id included. Sent
        // back behind two fuzzed bytes, they let an answer match the last request.
        void sendToServer(ByteView message, const PeerAddress&) override { header = message.substr(2, 18); }
        Bytes header;
    } listener;
    Network network;
    Node& node = network.add();
    TurnClient client(*node.instance, listener);
    client.start(node.address);
    while (input.remaining()) {
        network.run(input.readU8() * 200);
        client.onDatagram(join({input.read(2), listener.header, input.read(input.readU8())}), node.address);
    }
}

}  // namespace
}  // namespace peer::test

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace peer::test;
    // The order is part of the input format: moving an entry changes what saved inputs do.
    constexpr void (*kTargets[])(peer::WireReader&) = {fuzzOpenSession, fuzzHandshake, fuzzOptionLists,
                                                       fuzzRelay};
    peer::WireReader input(asText({data, size}));
    const auto target = kTargets[input.readU8() % std::size(kTargets)];
    target(input);
    return 0;
}
