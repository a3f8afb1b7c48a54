/*
 * Plays films in a simulated cinema and checks pictures, sound and status codes against the clock.
 * A test gives Cinema a script and, where it needs them, files put together from tags in memory;
 * cinema.play then moves the time on and returns the sound of that stretch, while pixel,
 * pictureNumber and trace tell what has been shown and reported. Many of the made films carry
 * their position in their content: picture n has the pixel value n, and the sound beside it has
 * the level 100 * n, so both can be compared with each other and with the time.
 */
#include <malloc.h>

#include <random>

#include "media/capture/voice_encoder.h"
#include "memory/sanitizers.h"
#include "platform/headless/state.h"
#include "platform/host/clock.h"
#include "tests/net/streaming/cinema.h"

namespace {

// What a film reports when it plays from start to end with no seek. Every code has a space behind
// it, as in the trace.
constexpr const char* kWholePlay = "Play.Start Buffer.Full Buffer.Flush Buffer.Empty Play.Stop ";

// Counts the steps from below zero to zero or above, one for each wave, so a second of sound gives
// its frequency in hertz. Fewer than two samples give 0.
int crossings(const Samples& samples) {
    int count = 0;
    for (size_t i = 1; i < samples.size(); ++i) count += samples[i - 1] < 0 && samples[i] >= 0;
    return count;
}

TEST(Playing, showsEveryPictureInOrderAndInItsColours) {
    // The stripe is the same samples in both; only the second names its matrix. The first decodes its key
    // frame two pictures before it is shown.
    const struct {
        // keyFrame is the time of the second seek point as the script prints it. In film.mp4
        // pictures last 0.04 s, so the key frame at 0.72 is shown at 0.72 + 2 * 0.04 = 0.8, as
        // picture 20; the seeks further down rely on this.
        const char *name, *keyFrame, *width;
        int red;
    } films[] = {{"film.mp4", "0.72", "64", 0xFF0000}, {"tail.mov", "0.8", "50", 0xE90002}};
    for (const auto& [name, keyFrame, width, red] : films) {
        Cinema cinema(std::string("ns.play('") + name + R"(');
            ns.onMetaData = function(info) { trace(info.videocodecid + "/" + info.seekpoints[1].time); };
            on["Play.Stop"] = function() { trace([screen.width, ns.totalFrames, ns.info.droppedFrames, ns.videoCodecID]); };)");
        EXPECT_EQ(cinema.picturesDuring(2400), numbers(0, 49)) << name;
        EXPECT_TRUE(isNear(cinema.pixel(10, 47), red)) << name;
        EXPECT_EQ(cinema.trace(), std::string("Play.Start avc1/") + keyFrame +
                                      " Buffer.Full Buffer.Flush Buffer.Empty Play.Stop " + width +
                                      ",50,0,7 ");
    }
}

TEST(Playing, soundsAacAndMp3) {
    for (const std::string name : {"film.mp4", "tail.mov"}) {
        Cinema cinema("ns.play('" + name + "');");
        // Leaves out the beginning, so that the next second holds nothing but the steady 1000 Hz
        // tone. After 2300 ms in all the film is over and no sound may be left.
        cinema.play(500);
        EXPECT_NEAR(crossings(side(cinema.play(1000))), 1000, 2) << name;
        cinema.play(800);
        EXPECT_TRUE(side(cinema.play(100)).empty()) << name;
    }
}

std::string levelFilm() {
    std::string tags;
    // Three seconds of picture and sound in steps of 100 ms. The level is constant and not zero,
    // so a gap in the sound shows as zeros.
    for (int i = 0; i < 30; ++i) tags += zmsTag(9, i * 100, flatScreenFrame(1)) + levelSound(i * 100, 1000);
    return zmsFile(tags);
}

TEST(Playing, soundsOnWhileALargePhotoAppears) {
    for (const std::string name : {"film.mp4", "level"}) {
        Cinema cinema("ns.play('" + name + "');", {file("level", levelFilm())});
        cinema.play(500);
        // For 450 ms the clock runs and sound is pulled, but the player itself gets no turn, as
        // when it is busy with a large photo.
        for (int ms = 0; ms < 450; ++ms) {
            host::moveClock(1000);
            host::pullSound();
        }
        const Samples heard = side(cinema.play(550));
        if (name == "level") {
            EXPECT_EQ(std::ranges::count(heard, 0), 0);
        } else {
            // The sound pulled during the 450 ms counts as well: with the 550 ms after it that
            // makes one second, hence 1000 waves.
            EXPECT_NEAR(crossings(heard), 1000, 2);
        }
    }
}

// Sound is decoded further ahead, but scripts see what the pictures need.
TEST(Playing, bufferIsNoLongerForTheSoundAlone) {
    // tell runs at one second and again at the flush, and adds one "true" to the trace each time
    // if less than 0.35 s is reported as buffered.
    Cinema cinema(R"(
        function tell() { trace(ns.bufferLength < 0.35); }
        ns.play('level');
        at(1000, tell);
        on["Buffer.Flush"] = tell;)",
                  {file("level", levelFilm())});
    cinema.play(3500);
    EXPECT_EQ(cinema.trace(), "Play.Start Buffer.Full true Buffer.Flush true Buffer.Empty Play.Stop ");
}

