/*
 * Checks how players pass messages through one block of shared memory, first on the bare block and
 * then with whole movies. The Exchange tests call LocalExchange on a vector and hand it the time
 * as a number, so nothing there waits. The Players tests build movies from source, open them in
 * one Application, step the host and compare what the movies trace. Those traces gather in a
 * single string that is searched from its start, so a test clears it before it waits for the same
 * words again. Other players are played by a forked process that kills itself, or by the test
 * opening the shared memory directly.
 */
#include "net/local/local_connection.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "net/amf/stream.h"
#include "odc/odc.h"
#include "platform/headless/headless.h"
#include "platform/shell/application.h"
#include "platform/shell/standalone_player.h"

namespace {

// The order counts: the values are passed to the exchange as plain numbers, index the columns of
// the table in the first test, and are walked from kRemote to kLocalTrusted.
enum Sandbox { kRemote, kLocalWithFile, kLocalWithNetwork, kLocalTrusted };
using Posted = LocalExchange::Posted;

// The shortest message the exchange can deliver: it holds nothing but the listener's name as an
// AMF string, which is the part that post() and isMessageFor() go by.
std::vector<uint8_t> messageTo(const char* name) {
    AmfDataWriter out;
    out.writeStringValue(name);
    return out.bytes;
}

class Exchange : public testing::Test {
  protected:
    // These three fields rely on being initialised in this order: the block exists, prepare() sets
    // it up, and then exchange_ is laid over it. The vector must not change its size afterwards,
    // because exchange_ goes on working in its bytes.
    std::vector<uint8_t> memory_ = std::vector<uint8_t>(LocalExchange::kSize);
    bool isReady_ = LocalExchange::prepare(memory_);
    LocalExchange exchange_{memory_};
};

TEST_F(Exchange, NamesAreSeenFromTheSandboxesThatMaySpeakToThem) {
    EXPECT_TRUE(exchange_.addName("_file", kLocalWithFile, 3) && exchange_.addName("_net", kRemote, 4) &&
                exchange_.addName("_all", kLocalTrusted, 3));
    // A 0 means that the name can't be seen from that sandbox; other numbers are the protocol
    // given to addName(). So "_FILE" finds "_file" in spite of its case, with 3 for kLocalWithFile
    // and kLocalTrusted and 0 for the other two, while the empty braces of "_no" stand for four
    // zeros.
    const struct {
        const char* name;
        int protocols[4];  // by the sandbox that looks
    } kCases[] = {{"_FILE", {0, 3, 0, 3}}, {"_net", {4, 0, 4, 4}}, {"_all", {3, 3, 3, 3}}, {"_no", {}}};
    for (const auto& each : kCases) {
        for (int from = kRemote; from <= kLocalTrusted; ++from)
            EXPECT_EQ(exchange_.protocolOf(each.name, from), each.protocols[from]) << each.name << from;
    }
    // Case makes no new name, so this one counts as taken by "_net".
    EXPECT_FALSE(exchange_.addName("_Net", kRemote, 3));
    EXPECT_TRUE(exchange_.removeName("_file", kLocalWithFile));
    // "_all" was entered after the name just removed, and has to be found across the gap.
    EXPECT_EQ(exchange_.protocolOf("_all", kRemote), 3);
    // Adds names until one is refused. Neither the crowd nor the refusal may harm what was entered
    // before.
    while (exchange_.addName("_" + std::to_string(rand()), kRemote, 3)) {
    }
    EXPECT_EQ(exchange_.protocolOf("_all", kRemote), 3);
}

TEST_F(Exchange, AMessageWaitsForItsListenerButNotForEver) {
    exchange_.addName("_a", kRemote, 3);
    // Whether anybody listens is settled before the protocol matters: with no "_b" entered, the 0
    // given here is not what gets reported.
    EXPECT_EQ(exchange_.post(messageTo("_b"), kRemote, 0, 10), Posted::kNobodyListens);
    EXPECT_EQ(exchange_.post(messageTo("_A"), kRemote, 3, 10), Posted::kSent);
    // There is room for one message at a time, so a second is turned away until the first is
    // taken, even though it comes from the same sandbox and goes to the same listener.
    EXPECT_EQ(exchange_.post(messageTo("_a"), kRemote, 3, 11), Posted::kBusy);
    EXPECT_TRUE(exchange_.isMessageFor("_a") && !exchange_.isMessageFor("_b"));
    // The message was posted at 10 and is now exactly 5000 old, which is still young enough to be
    // kept. It then comes out byte for byte, with the capital A its sender wrote.
    exchange_.dropStaleMessage(5010);
    EXPECT_EQ(exchange_.takeMessage(), messageTo("_A"));
    EXPECT_EQ(exchange_.post(messageTo("_a"), kRemote, 4, 6000), Posted::kOtherProtocol);
    // Now 5001 have passed since the last post at 6000, one more than was forgiven above. The
    // listener is taken for dead, so its name is gone as well as the message.
    exchange_.dropStaleMessage(11001);
    EXPECT_EQ(exchange_.protocolOf("_a", kRemote), 0);
    EXPECT_TRUE(exchange_.takeMessage().empty());
}

TEST_F(Exchange, NothingInTheMemoryIsBelieved) {
    // Leaves the first four bytes as prepare() wrote them and spoils the rest, so that lengths and
    // names all read as 0xAA. The exchange has to see neither a name nor a message in this, and
    // must still find room for new ones instead of staying blocked.
    std::ranges::fill(std::span(memory_).subspan(4), 0xAA);
    EXPECT_EQ(exchange_.protocolOf("_a", kRemote), 0);
    EXPECT_TRUE(exchange_.takeMessage().empty());
    EXPECT_TRUE(exchange_.addName("_a", kRemote, 3));
    EXPECT_EQ(exchange_.post(messageTo("_a"), kRemote, 3, 1), Posted::kSent);
}

// --- Players

class Players : public testing::Test {
  protected:
    Players() {
        // A key of this process's own keeps test runs side by side from hearing each other. The
        // child in dieIn() inherits the value and must not work it out again, since its own
        // getpid() differs.
        LocalConnections::memoryKey = 0x10000000 + uint32_t(getpid());
        application_.globals.traceSinkContext = &trace_;
        application_.globals.traceSink = [](void* lines, const char* text) {
            *static_cast<std::string*>(lines) += text;
        };
    }

