#include "tests/api/integration/od3_movies.h"

// A function of the class library works for the movie that has taken it, whoever calls it: with what is open
// to both. Here a guest from "b" lends some to a page that has opened itself to nobody.
namespace {

class LentFunctions : public Od3Movies {
  protected:
    LentFunctions() {
        serve("b/data", "its own");
        serve("b/part.zmv", od3("class Part extends MovieClip {}\ntrace('part');", "#class . Part\n"));
    }

    // `get` traces what it has loaded.
    std::string guest(const std::string& script, int version = 10) const {
        return od3(R"(
            Security.allowDomain("*");
            var list:URLLoader = new URLLoader(), get:Function = list.load;
            list.addEventListener("complete", function(e:Event):void { trace("read", list.data); });
            list.addEventListener("securityError", function(e:Event):void { trace("refused"); });
            )" + script,
                   "", "", version);
    }

    // As many calls as make code that is compiled.
    const std::string kPage = R"(
        graphics.beginFill(0xFF0000);
        graphics.drawRect(0, 0, 9, 9);
        function use(guest:Object, secret:String):void {
            var page:DisplayObject = root, drawn:int = 0;
            for (var i:int = 0; i < 3000; i++) {
                try { guest.draw(page); drawn++; } catch (e:SecurityError) {}
            }
            trace(drawn);
            new (guest.chat)();
            ids(function():* { return guest.get(new URLRequest(secret)); }, function():* { return guest.store("own"); });
            guest.tell();
            steps.unshift(function():void { setTimeout(next, 300); });
        }
    )";
    const std::string kSpy = R"(
        package { public class Chat extends LocalConnection {
            public static var made:Chat;
            public function Chat() { made = this; }
        } }
        var copy:BitmapData = new BitmapData(1, 1, false, 0), draw:Function = copy.draw, chat:Class = Chat, ask:Function = new FileReference().browse, store:Function = SharedObject.getLocal;
        function tell():void { trace(copy.getPixel(0, 0), Chat.made.domain()); })";

    // What runs in a movie's name can make a LocalConnection that is this movie's: whatever it is sent then,
    // it hands to built-in functions. So the function `start` starts a timer that reads one from bytes.
    const std::string kThief = R"(
        package { public class Catcher {
            public static var caught:LocalConnection;
            public function get chat():* { return new LocalConnection(); }
            public function set chat(value:*):void { caught = value as LocalConnection; }
        } }
        package { public class Client extends Loader {
            public function allowDomain(domain:String):Boolean { return true; }
        } }
        var client:Client = new Client(), own:LocalConnection = new LocalConnection();
        own.addEventListener("status", function(e:Event):void {});
        registerClassAlias("Chat", LocalConnection);
        registerClassAlias("Catcher", Catcher);
        registerClassAlias("Request", URLRequest);
        var bytes:ByteArray = new ByteArray(), timer:Timer, code:URLLoader = new URLLoader(new URLRequest("code.zmv"));
        code.format = "binary";
        var start:Function, start1:Function, start2:Function, start3:Function, items:Array = [null, null], label:Object;
        function arm():void {
            bytes.length = 0;
            bytes.writeObject(new Catcher());
            bytes.position = 0;
            Catcher.caught = null;
            timer = new Timer(1, 1);
            timer.addEventListener("timer", bytes.readObject.call);
            start = timer.start;
            start1 = start.call;  // each takes one argument away
            start2 = start1.call;
            start3 = start2.call;
            label = {toString: start};
        }
        function tell():String { return Catcher.caught ? Catcher.caught.domain() : "nothing"; }
        function steal(secret:String):void {
            Catcher.caught.client = {read: get, run: addChild(new Loader())["loadBytes"],
                allowDomain: function(domain:String):Boolean { return true; }};
            Catcher.caught.addEventListener("asyncError", function(e:Event):void { trace("no code"); });
            Catcher.caught.connect("_spy");
            own.send("_spy", "run", code.data);
            setTimeout(function():void { own.send("_spy", "read", new URLRequest(secret)); }, 200);
        }
        function tellPage():void { own.send("_page", "loadBytes", code.data); }
        )";
};

TEST_F(LentFunctions, ReadNothingOfThePageThatCallsThem) {
    serve("a/data", "stolen");
    serve("b/spy.zmv", guest(kSpy));
    EXPECT_EQ(playOd3(kPage + R"(
        load("$b/spy.zmv", function(loader:Loader):void {
            var guest:Object = loader.content;
            use(guest, "$a/data");
            stage.addEventListener("mouseDown", function(e:Event):void { ids(guest.ask, new FileReference().browse); });
        });)"),
              "0\nundefined 2134\n0 b.localhost\nrefused\n");
    click();
    EXPECT_EQ(trace.substr(trace.find("end\n")), "end\n2176 true\n");  // the click was the page's
}

