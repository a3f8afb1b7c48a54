/*
 * Drives the two file classes that movies have, the older with listeners and the newer with events
 * and error numbers, against a test server and a host that answers dialogs with given paths.
 * first(), second() and afterClick() build a script; run() plays it, gives the answers in turn and
 * returns the trace once the line "end" is in it. A script has to trace "end" itself, or run()
 * waits to its limit and adds "no end". Besides this text, the tests check the requests, the files
 * on the disk and the dialogs shown.
 */
#include "tests/net/network_test.h"

namespace {

class Files : public NetworkTest {
  protected:
    // host::shown() is called only to drop the dialogs of earlier movies from its list. The answer
    // is set before the movie opens, as a script may ask at once.
    void open(const std::string& source, const std::vector<std::string>& answer) {
        const odc::Bytes bytes = odc::buildMovie(withSites(source) + "\n").bytes;
        serve("a/main.zmv", {bytes.begin(), bytes.end()});
        trace.clear();
        host::shown();
        answerWith(answer);
        if (player) application.close(*player);
        player = application.open(withSites("$a/main.zmv").c_str());
    }
    // Searches the whole trace, so a line from before counts as well; whoever waits for a new one
    // clears the trace first. The struct is there because stepUntil takes a plain function and one
    // pointer.
    bool hears(const char* line) {
        struct Wait {
            const std::string& trace;
            const char* line;
        } wait{trace, line};
        return host::stepUntil(
            [](void* w) {
                return static_cast<Wait*>(w)->trace.find(static_cast<Wait*>(w)->line) != std::string::npos;
            },
            &wait, 10000);
    }

    void click() {
        host::sendMouse(player->window(), {.kind = host::MouseInput::kMove, .x = 5, .y = 5});
        host::sendMouse(player->window(), {.kind = host::MouseInput::kDown, .x = 5, .y = 5, .button = 1});
    }

    // The user's answers to the dialogs, in turn; an empty one cancels.
    std::string run(const std::string& source, std::vector<std::vector<std::string>> answers) {
        open(source, answers.empty() ? std::vector<std::string>() : answers[0]);
        if (source.ends_with(kWaits) && hears("waits\n")) {
            trace.clear();
            click();
        }
        // "elect" fits both onSelect and select. Each further answer is set when a choice has been
        // heard, and before the click that opens the next dialog.
        for (size_t i = 1; i < answers.size() && hears("elect\n"); ++i) {
            answerWith(answers[i]);
            if (source.ends_with(kWaits) && hears("again\n")) click();
        }
        return hears("end\n") ? trace : trace + "no end";
    }

    static void answerWith(const std::vector<std::string>& paths) {
        host::answer(paths.empty() ? -1 : 0, paths);
    }

    // A line is the event's name, its second argument if it has one, and "?" if the first isn't f:
    // a refused upload gives "onHTTPError 404". Then the function of that name on f runs, which is
    // where the tests put their steps.
    static std::string first(const std::string& script) {
        return R"(#movie 8 100x100 50
            var f = new zindo.net.FileReference(), told = {};
            function tell(name) {
                told[name] = function(who, a) { trace(name + (a == undefined ? '' : ' ' + a) + (who == f ? '' : '?')); if (f[name]) f[name](); };
            }
            var names = ['onSelect', 'onCancel', 'onOpen', 'onComplete', 'onUploadCompleteData', 'onHTTPError', 'onIOError', 'onSecurityError'];
            for (var i = 0; i < names.length; i++) tell(names[i]);
            f.addListener(told);
            stop();
        )" + script;
    }
    // `on` holds a test's steps by event type, and id() turns a thrown error into its number, or
    // gives 0. Error texts begin with the 7 characters "Error #", so substr(7, 4) cuts "2038" out
    // of "Error #2038".
    static std::string second(const std::string& script, int version = 9) {
        return "#movie " + std::to_string(version) + R"( 100x100 50 od3
            var f = new FileReference(), on = {};
            function id(f) { try { f(); } catch (e) { return e.errorID; } return 0; }
            for each (var type in ["select", "cancel", "open", "complete", "uploadCompleteData", "httpStatus", "ioError", "securityError"])
                f.addEventListener(type, function(e) {
                    trace(e.type + (e is DataEvent ? " " + e.data : e is ErrorEvent ? " " + e.text.substr(7, 4) : e is HTTPStatusEvent ? " " + e.status : ""));
                    if (on[e.type]) on[e.type]();
                });
            stop();
        )" + script;
    }
    // Files are read and written from version 10 on, where each dialog needs a click or a key. What another
    // one is for stands in `on.again`.
    static std::string afterClick(const std::string& script) {
        // The script becomes the body of the mouse listener, and kWaits closes it. It has to stay
        // the very end of the source, because run() tells by it that the movie needs a click.
        return second(
            "stage.addEventListener('mouseDown', function(e) { if (on.again) { on.again(); return; }" +
                script + "\n" + kWaits,
            10);
    }
    static constexpr const char* kWaits = "}); trace('waits');";
};

