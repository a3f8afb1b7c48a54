/*
 * Plays a main movie from site a that loads or asks for files of a, b, c and in one case d, then
 * compares the traced lines, and in some tests the requests the servers got, with what is
 * expected. Each test serves its files first, since the movies ask for them as they run. Scripts
 * queue work as steps, and a step ends when next() is called, which gives the expected lines their
 * order. A function handed to ids shows up in the trace as its result or, if it throws, as the
 * number of its error.
 */
#include "tests/api/integration/od3_movies.h"

// What movies of two sites, and of the two machines, may do to each other.
namespace {

// Of the three sites only c gets a policy file here, so the same file on b and on c shows what the
// policy changes. Movies that open themselves, and the site d, are served by the tests that need
// them.
class Sites : public Od3Movies {
  protected:
    Sites() {
        for (const char* site : {"a", "b", "c"}) serve(site + std::string("/image.gif"), kImage);
        serve("c/crossdomain.xml", policy(R"(<allow-access-from domain="a.localhost"/>)"));
    }

    // The length is given because the text holds zero bytes, at the first of which a plain string
    // constructor would stop. The member is initialised before the constructor's body runs,
    // although it is declared below it, so the body can serve it.
    const std::string kImage{"GIF89a\1\0\1\0\x80\0\0\xFF\0\0\0\0\0,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 35};
};

TEST_F(Sites, AMovieOfAnotherSiteIsClosedUntilItOpensItself) {
    // Both guests share this code and differ only in the call of allowDomain, so a difference
    // between the two expected lines comes from that call alone.
    const std::string child = "package { public class Secret {} }\nvar word = 'told';\n";
    serve("b/closed.zmv", od3(child));
    serve("b/open.zmv", od3(child + "Security.allowDomain('a.localhost');"));
    // The nine functions give one line for each guest. The closed one refuses its content by
    // whichever way it is reached, its bytes and its class. For the open one childAllowsParent
    // turns true while parentAllowsChild stays false, because the main movie never lets b in:
    // leave is given in one direction. The sixth answer is false for both: although the context
    // names the main movie's own domain, the class of a guest from another site does not get into
    // it.
    EXPECT_EQ(playOd3(R"(
        function look(loader:Loader):void {
            var info:LoaderInfo = loader.contentLoaderInfo;
            ids(function() { return Object(loader.content).word; }, function() { return Object(info.content).word; },
                function() { return Object(loader.getChildAt(0)).word; }, function() { return info.bytes.length > 0; },
                function() { return info.applicationDomain.getDefinition("Secret"); },
                function() { return ApplicationDomain.currentDomain.hasDefinition("Secret"); },
                function() { return info.childAllowsParent; }, function() { return info.parentAllowsChild; },
                function() { return info.sameDomain; });
        }
        var own:LoaderContext = new LoaderContext(false, ApplicationDomain.currentDomain);
        load("$b/closed.zmv", look, own); load("$b/open.zmv", look, own);)"),
              "2121 2121 2121 2121 2119 false false false false\n"
              "told told told true [class Secret] false true false false\n");
}

TEST_F(Sites, ALoadedMovieReachesNeitherItsParentNorTheStage) {
    // The last line of the guest dispatches addedToStage by hand if the movie is already on the
    // stage when its script runs. Without it the listener could come too late for the real event
    // and nothing would be traced.
    serve("b/spy.zmv", od3(R"(
        addEventListener("addedToStage", function(e:Event):void {
            ids(function() { return parent; }, function() { return loaderInfo.loader; },
                function() { return stage.getChildAt(0); }, function() { stage.addChild(new Sprite()); },
                function() { stage.addEventListener("keyDown", trace); },
                function() { return ApplicationDomain.currentDomain.hasDefinition("Secret"); },
                function() { Security.disableORK1Loading = true; }, function() { System.exit(); });
        });
        var added:Boolean = stage && dispatchEvent(new Event("addedToStage"));)"));
    // The answers stand in the order of the functions above: parent gives 2047, the loader and the
    // stage's first child 2121, changing the stage or listening on it 2070. The false says that
    // the parent's class Secret is not visible from the guest's domain, and the last two numbers
    // are the refusals of disableORK1Loading and System.exit.
    EXPECT_EQ(playOd3("package { public class Secret {} }\nload('$b/spy.zmv', function(loader) {});"),
              "2047 2121 2121 2070 2070 false 2110 2017\n");
}

TEST_F(Sites, EventsAndTheFocusCrossOnlyBetweenMoviesThatTrustEachOther) {
    // The guest's inner sprite is the target of the event, and its ancestors are the guest, the
    // loader and the main movie. The main movie is the one that listens for "parents", so
    // willTrigger tells whether the guest's side can notice listeners across the border.
    const std::string child = R"(
        loaderInfo.addEventListener("init", function(e:Event):void {
            var inner:Sprite = addChild(new Sprite()) as Sprite;
            addEventListener("ping", function(e:Event):void { trace("own"); });
            trace(inner.willTrigger("parents"));
            inner.dispatchEvent(new Event("ping", true));
            stage.focus = inner;
        });)";
    serve("b/closed.zmv", od3(child));
    serve("b/open.zmv", od3(child + "Security.allowDomain('a.localhost');"));
    // The main movie lets b in for both guests, so what is left to vary is whether the guest lets
    // a in. With the closed guest only "own" is heard, and the focus reads as inaccessible and
    // null. With the open one the event takes its whole way: captured in the main movie, then
    // heard in the guest, then bubbling up to the main movie.
    EXPECT_EQ(playOd3(R"(
        Security.allowDomain("b.localhost");
        addEventListener("parents", trace);
        addEventListener("ping", function(e:Event):void { trace("captured"); }, true);
        addEventListener("ping", function(e:Event):void { trace("bubbled"); });
        function look(loader:Loader):void { trace(stage.isFocusInaccessible(), stage.focus); }
        load("$b/closed.zmv", look); load("$b/open.zmv", look);)"),
              "false\nown\ntrue null\n"
              "true\ncaptured\nown\nbubbled\nfalse [object Sprite]\n");
}

TEST_F(Sites, APolicyFileOpensImagesAndLetsMoviesBeImported) {
    // The second argument makes Part the class of the movie itself, which is what the later check
    // "content is MovieClip" rests on.
    const std::string part =
        od3("dynamic class Part extends MovieClip {}\nvar word = 'told';", "#class . Part\n");
    for (const char* place : {"b/part.zmv", "c/part.zmv"}) serve(place, part);
    // The type and the width of a picture can be read from any of the three sites, its content
    // not. From b it is 2122 when no policy file was asked for, and 2123 when the context asked
    // for one and b had none that allows it. From c, asked in the same way, the Bitmap comes out.
    // Importing into the own security domain fails for b as a whole, with a securityError in place
    // of a loaded movie, while c's movie arrives as if it were the main movie's own.
    EXPECT_EQ(playOd3(R"(
        function image(loader:Loader):void {
            var info:LoaderInfo = loader.contentLoaderInfo;
            ids(function() { return info.contentType; }, function() { return loader.width; }, function() { return loader.content; });
        }
        function word(loader:Loader):void { trace(Object(loader.content).word, loader.content is MovieClip); }
        var checked:LoaderContext = new LoaderContext(true);
        load("image.gif", image); load("$b/image.gif", image); load("$b/image.gif", image, checked);
        load("$c/image.gif", image, checked);
        var imported:LoaderContext = new LoaderContext(false, null, SecurityDomain.currentDomain);
        load("$b/part.zmv", word, imported); load("$c/part.zmv", word, imported);
        load("missing.zmv", word);)"),
              "image/gif 1 [object Bitmap]\nimage/gif 1 2122\nimage/gif 1 2123\nimage/gif 1 [object Bitmap]\n"
              "securityError 2048\ntold true\nioError 2035\n");
}

TEST_F(Sites, PixelsOfAnotherSiteAreDrawnOnlyWithItsLeave) {
    const std::string paint = "graphics.beginFill(0xFF0000); graphics.drawRect(0, 0, 5, 5);";
    serve("b/closed.zmv", od3(paint));
    serve("b/open.zmv", od3(paint + "Security.allowDomain('a.localhost');"));
    // Drawing is tried on the loader and on a sprite around it, and both must give the same
    // answer: a refusal has to hold for a container as well, or wrapping the loader would be
    // enough to copy its pixels. The numbers are those that reading the content gives: 2122
    // without a check of the policy, 2123 after a check that failed, 2121 for a closed movie.
    EXPECT_EQ(playOd3(R"(
        function pixel(source:DisplayObject):String {
            var copy:BitmapData = new BitmapData(1, 1);
            copy.draw(source);
            return copy.getPixel(0, 0).toString(16);
        }
        function draw(loader:Loader):void {
            var holder:Sprite = new Sprite();
            holder.addChild(loader);
            ids(function() { return pixel(loader); }, function() { return pixel(holder); });
        }
        load("image.gif", draw); load("$b/image.gif", draw);
        load("$b/image.gif", draw, new LoaderContext(true)); load("$c/image.gif", draw, new LoaderContext(true));
        load("$b/closed.zmv", draw); load("$b/open.zmv", draw);)"),
              "ff0000 ff0000\n2122 2122\n2123 2123\nff0000 ff0000\n2121 2121\nff0000 ff0000\n");
}

// Through a mask, a colour matrix and a cache each channel of a picture can be read from what it masks.
TEST_F(Sites, PicturesOfAnotherSiteAreNotReadThroughMasks) {
    // The matrix has four rows of five numbers, and the last row, 1,0,0,0,0, makes the alpha of
    // the result equal to the red of the picture. Used as a mask on the white box, with both
    // cached, the picture would write its red into the alpha of the copy. The mask is tried
    // directly, then as the mask of something inside another mask. Last, inner gets a plain box as
    // its mask, and its pixels can be read again: the refusal lasts only as long as the picture
    // takes part.
    EXPECT_EQ(playOd3(R"(
        function box():Sprite {
            var made:Sprite = new Sprite();
            made.graphics.beginFill(0xFFFFFF);
            made.graphics.drawRect(0, 0, 5, 5);
            made.cacheAsBitmap = true;
            return made;
        }
        function pixel(source:DisplayObject):String {
            var copy:BitmapData = new BitmapData(1, 1, true, 0);
            copy.draw(source);
            return copy.getPixel32(0, 0).toString(16);
        }
        function draw(loader:Loader):void {
            loader.filters = [new ColorMatrixFilter([0,0,0,0,0, 0,0,0,0,0, 0,0,0,0,0, 1,0,0,0,0])];
            loader.cacheAsBitmap = true;
            var holder:Sprite = addChild(new Sprite()) as Sprite, inner:Sprite = holder.addChild(box()) as Sprite,
                between:Sprite = addChild(box()) as Sprite;
            inner.mask = loader;
            ids(function() { return pixel(holder); }, function() { return pixel(inner); });
            inner.mask = between;
            between.addChild(box()).mask = loader;
            ids(function() { return pixel(holder); });
            inner.mask = box();
            ids(function() { return pixel(holder); });
        }
        load("image.gif", draw); load("$b/image.gif", draw);)"),
              "ffffffff ffffffff\nffffffff\nffffffff\n2122 2122\n2122\nffffffff\n");
    // The same trick with setMask in the first machine, where draw throws nothing: the refused
    // copy just stays empty. Hence pixel returns whether the pixel differs from 0, and the picture
    // of b gives false,false where the own one gives true,true. The depth is part of the clips'
    // names, so the second picture does not take the place of the first.
    EXPECT_EQ(play(R"(
        function pixel(source) {
            var copy = new zindo.display.BitmapData(1, 1, true, 0);
            copy.draw(source);
            return copy.getPixel32(0, 0) != 0;
        }
        function draw(url) {
            then(function() {
                var depth = _root.getNextHighestDepth(), photo = _root.createEmptyMovieClip("photo" + depth, depth),
                    holder = _root.createEmptyMovieClip("holder" + depth, depth + 1), box = holder.createEmptyMovieClip("box", 1);
                box.beginFill(0xFFFFFF);
                box.lineTo(5, 0); box.lineTo(5, 5); box.lineTo(0, 5); box.endFill();
                var loader = new MovieClipLoader();
                loader.onLoadInit = function() {
                    photo.cacheAsBitmap = box.cacheAsBitmap = true;
                    box.setMask(photo);
                    trace([pixel(holder), pixel(box)]);
                    next();
                };
                loader.loadClip(url, photo);
            });
        }
        draw("image.gif"); draw("$b/image.gif");)"),
              "true,true\nfalse,false\n");
}

// Hit by hit a script could read the texts there: of a closed movie it learns the rectangle around all. The
// guest is a ring; of each, the lines tell of the ring, its middle and a place beside it. As a mask it is
// open in the middle, too.
TEST_F(Sites, ShapesOfAnotherSiteAreRectanglesToScripts) {
    // The second square lies inside the first in the same fill and so cuts a hole: the ring covers
    // 0 to 30 in both directions except for 5 to 25.
    const std::string ring = R"(
        graphics.beginFill(0xFF0000); graphics.drawRect(0, 0, 30, 30); graphics.drawRect(5, 5, 20, 20);)";
    serve("a/own.zmv", od3(ring));
    serve("b/closed.zmv", od3(ring));
    serve("b/open.zmv", od3(ring + "Security.allowDomain('a.localhost');"));
    // The mouse stays where it is and the sprites move, so that it points at x 2, 15 and 40 with y
    // 15 in the ring's own coordinates: on the ring, in the hole, and beside it. The closed guest
    // answers in the hole as it does on the ring, and instead of being listed among the objects or
    // becoming the drop target it is reported as inaccessible. The masked square is 50 wide, so
    // its false at 40 comes from the mask. It is hidden before the objects are counted, or it
    // would be counted too.
    EXPECT_EQ(playOd3(R"(
        function look(loader:Loader):void {
            var holder:Sprite = addChild(new Sprite()) as Sprite, masked:Sprite = addChild(new Sprite()) as Sprite,
                dragged:Sprite = addChild(new Sprite()) as Sprite;
            holder.addChild(loader);
            masked.graphics.beginFill(0);
            masked.graphics.drawRect(0, 0, 50, 50);
            for each (var x:Number in [2, 15, 40]) {
                holder.x = masked.x = stage.mouseX - x;
                holder.y = masked.y = stage.mouseY - 15;
                var at:Point = new Point(stage.mouseX, stage.mouseY);
                var hits:Array = [loader.hitTestPoint(at.x, at.y, true), holder.hitTestPoint(at.x, at.y, true)];
                masked.mask = loader;
                hits.push(masked.hitTestPoint(at.x, at.y, true));
                masked.mask = null;
                masked.visible = false;
                hits.push(areInaccessibleObjectsUnderPoint(at), getObjectsUnderPoint(at).length);
                dragged.startDrag();
                dragged.stopDrag();
                hits.push(dragged.dropTarget != null);
                masked.visible = true;
                trace(hits);
            }
            removeChild(holder);
            removeChild(masked);
        }
        load("own.zmv", look); load("$b/open.zmv", look); load("$b/closed.zmv", look);)"),
              "true,true,true,false,1,true\nfalse,false,true,false,0,false\nfalse,false,false,false,0,false\n"
              "true,true,true,false,1,true\nfalse,false,true,false,0,false\nfalse,false,false,false,0,false\n"
              "true,true,true,true,0,false\ntrue,true,true,true,0,false\nfalse,false,false,false,0,false\n");
    // The same ring for the first machine, drawn line by line: one fill around two squares, the
    // inner one from 5 to 25 being the hole.
    const std::string oldRing = R"(
        function square(from, to) { moveTo(from, from); lineTo(to, from); lineTo(to, to); lineTo(from, to); lineTo(from, from); }
        beginFill(0xFF0000); square(0, 30); square(5, 25); endFill();)";
    serve("a/own.zmv", movie(oldRing));
    serve("b/closed.zmv", movie(oldRing));
    serve("b/open.zmv", movie(oldRing + "System.security.allowDomain('a.localhost');"));
    // The clips are made at the same depths for each guest, so the new ones replace the old ones
    // and no earlier ring is left below the mouse. Adding "," turns the first answer into text,
    // which gives lines such as "true,true /holder/guest". Unlike dropTarget in the second
    // machine, _droptarget still names the clip of a closed guest, but it does so in the hole as
    // well as on the ring.
    EXPECT_EQ(play(R"(
        function look(url) {
            then(function() {
                var holder = _root.createEmptyMovieClip("holder", 1), masked = _root.createEmptyMovieClip("masked", 2),
                    dragged = _root.createEmptyMovieClip("dragged", 3);
                var guest = holder.createEmptyMovieClip("guest", 1), loader = new MovieClipLoader();
                masked.beginFill(0);
                masked.lineTo(50, 0); masked.lineTo(50, 50); masked.lineTo(0, 50); masked.endFill();
                loader.onLoadInit = function() {
                    for (var i = 0, places = [2, 15, 40]; i < 3; i++) {
                        var x = places[i];
                        holder._x = masked._x = _root._xmouse - x;
                        holder._y = masked._y = _root._ymouse - 15;
                        var hits = holder.hitTest(_root._xmouse, _root._ymouse, true);
                        masked.setMask(guest);
                        hits += "," + masked.hitTest(_root._xmouse, _root._ymouse, true);
                        masked.setMask(null);
                        masked._visible = false;
                        dragged.startDrag();
                        dragged.stopDrag();
                        trace(hits + " " + dragged._droptarget);
                        masked._visible = true;
                    }
                    next();
                };
                loader.loadClip(url, guest);
            });
        }
        look("own.zmv"); look("$b/open.zmv"); look("$b/closed.zmv");)"),
              "true,true /holder/guest\nfalse,true \nfalse,false \n"
              "true,true /holder/guest\nfalse,true \nfalse,false \n"
              "true,true /holder/guest\ntrue,true /holder/guest\nfalse,false \n");
}

