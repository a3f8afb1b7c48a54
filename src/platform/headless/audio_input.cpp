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
std::vector<std::string> devices;
std::deque<int16_t> fed;
bool wantsMore = false;
int openRate = 0;

}  // namespace

void setAudioInputs(const std::vector<std::string>& names) {
    const std::lock_guard guard(lock);
    devices = names;
    fed.clear();
}

bool feedSound(const std::vector<int16_t>& samples) {
    std::unique_lock guard(lock);
    fed.insert(fed.end(), samples.begin(), samples.end());
    wantsMore = false;
    changed.notify_all();
    return changed.wait_for(guard, std::chrono::seconds(20), [] { return wantsMore; });
}

int recordingRate() {
    const std::lock_guard guard(lock);
    return openRate;
}

std::vector<std::string> audioInputs() {
    const std::lock_guard guard(lock);
    return devices;
}

AudioInput* openAudioInput(int index, int rate) {
    const std::lock_guard guard(lock);
    if (size_t(index) >= devices.size()) return nullptr;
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
    wantsMore = fed.empty();
    changed.notify_all();
    changed.wait_for(guard, std::chrono::milliseconds(waitMs), [] { return !fed.empty(); });
    count = std::min(count, int(fed.size()));
    std::copy_n(fed.begin(), count, samples);
    fed.erase(fed.begin(), fed.begin() + count);
    return devices.empty() ? -1 : count;
}

}  // namespace host
