/*
 * Opens, finds and closes the movies that a player shows, and feeds the main movie from an address
 * or an open file. Levels form a chain from rootMovie through nextLevel, in ascending order, and
 * each has a clip on the stage root, first placed at the depth of its number. Opening a level
 * closes its predecessor, makes and shows the new movie, and then links it into the chain; level 0
 * goes through reset instead, as the other levels hang from it. A movie can also be opened inside
 * a clip, where it has a parent movie and no place in the chain.
 */
#include <algorithm>
#include <cassert>
#include <cstring>
#include <filesystem>
#include <memory>

#include "display/display_list.h"
#include "display/display_object.h"
#include "display/placement_record.h"
#include "foundation/file_system.h"
#include "foundation/interval_timers.h"
#include "foundation/patience.h"
#include "foundation/platform_path.h"
#include "foundation/player_globals.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/number_text.h"
#include "memory/plain_account.h"
#include "memory/script_thread.h"
#include "player/calls/api.h"
#include "player/calls/debug.h"
#include "player/calls/ork1.h"
#include "player/core/messages.h"
#include "player/core/movie_targets.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/core/url_request.h"
#include "player/movie/character.h"
#include "player/movie/ends_with_movie.h"
#include "player/movie/movie.h"
#include "vm1/object/ork1_object.h"

CharBuffer fileUrl(const char* path) {
    CharBuffer url = CharBuffer::fromCString("file://");
    std::error_code error;
    std::string absolute = std::filesystem::absolute(path, error).lexically_normal();
    // Bytes beyond ASCII fail the range test whether char is signed or not, so they are escaped
    // one by one. A space becomes %20, and % itself is escaped, so that it cannot be taken for the
    // start of an escape.
    for (char c : absolute) {
        if (c > ' ' && c < 127 && !findChar("%?#\"<>", c)) {
            url.appendChar(c);
        } else {
            url.appendFormat("%%%c%c", hexDigit(static_cast<uint8_t>(c) >> 4), hexDigit(c & 15));
        }
    }
    return url;
}

// Scripts can move a level to another depth, where it keeps its number. Levels that have come to the depth of
// this one go back to their own.
static void vacateDepth(DisplayList& list, int32_t level) {
    // Each swap brings one level home but may fetch another stranger here. If depth 5 holds level
    // 7 and depth 7 holds level 9, the first swap brings level 9 to depth 5 and the second sends
    // it on to depth 9.
    for (;;) {
        const DisplayObject* there = *list.findDepth(list.stageRoot, level);
        // findDepth may point at an object of another depth, so the depth is compared before the
        // place counts as taken.
        if (!there || there->depth != level || there->timeline->movie->levelNumber == level) return;
        list.swapDepths(list.stageRoot, level, list.stageRoot, there->timeline->movie->levelNumber);
    }
}

// The depth must be free before the clip is placed there. The movie is not yet in the chain of
// levels; openLevel links it.
Movie* Player::makeLevel(int32_t level) {
    Movie* movie = Movie::create(this);
    if (!movie) return nullptr;
    movie->levelNumber = level;
    vacateDepth(displayList, level);
    showLevel(movie);
    return movie;
}

// Puts the movie's root clip on the stage, at the depth of its level.
void Player::showLevel(Movie* movie) {
    auto* character = new Character(movie, Character::kLevelRootId, kStageKind);
    // The clip disposes of its character. If no clip comes about, nobody owns it, and it is
    // deleted below.
    character->ownedByObject = true;
    PlacementRecord record;
    record.flags = PlacementRecord::kCharacter;
    record.character = character;
    record.depth = movie->levelNumber;
    DisplayObject* clip = displayList.placeCharacter(displayList.stageRoot, record);
    if (!clip) {
        delete character;
        return;
    }
    clip->flags |= DisplayObject::kLoadedMovieRoot;
    // Movie and clip must know each other before the script object is attached. When placing has
    // failed, displayObject stays unset, which is why closeLevel tests it.
    clip->timeline = movie;
    movie->displayObject = clip;
    movie->depth = movie->levelNumber;
    movie->attachScriptObject(&displayList, true, true);
}