    // Builds the movie, writes it to the temporary folder and opens it in the shared application.
    // A name used twice overwrites the earlier file. The player stays open until
    // application_.close() is given the returned pointer, and until then it keeps the connection
    // names it has taken.
    StandalonePlayer* open(const std::string& name, const std::string& source, odc::Language language) {
        const std::string path = host::folder(host::Folder::kTemporary) + "/" + name;
        const odc::Bytes bytes = odc::buildMovie(source, ".", language).bytes;
        // The stream is a temporary, so it is flushed and closed at the end of this statement,
        // before the application reads the path.
        std::ofstream(path, std::ios::binary)
            .write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
        return application_.open(path.c_str());
    }

    // Steps the host until `end` stands anywhere in the trace or 20000 ms have gone by, and
    // returns the whole trace either way. A timeout is therefore no failure by itself: it shows
    // when the caller compares the text. Words left from an earlier step end the wait at once.
    std::string traceUntil(const char* end) {
        // The condition is a plain function pointer with one context argument, so its lambda can
        // capture nothing and gets the trace and the wanted text as a pair.
        const std::pair<std::string*, const char*> wanted(&trace_, end);
        const auto isThere = [](void* context) {
            const auto& [lines, text] = *static_cast<const std::pair<std::string*, const char*>*>(context);
            return lines->find(text) != lines->npos;
        };
        host::stepUntil(isThere, const_cast<std::pair<std::string*, const char*>*>(&wanted), 20000);
        return trace_;
    }

