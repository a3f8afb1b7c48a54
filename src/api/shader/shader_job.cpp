/*
 * Runs a shader once over a whole picture and puts the result into a bitmap, a ByteArray or a
 * vector. start() builds the program and the memory for the picture, then either works through it
 * at once or leaves it to a RunningShaderJob. In the latter case service() must be called
 * repeatedly: it collects ended jobs, fills their targets and raises their events. Threads write
 * to the job's own memory alone, and the script's target is filled on the side of the scripts.
 */
#include "api/shader/shader_job.h"

#include "api/display/bitmaps/bitmap_data.h"
#include "api/display/bitmaps/bitmap_data.natives.h"
#include "api/events/raise.h"
#include "api/shader/running_job.h"
#include "api/shader/shader.h"
#include "api/shader/shader_job.natives.h"
#include "api/utils/byte_array.h"
#include "bitmap/data/pixel.h"
#include "foundation/player_globals.h"
#include "foundation/worker_pool.h"
#include "player/calls/shader.h"
#include "player/core/player.h"
#include "vm2/classes/arrays/vector.h"
#include "vm2/exec/exception.h"

namespace ork2 {

namespace {

// The bitmap may have been disposed of or changed size while the job ran; then the result is
// dropped silently.
void fillBitmap(BitmapData& bitmap, const ShaderJobWork& work) {
    RasterTarget* target = bitmap.target();
    const ShaderImage& made = work.image();
    if (!target || target->width() != made.width || target->height() != made.height) return;
    // A bitmap without transparency must keep full alpha in its pixels, so it is forced on
    // whatever the shader produced.
    const uint32_t alpha = isTransparent(*target) ? 0 : kOpaque;
    // One pointer runs through the whole picture, which works because describeTarget leaves no
    // padding between rows. The bitmap's rows are addressed one by one.
    const auto* from = static_cast<const uint32_t*>(made.pixels);
    for (int32_t y = 0; y < made.height; ++y) {
        uint32_t* to = pixelAddress(*target, 0, y);
        for (int32_t x = 0; x < made.width; ++x) to[x] = *from++ | alpha;
    }
    bitmap.invalidateRect(bitmap.bounds());
}

void fillTarget(PlayerToplevel& top, const ShaderJobObject& job) {
    // Goes by `filled`, the target at the time of start(), since a script may set another target
    // meanwhile.
    if (const auto* bitmap = top.as<BitmapDataObject>(job.filled, BitmapDataNatives::kClass))
        return fillBitmap(*bitmap->bitmap, *job.work);
    ShaderNumbers(top, job.filled).write(job.work->numbers());
}

// The picture that the target asks for.
ShaderImage describeTarget(PlayerToplevel& top, const ShaderJobObject& job, const ShaderProgram& program) {
    constexpr int kFewestColors = 3;
    ShaderImage image{.width = job.width,
                      .height = job.height,
                      .format = ShaderImage::kFloats,
                      .channels = program.outputChannels()};
    if (const auto* bitmap = top.as<BitmapDataObject>(job.target, BitmapDataNatives::kClass)) {
        const RasterTarget& target = bitmap->target();
        if (program.outputChannels() < kFewestColors) top.throwArgumentError(ErrorId::kShaderOutputType);
        // Replaces the whole description, so the job's own width, height and float format do not
        // apply to a bitmap.
        image = {.width = target.width(), .height = target.height()};
    } else if (!ShaderNumbers(top, job.target).isValid()) {
        top.throwArgumentError(ErrorId::kInvalidParameter);
    }
    // Has to precede the multiplication below, which is then sure to fit.
    if (!isShaderImageSize(image.width, image.height, image.pixelBytes()))
        top.throwArgumentError(ErrorId::kInvalidParameter);
    image.rowBytes = image.width * image.pixelBytes();
    return image;
}

}  // namespace

void ShaderJobNatives::start(NativeCall& call, ShaderJobObject* self, bool wait) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    // The work object stays after release(), which merely empties it, so a job can be started
    // once. If something throws before it is made, the script may try again.
    if (self->work) top.throwIllegalOperationError(ErrorId::kShaderJobStarted);
    Player& player = top.player();
    top.codeContext();
    {
        Unwound<std::shared_ptr<const ShaderProgram>> program(
            makeShaderProgram(top, self->shader, ShaderUse::kJob));
        const ShaderImage image = describeTarget(top, *self, **program);
        // Numbers find their room first: where there is none, the script hears of it. What the program does
        // not make of them stays.
        ShaderNumbers numbers(top, self->target);
        // For 100 by 50 pixels of 3 channels a row has 1200 bytes or 300 floats, and the target
        // needs 15000 numbers.
        if (numbers.isValid()) numbers.ensureCount(uint64_t(image.rowBytes) / sizeof(float) * image.height);
        self->work = std::make_shared<ShaderJobWork>(*program, image);
        // The new memory is uninitialized, so the target's present numbers are copied in; a
        // cancelled band then holds old values, not garbage.
        if (numbers.isValid()) numbers.read(self->work->numbers());
    }
    self->filled = self->target;
    if (!wait) {
        if (!player.shaders) player.shaders = new ShaderState;
        player.shaders->jobs.push_back(std::make_unique<RunningShaderJob>(*self, top.codeContext()));
        return;
    }
    ShaderJobWork& work = *self->work;
    // The script's time may run out meanwhile.
    OrkCore& core = top.core();
    // Asked after each band, so an interrupt waits for the bands in hand, not for the picture.
    const auto mustPause = [&] { return (core.attention & OrkCore::kInterruptDue) != 0; };
    while (!work.hasEnded()) {
        player.globals->workerPool().share(WorkerPool::kMaxWorkers + 1, WorkerPool::kMaxWorkers,
                                           [&](int, int) { work.run(mustPause); });
        // Whatever is due is dealt with here, between rounds. If the script may go on, the next
        // round takes up the bands that nobody has begun.
        core.checkInterrupt();
    }
    // A waiting script has its result when start() returns, so no event is raised on this path.
    fillTarget(top, *self);
    work.release();
}