// A file that can't be opened gives an empty string too.
std::string readFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

TEST_F(Files, AnUploadArrivesWhole) {
    std::string content;
    for (int i = 0; i < 700000; ++i) content += char(i * i >> 5);
    const std::string path = writeFile("some \"text\".bin", content);
    serve("a/upload", "thanks");
    // Both classes do the same upload. In the second the numbers follow the calls: 2037 for an
    // upload before a file is chosen, 2097 for a filter that is none, 2041 for another reference's
    // dialog while one is open, and later 2174 for a second upload during the first.
    const std::string replies[] = {
        run(first(R"(
                f.postData = 'a=1&b=&=3&c=x+%26y';
                f.onSelect = function() {
                    trace([f.name, f.size, f.creationDate instanceof Date, f.type]);
                    trace(f.upload('/upload', 'the file'));
                };
                f.onUploadCompleteData = function() { trace('end'); };
                trace([f.upload('/upload'), f.browse([{description: 'x', extension: ''}]),
                       f.browse([{description: 'Things', extension: '*.bin;*.txt'}]), f.browse()]);
               )"),
            {{path}}),
        run(second(R"(
                on.select = function() {
                    trace([f.name, f.size, f.creationDate is Date, f.type]);
                    var request = new URLRequest("/upload");
                    request.data = "a=1&b=&=3&c=x+%26y";
                    f.upload(request, "the file");
                    trace(id(function() { f.upload(request); }));
                };
                on.uploadCompleteData = function() { trace("end"); };
                trace(id(function() { f.upload(new URLRequest("/upload")); }), id(function() { f.browse([5]); }),
                      f.browse([new FileFilter("Things", "*.bin;*.txt")]), id(function() { new FileReference().browse(); }));
               )"),
            {{path}}),
    };
    EXPECT_EQ(replies[0],
              "false,false,false,true\nonSelect\nsome \"text\".bin,700000,true,undefined\ntrue\nonOpen\n"
              "onComplete\nonUploadCompleteData thanks\nend\n");
    EXPECT_EQ(replies[1],
              "2037 2097 true 2041\nselect\nsome \"text\".bin,700000,true,\n2174\nopen\ncomplete\n"
              "uploadCompleteData thanks\nend\n");
    ASSERT_EQ(requestsFor("a/upload").size(), 2u);
    for (const std::string& request : requestsFor("a/upload")) {
        EXPECT_NE(request.find("\r\nAccept-Types: text/*\r\n"), request.npos);
        // 30 is the length of "multipart/form-data; boundary=", and the 40 characters behind it
        // are the boundary. In the body two dashes go before it, which makes the 42 checked below.
        const size_t type = request.find("multipart/form-data; boundary=") + 30,
                     body = request.find("\r\n\r\n") + 4;
        const std::string boundary = "--" + request.substr(type, 40),
                          start = "Content-Disposition: form-data; name=";
        std::string expected;
        // Of the fields a=1&b=&=3&c=x+%26y two arrive: b has no value and 3 has no name, so both
        // are dropped, and c is decoded to "x &y". The quotes in the file's name stay in the
        // Filename part but become %22 in the header.
        for (const std::string& part : {std::string("\"Filename\"\r\n\r\nsome \"text\".bin"),
                                        std::string("\"a\"\r\n\r\n1"), std::string("\"c\"\r\n\r\nx &y"),
                                        "\"the file\"; filename=\"some %22text%22.bin\"\r\nContent-Type: "
                                        "application/octet-stream\r\n\r\n" +
                                            content,
                                        std::string("\"Upload\"\r\n\r\nSubmit Query")}) {
            expected += boundary + "\r\n" + start + part + "\r\n";
        }
        // EXPECT_EQ would print all 700000 bytes on a failure; the beginning is enough to see the
        // headers.
        EXPECT_TRUE(request.substr(body) == expected + boundary + "--") << request.substr(0, 1500);
        EXPECT_TRUE(boundary.starts_with("------------") && boundary.size() == 42);
    }
}

