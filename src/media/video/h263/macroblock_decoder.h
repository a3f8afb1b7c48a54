#pragma once

#include <cstdint>

#include "media/bit_reader.h"
#include "media/video/h263/codes.h"
#include "media/video/h263/motion.h"
#include "media/video/h263/picture_header.h"

namespace h263 {

// Reads the macroblocks of one picture and builds them. There is nothing to synchronise on inside a picture,
// so the first fault spoils all that follows.
class MacroblockDecoder {
  public:
    // `bits` stands behind the header.
    MacroblockDecoder(const CodecBitReader& bits, const PictureHeader& header, FrameBuffer& picture,
                      const FrameBuffer& reference, MotionField& motion);

    // In raster order. `quantiser` is left alone if the macroblock is not coded.
    H263Result decode(int column, int row, uint8_t& quantiser);

  private:
    struct Codes;
    static const Codes& codes();

    int readSymbol(const PrefixCode& code);
    void fail(H263Result result);
    std::optional<int> readMcbpc();
    void decodeCoded(int column, int row, int mcbpc);
    void readMotion(int column, int row, int vectors);
    Event readEscape();
    int readCoefficients(int first);
    void decodeIntraBlock(BlockPlace place, bool coded);
    void addResidual(BlockPlace place);

    CodecBitReader bits_;
    const PictureHeader& header_;
    FrameBuffer& picture_;
    const FrameBuffer& reference_;
    MotionField& motion_;
    const Codes& codes_ = codes();
    const Kernels& kernels_ = kernels();
    int quantiser_;
    H263Result result_ = H263Result::kOk;
    alignas(16) int16_t coefficients_[64] = {};  // 0 between blocks
};

}  // namespace h263
