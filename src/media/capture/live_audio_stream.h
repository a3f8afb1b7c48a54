#pragma once

#include <memory>

#include "media/capture/live_audio_output.h"
#include "media/capture/playout_compressor.h"
#include "media/capture/rate_convert_state.h"
#include "media/capture/speex_playout.h"
#include "net/rtmp/live_jitter_estimator.h"

class MicrophoneRegistry;

// Plays the messages of one live sound with as little delay as they allow. It waits until as much is queued
// as their arrival varies, shortens them when much more has piled up, and drops them at three seconds.
//
// Any thread, one at a time.
class LiveAudioStream {
  public:
    LiveAudioStream(MicrophoneRegistry& registry, bool convertsRates);
    ~LiveAudioStream();

    int32_t onAudioMessage(MediaMessage message, const SoundTransformRecord& transform);  // the ms queued
    int32_t currentTime();  // of the stream, as it is heard

  private:
    void setIdle(bool idle);
    void playOut();
    void changeFormat(SoundFormat format);
    std::vector<int16_t> decode(const SoundBufferInfo& packet);
    void shorten(std::vector<int16_t>& samples);

    MicrophoneRegistry& registry_;
    const bool convertsRates_;
    RateConvertState convert_;
    LiveJitterEstimator jitter_;
    bool idle_ = true;    // the last message was empty
    int32_t skipMs_ = 0;  // still to be dropped

    // For one format; null before the first message.
    SoundFormat format_;
    std::unique_ptr<LiveAudioOutput> output_;
    std::unique_ptr<AudioDecoder> decoder_;
    std::unique_ptr<PlayoutCompressor> compressor_;
    std::unique_ptr<SpeexPlayout> speex_;  // in the place of those two
};
