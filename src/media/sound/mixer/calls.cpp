/*
 * Passes the player's sound requests on to the mixer, to the stream that belongs to a timeline,
 * and to the player's media state. The mixer, the media state and a timeline's sound may each be
 * absent, and most calls then do nothing. A stream needs its head before its blocks. Teardown runs
 * from the channels inwards, so that nothing still plays when the state behind it goes.
 */
#include <utility>

#include "display/display_list.h"
#include "foundation/player_globals.h"
#include "media/sound/mixer/event_sound.h"
#include "media/sound/mixer/media_state.h"
#include "media/sound/mixer/mixer.h"
#include "media/sound/mixer/timeline_sound.h"
#include "player/calls/sound.h"
#include "player/core/player.h"
#include "player/core/rights.h"
#include "player/movie/movie.h"
#include "vm1/ork1_machine.h"

// What is heard stays as it is while a timeline shows pages for a printer: it then goes back.

void sound_calls::start(Timeline& timeline, SoundCharacter& sound, const SoundInformation& how) {
    if (timeline.player->displayList.page) return;
    startEventSound(timeline, sound, how, how.plays, getMovieVersion(timeline.movie));
}

void sound_calls::streamHead(Timeline& timeline, const SoundStreamHead& head) {
    // During printing a head is still taken if the timeline has no sound yet, as nothing heard can
    // change by that.
    if (!timeline.player->displayList.page || !TimelineSound::find(timeline))
        TimelineSound::of(timeline).stream.takeHead(head);
}

void sound_calls::streamBlock(Timeline& timeline, std::span<const uint8_t> block) {
    // A block for a timeline without a sound, one that had no head, is dropped.
    TimelineSound* const sound = TimelineSound::find(timeline);
    if (sound && !timeline.player->displayList.page) sound->stream.takeBlock(block);
}

void sound_calls::play(Timeline& timeline) {
    if (TimelineSound* sound = TimelineSound::find(timeline)) sound->stream.startWhenBuffered();
}

void sound_calls::stopStream(Timeline& timeline) {
    if (TimelineSound* sound = TimelineSound::find(timeline)) sound->stream.stop();
}

void sound_calls::releaseStream(Timeline& timeline) {
    TimelineSound::of(timeline).stream.releaseTimeline();
}

bool sound_calls::followStream(Timeline& timeline) {
    return followStreamSound(timeline);
}

void sound_calls::serviceMicrophones(Player& player) {
    if (player.media) player.media->microphones.serviceAll();
}

void sound_calls::serviceCameras(Player& player) {
    if (player.media) player.media->cameras.serviceAll();
}

void sound_calls::stopAll(Player& player) {
    if (SoundMixer* mixer = player.globals->soundMixer) mixer->stopAll(player.rights.asker, player);
}

void sound_calls::stopSoundsOfMovie(Movie& movie) {
    SoundMixer::of(*movie.player->globals).stopSoundsOfMovie(movie);
}

void sound_calls::updatePause(Player& player) {
    if (SoundMixer* mixer = player.globals->soundMixer) mixer->updatePause(player);
}

void sound_calls::deliverComplete(Player& player) {
    // Stopped channels are purged before the queue is counted and before the transforms are
    // updated.
    if (SoundMixer* mixer = player.globals->soundMixer) mixer->purgeStoppedChannels();
    updateSoundTransforms(player);
    // Sounds that handlers start wait for the next frame, however short they are.
    for (size_t count = player.media ? player.media->completedSounds.size() : 0; count; --count) {
        auto& queue = player.media->completedSounds;
        Ork1Object* const object = queue.front()->soundObject;
        // The entry leaves the queue before its handler runs, and the count was fixed beforehand:
        // with two waiting and one added by a handler, two are called and one stays.
        queue.pop_front();
        player.ork1->callHandler(object, "onSoundComplete");
    }
}

void sound_calls::timelineGone(Timeline& timeline) {
    timeline.attachment.reset();
    timeline.player->displayList.soundStreamTimelines.remove(&timeline);
    SoundMixer* const mixer = timeline.player->globals->soundMixer;
    if (!mixer) return;
    // Only a movie's own main timeline ends all of the movie's sounds. For any timeline, the
    // channels then let go of it as their owner.
    if (timeline.movie == &timeline) mixer->stopSoundsOfMovie(*timeline.movie);
    mixer->detachOwner(timeline);
}

void sound_calls::reset(Player& player) {
    if (SoundMixer* mixer = player.globals->soundMixer) {
        mixer->stopAllChannels(player);
        mixer->releaseOwners(player);
    }
    // player.media is null before the destructor runs. Completed sounds still in the queue are
    // dropped without a call.
    delete std::exchange(player.media, nullptr);
}