void ShaderJobNatives::cancel(NativeCall&, ShaderJobObject* self) {
    // Merely sets a flag, and does nothing before start(). The job stays listed until service()
    // finds that it has ended.
    if (self->work) self->work->cancel();
}

double ShaderJobNatives::get_progress(NativeCall&, ShaderJobObject* self) {
    // Rows count from when their band begins, so 1 can be reported shortly before the job has
    // ended. The height outlives release(), so this works afterwards too.
    return self->work ? self->work->progress() : 0;
}

ShaderObject* ShaderJobNatives::get_shader(NativeCall&, ShaderJobObject* self) {
    return self->shader;
}
void ShaderJobNatives::set_shader(NativeCall&, ShaderJobObject* self, ShaderObject* value) {
    self->shader = value;
}
Atom ShaderJobNatives::get_target(NativeCall&, ShaderJobObject* self) {
    return self->target;
}
void ShaderJobNatives::set_target(NativeCall&, ShaderJobObject* self, Atom value) {
    self->target = value;
}
int32_t ShaderJobNatives::get_width(NativeCall&, ShaderJobObject* self) {
    return self->width;
}
void ShaderJobNatives::set_width(NativeCall&, ShaderJobObject* self, int32_t value) {
    self->width = value;
}
int32_t ShaderJobNatives::get_height(NativeCall&, ShaderJobObject* self) {
    return self->height;
}
void ShaderJobNatives::set_height(NativeCall&, ShaderJobObject* self, int32_t value) {
    self->height = value;
}

static void finish(RunningShaderJob& running) {
    ShaderJobObject& job = running.job;
    PlayerToplevel& top = PlayerToplevel::of(&job);
    // A cancelled job neither touches its target nor raises an event.
    const bool isFilled = !job.work->isCancelled() && enterScripts(top.vm(), "[shaderJob]", &running.context,
                                                                   [&] { fillTarget(top, job); });
    // Must follow the filling, which reads this memory, and happens for cancelled jobs as well.
    job.work->release();
    if (!isFilled) return;
    const ShaderNumbers numbers(top, job.filled);
    // Just one of the three results is set: the bitmap's object, the bytes or the vector.
    dispatchShaderEvent(job, numbers.isValid() ? nullptr : job.filled.get().object(), numbers.bytes(),
                        numbers.vector());
}

}  // namespace ork2

void shader_calls::service(Player& player) {
    if (!player.shaders) return;
    // Listeners may start further jobs, or end the movie and with it all jobs.
    std::vector<std::unique_ptr<ork2::RunningShaderJob>> ended;
    auto& jobs = player.shaders->jobs;
    for (size_t i = 0; i < jobs.size();) {
        if (!jobs[i]->job.work->hasEnded()) {
            ++i;
            continue;
        }
        ended.push_back(std::move(jobs[i]));
        // The next job moves into this place, so the index stays.
        jobs.erase(jobs.begin() + ptrdiff_t(i));
    }
    // From here on player.shaders must not be used, as a listener may have deleted it. The ended
    // jobs are owned by the local list and live until it goes.
    for (const auto& each : ended) ork2::finish(*each);
}

void shader_calls::reset(Player& player) {
    // The pointer is cleared before the state is destroyed, so nothing that runs meanwhile finds
    // it half gone. A second call deletes null, which does nothing.
    delete std::exchange(player.shaders, nullptr);
}
