// The second script machine without a player: the core library and test_functions.od3.
#pragma once

#include <memory>
#include <span>
#include <string>

#include "vm2/core/core.h"

namespace ork2 {

class DomainEnv;

// For the stack of the script thread.
class TestMachine {
  public:
    explicit TestMachine(CompilerSwitches compiler = {});
    ~TestMachine();

    // Each answers what was traced. An error that nobody catches is its last line, as "uncaught " and its
    // text.
    std::string run(std::string_view source);  // in OD3; throws odc::Error
    std::string load(std::span<const uint8_t> kob);

    OrkCore& core() const;
    DomainEnv& domainEnv() const;
    Toplevel& toplevel() const;

    // Later code runs in a toplevel of its own, as that of another security domain does.
    void newToplevel();

    std::string console;  // listings and reports

  private:
    class Core;
    friend struct TestFunctionsNatives;

    GC gc_;
    std::unique_ptr<Core> core_;
};

}  // namespace ork2