TEST(Playing, voiceKeepsItsPitchAndItsTime) {
    constexpr int kPacket = 512, kToneHz = 500, kSeconds = 5;
    for (const SoundFormat format : {SoundFormat{0x52}, {0x42}}) {
        const auto encoder = VoiceEncoder::create(format);
        Samples voice = tone(kSeconds * format.rate(), double(kToneHz) / format.rate());
        std::string tags;
        // Goes on in whole packets and leaves out a shorter rest at the end. The time of a packet
        // comes from its first sample: at 8000 samples a second the one at 1024 would be stamped
        // 128 ms.
        for (size_t at = 0; at + kPacket <= voice.size(); at += kPacket) {
            // The body of a sound tag begins with its format byte, and the encoded voice follows
            // it.
            Bytes payload{format.word};
            encoder->encode(std::span(voice).subspan(at, kPacket), 8, payload);
            tags += zmsTag(8, int32_t(at) * 1000 / format.rate(), std::string(asText(payload)));
        }
        Cinema cinema("ns.play('voice');", {file("voice", zmsFile(tags))});
        cinema.play(500);
        // Four seconds at 500 Hz are 2000 waves. A wrong rate would change the pitch and a lost
        // packet the count; both would miss this by more than one.
        EXPECT_NEAR(crossings(side(cinema.play(4000))), 4 * kToneHz, 1) << int(format.codec());
    }
}

TEST(Playing, picturesFollowTheSoundOverGapsPausesAndSeeks) {
    std::string tags;
    for (int i = 0; i < 40; ++i) {
        tags += zmsTag(9, i * 100, flatScreenFrame(uint32_t(i + 1)));
        // Leaves the film silent up to picture 2 and from picture 9 to 13, so the pictures must
        // find their time without sound and meet it again afterwards.
        if (i > 1 && (i < 8 || i > 12)) tags += levelSound(i * 100, int16_t(100 * (i + 1)));
    }
    Cinema cinema(R"(ns.play("a.zms");
        at(1500, function() { ns.pause(); });
        at(1830, function() { ns.pause(); });
        at(2300, function() { ns.seek(3); });
        at(2600, function() { %StopSounds(); });)",
                  {file("a.zms", zmsFile(tags))});
    // Where the sound changes its level, the picture changes too.
    std::map<int, int> heardAt, seenAt;
    for (int ms = 0; ms < 3600; ++ms) {
        const Samples heard = side(cinema.play(1));
        // Takes a millisecond whose first and last samples are the same full hundred, which passes
        // over changes between two levels. emplace keeps the first time at which a number turns
        // up.
        if (!heard.empty() && heard.back() % 100 == 0 && heard.front() == heard.back())
            heardAt.emplace(heard.back() / 100, ms);
        seenAt.emplace(cinema.pixel(), ms);
    }
    // These pictures lie behind the silent start, the gap, the pause, the seek and %StopSounds, so
    // the two must be together again after each of them. Picture 36, for one, is due at about 2800
    // ms, after %StopSounds at 2600.
    for (const int picture : {4, 8, 14, 17, 19, 32, 36, 40}) {
        ASSERT_TRUE(heardAt.contains(picture)) << picture;
        EXPECT_NEAR(seenAt[picture], heardAt[picture] + 10, 30) << picture;
    }
    // At 2300 ms the film has stood for 330 ms and is at 1970, at picture 20. The seek to 3 s goes
    // on at picture 31, so 25 is never reached.
    EXPECT_FALSE(seenAt.contains(25) || heardAt.contains(25));
}

