#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "foundation/clock.h"
#include "media/sound/decoder.h"
#include "media/sound/mixer/sound_transform.h"
#include "memory/member.h"
#include "memory/root_region.h"
#include "player/movie/timeline.h"
#include "vm1/object/ork1_object.h"

class Player;

// An event sound as channels play it. They may hold it, and with it the movie's bytes, longer than the movie.
struct SoundDefinition {
    SoundBufferInfo sound;
    std::shared_ptr<MovieBytes> bytes;
    std::vector<const char*> exportNames;  // in those bytes
    std::atomic<bool> withdrawn = false;   // its movie has gone: it falls silent and never completes
};

// Hands a stream sound to the mixer block by block, on the audio thread.
class StreamFeed {
  public:
    struct Block {
        std::span<const uint8_t> data;  // stays as long as the feed
        int32_t frames = 0;
        bool silent = false;
    };
    enum Result { kBlock, kStarved, kEnded };

    virtual ~StreamFeed() = default;
    virtual Result next(Block* block) = 0;
};

// Hands a sound that does not lie in a movie's tags to the mixer, on the audio thread.
class SampleSource {
  public:
    virtual ~SampleSource() = default;
    virtual int32_t decode(void* output, int32_t frames) = 0;  // fewer: no more are there, yet or at all

    bool hasEnded = false;
    int64_t framesInRound = 0;  // once it has looped
};

// Who started a channel. Script thread only; all of it stays alive while the channel plays, but for released
// timelines.
struct SoundOrigin : GCRootRegion {
    SoundOrigin(Timeline& timeline, Ork1Object* soundObject);
    void releaseTimelines() { setRange(&soundObject, this + 1); }  // the fields before it keep nothing alive

    Player& player;
    Member<Timeline> owner;          // null: it has been collected
    Member<Timeline> clip;           // whose transforms apply: the owner or its target, if there; or null
    Member<Ork1Object> soundObject;  // is told when the sound has ended; or null
    Member<SecurityContext> securityContext;
    Member<SecurityContext> soundOwner;  // whose samples they are; null: the starter's
    bool followsClips = true;            // else the starter keeps the channel's transform up to date
};

// Where a Sound object's sound stands, in frames at 44100 Hz. The audio thread writes it.
using SoundPosition = std::shared_ptr<std::atomic<int64_t>>;

// One sound that plays: an event sound, with a definition; a stream, with a feed; or one with a source.
//
// The starter fills in the first group of fields. Once the mixer has the channel, everything but `origin`
// belongs to whoever holds the sound lock.
struct SoundChannel {
    // Frames of a stream that the listener has heard by now.
    int64_t heardSamples() const;

    std::unique_ptr<SoundOrigin> origin;  // null once the channel has left the mixer
    SoundBufferInfo sound;
    std::shared_ptr<const SoundDefinition> definition;
    SoundInformation how;
    int32_t loopsLeft = 1;
    std::unique_ptr<StreamFeed> streamFeed;
    std::unique_ptr<SampleSource> source;
    SoundPosition reportedPosition;  // or null
    SoundTransformRecord transform;  // with those of the clips and the player in it
    int movieVersion = 0;

    bool suspended = false;
    bool stopped = false;    // the next purge removes it
    bool completed = false;  // it has ended by itself
    bool isInLastBuffer = false;
    std::unique_ptr<AudioDecoder> decoder;
    int64_t envelopePosition44 = 0;  // frames mixed so far
    int16_t historyFrame[2] = {};    // the last of those, as the decoder gave it

    // Event sounds; frames at the sound's rate
    int32_t start = 0, position = 0, end = 0;

    // Sounds with a source: the distance between the extreme samples of the last buffer, left and right
    int32_t peaks[2] = {};

    // Streams and sounds with a source
    int64_t blocksBefore = -1, samplesBefore = 0;  // the block that is being played
    int32_t blockSamplesLeft = 0;
    bool silentBlock = false;
    bool starved = false;
    int32_t mixedInBuffer = 0;  // of the buffer that is being played
    int64_t playedSamples = 0;  // of those before it
    Moment bufferStamp;         // at which the last of these is heard; may lie ahead
};
