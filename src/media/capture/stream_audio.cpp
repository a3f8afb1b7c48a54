/*
 * Hands the audio messages of one clip to a LiveAudioStream, which is made at the first message
 * and made anew when the source changes. One lock covers the stream, its source and both
 * transforms, as messages and transform changes may come from different threads.
 */
#include "media/capture/stream_audio.h"

#include "foundation/player_globals.h"
#include "media/capture/live_audio_stream.h"
#include "media/capture/microphone_device.h"

StreamAudio::StreamAudio(PlayerGlobals& globals)
    : registry_(MicrophoneRegistry::of(globals)), convertsRates_(globals.config.convert8kAnd16kAudio) {}

// Defined here, where LiveAudioStream is complete, as destroying the unique_ptr needs.
StreamAudio::~StreamAudio() = default;

int32_t StreamAudio::playMessage(const MediaMessage& message, const LiveAudioSource* source,
                                 const SoundTransformRecord* sourceTransform) {
    const std::lock_guard guard(lock_);
    // A null source counts as a source too: messages without one share a stream.
    if (!stream_ || source != source_) stream_ = std::make_unique<LiveAudioStream>(registry_, convertsRates_);
    source_ = source;
    return stream_->onAudioMessage(
        message, sourceTransform ? composeSoundTransforms(*sourceTransform, ofPlayer_) : ofClipsAndPlayer_);
}

void StreamAudio::setTransforms(const SoundTransformRecord& ofClipsAndPlayer,
                                const SoundTransformRecord& ofPlayer) {
    const std::lock_guard guard(lock_);
    ofClipsAndPlayer_ = ofClipsAndPlayer;
    ofPlayer_ = ofPlayer;
}
