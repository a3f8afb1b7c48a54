/*
 * Lets a script load a movie into a clip or level and hear how the load goes. loadClip ties a
 * LoadNews to a ClipLoadRecord and submits the request; the record's callbacks then pass start,
 * progress, completion and errors to the listeners. onLoadInit comes later, from movieLoaded,
 * through the news that onEnd left in the movie. A load whose movie has gone waits in
 * clipLoads->broken until tellOfBrokenLoads finds no script running.
 */
#include <concepts>
#include <memory>
#include <utility>

#include "display/display_object.h"
#include "net/io/content_request.h"
#include "player/calls/damage.h"
#include "player/calls/ork1.h"
#include "player/core/lifetime.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/core/url_request.h"
#include "player/movie/movie.h"
#include "vm1/builtins/native_call.h"
#include "vm1/code_place.h"
#include "vm1/load_targets.h"
#include "vm1/ork1_machine.h"

// MovieClipLoader: loads like loadMovie, and tells its listeners how it goes.

// What the listeners of one load hear. The movie keeps it.
class LoadNews final : public GCFinalizable {
  public:
    LoadNews(Player& player, Ork1Object* loader) : requester(player), loader(loader) {}

    // An error status such as 404 is no start: started_ then stays false, and tellError reports
    // URLNotFound instead of LoadNeverCompleted. Repeated calls for one load say nothing more, so
    // several callbacks may call this.
    void start(Timeline* clip) {
        if (statusCode < 300 && !std::exchange(started_, true)) tell(clip, "onLoadStart");
    }
    void tell(Timeline* clip, const char* event, std::same_as<Ork1Atom> auto... more) {
        if (!clip || !clip->displayObject) return;
        callListeners(clip, event, more...);
        requester.player.runQueuedScripts();
    }
    void tellError(Timeline* clip) {
        if (!clip || !clip->displayObject) return;
        const Ork1Atom error = machine().text(started_ ? "LoadNeverCompleted" : "URLNotFound", 7);
        ClipLoads& loads = *machine().clipLoads;
        // While the listeners run, loads.failure names the failed load and the clip that stands in
        // its place. The earlier value is put back afterwards, so a failure told from within
        // another one's listener does not lose the outer entry.
        const ClipLoads::Failure around = std::exchange(loads.failure, {clip, number});
        callListeners(clip, "onLoadError", error, machine().integer(statusCode));
        loads.failure = around;
        // Others may have waited, and what they load stands in for nothing.
        requester.player.runQueuedScripts();
    }
    // The movie that was to come will not. Whatever has its place now stands there for it.
    void tellBroken() { tellError(level ? requester.player.findLevel(level) : place->timeline.get()); }

    const Requester requester;
    const Member<Ork1Object> loader;
    // Set by onOpen, as is level. tellBroken follows it when level is 0, so news may join the
    // broken list only after the load has opened.
    Member<DisplayObject> place;  // of the movie
    int32_t level = 0;            // 0: it is in a clip
    int32_t statusCode = 0;
    uint32_t number = 0;  // of the load

  private:
    Ork1Machine& machine() const { return *requester.player.ork1; }
    // The clip goes first, then what the event adds: onLoadProgress passes the clip, loaded and
    // total, so the count is 1 + 2 = 3.
    void callListeners(Timeline* clip, const char* event, std::same_as<Ork1Atom> auto... more) {
        const Requester::Scope scope(requester);
        const Ork1Atom arguments[] = {machine().clipAtom(clip), more...};
        machine().broadcastMessage(loader, machine().makeName(event), arguments, 1 + sizeof...(more));
    }

    bool started_ = false;
};

// The cast is unchecked: whatever goes into Movie::loadNews or the broken list must be a LoadNews,
// and not null.
static LoadNews& newsIn(GCFinalizable* object) {
    return static_cast<LoadNews&>(*object);
}

namespace {

using Request = std::unique_ptr<UrlRequest>;
constexpr uint16_t kFixed = kDontEnumerate | kDontDelete;

class ClipLoadRecord final : public ClipTarget {
  public:
    ClipLoadRecord(Player& player, const char* path, LoadNews& news)
        : ClipTarget(player, path, news.loader), news_(&news) {
        news.number = number_;
    }

