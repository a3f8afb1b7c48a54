/*
 * Codes one source picture at a time into a bitstream. takeSource fills source_; encodeFrame then
 * takes a quantiser from the rate control, writes the header and runs the macroblocks, which
 * predict from reference_ and build the new picture in picture_. Unless the picture is disposable,
 * the two buffers then change places. Motion, refresh ages and rate control carry over between
 * pictures, so these must come in stream order.
 */
#include "media/video/h263/encoder/encoder.h"

#include "media/video/h263/encoder/macroblock_encoder.h"
#include "media/video/h263/encoder/source_conversion.h"

namespace h263 {

// With more intra macroblocks than this share, their next refresh would be a burst too.
constexpr float kManyIntra = 0.3f;

Encoder::Encoder(int width, int height)
    : columns_(macroblocksFor(width)),
      rows_(macroblocksFor(height)),
      source_(FrameBuffer::create(columns_, rows_, 0, 0, 0)),
      picture_(createPicture(columns_, rows_)),
      reference_(createPicture(columns_, rows_)),
      motion_(columns_, rows_),
      refresh_(columns_ * rows_) {
    header_.width = width;
    header_.height = height;
    header_.temporalReference = UINT8_MAX;  // the first picture has 0
}

// With frame skipping, minQuality bounds how coarse the quantiser may get, and what the pictures
// then overspend is won back by dropping some.
void Encoder::setParams(const H263EncoderParams& params) {
    params_ = params;
    if (params.frameSkip) rate_.setCoarsest(RateControl::quantiserOfQuality(params.minQuality));
}

bool Encoder::takeSource(const SourcePicture& picture) {
    return picture.width == header_.width && picture.height == header_.height &&
           convertSource(picture, *source_);
}

H263Result Encoder::encodeFrame(const H263FrameRequest& request, std::span<uint8_t> output,
                                H263CodedFrame& coded) {
    rate_.configure({int64_t(8) * std::max(request.bytesPerFrame, 0), columns_ * rows_, request.quality,
                     params_.keyQpPolicy});
    // A dropped picture returns before the temporal reference and the disposable run move on; its
    // size of 0 tells the caller that nothing was written.
    if (params_.frameSkip && rate_.dropsFrame()) {
        coded.size = 0;
        return H263Result::kOk;
    }

    const bool isKeyFrame = request.isKeyFrame || !hasReference_;
    if (hasReference_) {
        coded.activity =
            measureActivity(*source_, isKeyFrame ? *picture_ : *reference_, isKeyFrame, request.frameRate);
    }
    rate_.startFrame(!isKeyFrame);
    header_.temporalReference++;
    header_.type = nextType(isKeyFrame);
    header_.deblocking = params_.deblocking;
    header_.quantiser = rate_.quantiser();

    BitWriter bits(output);
    writePictureHeader(bits, header_);
    encodeMacroblocks(bits);
    bits.alignToByte();
    // Comes before the overflow check, so that a picture that did not fit still counts against the
    // budget. The early return then leaves reference_ unswapped.
    rate_.endFrame(bits.position());
    if (bits.overflowed()) return H263Result::kOutputFull;

    if (header_.type != H263PictureType::kDisposable) {
        // The borders must be there before the swap, since the next search and prediction may read
        // beyond the edges of the reference.
        picture_->extendBorders();
        std::swap(picture_, reference_);
        hasReference_ = true;
    }
    coded.type = header_.type;
    coded.size = size_t(bits.position() / 8);
    return H263Result::kOk;
}

// With a disposableCount of 2, a key picture is followed by two disposable ones, an inter one, two
// disposable ones and so on.
H263PictureType Encoder::nextType(bool isKeyFrame) {
    if (!isKeyFrame && disposableRun_ < params_.disposableCount) {
        disposableRun_++;
        return H263PictureType::kDisposable;
    }
    disposableRun_ = 0;
    return isKeyFrame ? H263PictureType::kIntra : H263PictureType::kInter;
}

// A macroblock that is due for refresh keeps the default choice, which is intra. Its motion is
// stored all the same, because the vectors of later macroblocks are predicted from this field.
MacroblockType Encoder::chooseInterType(int column, int row) {
    const int index = row * columns_ + column;
    MacroblockChoice choice;
    if (!refresh_.isDue(index))
        choice = chooseMacroblock(*source_, *reference_, column, row, params_.fastMode);
    if (isIntra(choice.type)) refresh_.codedIntra(index);
    motion_.at(column, row) = choice.motion;
    return choice.type;
}

void Encoder::encodeMacroblocks(BitWriter& bits) {
    const bool isInter = header_.type != H263PictureType::kIntra;
    MacroblockEncoder macroblocks(bits, *source_, *picture_, isInter ? reference_.get() : nullptr, motion_);
    int intraCount = 0;
    for (int row = 0; row < rows_; row++) {
        for (int column = 0; column < columns_; column++) {
            const MacroblockType type = isInter ? chooseInterType(column, row) : MacroblockType::kIntra;
            intraCount += isIntra(type);
            rate_.endMacroblock(
                macroblocks.encode(column, row, type, rate_.quantiser(), rate_.wantedChange()));
        }
        rate_.endRow(bits.position());
    }
    // Of 99 macroblocks, 30 intra ones are a share of 0.303 and spread the ages; 29 are not
    // enough.
    if (float(intraCount) / float(columns_ * rows_) > kManyIntra) refresh_.spread();
}

}  // namespace h263
