// Disks that need long for an answer, hang or fail, as shares of other computers and scratched discs do.
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <filesystem>
#include <functional>

#include "player/core/lifetime.h"
#include "player/movie/movie.h"
#include "tests/media/sound/sounds.h"
#include "tests/net/test_server.h"
#include "tests/platform/shell/program_test.h"

namespace {

// The modes change only reads of files under a folder named slow: kHangs keeps the reading thread
// waiting until the mode changes, kFails gives an input error. Both begin only behind the first
// goodBytes of a file.
enum Disk { kQuick, kHangs, kFails };
// Atomic, because a hanging read waits in one thread for the test to change the mode in another.
std::atomic<Disk> disk = kQuick;
std::atomic<off_t> goodBytes = 0;  // of each file, which come in any case

// Linux shows each open descriptor as a link to its file. The link's text comes without a closing
// zero, so its length bounds the view, and a link that cannot be read counts as an ordinary file.
bool liesThere(int file) {
    char path[4096];
    const ssize_t length = readlink(("/proc/self/fd/" + std::to_string(file)).c_str(), path, sizeof path);
    return length > 0 && std::string_view(path, size_t(length)).find("/slow/") != std::string_view::npos;
}

}  // namespace

// In place of the system's own, for the whole program.
extern "C" ssize_t read(int file, void* buffer, size_t count) {
    if (disk != kQuick && liesThere(file)) {
        // The limit belongs to the position in the file, not to the single read: with 100'000 good
        // bytes, a read of 4096 at position 98'304 gets 1696, and the next one meets the hanging
        // or failing disk.
        const off_t left = goodBytes - lseek(file, 0, SEEK_CUR);
        if (left > 0) return syscall(SYS_read, file, buffer, std::min(count, size_t(left)));
        while (disk == kHangs) usleep(1000);
        // A read that was hanging comes by here, too: it fails if the mode has become kFails, and
        // goes on to the real read if it has become kQuick.
        if (disk == kFails) return errno = EIO, -1;
    }
    // The system call is made directly, since a call of read would end up in this function again.
    return syscall(SYS_read, file, buffer, count);
}

namespace {

class SlowDisk : public testing::Test {
  protected:
    SlowDisk() { std::filesystem::create_directories(host::folder(host::Folder::kTemporary) + "/slow"); }
    // This body runs before the members are destroyed, so reads that still hang are let go before
    // the application is taken down.
    ~SlowDisk() override { disk = kQuick; }