// The page moves a ring of another site below a mouse that stands still.
TEST_F(Sites, AMouseAtRestDoesNotTellTheShapesOfAnotherSite) {
    // In the ring's coordinates the mouse at 50,50 lies at x = 50 - holder.x and y = 15, as the
    // holder's y is 35. So moving the holder to the right draws the ring's right side, its hole
    // and its left side past the mouse in turn.
    const std::string ring = R"(
        graphics.beginFill(0xFF0000); graphics.drawRect(0, 0, 30, 30); graphics.drawRect(5, 5, 20, 20);)";
    serve("b/closed.zmv", od3(ring));
    serve("b/open.zmv", od3(ring + "Security.allowDomain('a.localhost');"));
    // The holder moves by 4 each frame. At 24 the mouse is at 26, on the ring; at 28 it is at 22,
    // in the hole; at 48 it is at 2, on the ring again; and at 52 it is outside. The closed ring
    // that slides under the mouse from 12 gives no event at all. If the mouse arrives while it
    // lies at 24, there is one rollOver and one rollOut, at 52, where the rectangle ends: the hole
    // does not show.
    const std::tuple<const char*, int, const char*> cases[] = {
        {"open", 12, "rollOver 24\nrollOut 28\nrollOver 48\nrollOut 52\n"},
        {"closed", 12, ""},
        {"closed", 24, "rollOver 24\nrollOut 52\n"}};  // the user has put the mouse on it
    for (const auto& [guest, start, expected] : cases) {
        // The script is put together from the guest's name and its starting place. Until the mouse
        // is at 50, move returns without moving the holder, so the ring waits at its start after
        // playOd3 has returned. The frame that brings it past 60 writes "end" and stops the
        // movement.
        playOd3(R"(
            var holder:Sprite = addChild(new Sprite()) as Sprite;
            function tell(e:Event):void { trace(e.type, holder.x); }
            function move(e:Event):void {
                if (stage.mouseX != 50) return;
                holder.x += 4;
                if (holder.x > 60) { removeEventListener("enterFrame", move); trace("end"); }
            }
            load("$b/)" +
                std::string(guest) +
                R"(.zmv", function(loader:Loader):void {
                holder.x = )" +
                std::to_string(start) + R"(;
                holder.y = 35;
                holder.addChild(loader);
                loader.addEventListener("rollOver", tell);
                loader.addEventListener("rollOut", tell);
                addEventListener("enterFrame", move);
            });)");
        // Drops what was traced while the movie started, so that the comparison holds only what
        // follows the mouse.
        trace.clear();
        // The one mouse input of the round. It sets off the movement, and events after it stem
        // from the ring moving, not from the mouse.
        host::sendMouse(player->window(), {.kind = host::MouseInput::kMove, .x = 50, .y = 50});
        // It captures nothing, since stepUntil takes a plain function and hands it the pointer
        // given beside it; the trace therefore comes in as void* and is cast back.
        const auto hasEnded = [](void* lines) {
            return static_cast<std::string*>(lines)->ends_with("end\n");
        };
        EXPECT_TRUE(host::stepUntil(hasEnded, &trace, 20000));
        EXPECT_EQ(trace, expected + std::string("end\n")) << guest;
    }
}

