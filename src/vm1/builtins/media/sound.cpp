/*
 * Gives scripts control of sound volume, balance, playback and loading through numbered native
 * methods. A wrapper takes the state kept behind `this`, finds its target clip anew and hands both
 * to the method as one SoundCall. Volume and balance are read from and written to a transform
 * record chosen from target, loaded movie or player, and a write ends by refreshing the player's
 * sound transforms. Playback uses either the loaded stream or a sound character looked up by id,
 * and both report progress through a position counter shared with the state.
 */
#include "vm1/builtins/media/sound.h"

#include <algorithm>
#include <memory>

#include "foundation/numbers.h"
#include "media/sound/mixer/media_state.h"
#include "media/sound/mixer/mixer.h"
#include "media/sound/mixer/timeline_sound.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/exports.h"
#include "player/movie/movie.h"
#include "security/scoped_context.h"
#include "vm1/guest_movies.h"
#include "vm1/ork1_machine.h"

// Sound: volume and balance of a clip or of the player, and sounds that scripts start.

constexpr uint32_t kSoundClass = 500;

// A loaded sound's movie is searched before the one that defines the attached sound. The test for
// kNoSound must come before the cut to 16 bits: -1 would become 65535, which looks like an
// ordinary id.
SoundCharacter* Ork1SoundState::character() const {
    Movie* const movie = loaded ? loaded->level.get() : soundMovie.get();
    return movie && soundId != kNoSound ? movie->dictionary.findAs<SoundCharacter>(uint16_t(soundId))
                                        : nullptr;
}

bool addSoundAccessors(Ork1Object& object) {
    // `id3` goes on the prototype and is shared by what inherits from it, while `duration` and
    // `position` go on the object itself. Numbering from 9 gives duration 9 and 10, position 11
    // and 12, getter before setter, as the method table has them.
    Ork1Object* const prototype = object.getProto();
    if (!prototype || prototype->flags & Ork1Object::kHasNativeAccessors) return false;
    const ExactRights rights(object.player(), prototype->securityContext);
    prototype->addNativeAccessorByName("id3", kSoundClass, 32, 33, 0);
    return object.addNativeAccessors("duration\0position\0", kSoundClass, 9);
}

