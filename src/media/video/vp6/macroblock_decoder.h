#pragma once

#include <optional>
#include <span>
#include <vector>

#include "media/video/vp6/prediction.h"
#include "media/video/vp6/tokens.h"

namespace vp6 {

struct FrameRoles {
    FrameBuffer& current;
    const FrameBuffer &previous, &golden;
};

// Reads the macroblocks of one frame and builds them.
class MacroblockDecoder {
  public:
    // `bools` stands behind the models. With `lumaOnly` chroma is read, but not built.
    MacroblockDecoder(std::span<const uint8_t> frame, BoolDecoder& bools, const FrameHeader& header,
                      const Models& models, FrameRoles frames, bool lumaOnly);

    // From the top. False if a vector has led too far out, which ends the frame.
    bool decodeRow(int row);

  private:
    static constexpr int kReferences = int(Reference::kNone);

    void linkContexts(int column);
    void predictDc(Block& block, int16_t& lastDc);
    void buildBlock(int column, int row, int index);
    int flatResidual(const Block& block) const;

    const Kernels& kernels_ = kernels();
    const TokenModel& tokenModel_;
    const FrameRoles frames_;
    const int builtBlocks_, dcFactor_, acFactor_;
    Predictor predictor_;

    std::optional<ModeReader> modes_;  // none in a key frame
    // The tokens come from one of three.
    std::optional<HuffmanTokenReader> huffman_;
    BoolDecoder ownTokenBools_;
    BoolDecoder& tokenBools_;

    MacroblockMotion motion_;
    Blocks blocks_;
    // For each macroblock two of luma, then one of each chroma plane.
    using Contexts = std::array<BlockContext, 4>;
    std::vector<Contexts> above_;
    Contexts left_;
    int16_t lastDc_[FrameBuffer::kPlanes][kReferences] = {{0}, {128}, {128}};
};

}  // namespace vp6