    // A lambda without captures can be passed as a plain function pointer, so the test itself
    // travels as the void pointer. It is a parameter here and outlives the call that uses it.
    static bool waitFor(std::function<bool()> test) {
        return host::stepUntil([](void* asked) { return (*static_cast<std::function<bool()>*>(asked))(); },
                               &test, 20000);
    }
    Application application;
    Traces traces{application};
};

// The test program's own file serves as filler, which puts the script behind the first 100'000
// bytes. So "whole" is traced only when the rest of the file has come, too.
constexpr char kLarge[] =
    "#movie 8 100x100 50\n#tag 87 $blob 00 00 00 00 @\"/proc/self/exe\"\ntrace('whole');";

TEST_F(SlowDisk, AWindowIsThereBeforeItsMovieAndTheOthersPlayOn) {
    const std::string movie = makeMovie("slow/movie.zmv", kLarge);
    application.open(
        makeMovie("ticks.zmv", "#movie 8 10x10 50\nonEnterFrame = function() { trace('-'); };").c_str());
    for (const off_t there : {0, 100'000}) {
        // The mode is set before the movie is opened, as reading may begin at once.
        disk = kHangs;
        goodBytes = there;
        StandalonePlayer* const slow = application.open(movie.c_str());
        ASSERT_TRUE(slow && host::window(1));
        traces.take();
        host::step(2000);
        // In 2000 ms at 50 frames a second the other movie traces about 100 times, two characters
        // each. 180 characters leave room for ten missing frames.
        EXPECT_GE(traces.take().size(), 180u);
        // The first round closes the window while its file still hangs. That also makes the next
        // round's movie window 1 again, beside the ticking one.
        if (!there) host::sendClose(host::window(1));
        disk = kQuick;
        // The player of the first round was closed, so its pointer must not be followed; the test
        // of `there` comes first for that reason.
        const bool plays = !there || waitFor([&] { return slow->rootMovie->currentFrame >= 0; });
        EXPECT_TRUE(plays);
        EXPECT_EQ(traces.take().find("whole") != std::string::npos, there > 0);
    }
}

// What a movie has loaded is there in its next frame, unless it never comes.
TEST_F(SlowDisk, AMovieWaitsForItsFilesButNotForEver) {
    makeMovie("slow/part.zmv", "#movie 8 10x10\nvar x = 'part';");
    const std::string movie = makeMovie("main.zmv", R"(#movie 8 100x100 50
        var frame = 0;
        onEnterFrame = function() {
            if (++frame == 2) loadMovieNum("slow/part.zmv", 1);
            if (frame > 2 && frame < 5) trace(frame + " " + _level1.x);
        };)");
    for (const bool comes : {true, false}) {
        disk = kHangs;
        goodBytes = 0;
        StandalonePlayer* const player = application.open(movie.c_str());
        // The part is asked for in frame 2 and traces begin in frame 3, so silence means that the
        // movie stands still and waits.
        host::step(2000);
        EXPECT_EQ(traces.take(), "");
        if (comes) disk = kQuick;
        if (comes) waitFor([&] { return !player->lifetime.awaitedFiles; });
        // Five frames fit into 100 ms, enough for frames 3 and 4. Where the file stays away, 4000
        // ms follow the first 2000, so the movie must have given up waiting within 6000.
        host::step(comes ? 100 : 4000);
        EXPECT_EQ(traces.take(), comes ? "3 part 4 part " : "3 undefined 4 undefined ");
        application.close(*player);
    }
}

// Each load finds what was asked for before it, and the next frame finds all.
TEST_F(SlowDisk, WhatIsAskedForLaterComesLater) {
    const std::string folder = host::folder(host::Folder::kTemporary) + "/";
    const std::string trust = host::folder(host::Folder::kData) + "/VovadIdevidTrust";
    std::filesystem::create_directories(trust);
    std::ofstream(trust + "/tests") << folder << "\n";
    const auto write = [&](const char* name, std::string_view text) {
        std::ofstream(folder + name, std::ios::binary) << text;
    };
    for (const char* name : {"slow/a.txt", "b.txt", "c.txt"}) write(name, "x=1");
    const Bytes song = encodeMp3(tone(4000, 0.01), 44100);
    write("song.mp3", {reinterpret_cast<const char*>(song.data()), song.size()});
    TestServer server;
    server.set("a.localhost/news", TestServer::response("x=1"));
    const std::string site = "http://a.localhost:" + std::to_string(server.port) + "/";
    makeMovie("part.zmv", "#movie 8 10x10\nvar x = 'part';");
    // Each text is traced with whether level 1 has loaded: "b.txttrue" shows that the part, asked
    // for before b.txt, was there first, and "a.txtfalse" that it was not there yet when a.txt
    // came.
    const std::string first = R"(#movie 8 100x100 50
        function load(kind, name) {
            var asked = new kind();
            asked.onData = function() { trace(name.split('/').pop() + (_level1.getBytesLoaded() > 10)); };
            asked.load(name);
        }
        function asks() {
            load(LoadVars, 'slow/a.txt');
            load(LoadVars, 'news');
            loadMovieNum('part.zmv', 1);
            load(XML, 'b.txt');
            song = new Sound();
            song.onLoad = function() { trace('song'); };
            song.loadSound('song.mp3');
            loadVariablesNum('c.txt', 0);
        }
        this.onData = function() { if (x) trace('variables'); };
        onEnterFrame = function() {
            if (++frame == 2) asks();
            if (frame == 3) trace('frame ' + x);
        };
        var frame = 0;)";
    const std::string second = R"(#movie 10 100x100 50 od3
        function load(kind:Class, name:String):void {
            var asked:* = new kind();
            var target:EventDispatcher = asked is Loader ? asked.contentLoaderInfo : asked;
            target.addEventListener(asked is Loader ? 'init' : 'complete', function(e:Event):void { trace(name.split('/').pop()); });
            asked[asked is Sound ? 'loadSound' : 'load'](new URLRequest(name));
        }
        function asks():void {
            load(URLLoader, 'slow/a.txt');
            load(URLStream, 'news');
            load(Sound, 'song.mp3');
            load(URLStream, 'b.txt');
            load(URLLoader, 'c.txt');
        }
        var frame:int = 0;
        addEventListener('enterFrame', function(e:Event):void {
            if (++frame == 2) asks();
            if (frame == 3) trace('frame');
        });)";
    const struct {
        const std::string& source;
        odc::Language language;
        // `slow` is heard before the others only if the slow file comes in time; `later` and
        // `frame` are expected in either round, in this order.
        std::string slow, later, frame;
    } cases[] = {{first, odc::Language::kOd2, "a.txtfalse ", "b.txttrue song variables ", "frame 1 "},
                 {second, odc::Language::kOd3, "a.txt ", "song.mp3 b.txt c.txt ", "frame "}};
    for (const auto& c : cases) {
        std::string source = c.source;
        // The search finds the opening quote, so one is added and only the four letters are
        // replaced. The scripts trace what follows the last slash, which is "news" again.
        source.replace(source.find("'news'") + 1, 4, site + "news");
        const std::string movie = makeMovie("main.zmv", source, c.language);
        for (const bool comes : {true, false}) {
            disk = kHangs;
            goodBytes = 0;
            StandalonePlayer* const player = application.open(movie.c_str());
            // Nothing may be heard for 4900 ms, not even the server's answer, so the wait for a
            // file must last longer than that.
            host::step(4900);
            EXPECT_EQ(traces.take(), "");
            if (comes) disk = kQuick;
            std::string heard;
            // What is heard is gathered over the calls, so a word that came during an earlier wait
            // still counts.
            const auto hears = [&](const char* what) {
                return waitFor([&] { return (heard += traces.take()).find(what) != heard.npos; });
            };
            // The server answers when it can, but not before the file that was asked for first.
            EXPECT_TRUE(hears("frame") && hears("news"));
            // The answer may stand at several places, so its entry is cut out up to the next blank
            // before the order is compared: "a.txtfalse newsfalse b.txttrue " becomes "a.txtfalse
            // b.txttrue ".
            const size_t answer = heard.find("news"), end = heard.find(' ', answer) + 1;
            EXPECT_TRUE(!comes || answer > 0);
            heard.erase(answer, end - answer);
            EXPECT_EQ(heard, (comes ? c.slow : "") + c.later + c.frame);
            disk = kQuick;
            // A file for which the movie no longer waited is still heard of once the disk answers.
            EXPECT_TRUE(comes || hears("a.txt"));
            application.close(*player);
        }
    }
    // The folder would otherwise stay for the tests that follow. An ASSERT above would return
    // before this line.
    std::filesystem::remove_all(trust);
}

