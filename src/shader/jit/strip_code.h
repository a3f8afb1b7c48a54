#pragma once

#include <memory>
#include <mutex>

#include "shader/engine/op_list.h"
#include "shader/engine/strips.h"

class CodeMemory;

// The machine code of one program, made when it first runs. It does for a strip what its records say, with
// the same results to the last bit.
//
// Neighbouring records of arithmetic become one loop over the strip, and values stay in registers from one to
// the next. All other records are calls of their steps.
class StripCode {
  public:
    StripCode();
    ~StripCode();

    // False: there is no code, and nothing has been done. `code` and `kernels` are always the same.
    bool run(Strip& strip, const ShaderOpList& code, const StripKernels& kernels);

  private:
    using Entry = void (*)(Strip*);

    void generate(const ShaderOpList& code, const StripKernels& kernels, uint32_t cellBytes);

    std::once_flag made_;
    Entry entry_ = nullptr;
    std::shared_ptr<CodeMemory> memory_;  // where other programs have theirs too
};
