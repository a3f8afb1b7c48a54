/*
 * Plays MP3 files through the Sound object of small scripted movies and compares what is heard
 * with a direct decode of the same bytes. Each test builds a Stage from a movie text and a list of
 * named files, lets time pass with play(), then checks the samples and the traced callbacks. The
 * order of these calls matters, since both play() and trace() give only what is new since the call
 * before.
 */
#include <gtest/gtest.h>

#include "media/sound/mp3/mp3_audio_decoder.h"
#include "tests/media/sound/stage.h"

namespace {

// The callbacks are set before a test adds its own script, so they are in place when loadSound
// runs. The movie runs at 50 frames a second, so a script 25 frames on runs after about 500 ms.
constexpr const char* kListen = R"(#movie 8 100x100 50
    var s = new Sound();
    s.onLoad = function(ok) { trace("load:" + ok + ":" + (this.getBytesLoaded() == this.getBytesTotal())); };
    s.onID3 = function() { trace("id3:" + this.id3.songname + ":" + this.id3.artist); };
    s.onSoundComplete = function() { trace("end:" + this.position + ":" + this.duration); };
)";

Samples decoded(const Bytes& file) {
    Mp3AudioDecoder decoder;
    decoder.begin({.format = {0x2F}, .data = file, .isLast = true}, true);
    // Room for 200000 stereo frames, about 4.5 seconds at 44100; a longer file would be cut off
    // there. The resize below then keeps just the frames that decode() reports, two samples each.
    Samples all(2 * 200000);
    all.resize(2 * size_t(decoder.decode(all.data(), 200000)));
    return all;
}

// Looks for everything from fromFrame to the end of the file as one unbroken, exact run, so a gap,
// a repeat or a changed sample in the middle makes it fail.
bool contains(const Samples& heard, const Samples& all, size_t fromFrame) {
    return std::search(heard.begin(), heard.end(), all.begin() + long(2 * fromFrame), all.end()) !=
           heard.end();
}

TEST(LoadedSounds, AStreamPlaysByItselfAtAnyRate) {
    for (int rate : {44100, 32000, 22050}) {
        const Bytes file = encodeMp3(music(rate / 2), rate, "-b 320");
        Stage stage(kListen + std::string("s.loadSound('a.mp3', true); delete s;"), {{"a.mp3", file}});
        Samples all = decoded(file);
        // There are 88.2 samples to a millisecond, two for each of 44.1 frames; 88200 samples thus
        // give 1000. Position and duration must both come to this when the sound ends.
        const std::string ms = std::to_string(std::lround(double(all.size()) / 88.2));
        all.resize(all.size() - 2);  // the blocks' counts are rounded down
        // The first 1024 frames are left out because a stream fades in over them and differs from
        // the plain decode there.
        EXPECT_TRUE(contains(stage.play(1000), all, 1024)) << rate;
        EXPECT_EQ(stage.trace(), "load:true:true end:" + ms + ":" + ms + " ") << rate;
    }
}

TEST(LoadedSounds, AStreamStopsAndStartsElsewhere) {
    const Bytes file = encodeMp3(music(88200), 44100);
    Stage stage(kListen + std::string(R"(s.loadSound("a.mp3", true); s.stop();
#frame +25
        s.start(1.5); trace(s.position); stop();)"),
                {{"a.mp3", file}});
    EXPECT_EQ(side(stage.play(450)), Samples());
    const Samples heard = stage.play(1000);
    // A start at 1.5 s is frame 66150, but playing begins at the MP3 frame that holds it: 57 *
    // 1152 = 65664, which is the 1489 ms traced below. Searching from 72000 passes over the fade
    // after it.
    EXPECT_TRUE(contains(heard, decoded(file), 72000));
    EXPECT_NEAR(double(side(heard).size()), 24000, 3000);
    EXPECT_EQ(stage.trace(), "load:true:true 1489 end:2038:2038 ");
}

TEST(LoadedSounds, AnEventSoundWaitsForItsStartAndTellsOfItsTags) {
    const Bytes file = encodeMp3(music(22050), 44100, "--add-id3v2 --tt Song --ta Singer");
    Stage stage(kListen + std::string(R"(s.loadSound("a.mp3");
#frame +10
        s.start(); stop();)"),
                {{"a.mp3", file}});
    // The start comes ten frames in, at 200 ms, so 190 ms must be silent although the file has
    // already loaded and reported itself.
    EXPECT_EQ(side(stage.play(190)), Samples());
    EXPECT_EQ(stage.trace(), "id3:Song:Singer id3:Song:Singer load:true:true ");
    // Compared from frame 0, because an event sound begins at full volume, without the fade of a
    // stream.
    EXPECT_TRUE(contains(stage.play(1000), decoded(file), 0));
    EXPECT_EQ(stage.trace(), "end:549:549 ");
}

