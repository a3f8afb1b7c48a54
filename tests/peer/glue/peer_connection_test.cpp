/*
 * Runs whole movies in the player against a local server and checks that their scripts can reach
 * each other directly. A test typically opens a publisher, waits for a line in the trace, reads
 * the movie's id from there and puts it into the script of the next movie. Each line begins with
 * the name of its movie, so the shared trace shows who saw what and in which order. The movies
 * advance while the host is stepped, as waitFor() and pass() do, so the trace is searched after
 * such a wait.
 */
#include "foundation/clock.h"
#include "net/streaming/net_stream.h"
#include "security/storage/storage_state.h"
#include "tests/media/pipeline/media_files.h"
#include "tests/net/network_test.h"
#include "tests/net/streaming/tone.h"
#include "tests/peer/glue/peer_server.h"

namespace {

class PeerConnectionTest : public NetworkTest {
  protected:
    // Opens a movie whose connection `nc` calls `connected()`. Its lines begin with its name.
    StandalonePlayer* open(const std::string& name, const std::string& script) {
        // Status codes lose their first three letters: NetStream.Publish.Start is traced as
        // Stream.Publish.Start, with " own" added when the event concerns the movie's ns. The
        // test's script comes after these functions, so it may replace stream(), as some tests do.
        // nc.connect() comes last, when all handlers are in place.
        const std::string source = R"(
            function say(text) { trace(")" +
                                   name + R"( " + text); }
            function watch(object, on) {
                object.onStatus = function(info) {
                    say(info.code.substr(3) + (info.stream && info.stream == ns ? " own" : ""));
                    if (on[info.code]) on[info.code](info);
                };
            }
            var ns, onConnection = {}, onStream = {}, nc = new NetConnection();
            function stream(peer) { ns = new NetStream(nc, peer); watch(ns, onStream); return ns; }
            onConnection["NetConnection.Connect.Success"] = function() { connected(); };
            watch(nc, onConnection);
)" + script + "\nnc.connect('" + server_.uri() +
                                   "');";
        serve("a/" + name + ".zmv",
              movie(source, 8, "#tag 60 $video 00 00 40 00 30 00 00 00\n#place video screen 2\n"));
        return application.open(withSites("$a/" + name + ".zmv").c_str());
    }

    // Whether the line has come, again when it had before.
    bool waitFor(const std::string& line, int ms = 10000) {
        // The trace is held by reference, so lines added while stepping are seen, but the wanted
        // line by value, as it is a temporary. The newline pins the end of the line: "A
        // Stream.Connect.Closed" does not match the same text with " own" behind it.
        struct Wait {
            const std::string &trace, line;
        } wait{trace, line + "\n"};
        auto hasCome = [](void* arg) {
            const auto& [all, wanted] = *static_cast<Wait*>(arg);
            return all.find(wanted) != all.npos;
        };
        const bool found = host::stepUntil(hasCome, &wait, ms);
        if (!found) ADD_FAILURE() << "no line \"" << line << "\" in:\n" << trace;
        return found;
    }

    static void pass(int ms) {
        // The condition stays false, so the whole time is spent stepping.
        host::stepUntil([](void*) { return false; }, nullptr, ms);
    }

    // Call this after the id line has been traced. The first such line counts, so a test that
    // opens the same name again must clear the trace before.
    std::string idOf(const std::string& name) const {
        const std::string before = name + " id ";
        return trace.substr(trace.find(before) + before.size(), 64);
    }

    PeerServer server_;
};

// The id is traced before publishing begins, so once the Publish.Start line has come, idOf() can
// find it.
const std::string kPublisher = R"(
    function connected() {
        say("id " + nc.nearID);
        stream("directConnections").publish("show");
    })";

