#include <cstdio>

#include "foundation/player_globals.h"
#include "memory/script_thread.h"
#include "platform/host/loop.h"
#include "platform/shell/application.h"

int main(int argc, char** argv) {
    int result = 1;
    runOnScriptThread([&] {
        if (!host::start(argc, argv)) {
            std::fputs("zindo-player: there is no display to open a window on\n", stderr);
            return;
        }
        {
            Application application;
            result = application.run(argc, argv);
        }
        writeLeakReport();
    });
    return result;
}
