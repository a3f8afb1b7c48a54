// What a profile costs the second machine's scripts: a sorting of objects that goes through small methods,
// with the profile written to a file and without one. CPU milliseconds, best of five.
#include <algorithm>
#include <cstdio>
#include <fstream>
#include <iterator>

#include "bench/measure.h"
#include "memory/script_thread.h"
#include "odc/odc.h"
#include "platform/headless/headless.h"
#include "platform/shell/application.h"
#include "platform/shell/standalone_player.h"

namespace {

constexpr const char* kMovie = R"(#movie 10 100x100 20
class Item {
  private var words:Array;
  public function Item(n:int) { words = [n % 97, n % 89, n % 83]; }
  public function compare(other:Item):int {
    for (var i:int = 0; i < 3; i++) {
      if (words[i] != other.words[i]) return words[i] - other.words[i];
    }
    return 0;
  }
}
function order(a:Item, b:Item):int { return a.compare(b); }
var items:Array = [];
for (var i:int = 0; i < 20000; i++) items.push(new Item(i * 7919 % 20011));
trace("start");
items.sort(order);
trace("end");
)";

double last, span;

double measure(const std::string& path, bool profiled) {
    constexpr int kRuns = 5;
    double least = 1e9;
    for (int run = 0; run < kRuns; ++run) {
        Application application;
        application.globals.config.profilingOutputFileEnable = profiled;
        application.globals.config.od3Sampling = false;
        application.globals.traceSink = [](void*, const char*) {
            const double now = cpuMilliseconds();
            span = now - std::exchange(last, now);
        };
        application.open(path.c_str());
        host::step(200);
        least = std::min(least, span);
    }
    return least;
}

void run() {
    const odc::Bytes movie = odc::buildMovie(kMovie, ".", odc::Language::kOd3).bytes;
    const std::string path = host::folder(host::Folder::kTemporary) + "/bench.zmv";
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(movie.data()), std::ssize(movie));
    host::useRealClock(true);  // reading it is most of the price
    const double plain = measure(path, false), profiled = measure(path, true);
    printRatio("calls with a profile, without", profiled, plain, 2);
}

}  // namespace

int main() {
    runOnScriptThread(run);
}
