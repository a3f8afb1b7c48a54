#include "media/sound/aac/aac_audio_decoder.h"
#include "tests/media/sound/aac/adts.h"

// The input is an ADTS stream. Its start is the configuration, and a frame's header says whether the frame is
// one more; the headers are not checked.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    AacAudioDecoder decoder;
    const auto send = [&](uint8_t kind, std::span<const uint8_t> bytes) {
        std::vector<uint8_t> packet(1 + bytes.size(), kind);
        std::ranges::copy(bytes, packet.begin() + 1);
        decoder.begin({.format = {0xAF}, .data = packet}, false);
    };
    send(0, {data, size});
    for (const auto frame : adtsFrames({data, size})) {
        const uint8_t lastOfHeader = frame.data()[-1];
        send(lastOfHeader != 0, frame);
        int16_t samples[2 * 100];
        decoder.decode(lastOfHeader == 1 ? nullptr : samples, 100);
    }
    return 0;
}