    // Another player that dies in the middle of `work`.
    template <class Work>
    static void dieIn(Work work) {
        // The child takes the lock and keeps it through `work`. Unless `work` gives it back, the
        // process dies holding it.
        const pid_t other = fork();
        if (!other) {
            const auto memory = host::SharedMemory::open(LocalConnections::memoryKey, LocalExchange::kSize);
            memory->lock(1000);
            LocalExchange::prepare(memory->bytes);
            LocalExchange exchange(memory->bytes);
            work(*memory, exchange);
            // SIGKILL can't be handled and runs no destructors, so neither the lock nor the names
            // are tidied up as they would be on a normal exit.
            raise(SIGKILL);
        }
        int status;
        // Waits for the death itself, so that the test goes on with a player that is surely gone
        // and not with one about to go.
        waitpid(other, &status, 0);
        EXPECT_TRUE(WIFSIGNALED(status));
    }

    // Declared before application_ and so destroyed after it: players that still trace while the
    // application is torn down find the string alive.
    std::string trace_;
    Application application_;
};

// Listens as "_one" and answers each hello with a list inside an object that holds itself. Its
// first line shows what is refused: after the true for "_one" come a second name for the same
// connection, a name taken in other case, a name with a colon, a send without a method and a send
// to the reserved "onStatus", five times false.
constexpr const char* kFirst = R"(#movie 8 100x100 50
var one = new LocalConnection();
one.hello = function(number, o, list) {
    trace("one " + number + " " + o.x.y + " " + list.length + list[1] + " " + (o.me === o));
    var answer = {list: list};
    answer.me = answer;
    this.send("_two", "answer", "\u00e9", answer, new Date(5));
};
one.onStatus = function(info) { trace("one sent: " + info.level); };
var all = one.connect("_one") + " " + one.connect("_other");
all += " " + new LocalConnection().connect("_ONE") + " " + new LocalConnection().connect("a:b");
trace(all + " " + one.send("_two") + " " + one.send("_two", "onStatus") + " " + one.domain());
stop();
)";

// Starts the talk by calling hello, and ends it by sending to "_nobody" once the answer is in.
// That last send fails, so "error\n" marks the end of the whole exchange, and other tests wait for
// it. The array of functions collects error numbers in its order: 2082 for a second connect, 2085
// for an empty name, 2004 for a reserved method, 2083 for closing what is not connected, 2084 for
// 40999 letters in one message, and 2004 for a null client.
constexpr const char* kSecond = R"(#movie 10 100x100 50
function id(f:Function):* { try { return f(); } catch (e:Error) { return e.errorID; } }
var two:LocalConnection = new LocalConnection(), big:ByteArray = new ByteArray();
big.length = 41000;
class Client {
  private var two:LocalConnection;
  public function Client(two:LocalConnection) { this.two = two; }
  public function answer(text:String, o:Object, when:Date):void {
    trace("two", text, o.list[1], o.me == o, when.time);
    two.send("_nobody", "f");
  }
}
two.client = new Client(two);
two.addEventListener("status", function(e:StatusEvent):void { trace("two sent:", e.level); });
two.connect("_two");
var o:Object = {x: {y: 5}};
o.me = o;
two.send("_one", "hello", 1.5, o, [1, "b", new Date(5)]);
trace([function() { two.connect("_three"); }, function() { two.connect(""); }, function() { two.send("_one", "close"); },
       function() { new LocalConnection().close(); }, function() { two.send("_one", "f", big.readUTFBytes(0), new Array(41000).join("x")); },
       function() { two.client = null; }].map(function(f, ...rest) { return id(f); }), two.domain());
stop();
)";

