#include <gtest/gtest.h>

#include <cstdio>

#include "tests/peer/sockets/endpoint.h"

namespace peer::test {
namespace {

bool comes(std::promise<void>& event) {
    return event.get_future().wait_for(std::chrono::seconds(120)) == std::future_status::ready;
}

void expectTransfer(Endpoint& sender, Endpoint& receiver, const PeerAddress& address) {
    constexpr size_t kCount = 500;
    const auto message = [](size_t i) { return Bytes(i * 7, char(i)); };
    std::promise<void> done;
    size_t written = 0, read = 0;
    receiver.loop->call([&] {
        receiver.received = [&](RecvFlow&, ByteView data) {
            EXPECT_TRUE(data == message(read));
            if (++read == kCount) done.set_value();
        };
    });
    sender.loop->post([&] {
        sender.ready = [&](SendFlow& flow) { return flow.write(message(written)) && ++written < kCount; };
        sender.connect(receiver.name(), address);
    });
    EXPECT_TRUE(comes(done));
    sender.stop();
    receiver.stop();
}

TEST(NetworkIoThread, CarriesMessagesBetweenTwoSockets) {
    Endpoint a, b;
    a.start(), b.start();
    expectTransfer(a, b, loopback(b.port));
}

// By hand, with ZINDO_RELAY=127.0.0.1:34780 and
// turnserver -n --no-auth --no-tls --no-dtls --no-cli -L 127.0.0.1 -E 127.0.0.1 -p 34780
// --allow-loopback-peers --server-relay
TEST(NetworkIoThread, CarriesMessagesThroughARelay) {
    const char* server = std::getenv("ZINDO_RELAY");
    if (!server) GTEST_SKIP() << "ZINDO_RELAY names no TURN server";
    Endpoint a, b;
    b.loop->useRelay({PeerAddress::fromText(server).value()});
    a.start(), b.start();
    expectTransfer(a, b, b.relayed.get_future().get());
}

TEST(NetworkIoThread, RunsJobsInOrderAndLeavesNoCallerWaiting) {
    Endpoint endpoint;
    NetworkIoThread& loop = *endpoint.loop;
    int posted = 0;
    for (int i = 0; i < 100'000; ++i)
        loop.post([&, i] { posted += posted == i; });  // more than a pipe would take
    endpoint.start();
    loop.wake();
    EXPECT_TRUE(loop.call([&] { EXPECT_TRUE(loop.call([&] { EXPECT_EQ(endpoint.wakes, 1); })); }));
    EXPECT_EQ(posted, 100'000);

    int run = 0;
    std::atomic<int> confirmed = 0;
    std::vector<std::jthread> callers;
    for (int i = 0; i < 4; ++i) {
        callers.emplace_back([&] {
            while (loop.call([&] {
                if (++run == 200) loop.detach();
            }))
                ++confirmed;
        });
    }
    EXPECT_TRUE(endpoint.result.get());
    callers.clear();
    EXPECT_EQ(confirmed, run);
}

TEST(SecondImplementation, SpeaksWithUsInBothRoles) {
    for (const bool kitServes : {true, false}) {
        Endpoint endpoint;
        std::promise<void> done;
        endpoint.ready = [](SendFlow& flow) { return flow.write("question"), false; };
        endpoint.received = [&](RecvFlow& flow, ByteView data) {
            if (data == "greeting")
                return endpoint.loop->instance().openFlowInSession(*flow.session(), {})->requestReadyNotice();
            EXPECT_EQ(data, "QUESTION");
            EXPECT_TRUE(flow.returnFlow());
            EXPECT_EQ(flow.metadata().streamId, 3u);
            done.set_value();
        };
        const std::string role =
            kitServes ? "serve"
                      : join({"call ", std::to_string(endpoint.port), " ", endpoint.crypto->ownPeerIdText()});
        FILE* kit = popen(("/usr/bin/python3 -B '" KIT_FOLDER "/kit_partner.py' " + role).c_str(), "r");
        if (kitServes) {
            uint16_t port = 0;
            ASSERT_EQ(std::fscanf(kit, "%hu", &port), 1);
            endpoint.connect({.ancillary = "url"}, loopback(port));
        }
        endpoint.start();
        EXPECT_TRUE(comes(done));
        endpoint.stop();
        EXPECT_EQ(pclose(kit), 0);
    }
}

}  // namespace
}  // namespace peer::test
