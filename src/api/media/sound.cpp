/*
 * Loads, plays and reads the sounds of scripts. A Sound gets its data either in the constructor,
 * from a character linked to its class, or from loadSound(), whose SoundTarget appends what
 * arrives and dispatches the events; without data, start() can still play samples that a script
 * supplies. `movie` is set for embedded sounds alone and decides how access is checked and where
 * tags are read. The data is shared with playback, so changes to it are made under the sound lock.
 * Event handlers may close the sound, which is why the loading code asks again after it
 * dispatches.
 */
#include "api/media/sound.h"

#include <mutex>

#include "api/events/raise.h"
#include "api/media/sound.natives.h"
#include "api/media/sound_channel.h"
#include "api/media/sound_transform.h"
#include "api/net/url_request.h"
#include "api/utils/byte_array.h"
#include "foundation/player_globals.h"
#include "media/sound/mixer/event_sound.h"
#include "media/sound/mixer/script_sound.h"
#include "net/io/content_request.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "security/load_request.h"
#include "security/security_manager.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

using Bytes = std::span<const uint8_t>;

// Goes by the sound's own core, so it also works in load callbacks, where there is no NativeCall.
Player& playerOf(const SoundObject& sound) {
    return PlayerVmCore::of(sound.core()).player;
}

// The caller must keep the result in a variable: a dropped guard would unlock at once. The lock is
// in the player's globals, so it is not one per sound.
[[nodiscard]] auto lockSound(const SoundObject& sound) {
    return std::lock_guard(playerOf(sound).globals->soundLock);
}

// The load keeps its Sound alive, so that it plays on and tells of its end when no script holds it any more.
// Once it was stopped it does so only for whoever waits for an end that will come: stations have none.
class SoundTarget final : public LoadTarget {
  public:
    // Both pointers start at the same Sound. isWanted() may drop `kept_`, and `sound_` still finds
    // the Sound for as long as something else holds it. `caller_` is the context that asked for
    // the load, which security errors name.
    SoundTarget(SoundObject& sound, PlayerCodeContext& caller)
        : LoadTarget(sound.gc(), NavigationKind::kMedia, false),
          sound_(GC::getWeakRef(&sound)),
          kept_(&sound),
          caller_(*caller.securityContext),
          core_(PlayerVmCore::of(sound.core())) {
        movie = caller.movie;
    }

    void onRefused(Refusal refusal) override {
        SoundObject* const sound = loading();
        if (!sound) return;
        // The load ends before the event goes out, so a handler sees it closed, and later
        // callbacks find nothing in loading().
        sound->endLoad();
        const ErrorId why = refusal == kOfHeaders ? ErrorId::kSandboxHeaders : ErrorId::kSandboxLoadData;
        dispatchSecurityErrorEvent(*sound, why, urlOf(caller_), sound->requestedUrl.c_str());
    }
    bool onOpen() override { return loading(); }
    void onContentLength(int64_t length) override {
        SoundObject* const sound = loading();
        if (!sound) return;
        sound->bytesTotal = length;
        const auto guard = lockSound(*sound);
        // A length of 0 or less counts as unknown, as with a station. isAwaited() then does not
        // hold a stopped sound for its end.
        sound->data->hasKnownLength = length > 0;
    }

    bool onProgress(const uint8_t* data, uint32_t count) override {
        SoundObject* const sound = loading();
        // Announcing comes first, so "open" precedes any "progress", even if the first piece is
        // empty. The handler may have closed the sound, hence the fresh look for the result.
        if (!sound || !announce(*sound) || !count) return loading();
        // Data that proves to be no sound ends the load like a failed stream, with an I/O error
        // event.
        if (!append(*sound, {data, count})) {
            onEnd(false);
            return false;
        }
        const bool hasNewTag = sound->id3.take({data, count});
        sound->bytesLoaded += count;
        dispatchProgressEvent(*sound, core_.name<"progress">(), sound->bytesLoaded, sound->bytesTotal);
        // The "progress" handler may have called close(), and then "id3" must not follow.
        if (hasNewTag && sound->isLoading) dispatchEventOfType(*sound, core_.name<"id3">());
        return sound->isLoading;
    }

