/*
 * Plays movies whose scripts make, load, mix and measure sounds, and compares the samples that
 * reach the output and the lines that the scripts trace. A movie's text is put together from the
 * common functions in movie(), often with an embedded sound class Tone from tone(). Stage plays it
 * for some milliseconds at a time and returns what was heard, of which side() takes one channel.
 * Sample values are chosen so that volume, pan, offsets and gaps can be read from the numbers.
 */
#include <gtest/gtest.h>

#include <numeric>
#include <random>

#include "media/sound/mp3/mp3_audio_decoder.h"
#include "platform/host/clock.h"
#include "tests/media/sound/stage.h"

namespace {

// The functions placed before each script keep the cases short: id() turns an error into its
// number, tell() traces the events that come, and after() runs a function once when the given
// number of frames has passed. The channel variable is declared here too, so that a sound's
// channel can outlive the function that started it.
std::string movie(const std::string& script, int version = 10) {
    return "#movie " + std::to_string(version) + R"( 100x100 50 od3
        function id(f:Function):* { try { return f(); } catch (e:Error) { return e.errorID; } }
        function tell(at:EventDispatcher, ...types):void {
            for each (var type:String in types) at.addEventListener(type, function(e:Event):void { trace(e.type); });
        }
        function after(frames:int, f:Function):void {
            addEventListener("enterFrame", function(e:Event):void { if (--frames == 0) f(); });
        }
        function transformOf(volume:Number, pan:Number):SoundTransform {
            var made:SoundTransform = new SoundTransform();
            made.volume = volume;
            made.pan = pan;
            return made;
        }
        var channel:SoundChannel, bytes:ByteArray = new ByteArray();
    )" + script +
           "\n";
}

// A class Tone of these samples.
std::string tone(const Samples& samples, const std::string& format = "0E") {
    return "\n" + rawSound("tone", samples, format) +
           "#class tone Tone\npackage { public class Tone extends Sound {} }\n";
}

// Counts from 1, so that each sample tells its place and a lost, doubled or late one shows. None
// is 0, which could be taken for silence.
Samples ramp(size_t count) {
    Samples samples(count);
    std::iota(samples.begin(), samples.end(), 1);
    return samples;
}

// Decodes a whole file in one go, as the measure for one that is played while it loads. The buffer
// holds 200000 frames, and the result is cut to those that came.
Samples decoded(const Bytes& file) {
    Mp3AudioDecoder decoder;
    decoder.begin({.format = {0x2F}, .data = file, .isLast = true}, true);
    Samples all(2 * 200000);
    all.resize(2 * size_t(decoder.decode(all.data(), 200000)));
    return all;
}

TEST(Od3Sounds, AnEmbeddedSoundLoopsFromItsOffsetAndCompletes) {
    for (const int version : {9, 10}) {
        const Samples all = ramp(4410);
        Stage stage(movie(tone(all) + R"(
            channel = new Tone().start(0.05, 3);
            trace(new Tone().duration, channel.position, new Tone().start(0.1));
            channel.addEventListener("soundComplete", function(e:Event):void { trace(e.target.position); });
            channel = null;)",
                          version));
        // 4410 samples last 100 ms, and an offset of 0.05 skips 2205 of them. Each of the three
        // rounds begins there again, not at the first sample. A start at 0.1 is already at the end
        // and gives null.
        Samples expected;
        for (int round = 0; round < 3; ++round)
            expected.insert(expected.end(), all.begin() + 2205, all.end());
        EXPECT_EQ(side(stage.play(400)), expected);
        // The position at the end differs by version. Version 9 counts through the rounds, 50 ms
        // of offset and 3 times 50 ms, which makes 200. Version 10 gives the place in the sound,
        // 100.
        EXPECT_EQ(stage.trace(), version == 9 ? "100 50 null 200 " : "100 50 null 100 ");
    }
}

