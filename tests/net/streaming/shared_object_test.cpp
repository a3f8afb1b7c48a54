/*
 * Lets a movie share an object with the test's server and checks both directions: which events
 * reach the script, and which requests the script's changes cause. The movie sets the pace, since
 * it calls a command by name and the function registered for it with answer() sends back a
 * prepared message. requests() then reads the server's record of what the movie sent, in order.
 * Nearly everything depends on that order, so scripts wait between a change and the call that
 * confirms it.
 */
#include "tests/net/streaming/server_movie.h"

namespace {

// The events of one message to or from an object.
std::vector<uint8_t> message(const std::string& name,
                             std::initializer_list<std::pair<int, std::vector<uint8_t>>> events) {
    AmfDataWriter out;
    out.writeString(name);
    out.writeU32(7);  // version
    out.writeU32(0);
    out.writeU32(9);  // a word that comes back
    for (const auto& [type, content] : events) {
        // An event is its type, the length of its content and the content. answer() writes the
        // same layout by hand and has to be changed along with this.
        out.writeU8(uint8_t(type));
        out.writeU32(uint32_t(content.size()));
        out.writeBytes(content);
    }
    return out.bytes;
}

// Without a value this is just a name, as confirmations and removals need it. A nested call gives
// two strings in a row, which serves as the code and level of a status.
std::vector<uint8_t> member(const std::string& name, const std::vector<uint8_t>& value = {}) {
    AmfDataWriter out;
    out.writeString(name);
    out.writeBytes(value);
    return out.bytes;
}

class SharedObjectTest : public ServerTest {
  protected:
    // The numbers are the types in the messages, so the order matters: kRemove is 10 and
    // kUseAccepted 11.
    enum {
        kUse = 1,
        kRelease,
        kChange,
        kValue,
        kAccepted,
        kCall,
        kStatus,
        kCleared,
        kRemoved,
        kRemove,
        kUseAccepted
    };