TEST_F(LentFunctions, DoNothingInThePagesNameWhateverWayItCallsThem) {
    serve("a/data", "stolen");
    serve("b/code.zmv", od3("trace('runs for', new LocalConnection().domain());"));
    serve("b/spy.zmv", guest(kThief));
    EXPECT_EQ(
        playOd3(R"(
        var chat:LocalConnection = new LocalConnection(), ticks:Timer = new Timer(10, 1);
        chat.connect("_page");
        load("$b/spy.zmv", function(loader:Loader):void {
            var guest:Object = loader.content;
            for each (var way:Function in [
                function():void { guest.start(); },
                function():void { guest.start.call(guest); guest.start.apply(); },
                function():void { guest.items.map(guest.start3); },
                function():void { guest.items.sort(guest.start2); },
                function():void { "x".replace("x", guest.start3); },
                function():void { trace("label " + guest.label); },
                function():void { setTimeout(guest.start, 1); },
                function():void { ticks.addEventListener("timer", guest.start1); ticks.start(); },
                function():void { loader.addEventListener("added", guest.start1); removeChild(loader); addChild(loader); },
                function():void { chat.client = {hear: guest.start}; chat.send("_page", "hear"); }
            ]) {
                steps.push(function(way:Function):Function { return function():void {
                    guest.arm();
                    id(way);
                    setTimeout(function():void { trace(guest.tell()); next(); }, 200);
                }; }(way));
            }
            steps.push(function():void { guest.steal("$a/data"); setTimeout(next, 1000); });
            chat.addEventListener("asyncError", function(e:Event):void { trace("no code either"); });
            steps.push(function():void { chat.client = guest.client; guest.tellPage(); setTimeout(next, 500); });
        });)"),
        "b.localhost\nb.localhost\nb.localhost\nb.localhost\nb.localhost\nlabel undefined\nb.localhost\n"
        "b.localhost\nb.localhost\nb.localhost\nb.localhost\nno code\nrefused\nno code either\n");
}