Movie* Player::findLevel(int32_t level) const {
    Movie* movie = rootMovie;
    while (movie && movie->levelNumber != level) movie = movie->nextLevel;
    return movie;
}

// Reads a level's number from a name: "_level12" gives 12. With `whole`, only a single "/" may
// follow the digits, so "_level12/a" is then refused. -1 means that the text names no level.
int32_t Player::levelNumber(const char* text, bool whole) const {
    for (const char* prefix : {"_level", "_zindo"}) {
        const char* number = matchPrefixNoCase(text, prefix);
        if (!number) continue;
        // The prefix was matched without regard to case; in a case-sensitive movie "_LEVEL3" is
        // therefore turned down here.
        if (currentMovie && currentMovie->caseSensitive && std::strncmp(text, prefix, std::strlen(prefix))) {
            continue;
        }
        const char* rest = number + std::strspn(number, "0123456789");
        if (whole && *rest && std::strcmp(rest, "/")) continue;
        const int32_t level = parseDecimalInt(number);
        // Numbers past the last level and negative ones all end as -1, so callers have one value
        // to test.
        return level > kLastMovieLevel ? -1 : std::max(level, -1);
    }
    return -1;
}

Movie* Player::openLevel(int32_t level, SecurityContext* loader) {
    assert(script_thread::isCurrent());
    if (level == 0) {
        reset();
        return playback.badContent ? nullptr : rootMovie.get();
    }
    // Must come before the new movie is made, or two movies would bear the same number and
    // findLevel would return whichever comes first.
    closeLevel(level);
    Movie* movie = makeLevel(level);
    if (!movie) return nullptr;
    Movie* below = rootMovie;  // the chain is in the order of the levels
    while (below->nextLevel && below->nextLevel->levelNumber < level) below = below->nextLevel;
    // In a chain of 0, 2 and 7, level 5 stops at 2 and is linked between 2 and 7.
    movie->nextLevel = below->nextLevel;
    below->nextLevel = movie;
    movie->caseSensitive = rootMovie->caseSensitive;
    movie->lendTo(loader);
    if (!rootMovie->headerRead()) setFrameRate();  // a script has unloaded the main movie, and this one plays
    return movie;
}

Movie* Player::openClip(DisplayObject& clip, SecurityContext* loader) {
    if (!clip.isClip() || !clip.hasOwnTimeline()) return nullptr;
    // What is in it hears that it goes; its handlers may take the clip itself away.
    clip.removeAllChildren();
    clip.timeline->dispatchClipEvent(kUnloadEvent);
    runQueuedScripts();
    // The handlers have run by now, so the clip is looked at anew: one that has lost its parent,
    // or has been told of its unloading, takes no movie.
    if (!clip.parent || !clip.parent->timeline || (clip.timeline->state & Timeline::kUnloadSent))
        return nullptr;
    Movie* movie = Movie::create(this);
    if (!movie) return nullptr;
    movie->parentMovie = clip.parent->timeline->movie;
    movie->caseSensitive = movie->parentMovie->caseSensitive;
    displayList.showMovieIn(clip, *movie);
    movie->lendTo(loader);
    return movie;
}

void Player::closeLevel(int32_t level) {
    assert(script_thread::isCurrent());
    if (level == 0) return reset();
    Movie* movie = findLevel(level);
    if (!movie) return;
    // Needs no test for the end of the chain: findLevel has just met the movie on the same way,
    // and only level 0 has none below it.
    Movie* below = rootMovie;
    while (below->nextLevel != movie) below = below->nextLevel;
    // Unlinked before anything is stopped, so that findLevel no longer returns a movie that is
    // going away.
    below->nextLevel = movie->nextLevel;
    movie->nextLevel = nullptr;

    stopMovieActivity(movie);
    movie->stop();
    displayList.timelines.remove(movie);
    displayList.loadingMovies.remove(movie);
    // The clip stays a little longer when it has handlers for this; the collector takes the movie after it.
    if (movie->displayObject) displayList.stageRoot->removeChildAtDepth(movie->displayObject->depth);
}

