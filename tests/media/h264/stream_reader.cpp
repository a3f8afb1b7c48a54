#include "tests/media/h264/stream_reader.h"

#include <algorithm>
#include <fstream>
#include <iterator>
#include <random>

#include "tests/media/h264/md5.h"

std::vector<uint8_t> readFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

namespace {

class StreamReader {
  public:
    explicit StreamReader(const StreamOptions& options)
        : pieces(options.pieceSeed), inPieces(options.pieceSeed), restoreEvery(options.restoreEvery) {
        decoder->open();
        decoder->setThreadCount(unsigned(options.threadCount));
        decoder->setThreading(options.threading);
        decoder->configure();
    }

    StreamResult run(const std::vector<uint8_t>& stream) {
        for (size_t position = 0; position < stream.size();) {
            size_t size = stream.size() - position;
            if (inPieces) size = std::min<size_t>(size, 1 + pieces() % 50);
            position += decoder->decode({stream.data() + position, size});
            collect();
            if (restoreEvery && ++calls % restoreEvery == 0) moveToNewDecoder();
        }
        while (decoder->drain()) collect();
        result.md5 = sum.hex();
        return result;
    }

  private:
    void moveToNewDecoder() {
        const std::vector<uint8_t> state = decoder->saveState();
        decoder = std::make_unique<H264Decoder>();
        result.lostStates += !decoder->restoreState(state);
    }

    void collect() {
        const uint32_t status = decoder->takeStatus();
        if (!(status & H264Decoder::kPictureReady)) return;
        H264PlaneSet planes{};
        decoder->planesAsCoded(&planes);
        if (!planes.planes[0]) return;
        const auto [left, top, width, height, tallChroma] = planes.visible;
        result.frames++;
        result.damaged += (status & H264Decoder::kDamaged) != 0;
        Md5 frame;
        for (int plane = 0; plane < 3; plane++) {
            uint32_t shiftX = plane > 0, shiftY = plane && !tallChroma;
            for (uint32_t y = 0; y < height >> shiftY; y++) {
                const uint8_t* row = planes.planes[plane] +
                                     ptrdiff_t((top >> shiftY) + y) * planes.strides[plane] +
                                     (left >> shiftX);
                sum.add(row, width >> shiftX);
                frame.add(row, width >> shiftX);
            }
        }
        result.frameSums.push_back(frame.hex());
    }

    std::unique_ptr<H264Decoder> decoder = std::make_unique<H264Decoder>();
    std::minstd_rand pieces;
    bool inPieces;
    unsigned restoreEvery, calls = 0;
    Md5 sum;
    StreamResult result;
};

}  // namespace

StreamResult decodeStream(const std::vector<uint8_t>& stream, const StreamOptions& options) {
    return StreamReader(options).run(stream);
}
