#pragma once

#include <cstdint>

#include "player/core/load_target.h"

class Player;

// Loads a movie or an image into a level, in the place of what was there. Derived classes find other places.
class MovieTarget : public LoadTarget {
  public:
    MovieTarget(Player& player, int32_t level, SecurityContext* asker);

    Place place() const override { return level_ > 0 ? Place::kLevel : Place::kInMovie; }
    bool unload() override;
    void onRefused(Refusal) override {}
    bool onOpen() override;
    void onResponse() override;
    void onContentLength(int64_t length) override;
    bool onProgress(const uint8_t* data, uint32_t count) override;
    void onEnd(bool success) override;

  protected:
    MovieTarget(Player& player, int32_t level, SecurityContext* asker, bool readsData);
    virtual Movie* openMovie();  // an empty one; null: the place is not there

    Player& player_;
    const int32_t level_;
    SecurityContext* const asker_;  // null: the user
};

// Loads the movie that `importer` takes characters from; it is not shown. Any site may be asked, as for a
// movie that is shown. But what is imported becomes the importer's own, and what lies in the user's network
// must not get out: there somebody must allow it.
bool loadImport(Movie& importer, const char* url);