TEST_F(Files, WhatAServerRefuses) {
    const std::string path = writeFile("file", "content"), empty = writeFile("empty", "");
    serve("a/made", "x", "201 Created");
    redirect("a/moved", "$a/made");
    // Cuts off the line "onSelect", 9 characters with its end, and "select", 7, so that what is
    // left begins with the upload itself.
    auto upload = [&](const std::string& url, const std::string& file) {
        const std::string ends =
            "f.onHTTPError = f.onIOError = f.onSecurityError = function() { trace('end'); };";
        std::string one = run(
            first("f.onSelect = function() { f.upload('" + url + "'); };" + ends + "f.browse();"), {{file}});
        std::string two =
            run(second("on.select = function() { f.upload(new URLRequest('" + url +
                       "')); };"
                       "on.ioError = on.securityError = function() { trace('end'); }; f.browse();"),
                {{file}});
        return one.substr(9) + two.substr(7);
    };
    // A 201 is refused like a 404, and a redirect isn't followed but reported as 302. The newer
    // class tells the status first and an ioError after it, so "end" hangs on the latter.
    EXPECT_EQ(upload("/made", path),
              "onOpen\nonHTTPError 201\nend\nopen\nhttpStatus 201\nioError 2038\nend\n");
    EXPECT_EQ(upload("/moved", path),
              "onOpen\nonHTTPError 302\nend\nopen\nhttpStatus 302\nioError 2038\nend\n");
    EXPECT_EQ(upload("/gone", path),
              "onOpen\nonHTTPError 404\nend\nopen\nhttpStatus 404\nioError 2038\nend\n");
    // An empty file fails before any open event, and b is refused before it gets a request.
    EXPECT_EQ(upload("/made", empty), "onIOError\nend\nioError 2038\nend\n");
    EXPECT_EQ(upload("$b/made", path),
              "onSecurityError securitySandboxError\nend\nsecurityError 2049\nend\n");
    EXPECT_TRUE(requestsFor("b/made").empty());
}

TEST_F(Files, ADownloadReplacesAFileOnlyWhenItIsWhole) {
    const std::string path = writeFile("downloads/old", "old"), folder = path.substr(0, path.rfind('/'));
    serve("a/new", "new content");
    serve("a/nothing", "");
    server.set("a.localhost/cut", "HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nhalf of it");
    // Downloads over the same file with each class and puts "old" back in between, so the second
    // run doesn't see what the first has written. Both must leave the same content, which is
    // returned behind the two traces.
    auto download = [&](const std::string& url) {
        const std::string ends = "f.onComplete = f.onIOError = function() { trace('end'); };";
        std::string one =
            run(first(ends +
                      "trace([f.download('/'), f.download('/a%20b'), f.download('x', 'a:b'), f.download('" +
                      url + "')]);"),
                {{path}});
        const std::string result = readFile(path);
        writeFile("downloads/old", "old");
        std::string two = run(
            second("on.complete = on.ioError = function() { trace('end'); }; f.download(new URLRequest('" +
                   url + "'));"),
            {{path}});
        EXPECT_EQ(readFile(path), result);
        writeFile("downloads/old", "old");
        return one + two + result;
    };
    const std::string start = "false,false,false,true\nonSelect\nonOpen\n", again = "select\nopen\n";
    EXPECT_EQ(download("/new"), start + "onComplete\nend\n" + again + "complete\nend\nnew content");
    EXPECT_EQ(download("/cut"), start + "onIOError\nend\n" + again + "ioError 2038\nend\nold");
    EXPECT_EQ(download("/nothing"), start + "onIOError\nend\n" + again + "ioError 2038\nend\nold");
    EXPECT_EQ(download("/gone"), start + "onIOError\nend\n" + again + "ioError 2038\nend\nold");
    // One entry: neither success nor failure leaves a partial file beside the old one.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1);
    EXPECT_EQ(run(first("f.onCancel = function() { trace('end'); }; f.download('/new');"), {{}}),
              "onCancel\nend\n");
}

