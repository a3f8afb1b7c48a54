/*
 * Keeps a record for each movie in which damage was found and carries the consequences out in two
 * steps. The report functions write down the first cause and mark the movie, which is possible in
 * the middle of reading or drawing; endDamagedMovies later takes the marked guests down and puts
 * empty movies in their place. Damage in the main movie marks the whole player's content as bad
 * instead. The records hold plain pointers, so forgetDamage has to be called before a movie goes.
 */
#include "player/movie/damage.h"

#include <algorithm>
#include <vector>

#include "display/display_list.h"
#include "display/display_object.h"
#include "foundation/patience.h"
#include "platform/host/closing.h"
#include "player/calls/api.h"
#include "player/calls/damage.h"
#include "player/core/messages.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "raster/scan/raster_edge.h"
#include "security/context.h"
#include "vm1/object/ork1_object.h"

namespace {

// reportDamage moves the state from kPlaysOn to kEnds, endDamagedMovies from there to kEnded. It
// does not go back, so a movie ends once.
struct Damage {
    const Movie* movie;  // takes its record out when it goes
    std::string what;    // the first of all
    enum { kPlaysOn, kEnds, kEnded } state = kPlaysOn;
    bool breaksOff = false, isTooDeep = false, isTooSlow = false, lacksRoom = false;
};
// Shared by all players, so searches for one player must compare movie->player. Adding or erasing
// a record can move the others: keep no pointer or reference across calls that may do so.
std::vector<Damage> all;

Damage* find(const Movie& movie) {
    const auto found = std::ranges::find(all, &movie, &Damage::movie);
    return found == all.end() ? nullptr : &*found;
}

// What a script has made of bytes has its maker's address.
std::string nameOf(const Movie& movie) {
    return (movie.rights == Movie::Rights::kFromBytes ? "made of bytes by " : "") +
           std::string(movie.url.text.text());
}

Damage& note(const Movie& movie, const std::string& what) {
    // Later causes are neither logged nor kept; the first text stays.
    if (Damage* const known = find(movie)) return *known;
    movie.player->logMessage(Player::kError, Message::kDamagedContent, nameOf(movie).c_str(), what.c_str());
    return all.emplace_back(Damage{&movie, what});
}

// Walks without recursion, since it is called when the stack is used up. A root whose child has
// one child gives 2: down twice, then `level` falls back to 0 on the way up.
int levelsBelow(const DisplayObject& root) {
    int deepest = 0, level = 0;
    for (const DisplayObject* object = &root;;) {
        if (object->firstChild) {
            object = object->firstChild;
            deepest = std::max(deepest, ++level);
            continue;
        }
        for (; object != &root && !object->nextSibling; --level) object = object->parent;
        if (object == &root) return deepest;
        object = object->nextSibling;
    }
}

// A guess at what it costs to paint an object with all that is in it, in edges.
uint64_t weightOf(const DisplayObject& root) {
    // A cached object with 20 edges weighs 100 + 100000 + 20 = 100120.
    constexpr uint64_t kObject = 100, kPicture = 100000;
    uint64_t weight = 0;
    for (const DisplayObject* object = &root; object; object = object->nextInTree(&root)) {
        weight += kObject + (object->ext->bitmapCache ? kPicture : 0);
        for (const RasterEdge* edge = object->renderEdges; edge; edge = edge->next) ++weight;
    }
    return weight;
}

// Of those that are in each other the innermost, which was loaded last. Null: none is to blame.
template <class Test>
Movie* findGuest(const Player& player, Test isToBlame) {
    const auto found =
        std::ranges::find_if(player.loadedMovies.rbegin(), player.loadedMovies.rend(), [&](Movie* movie) {
            return !movie->isRoot() && movie->displayObject && isToBlame(*movie->displayObject);
        });
    return found == player.loadedMovies.rend() ? nullptr : *found;
}

// Where it was an empty movie stays, as after a load that has failed.
void endAlone(Movie& movie) {
    if (!movie.displayObject) return;  // a library: what shows its characters does without this one
    if (api_calls::movieDamaged(movie)) return;
    // Fetched while the old movie is still in place, as the empty one is about to take over its
    // level or clip.
    GCFinalizable* const news = movie.hasFailed() ? nullptr : movie.loadNews.get();  // else it has been told
    movie.displayObject->destroyChildren();
    Player& player = *movie.player;
    const Movie& host = movie.parentMovie ? *movie.parentMovie : *player.rootMovie;
    Movie* const empty = movie.levelNumber ? player.openLevel(movie.levelNumber, host.securityContext)
                                           : player.openClip(*movie.displayObject, host.securityContext);
    if (!empty) return;
    empty->loadComplete(false);
    if (news) ork1_calls::loadBroken(*empty, *news);
}

}  // namespace

void reportDamage(Movie& movie, const std::string& what) {
    // Once the whole content is bad, no single movie needs to be marked.
    if (movie.player->playback.badContent) return;
    Damage& damage = note(movie, what);
    if (damage.state != Damage::kPlaysOn) return;
    // Set before the calls below, so that a further report for this movie returns early.
    damage.state = Damage::kEnds;
    if (movie.isRoot()) return movie.player->markBadContent();
    if (movie.displayObject) movie.status = -1;  // else a library
    if (!movie.hasEnded()) movie.loadComplete(false);
}