    bool isWanted() const override {
        SoundObject* const sound = loading();
        // Decided anew on each call. A stopped file with a "complete" listener stays held; a
        // stopped station is let go. The result tells only whether the load still has a Sound, so
        // one that a script holds goes on loading.
        kept_ = sound && isAwaited(*sound) ? sound : nullptr;
        return sound;
    }
    bool hasRoom() const override {
        SoundObject* const sound = loading();
        // Without a Sound there is no buffer that could be full.
        if (!sound) return true;
        const auto guard = lockSound(*sound);
        return sound->data->makeRoom();
    }

    void onEnd(bool success) override {
        SoundObject* const sound = loading();
        // A file that ends without having sent anything is announced here, so that "open" still
        // comes before "complete". A failed load is not announced.
        if (!sound || (success && !announce(*sound))) return;
        sound->endLoad();
        if (!success)
            return dispatchIOErrorEvent(*sound, ErrorId::kStreamFailed, sound->requestedUrl.c_str());
        // The count that arrived replaces the announced length, so both numbers agree when
        // "complete" is dispatched, even if the length was unknown.
        sound->bytesTotal = sound->bytesLoaded;
        // The end of the file can complete a tag, and scripts hear of that before "complete".
        if (sound->id3.finish()) dispatchEventOfType(*sound, core_.name<"id3">());
        dispatchEventOfType(*sound, core_.name<"complete">());
    }

  private:
    // Null: it was closed, or nobody can hear it any more.
    SoundObject* loading() const {
        auto* const sound = static_cast<SoundObject*>(sound_->get());
        return sound && sound->isLoading ? sound : nullptr;
    }
    bool isAwaited(SoundObject& sound) const {
        return !sound.wasStopped ||
               (sound.data->hasKnownLength && sound.hasListenersFor(core_.name<"complete">()));
    }

    // False: it is no sound.
    static bool append(SoundObject& sound, Bytes piece) {
        // One lock spans the append and the question, so the answer belongs to this piece.
        const auto guard = lockSound(sound);
        sound.data->append(piece);
        return !sound.data->isNoSound();
    }

    // "open" waits for the first sign of the file: one that is not there sends none. By then redirects have
    // settled whose sound it is.
    bool announce(SoundObject& sound) {
        // Later calls return true without looking at the load, so callers check loading() first.
        if (std::exchange(announced_, true)) return true;
        // Replaces the address that loadSound() set. `requestedUrl` stays as the script gave it,
        // for error messages.
        sound.url = url.text.text();
        sound.owner = core_.player.securityManager->contextForData(url);
        if (!sound.owner) sound.endLoad();
        SoundChannelObject::updateAll(core_);
        dispatchEventOfType(sound, core_.name<"open">());
        // False if no owner was found or the "open" handler closed the sound.
        return sound.isLoading;
    }

    GCWeakRef* const sound_;
    mutable SoundObject* kept_;  // the same, or null
    SecurityContext& caller_;
    PlayerVmCore& core_;
    bool announced_ = false;
};

std::vector<Id3Reader::Frame> readId3Tag(Bytes tag, int movieVersion) {
    std::vector<Id3Reader::Frame> frames;
    Id3Reader reader;
    // No tag, a broken header and a tag without useful content all give an empty list.
    if (reader.parseHeader(tag) <= 0 || !reader.usefulLength()) return frames;
    for (Id3Reader::Frame frame; reader.readFrame(&frame, movieVersion);) frames.push_back(frame);
    return frames;
}

}  // namespace

SoundObject::SoundObject(VTable* vtable, ScriptObject* prototype) : EventDispatcherObject(vtable, prototype) {
    captureCreationStack();
    Character* const linked =
        PlayerToplevel::of(this).codeContext().findCharacterForClass(traits(), kSoundKind);
    // Without a linked character `data` stays null, which is what lets loadSound() accept this
    // object later.
    if (!linked) return;
    data = std::make_shared<SoundData>(soundDefinition(*linked->as<SoundCharacter>()));
    movie = linked->movie;
    owner = movie->securityContext;
    // An embedded sound is complete from the start, so both counts are its full size and
    // `isLoading` is not set.
    bytesLoaded = bytesTotal = int64_t(data->definition->sound.data.size());
}

