#include <gtest/gtest.h>

#include "tests/peer/virtual_network.h"

namespace peer::test {
namespace {

using enum ChunkType;
using State = PeerSession::State;
using Times = std::vector<Milliseconds>;

TEST(Opening, RepeatsHellosEverMoreSlowlyAndGivesUp) {
    Network network;
    Node &a = network.add(), &b = network.add(), &stranger = network.add();
    const PeerAddress addresses[] = {stranger.address, *PeerAddress::fromText("10.9.9.9:1")};
    a.instance->openFlowToPeer(b.name(), addresses, {}, 250);
    network.run(9100);
    EXPECT_EQ(a.timesOf(kIHello), (Times{0, 250, 1500, 1750, 4500, 4750, 9000}));
    EXPECT_TRUE(stranger.sent.empty());

    // An answer with somebody else's certificate is none.
    const Bytes tag = a.sent[0].body.substr(a.sent[0].body.size() - 16);
    a.injectStartup(0, chunk(kRHello, field(tag) + field("cookie") + stranger.crypto->ownCertificate().bytes),
                    stranger.address);
    EXPECT_EQ(a.session().state(), State::kOpening);

    Bytes redirect = field(tag);
    for (uint16_t port = 1; port <= 30; ++port)
        redirect += PeerAddress(Bytes(16, 1), port).encode(PeerAddress::Origin::kLocal);
    a.sent.clear();
    a.injectStartup(0, chunk(kRedirect, redirect.substr(0, redirect.size() - 1)), stranger.address);
    network.run(1);
    EXPECT_TRUE(a.sent.empty());
    a.injectStartup(0, chunk(kRedirect, redirect), stranger.address);
    network.run(1);
    EXPECT_EQ(a.sent.size(), 22u);

    network.runUntil([&] { return !a.events.empty(); });
    EXPECT_EQ(network.now - Network::kStart, 95'000u);
    EXPECT_EQ(a.events, "closed:0 ");
    EXPECT_EQ(a.sessionCount(), 0u);
}

TEST(Opening, SurvivesTheLossOfEachStepAndKeepsEarlyPackets) {
    for (const ChunkType lost : {kIHello, kRHello, kIIKeying, kRIKeying}) {
        Network network;
        Node &a = network.add(), &b = network.add();
        network.drops = [&](const Node& sender, const Node::SentChunk& one) {
            return one.type == lost && sender.timesOf(lost).size() == 1;
        };
        const auto flow = a.call(b);
        network.runUntil([&] { return b.sessionCount() > 0; });
        b.instance->openFlowInSession(b.session(), {})->write("early");
        network.runUntil([&] { return flow->session() != nullptr; });
        EXPECT_EQ(network.now - Network::kStart, 1600u);
        EXPECT_EQ(a.messages.size(), lost == kRIKeying);
        EXPECT_EQ(b.session().id(), 2u);  // the first and only
    }
}

TEST(Opening, GetsThroughABadNetwork) {
    for (uint32_t seed = 1; seed <= 60; ++seed) {
        Network network(seed);
        network.jitter = 200;
        network.loss = network.doubles = 0.3;
        Node &a = network.add(), &b = network.add();
        const auto flow = a.call(b);
        ASSERT_TRUE(network.runUntil([&] { return flow->session() != nullptr; }, 60'000)) << seed;
        flow->write("x");
        EXPECT_TRUE(network.runUntil([&] { return !b.messages.empty(); }, 60'000)) << seed;
    }
}

// What a stranger can send who sees nothing of what others send.
struct Stranger {
    // An IIKeying to `node`, with a cookie that this address was given.
    Bytes keying(Node& node, ByteView certificate, const PeerAddress& from) {
        node.injectStartup(0, chunk(kIHello, field(node.crypto->ownCertificate().discriminator()) + "tag"),
                           from);
        network.run(1);
        const Bytes answer = hex(node.lastSent(kRHello));
        WireReader reader(answer);
        reader.readField();
        const Bytes component = crypto.startKeyAgreement(node.crypto->ownCertificate())->component;
        return join(
            {littleEndian32(++lastId), field(reader.readField()), field(certificate), field(component), "X"});
    }
    void call(Node& node, ByteView certificate, const PeerAddress& from) {
        node.injectStartup(0, chunk(kIIKeying, keying(node, certificate, from)), from);
    }

    Network& network;
    const CryptoAdapter& crypto;
    SessionId lastId = 100;
};

TEST(Opening, ACertificateWithoutItsKeysTakesNobodysPlace) {
    Network network;
    Node &a = network.add(), &b = network.add(), &c = network.add();
    const PeerAddress elsewhere = *PeerAddress::fromText("10.9.9.9:1");
    Stranger stranger{network, *c.crypto};
    stranger.call(a, a.crypto->ownCertificate().bytes + Bytes(1, 0), elsewhere);
    EXPECT_EQ(a.sessionCount(), 0u);

    // Neither before b has a session nor while it has one, and not with packets that say nothing.
    for (const char* text : {"first", "second"}) {
        stranger.call(a, b.crypto->ownCertificate().bytes, elsewhere);
        stranger.call(a, b.crypto->ownCertificate().bytes, b.address);
        for (int i = 0; i < 100; ++i) {
            const Bytes noise = *c.crypto->randomBytes(32);
            const SessionId id = a.instance->sessions().byId.all().back()->id();
            a.instance->receivePacket(littleEndian32(id ^ sessionIdOf(noise.substr(0, 8))) + noise,
                                      {elsewhere, 1});
        }
        const auto flow = a.call(b);
        EXPECT_TRUE(network.runUntil([&] { return flow->session() != nullptr; }, 200)) << text;
        flow->write(text);
        network.run(100);
        EXPECT_EQ(b.messages.size(), *text == 'f' ? 1u : 2u) << text;
    }
    const std::shared_ptr<PeerSession> own = b.session().shared_from_this();
    network.run(100'000);
    EXPECT_EQ(a.sessionCount(), 1u);
    EXPECT_TRUE(own->isOpen());
}

TEST(Opening, ManyHalfOpenSessionsKeepNobodyOut) {
    Network network;
    Node &a = network.add(), &b = network.add(), &c = network.add();
    Stranger stranger{network, *c.crypto};
    for (int i = 0; i < 20; ++i)
        stranger.call(a, c.crypto->ownCertificate().bytes, *PeerAddress::fromText("10.9.9.9:1"));
    EXPECT_EQ(a.sessionCount(), 8u);
    network.taps = false;
    const auto flow = b.call(a);
    EXPECT_TRUE(network.runUntil([&] { return flow->session() != nullptr; }, 200));
}

TEST(Opening, ForgedAnswersKeepNobodyFromConnecting) {
    for (const char* source : {"10.9.9.9:1", "10.0.0.2:1935"}) {
        Network network;
        Node &a = network.add(), &b = network.add(), &c = network.add();
        const Bytes component = c.crypto->startKeyAgreement(b.crypto->ownCertificate())->component;
        const auto flow = a.call(b);
        a.onReady = [](SendFlow& ready) { return ready.write("x"), false; };
        flow->requestReadyNotice();
        for (uint32_t i = 0; i < 250 && b.messages.empty(); ++i) {
            const Bytes answer = littleEndian32(i + 2) + field(component + option(0x0e, std::to_string(i)));
            for (const Bytes& forged : {chunk(kCookieChange, field("old") + "new"), chunk(kRIKeying, answer)})
                a.injectStartup(a.session().id(), forged, *PeerAddress::fromText(source));
            network.run(20);
        }
        EXPECT_EQ(b.messages.size(), 1u) << source;
        EXPECT_EQ(b.address, *PeerAddress::fromText("10.0.0.2:1935"));
    }
}

TEST(Opening, AForgedGreetingOnlyDelaysTheTrueOne) {
    Network network;
    Node &a = network.add(), &b = network.add(), &c = network.add();
    const PeerAddress addresses[] = {c.address, b.address};
    const auto flow = a.instance->openFlowToPeer(b.name(), addresses, {});
    network.run(1);
    const Bytes tag = a.sent.at(0).body.substr(a.sent[0].body.size() - 16);
    const Bytes greeting = chunk(kRHello, field(tag) + field("cookie") + b.crypto->ownCertificate().bytes);
    a.injectStartup(0, greeting, c.address);
    const Bytes component = c.crypto->startKeyAgreement(b.crypto->ownCertificate())->component;
    a.injectStartup(a.session().id(), chunk(kRIKeying, littleEndian32(5) + field(component)), c.address);
    a.onReady = [](SendFlow& ready) { return ready.write("x"), false; };
    flow->requestReadyNotice();
    EXPECT_TRUE(network.runUntil([&] { return !b.messages.empty(); }, 10'000));
}

TEST(Opening, TakesACookieOfTheLastPeriodAndChangesAnOlderOne) {
    for (const auto& [wait, changes] : {std::pair(80'000, 0u), {155'000, 1u}}) {
        Network network;
        Node& b = network.add();
        network.run(74'000);
        Node& a = network.add();
        network.drops = [](const Node&, const Node::SentChunk& one) { return one.type == kIIKeying; };
        const auto flow = a.call(b);
        network.run(wait - 74'000);
        b.injectStartup(0, chunk(kIIKeying, hex(a.lastSent(kIIKeying))),
                        *PeerAddress::fromText("10.9.9.9:1"));
        network.run(1);
        EXPECT_EQ(b.sessionCount(), 0u);  // not from another address
        b.sent.clear();
        network.drops = nullptr;
        EXPECT_TRUE(network.runUntil([&] { return flow->session() != nullptr; }));
        EXPECT_EQ(b.timesOf(kCookieChange).size(), changes);
    }
}

TEST(Opening, TwoThatCallEachOtherShareOneSession) {
    for (uint32_t seed = 1; seed <= 60; ++seed) {
        Network network(seed);
        network.jitter = 60;
        Node &a = network.add(), &b = network.add();
        const auto there = a.call(b);
        network.run(seed * 3);
        const auto back = b.call(a);
        network.run(20'000);
        ASSERT_TRUE(there->write("there") && back->write("back")) << seed << a.events << b.events;
        network.run(1000);
        EXPECT_EQ(a.messages.size() + b.messages.size(), 2u) << seed;
        EXPECT_EQ(there->session(), a.incoming.at(0)->session()) << seed;
    }
}

TEST(Opening, AServerIntroducesPeersAndSeesNoneOfTheirData) {
    using Mode = PeerInstance::ForwardedHellos;
    for (const Mode mode : {Mode::kAnswer, Mode::kRedirect, Mode::kIgnore}) {
        Network network;
        Node &server = network.add({.keys = CryptoSettings::Keys::kEphemeral}), &a = network.add(),
             &b = network.add();
        server.onHello = [&](ByteView name, ByteView tag, const Path& from) {
            server.instance->forwardIHello(name, tag, from.address);
        };
        b.instance->settings.forwardedHellos = mode;
        for (Node* node : {&a, &b})
            node->instance->openFlowToPeer({.ancillary = "url"}, {&server.address, 1}, {});
        network.run(1000);
        const auto flow = a.instance->openFlowToPeer(b.name(), {&server.address, 1}, {});
        network.run(1000);
        flow->write("direct");
        network.run(1000);
        EXPECT_EQ(b.messages.size(), mode != Mode::kIgnore);
        EXPECT_EQ(b.timesOf(kRedirect).size(), mode == Mode::kRedirect);
        EXPECT_TRUE(server.incoming.empty());
    }
}

TEST(Session, FollowsAnAddressThatAnswersItsProbeAndNoOther) {
    Pair pair;
    auto& [network, a, b, flow] = pair;
    flow->write("one");
    network.run(2000);
    const PeerAddress home = a.address, elsewhere = *PeerAddress::fromText("10.9.9.9:1");
    for (int i = 0; i < 2; ++i) b.inject(a.session(), "", elsewhere);
    network.run(1);
    EXPECT_EQ(b.timesOf(kPing).size(), 1u);
    const Bytes reply = chunk(kPingReply, hex(b.lastSent(kPing)));
    b.inject(a.session(), reply + chunk(kCloseRequest, ""), *PeerAddress::fromText("10.9.9.9:2"));
    network.run(133'000);
    b.inject(a.session(), reply, elsewhere);
    EXPECT_EQ(b.session().path().address, home);

    a.address = *PeerAddress::fromText("[::7]:7");
    flow->write("two");
    network.run(5000);
    EXPECT_EQ(b.session().path().address, a.address);
    EXPECT_EQ(b.events, "moved ");
    EXPECT_EQ(a.session().transmission().bytesInFlight(), 0u);
}

TEST(Session, ClosesInEachOfItsWays) {
    struct Case {
        CloseReason reason;
        bool isHeard;
        size_t requests;
        Milliseconds nearGone, farGone;
    };
    for (const Case& c : {Case{CloseReason::kGraceful, true, 1, 50, 19'025},
                          {CloseReason::kAbort, true, 0, 0, 25},
                          {CloseReason::kGraceful, false, 18, 90'000, 0}}) {
        Pair pair;
        pair.flow->write("x");
        pair.network.run(1000);
        pair.network.loss = !c.isHeard;
        const Milliseconds start = pair.network.now;
        pair.a.instance->close(c.reason);
        pair.network.runUntil([&] { return pair.a.events == "closed:0 shutdown "; });
        EXPECT_EQ(pair.network.now - start, c.nearGone);
        EXPECT_EQ(pair.a.timesOf(kCloseRequest).size(), c.requests);
        EXPECT_FALSE(pair.a.call(pair.b));
        if (!c.isHeard) continue;
        pair.network.runUntil([&] { return pair.b.sessionCount() == 0; });
        EXPECT_EQ(pair.network.now - start, c.farGone);
        EXPECT_EQ(pair.b.events, "broken ");
    }
}

TEST(Session, EndsWhenIdleOrUnansweredAndLivesOnKeepalives) {
    Pair idle;
    idle.flow->close();
    idle.network.run(299'900);
    EXPECT_TRUE(idle.a.session().isOpen());
    idle.network.run(20'000);
    EXPECT_EQ(idle.a.sessionCount() + idle.b.sessionCount(), 0u);

    Pair pair;
    pair.flow->write("x");
    pair.flow->session()->setLimits({.keepaliveInterval = 60'000});
    pair.network.run(630'000);
    EXPECT_EQ(pair.b.timesOf(kPingReply).size(), 11u);  // one when it opened
    pair.network.loss = 1;
    pair.network.run(145'000);
    EXPECT_EQ(pair.a.events, "");
    pair.network.run(20'000);
    EXPECT_EQ(pair.a.events, "closed:0 ");
}

TEST(Congestion, FollowsItsNumbers) {
    RoundTrip trip;
    const std::pair<Milliseconds, Milliseconds> samples[] = {{200, 601}, {400, 726}};
    for (const auto& [sample, timeout] : samples) {
        trip.addSample(sample);
        EXPECT_EQ(trip.timeout(), timeout);
    }
    trip.forget();
    trip.addSample(0);
    EXPECT_EQ(trip.timeout(), 250u);
    trip.backOff();
    EXPECT_EQ(trip.timeout(), 354u);
    for (int i = 0; i < 12; ++i) trip.backOff();
    EXPECT_EQ(trip.timeout(), 10'000u);

    using enum CongestionWindow::Growth;
    CongestionWindow window;
    window.onAcknowledged(3000, 0, kNormal);
    window.onAcknowledged(4000, 2000, kNormal);
    EXPECT_EQ(window.size(), 3072u + 1500);
    const std::pair<size_t, size_t> losses[] = {
        {70'000, 61'250}, {60'000, 30'000}, {4000, 3072}, {32'000, 16'000}};
    for (const auto& [inFlight, size] : losses) {
        window.onLoss(inFlight, false);
        EXPECT_EQ(window.size(), size);
    }
    window.onAcknowledged(16'500, 14'000, kNormal);
    EXPECT_EQ(window.size(), 16'096u);
    window.onAcknowledged(16'500, 15'900, kGentle);  // with the 500 left over
    EXPECT_EQ(window.size(), 16'112u);
    window.onTimeout(true);
    EXPECT_EQ(window.size(), 1024u);
}

}  // namespace
}  // namespace peer::test
