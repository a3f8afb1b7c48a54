#include "api/display/loading/loader.h"

#include <vector>

#include "api/display/loading/guests.h"
#include "api/display/loading/loader.natives.h"
#include "api/display/loading/loader_info.h"
#include "api/display/loading/loader_info.natives.h"
#include "api/display/lost_clips.h"
#include "api/events/raise.h"
#include "api/integration/enter.h"
#include "api/integration/toplevel.h"
#include "api/net/url_request.h"
#include "api/system/application_domain.h"
#include "api/system/system.h"
#include "api/utils/byte_array.h"
#include "display/bitmap_cache.h"
#include "display/display_list.h"
#include "display/placement_record.h"
#include "display/tree_walk.h"
#include "foundation/strings/byte_text.h"
#include "net/io/content_request.h"
#include "player/calls/sound.h"
#include "player/core/collections.h"
#include "player/core/movie_targets.h"
#include "player/core/player.h"
#include "player/movie/damage.h"
#include "player/movie/movie.h"
#include "security/storage/storage_state.h"

namespace ork2 {
namespace {

constexpr uint16_t kLoadedRootId = uint16_t(-3);

// A load goes on though no script names its Loader, until the section that has asked for it is stopped.
struct BusyLoaders : ApiService {
    explicit BusyLoaders(PlayerVmCore& core) : ApiService(core), all(core.gc) {}

    void movieStopped(Movie& movie) override {
        for (uint32_t i = all.size(); i-- > 0;) {
            if (i >= all.size() || !all[i]->isLoadingFor(movie) || all[i]->isHandedOverBy(movie)) continue;
            all[i]->endForGood();
        }
    }

    void remove(const LoaderObject* loader) {
        const auto found = std::ranges::find_if(all, [&](const LoaderObject* one) { return one == loader; });
        if (found != all.end()) all.removeAt(uint32_t(found - all.begin()));
    }

    CollectedList<Member<LoaderObject>> all;
};

class LoaderTarget final : public MovieTarget {
  public:
    // With `joinsDomain` the movie becomes the loader's own, so its site must allow that.
    LoaderTarget(LoaderObject& loader, Load& load, SecurityContext& caller, bool joinsDomain)
        : MovieTarget(*load.movie->player, 0, &caller, joinsDomain), loader_(loader), load_(load) {}

    void onRefused(Refusal refusal) override {
        const ErrorId why = refusal == kOfHeaders ? ErrorId::kSandboxHeaders : ErrorId::kSandboxLoadData;
        if (isWanted()) loader_.refuse(load_, why, urlOf(*asker_), load_.movie->initialUrl.text.text());
    }
    bool unload() override { return false; }

    void onResponse() override {
        MovieTarget::onResponse();
        if (!isWanted()) return;
        load_.httpStatus = statusCode;
        if (matchPrefixNoCase(headers.getValue("Content-Disposition").c_str(), "attachment")) {
            loader_.refuse(load_, ErrorId::kLoadedAttachment, url.text.text());
        }
    }
    void onContentLength(int64_t length) override {
        if (!announce()) return;
        MovieTarget::onContentLength(length);
        loader_.reportProgress(load_);
    }
    bool onProgress(const uint8_t* data, uint32_t count) override {
        if (!announce()) return false;
        MovieTarget::onProgress(data, count);
        if (count && isWanted()) loader_.reportProgress(load_);
        return isWanted();
    }
    void onEnd(bool success) override {
        if (!isWanted()) return;
        load_.httpStatus = statusCode;
        load_.transferFailed = !success;
        const bool hadTotal = load_.movie->totalBytes > 0;
        MovieTarget::onEnd(success);
        if (success && !hadTotal && isWanted()) loader_.reportProgress(load_);
    }

  private:
    Movie* openMovie() override { return isWanted() ? load_.movie.get() : nullptr; }
    bool isWanted() const override { return loader_.newest() == &load_; }

    // "open" waits for the first sign of the file: one that is not there sends none.
    bool announce() {
        if (isWanted() && !std::exchange(announced_, true)) {
            PlayerVmCore& core = PlayerVmCore::of(player_);
            const PseudoFrame frame(core, "[openEvent]");
            dispatchEventOfType(*loader_.contentLoaderInfo, core.name<"open">());
        }
        return isWanted();
    }

