/*
 * Decodes and encodes Nellymoser blocks with functions looked up in libavcodec at run time.
 * Library holds their addresses, Coder owns the library's objects for one direction, and the
 * open() template hands out a coder only if both are usable. The decoder works block by block but
 * gives samples in whatever amounts are asked for. The encoder takes its settings from a decoder
 * made just for that.
 */
#include "media/sound/nellymoser.h"

#include <dlfcn.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>
#include <utility>

#include "foundation/late_library.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/opt.h>
}

namespace {

// Any version of the library will do. But the fields of its records lie elsewhere in each, except for the
// first few of packets and frames. So functions set the others, and an encoder takes them over from a
// decoder.
class Library {
  public:
    // The first call loads the library; later ones get the same answer, even if it was a failure.
    static const Library* get() {
        static const Library library;
        return library.complete_ ? &library : nullptr;
    }

  private:
    Library() {
        if (complete_) {
            av_log_set_level(AV_LOG_QUIET);
        } else {
            reportMissingExtra("libavcodec (no Nellymoser sound)");
        }
    }

    static void* open() {
        constexpr int kOldest = 58, kNewest = 80;
        void* library = nullptr;
        // Goes from the oldest version up and keeps the first that loads. Nothing here closes it,
        // so the functions stay valid.
        for (int version = kOldest; version <= kNewest && !library; ++version)
            library = dlopen(("libavcodec.so." + std::to_string(version)).c_str(), RTLD_LAZY | RTLD_LOCAL);
        return library;
    }

    // dlsym also searches the libraries that this one depends on, so the functions of libavutil
    // are found too.
    void* find(const char* name) {
        void* function = handle_ ? dlsym(handle_, name) : nullptr;
        complete_ &= function != nullptr;
        return function;
    }

    // These two must stay ahead of the functions: members are initialized in the order of
    // declaration, and find() uses both.
    void* handle_ = open();
    bool complete_ = true;

  public:
// Each member has the name and the type of the function it points to, so calls look as usual but
// for the `av.` before them.
#define FUNCTION(name) decltype(&::name) name = reinterpret_cast<decltype(&::name)>(find(#name))
    FUNCTION(av_log_set_level);
    FUNCTION(av_opt_set_int);
    FUNCTION(av_frame_alloc);
    FUNCTION(av_frame_free);
    FUNCTION(av_frame_make_writable);
    FUNCTION(av_packet_alloc);
    FUNCTION(av_packet_free);
    FUNCTION(avcodec_find_decoder_by_name);
    FUNCTION(avcodec_find_encoder_by_name);
    FUNCTION(avcodec_alloc_context3);
    FUNCTION(avcodec_free_context);
    FUNCTION(avcodec_parameters_alloc);
    FUNCTION(avcodec_parameters_free);
    FUNCTION(avcodec_parameters_from_context);
    FUNCTION(avcodec_parameters_to_context);
    FUNCTION(avcodec_open2);
    FUNCTION(avcodec_send_packet);
    FUNCTION(avcodec_receive_frame);
    FUNCTION(avcodec_send_frame);
    FUNCTION(avcodec_receive_packet);
#undef FUNCTION
};

constexpr char kCodec[] = "nellymoser";

// A decoder or an encoder of the library, with the packet and the frame that go in and out.
struct Coder {
    Coder(const Library& av, const AVCodec* codec)
        : av(av),
          codec(codec),
          context(codec ? av.avcodec_alloc_context3(codec) : nullptr),
          packet(av.av_packet_alloc()),
          frame(av.av_frame_alloc()) {}
    // This also runs for a coder that never opened; the library's functions accept the null
    // pointers.
    ~Coder() {
        av.av_frame_free(&frame);
        av.av_packet_free(&packet);
        av.avcodec_free_context(&context);
    }
    Coder(const Coder&) = delete;
    Coder& operator=(const Coder&) = delete;

    // Apart from the constructor, because options and parameters must be set before the context is
    // opened.
    void open() { isOpen = context && packet && frame && av.avcodec_open2(context, codec, nullptr) == 0; }

