/*
 * Writes one instruction of a method's code as text: its mnemonic, then its operands, with indices
 * turned into the constants they stand for. printOp decodes the instruction and picks a helper by
 * the opcode or by the first letter of its operand string. An index is compared with the size of
 * its list before it is looked up, and one out of range is left out or shown as a number. No state
 * is kept between calls.
 */
#include "vm2/kob/disassembler.h"

#include "vm2/core/core.h"
#include "vm2/core/pool.h"
#include "vm2/kob/instruction.h"

namespace ork2 {

namespace {

void printMultiname(PrintWriter& out, uint32_t index, const ConstantPool& pool) {
    // Entry 0 is the unused one, so it counts as invalid too.
    if (index && index < pool.multinames.size()) {
        out.writeMultiname(&pool.multiname(index));
    } else {
        out.write("invalid multiname index ").writeInt(index);
    }
}

void printSwitch(PrintWriter& out, const Instruction& instruction, std::span<const uint8_t> code) {
    out.format(" default:%d maxcase:%d", instruction.target(), instruction.second);
    // The targets may run past the end of the code, in which case they are not read.
    if (instruction.next() > code.size()) return;
    // The second operand is the highest case, not the number of cases: 2 gives three targets.
    for (uint32_t i = 0; i <= instruction.second; ++i) out.format(" %d", instruction.caseTarget(code, i));
}

void printMethod(PrintWriter& out, const Instruction& instruction, const ConstantPool& pool) {
    out.format(" method_id=%d", instruction.first);
    if (instruction.op == Op::kCallStatic) out.format(" argc=%d", instruction.second);
    // The id is already written, so an unknown method still shows its number.
    if (instruction.first >= pool.methods.size()) return;
    const String* name = pool.methods[instruction.first]->name();
    name ? out.format(" %S", name) : out.write(" null");
}

// False for an instruction that pushes no constant of the pool.
bool printConstant(PrintWriter& out, Op op, uint32_t index, const ConstantPool& pool) {
    // An index out of range also returns true, so printOp adds nothing after the mnemonic.
    switch (op) {
        case Op::kPushString:
        case Op::kDebugFile:
            if (index < pool.strings.size())
                out.format(" %S", pool.core->formatAtom(Atom::fromString(pool.strings[index])));
            return true;
        case Op::kPushInt:
            if (index < pool.ints.size()) out.writeChar(' ').writeInt(pool.ints[index]);
            return true;
        case Op::kPushUint:
            if (index < pool.uints.size()) out.writeChar(' ').writeInt(pool.uints[index]);
            return true;
        case Op::kPushDouble:
            if (index < pool.doubles.size()) out.writeChar(' ').writeDouble(pool.doubles[index]);
            return true;
        case Op::kPushNamespace:
            // Entry 0 is null and has no URI to ask for.
            if (index && index < pool.namespaces.size()) out.format(" %S", pool.namespaces[index]->uri());
            return true;
        default:
            return false;
    }
}

}  // namespace

void KobDisassembler::printOp(PrintWriter& out, std::span<const uint8_t> code, uint32_t offset,
                              const ConstantPool& pool) {
    const Instruction instruction = Instruction::decode(code, offset);
    const OpcodeInfo& info = opcodeInfo(instruction.op);
    const std::string_view operands = info.operands ? info.operands : "";
    const uint32_t first = instruction.first;

    out.write(info.mnemonic);
    // printConstant must come last, since it writes as it tests.
    if (operands.empty() || instruction.op == Op::kDebug || printConstant(out, instruction.op, first, pool))
        return;
    if (instruction.op == Op::kLookupSwitch) return printSwitch(out, instruction, code);
    if (operands[0] == 'f') return printMethod(out, instruction, pool);

    out.writeChar(' ');
    if (operands[0] == 'j') {
        out.writeInt(instruction.target());
    } else if (operands[0] == 'b') {
        // The operand is a signed byte: 255 is shown as -1.
        out.writeInt(static_cast<int8_t>(first));
    } else if (operands[0] == 'c' && first < pool.classInits.size()) {
        // A class index out of range falls through to the last branch and is shown as a number.
        out.writeObject(pool.classInits[first]);
    } else if (operands[0] == 'm' && instruction.op != Op::kGetLex && instruction.op != Op::kGetDescendants &&
               instruction.op != Op::kConstructProp) {
        printMultiname(out, first, pool);
    } else {
        out.writeInt(static_cast<int32_t>(first));
    }
    // Only the first operand decides the branch above; a second one is added as a plain number.
    if (operands.size() == 2) out.format(" %d", instruction.second);
}

}  // namespace ork2
