/*
 * Keeps one movie and its connection alive over many fuzz inputs: the constructor calls the
 * script's go() and fetches nc, and each input ends with tidy().
 */
#pragma once

#include "memory/script_thread.h"
#include "net/streaming/shared_object_link.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "tests/media/sound/stage.h"
#include "vm1/builtins/net/streams.h"
#include "vm1/ork1_machine.h"

// A movie with the connection `nc`. Its clock stands, so whatever the connection waits for does not end.
class ConnectedMovie : public Stage {
  public:
    explicit ConnectedMovie(const std::string& script)
        : Stage(
              "#movie 8 10x10\n#tag 69 01 00 00 00\nstop(); var nc = new NetConnection();\nfunction go() {" +
              script + "}\n") {
        player->ork1->callHandler(player->rootMovie->scriptObject, "go");
        Ork1Atom value;
        player->ork1->getMemberByName(player->rootMovie->scriptObject, "nc", &value);
        connection = netConnectionOf(value);
        if (!connection) abort();
    }

    void tidy() {
        constexpr int kRuns = 500;
        // The movie is not replaced between inputs, so its garbage must go now and then;
        // collecting at each input would cost time.
        if (++runs_ % kRuns == 0) player->gc->collect();
        // Aborting makes the fuzzer report the input.
        if (player->playback.badContent) abort();
    }

    NetConnection* connection;

  private:
    int runs_ = 0;
};