    const Library& av;
    const AVCodec* codec;
    AVCodecContext* context;
    AVPacket* packet;
    AVFrame* frame;
    bool isOpen = false;
};

struct BlockDecoder : Coder {
    explicit BlockDecoder(const Library& av) : Coder(av, av.avcodec_find_decoder_by_name(kCodec)) {
        if (context)
            av.av_opt_set_int(context, "ar", 8000, 0);  // it changes no byte, and the encoder refuses 5512
        open();
    }

    // Whether `frame` holds the block's samples.
    bool decodeBlock(const uint8_t* bytes) {
        // The library may read past the end of a packet and wants zeros there. The packet does not
        // own this array, so its pointer is good only during this call.
        uint8_t block[kNellymoserBlockBytes + AV_INPUT_BUFFER_PADDING_SIZE] = {};
        std::memcpy(block, bytes, kNellymoserBlockBytes);
        packet->data = block;
        packet->size = kNellymoserBlockBytes;
        return av.avcodec_send_packet(context, packet) == 0 &&
               av.avcodec_receive_frame(context, frame) == 0 && frame->nb_samples == kNellymoserBlockSamples;
    }
};

class NellymoserAudioDecoder final : public AudioDecoder, public BlockDecoder {
  public:
    using BlockDecoder::BlockDecoder;

    void begin(const SoundBufferInfo& source, bool) override { rest_ = source.data; }

    int32_t decode(void* output, int32_t frames) override {
        int32_t done = 0;
        while (done < frames) {
            if (position_ == kNellymoserBlockSamples) {
                // Less than a whole block gives no samples, so the result may be smaller than what
                // was asked for.
                if (rest_.size() < kNellymoserBlockBytes) break;
                // Without an output, a block that is skipped whole is not decoded. Of 600 frames
                // to skip, the first two blocks are just passed over; the third is decoded, since
                // the next call needs the 168 samples that follow its first 88.
                if (output || frames - done <= kNellymoserBlockSamples) readBlock();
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
    void readBlock() {
        // A block that fails becomes silence of the same length, so that what follows keeps its
        // time.
        const bool decoded = decodeBlock(rest_.data());
        for (int i = 0; i < kNellymoserBlockSamples; ++i) {
            const float sample = decoded ? reinterpret_cast<const float*>(frame->data[0])[i] * 32768 : 0;
            samples_[i] = int16_t(std::lrintf(std::clamp(sample, -32768.f, 32767.f)));
        }
    }

    std::span<const uint8_t> rest_;
    int16_t samples_[kNellymoserBlockSamples] = {};
    // The block counts as used up, so the first call reads one.
    int32_t position_ = kNellymoserBlockSamples;
};

class Encoder final : public NellymoserEncoder, public Coder {
  public:
    explicit Encoder(const Library& av) : Coder(av, av.avcodec_find_encoder_by_name(kCodec)) {
        constexpr uint8_t kSilence[kNellymoserBlockBytes] = {};
        BlockDecoder model(av);
        AVCodecParameters* parameters = av.avcodec_parameters_alloc();
        // The silent block is decoded only to give the model's frame its buffer and fields. If any
        // step fails, isOpen stays false.
        if (context && model.isOpen && model.decodeBlock(kSilence) && parameters &&
            av.avcodec_parameters_from_context(parameters, model.context) >= 0 &&
            av.avcodec_parameters_to_context(context, parameters) >= 0) {
            std::swap(frame, model.frame);  // one for as many samples of the same kind
            open();
        }
        av.avcodec_parameters_free(&parameters);
    }

    bool encodeBlock(const int16_t* samples, uint8_t* block) override {
        // The encoder may still refer to the last samples. As this call can give the frame another
        // buffer, the address is taken after it.
        if (av.av_frame_make_writable(frame) != 0) return false;
        const auto values = reinterpret_cast<float*>(frame->data[0]);
        for (int i = 0; i < kNellymoserBlockSamples; ++i) values[i] = samples[i] / 32768.f;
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