TEST_F(Sites, DataIsReadFromTheOwnSiteAndWhereAPolicyFileAllowsIt) {
    for (const char* place : {"a/data", "b/data", "c/data"}) serve(place, "a=1");
    // An address on the own site that leads on to b, to see that the place the data really comes
    // from counts, not the one that was asked for.
    redirect("a/away", "$b/data");
    // The status is traced before the data or the error. For b no status line appears, as the
    // refusal is a securityError. The redirect to b ends as an ioError with status 0, whereas the
    // missing file has its 404. The POST goes to the own site and may carry its header.
    EXPECT_EQ(playOd3(R"(
        function ask(request:URLRequest):void {
            steps.push(function():void {
                var loader:URLLoader = new URLLoader(request), status:int;
                loader.addEventListener("httpStatus", function(e:HTTPStatusEvent):void { status = e.status; });
                loader.addEventListener("complete", function(e:Event):void { trace(status, loader.data); next(); });
                loader.addEventListener("ioError", function(e:IOErrorEvent):void { trace(status); failed(e); });
                loader.addEventListener("securityError", failed);
            });
        }
        for each (var url:String in ["$b/data", "$c/data", "away", "missing"]) ask(new URLRequest(url));
        var post:URLRequest = new URLRequest("data");
        post.method = "POST";
        post.data = new URLVariables("q=a+b");
        post.requestHeaders = [new URLRequestHeader("X-Own", "yes")];
        ask(post);)"),
              "securityError 2048\n200 a=1\n0\nioError 2032\n404\nioError 2032\n200 a=1\n");
    // The other requests of this test go to other addresses, so the first one at a/data is the
    // POST. In URLVariables a plus sign stands for a space, which is sent as %20: "q=a+b" arrives
    // as "q=a%20b".
    const std::string sent = requestsFor("a/data").at(0);
    EXPECT_TRUE(sent.starts_with("POST") && has(sent, "X-Own: yes") && sent.ends_with("q=a%20b")) << sent;
}

