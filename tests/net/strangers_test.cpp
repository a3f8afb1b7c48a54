#include "tests/net/network_test.h"

// What a guest of another site leaves behind in the player, and where it has a name and a place.
namespace {

class Strangers : public NetworkTest {
  protected:
    // The page goes on when its guest is there.
    std::string playWithGuest(const std::string& page, int version, const std::string& guest,
                              int guestVersion, const std::string& site = "b") {
        serve(site + "/guest.zmv", movie(guest + "\nvar isThere = true;\n", guestVersion));
        return play("createEmptyMovieClip('guest', 50).loadMovie('$" + site + R"(/guest.zmv');
            function later(step) { then(function() { setInterval(function() {
                clearInterval(arguments.callee.timer); step(); next(); }, 100); }); }
            then(function() {
                onEnterFrame = function() { if (guest.isThere || isThere) { delete onEnterFrame; next(); } };
            });)" + page,
                    version);
    }
};

// The page calls it in the middle of a sum. Code of the page's own site reaches all of that.
TEST_F(Strangers, FindAndLeaveNothingInTheCodeOfThePage) {
    const std::string page = R"(
        function bill() {
            %Push(; "secret"); %StoreRegister(; 1); %Pop();
            return "the price is " + guest.price() + " in all";
        }
        function make() { guest.attachMovie("part", "part", 1); return 7; }
        then(function() {
            trace(bill());
            try { trace(["a", guest.take(), "b"]); guest.stop(); trace("goes on"); } catch (error) { trace("thrown " + error); }
            trace(new guest.Thing(4).size);
            gotoAndStop(3);
        });
        next();
#frame
#frame
        trace(["a", make(), "b"]);
        %Push(; "left"); %StoreRegister(; 1);
        setInterval(function() { gotoAndStop(4); }, 100);
#frame
)";
    const std::string guest = R"(
#clip holder
#end
#clip part
#place holder inner 1
#on construct
        %Push(; register(1), constant(0)); %Trace(); %Trace(); %Trace(); %Trace();
        %Push(; "evil");
#end
        %Push(; register(1), constant(0)); %Trace(); %Trace(); %Trace(); %Trace();
#end
        System.security.allowDomain("a.localhost");
        function price() {
            %Push(; register(1)); %Trace();
            %Trace(); %Trace(); %Trace();
            %Push(; 5, 6);
        }
        function take() { %Pop(); %Pop(); %Pop(); return 7; }
        function Thing(size) { this.size = size; %Push(; "evil"); }
        stop = function() { throw "evil"; };)";
    for (const auto& [version, guestVersion] : {std::pair{7, 7}, {7, 8}, {8, 8}, {10, 9}}) {
        const std::string nothing = "undefined\nundefined\nundefined\nundefined\n";
        EXPECT_EQ(
            playWithGuest(page, version, guest, guestVersion),
            nothing + "the price is undefined in all\na,7,b\ngoes on\n4\n" + nothing + "a,7,b\n" + nothing)
            << version << " " << guestVersion;
    }
}

}  // namespace
