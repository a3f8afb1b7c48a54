/*
 * Plays sounds for scripts and answers what they ask of the mixer as a whole. play and playDynamic
 * build a channel, and start enters it in a list of the VM and hands it to the mixer. From then on
 * its playing state is shared under soundLock. Each call of serviceAll refreshes the transforms,
 * asks listeners for more samples and takes out the channels that have stopped, with an event for
 * those that came to their end. A position has to be taken before a channel is stopped, because it
 * cannot be reckoned afterwards.
 */
#include "api/media/sound_channel.h"

#include <cmath>
#include <mutex>

#include "api/events/raise.h"
#include "api/media/sound.h"
#include "api/media/sound_channel.natives.h"
#include "api/media/sound_transform.h"
#include "api/utils/byte_array.h"
#include "foundation/player_globals.h"
#include "media/sound/mixer/media_state.h"
#include "media/sound/mixer/mixer.h"
#include "media/sound/mixer/script_sound.h"
#include "player/calls/api.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

struct PlayingChannels final : ApiService {
    explicit PlayingChannels(PlayerVmCore& core) : ApiService(core), all(core.gc) {}

    CollectedList<Member<SoundChannelObject>> all;  // only serviceAll takes any out
    // Keeps a listener that gets back into serviceAll from beginning a second pass while the first
    // still counts through the list.
    bool isServicing = false;
};

SoundMixer& mixerOf(const PlayerToplevel& top) {
    return SoundMixer::of(*top.player().globals);
}

// Full scale is 32768: 0.5 becomes 16384 and -1 becomes -32768, while 1 is cut to 32767, the
// largest value that fits. NaN is sorted out first, because clamp lets it through and its
// conversion to an integer is undefined.
int16_t toSample(float value) {
    return std::isnan(value) ? 0 : int16_t(std::clamp(value * 32768, -32768.0f, 32767.0f));
}

}  // namespace

SoundChannelObject::SoundChannelObject(VTable* vtable, ScriptObject* prototype)
    : EventDispatcherObject(vtable, prototype) {
    PlayerToplevel::of(this).requireInternalConstruction(traits());
}

SoundChannelObject::~SoundChannelObject() = default;

// --- Starting

SoundChannelObject* SoundChannelObject::make(SoundObject& sound, const SoundTransformRecord& transform) {
    auto* const made =
        PlayerToplevel::of(&sound).constructInternal<SoundChannelObject>(SoundChannelNatives::kClass);
    made->sound_ = &sound;
    made->transform_ = transform;
    made->channel_ = std::make_shared<SoundChannel>();
    return made;
}

SoundChannelObject* SoundChannelObject::play(SoundObject& sound, int64_t start44, int32_t plays,
                                             const SoundTransformRecord& transform) {
    SoundChannelObject* const made = make(sound, transform);
    SoundChannel& channel = *made->channel_;
    const SoundData& data = *sound.data;
    channel.source = SoundDataSource::make(sound.data, start44, plays, SoundDataSource::kBuffered);
    // A sound that is still loading may have no frames yet and is let through; only a complete one
    // without frames is an error.
    if (!channel.source || (data.isComplete() && !data.frames()))
        PlayerToplevel::of(&sound).throwArgumentError(ErrorId::kInvalidSound);
    // start44 counts frames at the mixing rate, and the shift turns them into the sound's own:
    // with a shift of 1, 44100 becomes 22050. A start at or past the end of a complete sound gives
    // null, not an error.
    if (data.isComplete() && start44 >> data.format().rateShift() >= data.frames()) return nullptr;
    channel.sound.format = data.format();
    channel.definition = data.definition;
    made->start44_ = start44;
    sound.wasStopped = false;
    return made->start() ? made : nullptr;
}

SoundChannelObject* SoundChannelObject::playDynamic(SoundObject& sound,
                                                    const SoundTransformRecord& transform) {
    SoundChannelObject* const made = make(sound, transform);
    // The channel owns the source; dynamic_ is a bare pointer to the same object and is good only
    // as long as the channel keeps it.
    made->channel_->source.reset(made->dynamic_ = new DynamicSource);
    made->channel_->sound.format = SoundData::kStereo44k;
    // Comes before start, so that the mixer finds samples in the queue from the beginning.
    made->requestSampleData();
    return made->start() ? made : nullptr;
}

