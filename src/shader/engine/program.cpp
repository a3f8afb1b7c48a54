#include "shader/engine/program.h"

#include <xmmintrin.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <new>

#include "shader/jit/strip_code.h"

namespace {

using enum ShaderOpCode;

// Numbers too small for the usual form count as 0, which spares their long way through the processor.
class ScopedFlushToZero {
  public:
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

constexpr uint64_t firstLanes(int count) {
    return ~uint64_t{0} >> (kMostStripLanes - count);
}

// The cells that a step writes for certain.
bool writesDest(const ShaderOpRecord& record) {
    return operandsOf(record.code) != ShaderOperands::kNothing && record.code != kSample &&
           record.code != kIf;
}

}  // namespace

const StripKernels& stripKernels() {
    static const StripKernels& fastest = __builtin_cpu_supports("avx2") ? avx2Strips : sse2Strips;
    return fastest;
}

ShaderProgram::ShaderProgram(ShaderOpList code, bool isFast, ShaderTextures textures, ShaderEngine engine)
    : code_(std::move(code)), isFast_(isFast), textures_(std::move(textures)), engine_(engine) {
    // The cells of a strip should stay in the nearest cache.
    constexpr uint32_t kManyCells = 128;
    constexpr int kShortStrip = 16;
    stripLanes_ = code_.cellCount > kManyCells ? kShortStrip : kMostStripLanes;
    findStartValues();
    findBlockEnds();
    generated_ = std::make_unique<StripCode>();
}

ShaderProgram::~ShaderProgram() = default;

void ShaderProgram::readTextures(ShaderImage (&images)[kMostShaderTextures]) const {
    for (size_t i = 0; i < textures_.size(); ++i)
        if (textures_[i]) images[i] = textures_[i]->image();
}

// Cells hold what the pixels before have left. So parameters that the program changes start anew with each
// strip, and whatever it may read before it has written it starts with 0.
void ShaderProgram::findStartValues() {
    std::vector<bool> isWritten(code_.cellCount), isChanged(code_.cellCount), isConstant(code_.cellCount);
    for (const ShaderOpRecord& record : code_.records) {
        if (record.code == kConst) isConstant[record.dest] = isWritten[record.dest] = true;
        if (writesDest(record) || record.code == kCoordX || record.code == kCoordY)
            isChanged[record.dest] = true;
        for (int i = 0; record.code == kSample && i < 4; ++i)
            if (hasComponent(record.mask, i)) isChanged[record.dest + i] = true;
    }

    // What a branch writes is there for that branch only.
    std::vector<uint32_t> branchWrites;
    std::vector<size_t> branchStarts;
    const auto leaveBranch = [&] {
        for (; branchWrites.size() > branchStarts.back(); branchWrites.pop_back())
            isWritten[branchWrites.back()] = false;
    };
    const auto write = [&](uint32_t cell) {
        if (isWritten[cell]) return;
        isWritten[cell] = true;
        if (!branchStarts.empty()) branchWrites.push_back(cell);
    };
    std::vector<bool> isCleared(code_.cellCount);
    const auto read = [&](uint32_t cell) {
        if (isWritten[cell] || isCleared[cell]) return;
        isCleared[cell] = true;
        startValues_.push_back({cell, 0});
    };
    for (const ShaderOpRecord& record : code_.records) {
        switch (record.code) {
            case kConst:
                break;
            case kIf:
                read(record.right);
                branchStarts.push_back(branchWrites.size());
                break;
            case kElse:
                leaveBranch();
                break;
            case kEndIf:
                leaveBranch();
                branchStarts.pop_back();
                break;
            case kOutput:
                for (int i = 0; i < 4; ++i) read(record.dest + i);
                break;
            default:
                const ShaderOperands operands = operandsOf(record.code);
                if (operands != ShaderOperands::kNothing) read(record.right);
                if (operands == ShaderOperands::kBoth || operands == ShaderOperands::kSelection)
                    read(record.left);
                if (operands == ShaderOperands::kSelection) read(record.extra);
                if (record.code != kSample) write(record.dest);  // an image may lack channels
        }
    }
    for (const ShaderOpRecord& record : code_.records) {
        if (record.code == kConst)
            (isChanged[record.dest] ? startValues_ : constants_).push_back({record.dest, record.extra});
    }
}

// Where to go on when no pixel takes part: the block's next branch or its end.
void ShaderProgram::findBlockEnds() {
    std::vector<uint32_t> open;
    for (uint32_t i = 0; i < code_.records.size(); ++i) {
        const ShaderOpCode code = code_.records[i].code;
        if (code == kElse || code == kEndIf) {
            code_.records[open.back()].extra = i;
            open.pop_back();
        }
        if (code == kIf || code == kElse) open.push_back(i);
        deepestBlock_ = std::max(deepestBlock_, static_cast<uint32_t>(open.size()));
    }
}

void ShaderProgram::runStrip(Strip& strip) const {
    for (const Constant& each : startValues_) engine_.kernels->fill(strip, each.cell, each.value);
    if (engine_.generatesCode && generated_->run(strip, code_, *engine_.kernels)) return;
    const ShaderOpRecord* const records = code_.records.data();
    for (size_t i = 0; i < code_.records.size(); ++i) {
        const ShaderOpRecord& record = records[i];
        engine_.kernels->steps[static_cast<size_t>(record.code)](strip, record);
        if (strip.on == 0 && (record.code == kIf || record.code == kElse)) i = record.extra - 1;
    }
}

void ShaderProgram::renderSpan(const ShaderImage& target, const ShaderImage* inputs, float x, float y,
                               float dx, float dy, int count, int rows) const {
    if (count <= 0 || rows <= 0) return;
    const ScopedFlushToZero flushToZero;
    Strip strip;
    strip.cellBytes = stripLanes_ * sizeof(float);
    const size_t cellBytes = size_t{code_.cellCount} * strip.cellBytes;
    strip.cells = workspace.take(cellBytes + deepestBlock_ * sizeof(StripBlock));
    strip.blocks = reinterpret_cast<StripBlock*>(strip.cells + cellBytes);
    strip.isFast = isFast_;
    strip.target = &target;
    strip.inputs = inputs;
    strip.x = x;
    strip.dx = dx;
    strip.dy = dy;
    const auto setLanes = [&](int lanes) {
        const uint32_t vector = engine_.kernels->vectorBytes;
        strip.lanes = lanes;
        strip.usedBytes = (lanes * static_cast<uint32_t>(sizeof(float)) + vector - 1) / vector * vector;
        strip.on = strip.all = firstLanes(lanes);
    };
    setLanes(std::min(count, stripLanes_));
    for (const Constant& each : constants_) engine_.kernels->fill(strip, each.cell, each.value);
    for (strip.row = 0; strip.row < rows; ++strip.row) {
        strip.y = y + static_cast<float>(strip.row);
        for (strip.column = 0; strip.column < count; strip.column += stripLanes_) {
            setLanes(std::min(count - strip.column, stripLanes_));
            runStrip(strip);
        }
    }
    workspace.release();
}
