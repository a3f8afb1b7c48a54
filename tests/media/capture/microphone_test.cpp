#include <gtest/gtest.h>

#include "media/sound/mixer/media_state.h"
#include "media/sound/mixer/timeline_sound.h"
#include "platform/host/file.h"
#include "player/movie/movie.h"
#include "security/storage/object_file.h"
#include "security/storage/storage_state.h"
#include "tests/media/sound/stage.h"
#include "tests/support/waiting.h"
#include "vm1/ork1_machine.h"

namespace {

// The fixture writes this file and one test removes it again to begin without permission, so both
// have to name the same path.
const std::string kSettings =
    host::folder(host::Folder::kData) + "/zindo.invalid/support/vovadidevid/sys/#local/settings.sol";

// The user has allowed it to local movies, for good.
class MicrophoneTest : public testing::Test {
  protected:
    MicrophoneTest() {
        host::setAudioInputs({"Desk", "Headset"});
        AmfDataWriter file;
        beginObjectFile(file, 0, "local/settings");
        file.writeU32(0);
        // The two members stand for the permission and for keeping it; with them the movies below
        // record without the panel being answered.
        for (const char* name : {"allow", "always"}) {
            file.writeString(name);
            file.writeMarker(Amf0Marker::kBoolean);
            file.writeU16(0x0100);  // true, and the member's state
        }
        endObjectFile(file, "");
        EXPECT_TRUE(writeStoredFile(kSettings, file.bytes));
    }
    // The inputs belong to the host, so they would still be there for tests that follow.
    ~MicrophoneTest() override { host::setAudioInputs({}); }
};

SettingsManager& settingsOf(Stage& stage) {
    return StorageState::of(*stage.player).settings;
}

// A test adds its own script at the end, so `m`, level() and the empty clip `c` are ready for it.
// Nothing is attached yet, and the microphone stays closed until a script does so.
const std::string kListening = R"(#movie 10
    var m = Microphone.get();
    m.onActivity = function(on) { trace("active:" + on); };
    function level() { trace(m.activityLevel); }
    createEmptyMovieClip("c", 1);
)";

void call(Stage& stage, const char* function) {
    stage.player->ork1->callHandler(stage.player->rootMovie->scriptObject, function);
}

// Speaks in real time, in pieces of 20 ms; what is heard meanwhile.
Samples speak(Stage& stage, const Samples& voice, int rate) {
    Samples heard;
    // 20 ms are rate / 50 samples: 160 at 8000 Hz and 882 at 44100. A rest shorter than a piece is
    // not spoken.
    for (size_t at = 0, size = rate / 50; at + size <= voice.size(); at += size) {
        EXPECT_TRUE(host::feedSound(Samples(&voice[at], &voice[at] + size)));
        std::ranges::copy(stage.play(20), std::back_inserter(heard));
    }
    return heard;
}

int peak(const Samples& samples) {
    // Looks at the last quarter alone, so that the silence before the sound gets through and the
    // first adjustments do not count. No samples at all give 0.
    return samples.empty() ? 0 : *std::max_element(samples.end() - long(samples.size()) / 4, samples.end());
}