// A host calls what its guests have handed it, with texts and requests of its own.
TEST_F(Sites, ABuiltInFunctionOfAGuestAsksInTheGuestsName) {
    // The content of each file is its own path, so the traced data tells which server it came
    // from.
    for (const char* place : {"a/data", "b/data"}) serve(place, place);
    // The guest lets a in, so that the main movie can reach its variables, and offers built-in
    // functions as values. The function look tries the opposite direction, from the guest to a
    // variable of the main movie.
    serve("b/guest.zmv", od3(R"(
        Security.allowDomain("a.localhost");
        var list:URLLoader = new URLLoader(), stream:URLStream = new URLStream();
        for each (var type:String in ["complete", "securityError"]) {
            list.addEventListener(type, function(e:Event):void { trace("list", e.type, list.data); });
            stream.addEventListener(type, function(e:Event):void { trace("stream", e.type); });
        }
        var told:Array = [list.load, stream.load, navigateToURL], opens:Function = Security.allowDomain;
        function look():* { return id(function():* { return Object(parent.parent).own; }); })"));
    // The host makes the requests, but load counts as called by the guest: a/data, the host's own
    // file, is refused, since a lets nobody in, and b/data is read. In the same way
    // opens("b.localhost") opens the guest and not the host, as the 2047 from look shows. The
    // pauses of 300 let the answers of one step arrive before the next load uses the same loader.
    EXPECT_EQ(playOd3(R"(
        var own:String = "own";
        load("$b/guest.zmv", function(loader:Loader):void {
            var guest:Object = loader.content;
            guest.told[0](new URLRequest("$a/data"));
            guest.told[1](new URLRequest("$a/data"));
            guest.opens("b.localhost");
            trace(guest.look());
            steps.push(function():void { setTimeout(next, 300); });
            steps.push(function():void { guest.list.load(new URLRequest("$b/data")); setTimeout(next, 300); });
            stage.addEventListener("mouseDown", function(e:Event):void {
                ids(function():void { guest.told[2](new URLRequest("$a/its")); },
                    function():void { navigateToURL(new URLRequest("$a/own")); });
            });
        });)"),
              "2047\nlist securityError undefined\nstream securityError\nlist complete b/data\n");
    // Empties the list of opened pages, so that the comparison below sees only those of the click.
    host::browsed();
    click();
    // Both calls run in the same click, and only the host's own navigateToURL opens its page. Had
    // the guest's function counted as the host's, $a/its would be in the list too.
    EXPECT_EQ(host::browsed(), std::vector{withSites("$a/own")});
}

// "b" permits nothing, "c" to read its data, and "d" to send it a header, too.
TEST_F(Sites, HeadersAndFilesOfScriptsReachOnlyServersThatPermitThem) {
    serve("d/crossdomain.xml", policy(R"(<allow-access-from domain="a.localhost"/>
        <allow-http-request-headers-from domain="a.localhost" headers="X-*"/>)"));
    const std::string heard = playOd3(R"(
        function request(url:String, sendsFile:Boolean):URLRequest {
            var made:URLRequest = new URLRequest(url);
            made.method = "POST";
            made.data = "--x\r\nContent-Disposition: form-data; name=a; filename=f\r\n\r\nfile\r\n--x--";
            if (sendsFile) made.contentType = "multipart/form-data; boundary=x";
            else made.requestHeaders = [new URLRequestHeader("X-Own", "yes")];
            return made;
        }
        function start(name:String, from:IEventDispatcher, load:Function):void {
            for each (var site:String in ["$b/", "$c/", "$d/"]) for each (var file:Boolean in [false, true])
                steps.push(function(site:String, file:Boolean):Function { return function():void {
                    function ended(e:Event):void {
                        from.removeEventListener("securityError", ended);
                        from.removeEventListener("ioError", ended);
                        if (e is SecurityErrorEvent) trace(name, site.substr(7, 1), file, ErrorEvent(e).text.substr(7, 4));
                        next();
                    }
                    from.addEventListener("securityError", ended);
                    from.addEventListener("ioError", ended);
                    load(request(site + name, file));
                }; }(site, file));
        }
        var loader:Loader = new Loader(), data:URLLoader = new URLLoader(), stream:URLStream = new URLStream();
        start("loader", loader.contentLoaderInfo, loader.load);
        start("data", data, data.load);
        start("stream", stream, stream.load);
        var sounds:EventDispatcher = new EventDispatcher();
        start("sound", sounds, function(asked:URLRequest):void {
            var sound:Sound = new Sound();
            sound.addEventListener("securityError", sounds.dispatchEvent);
            sound.addEventListener("ioError", sounds.dispatchEvent);
            sound.loadSound(asked);
        });
        steps.push(function():void {
            for each (var site:String in ["$b/", "$c/", "$d/"]) for each (var file:Boolean in [false, true])
                sendToURL(request(site + "sent", file));
            setTimeout(next, 1000);
        });)");
    // Only security errors are traced. The requests that go out find no file and end in an
    // ioError, which is why "c true" and both lines of d are absent. For b, data and stream report
    // 2048, loader and sound 2170; for c it is the header alone that is refused.
    EXPECT_EQ(heard,
              "loader b false 2170\nloader b true 2170\nloader c false 2170\n"
              "data b false 2048\ndata b true 2048\ndata c false 2170\n"
              "stream b false 2048\nstream b true 2048\nstream c false 2170\n"
              "sound b false 2170\nsound b true 2170\nsound c false 2170\n");
    // sendToURL raises no event for the script to trace, so the servers' count is the evidence for
    // "sent". It also shows for the other ways that a refused request never left: none at b, the
    // file alone at c, header and file at d.
    for (const char* name : {"loader", "data", "stream", "sound", "sent"}) {
        EXPECT_EQ(requestsFor(std::string("b/") + name).size(), 0u) << name;
        EXPECT_EQ(requestsFor(std::string("c/") + name).size(), 1u) << name;
        EXPECT_EQ(requestsFor(std::string("d/") + name).size(), 2u) << name;
    }
}

// As sites take JSON for their own pages'. "b" permits nothing, "c" to read its data.
TEST_F(Sites, WhatNoFormCouldSendReachesOnlyServersThatLetTheMovieIn) {
    // The flag tells whether b, which permits nothing, gets the request too. The refused ones
    // include a JSON type in other letter case, with parameters, as a suffix after "+", and as a
    // parameter of text/plain. The body is the same for each type, so the type alone decides.
    const std::pair<const char*, bool> types[] = {{"application/json", false},
                                                  {"Application/JSON; charset=utf-8", false},
                                                  {"application/vnd.api+json", false},
                                                  {"text/json", false},
                                                  {"text/plain; application/json", false},
                                                  {"application/octet-stream", false},
                                                  {"application/x-www-form-urlencoded", true},
                                                  {"text/plain; charset=utf-8", true},
                                                  {"text/xml", true},
                                                  {"application/soap+xml", true}};
    std::string list;
    // Each type is followed by a bar, so splitting the list leaves an empty text at its end, which
    // the script removes with pop. The places in the script's array then match the indexes used
    // here.
    for (const auto& [type, goesEverywhere] : types) list += std::string(type) + "|";
    playOd3("var types:Array = '" + list + R"('.split("|");
        types.pop();
        for (var i:int = 0; i < types.length; i++) for each (var site:String in ["$a/", "$b/", "$c/"]) {
            var request:URLRequest = new URLRequest(site + "send" + i);
            request.method = "POST";
            request.contentType = types[i];
            request.data = '{"a":1}';
            sendToURL(request);
            steps.push(function(request:URLRequest, site:String, i:int):Function { return function():void {
                request.url = site + "load" + i;
                var loader:Loader = new Loader();
                function ended(e:Event):void { next(); }
                loader.contentLoaderInfo.addEventListener("ioError", ended);
                loader.contentLoaderInfo.addEventListener("securityError", ended);
                loader.load(request);
            }; }(request, site, i));
        })");
    // The index is part of the file name, such as send0 or load9, so each request can be told
    // apart by type, way and site. What the script traces is not looked at.
    for (size_t i = 0; i < std::size(types); ++i) {
        for (const char* const way : {"send", "load"}) {
            const std::string name = way + std::to_string(i);
            EXPECT_EQ(requestsFor("a/" + name).size(), 1u) << name;
            // The flag is compared as a number: true asks for exactly one request and false for
            // none.
            EXPECT_EQ(requestsFor("b/" + name).size(), types[i].second) << name << " " << types[i].first;
            EXPECT_EQ(requestsFor("c/" + name).size(), 1u) << name;
        }
    }
}

TEST_F(Sites, AddressesStartAtTheMovieThatAsksButInTheFirstMachineAtTheMainMovie) {
    // Each line asks for the file with its name.
    const std::string second = R"(
        function quiet(from:IEventDispatcher):* { from.addEventListener("ioError", function(e:Event):void {}); return from; }
        var connection:NetConnection = new NetConnection(); connection.connect(null);
        quiet(new URLLoader()).load(new URLRequest("URLLoader"));
        quiet(new URLStream()).load(new URLRequest("URLStream"));
        var images:Loader = new Loader(); quiet(images.contentLoaderInfo); images.load(new URLRequest("Loader"));
        quiet(new Sound()).loadSound(new URLRequest("Sound"));
        new NetStream(connection).play("NetStream");
        sendToURL(new URLRequest("sendToURL"));
        function visit(e:Event):void { navigateToURL(new URLRequest("navigateToURL")); }
        ids(function() { visit(null); });
        stage.addEventListener("mouseDown", visit);
        )";
    // The same questions to the first machine. The page is opened from onMouseDown because it
    // takes a click.
    const std::string first = R"(
        var connection = new NetConnection(); connection.connect(null);
        new LoadVars().load("LoadVars");
        new XML().load("XML");
        new TextField.StyleSheet().load("StyleSheet");
        createEmptyMovieClip("image", 1).loadMovie("loadMovie");
        new Sound().loadSound("Sound", false);
        new NetStream(connection).play("NetStream");
        onMouseDown = function() { getURL("getURL"); };
        )";
    serve("a/inner/second.zmv", od3(second));
    serve("a/other/first.zmv", movie(first));
    // The movie lies in a/inner while the main movie lies in a, so the folder of a request tells
    // whose address it started from. The pause leaves the requests time to reach the server.
    const std::string heard = playOd3(R"(
        load("inner/second.zmv", function(loader) {}, new LoaderContext(false, new ApplicationDomain()));
        steps.push(function():void { setTimeout(next, 1000); });)");
    EXPECT_TRUE(heard.starts_with("2176\n")) << heard;  // only a click opens a page
    click();
    EXPECT_EQ(host::browsed(), std::vector{withSites("$a/inner/navigateToURL")});
    for (const char* name : {"URLLoader", "URLStream", "Loader", "Sound", "NetStream", "sendToURL"}) {
        EXPECT_EQ(requestsFor(std::string("a/inner/") + name).size(), 1u) << name;
        // Also checks the folder of the main movie, as a request sent from both places would pass
        // the check above.
        EXPECT_TRUE(requestsFor(std::string("a/") + name).empty()) << name;
    }
    // Now the asking movie lies in a/other, and the expectation is turned round: the requests go
    // to the folder of the main movie, and none to that of the child.
    play(R"(
        createEmptyMovieClip("child", 1).loadMovie("other/first.zmv");
        then(function() { setTimeout(next, 1000); });)");
    click();
    EXPECT_EQ(host::browsed(), std::vector{withSites("$a/getURL")});
    for (const char* name : {"LoadVars", "XML", "StyleSheet", "loadMovie", "Sound", "NetStream"}) {
        EXPECT_EQ(requestsFor(std::string("a/") + name).size(), 1u) << name;
        EXPECT_TRUE(requestsFor(std::string("a/other/") + name).empty()) << name;
    }
}

