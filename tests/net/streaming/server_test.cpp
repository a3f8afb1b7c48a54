/*
 * Plays movies against a server whose answers each test writes as functions in `rtmp.on`, keyed by
 * the name of the command that the movie sends. The movie's traces are compared with the expected
 * text, and the server's record of commands and values shows what was really sent. messagesOf()
 * turns a media file into the messages a server would send; the tests shift, cut or repeat these
 * to make recorded films, live streams and streams that start again.
 */
#include "media/pipeline/container/container.h"
#include "tests/media/pipeline/media_files.h"
#include "tests/net/streaming/server_movie.h"

namespace {

TEST_F(ServerTest, connectsAndTellsHowThatEnds) {
    rtmp.on["leave"] = [this](const auto&, double) { rtmp.hangUp(); };
    rtmp.on["refuse"] = [this](const auto&, double) {};
    // usingTLS is undefined before the connection stands and after it has ended, and false only in
    // between. The server's hangUp() brings Connect.Closed, which finishes the movie.
    EXPECT_EQ(playMovie(R"(
        trace([nc.isConnected, nc.usingTLS]);
        function connected() {
            trace([nc.isConnected, nc.protocol, nc.usingTLS, nc.connectedProxyType, nc.farID]);
            nc.call("leave");
        }
        on["NetConnection.Connect.Closed"] = function() { finish([nc.isConnected, nc.usingTLS]); };)"),
              "false,undefined\nConnect.Success\ntrue,rtmp,false,none,\nConnect.Closed\nfalse,undefined\n");
    // The command names the application and brings the arguments; these may refer to what stands before them.
    EXPECT_EQ(rtmp.valuesOf("connect"), Values(Values::Members{{"app", Values("app/part?key=1")},
                                                               {"tcUrl", Values(uri())},
                                                               {"zkad", Values(false)},
                                                               {"objectEncoding", Values(0)}},
                                               "one", Values::Members{{"a", Values(2)}})
                                            .bytes);

    // `connected` does nothing here, but has to be declared since the prologue puts it into `on`.
    const std::string fails =
        "function connected() {} on['NetConnection.Connect.Failed'] = function(info) { "
        "finish([nc.isConnected, info.description]); };";
    for (const char* refused :
         {"rtmp://127.0.0.1:3/app", "rtmp://127.0.0.1:25/app", "rtmpx://127.0.0.1/app"}) {
        EXPECT_EQ(playMovie(fails, refused), "Connect.Failed!\nfalse,undefined\n") << refused;
    }
    // The traced call runs before the step that connects to connectUri, so its return value,
    // false, must come first. The other address only brings the failure that finishes the movie.
    EXPECT_TRUE(playMovie(fails + "trace(nc.connect('rtmp://127.0.0.1:25/a'));", "rtmpx://a/b")
                    .starts_with("false\n"));
    // This is the one failure of these that tells a description.
    EXPECT_EQ(playMovie(fails, "rtmpe://127.0.0.1/app"),
              "Connect.Failed!\nfalse,Encrypted RTMP is not supported; use rtmps\n");
    // The answer goes to number 1, which is that of the connect command. The movie must hear the
    // server's own status first and then Connect.Failed, which finishes it.
    rtmp.on["connect"] = [this](const auto&, double) {
        rtmp.sendCommand(Values("_error", 1, nullptr, statusOf("NetConnection.Connect.Rejected", "error")));
    };
    EXPECT_EQ(playMovie(fails), "Connect.Rejected!\nConnect.Failed!\nfalse,undefined\n");
}

TEST_F(ServerTest, callsAndIsCalled) {
    // Only the answer in the middle may be heard: the first has a number that no call was given,
    // and the last comes when the call with this number has had its answer. So "sum 7" is traced
    // once.
    rtmp.on["add"] = [this](const auto&, double number) {
        rtmp.sendCommand(Values("_result", 99, nullptr, 1));  // nobody waits for it
        rtmp.sendCommand(Values("_result", number, nullptr, Values::Members{{"sum", Values(7)}}));
        rtmp.sendCommand(Values("_result", number, nullptr, "again"));
    };
    // Answers the call, then calls the movie itself. The four names of the loop must be refused
    // with _error, "close" and "CLOSE" among them: Connect.Closed is not traced until the server
    // hangs up, after greet has run.
    rtmp.on["fail"] = [this](const auto&, double number) {
        rtmp.sendCommand(Values("_error", number, nullptr, statusOf("Own.Failed", "error")));
        for (const char* name : {"close", "CLOSE", "valueOf", "missing"})
            rtmp.sendCommand(Values(name, 5, nullptr));
        rtmp.sendCommand(Values("floor", 5, nullptr, 2.5));
        rtmp.sendCommand(Values("greet", 6, nullptr, "you", Values::Members()));
    };
    // What the movie sends back to the server's calls. floor answers with a number, greet with a
    // string, which begins with the byte 2 behind the null and is noted as "text".
    Notes answers;
    for (const char* kind : {"_result", "_error"}) {
        // `kind` is captured by value because the function is called after the loop, when a
        // reference to it would dangle.
        rtmp.on[kind] = [&, kind](const MediaMessage& message, double number) {
            const auto head = readCommandHead(message);
            answers.add(kind + std::to_string(int(number)) +
                        (head->values.size() > 1 && head->values[1] == 2 ? "text " : " "));
            // greet is the server's last call, so the connection can go once its answer is here.
            if (number == 6) rtmp.hangUp();
        };
    }
    EXPECT_EQ(playMovie(R"(
        function connected() {
            nc.call("add", {onResult: function(r) { trace("sum " + r.sum); }}, 3, 4);
            nc.call("fail", {onStatus: function(info) { trace(info.code); }});
        }
        nc.greet = function(who, more) { trace([who, typeof more]); return "hi"; };
        nc.floor = Math.floor;
        on["NetConnection.Connect.Closed"] = next;)"),
              "Connect.Success\nsum 7\nOwn.Failed\nyou,object\nConnect.Closed\n");
    EXPECT_EQ(answers.text(), "_error5 _error5 _error5 _error5 _result5 _result6text ");
    EXPECT_EQ(rtmp.valuesOf("add"), Values(nullptr, 3, 4).bytes);
}

// The messages of a film, as a server sends them.
std::vector<MediaMessage> messagesOf(const std::string& film) {
    // finish() says that no more bytes will come, so the container can be read up to its end.
    MediaMemorySource source;
    source.append(asBytes(film));
    source.finish();
    Container::Opening opening;
    const auto container = Container::open(source, {}, opening);
    std::vector<MediaMessage> messages;
    for (MediaMessage message; container->next(message) == Container::Reading::kMessage;) {
        // Tests that send these unchanged rely on stream 1; the others set the id from the play
        // command they answer.
        message.streamId = 1;
        messages.push_back(message);
    }
    return messages;
}

// The guest has been handed it by the page, which has let nobody in. What the page itself asks for it hears.
TEST_F(ServerTest, aGuestsServerAnswersNoObjectOfThePage) {
    // Connect has taken number 1, so number 2 is the guest's first call. It is answered with an
    // error and the later ones with results, so that both onStatus and onResult of the page's
    // object would be tried.
    rtmp.on["ask"] = [this](const auto&, double number) {
        rtmp.sendCommand(Values(number == 2 ? "_error" : "_result", number, nullptr, "answer"));
    };
    serve("b/guest.zmv", movie(R"(
        System.security.allowDomain("a.localhost");
        var nc = new NetConnection();
        function take(order) {
            nc.call("ask", order);
            nc.call("ask", order);
            new NetStream(nc).call("ask", order);
        })"));
    // The guest loads in its own time, so the page asks every 20 ms: it connects once guest.nc is
    // there and has no uri, and goes on when the connection stands. "handed answer" in the trace
    // would mean that an object of the page was called for the guest.
    EXPECT_EQ(play(R"(
        function hearer(name) {
            return {onResult: function(text) { trace(name + " " + text); next(); }, onStatus: function(text) { trace(name + " " + text); }};
        }
        createEmptyMovieClip("guest", 1).loadMovie("$b/guest.zmv");
        then(function() {
            var wait = setInterval(function() {
                if (guest.nc && !guest.nc.uri) guest.nc.connect(")" +
                   uri() + R"(");
                if (guest.nc.isConnected) { clearInterval(wait); next(); }
            }, 20);
        });
        then(function() { guest.take(hearer("handed")); guest.nc.call("ask", hearer("own")); });)"),
              "own answer\n");
}

TEST_F(ServerTest, playsRecordedAndLiveStreams) {
    const std::vector<MediaMessage> film = messagesOf(mediaFile("film.mp4"));
    rtmp.on["play"] = [&](const MediaMessage& message, double) {
        rtmp.send(film.back());  // from before
        rtmp.sendStatus("NetStream.Play.Start", message.streamId);
        rtmp.sendEvent(MediaMessage::kBegin, message.streamId);
        // Tells the two movies apart by the length of their values. play('film') sends a null of 1
        // byte and a string of 1 + 2 + 4, together 8; start and length add two numbers of 9 bytes,
        // which makes 26. Only the longer form is announced as recorded.
        if (readCommandHead(message)->values.size() > 20)
            rtmp.sendEvent(MediaMessage::kRecorded, message.streamId);
        // Each message is copied, as the film is sent again to the second movie, and all go out
        // without a pause. That is why Play.Stop is traced before Buffer.Full.
        for (MediaMessage each : film) {
            each.streamId = message.streamId;
            rtmp.send(each);
        }
        rtmp.sendStatus("NetStream.Play.Stop", message.streamId);
        rtmp.sendEvent(MediaMessage::kEnd, message.streamId);
    };
    // Shown and dropped pictures are added up, so a slow machine that skips some still comes to
    // 50.
    const std::string show = R"(
        on["NetStream.Buffer.Empty"] = function() {
            finish([ns.totalFrames + ns.info.droppedFrames, ns.time > 1.9, ns.liveDelay, ns.videoCodecID, ns.audioCodecID]);
        };)";
    const std::string statuses =
        "Connect.Success\nPlay.Start\nPlay.Stop\nBuffer.Full\nBuffer.Flush\nBuffer.Empty\n50,true,0,7,10\n";
    EXPECT_EQ(playMovie("function connected() { stream().play('film', 0, 5); }" + show), statuses);
    // The script gives the length in seconds, the command carries milliseconds: 5 becomes 5000.
    EXPECT_EQ(rtmp.valuesOf("play"), Values(nullptr, "film", 0, 5000).bytes);
    EXPECT_EQ(rtmp.commands(), "connect createStream play ");
    // The same film without the recorded event must bring the same statuses and numbers.
    EXPECT_EQ(playMovie("function connected() { stream().play('film'); }" + show), statuses);
    // The first movie goes as the second one comes, each with a connection of its own.
    EXPECT_NE(rtmp.commands().find("closeStream "), std::string::npos) << rtmp.commands();
}

// Long before it has been played: movies ask for the next film then.
TEST_F(ServerTest, tellsThatAllOfAFilmIsHere) {
    rtmp.on["play"] = [&](const MediaMessage& message, double) {
        rtmp.sendStatus("NetStream.Play.Start", message.streamId);
        rtmp.sendEvent(MediaMessage::kBegin, message.streamId);
        rtmp.sendEvent(MediaMessage::kRecorded, message.streamId);
        std::string pictures;
        // Thirty pictures 100 ms apart last about three seconds, so a Buffer.Flush that waited for
        // the end of playing would find ns.time well above 0, not below 1.
        for (int i = 0; i < 30; ++i) pictures += zmsTag(9, i * 100, flatScreenFrame(1));
        for (MediaMessage each : messagesOf(zmsFile(pictures))) {
            each.streamId = message.streamId;
            rtmp.send(each);
        }
        rtmp.sendStatus("NetStream.Play.Stop", message.streamId);
        rtmp.sendEvent(MediaMessage::kEnd, message.streamId);
    };
    EXPECT_EQ(playMovie(R"(
        function connected() { stream().play('film'); }
        on["NetStream.Buffer.Flush"] = function() { finish(Math.floor(ns.time)); };)"),
              "Connect.Success\nPlay.Start\nPlay.Stop\nBuffer.Full\nBuffer.Flush\n0\n");
}

// Else a list of films skips some.
TEST_F(ServerTest, theEndOfAFilmThatWasLeftIsNotHeard) {
    // Also answers closeStream, so each film that is left gets a Play.Stop after the movie has
    // turned away from it. None of these may be traced.
    const auto tellEnd = [&](const MediaMessage& message, double) {
        rtmp.sendStatus("NetStream.Play.Stop", message.streamId);
    };
    rtmp.on["play"] = [&](const MediaMessage& message, double number) {
        rtmp.sendStatus("NetStream.Play.Start", message.streamId);
        // "short" ends by itself at once, while "long" gets its end only through closeStream.
        if (rtmp.valuesOf("play") == Values(nullptr, "short").bytes) tellEnd(message, number);
    };
    rtmp.on["closeStream"] = tellEnd;
    // The first Play.Start starts two more films in a row. The handler deletes itself before that,
    // or the next start would begin them again. Of the three plays the middle one is left before
    // its start is heard, so two starts are traced, and the one Play.Stop is that of "short". The
    // 200 ms after close() give a late end time to show up.
    EXPECT_EQ(playMovie(R"(
        function connected() { stream().play("long"); }
        on["NetStream.Play.Start"] = function() {
            delete on["NetStream.Play.Start"];
            ns.play("long");
            ns.play("short");
        };
        on["NetStream.Play.Stop"] = function() { ns.close(); setTimeout(finish, 200, "end"); };)"),
              "Connect.Success\nPlay.Start\nPlay.Start\nPlay.Stop\nend\n");
    EXPECT_EQ(rtmp.commands(),
              "connect createStream play closeStream play closeStream "
              "deleteStream createStream play closeStream ");
}

// A publisher who comes back counts the time from 0 again, perhaps before all of the old is played.
TEST_F(ServerTest, aLiveStreamBeginsAnew) {
    constexpr int32_t kLater = 10000, kPart = 500;
    const std::vector<MediaMessage> film = messagesOf(mediaFile("film.mp4"));
    // Sends the messages that lie before `end`, which is compared with the film's own time, and
    // then moves them by `shift`. With kLater the film of two seconds runs from 10000 to about
    // 12000.
    auto send = [&](int32_t shift, int32_t end) {
        rtmp.sendEvent(MediaMessage::kBegin, 1);
        for (MediaMessage each : film) {
            if (each.timestamp >= end) continue;
            each.timestamp += shift;
            rtmp.send(each);
        }
        rtmp.sendEvent(MediaMessage::kEnd, 1);
    };
    rtmp.on["play"] = [&](const MediaMessage& message, double) {
        rtmp.sendStatus("NetStream.Play.Start", message.streamId);
        // The second run starts at 0 while the first, up to 10 seconds ahead, has hardly begun to
        // play.
        send(kLater, INT32_MAX);
        send(0, INT32_MAX);
    };
    // Half a second of film, sent when the buffer has run empty: it must still be played, though
    // it holds less than a second.
    rtmp.on["again"] = [&](const MediaMessage&, double) { send(0, kPart); };
    // At the first Buffer.Empty ns.time has to be below 3, so it follows the new count and has not
    // stayed near 12. That handler then asks for the third start; the second time it finishes.
    const std::string heard = playMovie(R"(
        var isSecond = false;
        function connected() { stream().play('film'); }
        on["NetStream.Buffer.Full"] = function() { if (isSecond) trace(ns.bufferLength < 1); };
        on["NetStream.Buffer.Empty"] = function() {
            if (isSecond) { finish('end'); return; }
            trace(ns.time < 3);
            isSecond = true;
            nc.call('again', null);
        };)");
    // Only the end is compared, as the statuses before it are left open.
    EXPECT_TRUE(
        heard.ends_with("Buffer.Flush\nBuffer.Empty\ntrue\nBuffer.Full\ntrue\nBuffer.Flush\n"
                        "Buffer.Empty\nend\n"))
        << heard;
}

// What a stall of the network has held back comes at once.
TEST_F(ServerTest, viewersOfALiveStreamCatchUp) {
    constexpr int32_t kFilmMs = 2000, kFilms = 5;
    const std::vector<MediaMessage> film = messagesOf(mediaFile("film.mp4"));
    // The server reads a film of its own: it may still run when this test has ended.
    rtmp.on["play"] = [&, film](const MediaMessage& message, double) {
        rtmp.sendStatus("NetStream.Play.Start", message.streamId);
        rtmp.sendEvent(MediaMessage::kBegin, message.streamId);
        if (readCommandHead(message)->values.size() > 20)
            rtmp.sendEvent(MediaMessage::kRecorded, message.streamId);
        for (int32_t i = 0; i < kFilms; ++i) {
            for (MediaMessage each : film) {
                // Leaves out what reaches into the next copy. The copies then join without
                // overlap: the second runs from 2000 to below 4000, and all five fill 10 seconds.
                if (each.timestamp >= kFilmMs) continue;
                each.timestamp += i * kFilmMs;
                each.streamId = message.streamId;
                rtmp.send(each);
            }
        }
    };
    // Looks at the time 3.5 seconds after the buffer is full. A live viewer must have jumped ahead
    // and be past 8 of the 10 seconds; a recorded film is played from its start and must be below
    // 5. In between, the time itself is traced and fails the comparison. The extra arguments
    // lengthen the values to 26 bytes, by which the server knows to announce a recording.
    for (const auto& [arguments, end] : {std::pair{"", "Buffer.Empty\nlate"}, {", 0, 20", "early"}}) {
        const std::string heard = playMovie(std::string(R"(
            on["NetStream.Buffer.Full"] = function() {
                setTimeout(function() { finish(ns.time > 8 ? "late" : ns.time < 5 ? "early" : ns.time); }, 3500);
            };
            function connected() { stream().play('film')") +
                                            arguments + "); }");
        EXPECT_EQ(heard, std::string("Connect.Success\nPlay.Start\nBuffer.Full\n") + end + "\n");
    }
}

}  // namespace
