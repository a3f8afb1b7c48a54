/*
 * Feeds movie bytes, or a source text built into such bytes, to the root movie of a new player, in
 * one go or in pieces. The constructors that take content also report the load as complete; after
 * the default one a test calls feed itself. Tests then read the state back through movie,
 * character and children.
 */
#pragma once

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "display/display_object.h"
#include "foundation/player_globals.h"
#include "odc/odc.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "tests/support/traces.h"
#include "vm1/object/ork1_object.h"

// A player whose root movie has been given some bytes.
class TestMovie {
  public:
    explicit TestMovie(const odc::Bytes& bytes, size_t pieceSize = SIZE_MAX) {
        feed(bytes, pieceSize);
        movie().loadComplete(true);
    }
    explicit TestMovie(const std::string& source) : TestMovie(odc::buildMovie(source).bytes) {}
    TestMovie() = default;

    void feed(const odc::Bytes& bytes, size_t pieceSize = SIZE_MAX) {
        movie().setTotalBytes(static_cast<int32_t>(bytes.size()));
        // The step is cut to what is left: 10 bytes in pieces of 4 go as 4, 4 and 2, and SIZE_MAX
        // cannot overflow the position. A pieceSize of 0 would never advance.
        for (size_t at = 0; at < bytes.size(); at += std::min(pieceSize, bytes.size() - at)) {
            size_t count = std::min(pieceSize, bytes.size() - at);
            // A copy, so that the sanitizer sees reads outside the piece.
            std::vector<uint8_t> piece(bytes.begin() + at, bytes.begin() + at + count);
            movie().pushData(piece.data(), static_cast<uint32_t>(count));
        }
    }

    Movie& movie() const { return *player->rootMovie; }
    Character* character(uint16_t id) const { return movie().dictionary.find(id); }

    // What stands on the main timeline: "depth:character" of each child.
    std::string children() const {
        std::string text;
        for (DisplayObject* c = movie().displayObject->firstChild; c; c = c->nextSibling) {
            text +=
                (text.empty() ? "" : " ") + std::to_string(c->depth) + ":" + std::to_string(c->character->id);
        }
        return text;
    }

    // Declared first because traces and player are given its address; it is destroyed after both.
    PlayerGlobals globals;
    Traces traces{&globals};
    std::unique_ptr<Player> player{new Player(&globals)};
};
