/*
 * Keeps one list of channels for all players, which the script thread edits and the output's
 * callback, pull, mixes one buffer at a time. Stopping a channel only marks it;
 * purgeStoppedChannels takes it off the list, remembers whose samples are still in the buffer, and
 * hands completed sounds to their player's queue. The lock has to be recursive, because
 * stopChannels purges while it holds it. Time stamps on the channels let moveToPresent skip what
 * should have been heard while the output took nothing.
 */
#include "media/sound/mixer/mixer.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <utility>

#include "foundation/clock.h"
#include "foundation/player_globals.h"
#include "foundation/strings/byte_text.h"
#include "media/sound/mixer/media_state.h"
#include "media/sound/mixer/script_sound.h"
#include "media/sound/mixer/timeline_sound.h"
#include "memory/script_thread.h"
#include "platform/host/audio.h"
#include "player/core/lifetime.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "security/scoped_context.h"

static bool mayAccess(SecurityContext* caller, const SoundChannel& channel) {
    SecurityContext* const target = channel.origin->securityContext;
    const ScopedTrustPrompts noDialog(channel.origin->player, false);  // all sound would wait for it
    return !caller || !target || caller->canAccessRelaxed(target);
}

static SecurityContext* ownerOf(const SoundOrigin& origin) {
    return origin.soundOwner ? origin.soundOwner : origin.securityContext;
}

// A loaded song has the volume of a clip. Its own movie remembers that, for when the clip has gone.
static bool followsTarget(const SoundOrigin& origin) {
    return origin.clip && origin.owner && origin.clip != origin.owner &&
           origin.owner->movie->contentKind == Movie::kMp3;
}

// Timelines follow their sound, so it waits for the user's answers with them. Pages for a printer are drawn
// in a modal section, too, but nobody is asked there: it plays on as it does under a busy script.
static bool soundStands(const Player& player) {
    // While printing, one modal section is allowed for: 1 > 1 is false and sound plays on, but a
    // second section makes it stand.
    return player.playback.paused || player.playback.modalCount > int{player.lifetime.printing};
}

SoundMixer& SoundMixer::of(PlayerGlobals& globals) {
    if (!globals.soundMixer) {
        globals.soundMixer = new SoundMixer(globals.soundLock);
        // The pointer is cleared before the destructor runs, so nobody reaches a mixer that is
        // going.
        globals.onRelease([](PlayerGlobals& owner) { delete std::exchange(owner.soundMixer, nullptr); });
    }
    return *globals.soundMixer;
}

SoundMixer::~SoundMixer() {
    // The output's callback holds `this`, so it is closed before the members go.
    if (output_) host::closeAudioOutput(output_);
}

// --- Starting

bool SoundMixer::hasRoomFor(const SoundChannel& channel) const {
    constexpr size_t kMostChannels = 32;
    constexpr int kMostOldChannels = 8;
    auto isOld = [](const SoundChannel& each) { return each.movieVersion < 8; };
    // Movies below version 8 get at most 8 of the 32 places: with 8 of them in the list a ninth is
    // refused, while a newer one still gets in.
    const auto old = std::ranges::count_if(channels_, [&](const auto& each) { return isOld(*each); });
    return channels_.size() < kMostChannels && (!isOld(channel) || old < kMostOldChannels);
}

bool SoundMixer::isPlaying(const SoundDefinition* definition) const {
    return std::ranges::any_of(channels_,
                               [=](const auto& each) { return each->definition.get() == definition; });
}

bool SoundMixer::startChannel(const std::shared_ptr<SoundChannel>& channel) {
    assert(script_thread::isCurrent());
    if (channel->how.syncFlags & SoundInformation::kStop) {
        stopChannels([&](const SoundChannel& each) { return each.definition == channel->definition; });
        return false;
    }
    // Channels that have ended still take up places and would count as playing, so they go first.
    purgeStoppedChannels();
    if (channel->how.syncFlags & SoundInformation::kStartOnce && isPlaying(channel->definition.get()))
        return false;
    // The channel is not in the list yet, so it is prepared without the lock and the audio thread
    // need not wait.
    if (!hasRoomFor(*channel) || !prepareChannel(*channel)) return false;

    Player& player = channel->origin->player;
    if (channel->origin->followsClips) channel->transform = heardTransform(player, channel->origin->clip);
    channel->suspended = soundStands(player);
    // Until its first buffer is taken, moveToPresent measures from here how late the sound is.
    channel->bufferStamp = Moment::now();
    if (!output_) {
        const host::AudioPull onPull = [](void* mixer, void* frames, int count, double latencyMs) {
            return static_cast<SoundMixer*>(mixer)->pull(static_cast<int16_t*>(frames), count, latencyMs);
        };
        output_ = host::openAudioOutput(kMixRate, 2, 16, onPull, this);
        if (!output_) return false;
    }
    const std::lock_guard guard(lock_);
    moveToPresent();
    if (channel->definition) reportPosition(*channel);  // scripts ask before the first samples are mixed
    channels_.push_back(channel);
    host::wakeAudioOutput(output_);
    return true;
}

