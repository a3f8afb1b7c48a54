/*
 * Compares three stages of sound with other implementations: decoding MP3, resampling from 48 to
 * 44.1 kHz and mixing 32 channels. Work inside this process is timed by clock(), the two
 * command-line programs by the processor use of child processes. The input is made once, saved as
 * temporary files for those programs and removed at the end.
 */
#include <speex/speex_resampler.h>
#include <sys/resource.h>

#include <cstdlib>
#include <ctime>
#include <filesystem>

#include "bench/measure.h"
#include "media/sound/mixer/channel.h"
#include "media/sound/mixer/mix_pass.h"
#include "media/sound/resampler.h"
#include "tests/media/sound/sounds.h"

// Prints milliseconds of processor time, the least of three runs, beside mpg123, the resampler of SpeexDSP
// and the mixer of SoX.

namespace {

template <class Body>
double milliseconds(Body body) {
    double least = 1e9;
    for (int run = 0; run < 3; ++run) {
        const clock_t start = clock();
        body();
        least = std::min(least, double(clock() - start) * 1000 / CLOCKS_PER_SEC);
    }
    return least;
}

// RUSAGE_CHILDREN covers children that have ended and been waited for. std::system waits, so the
// growth over one call is the cost of the shell and the command, the program's start included. A
// failed command is reported, but its time still counts.
double milliseconds(const std::string& command) {
    auto used = [] {
        rusage usage;
        getrusage(RUSAGE_CHILDREN, &usage);
        return double(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) * 1e3 +
               double(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e3;
    };
    double least = 1e9;
    for (int run = 0; run < 3; ++run) {
        const double before = used();
        if (std::system(command.c_str()) != 0) std::fprintf(stderr, "failed: %s\n", command.c_str());
        least = std::min(least, used() - before);
    }
    return least;
}

std::string save(const std::string& name, const void* data, size_t size) {
    const std::string path = std::filesystem::temp_directory_path() / name;
    std::ofstream(path, std::ios::binary).write(static_cast<const char*>(data), std::streamsize(size));
    return path;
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
    // 60 s at 48 kHz are 60 * 48 pieces of 1000 frames, and the one second of sound starts again
    // every 48 pieces. Piece 49 begins at 49 % 48 * 2000 = 2000, which is frame 1000, since left
    // and right alternate.
    for (int piece = 0; piece < 60 * 48; ++piece) {
        resampler.push(&second[piece % 48 * 2000], 1000, 2);
        resampler.pull(buffer.data(), kFramesPerBuffer, 2);
    }
}

void resampleBySpeex(const Samples& second) {
    constexpr int kQuality = 2;  // its filter is as long as ours
    SpeexResamplerState* const resampler = speex_resampler_init(2, 48000, 44100, kQuality, nullptr);
    std::array<int16_t, 2 * 1000> out;
    for (int piece = 0; piece < 60 * 48; ++piece) {
        // Both go in as the room on each side, in frames, and come back as the counts used, so
        // they are set again for each piece. 1000 frames at 48 kHz make about 919 at 44.1 kHz,
        // which fit in out.
        uint32_t taken = 1000, made = 1000;
        speex_resampler_process_interleaved_int(resampler, &second[piece % 48 * 2000], &taken, out.data(),
                                                &made);
    }
    speex_resampler_destroy(resampler);
}

void mix(const Samples& sound) {
    std::vector<std::shared_ptr<SoundChannel>> channels;
    for (int i = 0; i < 32; ++i) {
        SoundChannel& channel = *channels.emplace_back(std::make_shared<SoundChannel>());
        // sound holds interleaved 16-bit values: half its size is the number of stereo frames,
        // twice its size the number of bytes.
        channel.sound = {.format = {0x0F},
                         .sampleCount = int32_t(sound.size() / 2),
                         .data = {reinterpret_cast<const uint8_t*>(sound.data()), sound.size() * 2}};
        // The sound lasts about a second and 60 seconds are mixed, so 100 loops keep every channel
        // busy to the end.
        channel.loopsLeft = 100;
        channel.transform.volume = 3;
        prepareChannel(channel);
    }
    MixBuffer buffer;
    for (int frames = 0; frames < 60 * kMixRate; frames += kFramesPerBuffer) mixChannels(channels, buffer);
}

}  // namespace

int main() {
    const Bytes piece = encodeMp3(music(10 * 44100), 44100, "-b 128");
    Bytes file;
    // 30 copies of ten seconds, joined end to end, give the five minutes.
    for (int i = 0; i < 30; ++i) file.insert(file.end(), piece.begin(), piece.end());
    const Samples second = music(48000);
    const std::string mp3 = save("sound_bench.mp3", file.data(), file.size());
    printRatio("5 minutes of MP3, stereo, 128 kbit/s, mpg123", milliseconds([&] { decode(file); }),
               milliseconds("mpg123 -q -t " + mp3), 1.3);
    printRatio("60 s of stereo from 48 to 44.1 kHz, SpeexDSP", milliseconds([&] { resample(second); }),
               milliseconds([&] { resampleBySpeex(second); }), 0.5);
    Samples minute;
    for (int i = 0; i < 60; ++i) minute.insert(minute.end(), second.begin(), second.end());
    const std::string raw = save("sound_bench.s16", minute.data(), minute.size() * sizeof minute[0]);
    std::string command = "sox -m";
    // A raw file has no header, so rate and channels are named for each input. 32 * 0.03 = 0.96
    // keeps the sum within full scale.
    for (int i = 0; i < 32; ++i) command += " -v 0.03 -r 44100 -c 2 " + raw;
    printRatio("32 stereo channels of 60 s, with volume, SoX", milliseconds([&] { mix(second); }),
               milliseconds(command + " -n"), 0.1);
    std::filesystem::remove(mp3);
    std::filesystem::remove(raw);
}
