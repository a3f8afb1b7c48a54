#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>

#include "odc/odc.h"
#include "platform/headless/headless.h"
#include "platform/shell/application.h"
#include "platform/shell/standalone_player.h"
#include "tests/support/waiting.h"

// Calls of natives as no sane movie makes them, chosen by chance but the same in each run. Nothing is
// expected of them but that the player lives, which the address sanitizer judges.
//
// ZINDO_CALLS=COUNT       more of them than the tests make
// ZINDO_CALLS_SEED=NUMBER others
// ZINDO_CALLS_SHOW=1      each is printed before it is made: the last one shown is to blame
class HostileCalls : public testing::Test {
  protected:
    HostileCalls() {
        application.globals.traceSink = [](void*, const char*) {};
        host::useRealClock(true);
    }
    ~HostileCalls() override { host::useRealClock(false); }

    static int numberFrom(const char* variable, int otherwise) {
        const char* text = std::getenv(variable);
        return text ? std::atoi(text) : otherwise;
    }
    uint32_t pick(size_t count) { return uint32_t(random() % count); }

    // A fresh window with that movie, in the place of the one before.
    void play(std::string source, odc::Language language) {
        source.insert(source.find('\n') + 1, "#tag 65 00 01 01 00\n");  // scripts may take one second
        const odc::Bytes movie = odc::buildMovie(source, ".", language).bytes;
        const std::string path = host::folder(host::Folder::kTemporary) + "/calls.zmv";
        std::ofstream(path, std::ios::binary)
            .write(reinterpret_cast<const char*>(movie.data()), std::streamsize(movie.size()));
        ASSERT_TRUE(playUntil([] {
            host::Window* const window = host::window(0);
            if (window) host::sendClose(window);
            return !window;
        }));
        player = application.open(path.c_str());
        ASSERT_TRUE(player);
        host::step(40);
    }

    // What else happens while a movie plays.
    void goOn() {
        host::step(20);
        host::shown();
        host::browsed();
        host::printed();
    }

    const int calls = numberFrom("ZINDO_CALLS", 4000);
    const bool shows = numberFrom("ZINDO_CALLS_SHOW", 0);
    std::mt19937 random{uint32_t(numberFrom("ZINDO_CALLS_SEED", 1))};
    Application application;
    StandalonePlayer* player = nullptr;
};
