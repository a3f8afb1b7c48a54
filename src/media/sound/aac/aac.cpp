/*
 * Turns raw data blocks into interleaved floats in two steps. beginFrame() parses the block into
 * block_ and notes its rate tables in begunRate_, or null if it failed; decodeFrame() takes them
 * away again, so that a block is decoded once, then runs the core decoder, the SBR stage where
 * there is data for it, and the output. What the filters remember between frames lives in core_
 * and sbr_.
 */
#include "media/sound/aac/aac.h"

#include <algorithm>
#include <utility>

#include "media/sound/aac/core_decoder.h"
#include "media/sound/aac/output.h"
#include "media/sound/aac/sbr/sbr_stage.h"

namespace {

const aac::RateTables& tablesFor(int32_t frequency) {
    // Each entry is the lowest frequency that its index serves, so the count of entries above a
    // frequency is its index: 44100 lies below the first four and gets index 4. The closing 0
    // keeps any frequency that is not negative inside the table.
    static constexpr int32_t kLowest[aac::kRates] = {92017, 75132, 55426, 46009, 37566, 27713,
                                                     23004, 18783, 13856, 11502, 9391,  0};
    return aac::kRateTables[std::ranges::count_if(kLowest,
                                                  [&](int32_t lowest) { return frequency < lowest; })];
}

// The filters fade into ever smaller numbers in silence, on which a processor is a hundred times slower.
class WithoutDenormals {
  public:
    WithoutDenormals() { _mm_setcsr(saved_ | _MM_FLUSH_ZERO_ON); }
    ~WithoutDenormals() { _mm_setcsr(saved_); }

  private:
    const unsigned saved_ = _mm_getcsr();
};

bool isFinite(const float* samples, int count) {
    Int4 broken = {};
    // A finite number times 0 is 0, but infinity and NaN give NaN, which is unequal to 0. `count`
    // must be a multiple of 4.
    for (int i = 0; i < count; i += 4) broken |= load4(samples + i) * 0 != 0;
    return !_mm_movemask_ps(Float4(broken));
}

}  // namespace

AacDecoder::AacDecoder()
    : block_(std::make_unique<aac::BlockReader>()), core_(std::make_unique<aac::CoreDecoder>()) {}

AacDecoder::~AacDecoder() = default;

AacResult AacDecoder::setOptions(const AacOptions& options) {
    if (options.maxOutputChannels > aac::kMostChannels) return AacResult::kUnsupported;
    options_ = {std::max(options.maxOutputChannels, 0), options.sbrEnabled};
    core_->silence();
    isFirstFrame_ = true;
    return AacResult::kOk;
}

AacResult AacDecoder::applyConfig(const AacFormatRecord& format) {
    const AacResult result = aacDecoderCheckFormat(format);
    if (result == AacResult::kOk) format_ = format;
    return result;
}

AacResult AacDecoder::beginFrame(std::span<const uint8_t> input) {
    const aac::RateTables& tables = tablesFor(format_.samplingFrequency);
    CodecBitReader bits(input);
    const AacResult result = block_->read(bits, {tables, format_.objectType == AacObjectType::kMain});
    begunRate_ = result == AacResult::kOk ? &tables : nullptr;
    return result;
}

AacFrameInfo AacDecoder::decodeFrame(std::span<float> output) {
    const aac::RateTables* const tables = std::exchange(begunRate_, nullptr);
    if (!tables) return {};
    const WithoutDenormals mode;
    AacFrameInfo info = {.samplingRate = tables->rate, .samplesPerChannel = aac::kFrameLength};
    channels_.clear();
    core_->decode(block_->elements(), {*tables, format_.objectType == AacObjectType::kMain}, channels_);

    if (options_.sbrEnabled && block_->hasSbr()) {
        info.samplingRate *= 2;
        info.samplesPerChannel *= 2;
        // The rate is already doubled here: for a core of 22050 Hz the stage is asked about 44100.
        // A change of rate or channel count starts a new one.
        if (!sbr_ || !sbr_->serves(info.samplingRate, channels_.size())) {
            sbr_ = std::make_unique<aac::SbrStage>(info.samplingRate, channels_.size());
        }
        sbr_->apply(block_->elements(), channels_);
    }

    info.channels = std::min({int(channels_.size()), options_.maxOutputChannels, aac::kMostOutputChannels});
    // The first frame has still run through the filters, so that the next one finds something to
    // overlap with; only the writing is left out.
    if (!std::exchange(isFirstFrame_, false)) {
        info.written = aac::writeOutput(channels_, info.samplesPerChannel, info.channels, output);
    }
    // A damaged frame can overflow, and what feeds back would then never come right again.
    if (!std::ranges::all_of(
            channels_, [&](const float* samples) { return isFinite(samples, info.samplesPerChannel); })) {
        std::ranges::fill(output.first(info.written), 0.0f);
        // From here on pointers in channels_ may dangle; nothing reads them before the next
        // decodeFrame() clears them.
        core_ = std::make_unique<aac::CoreDecoder>();
        sbr_.reset();
    }
    return info;
}