// Objects that hold themselves go behind a date, which only one of the machines gives a number.
TEST_F(Players, MoviesOfBothMachinesCallEachOther) {
    // Has to be open first, because the other movie sends to "_one" as soon as it runs.
    open("one.zmv", kFirst, odc::Language::kOd2);
    open("two.zmv", kSecond, odc::Language::kOd3);
    // The order follows the messages: hello is reported as sent before it is heard, and the same
    // holds for the answer. In "one 1.5 5 3b true" the 5 is o.x.y, "3b" is the length of the list
    // with its second item, and true says that o.me is still o itself.
    EXPECT_EQ(traceUntil("error\n"),
              "true false false false false false localhost\n"
              "2082,2085,2004,2083,2084,2004 localhost\n"
              "two sent: status\n"
              "one 1.5 5 3b true\n"
              "one sent: status\n"
              "two \u00e9 b true 5\n"
              "two sent: error\n");
}

// The message is sent in the first frame and its listener closes in the second, where another
// takes the same name. The two frames after that give a stray message time to show up, which would
// put a "heard by" line into the exact text expected.
TEST_F(Players, TheNextListenerOfANameHearsNothingThatWasForTheLastOne) {
    open("next.zmv", R"(#movie 8 100x100 50
function listen(id) {
    var listener = new LocalConnection();
    listener.hear = function() { trace("heard by " + id); };
    trace(listener.connect("_name"));
    return listener;
}
var first = listen(1);
first.send("_name", "hear");
#frame
first.close();
listen(2);
#frame
#frame
trace("end");
stop();
)",
         odc::Language::kOd2);
    EXPECT_EQ(traceUntil("end\n"), "true\ntrue\nend\n");
}

// Whatever movie has sent it: each machine gets references as it counts.
TEST_F(Players, ObjectsBehindADateAreTheSameForAllMovies) {
    const struct {
        const char* header;
        odc::Language language;
    } movies[] = {{"#movie 8 100x100 50\n", odc::Language::kOd2},
                  {"#movie 10 100x100 50\n", odc::Language::kOd2},
                  {"#movie 10 100x100 50\n", odc::Language::kOd3}};
    for (const auto& [listener, itsLanguage] : movies) {
        for (const auto& [sender, language] : movies) {
            // One source serves both machines: the first finds the method on the connection
            // itself, and where that assignment throws, the catch sets a client instead.
            StandalonePlayer* const hears = open("hears.zmv", std::string(listener) + R"(
                var all = new LocalConnection(), client = {};
                client.hear = function(first, when, list) {
                    trace([when.getTime(), first.me == first, list[0].me == list[0], list[1] == list[0], list[2] == list,
                           list[3].getTime(), list[4].n, list[5] == list[4]] + " heard");
                };
                try { all.hear = client.hear; } catch (error) { all.client = client; }
                trace(all.connect("_hears"));)",
                                                 itsLanguage);
            // Waits for the result of connect(), as the sender tries just once and needs the name
            // to be there. The line is then cleared so that the next wait and comparison see the
            // call alone.
            traceUntil("\n");
            trace_.clear();
            // The first date stands between `first` and `list`, so the references within the list
            // are counted behind it. They cover an object holding itself, the same object twice,
            // the list inside itself, and an object repeated after a second date.
            StandalonePlayer* const sends = open("sends.zmv", std::string(sender) + R"(
                var o = {}, list = [{}, null, null, new Date(6), {n: 7}], first = {};
                first.me = first;
                list[0].me = list[0];
                list[1] = list[0];
                list[2] = list;
                list[5] = list[4];
                new LocalConnection().send("_hears", "hear", first, new Date(5), list);)",
                                                 language);
            traceUntil("heard\n");
            EXPECT_EQ(trace_, "5,true,true,true,true,6,7,true heard\n") << listener << sender;
            // Both must go before the next pair, which listens under the same name. The steps let
            // the closing finish, and clearing comes last so that none of its traces reach the
            // next round.
            for (StandalonePlayer* player : {hears, sends}) application_.close(*player);
            host::step(100);
            trace_.clear();
        }
    }
}

