#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>

#include "net/streaming/net_stream.h"
#include "tests/media/pipeline/media_files.h"
#include "tests/media/sound/stage.h"
#include "tests/support/waiting.h"

inline odc::File file(const std::string& name, const std::string& bytes) {
    return {name, odc::Bytes(bytes.begin(), bytes.end())};
}

// Until the stream's or file's thread is at rest: the tests see a disk of no delay. One that never rests
// would keep its test from ending, too.
template <class Reader>
void waitForReader(const Reader& reader) {
    if (waitUntil([&] { return !reader.isReading(); })) return;
    std::fputs("A thread reads without an end.\n", stderr);
    std::abort();
}

// Moves the player's clock, but only while no stream's thread is reading.
inline void stepWithStreams(Player& player, int ms) {
    for (; ms > 0; --ms) {
        for (NetEndpoint* endpoint : StreamingState::of(player).served) {
            const auto* stream = dynamic_cast<NetStream*>(endpoint);
            if (stream) waitForReader(*stream);
        }
        host::step(1);
    }
}

// A movie of 50 frames a second with the video object `screen`, 64 by 48 at the origin, and the stream `ns`
// attached to it. Statuses are traced without their "NetStream.".
class Cinema : public Stage {
  public:
    static std::string source(const std::string& script, int version = 8) {
        return "#movie " + std::to_string(version) + R"( 160x100 50
#tag 60 $video 00 00 40 00 30 00 00 00
#place video screen 2
            stop();
            var nc = new NetConnection();
            nc.connect(null);
            var ns = new NetStream(nc);
            ns.onStatus = function(info) {
                var code = info.code.substr(10);
                trace(code + (info.level == "error" ? "!" : "") + (info.details ? info.details : ""));
                if (on[code]) on[code]();
            };
            var on = {};
            function at(ms, action) { setTimeout(action, ms); }
            screen.attachVideo(ns);
)" + script + "\n";
    }

    explicit Cinema(const std::string& script, std::vector<odc::File> files = {}, int version = 8)
        : Cinema(Whole{source(script, version)}, std::move(files)) {}
    struct Whole {
        std::string source;
    };
    explicit Cinema(const Whole& movie, std::vector<odc::File> files = {})
        : Stage(movie.source, withFilms(std::move(files))) {}

    Samples play(int ms) {
        stepWithStreams(*player, ms);
        return host::heard();
    }

    uint32_t pixel(int x = 10, int y = 10) const {
        const host::Pixels& pixels = host::frame(player->window());
        return pixels.data[y * pixels.rowBytes / 4 + x] & 0xFFFFFF;
    }

    // Of the films in tests/media/pipeline/files; -1 for the white stage.
    int pictureNumber() const {
        return pixel() == 0xFFFFFF ? -1 : int(std::lround((pixel() & 255) * 219.0 / 255 / 4));
    }

    std::vector<int> picturesDuring(int ms) {
        std::vector<int> numbers;
        for (; ms > 0; ms -= 10) {
            play(10);
            if (pictureNumber() >= 0 && (numbers.empty() || numbers.back() != pictureNumber()))
                numbers.push_back(pictureNumber());
        }
        return numbers;
    }

  private:
    static std::vector<odc::File> withFilms(std::vector<odc::File> files) {
        for (const char* name : {"film.mp4", "tail.mov", "cut.mp4", "slides.mp4"})
            files.push_back(file(name, mediaFile(name)));
        return files;
    }
};

inline std::vector<int> numbers(int first, int last) {
    std::vector<int> all;
    for (int i = first; i <= last; ++i) all.push_back(i);
    return all;
}

inline testing::AssertionResult isNear(uint32_t color, uint32_t wanted, int tolerance = 3) {
    for (const int shift : {0, 8, 16}) {
        if (std::abs(int(color >> shift & 255) - int(wanted >> shift & 255)) > tolerance)
            return testing::AssertionFailure() << "the colour is " << toHex(asBytes(number(color, 3)));
    }
    return testing::AssertionSuccess();
}

// Screen video, 100 ms apart, in blues of 1 to `count`; all are key frames.
inline std::string bluePictures(int count, int32_t start = 0) {
    std::string tags;
    for (int i = 0; i < count; ++i) tags += zmsTag(9, start + i * 100, flatScreenFrame(uint32_t(i + 1)));
    return tags;
}

// 100 ms of mono at 44100 Hz, all samples alike.
inline std::string levelSound(int32_t timeMs, int16_t level) {
    std::string samples;
    for (int i = 0; i < 4410; ++i) samples += {char(level), char(level >> 8)};
    return zmsTag(8, timeMs, "\x3E" + samples);
}