TEST(Playing, aFilmThatWasCutBeginsAtItsCutAndInTime) {
    Cinema cinema(
        "ns.play('cut.mp4'); on['Play.Stop'] = function() { trace('dropped ' + ns.info.droppedFrames); };");
    std::vector<int> seen;
    std::map<int, int> seenAt;
    int heardAt = 0;
    for (int ms = 0; ms < 1000; ++ms) {
        const Samples heard = side(cinema.play(1));
        // 0 stands for "not heard yet"; the first loud sample sets the time, which must be that of
        // picture 40.
        if (!heardAt && std::ranges::any_of(heard, [](int sample) { return std::abs(sample) > 1000; }))
            heardAt = ms;
        // pictureNumber is negative while there is no picture. A number enters the list when it is
        // first seen, so the list tells the order of appearance.
        if (cinema.pictureNumber() >= 0 && seenAt.emplace(cinema.pictureNumber(), ms).second)
            seen.push_back(cinema.pictureNumber());
    }
    EXPECT_EQ(seen, numbers(33, 49));
    EXPECT_NEAR(seenAt[40], heardAt, 30);
    EXPECT_TRUE(cinema.trace().ends_with("dropped 0 "));
}

// Also while it goes round and round, on a computer that is not quite punctual.
TEST(Playing, aFilmOfTheMoviesOwnRateShowsAllItsPictures) {
    for (const int rate : {25, 30}) {
        std::string tags;
        // Times are rounded down to whole milliseconds: at 30 pictures a second they are 0, 33,
        // 66, 100 and so on, not quite evenly spaced.
        for (int i = 0; i < rate; ++i) tags += zmsTag(9, i * 1000 / rate, flatScreenFrame(uint32_t(i + 1)));
        std::string movie = Cinema::source(R"(ns.play("a"); on["Play.Stop"] = function() { ns.seek(0); };
            at(4000, function() { trace("dropped " + ns.info.droppedFrames); });)");
        // Gives the movie the frame rate of the film, so there is one frame for each picture and
        // none to spare.
        movie.replace(movie.find("100 50"), 6, "100 " + std::to_string(rate));
        Cinema cinema(Cinema::Whole{movie}, {file("a", zmsFile(tags))});
        std::minstd_rand random;
        for (int ms = 0; ms < 4000; ++ms) {
            cinema.play(1);
            // In about one step out of three the clock gets an extra millisecond. The generator
            // has its default seed, so each run has the same delays.
            host::sleepMs(random() % 3 == 0);
        }
        EXPECT_NE(cinema.trace().find(" dropped 0 "), std::string::npos) << rate;
    }
}