    // No place is known before onOpen, so the clip is looked up by its path. Without a start the
    // error is URLNotFound.
    void onRefused(Refusal) override { news_->tellError(findClip(requester_, path_)); }
    bool onOpen() override {
        if (!ClipTarget::onOpen()) return false;
        news_->place = movie->displayObject;
        news_->level = movie->levelNumber;
        return true;
    }
    void onContentLength(int64_t length) override {
        ClipTarget::onContentLength(length);
        start();
    }
    bool onProgress(const uint8_t* data, uint32_t count) override {
        ClipTarget::onProgress(data, count);
        // Comes before the progress event, so that onLoadStart is heard first even if
        // onContentLength was never called.
        if (count) start();  // many servers name no length
        // A failed movie gets no more progress events; onEnd tells of the error.
        if (movie->hasFailed()) return true;
        const ByteCounts counts = byteCountsOf(*movie);
        Ork1Machine& machine = *player_.ork1;
        news_->tell(target(), "onLoadProgress", machine.integer(counts.loaded),
                    machine.integer(counts.total));
        return true;
    }
    void onEnd(bool success) override {
        ClipTarget::onEnd(success);
        // An earlier load that broke is told of before the end of this one. The status is copied
        // before the messages below, as both pass it on.
        tellOfBrokenLoads(player_);
        news_->statusCode = statusCode;
        if (movie->hasFailed()) return news_->tellError(target());
        // movieLoaded needs this to send onLoadInit. It is set before onLoadComplete because tell
        // runs scripts.
        if (!movie->isRoot()) movie->loadNews = news_;
        news_->tell(target(), "onLoadComplete", player_.ork1->integer(statusCode));
    }
    // Listeners are not called from here: the news waits in the list until tellOfBrokenLoads finds
    // no script running. A player reset or a load that was given up is not reported.
    void onMovieGone() override {
        if (player_.lifetime.resetting || isGivenUp()) return;
        news_->statusCode = statusCode;
        player_.ork1->clipLoads->broken.add(news_);
    }

  private:
    // Null: a load into level 0 has ended the movie that the listeners belong to.
    Timeline* target() const { return movie->isRoot() ? nullptr : movie; }

    void start() {
        tellOfBrokenLoads(player_);  // first the end of what was here before
        // LoadNews::start looks at the status, so it has to be current by then.
        news_->statusCode = statusCode;
        news_->start(target());
    }