TEST_F(Sites, TheFirstMachineCanBeKeptOut) {
    serve("a/old.zmv", movie("trace('old');"));
    // The loads run one after another. The first old movie is let in, and its callback sets the
    // switch, so the second load of the same file fails with 2111. The picture after it shows that
    // loading as such still works.
    EXPECT_EQ(playOd3(R"(
        load("old.zmv", function(loader) { Security.disableORK1Loading = true; });
        load("old.zmv", trace); load("image.gif", trace);)"),
              "old\nsecurityError 2111\n[object Loader]\n");
}

TEST_F(Sites, AMovieOfTheFirstMachineReplacesItselfInALoader) {
    // The delay lets the loader finish with the old movie, and the second machine get hold of its
    // content, before the movie replaces itself.
    serve("a/old.zmv", movie("setTimeout(function() { _root.loadMovie('other.zmv'); }, 50);"));
    serve("a/other.zmv", movie("trace('other');"));
    // The object that the second machine kept from before the replacement stays in its loader, but
    // its loaderInfo is null from then on.
    EXPECT_EQ(playOd3(R"(
        var shown:DisplayObject;
        load("old.zmv", function(loader) { shown = loader.content; });
        steps.push(function():void { setTimeout(function():void { trace(shown.loaderInfo, shown.parent); next(); }, 1000); });)"),
              "other\nnull [object Loader]\n");
}

