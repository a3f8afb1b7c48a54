/*
 * Collects what the debug instructions in a pool's bytecode say about its source. read() walks
 * through the bytecode methods that have a body: a file instruction chooses the current file, a
 * line instruction adds to the lines and functions of that file, and the remaining kind can name a
 * register. Only after all methods are scanned are the files entered into the movie's data, which
 * gives them their numbers, so a number stays 0 until then. The lookups at the end answer from
 * these tables.
 */
#include "debug/vm2/kob_debug_info.h"

#include <algorithm>

#include "debug/session/movie_debug_data.h"
#include "vm2/core/string.h"
#include "vm2/kob/instruction.h"

namespace ork2 {

void KobDebugInfo::read(MovieDebugData& data) {
    // Set before the work begins. A second pass could enter functions twice, as addLine() compares
    // only with the last one of a file.
    if (std::exchange(isRead_, true)) return;
    for (MethodInfo* method : pool->methods) {
        auto* bytecode = dynamic_cast<BytecodeMethod*>(method);
        if (bytecode && bytecode->hasBody()) scan(*bytecode);
    }
    for (SourceFile& file : sources_) file.number = data.addFile(file.name->toUTF8(), file.lines);
}

// Code that nobody has verified: it ends at the first instruction that is none.
void KobDebugInfo::scan(BytecodeMethod& method) {
    const std::span code = std::span(pool->bytes).subspan(method.body.codePos, method.body.codeLength);
    constexpr size_t kNoFile = SIZE_MAX;
    // Each method starts without a file, so lines that come before its first file instruction are
    // dropped.
    size_t file = kNoFile;
    for (uint64_t at = 0; at < code.size();) {
        const Instruction instruction = Instruction::decode(code, uint32_t(at));
        if (!opcodeInfo(instruction.op).operands || instruction.cutOff) return;
        if (instruction.op == Op::kDebug) {
            nameRegister(method, code.subspan(at + 1, instruction.end - at - 1));
        } else if (instruction.op == Op::kDebugFile && instruction.first < pool->strings.size()) {
            file = indexOf(pool->strings[instruction.first]);
        } else if (instruction.op == Op::kDebugLine && file != kNoFile) {
            // The walk counts from the start of the method, addLine() from that of the pool's
            // bytes: a line instruction at 12 in code that starts at 400 is entered as 412.
            addLine(sources_[file], instruction.first, method, method.body.codePos + uint32_t(at));
        }
        at = instruction.next();
    }
}

// The operands are a kind, a string, a register counted from the first parameter, and one that means nothing.
void KobDebugInfo::nameRegister(const BytecodeMethod& method, std::span<const uint8_t> operands) {
    constexpr uint8_t kLocal = 1, kMore = 0x80;
    if (operands[0] != kLocal) return;
    uint32_t string = 0, at = 1;
    // Seven bits a byte, the lowest first, five bytes at most: 0x85 0x01 gives 5 + (1 << 7) = 133.
    for (int shift = 0; shift < 32; shift += 7) {
        const uint8_t byte = operands[at++];
        string |= uint32_t(byte & ~kMore) << shift;
        if (!(byte & kMore)) break;
    }
    // Register 0 lies before the first parameter, so operand 0 means register 1. The sum is wider
    // than a byte: 255 becomes 256 and does not wrap.
    const uint32_t number = operands[at] + 1u;
    if (string >= pool->strings.size() || number >= method.body.localCount) return;
    std::vector<const String*>& names = registerNames_[&method];
    if (names.size() <= number) names.resize(number + 1);
    // The first name stays when a register is named again. Registers skipped by the resize stay
    // null.
    if (!names[number]) names[number] = pool->strings[string];
}

size_t KobDebugInfo::indexOf(const String* name) {
    const auto known = std::ranges::find(sources_, name, &SourceFile::name);
    // Names are compared by address, which works because they are interned. The result is an
    // index, since a reference would not survive the growth of sources_.
    if (known != sources_.end()) return size_t(known - sources_.begin());
    sources_.emplace_back().name = name;
    return sources_.size() - 1;
}

void KobDebugInfo::addLine(SourceFile& file, uint32_t line, MethodInfo& method, uint32_t offset) {
    constexpr uint32_t kLastLine = 0xFFFF;  // that a location can hold
    if (!line || line > kLastLine) return;
    file.lines.insert(line);
    // Methods are scanned one after another, so an entry for this one can only be the last, even
    // if its code has switched to another file in between.
    const bool isKnown = !file.functions.empty() && file.functions.back().method == &method;
    if (!isKnown) file.functions.push_back({&method, offset, line, line});
    SourceFile::Function& function = file.functions.back();
    function.firstLine = std::min(function.firstLine, line);
    function.lastLine = std::max(function.lastLine, line);
}

const SourceFile* KobDebugInfo::sourceNamed(const String* name) const {
    const auto found = std::ranges::find(sources_, name, &SourceFile::name);
    return found == sources_.end() ? nullptr : &*found;
}

bool KobDebugInfo::hasLines(const MethodInfo& method) const {
    return std::ranges::any_of(sources_, [&](const SourceFile& file) {
        return std::ranges::find(file.functions, &method, &SourceFile::Function::method) !=
               file.functions.end();
    });
}

std::span<const String* const> KobDebugInfo::registerNames(const MethodInfo* method) const {
    const auto found = registerNames_.find(method);
    return found == registerNames_.end() ? std::span<const String* const>() : found->second;
}

}  // namespace ork2
