/*
 * Makes repeatable 16-bit test signals, has the lame program turn them into MP3, and scores
 * decoded samples against the ones that went in. Stereo signals are interleaved, left first, from
 * the generator through to the encoder. The score is a correlation at a delay the caller supplies,
 * so a mere change of loudness hardly lowers it.
 */
#pragma once

#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

// Sounds for tests and benchmarks. MP3 files come from lame.

using Bytes = std::vector<uint8_t>;
using Samples = std::vector<int16_t>;

// What a shell command writes when it reads `input`.
inline Bytes filterThrough(const std::string& command, std::span<const std::byte> input) {
    const std::string path = std::filesystem::temp_directory_path() / ("sound" + std::to_string(getpid()));
    // The unnamed stream closes at the end of the statement, so the file is complete before the
    // command opens it.
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(input.data()), long(input.size()));
    // Input comes from a file because a command that writes before it has read everything could
    // block if one thread had to feed and drain two pipes.
    FILE* pipe = popen((command + " <" + path).c_str(), "r");
    Bytes output;
    uint8_t piece[65536];
    while (size_t count = fread(piece, 1, sizeof piece, pipe))
        output.insert(output.end(), piece, piece + count);
    const int status = pclose(pipe);
    std::filesystem::remove(path);
    if (status) throw std::runtime_error("failed: " + command);
    return output;
}

inline Samples tone(int frames, double cyclesPerFrame, double amplitude = 10000) {
    Samples samples(frames);
    for (int i = 0; i < frames; ++i)
        samples[i] = int16_t(amplitude * std::sin(2 * M_PI * cyclesPerFrame * i));
    return samples;
}

// Stereo: a rising tone, and bursts of noise that make an encoder use short blocks.
inline Samples music(int frames) {
    std::minstd_rand random(1);
    Samples samples;
    for (int i = 0; i < frames; ++i) {
        const double t = i % 40000, sweep = 9000 * std::sin(0.01 * t + 1e-5 * t * t);
        // Noise spans -8000 to 8000 in the first 600 of each 5000 frames and -500 to 500
        // elsewhere; with the sweep's 9000 the sum stays within 16 bits.
        const int noise = (int(random() % 16001) - 8000) / (i % 5000 < 600 ? 1 : 16);
        samples.insert(samples.end(),
                       {int16_t(sweep + noise), int16_t(sweep * 0.7 - (i / 9000 % 2) * noise)});
    }
    return samples;
}

inline Bytes encodeMp3(const Samples& stereo, int rate, const std::string& options = "-b 64") {
    const std::string kHz = std::to_string(rate / 1000.0);
    return filterThrough(
        "lame --quiet -t -r -s " + kHz + " --resample " + kHz + " " + options + " - - 2>/dev/null",
        std::as_bytes(std::span(stereo)));
}

// 1 when `b`, from `delay` on, has the shape of `a`.
inline double likeness(const Samples& a, const Samples& b, size_t delay) {
    double ab = 0, aa = 0, bb = 0;
    for (size_t i = 0; i < a.size() && i + delay < b.size(); ++i) {
        ab += double(a[i]) * b[i + delay];
        aa += double(a[i]) * a[i];
        bb += double(b[i + delay]) * b[i + delay];
    }
    // The added 1 gives 0 for silence instead of dividing 0 by 0.
    return ab / std::sqrt(aa * bb + 1);
}