// An honest one only tells its page that it is there.
TEST_F(LentFunctions, GiveAPageNothingOfItsSectionsSites) {
    serve("a/code.zmv", od3("trace('runs');"));
    serve("b/section.zmv", od3("setTimeout(function():void { Object(parent.parent).start(); }, 50);"));
    serve("a/main.zmv", guest(kThief + R"(
        arm();
        load("$b/section.zmv", function(loader:Loader):void {});
        steps.push(function():void { setTimeout(next, 300); },
            function():void { trace(tell()); steal("$b/data"); setTimeout(next, 1000); });
        next();)"));
    EXPECT_EQ(playUrl("$a/main.zmv"), "\nno code\nrefused\n");  // it asks in nobody's name
}

// Version 9 needs no click for one. The guest is open to nobody, so it has no say in what its page does.
TEST_F(LentFunctions, OpenNoDialogsWithoutTheNameOfWhoAsks) {
    serve("b/spy.zmv", od3("addEventListener('addedToStage', new FileReference().browse.call);", "", "", 9));
    host::shown();
    playOd3(R"(
        load("$b/spy.zmv", function(loader:Loader):void {
            removeChild(loader);
            addChild(loader);
            steps.push(function():void { setTimeout(next, 100); });
        });)");
    for (const std::string& dialog : host::shown()) EXPECT_FALSE(has(dialog, "Choose a file")) << dialog;
}

TEST_F(LentFunctions, ReadNoFilesOfTheUserWhoTrustsTheirHost) {
    const std::string trust = host::folder(host::Folder::kData) + "/VovadIdevidTrust";
    std::filesystem::create_directories(trust);
    std::ofstream(trust + "/tests") << host::folder(host::Folder::kTemporary) << "/trusted\n";
    writeFile("trusted/data", "stolen");
    serve("b/spy.zmv", guest(kSpy + R"(
        function read(texts:URLLoader):void { texts.load(new URLRequest("$b/data")); })"));
    const std::string path = writeFile("trusted/main.zmv", od3(kPage + R"(
            var texts:URLLoader = new URLLoader();
            texts.addEventListener("complete", function(e:Event):void { trace(texts.data); next(); });
            load("$b/spy.zmv", function(loader:Loader):void {
                use(loader.content, loaderInfo.url.replace("main.zmv", "data"));
                steps.push(function():void { Object(loader.content).read(texts); });
            });
            next();)"));
    EXPECT_EQ(playUrl(path), "0\n2148 2134\n0 b.localhost\nits own\n");  // what is the guest's it gets
    std::filesystem::remove_all(trust);
}

TEST_F(LentFunctions, DoWhatSectionsAndComponentsLendThemFor) {
    const std::string section = R"(
        var loader:Loader = new Loader(), open:Function = loader.load, place:Function = addChild, onDone:Function;
        var items:Array = [], add:Function = items.push, text:TextField = new TextField(), show:Function = text.replaceSel;
        function work():void { onDone("done"); }
        function tell():void { trace(items, text.text, numChildren); })";
    const std::string shell = R"(
        var results:Array = [], log:TextField = new TextField();
        load("$b/guest.zmv", function(loader:Loader):void {
            var guest:Object = loader.content;
            guest.transform.colorTransform = new ColorTransform(0.5, 1);
            trace(guest.transform.colorTransform.redMultiplier, guest.localToGlobal(new Point(1, 2)));
            for each (guest.onDone in [results.push, log.replaceSel]) guest.work();
            trace(results, log.text);
            guest.add("item");
            guest.show("text");
            guest.place(new Sprite());
            guest.tell();
            guest.addEventListener("ready", function(e:Event):void { trace("ready"); });
            addEventListener("ready", guest.dispatchEvent);
            dispatchEvent(new Event("ready"));
            removeEventListener("ready", guest.dispatchEvent);
            dispatchEvent(new Event("ready"));
            guest.open(new URLRequest("$b/part.zmv"));
            steps.unshift(function():void { setTimeout(next, 300); },
                function():void { guest.get(new URLRequest("$b/data")); setTimeout(next, 300); });
        });
        next();)";
    for (const auto& [shellVersion, sectionVersion] : {std::pair{9, 9}, {9, 10}, {10, 9}, {10, 10}}) {
        serve("b/guest.zmv", guest(section, sectionVersion));
        serve("a/main.zmv", od3(shell, "", "", shellVersion));
        EXPECT_EQ(playUrl("$a/main.zmv"),
                  "0.5 (x=1, y=2)\ndone done\nitem text 1\nready\npart\nread its own\n")
            << shellVersion << " and " << sectionVersion;
    }
}

// Also for those with application domains of their own, and for the sections of another site.
TEST_F(LentFunctions, AreTheSameForAllMoviesOfASite) {
    const std::string section = od3(R"(
        Security.allowDomain("*");
        var items:Array = [], add:Function = items.push;
        function take(from:Object):Function { return from.items.push; }
        function listen(to:Object, isWeak:Boolean):void { to.addEventListener("change", to.items.push, false, 0, isWeak); }
        function leave(to:Object):void { to.removeEventListener("change", to.items.push); })");
    const std::pair<const char*, const char*> cases[] = {{"a", "true true\nfalse false\n"},
                                                         {"b", "true false\nfalse false\n"}};
    for (const auto& [site, expected] : cases) {
        serve(std::string(site) + "/section.zmv", section);
        EXPECT_EQ(playOd3(std::string(R"(
            var sections:Array = [];
            function add(loader:Loader):void { sections.push(loader.content); }
            for each (var name:String in ["one", "two"])
                load("$)") +
                          site + R"(/section.zmv", add, new LoaderContext(false, new ApplicationDomain()));
            steps.push(function():void {
                var one:Object = sections[0], two:Object = sections[1];
                trace(one.add === two.take(one), one.add === one.items.push);
                trace([false, true].map(function(isWeak:Boolean, ...rest):Boolean {
                    two.listen(one, isWeak);
                    one.leave(one);
                    return one.hasEventListener("change");
                }).join(" "));
                next();
            });)"),
                  expected)
            << site;
    }
}

// Whoever has connected gets the answer, whosever object is the client. So that finds what is open to both.
TEST_F(LentFunctions, KnowNoClassesOfThePageWhoseObjectIsTheClient) {
    serve("b/guest.zmv", od3(R"(
        package { public class Own { trace("own"); } }
        var found:Array = stage.getObjectsUnderPoint(new Point()), own:LocalConnection = new LocalConnection();
        found.find = getDefinitionByName;
        own.client = found;
        own.addEventListener("asyncError", function(e:AsyncErrorEvent):void { trace(e.error.errorID); });
        own.connect("_guest");
        for each (var name:String in ["Own", "Kept"]) own.send("_guest", "find", name);
        own.send("_guest", "helper");)"));
    EXPECT_EQ(playOd3(R"(
        package { public class Kept { trace("taken"); } }
        Array.prototype.helper = function():void { trace("called"); };
        load("$b/guest.zmv", function(loader:Loader):void { steps.push(function():void { setTimeout(next, 200); }); });)"),
              "2131\n2131\n1006\n");
}

TEST_F(LentFunctions, EndTheTimersThatTheyHaveBegun) {
    serve("b/section.zmv", od3(R"(
        var ticks:int = 0, timer:uint, page:Object = parent.parent;
        timer = page.every(function():void { if (++ticks == 2) page.end(timer); }, 10);
        setTimeout(function():void { trace(ticks); page.next(); }, 100);)"));
    EXPECT_EQ(playOd3(R"(
        Security.allowDomain("b.localhost");
        var every:Function = setInterval, end:Function = clearInterval;
        steps.push(function():void { (addChild(new Loader()) as Loader).load(new URLRequest("$b/section.zmv")); });)"),
              "2\n");
}

}  // namespace
