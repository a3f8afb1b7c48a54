// What a method needs to know that is put into a caller's code.
#pragma once

#include <optional>
#include <vector>

#include "vm2/jit/mir/mir.h"

namespace ork2 {
class BytecodeMethod;
class MethodInfo;
}  // namespace ork2

namespace ork2::jit {

struct TakenIn {
    TakenIn* outer;  // when the caller is such a method itself
    BytecodeMethod* method;
    uint32_t& codeTaken;
    std::vector<Ref> arguments = {};  // the receiver first
    std::vector<MethodInfo*> functions =
        {};  // by argument: the text of which the caller has made it, or null
    LabelId done;
    LabelId call;                         // where the outermost method is called after all
    std::optional<uint32_t> result = {};  // the variable for it
    std::optional<FrameArea> node = {};   // without one it is bare: nothing in it can throw or call
    bool boxesResult = false;
    bool canLeave = true;  // to `call`: nothing has been stored yet
    bool isUnfit = false;
    Ref native = 0;          // Function.call or apply, if it is called through one
    bool isInBlock = false;  // in the caller's block: then these two are filled
    Ref given = 0;
    std::vector<Ref> counted = {};  // the environments of those who have still to count their calls
    Ref env = 0;
};

}  // namespace ork2::jit
