/*
 * Answers scripts that ask about a load and sends that load's events, either for a movie that no
 * Loader brought or for the loads of one Loader. Calls that report on a movie come in with that
 * movie, and loadOf() turns it into a running Load or null, so that late news of an ended load is
 * dropped. "init" follows the first frame; "complete" needs both that and the last byte, so
 * whichever of firstFrameDone() and dataEnded() comes second sends it. The natives read the shared
 * field load, which tellInit() and tellEnd() move from one load to the next. Since a listener may
 * begin or end loads, the state is looked up again after events.
 */
#include "api/display/loading/loader_info.h"

#include "api/display/loading/guests.h"
#include "api/display/loading/loader.h"
#include "api/display/loading/loader_info.natives.h"
#include "api/events/broadcasts.h"
#include "api/events/dispatcher.natives.h"
#include "api/events/listeners.h"
#include "api/events/raise.h"
#include "api/integration/toplevel.h"
#include "api/system/application_domain.h"
#include "api/utils/byte_array.h"
#include "foundation/strings/url_text.h"
#include "player/movie/movie.h"
#include "security/scoped_context.h"
#include "vm2/exec/foreign_objects.h"

namespace ork2 {

LoaderInfoObject::LoaderInfoObject(VTable* vtable, ScriptObject* prototype)
    : EventDispatcherObject(vtable, prototype) {
    PlayerToplevel& top = PlayerToplevel::of(this);
    top.requireInternalConstruction(traits());
    sharedEvents = top.make<EventDispatcherObject>(EventDispatcherNatives::kClass);
}

LoaderInfoObject::~LoaderInfoObject() = default;

// Null if none has been made yet. The cast is unchecked, so nothing but a LoaderInfoObject may be
// stored in a movie's loaderInfo.
LoaderInfoObject* LoaderInfoObject::ifMade(const Movie& movie) {
    return static_cast<LoaderInfoObject*>(movie.loaderInfo.get());
}

// Makes the info on first demand and keeps it in the movie, so later calls return the same object.
// Null if the movie has no context for player code.
LoaderInfoObject* LoaderInfoObject::of(Movie& movie) {
    if (LoaderInfoObject* known = ifMade(movie)) return known;
    if (!PlayerCodeContext::ifMade(movie)) return nullptr;
    PlayerCodeContext& context = *PlayerCodeContext::ifMade(movie);
    const PseudoFrame frame(context.toplevel().core(), nullptr, &context);
    auto* info = context.toplevel().constructInternal<LoaderInfoObject>(LoaderInfoNatives::kClass);
    // This info has no loader, so it gets its load at once. The methods that take the branch
    // without a loader rely on that and use load or movie() unchecked.
    info->load = gcNew<Load>(context.toplevel().gc(), 0, movie);
    if (!info->load) context.toplevel().throwMemoryError();
    info->load->domain = ApplicationDomainObject::of(context.toplevel(), context);
    // Stored last: if an earlier step throws, the movie keeps no half-made info and the next call
    // starts afresh.
    movie.loaderInfo = info;
    return info;
}

Movie* LoaderInfoObject::movie() const {
    return load ? load->movie.get() : nullptr;
}

// tellInit() sets the flag before it sends "init", so listeners of that event can already read
// everything that checkReady() guards.
bool LoaderInfoObject::isReady() const {
    return load && load->isTold;
}

DisplayObjectObject* LoaderInfoObject::content() const {
    return loader ? loader->content.get() : DisplayObjectObject::of(movie()->displayObject);
}

// A movie without a loader counts as its own loader, so loaderURL and url are then the same.
SecurityContext* LoaderInfoObject::loaderContext() const {
    return loader ? loader->creatorContext : movie()->securityContext;
}

// With a loader there are three cases: the content's own context once it is set, the movie's while
// the root is still being constructed and is not yet the content, and null when there is neither.
SecurityContext* LoaderInfoObject::contentContext() const {
    if (!loader) return movie()->securityContext;
    if (loader->content) return loader->content->creatorContext;
    const bool isBeingConstructed = load && load->hasBegun();
    return isBeingConstructed ? movie()->securityContext.get() : nullptr;
}

// --- The load

Load* LoaderInfoObject::loadOf(const Movie& from) const {
    // A loader knows only loads that still run, so null means that this one has ended. Without a
    // loader the argument plays no part.
    return loader ? loader->find(from) : load.get();
}

void LoaderInfoObject::opened(Movie& from) {
    Load* const known = loadOf(from);
    // Without a loader nothing is left to bind, as of() has already set the domain.
    if (loader && known) loader->bindApplicationDomain(*known);
}

// A Loader tells of its own progress, also before there is a movie.
void LoaderInfoObject::dataArrived(Movie& from) {
    const std::pair<uint32_t, int32_t> counts(from.bytesReceived, from.totalBytes);
    // The test for loader must come first, since a Loader's info may have no load yet. The
    // exchange keeps the new counts, so two calls in a row with 500 of 2000 bytes send one event.
    if (loader || std::exchange(load->reported, counts) == counts) return;
    dispatchProgressEvent(*this, PlayerVmCore::of(core()).name<"progress">(), from.bytesReceived,
                          from.totalBytes);
}

void LoaderInfoObject::rootConstructed(DisplayObjectObject& root) {
    Movie& from = *root.nativeObject->timeline->movie;
    if (!loader) return;
    Load* const begun = loadOf(from);
    if (!begun) {  // its constructor has begun the next load
        // The load has ended meanwhile, so the root will not become the content. If the
        // constructor has put it under a parent, it is left running there.
        if (!root.nativeObject->parent) loader->stopUnshown(from);
        return;
    }
    root.creatorContext = from.securityContext;  // its loader has made the object for a first machine's movie
    if (isFirstMachinesMovie(*root.nativeObject)) guestArrived(*root.nativeObject);
    loader->begin(*begun, root);
}

// The load ends without an event, as end() tells nobody.
void LoaderInfoObject::rootFailed(Movie& from) {
    Load* const failed = loadOf(from);
    if (loader && failed) loader->end(*failed);
}

void LoaderInfoObject::firstFrameDone(Movie& from) {
    Load* const begun = loadOf(from);
    // A forgotten load gets no "init". It stays in the list until dataEnded() ends it.
    if (!begun || begun->isForgotten) return;
    tellInit(*begun);
    // A listener of "init" may have ended this load, hence the second lookup. For a short file the
    // last byte came first: dataEnded() then only set hasArrived, and "complete" is sent from
    // here.
    if (loadOf(from) == begun && begun->hasArrived) tellEnd(*begun);
}

void LoaderInfoObject::tellInit(Load& begun) {
    load = &begun;
    begun.isTold = true;
    // The size is taken from the far edges of the frame alone; xmin and ymin play no part. It is
    // kept in the load, where get_width() and get_height() read it.
    begun.width = begun.movie->frameRect.xmax / kTwipsPerPixel;
    begun.height = begun.movie->frameRect.ymax / kTwipsPerPixel;
    dispatchEventOfType(*this, PlayerVmCore::of(core()).name<"init">());
    // If a listener has moved load to another one, the hook is skipped, as the content may no
    // longer be this load's.
    if (load == &begun && loader && loader->onInit) loader->onInit(*loader);
}

void LoaderInfoObject::dataEnded(Movie& from) {
    Load* const ended = loadOf(from);
    if (!ended) return;
    // Data that ended without a failure but gave not a single frame counts as not arrived and
    // takes the error branches below.
    ended->hasArrived = !from.hasFailed() && from.framesLoaded();
    if (ended->hasArrived) {
        // Relies on isForgotten being set only where there is a loader, which is not tested here.
        if (ended->isForgotten) return loader->end(*ended);
        if (ended->isTold) tellEnd(*ended);
    } else if (!loader) {
        dispatchIOErrorEvent(*this, ErrorId::kLoadNeverCompleted, nullptr);
    } else {
        // An overtaken load ends silently, because the one after it is what scripts wait for; any
        // other fails.
        ended->isOvertaken ? loader->end(*ended) : loader->fail(*ended);
    }
}

// The list stays as it is from now on: its dispatcher changes a copy.
void LoaderInfoObject::progressTold(Load& load) {
    ListenerList* const all = getListenerList(PlayerVmCore::of(core()).name<"progress">(), false);
    // Counted as a reader once per list: a second call with the same list adds nothing. With no
    // listeners informed becomes null, and whoever is added later counts as new.
    if (all && all != load.informed) ++all->readers;
    load.informed = all;
}

// A section with a preloader of its own begins when its last byte has long come. It hears of that, as a main
// movie does. Who has heard it does not hear it again: shells ask for the next file then.
void LoaderInfoObject::tellSectionOfProgress(const Load& done) {
    // The flag passes through the dispatch to invokeListeners(), which takes it.
    onlyNewHear_ = true;
    dispatchProgressEvent(*this, PlayerVmCore::of(core()).name<"progress">(), done.movie->bytesReceived,
                          done.movie->totalBytes);
    // Cleared here too, in case the dispatch did not get as far as invokeListeners(); otherwise
    // the next event would miss its older listeners.
    onlyNewHear_ = false;
}

void LoaderInfoObject::invokeListeners(EventObject& event) {
    // The flag is cleared before any listener runs, so events that a listener sends in turn reach
    // everyone.
    if (!std::exchange(onlyNewHear_, false)) return EventDispatcherObject::invokeListeners(event);
    ListenerList* const before = load->informed;
    ListenerList* const now = getListenerList(event.type, false);
    // The same list means that nobody was added since. If A and B have heard and C is added, now
    // is a copy with A, B and C, and only C is called.
    if (!now || now == before) return;
    const auto hasHeard = [&](const Listener& listener) {
        // Compared by function alone, so a function that was removed and added again still counts
        // as having heard.
        return before && std::ranges::find(before->all(), listener.function, &Listener::function) !=
                             before->all().end();
    };
    // Held as a reader during the loop, so that a listener that adds or removes others changes a
    // copy and not the list being walked.
    ++now->readers;
    for (const Listener& listener : now->all()) {
        // Each listener is called in a list of one, so a stop asked for by one of them has to be
        // tested here before the next.
        if (!hasHeard(listener) && !event.immediatePropagationStopped) callListeners({&listener, 1}, event);
    }
    --now->readers;
}

// Its listeners find it here. Then the bytes are again those of the load that runs.
void LoaderInfoObject::tellEnd(Load& done) {
    if (loader) {
        tellSectionOfProgress(done);
        // A listener of "progress" may have ended this load; then neither finish() nor "complete"
        // may follow.
        if (loadOf(*done.movie) != &done) return;
        loader->finish(done);
    } else {
        dataArrived(*done.movie);  // from the disk all has come before the first script could listen
    }
    PlayerVmCore& vm = PlayerVmCore::of(core());
    dispatchEventOfType(*this, vm.name<"complete">());
    broadcast(vm, Broadcast::kAllComplete, this);
    // Moves on only if no listener has changed load already. With no newer load running, load
    // stays at the finished one and the natives go on answering for it.
    Load* const next = loader && load == &done ? loader->newest() : nullptr;
    if (next) load = next;
}

// --- Natives

namespace {

String* urlText(NativeCall& call, const SecurityContext* context) {
    return context ? call.core.newString(context->urlRecord().text.text()) : nullptr;
}

// Throws before "init". Past this check load is not null, which is why callers use it and movie()
// without a test.
void checkReady(const LoaderInfoObject& info) {
    if (!info.isReady()) info.toplevel().throwError(ErrorId::kNotSufficientlyLoaded);
}

const Movie& checkMovieInfo(const LoaderInfoObject& info) {
    checkReady(info);
    if (info.movie()->contentKind != Movie::kMovie) info.toplevel().throwError(ErrorId::kLoadedIsNotMovie);
    return *info.movie();
}

// Up to version 9 the two sides of a load cannot be asked for before "init".
bool mayHaveSide(NativeCall& call, const LoaderInfoObject& info, SecurityContext* owner,
                 const char* operation) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    // A movie of version 10 skips this test, but the access check below still applies to it.
    if (top.player().movieVersion() <= 9) checkReady(info);
    return top.checkAccess(owner, operation);
}

// Members of the first machine's movies cannot be reached, whatever they allow.
bool hasReachableContent(const LoaderInfoObject& info) {
    const SecurityContext* content = info.contentContext();
    // No context means no content yet, which counts as unreachable. Callers may therefore use
    // contentContext() unchecked after a true answer.
    return content && (content->usesOrk2 || content->dataOnly);
}

}  // namespace

