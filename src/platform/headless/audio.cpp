/*
 * Plays sound into memory. Each pullSound asks every open output for one millisecond, mixes the
 * answers and appends them to what heard takes away. The lock is held during the pull callbacks,
 * so an output cannot be closed in the middle of one, and a callback that opened or closed an
 * output would deadlock.
 */
#include "platform/host/audio.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <thread>
#include <utility>

#include "foundation/platform_thread.h"
#include "platform/headless/headless.h"
#include "platform/headless/state.h"

namespace host {

struct AudioOutput {
    int rate, channels, bits;
    AudioPull pull;
    void* arg;
    int rest = 0;  // thousandths of a frame that the last milliseconds left over
};

namespace {

std::mutex outputsLock;
std::vector<AudioOutput*> outputs;
std::vector<int16_t> played;

int16_t sampleAt(const std::vector<uint8_t>& data, size_t i, int bits) {
    // Samples of 8 bits are unsigned with silence at 128: 0 becomes -32768 and 255 becomes 32512.
    if (bits == 8) return int16_t((data[i] - 128) * 256);
    int16_t sample;
    memcpy(&sample, &data[i * 2], 2);
    return sample;
}

}  // namespace

AudioOutput* openAudioOutput(int rate, int channels, int bits, AudioPull pull, void* arg) {
    std::thread thread = tryThread([] {});  // as a real one has
    if (!thread.joinable()) return nullptr;
    thread.join();
    const std::lock_guard guard(outputsLock);
    outputs.push_back(new AudioOutput{rate, channels, bits, pull, arg});
    return outputs.back();
}

void wakeAudioOutput(AudioOutput*) {}

void closeAudioOutput(AudioOutput* output) {
    const std::lock_guard guard(outputsLock);
    std::erase(outputs, output);
    delete output;
}

void pullSound() {
    const std::lock_guard guard(outputsLock);
    const size_t begin = played.size();
    for (AudioOutput* output : outputs) {
        // At 44100 each call gives 44 frames and leaves 100 thousandths; the tenth reaches 45000
        // and gives 45, so no sound is lost.
        const int thousandths = output->rest + output->rate, count = thousandths / 1000;
        output->rest = thousandths % 1000;
        std::vector<uint8_t> data(size_t(count) * output->channels * output->bits / 8);
        output->pull(output->arg, data.data(), count, 0);
        const size_t samples = size_t(count) * output->channels;
        // Outputs all mix from the same begin, so only the one with the most samples makes it
        // longer.
        played.resize(std::max(played.size(), begin + samples));
        for (size_t i = 0; i < samples; ++i)
            played[begin + i] =
                int16_t(std::clamp(played[begin + i] + sampleAt(data, i, output->bits), -32768, 32767));
    }
}

std::vector<int16_t> heard() {
    return std::exchange(played, {});
}

}  // namespace host
