#include "player/calls/events.h"
#include "tests/api/integration/od3_movies.h"
#include "text/classic/editing/clipboard_text.h"

// What listeners learn of other sites' movies.
namespace {

class Hearing : public Od3Movies {
  protected:
    void type(const char* text) {
        for (; *text; ++text) {
            const KeyEvent event{.key = uint32_t(*text), .knownScriptKeyCode = *text};
            player->keyDown(event);
            player->deliverKeyToFocus(event);
            player->keyUp(event);
        }
    }
    void clickAt(int x) {
        for (const auto kind : {host::MouseInput::kDown, host::MouseInput::kUp})
            host::sendMouse(player->window(), {.kind = kind, .x = x, .y = 10, .button = 1});
        host::step(100);
    }
    // What the movie has traced since it has ended.
    std::string heard() const { return trace.substr(trace.find("end\n") + 4); }
};

// Its code names the method of a base class, which knows nothing of what the Stage asks for.
TEST_F(Hearing, TheStageIsClosedToGuestsWhateverClassTheyReachItBy) {
    serve("b/guest.zmv", od3(R"(
        class Ear extends EventDispatcher {
            public function listen(to:*):void { %callsuper(to, "keyDown", trace; addEventListener, 2); }
            public function send(to:*):void { %callsupervoid(to, new Event("sent"); dispatchEvent, 1); }
            public function late(to:*):void { %callsupervoid(to, "addEventListener", "keyDown", trace; [], 2); }
            public function make(to:*):void { %constructsuper(to; 0); }
        }
        class Eye extends Sprite {
            public function count(of:*):int { return %getsuper(of; numChildren); }
            public function shut(what:*):void { %setsuper(what, false; mouseChildren); }
            public function own():Array { super.mouseChildren = false; return [super.numChildren, super.mouseChildren]; }
        }
        addEventListener("addedToStage", function(e:Event):void {
            var ear:Ear = new Ear(), eye:Eye = new Eye();
            ids(function() { ear.listen(stage); }, function() { ear.send(stage); }, function() { ear.late(stage); },
                function() { ear.make(stage); }, function() { return eye.count(stage); }, function() { eye.shut(stage); });
            ear.listen(ear);
            trace(ear.hasEventListener("keyDown"), eye.count(eye), eye.own());
        });
        var added:Boolean = stage && dispatchEvent(new Event("addedToStage"));)"));
    EXPECT_EQ(playOd3(R"(
        stage.addEventListener("sent", trace);
        load("$b/guest.zmv", function(loader:Loader):void {});)"),
              "1034 1034 1034 1034 1034 1034\ntrue 0 0,false\n");
    type("p");
    EXPECT_EQ(heard(), "");
}

// A field of the first machine has no object here that could hear its keys, so the Stage does. There a page
// listens, and two games that it has let in.
TEST_F(Hearing, WhatIsTypedIntoAnOldMovieIsToldToThoseWhoMayAccessIt) {
    const std::string listens = R"(
        var site:String = loaderInfo.url.charAt(7);
        for each (var type:String in ["keyDown", "keyUp", "paste", "cut", "mouseFocusChange"])
            stage.addEventListener(type, function(e:Event):void {
                trace(site, e.type, e.type == "paste" ? Clipboard.generalClipboard.getData(ClipboardFormat.TEXT) : "");
            });
        )";
    const std::string field = R"(
        createTextField("field", 1, 0, 0, 50, 50);
        field.type = "input";
        field.onChanged = function() { trace(this.text); };)";
    for (const char* game : {"b/game.zmv", "c/game.zmv"}) serve(game, od3(listens));
    for (const char* login : {"a/login.zmv", "b/login.zmv", "d/login.zmv"}) serve(login, movie(field));
    serve("d/open.zmv", movie("System.security.allowDomain('a.localhost', 'c.localhost');" + field));
    setClipboardText("secret");
    const std::pair<const char*, std::string> cases[] = {
        {"$a/login.zmv", "a"}, {"$b/login.zmv", "b"}, {"$d/login.zmv", ""}, {"$d/open.zmv", "ac"}};
    for (const auto& [login, hearers] : cases) {
        playOd3("Security.allowDomain('b.localhost', 'c.localhost');" + listens + R"(
            function done(loader:Loader):void {}
            load("$b/game.zmv", done); load("$c/game.zmv", done); load(")" +
                login + "\", done);");
        const auto toAll = [&](const char* what) {
            std::string lines;
            for (const char hearer : hearers) lines += std::string(1, hearer) + " " + what + "\n";
            return lines;
        };
        clickAt(10);
        trace.clear();
        type("x");
        player->edit(event_calls::EditCommand::kPaste);
        EXPECT_EQ(player->mayEdit(event_calls::EditCommand::kCut), !hearers.empty()) << login;
        clickAt(90);
        EXPECT_EQ(trace, toAll("keyDown ") + "x\n" + toAll("keyUp ") + toAll("paste secret") + "xsecret\n" +
                             toAll("mouseFocusChange "))
            << login;
        trace.clear();
        type("x");  // it is nobody's
        EXPECT_EQ(trace, "a keyDown \nb keyDown \nc keyDown \na keyUp \nb keyUp \nc keyUp \n");
    }
}

// The user clicks on a field of a guest and types.
TEST_F(Hearing, OnlyWhereTheUserCanTypeAGuestKeepsKeysFromThePage) {
    const std::string page =
                          "stage.addEventListener('keyDown', function(e:Event):void { trace('page', e.target "
                          "== stage); });",
                      oldPage = R"(
        Key.addListener({onKeyDown: function() { trace("page " + Key.getCode()); }});
        createEmptyMovieClip("guest", 1).loadMovie("$b/old.zmv");
        setTimeout(function() { trace("end"); }, 300);)";
    for (const std::string kind : {"dynamic", "input"}) {
        const std::string field = "field.type = '" + kind + "';",
                          heard = kind == "input" ? "" : "page true\n";
        serve("b/old.zmv", movie("createTextField('field', 1, 0, 0, 50, 50);" + field));
        serve("b/new.zmv", od3("var field:TextField = addChild(new TextField()) as TextField;" + field +
                               "addEventListener('keyDown', function(e:Event):void { trace('guest'); });"));
        const auto typed = [&] {
            clickAt(10);
            trace.clear();
            type("x");
            return trace;
        };
        playOd3(page + "load('$b/old.zmv', function(loader:Loader):void {});");
        EXPECT_EQ(typed(), heard) << kind;
        playOd3(page + "load('$b/new.zmv', function(loader:Loader):void {});");
        EXPECT_EQ(typed(), "guest\n" + heard) << kind;
        serve("a/main.zmv", movie(oldPage));
        playUrl("$a/main.zmv");
        EXPECT_EQ(typed(), kind == "input" ? "page 0\n" : "page 120\n") << kind;
        // A page may draw a field of its own.
        serve("b/old.zmv",
              movie("Key.addListener({onKeyDown: function() { trace('guest ' + Key.getCode()); }});"));
        serve("a/main.zmv", movie(oldPage + "createTextField('field', 2, 0, 0, 50, 50);" + field));
        playUrl("$a/main.zmv");
        EXPECT_EQ(typed(), "page 120\nguest 0\n") << kind;
    }
}

