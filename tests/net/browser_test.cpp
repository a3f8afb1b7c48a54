/*
 * Plays movies from made-up sites and from local files, clicks in them and compares the pages that
 * the host was asked to open. In addresses and scripts $a, $b and $c stand for the sites, and
 * withSites turns them into real addresses. host::browsed() and host::shown() hand over what has
 * gathered since they were last called, so a bare call empties the list before the part that
 * counts. Beside pages, the tests follow the clipboard, full screen and the log, which hang on the
 * same user actions.
 */
#include <sstream>

#include "player/core/permissions.h"
#include "tests/api/integration/od3_movies.h"
#include "text/classic/editing/clipboard_text.h"

namespace {

// A click opens one page.
struct Browser : Od3Movies {
    // Clicks are sent one by one because each pays for a single page; a script that asks for nine
    // pages needs nine clicks.
    void clickTimes(int count) {
        for (; count; --count) click();
    }
};
using Lines = std::vector<std::string>;

// Each with a click of its own.
std::string visits(std::initializer_list<std::string> urls) {
    // The n-th click asks for the n-th address. They are put between single quotes as they are, so
    // they must not contain one.
    std::string script = "var urls = [];";
    for (const std::string& url : urls) script += "urls.push('" + url + "');";
    return script + "onMouseDown = function() { this.getURL(urls.shift(), '_blank'); };\nnext();";
}

TEST_F(Browser, GetsWhatTheSandboxAllows) {
    host::browsed();
    constexpr int kUrls = 9;
    const std::string script =
        visits({"page\xC3\xA4.html", "$b/", "mailto:me@b.test", "file:///etc/hostname", "javascript:x()",
                "view-source:$b/", "no scheme:x", "http://b.test:25/", "help.html?read#text"});
    serve("a/main.zmv", movie(script));
    playUrl("$a/main.zmv");
    clickTimes(kUrls);
    // Of the nine addresses, those with the schemes file, javascript and view-source, the
    // malformed one and the one with port 25 are refused to a movie from the web. Letters outside
    // ASCII arrive percent-encoded.
    EXPECT_EQ(host::browsed(), (Lines{withSites("$a/page%C3%A4.html"), withSites("$b/"), "mailto:me@b.test",
                                      withSites("$a/help.html?read#text")}));

    // A page could send what the movie has read.
    for (const char* page : {"page\xC3\xA4.html", "help.html"}) writeFile(page, "");
    playUrl(writeFile("visits.zmv", movie(script)));
    clickTimes(kUrls);
    const std::string folder = "file://" + host::folder(host::Folder::kTemporary);
    // For a local movie it is the other way round: the web site is refused and the file is opened.
    // help.html loses its query and fragment, which could carry data along.
    EXPECT_EQ(host::browsed(), (Lines{folder + "/page%C3%A4.html", "mailto:me@b.test", "file:///etc/hostname",
                                      folder + "/help.html"}));
    host::shown();
}

TEST_F(Browser, AndTheClipboardAreLeftAloneByMoviesFromTheWebUntilTheUserActs) {
    // Each act tries two pages and the clipboard, once as the movie starts, once when the mouse
    // moves and once on a click.
    const std::string script = R"(
        function act(who) {
            getURL(who, "_blank");
            new LoadVars().send(who, "_self");
            System.setClipboard(who);
        }
        onMouseDown = function() { act("user"); };
        onMouseMove = function() { act("moved"); };
        act("movie");
        setTimeout(next, 100);)";
    setClipboardText("copied");
    host::browsed();
    serve("a/main.zmv", movie(script));
    playUrl("$a/main.zmv");
    EXPECT_EQ(host::browsed(), Lines{withSites("$a/movie")});  // the first page is free
    // Moving the mouse does not count as an action of the user: no page opens and the clipboard
    // stays as it was.
    host::sendMouse(player->window(), {.kind = host::MouseInput::kMove, .x = 5, .y = 5});
    host::step(100);
    EXPECT_EQ(host::browsed(), Lines{});
    EXPECT_EQ(getClipboardText(), "copied");
    click();
    // Both getURL and send ask during this click, and only one of them gets its page.
    EXPECT_EQ(host::browsed().size(), 1u);
    EXPECT_EQ(getClipboardText(), "user");