TEST_F(SlowDisk, AnUploadWaitsForItsFileAndTheMoviePlaysOn) {
    const std::string path = host::folder(host::Folder::kTemporary) + "/slow/photo.jpg";
    // Longer than the million bytes that come in any case, and with an end of its own, so that a
    // file cut short is noticed.
    const std::string photo = std::string(3'000'000, 'p') + "end";
    std::ofstream(path, std::ios::binary) << photo;
    const odc::Bytes movie = odc::buildMovie(R"(#movie 8 100x100 50
        var f = new zindo.net.FileReference(), told = {};
        told.onSelect = function() { f.upload('/upload'); trace('asked'); };
        told.onComplete = function() { trace('complete'); };
        told.onIOError = function() { trace('failed'); };
        f.addListener(told);
        f.browse();
        onEnterFrame = function() { trace('-'); };)")
                                 .bytes;
    TestServer server;
    server.set("a.localhost/main.zmv", TestServer::response({movie.begin(), movie.end()}));
    server.set("a.localhost/upload", TestServer::response("thanks"));
    const std::string address = "http://a.localhost:" + std::to_string(server.port) + "/main.zmv";
    // Each call begins with an empty text, so only traces since the last take are searched.
    const auto hears = [this](const char* what) {
        std::string heard;
        return waitFor([&] { return (heard += traces.take()).find(what) != heard.npos; });
    };
    for (const off_t there : {0, 1'000'000}) {
        disk = kHangs;
        goodBytes = there;
        // The movie asks for a file as soon as it plays, so the answer to its dialog is laid ready
        // before it is opened.
        host::answer(0, {path});
        StandalonePlayer* player = application.open(address.c_str());
        ASSERT_TRUE(hears("asked"));
        host::step(2000);
        EXPECT_GE(traces.take().size(), 160u);
        disk = kQuick;
        EXPECT_TRUE(hears("complete"));
        // The server keeps the requests of both rounds, and the last one belongs to this round.
        const std::vector<std::string> requests = server.requestsFor("a.localhost/upload");
        ASSERT_FALSE(requests.empty());
        // In a multipart body the blank line ends the headers of a part and a line break with two
        // dashes begins the next boundary, so the whole photo must stand between them.
        EXPECT_NE(requests.back().find("\r\n\r\n" + photo + "\r\n--"), std::string::npos);

        disk = kFails;
        host::answer(0, {path});
        application.close(*player);
        // The movie asks for its file only once, so the failing disk needs a new player. In the
        // second round a million bytes come before the failure.
        player = application.open(address.c_str());
        EXPECT_TRUE(hears("failed"));
        application.close(*player);
    }
}