TEST(LoadedSounds, FailuresAndSecondLoads) {
    const std::vector<odc::File> files = {{"a.mp3", encodeMp3(music(9000), 44100, "--add-id3v2 --tt A")},
                                          {"text.mp3", Bytes(5000, 'x')}};
    // The trace shows which callbacks ran and in what order. A load that another replaces must
    // leave neither a report nor a sound, even if the second is asked for inside the first one's
    // onID3.
    const struct {
        const char *script, *trace;
        bool sounds;
    } cases[] = {
        {"s.loadSound('none.mp3', true);", "load:false:false ", false},
        {"s.loadSound('text.mp3', true); s.start();", "load:false:true ", false},
        {"s.loadSound('text.mp3');", "load:false:true ", false},
        {"s.loadSound('http://far.invalid/a.mp3'); trace('after');", "load:false:false after ", false},
        {"s.loadSound('a.mp3', true); s.loadSound('none.mp3');", "load:false:false ", false},
        {"s.onID3 = function() { this.loadSound('none.mp3'); }; s.loadSound('a.mp3', true);",
         "load:false:false ", false},
        {"s.onID3 = s.onSoundComplete = null; s.loadSound('a.mp3', true); s.setVolume(0);", "load:true:true ",
         false},
        {"s.onID3 = s.onSoundComplete = null; s.checkPolicyFile = true; s.loadSound('a.mp3', true);",
         "load:true:true ", true},
    };
    for (const auto& c : cases) {
        Stage stage(kListen + std::string(c.script), files);
        EXPECT_EQ(!side(stage.play(500)).empty(), c.sounds) << c.script;
        EXPECT_EQ(stage.trace(), c.trace) << c.script;
    }
}

// Whenever and by whatever Sound object they are set, they hold for each song there, and for the clips in it.
TEST(LoadedSounds, HaveTheVolumeAndBalanceOfTheirTarget) {
    const Bytes file = encodeMp3(music(44100), 44100, "-b 320");
    const auto loudest = [](const Samples& samples) {
        return samples.empty() ? 0 : std::ranges::max(samples);
    };
    const Samples all = decoded(file);
    const struct {
        const char* script;
        // Percent of the file's own peak that must remain on each side. Volumes multiply along the
        // clips that hold the song: 40 on c and 50 on its parent leave 20.
        int left, right;
    } cases[] = {
        {"s.loadSound('a.mp3', true);", 100, 100},
        {"s.setVolume(40); s.loadSound('a.mp3', true);", 40, 40},
        {"s.setVolume(40); s.loadSound('a.mp3', true); s.loadSound('a.mp3', true);", 40, 40},
        {"s.setVolume(40); s.onLoad = function() { this.start(); }; s.loadSound('a.mp3');", 40, 40},
        {"s.setPan(-100); s.loadSound('a.mp3', true); new Sound(c).setVolume(20);", 20, 0},
        {"s.loadSound('a.mp3', true); s.setVolume(40); new Sound(this).setVolume(50);", 20, 20},
        {"s.loadSound('a.mp3', true); s.setVolume(40); new Sound().setVolume(50);", 20, 20},
        {"s = new Sound(); s.loadSound('a.mp3', true); s.setVolume(40); new Sound(c).setVolume(0);", 40, 40},
        // The song outlives its clip, and does not become loud again by that.
        {"s.setVolume(40); s.loadSound('a.mp3', true); onEnterFrame = function() { c.removeMovieClip(); };",
         40, 40},
        {"c.attachMovie('c', 'd', 1); s = new Sound(c.d); new Sound(c).setVolume(40); s.loadSound('a.mp3', "
         "true);"
         "onEnterFrame = function() { if (s.position) c.removeMovieClip(); };",
         40, 40},
    };
    for (const auto& c : cases) {
        Stage stage(
            "#movie 8 100x100 50\n#clip c\n#end\n#tag 56 01 00 $c \"c\" 00\n"
            "attachMovie('c', 'c', 1); var s = new Sound(c);\n" +
                std::string(c.script) + "\nstop();\n",
            {{"a.mp3", file}});
        const Samples heard = stage.play(1500);
        // Only the peaks are compared, so neither the fade nor the moment at which the song begins
        // matters. The integer division drops fractions: a peak of 9999 at 40 percent must be
        // 3999.
        EXPECT_EQ(loudest(side(heard, 0)), loudest(side(all, 0)) * c.left / 100) << c.script;
        EXPECT_EQ(loudest(side(heard, 1)), loudest(side(all, 1)) * c.right / 100) << c.script;
    }
}

}  // namespace