    // The pages are created because the movie now runs from disk and names them as files. Such a
    // movie may set the clipboard without a click, but it still gets one page at the start and one
    // for a click.
    for (const char* page : {"movie", "user"}) writeFile(page, "");
    playUrl(writeFile("own.zmv", movie(script)));
    EXPECT_EQ(host::browsed().size(), 1u);
    EXPECT_EQ(getClipboardText(), "movie");
    click();
    EXPECT_EQ(host::browsed().size(), 1u);
}

// Intros end so. But no site opens page after page.
TEST_F(Browser, ShowsTheFirstPageOfTheMovieInTheWindowThoughTheUserDoesNothing) {
    const std::string home = writeFile("home.html", "");
    // 6 and 8 are versions of movies for the first machine, 10 stands for the second one, whose
    // scripts are written differently.
    for (const int machine : {6, 8, 10}) {
        SCOPED_TRACE(machine);
        const auto made = [&](const std::string& second, const std::string& third) {
            return machine == 10 ? od3(third + "setTimeout(next, 300);")
                                 : movie(second + "setTimeout(next, 300);", machine);
        };
        // Two pages are asked for without a click, and only the first may open. The second machine
        // reports this in the trace: undefined for the call that went through, error 2176 for the
        // other.
        const std::string intro = made("getURL('home.html'); getURL('other', '_blank');",
                                       "ids(function():void { navigateToURL(new URLRequest('home.html')); },"
                                       "function():void { navigateToURL(new URLRequest('other')); });");
        const std::string answers = machine == 10 ? "undefined 2176\n" : "";
        host::browsed();
        serve("a/intro.zmv", intro);
        EXPECT_EQ(playUrl("$a/intro.zmv"), answers);
        EXPECT_EQ(host::browsed(), Lines{withSites("$a/home.html")});
        EXPECT_EQ(playUrl(writeFile("intro.zmv", intro)), answers);
        EXPECT_EQ(host::browsed(), Lines{"file://" + home});

        // The same intro loaded as a guest into another movie gets no free page, not even its
        // first.
        serve("a/page.zmv", made("createEmptyMovieClip('guest', 1).loadMovie('intro.zmv');",
                                 "load('intro.zmv', function(loader:Loader):void {}); next();"));
        playUrl("$a/page.zmv");
        host::step(300);
        EXPECT_EQ(host::browsed(), Lines{});
    }
    // This movie replaces itself every 50 ms and asks for the page each time. One page in 500 ms
    // shows that loading a new movie does not bring a new free page.
    serve("a/again.zmv",
          movie("getURL('home.html'); setTimeout(function() { loadMovieNum('again.zmv', 0); }, 50);"));
    serve("a/first.zmv", movie("loadMovieNum('again.zmv', 0); next();"));
    playUrl("$a/first.zmv");
    // The condition is never true, so this simply lets the time pass.
    host::stepUntil([](void*) { return false; }, nullptr, 500);
    EXPECT_EQ(host::browsed(), Lines{withSites("$a/home.html")});
}