// --- Stopping

SoundMixer::PastOwner::PastOwner(const SoundOrigin& origin)
    : GCRootRegion(origin.player.gc), player(origin.player) {
    context = ownerOf(origin);
}

void SoundMixer::releaseOwners(const Player& player) {
    assert(script_thread::isCurrent());
    const std::lock_guard guard(lock_);
    const auto released =
        std::erase_if(pastOwners_, [&](const auto& owner) { return &owner->player == &player; });
    // The buffer still has samples whose owner is now forgotten, so snapshot gives nothing of it
    // until pull has mixed the next.
    if (released && isPastOwnersBuffer_) ownersAreKnown_ = false;
}

void SoundMixer::purgeStoppedChannels() {
    assert(script_thread::isCurrent());
    const std::lock_guard guard(lock_);
    // Owners from a buffer that has been replaced are dropped here and not in pull, since they
    // belong to the script thread; pull just resets the flag.
    if (!std::exchange(isPastOwnersBuffer_, true)) pastOwners_.clear();
    std::erase_if(channels_, [this](const std::shared_ptr<SoundChannel>& channel) {
        if (!channel->stopped) return false;
        if (channel->isInLastBuffer) pastOwners_.push_back(std::make_unique<PastOwner>(*channel->origin));
        std::unique_ptr<SoundOrigin> origin = std::move(channel->origin);
        // Only a sound that reached its end and has a Sound object is queued; the origin of any
        // other is destroyed here.
        if (channel->completed && origin->soundObject) {
            MediaState& media = MediaState::of(origin->player);
            media.completedSounds.push_back(std::move(origin));
        }
        return true;
    });
}

void SoundMixer::stopChannels(const std::function<bool(const SoundChannel&)>& which) {
    assert(script_thread::isCurrent());
    const std::lock_guard guard(lock_);
    for (const auto& channel : channels_) {
        // Channels already stopped are not asked again: ownerCollected sets the owner of those it
        // stops to null, and stopSoundsOfMovie would follow that pointer.
        if (!channel->stopped) channel->stopped = which(*channel);
    }
    purgeStoppedChannels();
}

void SoundMixer::stopSoundsOfOwner(const Timeline& owner, const char* exportName) {
    stopChannels([&](const SoundChannel& channel) {
        if (channel.origin->owner != &owner) return false;
        const auto isMeant = [&](const char* name) { return equalsNoCase(name, exportName); };
        // Without a name, every sound of the owner is meant; with one, a channel that has no
        // definition never is.
        return !exportName ||
               (channel.definition && std::ranges::any_of(channel.definition->exportNames, isMeant));
    });
}

void SoundMixer::stopSoundsOfMovie(const Movie& movie) {
    stopChannels([&](const SoundChannel& channel) { return channel.origin->owner->movie == &movie; });
}

void SoundMixer::stopAllChannels(const Player& player) {
    stopAll(nullptr, player);
}

void SoundMixer::stopAll(SecurityContext* caller, const Player& player) {
    stopChannels([&](const SoundChannel& channel) {
        return &channel.origin->player == &player && mayAccess(caller, channel);
    });
}

bool SoundMixer::areSoundsInaccessible(SecurityContext* caller, const Player& player) {
    // Else a sound that has already ended could still count.
    purgeStoppedChannels();
    return std::ranges::any_of(channels_, [&](const auto& channel) {
        return &channel->origin->player == &player && !mayAccess(caller, *channel);
    });
}

// --- While they play

void SoundMixer::detachOwner(const Timeline& timeline) {
    assert(script_thread::isCurrent());
    Movie* const root = timeline.player->rootMovie;
    for (const auto& channel : channels_) {
        SoundOrigin& origin = *channel->origin;
        if (origin.clip != &timeline) continue;
        // A loaded song falls back to its own movie, other sounds to the root movie, and when the
        // root itself goes there is no clip. Mixing uses the channel's copied transform and not
        // the clip, so this walk takes no lock.
        origin.clip = followsTarget(origin) ? origin.owner.get() : root == &timeline ? nullptr : root;
    }
}

void SoundMixer::followClip(const Timeline& owner, Timeline& clip) {
    assert(script_thread::isCurrent());
    for (const auto& channel : channels_) {
        if (channel->origin->owner == &owner) channel->origin->clip = &clip;
    }
}

void SoundMixer::releaseStreams(const Timeline& owner) {
    assert(script_thread::isCurrent());
    for (const auto& channel : channels_) {
        if (channel->streamFeed && channel->origin->owner == &owner) channel->origin->releaseTimelines();
    }
}