TEST_F(MicrophoneTest, ScriptsGetAndSetIt) {
    const std::string show = R"(function show() { trace([m.rate, m.gain, m.silenceLevel, m.silenceTimeout,
        m.useEchoSuppression, m.codec, m.framesPerPacket, m.encodeQuality].join("/")); })";
    // Rates snap to the ones known: 10 becomes 11, and 5.5 becomes 8. Microphone.get(0.5) gives
    // number 1. Microphone.get(0) is another object than `m`, but a rate set through it is read
    // back from `m`, so both share the settings of the device. An unknown codec changes nothing,
    // and plain assignment to gain is ignored. With Speex the rate is 16, and it stays so after
    // the codec is changed back until setRate() is called again.
    const std::pair<const char*, const char*> cases[] = {
        {"trace(Microphone.names); trace(m.name + m.index + m.muted + m.activityLevel); m.gain = 3; show();",
         "Desk,Headset Desk0false-1 8/50/10/2000/0/nellymoser/2/6 "},
        {"trace([m == Microphone.get(), m == Microphone.get(0), Microphone.get(0.5).name, Microphone.get(2), "
         "Microphone.get(-2), m instanceof Microphone]);",
         "true,false,Headset,null,null,true "},
        {"m.setRate(10); m.setGain(150); m.setSilenceLevel(-5); m.setUseEchoSuppression(true); show();",
         "11/100/0/2000/1/nellymoser/2/6 "},
        {"Microphone.get(0).setRate(44100); m.setGain(NaN); m.setSilenceLevel(30.5, -7); "
         "m.setFramesPerPacket(5); "
         "m.setEncodeQuality(1); m.setCodec('mp3'); show();",
         "44/0/30.5/0/0/nellymoser/2/6 "},
        {"m.setCodec(SoundCodec.SPEEX); m.setRate(5); m.setFramesPerPacket(20); m.setEncodeQuality(11); "
         "show(); "
         "m.setCodec('NELLYMOSER'); trace(m.rate); m.setRate(5.5); trace(m.rate);",
         "16/50/10/2000/0/speex/8/10 16 8 "},
        {"var o = new Microphone(); o.setGain(1); trace(o.gain); trace(m.gain);", "undefined 50 "},
    };
    for (const auto& [script, trace] : cases)
        EXPECT_EQ(Stage(kListening + show + script).trace(), trace) << script;
    // A movie of version 9 must not see the codec at all, neither as a value nor as a method.
    EXPECT_EQ(Stage("#movie 9\nvar m = Microphone.get(); trace([m.rate, m.codec, m.setCodec]);").trace(),
              "8,undefined,undefined ");
    host::setAudioInputs({});
    EXPECT_EQ(Stage("trace(Microphone.get()); trace(Microphone.names.length);").trace(), "null 0 ");
}

TEST_F(MicrophoneTest, AClipPlaysWhatIsSpoken) {
    // The tone has a peak of 10000, and the rest follows from it. Two volumes of 50 leave a
    // quarter, 2500, and so each halves the sound. Two clips that play the same microphone add up
    // to 20000; attaching it to `c` again does not make it louder, and attachAudio({}) and
    // attachAudio() do not take it away.
    const struct {
        const char* script;
        int rate, peak;
    } cases[] = {
        {"", 8000, 10000},
        {"m.setRate(5);", 5512, 10000},
        {"m.setRate(44); m.setGain(35);", 44100, 5000},
        {"m.setRate(16); new Sound(c).setVolume(50); new Sound().setVolume(50);", 16000, 2500},
        {"m.setUseEchoSuppression(true);", 8000, 5000},
        {"createEmptyMovieClip('d', 2).attachAudio(m); c.attachAudio(m); c.attachAudio({}); c.attachAudio();",
         8000, 20000}};
    for (const auto& c : cases) {
        Stage stage(kListening + c.script + "c.attachAudio(m);");
        const Samples heard = speak(stage, tone(c.rate, 0.03), c.rate);
        EXPECT_EQ(host::recordingRate(), c.rate);
        EXPECT_NEAR(peak(heard), c.peak, c.peak / 6) << c.script;
        // 600 samples are enough for 500 to be compared at any delay below 34.
        const Samples end(heard.end() - 600, heard.end());
        double best = 0;
        // At 0.03 a period lasts about 33 samples, so these delays cover one whole period and the
        // unknown lag of the output does not matter.
        for (int delay = 0; delay < 34; ++delay) best = std::max(best, likeness(tone(500, 0.03), end, delay));
        EXPECT_GT(best, 0.97) << c.script;
        EXPECT_EQ(stage.trace(), "active:true ");
    }
}

TEST_F(MicrophoneTest, TheSecondMachineHearsItThroughItsOwnTransform) {
    Stage stage(R"(#movie 10 od3
        var m:Microphone = Microphone.get(), half:SoundTransform = new SoundTransform();
        m.addEventListener("activity", function(e) { trace("active:" + e.activating); });
        m.addEventListener("error", function(e) { trace(e.text); });
        m.setRate(15);
        m.setCodec("mp3");
        trace([Microphone.names, m == Microphone.get(), Microphone.get(2), m.name, m.rate, m.codec]);
        half.volume = 0.5;
        m.soundTransform = half;
        m.setLoopback(true);)");
    // The error comes first because it is reported during setCodec(), before the trace. The null
    // from Microphone.get(2) is an empty place in the list, 15 has become 16, and the codec is the
    // one from before.
    EXPECT_EQ(stage.trace(), "The codec string was unknown. Desk,Headset,true,,Desk,16,NellyMoser ");
    // Half of 10000, from the transform that was set on the microphone itself.
    EXPECT_NEAR(peak(speak(stage, tone(16000, 0.03), 16000)), 5000, 800);
    EXPECT_EQ(stage.trace(), "active:true ");
}