TEST_F(Browser, OpensOnePageForEachActionOfTheUser) {
    constexpr uint8_t kLetterA = 0x00;
    // Each press and release of button or key calls open, which counts n up and asks for two
    // pages. The number in the address tells which event got its page.
    const std::string movies[] = {
        movie("Key.addListener(this); var n = 0; function open() { getURL('page' + ++n, '_blank'); new "
              "LoadVars().send('form', '_blank'); }\n"
              "onMouseDown = onMouseUp = onKeyDown = onKeyUp = open; next();"),
        od3("var n:int = 0; function open(e:Event):void { ids(function():void { navigateToURL(new "
            "URLRequest('page' + ++n)); navigateToURL(new URLRequest('other')); }); }\n"
            "for each (var type:String in ['mouseDown', 'mouseUp', 'keyDown', 'keyUp']) "
            "stage.addEventListener(type, open); next();")};
    for (const std::string& each : movies) {
        serve("a/main.zmv", each);
        playUrl("$a/main.zmv");
        // Throws away the free first page, if one was opened, so that only the events below count.
        host::browsed();
        click();
        host::sendMouse(player->window(), {.kind = host::MouseInput::kUp, .button = 1});
        host::step(300);
        // The release asked for page2 in vain: press and release are one action.
        EXPECT_EQ(host::browsed(), Lines{withSites("$a/page1")});
        for (const bool repeats : {false, true, true})
            host::sendKey(player->window(), {.key = kLetterA, .text = "a", .down = true, .repeat = repeats});
        host::sendKey(player->window(), {.key = kLetterA, .text = "a", .down = false});
        host::step(300);
        // n was 2 after the mouse, so the first key press asks for page3. The two repeats and the
        // release ask for pages 4 to 6 and get none.
        EXPECT_EQ(host::browsed(), Lines{withSites("$a/page3")});
    }
}

// A way out may be played first, or a server asked. Dialogs for files are for the click itself.
TEST_F(Browser, AndTheRestCountAClickForAMoment) {
    // The click only starts a timer; everything that needs permission is tried when it fires, so
    // wait is the age of the click at that moment.
    const std::string second = R"(
        function act() {
            getURL("page", "_blank");
            getURL("other", "_blank");
            System.setClipboard("later");
            Stage.displayState = "fullScreen";
        }
        onMouseDown = function() { setTimeout(act, wait); };)";
    // ids tries the functions in order and traces an error number or undefined for each, which
    // gives the five answers in the table below. The file dialog comes last and is refused even
    // while the click still counts.
    const std::string third = R"(
        function act():void {
            ids(function():void { navigateToURL(new URLRequest("page")); },
                function():void { navigateToURL(new URLRequest("other")); },
                function():void { Clipboard.generalClipboard.putData("tav:text", "later"); },
                function():void { stage.displayState = "fullScreen"; },
                function():void { new FileReference().browse(); });
        }
        stage.addEventListener("mouseDown", function(e:Event):void { setTimeout(act, wait); });)";
    // A click still counts after 4.5 seconds and no longer after 5.5. One page uses it up for
    // further pages, but not for the clipboard or full screen, which are tried after it.
    const struct {
        int wait;
        bool counts;
        const char* answers;
    } cases[] = {{200, true, "undefined 2176 undefined undefined 2176\n"},
                 {4500, true, "undefined 2176 undefined undefined 2176\n"},
                 {5500, false, "2176 2176 2191 2152 2176\n"}};
    for (const auto& [wait, counts, answers] : cases) {
        const std::string waits = "var wait = " + std::to_string(wait) + ";", ends = " next();";
        for (const bool isThird : {false, true}) {
            // Adding the flag tells the machines apart in a failure: 200 is the first, 201 the
            // second.
            SCOPED_TRACE(wait + isThird);
            const std::string film = isThird ? od3(waits + third + ends) : movie(waits + second + ends);
            serve("a/main.zmv", film);
            playUrl("$a/main.zmv");
            // Without this the free first page could open in place of the one that the click pays
            // for, and the case of 5500 ms would find a page.
            player->permissions.allowFirstPage = false;
            setClipboardText("copied");
            host::browsed();
            trace.clear();
            click();
            host::step(wait);
            EXPECT_EQ(host::browsed(), counts ? Lines{withSites("$a/page")} : Lines{});
            EXPECT_EQ(getClipboardText(), counts ? "later" : "copied");
            EXPECT_EQ(player->isFullScreen(), counts);
            EXPECT_EQ(trace, isThird ? answers : "");

            // A local movie keeps the same time limit for pages. The file has to exist to be
            // opened.
            const std::string page = writeFile("page", "");
            playUrl(writeFile("own.zmv", film));
            player->permissions.allowFirstPage = false;
            click();
            host::step(wait);
            EXPECT_EQ(host::browsed(), counts ? Lines{"file://" + page} : Lines{});
        }
    }

    for (const bool isThird : {false, true}) {  // the user has gone on in another program
        serve("a/main.zmv", isThird ? od3("var wait = 200;" + third + "next();")
                                    : movie("var wait = 200;" + second + "next();"));
        playUrl("$a/main.zmv");
        click();
        // The window loses the focus between the click and the timer. The clipboard and full
        // screen are then refused, since they would disturb the other program, while the page
        // still opens.
        host::sendActive(player->window(), false);
        setClipboardText("copied");
        host::step(500);
        EXPECT_EQ(getClipboardText(), "copied") << isThird;
        EXPECT_FALSE(player->isFullScreen()) << isThird;
        EXPECT_EQ(host::browsed(), Lines{withSites("$a/page")});
        host::sendActive(player->window(), true);
    }

    // The guest sees the mouse event wherever the click falls, but draws nothing that could be
    // clicked. The click is not its own, so it gets neither page nor clipboard nor full screen.
    serve("b/ad.zmv", movie("var wait = 100;" + second));  // hears of clicks that are for its page
    serve("a/main.zmv",
          movie("createEmptyMovieClip('ad', 1).loadMovie('$b/ad.zmv'); setTimeout(next, 400);"));
    playUrl("$a/main.zmv");
    setClipboardText("copied");
    click();
    host::step(500);
    EXPECT_EQ(host::browsed(), Lines{});
    EXPECT_EQ(getClipboardText(), "copied");
    EXPECT_FALSE(player->isFullScreen());
    host::shown();
}

