/*
 * Feeds a StreamPlayback with messages at set milliseconds and checks when it plays, pauses and
 * reports its buffer. Messages wait in a map ordered by arrival; play() moves a clock on by single
 * milliseconds, hands over what is due, services the playback about once a frame and notes whether
 * sound was heard. The clock and the map outlive a call of play(), so a test can look, go on and
 * look again. The callbacks gather what the tests compare.
 */
#include "tests/net/streaming/cinema.h"

namespace {

// A stream whose messages come when the test says, in a movie of 12 frames a second.
class Arrival : public StreamPlayback::Listener {
  public:
    explicit Arrival(bool isLive, double bufferTime) {
        playback.setLive(isLive);
        playback.bufferTimeMs = int32_t(bufferTime * 1000);
    }

    // 100 ms each
    void sound(int at, int32_t time) {
        std::string samples = "\x3E";
        // 4410 samples for 100 ms make 44100 a second. All have the same value other than zero, so
        // each millisecond of sound counts as heard.
        for (int i = 0; i < 4410; ++i) samples += {char(0xE8), 3};
        expect(at, MediaMessage::kAudio, time, samples);
    }
    void silence(int at, int32_t time) { expect(at, MediaMessage::kAudio, time, ""); }
    void picture(int at, int32_t time) {
        expect(at, MediaMessage::kVideo, time, flatScreenFrame(uint32_t(time / 100 + 1)));
    }
    void description(int at) {
        expect(at, MediaMessage::kData, 0, amfString("onMetaData") + amfString("audiocodecid"));
    }
    void data(int at, int32_t time) { expect(at, MediaMessage::kData, time, amfString("onCue")); }

    void play(int ms) {
        for (; ms > 0; --ms, ++now_) {
            // Due messages go in before the service of the same millisecond. Those with equal
            // times keep the order in which the test named them, as a multimap does.
            for (; !expected_.empty() && expected_.begin()->first <= now_; expected_.erase(expected_.begin()))
                playback.add(std::move(expected_.begin()->second), *this);
            if (now_ % kFrameMs == 0) playback.service(*this, nullptr);
            const Samples heard = stage_.play(1);
            isHeard_.push_back(std::ranges::any_of(heard, [](int16_t sample) { return sample != 0; }));
        }
    }

    // How long the sound was heard each time, in tenths of a second. The last time may go on.
    std::vector<int> stretches() const {
        std::vector<int> lengths;
        for (size_t i = 0; i < isHeard_.size(); ++i) {
            if (!isHeard_[i]) continue;
            if (!i || !isHeard_[i - 1]) lengths.push_back(0);
            ++lengths.back();
        }
        for (int& length : lengths) length = int(std::lround(length / 100.0));
        return lengths;
    }

    std::string statuses, liveSounds;
    int dataCount = 0;

  private:
    static constexpr int kFrameMs = 83;

    void expect(int at, MediaMessage::Type type, int32_t time, const std::string& payload) {
        expected_.emplace(
            at, MediaMessage{.type = type, .timestamp = time, .payload = {payload.begin(), payload.end()}});
    }

    void fillBuffer() override {}
    // Cuts off "NetStream.Buffer.", 17 characters, and leaves a word such as "Full".
    void onBufferStatus(const char* code) override { statuses += std::string(code + 17) + " "; }
    void onDataDue(MediaMessage) override { ++dataCount; }
    void onLiveSound(const MediaMessage& message) override {
        liveSounds += message.payload.empty() ? '-' : '+';
    }

    Stage stage_{"#movie 8 100x100 12\nstop();"};
    std::multimap<int, MediaMessage> expected_;
    std::vector<bool> isHeard_;
    int now_ = 0;

