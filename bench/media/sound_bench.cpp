#include <ctime>

#include "media/sound/mixer/channel.h"
#include "media/sound/mixer/mix_pass.h"
#include "media/sound/resampler.h"
#include "tests/media/sound/sounds.h"

// Prints milliseconds of processor time, the least of three runs. With a path as its argument it leaves the
// MP3 file there, for other decoders to be timed on.

namespace {

template <class Body>
void measure(const char* name, Body body) {
    double least = 1e9;
    for (int run = 0; run < 3; ++run) {
        const clock_t start = clock();
        body();
        least = std::min(least, double(clock() - start) * 1000 / CLOCKS_PER_SEC);
    }
    std::printf("%-50s %6.1f ms\n", name, least);
}

void decode(const Bytes& file) {
    const auto decoder = createAudioDecoder({0x2F});
    decoder->begin({.format = {0x2F}, .data = file}, true);
    MixBuffer buffer;
    while (decoder->decode(buffer.data(), kFramesPerBuffer)) continue;
}

void resample(const Samples& second) {
    Resampler resampler;
    resampler.setRates(44100, 48000);
    MixBuffer buffer;
    for (int piece = 0; piece < 60 * 48; ++piece) {
        resampler.push(&second[piece % 48 * 2000], 1000, 2);
        resampler.pull(buffer.data(), kFramesPerBuffer, 2);
    }
}

void mix(const Samples& sound) {
    std::vector<std::shared_ptr<SoundChannel>> channels;
    for (int i = 0; i < 32; ++i) {
        SoundChannel& channel = *channels.emplace_back(std::make_shared<SoundChannel>());
        channel.sound = {.format = {0x0F},
                         .sampleCount = int32_t(sound.size() / 2),
                         .data = {reinterpret_cast<const uint8_t*>(sound.data()), sound.size() * 2}};
        channel.loopsLeft = 100;
        channel.transform.volume = 3;
        prepareChannel(channel);
    }
    MixBuffer buffer;
    for (int frames = 0; frames < 60 * kMixRate; frames += kFramesPerBuffer) mixChannels(channels, buffer);
}

}  // namespace

int main(int argc, char** argv) {
    const Bytes piece = encodeMp3(music(10 * 44100), 44100, "-b 128");
    Bytes file;
    for (int i = 0; i < 30; ++i) file.insert(file.end(), piece.begin(), piece.end());
    if (argc > 1) std::ofstream(argv[1], std::ios::binary).write((const char*)file.data(), long(file.size()));
    const Samples second = music(48000);
    measure("5 minutes of MP3, stereo, 128 kbit/s", [&] { decode(file); });
    measure("60 s of stereo from 48 to 44.1 kHz", [&] { resample(second); });
    measure("32 stereo channels of 60 s, with volume", [&] { mix(second); });
}
