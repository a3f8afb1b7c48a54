/*
 * Tries the player against a real nginx. One test plays, pauses and seeks an MP4 file from "vod";
 * the other publishes a microphone and a camera to "live" and receives them in a second player.
 * The scripts trace what they see of the stream and the tests compare that text; for the live
 * stream they also measure the period of the sound and look at pixels of the picture.
 */
#include "tests/net/streaming/nginx.h"

#include <cmath>

#include "platform/headless/headless.h"
#include "security/storage/storage_state.h"
#include "tests/media/capture/pictures.h"
#include "tests/media/pipeline/media_files.h"
#include "tests/media/sound/sounds.h"
#include "tests/net/streaming/server_movie.h"
#include "tests/net/streaming/tone.h"

namespace {

using NginxTest = ServerTest;

TEST_F(NginxTest, playsPausesAndSeeksAFile) {
    const Nginx nginx;
    std::ofstream(nginx.folder / "film.mp4", std::ios::binary) << mediaFile("film.mp4");
    // The first full buffer starts the timers, and its handler deletes itself because resuming and
    // seeking can fill the buffer again. At 300 ms the stream pauses, at 800 ms its time must not
    // have moved, and at 1000 ms it seeks to 1.2. The check for 0.8 leaves room for a landing
    // before the wanted time.
    EXPECT_EQ(playMovie(R"(
        watch = function(object) { object.onStatus = function(info) { if (on[info.code]) on[info.code](info); }; };
        function connected() {
            stream().play("film.mp4");
            ns.onMetaData = function(info) { trace(info.width); };
        }
        var pausedAt;
        on["NetStream.Buffer.Full"] = function() {
            delete on["NetStream.Buffer.Full"];
            setTimeout(function() { ns.pause(); pausedAt = ns.time; }, 300);
            setTimeout(function() { trace(ns.time == pausedAt && pausedAt > 0.1 && pausedAt < 0.6); ns.pause(); }, 800);
            setTimeout(function() { ns.seek(1.2); }, 1000);
        };
        on["NetStream.Seek.Notify"] = function() { setTimeout(function() { trace(ns.time >= 0.8); }, 200); };
        on["NetStream.Buffer.Empty"] = function() { finish(ns.time > 1.8); };)",
                        nginx.uri("vod")),
              "Connect.Success\n64\ntrue\ntrue\ntrue\n");
}

TEST_F(NginxTest, passesATuneAndPicturesOnToASecondPlayer) {
    host::setAudioInputs({"Desk"});
    host::setCameras({"Desk"});
    const Nginx nginx;
    const std::string uri = nginx.uri("live");
    ASSERT_EQ(playMovie(R"(
        function connected() {
            stream().attachAudio(Microphone.get());
            Camera.get().setQuality(0, 90);
            ns.attachVideo(Camera.get());
            ns.publish("tone");
        }
        on["NetStream.Publish.Start"] = function() { finish(ns.time < 1); };)",
                        uri),
              "Connect.Success\nPublish.Start\ntrue\n");
    StorageState::of(*player).settings.decideDevices(true);
    // Live voice has an output of its own, of one side and the voice's rate.
    for (const auto& [bufferTime, period] : {std::pair{"0", 8000 / 500 / 2}, {"0.1", 44100 / 500}}) {
        serve("a/listener.zmv",
              movie("var nc = new NetConnection(), ns; nc.onStatus = function() { ns = new NetStream(nc); "
                    "screen.attachVideo(ns); ns.setBufferTime(" +
                        std::string(bufferTime) + "); ns.play('tone'); }; nc.connect('" + uri + "');",
                    8, "#tag 60 $video 00 00 40 00 30 00 00 00\n#place video screen 2\n"));
        StandalonePlayer* const listener = application.open(withSites("$a/listener.zmv").c_str());
        ASSERT_TRUE(listener);
        // Without a buffer a wave is 8 samples long, 8000 / 500 = 16 and half of that; with one it
        // is 44100 / 500 = 88 in whole numbers.
        EXPECT_NEAR(periodOf(hearWhileFeedingTone(3000, [] { showQuarters(); })), period, 2) << bufferTime;
        const host::Pixels& seen = host::frame(listener->window());
        for (int quarter = 0; quarter < 4; ++quarter) {
            // Gives the points (16,12), (48,12), (16,36) and (48,36), one inside each quarter and
            // far from its edges.
            const int x = quarter % 2 ? 48 : 16, y = quarter / 2 ? 36 : 12;
            // The mask compares the two highest bits of each colour, because the pictures have
            // been through a lossy encoder.
            EXPECT_EQ((seen.data[y * seen.rowBytes / 4 + x] ^ kQuarters[quarter]) & 0xC0C0C0, 0u)
                << bufferTime << quarter;
        }
        application.close(*listener);
    }
    // Takes the devices away again, so that later tests in this process do not find them.
    host::setAudioInputs({});
    host::setCameras({});
}

}  // namespace
