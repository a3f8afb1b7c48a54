#include <set>

#include "tests/net/streaming/server_movie.h"

namespace {

class SecondMachineServerTest : public ServerTest {
  protected:
    std::string playOd3(const std::string& script) {
        const odc::Movie movie = odc::buildMovie(withSites(R"(#movie 10 160x100 50 od3
            import zindo.net.*; import zindo.events.*;
            var nc = new NetConnection(), on = {}, ns;
            function watch(object) {
                object.addEventListener("netStatus", function(event) {
                    trace(event.info.code, event.info.level);
                    if (on[event.info.code]) on[event.info.code]();
                });
                object.addEventListener("asyncError", function(event) { trace("error", event.error.message); });
            }
            function attempt(action) { try { action(); trace("ok"); } catch (error) { trace(error.errorID); } }
            watch(nc);
            on["NetConnection.Connect.Closed"] = function() { trace("end"); };
)" + script + "\nnc.connect('" + uri() + "', 'one');\n"));
        serve("a/main.zmv", std::string(movie.bytes.begin(), movie.bytes.end()));
        return playUrl("$a/main.zmv");
    }
};

TEST_F(SecondMachineServerTest, callsAndIsCalledInBothEncodings) {
    rtmp.on["ask"] = [this](const MediaMessage& message, double number) {
        // One object, as AMF3 where the movie wants that.
        const bool isAmf3 = message.type == MediaMessage::kAmf3Command;
        Values answer("_result", number, nullptr);
        const std::vector<uint8_t> object = {0x11, 0x0A, 0x0B, 0x01, 0x03, 'a', 0x04, 0x07, 0x01};
        isAmf3 ? answer.writeBytes(object) : answer.add(Values::Members{{"a", Values(7)}});
        rtmp.sendCommand(answer);
        rtmp.sendCommand(Values("greet", 0, nullptr, "you"));
        rtmp.sendCommand(Values("fail", 0, nullptr));
        rtmp.sendCommand(Values("_error", number + 1, nullptr, statusOf("Own.Failed", "error")));
    };
    rtmp.on["leave"] = [this](const auto&, double) { rtmp.hangUp(); };
    for (const int encoding : {0, 3}) {
        rtmp.objectEncoding = encoding;
        EXPECT_EQ(
            playOd3("nc.objectEncoding = " + std::to_string(encoding) + R"(;
            attempt(function() { nc.call("x", null); });
            attempt(function() { return nc.usingTLS; });
            nc.client = {greet: function(who) { trace("hello", who); }, fail: function() { throw new Error("own"); }};
            on["NetConnection.Connect.Success"] = function() {
                trace(nc.isConnected, nc.protocol, nc.usingTLS);
                nc.call("ask", new Responder(function(r) { trace("got", r.a); }), {deep: [1]});
                nc.call("more", new Responder(null, function(info) { trace(info.code); nc.call("leave", null); }));
            };)"),
            "2126\n2126\nNetConnection.Connect.Success status\ntrue rtmp false\ngot 7\nhello you\nerror own\n"
            "Own.Failed\nNetConnection.Connect.Closed status\n")
            << encoding;
    }
}

// Whatever object a movie makes its client, the library's methods of that are not for others, but for those
// that play a clip: slides follow a lecture.
TEST_F(SecondMachineServerTest, callsWhatMoviesHaveWritten) {
    double waiting = 0;
    rtmp.on["back"] = [&](const MediaMessage& message, double number) {
        waiting = number;
        AmfDataReader in(readCommandHead(message)->values.subspan(2));  // behind null and the text's marker
        rtmp.sendCommand(Values(in.readString(), 1, nullptr, 1));
    };
    rtmp.on["_result"] = [&](const MediaMessage& message, double) {
        const std::span<const uint8_t> values = readCommandHead(message)->values;
        Values answer("_result", waiting);
        answer.writeBytes({values.begin(), values.end()});
        rtmp.sendCommand(answer);
    };
    rtmp.on["_error"] = [&](const auto&, double) {
        rtmp.sendCommand(Values("_result", waiting, nullptr, "-"));
    };
    EXPECT_EQ(playOd3(R"(
        package { public class Line extends NetConnection {
            public function hear(...all):String { return "line " + all; }
        } }
        package { public class Drawer extends Sprite {
            override public function getChildAt(at:int):DisplayObject { trace("own"); return null; }
        } }
        package { public dynamic class Any extends Proxy {
            override proxy function getProperty(name:*):* { return Math.max; }
        } }
        package { public class Section extends Loader {} }
        package { public class Chat extends LocalConnection {} }
        var most:Function = Math.max, steps:Array = [], old:Array;
        function get least():Function { return Math.min; }
        function hear(...all):String { return "root " + all; }
        var Old:Function = function():void {};
        Old.prototype.hear = hear;
        nc.objectEncoding = 0;
        function ask(client:Object, ...names):void {
            for each (var name:String in names) steps.push([client, name]);
        }
        function next(answer:* = null):void {
            if (old) trace(old[1], answer);
            old = steps.shift();
            if (!old) return nc.close();
            nc.client = old[0];
            nc.call("back", new Responder(next), old[1]);
        }
        ask(this, "hear", "most", "least", "gotoAndStop", "getChildAt", "stage", "valueOf");
        ask(new Line(), "hear", "connect", "call");
        ask(new Drawer(), "getChildAt", "getChildByName");
        ask({close: hear, note: trace}, "close", "note", "hasOwnProperty");
        ask(new Any(), "any");
        ask(new Old(), "hear");
        ask([1, 2], "join");
        ask(new Section(), "loadBytes");
        ask(new Chat(), "send");
        on["NetConnection.Connect.Success"] = next;)"),
              "NetConnection.Connect.Success status\nhear root 1\nmost 1\nleast 1\ngotoAndStop undefined\n"
              "getChildAt -\nerror Error #1006: value is not a function.\nstage -\nvalueOf -\n"
              "hear line 1\nconnect -\ncall -\n"
              "own\ngetChildAt null\ngetChildByName -\nclose root 1\n1\nnote undefined\nhasOwnProperty -\n"
              "any 1\nhear root 1\njoin -\nloadBytes -\nsend -\nNetConnection.Connect.Closed status\n");
}

TEST_F(SecondMachineServerTest, sharesAnObject) {
    auto tell = [this](std::vector<uint8_t> events) {
        AmfDataWriter out;
        out.writeU8(0);
        out.writeString("scores");
        for (int i = 0; i < 3; ++i) out.writeU32(0);
        out.writeBytes(events);
        rtmp.send({.type = MediaMessage::kAmf3SharedObject, .payload = out.bytes});
    };
    rtmp.objectEncoding = 3;
    rtmp.on["accept"] = [=](const auto&, double) {
        tell({11, 0, 0, 0, 0, 4, 0, 0, 0, 7, 0, 1, 'a', 0x11, 0x06, 0x03, 'x'});
    };
    rtmp.on["confirm"] = [=](const auto&, double) { tell({5, 0, 0, 0, 3, 0, 1, 'b'}); };
    EXPECT_EQ(playOd3(R"(
        var so, step = 0;
        on["NetConnection.Connect.Success"] = function() {
            so = SharedObject.getRemote("scores", nc.uri);
            so.addEventListener("sync", function(event) {
                for each (var change in event.changeList) trace(change.code, change.name, so.data[change.name]);
                if (++step == 1) { so.data.b = {c: 1}; setTimeout(function() { nc.call("confirm", null); }, 100); }
                else nc.close();
            });
            so.connect(nc);
            nc.call("accept", null);
        };)"),
              "NetConnection.Connect.Success status\nchange a x\nsuccess b [object Object]\n"
              "NetConnection.Connect.Closed status\n");
}

// A server that accepts each change. Some answer the request for a removal with the removal.
TEST_F(SecondMachineServerTest, asksForEachChangeOfASharedObjectOnce) {
    enum : uint8_t { kUse = 1, kChange = 3, kAccepted = 5, kRemoved = 9, kRemove = 10, kUseAccepted = 11 };
    Notes requests;
    rtmp.onSharedObject = [&](const MediaMessage& message) {
        AmfDataReader in(message.values());
        AmfDataWriter answer;
        answer.writeString(in.readString());
        answer.writeBytes(in.readBytes(12));
        std::set<std::string> asked;
        while (in.remaining()) {
            const uint8_t type = in.readU8();
            AmfDataReader content(in.readBytes(in.readU32()));
            const std::string name = type == kUse ? "" : std::string(content.readString());
            if (!name.empty()) asked.insert(std::to_string(type) + name);
            answer.writeU8(type == kUse                     ? kUseAccepted
                           : name == "b" && type == kRemove ? kRemoved
                                                            : kAccepted);
            answer.writeU32(name.empty() ? 0 : uint32_t(2 + name.size()));
            if (!name.empty()) answer.writeString(name);
        }
        for (const std::string& each : asked) requests.add(each + (each == *asked.rbegin() ? "; " : " "));
        rtmp.send({.type = MediaMessage::kSharedObject, .payload = answer.bytes});
    };
    EXPECT_EQ(playOd3(R"(
        var so, steps = [
            function() { so.data.a = null; so.data.b = "x" + steps.length; so.data.c = {d: [1]}; so.data[7] = 0.5; },
            function() { so.setDirty("a"); },
            function() { so.data.b = "x" + 6; so.data.c.d[0] = 2; so.data[7] = 0.25 * 2; },
            function() { delete so.data.b; so.data.c = undefined; },
            function() { so.data.b = true; so.data.e = {f: 1}; },
            function() { so.data.e = null; },
            function() { so.data.e = {f: 1}; },
            function() { nc.close(); }];
        on["NetConnection.Connect.Success"] = function() {
            so = SharedObject.getRemote("scores", nc.uri);
            so.addEventListener("sync", function(event) {
                trace(event.changeList.map(function(change, ...rest) { return change.code + " " + change.name; }).sort());
                steps.shift()();
            });
            so.connect(nc);
        };)"),
              "NetConnection.Connect.Success status\n\nsuccess 7,success a,success b,success c\nsuccess a\n"
              "success b,success c\ndelete b,success c\nsuccess b,success e\nsuccess e\nsuccess "
              "e\nNetConnection.Connect.Closed status\n");
    EXPECT_EQ(requests.text(), "10a 37 3b 3c; 10a; 3b 3c; 10b 10c; 3b 3e; 10e; 3e; ");
}

// Some servers pass the message on as it came; some players write the handler's name in AMF3, too.
TEST_F(SecondMachineServerTest, aSharedObjectHearsWhatItsPeersSend) {
    enum : uint8_t { kUse = 1, kCall = 6, kUseAccepted = 11 };
    rtmp.objectEncoding = 3;
    rtmp.onSharedObject = [&](const MediaMessage& message) {
        constexpr size_t kHeader = 1 + 2 + 6 + 12;  // nothing, "scores", version and flags
        const std::vector<uint8_t>& sent = message.payload;
        std::vector<uint8_t> answer(sent.begin(), sent.begin() + kHeader);
        const auto tell = [&](std::initializer_list<uint8_t> event) {
            answer.insert(answer.end(), event);
            rtmp.send({.type = message.type, .payload = answer});
        };
        if (sent[kHeader] == kUse) return tell({kUseAccepted, 0, 0, 0, 0});
        if (sent[kHeader] != kCall) return;
        rtmp.send({.type = message.type, .payload = sent});
        // hear("hear"), whose argument is a reference to the name
        tell({kCall, 0, 0, 0, 10, 0x11, 6, 9, 'h', 'e', 'a', 'r', 0x11, 6, 0});
    };
    EXPECT_EQ(playOd3(R"(
        var so, heard = 0;
        on["NetConnection.Connect.Success"] = function() {
            so = SharedObject.getRemote("scores", nc.uri);
            so.client = {hear: function(...all) { trace(all.length, all[0], all[1] && all[1].from == all[1].to); if (++heard == 2) nc.close(); }};
            var place = {name: "x"};
            so.addEventListener("sync", function(event) { so.send("hear", "hear", {from: place, to: place}); });
            so.connect(nc);
        };)"),
              "NetConnection.Connect.Success status\n2 hear true\n1 hear undefined\n"
              "NetConnection.Connect.Closed status\n");
}

TEST_F(SecondMachineServerTest, aSharedObjectDoesNotKeepItsMovieInMemory) {
    const odc::Movie child = odc::buildMovie(withSites(R"(#movie 10 160x100 50 od3
#class . Child
        import zindo.net.*;
        dynamic class Child extends MovieClip {}
        class Score {}
        var nc:NetConnection = new NetConnection(), so:SharedObject;
        nc.addEventListener("netStatus", function(event) {
            if (event.info.code != "NetConnection.Connect.Success") return;
            so = SharedObject.getRemote("scores" + Math.random(), nc.uri);
            so.connect(nc);
            so.data.best = new Score();
            Object(parent.parent).shared();
        });
        nc.connect(")" + uri() + "\");\n"));
    serve("a/child.zmv", std::string(child.bytes.begin(), child.bytes.end()));
    EXPECT_EQ(playOd3(R"(
        var loader = addChild(new Loader()), rounds = 0;
        function load() { loader.load(new URLRequest("child.zmv")); }
        function shared() {
            loader.unloadAndStop();
            ++rounds < 6 ? load() : trace("end");
        }
        on["NetConnection.Connect.Success"] = load;)"),
              "NetConnection.Connect.Success status\n");
    for (int i = 0; i < 4; ++i) {
        host::step(100);
        player->gc->collect();
    }
    EXPECT_LT(player->loadedMovies.size(), 4u);
}

// Between the frames no code runs, and the version of the movie around it doesn't count.
TEST_F(SecondMachineServerTest, aMovieSharesAnObjectAsItsOwnVersionWritesIt) {
    const odc::Movie child = odc::buildMovie(withSites(R"(#movie 9 160x100 50 od3
#class . Child
        import zindo.net.*;
        dynamic class Child extends MovieClip {}
        var nc:NetConnection = new NetConnection(), so:SharedObject;
        nc.addEventListener("netStatus", function(event) {
            if (event.info.code != "NetConnection.Connect.Success") return;
            so = SharedObject.getRemote("scores", nc.uri);
            so.connect(nc);
            nc.call("accept", null);
            setTimeout(function() { so.data.b = new Dictionary(); so.data.b.c = 1; }, 100);
            setTimeout(function() { trace("end"); }, 200);
        });
        nc.connect(")" + uri() + "\");\n"));
    serve("a/child.zmv", std::string(child.bytes.begin(), child.bytes.end()));
    rtmp.objectEncoding = 3;
    rtmp.on["accept"] = [this](const auto&, double) {
        AmfDataWriter out;
        out.writeU8(0);
        out.writeString("scores");
        for (int i = 0; i < 3; ++i) out.writeU32(0);
        out.writeBytes(std::vector<uint8_t>{11, 0, 0, 0, 0});
        rtmp.send({.type = MediaMessage::kAmf3SharedObject, .payload = out.bytes});
    };
    EXPECT_EQ(playOd3("addChild(new Loader()).load(new URLRequest('child.zmv'));"),
              "NetConnection.Connect.Success status\n");
    const std::vector<uint8_t> object{0, 1, 'b', 0x11, 0x0A, 0x0B, 1, 3, 'c', 4, 1, 1};
    EXPECT_TRUE(std::ranges::any_of(rtmp.messages(), [&](const MediaMessage& message) {
        return !std::ranges::search(message.payload, object).empty();
    }));
}

TEST_F(SecondMachineServerTest, sharesAnObjectWithPeersThatKnowOnlyAmf0) {
    rtmp.on["accept"] = [this](const auto&, double) {
        AmfDataWriter out;
        out.writeString("scores");
        for (int i = 0; i < 3; ++i) out.writeU32(0);
        out.writeBytes(std::vector<uint8_t>{11, 0, 0, 0, 0});
        rtmp.send({.type = MediaMessage::kSharedObject, .payload = out.bytes});
    };
    playOd3(R"(
        nc.objectEncoding = 0;
        on["NetConnection.Connect.Success"] = function() {
            var so = SharedObject.getRemote("scores", nc.uri);
            so.connect(nc);
            nc.call("accept", null);
            setTimeout(function() { so.data.b = "x"; }, 100);
            setTimeout(function() { nc.close(); }, 300);
        };)");
    const std::vector<uint8_t> change{3, 0, 0, 0, 7, 0, 1, 'b', 2, 0, 1, 'x'};
    EXPECT_TRUE(std::ranges::any_of(rtmp.messages(), [&](const MediaMessage& message) {
        return message.type == MediaMessage::kSharedObject &&
               !std::ranges::search(message.payload, change).empty();
    }));
}

}  // namespace
