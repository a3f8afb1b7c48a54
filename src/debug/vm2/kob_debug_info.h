#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "vm2/core/pool.h"

class Movie;
class MovieDebugData;

namespace ork2 {

// A source file as the code of one pool names it.
struct SourceFile {
    struct Function {
        MethodInfo* method;
        uint32_t firstOffset, firstLine, lastLine;  // the offset is that of a line, in the pool's bytes
    };

    const String* name = nullptr;  // interned
    uint32_t number = 0;           // over all movies, as the debugger knows it
    std::vector<Function> functions;
    std::set<uint32_t> lines;
};

// What bytecode says about its source: files, lines, functions, and the names of registers. The debugger
// keeps the pool alive.
class KobDebugInfo {
  public:
    KobDebugInfo(ConstantPool& pool, Movie& movie) : pool(&pool), movie(&movie) {}

    // Reads the code, once, and enters its files into what is known about the movie.
    void read(MovieDebugData& data);

    const SourceFile* sourceNamed(const String* name) const;  // null: there is none
    const std::vector<SourceFile>& sources() const { return sources_; }
    bool hasLines(const MethodInfo& method) const;
    // By register; null where it has none.
    std::span<const String* const> registerNames(const MethodInfo* method) const;

    ConstantPool* const pool;
    Movie* const movie;

  private:
    void scan(BytecodeMethod& method);
    void nameRegister(const BytecodeMethod& method, std::span<const uint8_t> operands);
    size_t indexOf(const String* name);
    static void addLine(SourceFile& file, uint32_t line, MethodInfo& method, uint32_t offset);

    bool isRead_ = false;
    std::vector<SourceFile> sources_;
    std::map<const MethodInfo*, std::vector<const String*>> registerNames_;
};

}  // namespace ork2