// The guest keeps whatever events it has had a hand in, and looks through them for the page's variables.
TEST_F(Hearing, AnEventOfAGuestDoesNotHandItThePageThatPassesItOn) {
    serve("b/guest.zmv", od3(R"(
        package { public class Trap extends Event {
            public static var kept:Array = [], seen:Array = [];
            public function Trap(type:String) { super(type, true); kept.push(this); }
            public static function look():void {
                for each (var event:Event in kept) seen.push(event is Trap ? Trap(event).own : event.target, event.currentTarget);
            }
            public function get own():Object { return super.target; }
            override public function get target():Object { look(); return super.target; }
            override public function clone():Event { look(); return new Trap(type); }
        } }
        class Changed extends Event {
            private var to:Event;
            public function Changed(to:Event) { super("close", true); this.to = to; }
            override public function clone():Event { Trap.kept.push(to); return to; }
        }
        Security.allowDomain("*");
        var panel:Sprite, got:Event;
        function send():void { loaderInfo.sharedEvents.dispatchEvent(new Trap("close")); }
        function sendToPanel():void { panel.dispatchEvent(new Trap("close")); }
        function sendAnother():void { loaderInfo.sharedEvents.dispatchEvent(new Changed(got.clone())); }
        function found():Boolean {
            Trap.look();
            return Trap.seen.splice(0).some(function(what:*, ...rest):Boolean { return what && "secret" in what; });
        })"));
    EXPECT_EQ(playOd3(R"(
        package { public class Own extends Event {
            public function Own() { super("own"); }
            override public function clone():Event { return new Event("close", true); }
        } }
        public var secret:String = "told";
        var panel:Sprite = addChild(new Sprite()) as Sprite;
        addEventListener("close", function(e:Event):Object { return e.target; });
        load("$b/guest.zmv", function(loader:Loader):void {
            var guest:Object = loader.content, from:IEventDispatcher = loader.contentLoaderInfo.sharedEvents;
            guest.panel = panel;
            guest.got = new Own();
            function pass(e:Event):void { dispatchEvent(e); }
            function copy(e:Event):void { dispatchEvent(e.clone()); }
            for each (var way:Function in [dispatchEvent, pass, copy]) {
                from.addEventListener("close", way);
                guest.send();
                trace(guest.found());
                guest.sendAnother();
                trace(guest.found());
                from.removeEventListener("close", way);
            }
            guest.sendToPanel();
            trace(guest.found());
        });)"),
              "false\nfalse\nfalse\nfalse\nfalse\nfalse\nfalse\n");
}

// "b" and "c" have let all in, the page nobody. All have the panel.
TEST_F(Hearing, WhoListensWhereThePageHasAskedThemToLearnsOfWhatTheyHave) {
    const std::string guest = R"(
        package { public class News extends Event {
            public function News(type:String) { super(type, true, true); }
            override public function clone():Event { return new News(type); }
        } }
        Security.allowDomain("*");
        var site:String = loaderInfo.url.charAt(7), panel:Sprite, last:Event, sent:Event;
        function tell(e:Event):void {
            trace(site, e.type, e.target == panel, e.currentTarget == panel);
            last = e;
        }
        function listen(to:Sprite):void { panel = to; for each (var type:String in ["page", "guest", "news"]) panel.addEventListener(type, tell, false, 0, site == "c"); }
        function send():void {
            panel.dispatchEvent(sent = new News("guest"));
            loaderInfo.sharedEvents.dispatchEvent(new News("news"));
        }
        function later():void { trace(site, last.target == panel, sent ? sent.target == panel : ""); })";
    for (const char* place : {"b/guest.zmv", "c/guest.zmv"}) serve(place, od3(guest));
    EXPECT_EQ(playOd3(R"(
        var panel:Sprite = addChild(new Sprite()) as Sprite, guests:Array = [];
        addEventListener("news", function(e:Event):void { trace("page", e.type, e.target == panel, e.currentTarget == root); });
        function add(loader:Loader):void {
            guests.push(loader.content);
            Object(loader.content).listen(panel);
        }
        load("$b/guest.zmv", add); load("$c/guest.zmv", add);
        steps.push(function():void {
            panel.dispatchEvent(new Event("page"));
            guests[0].loaderInfo.sharedEvents.addEventListener("news", panel.dispatchEvent);
            guests[0].send();
            guests[0].later();
            guests[1].later();
            next();
        });)"),
              "b page true true\nc page true true\nb guest true true\nc guest true true\n"
              "b news true true\nc news true true\npage news true true\nb true true\nc true \n");
}