bool SoundChannelObject::start() {
    PlayerToplevel& top = PlayerToplevel::of(this);
    Movie& movie = top.currentMovie();
    if (!top.vm().service<PlayingChannels>().all.add(this)) top.throwMemoryError();
    channel_->origin = std::make_unique<SoundOrigin>(movie, nullptr);
    channel_->origin->followsClips = false;
    channel_->movieVersion = movie.version;
    update();
    if (mixerOf(top).startChannel(channel_)) return true;
    // The list holds the channel already, so it is marked as stopped for the next serviceAll to
    // take out. Without an origin, update leaves it alone until then.
    channel_->stopped = true;
    channel_->origin.reset();
    return false;
}

// --- While it plays

void SoundChannelObject::update() {
    if (!channel_->origin) return;
    channel_->origin->soundOwner = sound_->owner;
    const std::lock_guard guard(player().globals->soundLock);
    // The channel keeps the composed result, so a change of either transform is not heard until
    // this has run again.
    channel_->transform = composeSoundTransforms(MediaState::of(player()).transform, transform_);
}

void SoundChannelObject::updateAll(PlayerVmCore& core) {
    for (SoundChannelObject* channel : core.service<PlayingChannels>().all) channel->update();
}

void SoundChannelObject::setTransform(const SoundTransformRecord& transform) {
    transform_ = transform;
    update();
}

// What is missing is reckoned once: a listener that is slower than the mixer would never catch up.
void SoundChannelObject::requestSampleData() {
    constexpr int64_t kLeastHeld = 8192;
    PlayerToplevel& top = PlayerToplevel::of(this);
    RecursiveMutex& lock = player().globals->soundLock;
    // Two frame periods on top of the least held, a period counting as one second at most. At 40
    // ms a frame, and if kMixRate is 44100, that is 8192 + 3528 = 11720 frames.
    int64_t missing =
        kLeastHeld + int64_t(2 * std::min(player().rootMovie->framePeriod, 1000.0) * kMixRate / 1000);
    {
        const std::lock_guard guard(lock);
        // Left and right samples take turns in the queue, so two of them make one frame.
        missing -= int64_t(dynamic_->samples.size() / 2);
    }
    // Listeners run without the lock and may stop this very channel, hence the question before
    // each event. If 11720 frames are missing and each event brings 4096, three events are sent.
    while (missing > 0 && !dynamic_->isFinished && !hasStopped()) {
        ByteArrayObject* const bytes = ByteArrayObject::make(top);
        dispatchSampleDataEvent(*sound_, double(supplied_), bytes);
        // A frame is two floats, 8 bytes, and the bytes of an incomplete last frame are dropped.
        // An event that brings no whole frame finishes the sound.
        const uint32_t frames = bytes->length() / (2 * sizeof(float));
        bytes->position = 0;
        const std::lock_guard guard(lock);
        for (uint32_t i = 0; i < 2 * frames; ++i)
            dynamic_->samples.push_back(toSample(DataIO::read<float>(top, *bytes)));
        dynamic_->isFinished = frames == 0;
        supplied_ += frames;
        missing -= frames;
    }
}

bool SoundChannelObject::hasStopped() const {
    const std::lock_guard guard(player().globals->soundLock);
    return channel_->stopped;
}

// Sounds that listeners start wait for the next frame, however short they are.
void SoundChannelObject::serviceAll(PlayerVmCore& core) {
    PlayingChannels& playing = core.service<PlayingChannels>();
    if (std::exchange(playing.isServicing, true)) return;
    // The index moves on only past a channel that stays. If the second of three is taken out, the
    // third slides to index 1 and is looked at next, and the count still ends the pass after
    // three.
    for (uint32_t index = 0, count = playing.all.size(); count > 0; --count) {
        SoundChannelObject* const object = playing.all[index];
        if (!object->hasStopped()) {
            ++index;
            object->update();
            if (object->dynamic_) enterScripts(core, nullptr, nullptr, [&] { object->requestSampleData(); });
            continue;
        }
        playing.all.removeAt(index);
        object->sound_->wasStopped = !object->channel_->completed;
        // A file that ended without having given a single frame was not heard, so it sends no
        // soundComplete. dynamic_ is tested first because a sound that listeners supply may have
        // no data to ask.
        const bool neverCame = !object->dynamic_ && !object->sound_->data->frames();
        if (object->channel_->completed && !neverCame)
            dispatchEventOfType(*object, core.name<"soundComplete">());
    }
    playing.isServicing = false;
}

// The position is taken first, since positionMs leaves heard_ as it is once a channel has stopped.
// Clearing completed makes serviceAll set wasStopped and send no soundComplete, even if the sound
// had just run out by itself.
void SoundChannelObject::stop() {
    positionMs();
    SoundMixer::of(*player().globals).stopChannels([&](const SoundChannel& each) {
        return &each == channel_.get();
    });
    channel_->completed = false;
}

