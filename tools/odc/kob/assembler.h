// The code of one method. It counts the depths of both stacks, and drops what no path reaches: the verifier
// would take a `label` in such code for reachable, with whatever state stands before it.
#pragma once

#include "odc/writer.h"
#include "vm2/kob/opcodes.h"

namespace odc::kob {

using ork2::Op;

struct Multiname {
    uint32_t index = 0;
    int runtimeParts = 0;  // values that the instruction takes from the stack for it
};

class Assembler {
  public:
    enum class Label : size_t {};

    // `first` and `second` are the operands, as far as the opcode has any.
    void emit(Op op, uint32_t first = 0, uint32_t second = 0) { emit(op, Multiname{first}, second); }
    void emit(Op op, Multiname name, uint32_t second = 0);
    void getLocal(uint32_t r);
    void setLocal(uint32_t r);
    void debugRegister(uint32_t name, uint32_t r, uint32_t line);
    void raw(uint8_t byte) { out_.u8(byte); }

    Label newLabel();
    void branch(Op op, Label to);
    void lookupSwitch(Label otherwise, const std::vector<Label>& cases);
    void bind(Label label);
    void bindLoopHead(Label label);  // for branches from further on
    void beginHandler();             // with the thrown value and no scopes

    bool isReachable() const { return reachable_; }
    void assumeReachable(bool reachable = true) { reachable_ = reachable; }
    bool isBound(Label label) const { return labels_[size_t(label)].at >= 0; }
    uint32_t here() const { return uint32_t(out_.bytes.size()); }
    int depth() const { return depth_; }
    uint32_t maxDepth() const { return uint32_t(maxDepth_); }
    uint32_t maxScopes() const { return uint32_t(maxScopes_); }

    Bytes finish();

  private:
    struct Target {
        int at = -1;
        bool isUsed = false;
        int depth = 0, scopes = 0;
    };
    struct Offset {
        uint32_t at, base;
        Label label;
    };

    void account(Op op, uint32_t count, int runtimeParts);
    void offsetTo(Label label, uint32_t base);

    Writer out_;
    std::vector<Target> labels_;
    std::vector<Offset> offsets_;
    bool reachable_ = true;
    int depth_ = 0, maxDepth_ = 0, scopes_ = 0, maxScopes_ = 0;
};

// Whether the instruction leaves a result on the stack.
bool hasResult(Op op);

}  // namespace odc::kob
