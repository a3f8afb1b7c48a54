// Shader jobs at work.
#pragma once

#include <atomic>
#include <memory>
#include <span>
#include <vector>

#include "foundation/platform_thread.h"
#include "memory/root_region.h"
#include "shader/engine/program.h"

namespace ork2 {

class PlayerCodeContext;
class ShaderJobObject;

// What the threads see of a job: plain memory, which each of them keeps alive.
class ShaderJobWork {
  public:
    ShaderJobWork(std::shared_ptr<const ShaderProgram> program, const ShaderImage& target);

    const ShaderImage& image() const { return image_; }
    std::span<float> numbers() {
        return {memory_.get(), numberCount_};
    }  // the picture, when it is made of floats

    // Any threads make what nobody has begun, until all is done or `mustPause` says so.
    template <class MustPause>
    void run(MustPause mustPause) {
        for (int band; (band = nextBand_++) < bandCount_;) {
            runBand(band);
            if (mustPause()) return;
        }
    }

    void cancel() { isCancelled_ = true; }
    bool isCancelled() const { return isCancelled_; }
    bool hasEnded() const { return bandsDone_ == bandCount_; }
    void release();  // the picture and the program, once it has ended
    double progress() const { return double(rowsBegun_) / image_.height; }

  private:
    void runBand(int band);

    std::shared_ptr<const ShaderProgram> program_;
    const size_t numberCount_;
    std::unique_ptr<float[]> memory_;  // 32 bits each, whatever the format
    ShaderImage image_;
    const int bandRows_, bandCount_;
    std::atomic<bool> isCancelled_ = false;
    std::atomic<int> nextBand_ = 0, rowsBegun_ = 0, bandsDone_ = 0;
};

// A job beside the scripts, which stays alive with this.
class RunningShaderJob final : public GCRootRegion {
  public:
    RunningShaderJob(ShaderJobObject& job, PlayerCodeContext& context);
    ~RunningShaderJob() override;

    ShaderJobObject& job;
    PlayerCodeContext& context;  // for which its listeners run

  private:
    static constexpr int kMostThreads = 4;

    PlatformThread threads_[kMostThreads];
};

}  // namespace ork2

struct ShaderState {
    ~ShaderState();

    std::vector<std::unique_ptr<ork2::RunningShaderJob>> jobs;
};
