// Runs OD3 texts without a player and compares what they trace with the lines that they expect: once
// interpreted, once with every method compiled, and once with methods that are compiled while they run.
//
//     od3_test [WAY...] FILE...      exit code 1 when a file fails; its first difference is printed
//     od3_test -p [WAY...] FILE...   prints what they trace, and the machine's console; without WAY
//     interpreted
//
// WAY is --interpreted, --compiled, --warming: compiled in mid-run, or --compiled-plainly: none of the
// compiler's records is reused or dropped.
#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <vector>

#include "memory/script_thread.h"
#include "odc/source.h"
#include "tests/vm2/support/test_machine.h"
#include "vm2/jit/compiler.h"

namespace {

struct Way {
    const char* option;
    ork2::CompilerSwitches switches;
    uint32_t patience = 0;  // of the interpreter; 0: everything is compiled at once
};

const Way kWays[] = {
    {"--interpreted", {.enabled = false}},
    {"--compiled", {.enabled = true}},
    {"--warming", {.enabled = true}, 18},  // with the second turn of a loop, or the second call
    {"--compiled-plainly", {.enabled = true, .reusesRecords = false, .dropsDeadCode = false}},
};

void run(const odc::Bytecode& code, const Way& way, bool onlyPrints) {
    ork2::TestMachine machine(way.switches);
    machine.core().compileInitializers = !way.patience;
    ork2::jit::patience = way.patience;
    std::string traced;
    for (const odc::Bytes& kob : code.files) traced += machine.load(kob);
    if (onlyPrints) {
        std::fputs((machine.console + traced).c_str(), stdout);
    } else {
        odc::checkTrace(code.expected, traced);
    }
}

bool passes(const std::filesystem::path& path, std::span<const Way> ways, bool onlyPrints) {
    const char* running = "";
    try {
        const auto source = odc::readFile("", path);
        if (!source) throw odc::Error(0, "cannot read it");
        const odc::Bytecode code = odc::buildBytecode(*source, path.parent_path(), path.filename());
        for (const Way& way : ways) {
            running = way.option;
            run(code, way, onlyPrints);
        }
        return true;
    } catch (const odc::Error& error) {
        std::fprintf(stderr, "%s:%s %s\n", error.file.empty() ? path.c_str() : error.file.c_str(),
                     error.what(), running);
        return false;
    }
}

}  // namespace

int main(int argc, char** argv) {
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);  // dates read the same everywhere
    tzset();
    bool onlyPrints = false;
    std::vector<Way> ways;
    std::vector<const char*> files;
    for (const std::string_view argument : std::span(argv + 1, argc - 1)) {
        if (const Way* way = std::ranges::find(kWays, argument, &Way::option); way != std::end(kWays)) {
            ways.push_back(*way);
        } else if (argument == "-p") {
            onlyPrints = true;
        } else {
            files.push_back(argument.data());
        }
    }
    if (ways.empty()) ways.assign(kWays, kWays + (onlyPrints ? 1 : 3));

    bool good = !files.empty();
    runOnScriptThread([&] {
        for (const char* file : files) good &= passes(file, ways, onlyPrints);
    });
    return good ? 0 : 1;
}
