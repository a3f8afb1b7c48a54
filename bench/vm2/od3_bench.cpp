// Calls functions of an OD3 text, each in a machine of its own, and prints name, result and the least CPU
// time in milliseconds. od3_bench.py sets these beside other machines.
//
//     od3_bench interpreted|compiled FILE FUNCTION...
//
// Two names are no functions: "boot" starts a machine, "many" calls 5,000 different small functions once
// each.
#include <algorithm>
#include <cstdio>
#include <string>

#include "bench/measure.h"
#include "memory/script_thread.h"
#include "odc/odc.h"
#include "odc/source.h"
#include "tests/vm2/support/test_machine.h"

namespace {

constexpr int kRuns = 5, kManyFunctions = 5000;

std::string manyFunctions() {
    std::string source = "var sum:int = 0;\n";
    for (int i = 0; i < kManyFunctions; ++i) {
        const std::string n = std::to_string(i);
        source += "function f" + n + "(a:int):int { var s:int = " + n +
                  "; for (var i:int = 0; i < 3; i++) s = (s * 31 + a) & 65535; return s; }\nsum = f" + n +
                  "(sum);\n";
    }
    return source + "trace(sum);";
}

void measure(const std::string& name, const std::string& text, bool compiled) {
    const std::string source = name == "many"   ? manyFunctions()
                               : name == "boot" ? "trace(0)"
                                                : text + "\ntrace(" + name + "());";
    const odc::Bytes kob = odc::buildBytecode(source).files.front();
    std::string result;
    double least = 1e9;
    for (int run = 0; run < kRuns; ++run) {
        const double beforeBoot = cpuMilliseconds();
        ork2::TestMachine machine({.enabled = compiled});
        const double start = name == "boot" ? beforeBoot : cpuMilliseconds();
        result = machine.load(kob);
        least = std::min(least, cpuMilliseconds() - start);
    }
    std::printf("%s %s %.1f\n", name.c_str(), result.substr(0, result.find('\n')).c_str(), least);
}

}  // namespace

int main(int argc, char** argv) {
    const auto text = argc > 3 ? odc::readFile("", argv[2]) : std::nullopt;
    if (!text) return std::fputs("od3_bench interpreted|compiled FILE FUNCTION...\n", stderr), 1;
    runOnScriptThread([&] {
        for (int i = 3; i < argc; ++i) measure(argv[i], *text, std::string_view(argv[1]) == "compiled");
    });
}
