#pragma once

#include <map>

#include "odc/ast.h"
#include "odc/odc.h"

namespace odc {

// What a debugger has to know of an action list; offsets count from its first byte.
struct ListInformation {
    struct Line {
        size_t offset;  // of the statement's first action
        int line;
    };
    struct Function {
        size_t offset;                                      // of its first action
        std::map<std::string, int, std::less<>> registers;  // of its variables
    };
    std::vector<Line> lines;
    std::vector<Function> functions;
};

// Turns a script of the first script machine into an action list, its final 0 included. `version` is that of
// the movie.
Bytes compileActions(const Node& script, int version, ListInformation* information = nullptr);

}  // namespace odc
