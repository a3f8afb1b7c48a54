/*
 * Translates the records of a shader program into one x86-64 function that works on a strip.
 * StripCode::run has this done once, then calls the entry, or answers false if there is none.
 * Generator walks the records: runs that StripLoop takes become loops, other records except kConst
 * become calls of their kernel step. CellAccesses tells it which cells are still read behind a
 * loop, so that the rest need no store. placeCode puts the finished bytes into memory that
 * programs share.
 */
#include "shader/jit/strip_code.h"

#include <algorithm>
#include <cstddef>

#include "foundation/machine_code/code_memory.h"
#include "shader/jit/strip_loop.h"

using namespace x64;

namespace {

using enum ShaderOpCode;

constexpr size_t kRegionBytes = 128 << 10;  // for many programs; one that needs more is not worth it
constexpr size_t kMostRecords = 1 << 14;
constexpr int kLongestLoop = 256;  // records

// Who reads and who writes each cell, to tell which results of a loop are of any use.
class CellAccesses {
  public:
    explicit CellAccesses(const ShaderOpList& code) : first_(code.cellCount + 1) {
        const auto& records = code.records;
        int depth = 0;
        std::vector<Access> all;
        for (uint32_t i = 0; i < records.size(); ++i) {
            const ShaderOpRecord& r = records[i];
            // The reads of a record are added before its write, so a record that reads and writes
            // one cell is found as a read first.
            const auto add = [&](uint32_t cell, bool isRead) { all.push_back({cell, i, isRead}); };
            const ShaderOperands operands = operandsOf(r.code);
            if (operands != ShaderOperands::kNothing) add(r.right, true);
            if (operands == ShaderOperands::kBoth || operands == ShaderOperands::kSelection)
                add(r.left, true);
            if (operands == ShaderOperands::kSelection) add(r.extra, true);
            if (r.code == kSample || r.code == kOutput) {
                // A sample may leave cells as they are, as every step in a block does.
                for (int k = 0; k < 4; ++k)
                    if (hasComponent(r.mask, k)) add(r.dest + k, true);
            } else if (r.code == kIf) {
                ++depth;
            } else if (r.code == kEndIf) {
                --depth;
            } else if (r.code != kElse && r.code != kConst) {
                // Inside a block a write changes just the pixels that take part. The others still
                // need the old value, so the write counts as a read.
                add(r.dest, depth > 0);
            }
        }
        // By cell, and for each cell in the order of the program.
        for (const Access& access : all) ++first_[access.cell + 1];
        // A counting sort: after the sums, the accesses of a cell lie from first_[cell] up to
        // first_[cell + 1]. With three cells and accesses to 0, 2 and 2, first_ becomes 0, 1, 1,
        // 3. The sort keeps the program's order within a cell, which isRead needs for its binary
        // search.
        for (size_t i = 1; i < first_.size(); ++i) first_[i] += first_[i - 1];
        std::vector<uint32_t> next(first_.begin(), first_.end() - 1);
        sorted_.resize(all.size());
        for (const Access& access : all) sorted_[next[access.cell]++] = access;
    }

    // Whether a record from `index` on reads what the cell holds then.
    bool isRead(uint32_t cell, uint32_t index) const {
        const auto end = sorted_.begin() + first_[cell + 1];
        const auto next =
            std::ranges::lower_bound(sorted_.begin() + first_[cell], end, index, {}, &Access::record);
        // The next access decides: a full write first, or no access at all, means the present
        // value is of no use.
        return next != end && next->isRead;
    }

  private:
    struct Access {
        uint32_t cell, record;
        bool isRead;
    };
    std::vector<uint32_t> first_;  // of each cell in the list
    std::vector<Access> sorted_;
};

class Generator {
  public:
    Generator(const ShaderOpList& code, const StripKernels& kernels, uint32_t cellBytes)
        : records_(code.records), kernels_(kernels), accesses_(code), labels_(code.records.size()) {
        // These registers belong to the caller under the System V convention, so they keep their
        // values across the calls of steps; run saves and restores them. Spills start below the
        // four saved registers, 32 bytes under kRbp.
        frame_ = {.strip = kRbx,
                  .cells = kR12,
                  .usedBytes = kR13,
                  .constants = kR14,
                  .spillStart = -4 * int32_t{sizeof(uint64_t)},
                  .cellBytes = cellBytes,
                  .isWide = kernels.vectorBytes > 16};
    }

