/*
 * Adds up the bytes of each file section and the count and size of verified instructions, then
 * prints both. Totals grow along with the opcodes' own tallies, so the report can give shares
 * without a first pass.
 */
#include "vm2/kob/static_profiler.h"

#include "vm2/core/print_writer.h"

namespace ork2 {

namespace {

// Indexed by `Section`, so a new section needs its label at the same place.
constexpr std::string_view kSectionLabels[] = {"cpool size ",
                                               "cpool int size ",
                                               "cpool uint size ",
                                               "cpool double size ",
                                               "cpool string size ",
                                               "cpool namespacesize ",
                                               "cpool namespace set size ",
                                               "cpool multiname size ",
                                               "methods size ",
                                               "instances size ",
                                               "classes size ",
                                               "scripts size ",
                                               "bodies size "};

}  // namespace

void StaticProfiler::countInstruction(Op op, uint32_t bytes) {
    // The same step serves the opcode and the total, which keeps the two in agreement.
    for (Tally* tally : {&opcodes_[static_cast<uint8_t>(op)], &total_}) {
        ++tally->count;
        tally->bytes += bytes;
    }
}

void StaticProfiler::report(PrintWriter& out) const {
    out.format("verified instructions %d\nverified code size %d\n", total_.count, total_.bytes);
    for (size_t i = 0; i < sections_.size(); ++i)
        out.write(kSectionLabels[i]).writeInt(sections_[i]).writeChar('\n');
    for (int code = 0; code < kOpcodeCount; ++code) {
        const auto [count, bytes] = opcodes_[code];
        // Skipping unused opcodes also keeps the division below from a total count of zero.
        if (!count) continue;
        // Whole percents, rounded down: 3 of 8 instructions print as 37.
        out.format("%d\t%d", count, count * 100 / total_.count).write(" %\t");
        out.format("%d B\t%d", bytes, bytes * 100 / total_.bytes).write(" %\t ");
        out.write(opcodeName(static_cast<Op>(code))).writeChar('\n');
    }
}

}  // namespace ork2