TEST(Od3Sounds, TransformsOfChannelAndPlayerApplyButNotThoseOfClips) {
    Stage stage(movie(tone(Samples(2000, 8000)) + R"(
        soundTransform = transformOf(0, 0);
        SoundMixer.soundTransform = transformOf(0.5, 0);
        channel = new Tone().start(0, 1000, transformOf(1, 0.5));
        trace(soundTransform.volume, SoundMixer.soundTransform.volume, channel.soundTransform.leftToLeft, channel.soundTransform.pan);
        after(10, function():void { channel.soundTransform = transformOf(0.2, -1); });
        after(20, SoundMixer.stopAll);
        after(30, function():void { trace(channel.position > 0); });
        tell(channel, "soundComplete");)"));
    Samples heard = stage.play(150);
    // Pan 0.5 halves the left side and the mixer's volume halves both, so 8000 becomes 2000 on the
    // left and 4000 on the right. The movie's own transform, set to 0, would silence all of it if
    // it counted.
    EXPECT_EQ(side(heard, 0).back(), 2000);
    EXPECT_EQ(side(heard, 1).back(), 4000);
    stage.play(150);
    heard = stage.play(50);
    // The tenth frame has passed by now: 8000 times 0.2 times the mixer's 0.5 is 800, and pan -1
    // leaves nothing on the right.
    EXPECT_EQ(side(heard, 0).back(), 800);
    EXPECT_EQ(side(heard, 1), Samples());
    stage.play(200);
    EXPECT_EQ(side(stage.play(100)), Samples());
    // The missing soundComplete matters as much as the values that are there, as stopAll ends a
    // sound without that event.
    EXPECT_EQ(stage.trace(), "0 0.5 0.5 0.5 true ");
}

TEST(Od3Sounds, AClipsTransformAppliesToItsTimelinesSounds) {
    Stage stage(movie(tone(Samples(8000, 8000)) + "#tag 15 $tone 00\nsoundTransform = transformOf(0.5, 0);"));
    EXPECT_EQ(side(stage.play(400)).back(), 4000);
}

TEST(Od3Sounds, FadesEndAndWholePercentsStay) {
    // Each of the 301 volumes from -1 to 2 must read back as it was set. The fade then needs the
    // stored value to drop to 0, as 0.9 to the 99th power is still about 0.00003 and an exact
    // product would never end the loop in time.
    Stage stage(movie(R"(
        var t:SoundTransform, changed:Array = [], frames:int = 0;
        for (var i:int = -100; i <= 200; i++) {
            soundTransform = transformOf(i / 100, 0);
            if (soundTransform.volume != i / 100) changed.push(i);
        }
        soundTransform = transformOf(1, 0);
        for (; soundTransform.volume > 0 && frames < 99; frames++) {
            t = soundTransform;
            t.volume *= 0.9;
            soundTransform = t;
        }
        trace(changed.length, frames < 99);)"));
    stage.play(50);
    EXPECT_EQ(stage.trace(), "0 true ");
}

// As the bars of a music player do, while the user's clicks sound.
TEST(Od3Sounds, TheSpectrumStaysWhenAnotherSoundEnds) {
    // The long sound has 2 samples and 99999 rounds, more than 4 seconds, so it outlasts the 40
    // frames. Meanwhile short sounds of 200 samples begin in each frame and some are stopped at
    // once. None of this may give a spectrum that begins with 0, while stopAll must.
    Stage stage(movie(tone(Samples(2, 8000)) + R"(
        channel = new Tone().start(0, 99999);
        var silent:int = 0, frames:int = 0;
        addEventListener("enterFrame", function(e:Event):void {
            if (++frames > 5) {
                SoundMixer.getSpectrum(bytes);
                if (!bytes.readFloat()) silent++;
            }
            new Tone().start(0, 100);
            if (frames % 3 == 0) new Tone().start(0, 99999).stop();
            if (frames == 40) {
                trace(silent);
                SoundMixer.stopAll();
                removeEventListener("enterFrame", arguments.callee);
                after(4, function():void { SoundMixer.getSpectrum(bytes); trace(bytes.readFloat()); });
            }
        });)"));
    stage.play(1200);
    EXPECT_EQ(stage.trace(), "0 0 ");
}

TEST(Od3Sounds, PeaksAndSpectrumShowWhatIsMixed) {
    Stage stage(movie(tone({16384, -16384}) + R"(
        channel = new Tone().start(0, 99999, transformOf(1, -0.5));
        after(5, function():void {
            SoundMixer.getSpectrum(bytes);
            trace(channel.leftPeak.toFixed(2), channel.rightPeak.toFixed(2), bytes.length, bytes.readFloat(), bytes.readFloat());
            bytes.position = 2048;
            trace(bytes.readFloat(), SoundMixer.areSoundsInaccessible());
            channel.stop();
            var at:Number = channel.position;
            after(5, function():void { trace(channel.leftPeak, channel.position == at); });
        });)"));
    stage.play(400);
    // A sample of 16384 is 0.5 of full scale, and pan -0.5 halves the right side to 0.25. The 4096
    // bytes are 1024 floats, the left side first, so the right begins at byte 2048. After stop()
    // the peak is 0 and the position stands still.
    EXPECT_EQ(stage.trace(), "0.50 0.25 4096 0.5 -0.5 0.25 false 0 true ");
}

TEST(Od3Sounds, AFilePlaysThoughStartedBeforeItHasCome) {
    for (const int rate : {44100, 22050}) {
        const Bytes file = encodeMp3(music(rate), rate, "-b 320 --add-id3v2 --tt Song --tc Note");
        Stage stage(movie(R"(
            var sound:Sound = new Sound();
            tell(sound, "open", "id3");
            sound.addEventListener("complete", function(e:Event):void {
                trace(sound.bytesLoaded, sound.bytesTotal, sound.buffering, sound.id3.songname, sound.id3.TIT2, sound.id3.COMM[0]);
            });
            sound.loadSound(new URLRequest("a.mp3"));
            sound.start().addEventListener("soundComplete", function(e:Event):void {
                trace(Math.abs(e.target.position - sound.duration) < 2);
            });
            trace(sound.buffering, sound.id3);)"),
                    {{"a.mp3", file}});
        EXPECT_TRUE(side(stage.play(1500)) == side(decoded(file))) << rate;
        const std::string size = std::to_string(file.size());
        // The first two words show the sound before any of it has come: buffering, and without
        // tags. The rest follows in the order of the events, with soundComplete after the file's
        // own complete.
        EXPECT_EQ(stage.trace(),
                  "true null open id3 id3 " + size + " " + size + " false Song Song Note true ");
    }
}

TEST(Od3Sounds, Failures) {
    // Each case is a script and all that it may trace, and none of them may be heard. Text that is
    // no MP3 still opens and completes, but has no duration and cannot start. A close() while
    // loading drops the events to come, and a second load is refused while the first goes on to
    // its ioError. The last case counts the channels that can play at once: 32 starts succeed
    // before one gives null.
    const struct {
        const char *script, *trace;
    } cases[] = {
        {"load('none.mp3'); tell(s.start(), 'soundComplete');", "ioError "},
        {"load('text.mp3'); after(5, function() { trace(s.duration, id(s.start)); });",
         "open complete 0 2068 "},
        {"load('text.mp3'); s.close(); trace(id(s.close));", "2029 "},
        {"load('none.mp3'); trace(id(function() { load('text.mp3'); }));", "2037 ioError "},
        {"trace(id(s.start), id(s.close), id(function() { s.loadSound(null); }), s.id3, s.extract(bytes, "
         "5));",
         "2068 2029 2007 null 0 "},
        {"trace(id(function() { new SoundChannel(); }), id(function() { soundTransform = null; }));",
         "2012 2007 "},
        {"s.addEventListener('sampleData', function(e) { e.data.length = 80000; }); while (s.start()) "
         "bytes.length++; "
         "trace(bytes.length);",
         "32 "},
    };
    for (const auto& c : cases) {
        Stage stage(movie(std::string(R"(
            var s:Sound = new Sound();
            tell(s, "open", "complete", "ioError");
            function load(url:String):void { s.loadSound(new URLRequest(url)); })") +
                          c.script),
                    {{"text.mp3", Bytes(5000, 'x')}});
        EXPECT_EQ(side(stage.play(300)), Samples()) << c.script;
        EXPECT_EQ(stage.trace(), c.trace) << c.script;
    }
}

TEST(Od3Sounds, ExtractGivesFramesAtTheMixersRateAndGoesOn) {
    Samples samples = ramp(1500);
    // Even values make the frames between two samples whole numbers: between 2 and 4 comes 3.
    for (int16_t& sample : samples) sample = int16_t(sample * 2);
    Stage stage(movie(tone(samples, "0A") + R"(
        var sound:Sound = new Tone();
        function take(frames:int, start:int = -1):void {
            bytes.length = 0;
            var count:int = sound.extract(bytes, frames, start);
            bytes.position = Math.max(0, bytes.length - 4);
            trace(count + ":" + bytes.length + (count ? ":" + bytes.readFloat() * 32768 : ""));
        }
        take(10); take(2000); take(5000); take(1); take(2, 101); take(1, 3000); take(-1, 0);)"));
    stage.play(50);
    // The 1500 samples become 3000 frames at the mixer's rate, of 8 bytes each, and frame n holds
    // n + 1. Without a start, extract goes on where it ended: 10, then 2000, then the 990 that are
    // left, then none. With start 101, two frames end at 103. A start at the end and a negative
    // count give nothing.
    EXPECT_EQ(stage.trace(), "10:80:10 2000:16000:2010 990:7920:3000 0:0 2:16:103 0:0 0:0 ");
}

TEST(Od3Sounds, PiecesJoinToTheWholeAtEveryRate) {
    // Noise shows a wrong neighbour at the seams, where a ramp could hide it. The fixed seed keeps
    // the samples the same in each run.
    std::minstd_rand random(1);
    Samples noise(3000);
    for (int16_t& sample : noise) sample = int16_t(random());
    for (const char* format : {"0E", "0A", "06", "02"}) {
        Stage stage(movie(tone(noise, format) + R"(
            var sound:Sound = new Tone(), whole:ByteArray = new ByteArray(), joined:ByteArray = new ByteArray();
            sound.extract(whole, 3000, 0);
            for (var at:int = 0; at < 3000; at += 300) {
                bytes.length = 0;
                sound.extract(bytes, 300, at);
                joined.writeBytes(bytes);
            }
            var different:int = 0;
            for (var i:int = 0; i < 24000; ++i) if (whole[i] != joined[i]) ++different;
            trace(whole.length, joined.length, different);)"));
        stage.play(50);
        EXPECT_EQ(stage.trace(), "24000 24000 0 ") << format;
    }
}

TEST(Od3Sounds, ListenersSupplySamplesWithoutAGapUntilTheyGiveNone) {
    Stage stage(movie(R"(
        var sound:Sound = new Sound();
        sound.addEventListener("sampleData", function(e:SampleDataEvent):void {
            for (var i:int = e.position; i < Math.min(e.position + 3000, 30000); i++) {
                e.data.writeFloat((i + 1) / 32768);
                e.data.writeFloat(i ? 7 : NaN);
            }
        });
        tell(sound.start(), "soundComplete");
        sound = null;)"));
    const Samples heard = stage.play(1000);
    EXPECT_TRUE(side(heard, 0) == ramp(30000));
    // The right side gets 7 in all frames but the first, and each is cut to the largest sample,
    // 32767. The first is NaN and counts as silence, which leaves 29999 samples.
    EXPECT_TRUE(side(heard, 1) == Samples(29999, 32767));
    EXPECT_EQ(stage.trace(), "soundComplete ");
}

// While the test sleeps nobody takes any sound, as when a device wakes.
TEST(Od3Sounds, SamplesThatListenersSupplyWaitForADeviceThoughAnotherSoundBegins) {
    Stage stage(movie(tone({0}) + R"(
        var sound:Sound = new Sound();
        sound.addEventListener("sampleData", function(e:SampleDataEvent):void {
            for (var i:int = 0; i < 3000; i++) {
                e.data.writeFloat((e.position + i + 1) / 32768);
                e.data.writeFloat(0);
            }
        });
        sound.start();
        stage.addEventListener("mouseDown", function(e:*):void { new Tone().start(); });)"));
    stage.play(10);
    host::sleepMs(200);
    host::sendMouse(host::window(0), {host::MouseInput::kDown, 50, 50, 1});
    // The ramp must still begin with 1. A later number would mean that samples given during the
    // sleep were thrown away when the click started the other sound, which is itself silent.
    EXPECT_EQ(side(stage.play(100)).front(), 1);
}

}  // namespace