// The first machine hears what it can have of them, and what comes with them.
TEST_F(Players, BytesVectorsAndDictionariesArriveWhole) {
    // Sends o and bytes once as arguments and again inside the last object, so the listener can
    // tell whether a repeated value arrives as the same one. The dictionary has one key that is an
    // object and one that is a string.
    const std::string send = R"(#movie 10 100x100 50
        var bytes:ByteArray = new ByteArray(), table:Dictionary = new Dictionary(), o:Object = {n: 1};
        bytes.writeUTFBytes("abc");
        table[o] = "by object";
        table.key = "by name";
        new LocalConnection().send("_hears", "hear", o, bytes, new <int>[1, -2],
            {list: [new <Object>[o, bytes], bytes], table: table, xml: <a><b/></a>}, "last");)";
    for (const int version : {9, 10}) {
        StandalonePlayer* const hears = open("hears.zmv", "#movie " + std::to_string(version) + R"( 100x100 50
            var all:LocalConnection = new LocalConnection();
            all.client = {hear: function(o:Object, bytes:ByteArray, list:*, more:Object, last:String):void {
                var keys:Array = [];
                for (var key:* in more.table) keys.push(more.table[key]);
                trace(o.n, bytes.length, list.length, list[1], more.list[0][0].n, more.list[0][1] == more.list[1],
                      keys.sort(), more.xml.b.length(), last, "heard");
            }};
            trace(all.connect("_hears"));)",
                                             odc::Language::kOd3);
        traceUntil("\n");
        trace_.clear();
        StandalonePlayer* const sends = open("sends.zmv", send, odc::Language::kOd3);
        traceUntil("heard\n");
        // Read in order: o.n, 3 bytes of "abc", a vector of 2 with -2 second, o.n again from
        // within, the same bytes in both places, the dictionary's values, one b element, and the
        // last argument. The values are sorted because a dictionary promises no order.
        EXPECT_EQ(trace_, "1 3 2 -2 1 true by name,by object 1 last heard\n") << version;
        for (StandalonePlayer* player : {hears, sends}) application_.close(*player);
        host::step(100);
        trace_.clear();
    }
    // Asks the dictionary only for its string key. The "last" at the end proves that the values
    // before it were read to their proper lengths, since a wrong one would shift what follows.
    open("hears.zmv", R"(#movie 8 100x100 50
        var all = new LocalConnection();
        all.hear = function(o, bytes, list, more, last) {
            trace([o.n, typeof bytes, list[1], more.table.key, more.xml.firstChild.nodeName, last] + " heard");
        };
        trace(all.connect("_hears"));)",
         odc::Language::kOd2);
    traceUntil("\n");
    trace_.clear();
    open("sends.zmv", send, odc::Language::kOd3);
    traceUntil("heard\n");
    EXPECT_EQ(trace_, "1,object,-2,by name,a,last heard\n");
}

TEST_F(Players, TheLastWordsOfOneArrive) {
    open("one.zmv", kFirst, odc::Language::kOd2);
    host::step(50);
    StandalonePlayer* const leaving = open("leaving.zmv", R"(#movie 8 100x100 50
        trace("sent " + new LocalConnection().send("_one", "hello", 7));
        stop();
    )",
                                           odc::Language::kOd2);
    traceUntil("sent true\n");
    // Closed as soon as send() has returned true, so the message has to outlive its sender's
    // player.
    application_.close(*leaving);
    EXPECT_NE(traceUntil("one 7").find("one 7"), std::string::npos) << trace_;
}

TEST_F(Players, OneThatTalksAllTheTimeLeavesOthersATurn) {
    // Each message heard sends another, and two are started, so this movie has one waiting
    // whenever it has just been served. The others must still get their messages into the single
    // place.
    open("busy.zmv", R"(#movie 8 100x100 50
        var busy = new LocalConnection();
        busy.again = function() { this.send("_busy", "again"); };
        busy.connect("_busy");
        busy.again();
        busy.again();
    )",
         odc::Language::kOd2);
    host::step(200);
    open("one.zmv", kFirst, odc::Language::kOd2);
    open("two.zmv", kSecond, odc::Language::kOd3);
    EXPECT_NE(traceUntil("error\n").find("two \u00e9 b true 5\n"), std::string::npos) << trace_;
}

