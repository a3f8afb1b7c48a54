#include "shader/jit/strip_code.h"

#include "foundation/machine_code/code_memory.h"

StripCode::StripCode() = default;
StripCode::~StripCode() = default;

bool StripCode::run(Strip& strip, const ShaderOpList& code, const StripKernels& kernels) {
    std::call_once(made_, [&] { generate(code, kernels); });
    if (!entry_) return false;
    entry_(&strip);
    return true;
}

void StripCode::generate(const ShaderOpList&, const StripKernels&) {}
