/*
 * Attaches sound state to a timeline on first use and works out how loud a clip is heard. Live
 * audio gets its own `StreamAudio`, which stays when the source changes. Transforms are combined
 * from the clip outwards through its parents, with the player's own last.
 */
#include "media/sound/mixer/timeline_sound.h"

#include "display/display_list.h"
#include "display/display_object.h"
#include "foundation/clock.h"
#include "media/sound/mixer/media_state.h"
#include "player/core/player.h"

TimelineSound& TimelineSound::of(Timeline& timeline) {
    if (!timeline.attachment) timeline.attachment = std::make_unique<TimelineSound>(timeline);
    return *find(timeline);
}

TimelineSound::~TimelineSound() {
    // `source_` is set only after `live_` exists, so the one implies the other.
    if (source_) source_->removeMonitor(*live_);
}

void TimelineSound::attachAudio(LiveAudioSource* source, bool fromVersion8) {
    if (source == source_) return;
    if (!live_) {
        live_ = std::make_unique<StreamAudio>(*timeline_.player->globals);
        // Done once for each timeline, as `live_` is kept even when the source becomes null.
        timeline_.player->displayList.soundStreamTimelines.push(&timeline_);
        updateLiveTransform();
    }
    if (source_) {
        // The old source is detached first, so that the empty message comes after its last one.
        source_->removeMonitor(*live_);
        live_->playMessage(
            {.type = MediaMessage::kAudio, .timestamp = Moment::now().timestamp(), .payload = {}});
    }
    source_ = source;
    if (source) source->addMonitor(*live_, &source_, fromVersion8);
}

void TimelineSound::updateLiveTransform() {
    Player& player = *timeline_.player;
    if (live_) live_->setTransforms(heardTransform(player, &timeline_), heardTransform(player, nullptr));
}

// Timelines without sound state change nothing and get none here. A clip at volume 50 in a parent
// at 50 gives 25.
SoundTransformRecord transformOfClips(const Timeline& clip) {
    SoundTransformRecord result;
    auto add = [&](const Timeline& timeline) {
        if (const TimelineSound* sound = TimelineSound::find(timeline)) {
            result = composeSoundTransforms(result, sound->transform);
        }
    };
    add(clip);
    const DisplayObject* object = clip.displayObject;
    while (object && (object = object->parent)) {
        if (object->hasOwnTimeline()) add(*object->timeline);
    }
    return result;
}

// A null clip gives the player's transform alone.
SoundTransformRecord heardTransform(Player& player, const Timeline* clip) {
    const SoundTransformRecord result = clip ? transformOfClips(*clip) : SoundTransformRecord();
    return player.media ? composeSoundTransforms(result, player.media->transform) : result;
}
