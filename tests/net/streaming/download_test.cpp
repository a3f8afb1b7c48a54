/*
 * Tests films that play while they still arrive over HTTP. The Download tests put a film and a
 * movie on the test server, let watch() run the movie to the stream's last status, and compare its
 * trace. The Arrival tests push tags straight into a MediaFilePlayer and pass what its reading
 * thread has found to a Receiver through deliverTo(), which shows when messages are released.
 */
#include "tests/net/network_test.h"
#include "tests/net/streaming/cinema.h"

namespace {

// The server takes real time, so statuses of the buffer depend on the machine and are left out.
class Download : public NetworkTest {
  protected:
    // The onStatus given here replaces the one of Cinema::source(). "NetStream.Play." has 15
    // characters, so "NetStream.Play.Stop" is traced as "Stop". The first status that is neither
    // of the buffer nor a start runs atTheEnd and traces "end", which the expected texts show to
    // be left out of the result.
    std::string watch(const std::string& url, const std::string& atTheEnd, int version = 8) {
        const odc::Movie movie = odc::buildMovie(withSites(Cinema::source(R"(
            ns.onStatus = function(info) {
                if (info.code.indexOf("Buffer") < 0) trace(info.code.substr(15));
                if (info.code.indexOf("Buffer") < 0 && info.code.indexOf("Start") < 0) finish();
            };
            function finish() { )" + atTheEnd + "; trace('end'); }\nns.play('" +
                                                                              url + "');",
                                                                          version)));
        serve("a/main.zmv", std::string(movie.bytes.begin(), movie.bytes.end()));
        return playUrl("$a/main.zmv");
    }
};

TEST_F(Download, playsWhatArrives) {
    const std::string blues = zmsFile(bluePictures(3)), size = std::to_string(blues.size());
    serve("a/whole", blues);
    redirect("a/moved", "$a/whole");
    serve("a/tail.mov", mediaFile("tail.mov"));
    server.set(placeOf("a/open"), "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n" + blues);
    server.set(placeOf("a/cut"), "HTTP/1.1 200 OK\r\nContent-Length: 99999\r\n\r\n" + blues);
    // A slow machine may drop pictures instead of showing them, but the sum of both counts stays
    // the same.
    const std::string counts =
        "trace([ns.bytesLoaded, ns.bytesTotal, ns.totalFrames + ns.info.droppedFrames])";
    // After the end, bytesTotal is what came, even where no length was told ("open") or 99999 was
    // promised ("cut").
    for (const char* name : {"whole", "moved", "open", "cut"}) {
        EXPECT_EQ(watch(name, counts), "Start\nStop\n" + size + "," + size + ",3\n") << name;
    }
    EXPECT_EQ(watch("tail.mov", "trace(ns.totalFrames + ns.info.droppedFrames)"), "Start\nStop\n50\n");

    serve("a/error", blues, "500 Broken");
    for (const char* url : {"missing", "error", "file:///etc/passwd", "http://a.localhost:25/"}) {
        EXPECT_EQ(watch(url, "", 10), "StreamNotFound\n") << url;
    }
}

TEST_F(Download, keepsThePixelsOfAnotherSiteFromScripts) {
    // The last picture stays on the screen after the stream is closed and detached, so blue 2 can
    // be read if it came from the movie's own site. The bitmap starts as 0, and a refused draw
    // leaves it so.
    const std::string draw = R"(
        ns.close();
        screen.attachVideo(null);
        var copy = new zindo.display.BitmapData(64, 48, false, 0);
        copy.draw(_root);
        trace(copy.getPixel(9, 9)))";
    for (const char* site : {"a/film", "b/film"}) serve(site, zmsFile(bluePictures(2)));
    // The address asked for is on the movie's site, but the site that the bytes come from must
    // decide.
    redirect("a/away", "$b/film");
    EXPECT_EQ(watch("film", draw), "Start\nStop\n2\n");
    EXPECT_EQ(watch("$b/film", draw), "Start\nStop\n0\n");
    EXPECT_EQ(watch("away", draw), "Start\nStop\n0\n");
}

// What a file hands over while it arrives.
struct Receiver : MediaFilePlayer::Stream {
    bool wantsMessages() const override { return true; }
    void onMediaMessage(MediaMessage message) override { times.push_back(message.timestamp); }
    void noteDistance(int32_t ms) override { distance = ms; }
    bool isEmpty() const override { return false; }
    void flushBuffer() override {}
    void sendStatus(const char*, std::string) override {}

    std::vector<int32_t> times;
    std::optional<int32_t> distance;
};

// Each frame brings a tag, and asks for messages before the reading thread has seen it.
TEST(Arrival, onlySoundWaitsAndOnlyForPicturesThatTheFileHas) {
    constexpr int kFlags = 4;
    constexpr char kSound = 4, kPictures = 1;
    const auto picture = [](int time) { return zmsTag(9, time, flatScreenFrame(1)); };
    const auto sound = [](int time) { return levelSound(time, 1000); };
    const struct {
        char flags;
        std::function<std::string(int)> first, second;  // from 500 ms on
        int frameOfFirst;                               // in which a message comes
    } films[] = {{kPictures, picture, picture, 1},
                 {kSound | kPictures, picture, picture, 1},
                 {kSound, sound, sound, 1},
                 {kSound | kPictures, sound, picture, 6}};
    Cinema cinema("");
    for (const auto& film : films) {
        const std::shared_ptr<MediaFilePlayer> file = MediaFilePlayer::make({});
        file->beginDownload(cinema.application.globals.files(), false, 1 << 20);
        std::string header = zmsFile("");
        header[kFlags] = film.flags;
        file->addDownloaded(asBytes(header));
        Receiver receiver;
        for (int frame = 0; frame < 20; ++frame) {
            file->addDownloaded(asBytes((frame < 5 ? film.first : film.second)(frame * 100)));
            file->deliverTo(receiver);
            // A tag added in this frame may still be unread; those of earlier frames are not,
            // since each frame ends by waiting for the reader. In frame 6 of the last film at
            // least 6 messages must be out: the five sounds held back and the picture of 500 ms
            // that freed them.
            const bool isEarly = frame < film.frameOfFirst;  // unless the thread has been quick
            SCOPED_TRACE(std::to_string(&film - films) + " in frame " + std::to_string(frame));
            EXPECT_TRUE(isEarly || receiver.times.size() >= size_t(frame));
            EXPECT_TRUE(frame + 1 >= film.frameOfFirst || receiver.times.empty());
            waitForReader(*file);
        }
    }
}

TEST(Arrival, howFarSoundLiesIsToldWhenItHasCome) {
    Cinema cinema("");
    const std::shared_ptr<MediaFilePlayer> file = MediaFilePlayer::make({});
    file->beginDownload(cinema.application.globals.files(), false, 1 << 20);
    Receiver receiver;
    const auto add = [&](const std::string& bytes) {
        file->addDownloaded(asBytes(bytes));
        waitForReader(*file);
        file->deliverTo(receiver);
    };
    // The metadata names a sound codec, though no sound has come. It counts as a message beside
    // the 16 pictures of 0 to 1500 ms, hence 17. The sound of 0 ms added later then lies 1500 - 0
    // behind.
    add(zmsFile(zmsTag(18, 0, amfString("onMetaData") + amfString("audiocodecid")) + bluePictures(16)));
    EXPECT_EQ(receiver.times.size(), 17u);
    EXPECT_FALSE(receiver.distance);
    add(levelSound(0, 1000));
    EXPECT_EQ(receiver.distance, 1500);
}

}  // namespace