TEST_F(SlowDisk, TheUserReadsWhyNothingPlays) {
    const std::string path = makeMovie("slow/movie.zmv", kLarge);
    disk = kFails;
    goodBytes = 0;
    std::string problem;
    // With no byte readable open itself refuses and gives the reason. Below, where the start can
    // be read, the reason goes to the error output instead.
    EXPECT_FALSE(application.open(path.c_str(), &problem));
    EXPECT_EQ(problem, "It cannot be loaded: the disk does not give all of it.");

    // The test now reads the movie itself, and that file lies in the slow folder, too.
    disk = kQuick;
    std::string movie(100'000, 0);
    std::ifstream(path, std::ios::binary).read(movie.data(), std::streamsize(movie.size()));
    TestServer server;
    const std::string site = "http://a.localhost:" + std::to_string(server.port);
    const std::string cut = "It cannot be loaded: the connection has broken off.";
    // Both strings contain zero bytes, at the first of which a string without a given length would
    // end.
    const std::string gif("GIF89a\1\0\1\0\x80\0\0\xFF\0\0\0\0\0,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 35);
    const std::string png("\x89PNG\r\n\x1A\n\0\0\0\rIHDR\0\0\0\2\0\0\0\1\x08\2\0\0\0{@\xE8\xDD", 33);
    const struct {
        std::string address, reason, sent;
    } cases[] = {{path, "It cannot be loaded: the disk does not give all of it.", ""},
                 {site + "/signature", cut, movie.substr(0, 5)},
                 {site + "/header", cut, movie.substr(0, 12)},
                 {site + "/start", cut, movie},
                 {site + "/size", cut, png},
                 {site + "/text", "It is no movie.", "It works!"},
                 {site + "/picture", "", gif}};  // all of it is there, whatever the server has announced
    disk = kFails;
    goodBytes = 100'000;
    for (const auto& c : cases) {
        // The path is cut from the last slash on, so "/start" becomes "a.localhost/start". The
        // length announced is far more than what is sent.
        server.set("a.localhost" + c.address.substr(c.address.rfind('/')),
                   "HTTP/1.1 200 OK\r\nContent-Length: 2000000\r\n\r\n" + c.sent);
        // Capturing begins before open, as the message may already be written there.
        testing::internal::CaptureStderr();
        const StandalonePlayer* const player = application.open(c.address.c_str());
        // The condition is never true, so each call runs to its limit.
        for (int i = 0; i < 100; ++i) host::stepUntil([](void*) { return false; }, nullptr, 2);
        const std::string told = testing::internal::GetCapturedStderr();
        if (c.reason.empty()) {
            EXPECT_EQ(told, "");
            EXPECT_EQ(player->rootMovie->currentFrame, 0);
        } else {
            EXPECT_EQ(told, "zindo-player: cannot play " + c.address + ": " + c.reason + "\n");
        }
    }
}

}  // namespace
