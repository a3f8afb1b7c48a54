// Calls functions of an OD3 text, each several times in a machine of its own, as its twin is called
// elsewhere, and prints name, result and the least CPU time in milliseconds. od3_bench.py sets these beside
// other machines.
//
//     od3_bench interpreted|compiled FILE FUNCTION...
//
// Two names are no functions: "boot" starts a machine, "many" calls 5,000 different small functions once
// each.
#include <algorithm>
#include <cstdio>
#include <span>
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

void print(const std::string& name, const std::string& result, double milliseconds) {
    std::printf("%s %s %.1f\n", name.c_str(), result.substr(0, result.find('\n')).c_str(), milliseconds);
}

odc::Bytes build(const std::string& text) {
    return odc::buildBytecode(text).files.front();
}

template <class Run>
double leastTimeOf(Run run) {
    double least = 1e9;
    for (int i = 0; i < kRuns; ++i) least = std::min(least, run());
    return least;
}

// Each time in a new machine.
void measureStart(const std::string& name, bool withMachine, const std::string& text, bool compiled) {
    const odc::Bytes kob = build(text);
    std::string result;
    const double time = leastTimeOf([&] {
        const double beforeBoot = cpuMilliseconds();
        ork2::TestMachine machine({.enabled = compiled});
        const double start = withMachine ? beforeBoot : cpuMilliseconds();
        result = machine.load(kob);
        return cpuMilliseconds() - start;
    });
    print(name, result, time);
}

void measure(const std::string& function, const std::string& text, bool compiled) {
    ork2::TestMachine machine({.enabled = compiled});
    machine.load(build(text + "\nObject.measured = " + function + ";"));
    const odc::Bytes call = build("trace(Object.measured());");
    std::string result;
    const double time = leastTimeOf([&] {
        const double start = cpuMilliseconds();
        result = machine.load(call);
        return cpuMilliseconds() - start;
    });
    print(function, result, time);
}

}  // namespace

int main(int argc, char** argv) {
    const auto text = argc > 3 ? odc::readFile("", argv[2]) : std::nullopt;
    if (!text) return std::fputs("od3_bench interpreted|compiled FILE FUNCTION...\n", stderr), 1;
    runOnScriptThread([&] {
        const bool compiled = std::string_view(argv[1]) == "compiled";
        for (const std::string name : std::span(argv + 3, argc - 3)) {
            if (name == "boot") {
                measureStart(name, true, "trace(0)", compiled);
            } else if (name == "many") {
                measureStart(name, false, manyFunctions(), compiled);
            } else {
                measure(name, *text, compiled);
            }
        }
    });
}