TEST_F(MicrophoneTest, SpeexComesThroughAndTheCodecMayChangeMeanwhile) {
    Stage stage(kListening +
                "c.attachAudio(m); function change() { m.setCodec('speex'); m.setSilenceLevel(0); }");
    // A fifth of a second in the first codec, so that the change comes while the microphone is
    // already running.
    speak(stage, tone(1600, 0.03), 8000);
    call(stage, "change");
    Samples voice = tone(16000, 0.015);
    for (size_t i = 0; i < voice.size(); ++i)
        voice[i] = int16_t(voice[i] * (int(i / 1600) % 2));  // no steady noise
    const Samples heard = speak(stage, voice, 16000);
    EXPECT_EQ(host::recordingRate(), 16000);
    // The first 2000 samples are passed over, 125 ms at this rate, so that sound from before the
    // change does not count.
    EXPECT_GT(*std::max_element(heard.begin() + 2000, heard.end()), 3000);
}

TEST_F(MicrophoneTest, TellsOfSilenceAfterItsTimeout) {
    Stage stage(kListening + "m.setSilenceLevel(10, 500); c.attachAudio(m);");
    // 2560 samples last 320 ms at 8000 Hz. One such piece is shorter than the timeout of 500 ms
    // and two are longer, and the steps below rest on that.
    const Samples quiet = tone(2560, 0.03, 2000);
    // Too quiet to begin with: until something louder than the level has been said, nothing is
    // heard.
    EXPECT_EQ(peak(speak(stage, quiet, 8000)), 0);
    speak(stage, tone(2560, 0.03), 8000);
    call(stage, "level");
    EXPECT_EQ(stage.trace(), "active:true 39 ");
    // Now the same quiet voice is heard, because the timeout has not yet passed since the loud
    // one.
    EXPECT_GT(peak(speak(stage, quiet, 8000)), 1000);
    EXPECT_EQ(stage.trace(), "");
    speak(stage, quiet, 8000);
    // By now 640 ms of quiet have gone by before this piece, so it is cut off again.
    EXPECT_EQ(peak(speak(stage, quiet, 8000)), 0);
    EXPECT_EQ(stage.trace(), "active:false ");
}

TEST_F(MicrophoneTest, RecordsOnlyWhileItIsAllowedAndHeard) {
    // The sound is detached, its clip is removed, the user withdraws the permission, or the player
    // is reset. For the last two the script's end() does nothing, and the host's calls below do
    // the work.
    for (const char* end : {"c.attachAudio(false);", "c.removeMovieClip();", "", "reset"}) {
        // The fixture has just stored the permission; without removing it the microphone would
        // open at once.
        removeStoredFile(kSettings);
        Stage stage(kListening + "c.attachAudio(m); function end() {" + end + ";}");
        stage.play(200);
        call(stage, "level");
        EXPECT_TRUE(settingsOf(stage).isPanelShown());
        EXPECT_EQ(host::recordingRate(), 0);
        settingsOf(stage).decideDevices(true);
        stage.play(100);
        EXPECT_GT(peak(speak(stage, tone(4000, 0.03), 8000)), 5000);

        call(stage, "end");
        if (!*end) settingsOf(stage).decideDevices(false);
        if (*end == 'r') stage.player->reset();
        // Lets the sound that is still queued run out before silence is expected.
        stage.play(400);
        EXPECT_EQ(host::recordingRate(), 0) << end;
        EXPECT_EQ(peak(stage.play(100)), 0) << end;
        // The -1 is the level read before the permission was given.
        EXPECT_EQ(stage.trace(), "-1 active:true ");
    }
}

TEST_F(MicrophoneTest, GoesOnWhenItIsPluggedInAgain) {
    Stage stage(kListening + "c.attachAudio(m);");
    EXPECT_GT(peak(speak(stage, tone(4000, 0.03), 8000)), 5000);
    host::setAudioInputs({});
    EXPECT_TRUE(playUntil([] { return !host::recordingRate(); }));
    // "Desk" comes back in second place, so it has to be found again by its name.
    host::setAudioInputs({"Headset", "Desk"});
    EXPECT_GT(peak(speak(stage, tone(4000, 0.03), 8000)), 5000);
}

