// What scripts of the second machine pay for display objects, beside the same work in Qt Quick, and the time
// from starting a player to a movie's first trace. CPU milliseconds, best of five.
#include <cmath>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <map>

#include "bench/measure.h"
#include "memory/script_thread.h"
#include "odc/odc.h"
#include "platform/headless/headless.h"
#include "platform/shell/application.h"
#include "platform/shell/standalone_player.h"

namespace {

// Its lines are "qml: NAME MILLISECONDS".
std::map<std::string, double> qtQuick() {
    std::map<std::string, double> lines;
    // The console output of qml goes to standard error, so it is merged into the pipe, and grep
    // keeps only the lines the scan below can read.
    FILE* const output = popen(
        "QT_QPA_PLATFORM=offscreen /usr/lib/qt6/bin/qml " LINES_FOLDER "/lines.qml 2>&1 | grep ^qml", "r");
    char name[16];
    // The scan ends at the first line of another form, so a name may hold no space and at most 15
    // characters, which with the terminator fill the array.
    for (double time; std::fscanf(output, "qml: %15s %lf\n", name, &time) == 2;) lines[name] = time;
    pclose(output);
    return lines;
}

double started;
std::map<std::string, double> best;

// Charges the time since the last trace, or since play() set the clock, to the name in this one.
// The line's last character is cut off. A trace of "-" only restarts the clock, which leaves a
// script's preparations out of the count.
void note(void*, const char* line) {
    const std::string name(line, std::char_traits<char>::length(line) - 1);
    const double used = cpuMilliseconds() - started;
    if (name.find(' ') != name.npos) std::puts(name.c_str());  // an error
    if (name != "-" && (!best.contains(name) || used < best[name])) best[name] = used;
    // Read anew at the end, so that the bookkeeping above is not charged to the next name.
    started = cpuMilliseconds();
}

void play(const std::string& source, odc::Language language, int frames) {
    const odc::Bytes movie = odc::buildMovie(source, ".", language).bytes;
    const std::string path = host::folder(host::Folder::kTemporary) + "/bench.zmv";
    // The stream is a temporary: it is closed at the end of this statement, before the player
    // opens the file.
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(movie.data()), std::ssize(movie));
    // Building the movie is left out of the time, while making the application is part of it.
    started = cpuMilliseconds();
    Application application;
    application.globals.traceSink = note;
    application.open(path.c_str());
    // Frames at twelve a second, as milliseconds: 510 become 42500.
    host::step(frames * 1000 / 12);
}

void run() {
    // Has to be the first play of the process, since later ones find things already loaded.
    play("#movie 10\ntrace('cold');", odc::Language::kOd3, 2);
    for (int i = 0; i < 5; ++i) {
        play("#movie 8\ntrace('first');", odc::Language::kOd2, 2);
        play("#movie 10\ntrace('second');", odc::Language::kOd3, 2);
    }
    std::ifstream lines(LINES_FOLDER "/lines.od3");
    play({std::istreambuf_iterator<char>(lines), {}}, odc::Language::kOd3, 510);

    // The mean is geometric, so that a ratio of 2 and one of 0.5 cancel out to 1.
    double product = 1;
    const std::map<std::string, double> peer = qtQuick();
    for (const auto& [name, theirs] : peer) {
        printRatio(name + ", Qt Quick", best[name], theirs, 2);
        product *= best[name] / theirs;
    }
    printRatio("mean, Qt Quick", std::pow(product, 1.0 / double(peer.size())), 1, 1);
    std::printf("start: first machine %.1f, second machine %.1f (the first time %.1f)\n", best["first"],
                best["second"], best["cold"]);
}

}  // namespace

int main() {
    runOnScriptThread(run);
}