TEST(Playing, findsThePicturesBehindTheLastKeyFrame) {
    constexpr char kInterFrame = 0x23;
    std::string tags;
    for (int i = 0; i < 30; ++i) {
        std::string picture = flatScreenFrame(uint32_t(i + 1));
        // Leaves key frames at pictures 1 and 21, at 0 s and 2 s. The others are marked as
        // depending on the pictures before them, so a seek cannot land there.
        if (i % 20) picture[0] = kInterFrame;
        tags += zmsTag(9, i * 100, picture) + levelSound(i * 100, int16_t(100 * (i + 1)));
    }
    // The seek to 2.5 lands on the key frame at 2 s. The one to 4 lies past the end, and the
    // number behind the exclamation mark is the last place that a seek can reach, here 2. A movie
    // of version 7 hears of neither.
    const std::pair<int, std::string> versions[] = {
        {7, "Play.Start Buffer.Full Buffer.Full Play.Stop "},
        {8, "Play.Start Buffer.Full Seek.Notify Buffer.Full Seek.InvalidTime!2 Play.Stop "}};
    for (const auto& [version, statuses] : versions) {
        Cinema cinema(
            R"(ns.play("a"); at(300, function() { ns.seek(2.5); }); at(600, function() { ns.seek(4); });)",
            {file("a", zmsFile(tags))}, version);
        cinema.play(340);
        EXPECT_EQ(cinema.pixel(), 21u);
        // The sound must have gone to the same place as the picture: 200 ms after the check at 2 s
        // the level is near 2200.
        EXPECT_NEAR(side(cinema.play(200)).back(), 2200, 200);
        cinema.play(400);
        EXPECT_EQ(cinema.trace(), statuses);
    }
}

// Encoders write them in any order.
TEST(Playing, soundMayLieFarFromItsPicturesInTheFile) {
    for (const int apart : {-20, -5, 5, 20}) {  // tenths of a second
        std::string tags;
        // Walks through the order in the file, in tenths of a second. With apart = 20 the first
        // sound is written beside picture 20, two seconds behind its own; with -20 the walk begins
        // at -20 and writes twenty sounds before the first picture. The upper end leaves room for
        // all 40 of both, and the time stamps stay right whatever the order.
        for (int i = std::min(apart, 0); i < 40 + std::abs(apart); ++i) {
            if (i >= 0 && i < 40) tags += zmsTag(9, i * 100, flatScreenFrame(uint32_t(i + 1)));
            if (const int sound = i - apart; sound >= 0 && sound < 40)
                tags += levelSound(sound * 100, int16_t(100 * (sound + 1)));
        }
        Cinema cinema("ns.play('a');", {file("a", zmsFile(tags))});
        cinema.play(200);
        for (int ms = 0; ms < 3000; ms += 50) {
            const Samples heard = side(cinema.play(50));
            ASSERT_FALSE(heard.empty());
            EXPECT_FALSE(std::ranges::count(heard, 0)) << apart << " at " << ms;
            // The level divided by 100 is the number of the picture that belongs to it; one more
            // or less is allowed at the change.
            EXPECT_NEAR(heard.back() / 100, cinema.pixel(), 1) << apart << " at " << ms;
        }
    }
}

// Encoders keep back the last sound before a pause, and write it seconds later.
TEST(Playing, lateRestsOfSoundHoldUpNoPictures) {
    std::string tags;
    for (int i = 0; i < 150; ++i) {
        tags += zmsTag(9, i * 100, flatScreenFrame(uint32_t(i + 1)));
        if (i < 19) tags += levelSound(i * 100, 1000);
        // A sound for 1.9 s lies in the file beside the picture of 12 s, just where the seek
        // begins to read. Taken for the present time it would hold the pictures back.
        if (i == 120) tags += levelSound(1900, 1000);
    }
    Cinema cinema(R"(ns.play("a");
        at(500, function() { ns.seek(12); });
        at(1500, function() { trace(Math.round(ns.time)); });)",
                  {file("a", zmsFile(tags))});
    cinema.play(1600);
    // The seek comes at 500 ms, so at 1600 ms the film is at 12 + 1.1 = 13.1 s, near picture 131.
    EXPECT_NEAR(cinema.pixel(), 131, 3);
    EXPECT_TRUE(cinema.trace().ends_with(" 13 "));
}