// Gives the info of the first movie of the toplevel that the object belongs to, not of the movie
// that defined the object.
LoaderInfoObject* LoaderInfoNatives::getLoaderInfoByDefinition(NativeCall& call, ClassClosure*, Atom object) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    if (!object.isObject()) top.throwArgumentError(ErrorId::kInvalidArgument, "object");
    const SecurityContext& caller = top.currentSecurityContext();
    if (caller.sandboxType() != DomainRecord::kLocalTrusted) {
        top.throwSecurityError(ErrorId::kSandboxApplicationDomain, urlOf(caller), urlOf(caller));
    }
    return LoaderInfoObject::of(*PlayerToplevel::of(object.object()).firstMovie);
}

String* LoaderInfoNatives::get_loaderURL(NativeCall& call, LoaderInfoObject* self) {
    return urlText(call, self->loaderContext());
}

String* LoaderInfoNatives::get_url(NativeCall& call, LoaderInfoObject* self) {
    return urlText(call, self->contentContext());
}

uint32_t LoaderInfoNatives::get_bytesLoaded(NativeCall&, LoaderInfoObject* self) {
    return self->movie() ? self->movie()->bytesReceived : 0;
}

uint32_t LoaderInfoNatives::get_bytesTotal(NativeCall&, LoaderInfoObject* self) {
    // The total is signed, and a negative one reads as 0: -1 would otherwise turn into 4294967295.
    return self->movie() ? uint32_t(std::max(self->movie()->totalBytes, 0)) : 0;
}