// Both listen under one name, and the first message is written before its sender does.
TEST_F(Players, WhatHasTheNetworkHearsNothingFromWhatReadsFiles) {
    const std::string listen = R"(
        var all = new LocalConnection();
        all.allowDomain = function() { trace(who + " is asked"); return true; };
        all.hear = function(text) { trace(who + " hears " + text); };
    )";
    // The tag is what sets this movie apart from the one below. Both connect() calls give true for
    // the same name, since neither sandbox sees the names of the other.
    open("network.zmv", "#movie 8 100x100 50\n#tag 69 01 00 00 00\nvar who = 'network';" + listen + R"(
        trace(all.connect("_all"));
        stop();
    )",
         odc::Language::kOd2);
    // Sends "first" while the other movie alone has the name, then up to 20 more once both have
    // it. At 20 ms each they take about 400 of the 1500 ms stepped below.
    open("files.zmv", "#movie 8 100x100 50\nvar who = 'files', sent = 0;" + listen + R"(
        setInterval(function() { if (sent < 20) all.send("_all", "hear", "secret " + ++sent); }, 20);
        all.send("_all", "hear", "first");
        trace(all.connect("_all"));
        stop();
    )",
         odc::Language::kOd2);
    host::step(1500);
    // That the files movie hears its own messages shows that they do flow; without this, silence
    // from the other would prove nothing. Both of its functions trace its name, so even being
    // asked for permission would fail the test.
    EXPECT_TRUE(trace_.starts_with("true\ntrue\n") && trace_.find("files hears") != trace_.npos) << trace_;
    EXPECT_EQ(trace_.find("network"), trace_.npos) << trace_;
}

TEST_F(Players, AMessageInEachFrameArrivesInTheNext) {
    // Each message carries the number of the frame that sent it. One sent in frame 57 and heard
    // after the count has moved to 58 is late by 1, and `latest` keeps the worst of 200 frames.
    open("steady.zmv", R"(#movie 8 100x100 50
        var steady = new LocalConnection(), frame = 0, latest = 0;
        steady.tell = function(sent) { latest = Math.max(latest, frame - sent); };
        steady.connect("_steady");
        onEnterFrame = function() {
            steady.send("_steady", "tell", ++frame);
            if (frame == 200) trace("late by " + latest);
        };
    )",
         odc::Language::kOd2);
    EXPECT_EQ(traceUntil("late"), "late by 1\n");
}

// Frames of the two begin at different times, and each has a message of its own beside its answers.
TEST_F(Players, TwoThatAnswerEachOtherKeepUp) {
    // The second movie starts 1, 4, 7 and so on up to 19 ms after the first, which spreads the
    // offsets over a frame of 20 ms.
    for (int apart = 1; apart < 20; apart += 3) {
        trace_.clear();
        std::vector<StandalonePlayer*> players;
        for (const std::string& names : {std::string("'_a', '_b'"), std::string("'_b', '_a'")}) {
            // The first 50 frames send nothing, so that both are connected by then. After that
            // each asks in every second frame; `open` counts questions without an answer and
            // `most` its peak. If messages got through more slowly than they are made, the peak
            // would grow with the frames and be printed instead of "few".
            players.push_back(open(names.substr(1, 2) + ".zmv",
                                   "#movie 8 100x100 50\nvar names = [" + names + R"(];
                var all = new LocalConnection(), frame = 0, open = 0, most = 0;
                all.ask = function(n) { this.send(names[1], "answer", n); };
                all.answer = function() { open--; };
                all.connect(names[0]);
                onEnterFrame = function() {
                    if (++frame > 50 && frame % 2 == 0) { all.send(names[1], "ask", frame); open++; }
                    most = Math.max(most, open);
                    if (frame == 1000) trace("waited for " + (most < 6 ? "few" : most));
                };)",
                                   odc::Language::kOd2));
            host::step(apart);
        }
        // 1000 frames at 50 a second take 20 seconds, and one more is left to spare.
        host::step(21'000);
        EXPECT_EQ(trace_, "waited for few\nwaited for few\n") << apart;
        for (StandalonePlayer* player : players) application_.close(*player);
        host::step(100);
    }
}