TEST(Playing, slidesShowWhenTheyAreDueAndTheSoundPlaysToItsEnd) {
    // The second stop must not seek again, or the film would never end. Both stops report 6, the
    // end of the sound, though the last slide began long before.
    Cinema cinema(R"(ns.play('slides.mp4'); var stops = 0;
        on["Play.Stop"] = function() { trace(Math.round(ns.time)); if (!stops++) ns.seek(4.5); };)");
    for (int slide = 0; slide < 4; ++slide) {
        // Looks at 150, 1150, 2150 and 3150 ms, shortly after a slide is due, so one that comes
        // late or early is noticed.
        cinema.play(slide ? 950 : 150);
        EXPECT_EQ(cinema.pictureNumber(), slide);
        cinema.play(50);
    }
    cinema.play(5000);
    EXPECT_EQ(cinema.pictureNumber(), 3);
    EXPECT_EQ(cinema.trace(),
              "Play.Start Buffer.Full Buffer.Flush Buffer.Empty Play.Stop 6 "
              "Seek.Notify Buffer.Full Buffer.Flush Buffer.Empty Play.Stop 6 ");
}

TEST(Playing, aSeekFindsTheSoundBehindTheLastPicture) {
    std::string tags = zmsTag(9, 0, flatScreenFrame(5));
    for (int i = 0; i < 30; ++i) tags += levelSound(i * 100, int16_t(100 * (i + 1)));
    // The length is given because the bytes contain zeros, at which a plain C string would end.
    tags += zmsTag(9, 0, std::string("\x17\2\0\0\0", 5));  // the end of the pictures
    Cinema cinema("ns.play('a.zms'); at(500, function() { ns.seek(2); });", {file("a.zms", zmsFile(tags))});
    cinema.play(700);
    // The seek to 2 s at 500 ms puts the film at 2.3 s by 800 ms. There is no picture near that
    // place, so the sound alone must lead there while the one picture stays.
    EXPECT_NEAR(side(cinema.play(100)).back(), 2300, 200);
    EXPECT_EQ(cinema.pixel(), 5u);
}

TEST(Playing, standsWhilePausedAndShowsWhereItStands) {
    // The seek to 1.7 comes while the stream is paused. It lands on the key frame at 1.52, which
    // is shown as picture 40 since 1.52 + 0.08 = 1.6, and the time stays there until the pause
    // ends.
    Cinema cinema(R"(ns.play("film.mp4"); ns.pause();
        at(300, function() { trace(ns.time); ns.seek(1.7); });
        at(600, function() { trace(ns.time); ns.pause(false); });)");
    EXPECT_TRUE(side(cinema.play(280)).empty());
    EXPECT_EQ(cinema.pictureNumber(), 0);
    EXPECT_TRUE(side(cinema.play(280)).empty());
    EXPECT_EQ(cinema.picturesDuring(800), numbers(40, 49));
    EXPECT_EQ(cinema.trace(),
              "Play.Start Buffer.Full 0 Seek.Notify Buffer.Full Buffer.Flush 1.52 Buffer.Empty Play.Stop ");
}

TEST(Playing, seeksFromAnyHandler) {
    Cinema early(R"(ns.play("film.mp4"); on["Play.Start"] = function() { ns.seek(0.9); };)");
    // An early seek waits for the first full buffer, so the first picture shows until the reader has caught
    // up.
    std::vector<int> seen = early.picturesDuring(1600);
    if (!seen.empty() && seen.front() == 0) seen.erase(seen.begin());
    // 0.9 lies behind the key frame of picture 20 and before the next one, so the film goes on at
    // 20.
    EXPECT_EQ(seen, numbers(20, 49));
}

TEST(Playing, beginsAgainAfterItsEnd) {
    // A seek to NaN goes to the beginning. The handlers are thrown away first, or the second end
    // would start the film a third time.
    Cinema cinema(R"(ns.play("film.mp4"); on["Play.Stop"] = function() { on = {}; ns.seek(NaN); };)");
    std::vector<int> twice = numbers(0, 49);
    for (const int number : numbers(0, 49)) twice.push_back(number);
    EXPECT_EQ(cinema.picturesDuring(4800), twice);
}

