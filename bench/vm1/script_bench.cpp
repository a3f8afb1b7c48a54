// Runs the functions b1, b2 and so on of a script in a movie and prints for each its result and the CPU time
// in milliseconds.
//
//     script_bench VERSION SCRIPT [FIRST LAST]
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>

#include "bench/measure.h"
#include "foundation/player_globals.h"
#include "memory/script_thread.h"
#include "odc/odc.h"
#include "player/core/player.h"
#include "player/movie/movie.h"

namespace {

double lastLine;

void print(void*, const char* text) {
    const double now = cpuMilliseconds();
    if (*text != '-')
        std::printf("%.*s %.2f\n", int(std::char_traits<char>::length(text) - 1), text, now - lastLine);
    lastLine = cpuMilliseconds();
}

void run(const std::string& source) {
    const odc::Movie movie = odc::buildMovie(source);
    PlayerGlobals globals;
    globals.traceSink = print;
    Player player(&globals);
    Movie* root = player.openLevel(0);
    root->setTotalBytes(int32_t(movie.bytes.size()));
    root->pushData(movie.bytes.data(), uint32_t(movie.bytes.size()));
}

}  // namespace

int main(int argc, char** argv) {
    if (argc < 3) return 2;
    std::ifstream in(argv[2]);
    std::string source =
        "#movie " + std::string(argv[1]) + "\n" + std::string(std::istreambuf_iterator<char>(in), {});
    const int first = argc > 4 ? std::atoi(argv[3]) : 1, last = argc > 4 ? std::atoi(argv[4]) : 13;
    source += "trace(\"-\");\n";
    for (int i = first; i <= last; ++i) {
        const std::string name = "b" + std::to_string(i);
        source += "trace(\"" + name + " \" + " + name + "());\n";
    }
    runOnScriptThread([&] { run(source); });
}