    std::span<const uint8_t> run() {
        constexpr Reg kSaved[] = {kRbx, kR12, kR13, kR14};
        code_.push(kRbp);
        code_.mov(Width::k64, kRbp, kRsp);
        for (const Reg reg : kSaved) code_.push(reg);
        // The size of the spill area is not known until the loops are written, so it is filled in
        // at the end. Return address, kRbp and four registers make 48 bytes, and spills add
        // multiples of 32, which keeps the stack aligned to 16 for calls.
        const uint32_t stack = code_.reserveStack();
        code_.mov(Width::k64, frame_.strip, kRdi);
        code_.mov(Width::k64, frame_.cells, at(frame_.strip, offsetof(Strip, cells)));
        code_.mov(Width::k32, frame_.usedBytes, at(frame_.strip, offsetof(Strip, usedBytes)));
        code_.movImm(frame_.constants, reinterpret_cast<uint64_t>(StripLoop::constants()));

        for (uint32_t i = 0; i < records_.size() && code_.size() < kRegionBytes;) {
            const ShaderOpCode code = records_[i].code;
            if (StripLoop::takes(code, frame_.isWide)) {
                i = writeLoop(i);
                continue;
            }
            // Bound ahead of the record's own call, so that a jump out of a skipped branch still
            // runs the step it lands on.
            if (labels_[i]) code_.bind(labels_[i]);
            if (code == kIf) ++depth_;
            if (code == kEndIf) --depth_;
            if (code != kConst) writeCall(records_[i]);
            ++i;
        }

        if (frame_.isWide) code_.zeroUpper();
        code_.setReserved(stack, static_cast<uint32_t>(spills_) * 32);
        // Drops the spill area whatever its size and leaves kRsp at the last register pushed; the
        // pops go in reverse order.
        code_.lea(Width::k64, kRsp, at(kRbp, frame_.spillStart));
        for (int i = std::size(kSaved); i-- > 0;) code_.pop(kSaved[i]);
        code_.pop(kRbp);
        code_.ret();
        // The loop above also stops when the code is too long, so an unfinished function must not
        // get out.
        return code_.size() < kRegionBytes ? code_.finish() : std::span<const uint8_t>();
    }

  private:
    uint32_t writeLoop(uint32_t index) {
        // A longer run continues in another loop: 300 records make one of 256 and one of 44.
        // Values pass between the two through their cells.
        const uint32_t end = std::min<uint32_t>(static_cast<uint32_t>(records_.size()), index + kLongestLoop);
        StripLoop loop(code_, frame_, depth_ > 0);
        for (; index < end; ++index) {
            const ShaderOpCode code = records_[index].code;
            // Skipped before the test below, so a constant does not split a run.
            if (code == kConst) continue;
            if (!StripLoop::takes(code, frame_.isWide)) break;
            loop.add(records_[index]);
        }
        // `index` is now the first record behind the loop, the point from which a cell must still
        // be read to be worth storing. Loops do not share spilled values, so the largest need is
        // enough for all.
        spills_ = std::max(spills_, loop.write([&](uint32_t cell) { return accesses_.isRead(cell, index); }));
        return index;
    }

    // The address of the record is written into the code, so the list of records must stay where
    // it is for as long as the code runs.
    void writeCall(const ShaderOpRecord& record) {
        const StripKernels::Step step = kernels_.steps[static_cast<size_t>(record.code)];
        code_.mov(Width::k64, kRdi, frame_.strip);
        code_.movImm(kRsi, reinterpret_cast<uint64_t>(&record));
        code_.movImm(kRax, reinterpret_cast<uint64_t>(step));
        code_.call(kRax);
        if (record.code != kIf && record.code != kElse) return;
        // Nobody takes part: on to the next branch or the end.
        Label& target = labels_[record.extra];
        // Several jumps may share a target, so the label is made by whichever comes first.
        if (!target) target = code_.newLabel();
        code_.aluImm(Alu::kCmp, Width::k64, at(frame_.strip, offsetof(Strip, on)), 0);
        code_.jump(Cond::kEqual, target);
    }

    const std::vector<ShaderOpRecord>& records_;
    const StripKernels& kernels_;
    const CellAccesses accesses_;
    std::vector<Label> labels_;  // of branches and ends of blocks
    Assembler code_;
    StripLoop::Frame frame_;
    int depth_ = 0, spills_ = 0;
};

struct PlacedCode {
    std::shared_ptr<CodeMemory> memory;
    void* entry;  // null: there is no room
};

// Any thread may ask. A region goes with the last program in it.
PlacedCode placeCode(std::span<const uint8_t> code) {
    static std::mutex mutex;
    static std::weak_ptr<CodeMemory> newest;
    const std::lock_guard guard(mutex);
    if (auto memory = newest.lock()) {
        if (void* entry = memory->place(code)) return {std::move(memory), entry};
    }
    auto memory = std::make_shared<CodeMemory>(kRegionBytes, kRegionBytes);
    newest = memory;
    void* entry = memory->place(code);
    return {std::move(memory), entry};
}

}  // namespace

StripCode::StripCode() = default;
StripCode::~StripCode() = default;

bool StripCode::run(Strip& strip, const ShaderOpList& code, const StripKernels& kernels) {
    // Threads that come while the code is being made wait here. A failure is not tried again, as
    // entry_ stays null. The cell size of the first strip is fixed in the code, so later strips
    // must have the same.
    std::call_once(made_, [&] { generate(code, kernels, strip.cellBytes); });
    if (!entry_) return false;
    entry_(&strip);
    return true;
}

void StripCode::generate(const ShaderOpList& code, const StripKernels& kernels, uint32_t cellBytes) {
    if (code.records.size() > kMostRecords) return;
    Generator generator(code, kernels, cellBytes);
    const std::span<const uint8_t> bytes = generator.run();
    if (bytes.empty() || bytes.size() > kRegionBytes) return;
    PlacedCode placed = placeCode(bytes);
    memory_ = std::move(placed.memory);
    entry_ = reinterpret_cast<Entry>(placed.entry);
}
