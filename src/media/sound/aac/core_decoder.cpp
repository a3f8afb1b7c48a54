/*
 * Takes the elements of a frame through the spectral tools to samples, in a fixed order: each tool
 * works on the lines as the one before left them. Channels are numbered across elements, and
 * channelAt() keeps their filter state from frame to frame under that number.
 */
#include "media/sound/aac/core_decoder.h"

namespace aac {

void CoreDecoder::decode(std::span<const ChannelElement> elements, const StreamFormat& format,
                         std::vector<const float*>& output) {
    size_t first = 0;
    for (const ChannelElement& element : elements) {
        const size_t count = size_t(element.channelCount());
        applyMidSide(element);
        noise_.apply(element);
        for (size_t i = 0; i < count && format.isMain; i++) {
            std::unique_ptr<Predictors>& predictors = channelAt(first + i).predictors;
            if (!predictors) predictors = std::make_unique<Predictors>();
            predictors->apply(*element.streams[i], format.tables);
        }
        // Intensity derives the second channel from the first, whose lines must therefore be
        // predicted by now.
        if (element.kind == ElementKind::kPair) applyIntensity(element);
        for (size_t i = 0; i < count; i++) {
            Channel& channel = channelAt(first + i);
            applyTemporalNoiseShaping(*element.streams[i]);
            channel.filterBank.synthesise(*element.streams[i], channel.samples);
            output.push_back(channel.samples);
        }
        first += count;
    }
}

void CoreDecoder::silence() {
    for (const auto& channel : channels_) channel->filterBank.silence();
}

// Each channel has its own allocation, so the sample pointers already in `output` stay valid when
// the vector grows.
CoreDecoder::Channel& CoreDecoder::channelAt(size_t index) {
    while (channels_.size() <= index) channels_.push_back(std::make_unique<Channel>());
    return *channels_[index];
}

}  // namespace aac
