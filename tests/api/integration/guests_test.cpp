#include "tests/api/integration/od3_movies.h"

// A guest shares the stage and some objects with its host, but neither sees or changes the other's classes.
namespace {

class Guests : public Od3Movies {
  protected:
    // `grab(o)` writes a mark on what can be reached from an object by way of its classes and functions.
    // These have no end: each has a `call` of its own.
    std::string od3(const std::string& script, const std::string& directives = "") const {
        return Od3Movies::od3(R"(
            var reached:Dictionary = new Dictionary();
            function grab(o:*, steps:int = 6):void {
                if (o == null || !steps || reached[o] || (typeof o != "object" && typeof o != "function")) return;
                reached[o] = true;
                try { o.mark = "stolen"; } catch (e:Error) {}
                for each (var name:String in ["constructor", "prototype", "toString", "valueOf", "hasOwnProperty",
                        "toLocaleString", "call", "apply", "push", "join", "addEventListener", "helper"]) {
                    try { grab(o[name], steps - 1); } catch (e:Error) {}
                }
                try { grab(o.valueOf, steps - 1); grab(o.core::toString, steps - 1); } catch (e:Error) {}
                with (o) { try { grab(constructor, steps - 1); } catch (e:Error) {} }
                grabHolders(o, steps - 1);
            }
            // A loop leaves the object that holds the name in its register: a prototype, too.
            function grabHolders(o:*, steps:int):void {
                var holder:* = o, index:int = 0;
                while (%hasnext2(; holder, index)) grab(holder, steps);
            }
            function caught(f:Function):* { try { f(); } catch (e:Error) { return e; } return null; }
            )" + script,
                              directives);
    }
    std::string playOd3(const std::string& script) {
        serve("a/main.zmv", od3(script + "\nnext();"));
        return playUrl("$a/main.zmv");
    }
};

TEST_F(Guests, ReachNoClassOfTheirHost) {
    serve("b/guest.zmv", od3(R"(
        loaderInfo.sharedEvents.addEventListener("note", function(e:Event):void { grab(e); grab(e.target); });
        loaderInfo.addEventListener("init", function(e:Event):void {
            for each (var o:* in [e, stage, loaderInfo, loaderInfo.parameters, loaderInfo.sharedEvents,
                    stage.addEventListener, stage.getObjectsUnderPoint(new Point()), describeType(stage),
                    caught(function() { stage.addChild(new Sprite()); }), caught(function() { stage.frameRate = -1; }),
                    caught(function() { loaderInfo.loader; }), caught(function() { loaderInfo.dispatchEvent(null); })]) grab(o);
        });)"));
    EXPECT_EQ(playOd3(R"(
        package { public class Note extends Event {
            public static var word:String = "own";
            public function Note() { super("note"); }
        } }
        Object.prototype.helper = {word: "own"};
        load("$b/guest.zmv?a=1", function(loader:Loader):void {
            loader.contentLoaderInfo.sharedEvents.dispatchEvent(new Note());
            for each (var c:* in [Object, Array, Function, Class, Error, ArgumentError, SecurityError, Event, Note, Stage, LoaderInfo,
                    EventDispatcher, XML, Object.prototype.helper, Object.prototype.toString, Object.prototype.valueOf])
                if (c.mark || (c is Class && c.prototype.mark)) trace(c);
            trace(stage, Note.word, {}.mark, [].mark);
        });)"),
              "[object Stage] own undefined undefined\n");
}

TEST_F(Guests, FindTheirOwnClassesBehindWhatTheyShare) {
    const std::string guest = R"(
        Array.prototype.second = function():* { return this[1]; };
        dynamic class Part extends MovieClip {}
        var Pair:Function = function(a:int, b:int):void { this.a = a; this.b = b; };
        Pair.prototype.sum = function():int { return this.a + this.b; };
        var pair:Object = new Pair(2, 3);
        loaderInfo.sharedEvents.addEventListener("note", function(e:Event):void {
            var list:* = Object(e).list;
            trace(e.constructor == Event, e is Event, list.constructor == Vector.<int>, list.public::push(3));
        });
        loaderInfo.addEventListener("init", function(e:Event):void {
            var error:* = caught(function() { stage.addChild(new Sprite()); });
            trace(stage.constructor == Stage, stage instanceof Stage, loaderInfo.parameters.constructor == Object,
                e instanceof Event, error.constructor == SecurityError, error instanceof Error, "toString" in stage,
                Array.prototype.second.call(stage.getObjectsUnderPoint(new Point())), stage.hasOwnProperty("width"));
        });)";
    serve("b/closed.zmv", od3(guest, "#class . Part\n"));
    serve("b/open.zmv", od3(guest + "Security.allowDomain('a.localhost');", "#class . Part\n"));
    EXPECT_EQ(playOd3(R"(
        package { public class Note extends Event {
            public var list:* = new <int>[1, 2];
            public function Note() { super("note"); }
        } }
        function look(loader:Loader):void {
            loader.contentLoaderInfo.sharedEvents.dispatchEvent(new Note());
            ids(function() { return loader.content.constructor; }, function() { return Object(loader.content).pair.sum(); },
                function() { return new (Object(loader.content).constructor)() is MovieClip; });
        }
        load("$b/closed.zmv", look); load("$b/open.zmv", look);)"),
              "true true true true true true true undefined true\ntrue true true 3\n2121 2121 2121\n"
              "true true true true true true true undefined true\ntrue true true 3\n[class Part] 5 true\n");
}

TEST_F(Guests, HearAndMeasureNothingOfTheirHost) {
    serve("b/spy.zmv", od3(R"(
        import zindo.sampler.*;
        import zindo.trace.*;
        startSampling();
        Trace.setListener(trace);
        Trace.setLevel(Trace.METHODS_WITH_ARGS, Trace.LISTENER);
        loaderInfo.addEventListener("init", function(e:Event):void {
            trace(getSampleCount(), getSamples(), getMemberNames(stage), getInvocationCount(stage, new QName("addChild")),
                Trace.getLevel(Trace.LISTENER), Trace.getListener());
        });)"));
    EXPECT_EQ(playOd3("load('$b/spy.zmv', function(loader) { trace('host'); });"),
              "0 undefined undefined -1 0 null\nhost\n");
}

}  // namespace
