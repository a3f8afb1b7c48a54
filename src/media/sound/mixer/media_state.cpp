/*
 * Makes a player's media state on first use and renews the transforms of its sounds, first those
 * of the mixer's channels, if there is a mixer, then those of the listed stream timelines.
 */
#include "media/sound/mixer/media_state.h"

#include "display/display_list.h"
#include "foundation/player_globals.h"
#include "media/sound/mixer/mixer.h"
#include "media/sound/mixer/timeline_sound.h"
#include "player/core/player.h"
#include "player/movie/movie.h"

MediaState& MediaState::of(Player& player) {
    if (!player.media) player.media = new MediaState(player);
    return *player.media;
}

void updateSoundTransforms(Player& player) {
    if (SoundMixer* mixer = player.globals->soundMixer) mixer->updateTransforms(player);
    SafeList<Timeline>::Iterator all(player.displayList.soundStreamTimelines);
    while (Timeline* timeline = all.next()) TimelineSound::of(*timeline).updateLiveTransform();
}