namespace {

// What a movie wanted to send goes out still: games save their score as they end.
class UnheardAnswer final : public LoadTarget {
  public:
    // Takes over the kind of the request and whether it reads data, but not the movie, so the
    // request no longer leads back to it.
    UnheardAnswer(GC* gc, const LoadTarget& asked) : LoadTarget(gc, asked.kind, asked.readsData) {}
    bool onProgress(const uint8_t*, uint32_t) override { return false; }
    void onEnd(bool) override {}
};

}  // namespace

void Player::stopMovieActivity(Movie* movie) {
    timers.cancelMovie(movie);
    // The requests themselves stay in the list and go on; only the receiver of the answer is
    // exchanged. The new target is built from the old one before the assignment destroys that.
    for (UrlRequest* request : requests_) {
        std::unique_ptr<LoadTarget>& target = request->loadTarget;
        if (target && target->movie == movie) target = std::make_unique<UnheardAnswer>(gc, *target);
    }
    globals->streams.notifyMatching(movie);
    ork1_calls::movieStopped(*movie);
    api_calls::movieStopped(*movie);
    debug_calls::movieStopped(*movie);
    EndsWithMovie::endAllOf(*movie);
}

bool Player::openUrl(const char* text, bool isFile) {
    assert(script_thread::isCurrent());
    const PlainAccount::Scope work(gc);
    patience::renew();  // its first frame may run at once
    // Both forms end as a native path for the request, while its url gets the address: made from
    // the path for a file, taken as given otherwise.
    PlatformPath path;
    if (isFile) {
        path.setNative(text);
    } else {
        Url::fileUrlToPath(text, path);
    }
    auto request = std::make_unique<UrlRequest>(*this, nullptr);
    request->url = isFile ? fileUrl(text) : CharBuffer::fromCString(text);
    request->file = path.native();
    request->loadTarget = std::make_unique<MovieTarget>(*this, 0, nullptr);
    startRequest(std::move(request));
    // An answer that is still under way counts as success. It is a failure if the main movie has
    // no address, or if it has failed before its header was read.
    return rootMovie->url.hasText() && (rootMovie->headerRead() || !rootMovie->hasFailed());
}

bool Player::playFile(PlatformFileStream& file, uint32_t length, const char* address) {
    assert(script_thread::isCurrent());
    Movie* movie = openLevel(0);
    if (!movie) return false;
    // The address and the total size are set before the first piece is pushed.
    url.set(address);
    movie->url = movie->initialUrl = url;
    movie->startWhenComplete();
    movie->setTotalBytes(static_cast<int32_t>(length));
    uint8_t piece[16384];
    // 40000 bytes come as 16384, 16384 and 7232. Never more than `length` is asked for, so
    // whatever follows in the stream stays unread. A failed or empty read ends the loop early.
    for (uint32_t count;
         length && file.read(piece, std::min<uint32_t>(length, sizeof piece), count) && count;) {
        movie->pushData(piece, count);
        length -= count;
    }
    // What is left of `length` tells whether the movie came whole. Even a cut one counts as played
    // if its header could be read.
    movie->loadComplete(length == 0);
    return movie->headerRead();
}

// The jump comes first, so that the actions run with the main movie already sent to the new frame.
void Player::gotoFrameAndRun(int32_t frame) {
    rootMovie->gotoFrame(frame);
    runActions(false);
    api_calls::finishFrame(*this);
}

void Player::rootMovieOpened() {
    recalcLayout();
    // The frame is measured in twips, twenty to a pixel, while the window wants pixels: 11000
    // twips make 550.
    setWindowTitleAndSize(rootMovie->frameRect.width() / kTwipsPerPixel,
                          rootMovie->frameRect.height() / kTwipsPerPixel);
    setFrameRate();
    logPolicyFile(kInformation, Message::kPolicyRootMovie, url.text.text());
    loadPreloadMovies();
}