TEST(Playing, tellsWhatGoesWrongAndPlaysOn) {
    const std::string film = mediaFile("film.mp4"), blues = zmsFile(bluePictures(5));
    std::string damaged = film, silent = film;
    // Spares the first 3000 bytes and then spoils one byte in 37, so the film still opens and has
    // faults all through its pictures and sound.
    for (size_t at = 3000; at < damaged.size(); at += 37) damaged[at] ^= 0x55;
    // Gives both tracks unknown types of the same length, which keeps the sizes and offsets in the
    // file right. The search starts at byte 40 because "avc1" can also stand in the list of brands
    // at the front.
    for (const char* type : {"avc1", "mp4a"}) silent.replace(silent.find(type, 40), 4, "what");
    // The script runs directly behind ns.play('a'), so where it calls play or publish again, the
    // statuses are those of the later call.
    const struct {
        std::string bytes, script, statuses;
    } cases[] = {
        {"", "ns.play('none.mp4')", "Play.StreamNotFound! "},
        {"", "ns.play('http://localhost/a')", "Play.StreamNotFound! "},
        {"<html>Moved</html>", "", "Play.StreamNotFound! "},
        {film.substr(0, 1000), "", "Play.FileStructureInvalid "},
        {silent, "", "Play.NoSupportedTrackFound "},
        {film.substr(0, 7000), "", kWholePlay},
        {damaged, "", kWholePlay},
        {blues.substr(0, blues.size() - 9), "", kWholePlay},
        {zmsFile(""), "", "Play.Start Play.Stop "},
        {zmsFile(zmsTag(9, 0, "") + zmsTag(9, 0, "\x1F?") + zmsTag(8, 0, "\xFF?") + zmsTag(77, 0, "?") +
                 zmsTag(18, 300, "\xFF")),
         "", kWholePlay},
        {film, "at(200, function() { ns.seek(9); })",
         "Play.Start Buffer.Full Seek.InvalidTime!1.52 Play.Stop "},
        {zmsFile(bluePictures(20)), "at(200, function() { ns.seek(9); })",
         "Play.Start Buffer.Full Seek.InvalidTime!1.9 Play.Stop "},
        {blues, "ns.publish('me')", "Publish.BadName! "},
        {blues, "ns.play(false)", ""},
        {blues, "on['Play.Start'] = function() { ns.close(); }", "Play.Start "},
        {blues, "on['Play.Start'] = function() { nc.close(); }", "Play.Start Buffer.Full "},
        {blues, "nc.close(); ns.play('a')", ""},
        {"", "delete ns.onStatus; System.onStatus = function(info) { trace(info.code); }",
         "NetStream.Play.StreamNotFound "},
    };
    // The word "on" at 2500 ms shows that the movie still runs after the fault, and that the
    // expected statuses came before it and none after.
    for (const auto& c : cases) {
        Cinema cinema("ns.play('a');" + c.script + "; at(2500, function() { trace('on'); });",
                      {file("a", c.bytes)});
        cinema.play(2600);
        EXPECT_EQ(cinema.trace(), c.statuses + "on ") << &c - cases;
    }
}

TEST(Playing, dropsPicturesThatAreLateAndThoseOfSeekMode) {
    // A picture and a sound between the two marks of seek mode, start and end. Neither value 99
    // nor level 999 may come out.
    std::string tags = zmsTag(9, 0, std::string("\x53\0", 2)) + zmsTag(9, 0, flatScreenFrame(99)) +
                       levelSound(0, 999) + zmsTag(9, 0, "\x53\1");
    // 200 pictures a second from 100 to 595 ms, more than can be shown. The shown and the dropped
    // ones must add up to 100, so those of seek mode count as neither, and the last picture must
    // be seen.
    for (int i = 0; i < 100; ++i) tags += zmsTag(9, 100 + i * 5, flatScreenFrame(uint32_t(100 + i)));
    Cinema cinema(
        "ns.play('a'); on['Play.Stop'] = function() { trace(ns.totalFrames + ns.info.droppedFrames); "
        "trace(ns.currentFps); };",
        {file("a", zmsFile(tags))});
    for (int i = 0; i < 80; ++i) {
        EXPECT_TRUE(side(cinema.play(10)).empty());
        EXPECT_NE(cinema.pixel(), 99u);
    }
    EXPECT_EQ(cinema.pixel(), 199u);
    EXPECT_EQ(cinema.trace(), kWholePlay + std::string("100 26 "));
}

