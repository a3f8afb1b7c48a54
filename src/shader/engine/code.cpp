/*
 * Prepares a list of shader steps for running on strips of pixels, and runs it. The constructor
 * sorts out which cells need a value before the steps begin and links the branches to their ends.
 * run() relies on both: the caller must have put the start values into the cells, and the links
 * let it skip blocks in which no pixel takes part. Generated code is tried first, and the
 * interpreter takes over if that does not run.
 */
#include "shader/engine/code.h"

#include <algorithm>

#include "shader/jit/strip_code.h"

namespace {

using enum ShaderOpCode;

// The cells that a step writes for certain.
bool writesDest(const ShaderOpRecord& record) {
    // kSample is left out because its mask decides which cells it writes, and kIf because it reads
    // a condition and writes nothing.
    return operandsOf(record.code) != ShaderOperands::kNothing && record.code != kSample &&
           record.code != kIf;
}

}  // namespace

const StripKernels& stripKernels() {
    // The processor is asked once, on the first call.
    static const StripKernels& fastest = __builtin_cpu_supports("avx2") ? avx2Strips : sse2Strips;
    return fastest;
}

ShaderCode::ShaderCode(ShaderOpList list, ShaderEngine engine)
    : list_(std::move(list)), engine_(engine), generated_(std::make_unique<StripCode>()) {
    // The cells of a strip should stay in the nearest cache.
    constexpr uint32_t kManyCells = 128;
    constexpr int kShortStrip = 16;
    // With 128 cells a strip still has its full width; with 129 it has 16 lanes.
    stripLanes_ = list_.cellCount > kManyCells ? kShortStrip : kMostStripLanes;
    findStartValues();
    findBlockEnds();
}

// Defined here because StripCode is an incomplete type in the header, and unique_ptr needs the
// whole type to delete it.
ShaderCode::~ShaderCode() = default;

// Cells hold what the pixels before have left. So parameters that the program changes start anew with each
// strip, and whatever it may read before it has written it starts with 0.
void ShaderCode::findStartValues() {
    std::vector<bool> isWritten(list_.cellCount), isChanged(list_.cellCount);
    for (const ShaderOpRecord& record : list_.records) {
        // Constants are in their cells before the first step, so reading them never calls for a 0.
        if (record.code == kConst) isWritten[record.dest] = true;
        if (writesDest(record) || record.code == kCoordX || record.code == kCoordY)
            isChanged[record.dest] = true;
        for (int i = 0; record.code == kSample && i < 4; ++i)
            if (hasComponent(record.mask, i)) isChanged[record.dest + i] = true;
    }

    // What a branch writes is there for that branch only.
    std::vector<uint32_t> branchWrites;
    // The size that branchWrites had when each open branch began. Leaving a branch takes back the
    // writes above that mark.
    std::vector<size_t> branchStarts;
    const auto leaveBranch = [&] {
        for (; branchWrites.size() > branchStarts.back(); branchWrites.pop_back())
            isWritten[branchWrites.back()] = false;
    };
    const auto write = [&](uint32_t cell) {
        // A cell written before the branch is not noted again, so it still counts as written after
        // it.
        if (isWritten[cell]) return;
        isWritten[cell] = true;
        if (!branchStarts.empty()) branchWrites.push_back(cell);
    };
    std::vector<bool> isCleared(list_.cellCount);
    const auto read = [&](uint32_t cell) {
        if (isWritten[cell] || isCleared[cell]) return;
        // Never taken back at the end of a branch, as one start value per cell is enough.
        isCleared[cell] = true;
        startValues_.push_back({cell, 0, StartValue::kNoRecord});
    };
    for (const ShaderOpRecord& record : list_.records) {
        switch (record.code) {
            case kConst:
                break;
            case kIf:
                read(record.right);
                branchStarts.push_back(branchWrites.size());
                break;
            case kElse:
                // The mark stays for the other branch. If the first one writes a cell and the
                // second reads it, that read counts as unwritten, and the cell starts with 0.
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
                // Operands come before the write, so a step that reads its own target, as in a = a
                // + 1, still gets a start value for it.
                if (operands != ShaderOperands::kNothing) read(record.right);
                if (operands == ShaderOperands::kBoth || operands == ShaderOperands::kSelection)
                    read(record.left);
                if (operands == ShaderOperands::kSelection) read(record.extra);
                if (record.code != kSample) write(record.dest);  // an image may lack channels
        }
    }
    for (uint32_t i = 0; i < list_.records.size(); ++i) {
        const ShaderOpRecord& record = list_.records[i];
        // A constant that some step overwrites must be set anew, so it goes with the start values.
        // The index i tells which parameter it is.
        if (record.code == kConst)
            (isChanged[record.dest] ? startValues_ : constants_).push_back({record.dest, record.extra, i});
    }
}

// Where to go on when no pixel takes part: the block's next branch or its end.
void ShaderCode::findBlockEnds() {
    std::vector<uint32_t> open;
    for (uint32_t i = 0; i < list_.records.size(); ++i) {
        const ShaderOpCode code = list_.records[i].code;
        if (code == kElse || code == kEndIf) {
            // With kIf at 2, kElse at 5 and kEndIf at 8, record 2 gets 5 and record 5 gets 8.
            // Blocks must be balanced, or `open` would be empty here.
            list_.records[open.back()].extra = i;
            open.pop_back();
        }
        if (code == kIf || code == kElse) open.push_back(i);
        deepestBlock_ = std::max(deepestBlock_, static_cast<uint32_t>(open.size()));
    }
}

void ShaderCode::run(Strip& strip) const {
    if (engine_.generatesCode && generated_->run(strip, list_, *engine_.kernels)) return;
    const ShaderOpRecord* const records = list_.records.data();
    for (size_t i = 0; i < list_.records.size(); ++i) {
        const ShaderOpRecord& record = records[i];
        engine_.kernels->steps[static_cast<size_t>(record.code)](strip, record);
        // The loop adds 1 again, so with 5 in `extra` it goes on at 5, and the kElse or kEndIf
        // there is still carried out.
        if (strip.on == 0 && (record.code == kIf || record.code == kElse)) i = record.extra - 1;
    }
}
