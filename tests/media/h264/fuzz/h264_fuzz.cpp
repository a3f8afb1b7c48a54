// Any bytes as a stream: they are fed in pieces, decoded by the calling thread and then by workers, and every
// picture is copied out. The last byte chooses the pieces' size.
#include <algorithm>
#include <cstdint>
#include <vector>

#include "media/h264/h264.h"
#include "media/h264/syntax/nal_assembler.h"
#include "media/h264/syntax/parameter_set_parser.h"

namespace {

// Large pictures would only make the search slow.
bool hasLargePictures(const uint8_t* data, size_t size) {
    // As many as 256 x 256 samples have. A picture may still be a single row 4096 samples wide, so
    // show below has to limit what it copies.
    constexpr uint64_t kMostMacroblocks = 256;
    H264NalAssembler assembler;
    H264SeqParamSets sets;
    std::vector<uint8_t> stream(data, data + size);
    // A unit ends where the next start code begins, so without this one the last unit would never
    // be looked at.
    stream.insert(stream.end(), {0, 0, 1});
    // The step also runs after a continue, so the bytes that feed took are skipped whether or not
    // they completed a unit.
    for (size_t position = 0, consumed = 0; position < stream.size(); position += consumed) {
        if (!assembler.feed(stream.data() + position, stream.size() - position, consumed)) continue;
        std::vector<uint8_t> unit = assembler.takeUnit();
        // The low five bits are the unit's type: 7 is a sequence parameter set and 15 a subset of
        // one.
        if (unit.empty() || ((unit[0] & 31) != 7 && (unit[0] & 31) != 15)) continue;
        H264BitReader bits(unit.data(), h264PayloadBits(unit.data(), unit.size()));
        bits.skip(8);
        const H264SeqParamSet* sps = h264ParseSeqParamSet(bits, sets);
        // Multiplied in 64 bits, as sizes from a damaged set could overflow 32.
        if (sps && uint64_t(sps->widthInMbs) * sps->heightInMbs() > kMostMacroblocks) return true;
    }
    return false;
}

void decodeStream(const uint8_t* data, size_t size, H264Decoder::Threading threading, size_t piece) {
    H264Decoder decoder;
    decoder.open();
    decoder.setThreadCount(3);
    decoder.setThreading(threading);
    auto show = [&] {
        // Asks for all bits of the constant; a plain test of the masked value would accept any one
        // of them.
        if ((decoder.takeStatus() & H264Decoder::kPictureTaken) != H264Decoder::kPictureTaken) return;
        constexpr uint32_t kLimit = 256;
        std::vector<uint8_t> samples[3];
        H264PlaneSet planes{};
        planes.widthLimit = planes.heightLimit = kLimit;
        for (int i = 0; i < 3; i++) {
            planes.strides[i] = int32_t(i ? kLimit / 2 : kLimit);
            // Each plane is a square of its stride, 256 x 256 for luma and 128 x 128 for chroma,
            // with no spare memory after it.
            samples[i].resize(size_t(planes.strides[i]) * size_t(planes.strides[i]));
            planes.planes[i] = samples[i].data();
        }
        decoder.copyPicture(planes);
        // The answers are not looked at: these calls only have to get through whatever state the
        // stream has left.
        decoder.format();
        decoder.pictureInfo();
        decoder.payloads();
    };
    for (size_t at = 0; at < size; at += piece) {
        const std::vector<uint8_t> copy(data + at, data + std::min(size, at + piece));  // ends with the piece
        // decode tells how many bytes it took and is offered the rest again. show runs after each
        // call, so a picture is fetched before more data goes in.
        for (std::span<const uint8_t> rest = copy; !rest.empty(); show())
            rest = rest.subspan(decoder.decode(rest));
    }
    while (decoder.drain()) show();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (!size || hasLargePictures(data, size)) return 0;
    // From 1 to 4081 bytes. The 1 matters: with pieces of no bytes the loop in decodeStream would
    // not advance.
    const size_t piece = 1 + data[size - 1] * size_t(16);
    for (const auto threading : {H264Decoder::Threading::kNone, H264Decoder::Threading::kPictures})
        decodeStream(data, size, threading, piece);
    return 0;
}
