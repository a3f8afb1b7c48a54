/*
 * Lets movies call a gateway over HTTP and checks both directions of the exchange. A test serves a
 * reply built by packet, runs a movie that connects and calls, and compares the trace; some then
 * take the request from requestsFor and compare its bytes. Replies are fixed before the movie
 * runs, so the number in a target such as "/2/onResult" has to match the order of the calls in the
 * script. Targets without a number name methods for the server to call. The later tests do the
 * same with movies of the second machine, built by odc.
 */
#include "tests/media/pipeline/media_files.h"
#include "tests/net/network_test.h"
#include "tests/net/streaming/rtmp_server.h"

namespace {

class RemotingTest : public NetworkTest {
  protected:
    // One header or one body. value is already encoded, and mustUnderstand is written for headers
    // alone.
    struct Part {
        std::string target;
        std::vector<uint8_t> value;
        bool mustUnderstand = false;
    };
    // A gateway's reply.
    static std::string packet(const std::vector<Part>& headers, const std::vector<Part>& bodies,
                              int version = 0) {
        AmfDataWriter out;
        out.writeU16(uint16_t(version));
        out.writeU16(uint16_t(headers.size()));
        for (const Part& header : headers) {
            out.writeString(header.target);
            out.writeU8(header.mustUnderstand);
            // Stands for an unknown length, so the player has to find the end of the value by
            // decoding it.
            out.writeU32(0xFFFFFFFF);
            out.writeBytes(header.value);
        }
        out.writeU16(uint16_t(bodies.size()));
        for (const Part& body : bodies) {
            out.writeString(body.target);
            out.writeString("null");
            out.writeU32(0xFFFFFFFF);
            out.writeBytes(body.value);
        }
        return {out.bytes.begin(), out.bytes.end()};
    }
    // Runs the script with nc already set up. The first trace gives "true,false", as connecting to
    // a gateway succeeds without making a lasting connection, so the expected texts begin with it.
    // The calls are all made in one go, and the replies have 300 ms to arrive before the next step
    // ends the movie.
    std::string call(const std::string& script) {
        return play(R"(
            var nc = new NetConnection();
            nc.onStatus = function(info) { trace("nc " + info.level + " " + info.code + " " + info.description); };
            function waiter(name) { return {onResult: function(r) { trace(name + " " + r); }}; }
            trace([nc.connect("$a/gateway"), nc.isConnected]);
            setTimeout(next, 300);
        )" + script +
                    "\nthen(function() {});");
    }
};

TEST_F(RemotingTest, callsAGatewayOnceAFrame) {
    // Headers are called before the bodies. A second answer to call 1 is still heard, and the
    // error for call 2 goes to nc.onStatus because its waiter has no onStatus. "close" is a method
    // of the connection itself and leaves no trace.
    serve("a/gateway",
          packet({{"greet", Values("you")}}, {{"/1/onResult", Values(3)},
                                              {"/2/onStatus", Values(statusOf("Own.Error", "error"))},
                                              {"/1/onResult", Values("once more")},
                                              {"direct", Values::list("a", 2)},
                                              {"close", Values::list()}}));
    EXPECT_EQ(call(R"(
        nc.greet = function(who) { trace("hello " + who); };
        nc.direct = function(a, b) { trace("direct " + a + b); };
        nc.addHeader("Auth", true, "x");
        nc.addHeader("gone", false, 1);
        nc.addHeader("AUTH", false, "y");
        nc.addHeader("gone");
        nc.call("add", waiter("add"), 1, "b");
        nc.call("fail", waiter("fail"));
        nc.call("alone", null, [1]);)"),
              "true,false\nhello you\nadd 3\nnc error Own.Error by the server\nadd once more\ndirect a2\n");
    ASSERT_EQ(requestsFor("a/gateway").size(), 1u);
    const std::string request = requestsFor("a/gateway")[0];
    AmfDataWriter expected;
    expected.writeU16(0);
    // One header is left of the script's four calls: "AUTH" replaces "Auth" whatever the case, and
    // naming "gone" without a value removes it.
    expected.writeU16(1);
    expected.writeString("AUTH");
    expected.writeU8(0);
    // Requests carry true lengths: the marker, two bytes for the length of the string and the "y"
    // make 4.
    expected.writeU32(4);
    expected.writeStringValue("y");
    expected.writeU16(3);
    // The three calls of one frame share one request. A call with nobody to hear its answer has
    // "/" without a number.
    const std::tuple<const char*, const char*, std::vector<uint8_t>> calls[] = {
        {"add", "/1", Values::list(1, "b")},
        {"fail", "/2", Values::list()},
        {"alone", "/", Values::list(std::vector<double>{1})}};
    for (const auto& [name, response, value] : calls) {
        expected.writeString(name);
        expected.writeString(response);
        expected.writeU32(uint32_t(value.size()));
        expected.writeBytes(value);
    }
    // Compares what lies behind the blank line that ends the HTTP header; the 4 skips that line's
    // own characters.
    EXPECT_EQ(toHex(asBytes(std::string_view(request).substr(request.find("\r\n\r\n") + 4))),
              toHex(expected.bytes));
    EXPECT_NE(request.find("Content-Type: application/x-amf"), request.npos);
}