ByteArrayObject* LoaderInfoNatives::get_bytes(NativeCall& call, LoaderInfoObject* self) {
    if (!self->movie()) return nullptr;
    PlayerToplevel& top = PlayerToplevel::of(call);
    const Movie& movie = *self->movie();
    if (!movie.headerRead()) return ByteArrayObject::make(top, {});  // whose they are is not known yet
    if (!top.checkAccess(movie.securityContext, "LoaderInfo.bytes")) return nullptr;
    // Made in the caller's toplevel rather than the one of this info, so the caller gets a
    // ByteArray of its own class.
    return ByteArrayObject::make(PlayerToplevel::of(callersToplevel(top)),
                                 {movie.bytes->data(), movie.bytes->size()});
}

Atom LoaderInfoNatives::get_parameters(NativeCall& call, LoaderInfoObject* self) {
    // A new object for each call, so what a script changes in it does not show in the next answer.
    // Without a query it is empty, not null.
    ScriptObject* parameters = callersToplevel(call.toplevel()).newObject();
    const char* query = self->movie() ? std::strchr(self->movie()->url.text.text(), '?') : nullptr;
    if (!query) return parameters->atom();
    ++query;
    Unwound<std::vector<std::pair<std::string, std::string>>> variables(
        decodeUrlVariables({query, std::strcspn(query, "#")}, {.movieVersion = 9}));
    for (const auto& [name, value] : *variables) {
        // A pair such as "=5" has no name to store it under. If a name comes twice, the later
        // value replaces the earlier.
        if (name.empty()) continue;
        parameters->setAtomProperty(call.core.newString(name.c_str())->atom(),
                                    call.core.newString(value.c_str())->atom());
    }
    return parameters->atom();
}

