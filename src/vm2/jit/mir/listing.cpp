/*
 * Writes one MIR record as text. formatIns has the name written first, with what the record's kind
 * and effect add to it, and then lets the layout in the operation's row decide how inputs, number
 * and targets follow. Other records appear by their index, as "@7", and a label appears as the
 * record it is bound to.
 */
#include "vm2/jit/mir/listing.h"

#include <bit>
#include <utility>

#include "vm2/core/print_writer.h"
#include "vm2/jit/routines.h"

namespace ork2::jit {

namespace {

enum Layout { kBare, kJump, kTable, kInputs, kNumber, kVariable, kAddress, kCall };

struct Row {
    std::string_view text;
    Layout layout;
};

// Indexed by MirOp. The enum and this table both expand mir.def, so a row cannot get out of step
// with its operation; the third column has to be one of the layouts above.
constexpr Row kRows[] = {
#define MIR(Name, text, layout) {text, layout},
#include "vm2/jit/mir/mir.def"
};

void writeName(PrintWriter& out, const Mir& mir, const MirInstruction& record) {
    constexpr int kWidth = 5;
    const int start = out.column();
    // A "def" takes its letter from the value that it stores, found through its first input.
    const Kind kind = record.op == MirOp::kDef ? mir[record.in[0]].kind : record.kind;
    const bool namesItsKind = record.op >= MirOp::kExtend8 && record.op <= MirOp::kCast;
    if (!namesItsKind)
        out.write(kind == Kind::kDouble ? "f" : kind == Kind::kLong ? "l" : kind == Kind::kValue ? "v" : "");
    if (record.op == MirOp::kMul && kind == Kind::kWord) out.writeChar('i');
    out.write(kRows[static_cast<size_t>(record.op)].text);
    if ((record.op == MirOp::kLoad || record.op == MirOp::kCall) && record.effect == Effect::kPure)
        out.write("op");
    out.padToColumn(start + kWidth - 1);
}

// A label that is still ahead has no record yet.
void writeTarget(PrintWriter& out, const Mir& mir, LabelId label) {
    mir.labels[label] ? out.format("@%d", mir.labels[label]) : out.writeChar('0');
}

void writeInputs(PrintWriter& out, const MirInstruction& record, const char* separator) {
    const char* before = "";
    // 0 is no input and is skipped, so {4, 0, 7, 0} with ", " gives "@4, @7": the place of an
    // input does not show.
    for (Ref input : record.in) {
        if (input) out.format("%s@%d", std::exchange(before, separator), input);
    }
}

void writeNumber(PrintWriter& out, const MirInstruction& record) {
    if (record.kind == Kind::kDouble) {
        out.writeDouble(std::bit_cast<double>(record.number));
    } else if (record.kind == Kind::kValue) {
        out.format("0x%A%A", record.number >> 32, record.number);
    } else {
        // The word 0xFFFFFFFF, which MirBuilder::word stores as 4294967295, shows as -1.
        out.writeInt(record.kind == Kind::kWord ? static_cast<int32_t>(record.number) : record.number);
    }
}

}  // namespace

void formatIns(PrintWriter& out, const Mir& mir, Ref ref) {
    const MirInstruction& record = mir[ref];
    writeName(out, mir, record);
    switch (kRows[static_cast<size_t>(record.op)].layout) {
        case kBare:
            return;
        case kJump:
            if (record.in[0]) out.format(" @%d", record.in[0]);
            return writeTarget(out.write(" -> "), mir, record.label());
        case kTable: {
            const char* before = "";
            out.format(" (@%d) [", record.in[0]);
            for (LabelId label : mir.targetsOf(record))
                writeTarget(out.write(std::exchange(before, ", ")), mir, label);
            return void(out.writeChar(']'));
        }
        case kInputs:
            return writeInputs(out.writeChar(' '), record, " ");
        case kNumber:
            return writeNumber(out.writeChar(' '), record);
        case kVariable:
            if (record.in[0]) out.format(" @%d", record.in[0]);
            return void(out.format(" [%d]", record.number));
        case kAddress:
            out.writeChar(' ').writeInt(record.number);
            // Base @5 and displacement 16 give "16(@5)". Without a base the displacement is the
            // whole address, and "(0)" says so.
            record.in[0] ? out.format("(@%d)", record.in[0]) : out.write("(0)");
            if (record.op == MirOp::kStore) out.format(" <- @%d", record.in[1]);
            return;
        case kCall:
            if (record.routine != Routine::kNone) out.writeChar(' ').write(routineInfo(record.routine).name);
            writeInputs(out.write(" ("), record, ", ");
            return void(out.writeChar(')'));
    }
}

}  // namespace ork2::jit