    LoadNews* const news_;
};

// The full path of the clip or the name of the level that the value stands for. False: it stands for none.
bool findPath(Ork1NativeCall& call, Ork1Atom value, CharBuffer* path) {
    Ork1Machine& machine = call.machine();
    value = value.plain();
    // The number 2 becomes "_level2", and levelNumber then decides whether that names a level.
    if (value.isNumber()) {
        path->format("_level%d", machine.toInt32(value));
        return call.player.levelNumber(path->text(), true) >= 0;
    }
    if (value.isText()) {
        machine.assignText(value, path);
        return machine.resolveLoadTarget(call.clip, path);
    }
    // With the path empty, resolving from the clip itself gives that clip's own path. If clipOf
    // finds no clip, the value stands for no place.
    Timeline* clip = value.isClip() ? machine.clipOf(value) : nullptr;
    path->clear();
    return clip && machine.resolveLoadTarget(clip, path);
}

// Null: there is no such place.
Request makeRequest(Ork1NativeCall& call, Ork1Atom target) {
    auto request = std::make_unique<UrlRequest>(call.player, call.asker());
    return findPath(call, target, &request->target) ? std::move(request) : nullptr;
}

bool mayLoad(Ork1NativeCall& call, UrlRequest& request) {
    // Access is judged from the clip of the calling code, not from the loader.
    DisplayObject* const place = CodePlace(call.machine(), call.clip).clip.displayObject;
    return accessToLevel(call.player, place, request.target) != LevelAccess::kClosed;
}

void construct(Ork1NativeCall& call) {
    Ork1Machine& machine = call.machine();
    Ork1Object* const loader = call.constructed();
    Ork1Object* const listeners = loader ? machine.newArray() : nullptr;
    // Without a listener array the object gets no kind, and onLoader then ignores calls on it.
    if (!listeners) return;
    loader->kind = kMovieClipLoaderObject;
    // The loader is its own first listener, so handlers set on the loader itself are called too.
    listeners->setElement(0, Ork1Atom::rawObject(loader));
    loader->putMember(machine.names.listeners, Ork1Atom::rawObject(listeners), kFixed);
    // loadClip reads this member afresh for each load, so a script can switch the check on between
    // two loads.
    if (loader->securityContext && loader->securityContext->version >= 9) {
        loader->setMemberByName("checkPolicyFile", Ork1Atom::boolean(false), kFixed);
    }
}

void loadClip(Ork1NativeCall& call, Ork1Object& loader) {
    Ork1Machine& machine = call.machine();
    // The result is false from the outset, so each early return reports failure. True at the end
    // means that the request was submitted, not that anything has loaded; later errors reach the
    // listeners as onLoadError.
    call.result = Ork1Atom::boolean(false);
    if (call.argumentCount < 2 || !call.arguments[0].isText()) return;
    CharBuffer url;
    machine.assignText(call.arguments[0], &url);
    Request request = machine.isLoadableUrl(url.text()) ? makeRequest(call, call.arguments[1]) : nullptr;
    if (!request || !mayLoad(call, *request)) return;
    auto* const news = gcNew<LoadNews>(call.player.gc, 0, call.player, &loader);
    if (!news) return;
    request->url = url;
    request->loadTarget = std::make_unique<ClipLoadRecord>(call.player, request->target.text(), *news);
    Ork1Atom checks;
    machine.getMemberByName(&loader, "checkPolicyFile", &checks);
    submitContentRequest(call.player, std::move(request), machine.toBoolean(checks));
    call.result = Ork1Atom::boolean(true);
}

void getProgress(Ork1NativeCall& call, Ork1Object&) {
    Ork1Machine& machine = call.machine();
    const Ork1Atom target = call.argument(0).plain();
    // A target of another type leaves the result unset, while one that leads to no living clip
    // yields an object without members.
    if (!target.isClip() && !target.isText() && !target.isNumber()) return;
    Ork1Object* progress = machine.newPlainObject();
    if (!progress) return;
    call.result = Ork1Atom::rawObject(progress);
    CharBuffer path;
    Timeline* clip = machine.clipOf(target);
    if (!clip && findPath(call, target, &path)) clip = findClip(Requester(call.player), path.text());
    if (!clip || !clip->displayObject) return;
    const ByteCounts counts = byteCountsOf(*clip);
    progress->setNumberMemberByName("bytesLoaded", double(counts.loaded));
    progress->setNumberMemberByName("bytesTotal", double(counts.total));
}

void unloadClip(Ork1NativeCall& call, Ork1Object& loader) {
    Request request = makeRequest(call, call.argument(0));
    call.result = Ork1Atom::boolean(request != nullptr);  // also when it is refused
    if (!request || !mayLoad(call, *request)) return;
    // A plain ClipTarget, not a ClipLoadRecord: the request has no URL and sends the listeners no
    // start, progress or completion.
    request->loadTarget = std::make_unique<ClipTarget>(call.player, request->target.text(), &loader);
    call.player.submitRequest(request.release());
}

// Checks `this` for the methods: on anything but a constructed loader the call does nothing and
// leaves the result as it was.
template <void (*method)(Ork1NativeCall&, Ork1Object&)>
void onLoader(Ork1NativeCall& call) {
    Ork1Object* const loader = call.openThis();
    if (loader && loader->kind == kMovieClipLoaderObject) method(call, *loader);
}

constexpr Ork1NativeMethod kMethods[] = {
    {0, construct}, {100, onLoader<loadClip>}, {101, onLoader<getProgress>}, {102, onLoader<unloadClip>}};

}  // namespace

void tellOfBrokenLoads(Player& player) {
    // While scripts run, the entries stay in the list for a later call.
    if (player.scriptRun.scriptDepth) return;
    CollectedList<Member<GCFinalizable>>& broken = player.ork1->clipLoads->broken;
    while (!broken.empty()) {
        LoadNews& news = newsIn(broken[0]);
        // Taken out before the listeners are called, because their scripts may add entries or lead
        // back here; the loop therefore looks at the first entry afresh.
        broken.removeAt(0);
        news.tellBroken();
    }
}

void ork1_calls::movieLoaded(Movie& movie) {
    // A movie loaded by other means has no news, and one whose currentFrame is still negative is
    // too early for onLoadInit. Scripts already queued run before that event.
    if (!movie.loadNews || movie.currentFrame < 0) return;
    movie.player->runQueuedScripts();
    newsIn(movie.loadNews).tell(&movie, "onLoadInit");
}

void ork1_calls::loadBroken(Movie& place, GCFinalizable& news) {
    newsIn(&news).tellError(&place);
}

const Ork1NativeClass movieClipLoaderClass{112, kMethods};