TEST_F(PeerConnectionTest, playsWhatAPeerPublishes) {
    host::setAudioInputs({"Desk"});
    // The second stream publishes the same name and must get BadName. The "close" sent between two
    // notes names a method of the receiving stream itself; it must not take effect there, or the
    // last note would be lost.
    StandalonePlayer* const sender = open("A", kPublisher + R"(
        onStream["NetStream.Publish.Start"] = function() {
            ns.attachAudio(Microphone.get());
            stage = new NetStream(nc, "directConnections");
            stage.onStatus = function(info) { say("second " + info.code); };
            stage.publish("show");
        };
        onConnection["NetStream.Connect.Success"] = function() { ns.send("note", "first", [1, 2]); ns.send("close"); ns.send("note", "last", "!"); };)");
    ASSERT_TRUE(waitFor("A second NetStream.Publish.BadName"));
    StorageState::of(*sender).settings.decideDevices(true);
    StandalonePlayer* const receiver =
        open("B", R"(
        function connected() {
            stream(")" +
                      idOf("A") + R"(");
            ns.note = function(text, more) { say(text + more); };
            screen.attachVideo(ns);
            ns.play("show");
            setTimeout(function() { say([ns.farID == ")" +
                      idOf("A") + R"(", ns.nearNonce.length, ns.farNonce.length, ns.info.SRTT > 0]); }, 1500);
        })");
    ASSERT_TRUE(waitFor("B last!"));
    EXPECT_LT(trace.find("B Stream.Play.Start"), trace.find("B first1,2"));
    // Integer division gives 88 samples, one period of a 500 Hz tone at 44100 samples a second.
    EXPECT_NEAR(periodOf(hearWhileFeedingTone(3000)), 44100 / 500, 2);
    EXPECT_TRUE(waitFor("B true,64,64,true"));
    for (const char* line : {"A Stream.Connect.Success own\n", "B Stream.Connect.Success own\n"})
        EXPECT_NE(trace.find(line), trace.npos) << line << trace;

    constexpr uint32_t kColor = 0x3366CC;
    // A picture goes straight into the publisher's queue, without a camera. isPublishing() passes
    // over the second stream, whose name was refused.
    for (NetEndpoint* endpoint : StreamingState::of(*sender).served) {
        auto* const stream = dynamic_cast<NetStream*>(endpoint);
        if (!stream || !stream->publisher->isPublishing()) continue;
        const std::string picture = flatScreenFrame(kColor);
        stream->publisher->queueOutgoing({.type = MediaMessage::kVideo,
                                          .timestamp = Moment::now().timestamp(),
                                          .payload = {picture.begin(), picture.end()}});
    }
    // The top byte of the pixel is masked off, so just the colour is compared.
    auto isShown = [](void* window) {
        return (host::frame(static_cast<host::Window*>(window)).data[0] & 0xFFFFFF) == kColor;
    };
    EXPECT_TRUE(host::stepUntil(isShown, receiver->window(), 5000));

    // The server has only introduced them.
    for (const MediaMessage& message : server_.messages()) EXPECT_TRUE(message.isCommand());
    // One connect and one setPeerInfo for each movie: publishing and playing between peers leave
    // no command at the server.
    EXPECT_EQ(server_.commands(), "connect setPeerInfo connect setPeerInfo ");
    host::setAudioInputs({});
}

const std::string kListener = R"(
    function connected() { stream(peerId).play("show"); })";

std::string listenerOf(const std::string& peerId, const std::string& more = "") {
    return "var peerId = '" + peerId + "';" + kListener + more;
}

