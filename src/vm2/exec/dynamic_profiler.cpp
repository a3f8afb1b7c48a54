/*
 * Measures where time goes by holding one current operation and charging it with the time that
 * passes until the next one is named. Marking an operation also counts it, while resuming one only
 * moves the clock on. The report turns the tallies into totals, shares and a table sorted by time.
 * The table comes last, since printing it uses the tallies up.
 */
#include "vm2/exec/dynamic_profiler.h"

#include <algorithm>
#include <functional>

#include "foundation/clock.h"
#include "vm2/core/print_writer.h"

namespace ork2 {

namespace {

constexpr std::array kColumns = {11, 25, 35, 45, 55};

double percent(uint64_t part, uint64_t whole) {
    return whole ? static_cast<double>(part) * 100 / static_cast<double>(whole) : 0;
}

void writeRow(PrintWriter& out, const std::array<std::string_view, kColumns.size() + 1>& cells) {
    for (size_t i = 0; i < kColumns.size(); ++i) out.write(cells[i]).padToColumn(kColumns[i]);
    out.write(cells.back()).writeChar('\n');
}

}  // namespace

void DynamicProfiler::enter(const char* label) {
    // A collector phase that follows another must not overwrite the operation that was running
    // before the first.
    if (last_ != Op::kMark && last_ != Op::kSweep) interrupted_ = last_;
    mark(label == std::string_view("[mark]") ? Op::kMark : Op::kSweep);
}

void DynamicProfiler::mark(Op op) {
    mark(op, readMicroseconds());
}

// Nothing is taken off for the mark itself: it costs far less than the clock can tell.
void DynamicProfiler::mark(Op op, uint64_t microseconds) {
    ++totalCount_;
    ++tallies_[static_cast<uint8_t>(op)].count;
    charge(op, microseconds);
}

void DynamicProfiler::resume(Op op) {
    charge(op, readMicroseconds());
}

void DynamicProfiler::charge(Op next, uint64_t microseconds) {
    // The time belongs to the operation that ends here: if it began at 100 and the next comes at
    // 130, it gets 30, and the next counts from 130.
    tallies_[static_cast<uint8_t>(last_)].time += microseconds - lastTime_;
    last_ = next;
    lastTime_ = microseconds;
}

void DynamicProfiler::report(PrintWriter& out) {
    uint64_t total = 0;
    // Code 0 is left out: it is current while control is back in the player.
    for (int code = 1; code < kOpcodeCount; ++code) total += tallies_[code].time;
    out.write("total count=").writeInt(totalCount_).write(" cycles=").writeDouble(static_cast<double>(total));
    // The cycles are really microseconds, and the division drops the fraction: 1000 over 300 marks
    // prints 3.
    if (totalCount_) out.write(" avg CPI=").writeInt(static_cast<int64_t>(total / totalCount_));
    out.writeChar('\n');
    reportShares(out, total);
    reportOpcodes(out, total);
}

void DynamicProfiler::reportShares(PrintWriter& out, uint64_t total) const {
    const auto line = [&](std::string_view label, uint64_t time) {
        out.write(label).writeOneDecimal(percent(time, total)).write("%\n");
    };
    const uint64_t gc =
        timeOf(Op::kSweep) + timeOf(Op::kMark) + timeOf(Op::kAlloc) + timeOf(Op::kWriteBarrier);
    line("user     ", total - gc - timeOf(Op::kDecode) - timeOf(Op::kVerifyPass) - timeOf(Op::kCodegenOp));
    line("gc       ", gc);
    line("decoder  ", timeOf(Op::kDecode));
    line("verifier ", timeOf(Op::kVerifyOp));
    if (timeOf(Op::kCodegenOp)) line("codegen  ", timeOf(Op::kCodegenOp));
}

void DynamicProfiler::reportOpcodes(PrintWriter& out, uint64_t total) {
    writeRow(out, {"count", "cycles", "%count", "%time", "CPI", "opcode"});
    writeRow(out, {"-----", "--------", "-------", "-------", "---", "------"});
    while (true) {
        // Each round prints the longest tally and clears it, which sorts without a second array.
        // It ends when no time is left, so an operation that was counted but took no time gets no
        // row.
        const auto longest = std::ranges::max_element(tallies_.begin() + 1, tallies_.end(), {}, &Tally::time);
        if (!longest->time) return;
        const auto [count, time] = *longest;
        out.writeInt(count).padToColumn(kColumns[0]);
        out.writeDouble(static_cast<double>(time)).padToColumn(kColumns[1]);
        out.writeOneDecimal(percent(count, totalCount_)).padToColumn(kColumns[2]);
        out.writeOneDecimal(percent(time, total)).padToColumn(kColumns[3]);
        // An operation that was only resumed has time but a count of 0.
        out.writeInt(static_cast<int64_t>(time / std::max(count, 1u))).padToColumn(kColumns[4]);
        // The index from the array's true start is the opcode, though the search begins one later.
        out.write(opcodeName(static_cast<Op>(longest - tallies_.begin()))).writeChar('\n');
        *longest = {};
    }
}

}  // namespace ork2
