#include "tests/media/h264/stream_reader.h"

#include <algorithm>
#include <fstream>
#include <iterator>
#include <random>

#include "media/h264/h264.h"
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
        decoder = createH264Decoder();
        control(H264Open);
        control(H264SetThreadCount, options.threadCount);
        control(H264SetThreadingMode, options.threadingMode);
        control(H264Configure);
    }
    ~StreamReader() { releaseH264Decoder(decoder); }

    StreamResult run(const std::vector<uint8_t>& stream) {
        for (size_t position = 0; position < stream.size();) {
            size_t size = stream.size() - position;
            if (inPieces) size = std::min<size_t>(size, 1 + pieces() % 50);
            position += size_t(decoder->decode(decoder, stream.data() + position, int32_t(size)));
            collect();
            if (restoreEvery && ++calls % restoreEvery == 0) moveToNewDecoder();
        }
        while (decoder->decode(decoder, nullptr, 0)) collect();
        result.md5 = sum.hex();
        return result;
    }

  private:
    int32_t control(uint32_t code, int32_t argument = 0, void* pointer = nullptr, uint32_t size = 0) {
        return decoder->control(decoder, argument, code, pointer, size);
    }

    void moveToNewDecoder() {
        H264StateBuffer state{};
        control(H264SaveState, 0, &state, sizeof state);
        std::vector<uint8_t> bytes(state.size);
        state.bytes = bytes.data();
        control(H264SaveState, 0, &state, sizeof state);
        releaseH264Decoder(decoder);
        decoder = createH264Decoder();
        result.lostStates += control(H264RestoreState, 0, &state, sizeof state) != 0;
    }

    void collect() {
        uint32_t status = uint32_t(control(H264TakeStatus));
        if (!(status & H264StatusPictureReady)) return;
        H264PlaneSet planes{};
        control(H264AnyPlanes, 0, &planes, sizeof planes);
        if (!planes.planes[0]) return;
        const auto [left, top, width, height, tallChroma] = planes.visible;
        result.frames++;
        result.damaged += (status & H264StatusDamaged) != 0;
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

    H264DecoderInterface* decoder;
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
