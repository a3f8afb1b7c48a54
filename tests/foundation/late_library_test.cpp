#include "foundation/late_library.h"

#include <gtest/gtest.h>

// What tools/late_library writes for a program that was built with ICU 1 and calls "u_isalpha", and for one
// that calls a library that no system has.
asm(R"(
    .macro late function, library, name, answer
    .section .rodata
1:  .string "\library"
2:  .string "\name"
    .data
    .balign 8
3:  .quad 1b, 4f, 5f, \answer
4:  .quad 6f, 2b, 3b
5:
    .text
\function: jmp *4b(%rip)
6:  lea 4b(%rip), %r11
    jmp callLateFunction
    .endm
    late isLetterInIcu1, libicuuc.so.1, u_isalpha_1, 0
    late callNobody, libnobody.so.1, call_1, -1
)");

extern "C" signed char isLetterInIcu1(int32_t character);
extern "C" intptr_t callNobody();

namespace {

TEST(LateLibrary, OfIcuTheVersionThatIsThereWillDo) {
    takeMissingLibraries();
    EXPECT_TRUE(isLetterInIcu1(U'\u00E4'));
    EXPECT_FALSE(isLetterInIcu1('1'));
    EXPECT_TRUE(takeMissingLibraries().empty());

    EXPECT_EQ(callNobody(), -1);
    const std::vector<MissingLibrary> missing = takeMissingLibraries();
    ASSERT_EQ(missing.size(), 1u);
    EXPECT_EQ(missing[0].name.substr(0, 15), "libnobody.so.1:") << missing[0].name;
}

}  // namespace
