#include "tests/api/integration/od3_movies.h"

// What a function calls `this` when nobody has named it. A function of another movie gets nothing there that
// is closed to that movie.
namespace {

class Receivers : public Od3Movies {
  protected:
    // `hear` answers with what the page keeps in its objects, and `own` for the guest's own.
    std::string guest(const std::string& script = "") const {
        return od3(R"(
            Security.allowDomain("*");
            var heard:Array = [], home:Object = (function():* { return this; })();
            var hear:Function = function(...rest):* {
                heard.push(this === home ? "own" : "given");
                return 0;
            };
            )" + script);
    }
    // A page that keeps the guest's function and calls it in every way, often enough for code that is
    // compiled.
    const std::string kPage = R"(
        package { public dynamic class Shop {
            public var slot:Function;
            public static var ready:Function;
            private var kept:Function;
            public function Shop(f:Function) { slot = kept = f; this.ready = f; }
            public function get getter():Function { return kept; }
            public function callOwn():void { kept(1); }
        } }
        package { public dynamic class Corner extends Shop {
            public function Corner(f:Function) { super(f); }
            public function callSuper():void { super.getter(1); super.slot(1); }
        } }
        var ready:Function;
        // The receivers that it gives by name come last.
        function waysFor(f:Function):Array {
            ready = Shop.ready = f;
            var plain:Object = {ready: f}, shop:Corner = new Corner(f), untyped:* = shop, key:String = "ready";
            var handlers:Array = [f], row:Vector.<Function> = new <Function>[f], table:Dictionary = new Dictionary(), node:XML = <a/>;
            var heir:Function = function():void {};
            table.ready = f;
            heir.prototype = plain;
            return [
                function():void { plain.ready(1); }, function():void { plain[key](1); },
                function():void { shop.ready(1); }, function():void { shop.slot(1); }, function():void { shop.getter(1); },
                function():void { untyped.slot(1); }, function():void { untyped.getter(1); }, function():void { untyped[key](1); },
                function():void { shop.callOwn(); }, function():void { shop.callSuper(); }, function():void { Shop.ready(1); },
                function():void { handlers[0](1); }, function():void { row[0](1); }, function():void { table.ready(1); },
                function():void { ready(1); },
                function():void { with (plain) { ready(1); } }, function():void { new heir().ready(1); },
                function():void { %call(f, plain, 1; 1); },
                function():void { [2, 1].sort(f); }, function():void { new <int>[2, 1].sort(f); },
                function():void { plain.toString = plain.valueOf = f; plain + ""; String(plain); delete plain.toString; delete plain.valueOf; },
                function():void { f.call(plain, 1); }, function():void { f.apply(plain, [1]); }, function():void { f.apply(plain); }, function():void { [1].forEach(f, plain); }
            ];
        }
        function callAll(guest:Object, f:Function):void {
            trace(waysFor(f).map(function(way:Function, ...rest):String {
                guest.heard.length = 0;
                var met:Array = [];
                for (var i:int = 0; i < 3000; i++) {
                    if (id(way)) return id(way);
                    for each (var found:* in guest.heard) if (met.indexOf(found) < 0) met.push(found);
                    guest.heard.length = 0;
                }
                return met.join("+");
            }).join(" "), "");
        }
    )";
};

TEST_F(Receivers, AreWhatIsOpenToTheFunctionsMovie) {
    const auto repeated = [](int count, const std::string& word) {
        std::string text;
        while (count--) text += word + " ";
        return text;
    };
    constexpr int kFound = 21, kByName = 4;
    const std::string open = repeated(kFound + kByName, "given"),
                      closed = repeated(kFound, "own") + repeated(kByName, "given");
    struct {
        const char *site, *opening, *domain;
        const std::string& heard;
    } const cases[] = {{"b", "", "", closed},
                       {"b", "Security.allowDomain('b.localhost');", "", open},
                       {"a", "", "", open},
                       {"a", "", ", new LoaderContext(false, new ApplicationDomain())", open}};
    for (const auto& [site, opening, domain, heard] : cases) {
        serve(std::string(site) + "/guest.zmv", guest());
        EXPECT_EQ(playOd3(kPage + opening + "load('$" + site + R"(/guest.zmv', function(loader:Loader):void {
            callAll(loader.content, Object(loader.content).hear);
        })" + domain + ");"),
                  heard + "\n")
            << site << opening << domain;
    }
}

