#include <gtest/gtest.h>

#include <csignal>

#include "memory/script_thread.h"

namespace {

// The collector would take what earlier tests have left on the stack for something that this one uses.
struct CleanStack : testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override { script_thread::clearUnusedStack(); }
};

}  // namespace

// Tests may use collected memory, so they run on the script thread.
int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    signal(SIGPIPE, SIG_IGN);  // as the player does
    testing::UnitTest::GetInstance()->listeners().Append(new CleanStack);
    int result = 1;
    runOnScriptThread([&] { result = RUN_ALL_TESTS(); });
    return result;
}
