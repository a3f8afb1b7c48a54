#include <gtest/gtest.h>

#include <string>

#include "foundation/player_globals.h"
#include "odc/odc.h"
#include "player/core/player.h"
#include "player/core/player_hooks.h"
#include "player/movie/movie_thread.h"
#include "vm1/geometry_objects.h"
#include "vm1/ork1_machine.h"

// What native code asks of the first script machine.

namespace {

class DebuggedPlayer : public Player {
  public:
    using Player::Player;
    // What happens in the window while a script waits.
    void handleEvents() override {
        const Ork1Atom arguments[] = {ork1->text("a"), ork1->text("b")};
        EXPECT_TRUE(ork1->callMethod(rootMovie->scriptObject, "handler", arguments, 2).isUndefined());
        resumeFromDebugger(false);
    }
};

TEST(NativeSide, CallsWaitForADebuggedScript) {
    installOrk1();
    playerHooks.isDebugged = [](const Player&) { return true; };
    playerHooks.breakScript = [](Player& player) { player.suspendForDebugger(); };
    std::string trace;
    PlayerGlobals globals;
    globals.traceSinkContext = &trace;
    globals.traceSink = [](void* to, const char* text) { *static_cast<std::string*>(to) += text; };
    {
        DebuggedPlayer player(&globals);
        const odc::Bytes movie = odc::buildMovie(R"(#movie 8
function handler(x, y) { trace("handler " + x + y); }
trace("before");
%DebuggerBreak();
trace("after");
)")
                                     .bytes;
        player.rootMovie->pushData(movie.data(), uint32_t(movie.size()));
        player.rootMovie->loadComplete(true);
    }
    playerHooks = {};
    EXPECT_EQ(trace, "before\nafter\nhandler ab\n");
}

TEST(NativeSide, ReadsGeometryFromAnyObject) {
    installOrk1();
    PlayerGlobals globals;
    Player player(&globals);
    Ork1Machine& machine = *player.ork1;
    auto object = [&](std::initializer_list<std::pair<const char*, double>> members) {
        Ork1Object* made = machine.newObject();
        for (const auto& [name, value] : members) made->setNumberMemberByName(name, value);
        return Ork1Atom::rawObject(made);
    };

    Rect rect;
    EXPECT_TRUE(readRectangleObject(
        machine, object({{"x", 1.9}, {"y", -1.9}, {"width", 10.5}, {"height", 0}}), &rect));
    EXPECT_EQ(rect, (Rect{1, 11, -1, -1}));

    Matrix matrix;
    EXPECT_FALSE(
        readMatrixObject(machine, object({{"a", 2}, {"b", 0}, {"c", 0.5}, {"d", 1}, {"tx", 1.55}}), &matrix));
    EXPECT_EQ(matrix.getA(), 2);
    EXPECT_EQ(matrix.getC(), 0.5);
    EXPECT_EQ(matrix.tx, 31);

    Point point;
    const Ork1Atom texts = object({{"y", 3.7}});
    texts.object()->setStringMemberByName("x", "far");
    EXPECT_TRUE(readPointObject(machine, texts, &point));
    EXPECT_EQ(point, (Point{INT32_MIN, 3}));
    EXPECT_FALSE(readPointObject(machine, Ork1Atom::smallInteger(3), &point));
}

}  // namespace
