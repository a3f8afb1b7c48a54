// A bytecode method's first call: it is verified, and in the same walk turned into the code that runs.
#include "vm2/exec/exception.h"
#include "vm2/exec/interp/quick_code_writer.h"
#include "vm2/exec/toplevel.h"
#include "vm2/exec/verifier/verifier.h"
#include "vm2/jit/compiler.h"

namespace ork2 {

void BytecodeMethod::verify(Toplevel* toplevel) {
    resolveSignature(toplevel);
    const PseudoFrame frame(*pool->core, *this);
    if (!hasBody()) toplevel->throwVerifyError(ErrorId::kNotImplemented, this);

    if (declaringTraits) declaringTraits->resolveSignatures(toplevel);
    sites = nullptr;  // of a walk that came to nothing
    if (pool->core->compileInitializers && jit::verifyAndCompile(*this, toplevel)) return;

    sites = nullptr;
    Unwound<QuickCodeWriter> writer(*this);
    Unwound<Verifier> verifier(*this, toplevel, *writer);
    verifier->verify();
    writer->install();
}

}  // namespace ork2
