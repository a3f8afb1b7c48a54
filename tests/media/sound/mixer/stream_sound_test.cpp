/*
 * Checks sound that is cut into blocks along a movie's timeline: that it is heard whole and once,
 * and that pictures and sound keep together through jumps, loops, dialogs, printing and slow
 * loading. Most movies here give each frame a block filled with the frame's own number, so a heard
 * sample tells which frame it belongs to. The tests compare that number with the root movie's
 * currentFrame, which counts from 0, so frame 7 of the text is currentFrame 6.
 */
#include <gtest/gtest.h>

#include "media/sound/mp3/mp3_audio_decoder.h"
#include "platform/host/clock.h"
#include "player/core/printing.h"
#include "player/movie/movie.h"
#include "tests/media/sound/stage.h"

namespace {

// The count is what the stream says each frame holds. Tests may give one that does not fit the
// movie's frame rate, to see which of the two sets the pace.
std::string head(int blockFrames) {
    return "#tag 45 0E 0E" + hex(Samples{int16_t(blockFrames)}) + "\n";
}

std::string block(int frames, int value) {
    return "#tag 19" + hex(Samples(frames, int16_t(value))) + "\n";
}

// Each frame's block holds the frame's number, from 1.
std::string frames(int first, int last, int blockFrames) {
    std::string text;
    // The frame break comes before each block but the first, so text placed after frames(1, 2,
    // ...) still belongs to frame 2, and a following frames(3, ...) opens a new frame by itself.
    for (int i = first; i <= last; ++i) text += (i > 1 ? "#frame\n" : "") + block(blockFrames, i);
    return text;
}

// "value*length" for each run of one value, leaving out the steps of a fade.
std::string runs(const Samples& samples) {
    std::string text;
    for (auto at = samples.begin(); at != samples.end();) {
        const auto end = std::find_if(at, samples.end(), [&](int16_t each) { return each != *at; });
        // Runs of 100 samples or fewer are dropped. A fade towards a large value changes at every
        // sample and vanishes, while one towards a small value can leave a long step, as 5*170 in
        // a test below.
        if (end - at > 100) text += std::to_string(*at) + "*" + std::to_string(end - at) + " ";
        at = end;
    }
    return text;
}

TEST(StreamSounds, FadeInAndPlayEachFrameOnce) {
    // The third frame has no block.
    Stage stage("#movie 8 100x100 10\n" + head(4410) + block(4410, 10240) + "#frame\n" + block(4410, 2) +
                "#frame +2\n" + block(4410, 4) + "#frame\n#frame\nstop();\n");
    const Samples heard = side(stage.play(1500));
    // The fade takes 1024 samples, so 10240 rises by 10 a sample. The full value then lasts for
    // the other 4410 - 1024 = 3386 samples of the block.
    EXPECT_EQ(Samples(heard.begin(), heard.begin() + 3), (Samples{10, 20, 30}));
    EXPECT_EQ(runs(heard), "10240*3386 2*4410 0*4410 4*4410 ");
}

TEST(StreamSounds, LeadTheFramesWhateverTheFrameRate) {
    for (int blockFrames : {441, 1764, 4410}) {  // the frame rate asks for 1764
        Stage stage("#movie 8 100x100 25\n" + head(blockFrames) + frames(1, 30, blockFrames));
        stage.play(50);
        int shown = stage.player->rootMovie->currentFrame, sounding = 0;
        while (sounding < 24) {
            sounding = stage.play(1).back();
            const int now = stage.player->rootMovie->currentFrame;
            // True only in the millisecond in which the frame changes, as exchange returns the
            // frame shown before. Within a long block the two numbers may drift apart without
            // harm.
            if (std::exchange(shown, now) != now) {
                ASSERT_NEAR(now + 1, sounding, 2) << blockFrames;
            }
        }
        // Guards against a timeline that stands still, for which the check in the loop would never
        // run.
        EXPECT_GE(shown, 19) << blockFrames;
    }
}

TEST(StreamSounds, FramesThatAreSkippedRunTheirScripts) {
    for (const char* machine : {"8 100x100 5", "10 100x100 5 od3"}) {
        // Seven blocks of 441 samples last 70 ms, while one frame at this rate lasts 200 ms. The
        // timeline must therefore pass over frames to keep up, yet run the scripts of 4 and 5 and
        // obey the stop() in 7.
        Stage stage("#movie " + std::string(machine) + "\n" + head(441) + frames(1, 4, 441) + "trace(4);\n" +
                    frames(5, 5, 441) + "trace(5);\n" + frames(6, 7, 441) + "stop();\n" + frames(8, 60, 441));
        stage.play(450);
        EXPECT_EQ(stage.trace(), "4 5 ");
        EXPECT_EQ(stage.player->rootMovie->currentFrame, 6);
        EXPECT_EQ(side(stage.play(300)), Samples());
    }
}

TEST(StreamSounds, StandWithTheirFramesWhileADialogIsOpen) {
    Stage stage("#movie 8 100x100 10\n" + head(4410) + frames(1, 30, 4410));
    stage.play(1000);
    const int shown = stage.player->rootMovie->currentFrame;
    stage.player->beginModal();
    // These 50 ms are not checked, since a short rest of the sound may still be heard after the
    // dialog opens.
    stage.play(50);
    EXPECT_EQ(side(stage.play(2000)), Samples());
    stage.player->endModal();
    stage.play(100);
    EXPECT_NEAR(stage.player->rootMovie->currentFrame, shown + 1, 1);
    // The sound's numbers start at 1 and currentFrame at 0, so shown + 2 here is the same frame as
    // shown + 1 above.
    EXPECT_NEAR(side(stage.play(10)).back(), shown + 2, 1);
}

// While the test sleeps nobody takes any sound, as when a device wakes.
TEST(StreamSounds, WaitForADeviceWithTheirFramesThoughAnotherSoundBegins) {
    // The note is a single sample of 0, so it starts a second sound without changing the values
    // that are heard.
    Stage stage("#movie 8 100x100 10\n" + rawSound("note", Samples{0}) +
                "var s = new Sound(); s.attachSound('note'); onMouseDown = function() { s.start(); };\n" +
                head(4410) + frames(1, 30, 4410));
    stage.play(10);
    host::sleepMs(300);
    host::sendMouse(host::window(0), {host::MouseInput::kDown, 50, 50, 1});
    // Had the timeline run on through the 300 ms of sleep, a later frame's number would come first
    // here.
    EXPECT_EQ(side(stage.play(100)).front(), 1);
}

// Pages show other frames for a moment, with clips that begin there and others that are made anew afterwards.
TEST(StreamSounds, AreHeardAsEverAfterPrinting) {
    const std::string note = rawSound("note", Samples(44100, 1000)) + "#box b 50 50 FF0000\n";
    // The first two are printed by the host and by a script's PrintJob. In the third, printing
    // passes the frame that removes a sounding clip; in the fourth, it shows a clip with a sound
    // that the stopped movie never reaches by itself.
    const std::string sources[] = {
        head(4410) + frames(1, 30, 4410),
        "_root.onMouseDown = function() { var job = new PrintJob(); job.start(); job.addPage(0, null, null, "
        "3);\n"
        "job.addPage(0, null, null, 20); job.send(); };\n" +
            head(4410) + frames(1, 30, 4410),
        note +
            "#clip music\n#place b - 1\n#tag 15 $note 04 63 00\n#frame +20\n#end\nstop();\n"
            "#place music - 1\n#frame +4\n#remove 1\n",
        note + "#clip beep\n#place b - 1\n#tag 15 $note 00\n#end\nstop();\n#frame +4\n#place beep - 1\n"};
    for (const std::string& source : sources) {
        // One recording without printing and one with it, both of the second after the first. They
        // must agree in every sample, so printing may neither shift, cut nor add any sound.
        Samples heard[2];
        for (const bool prints : {false, true}) {
            Stage stage("#movie 8 100x100 10\n" + source);
            stage.play(1000);
            host::answer(0, {});
            if (prints && source.starts_with("_root"))
                host::sendMouse(host::window(0), {host::MouseInput::kDown, 50, 50, 1});
            else if (prints)
                printMovie(*stage.player, nullptr, kPrintAllFrames);
            // The bool counts as 0 or 1, so this also makes sure that the printing run did print,
            // without which the comparison below would prove nothing.
            EXPECT_EQ(host::printed().size(), prints);
            heard[prints] = stage.play(1000);
        }
        EXPECT_TRUE(heard[false] == heard[true]) << source;
    }
}

TEST(StreamSounds, GoOnFromWhereAScriptSendsTheTimeline) {
    // Clears its own interval first, so it goes on just once, 250 ms after the timeline has
    // stopped.
    const std::string goOnLater =
        "var id = setInterval(function() { clearInterval(id); gotoAndPlay(_currentframe); }, 250);";
    // Of the second frame and of the sixth.
    const std::pair<std::string, std::string> scripts[] = {
        {"gotoAndPlay(6);", ""},
        {"gotoAndStop(6); play();", ""},
        {"gotoAndStop(6);", goOnLater},
        {"gotoAndPlay(6);", "stop(); " + goOnLater},
        {"for (var i = 0; i < 50; i++) gotoAndPlay(i % 2 ? 6 : 5);", ""}};
    // The first text goes into frame 2 and the second into frame 6. In the last pair, fifty jumps
    // run in one frame and only the final one, to frame 6, may count.
    for (const auto& [jump, there] : scripts) {
        Stage stage("#movie 8 100x100 10\n" + head(4410) + frames(1, 2, 4410) + jump + "\n" +
                    frames(3, 6, 4410) + there + "\n" + frames(7, 8, 4410) + "#frame +2\ngotoAndStop(4);\n");
        const std::string heard = runs(side(stage.play(1500)));
        // The 5*170 is no block but the fade towards 6: with fractions dropped, 6 * k / 1024 is 5
        // for k from 854 to 1023, which is 170 samples. Frame 6 is thus heard from its beginning,
        // fade included.
        EXPECT_TRUE(heard.ends_with(" 5*170 6*3386 7*4410 8*4410 ")) << jump << there << heard;
        // Frame 4 is passed over by the jump and later stopped on by frame 10. Neither may play
        // its block.
        EXPECT_EQ(heard.find(" 4*4410"), heard.npos) << heard;
    }
}

// As while more of a cartoon loads.
TEST(StreamSounds, MakeNoDroneWhileAScriptWaits) {
    Stage stage("#movie 8 100x100 10\nvar waits = 0;\n" + head(4410) + frames(1, 5, 4410) +
                "if (waits++ < 10) gotoAndPlay(4);\n" + frames(6, 8, 4410) + "#frame\nstop();\n");
    const Samples heard = side(stage.play(2500));
    // Frame 5 sends the timeline back to 4 ten times, yet block 4 may be heard just once. The
    // tolerance covers the fade towards 5, whose step of value 4 is about 204 samples long.
    EXPECT_NEAR(double(std::ranges::count(heard, 4)), 4410, 500);
    EXPECT_TRUE(runs(heard).ends_with(" 5*3386 6*4410 7*4410 8*4178 ")) << runs(heard);
}

// Else the timeline falls behind others that the same click sends.
TEST(StreamSounds, HoldNoFrameToWhichAClickSendsTheTimeline) {
    constexpr int kPeriod = 100, kDeviceBuffer = 25;  // milliseconds
    // Clicks at ten moments spread over one frame's time, since the result could depend on how far
    // the current frame has got.
    for (int phase = 0; phase < kPeriod; phase += 10) {
        Stage stage("#movie 8 100x100 10\nonMouseDown = function() { gotoAndPlay(10); };\n" + head(4410) +
                    frames(1, 30, 4410));
        stage.play(200 + phase);
        host::sendMouse(host::window(0), {host::MouseInput::kDown, 50, 50, 1});
        stage.play(kPeriod);
        // The click goes to frame 10, which is currentFrame 9; one period later the timeline must
        // already be one further on, without waiting for its sound.
        EXPECT_EQ(stage.player->rootMovie->currentFrame, 10) << phase;
        while (stage.player->rootMovie->currentFrame < 15) stage.play(1);
        int late = 0;
        while (stage.play(1).back() < 16) ++late;
        // The sound may follow the picture by one frame and the device's buffer at the most, 125
        // ms together.
        EXPECT_LE(late, kPeriod + kDeviceBuffer) << phase;
    }
}

TEST(StreamSounds, HoldNoTimelineThatAScriptSilencesInEachFrame) {
    Stage stage("#movie 8 100x100 10\nvar s = new Sound(this); onEnterFrame = function() { s.stop(); };\n" +
                head(4410) + frames(1, 30, 4410));
    stage.play(1000);
    EXPECT_EQ(side(stage.play(1000)), Samples());
    // Two seconds at 10 frames each come to about currentFrame 19, so the timeline keeps its own
    // pace when the stream is silenced in each frame.
    EXPECT_NEAR(stage.player->rootMovie->currentFrame, 19, 1);
}

TEST(StreamSounds, ALoopLosesNothing) {
    Stage stage("#movie 8 100x100 10\n" + head(4410) + frames(1, 3, 4410));
    const Samples heard = side(stage.play(3000));
    // Three seconds hold ten rounds of three frames, the last of which may not be heard to its
    // end. Losing a quarter of the block in each round would leave 7.5 blocks, below the 8.6 that
    // are needed.
    EXPECT_NEAR(double(std::ranges::count(heard, 3)), 9.6 * 4410, 4410);
}

// Its end may still be heard when the first frames come, which have none.
TEST(StreamSounds, ALoopKeepsItsSilentFramesWheneverAScriptSendsTheTimeline) {
    // Moves the jump in steps of 3 ms over one frame of 33 ms, so that it falls on different
    // points of the sound that is still waiting to be heard.
    for (int phase = 0; phase < 33; phase += 3) {
        Stage stage(
            "#movie 8 100x100 30\nif (!sent) setTimeout(function() { sent = true; gotoAndPlay(8); }, " +
            std::to_string(270 + phase) + ");\n#frame +3\n" + head(1470) + block(1470, 4) +
            frames(5, 10, 1470));
        // Overlapping blocks add up: the end of 10 together with the beginning of 4 would give 14.
        EXPECT_EQ(std::ranges::max(stage.play(1000)), 10) << phase;  // never two of it at once
    }
}

TEST(StreamSounds, Mp3BlocksAreOneSoundAfterTheirLatency) {
    const Bytes file = encodeMp3(music(30000), 44100);
    std::string movie =
        "#movie 8 100x100 25\n#tag 18 2F 2F E4 06 7D 06\n";  // 1764 a frame, 1661 to pass over
    std::span<const uint8_t> rest = file;
    Mp3FrameFinder finder;
    for (int frame = 0; !rest.empty(); ++frame) {
        Bytes data;
        int samples = 0;
        // The blocks hold 0, 1, 2 and 3 MP3 frames in turn, so their lengths never fit the movie's
        // frames one by one. The sound must still run on without a seam.
        for (int i = 0; i < frame % 4 && !rest.empty(); ++i, samples += 1152) {
            std::ranges::copy(finder.next(rest), std::back_inserter(data));
        }
        // The first block has no frames and asks for silence.
        movie +=
            "#tag 19" + hex(Samples{int16_t(samples), int16_t(frame ? 0 : -2000)}) + hex(data) + "\n#frame\n";
    }
    Mp3AudioDecoder decoder;
    decoder.begin({.format = {0x2F}, .data = file, .seekSamples = 1661}, true);
    Samples expected(2 * 25000);
    decoder.decode(expected.data(), 25000);
    const Samples heard = Stage(movie).play(700);
    // The 2000 frames of silence that the first block asks for come before the music and hide the
    // fade, so the music can be compared exactly from its first sample. All of it ends at frame
    // 28024, within the 30870 of 700 ms.
    EXPECT_TRUE(std::equal(expected.begin(), expected.end(), &heard[2 * (1024 + 2000)]));
}

TEST(StreamSounds, PicturesStayWithMp3HoweverLongItPlays) {
    // At 60 frames a second each has 183.75 samples, of which the head names 183.
    constexpr int kRate = 11025, kFrames = 1200;
    Samples beats(2 * kRate * kFrames / 60);
    // Two loud beats in silence, 17 seconds apart. Counting 183 samples a frame instead of 183.75
    // would put the second about four frames off.
    for (const int second : {2, 19}) std::fill_n(&beats[size_t(2 * kRate * second)], 4000, int16_t(20000));
    const Bytes file = encodeMp3(beats, kRate);
    std::string movie = "#movie 8 100x100 60\n#tag 18 27 27 B7 00 51 04\n";
    std::span<const uint8_t> rest = file;
    Mp3FrameFinder finder;
    for (int frame = 0, samples = 0; frame < kFrames; ++frame) {
        Bytes data;
        const int before = samples;
        // Adds MP3 frames until the sound so far covers the end of this movie frame. The first
        // block gets one of 576 samples, the next two get none, and the fourth gets another.
        // Multiplying by 60 keeps the sum in whole numbers, so no error builds up.
        for (; samples * 60 < (frame + 1) * kRate && !rest.empty(); samples += 576)
            std::ranges::copy(finder.next(rest), std::back_inserter(data));
        movie += "#tag 19" + hex(Samples{int16_t(samples - before), 0}) + hex(data) + "\n#frame\n";
    }
    Stage stage(movie + "stop();");
    std::vector<int> seen;  // with each beat
    for (int ms = 0, heardAt = -1000; ms < 20000; ++ms) {
        if (std::ranges::none_of(stage.play(1), [](int16_t sample) { return sample > 9000; })) continue;
        // A beat is loud for many milliseconds in a row; only one that follows more than 500 ms of
        // quiet is new. Starting heardAt at -1000 lets the first beat count whenever it comes.
        if (ms - heardAt > 500) seen.push_back(stage.player->rootMovie->currentFrame);
        heardAt = ms;
    }
    ASSERT_EQ(seen.size(), 2u);
    EXPECT_NEAR(seen[1] - seen[0], 17 * 60, 1);
}

TEST(StreamSounds, WaitForAMovieThatIsStillArriving) {
    const Bytes movie = odc::buildMovie("#movie 8 100x100 10\n" + head(4410) + "_soundbuftime = 1;\n" +
                                        frames(1, 30, 4410) + "#frame +2\nstop();")
                            .bytes;
    Stage stage("");
    Movie* root = stage.player->openLevel(0);
    root->url = stage.player->url;
    size_t sent = 0;
    // Sends only the bytes between the last call's end and upTo, so the calls must go upwards
    // through the file.
    auto arrive = [&](size_t upTo) { root->pushData(&movie[sent], uint32_t(upTo - sent)), sent = upTo; };
    // A block is 4410 samples of two bytes, so 8900 bytes are a little more than one frame. Five
    // frames are half a second of sound, less than the one second that _soundbuftime asks for, and
    // nothing may start.
    arrive(5 * 8900);
    EXPECT_EQ(side(stage.play(1000)), Samples());
    EXPECT_EQ(root->currentFrame, 0);
    arrive(12 * 8900);
    Samples heard = side(stage.play(3000));
    EXPECT_EQ(heard.back(), 12);
    arrive(15 * 8900);  // too little to go on
    EXPECT_EQ(side(stage.play(1000)), Samples());
    EXPECT_NEAR(root->currentFrame, 12, 1);
    // Eleven frames now wait, more than a second, and the sound goes on with 13, the very next
    // block.
    arrive(23 * 8900);
    heard = side(stage.play(3000));
    EXPECT_TRUE(runs(heard).starts_with("13*4410 14*4410 ")) << runs(heard);
    EXPECT_EQ(heard.back(), 23);
    // Only seven blocks are left, less than a second, but as the file is complete there is nothing
    // more to wait for.
    arrive(movie.size());
    heard = side(stage.play(500));
    EXPECT_TRUE(runs(heard).starts_with("24*4410 25*4410 ")) << runs(heard);
    EXPECT_NEAR(root->currentFrame + 1, heard.back(), 1);
}

}  // namespace
