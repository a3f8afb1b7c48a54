/*
 * Runs small scripted movies that talk to local servers through XMLSocket and Socket, and compares
 * what they trace with the exact text expected. In the fixture, open() builds a movie from its
 * source, serves it over HTTP and opens a player on it; hears() steps the host until a text is in
 * the trace; run() does both. A movie marks its finish by tracing "end". Whether it may connect
 * depends on the policy given out by the master server, which allow() sets. Tests that need
 * another master port, a dialog or a reset call open() and hears() themselves.
 */
#include "net/io/tls_socket.h"
#include "security/policy_file_manager.h"
#include "tests/net/echo_server.h"
#include "tests/net/names.h"
#include "tests/net/network_test.h"

namespace {

// GoogleTest makes a new fixture for each test, so a policy narrowed by allow() and the peer's
// counters do not reach the next one. The host's clock is not part of it, which is why tests that
// switch to the real clock switch back at their end.
class Sockets : public NetworkTest {
  protected:
    Sockets() { allow("*"); }

    // A later call replaces the policy of an earlier one: allow("elsewhere.test") takes back the
    // "*" of the constructor. The zero byte ends the message in the policy protocol, and has to be
    // appended as a character of its own.
    void allow(const std::string& domain) {
        master.set("socket", policy("<allow-access-from domain='" + domain + "' to-ports='*'/>") + '\0');
    }

    void open(std::string source, const std::string& host = "127.0.0.1") {
        // The digits put in cannot contain PORT again, so the search comes to an end. Only the
        // source given here is treated like this; movies passed to serve() get the port as a
        // number, an argument or a variable of the page.
        for (size_t at; (at = source.find("PORT")) != source.npos;)
            source.replace(at, 4, std::to_string(peer.port));
        const odc::Bytes bytes = odc::buildMovie(source + "\n").bytes;
        server.set(host + "/main.zmv", TestServer::response({bytes.begin(), bytes.end()}));
        // Otherwise hears() could find the text of the movie before and return at once.
        trace.clear();
        if (player) application.close(*player);
        player =
            application.open(("http://" + host + ":" + std::to_string(server.port) + "/main.zmv").c_str());
        // Set before the fixture steps the host again. Tests in which no master policy is to be
        // had overwrite it at the same point, after open() and before the first hears().
        player->policyFileManager->masterSocketPort = master.port;
    }
    // Finds the text anywhere in the trace, not just at its end, so waiting twice for the same
    // text in one movie returns at once the second time. False means that the time ran out.
    bool hears(const char* end, int milliseconds = 20000) {
        // The condition is passed as a function with an untyped pointer, so the lambda may not
        // capture and gets its state through this. The trace is held by reference, so that each
        // check sees what has been added since.
        struct Wait {
            const std::string& trace;
            const char* end;
        } wait{trace, end};
        return host::stepUntil(
            [](void* w) {
                return static_cast<Wait*>(w)->trace.find(static_cast<Wait*>(w)->end) != std::string::npos;
            },
            &wait, milliseconds);
    }
    std::string run(const std::string& source, const std::string& host = "127.0.0.1") {
        open(source, host);
        // The four characters cut off are "end" and its line break, so a movie must trace nothing
        // after them: "7\nend\n" gives "7\n". Without an end the whole trace comes back with "no
        // end" behind it, which fails the comparison and shows how far the movie got.
        return hears("end\n") ? trace.substr(0, trace.size() - 4) : trace + "no end";
    }

    // For what fails: everything else may take its time.
    const std::string kSoon = "s.timeout = 400;";

    // The script follows the defaults, so it can replace the timeout or a handler. One that
    // replaces onConnect also loses the "end" after a failed connection, and must trace it itself
    // if failure is what it expects.
    static std::string first(const std::string& script, int version = 8) {
        return "#movie " + std::to_string(version) +
               " 100x100 50\nvar s = new XMLSocket(); s.timeout = 20000;\n" +
               "s.onConnect = function(ok) { trace('connect ' + ok); if (!ok) trace('end'); };\n"
               "s.onClose = function() { trace('close'); trace('end'); };\n" +
               script + "\nstop();";
    }
    // These listeners are added first, so they run before those a script adds with the same
    // priority; a script that must trace before the "end" here gives its own priority 1. id()
    // turns a thrown error into its number, or 0 if nothing is thrown. In "Error #2031" the four
    // characters from index 7 are "2031".
    static std::string second(const std::string& type, const std::string& script) {
        return "#movie 10 100x100 50 od3\nvar s = new " + type + R"(; s.timeout = 20000;
            function id(f) { try { f(); } catch (e) { return e.errorID; } return 0; }
            for each (var type in ["connect", "close", "ioError", "securityError"])
                s.addEventListener(type, function(e) {
                    trace(e.type + (e is ErrorEvent ? " " + e.text.substr(7, 4) : ""));
                    if (e.type != "connect") trace("end");
                });
            )" +
               script;
    }

