// Runs OD3 texts without a player and compares what they trace with the lines that they expect.
//
//     od3_test FILE...      exit code 1 when a file fails; its first difference is printed
//     od3_test -p FILE...   prints what they trace, and the machine's console
#include <cstdio>
#include <filesystem>

#include "memory/script_thread.h"
#include "odc/source.h"
#include "tests/vm2/support/test_machine.h"

namespace {

bool passes(const std::filesystem::path& path, bool onlyPrints) {
    try {
        const auto source = odc::readFile("", path);
        if (!source) throw odc::Error(0, "cannot read it");
        const odc::Bytecode code = odc::buildBytecode(*source, path.parent_path(), path.filename());
        ork2::TestMachine machine;
        std::string traced;
        for (const odc::Bytes& kob : code.files) traced += machine.load(kob);
        if (onlyPrints) {
            std::fputs((machine.console + traced).c_str(), stdout);
        } else {
            odc::checkTrace(code.expected, traced);
        }
        return true;
    } catch (const odc::Error& error) {
        std::fprintf(stderr, "%s:%s\n", error.file.empty() ? path.c_str() : error.file.c_str(), error.what());
        return false;
    }
}

}  // namespace

int main(int argc, char** argv) {
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);  // dates read the same everywhere
    const bool onlyPrints = argc > 1 && std::string_view(argv[1]) == "-p";
    bool good = argc > 1 + onlyPrints;
    runOnScriptThread([&] {
        for (int i = 1 + onlyPrints; i < argc; ++i) good &= passes(argv[i], onlyPrints);
    });
    return good ? 0 : 1;
}