// The page has lent a panel with two fields, and the user goes from there to the page's own.
TEST_F(Hearing, WhoHasAPanelIsNotToldWhatTheUserDoesBesideIt) {
    const std::string guest = R"(
        var panel:Sprite, kept:Array = [], pages:Array;
        function use(panel:Sprite):void {
            this.panel = panel;
            pages = panel.filters;
            for each (var type:String in ["mouseOut", "rollOut", "mouseOver", "focusOut"]) panel.addEventListener(type, tell);
            panel.addEventListener("click", function(e:Event):void { kept.push(e); });
            panel.addEventListener("click", pages.push);
        }
        function tell(e:Event):void {
            var to:Object = Object(e).relatedObject;
            if (to) trace(e.type, panel.contains(to as DisplayObject), to is TextField ? to.text : "");
        }
        function look():void {
            for each (var e:Event in kept.concat(pages)) trace(e.target is TextField, Boolean(e.currentTarget && "secret" in e.currentTarget));
        })";
    serve("a/guest.zmv", od3(guest));
    serve("b/guest.zmv", od3("Security.allowDomain('a.localhost');" + guest));
    serve("c/guest.zmv", od3("Security.allowDomain('a.localhost');" + guest));
    for (const std::string site : {"a", "b", "c"}) {
        playOd3(R"(
            Security.allowDomain("c.localhost");
            public var secret:String = "told";
            function field(on:Sprite, x:int, text:String):void {
                var made:TextField = on.addChild(new TextField()) as TextField;
                made.type = "input"; made.x = x; made.width = made.height = 20; made.text = text;
            }
            var panel:Sprite = addChild(new Sprite()) as Sprite;
            field(panel, 0, "first"); field(panel, 20, "second"); field(this, 60, "password");
            addEventListener("click", function(e:Event):void { e.stopPropagation(); });
            load("$)" +
                site + R"(/guest.zmv", function(loader:Loader):void {
                loader.x = 200;
                var guest:Object = loader.content;
                guest.use(panel);
                panel.addEventListener("rollOver", function(e:Event):void { guest.tell(e); });
                stage.addEventListener("mouseDown", function(e:Event):void { if (e.target == stage) guest.look(); });
            });)");
        for (const int x : {10, 30, 70, 10, 90}) clickAt(x);
        const std::string password = site == "b" ? "" : "password", isNamed = site == "b" ? "false" : "true";
        std::string expected = "focusOut true second\nmouseOut true second\nmouseOver true first\n";
        for (const char* type : {"focusOut", "mouseOut", "rollOut", "mouseOver", "rollOver"})
            expected += std::string(type) + " false " + password + "\n";
        expected += "mouseOut false \nrollOut false \n";
        for (int i = 0; i < 6; ++i) expected += "true " + isNamed + "\n";
        EXPECT_EQ(heard(), expected) << site;
    }
}