TEST_F(PeerConnectionTest, admitsNoMorePeersThanTheScriptWants) {
    // With room for one peer, B gets in and leaves a second after it starts to play. C is refused
    // meanwhile and tries again a second later, while A stops publishing half a second after B has
    // gone.
    open("A", kPublisher + R"(
        nc.maxPeerConnections = 1;
        onConnection["NetStream.Connect.Closed"] = function() { setTimeout(function() { ns.close(); }, 500); };)");
    ASSERT_TRUE(waitFor("A Stream.Publish.Start"));
    const std::string id = idOf("A");
    open("B", listenerOf(id, R"(
        onStream["NetStream.Play.Start"] = function() { setTimeout(function() { ns.close(); say("left"); }, 1000); };)"));
    ASSERT_TRUE(waitFor("B Stream.Play.Start"));
    open("C", listenerOf(id, R"(
        onConnection["NetStream.Connect.Closed"] = function() { setTimeout(function() { ns.play("show"); }, 1000); };)"));
    ASSERT_TRUE(waitFor("C Stream.Connect.Closed own"));
    // C was turned away before its play() got any answer.
    EXPECT_EQ(trace.find("C Stream.Play"), trace.npos);
    // There is room again, until the publisher stops.
    ASSERT_TRUE(waitFor("A Stream.Connect.Closed own"));
    EXPECT_LT(trace.find("B left"), trace.find("A Stream.Connect.Closed own"));
    EXPECT_TRUE(waitFor("C Stream.Play.UnpublishNotify") || waitFor("C Stream.Play.StreamNotFound!"));
}

TEST_F(PeerConnectionTest, connectsTheTwoMachines) {
    open("A", kPublisher + R"(
        onConnection["NetStream.Connect.Success"] = function() { ns.send("note", {a: 5}); };)");
    ASSERT_TRUE(waitFor("A Stream.Publish.Start"));
    // This movie is built for the other script machine, where trace() joins its values with
    // spaces. It plays A's stream and publishes one of its own, so data crosses both ways: {a: 5}
    // from A gives "B 5 true true", and the 6 goes on to C, a movie of the first kind.
    const odc::Movie movie = odc::buildMovie(R"(#movie 10 100x100 50 od3
        import zindo.net.*; import zindo.events.*;
        var nc = new NetConnection(), ns, id = ")" +
                                             idOf("A") + R"(";
        nc.addEventListener("netStatus", function(event) {
            trace("B", event.info.code, event.info.stream === ns);
            if (event.info.code == "NetConnection.Connect.Success") {
                trace("B", nc.nearID.length, nc.farID.length, nc.nearNonce.length, nc.farNonce.length);
                ns = new NetStream(nc, id);
                ns.client = {note: function(value) { trace("B", value.a, ns.farID == id, ns.nearNonce != nc.nearNonce); }};
                ns.play("show");
                back = new NetStream(nc, "directConnections");
                back.publish("show");
                trace("B id", nc.nearID);
            }
            if (event.info.code == "NetStream.Connect.Success" && event.info.stream === back) back.send("note", 6);
        });
        var back;
        nc.objectEncoding = 0;  // for the first machine
        nc.connect(")" + server_.uri() + "\");\n");
    serve("a/B.zmv", std::string(movie.bytes.begin(), movie.bytes.end()));
    application.open(withSites("$a/B.zmv").c_str());
    EXPECT_TRUE(waitFor("B 5 true true"));
    // The connection lines come before the note, so they can be looked up without another wait.
    EXPECT_NE(trace.find("B 64 64 64 64\n"), trace.npos) << trace;
    EXPECT_NE(trace.find("B NetStream.Connect.Success true\n"), trace.npos) << trace;
    open("C", listenerOf(idOf("B"),
                         "function stream(peer) { ns = new NetStream(nc, peer); ns.note = function(a) { "
                         "say(a); }; return ns; }"));
    EXPECT_TRUE(waitFor("C 6"));
}

TEST_F(PeerConnectionTest, publishesToTheServerAndHearsItHangUp) {
    // Without a peer id the stream goes to the server. The traced 128 is 64 characters of farID
    // plus 64 of nearNonce, and shows that ns.farID adds nothing.
    open("A", R"(
        function connected() { stream().publish("x"); say(nc.farID.length + nc.nearNonce.length + ns.farID); }
        onStream["NetStream.Publish.Start"] = function() { ns.send("data", 7); say("sent"); };
        onConnection["NetConnection.Connect.Closed"] = function() { say(nc.isConnected); };)");
    ASSERT_TRUE(waitFor("A sent"));
    EXPECT_TRUE(waitFor("A 128"));
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(5);
    // What the server receives does not show in the trace, so it is polled here for up to five
    // real seconds. The connect command has arrived by now, so back() has a message to read.
    while (server_.messages().back().type != MediaMessage::kData && std::chrono::steady_clock::now() < end) {
        host::step(1);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_EQ(server_.messages().back().payload, Values("data", 7).bytes);
    server_.hangUp();
    EXPECT_TRUE(waitFor("A false"));
}

TEST_F(PeerConnectionTest, deliversWhatWasSentBeforeItClosed) {
    // close() follows the 300 sends in the same handler, so whatever is still queued has to go out
    // before the connection ends.
    open("A", kPublisher + R"(
        onConnection["NetStream.Connect.Success"] = function() {
            for (var i = 0; i < 300; ++i) ns.send("note", i);
            nc.close();
        };)");
    ASSERT_TRUE(waitFor("A Stream.Publish.Start"));
    // count goes up with each note, so a lost, doubled or misplaced one traces "gap". It is set
    // before connected() can run, because nc.connect() is the last line of the script.
    open("B", listenerOf(idOf("A"),
                         "function stream(peer) { ns = new NetStream(nc, peer); ns.note = function(i) { "
                         "if (i != count++) say('gap'); if (i == 299) say('all'); }; return ns; } "
                         "var count = 0;"));
    EXPECT_TRUE(waitFor("B all"));
    EXPECT_EQ(trace.find("gap"), trace.npos);
    EXPECT_TRUE(waitFor("B Stream.Connect.Closed own"));
}

// Whoever closes whatever from any handler, and whenever the movie goes.
TEST_F(PeerConnectionTest, maySeeEverythingCloseAtAnyTime) {
    struct {
        const char *name, *code;
    } constexpr kHandlers[] = {{"onConnection", "NetConnection.Connect.Success"},
                               {"onConnection", "NetStream.Connect.Success"},
                               {"onConnection", "NetStream.Connect.Closed"},
                               {"onStream", "NetStream.Publish.Start"},
                               {"onStream", "NetStream.Play.Start"},
                               {"onStream", "NetStream.Play.UnpublishNotify"}};
    for (const auto& [name, code] : kHandlers) {
        for (const char* action : {"ns.close()", "nc.close()"}) {
            // A handler that is already there runs first, then the action, and "closed" is traced
            // last, which shows that the script goes on after closing its own connection. Both
            // movies get this code, so either side may be the one that closes.
            const std::string closes =
                std::string("var all = ") + name + ", code = '" + code +
                "', before = all[code]; all[code] = function() { if (before) before(); " + action +
                "; say('closed'); };";
            // The timer closes ns even if the chosen event does not come. B gets twice A's time,
            // so A's stream goes first and B can see the events that this causes.
            const auto closesAfter = [&closes](int ms) {
                return "setTimeout(function() { ns.close(); }, " + std::to_string(ms) + ");" + closes;
            };
            int ms = 75;
            do {  // on a busy machine they may part before they have met: then they get more time
                ms *= 2;
                // The tries use 150, 300 and so on up to 9600 ms; the next doubling, 19200, ends
                // the test.
                ASSERT_LT(ms, 10000) << code << action << trace;
                // Lines of the last try would satisfy the search for "closed", and idOf() would
                // return the id of a movie that is gone.
                trace.clear();
                StandalonePlayer* const sender = open("A", kPublisher + closesAfter(ms));
                ASSERT_TRUE(waitFor("A Connection.Connect.Success"));
                StandalonePlayer* const listener = open("B", listenerOf(idOf("A"), closesAfter(2 * ms)));
                pass(3 * ms);
                application.close(*listener);
                application.close(*sender);
            } while (trace.find("closed\n") == trace.npos);
        }
    }
}

TEST_F(PeerConnectionTest, letsAMovieGoWhileItConnects) {
    // Without an answer the connection stays unfinished, and the different waits catch it at
    // different stages. reset() must then return within two seconds and not sit out the attempt.
    server_.isSilent = true;
    for (const int ms : {0, 1, 3, 10, 30, 100}) {
        StandalonePlayer* const player = open("A", kPublisher);
        pass(ms);
        const auto start = std::chrono::steady_clock::now();
        player->reset();
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(2));
        application.close(*player);
    }
}

}  // namespace
