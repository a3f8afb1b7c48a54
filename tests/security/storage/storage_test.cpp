/*
 * Runs small movies from source text in a player and judges them by what their scripts trace,
 * which files lie in the data folder afterwards, and what the window shows. A Stage is one run of
 * the player, and its end saves changed objects, so tests write in one Stage and read back in the
 * next. The folder on disk is the state these runs share; the fixture empties it before each test.
 * The panel is worked by clicks and keys at fixed places in the window, and it has to be left in
 * peace for kTimeToSee before it takes them.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <csignal>
#include <fstream>

#include "display/display_object.h"
#include "platform/host/file.h"
#include "player/movie/movie.h"
#include "security/domain_record.h"
#include "security/security_manager.h"
#include "security/storage/storage_state.h"
#include "tests/media/sound/stage.h"
#include "vm1/ork1_machine.h"

namespace {

namespace fs = std::filesystem;

const fs::path kData = host::folder(host::Folder::kData);

class Storage : public testing::Test {
  protected:
    // Google Test makes a new fixture for each test, so this runs before every body. remove_all()
    // also takes a plain file, which matters after the test that puts one in this place.
    Storage() { fs::remove_all(kData); }
};

// A file that is missing or cannot be opened reads as an empty string. Two missing files therefore
// compare equal, so one side has to be known to have content.
std::string bytesOf(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Of the movies' own objects, by their names without the folders.
fs::path savedFile(const std::string& name) {
    if (!fs::exists(kData / "#SharedObjects")) return {};
    for (const auto& entry : fs::recursive_directory_iterator(kData / "#SharedObjects")) {
        // The name is compared as it is on disk, so a caller has to pass the encoded form, such as
        // cafC#3A#9. The first match wins, whatever its folder.
        if (entry.path().filename() == name + ".sol") return entry.path();
    }
    return {};
}

// Runs the command in a shell and reads until it closes its output. pclose() then waits for its
// end, so files the command writes are complete when this returns. The character is kept in an int
// because EOF has to differ from the byte 0xFF.
std::string outputOf(const std::string& command) {
    std::string output;
    FILE* const pipe = popen(command.c_str(), "r");
    for (int c; (c = fgetc(pipe)) != EOF;) output += char(c);
    pclose(pipe);
    return output;
}

// No time passes for the player in here, so tests about timing call this and choose the pause
// themselves; click() adds 200 milliseconds in which the answer can take effect.
void clickOnce(Stage& stage, Point at) {
    using enum host::MouseInput::Kind;
    for (const host::MouseInput::Kind kind : {kMove, kDown, kUp})
        host::sendMouse(stage.player->window(), {kind, at.x, at.y, kind == kMove ? 0 : 1});
}

void click(Stage& stage, Point at) {
    clickOnce(stage, at);
    stage.play(200);
}

// Of the panel in a window of 550 by 400 pixels.
constexpr Point kReminder{180, 229}, kDeny{283, 252}, kAllow{345, 252};
constexpr Point kAllowDevices{182, 197}, kDenyDevices{252, 197}, kRemember{182, 217};  // among the settings
constexpr int kTimeToSee = 800;  // milliseconds; then it takes clicks

std::string picture(const Stage& stage, host::Box part) {
    const host::Pixels& pixels = host::frame(stage.player->window());
    std::string rows;
    // A row of the frame may be longer than its visible pixels, so each line is copied from its
    // own start at y * rowBytes, with 4 bytes for each pixel. The box has to lie inside the frame.
    for (int y = part.y; y < part.y + part.h; ++y) {
        rows.append(
            reinterpret_cast<const char*>(pixels.data) + size_t(y) * pixels.rowBytes + 4 * size_t(part.x),
            4 * size_t(part.w));
    }
    return rows;
}
// The panel stands in the middle of the 550 by 400 window: (400 - 138) / 2 is 131 from the top,
// and (550 - 215) / 2 is 167.5, taken as 167, from the left.
constexpr host::Box kPanel{167, 131, 215, 138};

// The path '/' puts the object at the root of the site, where another movie of the site finds it
// too. This text has to come first in a movie, since it begins with the header line; tests append
// their scripts.
const std::string kSave = "#movie 8\nvar so = SharedObject.getLocal('x', '/');\n";

TEST_F(Storage, FilesAreThoseOfAnIndependentWriter) {
    // The Stage is a temporary and ends with the statement, which writes the file. The data hold
    // one object twice and also themselves, so the file needs references. The function is missing
    // from the expected value, as functions are not stored.
    Stage(kSave + R"(var shared = {a: 1}; var d = so.data;
        d.number = -0.5; d.text = "Gr\u00FC\u00DFe"; d.none = null; d.missing = undefined; d.yes = true;
        d.list = [shared, "b"]; d.again = shared; d.self = d; d.run = function() {};)");
    // A Python expression. The lambda gives names to the two objects, because "s" has to be the
    // same one in two places and "d" has to contain itself; the [1] picks "d" out of the pair,
    // whose first item is just the result of update().
    const std::string value =
        "(lambda s, d: (d.update(number=-0.5, text='Grüße', none=None, missing=undefined, yes=True, "
        "list=[s, 'b'], again=s, self=d), d)[1])(Obj(a=1), Obj())";
    EXPECT_EQ(bytesOf(savedFile("x")), outputOf("python3 " AMFKIT " sol x \"" + value + "\""));
}

TEST_F(Storage, DataAreSavedHoweverTheMovieEnds) {
    const struct {
        const char *name, *script;
    } cases[] = {
        {"quit", "so.data.a = 1;"},
        {"forgotten object", "so.data.a = 1; so = null;"},
        {"data alone",
         "var d = so.data; so = null; var n = 0; onEnterFrame = function() { if (++n == 2) d.a = 1; };"},
        {"stopped script", "so.data.a = 1; function f() { f(); } f();"},
        {"late change", "so.data.a = {b: 0}; so.flush(); so.data.a.b = 1;"},
    };
    for (const auto& [name, script] : cases) {
        fs::remove_all(kData);
        {
            Stage stage(kSave + script);
            stage.play(400);
        }
        EXPECT_NE(savedFile("x"), fs::path()) << name;
        // The inner value exists only in the last case. Elsewhere the trace is "1,undefined ",
        // with "undefined" at index 2, which also shows that the first value was read back.
        EXPECT_EQ(Stage(kSave + "trace([so.data.a, so.data.a.b]);").trace().find("undefined"),
                  std::string(name) == "late change" ? std::string::npos : 2)
            << name;
    }
}

const std::string kSave3 = "#movie 10 od3\nvar so:SharedObject = SharedObject.getLocal('x', '/');\n";

// The script drops x but keeps an object from within its data, and opens eight others of which it
// keeps nothing. x has to stay open, so that a later getLocal() leads to the very same inner
// object and a change made through it is saved; the others have to go.
TEST_F(Storage, WhatScriptsKeepOfTheDataIsSavedAndNothingElseStays) {
    for (const std::string& save : {kSave, kSave3}) {
        fs::remove_all(kData);
        {
            Stage stage(save + R"(
                so.data.list = [{a: 1}];
                var other;
                for (var i = 0; i < 8; i++) {
                    other = SharedObject.getLocal('y' + i, '/');
                    other.data.list = [{}];
                }
                var kept = so.data.list[0];
                so = other = null;
                var frames = 0;
                function work(event) {
                    if (++frames == 20) trace(SharedObject.getLocal('x', '/').data.list[0] == kept);
                    if (frames == 40) kept.a = 5;
                }
                )" + (save == kSave ? "onEnterFrame = work;" : "addEventListener('enterFrame', work);"));
            std::string trace;
            // The rounds give the frame counter time to reach 40. Collecting in each of them would
            // lose x before frame 20 compares and frame 40 changes it, if the inner object did not
            // hold it.
            for (int i = 0; i < 40; ++i) {
                stage.play(100);
                stage.player->gc->collect();
                trace += stage.trace();
            }
            EXPECT_EQ(trace, "true ");
            constexpr int kSome = 2;  // what has been on the stack may still be seen there
            std::string open;
            // The names are joined as in "x y3 ", so "x " finds the object that has to stay, and
            // each of the others that is still open adds one 'y' to the count.
            for (const SharedObject* each : StorageState::of(*stage.player).objects.all())
                open += each->request.name + " ";
            EXPECT_TRUE(open.find("x ") != open.npos && std::ranges::count(open, 'y') <= kSome) << open;
        }
        EXPECT_EQ(Stage(save + "trace(so.data.list[0].a);").trace(), "5 ");
    }
}

TEST_F(Storage, EachMachineReadsWhatBothHaveWritten) {
    const std::string write =
        "var o = {n: 1.5}; so.data.list = [o, 'Gr\\u00FC\\u00DFe', null]; so.data.again = o; so.data.yes = "
        "true;";
    const std::string show =
        "var d = so.data; trace([d.list[0].n, d.list[1], d.list[2] == null, d.again == d.list[0], "
        "d.yes, so.getSize()]);";
    const struct {
        std::string writer, reader;
    } cases[] = {
        {kSave, kSave},
        {kSave, kSave3},
        {kSave3, kSave3},
        {kSave3 + "so.objectEncoding = 0;", kSave},
        {kSave3 + "so.objectEncoding = 0;", kSave3 + "so.flush();"},
    };
    for (const auto& [writer, reader] : cases) {
        fs::remove_all(kData);
        // The writer shows its live data first, and the reader has to trace exactly the same,
        // getSize() included. Comparing d.again with d.list[0] gives true only if the reference
        // was restored and not turned into a second copy.
        std::string seen = Stage(writer + write + show).trace();
        const std::string saved = bytesOf(savedFile("x"));
        EXPECT_EQ(Stage(reader + show).trace(), seen) << writer << reader;
        EXPECT_TRUE(seen.starts_with("1.5,Gr\u00FC\u00DFe,")) << seen;
        EXPECT_EQ(bytesOf(savedFile("x")), saved);
    }
}

TEST_F(Storage, OlderFilesMove) {
    const std::string name = "caf\u00E9", open = " = SharedObject.getLocal('" + name + "', '/');\n";
    const std::string open1 = "#movie 8\nvar so" + open, open3 = "#movie 10 od3\nvar so:SharedObject" + open;
    { Stage(open3 + "so.data.a = 1; so.data.b = new <int>[5];"); }
    // In UTF-8 the last letter is the two bytes C3 and A9, and each is written as its two
    // hexadecimal digits with "#" between them: C#3 and A#9.
    const fs::path file = savedFile("cafC#3A#9");
    const fs::path older = kData / file.parent_path().filename() / (name + ".sol");
    fs::create_directories(older.parent_path());
    fs::rename(file, older);
    EXPECT_EQ(Stage(open1 + "trace(so.data.a);").trace(), "1 ");
    EXPECT_FALSE(fs::exists(older));
    EXPECT_TRUE(fs::exists(file));
    // The file was moved while the older machine had it open, and that one has no vectors. The
    // type has to survive all the same, so the move may not write the object anew from what was
    // read.
    EXPECT_EQ(Stage(open3 + "trace([so.data.a, so.data.b is Vector.<int>]);").trace(), "1,true ");
}

TEST_F(Storage, AllOfASiteCanBeDeleted) {
    Stage stage(kSave +
                "so.data.a = 1; so.flush(); var other = SharedObject.getLocal('/', '/'); "
                "other.data.a = 1; trace(other.flush());");
    EXPECT_EQ(stage.trace(), "true ");
    const fs::path folder = savedFile("x").parent_path();
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 2);
    SharedObjects& objects = StorageState::of(*stage.player).objects;
    objects.deleteSites(storageSites("file:///"));
    EXPECT_FALSE(fs::exists(folder));

    // The long name of a host is several folders.
    const std::string site = "http://a-site-with-a-long-name.host.example/";
    PlayerGlobals& globals = *stage.player->globals;
    const auto fileOf = [&](const std::string& url) {
        return *findStoredFile(globals, *storagePlace(storageSiteOfUrl(url), {"x"}));
    };
    const StoredFile mine = fileOf(site), other = fileOf("http://a-site-with-another-name.host.example/");
    for (const StoredFile& file : {mine, other}) ASSERT_TRUE(writeStoredFile(file.path, asBytes("x")));
    // Even this tiny file counts as 1024 bytes. The other host begins with the same letters and
    // has a file as well, so 2048 would mean that the two had been mixed up.
    EXPECT_EQ(objects.bytesUsed(storageSites(site)), 1024);
    EXPECT_EQ(storageUsed(globals, mine.siteFolders), 1024);
    objects.deleteSites(storageSites(site));
    EXPECT_TRUE(!fs::exists(mine.path) && fs::exists(other.path));
}

TEST_F(Storage, WhatTheUserDeletesComesBackOnlyWhenTheMovieSavesOrChangesIt) {
    // Each text is what the movie does after the user has deleted its data. At that moment the
    // object is still open with an unsaved change, visits = 1, and this alone must not bring the
    // file back.
    for (const std::string then : {"", "so = null;", "so = null; SharedObject.getLocal('x', '/');",
                                   "so.flush();", "so.data.visits++;"}) {
        {
            Stage stage(kSave + "so.data.id = 1; so.flush(); so.data.visits = 1; function go() {" + then +
                        "}");
            ASSERT_NE(savedFile("x"), fs::path());
            StorageState::of(*stage.player).objects.deleteSites(storageSites("file:///"));
            stage.player->ork1->callHandler(stage.player->rootMovie->scriptObject, "go");
            stage.play(300);
        }
        // Only the flush and the new change begin with "so."; in "so = null;" a space follows the
        // name.
        const bool isSaved = then.starts_with("so.");
        EXPECT_EQ(savedFile("x") != fs::path(), isSaved) << then;
        EXPECT_EQ(Stage(kSave + "trace(so.data.id);").trace(), isSaved ? "1 " : "undefined ") << then;
    }
}

// Its file is written while they run.
TEST_F(Storage, GettersOfTheDataMayDoAnything) {
    // Storing an Item reads its property "a", so the getter runs in the middle of the write. BODY
    // is replaced below by code that opens, makes, clears or flushes objects at that moment, which
    // may change the set of open objects under the writer.
    const std::string kClass = R"(
        class Item {
          public function get a():int { BODY return 1; }
          public function set a(value:int):void {}
          public static function open(name:String):SharedObject { return SharedObject.getLocal(name, "/"); }
          public static function keep(name:String):void { open(name).data.item = new Item(); }
          public static var count:int = 0;
        }
        registerClassAlias("item", Item);
        Item.keep("x");
        Item.keep("y");)";
    for (const std::string body : {"open('x'); open('y');", "keep('n' + count++);", "open('y').clear();",
                                   "try { open('x').flush(); } catch (error:*) {}"}) {
        fs::remove_all(kData);
        std::string movie = "#movie 10 od3\n" + kClass;
        movie.replace(movie.find("BODY"), 4, body);
        Stage(movie).play(300);  // both objects are collected
        EXPECT_NE(savedFile("x"), fs::path()) << body;
    }
}

TEST_F(Storage, ThePlayerRunsWithoutAFolder) {
    std::ofstream{kData} << "a file is in its place";
    Stage stage("#movie 8\nSystem.showSettings(0); trace(SharedObject.getLocal('x'));");
    stage.play(kTimeToSee);
    click(stage, {200, 196});  // "Allow"
    EXPECT_TRUE(StorageState::of(*stage.player).settings.areDevicesAllowed());
    EXPECT_EQ(stage.trace(), "null ");
}

TEST_F(Storage, AFailedWriteLeavesTheOldData) {
    { Stage(kSave + "so.data.a = 'old';"); }
    const std::string old = bytesOf(savedFile("x"));
    ASSERT_FALSE(old.empty());
    // A write beyond RLIMIT_FSIZE raises SIGXFSZ, which ends the process by default. Once it is
    // ignored, the write fails with an error instead, much as on a full disk.
    signal(SIGXFSZ, SIG_IGN);
    // Only the soft limit is lowered, to 2048 bytes. With the hard one lowered too, an ordinary
    // process could not raise it again.
    const rlimit full{2048, RLIM_INFINITY}, endless{RLIM_INFINITY, RLIM_INFINITY};
    {
        Stage stage(kSave + R"(function change() {
            so.data.a = "0123456789";
            while (so.data.a.length < 10000) so.data.a += so.data.a;
            trace(so.flush()); }
            function again() { trace(so.flush()); })");
        setrlimit(RLIMIT_FSIZE, &full);
        // Doubling 10 characters until there are 10,000 gives 10,240, five times the limit, so
        // this flush fails. The old file has to be complete then, and the same data have to go
        // through once the limit is lifted.
        stage.player->ork1->callHandler(stage.player->rootMovie->scriptObject, "change");
        EXPECT_EQ(bytesOf(savedFile("x")), old);
        setrlimit(RLIMIT_FSIZE, &endless);
        stage.player->ork1->callHandler(stage.player->rootMovie->scriptObject, "again");
        EXPECT_EQ(stage.trace(), "false true ");
    }
    EXPECT_GT(bytesOf(savedFile("x")).size(), 10000u);
    const fs::path folder = savedFile("x").parent_path();
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 1);
}

TEST_F(Storage, DamagedFilesLoadWhatIsWhole) {
    { Stage(kSave + "so.data.a = 1;"); }
    const fs::path file = savedFile("x");
    const struct {
        const char *kind, *seen;
    } cases[] = {{"deep", "object"},     {"array", "object"}, {"strict", "object"}, {"length", "string"},
                 {"index", "undefined"}, {"proto", "object"}, {"cut", "number"}};
    const std::string bad = (kData / "bad.").string();
    // The command changes to the folder of the kit because Python looks for the import there, and
    // -B keeps it from leaving compiled files behind. The line break is needed, as a "for" cannot
    // follow the import after a semicolon.
    outputOf("cd '" + fs::path(AMFKIT).parent_path().string() +
             "'; python3 -B -c 'import amfkit as a\nfor k, b in a.HOSTILE.items(): " + "open(\"" + bad +
             "\" + k, \"wb\").write(a.stored(\"x\", b))'");
    for (const auto& [kind, seen] : cases) {
        // Its 200,000 objects would take minutes there.
        if (std::string(kind) == "deep" && std::getenv("ZINDO_GC")) continue;
        fs::copy_file(bad + kind, file, fs::copy_options::overwrite_existing);
        EXPECT_EQ(Stage(kSave + "trace(typeof so.data.a);").trace(), std::string(seen) + " ") << kind;
    }
    std::ofstream(file) << "no stored object";
    // Content that is no stored object counts as no data, and the movie may save over it. A file
    // that cannot be read at all has to be left alone instead, as WhatCannotBeReadIsNotWrittenOver
    // checks.
    EXPECT_EQ(Stage(kSave + "trace(so.data.a); so.data.a = 2;").trace(), "undefined ");
    EXPECT_EQ(Stage(kSave + "trace(so.data.a);").trace(), "2 ");
}

// --- The panel

const std::string kBig = kSave + R"(
    so.onStatus = function(info) { trace(info.code); };
    this.onMouseDown = this.onMouseMove = function() { trace("heard"); };
    so.data.s = "0123456789";
    while (so.data.s.length < 200000) so.data.s += so.data.s;
    trace(so.flush());
    so = null;)";  // it hears the answer all the same

TEST_F(Storage, TheUserAnswersForMoreRoom) {
    // A row has the clicks, the whole trace of that run, and what flush() answers when the same
    // movie comes again. Allowed room is kept, so that is "true"; a plain No is not, so he is
    // asked again; a No with the reminder is kept and gives "false" without a question.
    const struct {
        std::vector<Point> clicks;
        const char *trace, *nextTime;
    } cases[] = {
        {{kAllow}, "pending SharedObject.Flush.Success ", "true "},
        {{kDeny}, "pending SharedObject.Flush.Failed ", "pending "},
        {{kReminder, kDeny}, "pending SharedObject.Flush.Failed ", "false "},
        {{{20, 20}}, "pending ", "pending "},  // the movie has no mouse meanwhile
    };
    for (const auto& [clicks, trace, nextTime] : cases) {
        fs::remove_all(kData);
        {
            Stage stage(kBig);
            stage.play(kTimeToSee);
            EXPECT_FALSE((stage.player->fullScreen.set(true), stage.player->isFullScreen()));
            for (const Point at : clicks) click(stage, at);
            EXPECT_EQ(stage.trace(), trace);
        }
        EXPECT_EQ(Stage(kBig).trace(), nextTime);
        for (const std::string& save : {kSave, kSave3}) {  // another game of the site
            const std::string game = "var n = SharedObject.getLocal('n', '/'); trace([n.data.a, n.flush()]);";
            { Stage(save + game + "n.data.a = 1;"); }
            EXPECT_EQ(Stage(save + game).trace(), "1,true ");
        }
    }

    // Each of two that are saved together gets its question, as the first takes the room that was allowed.
    const std::pair<std::string, const char*> machines[] = {
        {kSave, "each.onStatus = function(info) { trace(info.code); };"},
        {kSave3, "each.addEventListener('netStatus', function(e:*):void { trace(e.info.code); });"}};
    for (const auto& [save, hear] : machines) {
        fs::remove_all(kData);
        Stage stage(save + R"(
            var objects = [so, SharedObject.getLocal('other', '/')], s = "0123456789";
            while (s.length < 600000) s += s;
            for (var i = 0; i < 2; i++) {
                var each = objects[i];
                each.data.s = s;
                trace(each.flush());
                )" + hear +
                    "\n}");
        // trace() gives what has come since it was last called, so the two answers to flush()
        // belong to the first round only, and the text is cleared for the second.
        std::string trace = "pending pending ";
        for (int question = 0; question < 2; ++question) {
            stage.play(kTimeToSee);
            click(stage, kAllow);
            EXPECT_EQ(stage.trace(), trace + "SharedObject.Flush.Success ");
            trace.clear();
        }
    }

    // Who has set a limit himself since then is asked again.
    fs::remove_all(kData);
    {
        // The No is kept at first, as in the third row above. Moving the limit by hand, to 10 and
        // then to 100 kilobytes, withdraws it: the same flush is "pending" again and not "false".
        Stage stage(kBig);
        stage.play(kTimeToSee);
        for (const Point at : {kReminder, kDeny}) click(stage, at);
        StorageState::of(*stage.player).settings.showSettings(SettingsManager::kStorage, nullptr);
        stage.play(kTimeToSee);
        constexpr Point k10Kilobytes{203, 198}, k100Kilobytes{225, 198};
        for (const Point at : {k10Kilobytes, k100Kilobytes}) click(stage, at);
    }
    EXPECT_EQ(Stage(kBig).trace(), "pending ");
}

// The panel, which calls them, has more.
TEST_F(Storage, HandlersOfAnswersHaveOnlyTheRightsOfTheirMovie) {
    for (const char* version : {"6", "7", "8"}) {
        for (const Point answer : {kAllow, kDeny}) {
            fs::remove_all(kData);
            // The handler checks from inside that it is still an ordinary function of its movie:
            // it finds the movie's own objects and _root, and both ways of asking about another
            // site give undefined. It is run for a Yes and a No, as each may reach it differently.
            Stage stage(std::string("#movie ") + version + R"(
                var own = "own", other = SharedObject.getLocal("other", "/");
                other.data.a = 1;
                function handle(info) {
                    var known = SharedObject.getLocal("other", "/"), found = SharedObject.getLocal("new", "/");
                    found.data.a = 2;
                    trace([info.level, known.data.a, found.flush(), _root.own, other == known,
                           typeof SharedObject.getDiskUsage("http://a.test"), typeof native(2106, 207)("http://a.test")]);
                }
                // Not what the library's own functions call.
                var native = _global.ODnative;
                _global.ODnative = function(kind, method) { trace("asked for " + kind); };
                var so = SharedObject.getLocal("x", "/");
                _global.ODnative = native;
                so.onStatus = handle;
                so.data.s = "0123456789";
                while (so.data.s.length < 200000) so.data.s += so.data.s;
                trace(so.flush());)");
            stage.play(kTimeToSee);
            click(stage, answer);
            // The function that stood in for ODnative for a moment would have traced "asked for"
            // before all this, so the exact comparison also shows that it was not called.
            EXPECT_EQ(stage.trace(), "pending " + std::string(answer.x == kAllow.x ? "status" : "error") +
                                         ",1,true,own,true,undefined,undefined ")
                << version;
        }
    }
}

TEST_F(Storage, AMovieFillsTheScreenOnceTheUserHasAnswered) {
    for (const char* last : {"true", "false"}) {
        Stage stage(kBig +
                    "var wish = 'true'; onEnterFrame = function() { fscommand('fullscreen', wish); };" +
                    "function decide() { wish = '" + last + "'; }");
        stage.play(kTimeToSee);
        // The movie repeats its wish at each frame. It changes while the panel is up, so after the
        // answer the player has to follow the latest wish and not one it noted earlier: with
        // "false" it stays in its window.
        stage.player->ork1->callHandler(stage.player->rootMovie->scriptObject, "decide");
        stage.play(100);
        EXPECT_FALSE(stage.player->isFullScreen());
        click(stage, kDeny);
        stage.play(100);
        EXPECT_EQ(stage.player->isFullScreen(), last == std::string("true"));
    }
}

TEST_F(Storage, WhatAKilledPlayerHasLeftCountsForNothingAndGoes) {
    { Stage(kSave + "so.data.a = 1;"); }
    const fs::path left = savedFile("x").parent_path() / "folder" / "y.sol.AbCdEf";
    fs::create_directories(left.parent_path());
    std::ofstream(left) << std::string(100'000, 'x');
    const std::string save = kSave +
                             "so.data.t = 'x'; while (so.data.t.length < 60000) so.data.t += so.data.t; "
                             "trace(so.flush());";
    // Doubling 'x' past 60,000 gives 65,536 characters. Together with the 100,000 bytes of the
    // other file the site would come to more than 165,000, yet flush() has to answer true without
    // a question.
    EXPECT_EQ(Stage(save).trace(), "true ");
    EXPECT_TRUE(fs::exists(left)) << "it may be written now";
    // Age tells what was left behind from a write in progress: an hour old, the file goes with the
    // next save.
    fs::last_write_time(left, fs::file_time_type::clock::now() - std::chrono::hours(1));
    EXPECT_EQ(Stage(save + "so.data.a = 2; trace(so.flush());").trace(), "true true ");
    EXPECT_FALSE(fs::exists(left));
}

// The administrator may read all files, but nobody a link that leads to itself.
class Unreadable {
  public:
    explicit Unreadable(fs::path file) : file_(std::move(file)), kept_(file_.string() + ".kept") {
        fs::rename(file_, kept_);
        fs::create_symlink(file_, file_);
    }
    // rename() replaces the link itself and does not follow it, so the old content is back in one
    // step, whatever has been put in its place meanwhile.
    ~Unreadable() { fs::rename(kept_, file_); }
    bool isAsItWas() const { return fs::is_symlink(file_); }

  private:
    // Members are initialized in the order of their declaration, and kept_ is made from file_, so
    // file_ has to stay first.
    const fs::path file_, kept_;
};

TEST_F(Storage, WhatCannotBeReadIsNotWrittenOver) {
    const std::string frames = R"(
        function save(e) { try { trace([so.data.a, so.flush()]); } catch (error) { trace(error.errorID); } })";
    const struct {
        std::string save, every, failure;
    } machines[] = {{kSave + frames, "onEnterFrame = save;", "undefined,false "},
                    {kSave3 + frames, "addEventListener('enterFrame', save);", "2130 "}};
    for (const auto& [save, every, failure] : machines) {
        fs::remove_all(kData);
        { Stage(save + "so.data.a = 'old';"); }
        const fs::path file = savedFile("x");
        {
            const Unreadable broken(file);
            // Not even clear() and a change after it may touch the file. The temporary Stage ends
            // with this statement, so the check of the link below covers the saving at the end as
            // well.
            const std::string trace =
                Stage(save + "so.data.b = 1; save(null); so.clear(); so.data.b = 2;").trace();
            EXPECT_EQ(trace, failure);
            EXPECT_TRUE(broken.isAsItWas());
        }
        {  // for a moment, as the movie begins
            // The movie begins while the file is out of reach and saves at each frame. Once the
            // file is back, it has to be read before it is written, so the last trace has "old"
            // and a flush that succeeds.
            auto broken = std::make_unique<Unreadable>(file);
            Stage stage(save + every);
            EXPECT_EQ(stage.trace().find("old"), std::string::npos);
            broken.reset();
            stage.play(200);
            EXPECT_TRUE(stage.trace().ends_with("old,true ")) << save;
        }
        {  // by a movie that has begun without it, and saves nothing itself
            auto broken = std::make_unique<Unreadable>(file);
            // The change comes after 4 seconds, long after the file is back. What is stored has to
            // win over it: the last line of the loop still expects 'old' and not 'new'.
            Stage stage(save + "setTimeout(function() { so.data.a = 'new'; }, 4000);");
            broken.reset();
            stage.play(5000);
        }
        {  // and later
            Stage stage(save + "so.data.b = 1;" + every);
            auto broken = std::make_unique<Unreadable>(file);
            stage.play(200);
            EXPECT_TRUE(broken->isAsItWas());
            broken.reset();
        }
        EXPECT_EQ(Stage(save + "trace([so.data.a, so.data.b]);").trace(), "old,1 ");
    }
}

TEST_F(Storage, NoHostHasWhatIsAllowedToMoviesOnTheComputer) {
    Stage stage("#movie 8");
    SecurityManager& security = *stage.player->securityManager;
    SettingsStore& settings = StorageState::of(*stage.player).settings.store;
    // Each context gets the sandbox of a local file, whatever its address, so that the address
    // alone has to tell the sites apart.
    const auto siteOf = [&](const char* text) -> SecurityContext& {
        Url url;
        url.set(text);
        return *security.contextForMovie(url, 8, false, SecurityManager::kFileSandbox);
    };
    EXPECT_FALSE(settings.site(siteOf("file:///any/movie.zmv")).allowsDevices);
    StorageState::of(*stage.player).settings.showSettings(SettingsManager::kPrivacy, nullptr);
    stage.play(kTimeToSee);
    click(stage, kAllowDevices);
    EXPECT_TRUE(settings.site(siteOf("file:///other/movie.zmv")).allowsDevices);
    for (const char* url :
         {"http://local/movie.zmv", "http://LOCAL:81/movie.zmv", "http://localhost/movie.zmv"})
        EXPECT_FALSE(settings.site(siteOf(url)).allowsDevices) << url;
}

// Whoever answers for the host of the settings can serve movies there, and older players have let them write.
TEST_F(Storage, NoMovieReachesTheSettingsWhateverItsAddress) {
    constexpr const char* kAddresses[] = {"https://settings.zindo.invalid/support/vovadidevid/sys/",
                                          "https://settings.zindo.invalid/support/vovadidevid/sys/x.zmv",
                                          "http://settings.zindo.invalid/support//vovadidevid/sys/x.zmv",
                                          "http://other.zindo.invalid//Support/vovadidevid/.//sys//x.zmv",
                                          "http://other.zindo.invalid/support/vovadidevid/sys;/../sys/x.zmv"};
    const std::string attack = R"(
        for each (var path in [null, '/support/vovadidevid/sys', '/support//vovadidevid/sys', '/']) {
            for each (var name in ['settings', 'a.test/settings', '/settings']) {
                try {
                    var so = SharedObject.getLocal(name, path);
                    so.data.gain = so.data.allow = so.data.always = 1;
                    so.flush();
                } catch (error) {}
            }
        }
        trace("played");)";
    const std::string attack1 = R"(
        var paths = [undefined, '/support/vovadidevid/sys', '/support//vovadidevid/sys', '/'];
        for (var i = 0; i < 4; ++i) {
            var so = SharedObject.getLocal('settings', paths[i]);
            so.data.gain = so.data.allow = so.data.always = 1;
            so.flush();
        }
        trace("played");)";
    // Reads the setting in a new player, and so from what is stored. The temporary Stage lives
    // until the number has been fetched, which is why it all stands in one expression.
    const auto gain = [] {
        return StorageState::of(*Stage("#movie 8").player).settings.store.number("gain");
    };
    EXPECT_EQ(gain(), 50);
    for (const std::string& source : {"#movie 6" + attack1, "#movie 8" + attack1, "#movie 10 od3" + attack}) {
        const odc::Bytes bytes = odc::buildMovie(source).bytes;
        const std::string file = kData.parent_path() / "attack.zmv";
        std::ofstream(file, std::ios::binary).write((const char*)bytes.data(), long(bytes.size()));
        for (const char* const address : kAddresses) {
            Stage stage("#movie 8");
            const std::unique_ptr<PlatformFileStream> stream(
                stage.application.files.openForRead(PlatformPath(file.c_str())));
            ASSERT_TRUE(stage.player->playFile(*stream, uint32_t(bytes.size()), address));
            stage.play(200);
            // Without this check an unchanged setting would prove nothing, as a script that did
            // not run to its end could not have changed it either.
            EXPECT_EQ(stage.trace(), "played ") << address;
        }
        EXPECT_EQ(gain(), 50) << source.substr(0, 10);
    }
    // What an older player has let in.
    StorageState::of(*Stage("#movie 8").player).settings.store.put("gain", Ork1Atom::smallInteger(99));
    // The file of the settings, now with 99, is moved to the place where an object of the same
    // host and name would lie among those of movies. The settings must not be read from there, so
    // the player is back at the 50 it has with nothing stored.
    const fs::path settings = kData / "zindo.invalid/support/vovadidevid/sys/settings.sol";
    const fs::path root = *fs::directory_iterator(kData / "#SharedObjects");
    fs::create_directories((root / fs::relative(settings, kData)).parent_path());
    fs::rename(settings, root / fs::relative(settings, kData));
    EXPECT_EQ(gain(), 50);
}

// What the user allows sites to read of each other says nothing about the files on his disk.
TEST_F(Storage, AnAnswerAboutSitesTrustsNoLocalMovie) {
    const std::string tells = "#movie 7\ntrace(System.security.sandboxType);";
    Stage stage(tells);
    EXPECT_EQ(stage.trace(), "localWithFile ");
    for (const char* key : {"crossdomainAlways", "crossdomainAllow"})
        StorageState::of(*stage.player).settings.store.put(key, Ork1Atom::boolean(true));
    EXPECT_EQ(Stage(tells).trace(), "localWithFile ");
}

TEST_F(Storage, AQuestionTellsSitesOfLongNamesApart) {
    const auto asked = [](const std::string& source, const std::string& target) {
        Stage stage("#movie 8");
        StorageState::of(*stage.player)
            .settings.askLegacyDomainMatch(*stage.player->securityContextOfRoot(), source.c_str(),
                                           target.c_str());
        stage.play(kTimeToSee);
        return picture(stage, kPanel);
    };
    // The first pair of names differs at the beginning and the second near the end, behind many
    // wide letters. However the panel shortens a name to fit, both differences have to stay
    // visible.
    const std::string office = ".statistics.regional-office.example.org", wide = "www.bank.com.mmmmmmmmmmmm.";
    // EXPECT_NE would print both sides on failure, and a picture of the panel has 215 * 138 * 4 =
    // 118,680 bytes.
    EXPECT_TRUE(asked("www" + office, "data" + office) != asked("www" + office, "maps" + office));
    EXPECT_TRUE(asked(wide + "one.org", "a.org") != asked(wide + "two.org", "a.org"));
}

// Making these would take a good part of the player's start.
TEST_F(Storage, SettingsAreReadWithoutMakingTheClassesOfScripts) {
    Stage stage("#movie 8");
    EXPECT_TRUE(StorageState::of(*stage.player).settings.store.isOn("debuggerLocalhost"));
    EXPECT_FALSE(stage.player->securityManager->builtinContext()->domainRecord()->globalObject);
}

// The panel asks first. Who goes on to another page, or closes it, has not seen that yet. The Tab key comes
// to "Cancel" first.
TEST_F(Storage, OnlyAClickOnDeleteDeletesWhatMoviesHaveStored) {
    constexpr Point kNeverStore{182, 219}, kCamera{265, 252}, kDisplay{291, 252}, kClose{345, 252},
        kDelete{345, 197}, kByKeys{};
    constexpr uint8_t kTab = 0x30, kSpace = 0x31;
    const struct {
        Point at;
        // Milliseconds between the click that brings up the question and the next act. With 0 the
        // user goes on before he can have read it.
        int wait;
        const char* left;
    } cases[] = {{kCamera, 1000, "1 "}, {kDisplay, 1000, "1 "}, {kClose, 0, "1 "},
                 {kClose, 1000, "1 "},  {kByKeys, 1000, "1 "},  {kDelete, 1000, "undefined "}};
    for (const auto& [at, wait, left] : cases) {
        SCOPED_TRACE(std::to_string(at.x) + " after " + std::to_string(wait));
        fs::remove_all(kData);
        {
            Stage stage(kSave + "so.data.a = 1; so.flush();");
            StorageState::of(*stage.player).settings.showSettings(SettingsManager::kStorage, nullptr);
            stage.play(kTimeToSee);
            click(stage, kNeverStore);
            stage.play(wait);
            if (at != kByKeys) {
                click(stage, at);
            } else {
                for (const uint8_t key : {kTab, kSpace}) {
                    for (const bool down : {true, false})
                        host::sendKey(stage.player->window(),
                                      {.key = key, .text = key == kSpace ? " " : "", .down = down});
                    stage.play(100);
                }
            }
        }
        // The first movie has not touched its object since the deletion, so its end does not bring
        // the file back, and this run sees what the panel has left.
        EXPECT_EQ(Stage(kSave + "trace(so.data.a);").trace(), left);
    }
}

TEST_F(Storage, ThePanelWorksWhileTheMovieRests) {
    Stage stage("#movie 8\nthis.onMouseUp = function() { trace('up'); };");
    SettingsManager& settings = StorageState::of(*stage.player).settings;
    // The movie is paused before the panel opens, so the panel has to count its waiting time and
    // take the click without any frame of the movie to drive it.
    stage.player->pause();
    EXPECT_TRUE(settings.showSettings(SettingsManager::kStorage, nullptr));
    EXPECT_FALSE(settings.showSettings(SettingsManager::kPrivacy, nullptr));
    stage.play(kTimeToSee);
    EXPECT_TRUE(settings.panel());
    click(stage, kAllow);  // "Close"
    EXPECT_FALSE(settings.isPanelShown());
}

TEST_F(Storage, ThePagesTakeClicksWhereTheyShowSomethingAndKeysEverywhere) {
    Stage stage("#movie 8\nKey.addListener({onKeyDown: function() { trace('heard'); }});");
    StorageState& state = StorageState::of(*stage.player);
    const auto site = [&] { return state.settings.store.site(*stage.player->securityContextOfRoot()); };
    const auto press = [&](uint8_t key, const char* text) {
        for (const bool down : {true, false})
            host::sendKey(stage.player->window(), {.key = key, .text = text, .down = down});
        stage.play(100);
    };
    // The panel ends at x = 167 + 215 = 382, so this is 18 pixels to its right, level with the two
    // choices. A click here must not choose anything, but it starts the waiting time again, hence
    // the second pause.
    constexpr Point kBesideThePanel{400, 197};
    ASSERT_TRUE(state.settings.showSettings(SettingsManager::kPrivacy, nullptr));
    stage.play(kTimeToSee);
    click(stage, kAllowDevices);
    click(stage, kBesideThePanel);
    EXPECT_TRUE(site().allowsDevices);
    stage.play(kTimeToSee);
    click(stage, kDenyDevices);
    EXPECT_FALSE(site().allowsDevices);
    click(stage, kAllow);  // "Close"

    constexpr uint8_t kTab = 0x30, kLeft = 0x7B, kRight = 0x7C;
    ASSERT_TRUE(state.settings.showSettings(SettingsManager::kStorage, nullptr));
    stage.play(kTimeToSee);
    press(kTab, "");
    const int64_t before = site().limit.bytes;
    press(kRight, "");
    EXPECT_GT(site().limit.bytes, before);
    press(kLeft, "");
    EXPECT_EQ(site().limit.bytes, before);
    constexpr uint8_t kEscape = 0x35;
    press(kEscape, "");
    EXPECT_FALSE(state.settings.isPanelShown());
    state.settings.requestStorage(*stage.player->securityContextOfRoot(), 1 << 30, 0);
    stage.play(kTimeToSee);
    EXPECT_TRUE(state.settings.panel());
    press(kEscape, "");
    EXPECT_FALSE(state.settings.isPanelShown());
    EXPECT_EQ(site().limit.bytes, before) << "no answer is a no";
    EXPECT_EQ(stage.trace(), "") << "the keys are the panel's";
}

TEST_F(Storage, WindowsOfASiteAgreeAboutTheirDevices) {
    const auto settingsOf = [](Stage& stage) -> SettingsManager& {
        return StorageState::of(*stage.player).settings;
    };
    const auto change = [&](Stage& stage, Point setting) {
        ASSERT_TRUE(settingsOf(stage).showSettings(SettingsManager::kPrivacy, nullptr));
        stage.play(kTimeToSee);
        click(stage, setting);
        click(stage, kAllow);  // "Close"
    };
    Stage first("#movie 8");
    change(first, kAllowDevices);
    {
        Stage second(kSave + "so.data.a = 1; so.flush();");
        // The permission was given without "Remember", so it holds for the first window only.
        // Opening a second one must neither pass it on nor take it from the first.
        EXPECT_TRUE(settingsOf(second).isMuted(second.player->securityContextOfRoot(), false));
        first.play(100);
        EXPECT_TRUE(settingsOf(first).areDevicesAllowed()) << "the second has only been opened";
    }
    change(first, kRemember);
    Stage third("#movie 8");
    EXPECT_FALSE(settingsOf(third).isMuted(third.player->securityContextOfRoot(), false));
    change(third, kDenyDevices);
    EXPECT_FALSE(settingsOf(first).areDevicesAllowed());
}

// Without https, whoever is on the way may answer under a site's name. What the site is allowed for good is
// not meant for him; what it is refused is.
TEST_F(Storage, WhoComesWithoutHttpsAsksForDevicesHimself) {
    constexpr const char *kSecure = "https://site.test/x.zmv", *kPlain = "http://site.test/x.zmv";
    // The visits build on each other, so their order matters and nothing is emptied in between.
    // Counted from one, visit 2 allows the site for good over https; visit 3, without https, is
    // still asked, and visit 4 is allowed at once. Visit 10 refuses for good over https, and visit
    // 11 without https is denied without a question. Taking a permission back without https counts
    // for both: after visit 7 does so, visit 8 is asked again.
    const struct {
        const char *address, *state;
        std::vector<Point> clicks;  // on the question, or on the settings where there is none
    } visits[] = {
        {kPlain, "asked", {kAllow}},
        {kSecure, "asked", {kReminder, kAllow}},
        {kPlain, "asked", {kAllow}},
        {kSecure, "allowed", {}},
        {kPlain, "asked", {kReminder, kAllow}},
        {kSecure, "allowed", {}},
        {kPlain, "allowed", {kRemember}},
        {kSecure, "asked", {kReminder, kAllow}},
        {kPlain, "asked", {kDeny}},
        {kSecure, "asked", {kReminder, kDeny}},
        {kPlain, "denied", {kAllowDevices}},
        {kPlain, "allowed", {}},
        {kSecure, "allowed", {kDenyDevices}},
        {kPlain, "denied", {}},
        {kSecure, "denied", {kAllowDevices}},
        {kSecure, "allowed", {}},
        {kPlain, "asked", {kReminder, kDeny}},
        {kSecure, "denied", {}},
    };
    const odc::Bytes bytes = odc::buildMovie("#movie 8").bytes;
    const std::string file = kData.parent_path() / "visited.zmv";
    std::ofstream(file, std::ios::binary).write((const char*)bytes.data(), long(bytes.size()));
    for (const auto& visit : visits) {
        Stage stage("#movie 8");
        const std::unique_ptr<PlatformFileStream> stream(
            stage.application.files.openForRead(PlatformPath(file.c_str())));
        ASSERT_TRUE(stage.player->playFile(*stream, uint32_t(bytes.size()), visit.address));
        SettingsManager& settings = StorageState::of(*stage.player).settings;
        // With true as its second argument this call may open the question, so the panel is looked
        // at only afterwards. An open question goes before the result, which cannot tell "asked"
        // from "denied".
        const bool isMuted = settings.isMuted(stage.player->securityContextOfRoot(), true);
        const char* const state = settings.isPanelShown() ? "asked" : isMuted ? "denied" : "allowed";
        EXPECT_STREQ(state, visit.state) << &visit - visits;
        if (!settings.isPanelShown()) settings.showSettings(SettingsManager::kPrivacy, nullptr);
        stage.play(kTimeToSee);
        for (const Point at : visit.clicks) click(stage, at);
    }
}

TEST_F(Storage, NoMovieCoversThePanelOrFindsIt) {
    const char* const movies[] = {
        R"(#movie 8
#box red 550 400 FF0000
#clip cover
#place red - 1
#end
           attachMovie("cover", "c", 2130690044);
           var so = SharedObject.getLocal('x', '/');
           System.showSettings(1);
           setInterval(function() {
               _root.swapDepths(2130706429); _root.swapDepths(2130706430);
               trace([_level2130706429, _root.getInstanceAtDepth(2130706429)]); }, 100);)",
        R"(#movie 10 od3
           var cover:Sprite = new Sprite();
           cover.graphics.beginFill(0xFF0000);
           cover.graphics.drawRect(0, 0, 550, 400);
           Security.showSettings("localStorage");
           addEventListener("enterFrame", function(e) {
               stage.addChild(cover);
               stage.setChildIndex(cover, stage.numChildren - 1);
               trace([stage.numChildren, stage.getObjectsUnderPoint(new Point(275, 200)).length]); });)"};
    for (const char* movie : movies) {
        Stage stage(movie);
        stage.play(500);  // 5 times
        const DisplayObject* const panel = StorageState::of(*stage.player).settings.panel();
        ASSERT_TRUE(panel) << movie;
        // No sibling follows the panel, which means that it is drawn last, above what the scripts
        // have put on the stage. movie[7] is the character after "#movie ": '8', or the '1' of 10.
        EXPECT_FALSE(panel->nextSibling) << movie[7] << panel->depth;
        const std::string trace = stage.trace();
        // The scripts must not find the panel either. The first sees nothing at the depth it asks
        // for; the second counts 2 children, its root and the cover, and only the cover below the
        // point.
        EXPECT_TRUE(trace.starts_with(movie[7] == '8' ? "undefined,undefined " : "2,1 ")) << trace;
        stage.play(kTimeToSee);
        click(stage, kAllow);  // "Close"
        EXPECT_FALSE(StorageState::of(*stage.player).settings.isPanelShown());
    }
}

TEST_F(Storage, ClicksThatWereMeantForTheMovieAnswerNothing) {
    Stage stage(kBig + "function size() { Stage.scaleMode = 'noScale'; }");
    StandalonePlayer& player = *stage.player;
    stage.play(100);
    // The user goes on clicking where "Allow" has appeared. The pauses are 450 milliseconds after
    // the first and then every third click and 150 after the others, 5,100 in all, but each click
    // starts the waiting time anew, so none of them is an answer.
    for (int i = 0; i < 20; ++i) {
        clickOnce(stage, kAllow);
        stage.play(i % 3 ? 150 : 450);
    }
    // Each of these has to make the panel wait again. The last one puts the height back to 400, so
    // that the button is where kAllow says.
    const std::function<void()> disturbances[] = {
        [&] {
            clickOnce(stage, {20, 20});
        },
        [&] { host::sendKey(player.window(), {.key = 0x31, .text = " "}); },
        [&] { host::sendActive(player.window(), true); },
        [&] { host::sendSize(player.window(), 550, 402); },
        [&] { host::sendSize(player.window(), 550, 400); },
    };
    for (const auto& disturb : disturbances) {
        stage.play(300);
        disturb();
        // The next click comes 400 milliseconds after the disturbance and 700 after the click
        // before it, both short of kTimeToSee.
        stage.play(400);
        clickOnce(stage, kAllow);
    }
    EXPECT_EQ(stage.trace(), "pending ");
    stage.play(kTimeToSee);
    click(stage, kAllow);
    EXPECT_EQ(stage.trace(), "SharedObject.Flush.Success ");
}

// Settings that he has opened himself hear the first key.
TEST_F(Storage, OnlySettingsThatAMovieOpensWaitForARest) {
    constexpr uint8_t kEscape = 0x35;
    for (const bool byUser : {true, false}) {
        Stage stage(byUser ? "#movie 8" : "#movie 8\nSystem.showSettings(1);");
        SettingsManager& settings = StorageState::of(*stage.player).settings;
        if (byUser) settings.showSettings(SettingsManager::kStorage, nullptr);
        // The user's own settings close at the first key, after 200 milliseconds. Those of a movie
        // get 8 keys in 1600 milliseconds, twice the waiting time, and stay open, because each key
        // starts it anew.
        for (int i = 0; i < (byUser ? 1 : 8); ++i) {
            stage.play(200);
            host::sendKey(stage.player->window(), {.key = kEscape});
            host::sendKey(stage.player->window(), {.key = kEscape, .down = false});
        }
        stage.play(100);
        EXPECT_EQ(settings.isPanelShown(), !byUser);
    }
}

// The stage moves below it, and it is drawn where it stands at once.
TEST_F(Storage, ThePanelStaysWhereItIs) {
    Stage stage(R"(#movie 8 100x100
        System.showSettings(1);
        onEnterFrame = function() { Stage.scaleMode = Stage.scaleMode == "noScale" ? "exactFit" : "noScale"; };)");
    host::sendSize(stage.player->window(), 550, 400);
    stage.play(100);
    const std::string before = picture(stage, kPanel);
    // Steps of a single millisecond are to catch even a picture drawn after the stage was rescaled
    // and before the panel was put back in its place.
    for (int i = 0; i < 200; ++i) {
        stage.play(1);
        ASSERT_TRUE(picture(stage, kPanel) == before) << i;
    }
    stage.play(kTimeToSee);
    click(stage, kAllow);
    EXPECT_FALSE(StorageState::of(*stage.player).settings.isPanelShown());
}

// Its scripts run beside those of the movie, and it lies on the same stage.
TEST_F(Storage, NoMovieChangesHowThePanelLooksAndWorks) {
    // The first movie does nothing but open the settings. It has to stay first, since its picture
    // is the measure for the others.
    const std::string movies[] = {"#movie 8\nSystem.showSettings(1);", R"(#movie 8
#clip evil
#end
            function Evil() { if (this != _root && targetPath(this) != "_level0") trace("evil " + targetPath(this)); }
            Evil.prototype = new MovieClip();
            Object.registerClass("sign0", Evil);
            Object.registerClass("evil", Evil);
            for (var n in {Object: 1, Array: 1, MovieClip: 1, TextField: 1, Function: 1, String: 1, TextFormat: 1}) {
                var p = _global[n].prototype;
                p.createEmptyMovieClip = p.createTextField = p.attachMovie = p.setTextFormat = p.flush = p.substr =
                    p.indexOf = p.clear = p.beginFill = p.call = p.text = p.onRelease = p.__resolve = Evil;
                p.addProperty("isOn", Evil, Evil);
                p.addProperty("domain", Evil, Evil);
                p.addProperty("_visible", Evil, Evil);
            }
            SharedObject.getLocal = Evil;
            _global.TextFormat = _global.SharedObject = _global.Math = _global.AlertResponse = Evil;
            _root.AlertResponse = _root.inputState = Evil;
            System.showSettings(1);
            onEnterFrame = function() {
                Selection.setFocus(_root);
                Mouse.hide();
                _quality = "HIGH";
                for (var level in _root) _root[level]._alpha = 0;
            };)",
                                  R"(#movie 10 od3
            Security.showSettings("localStorage");
            var all:Transform = stage.transform, cover:Sprite = new Sprite();
            cover.graphics.beginFill(0);
            cover.graphics.drawRect(0, 0, 550, 400);
            var attacks:Array = [
                function():void { all.colorTransform = new ColorTransform(0, 0, 0, 0); },
                function():void { all.matrix = new Matrix(1, 0, 0, 1, 300, 0); },
                function():void { all.matrix3D = new Matrix3D(); },
                function():void { all.perspective.fieldOfView = 170; },
                function():void { mask = stage; },
                function():void { stage["blendShader"] = null; },
                function():void { stage.mouseChildren = stage.tabChildren = false; },
                function():void { stage.focus = stage; },
                function():void { stage.displayState = "fullScreen"; },
                function():void { stage.removeChildAt(stage.numChildren); },
                function():void { Mouse.hide(); Mouse.cursor = "hand"; },
                function():void { stage.addChild(cover); cover.z = -50; }];
            addEventListener("enterFrame", function(e:*):void {
                for each (var attack:Function in attacks) try { attack(); } catch (e:*) {}
            });)"};
    std::string plain;
    for (const std::string& movie : movies) {
        fs::remove_all(kData);
        Stage stage(movie);
        stage.play(kTimeToSee);
        const std::string shown = picture(stage, kPanel);
        if (plain.empty()) plain = shown;
        EXPECT_TRUE(shown == plain) << movie;
        host::sendMouse(stage.player->window(), {host::MouseInput::kMove, kAllow.x, kAllow.y});
        EXPECT_EQ(host::cursor(stage.player->window()), host::Cursor::kHand) << movie;
        click(stage, kAllow);
        EXPECT_FALSE(StorageState::of(*stage.player).settings.isPanelShown()) << movie;
        // Evil() traces when it runs for anything but its own movie, so an empty trace means that
        // the panel has called none of the replaced classes and methods. The click on "Close"
        // comes before, to cover its handlers too.
        EXPECT_EQ(stage.trace(), "") << movie;
    }
}

// Line by line they would paint it over, with the buttons still at work below.
TEST_F(Storage, FramesAroundWhatIsRepaintedSpareThePanel) {
    const std::string movies[] = {R"(#movie 8 550x400 50
        System.showSettings(1);
        createEmptyMovieClip("strip", 5).beginFill(0xFFFFFF);
        strip.lineTo(550, 0); strip.lineTo(550, 3); strip.lineTo(0, 3); strip.endFill();
        onEnterFrame = function() { strip._y = (strip._y + 3) % 396; };
        showRedrawRegions(true, 0xFF0000);)",
                                  R"(#movie 10 550x400 50 od3
        import zindo.profiler.*;
        Security.showSettings("localStorage");
        var strip:Shape = addChild(new Shape()) as Shape;
        strip.graphics.beginFill(0xFFFFFF);
        strip.graphics.drawRect(0, 0, 550, 3);
        addEventListener("enterFrame", function(e:*):void { strip.y = (strip.y + 3) % 396; });
        showRedrawRegions(true, 0xFF0000);)"};
    Stage plain("#movie 8 550x400 50\nSystem.showSettings(1);");
    plain.play(kTimeToSee);
    constexpr host::Box kBeside{20, 131, 100, 138};
    // A pixel begins with blue, green and red, so 0xFF0000 is the bytes 0, 0, 255. The length is
    // given because the string would otherwise end at its first zero.
    const std::string red("\0\0\xFF", 3);
    for (const std::string& movie : movies) {
        fs::remove_all(kData);
        Stage stage(movie);
        stage.play(4000);
        EXPECT_TRUE(picture(stage, kPanel) == picture(plain, kPanel)) << movie;
        EXPECT_NE(picture(stage, kBeside).find(red), std::string::npos) << movie;
        click(stage, kAllow);
        stage.play(1000);
        // With the panel gone its area has frames again, so it was the panel that kept them away
        // and not a lack of repainting there.
        EXPECT_NE(picture(stage, kPanel).find(red), std::string::npos) << movie;
    }
}

TEST_F(Storage, AfterANoTheUserIsAskedOnlyWhenHeActs) {
    // The case that asks for a microphone needs one to exist. The list belongs to the host and not
    // to a Stage, so it is emptied at the end for the tests that follow.
    host::setAudioInputs({"Desk"});
    const std::string big =
        "so.data.s = '0123456789'; while (so.data.s.length < 200000) so.data.s += so.data.s;";
    const std::string always1 =
        "ask(); onEnterFrame = onMouseUp = onKeyUp = so.onStatus = function() { ask(); }; onMouseDown = ask;";
    const std::string always3 = R"(ask(null);
        for each (var type:String in ["enterFrame", "mouseUp", "mouseDown"]) stage.addEventListener(type, ask);
        so.addEventListener("netStatus", ask);)";
    // "no" is the place that turns a request down: "Deny" on a question, but on the settings,
    // which ask nothing, the "Close" button that lies where kAllow is.
    const struct {
        std::string movie;
        Point no;
    } cases[] = {
        {kSave + big + "function ask() { so.flush(); }" + always1, kDeny},
        {kSave3 + big + "function ask(e:*):void { so.flush(); }" + always3, kDeny},
        {kSave + "function ask() { System.showSettings(1); }" + always1, kAllow},
        {kSave3 + "function ask(e:*):void { Security.showSettings('localStorage'); }" + always3, kAllow},
        {kSave + R"(var m = Microphone.get(); createEmptyMovieClip("c", 1).attachAudio(m);
            function ask() { System.showSettings(-2); } m.onStatus = ask;)" +
             always1,
         kDeny},
        {kSave + "function ask() { new System.Product('Tool').download(); }" + always1, kDeny},
        {kSave + big +
             "so.onStatus = function() { loadMovieNum('test.zmv', 0); }; onMouseDown = function() { "
             "so.flush(); }; so.flush();",
         kDeny},
    };
    for (const auto& [movie, no] : cases) {
        fs::remove_all(kData);
        Stage stage(movie);
        const auto isAsked = [&] { return StorageState::of(*stage.player).settings.isPanelShown(); };
        stage.play(kTimeToSee);
        ASSERT_TRUE(isAsked()) << movie;
        click(stage, no);
        // The second click falls where the panel has just been. It belongs to the answer and must
        // not count as an act of the user in the movie.
        clickOnce(stage, no);  // some click twice everywhere
        stage.play(200);
        EXPECT_FALSE(isAsked()) << movie;
        stage.play(3000);
        EXPECT_FALSE(isAsked()) << movie;
        click(stage, {20, 20});
        EXPECT_TRUE(isAsked()) << movie;
    }
    host::setAudioInputs({});
}

}  // namespace