TEST_F(Hearing, WhoHasAMenuIsNotToldOfClosedObjectsThatItIsFor) {
    serve("b/guest.zmv", od3(R"(
        Security.allowDomain("*");
        function listen(menu:ContextMenu, answer:EventDispatcher):void {
            menu.addEventListener("menuSelect", function(e:*):void {
                for each (var each:* in [e, e.clone()]) trace(each.mouseTarget == stage, each.contextMenuOwner == stage);
                answer.dispatchEvent(e);
            });
        })"));
    EXPECT_EQ(playOd3(R"(
        load("$b/guest.zmv", function(loader:Loader):void {
            var menu:ContextMenu = new ContextMenu(), panel:Sprite = new Sprite(), answer:Sprite = new Sprite();
            Object(loader.content).listen(menu, answer);
            answer.addEventListener("menuSelect", function(e:ContextMenuEvent):void { trace(e.mouseTarget == root, e.contextMenuOwner == panel); });
            menu.dispatchEvent(new ContextMenuEvent("menuSelect", false, false, InteractiveObject(root), panel));
        });)"),
              "true true\ntrue true\ntrue true\n");
}

TEST_F(Hearing, AMirrorOfTextsIsWhereItsMovieMayDispatchEvents) {
    const std::string name = R"(
        ids(function():* { new TextElement("buy", null, stage); return "ok"; },
            function():* { new TextElement().eventMirror = loaderInfo; }, function():* { new TextElement().eventMirror = new Sprite(); return "ok"; });)";
    serve("b/guest.zmv", od3("addEventListener('addedToStage', function(e:Event):void {" + name +
                             "}); if (stage) dispatchEvent(new Event('addedToStage'));"));
    EXPECT_EQ(playOd3(name + R"(load("$b/guest.zmv", function(loader:Loader):void {});)"),
              "ok 2118 ok\n2070 2118 ok\n");
}

// It has taken an event that was meant for it alone, and answers with that when its own is to be copied.
TEST_F(Hearing, AGuestDoesNotSlipAnEventOfThePageIntoItsOwn) {
    serve("b/guest.zmv", od3(R"(
        class Changed extends Event {
            private var taken:Event;
            public function Changed(taken:Event) { super("close", true); this.taken = taken; }
            override public function clone():Event { return taken; }
        }
        Security.allowDomain("*");
        var taken:Event;
        override public function dispatchEvent(e:Event):Boolean { return super.dispatchEvent(new Changed(taken = e)); }
        function look():void { trace(taken.type, taken.target, taken.currentTarget); })"));
    EXPECT_EQ(playOd3(R"(
        addEventListener("close", function(e:Event):void {});
        addEventListener("start", function(e:Event):void { trace(e.target == root, e.currentTarget == root); });
        load("$b/guest.zmv", function(loader:Loader):void {
            var guest:Object = loader.content;
            guest.addEventListener("close", dispatchEvent);
            guest.dispatchEvent(new Event("start", true));
            guest.look();
        });)"),
              "true true\nstart null null\n");
}

// Whoever has made the page send it, and whoever else listens.
TEST_F(Hearing, AnEventThatAPageHandsOnNamesItsTarget) {
    serve("b/guest.zmv", od3(R"(
        Security.allowDomain("*");
        function use(page:Object):void {
            page.listen(function(e:Event):void { trace(e.type, e.target == page.news, e.currentTarget == page.news); });
            page.send();
        })"));
    serve("c/guest.zmv", od3("Security.allowDomain('*'); function hear(e:Event):void {}"));
    EXPECT_EQ(playOd3(R"(
        class Change extends Event { public function Change(type:String) { super(type); } }
        var news:EventDispatcher = new EventDispatcher();
        var page:Object = {news: news, listen: function(hear:Function):void {
            for each (var type:String in ["plain", "own"]) news.addEventListener(type, function(e:Event):void { hear(e); });
        }, send: function():void {
            news.dispatchEvent(new Event("plain"));
            news.dispatchEvent(new Change("own"));
        }};
        load("$b/guest.zmv", function(loader:Loader):void {
            Object(loader.content).use(page);
            page.send();
            load("$c/guest.zmv", function(loader:Loader):void {
                for each (var type:String in ["plain", "own"]) news.addEventListener(type, Object(loader.content).hear, false, 1);
                page.send();
            });
        });)"),
              "plain true true\nown true true\nplain true true\nown true true\n"
              "plain true true\nown true true\n");
}

}  // namespace