SoundObject::~SoundObject() = default;

// Needs `data`, which loadSound() sets before it sets `isLoading`. The data stays, so what has
// arrived can still be played.
void SoundObject::endLoad() {
    isLoading = false;
    const auto guard = lockSound(*this);
    data->finish();
}

bool SoundObject::checkReadable(const char* operation) const {
    PlayerToplevel& top = PlayerToplevel::of(this);
    // An embedded sound is judged by the context of its movie, a loaded one by its address after
    // redirects. The error message names the requested address instead.
    if (movie) return top.checkAccess(owner, operation);
    SecurityContext& caller = top.currentSecurityContext();
    const AccessStatus status = checkMediaAccess(top.player(), caller, url.c_str());
    top.throwSecurityError(status, operation, urlOf(caller), requestedUrl.c_str());
    return status == AccessStatus::kAllowed;
}

// --- Loading

void SoundNatives::loadSound(NativeCall& call, SoundObject* self, URLRequestObject* request) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(request, "request");
    request->refuseDigest();
    Unwound<std::unique_ptr<UrlRequest>> made(
        request->makeRequest(NavigationKind::kMedia, "Sound.loadSound"));
    // Data is never taken away again here, so an object loads once at most, and an embedded sound
    // not at all. The request is made first, so its own errors come before this one.
    if (self->data) top.throwIllegalOperationError(ErrorId::kWrongCallSequence);
    self->url = self->requestedUrl = (*made)->url.text();
    (*made)->loadTarget = std::make_unique<SoundTarget>(*self, top.codeContext());
    self->data = std::make_shared<SoundData>();
    self->data->bufferTimeMs = self->bufferTime;
    self->data->startBuffering();
    // Data and flag must be in place before the request is submitted: to the target, a sound that
    // is not loading is a closed one.
    self->isLoading = true;
    submitContentRequest(top.player(), std::move(*made), self->checksPolicyFile);
}

void SoundNatives::close(NativeCall& call, SoundObject* self) {
    // Also met by a second close(), a finished load and an embedded sound.
    if (!self->isLoading) PlayerToplevel::of(call).throwIOError(ErrorId::kStreamNotOpen);
    self->endLoad();
}

bool SoundNatives::get_checkPolicyFile(NativeCall&, SoundObject* self) {
    return self->checksPolicyFile;
}

void SoundNatives::set_checkPolicyFile(NativeCall&, SoundObject* self, bool value) {
    // loadSound() passes the flag on when it submits the request, so it has to be set before that.
    self->checksPolicyFile = value;
}

double SoundNatives::get_bufferTime(NativeCall&, SoundObject* self) {
    return self->bufferTime;
}

void SoundNatives::set_bufferTime(NativeCall&, SoundObject* self, double value) {
    // Kept in the object for a loadSound() still to come, and passed on to data that already
    // exists.
    self->bufferTime = value;
    const auto guard = lockSound(*self);
    if (self->data) self->data->bufferTimeMs = value;
}

uint32_t SoundNatives::get_bytesLoaded(NativeCall&, SoundObject* self) {
    return uint32_t(self->bytesLoaded);
}

uint32_t SoundNatives::get_bytesTotal(NativeCall&, SoundObject* self) {
    return uint32_t(self->bytesTotal);
}

bool SoundNatives::get_buffering(NativeCall&, SoundObject* self) {
    const auto guard = lockSound(*self);
    return self->data && self->data->isBuffering();
}

// --- Playing and reading