// The folder may be another user's, who has come first, or open to others.
TEST_F(Players, PlayersMeetOnlyWhereNoOtherUserCanGo) {
    constexpr uid_t kNobody = 65534;
    const std::string place = host::folder(host::Folder::kData) + "/Connections";
    // The handle is dropped at once, so each call opens the memory anew and judges the folder as
    // it is now.
    const auto isMet = [] {
        return host::SharedMemory::open(LocalConnections::memoryKey, LocalExchange::kSize) != nullptr;
    };
    EXPECT_TRUE(isMet());
    // A single search bit for the group (0710) or for others (0701) is enough to refuse the
    // folder. 0700 comes last and so leaves it usable for the steps below.
    for (const mode_t mode : {0777, 0710, 0701, 0700}) {
        ASSERT_EQ(chmod(place.c_str(), mode), 0);
        EXPECT_EQ(isMet(), mode == 0700) << mode;
    }
    if (getuid() == 0) {  // only root can give it away
        // The mode is still 0700 here, so it is the owner alone that makes the difference, even
        // for root, who could enter anyway.
        ASSERT_EQ(chown(place.c_str(), kNobody, kNobody), 0);
        EXPECT_FALSE(isMet());
        ASSERT_EQ(chown(place.c_str(), 0, 0), 0);
    }

    const std::string meeting = host::folder(host::Folder::kTemporary) + "/meeting";
    // Spoils the usual folder first, so that a success below can come only from the meeting
    // folder. That one is then held to the same rule.
    ASSERT_EQ(chmod(place.c_str(), 0777), 0);
    host::setFolder(host::Folder::kMeeting, meeting.c_str());
    EXPECT_TRUE(isMet());
    ASSERT_EQ(chmod(meeting.c_str(), 0777), 0);
    EXPECT_FALSE(isMet());
    host::setFolder(host::Folder::kMeeting, "");
    // The folder outlasts this test, and players of later ones could not meet if it stayed open to
    // all.
    ASSERT_EQ(chmod(place.c_str(), 0700), 0);
}

TEST_F(Players, WhereNoneCanMeetEachMessageFails) {
    const std::string place = host::folder(host::Folder::kData) + "/Connections";
    // The folder may not exist yet when this test runs alone, and chmod() needs it.
    std::filesystem::create_directories(place);
    ASSERT_EQ(chmod(place.c_str(), 0777), 0);
    open("one.zmv", R"(#movie 8 100x100 50
        var one = new LocalConnection(), failed = 0;
        one.onStatus = function(info) { if (info.level == "error" && ++failed == 3) trace("all failed"); };
        trace(one.connect("_one") + " " + one.send("_one", "f") + one.send("_one", "f") + one.send("_one", "f"));
        stop();
    )",
         odc::Language::kOd2);
    // connect() tells of the failure at once, but send() still returns true: its failure comes
    // later, through onStatus, once for each of the three messages.
    EXPECT_EQ(traceUntil("all failed\n"), "false truetruetrue\nall failed\n");
    trace_.clear();
    open("two.zmv", R"(#movie 10 100x100 50
        var two:LocalConnection = new LocalConnection();
        two.addEventListener("status", function(e:StatusEvent):void { trace(e.level); });
        two.send("_one", "f");
        stop();
    )",
         odc::Language::kOd3);
    EXPECT_EQ(traceUntil("error\n"), "error\n");
    ASSERT_EQ(chmod(place.c_str(), 0700), 0);
}