TEST_F(Files, SeveralAtOnce) {
    const std::vector<std::string> paths = {writeFile("one", "1"), writeFile("two", "22")};
    EXPECT_EQ(run(R"(#movie 8 100x100 50
                  var list = new zindo.net.FileReferenceList();
                  list.addListener({onSelect: function(who) {
                      for (var i = 0; i < who.fileList.length; i++) trace(who.fileList[i].name + who.fileList[i].size);
                      trace('end');
                  }});
                  list.browse(); stop();)",
                  {paths}),
              "one1\ntwo2\nend\n");
    EXPECT_EQ(run(R"(#movie 9 100x100 50 od3
                  var list = new FileReferenceList();
                  list.addEventListener("select", function(e) {
                      for each (var f in list.fileList) trace(f is FileReference, f.name, f.size);
                      trace("end");
                  });
                  list.browse(); stop();)",
                  {paths}),
              "true one 1\ntrue two 2\nend\n");
}

TEST_F(Files, ReadAndWrittenHere) {
    const std::string content((1 << 20) + 1, 'x'), path = writeFile("large", content),
                                                   saved = path + ".saved";
    // One reference loads and then saves. At the first select there is no loadedData yet, so it
    // loads; complete traces the last progress, 1048577 of 1048577, and sets on.again for the next
    // click, which saves the copy. This time select finds loadedData and starts nothing, and
    // on.saved lets complete end the test.
    const std::string script = R"(
        var sizes = [];
        f.addEventListener("progress", function(e) { sizes.push(e.bytesLoaded, e.bytesTotal); });
        on.select = function() { if (!f.loadedData) f.load(); };
        on.complete = function() {
            trace(sizes.slice(-2));
            if (sizes.length == 0 || !f.loadedData || on.saved) { trace("end"); return; }
            trace(f.loadedData.length, f.loadedData.position);
            on.saved = true;
            sizes = [];
            on.again = function() { f.save(f.loadedData, "copy"); };
            trace("again");
        };
        f.browse();
       )";
    EXPECT_EQ(run(afterClick(script), {{path}, {saved}}),
              "select\nopen\ncomplete\n1048577,1048577\n1048577 0\nagain\nselect\nopen\ncomplete\n"
              "1048577,1048577\nend\n");
    EXPECT_TRUE(readFile(saved) == content);
    EXPECT_EQ(run(afterClick("on.complete = function() { trace('end'); }; f.save('', 'x');"), {{saved}}),
              "select\ncomplete\nend\n");
    EXPECT_EQ(readFile(saved), "");

    // Half a file is none.
    EXPECT_EQ(run(afterClick(R"(
                  on.select = function() { if (!on.saves) f.load(); };
                  on.open = function() {
                      if (on.saves) return;
                      on.saves = true;
                      f.cancel();
                      on.again = function() { f.save("x", "y"); };
                      trace("again");
                  };
                  on.complete = function() { trace(f.loadedData); trace("end"); };
                  f.browse();)"),
                  {{path}, {saved}}),
              "select\nopen\nagain\nselect\nopen\ncomplete\nnull\nend\n");
}

// Whoever has packed a game may have laid links beside it, and files of other names.
TEST_F(Files, SavingReplacesExactlyWhatHasTheChosenName) {
    namespace fs = std::filesystem;
    const std::string start = writeFile("home/start", "the user's"),
                      folder = fs::path(start).parent_path() / "game/";
    const std::string scores = writeFile("home/game/Scores.txt", "his best"),
                      own = writeFile("home/game/own", "secret"),
                      shared = writeFile("home/game/shared", "old");
    // "link" leads to the user's file and "lost" to one that doesn't exist. The test saves nothing
    // under the third name; that link just must not lead a write to the user's file.
    for (const char* const link : {"link", "lost", ".zindo-0.part"})
        fs::create_symlink(std::string(link) == "lost" ? start + "2" : start, folder + link);
    fs::permissions(own, fs::perms::owner_read | fs::perms::owner_write);
    fs::permissions(shared, fs::perms::all);
    serve("a/file", "new");
    for (const std::string& script :
         {afterClick("on.complete = function() { trace('end'); }; f.save('new', 'x');"),
          first("f.onComplete = function() { trace('end'); }; f.download('$a/file', 'x');")}) {
        for (const char* const name : {"link", "lost", "new", "scores.txt", "own", "shared"}) {
            EXPECT_TRUE(run(script, {{folder + name}}).ends_with("end\n")) << name;
            EXPECT_EQ(readFile(folder + name), "new") << name;
            // symlink_status looks at the link and not at its target, so this fails if the content
            // went through the link. readFile follows links and would see "new" either way.
            EXPECT_TRUE(fs::is_regular_file(fs::symlink_status(folder + name))) << name;
        }
        EXPECT_EQ(readFile(start), "the user's");
        EXPECT_FALSE(fs::exists(start + "2"));
        EXPECT_EQ(readFile(scores), "his best");
        // A replaced file keeps its private permissions, but one that was open to all loses the
        // owner's right to run it and that of others to write.
        EXPECT_EQ(fs::status(own).permissions(), fs::perms::owner_read | fs::perms::owner_write);
        EXPECT_EQ(fs::status(shared).permissions() & (fs::perms::owner_exec | fs::perms::others_write),
                  fs::perms::none);
        // The names of the three links, Scores.txt, own and shared, and the new files "new" and
        // scores.txt; the two spellings count as two.
        EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 8);  // nothing is left over
    }
}

