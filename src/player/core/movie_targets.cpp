/*
 * Feeds the bytes of a reply into a movie, which is opened when the load begins and told at the
 * end whether it succeeded. MovieTarget puts it into a level of the player; ImportTarget changes
 * where the movie comes from and who gets it afterwards, and keeps the rest. The later callbacks
 * use `movie` unchecked, so onOpen() must have set it.
 */
#include "player/core/movie_targets.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "player/core/player.h"
#include "player/core/url_request.h"
#include "player/movie/movie.h"
#include "vm1/object/ork1_object.h"

namespace {

// A movie gets the variables that were meant for it, wherever a server has sent the request.
Url withQueryOf(const Url& url, const Url& initial) {
    // The query asked for replaces the one of the final URL: "a?x=1" redirected to "b?y=2#z" gives
    // "b?x=1". Without one, the final URL stays whole.
    const char* query = std::strchr(initial.text.text(), '?');
    if (!query) return url;
    Url joined;
    joined.set((std::string(url.text.text(), std::strcspn(url.text.text(), "?#")) + query).c_str());
    return joined;
}

class ImportTarget final : public MovieTarget {
  public:
    // Level 0 is a filler: openMovie() and unload() are overridden and use no level, and place()
    // gives kInMovie for it.
    explicit ImportTarget(Movie& importer)
        : MovieTarget(*importer.player, 0, importer.securityContext), importer_(importer) {}

    bool unload() override { return importer_.finishImport(nullptr), true; }
    bool isImport() const override { return true; }
    void onRefused(Refusal) override { importer_.finishImport(nullptr); }
    void onEnd(bool success) override {
        // The movie must be complete before the importer gets it.
        MovieTarget::onEnd(success);
        movie->handToImporter();
    }

  private:
    Movie* openMovie() override {
        Movie* source = Movie::create(&player_);
        if (source) source->importer = &importer_;
        return source;
    }

    Movie& importer_;
};

}  // namespace

MovieTarget::MovieTarget(Player& player, int32_t level, SecurityContext* asker)
    : MovieTarget(player, level, asker, false) {}

MovieTarget::MovieTarget(Player& player, int32_t level, SecurityContext* asker, bool readsData)
    : LoadTarget(player.gc, NavigationKind::kMovie, readsData),
      player_(player),
      level_(level),
      asker_(asker) {}

Movie* MovieTarget::openMovie() {
    return player_.openLevel(level_, asker_);
}

bool MovieTarget::unload() {
    player_.closeLevel(level_);
    return true;
}

bool MovieTarget::onOpen() {
    // Copied before anything is opened; for a root movie, onResponse() later overwrites the
    // player's URL.
    const Url loader = player_.url;
    movie = openMovie();
    if (!movie) return false;
    // Stays the movie's URL if no response comes, as onResponse() is what replaces it.
    movie->url = movie->initialUrl = initialUrl;
    movie->loaderUrl = loader;
    movie->securityContext = asker_;  // until its header has arrived
    if (!movie->isRoot()) {
        movie->startWithStep();
    } else if (url.scheme == Url::kLocal) {
        movie->startWhenComplete();
    }
    // The length is unknown until onContentLength(), which need not be called.
    movie->setTotalBytes(-1);
    return true;
}

void MovieTarget::onResponse() {
    movie->url = withQueryOf(url, initialUrl);
    if (movie->isRoot()) player_.url = movie->url;
}

void MovieTarget::onContentLength(int64_t length) {
    // Capped, not cut: 3000000000 becomes 2147483647, where a plain cast would give a negative
    // size.
    movie->setTotalBytes(int32_t(std::min<int64_t>(length, INT32_MAX)));
}

bool MovieTarget::onProgress(const uint8_t* data, uint32_t count) {
    if (count) movie->pushData(data, count);
    return true;
}

void MovieTarget::onEnd(bool success) {
    movie->loadComplete(success);
}

bool loadImport(Movie& importer, const char* url) {
    auto* request = new UrlRequest(*importer.player, importer.securityContext);
    request->url.assign(url);
    request->loadTarget = std::make_unique<ImportTarget>(importer);
    return importer.player->submitRequest(request);
}