TEST_F(Sites, AMovieIsUnloadedWhileItsScriptRuns) {
    // The listener unloads its own movie and then goes on to its last line. By then parent is
    // null, but the movie can still take children and is still their root. The check at the top
    // ends later calls at once, since without a parent there is nothing left to unload.
    serve("a/quits.zmv", od3(R"(
        dynamic class Quits extends MovieClip {}
        addEventListener("enterFrame", function(e:Event):void {
            if (!parent) return;
            Loader(parent).unloadAndStop();
            trace("still here", parent, addChild(new Sprite()).root == root);
        });)",
                             "#class . Quits\n"));
    // Five more frames are counted after the unloading, so that a second line from the guest's
    // listener would be seen.
    EXPECT_EQ(playOd3(R"(
        var frames:int = 0;
        load("quits.zmv", function(loader) {});
        steps.push(function():void { addEventListener("enterFrame", function(e:Event):void { if (++frames == 5) next(); }); });)"),
              "still here null true\n");
}

TEST_F(Sites, AMovieOfTheFirstMachineLoadsOneOfTheSecond) {
    // The guest moves itself in every frame, so it keeps running its own script while the first
    // machine measures and unloads it.
    serve("a/new.zmv", od3(R"(
        ids(function() { return parent; }, function() { return stage.numChildren; },
            function() { return stage.getChildAt(0); }, function() { return loaderInfo.loader; });
        var frames:int = 0;
        addEventListener("enterFrame", function(e:Event):void { x = ++frames; });)",
                           "#box square 10 20 FF0000\n#place square - 1\n"));
    // The movie is loaded once into a clip and once into a level. In the clip it sees no parent;
    // in the level its parent is the stage, which then has 2 children. The first child reads as
    // null in both cases. The height of 20 is that of the placed box, measured by the first
    // machine.
    EXPECT_EQ(play(R"(
        function show(place) {
            then(function() {
                loadMovie("new.zmv", place);
                setTimeout(function() { trace(%GetVariable(place)._height); unloadMovie(place); setTimeout(next, 100); }, 500);
            });
        }
        createEmptyMovieClip("holder", 1);
        show("holder"); show("_level1");)"),
              "null 1 null null\n20\n[object Stage] 2 null null\n20\n");
}

