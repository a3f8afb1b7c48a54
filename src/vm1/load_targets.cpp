/*
 * Settles where the reply to a script's load goes and delivers it there. aimRequest() hangs a
 * target object on the request; once the load begins, that target finds its clip or level by path,
 * and then opens a movie there, decodes variables into it or hands a text to an object's "onData".
 * Searches and script calls made on behalf of the asker run inside Requester::Scope. Movie loads
 * share the machine's ClipLoads, whose numbers decide which of several loads into one place stays.
 */
#include "vm1/load_targets.h"

#include <memory>
#include <utility>

#include "display/display_object.h"
#include "foundation/interval_timers.h"
#include "net/io/loaded_text.h"
#include "player/core/rights.h"
#include "player/core/script_run.h"
#include "player/core/url_request.h"
#include "player/movie/movie.h"
#include "vm1/guest_movies.h"
#include "vm1/ork1_machine.h"

LevelAccess accessToLevel(Player& player, DisplayObject* place, CharBuffer& target) {
    const int32_t level = player.levelNumber(target.text(), true);
    if (level < 0) return LevelAccess::kNoLevel;
    if (level == 0 && oldGuestAround(place)) {
        target.assign("/");
        return LevelAccess::kOpen;
    }
    SecurityContext* const context = player.rights.asker;
    const bool isEmpty = !player.rootMovie->headerRead();  // a script has unloaded the main movie
    // Without a context there is nobody to check, so the level is open. The owner is asked about
    // only when there is a context and the main movie is still loaded.
    return !context || isEmpty || context->canAccessStageOwnerStrict() ? LevelAccess::kOpen
                                                                       : LevelAccess::kClosed;
}

bool aimRequest(Player& player, UrlRequest& request, DisplayObject* place, WantedReply wanted) {
    // Commands are told by their URL alone, whatever their arguments look like; but they bring no data.
    const char* const url = request.url.text();
    if (!wanted.isVariables && (isCommandTarget(url) || asksToPrint(url))) return true;
    const LevelAccess access = accessToLevel(player, place, request.target);
    if (access == LevelAccess::kClosed) return false;
    // No level and no clip wanted: claimPage() alone decides the answer, and no target is attached
    // here.
    if (access == LevelAccess::kNoLevel && !wanted.toClip) return claimPage(player, request);
    // Read only now, since accessToLevel() may have replaced the target's text with "/".
    const char* const path = request.target.text();
    if (wanted.isVariables) {
        request.loadTarget = std::make_unique<ClipVariablesTarget>(player, path);
    } else {
        request.loadTarget = std::make_unique<ClipTarget>(player, path);
    }
    return true;
}

Timeline* findClip(const Requester& requester, const std::string& path) {
    const Requester::Scope scope(requester);
    // An old guest takes the place of the root movie as the start of the search, so the "/" that
    // accessToLevel() writes is looked up from the guest.
    Movie* const guest = oldGuestMovieAround(requester.place());
    return requester.player.ork1->findTargetOutward(guest ? guest : requester.player.rootMovie.get(),
                                                    path.c_str());
}

// --- Movies

ClipTarget::ClipTarget(Player& player, const char* path, Ork1Object* loader)
    : MovieTarget(player, player.levelNumber(path, true), player.rights.asker),
      requester_(player),
      path_(path),
      loader_(loader),
      number_(chooseNumber()) {}

// Runs in the constructor and reaches requester_ and path_ through findPlace(), so number_ must
// stay declared after both.
uint32_t ClipTarget::chooseNumber() const {
    ClipLoads& loads = *player_.ork1->clipLoads;
    const ClipLoads::Failure& failure = loads.failure;
    // With count at 5 and a failure numbered 3 in this place, the new load gets 3 and count stays
    // 5, so a load numbered 4 still wins over it. Elsewhere it gets 6. A null failure.place is
    // ruled out first, because a path that finds nothing is null too and would match.
    return failure.place && findPlace() == failure.place ? failure.number : ++loads.count;
}

