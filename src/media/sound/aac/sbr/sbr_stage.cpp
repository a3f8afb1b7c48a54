/*
 * Runs each element of a frame through a lasting decoder chosen by its position, so elements must
 * keep their order from frame to frame.
 */
#include "media/sound/aac/sbr/sbr_stage.h"

#include "media/sound/aac/sbr/sbr_decoder.h"

namespace aac {

SbrStage::SbrStage(int32_t rate, size_t coreChannels) : rate_(rate), core_(coreChannels) {}

SbrStage::~SbrStage() = default;

void SbrStage::apply(std::span<const ChannelElement> elements, std::vector<const float*>& channels) {
    // Copied, since the decoders read these while they append to the cleared list.
    core_ = channels;
    channels.clear();
    while (decoders_.size() < elements.size()) decoders_.push_back(std::make_unique<SbrDecoder>(rate_));
    for (size_t i = 0, first = 0; i < elements.size(); first += size_t(elements[i++].channelCount())) {
        decoders_[i]->decode(elements[i], std::span(core_).subspan(first), channels);
    }
}

}  // namespace aac
