/*
 * Opens a shell movie that loads the same page again and again on a timer, and compares the
 * collector's pages in use after a few visits with those after several more. The page scripts try
 * different ties to what outlives a page, such as variables of the shell, class aliases, and shell
 * functions that have worked on the page's types. Old pages that stayed, each with its 60 classes,
 * would raise the second count.
 */
#include <algorithm>

#include "platform/headless/state.h"
#include "player/core/player.h"
#include "tests/api/integration/od3_movies.h"

// A shell shows one page after the other, each for a while. What the pages do must not keep those before
// them, with all their code, in memory.
namespace {

class Visits : public Od3Movies {
  protected:
    // Visits are counted by the lines in trace, as a page prints at least one when it comes. The
    // loop gives up after 200 steps of 20 ms, 4 seconds against the shell's 100 ms between visits.
    // The first collect() finds the dead, and the second takes what their finalizers held.
    uint32_t pagesAfter(int visits) {
        for (int i = 0; i < 200 && std::ranges::count(trace, '\n') < visits; ++i) host::step(20);
        EXPECT_GE(std::ranges::count(trace, '\n'), visits) << trace;
        player->gc->collect();
        host::step(20);  // what the finalizers have let go
        player->gc->collect();
        return player->gc->pagesInUse();
    }
};

TEST_F(Visits, PagesThatHaveGoneLeaveNothingInMemory) {
    constexpr int kClasses = 60, kVisits = 8;
    std::string code;
    for (int i = 0; i < kClasses; ++i) {
        const std::string name = "Thing" + std::to_string(i);
        code += "class " + name + " { public var a:int, b:String, c:Array; public static var made:int;\n" +
                "public function f():int { return ++a; } public function g(x:" + name +
                "):String { return b + x; } }\n" + "new " + name + "().f();\n";
    }
    const std::string shell = R"(
        import zindo.utils.*;
        var page:*, leave:Function, guest:*, list:Array = [], loader:Loader;
        function visit():void {
            if (loader) { loader.unload(); removeChild(loader); }
            loader = addChild(new Loader()) as Loader;
            loader.load(new URLRequest("page.zmv"));
        }
        function show(thing:*):void { call(thing.act); for each (var o:* in thing.all) if (o) o.act(); call(function() { thing.act(); }); }
        function call(f:Function):void { f(); f.call(null); }
        function measure(thing:*):Number { return thing.size + (thing.note = thing.size) + thing["size"]; }
        setInterval(visit, 100);)";
    const std::string own =
        "dynamic class Own { public var size:Number = 1; public function act():int { return 1; } "
        "public function get twice():int { return 2; } "
        "public var all:Vector.<Own> = new Vector.<Own>(1); }\n";
    const char* kPages[] = {
        "",
        "var all:Vector.<Own> = new Vector.<Own>(); all.push(new Own()); trace(all[0].size);",
        "var all:Vector.<Vector.<Own>> = new Vector.<Vector.<Own>>(); all.push(new Vector.<Own>());",
        "registerClassAlias('own', Own); registerClassAlias('own' + Math.random(), Own);",
        "if (shell.page) shell.page.alpha = 0.5; shell.page = this;",
        "if (shell.leave) shell.leave(); shell.leave = function():void {};",
        "var g:* = shell.guest; if (g) { g.act(); g.size++; g.more = g.twice; g['size']; "
        "g.list[0]; for each (var o:* in g.list) o.act(); }"
        "shell.guest = new Own(); shell.guest.list = new Vector.<Own>(); shell.guest.list.push(new Own());",
        "for (var i:int = 0; i < 3000; i++) { shell.show(new Own()); shell.measure(new Own()); "
        "shell.call(function():int { return 1; }); }",
        "shell.list = [3, 1, 2].map(function(n:int, ...rest):int { return n; });",
    };
    for (const char* page : kPages) {
        trace.clear();
        // The page is written anew for each script under the name that the shell loads. Its last
        // call passes parent.parent, which is the shell, since the page's parent is the Loader.
        writeFile("page.zmv",
                  od3("dynamic class Page extends MovieClip {}\nimport zindo.net.*;\ntrace('here');\n" + own +
                          code + "function act(shell:*):void {" + page + "}\nact(parent.parent);",
                      "#class . Page\n"));
        player = application.open(writeFile("main.zmv", od3(shell)).c_str());
        ASSERT_TRUE(player);
        // The trace is not cleared in between, so the second call waits for 11 lines in all, 8
        // more than the first.
        const uint32_t before = pagesAfter(3), after = pagesAfter(3 + kVisits);
        EXPECT_LT(after, before + 100) << page;
        application.close(*player);
    }
    // The fixture's pointer would otherwise still name the player that has just been closed.
    player = nullptr;
}

}  // namespace