  public:
    // Stands after stage_, since members are built in the order of declaration and this one needs
    // the player of the stage.
    StreamPlayback playback{*stage_.player, 8};
};

TEST(Arriving, aFilmThatComesTooSlowlyPausesToFillItsBuffer) {
    const struct {
        bool isLive, hasPictures;
        int burst;  // milliseconds of film
    } films[] = {{false, true, 100}, {false, false, 100}, {true, true, 100},
                 {true, false, 100}, {false, true, 900},  {true, true, 900}};
    for (const auto& [isLive, hasPictures, burst] : films) {
        Arrival film(isLive, 2);
        for (int time = 0; time < 20000; time += 100) {
            // A burst arrives when 5/4 of its time has passed: with 100, the film of 0 ms comes at
            // 125 and that of 100 at 250; with 900, all below 900 comes at 1125. The film thus
            // arrives at four fifths of its speed.
            const int at = (time / burst + 1) * burst * 5 / 4;
            film.sound(at, time);
            if (hasPictures) film.picture(at, time);
        }
        film.play(20000);
        EXPECT_TRUE(film.statuses.starts_with("Full Empty Full ")) << film.statuses;
        const std::vector<int> stretches = film.stretches();
        EXPECT_EQ(std::ranges::count(film.statuses, 'F'), int(stretches.size()));
        // A stretch lasts at least the 2 s of the buffer; the last is exempt, as the end of the
        // test may cut it short.
        for (size_t i = 0; i + 1 < stretches.size(); ++i) EXPECT_GE(stretches[i], 20) << isLive << burst;
    }
}

TEST(Arriving, whoIsSilentNowAndThenHoldsUpNoPictures) {
    for (const bool isLive : {false, true}) {
        for (const double bufferTime : {0.1, 1.0}) {
            Arrival film(isLive, bufferTime);
            for (int time = 0; time < 9000; time += 100) {
                film.picture(time, time);
                // Sound comes only in the seconds 1, 4 and 7, which gives the three stretches.
                if (time / 1000 % 3 == 1) film.sound(time, time);
            }
            film.play(9000);
            EXPECT_EQ(film.statuses, "Full ") << isLive << bufferTime;
            EXPECT_EQ(film.stretches().size(), 3u);
        }
    }
}

TEST(Arriving, aSilentFilmDoesNotWaitForTheSoundThatItsServerClaims) {
    Arrival film(false, 0.1);
    film.silence(0, 0);
    for (int time = 0; time < 2000; time += 100) film.picture(time, time);
    film.play(500);
    EXPECT_EQ(film.statuses, "Full ");
}

// It comes hardly faster than it plays.
TEST(Arriving, aFilmWaitsForTheSoundOfWhichItSpeaks) {
    constexpr int kNever = 99000;
    // start is when the buffer of 100 ms is full, sound included: 500 late makes 600. When no
    // sound comes, the pictures begin without it at about 3000.
    const struct {
        int late, start;  // milliseconds of film
    } films[] = {{0, 100}, {500, 600}, {1500, 1600}, {2800, 2900}, {kNever, 3000}};
    for (const auto& [late, start] : films) {
        Arrival film(false, 0.1);
        film.description(0);
        for (int time = 0; time < 9000; time += 100) {
            film.picture(time * 9 / 10, time);
            film.sound((time + late) * 9 / 10, time);
        }
        // Stops 50 ms before the start: for 600, at 540 - 50 = 490 on the clock, because 1000 ms
        // of film arrive in 900.
        film.play(start * 9 / 10 - 50);
        EXPECT_EQ(film.statuses, "") << late;
        film.play(7000 - start);
        EXPECT_EQ(film.statuses, "Full ") << late;
        // One unbroken stretch if the sound comes, none if it never does: the comparison counts as
        // 1 or 0.
        EXPECT_EQ(film.stretches().size(), late < kNever) << late;
    }
}

TEST(Arriving, nobodyWaitsForSoundBehindASeek) {
    Arrival film(false, 0.1);
    film.description(0);
    for (int time = 0; time < 3000; time += 100) film.picture(time, time);
    film.play(500);
    EXPECT_EQ(film.statuses, "");
    // The film that still waited at 500 ms for its announced sound starts without it after the
    // restart.
    film.playback.restart();
    film.play(500);
    EXPECT_EQ(film.statuses, "Full ");
}

TEST(Arriving, dataNeitherFillNorEmptyALiveBuffer) {
    Arrival stream(true, 0.1);
    for (int time = 0; time < 3000; time += 33) stream.data(time, time);
    stream.play(3000);
    EXPECT_EQ(stream.statuses, "");
    // Times 0 to 2970 in steps of 33 are 91 messages.
    EXPECT_EQ(stream.dataCount, 91);
    EXPECT_NEAR(stream.playback.time(), 3000, 100);
    for (int time = 3000; time < 5000; time += 100) stream.picture(time, time);
    stream.play(1000);
    EXPECT_EQ(stream.statuses, "Full ");
}

TEST(Arriving, theTimeOfLiveSoundWithoutABufferGoesOn) {
    Arrival radio(true, 0);
    for (int time = 0; time < 2000; time += 100) radio.sound(time, time);
    radio.play(1500);
    EXPECT_NEAR(radio.playback.time(), 1450, 100);
}

TEST(Arriving, aPublisherMayBeginAnewAtOnce) {
    for (const double bufferTime : {0.0, 0.1, 1.0}) {
        for (const int32_t start : {0, 60000}) {
            Arrival camera(true, bufferTime);
            for (int at = 0; at < 8000; at += 100) {
                const int32_t time = at < 4000 ? at : start + at - 4000;
                camera.sound(at, time);
                camera.picture(at, time);
            }
            camera.play(5500);
            // 1500 ms of the new stream have come, and playback lags behind them by its buffer:
            // with 1 s, 500 are played.
            EXPECT_NEAR(camera.playback.time(), start + 1500 - 1000 * bufferTime, 250) << bufferTime;
            // Its sound ends before the new one begins: else that would be taken for a late one.
            if (!bufferTime && !start) {
                // 40 sounds before 4000, an empty message as the end, then those of 4000 to 5400.
                EXPECT_EQ(camera.liveSounds, std::string(40, '+') + "-" + std::string(15, '+'));
            }
        }
    }
}

}  // namespace
