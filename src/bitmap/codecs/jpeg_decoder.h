#pragma once

#include <csetjmp>
#include <cstdint>
#include <cstdio>

#include <jpeglib.h>

#include "bitmap/codecs/codecs.h"

// A JPEG picture, decoded by the library. Its errors come back as a jump into guarded(), so the steps that
// run there own nothing.
class JpegDecoder {
  public:
    explicit JpegDecoder(ImageBytes file, ImageBytes tables = {});
    ~JpegDecoder();
    JpegDecoder(const JpegDecoder&) = delete;
    JpegDecoder& operator=(const JpegDecoder&) = delete;

    bool readHeader();
    ImageSize size() const { return {int32_t(jpeg_.image_width), int32_t(jpeg_.image_height)}; }
    bool decode(BitmapSurface* out, uint32_t deblocking);  // 8.8

  private:
    template <class Step>
    bool guarded(Step step);
    void readFrom(ImageBytes stream);
    uint32_t strength(uint32_t asked) const;
    int64_t quantizerSum(int table) const;
    void readPixels(BitmapSurface* out);
    bool decodeDeblocked(BitmapSurface* out, uint32_t strength);

    ImageBytes file_, tables_;
    jpeg_decompress_struct jpeg_ = {};
    jpeg_error_mgr errors_ = {};
    jpeg_source_mgr source_ = {};
    jpeg_progress_mgr progress_ = {};
    std::jmp_buf onError_;
};
