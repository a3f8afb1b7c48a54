#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <vector>

#include "media/sound/mixer/channel.h"
#include "media/sound/mixer/mix_pass.h"

class Movie;
class PlayerGlobals;
class RecursiveMutex;

namespace host {
struct AudioOutput;
}

// The channels of all players, mixed into one output. That is opened for the first sound and stays, on a
// machine without a sound device too; it rests while nothing plays.
//
// The script thread starts, stops and purges channels; the audio thread mixes them and marks those that end.
// The sound lock of the globals keeps the two apart.
//
// While a device wakes nobody takes any sound, but scripts go on. One sound alone waits and is heard whole;
// once another joins it, it moves to where it would be by then. Streams wait in any case, and their movies
// with them; so do samples that a script supplies as they are taken.
class SoundMixer {
  public:
    static SoundMixer& of(PlayerGlobals& globals);  // made on first use; goes when the globals are released

    explicit SoundMixer(RecursiveMutex& lock) : lock_(lock) {}
    ~SoundMixer();

    // False: it does not play, because too many do, it has nothing to play, or its sync flags say so.
    bool startChannel(const std::shared_ptr<SoundChannel>& channel);
    // Those that have completed go to their player's queue when a Sound object waits for that.
    void purgeStoppedChannels();

    void stopChannels(const std::function<bool(const SoundChannel&)>& which);
    void stopSoundsOfOwner(const Timeline& owner, const char* exportName);  // null: whatever the name
    void stopSoundsOfMovie(const Movie& movie);
    void stopAllChannels(const Player& player);
    void stopAll(SecurityContext* caller, const Player& player);  // that the caller may access; null may all
    bool areSoundsInaccessible(SecurityContext* caller, const Player& player);

    // Its sounds play on under the root movie's transform; loaded songs keep the clip's.
    void detachOwner(const Timeline& timeline);
    void followClip(const Timeline& owner, Timeline& clip);
    // Stream sounds of a timeline that scripts may have lost: they end when it is collected.
    void releaseStreams(const Timeline& owner);
    void ownerCollected(const Timeline& owner);  // by its finalizer
    void releaseOwners(const Player& player);    // of its sounds that have stopped, before it goes
    void updateTransforms(const Player& player);
    void updatePause(const Player& player);

    // The start of what was mixed last, and whose sounds are in it.
    struct Snapshot {
        std::array<int16_t, 2 * 512> samples = {};
        std::vector<SecurityContext*> owners;
    };
    Snapshot snapshot();

    bool isOutputRunning() const { return output_ != nullptr; }  // any thread

  private:
    // Whose sound is still in the buffer, though the channel has left.
    struct PastOwner : GCRootRegion {
        explicit PastOwner(const SoundOrigin& origin);

        const Player& player;
        Member<SecurityContext> context;
    };

    bool hasRoomFor(const SoundChannel& channel) const;
    bool isPlaying(const SoundDefinition* definition) const;
    void moveToPresent();
    bool pull(int16_t* samples, int frames, double latencyMs);
    void onBufferPlayed(double latencyMs);

    RecursiveMutex& lock_;
    std::vector<std::shared_ptr<SoundChannel>> channels_;  // only the script thread changes the list
    std::atomic<host::AudioOutput*> output_ = nullptr;
    MixBuffer buffer_ = {};                               // the first is silent
    int framesPlayed_ = 0;                                // of it
    bool ownersAreKnown_ = true;                          // no player whose sound is in it has gone
    std::vector<std::unique_ptr<PastOwner>> pastOwners_;  // script thread only
    bool isPastOwnersBuffer_ = true;                      // else the buffer holds nothing of theirs any more
};
