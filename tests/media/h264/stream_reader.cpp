/*
 * Feeds a stream to a decoder, whole or in random pieces, looks for a picture after each call and
 * drains the rest at the end. collect() adds the visible rows of a picture to two sums, one for
 * the whole stream and one for the frame. On request a new decoder takes over from the saved state
 * every few calls, while sums and counts live on in the reader.
 */
#include "tests/media/h264/stream_reader.h"

#include <algorithm>
#include <fstream>
#include <iterator>
#include <random>

#include "tests/media/h264/md5.h"

// A file that cannot be opened gives an empty vector, which callers take as missing.
std::vector<uint8_t> readFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

namespace {

class StreamReader {
  public:
    explicit StreamReader(const StreamOptions& options)
        : pieces_(options.pieceSeed), inPieces_(options.pieceSeed), restoreEvery_(options.restoreEvery) {
        decoder_->open();
        decoder_->setThreadCount(unsigned(options.threadCount));
        decoder_->setThreading(options.threading);
        decoder_->configure();
    }

    StreamResult run(const std::vector<uint8_t>& stream) {
        for (size_t position = 0; position < stream.size();) {
            size_t size = stream.size() - position;
            if (inPieces_) size = std::min<size_t>(size, 1 + pieces_() % 50);
            // Advances by what decode() took, which may be less than it was offered; the rest is
            // offered again.
            position += decoder_->decode({stream.data() + position, size});
            collect();
            if (restoreEvery_ && ++calls_ % restoreEvery_ == 0) moveToNewDecoder();
        }
        while (decoder_->drain()) collect();
        result_.md5 = sum_.hex();
        return result_;
    }

  private:
    void moveToNewDecoder() {
        // Saved before the assignment below destroys the old decoder. The new one is set up by
        // restoreState() alone, and a refusal is counted.
        const std::vector<uint8_t> state = decoder_->saveState();
        decoder_ = std::make_unique<H264Decoder>();
        result_.lostStates += !decoder_->restoreState(state);
    }

    void collect() {
        const uint32_t status = decoder_->takeStatus();
        if (!(status & H264Decoder::kPictureReady)) return;
        H264PlaneSet planes{};
        decoder_->planesAsCoded(&planes);
        if (!planes.planes[0]) return;
        const auto [left, top, width, height, tallChroma] = planes.visible;
        result_.frames++;
        result_.damaged += (status & H264Decoder::kDamaged) != 0;
        Md5 frame;
        for (int plane = 0; plane < 3; plane++) {
            // Chroma is half as wide as luma, and half as high unless tallChroma is set.
            uint32_t shiftX = plane > 0, shiftY = plane && !tallChroma;
            for (uint32_t y = 0; y < height >> shiftY; y++) {
                const uint8_t* row = planes.planes[plane] +
                                     ptrdiff_t((top >> shiftY) + y) * planes.strides[plane] +
                                     (left >> shiftX);
                // Sums just the visible width, so bytes between it and the stride never count.
                sum_.add(row, width >> shiftX);
                frame.add(row, width >> shiftX);
            }
        }
        result_.frameSums.push_back(frame.hex());
    }

    std::unique_ptr<H264Decoder> decoder_ = std::make_unique<H264Decoder>();
    std::minstd_rand pieces_;
    bool inPieces_;
    unsigned restoreEvery_, calls_ = 0;
    Md5 sum_;
    StreamResult result_;
};

}  // namespace

StreamResult decodeStream(const std::vector<uint8_t>& stream, const StreamOptions& options) {
    return StreamReader(options).run(stream);
}