Timeline* ClipTarget::findPlace() const {
    return level_ >= 0 ? player_.findLevel(level_) : findClip(requester_, path_);
}

bool ClipTarget::isTaken() const {
    const Timeline* const now = findPlace();
    // Only a movie that fills the place itself counts; an ordinary clip would show the number of
    // the movie around it. An equal number is not taken, so a load that inherited the number of a
    // failed one can still open.
    return now && now->movie == now && now->movie->loadNumber > number_;
}

bool ClipTarget::isGivenUp() const {
    const ClipTarget* const taker = player_.ork1->clipLoads->taker;
    if (!taker) return false;
    // Two loads without a loader compare equal here as well. An unload ends the loads of its own
    // asker, whichever loader they have.
    return taker->loader_ == loader_ || (taker->unloads_ && taker->asker_ == asker_);
}

Movie* ClipTarget::openMovie() {
    if (isTaken()) return nullptr;
    ClipLoads& loads = *player_.ork1->clipLoads;
    // isGivenUp() of other targets reads the taker while the place is being opened. The earlier
    // one is put back afterwards, so a nested opening leaves the outer one as it was.
    const ClipTarget* const around = std::exchange(loads.taker, this);
    Movie* const movie = openPlace();
    loads.taker = around;
    // This is the number that isTaken() of other loads compares with theirs.
    if (movie) movie->loadNumber = number_;
    return movie;
}

Movie* ClipTarget::openPlace() {
    if (level_ >= 0) return MovieTarget::openMovie();
    Timeline* const clip = findClip(requester_, path_);
    const auto isOpen = [&] {
        const Requester::Scope scope(requester_);
        return player_.ork1->mayReplace(*clip->displayObject);
    };
    // isOpen() follows the two null checks because it dereferences both pointers.
    if (!clip || !clip->displayObject || !isOpen()) return nullptr;
    // Must come before openClip(), while clip->movie is still the movie that is about to be
    // replaced.
    if (isOldGuest(*clip->displayObject)) player_.timers.cancelMovie(clip->movie);  // as of any main movie
    return player_.openClip(*clip->displayObject, asker_);
}

bool ClipTarget::unload() {
    // Something asked for later already fills the place, so there is nothing left to unload, and
    // that counts as success.
    if (isTaken()) return true;
    if (level_ >= 0) return MovieTarget::unload();
    // Set before openMovie(), which makes this target the taker: isGivenUp() of the other loads
    // reads the flag during that call.
    unloads_ = true;
    if (Movie* empty = openMovie()) empty->loadComplete(false);
    return true;
}

// --- Texts

bool TextTarget::onProgress(const uint8_t* data, uint32_t count) {
    // Tested before appending, so bytes_ never outgrows what a string can hold. The text then ends
    // as failed through the derived class's onEnd(), and false goes back to the caller.
    if (bytes_.size() + count > Ork1String::kMaxLength) return onEnd(false), false;
    bytes_.append(reinterpret_cast<const char*>(data), count);
    return true;
}

std::string TextTarget::decodedText(bool isVariables) const {
    // Before version 6 the bytes are handed on as they came, without any decoding.
    if (requester_.version < 6) return bytes_;
    return decodeLoadedText(
        bytes_, requester_.player.scriptRun.useCodepage || (isVariables && asksForCodePage(bytes_.c_str())));
}

ClipVariablesTarget::ClipVariablesTarget(Player& player, const char* path)
    : TextTarget(player), path_(path), level_(player.levelNumber(path, true)) {}

bool ClipVariablesTarget::onOpen() {
    Player& player = requester_.player;
    if (level_ < 0) return (clip_ = findClip(requester_, path_));
    clip_ = player.findLevel(level_);
    if (clip_) return true;
    // A level that holds nothing gets an empty movie, so that the variables have somewhere to go.
    Movie* empty = player.openLevel(level_, requester_.rights);
    if (empty) empty->loadComplete(false);
    return (clip_ = empty);
}