TEST(Playing, callsTheHandlersThatDataNameButNotTheStreamsOwn) {
    // An AMF0 number: the marker 0 and then the double 5.
    const std::string five = fromHex("00 4014000000000000");
    // The first three names are methods that the stream itself has, and the fourth tag has no name
    // at all; none of them may do anything. The handler that the movie wrote is called twice, with
    // 5 and "x" at 0.4 s and without arguments at 0.6 s.
    const std::string tags = zmsTag(18, 0, amfString("CLOSE")) + zmsTag(18, 0, amfString("seek") + five) +
                             zmsTag(18, 0, amfString("watch") + amfString("time")) + zmsTag(18, 0, five) +
                             zmsTag(18, 400, amfString("onCue") + five + amfString("x")) +
                             zmsTag(15, 600, std::string(1, 0) + amfString("onCue")) + bluePictures(9);
    Cinema cinema("ns.play('a'); ns.onCue = function() { trace(arguments + '@' + ns.time); };",
                  {file("a", zmsFile(tags))}, 6);
    cinema.play(1200);
    EXPECT_EQ(cinema.trace(), "Play.Start Buffer.Full 5,x@0.4 Buffer.Flush @0.6 Buffer.Empty Play.Stop ");
}

TEST(Playing, takesItsVolumeFromTheClipThatListensAndKeepsItWhenThatGoes) {
    std::string tags;
    for (int i = 0; i < 12; ++i) tags += levelSound(i * 100, 1000);
    Cinema cinema(R"(ns.play("a"); new Sound().setVolume(50);
        at(300, function() { createEmptyMovieClip("ear", 5).attachAudio(ns); new Sound(ear).setVolume(20); });
        at(600, function() { ear.removeMovieClip(); });
        at(900, function() { ns.close(); trace(ns.time); });)",
                  {file("a", zmsFile(tags))});
    // The level of 1000 becomes 500 at volume 50, then 500 * 20 / 100 = 100 with the clip. It
    // stays at 100 when the clip is gone and falls to 0 after the close.
    for (const int level : {500, 100, 100, 0}) EXPECT_NEAR(cinema.play(280).back(), level, 5);
}

#if !defined(ZINDO_ADDRESS_SANITIZER) && !defined(ZINDO_THREAD_SANITIZER)
// A page makes a stream for each clip, and closes none.
TEST(Playing, streamsThatNobodyClosesDoNotFillTheMemory) {
    // Adds the blocks in use on the heap and the large ones that malloc maps on their own.
    const auto heldMemory = [] {
        const struct mallinfo2 heap = mallinfo2();
        return int64_t(heap.uordblks + heap.hblkhd);
    };
    Cinema cinema(R"(ns.play("film.mp4");
        function next() { ns = new NetStream(nc); screen.attachVideo(ns); ns.play("film.mp4"); ns.seek(1.8); }
        at(3000, function() { setInterval(next, 500); });)");
    cinema.play(1000);
    const int64_t whilePlaying = heldMemory();
    cinema.play(1800);
    // The film has ended by 2800 ms and no new one has begun, so its buffers must have been given
    // back even though nobody closed it.
    EXPECT_LT(heldMemory(), whilePlaying - 500'000);

    cinema.play(8000);
    const int64_t after16Clips = heldMemory();
    cinema.play(16000);
    // A new stream starts every 500 ms, so 32 more have come since the last measure. Half a
    // megabyte for all of them leaves no room for keeping their films.
    EXPECT_LT(heldMemory(), after16Clips + 500'000);
}
#endif

TEST(Playing, goesOnWithoutAVariableAndEndsWithTheMovie) {
    Cinema cinema("ns.play('film.mp4'); ns = nc = null;");
    cinema.play(100);
    // No variable holds the stream or its connection any longer, so playing alone must keep them
    // alive through this collection.
    cinema.player->gc->collect();
    cinema.play(1000);
    EXPECT_NEAR(cinema.pictureNumber(), 24, 2);
    cinema.player->reset();
    // Lets the sound that is already on its way run out before the silence is checked.
    cinema.play(100);
    EXPECT_TRUE(side(cinema.play(100)).empty());
}

}  // namespace
