#pragma once

#include <speex/speex_jitter.h>

#include <array>
#include <atomic>
#include <mutex>
#include <span>

#include "foundation/clock.h"
#include "foundation/platform_thread.h"
#include "media/capture/live_audio_output.h"
#include "media/sound/mixer/sound_transform.h"
#include "media/sound/speex.h"

// How much Speex to keep queued on the output: enough for the pauses that the output usually makes between
// two requests. Judged every ten seconds.
class PlayoutTarget {
  public:
    explicit PlayoutTarget(Moment now) : lastJudged_(now), lastWake_(now) { framesAtLevel_.fill(500); }

    int32_t milliseconds() const { return targetMs_; }
    void beginRun(Moment now);
    void countFrame() { ++framesDecoded_; }
    int32_t adapt(Moment now);  // each time the output has played a buffer; the change

  private:
    int32_t targetMs_ = 140;
    Moment runStart_, lastJudged_, lastWake_;
    int32_t framesDecoded_ = 0;
    std::array<int32_t, 10> pauses_ = {};    // counts, in classes of 10 ms
    std::array<int32_t, 15> framesAtLevel_;  // in ten seconds, by the target in steps of 20 ms; 500 is all
};

// Plays live Speex. Packets go into a jitter buffer, which orders them. Once enough are there, a thread takes
// out a frame whenever the output has played one, and makes up those that are missing, for two seconds at
// most.
class SpeexPlayout {
  public:
    explicit SpeexPlayout(LiveAudioOutput& output);
    ~SpeexPlayout();

    void put(std::span<const uint8_t> packet, int32_t timestamp, const SoundTransformRecord& transform);

  private:
    bool pull(bool startingUp);
    int32_t decodeNextPacket(int16_t* samples, bool startingUp);
    bool fillOutput(bool startingUp);
    void run();

    LiveAudioOutput& output_;
    std::mutex lock_;  // of all that follows
    JitterBuffer* const jitter_;
    SpeexAudioDecoder decoder_;
    SoundTransformRecord transform_;
    PlayoutTarget target_;
    uint8_t packet_[1024];  // that the decoder reads
    int32_t packetTimestamp_ = 0;
    int32_t msSincePacket_ = 0;
    int32_t spanMs_ = 40;  // that a packet is taken to cover: what the last one did
    Moment lastPacketTime_;
    std::atomic<bool> closing_ = false;
    PlatformThread thread_;
};