void reportDamage(Movie& movie, const char* what, uint32_t position) {
    reportDamage(movie, std::string(what) + " at byte " + std::to_string(position));
}

void reportDamage(const Character& character) {
    reportDamage(*character.movie, ("character " + std::to_string(character.id)).c_str(),
                 character.dataOffset);
}

void reportDamagedTag(Movie& movie, int code, uint32_t position) {
    reportDamage(movie, ("a tag of type " + std::to_string(code)).c_str(), position);
}

void reportBreakOff(Movie& movie, uint32_t position) {
    Damage& damage = note(movie, "it breaks off at byte " + std::to_string(position));
    damage.breaksOff = true;
    // This may be an older cause than the break. It is a copy, because the record can move during
    // the calls below.
    const std::string what = damage.what;
    // With no frame to play, the movie ends now; otherwise it stays in kPlaysOn until a frame is
    // missing.
    if (!movie.framesLoaded()) return reportDamage(movie, what);
    if (!movie.isRoot()) movie.loadComplete(false);
}

void frameMissing(Movie& movie) {
    if (!movie.isRoot() || !movie.hasEnded() || movie.isImporting()) return;
    reportBreakOff(movie, movie.bytes->size());
    // The text is not used: the call above has seen to it that there is a record, and its text
    // stays.
    reportDamage(movie, {});
}

void reportTooDeep(Player& player) {
    constexpr int kDeep = 1000;  // no honest movie comes near that
    // Exactly 1000 levels still pass, 1001 do not.
    Movie* const guest =
        findGuest(player, [](const DisplayObject& content) { return levelsBelow(content) > kDeep; });
    Movie& movie = guest ? *guest : *player.rootMovie;
    reportDamage(movie, "its clips lie too deep in each other");
    find(movie)->isTooDeep = guest;
    // Must come after reportDamage, which ignores reports once the content is bad.
    player.markBadContent();
}

bool guestWasTooDeep(Player& player) {
    const auto found = std::ranges::find_if(
        all, [&player](const Damage& damage) { return damage.isTooDeep && damage.movie->player == &player; });
    // If the main movie is to end as well, removing the guest would not help.
    if (found == all.end() || !damageThatEnds(*player.rootMovie).empty()) return false;
    // Lifted before the guest is ended, so that new damage is noticed meanwhile; the result below
    // then tells whether the content has become bad again.
    found->isTooDeep = player.playback.badContent = false;
    endDamagedMovies(player);
    return !player.playback.badContent;
}

void reportTooSlow(Player& player) {
    const uint64_t whole = weightOf(*player.displayList.stageRoot);
    // A guest is to blame only for more than half of the weight: of 1000, 501 is enough and 500 is
    // not.
    Movie* const guest =
        findGuest(player, [whole](const DisplayObject& content) { return weightOf(content) > whole / 2; });
    reportDamage(guest ? *guest : *player.rootMovie, "it takes too long to draw");
    if (guest) player.displayList.invalidateAll();  // what has not been painted, once it is gone
}

bool takesTooLong(Movie& movie) {
    const Damage* const known = find(movie);
    // Loops further out ask again and must end too, even though patience has been renewed since.
    if (known && known->isTooSlow) return true;
    if (!patience::isLost()) return false;
    Player& player = *movie.player;
    const bool isInScript = player.scriptRun.scriptDepth || api_calls::isRunning(player);
    const bool ends = !isInScript || host::isCloseAsked();
    patience::renew();  // others have done nothing
    if (!ends) return false;
    reportDamage(movie, "its frames take too long");
    // There may be no record, as reportDamage makes none when the content is already bad.
    if (Damage* const damage = find(movie)) damage->isTooSlow = true;
    return true;
}

void reportNoRoom(Movie& movie) {
    if (movie.isRoot()) return movie.player->stopForLackOfMemory();
    movie.player->logMessage(Player::kError, Message::kLoadFailed, nameOf(movie).c_str(),
                             ": there is not enough memory for it");
    // The state stays kPlaysOn, so endDamagedMovies passes this movie by.
    all.emplace_back(Damage{.movie = &movie, .what = "", .lacksRoom = true});
}

bool lacksRoom(const Movie& movie) {
    const Damage* const damage = find(movie);
    return damage && damage->lacksRoom;
}

bool breaksOff(const Movie& movie) {
    const Damage* const damage = find(movie);
    return damage && damage->breaksOff;
}

std::string damageThatEnds(const Movie& movie) {
    const Damage* const damage = find(movie);
    // Empty again once the movie has been ended, not only when nothing was wrong.
    return damage && damage->state == Damage::kEnds ? damage->what : "";
}

void endDamagedMovies(Player& player) {
    const auto ends = [&player](const Damage& damage) {
        return damage.state == Damage::kEnds && damage.movie->player == &player && !damage.movie->isRoot();
    };
    // Each round searches from the beginning, because endAlone can add or remove records and make
    // `found` invalid.
    for (auto found = all.begin(); (found = std::ranges::find_if(all, ends)) != all.end();) {
        // Marked first, or the next search would find the same movie again.
        found->state = Damage::kEnded;
        endAlone(const_cast<Movie&>(*found->movie));
    }
}

void forgetDamage(const Movie& movie) {
    std::erase_if(all, [&movie](const Damage& damage) { return damage.movie == &movie; });
}
