#include "media/sound/nellymoser.h"

#include <dlfcn.h>

#include <algorithm>
#include <cmath>
#include <cstring>

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace {

class Library {
  public:
    static const Library* get() {
        static const Library library;
        return library.complete_ ? &library : nullptr;
    }

  private:
    Library() {
        if (complete_) av_log_set_level(AV_LOG_QUIET);
    }

    void* find(const char* name) {
        void* function = handle_ ? dlsym(handle_, name) : nullptr;
        complete_ &= function != nullptr;
        return function;
    }

    void* handle_ = dlopen("libavcodec.so." AV_STRINGIFY(LIBAVCODEC_VERSION_MAJOR), RTLD_LAZY | RTLD_LOCAL);
    bool complete_ = true;

  public:
#define FUNCTION(name) decltype(&::name) name = reinterpret_cast<decltype(&::name)>(find(#name))
    FUNCTION(av_log_set_level);
    FUNCTION(av_channel_layout_default);
    FUNCTION(av_frame_alloc);
    FUNCTION(av_frame_free);
    FUNCTION(av_packet_alloc);
    FUNCTION(av_packet_free);
    FUNCTION(avcodec_find_decoder);
    FUNCTION(avcodec_find_encoder);
    FUNCTION(avcodec_alloc_context3);
    FUNCTION(avcodec_free_context);
    FUNCTION(avcodec_open2);
    FUNCTION(avcodec_send_packet);
    FUNCTION(avcodec_receive_frame);
    FUNCTION(avcodec_send_frame);
    FUNCTION(avcodec_receive_packet);
#undef FUNCTION
};

// A decoder or an encoder of the library, with the packet and the frame that go in and out.
struct Coder {
    Coder(const Library& av, const AVCodec* codec)
        : av(av),
          context(codec ? av.avcodec_alloc_context3(codec) : nullptr),
          packet(av.av_packet_alloc()),
          frame(av.av_frame_alloc()) {
        if (!context || !packet || !frame) return;
        context->sample_rate = 8000;  // it changes no byte, and the encoder refuses 5512
        context->sample_fmt = AV_SAMPLE_FMT_FLT;
        av.av_channel_layout_default(&context->ch_layout, 1);
        isOpen = av.avcodec_open2(context, codec, nullptr) == 0;
    }
    ~Coder() {
        av.av_frame_free(&frame);
        av.av_packet_free(&packet);
        av.avcodec_free_context(&context);
    }
    Coder(const Coder&) = delete;
    Coder& operator=(const Coder&) = delete;

    const Library& av;
    AVCodecContext* context;
    AVPacket* packet;
    AVFrame* frame;
    bool isOpen = false;
};

class NellymoserAudioDecoder final : public AudioDecoder, public Coder {
  public:
    explicit NellymoserAudioDecoder(const Library& av)
        : Coder(av, av.avcodec_find_decoder(AV_CODEC_ID_NELLYMOSER)) {}

    void begin(const SoundBufferInfo& source, bool) override { rest_ = source.data; }

    int32_t decode(void* output, int32_t frames) override {
        int32_t done = 0;
        while (done < frames) {
            if (position_ == kNellymoserBlockSamples) {
                if (rest_.size() < kNellymoserBlockBytes) break;
                if (output || frames - done <= kNellymoserBlockSamples) decodeBlock();
                rest_ = rest_.subspan(kNellymoserBlockBytes);
                position_ = 0;
            }
            const int32_t count = std::min(frames - done, kNellymoserBlockSamples - position_);
            if (output) std::copy_n(samples_ + position_, count, static_cast<int16_t*>(output) + done);
            position_ += count;
            done += count;
        }
        return done;
    }

  private:
    void decodeBlock() {
        uint8_t block[kNellymoserBlockBytes + AV_INPUT_BUFFER_PADDING_SIZE] = {};
        std::memcpy(block, rest_.data(), kNellymoserBlockBytes);
        packet->data = block;
        packet->size = kNellymoserBlockBytes;
        const bool decoded = av.avcodec_send_packet(context, packet) == 0 &&
                             av.avcodec_receive_frame(context, frame) == 0 &&
                             frame->nb_samples == kNellymoserBlockSamples;
        for (int i = 0; i < kNellymoserBlockSamples; ++i) {
            const float sample = decoded ? reinterpret_cast<const float*>(frame->data[0])[i] * 32768 : 0;
            samples_[i] = int16_t(std::lrintf(std::clamp(sample, -32768.f, 32767.f)));
        }
    }

    std::span<const uint8_t> rest_;
    int16_t samples_[kNellymoserBlockSamples] = {};
    int32_t position_ = kNellymoserBlockSamples;
};

class Encoder final : public NellymoserEncoder, public Coder {
  public:
    explicit Encoder(const Library& av) : Coder(av, av.avcodec_find_encoder(AV_CODEC_ID_NELLYMOSER)) {}

    bool encodeBlock(const int16_t* samples, uint8_t* block) override {
        float values[kNellymoserBlockSamples];
        for (int i = 0; i < kNellymoserBlockSamples; ++i) values[i] = samples[i] / 32768.f;
        frame->format = AV_SAMPLE_FMT_FLT;
        frame->nb_samples = kNellymoserBlockSamples;
        av.av_channel_layout_default(&frame->ch_layout, 1);
        frame->data[0] = reinterpret_cast<uint8_t*>(values);
        frame->linesize[0] = sizeof values;
        const bool encoded = av.avcodec_send_frame(context, frame) == 0 &&
                             av.avcodec_receive_packet(context, packet) == 0 &&
                             packet->size == kNellymoserBlockBytes;
        if (encoded) std::memcpy(block, packet->data, kNellymoserBlockBytes);
        return encoded;
    }
};

template <class Kind>
std::unique_ptr<Kind> open() {
    const Library* library = Library::get();
    auto coder = library ? std::make_unique<Kind>(*library) : nullptr;
    return coder && coder->isOpen ? std::move(coder) : nullptr;
}

}  // namespace

std::unique_ptr<AudioDecoder> createNellymoserDecoder() {
    return open<NellymoserAudioDecoder>();
}

std::unique_ptr<NellymoserEncoder> NellymoserEncoder::create() {
    return open<Encoder>();
}
