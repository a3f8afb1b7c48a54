// What a debugger costs a script that stores values: a million stores, each of which is reported to one that
// only reads, against a plain program that sends as many messages of that size, a hundred at a time. CPU
// milliseconds of the sender, best of five.
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <thread>
#include <vector>

#include "bench/measure.h"
#include "debug/session/protocol.h"
#include "memory/script_thread.h"
#include "odc/odc.h"
#include "platform/headless/headless.h"
#include "platform/shell/application.h"
#include "platform/shell/standalone_player.h"
#include "tests/support/listener.h"

namespace {

constexpr int kStores = 1'000'000;
constexpr const char* kMovie = R"(#movie 8 100x100 20
#tag 64 00 00 "" 00
function store(o) {
    for (var i = 0; i < 1000000; i++) o.x = i;
}
trace("start");
store({x: 0});
trace("end");
)";

// Reads until the other end closes, and lets the scripts go on wherever they wait.
void readAll(int socket) {
    constexpr uint32_t kGoOn[] = {0, uint32_t(debugger::Command::kContinue)};
    std::vector<char> dropped(1 << 20);
    for (ssize_t count = 1; count > 0;) {
        send(socket, kGoOn, sizeof kGoOn, MSG_NOSIGNAL | MSG_DONTWAIT);
        count = recv(socket, dropped.data(), dropped.size(), 0);
    }
    close(socket);
}

double sendPlainly() {
    constexpr int kAtOnce = 100;
    constexpr size_t kMessage = 28;  // the number of an object, a name of one letter, a number, and so on
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends)) return 0;
    std::thread reader(readAll, ends[1]);
    const std::vector<char> bytes(kMessage * kAtOnce);
    const double start = cpuMilliseconds();
    for (int i = 0; i < kStores; i += kAtOnce) {
        if (write(ends[0], bytes.data(), bytes.size()) < 0) break;
    }
    const double time = cpuMilliseconds() - start;
    shutdown(ends[0], SHUT_RDWR);
    reader.join();
    close(ends[0]);
    return time;
}

double last, span;

double report(const std::string& path, int listener) {
    std::thread reader([listener] { readAll(accept(listener, nullptr, nullptr)); });
    {
        Application application;
        application.globals.traceSink = [](void*, const char*) {
            const double now = cpuMilliseconds();
            span = now - std::exchange(last, now);
        };
        application.open(path.c_str());
        host::step(2000);
    }
    reader.join();
    return span;
}

void run() {
    const odc::Bytes movie = odc::buildMovie(kMovie, ".", odc::Language::kOd2).bytes;
    const std::string path = host::folder(host::Folder::kTemporary) + "/bench.zmv";
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(movie.data()), std::ssize(movie));
    const int listener = listenAtFreePort(debugger::port);
    constexpr int kRuns = 5;
    double reported = 1e9, plain = 1e9;
    for (int run = 0; run < kRuns; ++run) {
        reported = std::min(reported, report(path, listener));
        plain = std::min(plain, sendPlainly());
    }
    printRatio("a million reports, a plain sender", reported, plain, 3);
}

}  // namespace

int main() {
    runOnScriptThread(run);
}