// Neither by what the movie has hung on the connection, nor by functions of the class library that it has put
// aside. What it has written for them they call, also where that is a built-in function.
TEST_F(RemotingTest, serversCallOnlyWhatMoviesHaveWritten) {
    // Opens the other site to everyone, so a forbidden call that got through would really send its
    // request and be seen below.
    serve("b/crossdomain.xml", policy("<allow-access-from domain='*'/>"));
    // Arguments with which the built-in loaders would send the movie's variables away.
    const std::vector<uint8_t> steal = Values::list(withSites("$b/steal").c_str(), "POST");
    std::vector<Part> calls;
    // Ways to built-in functions: by the clip hung on the connection, by a responder, by other
    // spellings, by names under which the movie has put them aside, through prototypes, through a
    // LoadVars object and through _global. None may be called.
    for (const char* target : {"owner/loadVariables", "owner/LOADVARIABLES", "owner/plainLoad",
                               "owner/ownLoad", "/1/loadVariables", "/1/plainLoad",
                               "owner/loadVariables/call", "owner/getURL/prototype/constructor", "form/load",
                               "form/read", "owner/_global/trace", "owner/_global/setInterval", "watch"})
        calls.push_back({target, steal});
    // The movie makes the connection a broadcaster and the clip its listener, so this call would
    // otherwise reach the clip's loadVariables by a detour.
    calls.push_back(
        {"broadcastMessage", Values::list("loadVariables", withSites("$b/steal").c_str(), "POST")});
    // These three must work: a function of the movie, and trace in two places where the movie has
    // written it as a handler itself.
    for (const char* target : {"owner/hear", "log", "/2/onResult"})
        calls.push_back({target, Values::list(target)});
    serve("a/gateway", packet({}, calls));
    host::browsed();
    for (const int version : {6, 8}) {
        EXPECT_EQ(play(R"(
            var secret = "secret", form = new LoadVars(), nc = new NetConnection();
            MovieClip.prototype.plainLoad = MovieClip.prototype.loadVariables;
            ownLoad = loadVariables;
            form.read = form.load;
            function hear(text) { trace("hears " + text); }
            nc.owner = this; nc.form = form; nc.log = trace;
            OdBroadcaster.initialize(nc);
            nc.addListener(this);
            nc.connect("$a/gateway");
            nc.call("ask", this);
            nc.call("ask", {onResult: trace});
            setTimeout(next, 400);
            then(function() {});)",
                       version),
                  "hears owner/hear\nlog\n/2/onResult\n")
            << version;
        EXPECT_TRUE(requestsFor("b/steal").empty()) << version;
        EXPECT_TRUE(host::browsed().empty()) << version;
    }
}

TEST_F(RemotingTest, clipsHearAnswersWhileTheyAreThere) {
    // Call 1 was made for the clip that the script removes before any reply can come, so "one" is
    // dropped and does not fall to another clip.
    serve("a/gateway", packet({}, {{"/1/onResult", Values("one")}, {"/2/onResult", Values("two")}}));
    EXPECT_EQ(call(R"(
        function onResult(text) { trace(this + " " + text); }
        createEmptyMovieClip("gone", 1).onResult = onResult;
        nc.call("ask", gone);
        nc.call("ask", this);
        gone.removeMovieClip();)"),
              "true,false\n_level0 two\n");
}

TEST_F(RemotingTest, tellsWhatIsWrongWithAReply) {
    const std::string text = packet({}, {{"/1/onResult", Values("text")}});
    // Cutting one byte leaves the last string short, which is an underflow. Six bytes hold the
    // version and the two counts, so no body has begun and nothing is reported. With a 404 the
    // body is good but the status decides.
    const struct {
        std::string reply, head, trace;
    } cases[] = {
        {packet({}, {{"a", Values(1)}}, 3), "200 OK", "nc error NetConnection.Call.BadVersion \n"},
        {packet({{"unknown", Values(1), true}}, {{"/1/onResult", Values(1)}}), "200 OK",
         "nc error Client.Header.MustUnderstand unknown\n"},
        {text.substr(0, text.size() - 1), "200 OK", "nc error Client.Data.UnderFlow \n"},
        {text.substr(0, 6), "200 OK", ""},
        {text, "404 Not Found", "nc error NetConnection.Call.Failed HTTP: Status 404\n"},
    };
    for (const auto& c : cases) {
        serve("a/gateway", c.reply, c.head);
        EXPECT_EQ(call("nc.call('add', waiter('add'));"), "true,false\n" + c.trace) << c.trace;
    }
}

