/*
 * Passes samples from feedSound to readAudioInput, which are meant to run on different threads and
 * wake each other through one condition variable. All state is shared under one lock.
 */
#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>

#include "platform/headless/headless.h"
#include "platform/host/audio.h"

namespace host {

struct AudioInput {};

namespace {

std::mutex lock;
std::condition_variable changed;
std::vector<std::string> microphones;
std::deque<int16_t> fedSamples;
bool wantsMore = false;
int openRate = 0;

}  // namespace

void setAudioInputs(const std::vector<std::string>& names) {
    const std::lock_guard guard(lock);
    microphones = names;
    fedSamples.clear();
}

bool feedSound(const std::vector<int16_t>& samples) {
    std::unique_lock guard(lock);
    fedSamples.insert(fedSamples.end(), samples.begin(), samples.end());
    // Cleared before the wait, or a wish left from an earlier read would end it at once.
    wantsMore = false;
    changed.notify_all();
    // True once a reader comes back and finds the queue empty, so all samples were taken; false if
    // that takes over 20 seconds.
    return changed.wait_for(guard, std::chrono::seconds(20), [] { return wantsMore; });
}

int recordingRate() {
    const std::lock_guard guard(lock);
    return openRate;
}

std::vector<std::string> audioInputs(bool) {
    const std::lock_guard guard(lock);
    return microphones;
}

AudioInput* openAudioInput(const DevicePlace& place, int rate) {
    const std::lock_guard guard(lock);
    if (place.in(microphones) < 0) return nullptr;
    openRate = rate;
    return new AudioInput;
}

void closeAudioInput(AudioInput* input) {
    const std::lock_guard guard(lock);
    openRate = 0;
    delete input;
}

int readAudioInput(AudioInput*, int16_t* samples, int count, int waitMs) {
    std::unique_lock guard(lock);
    // Coming back to an empty queue is what releases feedSound.
    wantsMore = fedSamples.empty();
    changed.notify_all();
    changed.wait_for(guard, std::chrono::milliseconds(waitMs), [] { return !fedSamples.empty(); });
    // After a wait in vain this is 0.
    count = std::min(count, int(fedSamples.size()));
    std::copy_n(fedSamples.begin(), count, samples);
    fedSamples.erase(fedSamples.begin(), fedSamples.begin() + count);
    return microphones.empty() ? -1 : count;
}

}  // namespace host