    // Gives out the master policy.
    TestServer master;
    // Sends back what it gets, and closes the connection after a message that contains "bye". That
    // is how most conversations here reach their close event.
    EchoServer peer;
};

TEST_F(Sockets, ChatInBothMachines) {
    // A null host means the movie's own, a port of 70000 is out of range and gives false, and a
    // missing port gives undefined. This line comes first because connecting goes on after the
    // script has run. Several arguments of send() are joined, 'a' and 1 to "a1", and none at all
    // sends an empty message, which is still heard.
    EXPECT_EQ(run(first(R"(
                  s.onConnect = function(ok) {
                      trace('connect ' + ok);
                      this.send('a', 1); this.send(new XML('<m x="1"/>')); this.send(); this.send('\u00e4 bye');
                  };
                  s.onData = function(text) { trace(typeof text + ' ' + text); };
                  trace([s.connect(null, PORT), s.connect('', 70000), s.connect('x')]);)")),
              "true,false,undefined\nconnect true\nstring a1\nstring <m x=\"1\" />\nstring \nstring \xC3\xA4 "
              "bye\nclose\n");
    // Here onData is left alone, so that its default parses each message and calls onXML.
    EXPECT_EQ(
        run(first("s.onXML = function(d) { trace(d.firstChild.attributes.x); };"
                  "s.onConnect = function() { this.send('<m x=\"7\"/>'); this.send('<m x=\"bye\"/>'); };"
                  "s.connect('localhost', PORT);",
                  5)),
        "7\nbye\nclose\n");
    // Sending before the connection stands throws 2002. The XML literal comes back as <m x="1"/>,
    // without the space that the older machine writes before the slash.
    EXPECT_EQ(run(second("XMLSocket", R"(
                  s.addEventListener("data", function(e) { trace(e is DataEvent, e.data); });
                  s.addEventListener("connect", function(e) {
                      s.send("a"); s.send(<m x="1"/>); s.send(""); s.send("\u00e4 bye");
                  });
                  trace(id(function() { s.send("x"); }), s.connected);
                  s.connect(null, PORT);)")),
              "2002 false\nconnect\ntrue a\ntrue <m x=\"1\"/>\ntrue \ntrue \xC3\xA4 bye\nclose\n");
}

TEST_F(Sockets, BinaryExchange) {
    // Fifteen bytes go out: 2 for the short, 8 for the double, 2 for the length of the string and
    // 3 for "tä" in UTF-8. They may come in pieces, hence the wait for all of them. The short is
    // written with its low byte first and read with the high one first, so 0x1234 returns as 3412.
    // The echoed "bye" is too short for the data listener and stays unread until the close
    // listener, which shows that received bytes outlive the connection; once they are read, each
    // further call throws 2002.
    EXPECT_EQ(run(second("Socket", R"(
                  s.addEventListener("connect", function(e) {
                      s.endian = "littleEndian";
                      s.writeShort(0x1234); s.endian = "bigEndian"; s.writeDouble(0.5); s.writeUTF("t\u00e4");
                      trace(s.bytesAvailable);
                      s.flush();
                  });
                  s.addEventListener("socketData", function(e) {
                      if (s.bytesAvailable < 15) return;
                      trace(e.bytesLoaded, s.readUnsignedShort().toString(16), s.readDouble(), s.readUTF(),
                            id(function() { s.readInt(); }));
                      s.writeUTFBytes("bye"); s.flush();
                  });
                  s.addEventListener("close", function(e) {
                      trace(s.bytesAvailable, s.readUTFBytes(3), s.connected, id(function() { s.readByte(); }),
                            id(function() { s.flush(); }), id(function() { s.close(); }));
                  }, false, 1);
                  trace([0, 65536].map(function(port, ...r) { return id(function() { s.connect("127.0.0.1", port); }); }));
                  trace(s.bytesAvailable, id(function() { s.writeByte(1); }), id(function() { s.readByte(); }));
                  s.connect("127.0.0.1", PORT);)")),
              "2003,2003\n0 2002 2002\nconnect\n0\n15 3412 0.5 t\xC3\xA4 2030\n3 bye false 2002 2002 "
              "2002\nclose\n");
}

// How long it takes must not tell which machines there are.
TEST_F(Sockets, RefusalsAreToldWhenTheTimeIsOver) {
    allow("elsewhere.test");
    // The refusal may be told only once the 400 ms of the timeout are over, though the policy has
    // been there long before. Both scripts measure this from just before connect().
    EXPECT_EQ(
        run(first(kSoon +
                  "var start = %GetTime(); s.onConnect = function(ok) {"
                  "trace([ok, %GetTime() - start >= 400]); trace('end'); }; s.connect('127.0.0.1', PORT);")),
        "false,true\n");
    EXPECT_EQ(run(second("Socket",
                         kSoon + "var start = getTimer(); s.addEventListener('securityError', function(e) {"
                                 "trace(getTimer() - start >= 400); }, false, 1);"
                                 "s.connect('127.0.0.1', PORT);")),
              "true\nsecurityError 2048\n");
    // Refused movies must not have reached the peer at all, not even for a connection that is
    // dropped again.
    EXPECT_EQ(peer.connections, 0);
}

TEST_F(Sockets, MachinesThatDoNotAnswer) {
    int refusing;
    // The port's number comes back through the argument. The descriptor is kept until the movies
    // are done, as it holds the port.
    const int taker = takeFreePort(refusing);
    const HangingPort hanging;
    // The policy lets everybody in, so the port alone decides. One that refuses and one that hangs
    // must look the same to the movie: false in the old machine, error 2031 in the new.
    for (const int port : {refusing, hanging.port}) {
        const std::string script = kSoon + "s.connect('127.0.0.1', " + std::to_string(port) + ");";
        EXPECT_EQ(run(first(script)), "connect false\n");
        EXPECT_EQ(run(second("Socket", script)), "ioError 2031\n");
    }
    close(taker);
}

// The chat sends its policy itself, so that this has gone, too.
TEST_F(Sockets, AServerThatHasGoneRefusesNobody) {
    int refusing;
    const int taker = takeFreePort(refusing);
    leadName("chat.test");
    for (const std::string host : {"127.0.0.1", "chat.test"}) {
        auto chat = std::make_unique<TestServer>();
        chat->set("socket", policy("<allow-access-from domain='*' to-ports='*'/>") + '\0');
        // Each close or error leads straight to the next attempt. The listeners from second() run
        // before go(), so each failure leaves its two lines in the trace before the movie connects
        // again.
        open(second("XMLSocket", "function go(e = null) { s.connect('" + host + "', " +
                                     std::to_string(chat->port) +
                                     "); } s.addEventListener('close', go);"
                                     "s.addEventListener('ioError', go); go();"));
        // With nothing to be had from the master port, the policy must come from the chat's own
        // port, and it goes away together with the chat.
        player->policyFileManager->masterSocketPort = refusing;
        ASSERT_TRUE(hears("connect\n")) << trace;
        chat.reset();
        // Nothing traces "refused", so hears() just lets 50 ms pass, and step() adds 950 to make a
        // second. Twenty-two of them outlast the timeout of 20000 that second() sets. The trace
        // must then end in two plain connection errors, not in a securityError for want of a
        // policy.
        for (int i = 0; i < 22; ++i) {  // seconds, hardly any of them real
            hears("refused", 50);
            host::step(950);
        }
        EXPECT_TRUE(trace.ends_with("ioError 2031\nend\nioError 2031\nend\n")) << host << trace;
    }
    close(taker);
}

// As where version 6 of the protocol is announced, and goes nowhere.
TEST_F(Sockets, AnAddressThatLeadsNowhereHoldsNobodyUp) {
    constexpr in_addr_t kNowhere = INADDR_LOOPBACK + 8;
    const HangingPort policies(kNowhere, master.port), chat(kNowhere, peer.port);
    leadName("two.test", "127.0.0.9 127.0.0.1");
    // The timeout is longer than the 20 seconds that run() waits. A movie that gave the first
    // address all its time would thus end in "no end".
    const std::string script = "s.timeout = 60000; s.connect('two.test', PORT);";
    EXPECT_EQ(
        run(first("s.onConnect = function(ok) { trace('connect ' + ok); this.send('bye'); };" + script)),
        "connect true\nclose\n");
    EXPECT_EQ(run(second("Socket",
                         "s.addEventListener('connect', function(e) {"
                         "s.writeUTFBytes('bye'); s.flush(); });" +
                             script)),
              "connect\nclose\n");
    // Connects without any movie or policy, to show that this class goes on to the second address
    // by itself.
    TlsSocket socket;  // the streams'
    EXPECT_TRUE(socket.connect("two.test", peer.port));
}

// As where the first name server is dead.
TEST_F(Sockets, ANameMayTakeSomeSeconds) {
    // The delay stays well below the timeout of 20000 from first(), so the movie must wait for the
    // name and then connect as usual.
    leadName("slow.test", "127.0.0.1", 3500);
    EXPECT_EQ(
        run(first("s.onConnect = function(ok) { trace(ok); trace('end'); }; s.connect('slow.test', PORT);")),
        "true\n");
}

// The name is not asked for again, which may take long, and by then lead to another machine.
TEST_F(Sockets, AServerWithoutAMasterPolicyIsAskedWhereItsNameHasLed) {
    int refusing;
    const int taker = takeFreePort(refusing);
    leadName("moves.test:" + std::to_string(refusing), "127.0.0.1");
    leadName("moves.test", "127.0.0.9");
    // The movie connects to the port of the master server, since that one answers a policy request
    // on the port it is asked at. As the master port is set to one that refuses, this is the
    // second place to ask.
    const std::string script = "s.timeout = 3000; s.connect('moves.test', " + std::to_string(master.port) +
                               "); s.onConnect = function(ok) { trace(ok); trace('end'); };";
    open(first(script));
    player->policyFileManager->masterSocketPort = refusing;
    EXPECT_TRUE(hears("end\n"));
    EXPECT_EQ(trace, "true\nend\n");
    close(taker);
}

// As in a control room where most machines are off.
TEST_F(Sockets, ServersThatKeepSilentHoldNoOtherUp) {
    constexpr int kFirst = 10, kCount = 8;
    std::vector<std::unique_ptr<HangingPort>> silent;
    std::string script =
        "s.timeout = 5000; s.onConnect = function(ok) { trace(ok); trace('end'); };"
        "s.connect('127.0.0.1', PORT); var others = [];";
    for (int i = kFirst; i < kFirst + kCount; ++i) {
        silent.push_back(std::make_unique<HangingPort>(INADDR_LOOPBACK - 1 + in_addr_t(i), master.port));
        script += "others.push(new XMLSocket()); others[others.length - 1].connect('127.0.0." +
                  std::to_string(i) + "', PORT);";
    }
    EXPECT_EQ(run(first(script)), "true\n");
}

// As with prices that make much work, on a stage that does, too.
TEST_F(Sockets, ABusyOldMovieHearsMuchWithinAFewFrames) {
    // The scripts' work() spins until the time has moved on, so the clock must run by itself.
    host::useRealClock(true);
    // With its zero byte each message is 1024 bytes, 64 KB in all. Hearing them takes 64 times 2
    // ms, about 128 ms, beside 60 ms of work in each frame. One message a frame would need 64
    // frames; fewer than 10 are allowed. If there are more, their number is traced in place of
    // "soon".
    EXPECT_EQ(run(first(R"(
                  var text = "x", frames = 0, count = 0;
                  while (text.length < 1023) text += "x";
                  function work(time) { for (var end = %GetTime() + time; %GetTime() < end;) {} }
                  onEnterFrame = function() { ++frames; work(60); };
                  s.onConnect = function() { frames = 0; for (var i = 0; i < 64; ++i) this.send(text); };
                  s.onData = function() {
                      work(2);
                      if (++count == 64) { trace(frames < 10 ? "soon" : frames); trace("end"); }
                  };
                  s.connect("127.0.0.1", PORT);)")),
              "soon\n");
    host::useRealClock(false);
}

// Though they send more than it has time for. None is heard much less than another.
TEST_F(Sockets, ManyBusyServersLeaveAnOldMovieItsFrames) {
    host::useRealClock(true);
    // The tenth connection starts the sending: 400 messages of 2 ms each, 800 ms of work. The
    // first socket to hear all its 40 ends the test and closes all ten, so that nothing is traced
    // afterwards. By then each other must have heard at least 20, or its count lands in the trace
    // and spoils the match, and more than 8 frames must have been drawn.
    const std::string movie = first(R"(
                  var text = "x", frames = 0, open = 0, counts = [], all = [];
                  while (text.length < 1023) text += "x";
                  function work(time) { for (var end = %GetTime() + time; %GetTime() < end;) {} }
                  function begin() {
                      if (++open < 10) return;
                      for (var i = 0; i < 10; ++i) for (var k = 0; k < 40; ++k) all[i].send(text);
                      frames = 0;
                      onEnterFrame = function() { ++frames; work(20); };
                  }
                  function hear() {
                      work(2);
                      if (++counts[this.i] < 40) return;
                      for (var i = 0; i < 10; ++i) if (counts[i] < 20) trace(counts[i]);
                      trace(frames > 8 ? "smooth" : frames); trace("end");
                      for (var i = 0; i < 10; ++i) all[i].close();
                  }
                  for (var i = 0; i < 10; ++i) {
                      var each = all[i] = new XMLSocket();
                      each.i = i; counts[i] = 0; each.onConnect = begin; each.onData = hear;
                      each.connect("127.0.0.1", PORT);
                  })");
    std::string drawn;  // in a few tries: a machine that halts for a moment looks like a slow movie
    for (int tries = 0; tries < 4 && drawn != "smooth\n"; ++tries) drawn = run(movie);
    EXPECT_EQ(drawn, "smooth\n");
    host::useRealClock(false);
}

// What has come meanwhile is more than a second's work.
TEST_F(Sockets, AfterADialogAnOldMovieDrawsWhileItCatchesUp) {
    host::useRealClock(true);
    // 300 messages of 5 ms each make 1500 ms of work. Frames count only from the first message
    // heard on, so "draws" means that at least one came between the first and the last.
    open(first(R"(
        var text = "x", frames = 0, open = 0, count = 0, all = [];
        while (text.length < 1023) text += "x";
        onEnterFrame = function() { if (count) ++frames; };
        function begin() {
            if (++open < 10) return;
            for (var i = 0; i < 10; ++i) for (var k = 0; k < 30; ++k) all[i].send(text);
            trace("sent");
        }
        function hear() {
            for (var end = %GetTime() + 5; %GetTime() < end;) {}
            if (++count == 300) { trace(frames ? "draws" : "stands"); trace("end"); }
        }
        for (var i = 0; i < 10; ++i) {
            var each = all[i] = new XMLSocket();
            each.onConnect = begin; each.onData = hear; each.connect("127.0.0.1", PORT);
        })"));
    // The dialog must begin only when everything has been sent, or there would be nothing to catch
    // up with.
    ASSERT_TRUE(hears("sent\n"));
    player->beginModal();
    // Checks that the movie does not finish behind the dialog, and at the same time gives the
    // echoes 1.5 seconds to pile up.
    EXPECT_FALSE(hears("end\n", 1500));
    player->endModal();
    EXPECT_TRUE(hears("end\n"));
    EXPECT_EQ(trace, "sent\ndraws\nend\n");
    host::useRealClock(false);
}

TEST_F(Sockets, HandlersCloseAndConnectAgain) {
    // Round 1 closes in onConnect, round 2 in onData, and in rounds 3 and 4 the server closes
    // after "bye". Only the latter trace "close": a movie's own close() does not call onClose.
    // Nothing of a closed connection may turn up in the next, which uses the same object.
    EXPECT_EQ(run(first(R"(
                  var round = 0;
                  function again() { if (++round > 4) { trace('end'); return; } s.connect('127.0.0.1', PORT); }
                  s.onConnect = function(ok) {
                      trace(round + ' ' + ok);
                      if (round == 1) { this.close(); again(); } else this.send(round == 2 ? 'x' : 'bye');
                  };
                  s.onData = function(text) { trace(text); if (round == 2) { this.close(); again(); } };
                  s.onClose = function() { trace('close'); again(); };
                  again();)")),
              "1 true\n2 true\nx\n3 true\nbye\nclose\n4 true\nbye\nclose\n");
    // The new Socket leaves behind the listeners that second() has added, so that "end" comes from
    // again() alone.
    EXPECT_EQ(run(second("Socket", R"(
                  var round = 0;
                  function again() { if (++round > 3) trace("end"); else s.connect("127.0.0.1", PORT); }
                  s = new Socket();
                  s.addEventListener("connect", function(e) {
                      trace(round);
                      if (round == 1) { s.close(); again(); } else { s.writeUTFBytes("x"); s.flush(); }
                  });
                  s.addEventListener("socketData", function(e) { trace(s.readUTFBytes(1)); s.close(); again(); });
                  again();)")),
              "1\n2\nx\n3\nx\n");
}

TEST_F(Sockets, WhatWasSentBeforeTheCloseArrives) {
    // Waits for the bytes first and for the end of all connections after that, then sets the count
    // back for the next case.
    auto arrives = [&](size_t bytes) {
        struct Wait {
            const std::atomic<size_t>& received;
            size_t bytes;
        } wait{peer.received, bytes};
        auto hasAll = [](void* w) { return static_cast<Wait*>(w)->received >= static_cast<Wait*>(w)->bytes; };
        EXPECT_TRUE(host::stepUntil(hasAll, &wait, 60000)) << peer.received;
        auto haveGone = [](void* open) { return *static_cast<std::atomic<int>*>(open) == 0; };
        EXPECT_TRUE(host::stepUntil(haveGone, &peer.connections, 5000)) << peer.connections;
        peer.received = 0;
    };
    // Doubling a single x meets a power of two exactly, so the text has just the length asked for:
    // 32768 or 8388608. The callers expect one byte more, the zero that ends a message.
    auto textOf = [](int bytes) {
        return "var text = 'x'; while (text.length < " + std::to_string(bytes) + ") text += text;";
    };
    // The peer's system has it, but the peer has not read it yet, and will answer each piece.
    constexpr int kLittle = 32 << 10, kMuch = 8 << 20;  // much: far more than the system takes at once
    peer.isBusy = true;
    // The 200 ms before leave() give the text time to get to the peer's system while the peer is
    // busy. An empty result means that only "end" was traced.
    EXPECT_EQ(
        run(first(textOf(kLittle) + "s.onConnect = function() { this.send(text); setInterval(leave, 200); };"
                                    "function leave() { s.close(); trace('end'); }"
                                    "s.connect('127.0.0.1', PORT);")),
        "");
    peer.isBusy = false;
    arrives(kLittle + 1);
    // The close comes in the same handler as the send, while most of the text is still waiting in
    // the player.
    EXPECT_EQ(
        run(first(textOf(kMuch) + "s.onConnect = function() { this.send(text); this.close(); trace('end'); };"
                                  "s.connect('127.0.0.1', PORT);")),
        "");
    arrives(kMuch + 1);
    // The player ends at once.
    peer.isBusy = true;
    run(first(textOf(kLittle) + "s.onConnect = function() { this.send(text); trace('end'); };"
                                "s.connect('127.0.0.1', PORT);"));
    // Another thread lets the peer read again, because this one is meanwhile closing the player
    // and stepping the host. It must be joined before it goes out of scope, or the program would
    // be terminated.
    std::thread reading([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        peer.isBusy = false;
    });
    // The member is cleared in the same step, so that nobody closes this player a second time.
    application.close(*std::exchange(player, nullptr));
    host::step(20);
    reading.join();
    arrives(kLittle + 1);
}

// A chat that a function has opened.
TEST_F(Sockets, NobodyNeedsToNameAnOpenOne) {
    // The socket is a local variable here, and so is the room that its handlers use. first() and
    // second() would not do, as their s is a variable of the movie itself and would keep the
    // socket alive.
    const std::string scripts[] = {
        "#movie 8 100x100 50\n"
        R"(
        function enter() {
            var s = new XMLSocket(), room = {name: "room"};
            s.onConnect = function(ok) { trace("connect " + ok); this.send("x"); };
            s.onData = function(text) { trace(room.name + " " + text); setTimeout(function(s) { s.send("bye"); }, 50, this); };
            s.onClose = function() { trace("close"); trace("end"); };
            s.connect("127.0.0.1", PORT);
        }
        enter(); trace("asks"); stop();)",
        "#movie 10 100x100 50 od3\n"
        R"(
        function enter():void {
            var s:XMLSocket = new XMLSocket(), room:Object = {name: "room"};
            s.addEventListener("connect", function(e:*):void { trace("connect true"); s.send("x"); });
            s.addEventListener("data", function(e:*):void {
                trace(room.name, e.data); setTimeout(function():void { s.send("bye"); }, 50); });
            s.addEventListener("close", function(e:*):void { trace("close"); trace("end"); });
            s.connect("127.0.0.1", PORT);
        }
        enter(); trace("asks");)"};
    for (const std::string& script : scripts) {
        open(script);
        // Garbage is collected while the policy is awaited, once connected and after the first
        // message. If the socket or the handlers' scope were lost at one of these points, the next
        // text would never come.
        for (const char* state : {"asks\n", "connect true\n", "room x\n"}) {
            ASSERT_TRUE(hears(state)) << trace;
            for (int i = 0; i < 3; ++i) player->gc->collect();
        }
        EXPECT_TRUE(hears("close\nend\n")) << trace;
    }
}

// The messages are the page's own, though others may use its socket.
TEST_F(Sockets, APageThatLetsEverybodyInGoesOnBesideAnAdvertisement) {
    serve("b/ad.zmv", movie("var isThere = true;"));
    server.set("127.0.0.1/next.xml", TestServer::response("<next/>"));
    // The connection waits until the advertisement is there. The first message loads next.xml into
    // itself and traces it, which works only if it still counts as the page's. The echoed "bye" is
    // plain text without attributes, hence "undefined", and the check of nodeName keeps it from
    // loading again.
    EXPECT_EQ(run(withSites(R"(#movie 8 100x100 50
        System.security.allowDomain("*");
        createEmptyMovieClip("ad", 1).loadMovie("$b/ad.zmv");
        var s = new XMLSocket();
        s.onConnect = function() { this.send("<m x='1'/>"); };
        s.onClose = function() { trace("end"); };
        s.onXML = function(message) {
            trace(message.firstChild.attributes.x);
            message.onLoad = function() { trace(this); s.send("bye"); };
            if (message.firstChild.nodeName == "m") message.load("next.xml");
        };
        var wait = setInterval(function() { if (ad._url.substr(-6) == "ad.zmv") { clearInterval(wait); s.connect("127.0.0.1", PORT); } }, 20);
        stop();)")),
              "1\n<next />\nundefined\n");
}

// He has put them there. The page runs nothing that is closed to him, and reads nothing for him.
TEST_F(Sockets, AGuestGetsNothingByBuiltInFunctionsThatHearASocketThatIsOpenToHim) {
    // Runs both in the page and in the widget, so each has a socket, a broadcaster and a form of
    // its own. The port is written in as a number because the widget is served without passing
    // through open().
    const std::string open = R"(
        var isThere, events = {}, form = new LoadVars(), s = new XMLSocket();
        OdBroadcaster.initialize(events);
        s.onConnect = function() { isThere = true; };
        s.connect("127.0.0.1", )" +
                             std::to_string(peer.port) + ");";
    serve("a/private", "private");
    serve("a/widget.zmv", movie("System.security.allowDomain('*');" + open));
    // Each row says whose socket the guest uses, whom the page lets in, which built-in function he
    // sets as a handler and what he has the peer echo to it. "pay" is a function of the page; the
    // guest comes from b.localhost, so naming c.localhost does not let him in.
    struct {
        const char *place, *pageLets, *plants, *message;
    } const rows[] = {{"_parent.widget", "c.localhost", "s.onXML = place.events.broadcastMessage;", "pay"},
                      {"_parent.widget", "c.localhost", "s.onData = place.form.load;", "$a/private"},
                      {"_parent", "*", "s.onData = place.form.load;", "$a/private"}};
    for (const auto& row : rows) {
        // The shared listener list gets the page as a member, so that a broadcast of "pay" would
        // call the page's function. After 300 ms onData is exchanged for one that collects text,
        // since a load() called on the socket would hand over its result there.
        serve("b/guest.zmv", movie(std::string(R"(
            System.security.allowDomain("a.localhost");
            var heard = "";
            function go() {
                var place = )") + row.place +
                                   ", s = place.s;" + row.plants + R"(
                s._listeners = place.events._listeners;
                s._listeners.push(_parent);
                s.send(")" + row.message +
                                   R"(");
                setTimeout(function() { s.onData = function(text) { heard += text; }; }, 300);
            })"));
        // The page waits until the guest is loaded and both sockets are connected, then looks at
        // what he has heard after 800 ms. -1 means that the private text is not in it, and "page
        // runs" must not stand before it.
        EXPECT_EQ(run(withSites("#movie 8 100x100 50\n" + open + "System.security.allowDomain('" +
                                row.pageLets + R"(');
            function pay() { trace("page runs"); }
            createEmptyMovieClip("widget", 1).loadMovie("widget.zmv");
            createEmptyMovieClip("guest", 2).loadMovie("$b/guest.zmv");
            var wait = setInterval(function() {
                if (!guest.go || !widget.isThere || !isThere) return;
                clearInterval(wait);
                guest.go();
                setTimeout(function() { trace(guest.heard.indexOf("private")); trace("end"); }, 800);
            }, 20);
            stop();)"),
                      "a.localhost"),
                  "-1\n")
            << row.place << row.plants;
    }
}

// Its server would take him for that movie.
TEST_F(Sockets, WhoIsLetInByAMovieConnectsWithHisOwnRights) {
    allow("b.localhost");
    serve("b/guest.zmv", movie(R"(
        System.security.allowDomain("*");
        var s = new XMLSocket();
        s.timeout = 400;
        function connect(port) { s.timeout = 20000; s.connect("127.0.0.1", port); })"));
    EXPECT_EQ(run(withSites(R"(#movie 8 100x100 50
        createEmptyMovieClip("guest", 1).loadMovie("$b/guest.zmv");
        onEnterFrame = function() {
            if (!guest.s) return;
            delete onEnterFrame;
            guest.s.onConnect = function(ok) {
                trace("lent " + ok);
                guest.s.onConnect = function(ok) { trace("own " + ok); trace("end"); };
                guest.connect(PORT);
            };
            guest.s.connect("127.0.0.1", PORT);
        };
        stop();)")),
              "lent false\nown true\n");
}

TEST_F(Sockets, ASectionOpensTheSocketOfAPageThatHasNamedIt) {
    serve("b/guest.zmv", movie("_parent.s.connect('127.0.0.1', _parent.port);"));
    // The guest calls connect() on the page's socket, which works because the page has named his
    // domain. He reads the port from a variable of the page, as PORT is replaced only there.
    for (const int version : {6, 7, 8}) {
        const std::string page = first(R"(
            System.security.allowDomain("b.localhost");
            var port = PORT;
            s.onConnect = function(ok) { trace(ok); trace("end"); };
            createEmptyMovieClip("guest", 1).loadMovie("$b/guest.zmv");)",
                                       version);
        EXPECT_EQ(run(withSites(page)), "true\n") << version;
    }
}

// What its server says would go to the guest.
TEST_F(Sockets, AMovieThatCallsAGuestsSocketDoesNotLendItItsServer) {
    // The reverse of the lent socket above: now the page may connect and the guest may not. The
    // method is called under another name, which must make no difference.
    allow("127.0.0.1");
    serve("b/guest.zmv", movie(R"(
        System.security.allowDomain("*");
        var s = new XMLSocket();
        s.timeout = 400;
        s.onPlace = s.connect;
        s.onConnect = function(ok) { trace("guest " + ok); trace("end"); };)"));
    EXPECT_EQ(run(withSites(R"(#movie 8 100x100 50
        createEmptyMovieClip("guest", 1).loadMovie("$b/guest.zmv");
        onEnterFrame = function() {
            if (!guest.s) return;
            delete onEnterFrame;
            guest.s.onPlace("127.0.0.1", PORT);
        };
        stop();)")),
              "guest false\n");
}

// In each state, and by the script that runs.
TEST_F(Sockets, TheMovieGoes) {
    const std::string scripts[] = {
        first("trace('asks'); s.onConnect = function() { trace('connected'); this.send('x'); };"
              "s.onData = function() { trace('data'); }; s.connect('127.0.0.1', PORT);"),
        second(
            "XMLSocket",
            "trace('asks'); s.addEventListener('connect', function(e) { trace('connected'); s.send('x'); });"
            "s.addEventListener('data', function(e) { trace('data'); }); s.connect('127.0.0.1', PORT);")};
    for (const std::string& script : scripts) {
        for (const char* state : {"asks\n", "connected\n", "data\n"}) {
            open(script);
            ASSERT_TRUE(hears(state)) << trace;
            // Resets the player from outside, between two steps; the 50 ms after it let anything
            // still under way arrive at a movie that is gone.
            player->reset();
            host::step(50);

            open(script);
            // Here the reset comes from within, while the script that traces this text is still
            // running. It is set after open() and cleared below, so that it does not strike the
            // next movie.
            resetsAt = state;
            EXPECT_TRUE(hears(state)) << trace;
            host::step(50);
            resetsAt.clear();
        }
    }
    auto haveGone = [](void* open) { return *static_cast<std::atomic<int>*>(open) == 0; };
    // However a movie has gone, its connection must go with it.
    EXPECT_TRUE(host::stepUntil(haveGone, &peer.connections, 5000)) << peer.connections;
}

}  // namespace
