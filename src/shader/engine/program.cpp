/*
 * Runs a shader's code over a rectangle of pixels, row by row, each row cut into strips of at most
 * 64 lanes. A ShaderProgram keeps its own copies of the code's constants and start values, so
 * setValue leaves the shared code alone. renderSpan fills constants into the cells once a call and
 * start values before each strip, then lets the code run. Cells and open blocks share one piece of
 * memory per thread.
 */
#include "shader/engine/program.h"

#include <xmmintrin.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <new>

namespace {

// Numbers too small for the usual form count as 0, which spares their long way through the processor.
class ScopedFlushToZero {
  public:
    // The register belongs to the thread, so the caller's settings must come back on every way
    // out.
    ScopedFlushToZero() : before_(_mm_getcsr()) { _mm_setcsr(before_ | kFlushToZero | kDenormalsAreZero); }
    ~ScopedFlushToZero() { _mm_setcsr(before_); }
    ScopedFlushToZero(const ScopedFlushToZero&) = delete;
    ScopedFlushToZero& operator=(const ScopedFlushToZero&) = delete;

  private:
    static constexpr unsigned kFlushToZero = 0x8000, kDenormalsAreZero = 0x40;
    const unsigned before_;
};

// The memory for a thread's cells. Runs are short, so the next one finds it there, unless it was unusually
// much.
class Workspace {
  public:
    char* take(size_t size) {
        if (size > size_) {
            // The old memory goes first, so that both need not exist at once; its contents are
            // lost.
            memory_.reset();
            memory_.reset(static_cast<char*>(::operator new(size, kAlignment)));
            size_ = size;
        }
        return memory_.get();
    }
    void release() {
        constexpr size_t kKept = size_t{1} << 20;
        if (size_ <= kKept) return;
        memory_.reset();
        size_ = 0;
    }

  private:
    static constexpr std::align_val_t kAlignment{64};
    struct Delete {
        void operator()(char* memory) const { ::operator delete(memory, kAlignment); }
    };
    std::unique_ptr<char, Delete> memory_;
    size_t size_ = 0;
};
thread_local Workspace workspace;

// The lowest `count` bits: 3 gives ~0 >> 61, which is 7. `count` must be from 1 to 64, as a shift
// by 64 is undefined.
constexpr uint64_t firstLanes(int count) {
    return ~uint64_t{0} >> (kMostStripLanes - count);
}

}  // namespace

ShaderProgram::ShaderProgram(std::shared_ptr<const ShaderCode> code, bool isFast, ShaderTextures textures)
    : code_(std::move(code)),
      isFast_(isFast),
      textures_(std::move(textures)),
      constants_(code_->constants()),
      startValues_(code_->startValues()) {}

// A record may have several entries, and all of them change; an unknown one changes nothing.
// renderSpan reads these lists without a lock, so it must not run on this program meanwhile.
void ShaderProgram::setValue(uint32_t record, uint32_t bits) {
    for (auto* values : {&constants_, &startValues_})
        for (ShaderCode::StartValue& each : *values)
            if (each.record == record) each.value = bits;
}

void ShaderProgram::readTextures(ShaderImage (&images)[kMostShaderTextures]) const {
    for (size_t i = 0; i < textures_.size(); ++i)
        if (textures_[i]) images[i] = textures_[i]->image();
}

void ShaderProgram::renderSpan(const ShaderImage& target, const ShaderImage* inputs, float x, float y,
                               float dx, float dy, int count, int rows) const {
    if (count <= 0 || rows <= 0) return;
    const ScopedFlushToZero flushToZero;
    const StripKernels& kernels = code_->kernels();
    const int stripLanes = code_->stripLanes();
    Strip strip;
    strip.cellBytes = stripLanes * sizeof(float);
    const size_t cellBytes = size_t{code_->list().cellCount} * strip.cellBytes;
    strip.cells = workspace.take(cellBytes + code_->deepestBlock() * sizeof(StripBlock));
    strip.blocks = reinterpret_cast<StripBlock*>(strip.cells + cellBytes);
    strip.isFast = isFast_;
    strip.target = &target;
    strip.inputs = inputs;
    strip.x = x;
    strip.dx = dx;
    strip.dy = dy;
    const auto setLanes = [&](int lanes) {
        const uint32_t vector = kernels.vectorBytes;
        strip.lanes = lanes;
        // Rounded up to whole vectors: 5 lanes are 20 bytes, which vectors of 16 make 32.
        strip.usedBytes = (lanes * static_cast<uint32_t>(sizeof(float)) + vector - 1) / vector * vector;
        strip.on = strip.all = firstLanes(lanes);
    };
    // A row's first strip is its widest, so constants filled for it reach the lanes of all later
    // ones.
    setLanes(std::min(count, stripLanes));
    for (const auto& each : constants_) kernels.fill(strip, each.cell, each.value);
    for (strip.row = 0; strip.row < rows; ++strip.row) {
        // Taken from the row's number, not summed up, so that rounding errors do not gather.
        strip.y = y + static_cast<float>(strip.row);
        for (strip.column = 0; strip.column < count; strip.column += stripLanes) {
            setLanes(std::min(count - strip.column, stripLanes));
            for (const auto& each : startValues_) kernels.fill(strip, each.cell, each.value);
            code_->run(strip);
        }
    }
    workspace.release();
}
