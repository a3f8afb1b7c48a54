#pragma once

#include <optional>

#include "media/bit_reader.h"
#include "media/video/h263/bit_writer.h"
#include "media/video/h263/h263.h"

// What this variant has in place of the standard's picture layer. The macroblocks follow it directly, in
// raster order and without groups.

namespace h263 {

struct PictureHeader : H263PictureInfo {
    int version = 1;  // chooses the form of escapes
    uint8_t temporalReference = 0;
    bool deblocking = false;
    int quantiser = 0;
};

std::optional<PictureHeader> readPictureHeader(CodecBitReader& bits);
void writePictureHeader(BitWriter& bits, const PictureHeader& header);

}  // namespace h263