// By the connection of a guest, to which the page is closed.
TEST_F(RemotingTest, answersWhoeverHasAsked) {
    serve("b/gateway", packet({}, {{"/1/onResult", Values("answer")}}));
    serve("b/guest.zmv", movie(R"(
        System.security.allowDomain("a.localhost");
        var nc = new NetConnection();
        nc.connect("$b/gateway");)"));
    // The guest arrives some time after loadMovie, so the page asks every 20 ms until the guest's
    // connection exists, and then calls through it.
    EXPECT_EQ(play(R"(
        createEmptyMovieClip("guest", 1).loadMovie("$b/guest.zmv");
        then(function() { var wait = setInterval(function() { if (guest.nc) { clearInterval(wait); next(); } }, 20); });
        then(function() { guest.nc.call("ask", {onResult: function(text) { trace(text); next(); }}); });)"),
              "answer\n");
}

TEST_F(RemotingTest, inTheSecondMachineCallsWhatMoviesHaveWrittenAndPlaysClips) {
    // removeChildAt is refused, so the sprite is still there and numChildren is 1. nextFrame goes
    // through: the first frame stops, so the trace of the second runs because the server has moved
    // the clip on.
    serve("a/gateway", packet({}, {{"hear", Values::list("you")},
                                   {"removeChildAt", Values::list(0)},
                                   {"nextFrame", Values::list()}}));
    const odc::Bytes second = odc::buildMovie(withSites(R"(#movie 10 100x100 50 od3
        function hear(who:String):void { trace("hello", who); }
        var nc:NetConnection = new NetConnection();
        addChild(new Sprite());
        nc.client = this;
        nc.objectEncoding = 0;
        nc.connect("$a/gateway");
        nc.call("ask", null);
        stop();
#frame
        trace(numChildren, "end");
        stop();
    )"))
                                  .bytes;
    serve("a/main.zmv", {second.begin(), second.end()});
    // The text that comes back breaks off before the word "end", with which the movie finishes.
    EXPECT_EQ(playUrl("$a/main.zmv"), "hello you\n1 ");
}

// Most gateways do not, some do.
TEST_F(RemotingTest, inAmf0NothingDependsOnWhetherDatesHaveNumbers) {
    AmfDataWriter reply;  // {when: new Date(5), from: {name: "x"}, to: the same}
    const auto member = [&](const char* name, Amf0Marker marker) {
        reply.writeString(name);
        reply.writeMarker(marker);
    };
    reply.writeMarker(Amf0Marker::kObject);
    member("when", Amf0Marker::kDate);
    reply.writeDouble(5);
    reply.writeU16(0);
    member("from", Amf0Marker::kObject);
    reply.writeString("name");
    reply.writeStringValue("x");
    reply.endObject();
    member("to", Amf0Marker::kReference);
    // The outer object is 0 and "from" is 1, as the date gets no number. Had the date been
    // counted, "from" would be 2.
    reply.writeU16(1);
    reply.endObject();
    serve("a/gateway", packet({}, {{"/1/onResult", reply.bytes}}));
    const odc::Bytes second = odc::buildMovie(withSites(R"(#movie 10 100x100 50 od3
        var nc:NetConnection = new NetConnection(), city:Object = {name: "x"}, self:Object = {};
        self.self = self;
        nc.objectEncoding = 0;
        nc.connect("$a/gateway");
        nc.call("echo", new Responder(function(r:Object):void { trace(r.when.time, r.from.name, r.to == r.from); }),
                {when: new Date(5), from: city, to: city, self: self});
        setTimeout(function():void { trace("end"); }, 300);
    )"))
                                  .bytes;
    serve("a/main.zmv", {second.begin(), second.end()});
    EXPECT_EQ(playUrl("$a/main.zmv"), "5 x true\n");
    const std::string request = requestsFor("a/gateway").at(0);
    const auto name = std::string_view("\0\4name\2\0\1x", 10);
    // The first and last places differ, so the city is written out twice and not as a reference,
    // which a gateway that numbers dates would read wrongly. If it were absent, both would be npos
    // and this would fail.
    EXPECT_NE(request.find(name), request.rfind(name)) << toHex(asBytes(request));
    // Behind the list, the argument and two cities.
    EXPECT_NE(request.find(std::string_view("\0\4self\7\0\4", 9)), request.npos) << toHex(asBytes(request));
}

// The list of arguments is AMF0, and no object of AMF3.
TEST_F(RemotingTest, referencesOfAmf3CountTheObjectsOfAmf3) {
    serve("a/gateway", packet({}, {}));
    const odc::Bytes second = odc::buildMovie(withSites(R"(#movie 10 100x100 50 od3
        var nc:NetConnection = new NetConnection(), city:Object = {name: "x"};
        nc.connect("$a/gateway");
        nc.call("echo", null, {from: city, to: city});
        setTimeout(function():void { trace("end"); }, 300);
    )"))
                                  .bytes;
    serve("a/main.zmv", {second.begin(), second.end()});
    playUrl("$a/main.zmv");
    ASSERT_EQ(requestsFor("a/gateway").size(), 1u);
    const std::string request = requestsFor("a/gateway")[0];
    // The object marker, then a reference: the lowest bit is 0 and the index stands above it. The
    // argument is object 0 and the city 1, which gives 2; were the list counted too, it would be
    // 4. The last 1 is the empty name that ends the argument.
    const std::string secondObjectAndEnd = {0x0A, 1 << 1, 1};
    EXPECT_TRUE(request.ends_with(secondObjectAndEnd)) << toHex(asBytes(request));
}

}  // namespace
