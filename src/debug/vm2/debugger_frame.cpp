/*
 * Gives a debugger the registers, receiver and scopes of one running call, and lets it change a
 * register. The register window is empty for a method without quick code, and the frame casts hold
 * only for interpreted calls. Changing a register and listing scopes both rely on the frame types
 * at the current code offset, which tell what each register may hold and how deep the scope stack
 * is.
 */
#include "debug/vm2/debugger_frame.h"

#include "debug/vm2/frame_types.h"
#include "vm2/exec/exception.h"
#include "vm2/exec/interp/interpreter.h"
#include "vm2/exec/interp/quick_code.h"
#include "vm2/exec/late/operators.h"

namespace ork2 {

std::span<Value> DebuggerFrame::registers() const {
    const QuickCode* code = env().method->quickCode;
    return code ? std::span(static_cast<InterpretedFrame*>(node_)->registers, code->localCount)
                : std::span<Value>();
}

uint32_t DebuggerFrame::codeOffset() const {
    return static_cast<InterpretedFrame*>(node_)->codeOffset();
}

Atom DebuggerFrame::thisObject() const {
    return registers().empty() ? Atom::undefined() : registers()[0].toAtom(*env().core);
}

bool DebuggerFrame::setRegister(uint32_t number, Atom value) const {
    FrameValue type;
    {
        const auto types =
            frameTypesAt(static_cast<BytecodeMethod&>(*env().method), env().toplevel(), codeOffset());
        // Fails without types for this offset, for a number out of range and for a register marked
        // as killed.
        if (!types || number >= types->registers.size() || types->registers[number].killed) return false;
        type = types->registers[number];
    }  // the value's own conversion may throw over this frame
    const Value coerced = late::coerce(&env(), Value::of(value), type.traits);
    // Tested after the conversion, since the converted value is the one stored.
    if (type.notNull && coerced.isNullOrUndefined()) return false;
    registers()[number] = coerced;
    return true;
}

std::vector<Atom> DebuggerFrame::scopes(size_t* own) const {
    std::vector<Atom> found;
    if (!registers().empty()) {
        std::optional<FrameTypes> types;
        auto& method = static_cast<BytecodeMethod&>(*env().method);
        // If the types can't be worked out, the call's own scopes are left out and the outer ones
        // still listed.
        tryScript(*env().core, Catch::kSwallow,
                  [&] { types = frameTypesAt(method, env().toplevel(), codeOffset()); });
        // The scope stack lies right behind the locals: with 4 locals and a depth of 2, slot 5 is
        // read first, then slot 4.
        const Value* first = registers().data() + registers().size();
        for (uint32_t i = types ? types->scopeDepth : 0; i-- > 0;) found.push_back(first[i].atom());
    }
    // Counted before the outer scopes are added.
    if (own) *own = found.size();
    const ScopeChain& outer = *env().scope;
    for (uint32_t i = outer.size(); i-- > 0;) found.push_back(outer.at(i));
    return found;
}

}  // namespace ork2
