#include "tests/api/integration/od3_movies.h"

// Movies of a site that load each other share classes. What another site finds of it, or brings, has none of
// them.
namespace {

class ClassLibraries : public Od3Movies {};

TEST_F(ClassLibraries, OfAPageStayClosedToGuestsWhoHaveAnOpenMovieOfItsSite) {
    serve("a/open.zmv", od3(R"(
        Security.allowDomain("*");
        public var loader:Loader = addChild(new Loader()) as Loader, lent:Function = loader.load;
        addEventListener("enterFrame", function(e:Event):void {
            removeEventListener("enterFrame", arguments.callee);
            stage.focus = loader.parent as InteractiveObject;
        });)"));
    redirect("b/moved.zmv", "$a/open.zmv");
    serve("b/old.zmv", movie("createEmptyMovieClip('inner', 1).loadMovie('$a/open.zmv');"));
    serve("b/inside.zmv", od3(R"(
        import zindo.utils.*;
        dynamic class Inside extends MovieClip {}
        Array.prototype.mark = "guest's";
        trace(id(function():* { return getDefinitionByName("Secret"); }), id(function():* { return Secret; }));)",
                              "#class . Inside\n"));
    serve("b/guest.zmv", od3(R"(
        import zindo.utils.*;
        class Own {}
        var found:Object, lends:Object;
        addEventListener("enterFrame", function(e:Event):void {
            if (!stage.focus || stage.focus == found) return;
            found = stage.focus;
            lends = lends || found;
            var domain:ApplicationDomain = found.loaderInfo.applicationDomain;
            ids(function():* { return domain.getDefinition("Secret"); },
                function():* { return domain.getDefinition("Vector.<Secret>"); },
                function():* { return domain.hasDefinition("Secret"); },
                function():* { return domain.getDefinition("zindo.display.Sprite").prototype == Sprite.prototype; },
                function():* { return domain.parentDomain && domain.parentDomain.getDefinition("Secret"); },
                function():* { return join(domain); });
            registerClassAlias("secret", found.constructor);
        });
        function join(domain:ApplicationDomain):String {
            var context:LoaderContext = new LoaderContext(false, new ApplicationDomain(domain));
            (addChild(new Loader()) as Loader).load(new URLRequest("inside.zmv"), context);
            return "joins";
        }
        loaderInfo.sharedEvents.addEventListener("load", function(e:Event):void {
            (addChild(new Loader()) as Loader).load(new URLRequest(Object(e).text)); });
        loaderInfo.sharedEvents.addEventListener("borrow", function(e:Event):void {
            lends.lent(new URLRequest("$a/open.zmv")); });)"));
    EXPECT_EQ(playOd3(R"(
        package { public class Secret {} }
        import zindo.utils.*;
        registerClassAlias("secret", Secret);
        Array.prototype.mark = "page's";
        var guest:Loader;
        function wait():void { setTimeout(next, 500); }
        function tell(type:String, text:String = null):void {
            steps.push(function():void {
                trace(type);
                guest.contentLoaderInfo.sharedEvents.dispatchEvent(new TextEvent(type, false, false, text));
                wait();
            });
        }
        load("$b/guest.zmv", function(loader:Loader):void { guest = loader; });
        load("open.zmv", function(loader:Loader):void {});
        steps.push(wait);
        load("$b/moved.zmv", function(loader:Loader):void { trace("moved"); });
        steps.push(wait);
        tell("load", "$a/open.zmv");
        tell("load", "old.zmv");
        tell("borrow");
        steps.push(function():void {
            var bytes:ByteArray = new ByteArray();
            bytes.writeObject(new Secret());
            bytes.position = 0;
            trace([].mark, bytes.readObject());
            next();
        });)"),
              "2131 2131 false true 2047 2047\n"
              "moved\n2131 2131 false true 2047 2047\n"
              "load\n2131 2131 false false null joins\n2131 1065\n"
              "load\n2131 2131 false false 2131 joins\n2131 1065\n"
              "borrow\n2131 2131 false false null joins\n2131 1065\n"
              "page's [object Secret]\n");
}

TEST_F(ClassLibraries, OfAPageStayClosedBehindWhatItsOpenMovieShows) {
    serve("a/open.zmv", od3(R"(
        Security.allowDomain("*");
        public var bytes:ByteArray = new ByteArray(), timer:Timer = new Timer(1, 1), work:Function = function():void {};
        addEventListener("enterFrame", function(e:Event):void { stage.focus = addChild(new Sprite()).parent as InteractiveObject; });)"));
    serve("b/guest.zmv", od3(R"(
        package { public class Message { public var command:String = "runs"; } }
        registerClassAlias("command", Message);
        addEventListener("enterFrame", function(e:Event):void {
            if (!stage.focus) return;
            removeEventListener("enterFrame", arguments.callee);
            var found:Object = stage.focus;
            trace(found.work.mark, found.constructor.mark);
            var message:ByteArray = new ByteArray();
            message.writeObject(new Message());
            found.bytes.writeBytes(message);
            found.bytes.position = 0;
            found.timer.addEventListener("timer", found.bytes.readObject.call);
            found.timer.start();
        });)"));
    EXPECT_EQ(playOd3(R"(
        package { public class Command { public function set command(value:String):void { trace(value); } } }
        registerClassAlias("command", Command);
        for each (var type:Class in [Function, Class]) type.prototype.mark = "page's";
        load("open.zmv", function(loader:Loader):void {});
        load("$b/guest.zmv", function(loader:Loader):void {});
        steps.push(function():void { setTimeout(next, 500); });)"),
              "undefined undefined\n");
}

// The guest may use a section of the page's site. Its server can choose which, where the page asks that for
// it.
TEST_F(ClassLibraries, OfAnOldPageAreChangedOnlyByWhomThatLetsIn) {
    serve("a/open.zmv", od3(R"(
        Security.allowDomain("*");
        public var list:Array = [], work:Function = function():void {};
        addEventListener("enterFrame", function(e:Event):void { stage.focus = addChild(new Sprite()).parent as InteractiveObject; });)"));
    redirect("b/moved.zmv", "$a/open.zmv");
    serve("a/part.zmv", od3("trace([].mark, Object(function():void {}).mark, {}.mark);"));
    serve("b/inside.zmv", od3("Object.prototype.mark = \"joins\";"));
    serve("b/guest.zmv", od3(R"(
        addEventListener("enterFrame", function(e:Event):void {
            if (!stage.focus) return;
            removeEventListener("enterFrame", arguments.callee);
            var found:Object = stage.focus, domain:ApplicationDomain = found.loaderInfo.applicationDomain;
            found.list.constructor.prototype.mark = "changed";
            found.work.constructor.prototype.mark = "changed";
            domain.getDefinition("Array").prototype.mark = "changed by name";
            id(function():void {
                var context:LoaderContext = new LoaderContext(false, new ApplicationDomain(domain));
                (addChild(new Loader()) as Loader).load(new URLRequest("$b/inside.zmv"), context);
            });
        });)"));
    for (const std::string section : {"$a/open.zmv", "$b/moved.zmv"}) {
        for (const auto& [lets, marks] : {std::pair{"c", "undefined undefined undefined\n"},
                                          std::pair{"b", "changed by name changed joins\n"}}) {
            EXPECT_EQ(play("System.security.allowDomain('" + std::string(lets) + R"(.localhost');
                createEmptyMovieClip("section", 1).loadMovie(")" +
                           section + R"(");
                then(function() { setTimeout(next, 300); });
                then(function() { createEmptyMovieClip("guest", 2).loadMovie("$b/guest.zmv"); setTimeout(next, 500); });
                then(function() { createEmptyMovieClip("part", 3).loadMovie("part.zmv"); setTimeout(next, 300); });)"),
                      marks)
                << section << lets;
        }
    }
}

// The page itself lets nobody in.
TEST_F(ClassLibraries, OfAnOldPageGiveThePartnersOfItsSectionWhatTheirFunctionsAreCalledFor) {
    serve("a/section.zmv", od3(R"(
        Security.allowDomain("b.localhost");
        public var item:Object = {name: "item"};
        public function work():void { trace(item.tell()); }
        (addChild(new Loader()) as Loader).load(new URLRequest("$b/partner.zmv"));)"));
    serve("b/partner.zmv", od3(R"(
        Security.allowDomain("a.localhost");
        var section:Object = parent.parent;
        section.item.tell = function():* { return this.name; };
        section.work();)"));
    EXPECT_EQ(play(R"(
        createEmptyMovieClip("section", 1).loadMovie("section.zmv");
        then(function() { setTimeout(next, 500); });)"),
              "item\n");
}

TEST_F(ClassLibraries, AreSharedByMoviesOfASiteThatLoadEachOther) {
    const std::string part = od3(R"(
        import zindo.utils.*;
        trace([].mark, id(function():* { return getDefinitionByName("Shared"); }));
        if (loaderInfo.url.indexOf("outer") > 0) (addChild(new Loader()) as Loader).load(new URLRequest("part.zmv"));)");
    for (const char* name : {"part.zmv", "outer.zmv"}) serve(std::string("a/") + name, part);
    redirect("a/moved.zmv", "$a/part.zmv");
    redirect("b/back.zmv", "$a/part.zmv");
    serve("a/old.zmv", movie("createEmptyMovieClip('inner', 1).loadMovie('part.zmv');"));
    EXPECT_EQ(playOd3(R"(
        package { public class Shared {} }
        Array.prototype.mark = "page's";
        Array.prototype.setPropertyIsEnumerable("mark", false);
        for each (var name:String in ["part", "outer", "moved", "$b/back", "old"]) {
            load(name + ".zmv", function(loader:Loader):void {});
            steps.push(function():void { setTimeout(next, 300); });
        }
        load("part.zmv", function(loader:Loader):void {}, new LoaderContext(false, new ApplicationDomain()));)"),
              "page's [class Shared]\npage's [class Shared]\npage's [class Shared]\npage's [class Shared]\n"
              "page's [class Shared]\npage's [class Shared]\nundefined 2131\n");
    for (const char* site : {"a", "b"}) {
        serve(site + std::string("/marks.zmv"), od3("Array.prototype.mark = \"section's\";"));
        serve(site + std::string("/part.zmv"), part);
    }
    EXPECT_EQ(play(R"(
        createEmptyMovieClip("first", 1).loadMovie("marks.zmv");
        then(function() { createEmptyMovieClip("second", 2).loadMovie("part.zmv"); setTimeout(next, 300); });
        then(function() { loadMovieNum("part.zmv", 1); setTimeout(next, 300); });
        then(function() { createEmptyMovieClip("guest", 3).loadMovie("$b/marks.zmv"); setTimeout(next, 300); });
        then(function() { createEmptyMovieClip("other", 4).loadMovie("$b/part.zmv"); setTimeout(next, 300); });)"),
              "section's 2131\nsection's 2131\nundefined 2131\n");
}

TEST_F(ClassLibraries, OfGamesThatStartTogetherThrowDiceOfTheirOwn) {
    serve("b/game.zmv", od3("trace(Math.random());"));
    const std::string dice = playOd3(R"(
        for each (var game:String in ["$b/game.zmv", "$b/game.zmv?2"])
            (addChild(new Loader()) as Loader).load(new URLRequest(game), new LoaderContext(false, new ApplicationDomain()));
        steps.push(function():void { setTimeout(next, 300); });)");
    ASSERT_EQ(std::ranges::count(dice, '\n'), 2) << dice;
    const size_t half = dice.find('\n') + 1;
    EXPECT_NE(dice.substr(0, half), dice.substr(half));
}

TEST_F(ClassLibraries, OfSectionsInAnOldPageStoreTheirObjectsInOneFile) {
    const auto section = [this](const std::string& work) {
        return od3(R"(
            package {
                import zindo.utils.*;
                public class Score implements IExternalizable {
                    public function writeExternal(output:ObjectOutput):void { output.writeInt(4); }
                    public function readExternal(input:ObjectInput):void { input.readInt(); }
                }
            }
            import zindo.net.*;
            import zindo.utils.*;
            registerClassAlias("score", Score);
            var scores:SharedObject = SharedObject.getLocal("scores", "/");
            )" + work);
    };
    serve("b/first.zmv", section("scores.data.first = new Score();"));
    serve("b/second.zmv", section("scores.data.second = new Score();"));
    serve("b/reader.zmv", section("trace(scores.data.first is Score, scores.data.second is Score);"));
    play(R"(
        createEmptyMovieClip("one", 1).loadMovie("$b/first.zmv");
        then(function() { createEmptyMovieClip("two", 2).loadMovie("$b/second.zmv"); setTimeout(next, 300); });)");
    EXPECT_EQ(play(R"(
        createEmptyMovieClip("one", 1).loadMovie("$b/reader.zmv");
        then(function() { setTimeout(next, 300); });)"),
              "true true\n");
}

}  // namespace