EventDispatcherObject* LoaderInfoNatives::get_sharedEvents(NativeCall&, LoaderInfoObject* self) {
    return self->sharedEvents;
}

ApplicationDomainObject* LoaderInfoNatives::get_applicationDomain(NativeCall& call, LoaderInfoObject* self) {
    ApplicationDomainObject* domain = self->load ? self->load->domain.get() : nullptr;
    // No domain, or one not yet bound to a context, gives null. A domain that the caller may not
    // access throws instead.
    if (!domain || !domain->securityContext) return nullptr;
    PlayerToplevel& top = PlayerToplevel::of(call);
    SecurityContext& caller = top.currentSecurityContext();
    if (caller.canAccess(domain->securityContext)) return domain;
    top.throwSecurityError(ErrorId::kSandboxApplicationDomain, urlOf(caller),
                           urlOf(*domain->securityContext));
}

LoaderObject* LoaderInfoNatives::get_loader(NativeCall& call, LoaderInfoObject* self) {
    return mayHaveSide(call, *self, self->loaderContext(), "LoaderInfo.loader") ? self->loader.get()
                                                                                : nullptr;
}

DisplayObjectObject* LoaderInfoNatives::get_content(NativeCall& call, LoaderInfoObject* self) {
    return mayHaveSide(call, *self, self->contentContext(), "LoaderInfo.content") ? self->content() : nullptr;
}

