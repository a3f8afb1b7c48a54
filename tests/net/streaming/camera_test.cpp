/*
 * Plays movies that publish a camera to the test RTMP server and checks the video messages that
 * reach it. The fixture gives the host one camera and answers "publish"; publish() runs the script
 * and only then allows the use of devices, after which each step() brings time for one picture.
 * The tests show pictures, step, and read the result through videos() or the stream's own count of
 * dropped frames.
 */
#include <random>

#include "player/movie/movie.h"
#include "security/storage/storage_state.h"
#include "tests/media/capture/pictures.h"
#include "tests/net/streaming/server_movie.h"
#include "vm1/ork1_machine.h"

// A camera that is published.
namespace {

class PublishedCameraTest : public ServerTest {
  protected:
    PublishedCameraTest() {
        host::setCameras({"Desk"});
        rtmp.on["publish"] = [this](const MediaMessage& message, double) {
            rtmp.sendStatus("NetStream.Publish.Start", message.streamId);
        };
    }
    // The list of cameras belongs to the host and outlives the test, so it is emptied for the next
    // one.
    ~PublishedCameraTest() override { host::setCameras({}); }

    // With `snapshotMs` as the script gives it.
    void publish(const std::string& snapshotMs, const std::string& script) {
        ASSERT_EQ(playMovie("var cam = Camera.get(); " + script + R"(
                      function dropped() { trace(ns.info.droppedFrames); }
                      function connected() { stream().attachVideo(cam, )" +
                            snapshotMs + R"(); ns.publish("me"); }
                      on["NetStream.Publish.Start"] = function() { finish(cam.muted); };)"),
                  "Connect.Success\nPublish.Start\ntrue\n");
        // The "true" traced above is cam.muted, so publishing has started before the camera is
        // allowed.
        StorageState::of(*player).settings.decideDevices(true);
        step();
    }
    static void step() {
        constexpr int kFrame = 70;  // at 15 a second
        // Real time for other threads to work. The player's clock moves with the next line, by
        // slightly more than the 66.7 ms of a picture.
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        host::step(kFrame);
    }
    std::vector<MediaMessage> videos() {
        std::vector<MediaMessage> all = rtmp.messages();
        std::erase_if(all, [](const MediaMessage& each) { return each.type != MediaMessage::kVideo; });
        return all;
    }
    int droppedFrames() {
        // stoi reads from the start of the trace, so older output must go first.
        trace.clear();
        player->ork1->callHandler(player->rootMovie->scriptObject, "dropped");
        return std::stoi(trace);
    }
};

TEST_F(PublishedCameraTest, aSnapshotIsOnePictureAndItsEnd) {
    publish("1000", "");
    // 30 steps of 70 ms are 2100 ms, long enough for a second snapshot if one were to follow.
    for (int i = 0; i < 30; ++i) {
        showStripes(i);
        step();
    }
    const std::vector<MediaMessage> sent = videos();
    ASSERT_EQ(sent.size(), 2u);
    EXPECT_EQ(sent[0].payload[0], 0x12);  // a key frame
    EXPECT_GT(sent[0].payload.size(), 100u);
    EXPECT_EQ(sent[1].payload, std::vector<uint8_t>{2});
    EXPECT_EQ(sent[1].timestamp - sent[0].timestamp, 1000);
    EXPECT_EQ(host::cameraSize(), host::Box());
}

// With a time of 0 no end is told.
TEST_F(PublishedCameraTest, theSecondMachinePublishesASnapshotToo) {
    const odc::Movie source = odc::buildMovie(R"(#movie 10 160x100 50 od3
        import zindo.net.*;
        var nc:NetConnection = new NetConnection(), ns:NetStream;
        nc.objectEncoding = 0;
        nc.addEventListener("netStatus", function(e) {
            ns = new NetStream(nc);
            ns.addEventListener("netStatus", function(e) { trace("end"); });
            ns.attachCamera(Camera.get(), 0);
            ns.publish("me");
        });
        nc.connect(")" + uri() + "\");\n");
    serve("a/main.zmv", std::string(source.bytes.begin(), source.bytes.end()));
    ASSERT_EQ(playUrl("$a/main.zmv"), "");
    StorageState::of(*player).settings.decideDevices(true);
    step();
    for (int i = 0; i < 20; ++i) {
        showStripes(i);
        step();
    }
    EXPECT_EQ(videos().size(), 1u);
}

TEST_F(PublishedCameraTest, framesAreDroppedWhileTheServerDoesNotRead) {
    publish("-1", "cam.setMode(640, 480, 15); cam.setQuality(0, 100);");
    // Noise hardly compresses, so its large frames fill the line soon; the fixed seed repeats it
    // in each run.
    std::minstd_rand random(1);
    auto showNoise = [&] {
        std::vector<uint32_t> pixels(640 * 480);
        for (uint32_t& pixel : pixels) pixel = uint32_t(random());
        host::feedCamera(pixels, 640);
        step();
    };
    for (int i = 0; i < 5; ++i) showNoise();
    EXPECT_EQ(droppedFrames(), 0);

    // The system keeps little of what nobody will see in time.
    constexpr size_t kMostWaiting = 4, kMostUnderWay = 2;
    rtmp.isDeaf = true;
    size_t shown = 0;
    for (; shown < 200 && droppedFrames() < 3; ++shown) showNoise();
    EXPECT_EQ(droppedFrames(), 3);
    // The three dropped pictures are taken off those shown; the rest must fit into what may lie
    // unread, wait or be under way. Were kMostUnread ten payloads, 10 + 4 + 2 = 16 could be kept,
    // so at most 19 shown.
    EXPECT_LE(shown - 3,
              RtmpServer::kMostUnread / videos().back().payload.size() + kMostWaiting + kMostUnderWay)
        << videos().back().payload.size();

    rtmp.isDeaf = false;
    const size_t arrived = videos().size();
    for (int i = 0; i < 200 && videos().size() < arrived + 10; ++i) showNoise();
    EXPECT_GE(videos().size(), arrived + 10);
}

}  // namespace