TEST_F(Players, OneThatIsKilledKeepsNobodyWaiting) {
    open("one.zmv", kFirst, odc::Language::kOd2);
    dieIn([](host::SharedMemory&, LocalExchange&) {});  // inside the lock
    dieIn([](host::SharedMemory& memory, LocalExchange& exchange) {
        exchange.addName("_two", kLocalWithFile, 3);  // while it listens
        // Leaves a message that nobody will ever take in the only place there is, beside a name
        // whose owner is dead. The movie opened next can reach "_one" only after that message has
        // been cleared away.
        exchange.post(messageTo("_two"), kLocalTrusted, 3, 0);
        memory.unlock();
    });
    open("two.zmv", kSecond, odc::Language::kOd3);
    EXPECT_NE(traceUntil("error\n").find("one 1.5 5 3b true\n"), std::string::npos) << trace_;
}

// The numbers must come as 1, 2, 3 and so on: a gap or a change of order traces "lost", and 100
// ends the count.
constexpr const char* kCounts = R"(#movie 8 100x100 50
    var counts = new LocalConnection(), latest = 0;
    counts.hear = function(n) {
        if (n != latest + 1) trace("lost " + n);
        latest = n;
        if (n == 100) trace("heard all");
    };
    trace(counts.connect("_counts"));
    stop();
)";

// Sends a number each second, 100 in all: longer than a player that hangs is waited for.
constexpr const char* kTells = R"(#movie 8 100x100 50
    var tells = new LocalConnection(), n = 0;
    tells.onStatus = function(info) { if (info.level != "status") trace("nobody hears " + n); };
    var timer = setInterval(function() {
        tells.send("_counts", "hear", ++n);
        if (n == 100) { clearInterval(timer); trace("told all"); }
    }, 1000);
    stop();
)";

// A dialog may stay open for as long as its user is away.
TEST_F(Players, OneThatAsksItsUserKeepsNobodyWaiting) {
    StandalonePlayer* const asks = open("counts.zmv", kCounts, odc::Language::kOd2);
    traceUntil("true\n");
    // From here on the listener takes no messages but must not be treated as dead, although far
    // more than the 5000 ms allowed to a silent one will pass.
    asks->beginModal();
    open("tells.zmv", kTells, odc::Language::kOd2);
    host::step(50'000);
    // A fresh pair talks while about 50 messages wait for the player with the dialog, which shows
    // that they don't fill the place others need.
    open("one.zmv", kFirst, odc::Language::kOd2);
    open("two.zmv", kSecond, odc::Language::kOd3);
    host::step(1000);
    EXPECT_NE(trace_.find("two \u00e9 b true 5\n"), trace_.npos) << trace_;
    trace_.clear();
    // With the 51 seconds before, this makes 102, enough for all 100 numbers. A "nobody hears"
    // would show that the name was lost, and "heard all" that the dialog was not respected.
    host::step(51'000);
    EXPECT_EQ(trace_, "told all\n");
    asks->endModal();
    host::step(1000);
    // All that waited arrives within a second of the dialog's end, in order, as there is no "lost"
    // line.
    EXPECT_EQ(trace_, "told all\nheard all\n");
}

// One that did hang has lost its name.
TEST_F(Players, AListenerThatLivesEntersItsNameAgain) {
    open("counts.zmv", kCounts, odc::Language::kOd2);
    traceUntil("true\n");
    const auto memory = host::SharedMemory::open(LocalConnections::memoryKey, LocalExchange::kSize);
    // The test acts as another player here, so it takes the lock around each look at the memory.
    // It has to give it back before stepping, because the movie needs the same lock to enter its
    // name again.
    ASSERT_TRUE(memory->lock(1000));
    EXPECT_TRUE(LocalExchange(memory->bytes).removeName("_counts", kLocalTrusted));
    memory->unlock();
    host::step(1100);
    ASSERT_TRUE(memory->lock(1000));
    // Asked from kLocalTrusted, which sees names of every sandbox; whatever protocol is found
    // counts as true, and 0 would mean that the name is still missing after 1100 ms.
    EXPECT_TRUE(LocalExchange(memory->bytes).protocolOf("_counts", kLocalTrusted));
    memory->unlock();
}

}  // namespace