    LoaderObject& loader_;
    Load& load_;
    bool announced_ = false;
};

void stopMovie(PlayerVmCore& core, Movie& movie) {
    core.player.stopMovieActivity(&movie);
    sound_calls::stopSoundsOfMovie(movie);
    if (PlayerCodeContext* context = PlayerCodeContext::ifMade(movie)) context->unbindCharacters();
}

// Stored objects stay open until a collection finds out that nobody needs them any more. The next movie must
// not get those of the old one: what they hold is of its classes.
void closeStoredObjectsSoon(PlayerVmCore& core, const DisplayObject& root) {
    const bool hasCode = root.timeline && root.timeline->movie->contentKind == Movie::kMovie;
    if (hasCode && core.player.storage && !core.player.storage->objects.all().empty())
        spareNothingOf(*root.timeline->movie);
}

// Of a file that has come as it is.
ErrorId errorOf(const Movie& movie) {
    return breaksOff(movie)   ? ErrorId::kLoadNeverCompleted
           : lacksRoom(movie) ? ErrorId::kOutOfMemory
                              : ErrorId::kUnknownFileType;
}

bool isLoadedBy(const Movie* movie, const Movie* section) {
    while (movie && movie != section) movie = movie->parentMovie;
    return movie;
}

// Objects that it has borrowed from the movie that unloads it stand still too, but that movie goes on, unless
// it is in there itself: sections have buttons that close them.
// The first machine's clips would go on by their handlers, so such movies in there end.
void stopContent(PlayerVmCore& core, DisplayObject& root, const Movie& caller) {
    CollectedList<Member<DisplayObject>> guests(core.gc);
    const Movie* const lasting = isLoadedBy(&caller, movieOf(root)) ? nullptr : &caller;
    for (DisplayObject* object = &root; object; object = object->nextInTree(&root)) {
        object->freeRenderCache();
        if (object->ext->bitmapCache) {
            object->ext->bitmapCache->releaseSurfaces();
            object->invalidate();  // it may show elsewhere
        }
        if (!object->hasOwnTimeline()) continue;
        Timeline& timeline = *object->timeline;
        timeline.stop();
        timeline.state &= ~Timeline::kAwaitsScript;
        sound_calls::timelineGone(timeline);
        if (&timeline == timeline.movie && &timeline != lasting) stopMovie(core, *timeline.movie);
        const bool isWithin = object != &root && isLoadedBy(timeline.movie, movieOf(root));
        if (isWithin && isFirstMachinesMovie(*object)) guests.add(object);
    }
    for (DisplayObject* guest : guests) {
        if (guest->timeline) endGuest(*guest);
    }
}

// The first machine's clips do not wait for the collector: their timers would keep them playing.
void removeGuest(DisplayObject& root) {
    if (root.isOrk2Content() || root.parent) return;
    Member<DisplayObject> alone = &root;
    root.player().displayList.removeNow(&alone);
}

}  // namespace

const Movie* movieOf(const DisplayObject& object) {
    if (object.timeline) return object.timeline->movie;
    return object.character ? object.character->movie : nullptr;
}

void endHiddenLoads(const Movie& section) {
    Player& player = *section.player;
    Unwound<std::vector<uint32_t>> hidden;
    for (Movie* movie : player.loadedMovies) {
        const DisplayObject* const root = movie->displayObject;
        const bool isHidden = root && &topOf(*root) != player.displayList.stageRoot;
        if (isHidden && movie != &section && isLoadedBy(movie, &section)) hidden->push_back(toWord(movie));
    }
    const Unwound<GCRootRegion> roots(player.gc, hidden->data(), hidden->size() * sizeof(uint32_t));
    for (const uint32_t word : *hidden) {
        DisplayObject* const root = fromWord<Movie>(word)->displayObject;
        if (!root) continue;  // it was in another one
        stopContent(PlayerVmCore::of(player), *root, section);
        if (isFirstMachinesMovie(*root)) endGuest(*root);
    }
}

LoaderObject::LoaderObject(VTable* vtable, ScriptObject* prototype)
    : DisplayObjectContainerObject(vtable, prototype), loads_(GC::of(this)) {
    createNativeObject(nullptr);
    captureCreationStack();
    contentLoaderInfo =
        PlayerToplevel::of(this).constructInternal<LoaderInfoObject>(LoaderInfoNatives::kClass);
    contentLoaderInfo->captureCreationStack();  // it tells of all that fails
    contentLoaderInfo->loader = this;
}

LoaderObject::~LoaderObject() = default;

Load& LoaderObject::beginLoad(const Url& url, ApplicationDomainObject& domain, double deblocking) {
    makeWay();
    PlayerToplevel& top = PlayerToplevel::of(this);
    Movie* movie = Movie::create(&top.player());
    Load* const load = movie ? gcNew<Load>(top.gc(), 0, *movie) : nullptr;
    if (!load) top.throwMemoryError();
    movie->url = movie->initialUrl = url;
    movie->loaderUrl = creatorContext->url();
    movie->parentMovie = &top.currentMovie();
    movie->loaderInfo = contentLoaderInfo;
    movie->deblocking = uint16_t(deblocking > 0 ? std::min(deblocking * 256, double{UINT16_MAX}) : 0);
    movie->startWithStep();

    PlacementRecord record;
    record.flags = PlacementRecord::kCharacter;
    record.character = new Character(movie, kLoadedRootId, kLoadedMovieKind);
    record.character->ownedByObject = true;
    record.levelRoot = true;
    if (!top.player().displayList.placeCharacter(nullptr, record)) top.throwMemoryError();
    movie->lendTo(&top.currentSecurityContext());

    load->domain = &domain;
    loads_.add(load);
    contentLoaderInfo->load = load;
    updateBusy();
    return *load;
}

void LoaderObject::updateBusy() {
    BusyLoaders& busy = PlayerVmCore::of(core()).service<BusyLoaders>();
    busy.remove(this);
    if (!loads_.empty()) busy.all.add(this);
}

uint32_t LoaderObject::indexOf(const Load& load) const {
    uint32_t i = 0;
    while (i < loads_.size() && loads_[i] != &load) ++i;
    return i;
}

Load* LoaderObject::find(const Movie& movie) const {
    for (uint32_t i = 0; i < loads_.size(); ++i) {
        if (loads_[i]->movie == &movie) return loads_[i];
    }
    return nullptr;
}

Load* LoaderObject::newest() const {
    Load* const last = loads_.empty() ? nullptr : loads_[loads_.size() - 1].get();
    return last && !last->isOvertaken ? last : nullptr;
}

// What has begun plays on with the frames it has.
void LoaderObject::end(Load& load) {
    if (!runs(load)) return;
    loads_.removeAt(indexOf(load));
    updateBusy();
    Movie& movie = *load.movie;
    if (load.hasBegun() && movie.hasEnded()) return;
    movie.player->displayList.loadingMovies.remove(&movie);
    const bool isAboutToStart = movie.displayObject && movie.currentFrame >= 0 && !load.hasBegun();
    if (isAboutToStart) stopUnshown(movie);
}

// Nothing shows it, so nothing else could ever stop it.
void LoaderObject::stopUnshown(Movie& movie) {
    DisplayObject& root = *movie.displayObject;
    root.flags &= ~DisplayObject::kAwaitsOrk2Object;
    stopContent(PlayerVmCore::of(core()), root, *movie.parentMovie);
    removeGuest(root);
}

void LoaderObject::endWhatHasNotBegun() {
    for (uint32_t i = loads_.size(); i-- > 0;) {
        if (i < loads_.size() && loads_[i]->isAboutToBegin()) end(*loads_[i]);
    }
}

// Sections also ask for what takes their own place, by the Loader of whoever shows them.
bool LoaderObject::isLoadingFor(const Movie& section) const {
    const bool isItsOwn =
        creatorContext == section.securityContext ||
        (nativeObject && section.displayObject && nativeObject->isSelfOrDescendantOf(section.displayObject));
    return isItsOwn && loads_[loads_.size() - 1]->movie->parentMovie == &section;
}

// It may have shown the first frames of what still arrives.
void LoaderObject::endForGood() {
    while (!loads_.empty()) {
        Load& load = *loads_[loads_.size() - 1];
        const Movie& movie = *load.movie;
        end(load);
        if (load.hasBegun()) stopContent(PlayerVmCore::of(core()), *movie.displayObject, *movie.parentMovie);
    }
}

// It is what asks for something, itself or by an event.
static bool isAsking(const PlayerVmCore& core, const Movie& movie) {
    const PlayerCodeContext* own = PlayerCodeContext::ifMade(movie);
    for (const CallStackNode* node = core.callStack; node; node = node->next) {
        const CodeContext* running = node->env ? node->env->vtable->poolEnv->codeContext.get()
                                               : static_cast<const PseudoFrame*>(node)->context;
        if (running && running == own) return true;
    }
    return false;
}

// A section that closes itself, as intros and menus do, has put what follows it beside itself.
bool LoaderObject::isHandedOverBy(const Movie& section) {
    const bool isBeside = isOnStage() && !nativeObject->isSelfOrDescendantOf(section.displayObject);
    return isBeside && isAsking(PlayerVmCore::of(core()), section);
}

// It is the content already, and nobody has heard of it. When it asks for the next one itself, it is done.
bool LoaderObject::showsNewContent() const {
    const Load* const load = newest();
    return load && load == shown_ && content->nativeObject && load->movie->hasEnded() && !load->isTold &&
           !isAsking(PlayerVmCore::of(core()), *load->movie);
}

void LoaderObject::makeWay() {
    Load* const load = newest();
    if (!load) return;
    if (!showsNewContent() && !load->isAboutToBegin()) return end(*load);
    // Those that the same script has asked for come one after the other. What had its time is done.
    const auto isNew = [](const Movie& movie) { return movie.currentFrame < 0 && !movie.isImporting(); };
    while (runs(*load) && loads_[0] != load && !isNew(*loads_[0]->movie)) passOver(*loads_[0]);
    load->isOvertaken = load->hasArrived = true;
}

// What shows is told of before it goes.
void LoaderObject::passOver(Load& load) {
    if (load.hasBegun()) contentLoaderInfo->firstFrameDone(*load.movie);
    end(load);
}

// Code of another site never joins the domain that was asked for. It gets a new one, which shares nothing.
void LoaderObject::bindApplicationDomain(Load& load) {
    Movie& movie = *load.movie;
    const bool hasCode = movie.contentKind == Movie::kMovie;
    if (hasCode && !movie.usesOrk2() &&
        PlayerVmCore::of(core()).service<SecuritySettings>().refusesOrk1Movies) {
        refuse(load, ErrorId::kOrk1LoadBlocked, "");
    } else if (!hasCode || movie.home) {
        if (hasCode && !load.domain->securityContext) load.domain->securityContext = movie.securityContext;
        PlayerCodeContext::make(movie, load.domain->domainEnv);
    } else {
        PlayerCodeContext* own = PlayerCodeContext::of(movie);
        if (!own) return;
        enterScripts(PlayerVmCore::of(core()), nullptr, own,
                     [&] { load.domain = ApplicationDomainObject::of(own->toplevel(), *own); });
    }
}

void LoaderObject::reportProgress(Load& load) {
    PlayerVmCore& vm = PlayerVmCore::of(core());
    const PseudoFrame frame(vm, "[progressEvent]");
    dispatchProgressEvent(*contentLoaderInfo, vm.name<"progress">(), load.movie->bytesReceived,
                          load.movie->totalBytes);
    contentLoaderInfo->progressTold(load);
}

// --- The content

void LoaderObject::begin(Load& load, DisplayObjectObject& root) {
    // An image is shown by a movie that the player has made up; scripts get only the picture.
    DisplayObjectObject* const picture = load.movie->contentKind > Movie::kMovie
                                             ? DisplayObjectObject::of(root.nativeObject->firstChild)
                                             : nullptr;
    DisplayObjectObject& loaded = picture ? *picture : root;
    while (runs(load) && loads_[0] != &load) passOver(*loads_[0]);
    removeContentForNext();
    if (!runs(load)) return;
    content = &loaded;
    shown_ = &load;
    if (nativeObject && !loaded.isOnStage()) addChildAt(&loaded);
}

// Two calls in a row, as by a double click, leave one section playing.
void LoaderObject::removeContentForNext() {
    if (!content || showsNewContent()) return;
    const DisplayObject* shown = content->nativeObject;
    const bool nobodyWantedIt = shown_->isOvertaken && shown && shown->parent == nativeObject;
    removeContent(nobodyWantedIt ? Stop::kYes : Stop::kNo);
}

void LoaderObject::unload(Stop stop) {
    endWhatHasNotBegun();
    contentLoaderInfo->load = nullptr;
    removeContent(stop);
}

void LoaderObject::removeContent(Stop stop) {
    DisplayObjectObject* old = content;
    if (!old) return;
    PlayerToplevel& top = PlayerToplevel::of(this);
    content = nullptr;
    forget(*std::exchange(shown_, nullptr));
    dispatchEventOfType(*contentLoaderInfo, top.vm().name<"unload">());
    DisplayObject* shown = old->nativeObject;
    if (!shown) return;
    closeStoredObjectsSoon(top.vm(), *shown);
    if (stop == Stop::kYes) stopContent(top.vm(), *shown, top.currentMovie());
    if (!nativeObject || shown->parent != nativeObject) return;
    removeChild(old);
    removeGuest(*shown);
}

// What still arrives goes on, but nobody hears that it is complete.
void LoaderObject::forget(Load& load) {
    load.isForgotten = true;
    if (load.movie->hasEnded()) end(load);
}

// It may show elsewhere by now, or have been unloaded without being stopped.
void LoaderObject::contentDamaged(Movie& movie) {
    PlayerVmCore& vm = PlayerVmCore::of(core());
    Load* const load = find(movie);
    const bool isContent = contentLoaderInfo->load && contentLoaderInfo->load->movie == &movie;
    const bool isTold = !load && (movie.hasFailed() || !movie.framesLoaded());  // by fail()
    enterScripts(vm, nullptr, PlayerCodeContext::of(*movie.parentMovie), [&] {
        if (!isContent) return stopContent(vm, *movie.displayObject, *movie.parentMovie);
        if (load) end(*load);
        contentLoaderInfo->load = nullptr;
        removeContent(Stop::kYes);
    });
    if (isContent && !isTold) reportError(movie, errorOf(movie));
}

// --- The end of a load

void LoaderObject::finish(Load& load) {
    end(load);
    if (load.httpStatus) dispatchHTTPStatusEvent(*contentLoaderInfo, load.httpStatus);
}

void LoaderObject::fail(Load& load) {
    const Movie& movie = *load.movie;
    const bool hasBegun = movie.bytesReceived && load.httpStatus < 400;  // an error's page is not the file
    const ErrorId why = !load.transferFailed ? errorOf(movie)
                        : hasBegun           ? ErrorId::kLoadNeverCompleted
                                             : ErrorId::kUrlNotFound;
    finish(load);
    reportError(movie, why);
}

// Mostly no script knows the loader of a text's picture. That one is missing stands in the log.
bool LoaderObject::mustTell(const String* event) const {
    return !onInit || contentLoaderInfo->hasListenersFor(event);
}

void LoaderObject::reportError(const Movie& movie, ErrorId why) {
    if (!mustTell(PlayerVmCore::of(core()).name<"ioError">())) return;
    const bool hasUrl = movie.rights != Movie::Rights::kFromBytes;
    dispatchIOErrorEvent(*contentLoaderInfo, why, hasUrl ? movie.initialUrl.text.text() : nullptr);
}

void LoaderObject::refuse(Load& load, ErrorId why, const char* first, const char* second) {
    finish(load);
    if (!mustTell(PlayerVmCore::of(core()).name<"securityError">())) return;
    dispatchSecurityErrorEvent(*contentLoaderInfo, why, first, second ? second : "");
}

// --- Natives

DisplayObjectObject* LoaderNatives::get_content(NativeCall& call, LoaderObject* self) {
    DisplayObjectObject* content = self->content;
    return content && PlayerToplevel::of(call).checkAccess(content->creatorContext, "Loader.content")
               ? content
               : nullptr;
}

LoaderInfoObject* LoaderNatives::get_contentLoaderInfo(NativeCall&, LoaderObject* self) {
    return self->contentLoaderInfo;
}

double LoaderNatives::deblockingOf(NativeCall& call, ClassClosure*, ScriptObject* context) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    if (top.currentSecurityContext().version < 10 ||
        !top.vm().isA(context->atom(), JPEGLoaderContextNatives::kClass)) {
        return 0;
    }
    return call.core.number(top.getPublicProperty(context->atom(), top.vm().name<"deblockingFilter">()));
}

