#pragma once

#include "media/h264/core/records.h"
#include "media/h264/kernels/tables.h"

// The deblocking filter of one picture.

class H264Deblocker {
  public:
    struct Picture {
        const H264SeqParamSet* sps;
        const H264PictureRecord* picture;
        const H264MacroblockRecord* macroblocks;
        const std::unique_ptr<H264SliceRecord>* slices;  // by H264MacroblockRecord::slice
        bool mbaff;
    };

    explicit H264Deblocker(const Picture& picture) : picture_(picture) {}

    // Filters the macroblocks of one row (MBAFF: of a row of pairs), in address order: their inner, left and
    // top edges. Rows come in order; the row below is already reconstructed, so the filter works in the
    // picture. Macroblocks that were not decoded are left alone.
    void filterRow(int row);

  private:
    template <bool kIsPlain>
    class MacroblockFilter;

    static constexpr int kLowestQp = -24, kHighestQp = 51;

    template <bool kIsPlain>
    void filterRow(int row);
    void enterSlice(uint16_t number);

    const Picture picture_;
    const H264EdgeKernels& kernels_ = h264Kernels().edge;
    uint16_t slice_ = kH264NotDecoded;  // of the macroblock filtered last
    const H264SliceHeader* header_ = nullptr;
    H264EdgeThresholds thresholds_[2][kHighestQp - kLowestQp + 1];  // of that slice: luma, chroma; by qP
};
