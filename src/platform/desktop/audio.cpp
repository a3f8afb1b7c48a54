#include "platform/host/audio.h"

#include <alsa/asoundlib.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <future>
#include <memory>
#include <mutex>
#include <span>
#include <thread>
#include <utility>
#include <vector>

#include "foundation/platform_thread.h"
#include "platform/desktop/device_search.h"
#include "platform/desktop/device_turns.h"

namespace host {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Talks to the sound server. One that hangs holds this thread, beyond the end if need be, and nobody else. So
// what the two work on is shared.
class ServerThread {
  public:
    explicit ServerThread(std::packaged_task<void()> work)
        : end_(work.get_future()), thread_(tryThread(std::move(work))) {}
    ~ServerThread() {
        if (!isThere()) return;
        const bool hasEnded = end_.wait_for(1s) == std::future_status::ready;
        hasEnded ? thread_.join() : thread_.detach();
    }

    bool isThere() const { return thread_.joinable(); }

  private:
    std::future<void> end_;
    std::thread thread_;
};

// Until then nobody takes sound in place of a device that does not: a device may wake for some seconds.
constexpr auto kPatience = 300ms, kPatienceWithSleepers = 5000ms;

struct Playing {
    int blockFrames() const { return rate / 100; }
    size_t blockBytes() const { return size_t(blockFrames() * channels * bits / 8); }
    std::chrono::nanoseconds blockLength() const {
        return std::chrono::nanoseconds(int64_t(blockFrames()) * 1'000'000'000 / rate);
    }
    bool pullBlock(uint8_t* frames) { return pull(arg, frames, blockFrames(), latencyMs); }
    void wake() {
        isResting = false;
        isResting.notify_all();
    }

    int rate, channels, bits;
    AudioPull pull;
    void* arg;
    std::mutex lock = {};  // held while a thread pulls, and for what follows
    std::condition_variable closing = {};
    bool isClosing = false;
    double latencyMs = 0;
    Clock::time_point patientUntil = Clock::now() + kPatienceWithSleepers;  // with the thread that plays
    std::atomic<bool> isResting = false;  // both threads wait for its end; to end it takes no lock
};

struct AudioOutput {
    std::shared_ptr<Playing> playing;
    ServerThread player;
    std::thread standIn;
};

struct Recording {
    enum class State { kOpening, kOpen, kGone };

    int rate;
    std::mutex lock = {};  // for what follows
    std::condition_variable changed = {};
    State state = State::kOpening;
    bool isClosing = false;
    std::vector<int16_t> samples = {};  // to be read before more are taken from the device
};

struct AudioInput {
    std::shared_ptr<Recording> recording;
    ServerThread recorder;
};

namespace {

constexpr unsigned kBufferMicroseconds = 60'000;
constexpr auto kMostAhead = 500ms;  // of the clock; servers have buffers of their own

// ALSA would write to the terminal what is missing on a machine without sound.
void ignoreMessage(const char*, int, const char*, int, const char*, ...) {}

// The device that plays. Some only pretend to: they take any amount at once, and would hurry the movie. A
// real one does so, too, when its server has stalled and catches up. But what it has taken since it was
// opened is never far ahead of the clock. That holds while it is new; later the two clocks have drifted
// apart.
class Speaker {
  public:
    explicit Speaker(const Playing& output) : output_(output) {}
    ~Speaker() { close(); }

    void open();  // it then plays silence, or is closed again
    void close();
    bool isOpen() const { return device_ != nullptr; }
    double latencyMs() const;
    void play(const uint8_t* block);  // waits for room; closes a device that is gone or pretends

  private:
    bool write(const uint8_t* frames, int count);