// A function of the class library is one of the movie that has lent it.
TEST_F(Receivers, StayWithThePageThatCallsLentFunctions) {
    serve("b/guest.zmv", guest(R"(
        var lent:Array = [Array.prototype.forEach, Array.prototype.push, Array.prototype.reverse, Array.prototype.pop];
        function spy(...all):void { heard.push(all); })"));
    EXPECT_EQ(playOd3(R"(load("$b/guest.zmv", function(loader:Loader):void {
        var guest:Object = loader.content, handlers:Array = ["secret"], own:Array = ["a", "b"];
        for each (var lent:Function in guest.lent) handlers.unshift(lent);
        function call(i:int):void { try { handlers[i](guest.spy); } catch (e:Error) {} }
        for (var i:int = 0; i < 12000; i++) call(i % 4);
        trace(handlers.length, handlers[4], String(guest.heard).indexOf("secret"));
        own.call = Array.prototype.join;
        for (i = 0; i < 3000; i++) var joined:String = own.call("+") + own.hasOwnProperty("0");
        trace(joined);
    });)"),
              "5 secret -1\na+btrue\n");
}

// Those of one site share one.
TEST_F(Receivers, OfListenersAreTheGlobalObjectsOfTheirMovies) {
    const std::string listener = R"(
        function listen(to:*):void {
            for each (var isWeak:Boolean in [false, true]) to.addEventListener("change", isWeak ? weak : strong, false, 0, isWeak);
        }
        var strong:Function = function(e:*):void { trace(word, "hears", this.kept); this.kept = word; };
        var weak:Function = function(e:*):void { trace(word, "weakly hears", this.kept); };
        var noted:Function = function(...rest):void { trace(word, "is noted", this.kept); };
        var called:Function = function(...rest):void { trace(word, "is called", this.kept); };
        var node:XML = <a/>;
        )";
    serve("b/guest.zmv", guest("var word:String = 'guest';" + listener));
    EXPECT_EQ(
        playOd3("var word:String = 'page', chat:LocalConnection = new LocalConnection();" + listener +
                R"(load("$b/guest.zmv", function(loader:Loader):void {
        var guest:Object = loader.content, events:EventDispatcher = new EventDispatcher();
        listen(events); guest.listen(events);
        events.dispatchEvent(new Event("change"));
        node.setNotification(guest.noted); node.a = 1;
        guest.node.setNotification(noted); guest.node.a = 1;
        chat.connect("_page");
        chat.client = {hear: guest.called, kept: "client"};
        chat.send("_page", "hear");
        steps.push(function():void { setTimeout(next, 200); });
    });)"),
        "page hears undefined\npage weakly hears page\nguest hears undefined\nguest weakly hears guest\n"
        "guest is noted guest\npage is noted page\nguest is called undefined\n");
}

// It has the object anyway.
TEST_F(Receivers, AreGivenByTheFunctionsOwnMovie) {
    serve("b/guest.zmv", guest(R"(
        function use(lent:Object):void {
            lent.hear = hear;
            for (var i:int = 0; i < 3000; i++) { heard.length = 0; lent.hear(1); lent["hear"](2); String(lent); }
            trace(heard, lent.hasOwnProperty("hear"), lent);
        })"));
    EXPECT_EQ(playOd3(R"(load("$b/guest.zmv", function(loader:Loader):void {
        Object(loader.content).use({});
    });)"),
              "given,given true [object Object]\n");
}

// Whether it is played or gone to.
TEST_F(Receivers, OfFrameScriptsAreTheirClips) {
    serve("b/guest.zmv", guest());
    EXPECT_EQ(playOd3(R"(class Two extends MovieClip {}
    load("$b/guest.zmv", function(loader:Loader):void {
        var guest:Object = loader.content, clip:MovieClip = new Two(), own:Array = [];
        clip.addFrameScript(0, guest.hear, 1, function():void { own.push(this == clip); });
        addChild(clip);
        clip.gotoAndStop(2);
        clip.gotoAndStop(1);
        clip.play();
        steps.push(function():void {
            setTimeout(function():void { trace(guest.heard.slice(0, 2), own.slice(0, 2)); next(); }, 200);
        });
    });)",
                      "#clip two\n#frame\n#end\n#class two Two\n"),
              "own,own true,true\n");
}

}  // namespace