// A page belongs to the click that it was asked for with, though the user clicks elsewhere while a server is
// asked.
TEST_F(Browser, OpensAPageThatHasWaitedWhileTheUserWentOn) {
    // The custom header below makes the player ask site c for this policy before it sends, which
    // is what keeps the order waiting.
    serve("c/crossdomain.xml", policy("<allow-access-from domain='*'/>"
                                      "<allow-http-request-headers-from domain='*' headers='*'/>"));
    // The guest covers x from 50 to 100, and onPress runs only for a press on that shape.
    serve("b/ad.zmv", movie(R"(
        beginFill(255); moveTo(50, 0); lineTo(100, 0); lineTo(100, 100); lineTo(50, 100);
        onPress = function() { getURL("advertised", "_blank"); };)"));
    const std::string loadsAd =
                          "createEmptyMovieClip('ad', 1).loadMovie('$b/ad.zmv'); setTimeout(next, 400);",
                      help = "getURL('help', '_blank');";
    // Both ways let time pass between the click and the page: a timer of 300 ms, and a request
    // whose policy must be fetched first. The posted order opens as a local page with a form,
    // hence only the start of its address is given.
    const struct {
        std::string asks;  // with the click
        const char* page;
    } cases[] = {
        {"setTimeout(function() { getURL('thanks', '_blank'); }, 300);", "$a/thanks"},
        {"var v = new LoadVars(); v.addRequestHeader('X-Order', '1'); v.a = 1; v.send('$c/order', '_blank');",
         "file:"}};
    for (const auto& [asks, page] : cases) {
        for (const bool elsewhere : {true, false}) {
            SCOPED_TRACE(asks + (elsewhere ? " elsewhere" : " here"));
            // The first click on the left half starts the slow request, the second asks for help
            // at once. Clicks beyond x = 50 are left to the guest.
            serve(
                "a/main.zmv",
                movie(
                    "var clicks = 0; onMouseDown = function() { if (_xmouse > 50) return; if (clicks++) { " +
                    help + " } else { " + asks + " } };" + loadsAd));
            playUrl("$a/main.zmv");
            host::browsed();
            // Both clicks are sent without a step between them, so the second comes while the
            // first one's page is still waiting.
            for (const int x : {10, elsewhere ? 80 : 10}) {
                host::sendMouse(player->window(), {.kind = host::MouseInput::kMove, .x = x, .y = 10});
                host::sendMouse(player->window(),
                                {.kind = host::MouseInput::kDown, .x = x, .y = 10, .button = 1});
                host::sendMouse(player->window(),
                                {.kind = host::MouseInput::kUp, .x = x, .y = 10, .button = 1});
            }
            Lines pages;
            // Time advances in small steps until both pages have come; the limit keeps a lost page
            // from hanging the test.
            for (int i = 0; i < 20000 && pages.size() < 2; ++i) {
                host::stepUntil([](void*) { return false; }, nullptr, 1);
                for (const std::string& each : host::browsed()) pages.push_back(each);
            }
            ASSERT_EQ(pages.size(), 2u);
            // The page of the second click comes first because it waits for nothing. The one from
            // the first click must still follow: the later click neither cancels it nor is used up
            // by it.
            EXPECT_EQ(pages[0], withSites(elsewhere ? "$a/advertised" : "$a/help"));
            EXPECT_TRUE(pages[1].starts_with(withSites(page))) << pages[1];
        }
    }
}

// The log tells of what was refused, not of a guest's page that the user has asked for.
TEST_F(Browser, OpensPagesOfGuestsWithoutAWarning) {
    // The shape fills the stage from the corner, so the click lands on the guest and counts as its
    // own.
    serve("b/ad.zmv", movie("onMouseDown = function() { getURL('advertised', '_blank'); }; "
                            "beginFill(255); lineTo(100, 0); lineTo(100, 100); lineTo(0, 100); next();"));
    serve("a/main.zmv", movie("createEmptyMovieClip('ad', 1).loadMovie('$b/ad.zmv');"));
    // With reporting off an empty trace would prove nothing.
    application.globals.config.errorReportingEnable = true;
    EXPECT_EQ(playUrl("$a/main.zmv"), "");
    host::browsed();
    trace.clear();
    click();
    EXPECT_EQ(host::browsed(), Lines{withSites("$a/advertised")});
    EXPECT_EQ(trace, "");
}

// In the links of an unpacked archive the way to a page could spell what a movie has read.
TEST_F(Browser, OpensLocalPagesByTheirRealPath) {
    namespace fs = std::filesystem;
    const std::string page = writeFile("archive/page.html", "");
    const fs::path folder = fs::path(page).parent_path();
    // Each link leads back to the folder it lies in, so any row of 1 and 2 before page.html names
    // the same file, and the row could encode data.
    for (const char* digit : {"1", "2"}) fs::create_directory_symlink(".", folder / digit);
    host::browsed();
    // The first way goes through four links and must open as the plain path, the second names no
    // file and opens nothing, the third is plain already.
    const char* const ways = "'1/2/2/1/page.html', '2/missing.html', 'page.html'";
    const std::string movies[] = {
        movie(
            std::string("var ways = [") + ways +
            "]; onMouseDown = function() { getURL(ways.shift(), '_blank'); }; getURL('page.html', '_blank'); "
            "next();"),
        od3(std::string("var ways:Array = [") + ways +
            "]; stage.addEventListener('mouseDown', function(e:Event):void { "
            "navigateToURL(new URLRequest(ways.shift())); });"
            "ids(function():void { navigateToURL(new URLRequest('page.html')); }); next();")};
    for (const std::string& each : movies) {
        playUrl(writeFile("archive/main.zmv", each));
        host::step(100);
        // This is the free first page, taken before the clicks so that it does not mix with
        // theirs.
        EXPECT_EQ(host::browsed(), Lines{"file://" + page});
        clickTimes(3);
        EXPECT_EQ(host::browsed(), (Lines{"file://" + page, "file://" + page}));
    }
    // remove_all deletes the links themselves and does not follow them, so their leading back does
    // no harm.
    fs::remove_all(folder);
}

TEST_F(Browser, GetsLinksToCallsAndChatsWithAClick) {
    // The order matters: the first kOpen links, up to mms, are the ones that may open, and the
    // rest must be refused.
    const char* const links[] = {
        "tel:+123",       "callto:me",   "skype:me?call",     "aim:goim?a=b",
        "irc://b.test/c", "news:a.b",    "webcal://b.test/c", "rtsp://b.test/c",
        "mms://b.test/c", "data:a,b",    "about:blank",       "view-source:http://b.test/",
        "javascript:x()", "smb://b/c",   "file:///etc/hosts", "telnet://b.test",
        "vbscript:x()",   "x-own:start", "ms-word:a"};
    constexpr size_t kOpen = 9;
    std::string script;
    for (const char* link : links) script += "urls.push('" + std::string(link) + "');";
    for (const bool isThird : {false, true}) {
        // Each script first tries tel:1 without a click. The free first page does not extend to
        // such links, so nothing has opened before the clicking starts.
        serve("a/main.zmv", isThird ? od3("var urls:Array = [];" + script +
                                          "function visit(e:*):void { id(function():void { navigateToURL(new "
                                          "URLRequest(urls.shift())); }); }"
                                          "stage.addEventListener('mouseDown', visit); "
                                          "urls.unshift('tel:1'); visit(null); next();")
                                    : movie("var urls = [];" + script +
                                            "getURL('tel:1'); onMouseDown = function() { "
                                            "getURL(urls.shift(), '_blank'); }; next();"));
        playUrl("$a/main.zmv");
        host::step(100);
        EXPECT_EQ(host::browsed(), Lines{});
        clickTimes(int(std::size(links)));
        EXPECT_EQ(host::browsed(), Lines(links, links + kOpen));
    }
}

TEST_F(Browser, IsMissedByTheUserToo) {
    serve("a/main.zmv", movie(visits({"mailto:me@b.test", "$b/"})));
    playUrl("$a/main.zmv");
    host::shown();
    // With no program to open the address, the user gets a dialog that shows it instead. Once
    // programs are back, the next click opens its page and no dialog appears.
    host::setPrograms(false);
    clickTimes(1);
    host::setPrograms(true);
    const Lines shown = host::shown();
    ASSERT_EQ(shown.size(), 1u);
    EXPECT_TRUE(shown[0].ends_with("\nmailto:me@b.test\n[OK]")) << shown[0];
    clickTimes(1);
    EXPECT_EQ(host::browsed(), Lines{withSites("$b/")});
    EXPECT_EQ(host::shown(), Lines{});
}

TEST_F(Browser, FindsFilesThatOldMoviesNameInTheirOwnLetters) {
    host::browsed();
    writeFile("gr\xC3\xBCn.html", "");
    // A movie of version 5 does not hold its text as UTF-8, yet the file on disk has a UTF-8 name.
    // The player must convert the letters to find it, and the address then has %C3%BC.
    const odc::Bytes old = odc::buildMovie(
                               "#movie 5 10x10 12\n#clip c\n#end\n#place c c 1\n#on mouseDown\n"
                               "getURL('gr\xC3\xBCn.html', '_blank');\n#end\n")
                               .bytes;
    player = application.open(writeFile("old.zmv", {old.begin(), old.end()}).c_str());
    host::step(300);
    click();
    EXPECT_EQ(host::browsed(), Lines{"file://" + host::folder(host::Folder::kTemporary) + "/gr%C3%BCn.html"});
}

// Browsers send each letter of the page as its byte in Windows-1252.
TEST_F(Browser, PostsWhatAMovieSendsFromAPageThatItCannotScript) {
    host::browsed();
    // Only the first send uses GET and puts its variables in the address. For the other six the
    // player writes a local page with a form that does the posting. useCodepage stays on from the
    // fourth send onwards.
    serve("a/main.zmv", movie(R"(
        var v = new LoadVars(), w = new LoadVars(), sends = [
            function() { v.send("get", "_self", "GET"); },
            function() { v.send('post?"><i>', "_blank"); },
            function() { w.send("post", "_blank"); },
            function() { System.useCodepage = true; w.send("post", "_blank"); },
            function() { new XML("<a b='c=d'>e</a>").send("post", "_blank"); },
            function() { new XML("\n<a>&amp;</a>").send("post", "_blank"); },
            function() {
                w.contentType = "text/csv";
                w.toString = function() { return "a=1;b&c"; };
                w.send("post", "_blank");
            }];
        v['a"b'] = "x y&<script>";
        w.name = "J\u00FCrgen";
        onMouseDown = function() { sends.shift()(); };
        next();)"));
    playUrl("$a/main.zmv");
    clickTimes(7);
    const Lines addresses = host::browsed();
    ASSERT_EQ(addresses.size(), 7u);
    EXPECT_EQ(addresses[0], withSites("$a/get?a%22b=x%20y%26%3Cscript%3E"));
    // A plain text form sends name, equals sign and value, so a body is cut at its first equals
    // sign: a=1;b&c becomes the name a and the value 1;b&c. XML without one gets <!-- at the end
    // of the name and --> as the value, which hides the added sign in a comment. The umlaut is two
    // letters, C3 and BC, when sent as UTF-8, and the single FC with the code page.
    const char* const kForms[] = {
        R"( action="$a/post?&quot;&gt;&lt;i&gt;">
<input type="hidden" name="a&quot;b" value="x y&amp;&lt;script&gt;">
</form>)",
        "name=\"name\" value=\"J\u00C3\u00BCrgen\">\n</form>",
        "name=\"name\" value=\"J\u00FCrgen\">\n</form>",
        R"(enctype="text/plain" action="$a/post">
<input type="hidden" name="&lt;a b" value="&quot;c=d&quot;&gt;e&lt;/a&gt;">
</form>)",
        "name=\"\n&lt;a&gt;&amp;amp;&lt;/a&gt;&lt;!--\" value=\"--&gt;\">\n</form>",
        R"(enctype="text/plain" action="$a/post">
<input type="hidden" name="a" value="1;b&amp;c">
</form>)"};
    // Starts at 1 because the GET has no form; kForms is therefore one behind the addresses.
    for (size_t i = 1; i < addresses.size(); ++i) {
        std::ostringstream page;
        page << std::ifstream(addresses[i].substr(std::string("file://").size())).rdbuf();
        EXPECT_NE(page.str().find(withSites(kForms[i - 1])), std::string::npos) << page.str();
    }
}

TEST_F(Browser, IsNotGivenWhatNoPageCanPost) {
    application.globals.config.errorReportingEnable = true;
    // The text 'plain' has no equals sign that could divide a name from a value. The last case
    // uses the comma operator to change the content type while toString runs, so the type is known
    // only after the body has been made.
    for (const char* const data : {"String.fromCharCode(1) + '=&'", "'{\"a\": \"b=c\"}'", "'plain'",
                                   "(this.contentType = 'image/x-portable-bitmap', 'a=b')"}) {
        host::browsed();
        serve("a/main.zmv",
              movie(std::string("onMouseDown = function() { var v = new LoadVars(); v.toString = "
                                "function() { return ") +
                    data + "; }; v.send('post', '_blank'); };\nnext();"));
        playUrl("$a/main.zmv");
        trace.clear();
        click();
        EXPECT_EQ(host::browsed(), Lines{}) << data;
        // A refused post leaves a message in the log as well, which is why error reporting is
        // switched on above.
        EXPECT_NE(trace.find("cannot be loaded in a browser"), trace.npos) << data;
    }
}

}  // namespace