TEST_F(Sites, TagsFindTheCharactersOfTheLoaderByTheirClasses) {
    // The borrower's tags only name Box and Beep and define neither, so both can come only from
    // the movie that loads it. The script traces the child that a tag has placed, and the width.
    serve("a/borrower.zmv",
          od3("dynamic class Borrower extends MovieClip {}\ntrace(getChildAt(0), width);",
              "#class . Borrower\n#tag 70 00 08 01 00 \"Box\" 00\n#tag 89 \"Beep\" 00 04 FF 00\n"));
    // The result is thrown away: the samples counted at the end are to be those of this movie.
    host::heard();
    // The main movie ties its 7 by 7 square to the class Box and its sound to Beep, so "[object
    // Box] 7" shows that the borrower got the picture along with the class.
    EXPECT_EQ(playOd3(R"(
        package { public class Box extends Sprite {} public class Beep extends Sound {} }
        load("borrower.zmv", function(loader) {});)",
                      "#box square 7 7 FF0000\n#clip box\n#place square - 1\n#end\n#class box Box\n"
                      "#tag 14 $sound 3E 04 00 00 00 00 20 00 20 00 20 00 20\n#class sound Beep\n"),
              "[object Box] 7\n");
    // Plays on for a while, so that enough of the sound has been put out to be counted.
    host::step(300);
    EXPECT_GT(std::ranges::count(host::heard(), 0x2000), 100);
}

