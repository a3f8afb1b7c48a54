#include <gtest/gtest.h>

#include <csignal>

#include "memory/script_thread.h"

// Tests may use collected memory, so they run on the script thread.
int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    signal(SIGPIPE, SIG_IGN);  // as the player does
    int result = 1;
    runOnScriptThread([&] { result = RUN_ALL_TESTS(); });
    return result;
}
