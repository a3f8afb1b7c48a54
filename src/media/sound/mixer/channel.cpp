/*
 * Records who started a channel and estimates how much of a stream has been heard.
 */
#include "media/sound/mixer/channel.h"

#include <algorithm>

#include "foundation/clock.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "security/context.h"
#include "vm1/object/ork1_object.h"

SoundOrigin::SoundOrigin(Timeline& timeline, Ork1Object* object)
    : GCRootRegion(timeline.player->gc), player(*timeline.player) {
    owner = clip = &timeline;
    soundObject = object;
    securityContext = timeline.movie->securityContext;
}

int64_t SoundChannel::heardSamples() const {
    // 44 frames pass in a millisecond, for at most 63 ms: 10 ms add 440, or 220 with a shift of 1.
    const int64_t since44 = starved ? 0 : std::min<int64_t>(millisecondsSince(bufferStamp), 63) * 44;
    return playedSamples + (since44 >> sound.format.rateShift());
}
