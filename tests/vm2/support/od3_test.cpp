// Runs OD3 texts without a player and compares what they trace with the lines that they expect: once interpreted,
// and once with every method compiled.
//
//     od3_test [WAY] FILE...      exit code 1 when a file fails; its first difference is printed
//     od3_test -p [WAY] FILE...   prints what they trace, and the machine's console; interpreted unless WAY is given
//
// WAY is --interpreted, --compiled, or --compiled-plainly: without reusing or dropping any of the compiler's records.
#include <algorithm>
#include <cstdio>
#include <filesystem>

#include "memory/script_thread.h"
#include "odc/source.h"
#include "tests/vm2/support/test_machine.h"

namespace {

struct Way {
    const char* option;
    ork2::CompilerSwitches switches;
};

const Way kWays[] = {
    {"--interpreted", {.enabled = false}},
    {"--compiled", {.enabled = true}},
    {"--compiled-plainly", {.enabled = true, .reusesRecords = false, .dropsDeadCode = false}},
};

bool passes(const std::filesystem::path& path, const Way& way, bool onlyPrints) {
    try {
        const auto source = odc::readFile("", path);
        if (!source) throw odc::Error(0, "cannot read it");
        const odc::Bytecode code = odc::buildBytecode(*source, path.parent_path(), path.filename());
        ork2::TestMachine machine(way.switches);
        machine.core().compileInitializers = true;
        std::string traced;
        for (const odc::Bytes& kob : code.files) traced += machine.load(kob);
        if (onlyPrints) {
            std::fputs((machine.console + traced).c_str(), stdout);
        } else {
            odc::checkTrace(code.expected, traced);
        }
        return true;
    } catch (const odc::Error& error) {
        std::fprintf(stderr, "%s:%s (%s)\n", error.file.empty() ? path.c_str() : error.file.c_str(), error.what(), way.option);
        return false;
    }
}

}  // namespace

int main(int argc, char** argv) {
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);  // dates read the same everywhere
    std::span<char*> arguments(argv + 1, argc - 1);
    const auto takes = [&](std::string_view option) {
        const bool isThere = !arguments.empty() && arguments[0] == option;
        if (isThere) arguments = arguments.subspan(1);
        return isThere;
    };
    const bool onlyPrints = takes("-p");
    const Way* chosen = std::ranges::find_if(kWays, takes, &Way::option);
    const std::span<const Way> ways = chosen != std::end(kWays) ? std::span(chosen, 1) : std::span(kWays, onlyPrints ? 1 : 2);

    bool good = !arguments.empty();
    runOnScriptThread([&] {
        for (const char* path : arguments) {
            good &= std::ranges::all_of(ways, [&](const Way& way) { return passes(path, way, onlyPrints); });
        }
    });
    return good ? 0 : 1;
}
