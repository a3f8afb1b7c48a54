/*
 * Checks how flows carry, order, drop and acknowledge messages between two nodes on a simulated
 * network with a virtual clock in milliseconds. Some tests drive a real sender: feed() writes from
 * the ready notice, and the network is then run until the receiver has recorded enough. Others
 * write chunks by hand with data() and inject them, which allows any order, gap or flag, then
 * compare the messages delivered and the bytes of the last acknowledgement.
 */
#include <gtest/gtest.h>

#include <map>

#include "peer/flow/synchronizer.h"
#include "tests/peer/virtual_network.h"

namespace peer::test {
namespace {

using enum ChunkType;
using Messages = std::vector<Bytes>;

// A fragment with its flow's options, as a sender of any manners may write it.
Bytes data(uint64_t number, uint8_t flags, ByteView text, uint64_t forward = 0, uint64_t flow = 9,
           ByteView options = {}) {
    // The third number is the distance back to the last number the receiver need not wait for. The
    // default forward of 0 gives up nothing, while data(3, 0, "c", 1) writes 2 and so gives up
    // number 1. Vlu(0) ends the options; without it the text would be read as more of them.
    return chunk(kUserData,
                 join({bigEndian(flags | kHasOptions, 1), Vlu(flow), Vlu(number), Vlu(number - forward),
                       option(0, FlowMetadata().encode()), options, Vlu(0), text}));
}

// Writes them as there is room, and closes the flow after the last.
void feed(Pair& pair, const Messages& messages, const MessageLifetimes& lifetimes = {}) {
    // The callback refers to the messages, so they must outlive the sending, and there must be at
    // least one. A call after the last write would index past the end.
    pair.a.onReady = [&messages, lifetimes, next = size_t(0)](SendFlow& flow) mutable {
        flow.write(messages[next++], lifetimes);
        if (next == messages.size()) flow.close();
        return true;
    };
    pair.flow->requestReadyNotice();
}

// The index in front, high byte first, makes the messages differ and keeps the list sorted, which
// the test that drops messages relies on. longest must not be 0.
Messages makeMessages(std::mt19937& random, size_t count, size_t longest) {
    Messages messages;
    for (size_t i = 0; i < count; ++i) {
        Bytes& message = messages.emplace_back(bigEndian(i, 2));
        for (size_t size = random() % (random() % 4 ? 60 : longest); size--;) message += char(random());
    }
    return messages;
}

TEST(Flow, CarriesMessagesWholeAndInOrderAcrossABadNetwork) {
    for (uint32_t seed = 1; seed <= 60; ++seed) {
        Pair pair(seed, {.priority = Priority(seed % 4)});
        Network& network = pair.network;
        network.taps = false, network.loss = seed % 5 * 0.05, network.doubles = 0.05,
        network.jitter = seed % 3 * 40;
        // Messages can reach 2 + 5999 bytes, so with 3000 bytes of room some have to pass that are
        // larger than the receiver's capacity.
        pair.b.capacity = seed % 2 ? 130048 : 3000;
        const Messages messages = makeMessages(network.random, 150, 6000);
        feed(pair, messages);
        network.run(1500);
        pair.a.address.setPort(7);
        ASSERT_TRUE(network.runUntil([&] { return pair.b.events.ends_with("complete "); })) << seed;
        ASSERT_TRUE(pair.b.messages == messages) << seed;
        network.run(600'000);
        EXPECT_EQ(pair.a.sessionCount() + pair.b.sessionCount(), 0u) << seed;
        // Once the sessions are gone, the test's own two pointers must be the last owners; a
        // higher count means something still holds a flow.
        EXPECT_EQ(pair.flow.use_count() + pair.b.incoming[0].use_count(), 2) << seed;
    }
}

TEST(Flow, DropsWholeMessagesWhoseLifeIsOverAndStillEnds) {
    for (uint32_t seed = 1; seed <= 90; ++seed) {
        const MessageLifetimes lifetimes[] = {
            {.unsent = 300}, {.sent = 100}, {.unsent = 1000, .sendOnce = true}};
        Pair pair(seed);
        pair.network.taps = false, pair.network.loss = 0.2, pair.network.jitter = 30;
        const Messages messages = makeMessages(pair.network.random, 200, 5000);
        feed(pair, messages, lifetimes[seed % 3]);
        ASSERT_TRUE(pair.network.runUntil([&] { return pair.b.events == "complete "; })) << seed;
        EXPECT_LT(pair.b.messages.size(), messages.size()) << seed;
        // A message cut short or joined to another would not be found among those sent. includes()
        // needs both lists sorted, which the index in front provides.
        EXPECT_TRUE(std::ranges::includes(messages, pair.b.messages) &&
                    std::ranges::is_sorted(pair.b.messages))
            << seed;
    }
}

TEST(Flow, TakesTheTimeThatItsRulesPromise) {
    struct Case {
        size_t messageCount;
        Milliseconds delay;
        double loss, expected;
    };
    for (const Case& c :
         {Case{1000, 25, 0, 750}, {1000, 25, 0.01, 4400}, {1000, 25, 0.05, 9800}, {100, 100, 0, 1600}}) {
        std::vector<double> times;
        for (uint32_t seed = 1; seed <= 12; ++seed) {
            Pair pair(seed);
            pair.network.taps = false, pair.network.delay = c.delay, pair.network.loss = c.loss;
            const Messages messages(c.messageCount, Bytes(1000, 'x'));
            const Milliseconds start = pair.network.now;
            feed(pair, messages);
            pair.network.runUntil([&] { return pair.b.messages.size() == messages.size(); });
            times.push_back(double(pair.network.now - start));
        }
        std::ranges::sort(times);
        // The seventh of twelve sorted times stands for the median, so a few unlucky seeds do not
        // matter. For 750 ms, 500 to 1000 will pass.
        EXPECT_NEAR(times[6], c.expected, c.expected / 3) << c.loss;
    }
}

TEST(SendFlow, CutsMessagesAndReadsBothKindsOfAcknowledgement) {
    Pair pair(1, {.metadata = FlowMetadata{FlowMetadata::Kind::kAsCompleted, 300}});
    auto& [network, a, b, flow] = pair;
    network.loss = 1;
    a.sent.clear();
    for (const size_t size : {1158, 0, 1, 1, 1}) flow->write(Bytes(size, 'a'));
    network.run(1);
    std::string chunks;
    for (const auto& one : a.sent) chunks += toHex(one.body.substr(0, 13)) + " ";
    // The first message is cut in two, and 206161 carries its last two bytes. The first chunk
    // names flow 2, number 1, offset 1 and the metadata, where 822c is 2 * 128 + 44 = 300. The
    // short chunks take their numbers, 2 to 5, from their place behind it. Number 6 has a full
    // header and repeats the metadata, as nothing is acknowledged yet.
    EXPECT_EQ(chunks, "900201010600544305822c0061 206161 00 0061 0061 800206060600544305822c0061 ");

    // Fragments 1 to 6 hold 1156, 2, 0, 1, 1 and 1 bytes, and the totals add up from one row to
    // the next. In bitmap 05, bit 0 is number 2 and bit 2 is number 4: 2 + 1 = 3 bytes. Ranges
    // store counts less one, so 03 01 is four missing, then 5 and 6 received, which makes 5.
    const std::pair<Bytes, uint64_t> acks[] = {
        {chunk(kRangeAck, hex("02 7f 07")), 0},                          // not yet sent
        {chunk(kRangeAck, hex("02 7f 00 81ffffffffffffffff7f 00")), 0},  // wraps
        {chunk(kBitmapAck, hex("02 7f 00 05")), 3},
        {chunk(kRangeAck, hex("02 7f 00 03 01")), 5},
        {chunk(kRangeAck, hex("02 7f 06")), 1161},
    };
    for (const auto& [ack, total] : acks) {
        a.inject(b.session(), ack, b.address);
        EXPECT_EQ(flow->statistics().totalBytes(), total) << toHex(ack);
    }
    flow->close();
    EXPECT_FALSE(flow->write("late"));
    network.run(1);
    // Flow 2, number 7, offset 1: everything up to 6 is settled. The metadata is no longer sent,
    // now that the flow has been acknowledged.
    EXPECT_EQ(a.lastSent(kUserData), "03020701");
}

TEST(Flow, WaitsForAHeldReceiverAndLetsUrgentFlowsPass) {
    Pair pair;
    auto& [network, a, b, flow] = pair;
    b.capacity = 4096, b.mode = DeliveryMode::kHeld;
    const Messages messages(300, Bytes(1000, 'x'));
    feed(pair, messages);
    network.run(200'000);
    EXPECT_LT(b.incoming[0]->statistics().totalBytes(), 10'000u);
    const auto probes = a.timesOf(kBufferProbe);
    EXPECT_EQ(probes.at(2) - probes.at(1), 1999u);

    b.incoming[0]->setDeliveryMode(b.mode = DeliveryMode::kInOrder);
    network.runUntil([&] { return b.messages.size() >= 20; });
    a.instance->openFlowInSession(a.session(), {.priority = kHighestPriority})->write("urgent");
    network.runUntil([&] { return b.messages.back() == "urgent"; });
    EXPECT_LT(b.messages.size(), 30u);
    EXPECT_EQ(b.instance->timeCritical().receiving, 1);
    network.run(20'000);
    EXPECT_EQ(b.messages.size(), 301u);
    EXPECT_EQ(b.instance->timeCritical().receiving + a.instance->timeCritical().sending, 0);
}

TEST(Flow, IsAnsweredOrRejected) {
    Pair pair;
    auto& [network, a, b, flow] = pair;
    flow->write("question");
    network.run(1000);
    const auto answer = b.instance->openFlowInSession(b.session(), {.metadata = FlowMetadata{.streamId = 5}});
    EXPECT_TRUE(answer->setReturnFlow(*b.incoming[0]) && answer->write("answer"));
    network.run(1000);
    EXPECT_EQ(a.incoming.at(0)->returnFlow(), flow.get());
    EXPECT_EQ(a.incoming[0]->metadata().streamId, 5u);

    b.incoming[0]->reject(77);
    network.run(1000);
    b.accepts = false;
    a.instance->openFlowInSession(a.session(), {})->write(Bytes(50'000, 'x'));
    a.instance->openFlowInSession(a.session(), {.metadata = std::nullopt})->write("nameless");
    network.run(200'000);
    EXPECT_EQ(a.events, "closed:77 closed:0 closed:0 ");
    EXPECT_EQ(b.incoming.size(), 2u);
    network.loss = 1;  // the rejection was answered: a short silence long after it ends nothing
    answer->write("still there");
    network.run(10'000);
    EXPECT_TRUE(answer->isOpen());
}

TEST(RecvFlow, DeliversAndAcknowledgesByItsRules) {
    using enum DeliveryMode;
    struct Case {
        DeliveryMode mode;
        Bytes chunks;
        Messages delivered;
        const char* ack;
    };
    // Flag 0x10 begins a message, 0x20 ends it, 0x30 is a middle piece, 0 a whole message, and
    // 0x01 ends the flow. An acknowledgement holds the flow, the free space in units of 1024 bytes
    // (7d is 7f less the 2048 held) and the number up to which nothing is awaited. Then come
    // missing and received counts, each less one: 0a 0002 0100 is all up to 10, 11 missing, 12 to
    // 14 received, 15 and 16 missing, 17 received.
    const Case cases[] = {
        {kInOrder, data(1, 0x10, "a") + data(3, 0x20, "c") + data(2, 0x30, "b"), {"abc"}, "097f03"},
        {kInOrder, data(2, 0, "b") + data(2, 0, "b"), {}, "097f000000"},
        {kInOrder, data(2, 0, "b") + data(3, 0, "c", 1), {"b", "c"}, "097f03"},
        {kAsCompleted, data(3, 0x20, "c") + data(2, 0x10, "b") + data(1, 0, "a"), {"bc", "a"}, "097f03"},
        {kHeld, data(1, 0, Bytes(2048, 'a')), {}, "097d01"},
        {kInOrder,
         data(12, 0, "", 10) + chunk(kNextUserData, hex("00")) + data(14, 0, "") + data(17, 0, ""),
         {},
         "097f0a00020100"},
        {kInOrder, data(1, 0x10, "a") + data(3, 0x20, "c", 2) + data(4, 0, "d"), {"d"}, "097f04"},
        {kInOrder, data(1, 0x10, "a") + data(2, 0x10, "b") + data(3, 0x20, "c"), {"bc"}, "097f03"},
        {kInOrder, data(1, 0x01, "a") + data(2, 0, "b"), {"a"}, "097f01"},
        {kInOrder,
         data(1, 0, "a") + chunk(kPing, "") + chunk(kNextUserData, hex("00")) + data(2, 0, "b"),
         {"a"},
         "097f01"},
        {kInOrder,
         data(UINT64_MAX - 1, 0, "a", UINT64_MAX - 2) + chunk(kNextUserData, hex("00")),
         {"a"},
         "097f81ffffffffffffffff7e"},
        {kInOrder, data(1, 0, "a", 0, 9, option(0x2000)), {"a"}, "097f01"},
        {kInOrder, data(1, 0, "a", 0, 9, option(0x1fff)), {}, "090001"},
        {kInOrder, data(1, 0, "a", 0, 9, option(0x0a, "\7")), {}, "090001"},
    };
    // Option 0x2000 is passed over, but 0x1fff refuses the flow, which shows as no space in
    // 090001. A kNextUserData counts on from the data chunk right before it, so a ping in between
    // spoils it and the data after it.
    for (const Case& c : cases) {
        Pair pair;
        pair.b.mode = c.mode;
        pair.inject(c.chunks);
        EXPECT_EQ(pair.b.messages, c.delivered) << &c - cases;
        EXPECT_EQ(pair.b.lastSent(kRangeAck), c.ack) << &c - cases;
    }
}

TEST(RecvFlow, AcknowledgesEverySecondPacketAtOnceAndASingleOneLater) {
    Pair pair;
    for (uint64_t number = 1; number <= 4; ++number) pair.inject(data(number, 0, ""));
    pair.network.run(1000);
    // The first packet is answered at once and the second waits for the third. The fourth has no
    // partner, so its answer comes 200 ms after the one before.
    EXPECT_EQ(pair.b.timesOf(kRangeAck), (std::vector<Milliseconds>{100, 102, 302}));
}

TEST(RecvFlow, HoldsOnlySoMuchForASenderThatIgnoresTheWindow) {
    Pair pair;
    pair.network.taps = false;
    const auto send = [&](ByteView chunks) { pair.b.inject(pair.a.session(), chunks, pair.a.address); };
    // With each odd number missing, nothing can be delivered and each byte is a range of its own
    // to remember.
    for (uint64_t i = 1; i <= 5000; ++i) send(data(2 * i, 0, "x", 0, 1));
    EXPECT_EQ(pair.b.incoming[0]->statistics().totalBytes(), 4096u);
    const Bytes piece(8000, 'x');
    for (uint64_t flow = 2; flow <= 6; ++flow) {
        // The message begins but does not end: 2200 * 8000 bytes exceed the 16 MiB one flow may
        // hold, and five such flows would exceed the 64 MiB of the session.
        for (uint64_t number = 1; number <= 2200; ++number)
            send(data(number, number == 1 ? 0x10 : 0x30, piece, 0, flow));
        EXPECT_LE(pair.b.incoming.back()->statistics().totalBytes(), 16u << 20);
    }
    EXPECT_NEAR(pair.b.session().flows().heldWeight, (64 << 20) - 4096, 4096);
    for (uint64_t flow = 7; flow <= 1100; ++flow) send(data(1, 0, "", 0, flow));
    EXPECT_EQ(pair.b.incoming.size(), 1024u);
    for (const auto& flow : pair.b.incoming) flow->close();
    EXPECT_EQ(pair.b.session().flows().heldWeight, 0u);
}

TEST(RecvFlow, MayBeEndedFromInsideItsListener) {
    const std::function<void(RecvFlow&)> endings[] = {
        [](RecvFlow& flow) { flow.close(); },
        [](RecvFlow& flow) { flow.session()->close(CloseReason::kAbort); },
        [](RecvFlow& flow) { flow.session()->instance().close(CloseReason::kGraceful); },
    };
    for (const auto& end : endings) {
        Pair pair;
        pair.b.onMessage = [&](RecvFlow& flow, const auto& message) {
            end(flow);
            // This drops the test's own pointer to the flow during the flow's callback; the
            // message must stay readable until the callback returns.
            pair.b.incoming.clear();
            EXPECT_EQ(message, "ab");
        };
        // Number 1 comes third and makes "ab" and "c" ready together, so ending the flow inside
        // the first must stop what follows.
        pair.inject(data(3, 0, "c") + data(2, 0x20, "b") + data(1, 0x10, "a") + data(4, 1, "d"));
        pair.network.run(200'000);
        EXPECT_EQ(pair.b.messages.size(), 1u);
    }
}

TEST(FlowSynchronizer, HoldsFlowsUntilAllHaveArrivedOrEnded) {
    Pair pair;
    FlowSynchronizer synchronizer;
    std::map<RecvFlow*, uint64_t> eventsOf;
    pair.b.onMessage = [&](RecvFlow& flow, ByteView message) {  // a digit is an event for so many flows
        if (std::isdigit(message[0])) synchronizer.onSyncEvent(flow, ++eventsOf[&flow], message[0] - '0');
    };
    pair.inject(data(1, 0, "3", 0, 1) + data(2, 0, "a", 0, 1) + data(1, 0, "3", 0, 2) +
                data(2, 0, "b", 0, 2));
    EXPECT_EQ(pair.b.messages, (Messages{"3", "3"}));
    pair.inject(data(1, 0, "3", 0, 3));
    // The third flow completes the event for three, which frees "a" and "b" as well: 3 + 2 = 5
    // messages.
    EXPECT_EQ(pair.b.messages.size(), 5u);

    pair.b.messages.clear();
    pair.inject(data(3, 0, "5", 0, 1) + data(4, 0, "2", 0, 1) + data(5, 0, "c", 0, 1));
    EXPECT_EQ(pair.b.messages, (Messages{"5", "2"}));
    pair.b.incoming[1]->close();
    synchronizer.onFlowEnded();
    pair.network.run(1);
    EXPECT_EQ(pair.b.messages.back(), "c");
}

TEST(FlowStatistics, FadeInAndOut) {
    FlowStatistics statistics(0);
    statistics.account(10'000, 3, 1, 100, 1);
    // The ratio 0.875 is halfway between 3 / (3 + 1) = 0.75 and the 1 that remains once everything
    // has faded.
    const std::tuple<Milliseconds, double, double> cases[] = {
        {2500, 2000, 0.875}, {7500, 1000, 0.875}, {10'001, 0, 1}};
    for (const auto& [time, rate, ratio] : cases) {
        EXPECT_DOUBLE_EQ(statistics.rate(time), rate);
        EXPECT_DOUBLE_EQ(statistics.ratio(time, 1), ratio);
    }
    // Accounting for nothing still moves the statistics on: at the same moment the rate falls from
    // 1000 to 500.
    statistics.account(0, 0, 0, 7500, 1);
    EXPECT_DOUBLE_EQ(statistics.rate(7500), 500);
}

}  // namespace
}  // namespace peer::test
