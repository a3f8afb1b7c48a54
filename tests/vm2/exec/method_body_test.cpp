// Faults of a method body that the script tool cannot write: in its head, its handlers, and without outer
// scopes.
#include <gtest/gtest.h>

#include <vector>

#include "tests/vm2/support/test_machine.h"

namespace ork2 {
namespace {

using Bytes = std::vector<uint8_t>;

// One body to load, in the pieces that fileWith joins. Head, code and handlers go into the file
// byte for byte, so a case can hold values that contradict each other.
struct Case {
    const char* what;
    Bytes head;  // stack, locals, least and greatest scope depth
    Bytes code;
    Bytes handlers;  // count, then from, to, target, type and name of each
    // Null means that the file must load with an empty trace.
    const char* error;
    // Ends up in the method's flags, not in its body.
    uint8_t flags = 0;
};

// One script, whose initializer has the body. Multiname 1 is "a".
Bytes fileWith(const Case& c) {
    // Pool counts are one more than the entries that follow, because index 0 is reserved: the 2
    // before 1, 'a' announces a single string.
    Bytes file = {0x10, 0, 0x2E, 0,    0,       0, 0, 2, 1, 'a', 2, 0x16,
                  1,    0, 2,    0x07, 1,       1,                       // version, constants
                  1,    0, 0,    0,    c.flags, 0, 0, 1, 0, 0,   1, 0};  // method, script, body
    // The code's length is written as one byte, so the code of a case must stay short. The closing
    // 0 says that the body has no traits.
    for (const Bytes& part : {c.head, {uint8_t(c.code.size())}, c.code, c.handlers, {0}}) {
        file.insert(file.end(), part.begin(), part.end());
    }
    return file;
}

TEST(MethodBodies, AreRefusedWithTheErrorThatSaysWhy) {
    constexpr uint8_t kNop = 0x02, kKill = 0x08, kPushNull = 0x20, kPushByte = 0x24, kReturn = 0x47,
                      kFind = 0x5E, kSetLocal = 0x63, kGlobalScope = 0x64, kSetGlobalSlot = 0x6F,
                      kNeedsRest = 0x04;
    // One stack entry, one register, scope depth from 0 to 1. With register 0 as the only one,
    // both the rest array and the kill of register 1 are out of range.
    const Bytes usual = {1, 1, 0, 1};
    // Handler offsets count bytes of code. In the last case the push and the store take two bytes
    // each and the next two instructions one each, so the return that serves as handler is at 6.
    const Case cases[] = {
        {"nothing wrong", usual, {kNop, kReturn, kReturn}, {1, 0, 1, 2, 0, 1}, nullptr},
        {"fewer scopes than none", {1, 1, 2, 1}, {kReturn}, {0}, "#1107"},
        {"no register for the rest", usual, {kReturn}, {0}, "#1025", kNeedsRest},
        {"a search without scopes", usual, {kFind, 1, kReturn}, {0}, "#1013"},
        {"no global scope to get", usual, {kGlobalScope, kReturn}, {0}, "#1019"},
        {"no global scope to set", usual, {kPushNull, kSetGlobalSlot, 1, kReturn}, {0}, "#1114"},
        {"a range that ends before it begins", usual, {kNop, kReturn, kReturn}, {1, 1, 0, 2, 0, 0}, "#1054"},
        {"a handler inside its range", usual, {kNop, kReturn, kReturn}, {1, 0, 2, 1, 0, 0}, "#1054"},
        {"a handler at the code's end", usual, {kNop, kReturn}, {1, 0, 1, 2, 0, 0}, "#1021"},
        {"a handler beyond it", usual, {kNop, kReturn}, {1, 0, 1, 3, 0, 0}, "#1054"},
        {"a handler that the code falls into", usual, {kNop, kReturn}, {1, 0, 1, 1, 0, 0}, "#1030"},
        {"a handler without room for its value",
         {0, 1, 0, 1},
         {kReturn, kReturn},
         {1, 0, 1, 1, 0, 0},
         "#1023"},
        {"a handler of an unknown class", usual, {kReturn, kReturn}, {1, 0, 1, 1, 1, 0}, "#1014"},
        {"a range that kills no register", usual, {kReturn, kKill, 1, kReturn}, {1, 0, 3, 3, 0, 0}, "#1025"},
        {"a register of two types in a range",
         {1, 2, 0, 1},
         {kPushByte, 1, kSetLocal, 1, kPushNull, 0x03, kReturn},
         {1, 0, 6, 6, 0, 0},
         "#1068"},
    };
    for (const bool compiled : {false, true}) {
        TestMachine machine({.enabled = compiled});
        // The body under test is a script's initializer, so compiled mode would not reach it
        // without this.
        machine.core().compileInitializers = true;
        // One machine takes the cases in turn, so a refused file must leave it able to load the
        // next.
        for (const Case& c : cases) {
            const std::string traced = machine.load(fileWith(c));
            EXPECT_TRUE(c.error ? traced.starts_with(std::string("uncaught VerifyError: Error ") + c.error)
                                : traced.empty())
                << c.what << ": " << traced;
        }
    }
}

}  // namespace
}  // namespace ork2