// Someone may be walking through the list: the next purge removes them.
void SoundMixer::ownerCollected(const Timeline& owner) {
    assert(script_thread::isCurrent());
    const std::lock_guard guard(lock_);
    for (const auto& channel : channels_) {
        if (!channel->streamFeed || channel->origin->owner != &owner) continue;
        channel->stopped = true;
        channel->origin->owner = channel->origin->clip = nullptr;
    }
}

void SoundMixer::updateTransforms(const Player& player) {
    assert(script_thread::isCurrent());
    const std::lock_guard guard(lock_);
    for (const auto& channel : channels_) {
        const SoundOrigin& origin = *channel->origin;
        if (&origin.player != &player || !origin.followsClips) continue;
        channel->transform = heardTransform(origin.player, origin.clip);
        if (followsTarget(origin))
            TimelineSound::of(*origin.owner).transform = transformOfClips(*origin.clip);
    }
}

void SoundMixer::updatePause(const Player& player) {
    assert(script_thread::isCurrent());
    const bool suspended = soundStands(player);
    const std::lock_guard guard(lock_);
    // Must come before the flag changes. If nothing was taken during a pause of 3 s, the channels
    // are still suspended here, so they skip nothing and get a new stamp; with the flag cleared
    // first they would skip those 3 s.
    moveToPresent();
    for (const auto& channel : channels_) {
        if (&channel->origin->player == &player) channel->suspended = suspended;
    }
    if (output_) host::wakeAudioOutput(output_);
}

void SoundMixer::moveToPresent() {
    constexpr int64_t kMostLateMs = 100;
    constexpr int64_t kLongestWaitMs = 5000;  // for a device: else the program itself has stood still
    constexpr double kBufferMs = kFramesPerBuffer * 1000.0 / kMixRate;
    const Moment now = Moment::now();
    for (const auto& channel : channels_) {
        // Negative while a buffer is still on its way to the listener, since its stamp has the
        // latency added.
        const int64_t late = now - channel->bufferStamp;
        const bool waits = channel->streamFeed || dynamic_cast<const DynamicSource*>(channel->source.get());
        if (waits || late <= kMostLateMs) continue;
        // A buffer lasts about 23.2 ms: a sound 300 ms late skips 13 buffers, and 8000 ms is cut
        // to 5000, which skips 215. Both callers hold the lock, as this changes channels that pull
        // mixes.
        skipBuffers(*channel, std::lround(double(std::min(late, kLongestWaitMs)) / kBufferMs));
        channel->bufferStamp = now;
    }
}

SoundMixer::Snapshot SoundMixer::snapshot() {
    assert(script_thread::isCurrent());
    const std::lock_guard guard(lock_);
    Snapshot result;
    // Samples are not given out without their owners: the result is then silence and an empty
    // list.
    if (!ownersAreKnown_) return result;
    std::copy_n(buffer_.begin(), result.samples.size(), result.samples.begin());
    for (const auto& channel : channels_) {
        if (channel->isInLastBuffer) result.owners.push_back(ownerOf(*channel->origin));
    }
    if (!isPastOwnersBuffer_) return result;
    for (const auto& owner : pastOwners_) result.owners.push_back(owner->context);
    return result;
}

// --- The audio thread

bool SoundMixer::pull(int16_t* samples, int frames, double latencyMs) {
    for (int done = 0; done < frames;) {
        // What is left of the buffer carries over between calls: with 1000 frames of it played, a
        // call for 1500 takes 24, then 1024 and 452 from two new buffers.
        if (framesPlayed_ == kFramesPerBuffer) {
            const std::lock_guard guard(lock_);
            // This books the old buffer's frames as played, so it must precede mixChannels, which
            // counts new ones. The new buffer is heard after the frames already copied: 441 of
            // them add 10 ms.
            onBufferPlayed(latencyMs + done * 1000.0 / kMixRate);
            mixChannels(channels_, buffer_);
            ownersAreKnown_ = true;
            isPastOwnersBuffer_ = false;
            framesPlayed_ = 0;
        }
        const int count = std::min(frames - done, kFramesPerBuffer - framesPlayed_);
        // No lock is needed to read here: only this thread writes the buffer, and snapshot just
        // copies from it.
        std::copy_n(&buffer_[2 * framesPlayed_], 2 * count, samples + 2 * done);
        framesPlayed_ += count;
        done += count;
    }
    const std::lock_guard guard(lock_);
    // False once nothing plays; startChannel and updatePause wake the output again.
    return std::ranges::any_of(channels_,
                               [](const auto& each) { return !each->stopped && !each->suspended; });
}

void SoundMixer::onBufferPlayed(double latencyMs) {
    const Moment stamp = Moment::now() + int32_t(latencyMs);
    for (const auto& channel : channels_) {
        channel->playedSamples += std::exchange(channel->mixedInBuffer, 0);
        channel->bufferStamp = stamp;
    }
}
