/*
 * Ends streams, connections and players at awkward moments, against the test RTMP server. The
 * first test closes or reuses the objects from inside each kind of callback, the next two check
 * that calls made just before the end still reach the server, and the last closes players while
 * they connect. Handlers are given to the server before a movie plays, as they answer what its
 * script sends.
 */
#include "media/pipeline/container/container.h"
#include "tests/media/pipeline/media_files.h"
#include "tests/net/certificates.h"
#include "tests/net/streaming/fronts.h"
#include "tests/net/streaming/server_movie.h"

namespace {

using EndingsTest = ServerTest;

// Worth a run under the address sanitizer.
TEST_F(EndingsTest, aHandlerMayCloseWhateverItIsCalledFor) {
    // Brings on the statuses, the cue and the call that some of the places below wait for. The 30
    // pictures end at 29 * 40 = 1160 ms, after which the buffer can run empty.
    rtmp.on["play"] = [this](const MediaMessage& message, double) {
        rtmp.sendStatus("NetStream.Play.Start", message.streamId);
        for (int i = 0; i < 30; ++i) {
            const std::string frame = flatScreenFrame(uint32_t(i + 1));
            rtmp.send({MediaMessage::kVideo, i * 40, message.streamId, {frame.begin(), frame.end()}});
        }
        rtmp.send({MediaMessage::kData, 0, message.streamId, Values("onCue", 1)});
        rtmp.sendCommand(Values("onCall", 5, nullptr));
    };
    rtmp.on["ask"] = [this](const auto&, double number) {
        // The call's number goes back with the answer, which is how the player finds the object
        // that waits for it.
        rtmp.sendCommand(Values("_result", number, nullptr, 1));
    };
    for (const char* place : {"NetConnection.Connect.Success", "NetStream.Play.Start",
                              "NetStream.Buffer.Full", "NetStream.Buffer.Empty", "cue", "call", "result"}) {
        for (const char* action : {"ns.close(); nc.close();", "ns.play('again'); nc.connect(null);"}) {
            // act() does its work once, or the second action would play and connect again at each
            // status that it causes itself. The 100 ms before finish() leave time for events under
            // way to meet the closed objects.
            const std::string trace = playMovie(std::string("var place = '") + place + R"(', done = false;
                function act() { if (done) return; done = true; )" +
                                                action +
                                                R"( setTimeout(function() { finish("on"); }, 100); }
                for (var name in {"NetStream.Play.Start": 1, "NetStream.Buffer.Full": 1, "NetStream.Buffer.Empty": 1}) {
                    on[name] = place == name ? act : null;
                }
                nc.onCall = function() { if (place == "call") act(); };
                function connected() {
                    stream().play("a");
                    ns.onCue = function() { if (place == "cue") act(); };
                    nc.call("ask", {onResult: function() { if (place == "result") act(); }});
                    if (place.indexOf("Success") > 0) act();
                })");
            EXPECT_TRUE(trace.ends_with("on\n")) << place << ": " << action << "\n" << trace;
        }
    }
}

// The server is slow, and gives up when its answers find nobody.
TEST_F(EndingsTest, whatWasCalledBeforeTheEndArrives) {
    constexpr size_t kCalls = 40;
    // At 2 ms or more a call, 40 calls take the server at least 80 ms, so it is likely to be still
    // reading when the player ends.
    rtmp.on["save"] = [this, answer = std::vector<uint8_t>(1 << 10)](const auto&, double) {
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
        rtmp.send({.type = MediaMessage::kData, .payload = answer});
    };
    certificate("good");
    const TlsFront tls(rtmp.port, "good");
    TunnelFront tunnel(rtmp.port);
    // The list of commands grows through all six runs, so the number of calls is a running total:
    // 40 after the first, 240 after the last. It travels as the context pointer because the
    // predicate captures nothing.
    struct Wait {
        RtmpServer& server;
        size_t calls = 0;
    } wait{rtmp};
    const auto haveArrived = [](void* context) {
        const auto& [server, calls] = *static_cast<Wait*>(context);
        return size_t(std::ranges::count(server.commands(), 'v')) ==
               calls;  // no other command has that letter
    };
    for (const auto& [scheme, port] :
         {std::pair{"rtmp", rtmp.port}, {"rtmps", tls.port}, {"rtmpt", tunnel.port}}) {
        for (const bool playerEnds : {false, true}) {
            // The text doubles from 1 to 4096 characters, so the 40 calls carry 163840 of them in
            // all.
            playMovie(R"(
                var text = "x";
                while (text.length < 4096) text += text;
                function connected() {
                    for (var i = 0; i < 40; i++) nc.call("save", null, text);
                    )" + std::string(playerEnds ? "" : "nc.close();") +
                          "next(); }",
                      std::string(scheme) + "://localhost:" + std::to_string(port) + "/app");
            // The pointer is cleared before the player goes, so the fixture is not left with one
            // to a closed player.
            if (playerEnds) application.close(*std::exchange(player, nullptr));
            wait.calls += kCalls;
            EXPECT_TRUE(host::stepUntil(haveArrived, &wait, 10000)) << scheme << playerEnds;
        }
    }
}

// The system goes on with it.
TEST_F(EndingsTest, whatWasCalledArrivesThoughTheLineTakesLongerThanTheFarewell) {
    constexpr int kFarewellMs = 2500;
    rtmp.on["block"] = [this](const auto&, double number) {
        // This must come before the answer, which sets off the 100 calls: they are then sent to a
        // server that has stopped reading.
        rtmp.isDeaf = true;
        rtmp.sendCommand(Values("_result", number, nullptr, 1));
    };
    playMovie(R"(
        var text = "x";
        while (text.length < 4096) text += text;
        function connected() {
            nc.call("block", {onResult: function() {
                for (var i = 0; i < 100; i++) nc.call("save", null, text);
                nc.close();
                next();
            }});
        })");
    host::step(100);
    std::this_thread::sleep_for(std::chrono::milliseconds(kFarewellMs));
    host::step(100);
    rtmp.isDeaf = false;
    const auto haveArrived = [](void* server) {
        return std::ranges::count(static_cast<RtmpServer*>(server)->commands(), 'v') == 100;
    };
    EXPECT_TRUE(host::stepUntil(haveArrived, &rtmp, 10000)) << rtmp.commands();
}

TEST_F(EndingsTest, thePlayerMayGoWhileItConnects) {
    certificate("good");  // other tests need its authority to be there from the first use of TLS on
    TestServer silent;
    setenv("http_proxy", ("http://127.0.0.1:" + std::to_string(silent.port)).c_str(), 1);
    setenv("no_proxy", "a.localhost", 1);
    const std::string place = "127.0.0.1:" + std::to_string(silent.port) + "/a";
    for (const std::string scheme : {"rtmp", "rtmps", "rtmpt"}) {
        for (const char* proxyType : {"none", "CONNECT", "HTTP", "best"}) {
            for (const int wait : {1, 40}) {
                serve("a/main.zmv",
                      movie("var nc = new NetConnection(); nc.proxyType = '" + std::string(proxyType) +
                            "'; nc.connect('" + scheme + "://" + place + "'); new NetStream(nc).play('x');"));
                StandalonePlayer* const opened = application.open(withSites("$a/main.zmv").c_str());
                ASSERT_TRUE(opened);
                // The condition is never true, so this just steps for the given time, and the
                // player is closed either almost at once or some way into connecting.
                host::stepUntil([](void*) { return false; }, nullptr, wait);
                application.close(*opened);
            }
        }
    }
    unsetenv("http_proxy");
    setenv("no_proxy", "*", 1);
}

}  // namespace
