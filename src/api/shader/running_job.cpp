/*
 * Renders a shader's picture in bands of rows, on up to four threads beside the scripts. The
 * threads share one ShaderJobWork and draw band numbers from its atomic counter, so no band is
 * made twice. Cancelling makes the remaining bands empty but still counts them, so a cancelled job
 * ends too. The picture may be read or released only once all bands are counted.
 */
#include "api/shader/running_job.h"

#include <algorithm>
#include <thread>

#include "api/shader/shader_job.h"

namespace ork2 {

// Few enough that even the longest program is soon through with them.
static constexpr int kBandPixels = 1024;

// The width must be at least 1. With 300 by 100 pixels a band has 1024 / 300 = 3 rows, which makes
// 34 bands, the last with a single row.
ShaderJobWork::ShaderJobWork(std::shared_ptr<const ShaderProgram> program, const ShaderImage& target)
    : program_(std::move(program)),
      numberCount_(size_t(target.rowBytes) / sizeof(float) * target.height),
      memory_(std::make_unique_for_overwrite<float[]>(numberCount_)),
      image_(target),
      bandRows_(std::max(kBandPixels / target.width, 1)),
      bandCount_((target.height + bandRows_ - 1) / bandRows_) {
    image_.pixels = memory_.get();
}

void ShaderJobWork::release() {
    program_.reset();
    memory_.reset();
}

void ShaderJobWork::runBand(int band) {
    const int first = band * bandRows_, rows = std::min(bandRows_, image_.height - first);
    if (!isCancelled_) {
        rowsBegun_ += rows;
        ShaderImage part = image_, images[kMostShaderTextures];
        part.pixels = static_cast<char*>(image_.pixels) + ptrdiff_t{first} * image_.rowBytes;
        program_->readTextures(images);
        program_->renderSpan(part, images, 0.5f, float(first) + 0.5f, 1, 0, image_.width, rows);
    }
    // Counted after the pixels are written, and also when cancelled: hasEnded() therefore means
    // that no band is still being written.
    ++bandsDone_;
}

static bool neverPause() {
    return false;
}

// Half of the processors are for the frames that go on meanwhile.
RunningShaderJob::RunningShaderJob(ShaderJobObject& job, PlayerCodeContext& context)
    : GCRootRegion(GC::of(&job)), job(job), context(context) {
    using Share = std::shared_ptr<ShaderJobWork>;
    const auto run = [](void* argument) {
        const std::unique_ptr<Share> share(static_cast<Share*>(argument));
        (*share)->run(neverPause);
    };
    const int count = std::clamp<int>(std::thread::hardware_concurrency() / 2, 1, kMostThreads);
    for (int i = 0; i < count; ++i) {
        // Each thread owns a share on the heap and frees it itself. If the very first cannot
        // start, the whole job is done right here; if a later one cannot, those already running
        // suffice.
        auto* share = new Share(job.work);
        if (threads_[i].start(run, share)) continue;
        delete share;
        if (i == 0) job.work->run(neverPause);
        return;
    }
}

RunningShaderJob::~RunningShaderJob() {
    job.work->cancel();
}

}  // namespace ork2

// None keeps the others waiting for a processor.
ShaderState::~ShaderState() {
    for (const auto& each : jobs) each->job.work->cancel();
}
