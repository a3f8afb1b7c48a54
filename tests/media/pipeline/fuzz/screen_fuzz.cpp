/*
 * Decodes up to eight frames with one codec, so that later frames meet the state left by earlier
 * ones, and reads rows after each.
 */
#include "foundation/big_endian.h"
#include "media/video/screen/screen_video_codec.h"

// Frames, each behind a length of two bytes.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    ScreenVideoCodec codec;
    BigEndianReader in({data, size});
    for (int frames = 0; in.remaining() && frames < 8; ++frames) {
        codec.decode(in.readUpTo(in.readU16()));
        std::vector<uint32_t> row(size_t(codec.width()));
        // At most eight rows: a height of 100 gives steps of 13, from 0 to 91.
        for (int y = 0; y < codec.height(); y += 1 + codec.height() / 8)
            codec.fetchRow(0, y, codec.width(), row.data());
    }
    return 0;
}
