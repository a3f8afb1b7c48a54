/*
 * Shortens 16-bit samples by about one part in `step`. Two channels lose frames outright; any
 * other count goes to the kind that splices blocks where the wave matches. That one keeps input
 * and surplus output between calls, so each stream needs an object of its own, fed in order.
 */
#include "media/capture/playout_compressor.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <span>

namespace {

class FrameDropCompressor final : public PlayoutCompressor {
  public:
    void process(std::vector<int16_t>& samples, int step) override {
        if (!step) return;
        size_t kept = 0;
        for (size_t i = 0; i < samples.size(); ++i) {
            // i / 2 is the frame, so left and right go or stay together. With a step of 4, frames
            // 0, 4, 8 and so on of each call are dropped.
            if (i / 2 % step) samples[kept++] = samples[i];
        }
        samples.resize(kept);
    }
};

// Takes longer blocks than it gives. The surplus is carried over until it is almost a block long, and is then
// faded into the place of the next block that is most like it.
class TimeScaleCompressor final : public PlayoutCompressor {
  public:
    explicit TimeScaleCompressor(int rate) : outBlock_(blockLength(rate)) {}

    void process(std::vector<int16_t>& samples, int step) override {
        if (samples.empty()) return;
        // At 8000 Hz, 400 samples and a step of 10 give a target of 360, so 300 samples go in for
        // every 270 that come out. A step of 0 makes both lengths equal.
        const size_t target = samples.size() - (step ? samples.size() / step : 0);
        const size_t inBlock = outBlock_ * samples.size() / target;
        pending_.insert(pending_.end(), samples.begin(), samples.end());
        samples.clear();
        std::span<const int16_t> rest = pending_;
        for (; rest.size() >= inBlock; rest = rest.subspan(inBlock)) {
            takeBlock(rest.first(inBlock));
            for (double value : std::span(work_).first(outBlock_)) {
                samples.push_back(int16_t(std::clamp(value, -32767.0, 32767.0)));
            }
            work_.erase(work_.begin(), work_.begin() + long(outBlock_));
        }
        pending_.erase(pending_.begin(), pending_.end() - long(rest.size()));
    }

  private:
    static size_t blockLength(int rate) {
        constexpr std::pair<int, size_t> kLengths[] = {
            {8000, 270}, {11025, 360}, {16000, 510}, {22050, 730}, {44100, 1480}};
        for (const auto& [each, length] : kLengths) {
            if (each == rate) return length;
        }
        return size_t(rate / 30.625);
    }

    void takeBlock(std::span<const int16_t> block) {
        const size_t surplus = work_.size();
        // Up to two blocks the input is just appended and the surplus grows, by 30 a round in the
        // example above. Past that, the lag and the overlap use it up.
        if (block.size() + surplus > 2 * outBlock_) {
            block = block.subspan(bestLag(block));
            for (size_t i = 0; i < surplus; ++i) {
                // Falls from 1 to nearly 0, so the splice starts on the old surplus and ends on
                // the new block.
                const double weight = (std::cos(std::numbers::pi * double(i) / double(surplus)) + 1) / 2;
                work_[i] = weight * work_[i] + (1 - weight) * block[i];
            }
            block = block.subspan(surplus);
        }
        work_.insert(work_.end(), block.begin(), block.end());
    }

    size_t bestLag(std::span<const int16_t> block) const {
        size_t best = 0;
        double bestMatch = -1e37;
        // The surplus is at most outBlock_ long, so with this limit the product stays inside the
        // block, and a full output block is left after the splice.
        for (size_t lag = 0; lag < block.size() - outBlock_; ++lag) {
            const double match = std::inner_product(work_.begin(), work_.end(), &block[lag], 0.0);
            if (match <= bestMatch) continue;
            bestMatch = match;
            best = lag;
        }
        return best;
    }

    const size_t outBlock_;
    std::vector<int16_t> pending_;  // less than a block of input
    std::vector<double> work_;      // between blocks the surplus, never more than a block
};

}  // namespace

std::unique_ptr<PlayoutCompressor> PlayoutCompressor::create(int channels, int rate) {
    if (channels == 2) return std::make_unique<FrameDropCompressor>();
    return std::make_unique<TimeScaleCompressor>(rate);
}
