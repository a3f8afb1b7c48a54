/*
 * Checks the assembler against an independent decoder, then runs what it makes. The first test
 * puts the expected text beside each emitted instruction and compares the whole list with
 * objdump's reading of the finished bytes. The second builds a function with a jump table, a cold
 * section and a constant, and places copies of it in executable memory until no more fit, calling
 * each one. It needs objdump and the usual text tools, and an x86-64 processor.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "foundation/machine_code/code_memory.h"
#include "foundation/machine_code/x64_assembler.h"

namespace x64 {
namespace {

// What objdump reads, an instruction a line, with single blanks.
std::vector<std::string> disassemble(std::span<const uint8_t> code) {
    // The process id keeps test processes that run at the same time from sharing a file.
    const std::string path =
        std::filesystem::temp_directory_path() / ("machine_code" + std::to_string(getpid()));
    // The temporary stream is destroyed at the end of this statement, which flushes and closes the
    // file before objdump opens it.
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(code.data()), std::streamsize(code.size()));
    const std::string command = "objdump -D -b binary -m i386:x86-64 -M intel --no-show-raw-insn " + path +
                                " | grep -P '^ +[0-9a-f]+:\\t' | cut -f2 | tr -s ' '";
    std::vector<std::string> lines;
    FILE* output = popen(command.c_str(), "r");
    // emplace_back() returns the new string, from which pop_back() drops the newline.
    for (char line[200]; std::fgets(line, sizeof line, output);) lines.emplace_back(line).pop_back();
    pclose(output);
    std::filesystem::remove(path);
    return lines;
}

TEST(Assembler, AgreesWithObjdumpOnEveryRegisterAndAddress) {
    const std::string wide[] = {"rax", "rcx", "rdx", "rbx", "rsp", "rbp", "rsi", "rdi",
                                "r8",  "r9",  "r10", "r11", "r12", "r13", "r14", "r15"};
    // Codes 4 to 7 mean these registers only with a REX prefix; without it they are ah, ch, dh and
    // bh.
    const std::string bytes[] = {"al", "cl", "dl", "bl", "spl", "bpl", "sil", "dil"};
    Assembler as;
    std::vector<std::string> expected;
    for (int i = 0; i < 16; ++i) {
        const auto reg = static_cast<Reg>(i);
        // Register 0 gives rax, eax and al; register 8 gives r8, r8d and r8b.
        const std::string q = wide[i], d = i < 8 ? 'e' + q.substr(1) : q + 'd',
                          b = i < 8 ? bytes[i] : q + 'b';
        const std::string x = "xmm" + std::to_string(i);
        as.store8(at(kRax), reg), expected.push_back("mov BYTE PTR [rax]," + b);
        as.set(Cond::kLess, reg), expected.push_back("setl " + b);
        as.extend(kMovsx8, Width::k32, kRax, reg), expected.push_back("movsx eax," + b);
        // The three values need three encodings: a 32-bit move that clears the upper half, a
        // sign-extended 32-bit immediate, and a full 64-bit one.
        as.movImm(reg, 0x80000000), expected.push_back("mov " + d + ",0x80000000");
        as.movImm(reg, ~uint64_t{0}), expected.push_back("mov " + q + ",0xffffffffffffffff");
        as.movImm(reg, uint64_t{1} << 32), expected.push_back("movabs " + q + ",0x100000000");
        // 128 is one more than a signed byte holds; in the short form it would read back as -128.
        as.aluImm(Alu::kCmp, Width::k64, reg, 128), expected.push_back("cmp " + q + ",0x80");
        as.imulImm(Width::k32, reg, kR9, 127), expected.push_back("imul " + d + ",r9d,0x7f");
        as.movBits(reg, kXmm14), expected.push_back("movq " + q + ",xmm14");
        as.sse(kAddsd, static_cast<Xmm>(i), at(kR8)), expected.push_back("addsd " + x + ",QWORD PTR [r8]");
        as.push(reg), expected.push_back("push " + q);
        // rbp and r13 cannot be a base without a displacement, so a zero byte is encoded and
        // objdump shows it.
        as.lea(Width::k64, kR9, at(reg)),
            expected.push_back("lea r9,[" + q + (i % 8 == kRbp ? "+0x0]" : "]"));
        as.lea(Width::k32, kRsi, at(reg, -128)), expected.push_back("lea esi,[" + q + "-0x80]");
        as.lea(Width::k32, kRsi, at(reg, 128)), expected.push_back("lea esi,[" + q + "+0x80]");
        // rsp cannot be an index, as its code means "no index" there. r12 shares the low bits but
        // differs in the prefix.
        if (reg == kRsp) continue;
        as.lea(Width::k64, kRax, at(kNoReg, reg, 3, 6)), expected.push_back("lea rax,[" + q + "*8+0x6]");
        for (int base = 0; base < 16; ++base) {
            as.lea(Width::k64, kRax, at(static_cast<Reg>(base), reg, 2, 1));
            expected.push_back("lea rax,[" + wide[base] + '+' + q + "*4+0x1]");
        }
    }
    as.mov(Width::k32, kRdx, at(kNoReg, 0x38000000)), expected.push_back("mov edx,DWORD PTR ds:0x38000000");
    as.store16(at(kRax), kR9), expected.push_back("mov WORD PTR [rax],r9w");
    EXPECT_EQ(disassemble(as.finish()), expected);
}

TEST(CodeMemory, RunsCodeWithSectionsAndTablesUntilItsLimit) {
    Assembler as;
    const Label cases[] = {as.newLabel(), as.newLabel()};
    // The table holds distances from its own start, so the code runs wherever it is copied: rax is
    // the table, rcx the entry at rax + rdi * 4, and their sum the target.
    as.lea(Width::k64, kRax, as.distanceTable(cases));
    as.extend(kMovsx32, Width::k64, kRcx, at(kRax, kRdi, 2));
    as.alu(Alu::kAdd, Width::k64, kRax, kRcx);
    as.jumpThrough(kRax);
    {
        const ColdSection cold(as);
        as.bind(cases[0]);
        as.mov(Width::k64, kRax, as.constant(0x123456789A));
        as.ret();
    }
    as.align(Assembler::kAlignment);
    as.bind(cases[1]);
    as.movImm(kRax, 7);
    as.ret();
    const std::span<const uint8_t> code = as.finish();

    CodeMemory memory(4096, 2 * 4096);
    size_t placed = 0;
    while (void* entry = memory.place(code)) {
        const auto function = reinterpret_cast<uint64_t (*)(uint64_t)>(entry);
        // The argument indexes the table without a range check, so it has to be 0 or 1.
        ASSERT_EQ(function(0), 0x123456789Au);
        ASSERT_EQ(function(1), 7u);
        placed += code.size();
    }
    EXPECT_GT(placed, 4096u);
    EXPECT_LE(placed, 2 * 4096u);
}

}  // namespace
}  // namespace x64