void LoaderNatives::_load(NativeCall& call, LoaderObject* self, URLRequestObject* request,
                          bool checkPolicyFile, ApplicationDomainObject* applicationDomain,
                          SecurityDomainObject* securityDomain, double deblocking) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(request, "request");
    request->refuseDigest();
    self->contentLoaderInfo->load = nullptr;
    self->removeContentForNext();
    self->makeWay();

    SecurityContext& caller = top.currentSecurityContext();
    Unwound<std::unique_ptr<UrlRequest>> made(request->makeRequest(NavigationKind::kMovie, "Loader.load"));
    UrlRequest& sent = **made;
    if (applicationDomain->domainRecord != caller.domainRecord()) {
        top.throwSecurityError(ErrorId::kApplicationDomainDisallowed);
    }
    if (securityDomain && caller.sandboxType() != DomainRecord::kRemote) {
        top.throwSecurityError(ErrorId::kSandboxLocalSecurityDomain, urlOf(caller), sent.url.text());
    }
    if (securityDomain && securityDomain->record != caller.domainRecord()) {
        top.throwSecurityError(ErrorId::kSecurityDomainDisallowed);
    }

    Unwound<Url> url(top.player().resolveMovieUrl(sent.url.text()));
    Load& load = self->beginLoad(*url, *applicationDomain, deblocking);
    if (securityDomain) load.movie->rights = Movie::Rights::kImported;
    sent.loadTarget = std::make_unique<LoaderTarget>(*self, load, caller, securityDomain);
    submitContentRequest(top.player(), std::move(*made), checkPolicyFile);
}