TEST_F(MicrophoneTest, AnotherSourceTakesItsPlace) {
    // Remembers the output that it is given, which shows when the timeline takes the source on and
    // when it lets it go.
    struct Source final : LiveAudioSource {
        void addMonitor(StreamAudio& audio, LiveAudioSource**, bool) override { monitor = &audio; }
        void removeMonitor(StreamAudio&) override { monitor = nullptr; }
        StreamAudio* monitor = nullptr;
    } source;
    Stage stage(kListening +
                R"(c = _root; c.attachAudio(m); new Sound(c).setVolume(10); new Sound().setVolume(50);
        function back() { c.attachAudio(m); })");
    // Attached to the root timeline, where `c` now points, so it pushes the microphone out and
    // recording stops.
    TimelineSound::of(*stage.player->rootMovie).attachAudio(&source, true);
    ASSERT_TRUE(source.monitor);
    EXPECT_EQ(host::recordingRate(), 0);

    // Too little to begin with, until the source is taken away.
    MediaMessage message{.payload = Bytes(1 + 441, 128 + 10)};
    message.payload[0] = 0x0C;
    const SoundTransformRecord own{.volume = 200};
    source.monitor->playMessage(message, nullptr, &own);
    EXPECT_EQ(peak(stage.play(50)), 0);
    call(stage, "back");
    EXPECT_FALSE(source.monitor);
    // 10 above the middle is 10 * 256 = 2560. The 200 of the message and the overall volume of 50
    // cancel out, and the 10 of the clip has no part in it.
    EXPECT_EQ(std::ranges::count(stage.play(50), 2560), 441);
}

TEST_F(MicrophoneTest, IsTheUsersChoiceUnlessAnotherOneIsInUse) {
    for (const bool isInUse : {false, true}) {
        host::setAudioInputs({"Desk"});
        Stage stage(kListening + (isInUse ? "c.attachAudio(m);" : "") +
                    "function look() { trace([m.name, Microphone.get().name]); }");
        settingsOf(stage).store.put("defaultmicrophone", "Headset");
        // "Headset" is the user's choice from the start but is plugged in second. While "Desk" is
        // in use, Microphone.get() stays with it until it vanishes in the third list; otherwise
        // the choice wins as soon as it is there. The object already held keeps its name in both
        // cases.
        for (const std::vector<std::string>& plugged :
             std::vector<std::vector<std::string>>{{"Desk"}, {"Desk", "Headset"}, {"Hall", "Headset"}}) {
            host::setAudioInputs(plugged);
            call(stage, "look");
        }
        EXPECT_EQ(stage.trace(),
                  isInUse ? "Desk,Desk Desk,Desk Desk,Headset " : "Desk,Desk Desk,Headset Desk,Headset ");
    }
}

// A sound server may take its time to tell what there is.
TEST(DeviceNames, OnlyTheFirstQuestionWaits) {
    // Static, because the function given to update() captures nothing.
    static std::string searches;
    DeviceNames names;
    for (int i = 0; i < 3; ++i) {
        names.update([](bool afresh) {
            searches += afresh ? "waits " : "goes on ";
            return std::vector<std::string>();
        });
    }
    // An empty answer counts as an answer: the second question does not wait although nothing was
    // found.
    EXPECT_EQ(searches, "waits goes on goes on ");
}

TEST_F(MicrophoneTest, BothMachinesHearOfIt) {
    // The guest of the first machine is loaded into a movie of the second, and both use the same
    // device. Only the guest plays it, at a volume of 50.
    const odc::Bytes guest = odc::buildMovie(R"(#movie 8 100x100 50
        var m = Microphone.get();
        m.onStatus = function(info) { trace("first " + info.code); };
        createEmptyMovieClip("c", 1).attachAudio(m); new Sound(c).setVolume(50); trace("guest");)")
                                 .bytes;
    Stage stage(R"(#movie 10 100x100 50 od3
        var loader:Loader = new Loader(); addChild(loader);
        loader.load(new URLRequest("guest.zmv"));
        var m:Microphone = Microphone.get();
        m.addEventListener("status", function(e:StatusEvent):void { trace("second " + e.code); });)",
                {{"guest.zmv", guest}});
    // One second for the guest to load and attach the microphone; what it has traced by then is
    // thrown away below.
    for (int i = 0; i < 50; ++i) stage.play(20);
    stage.trace();
    settingsOf(stage).decideDevices(true);
    EXPECT_EQ(stage.trace(), "second Microphone.Unmuted first Microphone.Unmuted ");
    // One sound at half of 10000: the movie around the guest listens for the status but adds no
    // sound of its own.
    EXPECT_NEAR(peak(speak(stage, tone(8000, 0.03), 8000)), 5000, 500);
}

}  // namespace
