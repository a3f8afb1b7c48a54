#include "media/sound/mixer/media_state.h"

#include <utility>

#include "foundation/player_globals.h"
#include "media/sound/mixer/event_sound.h"
#include "media/sound/mixer/mixer.h"
#include "media/sound/mixer/timeline_sound.h"
#include "player/core/player.h"
#include "player/core/player_hooks.h"
#include "player/movie/movie_hooks.h"
#include "player/movie/movie_thread.h"
#include "vm1/ork1_machine.h"

MediaState& MediaState::of(Player& player) {
    if (!player.media) player.media = new MediaState(player);
    return *player.media;
}

void updateSoundTransforms(Player& player) {
    if (SoundMixer* mixer = player.globals->soundMixer) mixer->updateTransforms(player);
    SafeList<TimelineThread>::Iterator all(player.displayList.soundStreamTimelines);
    while (TimelineThread* timeline = all.next()) TimelineSound::of(*timeline).updateLiveTransform();
}

namespace {

void deliverSoundComplete(Player& player) {
    if (SoundMixer* mixer = player.globals->soundMixer) mixer->purgeStoppedChannels();
    updateSoundTransforms(player);
    // Sounds that handlers start wait for the next frame, however short they are.
    for (size_t count = player.media ? player.media->completedSounds.size() : 0; count; --count) {
        auto& queue = player.media->completedSounds;
        Ork1Object* const object = queue.front()->soundObject;
        queue.pop_front();
        player.ork1->callHandler(object, "onSoundComplete");
    }
}

void timelineGone(TimelineThread& timeline) {
    timeline.attachment.reset();
    timeline.player->displayList.soundStreamTimelines.remove(&timeline);
    SoundMixer* const mixer = timeline.player->globals->soundMixer;
    if (!mixer) return;
    if (timeline.movie == &timeline) mixer->stopSoundsOfMovie(*timeline.movie);
    mixer->detachOwner(timeline);
}

void resetMedia(Player& player) {
    if (SoundMixer* mixer = player.globals->soundMixer) mixer->stopAllChannels(player);
    delete std::exchange(player.media, nullptr);
}

}  // namespace

void installSound() {
    movieHooks.startSound = [](TimelineThread& timeline, SoundCharacter& sound, const SoundInformation& how) {
        startEventSound(timeline, sound, how, how.plays);
    };
    movieHooks.streamHead = [](TimelineThread& timeline, const SoundStreamHead& head) {
        TimelineSound::of(timeline).stream.takeHead(head);
    };
    movieHooks.streamBlock = [](TimelineThread& timeline, const uint8_t* block, uint32_t length) {
        if (TimelineSound* sound = TimelineSound::find(timeline)) sound->stream.takeBlock({block, length});
    };
    movieHooks.stopStream = [](TimelineThread& timeline) {
        if (TimelineSound* sound = TimelineSound::find(timeline)) sound->stream.stop();
    };
    movieHooks.stopAllSounds = [](Player& player) {
        if (SoundMixer* mixer = player.globals->soundMixer)
            mixer->stopAll(player.currentGlobalContext(), player);
    };
    movieHooks.timelineGone = timelineGone;

    playerHooks.serviceMicrophones = [](Player& player) {
        if (player.media) player.media->microphones.serviceAll();
    };
    playerHooks.followStreamSound = followStreamSound;
    playerHooks.deliverSoundComplete = deliverSoundComplete;
    playerHooks.pauseSounds = [](Player& player, bool pause) {
        if (SoundMixer* mixer = player.globals->soundMixer) mixer->suspend(player, pause);
    };
    playerHooks.resetMedia = resetMedia;
}