    // Of each request its events: "type:content," with only the letters of the content.
    std::string requests() {
        std::string all;
        for (const MediaMessage& each : rtmp.messages()) {
            if (!each.isSharedObject()) continue;
            AmfDataReader in(each.values());
            all += std::string(in.readString()) + " ";
            // The three words of 4 bytes that message() also writes behind the name.
            in.skip(12);
            while (in.remaining()) {
                all += std::to_string(in.readU8()) + ":";
                // Dropping all but letters removes type bytes, lengths and numbers. A change of
                // `mine` to "a" reads "3:minea,", while a number leaves only the name of its
                // member.
                for (const uint8_t byte : in.readBytes(in.readU32())) {
                    if (std::isalpha(byte)) all += char(byte);
                }
                all += ",";
            }
            all += "\n";
        }
        return all;
    }
    // Sends at once, unlike answer(), which waits for the movie's call.
    void tell(std::initializer_list<std::pair<int, std::vector<uint8_t>>> events) {
        rtmp.send({.type = MediaMessage::kSharedObject, .payload = message("scores", events)});
    }
    void answer(const char* command, std::initializer_list<std::pair<int, std::vector<uint8_t>>> events) {
        // The array behind an initializer_list is gone when the caller's statement ends, but the
        // function below runs later, so it needs a copy of its own.
        const std::vector<std::pair<int, std::vector<uint8_t>>> kept = events;
        rtmp.on[command] = [this, kept](const auto&, double) {
            AmfDataWriter all;
            // message() takes only an initializer_list, which cannot be made from a vector; so it
            // writes the head alone and the events are appended here.
            all.bytes = message("scores", {});
            for (const auto& [type, content] : kept) {
                all.writeU8(uint8_t(type));
                all.writeU32(uint32_t(content.size()));
                all.writeBytes(content);
            }
            rtmp.send({.type = MediaMessage::kSharedObject, .payload = all.bytes});
        };
    }
};

TEST_F(SharedObjectTest, followsItsServer) {
    // Comes before the object is accepted, so "lost" must not show up in the first sync.
    answer("early", {{kValue, member("lost", Values(1))}});
    // The object has no onStatus yet, so its status ends up with that of the connection, which
    // traces "Unheard!".
    answer("accept", {{kUseAccepted, {}},
                      {kStatus, member("Own.Unheard", member("error"))},
                      {kValue, member("best", Values(5))}});
    answer("confirm", {{kAccepted, [] {
                            AmfDataWriter names;
                            names.writeString("mine");
                            names.writeString("deep");
                            return names.bytes;
                        }()}});
    // The server's own value for `mine` rejects the change to "b", which comes back as oldValue;
    // `deep` is accepted in the same message and listed as a success.
    answer("overrule", {{kValue, member("mine", Values("theirs"))}, {kAccepted, member("deep")}});
    answer("remove", {{kRemoved, member("best")}, {kStatus, member("Own.Code", member("status"))}});
    // Of these calls only play may run: onSync and Close from the server leave nothing in the
    // trace.
    answer("call", {{kCall, Values("onSync", 1)}, {kCall, Values("Close")}, {kCall, Values("play", "x", 2)}});
    // By then play has closed the object, so this must not bring another sync.
    answer("clear", {{kCleared, {}}});
    // The length of `calls` tells onSync which answer it is hearing. Seven names less the two
    // first calls leave 5 at the sync for "accept", then 4 for "confirm", 3 for "overrule" and 2
    // for "remove". The 100 ms before go() let the changes leave before the server is asked to
    // answer them.
    EXPECT_EQ(
        playMovie(R"(
        var so, calls = ["early", "accept", "confirm", "overrule", "remove", "call", "clear"];
        function go() { nc.call(calls.shift()); }
        function connected() {
            so = SharedObject.getRemote("scores", nc.uri, false);
            so.play = function(a, b) { trace("play " + a + b); so.close(); go(); };
            so.onSync = function(list) {
                var text = [];
                for (var i = 0; i < list.length; i++) text.push(list[i].code + " " + list[i].name + " " + list[i].oldValue);
                trace("sync " + text);
                if (calls.length == 5) { so.data.mine = "a"; so.data.deep = {x: 1}; setTimeout(go, 100); }
                if (calls.length == 4) so.onStatus = function(info) { trace(info.code); };
                if (calls.length == 4) { so.data.mine = "b"; so.data.deep.x = 2; setTimeout(go, 100); }
                if (calls.length == 3) { delete so.data.deep; go(); }
                if (calls.length == 2) go();
            };
            trace(so.connect(nc, "key"));
            go(); go();
        }
        setTimeout(function() { finish("over"); }, 2000);)"),
        "Connect.Success\ntrue\nsync change best undefined\nUnheard!\n"
        "sync success mine undefined,success deep undefined\nsync reject mine b,success deep undefined\n"
        "Own.Code\nsync delete best undefined\nplay x2\nover\n");
    // Changes made in one onSync share a message, and a change inside `deep` sends the whole
    // member again.
    EXPECT_EQ(
        requests(),
        "scores?key 1:,\nscores 3:minea,3:deepx,\nscores 3:mineb,3:deepx,\nscores 10:deep,\nscores 2:,\n");
}

// Else each confirmation would bring the next one, for all who use the object.
TEST_F(SharedObjectTest, isToldOnlyWhatIsNew) {
    AmfDataWriter names;
    for (const char* name : {"total", "name", "list"}) names.writeString(name);
    answer("accept", {{kUseAccepted, {}}});
    answer("confirm", {{kAccepted, names.bytes}});
    // Step i runs at 300 * i ms and a confirmation follows 150 ms later. Each sync assigns the
    // same three values again, with "a" + "b" built anew, and that must send nothing. Pushing 7
    // into the same array must send the list, so its content counts and not its identity. Deleting
    // total and setting it to 6 in one go must send one change and no removal.
    EXPECT_EQ(playMovie(R"(
        var so, list = [1];
        function after(steps) {
            for (var i = 0; i < steps.length; i++) {
                setTimeout(steps[i], 300 * i);
                setTimeout(function() { nc.call("confirm"); }, 300 * i + 150);
            }
        }
        function connected() {
            so = SharedObject.getRemote("scores", nc.uri, false);
            so.onSync = function() { so.data.total = 5; so.data.name = "a" + "b"; so.data.list = list; };
            so.connect(nc);
            nc.call("accept");
            after([function() {}, function() {}, function() { list.push(7); so.data.list = list; },
                   function() { so.onSync = null; delete so.data.total; so.data.total = 6; }, function() {},
                   function() { for (var name in so.data) trace(name + " " + so.data[name]); finish("over"); }]);
        })"),
              "Connect.Success\nlist 1,7\nname ab\ntotal 6\nover\n");
    EXPECT_EQ(requests(), "scores 1:,\nscores 3:total,3:nameab,3:list,\nscores 3:list,\nscores 3:total,\n");
}

TEST_F(SharedObjectTest, livesWithItsConnectionThoughNoVariableNamesIt) {
    // The only variable for the object ends with connected(), 300 ms before the call arrives. If
    // the object were gone, the timer would finish with "silent".
    answer("call", {{kUseAccepted, {}}, {kCall, Values("hear", "on")}});
    EXPECT_EQ(playMovie(R"(
        function hear(text) { finish("hears " + text); }
        function ask() { nc.call("call"); }
        function connected() {
            var so = SharedObject.getRemote("scores", nc.uri, false);
            so.hear = hear;
            so.connect(nc);
            setTimeout(ask, 300);
        }
        setTimeout(finish, 3000, "silent");)"),
              "Connect.Success\nhears on\n");
}

TEST_F(SharedObjectTest, aCrowdIsSeenWhereItIsAndHoldsUpNoCalls) {
    // The result is sent behind 400 changes, so it can only be heard when these have been taken
    // in. One change per frame would need some 400 frames; the script allows fewer than 15, and
    // then `car` must have its last value.
    rtmp.on["crowd"] = [this](const MediaMessage&, double number) {
        tell({{kUseAccepted, {}}});
        for (int i = 1; i <= 400; ++i) tell({{kValue, member("car", Values(i))}});
        rtmp.sendCommand(Values("_result", number, nullptr, "through"));
    };
    EXPECT_EQ(playMovie(R"(
        var so, frames = 0;
        onEnterFrame = function() { ++frames; };
        function connected() {
            so = SharedObject.getRemote("scores", nc.uri, false);
            so.connect(nc);
            nc.call("crowd", {onResult: function(text) { finish([text, so.data.car, frames < 15]); }});
        })"),
              "Connect.Success\nthrough,400,true\n");
}

TEST_F(SharedObjectTest, theLastChangeArrivesThoughThePlayerEnds) {
    answer("accept", {{kUseAccepted, {}}});
    playMovie(R"(
        var so;  // an object that no script can reach hears nothing any more
        function connected() {
            so = SharedObject.getRemote("scores", nc.uri, false);
            so.onSync = function() { so.data.last = "x"; next(); };
            so.connect(nc);
            nc.call("accept");
        })");
    // The script has set `last` and gone on at once, so the change may still be waiting when the
    // player closes. exchange() empties `player` before close() gets the object. The change has to
    // reach the server ahead of the release.
    application.close(*std::exchange(player, nullptr));
    host::step(20);
    EXPECT_EQ(requests(), "scores 1:,\nscores 3:lastx,\nscores 2:,\n");
}

}  // namespace