TEST_F(Files, AFileIsWrittenThoughThePlayerEnds) {
    const std::string saved = writeFile("drawing", "older");
    // 25 doublings turn "x" into 33554432 bytes. "end" is traced at select, so the player is
    // closed about when the writing begins, and the full size shows that it was still finished.
    const std::string lines = run(afterClick("var text = 'x'; while (text.length < 1 << 25) text += text;"
                                             "on.select = function() { trace('end'); }; f.save(text, 'x');"),
                                  {{saved}});
    EXPECT_TRUE(lines.starts_with("select\nend\n")) << lines;  // it may have begun to write
    application.close(*std::exchange(player, nullptr));
    host::step(20);
    EXPECT_EQ(std::filesystem::file_size(saved), 1u << 25);
}

// In each state, from outside and by the script that runs.
TEST_F(Files, TheMovieGoes) {
    server.set("a.localhost/silent", TestServer::kSilence);
    const std::string large = writeFile("large", std::string(1200000, 'x')),
                      start = "f.browse(); trace('asks');";
    // The states in turn: a dialog is open, a file is chosen, the transfer runs. Where the server
    // is asked, its silence keeps the last state from ending by itself.
    const std::string scripts[] = {
        first("f.onSelect = function() { f.upload('/silent'); }; f.onOpen = function() { trace('works'); };" +
              start),
        first("f.onOpen = function() { trace('works'); }; f.download('/silent', 'x'); trace('asks');"),
        second("on.select = function() { f.upload(new URLRequest('/silent')); }; on.open = function() { "
               "trace('works'); };" +
               start),
        afterClick("on.select = function() { f.load(); }; on.open = function() { trace('works'); };" +
                   start)};
    for (const std::string& script : scripts) {
        for (const char* state : {"asks\n", "elect\n", "works\n"}) {
            for (const bool inside : {false, true}) {
                // Set before the movie opens, since "asks" may come as soon as it plays, and
                // cleared afterwards, or it would hold for the next round too.
                if (inside) resetsAt = state;
                open(script, {large});
                if (script.ends_with(kWaits) && hears("waits\n")) click();
                EXPECT_TRUE(hears(state)) << script << trace;
                if (!inside) player->reset();
                host::step(100);
                resetsAt.clear();
            }
        }
    }
    // The download was given this very file to replace, so this also shows that one broken off
    // leaves the old content whole.
    EXPECT_EQ(std::filesystem::file_size(large), 1200000u);
}

TEST_F(Files, ASuggestedNameHidesNothing) {
    // In the second name U+202E turns the writing direction, so "gnp.desktop" is displayed as
    // "potksed.png" and a launcher looks like a picture. The doubled backslashes leave the escapes
    // to the movie's script.
    for (const char* name : {".bashrc", "a\\u202Egnp.desktop", "a\\u0085b", "a/b"}) {
        const std::string given = std::string("'") + name + "'";
        EXPECT_EQ(run(afterClick("trace(id(function() { f.save('x', " + given + "); })); trace('end');"), {}),
                  "2087\nend\n")
            << name;
        EXPECT_EQ(run(first("trace(f.download('/a/main.zmv', " + given + ")); trace('end');"), {}),
                  "false\nend\n")
            << name;
    }
    EXPECT_TRUE(host::shown().empty());
}