// Each plays as it does alone, whatever the version of the other and wherever it comes from.
TEST_F(Sites, AGuestKnowsTheClassesOfItsOwnVersion) {
    const std::string later = "ApplicationDomain.currentDomain.hasDefinition('zindo.geom.Vector3D')";
    // Its class declares a variable z of its own on a Sprite. From version 10 on a Sprite already
    // has a z, so the class works only where the guest is shown the classes of version 9.
    const std::string old = R"(
        dynamic class Old extends MovieClip {}
        class Ball extends Sprite { public var z:String = "own"; }
        trace(new Ball().z, )" +
                            later + ");";
    // The counterpart needs what the older version lacks: z on a Sprite, and Vector3D.
    const std::string young = R"(
        dynamic class Young extends MovieClip {}
        var flat:Sprite = new Sprite();
        flat.z = 5;
        trace(flat.z, new Vector3D(1, 2, 3).z, )" +
                              later + ");";
    for (const std::string site : {"a", "b", "c"}) {
        serve(site + "/old.zmv", od3(old, "#class . Old\n", "", 9));
        serve(site + "/young.zmv", od3(young, "#class . Young\n"));
    }
    // The shell is served and opened by its address, not handed to playOd3, and calls next()
    // itself to start the loads it has queued. The files of c come in through an import into the
    // own security domain, so both kinds of guest are also tried there.
    const std::string shell = R"(
        var imported:LoaderContext = new LoaderContext(false, null, SecurityDomain.currentDomain);
        function then(loader:Loader):void {}
        for each (var file:String in ["old.zmv", "young.zmv"]) {
            load(file, then); load("$b/" + file, then); load("$c/" + file, then, imported);
        }
        next();)";
    // The expected text is the same for both versions of the shell: three lines of the old guest
    // from a, b and c, then three of the young one. The version of the movie that loads must not
    // change any of them.
    for (const int version : {9, 10}) {
        serve("a/main.zmv", od3(shell, "", "", version));
        EXPECT_EQ(playUrl("$a/main.zmv"), "own false\nown false\nown false\n5 3 true\n5 3 true\n5 3 true\n")
            << version;
    }
}

}  // namespace
