/*
 * Builds a movie from a text, plays it in level 0 and keeps what the player asks of its
 * surroundings as text. Commands, browser requests and messages go to one log in the order they
 * come, and taken() hands it over and empties it. Window timers leave just their tick behind, so
 * after show() it is up to the test to move the clock and play frames.
 */
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <utility>

#include "display/display_object.h"
#include "foundation/player_globals.h"
#include "odc/odc.h"
#include "player/core/player.h"
#include "player/core/url_request.h"
#include "player/movie/movie.h"
#include "tests/support/traces.h"
#include "vm1/object/ork1_object.h"

// A player without a window that notes what it asks of the platform.
class TestPlayer : public Player {
  public:
    using Player::Player;

    void show(const std::string& source) {
        odc::Bytes bytes = odc::buildMovie(source).bytes;
        Movie* movie = openLevel(0);
        // openLevel(0) gives null while a script runs. A failed ASSERT leaves show() alone, and
        // the calling test goes on.
        ASSERT_TRUE(movie);
        movie->setTotalBytes(static_cast<int32_t>(bytes.size()));
        movie->pushData(bytes.data(), static_cast<uint32_t>(bytes.size()));
        movie->loadComplete(true);
        ASSERT_TRUE(movie->headerRead());
    }
    // Looks among the root movie's direct children and gives null when none has this depth.
    DisplayObject* child(int32_t depth) {
        DisplayObject* o = rootMovie->displayObject->firstChild;
        while (o && o->depth != depth) o = o->nextSibling;
        return o;
    }
    std::string taken() { return std::exchange(log, {}); }

    void installWindowTimers(int32_t tickMicroseconds, int32_t) override { tick = tickMicroseconds; }
    void removeWindowTimers() override { tick = 0; }
    bool handleFSCommand(const char* command, const char* arguments) override {
        log += std::string(command) + "(" + arguments + ") ";
        return true;
    }
    void openUrlInBrowser(const UrlRequest& request) override {
        log += std::string("browser ") + request.url.text() + " ";
    }
    void handleEvents() override {
        if (onEvents) onEvents(*this);
    }
    bool askAbortScript() override { return stopScripts; }
    void logMessage(MessageKind kind, Message message, const char* a, const char* b, const char* c) override {
        log += "message " + std::to_string(int(message)) + " ";
        // The player's own handling still runs, so messages reach the trace sink as well as the
        // log.
        Player::logMessage(kind, message, a, b, c);
    }

    int32_t tick = 0;  // microseconds
    std::string log;
    bool stopScripts = true;
    void (*onEvents)(TestPlayer& player) = nullptr;
};

class PlayerTest : public testing::Test {
  protected:
    // Comes first because the other two hold its address: members go in reverse order, so it
    // outlives them.
    PlayerGlobals globals;
    Traces traces{&globals};
    std::unique_ptr<TestPlayer> player{new TestPlayer(&globals)};
};
