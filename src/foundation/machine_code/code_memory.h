// Where generated code lives.
//
// A region is one memory mapped twice: written at one address and run at another, so no page is ever writable
// and executable at once. The running address lies below 2 GiB. A full region is followed by the next; code
// stays until its CodeMemory goes.
//
// Debuggers and sanitizers find their way through functions that begin "push rbp; mov rbp, rsp". With
// ZINDO_PERF=1 each piece of code is entered in the map file that perf reads.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

class CodeMemory {
  public:
    CodeMemory(size_t regionSize, size_t limit);  // of one region, unless a piece needs more; of all together
    ~CodeMemory();
    CodeMemory(const CodeMemory&) = delete;
    CodeMemory& operator=(const CodeMemory&) = delete;

    // Copies the code to a place where it can run. Null when the limit is reached or the system refuses.
    void* place(std::span<const uint8_t> code);

    // Whoever calls the code from now on gets to `target` instead; calls that are running stay in it.
    void redirect(const void* code, const void* target);

    static bool wantsNames();
    static void name(const void* code, size_t size, std::string_view name);

  private:
    class Region;

    const size_t regionSize_;
    size_t allowance_;
    std::vector<std::unique_ptr<Region>> regions_;
};