void ClipVariablesTarget::onEnd(bool success) {
    // A failed load leaves before clip_ is touched, since it is null when onOpen() found nothing.
    // The clip may also have lost its display or script object since then.
    if (!success || !clip_->displayObject || !clip_->scriptObject) return;
    // A main movie that was asked for beside them may have come from another site.
    SecurityContext* const owner = level_ == 0 ? requester_.player.securityContextOfRoot() : nullptr;
    if (owner && requester_.rights && !requester_.rights->canAccessRelaxed(owner)) return;
    {
        const Requester::Scope scope(requester_);
        requester_.player.ork1->decodeVariables(clip_->scriptObject, decodedText(true).c_str(),
                                                requester_.version);
    }
    // Sent after the variables are set, so that handlers see them, and outside the requester's
    // scope.
    clip_->dispatchClipEvent(kDataEvent);
    requester_.player.runQueuedScripts();
}

ObjectTextTarget::ObjectTextTarget(Player& player, Ork1Object* object) : TextTarget(player), object_(object) {
    if (!object) return;
    object->setMemberByName("loaded", Ork1Atom::boolean(false), kDontEnumerate | kDontDelete);
    setCount("_bytesLoaded", player.ork1->integer(0));
    setCount("_bytesTotal", Ork1Atom::undefined());
}

void ObjectTextTarget::setCount(const char* name, Ork1Atom value) {
    if (!object_) return;
    const Requester::Scope scope(requester_);
    object_->setMemberByName(name, value, kDontEnumerate | kDontDelete);
}

void ObjectTextTarget::callOnData(const char* text) {
    Player& player = requester_.player;
    {
        const Requester::Scope scope(requester_);
        const Ork1Atom value = text ? player.ork1->text(text, requester_.version) : Ork1Atom::undefined();
        player.ork1->callIfPresent(object_, player.ork1->makeName("onData"), &value, 1, nullptr,
                                   Ork1Machine::CalledBy::kEvent);
    }
    // Inside a running script the queue is left alone; it is run here only when the call came from
    // outside all scripts.
    if (!player.scriptRun.scriptDepth) player.runQueuedScripts();
}

void ObjectTextTarget::onRefused(Refusal refusal) {
    // A version 6 movie hears nothing of a refusal by the sandbox, while version 7 gets "onData"
    // with undefined. Other refusals are told to every version.
    const bool isTold = refusal != kBySandbox || (requester_.rights && requester_.rights->version >= 7);
    if (object_ && isTold) callOnData(nullptr);
}

void ObjectTextTarget::onContentLength(int64_t length) {
    setCount("_bytesTotal", requester_.player.ork1->integer(length));
}

bool ObjectTextTarget::onProgress(const uint8_t* data, uint32_t count) {
    // When the text is too long the base class has already called onEnd(false), so the count is
    // not touched again.
    if (!TextTarget::onProgress(data, count)) return false;
    setCount("_bytesLoaded", requester_.player.ork1->integer(int64_t(bytes_.size())));
    return true;
}

void ObjectTextTarget::onEnd(bool success) {
    if (!object_) return;
    if (success) onContentLength(int64_t(bytes_.size()));  // which not every server tells before
    Ork1Machine& machine = *requester_.player.ork1;
    const bool hearsStatus = object_->kind == kXmlObject || object_->kind == kLoadVarsObject;
    // The status is told before "onData", and only for these two kinds of object, from version 8
    // on and not for local files.
    if (hearsStatus && requester_.version >= 8 && url.scheme != Url::kLocal) {
        const Requester::Scope scope(requester_);
        const Ork1Atom status = machine.integer(statusCode);
        Ork1Atom handler;
        if (machine.getMemberByName(object_, "onHTTPStatus", &handler)) {
            machine.callMethod(object_, "onHTTPStatus", &status, 1);
        }
    }
    // The decoded string is a temporary that lives until callOnData() has returned, so its pointer
    // must not be kept. Only texts for objects other than XML may name their own encoding.
    callOnData(success ? decodedText(object_->kind != kXmlObject).c_str() : nullptr);
}