double SoundChannelObject::positionMs() {
    const std::lock_guard guard(player().globals->soundLock);
    const SoundChannel& channel = *channel_;
    const int64_t mixed = channel.playedSamples + channel.mixedInBuffer;
    // While a sound plays, the count never goes back and never passes what has been mixed. A
    // completed sound counts as heard in full, and one that was stopped keeps the last count
    // taken.
    if (channel.completed) {
        heard_ = mixed;
    } else if (!channel.stopped) {
        heard_ = std::max(heard_, std::min(channel.heardSamples(), mixed));
    }
    // Up to version 9 the position runs on through the loops.
    const int64_t round = channel.movieVersion > 9 ? channel.source->framesInRound : 0;
    // With 1000 frames in a round, 1000 heard stays 1000, the end of the round and not its start,
    // and 1001 gives 1.
    const int64_t frames = round && heard_ ? (heard_ - 1) % round + 1 : heard_;
    // The shift brings the sound's own frames back to the mixing rate. A start of 44100 and 22050
    // frames at a shift of 1 make 88200, or 2000 ms if kMixRate is 44100.
    return double(start44_ + (frames << channel.sound.format.rateShift())) * 1000 / kMixRate;
}

double SoundChannelObject::peak(int side) const {
    const std::lock_guard guard(player().globals->soundLock);
    // A peak of 65535 reads as 1. What a stopped channel still has in its peaks is not reported.
    return channel_->stopped ? 0 : channel_->peaks[side] / 65535.0;
}

// --- SoundChannel

void SoundChannelNatives::stop(NativeCall&, SoundChannelObject* self) {
    self->stop();
}

SoundTransformObject* SoundChannelNatives::get_soundTransform(NativeCall& call, SoundChannelObject* self) {
    return SoundTransformObject::make(PlayerToplevel::of(call), self->transform());
}

void SoundChannelNatives::set_soundTransform(NativeCall& call, SoundChannelObject* self,
                                             SoundTransformObject* value) {
    PlayerToplevel::of(call).checkNullArgument(value, "soundTransform");
    self->setTransform(value->record());
}

double SoundChannelNatives::get_position(NativeCall&, SoundChannelObject* self) {
    return self->positionMs();
}

double SoundChannelNatives::get_leftPeak(NativeCall&, SoundChannelObject* self) {
    return self->peak(0);
}

double SoundChannelNatives::get_rightPeak(NativeCall&, SoundChannelObject* self) {
    return self->peak(1);
}

// --- SoundMixer

SoundTransformObject* SoundMixerNatives::get_soundTransform(NativeCall& call, AbstractClass*) {
    return playerSoundTransform(PlayerToplevel::of(call));
}

void SoundMixerNatives::set_soundTransform(NativeCall& call, AbstractClass*, SoundTransformObject* value) {
    setPlayerSoundTransform(PlayerToplevel::of(call), value);
}

void SoundMixerNatives::stopAll(NativeCall& call, AbstractClass*) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    // A channel no longer knows how much of it has been heard once it has stopped.
    for (SoundChannelObject* channel : top.vm().service<PlayingChannels>().all) channel->positionMs();
    mixerOf(top).stopAll(&top.currentSecurityContext(), top.player());
}

bool SoundMixerNatives::areSoundsInaccessible(NativeCall& call, AbstractClass*) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    return mixerOf(top).areSoundsInaccessible(&top.currentSecurityContext(), top.player());
}

void SoundMixerNatives::getSpectrum(NativeCall& call, AbstractClass*, ByteArrayObject* target) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(target, "target");
    // Owners and samples come from one snapshot, so those asked about are the owners of the very
    // samples handed out. A refusal returns before the target is touched.
    Unwound<SoundMixer::Snapshot> snapshot(mixerOf(top).snapshot());
    for (SecurityContext* owner : snapshot->owners) {
        if (owner && !top.checkAccess(owner, "SoundMixer.getSpectrum")) return;
    }
    target->setLength(0);
    for (size_t side = 0; side < 2; ++side) {
        // The sides alternate in the snapshot but are written as two blocks: L0 R0 L1 R1 becomes
        // L0 L1 R0 R1, with -32768 as -1.
        for (size_t i = side; i < snapshot->samples.size(); i += 2)
            DataIO::write(*target, snapshot->samples[i] / 32768.0f);
    }
    target->position = 0;
}

}  // namespace ork2

void api_calls::serviceSounds(Player& player) {
    // Without a VM that can run scripts nothing is serviced, and ended channels stay in the list
    // until a later call.
    if (player.ork2 && player.ork2->canRunScripts()) ork2::SoundChannelObject::serviceAll(*player.ork2);
}
