/*
 * Plays Speex packets from a jitter buffer through a live output. put() stores them and, while no
 * thread runs, decodes them itself until the output holds the target delay; then it starts the
 * thread, which refills the output whenever a buffer is done. The thread ends when frames run out
 * or the target shrinks, and a later put() can start it again. Both sides work under one lock.
 */
#include "media/capture/speex_playout.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "foundation/clock.h"

static constexpr int32_t kFrameMs = 20;

void PlayoutTarget::beginRun(Moment now) {
    runStart_ = now;
    framesDecoded_ = 0;
}

int32_t PlayoutTarget::adapt(Moment now) {
    constexpr int32_t kPeriod = 10000;
    // Counts pauses between wakes in steps of 10 ms; those of 90 ms and more share the last place.
    ++pauses_[std::min<int64_t>((now - std::exchange(lastWake_, now)) / 10, 9)];
    if (now - lastJudged_ < kPeriod) return 0;
    lastJudged_ = now;
    const int32_t total = std::accumulate(pauses_.begin() + 1, pauses_.end(), 0);
    if (total <= 100) return 0;

    // Common means more than a fifth of all pauses of 10 ms and up: of 200, level 3 needs over 40,
    // and then asks for 90 ms.
    int level = 9;  // the longest kind of pause that is common
    while (level > 0 && pauses_[level] * 5 <= total) --level;
    int32_t wanted = 30 * level;
    // A younger run would have too few frames for a fair count. Ten seconds without a gap make 500
    // frames of 20 ms.
    if (now - runStart_ > kPeriod) {
        auto framesAt = [&](int32_t ms) -> int32_t& { return framesAtLevel_[std::min(ms / 20, 14)]; };
        framesAt(targetMs_) = framesAt(targetMs_) * 3 / 4 + framesDecoded_ / 4;
        if (framesAt(wanted) < 490) wanted = 140;  // it had gaps when it was tried
    }
    framesDecoded_ = 0;
    for (int32_t& count : pauses_) count /= 2;
    const int32_t before = std::exchange(targetMs_, std::clamp(wanted, 60, 200));
    return targetMs_ - before;
}

SpeexPlayout::SpeexPlayout(LiveAudioOutput& output)
    : output_(output), jitter_(jitter_buffer_init(kFrameMs)), target_(Moment::now()) {}

SpeexPlayout::~SpeexPlayout() {
    // Set before the signal, so that the woken thread sees it. The jitter buffer goes last,
    // because the thread uses it.
    closing_ = true;
    output_.bufferDone.signal();
    thread_.destroy();
    jitter_buffer_destroy(jitter_);
}

void SpeexPlayout::put(std::span<const uint8_t> packet, int32_t timestamp,
                       const SoundTransformRecord& transform) {
    const std::lock_guard guard(lock_);
    transform_ = transform;
    JitterBufferPacket entry = {};
    entry.data = reinterpret_cast<char*>(const_cast<uint8_t*>(packet.data()));
    entry.len = uint32_t(std::min(packet.size(), sizeof packet_));
    entry.timestamp = uint32_t(timestamp);
    entry.span = uint32_t(spanMs_);
    jitter_buffer_put(jitter_, &entry);
    if (thread_.isRunning() || !fillOutput(true)) return;
    output_.resume();
    target_.beginRun(Moment::now());
    thread_.start([](void* self) { static_cast<SpeexPlayout*>(self)->run(); }, this);
}

// Up to the target. False: the frames have run out.
bool SpeexPlayout::fillOutput(bool startingUp) {
    while (output_.bufferedMs() < target_.milliseconds()) {
        if (!pull(startingUp)) return false;
    }
    return true;
}

bool SpeexPlayout::pull(bool startingUp) {
    std::vector<int16_t> samples(kSpeexFrameSamples);
    if (decoder_.decode(samples.data(), kSpeexFrameSamples)) {
        jitter_buffer_tick(jitter_);
        msSincePacket_ += kFrameMs;
    } else if (!decodeNextPacket(samples.data(), startingUp)) {
        return false;
    }
    applySoundTransform(samples, 1, transform_);
    // A packet's first frame gets its timestamp, the second 20 ms more; max() keeps a frame that
    // fills a gap from falling below it.
    output_.queueBuffer(std::move(samples), packetTimestamp_ + std::max(msSincePacket_ - kFrameMs, 0));
    target_.countFrame();
    return true;
}

int32_t SpeexPlayout::decodeNextPacket(int16_t* samples, bool startingUp) {
    constexpr int32_t kLongestLoss = 2000;
    // The time decoded from the last packet tells its length: two frames make 40 ms, which put()
    // then gives as the span of those that arrive.
    if (msSincePacket_) spanMs_ = std::exchange(msSincePacket_, 0);
    int32_t available = 0;
    jitter_buffer_ctl(jitter_, JITTER_BUFFER_GET_AVAILABLE_COUNT, &available);
    if (startingUp && available < 1) return 0;

    JitterBufferPacket entry = {};
    entry.data = reinterpret_cast<char*>(packet_);
    entry.len = sizeof packet_;
    int32_t offset;  // of no use, but the library complains when it cannot tell it
    const int result = jitter_buffer_get(jitter_, &entry, kFrameMs, &offset);
    jitter_buffer_tick(jitter_);
    packetTimestamp_ = int32_t(entry.timestamp);
    if (result == JITTER_BUFFER_OK) {
        lastPacketTime_ = Moment::now();
        msSincePacket_ = kFrameMs;
        decoder_.begin({.format = {}, .data = {packet_, entry.len}}, false);
        return decoder_.decode(samples, kSpeexFrameSamples);
    }
    // Shorter losses are filled below. After two seconds the output is paused, and the 0 makes
    // fillOutput() fail, which ends the thread.
    if (result == JITTER_BUFFER_MISSING && millisecondsSince(lastPacketTime_) >= kLongestLoss) {
        output_.pause();
        jitter_buffer_reset(jitter_);
        return 0;
    }
    const bool isGap = result == JITTER_BUFFER_MISSING || result == JITTER_BUFFER_INSERTION;
    return isGap ? decoder_.decodeFrame(samples, kSpeexFrameSamples) : 0;
}

// When it has ended, the next packet starts it again.
void SpeexPlayout::run() {
    int32_t change = 0;
    while (change >= 0) {
        output_.bufferDone.wait(-1);
        if (closing_) return;
        const std::lock_guard guard(lock_);
        change = target_.adapt(Moment::now());
        if (change < 0) {
            jitter_buffer_reset(jitter_);
        } else if (!fillOutput(false)) {
            return;
        }
    }
    // The lock is free here, so put() can store packets meanwhile. A target lowered from 120 to 90
    // ms means a sleep of 30 ms.
    sleepMilliseconds(-change);  // the output plays off what is too much now
}