void LoaderNatives::_loadBytes(NativeCall& call, LoaderObject* self, ByteArrayObject* bytes,
                               bool checkPolicyFile, ApplicationDomainObject* applicationDomain,
                               SecurityDomainObject* securityDomain, double deblocking) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(bytes, "bytes");
    self->contentLoaderInfo->load = nullptr;
    self->removeContentForNext();
    if (bytes->bytes().empty()) top.throwArgumentError(ErrorId::kLoadBytesEmpty);
    if (securityDomain)
        top.throwIllegalOperationError(ErrorId::kParameterMustBeNull, "LoaderContext.securityDomain");
    if (checkPolicyFile)
        top.throwIllegalOperationError(ErrorId::kParameterMustBeFalse, "LoaderContext.checkPolicyFile");
    const SecurityContext& caller = top.currentSecurityContext();
    const SecurityContext* owner = applicationDomain->securityContext;
    const DomainRecord* const site = owner ? owner->domainRecord() : applicationDomain->domainRecord.get();
    if (site != caller.domainRecord() || caller.isForSeveral()) {  // whose would it be?
        top.throwSecurityError(ErrorId::kApplicationDomainDisallowed);
    }

    // A copy: the listeners of "progress" may change the array.
    Unwound<std::vector<uint8_t>> file(bytes->bytes().begin(), bytes->bytes().end());
    Load& load = self->beginLoad(caller.url(), *applicationDomain, deblocking);
    Movie& movie = *load.movie;
    movie.rights = Movie::Rights::kFromBytes;
    movie.setTotalBytes(int32_t(file->size()));
    self->reportProgress(load);
    if (self->newest() != &load) return;
    movie.pushData(file->data(), uint32_t(file->size()));
    movie.loadComplete(true);
    self->reportProgress(load);
}

// Nobody could stop what begins after this, or after an unload: whoever leaves it mostly drops the Loader,
// too.
void LoaderNatives::close(NativeCall& call, LoaderObject* self) {
    Load* const load = self->newest();
    const bool isOpen = load && !load->movie->hasEnded();
    if (isOpen) self->end(*load);
    self->endWhatHasNotBegun();
    if (!isOpen) PlayerToplevel::of(call).throwIOError(ErrorId::kStreamNotOpen);
}

void LoaderNatives::_unload(NativeCall& call, LoaderObject* self, bool stop, bool gc) {
    self->unload(stop ? LoaderObject::Stop::kYes : LoaderObject::Stop::kNo);
    if (gc) collections::ask(PlayerVmCore::of(call.core).player, Collection::kFull);
}

}  // namespace ork2
