/*
 * Takes the messages of a live sound from arrival to the output. Each is dropped, converted or
 * decoded, then shortened if too much waits, and queued; Speex goes to a player of its own
 * instead. The jitter estimate decides when playing starts and how much may pile up. An empty
 * message ends a stretch of sound, and the format byte of each packet decides whether output and
 * decoder are made anew.
 */
#include "media/capture/live_audio_stream.h"

#include <algorithm>

#include "foundation/clock.h"
#include "media/capture/microphone_device.h"
#include "media/sound/mp3/frame_header.h"

namespace {

// The payload must not be empty, as its first byte is the format. The packet only points into the
// message, which has to outlive it.
SoundBufferInfo packetOf(const MediaMessage& message) {
    const std::span data = std::span(message.payload).subspan(1);
    SoundBufferInfo packet = SoundBufferInfo::packet({message.payload[0]}, int32_t(data.size()));
    packet.data = data;
    if (packet.format.codec() == SoundFormat::kMp3) {
        packet.sampleCount = int32_t(countMp3Samples(data, packet.format.rate()));
    }
    return packet;
}

int32_t durationMs(const SoundBufferInfo& packet) {
    // Widened first, since the samples times 1000 can exceed 32 bits.
    return int32_t(int64_t(packet.sampleCount) * 1000 / packet.format.rate());
}

// One raw frame that servers put between the packets of Speex.
bool isFiller(const MediaMessage& message) {
    return message.payload.size() == 5 && (message.payload[0] == 0x0F || message.payload[0] == 0x0B);
}

}  // namespace

LiveAudioStream::LiveAudioStream(MicrophoneRegistry& registry, bool convertsRates)
    : registry_(registry), convertsRates_(convertsRates) {}

LiveAudioStream::~LiveAudioStream() {
    setIdle(true);
}

void LiveAudioStream::setIdle(bool idle) {
    // Adds 1 on leaving idle, takes 1 off on return, and does nothing on a repeat. The destructor
    // goes idle so that its share is given back.
    registry_.playingStreams += int(idle_) - int(idle);
    idle_ = idle;
}

int32_t LiveAudioStream::currentTime() {
    return output_ ? output_->currentTime(!idle_) : 0;
}

int32_t LiveAudioStream::onAudioMessage(MediaMessage message, const SoundTransformRecord& transform) {
    setIdle(message.payload.empty());
    if (idle_) {
        playOut();
        return 0;
    }
    // Whole messages are dropped until the debt is paid, so the last may take it below zero.
    if (skipMs_ > 0) {
        skipMs_ -= durationMs(packetOf(message));
        return 0;
    }
    // Comes before the format check: the first byte would be read as a format, and a different one
    // rebuilds the output.
    if (speex_ && isFiller(message)) return 0;
    if (convertsRates_) convert_.convert(message);

    const SoundBufferInfo packet = packetOf(message);
    if (!output_ || packet.format != format_) changeFormat(packet.format);
    // This message is still played; the debt falls on those after it. With a limit of 3000 and an
    // estimate of 200, the next 2800 ms are dropped.
    if (output_->bufferedMs() >= LiveJitterEstimator::kMaxDelay) {
        skipMs_ = LiveJitterEstimator::kMaxDelay - jitter_.estimate();
    }
    jitter_.addSample(message.timestamp, durationMs(packet), Moment::now());
    if (speex_) speex_->put(packet.data, message.timestamp, transform);
    if (!decoder_) return 0;

    // Holds the sound back until the estimate is queued. At 100 ms and messages of 20 ms, the
    // fifth one starts it.
    if (output_->isPrebuffering()) output_->pause();
    std::vector<int16_t> samples = decode(packet);
    applySoundTransform(samples, format_.channels(), transform);
    shorten(samples);
    const int32_t queuedMs = output_->queueBuffer(std::move(samples), message.timestamp);
    if (output_->bufferedMs() >= jitter_.estimate()) output_->resume();
    return queuedMs;
}

// Nothing more comes for now: what is queued need not wait for it.
void LiveAudioStream::playOut() {
    skipMs_ = 0;
    jitter_.reset();
    compressor_.reset();
    if (output_ && output_->bufferedMs() > 0) output_->resume();
}

void LiveAudioStream::changeFormat(SoundFormat format) {
    // Must go before output_ is replaced, since it refers to it. What the old output still had
    // queued is lost, and its clock starts again at 0.
    speex_.reset();
    compressor_.reset();
    decoder_.reset();
    jitter_.restartSlot();
    format_ = format;
    output_ = std::make_unique<LiveAudioOutput>(format.rate(), format.channels());
    if (format.codec() == SoundFormat::kSpeex) {
        speex_ = std::make_unique<SpeexPlayout>(*output_);
    } else {
        decoder_ = createAudioDecoder(format);
    }
}

std::vector<int16_t> LiveAudioStream::decode(const SoundBufferInfo& packet) {
    decoder_->begin(packet, false);
    // MP3 frames that straddle messages, or are converted, give more than were counted.
    const int32_t uncounted = format_.codec() == SoundFormat::kMp3 ? 8192 : decoder_->framesWaiting();
    const int32_t frames = packet.sampleCount + uncounted;
    std::vector<int16_t> samples(size_t(frames) * format_.channels());
    samples.resize(size_t(decoder_->decode(samples.data(), frames)) * format_.channels());
    if (format_.sampleBytes() == 1) {
        const auto* narrow = reinterpret_cast<const uint8_t*>(samples.data());
        // Bytes are widened in the same memory, so it runs from the end: forwards, each write
        // would destroy bytes not yet read. 128 becomes 0 and 255 becomes 32512.
        for (size_t i = samples.size(); i--;) samples[i] = int16_t((narrow[i] - 128) * 256);
    }
    return samples;
}

void LiveAudioStream::shorten(std::vector<int16_t>& samples) {
    const int32_t buffered = output_->bufferedMs(), wanted = jitter_.estimate(), excess = buffered - wanted;
    int step = 0;
    // Nothing is done up to a fifth over the estimate. With 500 wanted and 900 buffered the excess
    // is 400, which gives 64.
    if (buffered * 5 > wanted * 6) step = excess > 1200 ? 16 : excess > 600 ? 32 : excess > 300 ? 64 : 128;
    if (step && !compressor_) compressor_ = PlayoutCompressor::create(format_.channels(), format_.rate());
    // Once made, it gets every buffer, even with step 0, until playOut or changeFormat drops it.
    if (compressor_) compressor_->process(samples, step);
}
