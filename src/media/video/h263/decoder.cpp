/*
 * Decodes H.263 pictures into a small set of buffers. reference_ is what the next picture is
 * predicted from, and shown_ is what is displayed; filtering can make them differ. Each new
 * picture goes into a buffer that is neither, so a failure leaves both as they were.
 */
#include "media/video/h263/decoder.h"

#include <algorithm>

#include "media/video/h263/deblock.h"
#include "media/video/h263/macroblock_decoder.h"

namespace h263 {

Decoder::Decoder(int width, int height)
    : width_(width),
      height_(height),
      columns_(macroblocksFor(width)),
      rows_(macroblocksFor(height)),
      motion_(columns_, rows_),
      quantisers_(size_t(columns_ * rows_)) {
    for (auto& picture : pictures_) picture = createPicture(columns_, rows_);
    // The first picture already needs something to predict from. hasMemory() must be true before
    // anything is decoded.
    reference_ = shown_ = pictures_[0].get();
}

bool Decoder::hasMemory() const {
    return std::ranges::all_of(pictures_, [](const auto& picture) { return picture != nullptr; });
}

H263Result Decoder::decodePicture(std::span<const uint8_t> data) {
    CodecBitReader bits(data);
    const std::optional<PictureHeader> header = readPictureHeader(bits);
    if (!header) return H263Result::kMalformed;
    if (bits.bitsLeft() < 0) return H263Result::kOutOfData;
    if (header->width != width_ || header->height != height_) return H263Result::kOtherSize;

    FrameBuffer& picture = pictureOtherThan(reference_, shown_);
    if (const H263Result result = decodeMacroblocks(bits, *header, picture); result != H263Result::kOk) {
        return result;
    }
    // Later motion may point outside a reference, hence the borders. A disposable picture is only
    // shown, and the old reference stays.
    if (header->type != H263PictureType::kDisposable) {
        picture.extendBorders();
        reference_ = &picture;
    }
    const bool filters = postFilter_ == H263PostFilter::kAlways ||
                         (postFilter_ == H263PostFilter::kByHeader && header->deblocking);
    // reference_ must be up to date here, as postFiltered() compares the picture with it.
    shown_ = filters ? &postFiltered(picture) : &picture;
    return H263Result::kOk;
}

// One buffer must be free beside the two, so at least three are needed; the search result is used
// unchecked.
FrameBuffer& Decoder::pictureOtherThan(const FrameBuffer* first, const FrameBuffer* second) {
    return **std::ranges::find_if(pictures_,
                                  [&](const auto& one) { return one.get() != first && one.get() != second; });
}

H263Result Decoder::decodeMacroblocks(const CodecBitReader& bits, const PictureHeader& header,
                                      FrameBuffer& picture) {
    MacroblockDecoder macroblocks(bits, header, picture, *reference_, motion_);
    for (int row = 0; row < rows_; row++) {
        for (int column = 0; column < columns_; column++) {
            const H263Result result = macroblocks.decode(column, row, quantisers_[row * columns_ + column]);
            if (result != H263Result::kOk) return result;
        }
    }
    return H263Result::kOk;
}

// A reference picture must stay as it was decoded.
FrameBuffer& Decoder::postFiltered(FrameBuffer& picture) {
    // If A was the reference, B is shown and C has become the reference, the filtered copy goes to
    // A. A disposable picture is filtered in place, since nothing is predicted from it.
    FrameBuffer& filtered = &picture == reference_ ? pictureOtherThan(reference_, shown_) : picture;
    if (&filtered != &picture) filtered.copy(picture);
    deblockPicture(filtered, quantisers_);
    return filtered;
}

}  // namespace h263
