// A method whose body is put into the code of its caller.
#pragma once

#include <optional>
#include <vector>

#include "vm2/jit/mir/mir.h"

namespace ork2 {
class BytecodeMethod;
class MethodInfo;
}  // namespace ork2

namespace ork2::jit {

// Where code goes on that stands in place of a call.
struct Exits {
    LabelId other;                        // makes the call after all
    std::optional<LabelId> done = {};     // none: the same block goes on
    std::optional<uint32_t> result = {};  // the variable for it, if somebody jumps to `done` with one
};

// The call.
struct ReplacedCall {
    BytecodeMethod* method;
    std::vector<Ref> arguments;  // the receiver first
    Ref env;
    Exits exits;
    bool givesValue = false;  // else a result of the method's type
    bool canLeave = true;     // to `other`: nothing has happened yet that would happen again there

    bool isInBlock() const { return !exits.done; }  // the caller's
};

// What a body in its caller's block leaves to that.
struct EndInBlock {
    Ref result = 0;
    std::vector<Ref> uncounted = {};  // the environments of those whose calls have still to be counted
};

// One walk through the body.
struct TakenIn {
    const ReplacedCall& call;
    TakenIn* outer;                      // when the caller is such a method itself
    uint32_t& codeTaken;                 // bytes of code, by all bodies in the outermost caller
    std::vector<MethodInfo*> functions;  // by argument: the text of which the caller has made it, or null
    std::optional<FrameArea> node;       // without one it is bare: nothing in it can throw or call
    bool canLeave;                       // still
    bool isUnfit = false;
    EndInBlock end = {};
};

}  // namespace ork2::jit
