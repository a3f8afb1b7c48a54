/*
 * Plays the server for a TurnClient on a virtual network and checks what the client sends and
 * reports. The fixture is the client's listener: it records outgoing messages and keeps the id of
 * the latest one, which message() puts into the replies. Events and messages gather in texts that
 * are compared at the end. Time advances through network.run(), so requests and refreshes can be
 * checked to the millisecond.
 */
#include "peer/core/turn_client.h"

#include <gtest/gtest.h>

#include "tests/peer/virtual_network.h"

namespace peer::test {
namespace {

struct TurnTest : testing::Test, TurnClientListener {
    void onAllocated() override { events += "allocated "; }
    void onAllocationFailed() override { events += "failed "; }
    void onRelayedData(ByteView datagram, const PeerAddress& from) override {
        events += join({datagram, "@", from.toText(), " "});
    }
    void sendToServer(ByteView message, const PeerAddress&) override {
        // Bytes 8 to 19 are the transaction id. It is left out of the record because it differs
        // between runs.
        id = message.substr(8, 12);
        sent.push_back(toHex(message.substr(0, 8)) + " " + toHex(message.substr(20)));
    }
    Bytes message(const char* type, const std::string& attributes) const {
        return hex(type) + bigEndian(hex(attributes).size(), 2) + hex("2112a442") + id + hex(attributes);
    }

    // Port and address are combined by XOR with the cookie 2112a442: a147 ^ 2112 is 8055, or
    // 32853, and e112a643 becomes c0000201.
    const std::string address = "0008 0001 a147 e112a643";  // 192.0.2.1:32853, from RFC 5769
    const PeerAddress server = *PeerAddress::fromText("10.0.0.9:3478");
    Network network;
    TurnClient client{*network.add().instance, *this};
    std::string events;
    std::vector<std::string> sent;
    Bytes id;
};

TEST_F(TurnTest, AllocatesRelaysRefreshesAndReleases) {
    client.setSoftware("Zindo");
    client.start(server);
    network.run(1);
    EXPECT_FALSE(client.sendData("early", server));
    client.onDatagram(message("0103", "0016" + address + "000d 0004 00000258"), server);
    EXPECT_EQ(client.relayedAddress().value().toText(), "192.0.2.1:32853");
    client.sendData("a", *client.relayedAddress());
    // A relayed message without the data attribute 0013 is dropped, so just the next one shows up
    // in the events.
    client.onDatagram(message("0017", "0012" + address), server);
    client.onDatagram(message("0017", "0013 0001 62000000 0012" + address), server);
    EXPECT_EQ(events, "allocated b@192.0.2.1:32853 ");
    // The lifetime granted is 0x258, or 600 seconds. The refresh leaves 526 seconds after the
    // grant, and not a millisecond before.
    network.run(525'999);
    EXPECT_EQ(sent.size(), 2u);
    network.run(1);
    // Closing sends a refresh with lifetime zero, the last entry below, which releases the
    // allocation.
    client.close();
    EXPECT_EQ(sent, (std::vector<std::string>{"000300142112a442 0019000411000000802200055a696e646f000000",
                                              "001600142112a442 001200080001a147e112a6430013000161000000",
                                              "000400002112a442 ", "000400082112a442 000d000400000000"}));
}

TEST_F(TurnTest, FailsWithoutASuccessThatIsSoundAndTheServers) {
    client.start(server);
    network.run(1);
    // None of these replies may count: one from another address, one that carries an error, one of
    // family 2 with just four address bytes, one without an address and one with a changed id.
    client.onDatagram(message("0103", "0016" + address), *PeerAddress::fromText("10.0.0.8:3478"));
    client.onDatagram(message("0103", "0016" + address + "0009 0004 00000401"), server);
    client.onDatagram(message("0103", "0016 0008 0002 a147 e112a643"), server);
    client.onDatagram(message("0103", ""), server);
    id[5] ^= 1;
    client.onDatagram(message("0103", "0016" + address), server);
    network.run(60'000);
    EXPECT_EQ(events, "failed ");
    // Eight sends show that the replies above didn't end the attempt early.
    EXPECT_EQ(sent.size(), 8u);
}

}  // namespace
}  // namespace peer::test