// From version 10 on a dialog needs a click or a key.
TEST_F(Files, DialogsOpenOnlyForTheUser) {
    EXPECT_EQ(run(second("trace(id(function() { f.browse(); }), id(function() { f.save('x'); }),"
                         "id(function() { f.download(new URLRequest('/x')); })); trace('end');",
                         10),
                  {}),
              "2176 2176 2176\nend\n");
    EXPECT_TRUE(host::shown().empty());
    // The outer "end" lets run() return once the listener is in place. The inner one comes before
    // "cancel", as browse() doesn't wait for the user's answer.
    run(second(
            "stage.addEventListener('mouseDown', function(e) { f.browse(); trace('end'); }); trace('end');",
            10),
        {});
    trace.clear();
    click();
    host::step(100);
    EXPECT_EQ(trace, "end\ncancel\n");
    const std::vector<std::string> shown = host::shown();
    ASSERT_EQ(shown.size(), 1u);
    EXPECT_EQ(shown[0], "Choose a file for a.localhost");
}

// Else nobody could leave a movie that asks in each frame.
TEST_F(Files, AfterACancelTheNextDialogWaitsForTheUser) {
    constexpr uint8_t kEscape = 0x35, kControl = 0x3B, kAlt = 0x3A, kSpace = 0x31;
    // Printing counts as a dialog too: the third movie prints and browses in each frame and gets
    // only one of them. The last one asks during key and mouse events, as version 10 demands.
    const std::string movies[] = {
        first("onEnterFrame = function() { f.browse(); };"),
        first("onEnterFrame = function() { var job = new PrintJob(); job.start(); };"),
        first("onEnterFrame = function() { print('_root', 'bmovie'); f.browse(); };"),
        second("addEventListener('enterFrame', function(e) { id(function() { f.browse(); }); });"),
        second(
            "addEventListener('enterFrame', function(e) { id(function() { new PrintJob().start(); }); });"),
        second("for each (var type in ['keyDown', 'keyUp', 'mouseDown', 'mouseUp'])"
               "stage.addEventListener(type, function(e) { id(function() { f.browse(); }); });",
               10),
    };
    for (const std::string& movie : movies) {
        SCOPED_TRACE(movie);
        const auto asked = [] {
            host::step(400);
            return host::shown().size();
        };
        const auto press = [this](uint8_t key) {
            for (const bool down : {true, false}) host::sendKey(player->window(), {.key = key, .down = down});
        };
        open(movie + "\ntrace('plays');", {});
        ASSERT_TRUE(hears("plays"));
        // The movie with "mouseUp" in its source asks on input only, so it has shown nothing yet;
        // each of the others gets its first dialog without any input.
        EXPECT_EQ(asked(), movie.find("mouseUp") == movie.npos);
        click();
        EXPECT_EQ(asked(), 1);
        // Escape, Control and Alt don't count as the user's wish, though the last movie hears
        // these keys as well and asks each time. Space does, but for one dialog only.
        for (const uint8_t key : {kEscape, kControl, kAlt}) press(key);
        EXPECT_EQ(asked(), 0);
        press(kSpace);
        EXPECT_EQ(asked(), 1);
        EXPECT_EQ(asked(), 0);
    }
    // Who has chosen something is asked again as soon as the movie wants more.
    const std::string file = writeFile("a.txt", "x");
    EXPECT_EQ(run(first("f.onSelect = function() { f.browse(); }; f.onCancel = function() { trace('end'); }; "
                        "f.browse();"),
                  {{file}, {}}),
              "onSelect\nonCancel\nend\n");
}

// One for what is sent, one for what is saved.
TEST_F(Files, DialogsBeginWhereTheLatestHasEnded) {
    namespace fs = std::filesystem;
    const fs::path photo = writeFile("photos/one.png", "x"), letter = writeFile("letters/one.txt", "x");
    serve("a/text", "text");
    const auto folderFor = [&](const std::string& call, const std::vector<std::string>& answer) {
        const std::string ends = "f.onSelect = f.onCancel = function() { trace('end'); };";
        run(first(ends + call), {answer});
        return fs::path(host::shownFolder());
    };
    const std::string sends = "f.browse();", saves = "f.download('/text');";
    folderFor(sends, {photo});
    folderFor(saves, {letter});
    // Sending begins in photos and saving in letters, whichever came last; the second round shows
    // that the cancelled dialogs of the first changed neither.
    for (int i = 0; i < 2; ++i) {  // also after "Cancel"
        EXPECT_EQ(folderFor(sends, {}), photo.parent_path());
        EXPECT_EQ(folderFor(saves, {}), letter.parent_path());
    }
    // A remembered folder that is gone gives way to the home folder.
    fs::remove_all(photo.parent_path());
    EXPECT_EQ(folderFor(sends, {}), host::folder(host::Folder::kHome));
}

}  // namespace