String* LoaderInfoNatives::get_contentType(NativeCall& call, LoaderInfoObject* self) {
    static constexpr Choice<Movie::ContentKind> kTypes[] = {{"application/x-trevalent-zindo", Movie::kMovie},
                                                            {"image/jpeg", Movie::kJpeg},
                                                            {"image/png", Movie::kPng},
                                                            {"image/gif", Movie::kGif}};
    return self->isReady()
               ? PlayerToplevel::of(call).enumName(kTypes, "contentType", self->movie()->contentKind)
               : nullptr;
}

int32_t LoaderInfoNatives::get_width(NativeCall&, LoaderInfoObject* self) {
    checkReady(*self);
    return self->load->width;
}

int32_t LoaderInfoNatives::get_height(NativeCall&, LoaderInfoObject* self) {
    checkReady(*self);
    return self->load->height;
}

uint32_t LoaderInfoNatives::get_zmvVersion(NativeCall&, LoaderInfoObject* self) {
    return checkMovieInfo(*self).version;
}

uint32_t LoaderInfoNatives::get_ondrelVersion(NativeCall&, LoaderInfoObject* self) {
    return checkMovieInfo(*self).usesOrk2() ? 3 : 2;
}

double LoaderInfoNatives::get_frameRate(NativeCall&, LoaderInfoObject* self) {
    return checkMovieInfo(*self).frameRate;
}

bool LoaderInfoNatives::get_childAllowsParent(NativeCall& call, LoaderInfoObject* self) {
    checkReady(*self);
    // Tested first, because the line below needs a content context that is not null.
    if (!hasReachableContent(*self)) return false;
    // Asking whether access is allowed is no attempt at it, so the player's security warnings are
    // off until the method returns.
    const ScopedSecurityWarnings quiet(PlayerVmCore::of(call.core).player, false);
    return self->loaderContext()->checkAccess(self->contentContext()) == AccessStatus::kAllowed;
}

bool LoaderInfoNatives::get_parentAllowsChild(NativeCall& call, LoaderInfoObject* self) {
    checkReady(*self);
    const ScopedSecurityWarnings quiet(PlayerVmCore::of(call.core).player, false);
    // The reverse of childAllowsParent: here the content's side asks for the loader's. The order
    // of the two operands keeps the null context out.
    return hasReachableContent(*self) && self->contentContext()->canAccess(self->loaderContext());
}

bool LoaderInfoNatives::get_sameDomain(NativeCall&, LoaderInfoObject* self) {
    checkReady(*self);
    // False while there is no content context. Without a loader both sides are the movie's own
    // context, so the answer is true.
    return self->contentContext() &&
           self->contentContext()->domainRecord() == self->loaderContext()->domainRecord();
}

}  // namespace ork2