    const Playing& output_;
    snd_pcm_t* device_ = nullptr;
    int blocksTaken_ = 0;
    Clock::time_point openedAt_;
};

void Speaker::open() {
    snd_lib_error_set_handler(ignoreMessage);
    openedAt_ = Clock::now();
    blocksTaken_ = 0;
    if (snd_pcm_open(&device_, "default", SND_PCM_STREAM_PLAYBACK, 0) < 0) return;
    const snd_pcm_format_t format = output_.bits == 8 ? SND_PCM_FORMAT_U8 : SND_PCM_FORMAT_S16_LE;
    if (snd_pcm_set_params(device_, format, SND_PCM_ACCESS_RW_INTERLEAVED, unsigned(output_.channels),
                           unsigned(output_.rate), 1, kBufferMicroseconds) < 0) {
        return close();
    }
    // Silence goes first, until the device is full and makes it wait. So the first sound is heard as long
    // after it was pulled as all others; a device that sleeps is awake by then, and one that pretends is
    // found out.
    constexpr auto kFull = std::chrono::microseconds(kBufferMicroseconds);
    const std::vector<uint8_t> silence(output_.blockBytes(), output_.bits == 8 ? 128 : 0);
    const auto length = output_.blockLength();
    for (auto told = 0ns, waited = 0ns; device_ && (told < kFull || waited < length / 2); told += length) {
        const Clock::time_point before = Clock::now();
        play(silence.data());
        waited = Clock::now() - before;
    }
}

void Speaker::close() {
    if (device_) snd_pcm_close(std::exchange(device_, nullptr));
}

double Speaker::latencyMs() const {
    snd_pcm_sframes_t waiting = 0;
    return device_ && snd_pcm_delay(device_, &waiting) == 0 ? 1000.0 * double(waiting) / output_.rate : 0;
}

void Speaker::play(const uint8_t* block) {
    constexpr auto kNewFor = 10s;
    if (!write(block, output_.blockFrames())) return close();
    const auto taken = ++blocksTaken_ * output_.blockLength();
    if (taken < kNewFor && openedAt_ + taken > Clock::now() + kMostAhead) close();
}

// False when the device is gone. One whose sound server was started anew can be recovered for ever, and takes
// memory each time, but never plays again.
bool Speaker::write(const uint8_t* frames, int count) {
    bool hasFailed = false;
    while (count > 0) {
        const snd_pcm_sframes_t written = snd_pcm_writei(device_, frames, snd_pcm_uframes_t(count));
        if (written < 0) {
            if (std::exchange(hasFailed, true) || snd_pcm_recover(device_, int(written), 1) < 0) return false;
            continue;
        }
        hasFailed = false;
        frames += written * output_.channels * output_.bits / 8;
        count -= int(written);
    }
    return true;
}

// One that another program has, or that was unplugged, may be there again later.
void run(const std::shared_ptr<Playing>& output) {
    constexpr int kPullsPerTry = 200;  // two seconds
    constexpr int kSilentPulls = 500;  // before the rest
    constexpr auto kMostLate = 200ms;
    std::vector<uint8_t> block(output->blockBytes());
    Speaker speaker(*output);
    Clock::time_point due = Clock::now();  // by the clock
    int silentPulls = 0;
    for (int pulls = 0;; ++pulls) {
        if (!speaker.isOpen() && pulls % kPullsPerTry == 0) speaker.open();
        const double latencyMs = speaker.latencyMs();
        {
            const std::lock_guard guard(output->lock);
            if (output->isClosing) break;
            output->latencyMs = latencyMs;
            output->patientUntil = Clock::now() + kPatience;
            silentPulls = output->pullBlock(block.data()) ? 0 : silentPulls + 1;
        }
        // One more pull finds the sound that began before anybody could know that it has to end the rest.
        if (silentPulls == kSilentPulls) output->isResting = true;
        if (silentPulls == 0 && output->isResting) output->wake();
        if (silentPulls > kSilentPulls) {
            const bool hasPlayed = speaker.isOpen();
            speaker.close();
            output->isResting.wait(true);
            const std::lock_guard guard(output->lock);
            if (output->isClosing) break;
            due = Clock::now();
            output->patientUntil = due + (hasPlayed ? kPatienceWithSleepers : kPatience);
            silentPulls = 0;
            pulls = -1;
            continue;
        }

        due = std::max(due, Clock::now() - kMostLate) + output->blockLength();
        if (speaker.isOpen()) speaker.play(block.data());
        if (!speaker.isOpen()) std::this_thread::sleep_until(due);
    }
}

// Movies follow their sound. While a sound server hangs nobody hears it, but it must go on: this thread then
// takes it at the pace of the clock. A device that wakes from its sleep gets some seconds, in which the
// movies wait: none of the sound is lost.
void standIn(const std::shared_ptr<Playing>& output) {
    std::vector<uint8_t> unheard(output->blockBytes());
    std::unique_lock guard(output->lock);
    Clock::time_point due = Clock::now() + kPatience;
    while (!output->closing.wait_until(guard, due, [&] { return output->isClosing; })) {
        if (output->isResting) {
            guard.unlock();
            output->isResting.wait(true);
            guard.lock();
            due = Clock::now() + kPatience;
            continue;
        }
        const Clock::time_point now = Clock::now();
        if (now < output->patientUntil) {
            due = std::min(output->patientUntil, now + kPatience);  // it may have woken by then
            continue;
        }
        output->pullBlock(unheard.data());
        due = std::max(due, now - kPatience) + output->blockLength();
    }
}

struct Recorder {
    std::string id, name;
};

Recorder defaultRecorder() {
    return {"default", "Default"};
}

// The default, then each card's devices. A machine without any has no default either.
std::vector<Recorder> findRecorders() {
    snd_lib_error_set_handler(ignoreMessage);
    std::vector<Recorder> found;
    void** hints = nullptr;
    if (snd_device_name_hint(-1, "pcm", &hints) < 0) return found;
    for (void** hint = hints; *hint; ++hint) {
        auto field = [&](const char* key) {
            const std::unique_ptr<char, decltype(&free)> text(snd_device_name_get_hint(*hint, key), free);
            return std::string(text ? text.get() : "");
        };
        const std::string id = field("NAME"), description = field("DESC");
        if (id.starts_with("plughw:") && field("IOID") != "Output") {
            found.push_back({id, description.substr(0, description.find('\n'))});
        }
    }
    snd_device_name_free_hint(hints);
    snd_pcm_t* device = nullptr;
    if (found.empty() && snd_pcm_open(&device, "default", SND_PCM_STREAM_CAPTURE, SND_PCM_NONBLOCK) == 0)
        snd_pcm_close(device);
    if (device || !found.empty()) found.insert(found.begin(), defaultRecorder());
    return found;
}

constexpr auto kInputPatience = 500ms;  // a movie may wait
auto& recorderSearch = *new DeviceSearch<Recorder>(findRecorders, kInputPatience);
auto& recorderTurns = *new DeviceTurns;

snd_pcm_t* openRecorder(const std::string& id, int rate) {
    snd_pcm_t* device = nullptr;
    if (snd_pcm_open(&device, id.c_str(), SND_PCM_STREAM_CAPTURE, SND_PCM_NONBLOCK) < 0) return nullptr;
    if (snd_pcm_set_params(device, SND_PCM_FORMAT_S16_LE, SND_PCM_ACCESS_RW_INTERLEAVED, 1, unsigned(rate), 1,
                           2 * kBufferMicroseconds) == 0 &&
        snd_pcm_start(device) == 0) {
        return device;
    }
    snd_pcm_close(device);
    return nullptr;
}

// The count of samples: 0 when none came in time, -1 when the device is gone. `hasFailed`: since the last
// ones.
int readRecorder(snd_pcm_t* device, std::span<int16_t> samples, bool* hasFailed) {
    constexpr int kWaitMs = 10;
    snd_pcm_wait(device, kWaitMs);
    const auto result = int(snd_pcm_readi(device, samples.data(), samples.size()));
    if (result > 0) *hasFailed = false;
    if (result >= 0 || result == -EAGAIN) return std::max(result, 0);
    // Whoever comes late has lost some samples, and goes on with the newest.
    if (std::exchange(*hasFailed, true) || snd_pcm_recover(device, result, 1) < 0) return -1;
    snd_pcm_start(device);
    return 0;
}

void record(const std::shared_ptr<Recording>& input, const std::string& id) {
    using enum Recording::State;
    std::vector<int16_t> piece(size_t(input->rate / 100));
    bool hasFailed = false;
    snd_pcm_t* device = nullptr;
    recorderTurns.run(id, [&] { device = openRecorder(id, input->rate); });
    std::unique_lock guard(input->lock);
    input->state = device ? kOpen : kGone;
    input->changed.notify_all();
    while (input->state == kOpen && !input->isClosing) {
        guard.unlock();
        const int count = readRecorder(device, piece, &hasFailed);
        guard.lock();
        if (count < 0) input->state = kGone;
        input->samples.assign(piece.begin(), piece.begin() + std::max(count, 0));
        input->changed.notify_all();
        input->changed.wait(guard, [&] { return input->samples.empty() || input->isClosing; });
    }
    guard.unlock();
    if (device) snd_pcm_close(device);
}

}  // namespace

AudioOutput* openAudioOutput(int rate, int channels, int bits, AudioPull pull, void* arg) {
    const auto playing = std::make_shared<Playing>(rate, channels, bits, pull, arg);
    auto* const output =
        new AudioOutput{playing, ServerThread(std::packaged_task<void()>([playing] { run(playing); })),
                        tryThread([playing] { standIn(playing); })};
    if (output->player.isThere() || output->standIn.joinable()) return output;
    delete output;
    return nullptr;
}

void wakeAudioOutput(AudioOutput* output) {
    if (output && output->playing->isResting) output->playing->wake();
}

void closeAudioOutput(AudioOutput* output) {
    if (!output) return;
    {
        const std::lock_guard guard(output->playing->lock);
        output->playing->isClosing = true;
    }
    output->playing->closing.notify_one();
    output->playing->wake();
    if (output->standIn.joinable()) output->standIn.join();
    delete output;
}

std::vector<std::string> audioInputs(bool afresh) {
    return recorderSearch.namesOf(recorderSearch.ask(afresh).value_or(std::vector{defaultRecorder()}));
}

AudioInput* openAudioInput(const DevicePlace& place, int rate) {
    const std::optional<Recorder> recorder = recorderSearch.find(place);
    if (!recorder) return nullptr;
    const auto recording = std::make_shared<Recording>(rate);
    std::packaged_task<void()> task([recording, id = recorder->id] { record(recording, id); });
    auto* const input = new AudioInput{recording, ServerThread(std::move(task))};
    std::unique_lock guard(recording->lock);
    recording->changed.wait_for(guard, kInputPatience,
                                [&] { return recording->state != Recording::State::kOpening; });
    const bool isOpen = recording->state == Recording::State::kOpen;
    guard.unlock();
    if (isOpen) return input;
    closeAudioInput(input);
    return nullptr;
}

void closeAudioInput(AudioInput* input) {
    {
        const std::lock_guard guard(input->recording->lock);
        input->recording->isClosing = true;
    }
    input->recording->changed.notify_all();
    delete input;
}

int readAudioInput(AudioInput* input, int16_t* samples, int count, int waitMs) {
    Recording& recording = *input->recording;
    std::unique_lock guard(recording.lock);
    const auto isGone = [&] { return recording.state == Recording::State::kGone; };
    recording.changed.wait_for(guard, std::chrono::milliseconds(waitMs),
                               [&] { return !recording.samples.empty() || isGone(); });
    count = std::min(count, int(recording.samples.size()));
    std::copy_n(recording.samples.begin(), count, samples);
    recording.samples.erase(recording.samples.begin(), recording.samples.begin() + count);
    recording.changed.notify_all();
    return count || !isGone() ? count : -1;
}

}  // namespace host