namespace {

void construct(Ork1NativeCall& call) {
    // Null unless called as a constructor on an object that is open to the running code, so a
    // plain call changes nothing.
    Ork1Object* const object = call.constructed();
    auto* const state = object ? gcNew<Ork1SoundState>(call.player.gc, 0) : nullptr;
    if (!state) return;
    // Undefined and null leave the path empty, which stands for the whole player. Converted to
    // text they would be taken for the path of a clip.
    if (!call.argument(0).isUndefined() && !call.argument(0).isNull()) {
        const OwnedText path = call.machine().toCString(call.arguments[0]);
        if (path) state->target = path.get();
    }
    // State and kind are set only after the path has been converted, which can run a script. Until
    // then the object does not pass for a Sound in ofSound().
    object->ensureExtension().nativeObject = state;
    object->kind = kSoundObject;
}

// Runs the method if `this` is a Sound whose target is there.
template <void (*method)(const SoundCall&)>
void ofSound(Ork1NativeCall& call) {
    Ork1Object* const object = call.thisObject();
    // The kind is what justifies the cast below, because the slot behind an object is shared by
    // native classes with different state.
    if (!object || object->kind != kSoundObject) return;
    auto* const own = static_cast<Ork1SoundState*>(object->behind().nativeObject.get());
    if (!own) return;
    Ork1SoundState& state = *own;
    Timeline* target = nullptr;
    // A path that no longer leads to a clip ends the call with an undefined result. An empty path
    // is no failure: target stays null and the method acts on the whole player.
    if (!state.target.empty() && !(target = call.machine().findTarget(call.clip, state.target.c_str())))
        return;
    method({call, *object, state, target, state.loaded ? state.loaded->level.get() : target});
}

Timeline& timelineOf(const SoundCall& sound) {
    // Gives a timeline even for the whole player: the main movie as seen from the calling clip.
    // Exports are searched there, rights are checked against it, and it owns the sounds that are
    // started.
    return sound.scope ? *sound.scope : mainMovieSeenFrom(sound.call.clip, sound.call.player);
}

// What it has loaded itself may be controlled in any case: that movie has no object.
bool mayControl(const SoundCall& sound, const Timeline& timeline) {
    SecurityContext* const caller = sound.call.asker();
    const Ork1Object* const owner = timeline.scriptObject;
    // Each missing party grants control: no caller means the player itself, and without an owner
    // object or its context there is nothing to compare with.
    return !caller || !owner || !owner->securityContext || caller->canAccessRelaxed(owner->securityContext);
}

double numberArgument(const SoundCall& sound, uint32_t i) {
    // A missing argument counts as 0, so setVolume() without one mutes and start() without any
    // begins at the front.
    return i < sound.call.argumentCount ? sound.call.machine().toNumber(sound.call.arguments[i]) : 0;
}

void answer(const SoundCall& sound, int64_t value) {
    sound.call.result = sound.call.machine().integer(value);
}

// --- The transform

// Volume and balance belong to the target, whatever plays there.
// Conversions may run scripts that remove the clip: none may come between this and its use.
SoundTransformRecord& transformOf(const SoundCall& sound) {
    // With both a clip and a loaded sound the clip's record is used. A loaded sound without a clip
    // uses its own movie's record, and with neither the record is the player's.
    Timeline* const owner = sound.target ? sound.target : sound.scope;
    return owner ? TimelineSound::of(*owner).transform : MediaState::of(sound.call.player).transform;
}

void setTransformOf(const SoundCall& sound, const SoundTransformRecord& transform) {
    // Rights are checked against the same clip whose record changes. Only without a target does
    // the check move to the loaded or the main movie.
    if (!mayControl(sound, sound.target ? *sound.target : timelineOf(sound))) return;
    transformOf(sound) = transform;
    // A loaded sound plays in a movie of its own, so it has to be told about the clip's new
    // record, and only after that is written. Without a target the record written was already the
    // loaded movie's or the player's.
    if (sound.target && sound.state.loaded) sound.state.loaded->follow(*sound.target);
    updateSoundTransforms(sound.call.player);
}

// Scripts name the output first.
constexpr struct {
    const char* name;
    // One table serves reading and writing. For example "lr" is what the left output gets from the
    // right input, hence rightToLeft.
    int32_t SoundTransformRecord::*share;
} kShares[] = {{"ll", &SoundTransformRecord::leftToLeft},
               {"lr", &SoundTransformRecord::rightToLeft},
               {"rr", &SoundTransformRecord::rightToRight},
               {"rl", &SoundTransformRecord::leftToRight}};

void getPan(const SoundCall& sound) {
    answer(sound, transformOf(sound).pan());
}

void setPan(const SoundCall& sound) {
    const int32_t pan = truncToInt(numberArgument(sound, 0));
    if (pan != INT32_MIN) setTransformOf(sound, transformOf(sound).withPan(pan));  // else it is no number
}

void getTransform(const SoundCall& sound) {
    // A copy, so that the four shares come from one moment even if filling the object runs a
    // setter.
    const SoundTransformRecord transform = transformOf(sound);
    Ork1Object* const object = sound.call.machine().newPlainObject(8);
    if (!object) return;
    sound.call.result = Ork1Atom::rawObject(object);
    for (const auto& [name, share] : kShares) object->setNumberMemberByName(name, transform.*share);
}

void setTransform(const SoundCall& sound) {
    Ork1Machine& machine = sound.call.machine();
    Ork1Atom value = sound.call.argument(0);
    Ork1Object* const object = machine.toObject(&value);
    if (!object) return;
    // Starts from the current values, so shares that the object lacks stay as they are, and so
    // does the volume: {ll: 50} changes leftToLeft alone. The work is done on a copy because
    // toInt32() below may run scripts; the whole record is then written back at once.
    SoundTransformRecord transform = transformOf(sound);
    for (const auto& [name, share] : kShares) {
        if (Ork1Property* record = object->findPropertyByCString(name)) {
            transform.*share = machine.toInt32(record->value);
        }
    }
    setTransformOf(sound, transform);
}

void getVolume(const SoundCall& sound) {
    answer(sound, transformOf(sound).volume);
}

void setVolume(const SoundCall& sound) {
    const int32_t volume = truncToInt(numberArgument(sound, 0));
    SoundTransformRecord transform = transformOf(sound);
    // The volume is cut to an integer but not limited to a range here: 99.9 becomes 99 and 150
    // stays 150.
    transform.volume = volume;
    setTransformOf(sound, transform);
}

// --- Playing

void attachSound(const SoundCall& sound) {
    if (!sound.call.argumentCount) return;
    Ork1Machine& machine = sound.call.machine();
    const OwnedText name = machine.toCString(sound.call.arguments[0]);
    SecurityContext* const asker = sound.call.asker();
    // An unknown name leaves the previously attached sound in place. Id and movie must change
    // together, since an id has meaning only in the dictionary of its movie.
    if (const Character* found = name ? findExportFor(asker, timelineOf(sound), name.get()) : nullptr) {
        sound.state.soundId = found->id;
        sound.state.soundMovie = found->movie;
    }
    // onID3 is reported only by the call that adds the accessors; attaching another sound later
    // returns here.
    if (!addSoundAccessors(sound.object)) return;
    const SoundCharacter* const character = sound.state.character();
    if (character && hasId3(*character))
        machine.callHandler(&sound.object, "onID3", {Ork1Atom::boolean(true)});
}

void start(const SoundCall& sound) {
    // Both numbers are converted before the state is read, because a conversion may run a script
    // that loads or attaches another sound.
    const double seconds = numberArgument(sound, 0);
    const int32_t loops = truncToInt(numberArgument(sound, 1));
    // A stream takes only the offset; the loop count is not used for it.
    if (LoadedSound* loaded = sound.state.loaded; loaded && loaded->isStream())
        return loaded->playStreamFrom(seconds);
    SoundCharacter* const character = sound.state.character();
    if (!character) return;
    SoundInformation how;
    // Zero, negative and NaN offsets fail the comparison and keep the default start. The upper
    // limit is needed because converting a double beyond the range of uint32_t is undefined.
    if (seconds > 0) how.inPoint44 = uint32_t(std::min<double>(seconds * kMixRate, UINT32_MAX));
    startEventSound(timelineOf(sound), *character, how, loops, sound.call.player.movieVersion(),
                    {&sound.object, sound.state.position, sound.target});
}

void stop(const SoundCall& sound) {
    Player& player = sound.call.player;
    OwnedText name;
    if (sound.call.argumentCount) name = sound.call.machine().toCString(sound.call.arguments[0]);
    if (!mayControl(sound, timelineOf(sound))) return;
    // The loaded sound is cancelled even when a name is given.
    if (sound.state.loaded) sound.state.loaded->cancelPlay();
    SoundMixer& mixer = SoundMixer::of(*player.globals);
    // Without name and scope the whole player falls silent. A scope without a name also stops that
    // timeline's stream, while a name leaves streams alone and limits the stop to matching sounds
    // of the owner.
    if (!sound.scope && !name) return mixer.stopAllChannels(player);
    if (!name) TimelineSound::of(*sound.scope).stream.stop();
    mixer.stopSoundsOfOwner(timelineOf(sound), name.get());
}

int64_t milliseconds(int64_t frames44) {
    // Calculates in double so that the product cannot overflow, and adds a half to round to the
    // nearest: kMixRate frames give 1000.
    return int64_t(double(frames44) * 1000 / kMixRate + 0.5);
}

// Below 0: there is no sound.
int64_t durationOf(const Ork1SoundState& state) {
    if (SoundCharacter* character = state.character()) {
        const SoundBufferInfo& info = soundDefinition(*character)->sound;
        // The shift turns the sound's own sample count into frames at the mixer's rate: 100
        // samples with a shift of 1 are 200 frames. A negative count is raised to 0, since a
        // negative result would mean that there is no sound.
        return milliseconds(int64_t(std::max(info.sampleCount, 0)) << info.format.rateShift());
    }
    return state.loaded ? int64_t(state.loaded->durationMs() + 0.5) : -1;
}

void getDuration(const SoundCall& sound) {
    if (const int64_t duration = durationOf(sound.state); duration >= 0) answer(sound, duration);
}

void getPosition(const SoundCall& sound) {
    // Only a loaded sound is held to its duration: position 1010 of 1000 answers 1000. A duration
    // of 0 does not limit it, or the position would be stuck at 0. Without any sound the answer
    // stays undefined.
    const int64_t duration = durationOf(sound.state), position = milliseconds(*sound.state.position);
    if (duration >= 0)
        answer(sound, sound.state.loaded && duration ? std::min(position, duration) : position);
}

void areSoundsInaccessible(const SoundCall& sound) {
    Player& player = sound.call.player;
    sound.call.result =
        Ork1Atom::boolean(SoundMixer::of(*player.globals).areSoundsInaccessible(sound.call.asker(), player));
}

// --- Loading

void getBytesLoaded(const SoundCall& sound) {
    if (sound.state.loaded) answer(sound, sound.state.loaded->bytesLoaded);
}

void getBytesTotal(const SoundCall& sound) {
    // A total of 0 counts as unknown and leaves the answer undefined.
    if (sound.state.loaded && sound.state.loaded->bytesTotal) answer(sound, sound.state.loaded->bytesTotal);
}

void getCheckPolicyFile(const SoundCall& sound) {
    sound.call.result = Ork1Atom::boolean(sound.state.checkPolicyFile);
}

// loadSound() reads this when it submits its request, so a later change affects only the next
// load.
void setCheckPolicyFile(const SoundCall& sound) {
    if (sound.call.argumentCount)
        sound.state.checkPolicyFile = sound.call.machine().toBoolean(sound.call.arguments[0]);
}

// The setter of what can only be read.
void ignore(Ork1NativeCall&) {}

// Rows 9 to 12 and 32 to 33 are getter and setter pairs whose numbers must agree with those in
// addSoundAccessors(). Their setters exist only to swallow assignments.
constexpr Ork1NativeMethod kMethods[] = {
    {0, ofSound<getPan>},
    {1, ofSound<getTransform>},
    {2, ofSound<getVolume>},
    {3, ofSound<setPan>},
    {4, ofSound<setTransform>},
    {5, ofSound<setVolume>},
    {6, ofSound<stop>},
    {7, ofSound<attachSound>},
    {8, ofSound<start>},
    {9, ofSound<getDuration>},
    {10, ignore},
    {11, ofSound<getPosition>},
    {12, ignore},

    {13, ofSound<loadSound>},
    {14, ofSound<getBytesLoaded>},
    {15, ofSound<getBytesTotal>},
    {16, ofSound<areSoundsInaccessible>},
    {17, construct},
    {18, ofSound<getCheckPolicyFile>},
    {19, ofSound<setCheckPolicyFile>},
    {32, ofSound<getSoundId3>},
    {33, ignore},
};

}  // namespace

const Ork1NativeClass soundClass{kSoundClass, kMethods};
