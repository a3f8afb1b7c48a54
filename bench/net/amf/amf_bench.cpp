// What it costs to write values of scripts as AMF and to read them again, beside Duktape's CBOR of the same
// values. CPU milliseconds, best of five.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <map>

#include "bench/measure.h"
#include "memory/script_thread.h"
#include "net/amf/ork1_reader.h"
#include "net/amf/ork1_writer.h"
#include "odc/odc.h"
#include "platform/headless/headless.h"
#include "platform/shell/application.h"
#include "platform/shell/standalone_player.h"
#include "security/scoped_context.h"
#include "vm1/ork1_machine.h"

namespace {

// Both start far above a real time, so the first measurement replaces them through std::min.
struct Times {
    double write = 1e9, read = 1e9;
};
using Lines = std::map<std::string, Times>;

std::string readFile(const char* name) {
    std::ifstream file(std::string(BENCH_FOLDER "/") + name);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Runs the script in a child process and reads one name with its two times after another, until an
// item does not give all three. %15s leaves room in name for the closing zero.
Lines duktape() {
    Lines lines;
    FILE* const output = popen("duk " BENCH_FOLDER "/lines.js", "r");
    char name[16];
    for (Times times; std::fscanf(output, "%15s %lf %lf", name, &times.write, &times.read) == 3;)
        lines[name] = times;
    pclose(output);
    return lines;
}

// The movie goes through a temporary file because application.open takes a path. Both machines use
// the same one, and the second overwrites the first.
StandalonePlayer* open(Application& application, const char* file, odc::Language language) {
    const odc::Movie movie = odc::buildMovie(readFile(file), ".", language);
    const std::string path = host::folder(host::Folder::kTemporary) + "/bench.zmv";
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(movie.bytes.data()), std::ssize(movie.bytes));
    return application.open(path.c_str());
}

Lines firstMachine(const Lines& names) {
    Application application;
    StandalonePlayer& player = *open(application, "lines.od2", odc::Language::kOd2);
    host::step(200);
    const ExactRights rights(player, player.rootMovie->securityContext);
    Ork1Machine& machine = *player.ork1;
    Lines lines;
    for (const auto& [name, unused] : names) {
        // The method named like the line makes the value once, before the runs, so building it is
        // not timed.
        const Ork1Atom value = machine.callMethod(player.rootMovie->scriptObject, name.c_str());
        Times& times = lines[name];
        for (int run = 0; run < 5; ++run) {
            const double start = cpuMilliseconds();
            Ork1AmfWriter writer(machine);
            writer.writeValue(value);
            const double written = cpuMilliseconds();
            Ork1AmfReader(machine, writer.stream.bytes).readValue();
            // The parts of a braced list are evaluated from left to right, and the old times are
            // read before the new ones are assigned.
            times = {std::min(times.write, written - start),
                     std::min(times.read, cpuMilliseconds() - written)};
        }
    }
    return lines;
}

// Its movie traces "-" when the clock starts, and then what it has done.
struct Clock {
    double started = 0;
    Lines lines;
};

// A text of two words ends the work that began at the trace before it; "-" fills only one field
// and just restarts the clock. The time is taken first and the clock restarted last, so the
// parsing here is not counted.
void note(void* context, const char* text) {
    Clock& clock = *static_cast<Clock*>(context);
    const double used = cpuMilliseconds() - clock.started;
    char name[16], work[8];
    if (std::sscanf(text, "%15s %7s", name, work) == 2) {
        Times& times = clock.lines[name];
        // Any second word other than "write" counts as a read.
        double& best = std::string_view(work) == "write" ? times.write : times.read;
        best = std::min(best, used);
    }
    clock.started = cpuMilliseconds();
}

Lines secondMachine() {
    Clock clock;
    Application application;
    // The sink is in place before the movie opens, so no trace is missed. clock is declared before
    // application and so outlives it.
    application.globals.traceSinkContext = &clock;
    application.globals.traceSink = note;
    open(application, "lines.od3", odc::Language::kOd3);
    host::step(200);
    return clock.lines;
}

void print(const std::string& machine, const Lines& ours, const Lines& theirs) {
    double product = 1;
    for (const auto& [name, peer] : theirs) {
        // at() throws if the machine has no times for a line that Duktape reported.
        const Times& own = ours.at(name);
        printRatio(machine + name + " written, Duktape", own.write, peer.write, 1);
        printRatio(machine + name + " read, Duktape", own.read, peer.read, 1);
        product *= own.write / peer.write * own.read / peer.read;
    }
    // product holds two ratios for each of n lines, so the power 0.5 / n gives their geometric
    // mean: for one line with ratios 0.5 and 2 it is 1.
    printRatio(machine + "mean", std::pow(product, 0.5 / double(theirs.size())), 1, 0.5);
}

void run() {
    // Duktape goes first, as its names tell firstMachine which methods to call.
    const Lines theirs = duktape();
    print("AMF0, ", firstMachine(theirs), theirs);
    print("AMF3, ", secondMachine(), theirs);
}

}  // namespace

int main() {
    runOnScriptThread(run);
}