SoundChannelObject* SoundNatives::start(NativeCall& call, SoundObject* self, double secondOffset,
                                        int32_t loops, SoundTransformObject* soundTransform) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    const SoundTransformRecord transform = soundTransform ? soundTransform->record() : SoundTransformRecord();
    if (self->data) {
        // Converts the offset to frames at the mixer's rate. Negative offsets and NaN fail the
        // comparison and start at 0, and huge ones stop at INT32_MAX. Loop counts below 1, such as
        // 0 or -3, play once.
        const double start44 = secondOffset > 0 ? std::min<double>(secondOffset * kMixRate, INT32_MAX) : 0;
        return SoundChannelObject::play(*self, int64_t(start44), std::max(loops, 1), transform);
    }
    // Without data the samples must come from a "sampleData" listener, which has to be there
    // before start() and needs a movie of version 10 or later.
    if (top.currentMovie().version < 10 || !self->hasListenersFor(top.vm().name<"sampleData">()))
        top.throwArgumentError(ErrorId::kInvalidSound);
    return SoundChannelObject::playDynamic(*self, transform);
}

double SoundNatives::get_duration(NativeCall&, SoundObject* self) {
    return self->data ? self->data->durationMs() : 0;
}

Atom SoundNatives::get_id3(NativeCall& call, SoundObject* self) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    // Access is checked last, so a sound with nothing to read yet gives null and no security
    // error.
    if (!self->data || (!self->movie && !self->bytesLoaded) || !self->checkReadable("Sound.id3"))
        return Atom::null();
    const bool isEmbeddedMp3 = self->movie && self->data->format().codec() == SoundFormat::kMp3;
    // Other embedded formats leave this empty, so they have no tags.
    const Bytes embedded = isEmbeddedMp3 ? self->data->definition->sound.data : Bytes();
    const int version = top.currentMovie().version;
    Unwound<std::vector<Id3Reader::Frame>> trailer(
        readId3Trailer(self->movie ? embedded : self->id3.trailer()));
    Unwound<std::vector<Id3Reader::Frame>> frames(
        readId3Tag(self->movie ? embedded : self->id3.tag(), version));
    if (trailer->empty() && frames->empty()) return Atom::null();

    const Atom result = top.newObject()->atom();
    const auto put = [&](std::string_view name, Atom value) {
        top.setPublicProperty(result, call.core.internStringUTF8(name), value);
    };
    // The trailer goes first, so where both have the same name, the value from the tag replaces
    // it.
    for (const auto& [name, text] : *trailer) put(name, top.toAtom(text));
    ArrayObject* comments = nullptr;
    for (const Id3Reader::Frame& frame : *frames) {
        const Atom text = top.toAtom(frame.text);
        // A frame can appear under two names. With the comments "a" and then "b", "COMM" becomes
        // an array of both, while an old name for it, being overwritten, ends up as "b".
        if (frame.oldName()) put(frame.oldName(), text);
        if (frame.id != "COMM") {
            put(frame.id, text);
            continue;
        }
        if (!comments) put(frame.id, (comments = ArrayObject::make(top))->atom());
        comments->push(text);
    }
    return result;
}

// Only this thread changes the data, so reading them takes no lock.
int32_t SoundNatives::extract(NativeCall& call, SoundObject* self, ByteArrayObject* target, int32_t frames,
                              int32_t start) {
    PlayerToplevel::of(call).checkNullArgument(target, "target");
    if (!self->data || !self->data->frames() || !self->checkReadable("Sound.extract")) return 0;
    // A start of 0 or more begins anew at that frame. A negative one goes on where the last call
    // stopped, or at frame 0 if there was none.
    if (start >= 0 || !self->extractor)
        self->extractor = std::make_unique<SoundExtractor>(self->data, std::max(start, 0));
    int32_t done = 0;
    while (done < frames) {
        // May give fewer than asked for. Of 1000 frames, a first piece of 1200 samples makes 600,
        // and the next round asks for 400. An empty piece ends the loop, so the result can be less
        // than `frames`.
        const std::span<const int16_t> samples = self->extractor->next(frames - done);
        if (samples.empty()) break;
        // Scales to floats from -1 to just under 1: -32768 gives -1 and 16384 gives 0.5. Two
        // samples make a frame, so the target receives 8 bytes for each.
        for (const int16_t sample : samples) DataIO::write(*target, sample / 32768.0f);
        done += int32_t(samples.size() / 2);
    }
    return done;
}

}  // namespace ork2
